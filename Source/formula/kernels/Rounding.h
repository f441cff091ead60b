// Sums depend on the order of adding in their last digits, and so would every comparison of two averages that are equal. So both are rounded.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace rounding
{
// The power of ten by which a number of this size is multiplied before its fraction is rounded away. So about 13 digits stay.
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

// Whether all these numbers, multiplied by the factor, are rounded to the same number of decimals. To look at all is quicker than to stop early.
inline bool haveOneScale (const double* numbers, int count, double factor)
{
    const double scale = getScale (std::abs (numbers[0] * factor));
    const double sizeLimit = 1e14 / scale;
    const double leastSize = scale == 1e14 ? smallestRounded : sizeLimit / 100;
    int64_t otherSizes = 0;
    for (int i = 0; i < count; ++i)
    {
        const double size = std::abs (numbers[i] * factor);
        otherSizes |= size >= leastSize && size < sizeLimit ? 0 : 1;
    }
    return otherSizes == 0;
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
// Multiplies each number by the factor, and replaces it by getResult (its index, the product, the rounded product).
template <typename Round, typename GetResult>
void roundPart (double* numbers, int begin, int end, double factor, Round round, GetResult getResult)
{
    VECTORISE_LOOP
    for (int i = begin; i < end; ++i)
        numbers[i] = getResult (i, numbers[i] * factor, round (numbers[i] * factor));
}

// Multiplies all numbers by the factor and rounds them. That is quicker for neighbours of similar size.
template <typename GetResult> void roundEach (double* numbers, int count, double factor, GetResult getResult)
{
    constexpr int partLength = 256;
    for (int begin = 0; begin < count; begin += partLength)
    {
        const int end = std::min (begin + partLength, count);
        const double scale = getScale (std::abs (numbers[begin] * factor));
        const auto roundQuickly = [scale] (double number) { return roundToScale (number, scale); };
        const auto roundAnySize = [] (double number) { return removeRoundingError (number); };
        if (haveOneScale (numbers + begin, end - begin, factor))
            roundPart (numbers, begin, end, factor, roundQuickly, getResult);
        else
            roundPart (numbers, begin, end, factor, roundAnySize, getResult);
    }
}
}

// Rounds each sum to about 13 digits.
inline void removeRoundingErrors (double* sums, int count)
{
    rounding::roundEach (sums, count, 1, [] (int, double, double rounded) { return rounded; });
}

// Makes averages of sums by multiplying them by the factor, and rounds them. newest: the last value that went into each sum.
inline void makeAverages (double* sums, int count, double factor, const double* newest)
{
    rounding::roundEach (sums, count, factor, [=] (int i, double average, double rounded)
    {
        return rounding::isAlmostEqual (average, newest[i]) ? newest[i] : rounded;
    });
}
