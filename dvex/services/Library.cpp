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

constexpr uint64_t notConnected = 0;                     // in place of a connection's number
constexpr unsigned minThreads = 4, maxThreads = 6;

std::shared_ptr<Library> Library::running()
{
    std::lock_guard lock (current().mutex);
    return current().library;
}

// Starts the market data library with these settings. Without any, the library reads them from dvex.ini in the working directory.
void Library::start (const std::string& settingsText)
{
    finish();
    auto settings = readSettings (settingsText.empty() ? readFile ("dvex.ini").value_or ("") : settingsText);
    for (const auto& line : settings.unreadable)
        log (line);
    settings.market.log = [] (const std::string& line) { log (line); };

    const auto library = std::make_shared<Library> (settings);
    {
        std::lock_guard lock (current().mutex);
        current().library = library;
    }
    library->executor.post ([accounts = &library->accounts] { accounts->load(); });

    // While the user signs in, what he needs first is prepared: the chart of Shanghai's index, and the search.
    library->executor.postAfter (Milliseconds (500), [exchange = &library->exchange]
    {
        constexpr size_t barsInChart = 500;
        exchange->bars ("SH000001", market::dayPeriod, barsInChart, exchange->now() + 1, market::Adjustment::none);
    });
    library->executor.postAfter (Milliseconds (1500), [search = &library->search] { search->prepare(); });
    log ("Started");
}

// Ends all services of the library, and saves what they remember.
void Library::finish()
{
    std::shared_ptr<Library> library;
    {
        std::lock_guard lock (current().mutex);
        library.swap (current().library);
    }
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
    // One of the library's own threads may have called this function, and needs the library afterwards. So the library is never destroyed.
    if (Executor::isOwnThread())
        new std::shared_ptr<Library> (library);
}

Library::Library (Settings chosen)
    : settings (std::move (chosen)), executor (std::clamp (std::thread::hardware_concurrency(), minThreads, maxThreads)), exchange (settings.market)
{
    if (settings.control)
        control = std::make_unique<ControlSocket> (runCommand);
}

Library::~Library() = default;

// How long the next answer takes: a random time within the limits of the settings.
Milliseconds Library::delay() const
{
    thread_local std::minstd_rand random { std::random_device()() };
    return std::max (leastDelay, Milliseconds (std::uniform_int_distribution (settings.shortestDelay, settings.longestDelay) (random)));
}

// Records a request, and answers it after a delay, or as a tester has planned. The market's servers answer only while there is a connection.
void Library::request (const std::string& name, const Arguments& arguments, std::function<void (const Outcome&)> answer, Server server)
{
    calls.record (name, arguments);
    const auto outcome = calls.takePlannedOutcome (name);
    const auto wait = outcome.delay ? std::max (leastDelay, Milliseconds (*outcome.delay)) : delay();
    if (server == Server::account)
    {
        executor.postAfter (wait, [outcome, answer = std::move (answer)] { answer (outcome); });
        return;
    }

    const auto connectionAtRequest = connection.number();
    if (connectionAtRequest == notConnected)
        connection.connectIfPossible();                  // takes a moment, for which answerWhenConnected() waits
    constexpr int mostPausesUntilConnected = 20;
    executor.postAfter (wait, [=, this] { answerWhenConnected (connectionAtRequest, outcome, answer, mostPausesUntilConnected); });
}

// Answers a request to the market's servers. Without a connection, it waits a little for one. If its connection was lost, it has failed.
void Library::answerWhenConnected (uint64_t connectionAtRequest, Outcome outcome, const std::function<void (const Outcome&)>& answer, int pausesLeft)
{
    const auto presentConnection = connection.number();
    const bool wasConnected = connectionAtRequest != notConnected, isConnected = presentConnection != notConnected;
    if (! wasConnected && ! isConnected && ! connection.isBlocked() && pausesLeft > 0)
    {
        constexpr Milliseconds pause { 20 };
        executor.postAfter (pause, [=, this] { answerWhenConnected (notConnected, outcome, answer, pausesLeft - 1); });
        return;
    }
    const bool wasConnectionLost = wasConnected && presentConnection != connectionAtRequest;
    if (! isConnected || wasConnectionLost)
        outcome.kind = Outcome::Kind::failed;
    answer (outcome);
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

// The program says who uses the data from now on: a user id or a token. The callback learns whether the market could be reached in time.
void WaitForConnected (const std::string& useridOrToken, std::function<void (bool)> callback, int timeoutSeconds, int retries, bool backupNetwork)
{
    const auto library = Library::running();
    if (! library)
        return;
    library->calls.record ("WaitForConnected", { service::masked (useridOrToken), std::to_string (timeoutSeconds), std::to_string (retries),
                                                 backupNetwork ? "backup" : "main" });
    const std::chrono::seconds timeOfAllAttempts { std::clamp (timeoutSeconds, 0, 3600) * std::clamp (retries, 1, 100) };
    const auto deadline = service::Clock::now() + timeOfAllAttempts;
    const int callNumber = ++library->latestCallNumber;  // Calls may be carried out in another order: the user of the latest one stays.
    library->executor.postAfter (library->delay(), [&accounts = library->accounts, &connection = library->connection, callNumber, useridOrToken,
                                                    deadline, callback = std::move (callback)]
    {
        accounts.setPresentUser (useridOrToken, callNumber);
        connection.waitUntilConnected (deadline, [callback] (bool connected) { if (callback) callback (connected); });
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

// The program wants the day's securities. The simulated exchange has them without loading, and only tells whether the market can be reached.
void dvex::QZdata_initStex (std::function<void (bool)> callback, int timeoutSeconds)
{
    const auto answer = [callback = std::move (callback)] (const service::Outcome& outcome)
    {
        if (callback)
            callback (outcome.kind != service::Outcome::Kind::failed);
    };
    if (const auto library = Library::running())
        library->request ("QZdata_initStex", { std::to_string (timeoutSeconds) }, answer);
}
