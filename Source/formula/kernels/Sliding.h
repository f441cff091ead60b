// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// For each window of `length` values that contains a bar: combines its values up to this bar, and writes the result at the window's last bar.
// `combine` may add two numbers, or choose the higher one. Afterwards, combineFrom combines the results with the values after the bar.
template <typename Combine, typename GetValue> void combineUpTo (int bar, GetValue getValue, double* out, int count, int length, Combine combine)
{
    double result = getValue (bar);
    for (int windowEnd = bar + length - 1; windowEnd > bar; --windowEnd)
    {
        if (windowEnd < count)
            out[windowEnd] = result;
        result = combine (result, getValue (windowEnd - length));     // the next window begins one bar earlier
    }
    out[bar] = result;                                                // the last window ends at this bar, and needs no earlier value
}

// Combines the result that `out` has at each bar with all values from `start` to this bar. `combine` may add two numbers, or choose the higher one.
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

// Writes at each bar the sum of the last `length` values, or what else `combine` makes of them. To be fast, it makes `length` results together, which
// all contain the value of a common bar. If length is 3, for example, the results at bars 2, 3 and 4 all contain the value of bar 2.
template <typename Combine, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Combine combine)
{
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        combineUpTo (commonBar, getValue, out, count, length, combine);          // bar 2: values 0 to 2; bar 3: values 1 and 2; bar 4: value 2
        combineFrom (commonBar + 1, std::min (commonBar + length, count), getValue, out, combine);  // bar 3: adds value 3; bar 4: adds values 3 and 4
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Adds up by how much values differ from the value at a base bar, for all windows of `length` values that contain this bar. Element i of both results
// is for the window that ends i bars after the base bar: its sum up to the base bar, and its sum from there on. The base bar adds 0 to both.
template <typename Sums, typename... GetDifference>      // one GetDifference for each series, as a correlation needs two
void addUpBothSides (Sums* sumsUpToBase, int length, Sums* sumsFromBase, int windowCount, GetDifference... getDifference)
{
    Sums upToBase, fromBase;
    double distance = 0;                                 // `step` as a double: some kinds of sums multiply values by it
    for (int step = 0; step < length; ++step, ++distance)
    {
        upToBase = upToBase + Sums::ofBar (-distance, getDifference (-step)...);
        const int endOfWindow = length - 1 - step;       // in bars after the base bar, if the window begins `step` bars before the base bar
        sumsUpToBase[endOfWindow] = upToBase;
        if (step < windowCount)                          // the series may end before the last windows do
        {
            fromBase = fromBase + Sums::ofBar (distance, getDifference (step)...);
            sumsFromBase[step] = fromBase;               // for the window that ends `step` bars after the base bar
        }
    }
}

// Calls writeResult (bar, sums, base bar) for each bar. To keep rounding errors small, these are the sums of by how much the last `length` values
// differ from the value at one of their bars, the base bar. If length is 3, for example, bar 2 is the base bar for the sums at bars 2, 3 and 4.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsUpToBase (static_cast<size_t> (length)), sumsFromBase (sumsUpToBase);      // the two parts of each window's sum
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        const int resultCount = std::min (length, end - baseBar);
        addUpBothSides (sumsUpToBase.data(), length, sumsFromBase.data(), resultCount, getDifferences (series, baseBar)...);

        VECTORISE_LOOP
        for (int i = 0; i < resultCount; ++i)            // for the bar that is i bars after the base bar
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
