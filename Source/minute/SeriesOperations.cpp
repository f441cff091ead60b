#include "minute/SeriesOperations.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include "formula/kernels/Rounding.h"

namespace minute_series
{
namespace
{
constexpr double leastTrue = 9.999999974752427e-07;      // 0.000001 as a float

bool isMissing (double value)      { return value == missingValue; }
bool isTrue (double value)         { return value > leastTrue; }
bool isUnlimited (double period)   { return period == 0; }

// The values from the first to the last of these bars.
std::span<const double> valuesFromTo (const Series& x, size_t first, size_t last) { return std::span (x).subspan (first, last + 1 - first); }

// Computes each result from the bar's own value.
template <typename Function> Series eachValue (const Series& x, Function function)
{
    Series result (x.size(), missingValue);
    for (size_t i = 0; i < x.size(); ++i)
        if (! isMissing (x[i]))
            result[i] = function (x[i]);
    return result;
}

// Computes each result from the bar's own values in both series.
template <typename Function> Series eachPair (const Series& a, const Series& b, Function function)
{
    Series result (a.size(), missingValue);
    for (size_t i = 0; i < a.size(); ++i)
        if (! isMissing (a[i]) && ! isMissing (b[i]))
            result[i] = function (a[i], b[i]);
    return result;
}

// Computes each result from the one before it and the bar's own value. The first value is its own result.
template <typename Function> Series runningResults (const Series& x, Function next)
{
    Series result (x.size(), missingValue);
    const auto first = firstValidIndex (x);
    for (size_t i = first; i < x.size(); ++i)
        result[i] = i == first ? x[i] : next (result[i - 1], x[i]);
    return result;
}

// Computes each result from the latest values, as many as the period says. A period of 0 means all values so far.
template <typename Function> Series eachWindow (const Series& x, int period, Function function)
{
    Series result (x.size(), missingValue);
    const auto first = firstValidIndex (x);
    for (size_t i = first; i < x.size(); ++i)
    {
        const auto valuesSoFar = valuesFromTo (x, first, i);
        const size_t length = period > 0 ? (size_t) period : valuesSoFar.size();
        if (length <= valuesSoFar.size())
            result[i] = function (valuesSoFar.last (length));
    }
    return result;
}

// Finds the values that count for one result of an indicator, such as the highest price of the latest 20 minutes.
// Each bar stands for a minute, and has a period of its own: so many of the latest values count.
std::span<const double> valuesOfPeriod (const Series& values, const Series& periodOfBar, size_t bar)
{
    // Without a valid period, only the bar's own value counts. The condition also holds for NaN, unlike `period < 1`.
    const double period = periodOfBar[bar];
    const bool isMissingOrBelowOne = ! (period >= 1);
    if (isMissingOrBelowOne)
        return std::span (values).subspan (bar, 1);

    // Values before the first bar that has a period never count.
    const auto valuesSinceFirstPeriod = valuesFromTo (values, firstValidIndex (periodOfBar), bar);
    return valuesSinceFirstPeriod.last (std::min ((size_t) period, valuesSinceFirstPeriod.size()));
}

// Computes a result for each bar of a chart (each minute, for instance), such as the highest of the latest 5 values of
// `x`. `periods` tells for each bar how many values count: 5 in the example. If the period of a bar is unlimited, all
// values so far count, and the caller has already computed the result.
template <typename Function> Series eachPeriod (const Series& x, const Series& periods, const Series& resultsOfUnlimitedPeriods, Function function)
{
    Series result (x.size(), missingValue);
    for (size_t bar = firstValidIndex (x); bar < x.size(); ++bar)
        if (isUnlimited (periods[bar]))
            result[bar] = resultsOfUnlimitedPeriods[bar];
        else
            result[bar] = function (valuesOfPeriod (x, periods, bar));
    return result;
}

double averageOf (std::span<const double> values) { return std::accumulate (values.begin(), values.end(), 0.0) / (double) values.size(); }

// The average of the values. If only a rounding error tells it from the newest value, it is exactly this value.
double preciseAverageOf (std::span<const double> values) { return removeRoundingError (averageOf (values), values.back()); }

// How far the values are from their average: the squares of all distances, added up.
double sumOfSquaredDistances (std::span<const double> values)
{
    const double average = averageOf (values);
    double sum = 0;
    for (const double value : values)
        sum += (value - average) * (value - average);
    return sum;
}

// How many values follow the highest one.
double countSinceHighest (std::span<const double> values) { return (double) (values.end() - std::ranges::max_element (values) - 1); }

// For each bar, how many bars ago the highest value so far was.
Series countSinceHighestSoFar (const Series& x)
{
    Series result (x.size(), missingValue);
    size_t barOfHighest = firstValidIndex (x);
    for (size_t bar = barOfHighest; bar < x.size(); ++bar)
    {
        if (x[bar] >= x[barOfHighest])
            barOfHighest = bar;
        result[bar] = (double) (bar - barOfHighest);
    }
    return result;
}

double larger (double a, double b)  { return std::max (a, b); }
double smaller (double a, double b) { return std::min (a, b); }
double highestOf (std::span<const double> values) { return std::accumulate (values.begin(), values.end(), values.back(), larger); }
double lowestOf (std::span<const double> values)  { return std::accumulate (values.begin(), values.end(), values.back(), smaller); }
}

size_t firstValidIndex (const Series& x) { return (size_t) (std::find_if_not (x.begin(), x.end(), isMissing) - x.begin()); }

Series seriesFill (size_t count, double value) { return Series (count, value); }

// For each bar, the value so many bars before it.
Series seriesRef (const Series& x, int bars)
{
    Series result (x.size(), missingValue);
    if (bars >= 0 && (size_t) bars < x.size())
        std::copy (x.begin(), x.end() - bars, result.begin() + bars);
    return result;
}

// The average of the latest values, as many as the period says. A period of 0 means all values so far.
Series seriesMA (const Series& x, int period) { return eachWindow (x, period, preciseAverageOf); }

// An average made of the one before it and the new value, whose weight is 2 / (period + 1).
Series seriesEMA (const Series& x, int period)
{
    return runningResults (x, [period] (double last, double value) { return ((period - 1) * last + 2.0 * value) / (period + 1); });
}

// An average made of the one before it and the new value, whose weight is 1 / period.
Series seriesSMA (const Series& x, int period)
{
    return runningResults (x, [period] (double last, double value) { return ((period - 1) * last + value) / period; });
}

Series seriesCumSum (const Series& x)    { return runningResults (x, std::plus<double>()); }
Series seriesHighSoFar (const Series& x) { return runningResults (x, larger); }
Series seriesLowSoFar (const Series& x)  { return runningResults (x, smaller); }

// In how many of the latest bars the condition holds. A period of 0 means all bars so far.
Series seriesCount (const Series& condition, int period)
{
    return eachWindow (condition, period, [] (std::span<const double> values) { return (double) std::ranges::count_if (values, isTrue); });
}

Series seriesHHV (const Series& x, const Series& periods) { return eachPeriod (x, periods, seriesHighSoFar (x), highestOf); }
Series seriesLLV (const Series& x, const Series& periods) { return eachPeriod (x, periods, seriesLowSoFar (x), lowestOf); }

// For each bar, how many bars ago the highest value of its period was.
Series seriesHHVBars (const Series& x, const Series& periods) { return eachPeriod (x, periods, countSinceHighestSoFar (x), countSinceHighest); }

// For each bar, the standard deviation of the latest values. Its period says how many values count: at least two.
Series seriesStd (const Series& x, const Series& periods)
{
    Series result (x.size(), missingValue);
    const auto first = std::max (firstValidIndex (x), firstValidIndex (periods));
    for (size_t i = first; i < x.size(); ++i)
    {
        const auto valuesSoFar = valuesFromTo (x, first, i);
        const auto period = (size_t) std::max (0.0, periods[i]);
        if (period >= 2 && period <= valuesSoFar.size())
            result[i] = std::sqrt (sumOfSquaredDistances (valuesSoFar.last (period)) / (double) (period - 1));
    }
    return result;
}

// The standard deviation of all values together.
double seriesStdAll (const Series& x) { return x.empty() ? 0.0 : std::sqrt (sumOfSquaredDistances (x) / (double) x.size()); }

// How long ago the condition last held: 1 at a bar where it holds, 2 at the next one, and so on.
Series seriesBarsSince (const Series& condition)
{
    Series result (condition.size(), missingValue);
    for (size_t i = firstValidIndex (condition); i < condition.size(); ++i)
        if (isTrue (condition[i]))
            result[i] = 1.0;
        else if (i > 0 && ! isMissing (result[i - 1]))
            result[i] = result[i - 1] + 1.0;
    return result;
}

// For how many bars in a row the condition has held, this bar included.
Series seriesRunLength (const Series& condition)
{
    Series result (condition.size(), 0.0);
    for (size_t i = 0; i < condition.size(); ++i)
        if (condition[i] > 0.0)
            result[i] = i > 0 ? result[i - 1] + 1.0 : 1.0;
    return result;
}

// 1 where the condition doesn't hold, and 0 where it holds.
Series seriesNot (const Series& condition)
{
    Series result (condition.size(), missingValue);
    for (size_t i = firstValidIndex (condition); i < result.size(); ++i)
        result[i] = isTrue (condition[i]) ? 0.0 : 1.0;
    return result;
}

Series seriesAbs (const Series& x)                  { return eachValue (x, [] (double value) { return std::abs (value); }); }
Series seriesMaxWith (const Series& x, int least)   { return eachValue (x, [least] (double value) { return std::max (value, (double) least); }); }

Series seriesAdd (const Series& a, const Series& b) { return eachPair (a, b, std::plus<double>()); }
Series seriesSub (const Series& a, const Series& b) { return eachPair (a, b, std::minus<double>()); }
Series seriesAdd (const Series& a, double k)        { return seriesAdd (a, seriesFill (a.size(), k)); }
Series seriesMul (const Series& a, double k)        { return eachValue (a, [k] (double value) { return value * k; }); }
Series seriesDiv (const Series& a, const Series& b) { return eachPair (a, b, [] (double x, double y) { return y == 0.0 ? missingValue : x / y; }); }
Series seriesDiv (const Series& a, double k)        { return seriesDiv (a, seriesFill (a.size(), k)); }

Series seriesGreater (const Series& a, const Series& b) { return eachPair (a, b, std::greater<double>()); }
Series seriesLess (const Series& a, const Series& b)    { return eachPair (a, b, std::less<double>()); }
Series seriesGreater (const Series& a, double k)        { return seriesGreater (a, seriesFill (a.size(), k)); }
Series seriesLess (const Series& a, double k)           { return seriesLess (a, seriesFill (a.size(), k)); }
Series seriesGreaterEqual (const Series& a, double k)   { return eachValue (a, [k] (double value) { return value >= k; }); }
Series seriesLessEqual (const Series& a, double k)      { return eachValue (a, [k] (double value) { return value <= k; }); }
Series seriesEqual (const Series& a, const Series& b)   { return eachPair (a, b, [] (double x, double y) { return std::abs (x - y) <= 0.000001; }); }
Series seriesEqual (const Series& a, double k)          { return seriesEqual (a, seriesFill (a.size(), k)); }
Series seriesAnd (const Series& a, const Series& b)     { return eachPair (a, b, std::logical_and<double>()); }
Series seriesOr (const Series& a, const Series& b)      { return eachPair (a, b, std::logical_or<double>()); }
}
