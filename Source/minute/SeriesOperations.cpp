#include "minute/SeriesOperations.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "QZ_Common/BeijingTime.h"
#include "formula/kernels/Rounding.h"

namespace minute_series
{
namespace
{
constexpr double leastTrue = 9.999999974752427e-07;      // 0.000001 as a float
constexpr int allBarsSoFar = 0, onlyThisBar = -1;        // in place of a period

bool isMissing (double value) { return value == missingValue; }
bool isTrue (double value)    { return value > leastTrue; }

template <typename Function> Series eachValue (const Series& x, Function function)
{
    Series result (x.size(), missingValue);
    for (size_t i = 0; i < x.size(); ++i)
        if (! isMissing (x[i]))
            result[i] = function (x[i]);
    return result;
}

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

// For each bar, the sum over the latest bars, as many as the period says; a period of 0 means all so far. The function says what a bar adds.
template <typename Value> Series windowSums (const Series& x, int period, Value value)
{
    Series result (x.size(), missingValue);
    const auto first = firstValidIndex (x), length = (size_t) std::max (0, period);
    const bool hasPeriod = length > 0;
    for (size_t i = hasPeriod ? first + length - 1 : first; i < x.size(); ++i)
    {
        double sum = 0.0;
        for (size_t j = hasPeriod ? i + 1 - length : first; j <= i; ++j)
            sum += value (x[j]);
        result[i] = sum;
    }
    return result;
}

// The first of so many bars that end with bar i. None of them lies before the first bar that has a period.
size_t windowStart (size_t i, int length, size_t firstPeriod)
{
    const auto start = (int64_t) i - length + 1;
    return (size_t) std::max (start, (int64_t) firstPeriod);
}

// For each bar, the best value of the latest bars, as many as its period says.
template <typename Better> Series extremes (const Series& x, const Series& periods, Better better)
{
    Series result (x.size(), missingValue);
    const auto bestSoFar = runningResults (x, better);
    const auto firstPeriod = firstValidIndex (periods);
    for (size_t i = firstValidIndex (x); i < x.size(); ++i)
    {
        const int length = isMissing (periods[i]) ? onlyThisBar : (int) (periods[i] + 0.5);
        result[i] = length == allBarsSoFar ? bestSoFar[i] : x[i];
        if (length > 0)
            for (size_t j = windowStart (i, length, firstPeriod); j < i; ++j)
                result[i] = better (result[i], x[j]);
    }
    return result;
}

double sumOfSquaredDistances (Series::const_iterator start, Series::const_iterator end, double mean)
{
    return std::accumulate (start, end, 0.0, [mean] (double sum, double value) { return sum + (value - mean) * (value - mean); });
}

double larger (double a, double b)  { return std::max (a, b); }
double smaller (double a, double b) { return std::min (a, b); }
}

size_t firstValidIndex (const Series& x)
{
    return (size_t) (std::find_if_not (x.begin(), x.end(), isMissing) - x.begin());
}

Series seriesFill (size_t count, double value) { return Series (count, value); }

//======================================================================================================================
// For each bar, the value so many bars before it.
Series seriesRef (const Series& x, int bars)
{
    Series result (x.size(), missingValue);
    if (bars >= 0 && (size_t) bars < x.size())
        std::copy (x.begin(), x.end() - bars, result.begin() + bars);
    return result;
}

// The average of the latest values, as many as the period says. A period of 0 means all values so far.
Series seriesMA (const Series& x, int period)
{
    auto result = windowSums (x, period, [] (double value) { return value; });
    const auto first = firstValidIndex (x);
    for (size_t i = first; i < x.size(); ++i)
    {
        const double numValues = period > 0 ? period : (double) (i - first + 1);
        if (! isMissing (result[i]))
            result[i] = removeRoundingError (result[i] / numValues, x[i]);       // equal values have exactly themselves as their average
    }
    return result;
}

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
    return windowSums (condition, period, [] (double value) { return isTrue (value) ? 1.0 : 0.0; });
}

//======================================================================================================================
Series seriesHHV (const Series& x, const Series& periods) { return extremes (x, periods, larger); }
Series seriesLLV (const Series& x, const Series& periods) { return extremes (x, periods, smaller); }

// For each bar, how many bars ago the highest of the latest values was. Each bar has its own period.
Series seriesHHVBars (const Series& x, const Series& periods)
{
    Series result (x.size(), missingValue);
    const auto first = firstValidIndex (x), firstPeriod = firstValidIndex (periods);
    size_t highestSoFar = first;
    for (size_t i = first; i < x.size(); ++i)
    {
        if (x[i] >= x[highestSoFar])                     // of equal values, the latest one counts
            highestSoFar = i;

        const int length = isMissing (periods[i]) ? onlyThisBar : (int) periods[i];
        result[i] = length == allBarsSoFar ? (double) (i - highestSoFar) : 0.0;
        if (length > 0)
        {
            const auto start = x.begin() + (int64_t) windowStart (i, length, firstPeriod), now = x.begin() + (int64_t) i;
            result[i] = (double) (now - std::max_element (start, now + 1));      // of equal values, the earliest one counts
        }
    }
    return result;
}

