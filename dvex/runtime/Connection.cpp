#include "runtime/Connection.h"

#include "runtime/Log.h"

namespace runtime
{
constexpr Milliseconds timeToConnect { 30 };

// A callback that hears of each loss and return of the connection.
class Monitor : public Callback<bool>
{
public:
    using Callback::Callback;
    void connectionLost() override { runInTurn ([this] { send (false); }); }
    void tellOfReturn() { runInTurn ([this] { send (true); }); }
};

// Simulates that the servers can't be reached, either for some seconds or until restore() is called.
void Connection::block (std::optional<int> seconds)
{
    std::lock_guard lock (mutex);
    blocked = true;
    ++latestOutage;                                      // so that the end of an earlier outage doesn't end this one
    disconnect();
    if (seconds)
        executor.postAfter (Milliseconds (*seconds * 1000), [this, outage = latestOutage] { endOutage (outage); });
}

// The time of a simulated outage is over. If another outage has begun since, the servers stay out of reach until that one ends.
void Connection::endOutage (uint64_t outage)
{
    std::unique_lock lock (mutex);
    if (outage != latestOutage)
        return;
    lock.unlock();
    restore();
}

// All registrations hear that the connection is lost. The caller holds the lock.
void Connection::disconnect()
{
    if (! hasConnection())
        return;
    presentConnection = 0;
    log ("The connection is lost");
    for (const auto& registration : registrations.all())
        registration->connectionLost();
}

// Ends a simulated outage, and connects again.
void Connection::restore()
{
    std::unique_lock lock (mutex);
    blocked = false;
    lock.unlock();
    connectIfPossible();
}

// Connects to the simulated servers after a moment, unless the program is connected already or they can't be reached.
void Connection::connectIfPossible()
{
    std::lock_guard lock (mutex);
    if (isConnecting || ! canConnect())
        return;
    isConnecting = true;
    executor.postAfter (timeToConnect, [this] { finishConnecting(); });
}

// Makes an object that starts a task as soon as nobody holds it any more.
static std::shared_ptr<void> startWhenNobodyHoldsIt (Executor& executor, const Executor::Task& task)
{
    return { nullptr, [&executor, task] (void*) { executor.post (task); } };
}

// Connects to the simulated servers if they can still be reached, and sends the program new data.
void Connection::finishConnecting()
{
    std::lock_guard lock (mutex);
    isConnecting = false;
    if (! canConnect())
        return;
    presentConnection = ++latestConnection;
    log ("Connected");
    sendNewData();
}

// Has all registrations send new data, and hold a shared object meanwhile. When the last one releases it, monitors hear that the connection is back.
void Connection::sendNewData()
{
    const auto heldUntilSent = startWhenNobodyHoldsIt (executor, [this, connection = presentConnection] { tellMonitorsOf (connection); });
    for (const auto& registration : registrations.all())
        registration->connectionReturned (heldUntilSent);        // holds the object until the new data is sent
}

// Monitors hear that the connection has returned, unless it was lost again since.
void Connection::tellMonitorsOf (uint64_t connection)
{
    std::lock_guard lock (mutex);
    if (connection != presentConnection)
        return;
    for (const auto& registration : registrations.all())
        if (const auto monitor = std::dynamic_pointer_cast<Monitor> (registration))
            monitor->tellOfReturn();
}

// Connects if necessary, and answers true as soon as there is a connection, or false at the deadline.
void Connection::waitUntilConnected (Clock::time_point deadline, std::function<void (bool)> answer)
{
    constexpr Milliseconds pauseBetweenLooks { 50 };
    if (isConnected())
        answer (true);
    else if (Clock::now() >= deadline)
        answer (false);
    else
    {
        connectIfPossible();
        executor.postAfter (pauseBetweenLooks, [this, deadline, answer = std::move (answer)] { waitUntilConnected (deadline, answer); });
    }
}

// The function hears true at each return of the connection, and false at each loss. The result is the key of its registration.
std::string Connection::addMonitor (std::function<void (bool)> monitor)
{
    const auto key = "monitor " + registrations.newKey();
    registrations.add (key, std::make_shared<Monitor> (executor, "monitor", "", std::move (monitor)));  // its name in the log, and no label
    return key;
}
}
