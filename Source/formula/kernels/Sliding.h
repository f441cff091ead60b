// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// For each window that is split in two at the bar `splitBar`: writes the sum of the first part at the last bar of the window.
template <typename Add, typename GetValue> void writeFirstParts (int splitBar, GetValue getValue, double* out, int count, int length, Add add)
{
    double sum = getValue (splitBar - 1);
    for (int windowStart = splitBar - 1; windowStart > splitBar - length; --windowStart)
    {
        const int windowEnd = windowStart + length - 1;
        if (windowEnd < count)
            out[windowEnd] = sum;
        sum = add (sum, getValue (windowStart - 1));
    }
    out[splitBar - 1] = sum;
}

// For each window that is split in two at the bar `splitBar`: adds the sum of the second part to that of the first part.
template <typename Add, typename GetValue> void addSecondParts (int splitBar, GetValue getValue, double* out, int end, Add add)
{
    if (splitBar >= end)
        return;
    double sum = getValue (splitBar);
    out[splitBar] = add (out[splitBar], sum);
    for (int windowEnd = splitBar + 1; windowEnd < end; ++windowEnd)
    {
        sum = add (sum, getValue (windowEnd));
        out[windowEnd] = add (out[windowEnd], sum);
    }
}

// Writes at each bar the sum of the last `length` values, or the highest of them if `add` chooses the higher of two values.
template <typename Add, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Add add)
{
    for (int splitBar = first + length; splitBar <= count; splitBar += length)
    {
        writeFirstParts (splitBar, getValue, out, count, length, add);
        addSecondParts (splitBar, getValue, out, std::min (splitBar + length - 1, count), add);
    }
}

// Missing values are stored as huge numbers. They aren't subtracted from others, as missing ones among these would become 0.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Gives the differences between the values around a bar and the value at this bar.
inline auto getDifferences (const double* series, int bar)
{
    return [values = series + bar, valueAtBar = zeroIfMissing (series[bar])] (int distance) { return values[distance] - valueAtBar; };
}

// Adds up the values before a bar and those after it, and writes the sums up to each distance from the bar.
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

// Adds up how far the last `length` values at each bar are from the value at a nearby bar, and passes the sums to writeResult.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsBefore (static_cast<size_t> (length)), sumsAfter (sumsBefore);
    for (int nearbyBar = start; nearbyBar < end; nearbyBar += length)
    {
        const int windowCount = std::min (length, end - nearbyBar);
        addUpBothSides (sumsBefore.data(), length, sumsAfter.data(), windowCount, getDifferences (series, nearbyBar)...);

        VECTORISE_LOOP
        for (int i = 0; i < windowCount; ++i)
            writeResult (nearbyBar + i, sumsBefore.data()[i] + sumsAfter.data()[i], nearbyBar);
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
