// The connection to the market's servers, as the program notices it.
#pragma once

#include <optional>

#include "runtime/Registrations.h"

namespace runtime
{
class Connection
{
public:
    Connection (Executor& threads, Registrations& registered) : executor (threads), registrations (registered) {}

    // Grows with each new connection; 0 while there is none. What began under another number has failed.
    uint64_t number() const { std::lock_guard lock (mutex); return presentConnection; }
    bool isConnected() const { return number() != 0; }

    void lose() { std::lock_guard lock (mutex); disconnect(); }  // the next request connects anew
    void block (std::optional<int> seconds);                   // unreachable for a while, or until restore()
    void restore();
    void connectIfPossible();                                  // not at once: connecting takes a moment
    bool isBlocked() const { std::lock_guard lock (mutex); return blocked; }
    void waitUntilConnected (Clock::time_point deadline, std::function<void (bool)> answer);

    std::string addMonitor (std::function<void (bool)> monitor);

private:
    bool hasConnection() const { return presentConnection != 0; }      // the caller holds the lock
    bool canConnect() const { return ! blocked && ! hasConnection(); }
    void disconnect(), finishConnecting(), sendNewData();
    void endOutage (uint64_t outage), tellMonitorsOf (uint64_t connection);

    Executor& executor;
    Registrations& registrations;
    mutable std::mutex mutex;
    uint64_t presentConnection = 1, latestConnection = 1;      // their numbers; 0: there is no connection at present
    uint64_t latestOutage = 0;                                 // counts the calls of block()
    bool blocked = false, isConnecting = false;
};
}
