// Deviations, regression and correlation over windows.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <vector>

namespace {

// A missing value is stored as a huge one, whose square is infinite. Results that it has gone into must be NaN (not a number), for which no
// condition holds. So this is added to them: it gives 0, or NaN where the squares are infinite. It needs no branch, for speed.
double nanIfInfinite (double squares) { return squares * 0; }

// A missing value is stored as a huge one; here it becomes NaN, and so does every result that it goes into.
double nanIfMissing (double value) { return value + nanIfInfinite (value * value); }

// STD, STDP, VAR, VARP and DEVSQ. A sample's deviation is divided by one value less than a whole population's.
enum class Deviation { sample, population, sampleVariance, populationVariance, squares };

// By what the sum of squared distances from the mean is multiplied to make a deviation of it.
template <Deviation kind> double getScale (double length)
{
    const bool isSample = kind == Deviation::sample || kind == Deviation::sampleVariance;
    return kind == Deviation::squares ? 1 : 1 / (isSample ? length - 1 : length);
}

// Makes a deviation of the sum of squared distances from the mean. scale: see getScale.
template <Deviation kind> double finishDeviation (double squares, double scale)
{
    return kind == Deviation::sample || kind == Deviation::population ? std::sqrt (squares * scale) : squares * scale;
}

// Makes deviations of sums of squared distances from the mean, in place.
template <Deviation kind> WITH_AVX2_VERSION void finishDeviations (double* values, int count, double length)
{
    const double scale = getScale<kind> (length);
    VECTORISE_LOOP
    for (int i = 0; i < count; ++i)
        values[i] = finishDeviation<kind> (values[i], scale);
}

struct SquareSums
{
    SquareSums operator+ (const SquareSums& other) const { return { sum + other.sum, squares + other.squares }; }