// The standard deviation of the latest values, taken as a sample. Each bar has its own period.
Series seriesStd (const Series& x, const Series& periods)
{
    Series result (x.size(), missingValue);
    const auto first = std::max (firstValidIndex (x), firstValidIndex (periods));
    for (size_t i = first; i < x.size(); ++i)
    {
        const double period = std::max (1.0, periods[i]);
        const bool hasEnoughValues = (double) first <= (double) i - period + 1.0;
        if (period == 1.0 || ! hasEnoughValues)
            continue;
        const auto start = x.begin() + (int64_t) (i + 1 - (size_t) period), end = x.begin() + (int64_t) i + 1;
        const double mean = std::accumulate (start, end, 0.0) / period;
        result[i] = std::sqrt (sumOfSquaredDistances (start, end, mean) / (period - 1.0));
    }
    return result;
}

// The standard deviation of all values together.
double seriesStdAll (const Series& x)
{
    if (x.empty())
        return 0.0;
    const double mean = std::accumulate (x.begin(), x.end(), 0.0) / (double) x.size();
    return std::sqrt (sumOfSquaredDistances (x.begin(), x.end(), mean) / (double) x.size());
}

//======================================================================================================================
// Counts the bars from the latest one at which the condition held. That bar itself is number 1.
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

// For how many bars in a row the condition has held.
Series seriesRunLength (const Series& condition)
{
    Series result (condition.size(), 0.0);
    for (size_t i = 0; i < condition.size(); ++i)
        if (condition[i] > 0.0)
            result[i] = i > 0 ? result[i - 1] + 1.0 : 1.0;
    return result;
}

//======================================================================================================================
// For each bar, the value of the first series where the condition holds, and that of the second one elsewhere.
Series seriesIf (const Series& condition, const Series& whereTrue, const Series& elsewhere)
{
    Series result (condition.size(), missingValue);
    for (size_t i = std::max ({ firstValidIndex (condition), firstValidIndex (whereTrue), firstValidIndex (elsewhere) }); i < result.size(); ++i)
        if (! isMissing (condition[i]))
            result[i] = condition[i] == 0.0 ? elsewhere[i] : whereTrue[i];
    return result;
}

Series seriesNot (const Series& condition)
{
    Series result (condition.size(), missingValue);
    for (size_t i = firstValidIndex (condition); i < result.size(); ++i)
        result[i] = isTrue (condition[i]) ? 0.0 : 1.0;
    return result;
}

Series seriesAbs (const Series& x)                  { return eachValue (x, [] (double value) { return std::abs (value); }); }
Series seriesCeiling (const Series& x)              { return eachValue (x, [] (double value) { return std::ceil (value); }); }
Series seriesMaxWith (const Series& x, int least)   { return eachValue (x, [least] (double value) { return std::max (value, (double) least); }); }

// What is missing stays missing: in sums and products it would pass for a figure.
Series seriesAdd (const Series& a, const Series& b) { return eachPair (a, b, std::plus<double>()); }
Series seriesSub (const Series& a, const Series& b) { return eachPair (a, b, std::minus<double>()); }
Series seriesAdd (const Series& a, double k)        { return seriesAdd (a, seriesFill (a.size(), k)); }
Series seriesMul (const Series& a, double k)        { return eachValue (a, [k] (double value) { return value * k; }); }
Series seriesDiv (const Series& a, double k)        { return seriesDiv (a, seriesFill (a.size(), k)); }

Series seriesDiv (const Series& a, const Series& b)
{
    return eachPair (a, b, [] (double x, double y) { return y == 0.0 ? missingValue : x / y; });
}

Series seriesGreater (const Series& a, const Series& b) { return eachPair (a, b, std::greater<double>()); }
Series seriesLess (const Series& a, const Series& b)    { return eachPair (a, b, std::less<double>()); }
Series seriesGreater (const Series& a, double k)        { return seriesGreater (a, seriesFill (a.size(), k)); }
Series seriesLess (const Series& a, double k)           { return seriesLess (a, seriesFill (a.size(), k)); }
Series seriesGreaterEqual (const Series& a, double k)   { return eachValue (a, [k] (double value) { return value >= k; }); }
Series seriesLessEqual (const Series& a, double k)      { return eachValue (a, [k] (double value) { return value <= k; }); }
Series seriesEqual (const Series& a, double k)          { return seriesEqual (a, seriesFill (a.size(), k)); }

Series seriesEqual (const Series& a, const Series& b)
{
    return eachPair (a, b, [] (double x, double y) { return std::abs (x - y) <= 0.000001; });
}

Series seriesAnd (const Series& a, const Series& b)
{
    return eachPair (a, b, [] (double x, double y) { return x != 0.0 && y != 0.0; });
}

Series seriesOr (const Series& a, const Series& b)
{
    return eachPair (a, b, [] (double x, double y) { return x != 0.0 || y != 0.0; });
}

Series seriesTimeOfDay (const std::vector<int64_t>& times)
{
    Series result (times.size());
    std::ranges::transform (times, result.begin(), getBeijingSecondOfDay);
    return result;
}
}
