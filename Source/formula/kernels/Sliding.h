// Windows that slide over a series in constant time per bar. Old values are never subtracted from a sum, as that would leave rounding errors.
// Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// Starts the windows that begin in a block of `length` values: joins their values within the block.
template <typename Join, typename GetValue> void startWindows (GetValue getValue, double* out, int block, int count, int length, Join join)
{
    const int lastOfBlock = block + length - 1;
    double joined = getValue (lastOfBlock);
    for (int windowStart = lastOfBlock; windowStart > block; --windowStart)
    {
        const int windowEnd = windowStart + length - 1;
        if (windowEnd < count)
            out[windowEnd] = joined;
        joined = join (joined, getValue (windowStart - 1));
    }
    out[lastOfBlock] = joined;
}

// Completes the windows that end in a block: joins their values within the block to those before it.
template <typename Join, typename GetValue> void completeWindows (GetValue getValue, double* out, int block, int end, Join join)
{
    if (block >= end)
        return;
    double joined = getValue (block);
    out[block] = join (out[block], joined);
    for (int windowEnd = block + 1; windowEnd < end; ++windowEnd)
    {
        joined = join (joined, getValue (windowEnd));
        out[windowEnd] = join (out[windowEnd], joined);
    }
}

// Writes at each bar what the last `length` values give together, such as their sum.
template <typename Join, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Join join)
{
    for (int block = first; block + length <= count; block += length)
    {
        const int nextBlock = block + length;
        startWindows (getValue, out, block, count, length, join);
        completeWindows (getValue, out, nextBlock, std::min (nextBlock + length - 1, count), join);
    }
}

// Missing values are stored as huge numbers. Where other values are subtracted from them, they must stay huge.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Adds up the values on both sides of a bar, and keeps the sums of every step.
template <typename Sums, typename GetSums> void addUpBothSides (GetSums getSums, Sums* sumsBefore, int countBefore, Sums* sumsAfter, int countAfter)
{
    Sums before, after;
    double distance = 0;
    for (int i = 0; i < countBefore; ++i, ++distance)
    {
        before = before + getSums (-i, -distance);
        sumsBefore[countBefore - 1 - i] = before;
        if (i >= countAfter)
            continue;
        after = after + getSums (i, distance);
        sumsAfter[i] = after;
    }
}

// Passes the sums over the last `length` bars to writeResult, for each bar from start up to end.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    std::vector<Sums> sumsBefore (static_cast<size_t> (length)), sumsAfter (sumsBefore);
    for (int middle = start; middle < end; middle += length)
    {
        const auto getSums = [=, ...middleValue = zeroIfMissing (series[middle])] (int offset, double distance)
        {
            return Sums::ofBar (distance, series[middle + offset] - middleValue...);
        };
        const int windowCount = std::min (length, end - middle);
        addUpBothSides (getSums, sumsBefore.data(), length, sumsAfter.data(), windowCount);

        VECTORISE_LOOP
        for (int i = 0; i < windowCount; ++i)
            writeResult (middle + i, sumsBefore.data()[i] + sumsAfter.data()[i], middle);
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
