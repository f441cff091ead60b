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
        for (int windowEnd = nextBlock; windowEnd < end; ++windowEnd)
        {
            joined = windowEnd == nextBlock ? getValue (nextBlock) : join (joined, getValue (windowEnd));
            out[windowEnd] = join (out[windowEnd], joined);
        }
    }
}

// A missing value is stored as a huge one, positive or negative. It counts as 0 where other values are taken relative to it: otherwise a window of
// missing values would pass for one of equal values.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Calls useSums (i, sums, pivot) for the window of `length` values that ends at bar i, for each i from start up to end.
// getTerms (distance, values...) tells what a bar adds to the sums. The pivot is a bar that neighbouring windows have in common, as abc, bcd and cde
// have c. The distance from it is negative for bars before it, and all values are taken relative to its own.
// The sums of bcd are those of bc and cd. That c is in both does no harm, because relative to itself it is 0. Nothing is ever subtracted from a sum,
// so a huge or missing value has no effect on later windows.
template <typename GetTerms, typename UseSums, typename... Series>
void slideSums (int start, int end, int length, GetTerms getTerms, UseSums useSums, const Series*... series)
{
    using Sums = decltype (getTerms (0.0, *series...));
    // The two parts of each window. The index is the number of bars from the pivot to the window's end.
    std::vector<Sums> sumsUpToPivot (static_cast<size_t> (length)), sumsFromPivot (sumsUpToPivot);
    for (int pivot = start; pivot < end; pivot += length)
    {
        const auto getTermsAt = [&, ...values = series + pivot, ...pivotValue = zeroIfMissing (series[pivot])] (int bar, double distance)
        {
            return getTerms (distance, values[bar] - pivotValue...);
        };
        const int windowCount = std::min (length, end - pivot);
        Sums upToPivot, fromPivot;                    // grow from c to bc and abc, and from c to cd and cde
        for (int i = 0; i < length; ++i)
        {
            const double distance = i;                // converted once for both calls, which saves time
            upToPivot = upToPivot + getTermsAt (-i, -distance);
            const int windowEnd = length - 1 - i;     // of the window that begins i bars before the pivot
            sumsUpToPivot[static_cast<size_t> (windowEnd)] = upToPivot;
            if (i < windowCount)
            {
                fromPivot = fromPivot + getTermsAt (i, distance);
                sumsFromPivot[static_cast<size_t> (i)] = fromPivot;
            }
        }

        VECTORISE_LOOP
        for (int i = 0; i < windowCount; ++i)
            useSums (pivot + i, sumsUpToPivot[static_cast<size_t> (i)] + sumsFromPivot[static_cast<size_t> (i)], pivot);
    }
}

// The sum of a window's values, and the sum of each value times its distance from the pivot. All values are taken relative to the pivot's.
struct LineSums
{
    LineSums operator+ (const LineSums& other) const { return { sum + other.sum, timesDistance + other.timesDistance }; }

    double sum = 0, timesDistance = 0;
};

// Calls useSums (i, sums, pivot) for the window of `length` values of x that ends at bar i, for each i from start up to end.
template <typename UseSums> void slideLine (const double* x, int start, int end, int length, UseSums useSums)
{
    const auto getTerms = [] (double distance, double value) { return LineSums { value, value * distance }; };
    slideSums (start, end, length, getTerms, useSums, x);
}
