#include "services/Library.h"

#include <random>

#include <dvex/lifecycle.h>

#include "runtime/Files.h"
#include "runtime/Log.h"
#include "services/Command.h"

namespace service
{
// The library between dvx_init and dvx_fini, and null otherwise. Never destroyed, as static objects may still ask for it when the program ends.
static auto& current()
{
    struct Current { std::mutex mutex; std::shared_ptr<Library> library; };
    static auto* const instance = new Current;
    return *instance;
}

// Changes which library is running, and returns the former one.
static std::shared_ptr<Library> replaceRunning (std::shared_ptr<Library> library)
{
    std::lock_guard lock (current().mutex);
    return std::exchange (current().library, std::move (library));
}

// Keeps the library in memory if one of its own threads has ended it, as this thread still needs it.
static void keepForeverIfOnOwnThread (const std::shared_ptr<Library>& library)
{
    if (Executor::isOwnThread())
        new std::shared_ptr<Library> (library);
}

constexpr Outcome failure { .kind = Outcome::Kind::failed };
constexpr unsigned minThreads = 4, maxThreads = 6;

std::shared_ptr<Library> Library::running()
{
    std::lock_guard lock (current().mutex);
    return current().library;
}

// Reads the chart that the program shows first, so that the exchange has it ready by then.
static void prepareFirstChart (const market::Exchange& exchange)
{
    constexpr size_t barsInChart = 500;
    exchange.bars ("SH000001", market::dayPeriod, barsInChart, exchange.now() + 1, market::Adjustment::none);
}

// Starts the market data library with these settings, or with those in the file dvex.ini if the text is empty.
void Library::start (const std::string& settingsText)
{
    finish();
    auto settings = readSettings (settingsText.empty() ? readFile ("dvex.ini").value_or ("") : settingsText);
    for (const auto& line : settings.unreadable)
        log (line);
    settings.market.log = [] (const std::string& line) { log (line); };

    const auto library = std::make_shared<Library> (settings);
    replaceRunning (library);
    library->executor.post ([&accounts = library->accounts] { accounts.load(); });
    library->executor.postAfter (Milliseconds (500), [&exchange = library->exchange] { prepareFirstChart (exchange); });
    library->executor.postAfter (Milliseconds (1500), [&search = library->search] { search.prepare(); });
    log ("Started");
}

// Ends the library, which brings the program all market data. The order matters: first those parts end that give its
// threads work, then the threads. What these have changed is saved last.
void Library::finish()
{
    // From now on, new requests find no library.
    const auto library = replaceRunning (nullptr);
    if (! library)
        return;

    // Commands of testers, web requests, customer service and live data give the threads work. accounts.stop() breaks off
    // the making of sample accounts, if one of the threads is still busy with that.
    library->control.reset();
    library->http.stop();
    library->adviser.leave();
    library->accounts.stop();
    library->registrations.closeAll();

    // Wait for the tasks that are running on the library's threads, and drop the others. If this function was itself
    // called by such a task, that task isn't waited for.
    library->executor.stop();
    library->remembered.save();
    log ("Ended");

    // If a task of the library called this function, that task goes on afterwards: the library must stay in memory.
    keepForeverIfOnOwnThread (library);
}

Library::Library (Settings chosen)
    : settings (std::move (chosen)), executor (std::clamp (std::thread::hardware_concurrency(), minThreads, maxThreads)), exchange (settings.market)
{
    if (settings.control)
        control = std::make_unique<ControlSocket> (runCommand);
}

Library::~Library() = default;

// How long the next answer takes: a random time within the limits of the settings.
Milliseconds Library::simulatedDelay() const
{
    thread_local std::minstd_rand random { std::random_device()() };
    return std::max (leastDelay, Milliseconds (std::uniform_int_distribution (settings.shortestDelay, settings.longestDelay) (random)));
}

// Simulates a request to a server. After a while, `answer` hears whether the request succeeds (the outcome), and gives
// the program what it asked for.
void Library::request (const std::string& name, const Arguments& arguments, std::function<void (const Outcome&)> answer, Server server)
{
    // Testers can list the latest calls. They can also plan that a call fails, for instance, or takes longer.
    calls.record (name, arguments);
    const auto outcome = calls.takePlannedOutcome (name);

    // Even the shortest delay leaves the caller time to go on before the answer comes.
    const auto wait = outcome.delay ? std::max (leastDelay, Milliseconds (*outcome.delay)) : simulatedDelay();

    // The account server can be reached without a connection to the market.
    if (server == Server::account)
        executor.postAfter (wait, [answer, outcome] { answer (outcome); });
    else if (connection.isConnected())
        answerIfStillConnected (wait, outcome, answer);
    else
    {
        connection.connectIfPossible();
        answerOnceConnected (wait, outcome, answer);
    }
}

// Answers a request after a while. If the connection is lost in the meantime, the request fails.
void Library::answerIfStillConnected (Milliseconds wait, const Outcome& outcome, const std::function<void (const Outcome&)>& answer)
{
    const auto connectionBefore = connection.number();
    executor.postAfter (wait, [=, this]
    {
        const bool isStillConnected = connection.isConnected() && connection.number() == connectionBefore;
        answer (isStillConnected ? outcome : failure);
    });
}

// Answers a request after a while, as soon as there is a connection. If none comes, the request fails.
void Library::answerOnceConnected (Milliseconds wait, const Outcome& outcome, const std::function<void (const Outcome&)>& answer, int retries)
{
    constexpr Milliseconds pauseBetweenRetries { 20 };
    executor.postAfter (wait, [=, this]
    {
        if (connection.isConnected())
            answer (outcome);
        else if (retries == 0 || connection.isBlocked())
            answer (failure);
        else
            answerOnceConnected (pauseBetweenRetries, outcome, answer, retries - 1);
    });
}
}

