// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// Joins the values before the bar `middle`, for each window that begins among them, and writes the result where the window ends.
template <typename Join, typename GetValue> void joinValuesBefore (int middle, GetValue getValue, double* out, int count, int length, Join join)
{
    double joined = getValue (middle - 1);
    for (int windowStart = middle - 1; windowStart > middle - length; --windowStart)
    {
        const int windowEnd = windowStart + length - 1;
        if (windowEnd < count)
            out[windowEnd] = joined;
        joined = join (joined, getValue (windowStart - 1));
    }
    out[middle - 1] = joined;
}

// Joins the values from the bar `middle` on to the results for the values before it, for each window that ends among them.
template <typename Join, typename GetValue> void joinValuesFrom (int middle, GetValue getValue, double* out, int end, Join join)
{
    if (middle >= end)
        return;
    double joined = getValue (middle);
    out[middle] = join (out[middle], joined);
    for (int windowEnd = middle + 1; windowEnd < end; ++windowEnd)
    {
        joined = join (joined, getValue (windowEnd));
        out[windowEnd] = join (out[windowEnd], joined);
    }
}

// Joins the last `length` values at each bar: adds them up, or chooses the highest, as `join` does it with two values.
template <typename Join, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Join join)
{
    for (int middle = first + length; middle <= count; middle += length)
    {
        joinValuesBefore (middle, getValue, out, count, length, join);
        joinValuesFrom (middle, getValue, out, std::min (middle + length - 1, count), join);
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the values of a series around the bar `base`, less the value at this bar.
inline auto getDifferences (const double* series, int base)
{
    return [values = series + base, baseValue = zeroIfMissing (series[base])] (int offset) { return values[offset] - baseValue; };
}

// Adds up the values on both sides of a bar, step by step away from it, and keeps the sums of every step.
template <typename Sums, typename... GetValue>
void addUpBothSides (Sums* sumsBefore, int countBefore, Sums* sumsAfter, int countAfter, GetValue... getValue)
{
    Sums before, after;
    double distance = 0;
    for (int i = 0; i < countBefore; ++i, ++distance)
    {
        before = before + Sums::ofBar (-distance, getValue (-i)...);
        sumsBefore[countBefore - 1 - i] = before;
        if (i < countAfter)
        {
            after = after + Sums::ofBar (distance, getValue (i)...);
            sumsAfter[i] = after;
        }
    }
}

// Calls writeResult (bar, sums, base) for each bar. The sums are over the last `length` values, less the value at the bar `base` for precision.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsBefore (static_cast<size_t> (length)), sumsAfter (sumsBefore);
    for (int base = start; base < end; base += length)
    {
        const int windowCount = std::min (length, end - base);
        addUpBothSides (sumsBefore.data(), length, sumsAfter.data(), windowCount, getDifferences (series, base)...);

        VECTORISE_LOOP
        for (int i = 0; i < windowCount; ++i)
            writeResult (base + i, sumsBefore.data()[i] + sumsAfter.data()[i], base);
    }
}

// Sums over a window from which a weighted average or a straight line through its values can be computed.
struct LineSums
{
    static LineSums ofBar (double distance, double value) { return { value, value * distance }; }
    LineSums operator+ (const LineSums& other) const { return { sum + other.sum, timesDistance + other.timesDistance }; }

    // The sum of each value times its distance from a place.
    double timesDistanceFrom (double place) const { return timesDistance - place * sum; }

    double sum = 0, timesDistance = 0;
};
