// Sums depend on the order of adding in their last digits, and so would every comparison of two averages that are equal. So both are rounded.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

// The larger a number is, the fewer decimals it keeps when it is rounded: a scale of 100 stands for two. Without branches it is faster.
inline double getScale (double size)
{
    double scale = 1e14;
    scale = size >= 1 ? 1e12 : scale;
    scale = size >= 1e2 ? 1e10 : scale;
    scale = size >= 1e4 ? 1e8 : scale;
    scale = size >= 1e6 ? 1e6 : scale;
    scale = size >= 1e8 ? 1e4 : scale;
    scale = size >= 1e10 ? 1e2 : scale;
    return scale;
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

// Numbers have the same scale if their sizes are between these limits, such as 1 and 100.
inline double getUpperLimit (double scale) { return 1e14 / scale; }
inline double getLowerLimit (double scale) { return scale == 1e14 ? smallestRounded : getUpperLimit (scale) / 100; }

// Whether all these numbers, multiplied by the factor, have a size from the lower limit to below the upper one.
// Counting them all is faster than stopping at the first other one.
inline bool areBetween (double lowerLimit, double upperLimit, const double* numbers, int count, double factor)
{
    int64_t countBetween = 0;
    for (int i = 0; i < count; ++i)
    {
        const double size = std::abs (numbers[i] * factor);
        countBetween += size >= lowerLimit && size < upperLimit ? 1 : 0;
    }
    return countBetween == count;
}

// Whether only a rounding error tells an average from a value.
inline bool isAlmostEqual (double average, double value) { return std::abs (average - value) < 1e-13 * std::abs (average); }

// Rounds a sum to about 13 digits, so that it is exactly the same number as a price with these digits.
inline double removeRoundingError (double sum)
{
    const double size = std::abs (sum), rounded = roundToScale (sum, getScale (size));
    return isRounded (size) ? rounded : sum;
}

// Rounds an average to about 13 digits. If only a rounding error tells it from the newest value of its window, it becomes that value.
inline double removeRoundingError (double average, double newest)
{
    return isAlmostEqual (average, newest) ? newest : removeRoundingError (average);
}

// Multiplies all numbers by the factor, and replaces each by getResult (index, product, rounded product). Groups of similar numbers are faster.
template <typename GetResult> void roundEach (double* numbers, int count, double factor, GetResult getResult)
{
    constexpr int groupSize = 256;
    for (int begin = 0; begin < count; begin += groupSize)
    {
        const int end = std::min (begin + groupSize, count);
        const double firstScale = getScale (std::abs (numbers[begin] * factor));
        if (areBetween (getLowerLimit (firstScale), getUpperLimit (firstScale), numbers + begin, end - begin, factor))
        {
            VECTORISE_LOOP
            for (int i = begin; i < end; ++i)
                numbers[i] = getResult (i, numbers[i] * factor, roundToScale (numbers[i] * factor, firstScale));
        }
        else
        {
            VECTORISE_LOOP
            for (int i = begin; i < end; ++i)
                numbers[i] = getResult (i, numbers[i] * factor, removeRoundingError (numbers[i] * factor));
        }
    }
}

// Rounds each sum to about 13 digits.
inline void removeRoundingErrors (double* sums, int count)
{
    roundEach (sums, count, 1, [] (int, double, double rounded) { return rounded; });
}

// Turns sums into averages by multiplying them by the factor. An average that almost equals the newest of its values becomes that value.
inline void makeAverages (double* sums, int count, double factor, const double* newestValues)
{
    roundEach (sums, count, factor, [=] (int i, double average, double rounded)
    {
        return isAlmostEqual (average, newestValues[i]) ? newestValues[i] : rounded;
    });
}
