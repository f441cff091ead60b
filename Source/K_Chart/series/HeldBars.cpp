#include "K_Chart/series/HeldBars.h"

#include <algorithm>

#include "K_Chart/series/BarPeriods.h"

namespace
{
constexpr size_t snapshotBars = 500;                     // the library sends so many after each subscription

// The first bar of the day, week, month or quarter to which a time belongs, or of a later one. The end of the list: all bars are earlier.
auto findFirstNotBefore (const HeldBars::Bars& bars, int64_t time, int period)
{
    return std::lower_bound (bars.begin(), bars.end(), getPeriodNumber (period, time), [period] (const auto& bar, int64_t number)
    {
        return getPeriodNumber (period, bar.time) < number;
    });
}
}

// Whether new bars can follow those held, or replace the latest of them. If not, all bars must be loaded anew.
bool HeldBars::areContinuedBy (const Bars& newest, int period) const
{
    const auto firstReplaced = findFirstNotBefore (bars, newest.front().time, period);
    const bool areAllReplaced = firstReplaced == bars.begin(), isNoneReplaced = firstReplaced == bars.end();
    if (areAllReplaced)
        return true;

    // After a lost connection the library sends a full snapshot. If it doesn't reach back to the bars held, some bars are missing between.
    const bool isSnapshot = newest.size() >= snapshotBars;
    if (isNoneReplaced)
        return ! isSnapshot;

    // The latest bar is still traded, and all its prices may change.
    const bool isLatestBar = newest.size() == 1 || std::next (firstReplaced) == bars.end();
    if (isLatestBar)
        return true;

    // The open of a finished bar only changes after a dividend, which adjusts the prices of all earlier bars, too.
    const bool isSameBar = firstReplaced->time == newest.front().time;
    const bool hasOpenChanged = std::abs (firstReplaced->open - newest.front().open) > 0.00001;
    return ! (isSameBar && hasOpenChanged);
}

// Puts new bars behind those held. A bar that is held already, such as that of the present day, is replaced.
void HeldBars::addNewest (const Bars& newest, int period)
{
    if (newest.empty())
        return;
    const auto firstReplaced = findFirstNotBefore (bars, newest.front().time, period);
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
        endOfNew = findFirstNotBefore (earlier, bars.front().time, period);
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
    const auto found = findFirstNotBefore (bars, time, period);
    if (found == bars.end())
        return -1;

    // The bars of hours and minutes have the time of their end. A time between the ends of two bars belongs to the later bar.
    const bool hasBarBefore = found != bars.begin();
    const bool isBetweenTwoEnds = period < dayBars && hasBarBefore;
    const bool isInSamePeriod = getPeriodNumber (period, found->time) == getPeriodNumber (period, time);
    return isBetweenTwoEnds || isInSamePeriod ? static_cast<int> (found - bars.begin()) : -1;
}