using service::Library;

void dvx_init (const std::string& settings) { Library::start (settings); }
void dvx_fini() { Library::finish(); }

// Tells the program from now on when the connection to the market is lost or comes back.
std::string AddGMonitor (std::function<void (bool)> monitor)
{
    const auto library = Library::running();
    return library ? library->connection.addMonitor (std::move (monitor)) : "ended";
}

// How long all attempts to connect may take. Senseless numbers are limited: to an hour for each attempt, and to 100
// attempts.
static std::chrono::seconds timeForAllAttempts (int secondsForEach, int attempts)
{
    return std::chrono::seconds { std::clamp (secondsForEach, 0, 3600) * std::clamp (attempts, 1, 100) };
}

// Connects a user to the simulated market, after a random delay like that of a real network.
static void connectLater (Library& library, const std::string& useridOrToken, service::Clock::time_point deadline,
                          std::function<void (bool)> callback)
{
    // The delays differ, so a later call can come first. By the numbers of the calls, the user of the latest one stays.
    const int callNumber = ++library.latestCallNumber;

    // The library still exists when this task runs: a library that ends drops all waiting tasks.
    library.executor.postAfter (library.simulatedDelay(), [=, &library]
    {
        library.accounts.setUserOfLatestCall (useridOrToken, callNumber);
        library.connection.waitUntilConnected (deadline, callback);
    });
}

// Connects the program to the simulated market in the name of a user. The callback is told later whether this
// succeeded. With `timeoutSeconds` = 5 and `retries` = 3, the connection may take 15 seconds.
void WaitForConnected (const std::string& useridOrToken, std::function<void (bool)> callback, int timeoutSeconds, int retries, bool backupNetwork)
{
    // There is no library before dvx_init and after dvx_fini. The callback is then never called.
    const auto library = Library::running();
    if (! library)
        return;

    // Testers can list the latest calls. The list hides the secret token. `backupNetwork` is only used for this list.
    library->calls.record ("WaitForConnected", { service::masked (useridOrToken), std::to_string (timeoutSeconds), std::to_string (retries),
                                                 backupNetwork ? "backup" : "main" });

    const auto deadline = service::Clock::now() + timeForAllAttempts (timeoutSeconds, retries);
    if (! callback)
        callback = [] (bool) {};
    connectLater (*library, useridOrToken, deadline, std::move (callback));
}

// Drops the connection to the market. The next request connects anew.
void ClearGrpc()
{
    if (const auto library = Library::running())
    {
        library->calls.record ("ClearGrpc", {});
        library->connection.lose();
    }
}

// The program calls this when its main window has opened, to download the day's list of securities. The simulated
// exchange has it already: after a while, the callback only hears whether the request succeeded.
void dvex::QZdata_initStex (std::function<void (bool)> callback, int timeoutSeconds)
{
    if (const auto library = Library::running())
    {
        auto answer = [callback = std::move (callback)] (const service::Outcome& outcome)
        {
            if (callback)
                callback (outcome.kind != service::Outcome::Kind::failed);
        };

        // Testers can list the latest calls with their arguments. The timeout is only shown there.
        const service::ForLog argumentsForLog { std::to_string (timeoutSeconds) };
        library->request ("QZdata_initStex", argumentsForLog, std::move (answer));
    }
}
