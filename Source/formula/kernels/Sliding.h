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
    double sum = getValue (bar);
    for (int windowEnd = bar + length - 1; windowEnd > bar; --windowEnd)
    {
        if (windowEnd < count)
            out[windowEnd] = sum;
        sum = add (sum, getValue (windowEnd - length));       // the next window begins one bar earlier
    }
    out[bar] = sum;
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

// Adds up the last `length` values at each bar. Each group of `length` windows shares a bar: values up to it and after it are added up separately.
template <typename Add, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Add add)
{
    for (int commonBar = first + length - 1; commonBar < count; commonBar += length)
    {
        writeSumsUpTo (commonBar, getValue, out, count, length, add);
        addSumsFrom (commonBar + 1, std::min (commonBar + length, count), getValue, out, add);
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Adds up differences from the value at a bar, on both sides of this bar, and keeps every sum. The bar's own difference, 0, counts on both sides.
// Some kinds of sums also need the distances of the values from the bar. countAfter is at most countBefore.
template <typename Sums, typename... GetDifference>
void addUpBothSides (Sums* sumsBefore, int countBefore, Sums* sumsAfter, int countAfter, GetDifference... getDifference)
{
    Sums before, after;
    double distance = 0;
    for (int step = 0; step < countBefore; ++step, ++distance)
    {
        before = before + Sums::ofBar (-distance, getDifference (-step)...);
        sumsBefore[countBefore - 1 - step] = before;
        if (step < countAfter)
        {
            after = after + Sums::ofBar (distance, getDifference (step)...);
            sumsAfter[step] = after;
        }
    }
}

// Adds up by how much the last `length` values at each bar differ from the value at a base bar, as small numbers have small rounding errors.
// Each window contains a base bar: its values before and after this bar are added up separately.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsBefore (static_cast<size_t> (length)), sumsAfter (sumsBefore);
    for (int baseBar = start; baseBar < end; baseBar += length)
    {
        const int resultCount = std::min (length, end - baseBar);
        addUpBothSides (sumsBefore.data(), length, sumsAfter.data(), resultCount, getDifferences (series, baseBar)...);

        VECTORISE_LOOP
        for (int i = 0; i < resultCount; ++i)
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
