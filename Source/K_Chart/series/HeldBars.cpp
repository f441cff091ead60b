#include "K_Chart/series/HeldBars.h"

#include <algorithm>

#include "K_Chart/series/BarPeriods.h"

namespace
{
constexpr size_t snapshotBars = 500;                     // the library sends so many after each subscription

// The first bar whose day, week, month or quarter has this number or a later one.
auto findPeriod (const HeldBars::Bars& bars, int64_t number, int period)
{
    return std::lower_bound (bars.begin(), bars.end(), number, [period] (const auto& bar, int64_t wanted)
    {
        return getPeriodNumber (period, bar.time) < wanted;
    });
}
}

// Puts new bars behind those held, and in place of those of the same periods. earlierOutdated: the bars held must be loaded anew.
HeldBars::Merge HeldBars::addNewest (Bars newest, int period)
{
    if (newest.empty())
        return Merge::merged;

    const auto firstReplaced = findPeriod (bars, getPeriodNumber (period, newest.front().time), period);
    const auto numberKept = static_cast<size_t> (firstReplaced - bars.begin());
    if (numberKept > 0)
    {
        // A full snapshot that begins after all held bars: some bars are missing between, as after a lost connection.
        const bool hasGap = firstReplaced == bars.end() && newest.size() >= snapshotBars;

        // A dividend changes the adjusted prices of all earlier bars. The latest bar doesn't show it: its prices change anyway.
        const auto numberInBoth = std::min (std::ssize (newest), bars.end() - firstReplaced);
        const bool havePricesChanged = numberInBoth > 1 && firstReplaced->time == newest.front().time
                                    && std::abs (firstReplaced->open - newest.front().open) > 0.00001;
        if (hasGap || havePricesChanged)
            return Merge::earlierOutdated;
    }

    bars.resize (numberKept);
    bars.insert (bars.end(), newest.begin(), newest.end());
    setPreviousCloses (numberKept, bars.size());
    return Merge::merged;
}

// Puts bars in front of those held. Returns how many of them were new.
int HeldBars::addEarlier (Bars earlier, int period)
{
    if (! bars.empty())
        earlier.erase (findPeriod (earlier, getPeriodNumber (period, bars.front().time), period), earlier.end());
    const auto count = earlier.size();
    if (count == 0)
        return 0;

    earlier.insert (earlier.end(), bars.begin(), bars.end());
    bars = std::move (earlier);
    setPreviousCloses (0, count + 1);                    // also of the bar that was the first before
    return static_cast<int> (count);
}

// Each bar also tells the close of the bar before it. The very first bar has its own open in that place.
void HeldBars::setPreviousCloses (size_t first, size_t end)
{
    for (size_t i = first; i < std::min (end, bars.size()); ++i)
        bars[i].previousClose = i == 0 ? bars[0].open : bars[i - 1].close;
}

// -1: no bar has exactly this time.
int HeldBars::indexOfTime (int64_t time) const
{
    const auto found = std::lower_bound (bars.begin(), bars.end(), time, [] (const auto& bar, int64_t wanted) { return bar.time < wanted; });
    return found != bars.end() && found->time == time ? static_cast<int> (found - bars.begin()) : -1;
}

// The bar to which a time belongs, for instance the month of a day. -1: there is none.
int HeldBars::indexCovering (int64_t time, int period) const
{
    const auto number = getPeriodNumber (period, time);
    const auto found = findPeriod (bars, number, period);
    if (found == bars.end())
        return -1;

    // A bar within a day has the time of its end, and begins where the bar before it ends. So nobody knows where the first bar begins.
    const bool isBetweenTwoEnds = period < dayBars && found != bars.begin();
    const bool covers = isBetweenTwoEnds || getPeriodNumber (period, found->time) == number;
    return covers ? static_cast<int> (found - bars.begin()) : -1;
}
