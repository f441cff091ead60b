// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// For each window of `length` values that contains a bar: adds up its values up to this bar, and writes the sum at the window's last bar.
template <typename Add, typename GetValue> void writeSumsUpTo (int bar, GetValue getValue, double* out, int count, int length, Add add)
{
    double sum = getValue (bar);                              // for the window that begins at this bar
    for (int windowEnd = bar + length - 1; windowEnd > bar; --windowEnd)
    {
        if (windowEnd < count)
            out[windowEnd] = sum;
        sum = add (sum, getValue (windowEnd - length));       // the next window begins one bar earlier, with this value
    }
    out[bar] = sum;                                           // for the window that ends at this bar
}

// Adds to `out` at each bar the sum of the values from start to there. `add` may also choose the higher of two values, so no sum begins with 0.
template <typename Add, typename GetValue> void addSumsFrom (int start, int end, GetValue getValue, double* out, Add add)
{
    if (start >= end)
        return;
    double sum = getValue (start);
    out[start] = add (out[start], sum);
    for (int bar = start + 1; bar < end; ++bar)
    {
        sum = add (sum, getValue (bar));
        out[bar] = add (out[bar], sum);
    }
}

// Adds up the last `length` values at each bar. If length is 3, for example, the sums at bars 2, 3 and 4 all contain the value of bar 2.
template <typename Add, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Add add)
{
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        writeSumsUpTo (commonBar, getValue, out, count, length, add);        // all sums that contain the common bar, but without the values after it
        addSumsFrom (commonBar + 1, std::min (commonBar + length, count), getValue, out, add);       // adds the values after the common bar
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Adds up by how much values differ from the value at a bar, for the windows of `length` values that end 0, 1, 2 and so on bars after it. sumsBefore
// gets each window's sum up to this bar, and sumsAfter the sum from this bar on. The bar's own difference is 0, so it can be part of both.
template <typename Sums, typename... GetDifference>      // one GetDifference for each series, as a correlation needs two
void addUpBothSides (Sums* sumsBefore, int length, Sums* sumsAfter, int windowCount, GetDifference... getDifference)
{
    Sums before, after;
    double distance = 0;                                 // the same as `step`: some kinds of sums need it, too
    for (int step = 0; step < length; ++step, ++distance)
    {
        before = before + Sums::ofBar (-distance, getDifference (-step)...);
        sumsBefore[length - 1 - step] = before;          // the window that begins `step` bars before the bar
        if (step < windowCount)
        {
            after = after + Sums::ofBar (distance, getDifference (step)...);
            sumsAfter[step] = after;                     // the window that ends `step` bars after the bar
        }
    }
}

// Passes on to writeResult, for each bar, sums over the last `length` values. To keep rounding errors small, it adds up by how much these differ from
// the value at one of their bars, the base bar. If length is 3, for example, the sums at bars 2, 3 and 4 have bar 2 as their base bar.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsBefore (static_cast<size_t> (length)), sumsAfter (sumsBefore);
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        const int resultCount = std::min (length, end - baseBar);
        addUpBothSides (sumsBefore.data(), length, sumsAfter.data(), resultCount, getDifferences (series, baseBar)...);

        VECTORISE_LOOP
        for (int i = 0; i < resultCount; ++i)            // for the bar that is i bars after the base bar
            writeResult (baseBar + i, sumsBefore.data()[i] + sumsAfter.data()[i], baseBar);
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
