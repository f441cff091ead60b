// Windows that slide over a series in constant time per bar and without the errors of a running difference: a window is the
// end of one block and the beginning of the next. Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// Joins the `length` values up to each bar by `join`, which adds two values or chooses the better one. The results begin at first + length - 1.
// The series is cut into blocks as long as a window, such as abc and def. So a window is the end of one block and the beginning of the next: bc + d.
// This takes two steps a bar, however long the windows are.
template <typename Join, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Join join)
{
    for (int block = first; block + length <= count; block += length)
    {
        // Backwards through abc, the ends c, bc and abc are joined. Each is stored at the bar where its window will end: c at e, bc at d, abc at c.
        const int nextBlock = block + length;
        double joined = getValue (nextBlock - 1);
        for (int windowStart = nextBlock - 1; windowStart > block; --windowStart)
        {
            const int windowEnd = windowStart + length - 1;
            if (windowEnd < count)
                out[windowEnd] = joined;
            joined = join (joined, getValue (windowStart - 1));
        }
        out[nextBlock - 1] = joined;

        // Forwards through def, the beginnings d and de are joined. They complete the windows that end there: bc + d and c + de.
        const int end = std::min (nextBlock + length - 1, count);
        if (nextBlock < end)
        {
            joined = getValue (nextBlock);
            out[nextBlock] = join (out[nextBlock], joined);
        }
        for (int windowEnd = nextBlock + 1; windowEnd < end; ++windowEnd)
        {
            joined = join (joined, getValue (windowEnd));
            out[windowEnd] = join (out[windowEnd], joined);
        }
    }
}

// A missing value is stored as a huge one, positive or negative. It counts as 0 where other values are taken relative to it: otherwise a window of
// missing values would pass for one of equal values.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Calls writeResult (bar, sums, pivot) for the window of `length` values that ends at this bar, for each bar from start up to end.
// In the series a b c d e, the windows abc, bcd and cde have the bar c in common, their pivot. So each is put together from a left part, up to the
// pivot, and a right part, from there on: abc + c, bc + cd, c + cde. The pivot may be in both, because it counts as 0: its value is subtracted from
// all others. A window's sum is never made by subtracting from that of another window. So a huge or missing value has no effect on later windows.
// Sums::ofBar (distance from the pivot, values...) gives what a bar adds to the sums.
template <typename Sums, typename WriteResult, typename... Series>
void slideSums (int start, int end, int length, WriteResult writeResult, const Series*... series)
{
    // The index is the number of bars from the pivot to the window's end.
    std::vector<Sums> leftParts (static_cast<size_t> (length)), rightParts (leftParts);
    for (int pivot = start; pivot < end; pivot += length)
    {
        // What the bar that lies i bars after the pivot adds to the sums. From the value of each series, that at the pivot is subtracted.
        const auto getSumsOfBar = [...values = series + pivot, ...pivotValue = zeroIfMissing (series[pivot])] (int i, double distance)
        {
            return Sums::ofBar (distance, values[i] - pivotValue...);
        };
        const int windowCount = std::min (length, end - pivot);
        Sums left, right;
        double distance = 0;                          // the same as i: so it needn't be converted each time
        const auto extendLeftPart = [&] (int i)
        {
            left = left + getSumsOfBar (-i, -distance);
            leftParts[static_cast<size_t> (length - 1 - i)] = left;      // of the window that begins i bars before the pivot
        };
        for (int i = 0; i < windowCount; ++i, ++distance)
        {
            extendLeftPart (i);
            right = right + getSumsOfBar (i, distance);
            rightParts[static_cast<size_t> (i)] = right;                 // of the window that ends i bars after the pivot
        }
        for (int i = windowCount; i < length; ++i, ++distance)           // the last windows may be few, but they are as long as all others
            extendLeftPart (i);

        VECTORISE_LOOP
        for (int i = 0; i < windowCount; ++i)
            writeResult (pivot + i, leftParts[static_cast<size_t> (i)] + rightParts[static_cast<size_t> (i)], pivot);
    }
}

// What a weighted average or a straight line through a window needs: the sum of the values, and the sum of each value times its distance from a bar
// of the window, the pivot.
struct LineSums
{
    static LineSums ofBar (double distance, double value) { return { value, value * distance }; }
    LineSums operator+ (const LineSums& other) const { return { sum + other.sum, timesDistance + other.timesDistance }; }

    // The sum of each value times its distance from another place, which lies so many bars after the pivot.
    double timesDistanceFrom (double place) const { return timesDistance - place * sum; }

    double sum = 0, timesDistance = 0;
};