    double sum = 0, squares = 0;
};

// For a sum of squares that was found by a subtraction: rounding can make it negative, and then it counts as 0.
// NaN if it is infinite, which means that a value was missing.
double repairSquares (double squares) { return (squares < 0 ? 0 : squares) + nanIfInfinite (squares); }

// For the window that ends at each bar from start up to end: the sum of the squared distances of its values from their mean.
void sumSquares (const double* x, double* out, int start, int end, int length)
{
    const double scale = 1.0 / length;
    const auto makeAdder = [x] (int pivot)
    {
        return [values = x + pivot, pivotValue = zeroIfMissing (x[pivot])] (SquareSums& sums, int i, double)
        {
            const double value = values[i] - pivotValue;
            sums.sum += value;
            sums.squares += value * value;
        };
    };
    slideSums<SquareSums> (start, end, length, makeAdder, [out, scale] (int i, const SquareSums& window, int)
    {
        out[i] = repairSquares (window.squares - window.sum * window.sum * scale);
    });
}

// For the window that ends at each bar from start up to end: the sum of the squared distances of its values from their mean. Takes half the time
// of sumSquares: from one window to the next it adds the new value and subtracts the one that leaves.
// Returns false if the results are too inexact: one is tiny beside the sums from which it was found by subtraction, or a value is missing.
bool sumSquaresQuickly (const double* x, double* out, int start, int end, int length)
{
    constexpr double smallestPart = 1e-6;
    const double scale = 1.0 / length, pivot = x[start];
    double sum = 0, squares = 0;
    for (int i = start - length + 1; i < start; ++i)
    {
        const double value = x[i] - pivot;
        sum += value;
        squares += value * value;
    }
    double largestSquares = squares, smallestResult = DBL_MAX;
    out[start] = squares - sum * sum * scale;
    for (int i = start + 1; i < end; ++i)
    {
        const double added = x[i] - pivot, left = x[i - length] - pivot;
        sum += added - left;
        squares += (added - left) * (added + left);
        const double result = squares - sum * sum * scale;
        largestSquares = std::max (largestSquares, squares);
        smallestResult = std::min (smallestResult, result);
        out[i] = result;
    }
    const bool isFinite = std::isfinite (sum + squares);                         // what isn't finite stays in the sums up to the end
    return isFinite && std::min (smallestResult, out[start]) > largestSquares * smallestPart;
}

// STD (X, N) and its relatives: the deviation of the last N values.
template <Deviation kind> int deviation (const KernelCall& call)
{
    const int length = toLengthBetween (1, countValidBars (call), call.argument2.number), start = call.argument1.firstValid + length - 1;
    if (length == impossibleLength)
        return noResult;
    const int partLength = std::max (1024, length);   // in parts: only those that need the exact way take its time
    for (int from = start; from < call.barCount; from += partLength)
    {
        const int end = std::min (from + partLength, call.barCount);
        if (! sumSquaresQuickly (call.argument1.values, call.out, from, end, length))
            sumSquares (call.argument1.values, call.out, from, end, length);
        finishDeviations<kind> (call.out + from, end - from, length);
    }
    return start;
}

// The mean of the values; NaN (not a number) if one of them is missing.
double getMean (const double* values, int length)
{
    double sum = 0;
    for (int i = 0; i < length; ++i)
        sum += nanIfMissing (values[i]);
    return sum / length;
}

// AVEDEV: how far the values are from their mean, on average.
double getAbsoluteDeviation (const double* values, int length)
{
    const double mean = getMean (values, length);
    double sum = 0;
    for (int i = 0; i < length; ++i)
        sum += std::abs (values[i] - mean);
    return sum / length;
}

// How far the values of a window are from their mean, in one of the ways of Deviation. For a sample of a single value it is 0.
template <Deviation kind> double getDeviation (const double* values, int length)
{
    const bool isSample = kind == Deviation::sample || kind == Deviation::sampleVariance;
    if (isSample && length < 2)
        return 0;
    const double mean = getMean (values, length);
    double squares = 0;
    for (int i = 0; i < length; ++i)
        squares += (values[i] - mean) * (values[i] - mean);
    return finishDeviation<kind> (squares, getScale<kind> (length));
}

// The straight line through the values of a window: its slope, and its value at the last of them.
struct Line { double slope, end; };

// The line with this slope that has the mean of a window's values in its middle. A slope that is no larger than the rounding error of the newest
// value counts as 0: its sign would be chance. NaN if a value is missing.
Line makeLine (double slope, double mean, double length, double newest)
{
    constexpr double roundingError = 32 * DBL_EPSILON;
    const bool isLevel = std::abs (slope) <= roundingError * std::abs (newest);
    const double cleanSlope = (isLevel ? 0 : slope) + nanIfInfinite (mean * mean + slope * slope);
    return { cleanSlope, mean + cleanSlope * (length - 1) / 2 };
}

// The straight line that is nearest to the values (linear regression, by least squares).
Line getRegression (const double* values, int length)
{
    const double mean = getMean (values, length), centre = (length - 1) / 2.0;
    double covariance = 0, variance = 0;
    for (int i = 0; i < length; ++i)
    {
        covariance += (values[i] - mean) * (i - centre);
        variance += (i - centre) * (i - centre);
    }
    return makeLine (covariance / variance, mean, length, values[length - 1]);
}
double getForecast (const double* values, int length) { return getRegression (values, length).end; }
double getSlope (const double* values, int length) { return getRegression (values, length).slope; }

// SLOPE (X, N) and FORCAST (X, N): the slope of the straight line that is nearest to the last N values, or its value at the newest of them.
// slideLine gives sums relative to the pivot, a bar in the window: the value of each bar minus the pivot's, also weighted with its distance.
template <bool wantsSlope> int regression (const KernelCall& call)
{
    const int length = toLengthBetween (1, countValidBars (call), call.argument2.number), start = call.argument1.firstValid + length - 1;
    if (length == impossibleLength)
        return noResult;
    const double* x = call.argument1.values;
    const double size = length, halfLength = (size - 1) / 2, varianceOfBars = size * (size * size - 1) / 12, scale = 1 / size;
    slideLine (x, start, call.barCount, length, [&] (int i, const LineSums& window, int pivot)
    {
        const double centre = i - pivot - halfLength;                            // of the window, as a distance from the pivot
        const double slope = (window.weighted - centre * window.sum) / varianceOfBars;
        const auto line = makeLine (slope, zeroIfMissing (x[pivot]) + window.sum * scale, size, x[i]);
        call.out[i] = wantsSlope ? line.slope : line.end;
    });
    return start;
}

// Computes `function` of the last N values at each bar, N being a number.
template <auto function> int computeWindows (const KernelCall& call)
{
    const int length = toLengthBetween (1, countValidBars (call), call.argument2.number), start = call.argument1.firstValid + length - 1;
    if (length == impossibleLength)
        return noResult;
    for (int i = start; i < call.barCount; ++i)
        call.out[i] = function (call.argument1.values + i - length + 1, length);
    return start;
}

// How two series A and B vary in a window, alone and together.
struct Moments { double covariance = 0, varianceA = 0, varianceB = 0; };

double getCovariance (const Moments& window) { return window.covariance; }

// RELATE: the correlation of two series, from -1 to 1. Where a series doesn't change, there is none: then it is 1 for a constant A, else 0.
double getCorrelation (const Moments& window)
{
    const double product = std::sqrt (window.varianceB) * std::sqrt (window.varianceA);
    const double correlation = product <= smallestNonZero ? 0 : window.covariance / product;
    const bool isConstantA = window.varianceA <= smallestNonZero;
    return isConstantA && correlation == 0 ? 1 : correlation;
}

// BETA2: by how much A changes when B changes by 1. 0 if B doesn't change.
double getBeta (const Moments& window) { return window.varianceB > smallestNonZero ? window.covariance / window.varianceB : 0; }

// Sums over two series: of the values a and b, of their squares, and of a times b.
struct PairSums
{
    PairSums operator+ (const PairSums& other) const { return { a + other.a, b + other.b, aa + other.aa, bb + other.bb, ab + other.ab }; }

    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
};

// Computes `function` (correlation, covariance or beta) of the last N values of two series. An N that doesn't fit into the series stands for the
// whole series; if mustFit is set, there is no result then.
template <auto function, bool mustFit> int compareWindows (const KernelCall& call)
{
    const int first = std::max (call.argument1.firstValid, call.argument2.firstValid), validBars = call.barCount - first;
    int length = toLengthBetween (mustFit ? 2 : 1, validBars, call.argument3.number);
    if (length == impossibleLength)
    {
        if (mustFit || ! std::isfinite (call.argument3.number) || validBars <= 0)
            return noResult;
        length = validBars;
    }

    const double *a = call.argument1.values, *b = call.argument2.values, scale = 1.0 / length;
    const int start = first + length - 1;
    const auto makeAdder = [a, b] (int pivot)
    {
        return [valuesA = a + pivot, valuesB = b + pivot, pivotA = zeroIfMissing (a[pivot]), pivotB = zeroIfMissing (b[pivot])]
               (PairSums& sums, int i, double)
        {
            const double valueA = valuesA[i] - pivotA, valueB = valuesB[i] - pivotB;
            sums.a += valueA;
            sums.b += valueB;
            sums.aa += valueA * valueA;
            sums.bb += valueB * valueB;
            sums.ab += valueA * valueB;
        };
    };
    slideSums<PairSums> (start, call.barCount, length, makeAdder, [&] (int i, const PairSums& window, int)
    {
        const double meanA = window.a * scale, meanB = window.b * scale;
        const Moments moments { window.ab * scale - meanA * meanB,
                                repairSquares (window.aa * scale - meanA * meanA), repairSquares (window.bb * scale - meanB * meanB) };
        call.out[i] = function (moments) + nanIfInfinite (moments.varianceA + moments.varianceB);
    });
    return start;
}

// VOLO (X, N, M): the volatility in percent a year. It is the deviation of the last N returns (logarithms of each price divided by the one before),
// of which a year has M.
int volatility (const KernelCall& call)
{
    const auto length = toCount (call.argument2.number), returnsPerYear = toCount (call.argument3.number);
    const int first = call.argument1.firstValid;
    if (! length || *length < 1 || ! returnsPerYear || *length >= call.barCount - first)
        return noResult;
    const double* prices = call.argument1.values;
    std::vector<double> returns (static_cast<size_t> (call.barCount));
    for (int i = first + 1; i < call.barCount; ++i)
        returns[static_cast<size_t> (i)] = std::log (nanIfMissing (prices[i]) / nanIfMissing (prices[i - 1]));
    for (int i = first + *length; i < call.barCount; ++i)
    {
        const double squares = getDeviation<Deviation::squares> (returns.data() + i - *length + 1, *length);
        call.out[i] = std::sqrt (squares / (*length - 1) * *returnsPerYear) * 100;       // a single return gives no value: 0 / 0
    }
    return first + *length;
}

constexpr KernelRow rows[] {
    { "STD", Shape::seriesAndNumber, deviation<Deviation::sample> },
    { "STDP", Shape::seriesAndNumber, deviation<Deviation::population> },
    { "VAR", Shape::seriesAndNumber, deviation<Deviation::sampleVariance> },
    { "VARP", Shape::seriesAndNumber, deviation<Deviation::populationVariance> },
    { "DEVSQ", Shape::seriesAndNumber, deviation<Deviation::squares> },
    { "AVEDEV", Shape::seriesAndNumber, computeWindows<getAbsoluteDeviation>, true },
    { "FORCAST", Shape::seriesAndNumber, regression<false> },
    { "SLOPE", Shape::seriesAndNumber, regression<true> },
    { "STD", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::sample>>, true },
    { "STDP", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::population>>, true },
    { "VAR", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::sampleVariance>>, true },
    { "VARP", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::populationVariance>>, true },
    { "DEVSQ", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::squares>>, true },
    { "AVEDEV", Shape::twoSeries, computeWindowsOfOwnLength<getAbsoluteDeviation>, true },
    { "FORCAST", Shape::twoSeries, computeWindowsOfOwnLength<getForecast>, true },
    { "SLOPE", Shape::twoSeries, computeWindowsOfOwnLength<getSlope>, true },
    { "RELATE", Shape::twoSeriesAndNumber, compareWindows<getCorrelation, false> },
    { "COVAR", Shape::twoSeriesAndNumber, compareWindows<getCovariance, false> },
    { "BETA2", Shape::twoSeriesAndNumber, compareWindows<getBeta, true> },
    { "VOLO", Shape::seriesAndTwoNumbers, volatility, true },
};

}

std::span<const KernelRow> getStatisticsKernels() { return rows; }
