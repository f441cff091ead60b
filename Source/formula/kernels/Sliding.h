// Windows that slide over a series in constant time per bar and without the errors of a running difference: a window is the
// end of one block and the beginning of the next. Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// Joins the `length` values up to each bar by `join`, which adds two values or chooses the better one. The results begin at first + length - 1.
// The series is cut into blocks of `length` values. So each window is the end of one block and the beginning of the next. One run backwards
// through a block joins all such ends, and one run forwards joins the beginnings: a bar takes two steps, however long the windows are.
template <typename Join, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Join join)
{
    for (int block = first; block + length <= count; block += length)
    {
        const int last = block + length - 1, end = std::min (last + length, count);

        // Backwards from the block's last bar. The window that begins at bar i ends at i + length - 1.
        double joined = getValue (last);
        if (last + length - 1 < count)
            out[last + length - 1] = joined;
        for (int i = last - 1; i >= block; --i)
        {
            joined = join (joined, getValue (i));
            if (i + length - 1 < count)
                out[i + length - 1] = joined;
        }

        // Forwards through the next block: what is still missing in these windows.
        if (last + 1 < end)
        {
            joined = getValue (last + 1);
            out[last + 1] = join (out[last + 1], joined);
            for (int i = last + 2; i < end; ++i)
            {
                joined = join (joined, getValue (i));
                out[i] = join (out[i], joined);
            }
        }
    }
}

// A missing value is stored as a huge one, positive or negative. It counts as 0 where other values are taken relative to it: otherwise a window of
// missing values would pass for one of equal values.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Calls useSums (i, sums, pivot) for the window of `length` values that ends at bar i, for each i from start up to end.
// `length` windows in a row have one bar in common, the pivot. Each consists of a part up to the pivot and a part from the pivot on, and the sums of
// all these parts are found by walking away from the pivot in both directions. Nothing is ever subtracted from a sum, so a huge or missing value
// has no effect on later windows.
// makeAdder (pivot) returns a function that adds one bar to the sums, given its distance from the pivot as int and as double. It adds the bar's value
// minus the pivot's. So equal values give exactly 0, and the pivot may be in both parts.
template <typename Sums, typename MakeAdder, typename UseSums>
void slideSums (int start, int end, int length, MakeAdder makeAdder, UseSums useSums)
{
    // By the window's end, counted from the pivot.
    std::vector<Sums> sumsUpToPivot (static_cast<size_t> (length)), sumsFromPivot (sumsUpToPivot);
    for (int pivot = start; pivot < end; pivot += length)
    {
        const auto add = makeAdder (pivot);
        const int windowCount = std::min (length, end - pivot);
        Sums left, right;
        double distance = 0;                          // i as a double, which saves a conversion at each turn
        const auto addLeft = [&] (int i)
        {
            add (left, -i, -distance);                // the window that reaches i bars back ends length - 1 - i bars after the pivot
            sumsUpToPivot[static_cast<size_t> (length - 1 - i)] = left;
        };
        for (int i = 0; i < windowCount; ++i, ++distance)                // both sums at once: neither waits for the other
        {
            addLeft (i);
            add (right, i, distance);
            sumsFromPivot[static_cast<size_t> (i)] = right;
        }
        for (int i = windowCount; i < length; ++i, ++distance)
            addLeft (i);
        VECTORISE_LOOP
        for (int i = 0; i < windowCount; ++i)
            useSums (pivot + i, sumsUpToPivot[static_cast<size_t> (i)] + sumsFromPivot[static_cast<size_t> (i)], pivot);
    }
}

// What a straight line through values, or a weighted average, needs: their sum, and their sum weighted with the distance of each from the pivot,
// which is a bar in the window. All values are taken relative to the pivot's.
struct LineSums
{
    LineSums operator+ (const LineSums& other) const { return { sum + other.sum, weighted + other.weighted }; }

    double sum = 0, weighted = 0;
};

// Calls useSums (i, sums, pivot) for the window of `length` values of x that ends at bar i, for each i from start up to end. The sums are those
// that a straight line through the window needs, relative to one bar in it, the pivot.
template <typename UseSums> void slideLine (const double* x, int start, int end, int length, UseSums useSums)
{
    const auto makeAdder = [x] (int pivot)
    {
        return [values = x + pivot, pivotValue = zeroIfMissing (x[pivot])] (LineSums& sums, int i, double distance)
        {
            const double value = values[i] - pivotValue;
            sums.sum += value;
            sums.weighted += value * distance;
        };
    };
    slideSums<LineSums> (start, end, length, makeAdder, useSums);
}
