// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// Helps slideWindow to compute the sum of the last `length` values at each bar, or what else `combine` makes of them.
// For each sum that contains the value at `bar`, this adds up the values up to `bar`. combineFrom adds the later ones.
// If length is 3 and `bar` is 2, out[4] gets value 2, out[3] values 1 and 2, and out[2] values 0 to 2.
template <typename Combine, typename GetValue> void combineUpTo (int bar, GetValue getValue, double* out, int count, int length, Combine combine)
{
    // Begin with the last sum that contains the value at `bar`. It has no earlier values.
    double result = getValue (bar);
    for (int resultBar = bar + length - 1; resultBar > bar; --resultBar)
    {
        // The series may end before resultBar.
        if (resultBar < count)
            out[resultBar] = result;

        // The sum for the bar before resultBar also begins one bar earlier, so add the value there.
        const int newFirstBar = resultBar - length;
        result = combine (result, getValue (newFirstBar));
    }

    // The sum for `bar` itself is now complete. Another turn of the loop would read a value that may not exist.
    out[bar] = result;
}

// Helps slideWindow to compute the sum of the last few values at each bar, or what else `combine` makes of them.
// combineUpTo has already written to out[] what the values before `start` contribute to each sum. This adds the values
// from `start` up to each sum's own bar. If `start` is 3, out[3] gets value 3 added, and out[4] values 3 and 4.
template <typename Combine, typename GetValue> void combineFrom (int start, int end, GetValue getValue, double* out, Combine combine)
{
    if (start >= end)
        return;

    double valuesFromStart = getValue (start);
    out[start] = combine (out[start], valuesFromStart);
    for (int bar = start + 1; bar < end; ++bar)
    {
        valuesFromStart = combine (valuesFromStart, getValue (bar));
        out[bar] = combine (out[bar], valuesFromStart);
    }
}

// Writes at each bar of a chart, such as each day, the sum of the last `length` values, or what else `combine` makes of
// them. To be fast, neighbouring sums share most of the work. A running sum, from which old values are subtracted,
// would collect rounding errors.
template <typename Combine, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Combine combine)
{
    // If length is 3, for example, and the values begin at bar 0, the sums at bars 2, 3 and 4 are made together.
    // All three contain the value at bar 2, which is their common bar. The next common bar is bar 5.
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        // Add up the values up to the common bar: values 0 to 2 for bar 2, values 1 and 2 for bar 3, value 2 for bar 4.
        combineUpTo (commonBar, getValue, out, count, length, combine);

        // Add the values after the common bar: value 3 for bar 3, and values 3 and 4 for bar 4.
        combineFrom (commonBar + 1, std::min (commonBar + length, count), getValue, out, combine);
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Helps slideSums to compute the sum of the last `length` values at several neighbouring bars, the first of which is
// the base bar. Each sum is made of two parts: up to the base bar, and from the base bar on. If length is 3 and the
// base bar is 10, the sum for bar 11 has the parts 9 to 10 and 10 to 11. Both are stored as element 1, as 11 is 10 + 1.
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
        // Add the bar that is `step` bars before the base bar. The sum that begins there ends some bars after the base
        // bar: if length is 3, the sum that begins 2 bars before the base bar ends at the base bar itself.
        const int barsAfterBase = length - 1 - step;
        upToBase = upToBase + Sums::ofBar (-distance, getDifference (-step)...);
        sumsUpToBase[barsAfterBase] = upToBase;

        // Add the bar that is `step` bars after the base bar, unless the series ends before. The base bar itself is in
        // both parts, but doesn't count twice, as its difference is 0.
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
    // Each sum is made of two parts: up to the base bar, and from it on.
    std::vector<Sums> sumsUpToBase (static_cast<size_t> (length)), sumsFromBase (sumsUpToBase);

    // Neighbouring bars share a base bar. If length is 3 and start is 10, for example, bars 10 to 12 share bar 10.
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        const int resultCount = std::min (length, end - baseBar);
        addUpBothSides (sumsUpToBase.data(), length, sumsFromBase.data(), resultCount, getDifferences (series, baseBar)...);

        // Put the two parts together. For bar 11 (i = 1), these are the sum over bars 9 to 10, and that over bars 10 to
        // 11. Bar 10 doesn't count twice, as its value differs from itself by 0.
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
