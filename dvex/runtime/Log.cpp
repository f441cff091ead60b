#include "runtime/Log.h"

#include <cstdio>
#include <ctime>
#include <mutex>

#include "market/Exchange.h"
#include "runtime/Files.h"

namespace runtime
{
// Adds a line to the log of the market data library, with the time before it. If the log can't be written, stderr tells this once.
void log (const std::string& line)
{
    static std::mutex mutex;
    static bool isFailureTold = false;
    constexpr auto file = "market/log.txt";
    constexpr size_t sizeLimit = 2'000'000;
    std::lock_guard lock (mutex);
    makeFolder ("market");
    const bool isWritten = tryToAppendLine (file, market::timeText (std::time (nullptr)) + " " + line, sizeLimit);
    if (! isWritten && ! isFailureTold)
    {
        isFailureTold = true;
        std::fprintf (stderr, "Market data library: %s can't be written. %s\n", file, line.c_str());
    }
}
}
