#include "runtime/Connection.h"

#include <utility>

#include "runtime/Log.h"

namespace runtime
{
constexpr Milliseconds timeToConnect { 30 };

class Monitor : public Callback<bool>
{
public:
    using Callback::Callback;
    void tell (bool connected) { run ([this, connected] { send (connected); }); }
};

// Each registration holds it until it has sent its snapshot. When the last one lets go, all were sent.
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

void Connection::lose() { cut (false); }

void Connection::block (std::optional<int> seconds)
{
    cut (true);
    if (! seconds)
        return;
    std::lock_guard lock (mutex);
    executor.postAfter (Milliseconds (*seconds * 1000), [this, number = blocks]
    {
        {
            std::lock_guard inner (mutex);
            if (number != blocks)
                return;                                        // restored and lost again meanwhile
        }
        restore();
    });
}

void Connection::cut (bool blockedNow)
{
    std::lock_guard lock (mutex);
    if (blockedNow)
    {
        blocked = true;
        ++blocks;
    }
    if (std::exchange (currentNumber, 0) == 0)
        return;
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

void Connection::connectIfPossible()
{
    std::lock_guard lock (mutex);
    if (currentNumber != 0 || blocked || std::exchange (connecting, true))
        return;
    executor.postAfter (timeToConnect, [this] { returned(); });
}

// The connection is there again. Registrations send new snapshots of their data, and after the last of these, monitors hear of it.
void Connection::returned()
{
    std::lock_guard lock (mutex);
    connecting = false;
    const bool isConnected = currentNumber != 0;
    if (blocked || isConnected)
        return;
    currentNumber = ++lastNumber;
    log ("Connected");
    const auto snapshots = std::make_shared<PendingSnapshots> ([this, number = currentNumber] { tellMonitors (number); });
    for (const auto& registration : registrations.all())
        registration->connectionReturned (snapshots);
}

// Unless that connection was lost meanwhile.
void Connection::tellMonitors (uint64_t number)
{
    executor.post ([this, number]
    {
        std::lock_guard lock (mutex);
        if (number != currentNumber)
            return;
        for (const auto& registration : registrations.all())
            if (const auto monitor = std::dynamic_pointer_cast<Monitor> (registration))
                monitor->tell (true);
    });
}

void Connection::wait (Clock::time_point deadline, std::function<void (bool)> answer)
{
    if (number() != 0)
        answer (true);
    else if (Clock::now() >= deadline)
        answer (false);
    else
    {
        connectIfPossible();
        executor.postAfter (Milliseconds (50), [this, deadline, answer = std::move (answer)] { wait (deadline, answer); });
    }
}

std::string Connection::addMonitor (std::function<void (bool)> monitor)
{
    const auto key = "monitor " + registrations.newKey();
    registrations.add (key, std::make_shared<Monitor> (executor, "monitor", "", std::move (monitor)));
    return key;
}
}
