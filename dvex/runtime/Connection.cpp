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
    void tell (bool connected) { runInTurn ([this, connected] { send (connected); }); }
};

// Each registration holds this object until it has sent a snapshot of its data. So when the last one lets go, all snapshots were sent.
class PendingSnapshots
{
public:
    explicit PendingSnapshots (std::function<void()> whenAllSent) : onAllSent (std::move (whenAllSent)) {}
    PendingSnapshots (const PendingSnapshots&) = delete;
    ~PendingSnapshots() { onAllSent(); }

private:
    const std::function<void()> onAllSent;
};

uint64_t Connection::number() const
{
    std::lock_guard lock (mutex);
    return currentNumber;
}

bool Connection::isBlocked() const
{
    std::lock_guard lock (mutex);
    return blocked;
}

void Connection::lose()
{
    std::lock_guard lock (mutex);
    disconnect();
}

// The servers can't be reached for some seconds. Without a number, that lasts until restore() is called.
void Connection::block (std::optional<int> seconds)
{
    std::lock_guard lock (mutex);
    blocked = true;
    ++latestBlockade;
    disconnect();
    if (seconds)
        executor.postAfter (Milliseconds (*seconds * 1000), [this, blockade = latestBlockade] { endBlockade (blockade); });
}

// The time for which the servers couldn't be reached is over. If that was wanted once more meanwhile, the later time counts.
void Connection::endBlockade (uint64_t blockade)
{
    {
        std::lock_guard lock (mutex);
        const bool hasAnotherBegun = blockade != latestBlockade;
        if (hasAnotherBegun)
            return;
    }
    restore();
}

// All registrations hear that the connection is lost. Called with the lock.
void Connection::disconnect()
{
    const bool isConnected = currentNumber != 0;
    if (! isConnected)
        return;
    currentNumber = 0;
    log ("The connection is lost");
    for (const auto& registration : registrations.all())
    {
        registration->connectionLost();
        if (const auto monitor = std::dynamic_pointer_cast<Monitor> (registration))
            monitor->tell (false);
    }
}

void Connection::restore()
{
    {
        std::lock_guard lock (mutex);
        blocked = false;
    }
    connectIfPossible();
}

// The servers are simulated, and so is the moment that connecting takes.
void Connection::connectIfPossible()
{
    std::lock_guard lock (mutex);
    const bool isConnected = currentNumber != 0;
    if (isConnected || blocked || isConnecting)
        return;
    isConnecting = true;
    executor.postAfter (timeToConnect, [this] { finishConnecting(); });
}

// Registrations send new snapshots of their data; each holds `snapshots` until it has done so. After the last one, monitors hear that the
// connection is there again.
void Connection::finishConnecting()
{
    std::lock_guard lock (mutex);
    isConnecting = false;
    const bool isConnected = currentNumber != 0;
    if (blocked || isConnected)
        return;
    currentNumber = ++lastNumber;
    log ("Connected");
    const auto snapshots = std::make_shared<PendingSnapshots> ([this, number = currentNumber] { tellMonitorsOfReturn (number); });
    for (const auto& registration : registrations.all())
        registration->connectionReturned (snapshots);
}

void Connection::tellMonitorsOfReturn (uint64_t number)
{
    executor.post ([this, number]
    {
        std::lock_guard lock (mutex);
        const bool wasLostMeanwhile = number != currentNumber;
        if (wasLostMeanwhile)
            return;
        for (const auto& registration : registrations.all())
            if (const auto monitor = std::dynamic_pointer_cast<Monitor> (registration))
                monitor->tell (true);
    });
}

// Answers true as soon as there is a connection, or false at the deadline.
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

std::string Connection::addMonitor (std::function<void (bool)> monitor)
{
    const auto key = "monitor " + registrations.newKey();
    registrations.add (key, std::make_shared<Monitor> (executor, "monitor", "", std::move (monitor)));
    return key;
}
}
