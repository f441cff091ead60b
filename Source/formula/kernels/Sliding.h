// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// A window is a row of `length` neighbouring bars. Its sum is written at its last bar, unless the series ends before.
inline void writeAtEndOfWindow (int firstBar, int length, double sum, double* out, int count)
{
    const int lastBar = firstBar + length - 1;
    if (lastBar < count)
        out[lastBar] = sum;
}

// Begins the sums of all windows (rows of `length` bars) that contain commonBar, without the values after commonBar.
// If `length` is 3 and commonBar is 10, out[12] gets the value of bar 10, out[11] the sum of bars 9 and 10, and out[10]
// the sum of bars 8 to 10. `combine` adds two values or, for example, chooses the larger one.
template <typename Combine, typename GetValue>
void addUpToCommonBar (int commonBar, GetValue getValue, double* out, int count, int length, Combine combine)
{
    // The first sum is for the window that begins at commonBar. It is written at the last bar of this window.
    double sum = getValue (commonBar);
    writeAtEndOfWindow (commonBar, length, sum, out, count);

    // Each further window begins one bar earlier, so its sum has one more value.
    for (int firstBar = commonBar - 1; firstBar > commonBar - length; --firstBar)
    {
        sum = combine (sum, getValue (firstBar));
        writeAtEndOfWindow (firstBar, length, sum, out, count);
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

// Writes at each bar of a chart the sum of the last `length` values. `combine` adds two values or, for example, chooses
// the larger one: then the largest of the last values is written.
template <typename Combine, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Combine combine)
{
    // To be fast, each round computes `length` neighbouring sums, which all contain commonBar. If `length` is 3 and
    // commonBar is 10, these are the sums of bars 8 to 10, 9 to 11, and 10 to 12.
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        const int endOfSums = std::min (commonBar + length, count);

        // Begin the three sums with bars 8 to 10, bars 9 and 10, and bar 10.
        addUpToCommonBar (commonBar, getValue, out, count, length, combine);

        // Complete the second sum with bar 11, and the third with bars 11 and 12.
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

// Adds up values on both sides of a base bar. If this is bar 10 and `length` is 3, sumsUpToBase gets the sums of bars 8
// to 10, 9 to 10, and 10, and sumsFromBase those of bars 10, 10 to 11, and 10 to 12, or only the first countFromBase of
// these. For each series, getDifference (2) is the value two bars after the base bar, less the value at the base bar.
template <typename Sums, typename... GetDifference>
void addUpBothSides (Sums* sumsUpToBase, int length, Sums* sumsFromBase, int countFromBase, GetDifference... getDifference)
{
    Sums backwards, forwards;

    // Some kinds of sums multiply each value by its distance from the base bar. This is `step` as a double.
    double distance = 0;
    for (int step = 0; step < length; ++step, ++distance)
    {
        backwards = backwards + Sums::ofBar (-distance, getDifference (-step)...);
        sumsUpToBase[length - 1 - step] = backwards;

        // Near the end of the chart, fewer than `length` sums are wanted from the base bar on.
        if (step >= countFromBase)
            continue;
        forwards = forwards + Sums::ofBar (distance, getDifference (step)...);
        sumsFromBase[step] = forwards;
    }
}

// Calls writeResult (bar, sums, baseBar) for each bar of a chart, with sums over the last `length` values of one or
// more series. To keep rounding errors small, the value at baseBar is first subtracted from each value.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsUpToBase (static_cast<size_t> (length)), sumsFromBase (sumsUpToBase);

    // To be fast, each round computes `length` neighbouring sums, which all contain baseBar. If `length` is 3 and
    // baseBar is 10, these are the sums of bars 8 to 10, 9 to 11, and 10 to 12.
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        const int resultCount = std::min (length, end - baseBar);

        // First compute two parts of each sum. sumsUpToBase gets the sums of bars 8 to 10, bars 9 and 10, and bar 10.
        // sumsFromBase gets the sums of bar 10, bars 10 and 11, and bars 10 to 12.
        addUpBothSides (sumsUpToBase.data(), length, sumsFromBase.data(), resultCount, getDifferences (series, baseBar)...);

        // Then add both parts. Bar 10 doesn't count twice, as its value minus the value at baseBar is 0.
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
