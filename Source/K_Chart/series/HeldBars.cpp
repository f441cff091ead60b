#include "K_Chart/series/HeldBars.h"

#include <algorithm>

#include "K_Chart/series/BarPeriods.h"

namespace
{
// Finds the first bar in the day, week, month or quarter of this time, or else the next later bar. Gives the end of the list if there is none.
auto findFirstNotBefore (const HeldBars::Bars& bars, int64_t time, int period)
{
    return std::lower_bound (bars.begin(), bars.end(), getPeriodNumber (period, time), [period] (const auto& bar, int64_t number)
    {
        return getPeriodNumber (period, bar.time) < number;
    });
}

// Whether bars may be missing before these. After an interruption, the newest 500 bars come at once.
bool mayBarsBeMissingBefore (const HeldBars::Bars& newest) { return newest.size() >= 500; }

// Whether the prices of a past day were adjusted for a dividend. Nothing else changes its opening price.
bool wasAdjusted (const v1::HisQuote& before, const v1::HisQuote& now)
{
    return before.time == now.time && std::abs (before.open - now.open) > 0.00001;
}
}

// Tells whether new bars (the prices of a day, for instance) fit to those that are held. They don't if bars are missing
// in between, or if past prices have changed, as they do after a dividend. All bars must then be loaded again.
bool HeldBars::areContinuedBy (const Bars& newest, int period) const
{
    // The new bars replace the held ones from here on.
    const auto firstReplaced = findFirstNotBefore (bars, newest.front().time, period);
    const bool areAllReplaced = firstReplaced == bars.begin();
    const bool isNoneReplaced = firstReplaced == bars.end();
    if (areAllReplaced)
        return true;
    if (isNoneReplaced)
        return ! mayBarsBeMissingBefore (newest);

    // Compare the first new bar with the held bar that it replaces. This needs two finished bars, as the prices of an
    // unfinished one still change with each trade. Only the last bar of each list may be unfinished.
    const auto& heldBar = *firstReplaced, &newBar = newest.front();
    const bool isHeldBarFinished = std::next (firstReplaced) != bars.end();
    const bool isNewBarFinished = newest.size() > 1;
    const bool havePastPricesChanged = isHeldBarFinished && isNewBarFinished && wasAdjusted (heldBar, newBar);
    return ! havePastPricesChanged;
}

// Adds the newest bars. They replace those of the same days and all later ones.
void HeldBars::addNewest (const Bars& newest, int period)
{
    if (newest.empty())
        return;
    const auto firstReplaced = findFirstNotBefore (bars, newest.front().time, period);
    const auto firstNew = static_cast<size_t> (firstReplaced - bars.begin());
    bars.resize (firstNew);
    bars.insert (bars.end(), newest.begin(), newest.end());
    updatePreviousCloses (firstNew);
}

// Puts earlier bars in front of those held. Some of them may be held already, and are left out. Returns how many were new.
int HeldBars::addEarlier (const Bars& earlier, int period)
{
    auto endOfNew = earlier.end();
    if (! bars.empty())
        endOfNew = findFirstNotBefore (earlier, bars.front().time, period);
    bars.insert (bars.begin(), earlier.begin(), endOfNew);
    updatePreviousCloses (0);
    return static_cast<int> (endOfNew - earlier.begin());
}

// Tells each bar from the given index on the close of the bar before. The very first bar has its own open in that place.
void HeldBars::updatePreviousCloses (size_t first)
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

// A bar of minutes has the time at which it ends, and covers the time since the bar before: 10:02 belongs to the bar of
// 10:05. Longer bars, such as days, cover only their own period.
static bool coversTimeSinceBarBefore (int period) { return period < dayBars; }

// Returns the index of the bar to which a time belongs, or -1 if there is none.
// A bar holds the prices of a period, such as a day or five minutes.
int HeldBars::indexCovering (int64_t time, int period) const
{
    const auto bar = findFirstNotBefore (bars, time, period);
    if (bar == bars.end())
        return -1;

    const bool isInPeriodOfBar = getPeriodNumber (period, bar->time) == getPeriodNumber (period, time);
    const bool isSinceBarBefore = bar != bars.begin() && coversTimeSinceBarBefore (period);
    return isInPeriodOfBar || isSinceBarBefore ? static_cast<int> (bar - bars.begin()) : -1;
}
