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
        const int nextBlock = block + length;

        // The part of a window that lies in this block, from bar i to the block's end. It is written where the window ends.
        const auto writeEndOfBlock = [&] (int i, double endOfBlock)
        {
            const int windowEnd = i + length - 1;
            if (windowEnd < count)
                out[windowEnd] = endOfBlock;
        };
        double endOfBlock = getValue (nextBlock - 1);
        writeEndOfBlock (nextBlock - 1, endOfBlock);
        for (int i = nextBlock - 2; i >= block; --i)
        {
            endOfBlock = join (endOfBlock, getValue (i));
            writeEndOfBlock (i, endOfBlock);
        }

        // The part that lies in the next block, from its beginning to bar i, where the window ends.
        const int end = std::min (nextBlock + length - 1, count);
        if (nextBlock >= end)
            continue;
        double beginningOfNext = getValue (nextBlock);
        out[nextBlock] = join (out[nextBlock], beginningOfNext);
        for (int i = nextBlock + 1; i < end; ++i)
        {
            beginningOfNext = join (beginningOfNext, getValue (i));
            out[i] = join (out[i], beginningOfNext);
        }
    }
}

// A missing value is stored as a huge one, positive or negative. It counts as 0 where other values are taken relative to it: otherwise a window of
// missing values would pass for one of equal values.
inline double zeroIfMissing (double value) { return std::abs (value) < DBL_MAX ? value : 0; }

// Calls useSums (i, sums, pivot) for the window of `length` values that ends at bar i, for each i from start up to end.
// `length` windows in a row have one bar in common, the pivot. So each of them has a part up to the pivot and a part from the pivot on, and the sums
// over all these parts are found by walking away from the pivot in both directions. Nothing is ever subtracted from a sum, so a huge or missing value
// has no effect on later windows.
// getTerms (distance, values...) tells what a bar adds to the sums, given its distance from the pivot and the value of each series minus the pivot's.
// So equal values give exactly 0, and the pivot may be in both parts.
template <typename GetTerms, typename UseSums, typename... Series>
void slideSums (int start, int end, int length, GetTerms getTerms, UseSums useSums, const Series*... series)
{
    using Sums = decltype (getTerms (0.0, *series...));
    // The sums of a window stand at the place that tells how many bars after the pivot the window ends.
    std::vector<Sums> sumsUpToPivot (static_cast<size_t> (length)), sumsFromPivot (sumsUpToPivot);
    for (int pivot = start; pivot < end; pivot += length)
    {
        const auto getTermsAt = [&, ...values = series + pivot, ...pivotValue = zeroIfMissing (series[pivot])] (int bar, double distance)
        {
            return getTerms (distance, values[bar] - pivotValue...);
        };
        const int windowCount = std::min (length, end - pivot);          // fewer at the end of the series
        Sums upToPivot, fromPivot;
        double distance = 0;                          // i as a double, which saves a conversion at each turn
        for (int i = 0; i < length; ++i, ++distance)
        {
            // A window that begins i bars before the pivot ends length - 1 - i bars after it.
            upToPivot = upToPivot + getTermsAt (-i, -distance);
            sumsUpToPivot[static_cast<size_t> (length - 1 - i)] = upToPivot;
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
    const auto getTerms = [] (double distance, double value) { return LineSums { value, value * distance }; };
    slideSums (start, end, length, getTerms, useSums, x);
}
