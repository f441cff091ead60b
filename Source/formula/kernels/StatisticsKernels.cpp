// Deviations, regression and correlation over windows.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <vector>

namespace {

// The result, or NaN (not a number) if the squares are infinite: a missing value, which is stored as a huge one, has gone into them. No condition
// holds for NaN. The sum needs no branch, for speed: 0 times a number is 0, and 0 times infinity is NaN.
double nanIfInfinite (double result, double squares) { return result + squares * 0; }

// A missing value is stored as a huge one; here it becomes NaN, and so does every result that it goes into.
double nanIfMissing (double value) { return nanIfInfinite (value, value * value); }

// STD, STDP, VAR, VARP and DEVSQ. A sample's deviation is divided by one value less than a whole population's.
enum class Deviation { sample, population, sampleVariance, populationVariance, squares };

// By what the sum of squared distances from the mean is multiplied to make a deviation of it. length: the number of values.
template <Deviation kind> double getFactor (double length)
{
    const bool isSample = kind == Deviation::sample || kind == Deviation::sampleVariance;
    return kind == Deviation::squares ? 1 : 1 / (isSample ? length - 1 : length);
}

// Makes a deviation of the sum of squared distances from the mean. factor: see getFactor.
template <Deviation kind> double toDeviation (double squares, double factor)
{
    return kind == Deviation::sample || kind == Deviation::population ? std::sqrt (squares * factor) : squares * factor;
}

// Puts deviations in the place of sums of squared distances from the mean. Each sum is that of a window with `length` values.
template <Deviation kind> WITH_AVX2_VERSION void toDeviations (double* squares, int count, double length)
{
    const double factor = getFactor<kind> (length);
    VECTORISE_LOOP
    for (int i = 0; i < count; ++i)
        squares[i] = toDeviation<kind> (squares[i], factor);
}

struct SquareSums
{
    SquareSums operator+ (const SquareSums& other) const { return { sum + other.sum, squares + other.squares }; }

