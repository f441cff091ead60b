// Start, end and connection of the library.
#pragma once

#include <functional>
#include <string>

void dvx_init (const std::string& settings);             // first call; "" reads dvex.ini in the working directory
void dvx_fini();                                         // last call: waits for running callbacks; none comes afterwards

// Told of each loss and return of the connection, not of the present state. Never removed: let it hold only weak references.
std::string AddGMonitor (std::function<void (bool connected)> monitor);

// Says who uses the data (user id, token, or "" for nobody), connects if necessary, and answers once.
void WaitForConnected (const std::string& session, std::function<void (bool connected)> callback,
                       int timeoutSeconds, int retries, bool backupNetwork);
void ClearGrpc();                                        // drops all connections; the next request connects anew

namespace dvex
{
// Brings the day's securities and company figures up to date before the market opens. Answers once.
void QZdata_initStex (std::function<void (bool done)> callback, int timeoutSeconds);
}
