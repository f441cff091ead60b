// Deviations, regression and correlation over windows.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <vector>

namespace {

// The result, or NaN (not a number) if the squares are infinite. No condition is needed, which is faster: 0 times infinity is NaN, and 0 times any
// other number is 0.
double nanIfInfinite (double result, double squares) { return result + squares * 0; }

// A missing value is stored as a huge number, whose square is infinite. Here it becomes NaN, and so does every result that it goes into.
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
    static SquareSums ofBar (double /*distance*/, double value) { return { value, value * value }; }
    SquareSums operator+ (const SquareSums& other) const { return { sum + other.sum, squares + other.squares }; }

    double sum = 0, squares = 0;
};

// For a sum of squares that was found by a subtraction: 0 if rounding has made it negative, and NaN if it is infinite because a value was missing.
double repairSquares (double squares) { return nanIfInfinite (std::max (squares, 0.0), squares); }

// For the window that ends at each bar from start up to end: the sum of the squared distances of its values from their mean.
void sumSquares (const double* x, double* out, int start, int end, int length)
{
    const double scale = 1.0 / length;
    const auto writeResult = [out, scale] (int bar, const SquareSums& window, int /*pivot*/)
    {
        out[bar] = repairSquares (window.squares - window.sum * window.sum * scale);
    };
    slideSums<SquareSums> (start, end, length, writeResult, x);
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

// The slope, or 0 if it can be just a rounding error. Such errors grow with the values that the line goes through, of which one is given.
double zeroIfRoundingError (double slope, double value) { return std::abs (slope) <= 32 * DBL_EPSILON * std::abs (value) ? 0 : slope; }

// The line with this slope that has the mean of a window's values in its middle.
Line makeLine (double slope, double mean, double length)
{
    // Missing values are stored as huge numbers. If the window has one, the mean or the slope is huge, too, and its square is infinite.
    const double cleanSlope = nanIfInfinite (slope, mean * mean + slope * slope);
    const double barsFromMiddleToEnd = (length - 1) / 2;
    return { cleanSlope, mean + cleanSlope * barsFromMiddleToEnd };
}

// The straight line that is nearest to the values (linear regression, by least squares).
Line getRegression (const double* values, int length)
{
    const double mean = getMean (values, length), middle = (length - 1) / 2.0;
    double products = 0, squares = 0;
    for (int i = 0; i < length; ++i)
    {
        products += (values[i] - mean) * (i - middle);
        squares += (i - middle) * (i - middle);
    }
    return makeLine (zeroIfRoundingError (products / squares, values[length - 1]), mean, length);
}
double getForecast (const double* values, int length) { return getRegression (values, length).end; }
double getSlope (const double* values, int length) { return getRegression (values, length).slope; }

// SLOPE (X, N) and FORCAST (X, N): the slope of the straight line that is nearest to the last N values, or its value at the newest of them.
template <bool wantsSlope> int regression (const KernelCall& call, int length)
{
    const double* x = call.argument1.values;
    const int firstResult = call.argument1.firstValid + length - 1;
    const double size = length, scale = 1 / size;
    const double squares = size * (size * size - 1) / 12;                // the sum of the squared distances of all bars from the middle of the window
    const auto writeResult = [&] (int newest, const LineSums& differences, int pivot)
    {
        // slideSums has subtracted the value of one bar, the pivot, from all values of the window. So we add it to their mean again.
        const double middle = newest - pivot - (size - 1) / 2;           // of the window, counted from the pivot
        const double slope = differences.timesDistanceFrom (middle) / squares;               // by least squares
        const double mean = zeroIfMissing (x[pivot]) + differences.sum * scale;
        const Line line = makeLine (zeroIfRoundingError (slope, x[newest]), mean, size);
        call.out[newest] = wantsSlope ? line.slope : line.end;
    };
    slideSums<LineSums> (firstResult, call.barCount, length, writeResult, x);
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
    static PairSums ofBar (double /*distance*/, double a, double b) { return { a, b, a * a, b * b, a * b }; }
    PairSums operator+ (const PairSums& other) const { return { a + other.a, b + other.b, aa + other.aa, bb + other.bb, ab + other.ab }; }

    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
};

// How two series vary in a window, from the sums over its values. If a value is missing, the variance of its series is NaN (not a number).
// scale: 1 divided by the number of values.
Moments getMoments (const PairSums& window, double scale)
{
    const double meanA = window.a * scale, meanB = window.b * scale;
    const double covariance = window.ab * scale - meanA * meanB;
    const double varianceA = window.aa * scale - meanA * meanA;
    const double varianceB = window.bb * scale - meanB * meanB;
    return { covariance, repairSquares (varianceA), repairSquares (varianceB) };
}

// Computes `function` of the last `length` values of two series, at each bar.
template <auto function> int compareInWindows (const KernelCall& call, int length)
{
    const int firstResult = getFirstPair (call) + length - 1;
    const auto writeResult = [out = call.out, scale = 1.0 / length] (int bar, const PairSums& window, int /*pivot*/)
    {
        const Moments moments = getMoments (window, scale);
        const bool hasMissingValue = std::isnan (moments.varianceA + moments.varianceB);
        out[bar] = hasMissingValue ? NAN : function (moments);
    };
    slideSums<PairSums> (firstResult, call.barCount, length, writeResult, call.argument1.values, call.argument2.values);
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

// By bar: the return since the bar before, as the logarithm of price / previous price. The first price has none.
std::vector<double> getLogarithmicReturns (const double* prices, int firstPrice, int barCount)
{
    std::vector<double> returns (static_cast<size_t> (barCount));
    for (int bar = firstPrice + 1; bar < barCount; ++bar)
        returns[static_cast<size_t> (bar)] = std::log (nanIfMissing (prices[bar]) / nanIfMissing (prices[bar - 1]));
    return returns;
}

// VOLO (prices, N, M): the volatility in percent a year, from the last N returns. M is how many returns a year has, such as 250 for days.
int volatility (const KernelCall& call)
{
    const int firstPrice = call.argument1.firstValid;
    const int length = toLengthBetween (1, countValidBars (call) - 1, call.argument2.number);
    const auto returnsPerYear = toCount (call.argument3.number);
    if (length == impossibleLength || ! returnsPerYear)
        return noResult;

    const auto returns = getLogarithmicReturns (call.argument1.values, firstPrice, call.barCount);
    const int firstResult = firstPrice + length;
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        const double* latestReturns = returns.data() + bar - length + 1;
        const double variance = getDeviation<Deviation::squares> (latestReturns, length) / (length - 1);         // no number if N is 1: 0 / 0
        call.out[bar] = std::sqrt (variance * *returnsPerYear) * 100;
    }
    return firstResult;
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
