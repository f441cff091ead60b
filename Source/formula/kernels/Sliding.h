// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// For each window of `length` values that starts before a bar: adds up its values before that bar, and writes the sum at the window's last bar.
template <typename Add, typename GetValue> void writeSumsBefore (int bar, GetValue getValue, double* out, int count, int length, Add add)
{
    const int earliestStart = bar - length, earliestEnd = bar - 1;
    double sum = getValue (bar - 1);
    for (int windowStart = bar - 1; windowStart > earliestStart; --windowStart)
    {
        const int windowEnd = windowStart + length - 1;
        if (windowEnd < count)
            out[windowEnd] = sum;
        sum = add (sum, getValue (windowStart - 1));
    }
    out[earliestEnd] = sum;
}

// Adds up the values from one bar to another, and adds the sum so far to the result at each bar.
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

// Adds up the last `length` values at each bar: first those before a split bar, then those from there on. `add` may also choose the higher value.
template <typename Add, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Add add)
{
    for (int splitBar = first + length; splitBar <= count; splitBar += length)
    {
        writeSumsBefore (splitBar, getValue, out, count, length, add);
        addSumsFrom (splitBar, std::min (splitBar + length - 1, count), getValue, out, add);
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Adds up the values on both sides of a bar, from there outwards, and keeps the sum of every step.
template <typename Sums, typename... GetValue>
void addUpBothSides (Sums* sumsBefore, int countBefore, Sums* sumsAfter, int countAfter, GetValue... getValue)
{
    Sums before, after;
    double distance = 0;
    for (int step = 0; step < countBefore; ++step, ++distance)
    {
        before = before + Sums::ofBar (-distance, getValue (-step)...);
        sumsBefore[countBefore - 1 - step] = before;
        if (step < countAfter)
        {
            after = after + Sums::ofBar (distance, getValue (step)...);
            sumsAfter[step] = after;
        }
    }
}

// Adds up by how much the last `length` values at each bar differ from the value at a base bar, and passes the sums to writeResult.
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
    double timesDistanceFrom (double place) const { return timesDistance - place * sum; }

    double sum = 0, timesDistance = 0;
};
