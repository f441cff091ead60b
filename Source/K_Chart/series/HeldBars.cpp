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

// A chart holds bars: the prices of one day each, for instance. This tells whether the newest bars can be added to the
// held ones. If bars may be missing in between, or a dividend has changed past prices, all bars must be loaded again.
bool HeldBars::areContinuedBy (const Bars& newest, int period) const
{
    // The newest bars replace the held bars of the same days, and all later ones. Find the first bar that is replaced.
    const auto firstReplaced = findFirstNotBefore (bars, newest.front().time, period);
    const bool areAllReplaced = firstReplaced == bars.begin();
    const bool isNoneReplaced = firstReplaced == bars.end();

    // If all held bars are replaced, no bar with an outdated price is left.
    if (areAllReplaced)
        return true;

    // If no held bar is replaced, all newest bars are later than the held ones, and bars may be missing in between.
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

// Whether each bar of a chart holds the prices of some minutes. The other charts have bars of a day, a week or longer.
static bool areBarsOfMinutes (int period) { return period < dayBars; }

// Returns the index of the bar that holds the prices of this time, or -1 if there is none. All bars of a chart have the
// same `period`, such as a day or five minutes.
int HeldBars::indexCovering (int64_t time, int period) const
{
    // Find the bar of the same day (or week, and so on), or else the next later bar.
    const auto bar = findFirstNotBefore (bars, time, period);
    if (bar == bars.end())
        return -1;

    // All times of a day (or week, and so on) have the same number. But for bars of minutes, each time has its own.
    const bool hasSameNumber = getPeriodNumber (period, bar->time) == getPeriodNumber (period, time);

    // A bar of minutes has the time at which it ends. So 10:02 belongs to the bar of 10:05, unless the
    // bar of 10:05 is the first one.
    const bool isInMinutesBeforeBar = bar != bars.begin() && areBarsOfMinutes (period);
    return hasSameNumber || isInMinutesBeforeBar ? static_cast<int> (bar - bars.begin()) : -1;
}
