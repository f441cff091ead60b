#include "runtime/Log.h"

#include <cstdio>
#include <ctime>
#include <mutex>

#include "market/Exchange.h"
#include "runtime/Files.h"

namespace runtime
{
// The market data library simulates a stock exchange. This adds a line to its log, with the time before it.
void log (const std::string& line)
{
    static std::mutex mutex;
    static bool isFailureTold = false;
    constexpr auto file = "market/log.txt";

    // When the log has more bytes than this, it is renamed, and a new one begins.
    constexpr size_t sizeLimit = 2'000'000;
    std::lock_guard lock (mutex);
    makeFolder ("market");
    const auto lineWithTime = market::timeText (std::time (nullptr)) + " " + line;
    const bool isWritten = tryToAppendLine (file, lineWithTime, sizeLimit);

    // Tells only once that the log can't be written, and not for each line.
    if (! isWritten && ! isFailureTold)
    {
        isFailureTold = true;
        std::fprintf (stderr, "Market data library: %s can't be written. %s\n", file, line.c_str());
    }
}
}
