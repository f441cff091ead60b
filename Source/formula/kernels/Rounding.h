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

// The same for many sums, each times the factor, and with their newest values or without. Neighbours are mostly of one size: what
// depends on it is then found once for all.
template <typename... Newest> void dropRounding (double* sums, int count, double factor, const Newest*... newest)
{
    constexpr int together = 256;                                        // so many values stay in the cache from one loop to the next
    for (int begin = 0; begin < count; begin += together)
    {
        const int end = std::min (begin + together, count);
        const double scale = rounding::scaleOf (std::abs (sums[begin] * factor));
        const double upper = 1e14 / scale, lower = upper > 1 ? upper / 100 : rounding::smallestDecimal;
        int64_t others = 0;
        for (int i = begin; i < end; ++i)
        {
            const double size = std::abs (sums[i] * factor);
            others |= size >= lower && size < upper ? 0 : 1;
        }
        if (others == 0)
        {
            ELEMENTWISE
            for (int i = begin; i < end; ++i)
                sums[i] = rounding::orNewest (sums[i] * factor, rounding::toDecimal (sums[i] * factor, scale), newest[i]...);
        }
        else
        {
            ELEMENTWISE
            for (int i = begin; i < end; ++i)
                sums[i] = dropRounding (sums[i] * factor, newest[i]...);
        }
    }
}
