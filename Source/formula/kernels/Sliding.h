// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// A window is a row of `length` neighbouring bars. Its sum is written at its last bar, unless the series ends before.
inline void writeSumOfWindow (int firstBar, int length, double sum, double* out, int count)
{
    const int lastBar = firstBar + length - 1;
    if (lastBar < count)
        out[lastBar] = sum;
}

// Begins the sums of all windows that contain a certain bar, the common bar: each gets its values up to there.
// Instead of adding two values, `combine` may also choose the larger one, for example.
template <typename Combine, typename GetValue>
void addUpToCommonBar (int commonBar, GetValue getValue, double* out, int count, int length, Combine combine)
{
    // The last of these windows begins at the common bar, the one before begins a bar earlier, and so on.
    double sum = getValue (commonBar);
    writeSumOfWindow (commonBar, length, sum, out, count);
    for (int firstBar = commonBar - 1; firstBar > commonBar - length; --firstBar)
    {
        sum = combine (sum, getValue (firstBar));
        writeSumOfWindow (firstBar, length, sum, out, count);
    }
}

// Completes sums that lack their values from the bar `start` on: out[start] gets one more value, out[start + 1] two,
// and so on, up to the bar before `end`.
template <typename Combine, typename GetValue> void addValuesFrom (int start, int end, GetValue getValue, double* out, Combine combine)
{
    if (start >= end)
        return;

    double sum = getValue (start);
    out[start] = combine (out[start], sum);
    for (int bar = start + 1; bar < end; ++bar)
    {
        sum = combine (sum, getValue (bar));
        out[bar] = combine (out[bar], sum);
    }
}

// Writes at each bar of a chart the sum of the last `length` values, or what else `combine` makes of them.
template <typename Combine, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Combine combine)
{
    // To be fast, this computes `length` neighbouring sums together. They all contain the last value of the first sum.
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        const int endOfSums = std::min (commonBar + length, count);
        addUpToCommonBar (commonBar, getValue, out, count, length, combine);
        addValuesFrom (commonBar + 1, endOfSums, getValue, out, combine);
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Adds up values step by step on both sides of a base bar. sumsUpToBase gets `length` sums that end at the base bar,
// the longest first. sumsFromBase gets `countFromBase` sums that begin there, the shortest first.
template <typename Sums, typename... GetDifference>
void addUpBothSides (Sums* sumsUpToBase, int length, Sums* sumsFromBase, int countFromBase, GetDifference... getDifference)
{
    Sums backwards, forwards;

    // This is `step` as a double, as some kinds of sums multiply values by their distance.
    double distance = 0;
    for (int step = 0; step < length; ++step, ++distance)
    {
        backwards = backwards + Sums::ofBar (-distance, getDifference (-step)...);
        sumsUpToBase[length - 1 - step] = backwards;
        if (step >= countFromBase)
            continue;
        forwards = forwards + Sums::ofBar (distance, getDifference (step)...);
        sumsFromBase[step] = forwards;
    }
}

// Calls writeResult (bar, sums, baseBar) for each bar of a chart, with sums over the last `length` values of one or
// more series. To keep rounding errors small, the value at baseBar is subtracted from each value before.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsUpToBase (static_cast<size_t> (length)), sumsFromBase (sumsUpToBase);

    // To be fast, this computes `length` neighbouring sums together. They all contain the base bar.
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        const int resultCount = std::min (length, end - baseBar);
        addUpBothSides (sumsUpToBase.data(), length, sumsFromBase.data(), resultCount, getDifferences (series, baseBar)...);

        // Each sum has two parts, which meet at the base bar. The base bar adds 0 to both, so it doesn't count twice.
        VECTORISE_LOOP
        for (int i = 0; i < resultCount; ++i)
            writeResult (baseBar + i, sumsUpToBase.data()[i] + sumsFromBase.data()[i], baseBar);
    }
}

// Sums over a window from which a weighted average or a straight line through its values can be computed.
struct LineSums
{
    static LineSums ofBar (double distance, double value) { return { value, value * distance }; }
    LineSums operator+ (const LineSums& other) const { return { sum + other.sum, timesDistance + other.timesDistance }; }

    // The sum of each value times its distance from a place.
    double sumTimesDistanceFrom (double place) const { return timesDistance - place * sum; }

    double sum = 0, timesDistance = 0;
};

// The last few values of a series at one bar of a chart. To keep rounding errors small, the values aren't added up
// themselves, but only their differences from one of them, the value at baseBar.
struct LastValues
{
    double getMean() const { return baseValue + differences.sum * inverseLength; }

    // An average in which each value's weight is its distance from a bar. `factor` is 1 / the sum of these weights.
    double getAverageWeightedByDistanceFrom (int bar, double factor) const
    {
        return baseValue + differences.sumTimesDistanceFrom (bar - baseBar) * factor;
    }

    // The sum of each value times its distance from the middle of the bars. These distances add up to 0, so the sum is
    // the same whether baseValue is subtracted from all values or not.
    double sumTimesDistanceFromMiddle (double middle) const { return differences.sumTimesDistanceFrom (middle - baseBar); }

    int newestBar, baseBar;
    double newestValue, baseValue;                       // baseValue: 0 if the value at baseBar is missing
    double inverseLength;                                // 1 / the number of values
    LineSums differences;
};

// Writes at each bar of a chart what getResult (LastValues) makes of the last `length` values. Returns the first bar
// that has so many.
template <typename GetResult> FirstResultBar writeFromLastValues (const KernelCall& call, int length, GetResult getResult)
{
    const double* x = call.argument1.values;
    const double inverseLength = 1.0 / length;
    const int firstResult = call.argument1.firstValid + length - 1;
    const auto writeResult = [=, out = call.out] (int bar, const LineSums& differences, int baseBar)
    {
        out[bar] = getResult (LastValues { bar, baseBar, x[bar], zeroIfMissing (x[baseBar]), inverseLength, differences });
    };
    slideSums<LineSums> (firstResult, call.barCount, length, writeResult, x);
    return firstResult;
}
