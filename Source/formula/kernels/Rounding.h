// Sums depend on the order of adding in their last digits, and so would every comparison of two averages that are equal.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace rounding
{
// Numbers of one size keep the same digits behind the point. One choice after the other needs no branches.
inline double scaleOf (double size)
{
    double scale = 1e14;
    scale = size >= 1 ? 1e12 : scale;
    scale = size >= 1e2 ? 1e10 : scale;
    scale = size >= 1e4 ? 1e8 : scale;
    scale = size >= 1e6 ? 1e6 : scale;
    scale = size >= 1e8 ? 1e4 : scale;
    return size >= 1e10 ? 1e2 : scale;
}

constexpr double smallestDecimal = 1e-3;
inline bool hasDecimals (double size) { return size >= smallestDecimal && size < 1e12; }

inline double toDecimal (double value, double scale)
{
    constexpr double wholeNumbers = 6755399441055744.0;                  // so large that nothing behind the point is left
    return (value * scale + wholeNumbers - wholeNumbers) / scale;
}

// Whether all these sums, times the factor, keep the same digits behind the point as the first one.
inline bool areOfOneSize (const double* sums, int count, double factor)
{
    const double scale = scaleOf (std::abs (sums[0] * factor));
    const double upper = 1e14 / scale, lower = upper > 1 ? upper / 100 : smallestDecimal;
    int64_t others = 0;                                                  // no way out of the loop: so it needs no branches
    for (int i = 0; i < count; ++i)
    {
        const double size = std::abs (sums[i] * factor);
        others |= size >= lower && size < upper ? 0 : 1;
    }
    return others == 0;
}

inline double orNewest (double, double decimal) { return decimal; }
inline double orNewest (double average, double decimal, double newest)
{
    return std::abs (average - newest) < 1e-13 * std::abs (average) ? newest : decimal;
}
}

// Rounds a sum or average to 12 to 14 digits, so that it is exactly the same number as a price with these digits.
inline double dropRounding (double value)
{
    const double size = std::abs (value), decimal = rounding::toDecimal (value, rounding::scaleOf (size));
    return rounding::hasDecimals (size) ? decimal : value;
}

// The same for an average. If only rounding tells it from the newest value, it becomes that value, which may have more digits.
inline double dropRounding (double average, double newest)
{
    return rounding::orNewest (average, dropRounding (average), newest);
}

namespace rounding
{
template <typename... Newest> void dropAlike (double* sums, int count, double factor, const Newest*... newest)
{
    const double scale = scaleOf (std::abs (sums[0] * factor));
    ELEMENTWISE
    for (int i = 0; i < count; ++i)
        sums[i] = orNewest (sums[i] * factor, toDecimal (sums[i] * factor, scale), newest[i]...);
}

template <typename... Newest> void dropOneByOne (double* sums, int count, double factor, const Newest*... newest)
{
    ELEMENTWISE
    for (int i = 0; i < count; ++i)
        sums[i] = dropRounding (sums[i] * factor, newest[i]...);
}
}

// Multiplies many sums by the factor and rounds the results, as the functions above do with one. Neighbours are mostly of one size:
// then they are rounded alike, which is faster.
template <typename... Newest> void dropRounding (double* sums, int count, double factor, const Newest*... newest)
{
    constexpr int most = 256;                                            // so many neighbours stay in the cache from one step to the next
    for (int begin = 0; begin < count; begin += most)
    {
        const int length = std::min (most, count - begin);
        if (rounding::areOfOneSize (sums + begin, length, factor))
            rounding::dropAlike (sums + begin, length, factor, newest + begin...);
        else
            rounding::dropOneByOne (sums + begin, length, factor, newest + begin...);
    }
}
