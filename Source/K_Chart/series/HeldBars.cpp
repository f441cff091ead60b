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

// Whether new bars can follow those held, or replace the latest of them. If not, all bars must be loaded anew.
bool HeldBars::areContinuedBy (const Bars& newest, int period) const
{
    const auto firstReplaced = findPeriod (bars, getPeriodNumber (period, newest.front().time), period);
    if (firstReplaced == bars.begin())                   // all bars held are replaced
        return true;

    // After a lost connection the library sends a full snapshot. If it doesn't reach back to the bars held, some bars are missing between.
    const bool areAllKept = firstReplaced == bars.end();
    if (areAllKept)
        return newest.size() < snapshotBars;

    // A dividend changes the adjusted prices of all earlier bars. The latest bar can't show that, as its prices change anyway.
    const bool isLatestBar = newest.size() == 1 || std::next (firstReplaced) == bars.end();
    const bool hasSamePrice = std::abs (firstReplaced->open - newest.front().open) <= 0.00001;
    return isLatestBar || hasSamePrice;
}

// Puts new bars behind those held. A bar that is held already, such as that of the present day, is replaced.
void HeldBars::addNewest (const Bars& newest, int period)
{
    if (newest.empty())
        return;
    const auto firstReplaced = findPeriod (bars, getPeriodNumber (period, newest.front().time), period);
    const auto numberKept = static_cast<size_t> (firstReplaced - bars.begin());
    bars.resize (numberKept);
    bars.insert (bars.end(), newest.begin(), newest.end());
    setPreviousCloses (numberKept);
}

// Puts earlier bars in front of those held. Some of them may be held already, and are left out. Returns how many were new.
int HeldBars::addEarlier (const Bars& earlier, int period)
{
    auto endOfNew = earlier.end();
    if (! bars.empty())
        endOfNew = findPeriod (earlier, getPeriodNumber (period, bars.front().time), period);
    bars.insert (bars.begin(), earlier.begin(), endOfNew);
    setPreviousCloses (0);
    return static_cast<int> (endOfNew - earlier.begin());
}

// Tells each bar from the given index on the close of the bar before. The very first bar has its own open in that place.
void HeldBars::setPreviousCloses (size_t first)
{
    for (size_t i = first; i < bars.size(); ++i)
        bars[i].previousClose = i == 0 ? bars[0].open : bars[i - 1].close;
}

// -1: no bar has exactly this time.
int HeldBars::indexOfTime (int64_t time) const
{
    const auto found = std::lower_bound (bars.begin(), bars.end(), time, [] (const auto& bar, int64_t wanted) { return bar.time < wanted; });
    return found != bars.end() && found->time == time ? static_cast<int> (found - bars.begin()) : -1;
}

// The index of the bar to which a time belongs, such as the bar of a month for one of its days. -1: there is none.
int HeldBars::indexCovering (int64_t time, int period) const
{
    const auto number = getPeriodNumber (period, time);
    const auto found = findPeriod (bars, number, period);
    if (found == bars.end())
        return -1;

    // The bars of hours and minutes have the time of their end. A time between the ends of two bars belongs to the later bar.
    const bool isBetweenTwoBars = period < dayBars && found != bars.begin();
    const bool isInSamePeriod = getPeriodNumber (period, found->time) == number;
    return isBetweenTwoBars || isInSamePeriod ? static_cast<int> (found - bars.begin()) : -1;
}
