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

// Helps multiplyAndRound, which multiplies numbers by a factor, and rounds the products. The larger a product is, the
// fewer decimals it keeps. This finds out whether all products keep as many decimals as the first one.
// Then they can be rounded together, which is faster.
inline bool areRoundedAlike (const double* numbers, int count, double factor)
{
    // The scale stands for the number of decimals: 100 means two. Products between the limits have the same scale.
    const double scale = getScale (std::abs (numbers[0] * factor));
    const double lowerLimit = getLowerLimit (scale), upperLimit = getUpperLimit (scale);

    // Always going to the end is faster than stopping at the first product outside the limits.
    int64_t countWithinLimits = 0;
    for (int i = 0; i < count; ++i)
    {
        const double size = std::abs (numbers[i] * factor);
        countWithinLimits += size >= lowerLimit && size < upperLimit ? 1 : 0;
    }
    return countWithinLimits == count;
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

// Multiplies each number by the factor, and rounds the product to remove tiny errors of calculation. The larger a
// product is, the fewer decimals it keeps. getResult (index, product, rounded product) then decides what takes the
// number's place.
template <typename GetResult> void multiplyAndRound (double* numbers, int count, double factor, GetResult getResult)
{
    constexpr int groupSize = 256;
    for (int begin = 0; begin < count; begin += groupSize)
    {
        const int end = std::min (begin + groupSize, count);
        if (areRoundedAlike (numbers + begin, end - begin, factor))
        {
            // All products of this group keep the same number of decimals, so finding it once is enough.
            // It is given as a scale: 100 means two decimals.
            const double scaleOfAll = getScale (std::abs (numbers[begin] * factor));
            VECTORISE_LOOP
            for (int i = begin; i < end; ++i)
                numbers[i] = getResult (i, numbers[i] * factor, roundToScale (numbers[i] * factor, scaleOfAll));
        }
        else
        {
            // removeRoundingError finds the number of decimals for each product, which is slower.
            VECTORISE_LOOP
            for (int i = begin; i < end; ++i)
                numbers[i] = getResult (i, numbers[i] * factor, removeRoundingError (numbers[i] * factor));
        }
    }
}

// Rounds each sum to about 13 digits.
inline void removeRoundingErrors (double* sums, int count)
{
    multiplyAndRound (sums, count, 1, [] (int, double, double rounded) { return rounded; });
}

// Gives the rounded form of an average. But if only a tiny error of calculation tells the average from the newest of
// its values, this gives exactly the newest value, as formulas compare the two.
inline double chooseAverage (double average, double roundedAverage, double newestValue)
{
    return isAlmostEqual (average, newestValue) ? newestValue : roundedAverage;
}

// Turns sums into rounded averages: for sums of 5 values, the factor is 1.0 / 5.
// newestValues[i] is the newest of the values in sums[i].
inline void makeAverages (double* sums, int count, double factor, const double* newestValues)
{
    const auto getResult = [=] (int i, double average, double rounded) { return chooseAverage (average, rounded, newestValues[i]); };
    multiplyAndRound (sums, count, factor, getResult);
}
