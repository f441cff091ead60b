#include "minute/MinuteBreakthrough.h"

#include <numeric>

#include "minute/SeriesOperations.h"

using namespace minute_series;

namespace
{
// The number of each minute on its trading day: 09:30 is 1, 11:30 and 13:00 are 121, 15:00 is 241.
Series countMinutes (const std::vector<int64_t>& times)
{
    constexpr double open = 9.5 * 3600, noon = 11.5 * 3600, lunchBreak = 1.5 * 3600;
    const auto seconds = seriesTimeOfDay (times);
    const auto start = seriesIf (seriesLessEqual (seconds, noon), seriesFill (times.size(), open), seriesFill (times.size(), open + lunchBreak));
    return seriesAdd (seriesCeiling (seriesDiv (seriesSub (seconds, start), 60.0)), 1.0);
}

Series allOf (std::initializer_list<Series> conditions)
{
    return std::accumulate (conditions.begin() + 1, conditions.end(), *conditions.begin(), seriesAnd);
}

// A text at the price line, such as ★一冲, at each minute in which the condition holds.
FormulaOutput makeMark (const std::string& name, uint32_t colour, Series condition, const Series& prices)
{
    auto mark = std::make_shared<QZFormulaDraw>();
    mark->name = name;
    mark->values = std::move (condition);
    mark->prices = prices;
    mark->label = "★" + name;
    mark->colour = colour;
    return { .draw = std::move (mark) };
}
}

const std::vector<FormulaOutput>& STZF::compute()
{
    const double capital = valueGetter ? valueGetter ("CirculateEquityA") / 100.0 : 0.0;     // in hands, like the volume
    const double previousClose = valueGetter ? valueGetter ("PreClose") : 0.0;

    results.clear();
    times.assign (bars.size(), 0);
    if (bars.size() < 3)
        return results;

    Series price, volume, amount;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        times[i] = bars[i].time;
        price.push_back (bars[i].price);
        volume.push_back ((double) (bars[i].volume / 100));
        amount.push_back (bars[i].amount);
    }
    const auto minute = countMinutes (times);

    // The day up to the minute before
    const auto usualVolume = seriesRef (seriesMA (volume, 0), 1);
    const auto deviation = seriesRef (seriesStd (volume, minute), 1);
    const auto high = seriesRef (seriesHighSoFar (price), 1), low = seriesRef (seriesLowSoFar (price), 1);
    const auto last = seriesRef (price, 1), beforeLast = seriesRef (price, 2);
    const auto dayVolume = seriesCumSum (volume);
    const auto average = seriesDiv (seriesDiv (seriesCumSum (amount), dayVolume), 100.0);

    // More than twice the usual volume, or above it for three minutes and now clearly
    const auto heavy = seriesOr (seriesGreater (volume, seriesMul (usualVolume, 2.0)),
                                 seriesAnd (seriesGreaterEqual (seriesRunLength (seriesGreater (volume, usualVolume)), 3.0),
                                            seriesGreater (volume, seriesAdd (usualVolume, seriesDiv (deviation, 2.0)))));

    // On the way to a turnover of 4 % of the circulating shares, and less than 6 % up
    const auto brisk = seriesGreater (seriesDiv (dayVolume, capital), seriesDiv (seriesMul (minute, 0.04), 240.0));
    const auto notTooHigh = seriesLess (price, previousClose * 1.06);
    const auto beforeEnd = seriesLess (minute, 210.0);

    const auto breakout = allOf ({ brisk, seriesGreater (average, seriesRef (average, 1)), seriesGreater (price, high), heavy, notTooHigh,
                                   seriesGreater (minute, 15.0), beforeEnd });

    // A pause since the latest breakout's high that took less than half of the day's range
    const auto sinceHigh = seriesHHVBars (price, seriesBarsSince (breakout));
    const auto pause = seriesLess (seriesSub (seriesHHV (price, sinceHigh), seriesLLV (price, sinceHigh)), seriesDiv (seriesSub (high, low), 2.0));
    const auto riseAgain = allOf ({ seriesGreaterEqual (seriesCount (breakout, 0), 1.0), seriesGreater (sinceHigh, 10.0), pause, notTooHigh, heavy,
                                    seriesGreater (last, beforeLast), seriesGreater (price, last), seriesGreater (price, average), beforeEnd });

    // The day's first two signals that have no other in the quarter of an hour before them
    const auto signal = seriesOr (seriesAnd (breakout, seriesGreater (minute, 45.0)), riseAgain);
    const auto alone = seriesAnd (seriesEqual (seriesCount (signal, 15), 1.0), signal);
    const auto marked = seriesAnd (seriesLessEqual (seriesCount (alone, 0), 2.0), alone);
    const auto second = seriesAnd (seriesEqual (seriesCount (marked, 0), 2.0), marked);
    results.push_back (makeMark ("一冲", 0xff00ffff, seriesAnd (marked, seriesNot (second)), price));
    results.push_back (makeMark ("双冲", 0xffff00f4, second, price));
    return results;
}
