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

// Ends the library: first all that brings it new work, then its threads. At last, it saves what it remembers.
void Library::finish()
{
    const auto library = replaceRunning (nullptr);       // from now on, new requests find no library
    if (! library)
        return;
    library->control.reset();
    library->http.stop();
    library->adviser.leave();
    library->accounts.stop();
    library->registrations.closeAll();
    library->executor.stop();
    library->remembered.save();
    log ("Ended");
    keepForeverIfOnOwnThread (library);                  // A thread of the library must not delete the library.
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

// Simulates a request to a server, which answers after a while.
void Library::request (const std::string& name, const Arguments& arguments, std::function<void (const Outcome&)> answer, Server server)
{
    calls.record (name, arguments);
    const auto outcome = calls.takePlannedOutcome (name);                // a normal one, unless a test has planned another
    const auto wait = outcome.delay ? std::max (leastDelay, Milliseconds (*outcome.delay)) : simulatedDelay();
    if (server == Server::account)                       // can be reached without a connection to the market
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

// Sets who uses the market data, and tells the callback whether the market can be reached within the time for all attempts.
void WaitForConnected (const std::string& useridOrToken, std::function<void (bool)> callback, int timeoutSeconds, int retries, bool backupNetwork)
{
    const auto library = Library::running();
    if (! library)                                       // before dvx_init or after dvx_fini: `callback` is never called
        return;
    library->calls.record ("WaitForConnected", { service::masked (useridOrToken), std::to_string (timeoutSeconds), std::to_string (retries),
                                                 backupNetwork ? "backup" : "main" });       // both reach the same simulated market
    const std::chrono::seconds timeForAllAttempts { std::clamp (timeoutSeconds, 0, 3600) * std::clamp (retries, 1, 100) };
    const auto deadline = service::Clock::now() + timeForAllAttempts;
    if (! callback)
        callback = [] (bool) {};
    const int numberOfCall = ++library->latestCallNumber;
    library->executor.postAfter (library->simulatedDelay(), [=, &running = *library]     // never runs after the library has ended
    {
        running.accounts.setUserOfLatestCall (useridOrToken, numberOfCall);  // changes nothing if a later call has already set the user
        running.connection.waitUntilConnected (deadline, callback);
    });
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

// Tells the program whether the market can be reached.
void dvex::QZdata_initStex (std::function<void (bool)> callback, int timeoutSeconds)
{
    if (const auto library = Library::running())
        library->request ("QZdata_initStex", { std::to_string (timeoutSeconds) }, [callback = std::move (callback)] (const service::Outcome& outcome)
                          { if (callback) callback (outcome.kind != service::Outcome::Kind::failed); });
}
