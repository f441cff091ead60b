// Windows that slide over a series in constant time per bar and without the errors of a running difference: a window is the
// end of one block and the beginning of the next.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// out[i] = fold of x[i - length + 1 .. i] for i from first + length - 1. out is not x.
template <typename Fold, typename Get> void slideWindow (Get x, double* out, int first, int count, int length, Fold fold)
{
    for (int block = first; block + length <= count; block += length)
    {
        const int last = block + length - 1, end = std::min (last + length, count);
        double value = x (last);                      // backwards: of the windows that begin in this block, their part up to its end
        if (last + length - 1 < count)
            out[last + length - 1] = value;
        for (int i = last - 1; i >= block; --i)
        {
            value = fold (value, x (i));
            if (i + length - 1 < count)
                out[i + length - 1] = value;
        }
        if (last + 1 < end)
        {
            value = x (last + 1);                     // forwards: the rest of these windows
            out[last + 1] = fold (out[last + 1], value);
            for (int i = last + 2; i < end; ++i)
            {
                value = fold (value, x (i));
                out[i] = fold (out[i], value);
            }
        }
    }
}

// What values are taken relative to: 0 in place of a missing one, or a window of missing values would pass for one of equal values.
inline double toPivot (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Calls `take` (i, sums, pivot) for each window of `length` values that ends at i, from start up to end. `makeAdder` (pivot) gives the
// function that adds to sums the value at a distance from the pivot, minus the pivot's own: the pivot lies in all of these windows,
// so equal values give exactly 0. And nothing is ever taken off a sum: a huge or missing value goes with its last window.
template <typename Sums, typename MakeAdder, typename Take> void slideSums (int start, int end, int length, MakeAdder makeAdder, Take take)
{
    std::vector<Sums> before (static_cast<size_t> (length)), after (before);      // of each window: its part up to the pivot, and from the pivot on
    for (int pivot = start; pivot < end; pivot += length)
    {
        const auto add = makeAdder (pivot);
        const int windows = std::min (length, end - pivot);
        Sums left, right;
        double distance = 0;                          // i as a double, which saves a conversion at each turn
        const auto addLeft = [&] (int i)
        {
            add (left, -i, -distance);                // the window that reaches i bars back ends length - 1 - i bars after the pivot
            before[static_cast<size_t> (length - 1 - i)] = left;
        };
        for (int i = 0; i < windows; ++i, ++distance) // both sums at once: neither waits for the other
        {
            addLeft (i);
            add (right, i, distance);
            after[static_cast<size_t> (i)] = right;
        }
        for (int i = windows; i < length; ++i, ++distance)
            addLeft (i);
        ELEMENTWISE
        for (int i = 0; i < windows; ++i)
            take (pivot + i, before[static_cast<size_t> (i)] + after[static_cast<size_t> (i)], pivot);
    }
}

// What a line through the values needs: their sum, and the one weighted with their distance from the pivot.
struct LineSums
{
    LineSums operator+ (const LineSums& other) const { return { sum + other.sum, weighted + other.weighted }; }

    double sum = 0, weighted = 0;
};

template <typename Take> void slideLine (const double* x, int start, int end, int length, Take take)
{
    const auto makeAdder = [x] (int pivot)
    {
        return [values = x + pivot, base = toPivot (x[pivot])] (LineSums& sums, int i, double distance)
        {
            const double value = values[i] - base;
            sums.sum += value;
            sums.weighted += value * distance;
        };
    };
    slideSums<LineSums> (start, end, length, makeAdder, take);
}
