// Sums depend on the order of adding in their last digits, and so would every comparison of two averages that are equal. So both are rounded.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace rounding
{
// The power of ten that turns a number of this size into a whole one of 12 to 14 digits, which are those that rounding keeps.
// One choice after the other: so the processor needs no branches.
inline double getScale (double size)
{
    double scale = 1e14;
    scale = size >= 1 ? 1e12 : scale;
    scale = size >= 1e2 ? 1e10 : scale;
    scale = size >= 1e4 ? 1e8 : scale;
    scale = size >= 1e6 ? 1e6 : scale;
    scale = size >= 1e8 ? 1e4 : scale;
    return size >= 1e10 ? 1e2 : scale;
}

// Only numbers of such a size are rounded.
constexpr double smallestRounded = 1e-3;
inline bool isRounded (double size) { return size >= smallestRounded && size < 1e12; }

// Rounds to a multiple of 1 / scale. A double as large as this one has no digits behind its point: whoever adds to it rounds.
inline double roundToScale (double value, double scale)
{
    constexpr double withoutFraction = 6755399441055744.0;
    return (value * scale + withoutFraction - withoutFraction) / scale;
}

// Whether all these sums, times the factor, have the scale (see getScale) of the first one, so that they can be rounded alike.
inline bool haveOneScale (const double* sums, int count, double factor)
{
    // Numbers from 1 up to 100 have the scale 1e12, those from 100 up to 10,000 have 1e10, and so on. All below 1 have 1e14.
    const double scale = getScale (std::abs (sums[0] * factor));
    const double upperLimit = 1e14 / scale;
    const double lowerLimit = scale == 1e14 ? smallestRounded : upperLimit / 100;
    int64_t hasOthers = 0;                                               // no way out of the loop: so it needs no branches
    for (int i = 0; i < count; ++i)
    {
        const double size = std::abs (sums[i] * factor);
        hasOthers |= size >= lowerLimit && size < upperLimit ? 0 : 1;
    }
    return hasOthers == 0;
}

// The result for a sum is its rounded value. An average that differs from the newest value of its window only by a rounding error becomes that value.
inline double chooseResult (double /*sum*/, double rounded) { return rounded; }
inline double chooseResult (double average, double rounded, double newest)
{
    return std::abs (average - newest) < 1e-13 * std::abs (average) ? newest : rounded;
}
}

// Rounds a sum to 12 to 14 digits, so that it is exactly the same number as a price with these digits.
inline double removeRoundingError (double sum)
{
    const double size = std::abs (sum), rounded = rounding::roundToScale (sum, rounding::getScale (size));
    return rounding::isRounded (size) ? rounded : sum;
}

// Rounds an average to 12 to 14 digits. If only a rounding error tells it from the newest value of its window, it becomes that value.
inline double removeRoundingError (double average, double newest)
{
    return rounding::chooseResult (average, removeRoundingError (average), newest);
}

namespace rounding
{
// Multiplies sums by the factor and rounds them. All have the same scale (see getScale), which makes this fast.
// newest: for averages, the newest value of each window.
template <typename... Newest> void finishSumsOfOneScale (double* sums, int count, double factor, const Newest*... newest)
{
    const double scale = getScale (std::abs (sums[0] * factor));
    VECTORISE_LOOP
    for (int i = 0; i < count; ++i)
        sums[i] = chooseResult (sums[i] * factor, roundToScale (sums[i] * factor, scale), newest[i]...);
}

// Multiplies sums of any size by the factor and rounds them. newest: for averages, the newest value of each window.
template <typename... Newest> void finishSumsOneByOne (double* sums, int count, double factor, const Newest*... newest)
{
    VECTORISE_LOOP
    for (int i = 0; i < count; ++i)
        sums[i] = removeRoundingError (sums[i] * factor, newest[i]...);
}
}

// Multiplies sums by the factor, which can make averages of them, and removes their rounding errors. newest: for averages, the newest value of
// each window. Neighbours are mostly of one size: then they are rounded alike, which is faster.
template <typename... Newest> void multiplyAndRemoveRoundingErrors (double* sums, int count, double factor, const Newest*... newest)
{
    constexpr int partLength = 256;                                      // so many neighbours stay in the cache from one step to the next
    for (int begin = 0; begin < count; begin += partLength)
    {
        const int length = std::min (partLength, count - begin);
        if (rounding::haveOneScale (sums + begin, length, factor))
            rounding::finishSumsOfOneScale (sums + begin, length, factor, newest + begin...);
        else
            rounding::finishSumsOneByOne (sums + begin, length, factor, newest + begin...);
    }
}

// Removes the rounding errors of sums. newest: for averages, the newest value of each window.
template <typename... Newest> void removeRoundingErrors (double* sums, int count, const Newest*... newest)
{
    multiplyAndRemoveRoundingErrors (sums, count, 1, newest...);
}
