// Sums depend on the order of adding in their last digits, and so would every comparison of two averages that are equal. So both are rounded.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace rounding
{
// By which power of ten we multiply a number of this size before its fraction is rounded away. So about 13 digits of the number stay.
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

// Whether getScale gives the same for all these numbers times the factor, so that they can be rounded alike.
inline bool haveOneScale (const double* numbers, int count, double factor)
{
    // Numbers from 1 up to 100 have the scale 1e12, those from 100 up to 10,000 have 1e10, and so on. All below 1 have 1e14.
    const double scale = getScale (std::abs (numbers[0] * factor));
    const double upperLimit = 1e14 / scale;
    const double lowerLimit = scale == 1e14 ? smallestRounded : upperLimit / 100;
    int64_t otherScales = 0;                          // 0: none. A bool would make the loop slower
    for (int i = 0; i < count; ++i)
    {
        const double size = std::abs (numbers[i] * factor);
        const bool hasScale = size >= lowerLimit && size < upperLimit;
        otherScales |= hasScale ? 0 : 1;
    }
    return otherScales == 0;
}

// Whether only a rounding error tells an average from a value.
inline bool isAlmostEqual (double average, double value) { return std::abs (average - value) < 1e-13 * std::abs (average); }
}

// Rounds a sum to about 13 digits, so that it is exactly the same number as a price with these digits.
inline double removeRoundingError (double sum)
{
    const double size = std::abs (sum), rounded = rounding::roundToScale (sum, rounding::getScale (size));
    return rounding::isRounded (size) ? rounded : sum;
}

// Rounds an average to about 13 digits. If only a rounding error tells it from the newest value of its window, it becomes that value.
inline double removeRoundingError (double average, double newest)
{
    return rounding::isAlmostEqual (average, newest) ? newest : removeRoundingError (average);
}

namespace rounding
{
// Multiplies each number by the factor, and puts getResult (i, product, rounded product) in its place.
template <typename GetResult> void roundEach (double* numbers, int count, double factor, GetResult getResult)
{
    constexpr int partLength = 256;
    for (int begin = 0; begin < count; begin += partLength)
    {
        const int end = std::min (begin + partLength, count);
        const auto roundPart = [=] (auto round)
        {
            VECTORISE_LOOP
            for (int i = begin; i < end; ++i)
                numbers[i] = getResult (i, numbers[i] * factor, round (numbers[i] * factor));
        };

        // All numbers of a part mostly have the same scale. To round with one scale is faster.
        const double scale = getScale (std::abs (numbers[begin] * factor));
        if (haveOneScale (numbers + begin, end - begin, factor))
            roundPart ([scale] (double number) { return roundToScale (number, scale); });
        else
            roundPart ([] (double number) { return removeRoundingError (number); });
    }
}
}

// Does for each sum what removeRoundingError does for one.
inline void removeRoundingErrors (double* sums, int count)
{
    rounding::roundEach (sums, count, 1, [] (int, double, double rounded) { return rounded; });
}

// Multiplies sums by the factor, which makes averages of them, and does for each average what removeRoundingError does for one.
// newest: the newest value of each window.
inline void makeAverages (double* sums, int count, double factor, const double* newest)
{
    rounding::roundEach (sums, count, factor, [=] (int i, double average, double rounded)
    {
        return rounding::isAlmostEqual (average, newest[i]) ? newest[i] : rounded;
    });
}
