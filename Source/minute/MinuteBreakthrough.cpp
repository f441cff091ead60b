#include "minute/MinuteBreakthrough.h"

#include <numeric>

#include "QZ_Common/BeijingTime.h"
#include "minute/SeriesOperations.h"

using namespace minute_series;

namespace
{
// The number of each minute on its trading day: 09:30 is 1, 11:30 and 13:00 are 121, 15:00 is 241.
Series countMinutes (const std::vector<int64_t>& times)
{
    constexpr int startOfTrading = 9 * 3600 + 1800, startOfLunchBreak = 11 * 3600 + 1800, lunchBreak = 3600 + 1800;
    Series numbers;
    for (const auto time : times)
    {
        int secondsOfTrading = getBeijingSecondOfDay (time) - startOfTrading;
        if (getBeijingSecondOfDay (time) > startOfLunchBreak)
            secondsOfTrading -= lunchBreak;
        numbers.push_back (std::ceil (secondsOfTrading / 60.0) + 1);
    }
    return numbers;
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

// 分时冲关 marks the first two minutes of a day in which the price breaks out on heavy volume, or rises again after a pause.
const std::vector<FormulaOutput>& STZF::compute()
{
    const double circulatingLots = valueGetter ? valueGetter ("CirculateEquityA") / 100.0 : 0.0;
    const double previousClose = valueGetter ? valueGetter ("PreClose") : 0.0;

    results.clear();
    times.assign (bars.size(), 0);
    if (bars.size() < 3)                                 // each minute is compared with the two before it
        return results;

    Series price, volume, amount;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        times[i] = bars[i].time;
        price.push_back (bars[i].price);
        volume.push_back ((double) (bars[i].volume / 100));              // in lots
        amount.push_back (bars[i].amount);
    }
    const auto minute = countMinutes (times);

    // Of all minutes before each minute
    const auto usualVolume = seriesRef (seriesMA (volume, 0), 1);
    const auto deviation = seriesRef (seriesStd (volume, minute), 1);
    const auto high = seriesRef (seriesHighSoFar (price), 1), low = seriesRef (seriesLowSoFar (price), 1);
    const auto lastPrice = seriesRef (price, 1), priceBeforeLast = seriesRef (price, 2);
    const auto dayVolume = seriesCumSum (volume);        // with the minute itself, as in the average price
    const auto averagePrice = seriesDiv (seriesDiv (seriesCumSum (amount), dayVolume), 100.0);

    // More than twice the usual volume; or more than the usual volume for three minutes, and clearly more now
    const auto isTwiceUsual = seriesGreater (volume, seriesMul (usualVolume, 2.0));
    const auto isHighForThreeMinutes = seriesGreaterEqual (seriesRunLength (seriesGreater (volume, usualVolume)), 3.0);
    const auto isClearlyHigh = seriesGreater (volume, seriesAdd (usualVolume, seriesDiv (deviation, 2.0)));
    const auto isHeavy = seriesOr (isTwiceUsual, seriesAnd (isHighForThreeMinutes, isClearlyHigh));

    // On the way to a turnover of 4 % of the circulating shares, and less than 6 % up
    const auto isBrisk = seriesGreater (seriesDiv (dayVolume, circulatingLots), seriesDiv (seriesMul (minute, 0.04), 240.0));
    const auto isNotTooHigh = seriesLess (price, previousClose * 1.06);
    const auto isBeforeLastHalfHour = seriesLess (minute, 210.0);

    const auto breakout = allOf ({ isBrisk, seriesGreater (averagePrice, seriesRef (averagePrice, 1)), seriesGreater (price, high), isHeavy,
                                   isNotTooHigh, seriesGreater (minute, 15.0), isBeforeLastHalfHour });

    // Since the high that followed the latest breakout, the price has moved by less than half of the day's range
    const auto minutesSinceHigh = seriesHHVBars (price, seriesBarsSince (breakout));
    const auto moveSinceHigh = seriesSub (seriesHHV (price, minutesSinceHigh), seriesLLV (price, minutesSinceHigh));
    const auto isPause = seriesLess (moveSinceHigh, seriesDiv (seriesSub (high, low), 2.0));
    const auto hasBrokenOut = seriesGreaterEqual (seriesCount (breakout, 0), 1.0);
    const auto riseAgain = allOf ({ hasBrokenOut, seriesGreater (minutesSinceHigh, 10.0), isPause, isNotTooHigh, isHeavy, isBeforeLastHalfHour,
                                    seriesGreater (lastPrice, priceBeforeLast), seriesGreater (price, lastPrice),
                                    seriesGreater (price, averagePrice) });

    // The day's first two signals that have no other in the quarter of an hour before them
    const auto signal = seriesOr (seriesAnd (breakout, seriesGreater (minute, 45.0)), riseAgain);
    const auto alone = seriesAnd (seriesEqual (seriesCount (signal, 15), 1.0), signal);
    const auto marked = seriesAnd (seriesLessEqual (seriesCount (alone, 0), 2.0), alone);
    const auto second = seriesAnd (seriesEqual (seriesCount (marked, 0), 2.0), marked);
    results.push_back (makeMark ("一冲", 0xff00ffff, seriesAnd (marked, seriesNot (second)), price));
    results.push_back (makeMark ("双冲", 0xffff00f4, second, price));
    return results;
}
