#include "runtime/Log.h"

#include <cstdio>
#include <ctime>
#include <mutex>

#include "market/Exchange.h"
#include "runtime/Files.h"

namespace runtime
{
// Adds a line to the log, with the time before it. A log that has become too long is kept as log.txt.old.
void log (const std::string& line)
{
    static std::mutex mutex;
    static bool isFailureTold = false;
    constexpr long sizeLimit = 2'000'000;

    const std::string file = "market/log.txt";
    std::lock_guard lock (mutex);
    makeFolder ("market");
    auto* out = std::fopen (file.c_str(), "ae");
    if (out != nullptr && std::ftell (out) > sizeLimit)
    {
        std::fclose (out);
        std::rename (file.c_str(), (file + ".old").c_str());
        out = std::fopen (file.c_str(), "ae");
    }

    const bool printed = out != nullptr && std::fprintf (out, "%s %s\n", market::timeText (std::time (nullptr)).c_str(), line.c_str()) > 0;
    const bool written = out != nullptr && std::fclose (out) == 0 && printed;      // a full disk shows only here
    if (! written && ! isFailureTold)
    {
        isFailureTold = true;
        std::fprintf (stderr, "Market data library: %s can't be written. %s\n", file.c_str(), line.c_str());
    }
}
}
