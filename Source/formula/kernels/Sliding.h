// Windows that slide over a series in constant time per bar and without the errors of a running difference: a window is the
// end of one block and the beginning of the next. Results can't be written over the series itself.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

// Joins the `length` values up to each bar by `join`, which adds two values or chooses the better one. The results begin at first + length - 1.
// The series is cut into blocks of `length` values, so a window consists of the end of one block and the beginning of the next. In the series
// a b c | d e f, the windows of three values are abc, bc + d, c + de and def. One run backwards through a block joins all its ends: c, bc, abc.
// One run forwards through the next block joins its beginnings: d, de. So a bar takes two steps, however long the windows are.
template <typename Join, typename GetValue> void slideWindow (GetValue getValue, double* out, int first, int count, int length, Join join)
{
    for (int block = first; block + length <= count; block += length)
    {
        // Backwards through this block: each window that begins here gets its values up to the block's end.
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

        // Forwards through the next block, where these windows end: they get the rest of their values.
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
// In the series a b c d e, the windows abc, bcd and cde have the bar c in common, their pivot. So their sums are abc + c, bc + cd and c + cde. The
// pivot may be in both parts, because all values are taken relative to its own: so it counts as 0. Nothing is ever subtracted from a sum: so a huge
// or missing value has no effect on later windows.
// getTerms (distance, values...) tells what a bar adds to the sums. Its distance from the pivot is negative if the bar comes before the pivot.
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
        Sums upToPivot, fromPivot;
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
