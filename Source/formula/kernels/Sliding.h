// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// Helps slideWindow to write at each bar the sum of the last `length` values, or what else `combine` makes of them.
// Several sums contain the value at commonBar. This writes the first part of each: its values up to commonBar.
// If length is 3 and commonBar is 2, out[4] gets value 2, out[3] values 1 and 2, and out[2] values 0 to 2.
template <typename Combine, typename GetValue>
void writeFirstParts (int commonBar, GetValue getValue, double* out, int count, int length, Combine combine)
{
    // The latest of these sums begins at commonBar, so its first part is only the value there.
    double firstPart = getValue (commonBar);
    const int latestSumBar = commonBar + length - 1;

    // The series may end before the latest sums.
    if (latestSumBar < count)
        out[latestSumBar] = firstPart;

    // The sum before begins one bar earlier, so its first part has one more value, and so on.
    for (int sumBar = latestSumBar - 1; sumBar >= commonBar; --sumBar)
    {
        const int firstBarOfSum = sumBar - length + 1;
        firstPart = combine (firstPart, getValue (firstBarOfSum));
        if (sumBar < count)
            out[sumBar] = firstPart;
    }
}

// Helps slideWindow to write at each bar the sum of the last few values, or what else `combine` makes of them. From the
// bar `start` to the one before `end`, out[] has only the first part of each sum, without the values from `start` on.
// This adds the missing values. If `start` is 3, out[3] gets value 3 added, and out[4] values 3 and 4.
template <typename Combine, typename GetValue> void addSecondParts (int start, int end, GetValue getValue, double* out, Combine combine)
{
    if (start >= end)
        return;

    double secondPart = getValue (start);
    out[start] = combine (out[start], secondPart);
    for (int bar = start + 1; bar < end; ++bar)
    {
        secondPart = combine (secondPart, getValue (bar));
        out[bar] = combine (out[bar], secondPart);
    }
}

// Writes at each bar of a chart, such as each day, the sum of the last `length` values, or what else `combine` makes of
// them. To be fast, neighbouring sums share most of the work. A running sum, from which old values are subtracted,
// would collect rounding errors.
template <typename Combine, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Combine combine)
{
    // Each turn of the loop writes `length` sums, which all contain the value at commonBar. If length is 3 and the
    // values begin at bar 0, the first turn writes the sums at bars 2, 3 and 4, and commonBar is 2.
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        // Begin each sum with its values up to commonBar: values 0 to 2 at bar 2, 1 and 2 at bar 3, and 2 at bar 4.
        writeFirstParts (commonBar, getValue, out, count, length, combine);

        // Add the values after commonBar: none at bar 2, value 3 at bar 3, and values 3 and 4 at bar 4.
        addSecondParts (commonBar + 1, std::min (commonBar + length, count), getValue, out, combine);
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Helps slideSums to compute the sums of the last `length` values at several neighbouring bars. If length is 3 and the
// base bar is 10, these are the sums of bars 8 to 10, 9 to 11, and 10 to 12. Each is made of two parts, which meet at
// bar 10: sumsUpToBase gets the parts 8 to 10, 9 to 10, and 10, and sumsFromBase the parts 10, 10 to 11, and 10 to 12.
template <typename Sums, typename... GetDifference>
void addUpBothSides (Sums* sumsUpToBase, int length, Sums* sumsFromBase, int resultCount, GetDifference... getDifference)
{
    // To keep rounding errors small, this doesn't add up the values themselves, but by how much they differ from the
    // value at the base bar. There is one getDifference for each series, as a correlation needs two.
    Sums upToBase, fromBase;

    // The distance is `step` as a double, because some kinds of sums multiply values by it.
    double distance = 0;
    for (int step = 0; step < length; ++step, ++distance)
    {
        // Go back from the base bar. With the numbers above, the steps make the parts 10, 9 to 10, and 8 to 10. The
        // shortest part belongs to the last sum, so the array is filled from its end.
        upToBase = upToBase + Sums::ofBar (-distance, getDifference (-step)...);
        sumsUpToBase[length - 1 - step] = upToBase;

        // Go forward from the base bar, unless the series ends before. The base bar itself is in both parts, but
        // doesn't count twice, as its difference is 0.
        if (step < resultCount)
        {
            fromBase = fromBase + Sums::ofBar (distance, getDifference (step)...);
            sumsFromBase[step] = fromBase;
        }
    }
}

// Calls writeResult (bar, sums, baseBar) for each bar of a chart, with sums over the last `length` values of one or
// more series. To keep rounding errors small, `sums` doesn't add up the values themselves, but by how much they differ
// from the value at baseBar, which is one of them.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsUpToBase (static_cast<size_t> (length)), sumsFromBase (sumsUpToBase);

    // Each turn of the loop computes the sums for `length` bars. If length is 3 and start is 10, the first turn
    // computes those for bars 10, 11 and 12. All three contain bar 10, the base bar.
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        // Compute each sum in two parts. For bar 11, these are the sum of bars 9 to 10, and that of bars 10 to 11.
        const int resultCount = std::min (length, end - baseBar);
        addUpBothSides (sumsUpToBase.data(), length, sumsFromBase.data(), resultCount, getDifferences (series, baseBar)...);

        // Put the two parts together. Bar 10 doesn't count twice, as its value differs from itself by 0.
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
