// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// A window is a run of `length` neighbouring values, of which a formula wants the sum, for example, or
// the highest. For each window that contains a certain bar, this combines the values up to that bar.
// combineFrom adds the others later. `combine` makes one number of two: their sum, or the higher one.
template <typename Combine, typename GetValue> void combineUpTo (int bar, GetValue getValue, double* out, int count, int length, Combine combine)
{
    // Begin with the window that starts at the bar, and so has no earlier value.
    double result = getValue (bar);
    for (int windowEnd = bar + length - 1; windowEnd > bar; --windowEnd)
    {
        // The result belongs to the window's last bar. There are only `count` bars, so it may not exist.
        if (windowEnd < count)
            out[windowEnd] = result;

        // The next window starts one bar earlier, so it has one more value before the bar.
        result = combine (result, getValue (windowEnd - length));
    }

    // The last window ends at the bar itself. It isn't part of the loop, which would then read one more value.
    // There may be none.
    out[bar] = result;
}

// Completes results such as the sum of the last 5 values at each bar of a chart. So far, combineUpTo has
// only combined the values before the bar `start`. This adds those from `start` up to each result's own bar.
// `combine` makes one number of two: their sum, for example, or the higher one.
template <typename Combine, typename GetValue> void combineFrom (int start, int end, GetValue getValue, double* out, Combine combine)
{
    // Without any bars from `start` on, there is nothing to complete.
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

// Writes at each bar of a chart, such as each day, the sum of the last `length` values, or what else `combine`
// makes of them. Subtracting old values from a running sum would leave rounding errors. To be fast without that,
// this makes `length` results together, which all contain the value of a common bar, and so share most of the work.
template <typename Combine, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Combine combine)
{
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        // If length is 3, for example, and the values begin at bar 0, the first common bar is bar 2. Then this
        // writes the sum of values 0 to 2 at bar 2, that of values 1 and 2 at bar 3, and value 2 at bar 4.
        combineUpTo (commonBar, getValue, out, count, length, combine);

        // This adds value 3 at bar 3, and values 3 and 4 at bar 4.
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

// A window is a run of `length` neighbouring values whose sum is needed. For all windows that
// contain a certain bar, the base bar, this makes the two parts of the sum: up to the base bar, and
// from it on. Element i of both results is for the window that ends i bars after the base bar.
template <typename Sums, typename... GetDifference>
void addUpBothSides (Sums* sumsUpToBase, int length, Sums* sumsFromBase, int windowCount, GetDifference... getDifference)
{
    // To keep rounding errors small, this doesn't add up the values themselves, but by how much they differ
    // from that of the base bar. There is one getDifference for each series, as a correlation needs two.
    Sums upToBase, fromBase;

    // The distance is `step` as a double, because some kinds of sums multiply values by it.
    double distance = 0;
    for (int step = 0; step < length; ++step, ++distance)
    {
        // A window that begins `step` bars before the base bar ends this many bars after it.
        const int endOfWindow = length - 1 - step;
        upToBase = upToBase + Sums::ofBar (-distance, getDifference (-step)...);
        sumsUpToBase[endOfWindow] = upToBase;

        // The series may end before the last windows do. The base bar itself is in both parts, but its difference is 0.
        if (step < windowCount)
        {
            fromBase = fromBase + Sums::ofBar (distance, getDifference (step)...);
            sumsFromBase[step] = fromBase;
        }
    }
}

// Calls writeResult (bar, sums, baseBar) for each bar of a chart, with sums over the last `length`
// values of one or more series. To keep rounding errors small, these don't add up the values
// themselves, but by how much they differ from the value at baseBar, which is one of them.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    // Each sum is made of two parts: up to the base bar, and from it on.
    std::vector<Sums> sumsUpToBase (static_cast<size_t> (length)), sumsFromBase (sumsUpToBase);

    // Neighbouring bars share a base bar. If length is 3 and start is 2, for example, bars 2 to 4 share bar 2.
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        const int resultCount = std::min (length, end - baseBar);
        addUpBothSides (sumsUpToBase.data(), length, sumsFromBase.data(), resultCount, getDifferences (series, baseBar)...);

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
