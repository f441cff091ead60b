#include "K_Chart/series/HeldBars.h"

#include <algorithm>

#include "K_Chart/series/BarPeriods.h"

namespace
{
constexpr size_t snapshotBars = 500;                     // the library sends so many after each subscription

auto firstFrom (const HeldBars::Bars& bars, int64_t number, int period)
{
    return std::lower_bound (bars.begin(), bars.end(), number, [period] (const auto& bar, int64_t wanted)
    {
        return getPeriodNumber (period, bar.time) < wanted;
    });
}
}

HeldBars::Merge HeldBars::addNewest (Bars newest, int period)
{
    if (newest.empty())
        return Merge::merged;

    const auto overlap = firstFrom (bars, getPeriodNumber (period, newest.front().time), period);
    const auto kept = static_cast<size_t> (overlap - bars.begin());
    if (kept > 0)
    {
        const bool gap = overlap == bars.end() && newest.size() >= snapshotBars;
        const auto overlapping = std::min (std::ssize (newest), bars.end() - overlap);
        const bool adjusted = overlapping > 1 && overlap->time == newest.front().time && std::abs (overlap->open - newest.front().open) > 0.00001;
        if (gap || adjusted)
            return Merge::earlierOutdated;
    }

    bars.resize (kept);
    bars.insert (bars.end(), newest.begin(), newest.end());
    chain (kept, bars.size());
    return Merge::merged;
}

int HeldBars::addEarlier (Bars earlier, int period)
{
    if (! bars.empty())
        earlier.erase (firstFrom (earlier, getPeriodNumber (period, bars.front().time), period), earlier.end());
    const auto count = earlier.size();
    if (count == 0)
        return 0;

    earlier.insert (earlier.end(), bars.begin(), bars.end());
    bars = std::move (earlier);
    chain (0, count + 1);
    return static_cast<int> (count);
}

void HeldBars::chain (size_t first, size_t end)
{
    for (size_t i = first; i < std::min (end, bars.size()); ++i)
        bars[i].previousClose = i == 0 ? bars[0].open : bars[i - 1].close;
}

int HeldBars::indexOfTime (int64_t time) const
{
    const auto found = std::lower_bound (bars.begin(), bars.end(), time, [] (const auto& bar, int64_t wanted) { return bar.time < wanted; });
    return found != bars.end() && found->time == time ? static_cast<int> (found - bars.begin()) : -1;
}

int HeldBars::indexCovering (int64_t time, int period) const
{
    const auto number = getPeriodNumber (period, time);
    const auto found = firstFrom (bars, number, period);
    // A bar within a day has the time of its end: it covers all from the end of the one before.
    const bool covers = found != bars.end() && (getPeriodNumber (period, found->time) == number || (period < dayBars && found != bars.begin()));
    return covers ? static_cast<int> (found - bars.begin()) : -1;
}