    double sum = 0, squares = 0;
};

// A sum of squares that was found by a subtraction: 0 if rounding has made it negative, and NaN if it is infinite because a value was missing.
double atLeastZero (double squares) { return nanIfInfinite (squares < 0 ? 0 : squares, squares); }

// For the window that ends at each bar from start up to end: the sum of the squared distances of its values from their mean.
void sumSquares (const double* x, double* out, int start, int end, int length)
{
    const double scale = 1.0 / length;
    const auto getTerms = [] (double /*distance*/, double value) { return SquareSums { value, value * value }; };
    const auto useSums = [out, scale] (int i, const SquareSums& window, int /*pivot*/)
    {
        out[i] = atLeastZero (window.squares - window.sum * window.sum * scale);
    };
    slideSums (start, end, length, getTerms, useSums, x);
}

// For the window that ends at each bar from start up to end: the sum of the squared distances of its values from their mean. From window to window,
// only the new value is added and the oldest removed. That is quick, but rounding errors add up: returns false if the results are too inexact.
bool sumSquaresQuickly (const double* x, double* out, int start, int end, int length)
{
    const double scale = 1.0 / length;
    const double typicalValue = x[start];             // subtracted from all values, because small numbers lose fewer digits
    double sum = 0, squares = 0;
    for (int i = start - length + 1; i <= start; ++i)
    {
        const double value = x[i] - typicalValue;
        sum += value;
        squares += value * value;
    }
    out[start] = squares - sum * sum * scale;

    double largestSquares = squares, smallestResult = out[start];
    for (int i = start + 1; i < end; ++i)
    {
        const double added = x[i] - typicalValue, removed = x[i - length] - typicalValue;
        sum += added - removed;
        squares += (added - removed) * (added + removed);                // added * added - removed * removed
        const double result = squares - sum * sum * scale;
        out[i] = result;
        largestSquares = std::max (largestSquares, squares);
        smallestResult = std::min (smallestResult, result);
    }

    const bool hasMissingValue = ! std::isfinite (sum + squares);                // such a value is huge, and stays in the sums up to the end
    const bool hasLostDigits = ! (smallestResult > largestSquares * 1e-6);       // a small difference of large numbers has few exact digits
    return ! hasMissingValue && ! hasLostDigits;
}

// STD (X, N) and its relatives: the deviation of the last N values.
template <Deviation kind> int deviation (const KernelCall& call, int length)
{
    // The quick way isn't exact enough everywhere. So the series is cut into parts, and only those that need it are computed in the exact way.
    const int firstResult = call.argument1.firstValid + length - 1;
    const int partLength = std::max (1024, length);                      // a part begins by adding up a whole window, so it is as long at least
    for (int from = firstResult; from < call.barCount; from += partLength)
    {
        const int end = std::min (from + partLength, call.barCount);
        const bool isExact = sumSquaresQuickly (call.argument1.values, call.out, from, end, length);
        if (! isExact)
            sumSquares (call.argument1.values, call.out, from, end, length);
        toDeviations<kind> (call.out + from, end - from, length);
    }
    return firstResult;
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
    return toDeviation<kind> (squares, getFactor<kind> (length));
}

// The straight line through the values of a window: its slope, and its value at the last of them.
struct Line { double slope, end; };

// The line with this slope that has the mean of a window's values in its middle. A slope that can be a rounding error counts as 0.
Line makeLine (double slope, double mean, double length, double newestValue)
{
    const double roundingError = 32 * DBL_EPSILON * std::abs (newestValue);          // grows with the size of the values
    const bool isLevel = std::abs (slope) <= roundingError;
    const double squares = mean * mean + slope * slope;                  // infinite if a value is missing
    const double cleanSlope = nanIfInfinite (isLevel ? 0 : slope, squares);
    const double barsFromMiddleToEnd = (length - 1) / 2;
    return { cleanSlope, mean + cleanSlope * barsFromMiddleToEnd };
}

// The straight line that is nearest to the values (linear regression, by least squares).
Line getRegression (const double* values, int length)
{
    const double mean = getMean (values, length), middle = (length - 1) / 2.0;
    double covariance = 0, variance = 0;
    for (int i = 0; i < length; ++i)
    {
        covariance += (values[i] - mean) * (i - middle);
        variance += (i - middle) * (i - middle);
    }
    return makeLine (covariance / variance, mean, length, values[length - 1]);       // the last value tells how large rounding errors can be
}
double getForecast (const double* values, int length) { return getRegression (values, length).end; }
double getSlope (const double* values, int length) { return getRegression (values, length).slope; }

// SLOPE (X, N) and FORCAST (X, N): the slope of the straight line that is nearest to the last N values, or its value at the newest of them.
template <bool wantsSlope> int regression (const KernelCall& call, int length)
{
    const double* x = call.argument1.values;
    const int firstResult = call.argument1.firstValid + length - 1;
    const double size = length, scale = 1 / size;
    const double squaredDistances = size * (size * size - 1) / 12;       // the sum for all N bars, each seen from the middle of the window
    slideLine (x, firstResult, call.barCount, length, [&] (int newest, const LineSums& differences, int pivot)
    {
        // The pivot is a bar of the window. From its value the differences are taken, and from its place their distances.
        const double fromPivotToMiddle = newest - pivot - (size - 1) / 2;
        const double timesDistanceFromMiddle = differences.timesDistance - fromPivotToMiddle * differences.sum;
        const double slope = timesDistanceFromMiddle / squaredDistances;                 // by least squares
        const double mean = zeroIfMissing (x[pivot]) + differences.sum * scale;
        const Line line = makeLine (slope, mean, size, x[newest]);       // the newest value tells how large rounding errors can be
        call.out[newest] = wantsSlope ? line.slope : line.end;
    });
    return firstResult;
}

// Computes `function` of the last N values at each bar, N being a number.
template <auto function> int computeWindows (const KernelCall& call, int length)
{
    const int firstResult = call.argument1.firstValid + length - 1;
    for (int i = firstResult; i < call.barCount; ++i)
        call.out[i] = function (call.argument1.values + i - length + 1, length);
    return firstResult;
}

// How two series A and B vary in a window, alone and together.
struct Moments { double covariance = 0, varianceA = 0, varianceB = 0; };

double getCovariance (const Moments& window) { return window.covariance; }

// RELATE: the correlation of two series A and B, from -1 to 1. By definition it is 1 if A doesn't change, and else 0 if B doesn't change.
double getCorrelation (const Moments& window)
{
    if (window.varianceA <= smallestNonZero)
        return 1;
    const double product = std::sqrt (window.varianceB) * std::sqrt (window.varianceA);
    return product <= smallestNonZero ? 0 : window.covariance / product;
}

// BETA2: by how much A changes when B changes by 1. 0 if B doesn't change.
double getBeta (const Moments& window) { return window.varianceB > smallestNonZero ? window.covariance / window.varianceB : 0; }

// Sums over two series: of the values a and b, of their squares, and of a times b.
struct PairSums
{
    PairSums operator+ (const PairSums& other) const { return { a + other.a, b + other.b, aa + other.aa, bb + other.bb, ab + other.ab }; }

    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
};

// How two series vary in a window, from the sums over its values. scale: 1 divided by their number.
Moments getMoments (const PairSums& window, double scale)
{
    const double meanA = window.a * scale, meanB = window.b * scale;
    const double covariance = window.ab * scale - meanA * meanB;
    const double varianceA = window.aa * scale - meanA * meanA;
    const double varianceB = window.bb * scale - meanB * meanB;
    return { covariance, atLeastZero (varianceA), atLeastZero (varianceB) };
}

// The first bar at which both series have a value.
int getFirstPair (const KernelCall& call) { return std::max (call.argument1.firstValid, call.argument2.firstValid); }

// Computes `function` of the last `length` values of two series, at each bar.
template <auto function> int compareInWindows (const KernelCall& call, int length)
{
    const int firstResult = getFirstPair (call) + length - 1;
    const auto getTerms = [] (double /*distance*/, double a, double b) { return PairSums { a, b, a * a, b * b, a * b }; };
    const auto useSums = [out = call.out, scale = 1.0 / length] (int i, const PairSums& window, int /*pivot*/)
    {
        const Moments moments = getMoments (window, scale);
        const double bothVariances = moments.varianceA + moments.varianceB;              // not finite if a value is missing
        out[i] = nanIfInfinite (function (moments), bothVariances);
    };
    slideSums (firstResult, call.barCount, length, getTerms, useSums, call.argument1.values, call.argument2.values);
    return firstResult;
}

// RELATE (A, B, N) and COVAR (A, B, N): compares the last N values of two series. An N that doesn't fit into the series stands for all values.
template <auto function> int compareInWindowsOrAll (const KernelCall& call)
{
    if (! std::isfinite (call.argument3.number))
        return noResult;
    const int pairCount = call.barCount - getFirstPair (call);
    const int length = toLengthBetween (1, pairCount, call.argument3.number);
    return compareInWindows<function> (call, length == impossibleLength ? pairCount : length);
}

// BETA2 (A, B, N): by how much A changes when B changes by 1, in the last N values.
int beta (const KernelCall& call)
{
    const int length = toLengthBetween (2, call.barCount - getFirstPair (call), call.argument3.number);
    return length == impossibleLength ? noResult : compareInWindows<getBeta> (call, length);
}

// VOLO (X, N, M): the volatility in percent a year, from the last N returns, of which a year has M. They are logarithms of price / previous price.
int volatility (const KernelCall& call)
{
    const double* prices = call.argument1.values;
    const int first = call.argument1.firstValid;
    const int length = toLengthBetween (1, countValidBars (call) - 1, call.argument2.number);
    const auto returnsPerYear = toCount (call.argument3.number);
    if (length == impossibleLength || ! returnsPerYear)
        return noResult;

    std::vector<double> returns (static_cast<size_t> (call.barCount));
    for (int i = first + 1; i < call.barCount; ++i)
        returns[static_cast<size_t> (i)] = std::log (nanIfMissing (prices[i]) / nanIfMissing (prices[i - 1]));

    for (int i = first + length; i < call.barCount; ++i)
    {
        const double* window = returns.data() + i - length + 1;
        const double variance = getDeviation<Deviation::squares> (window, length) / (length - 1);        // no number if N is 1: 0 / 0
        call.out[i] = std::sqrt (variance * *returnsPerYear) * 100;
    }
    return first + length;
}

constexpr KernelRow rows[] {
    { "STD", Shape::seriesAndNumber, withLength<deviation<Deviation::sample>, 1> },
    { "STDP", Shape::seriesAndNumber, withLength<deviation<Deviation::population>, 1> },
    { "VAR", Shape::seriesAndNumber, withLength<deviation<Deviation::sampleVariance>, 1> },
    { "VARP", Shape::seriesAndNumber, withLength<deviation<Deviation::populationVariance>, 1> },
    { "DEVSQ", Shape::seriesAndNumber, withLength<deviation<Deviation::squares>, 1> },
    { "AVEDEV", Shape::seriesAndNumber, withLength<computeWindows<getAbsoluteDeviation>, 1>, true },
    { "FORCAST", Shape::seriesAndNumber, withLength<regression<false>, 1> },
    { "SLOPE", Shape::seriesAndNumber, withLength<regression<true>, 1> },
    { "STD", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::sample>>, true },
    { "STDP", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::population>>, true },
    { "VAR", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::sampleVariance>>, true },
    { "VARP", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::populationVariance>>, true },
    { "DEVSQ", Shape::twoSeries, computeWindowsOfOwnLength<getDeviation<Deviation::squares>>, true },
    { "AVEDEV", Shape::twoSeries, computeWindowsOfOwnLength<getAbsoluteDeviation>, true },
    { "FORCAST", Shape::twoSeries, computeWindowsOfOwnLength<getForecast>, true },
    { "SLOPE", Shape::twoSeries, computeWindowsOfOwnLength<getSlope>, true },
    { "RELATE", Shape::twoSeriesAndNumber, compareInWindowsOrAll<getCorrelation> },
    { "COVAR", Shape::twoSeriesAndNumber, compareInWindowsOrAll<getCovariance> },
    { "BETA2", Shape::twoSeriesAndNumber, beta },
    { "VOLO", Shape::seriesAndTwoNumbers, volatility, true },
};

}

std::span<const KernelRow> getStatisticsKernels() { return rows; }
