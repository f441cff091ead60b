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

// Connects the program to the simulated servers. As with real servers, this takes a moment: finishConnecting() does it
// later, on another thread.
void Connection::connectIfPossible()
{
    std::lock_guard lock (mutex);

    // canConnect() is false if there is a connection already, or if the servers can't be reached.
    if (isConnecting || ! canConnect())
        return;
    isConnecting = true;
    executor.postAfter (timeToConnect, [this] { finishConnecting(); });
}

// Makes a pointer that can be copied. When the last copy of the pointer is destroyed, the task starts.
static std::shared_ptr<void> startWhenLastCopyIsGone (Executor& executor, const Executor::Task& task)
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

// The connection to the market has returned. Each registration, a callback for data such as prices, now sends the
// program the latest data. Only then do the monitors, callbacks that watch the connection, hear of its return.
void Connection::sendNewData()
{
    // The monitors hear of the return last. So tellMonitorsOf() isn't called here, but only when the last copy of the
    // pointer `heldUntilSent` is destroyed.
    const auto heldUntilSent = startWhenLastCopyIsGone (executor, [this, connection = presentConnection] { tellMonitorsOf (connection); });

    // Each registration keeps a copy of the pointer until its data is sent.
    for (const auto& registration : registrations.all())
        registration->connectionReturned (heldUntilSent);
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
