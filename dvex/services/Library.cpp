#include "services/Library.h"

#include <cmath>
#include <random>

#include <dvex/lifecycle.h>

#include "runtime/Files.h"
#include "runtime/Log.h"
#include "services/Command.h"

namespace service
{
// Never destroyed: calls stay harmless while the program's static objects go.
struct Current
{
    std::mutex mutex;
    std::shared_ptr<Library> library;
};
static Current& current()
{
    static auto* const instance = new Current;
    return *instance;
}

std::shared_ptr<Library> Library::running()
{
    std::lock_guard lock (current().mutex);
    return current().library;
}

void Library::start (const std::string& text)
{
    finish();
    auto settings = readSettings (text.empty() ? readFile ("dvex.ini").value_or ("") : text);
    for (const auto& line : settings.unreadable)
        log (line);
    settings.market.log = [] (const std::string& line) { log (line); };

    const auto library = std::make_shared<Library> (settings);
    {
        std::lock_guard lock (current().mutex);
        current().library = library;
    }
    library->executor.post ([accounts = &library->accounts] { accounts->load(); });
    library->executor.postAfter (Milliseconds (500), [exchange = &library->exchange]       // prepares the first chart, while the user signs in
    {
        exchange->bars ("SH000001", market::dayPeriod, 500, exchange->now() + 1, market::Adjustment::none);
    });
    library->executor.postAfter (Milliseconds (1500), [search = &library->search] { search->prepare(); });   // before somebody types
    log ("Started");
}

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
    if (Executor::isOwnThread())
        new std::shared_ptr<Library> (library);          // ended from inside a callback, which still needs it on its way out
}

Library::Library (Settings chosen)
    : settings (std::move (chosen)), executor (std::clamp (std::thread::hardware_concurrency(), 4u, 6u)), exchange (settings.market)
{
    if (settings.control)
        control = std::make_unique<ControlSocket> (runCommand);
}

Library::~Library() = default;

Milliseconds Library::delay() const
{
    thread_local std::minstd_rand random { std::random_device()() };
    return std::max (leastDelay, Milliseconds (std::uniform_int_distribution (settings.shortestDelay, settings.longestDelay) (random)));
}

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

    constexpr int attempts = 20;
    const auto number = connection.number();
    if (number == 0)
        connection.connectIfPossible();
    executor.postAfter (wait, [this, number, outcome, answer = std::move (answer)] { answerWhenConnected (number, outcome, answer, attempts); });
}

// A request without a connection waits for one. What began under another connection than the present one has failed.
void Library::answerWhenConnected (uint64_t number, Outcome outcome, const std::function<void (const Outcome&)>& answer, int attempts)
{
    const auto present = connection.number();
    if (number == 0 && present == 0 && ! connection.isBlocked() && attempts > 0)
    {
        executor.postAfter (Milliseconds (20), [this, outcome, answer, attempts] { answerWhenConnected (0, outcome, answer, attempts - 1); });
        return;
    }
    if (present == 0 || (number != 0 && present != number))
        outcome.kind = Outcome::Kind::failed;
    answer (outcome);
}
}

using service::Library;

void dvx_init (const std::string& settings) { Library::start (settings); }
void dvx_fini() { Library::finish(); }

std::string AddGMonitor (std::function<void (bool)> monitor)
{
    const auto library = Library::running();
    return library ? library->connection.addMonitor (std::move (monitor)) : "ended";
}

void WaitForConnected (const std::string& session, std::function<void (bool)> callback, int timeoutSeconds, int retries, bool backupNetwork)
{
    const auto library = Library::running();
    if (! library)
        return;
    library->calls.record ("WaitForConnected", { service::masked (session), std::to_string (timeoutSeconds), std::to_string (retries),
                                                 backupNetwork ? "backup" : "main" });
    const auto deadline = service::Clock::now() + std::chrono::seconds (std::clamp (timeoutSeconds, 0, 3600) * std::clamp (retries, 1, 100));
    const auto number = ++library->sessions;
    library->executor.postAfter (library->delay(), [&library = *library, number, session, deadline, callback = std::move (callback)]
    {
        library.accounts.setPresentUser (session, number);
        library.connection.waitUntilConnected (deadline, [callback] (bool connected) { if (callback) callback (connected); });
    });
}

void ClearGrpc()
{
    if (const auto library = Library::running())
    {
        library->calls.record ("ClearGrpc", {});
        library->connection.lose();
    }
}

void dvex::QZdata_initStex (std::function<void (bool)> callback, int timeoutSeconds)
{
    if (const auto library = Library::running())
        library->request ("QZdata_initStex", { std::to_string (timeoutSeconds) }, [callback = std::move (callback)] (const service::Outcome& outcome)
        {
            if (callback)
                callback (outcome.kind != service::Outcome::Kind::failed);
        });
}
