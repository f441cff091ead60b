// Windows that slide over a series in constant time a bar and without the errors of a running difference: a window is the
// end of one block and the beginning of the next.
#pragma once

#include <algorithm>
#include <cmath>

// out[i] = fold of x[i - length + 1 .. i] for i from first + length - 1. out is not x.
// onDone hears up to where they are final.
template <typename Fold, typename Get, typename Done> void slideWindow (Get x, double* out, int first, int count, int length, Fold fold, Done onDone)
{
    for (int block = first; block + length <= count; block += length)
    {
        const int last = block + length - 1, end = std::min (last + length, count);
        double value = x (last);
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
            value = x (last + 1);
            out[last + 1] = fold (out[last + 1], value);
            for (int i = last + 2; i < end; ++i)
            {
                value = fold (value, x (i));
                out[i] = fold (out[i], value);
            }
        }
        onDone (end);
    }
}

template <typename Fold, typename Get> void slideWindow (Get x, double* out, int first, int count, int length, Fold fold)
{
    slideWindow (x, out, first, count, length, fold, [] (int) {});
}

// Calls take (i, sum, weighted, pivot) for each window of length values that ends at i, from start on. Both sums are of the
// values less the pivot; the oldest one weighs 1, the newest length. Each follows from the one before and is made anew now and
// then; at once when a value wasn't finite, which would stay in them: take then hears of the same windows again.
template <typename Take> void slideWeighted (const double* x, int start, int count, int length, Take take, int step = 1024)
{
    const double newest = length;
    step = std::max (length, step);
    for (int block = start; block < count; block += step)
    {
        const double pivot = x[block];
        const double* window = x + block - length + 1;
        double sum = 0, weighted = 0;
        for (int k = 0; k < length; ++k)
        {
            sum += window[k] - pivot;
            weighted += (k + 1) * (window[k] - pivot);
        }
        take (block, sum, weighted, pivot);
        const int end = std::min (block + step, count);
        for (int i = block + 1; i < end; ++i)
        {
            weighted += newest * (x[i] - pivot) - sum;
            sum += x[i] - x[i - length];
            take (i, sum, weighted, pivot);
        }
        if (! std::isfinite (sum + weighted) && step > length)
            slideWeighted (x, block, end, length, take, length);
    }
}
