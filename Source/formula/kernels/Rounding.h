// Sums depend on the order of adding in their last digits, and so would every comparison of two averages that are equal. So both are rounded.
#pragma once

#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

// Results of calculations have tiny errors in their last digits, so they are rounded to about 13 digits. This tells to
// how many decimals, for a number of this size: a scale of 100 stands for two.
inline double getScale (double size)
{
    // The last line that applies counts. Without branches, this is faster.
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

// Results are rounded to remove tiny errors of calculation. The larger a number is, the fewer decimals it keeps.
// This finds out whether all numbers, times the factor, keep as many decimals as the first one.
// Then they can be rounded together, which is faster.
inline bool areRoundedAlike (const double* numbers, int count, double factor)
{
    // All sizes between these limits, such as 1 and 100, keep the same number of decimals.
    const double scale = getScale (std::abs (numbers[0] * factor));
    const double lowerLimit = getLowerLimit (scale), upperLimit = getUpperLimit (scale);

    // Always going to the end is faster than stopping at the first number that differs.
    int64_t countRoundedAlike = 0;
    for (int i = 0; i < count; ++i)
    {
        const double size = std::abs (numbers[i] * factor);
        countRoundedAlike += size >= lowerLimit && size < upperLimit ? 1 : 0;
    }
    return countRoundedAlike == count;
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

// Multiplies each number by the factor, and rounds the product to remove tiny errors of calculation.
// getResult (index, product, rounded product) then decides what takes the number's place.
template <typename GetResult> void multiplyAndRound (double* numbers, int count, double factor, GetResult getResult)
{
    constexpr int groupSize = 256;
    for (int begin = 0; begin < count; begin += groupSize)
    {
        const int end = std::min (begin + groupSize, count);

        // Large numbers keep fewer decimals than small ones. If the whole group keeps the same number of decimals,
        // which the scale stands for, it is found only once. This is faster.
        if (areRoundedAlike (numbers + begin, end - begin, factor))
        {
            const double scaleOfAll = getScale (std::abs (numbers[begin] * factor));
            VECTORISE_LOOP
            for (int i = begin; i < end; ++i)
                numbers[i] = getResult (i, numbers[i] * factor, roundToScale (numbers[i] * factor, scaleOfAll));
        }
        else
        {
            // Here, each number may keep a different number of decimals, which removeRoundingError finds.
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

// Turns sums into averages: for sums of 5 values, the factor is 1.0 / 5. Formulas compare an average with the newest
// of its values. So if only a tiny error of calculation tells them apart, the average becomes exactly that value.
inline void makeAverages (double* sums, int count, double factor, const double* newestValues)
{
    const auto chooseResult = [newestValues] (int i, double unroundedAverage, double roundedAverage)
    {
        return isAlmostEqual (unroundedAverage, newestValues[i]) ? newestValues[i] : roundedAverage;
    };
    multiplyAndRound (sums, count, factor, chooseResult);
}
