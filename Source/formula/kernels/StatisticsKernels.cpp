// Deviations, regression and correlation over windows.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <vector>

namespace {

// The result, or NaN (not a number) if the squares are infinite: 0 times infinity is NaN.
double nanIfInfinite (double result, double squares) { return result + squares * 0; }

// A missing value is stored as a huge number, whose square is infinite. Here it becomes NaN, and so does every result that it goes into.
double nanIfMissing (double value) { return nanIfInfinite (value, value * value); }

// STD, STDP, VAR, VARP and DEVSQ. A sample's deviation is divided by one value less than a whole population's.
enum class Deviation { sample, population, sampleVariance, populationVariance, sumOfSquares };
template <Deviation kind> constexpr bool isSample = kind == Deviation::sample || kind == Deviation::sampleVariance;
template <Deviation kind> constexpr bool isVariance = kind == Deviation::sampleVariance || kind == Deviation::populationVariance;

// Tells how widely some values are spread, from the sum of their squared distances from their mean.
// Depending on the kind, the result is their variance, its root (the standard deviation), or the sum itself.
template <Deviation kind> double toDeviation (double sum, double valueCount)
{
    if (kind == Deviation::sumOfSquares)
        return sum;

    // If the values are only a sample of a larger whole, statistics divides by one less.
    const double divisor = isSample<kind> ? valueCount - 1 : valueCount;

    // Multiplying by a factor is faster than dividing: the compiler moves this division out of a caller's loop.
    const double factor = 1 / divisor;
    const double variance = sum * factor;
    return isVariance<kind> ? variance : std::sqrt (variance);
}

// The sum of some values, and the sum of their squares.
struct SquareSums
{
    static SquareSums ofBar (double /*distance*/, double value) { return { value, value * value }; }
    SquareSums operator+ (const SquareSums& other) const { return { sum + other.sum, squares + other.squares }; }

    void add (double value) { *this = *this + ofBar (0, value); }
    void replace (double oldValue, double newValue)
    {
        sum += newValue - oldValue;
        squares += (newValue - oldValue) * (newValue + oldValue);
    }

    double getSquaredDistancesFromMean (double valueCount) const { return squares - sum * sum * (1 / valueCount); }
    bool hasMissingValue() const { return ! std::isfinite (sum + squares); }

    double sum = 0, squares = 0;
};

// The number, but 0 if rounding has made it negative, and NaN (not a number) if it is infinite.
double zeroIfNegative (double number) { return nanIfInfinite (std::max (number, 0.0), number); }

// Writes at each bar what getResult (sums) makes of the sums over the last `length` values of one or two series. To
// keep rounding errors small, one number is subtracted from all values of a series first. So this is only for results
// that tell how much values vary, which stays the same.
template <typename Sums, typename GetResult, typename... Series>
void writeFromSums (double* out, int start, int end, int length, GetResult getResult, const Series*... series)
{
    const auto writeResult = [=] (int bar, const Sums& sums, int /*baseBar*/) { out[bar] = getResult (sums); };
    slideSums<Sums> (start, end, length, writeResult, series...);
}

// To tell how widely values are spread, this writes at each bar of a chart, such as each day, the sum of the squared
// distances of the last `length` values from their mean. It is slow, but has only tiny rounding errors.
void sumSquaresExactly (const double* x, double* out, int start, int end, int length)
{
    // Rounding may have made a sum of 0 slightly negative.
    const auto getResult = [length] (const SquareSums& sums) { return zeroIfNegative (sums.getSquaredDistancesFromMean (length)); };
    writeFromSums<SquareSums> (out, start, end, length, getResult, x);
}

// To tell how widely values are spread, this writes at each bar of a chart, such as each day, the sum of the squared
// distances of the last `length` values from their mean. It is fast, but rounding errors may become too large.
// Returns whether the results are exact enough.
bool trySumSquaresQuickly (const double* x, double* out, int start, int end, int length)
{
    // This is subtracted from all values, as smaller numbers have smaller rounding errors. The distances of the values
    // from their mean stay the same.
    const double typicalValue = x[start];

    // For the first result, add up all its values.
    SquareSums lastValues;
    for (int bar = start - length + 1; bar <= start; ++bar)
        lastValues.add (x[bar] - typicalValue);
    out[start] = lastValues.getSquaredDistancesFromMean (length);

    // For each further result, a new value takes the place of the oldest one.
    double smallestResult = out[start], largestSum = lastValues.squares;
    for (int bar = start + 1; bar < end; ++bar)
    {
        lastValues.replace (x[bar - length] - typicalValue, x[bar] - typicalValue);
        out[bar] = lastValues.getSquaredDistancesFromMean (length);
        smallestResult = std::min (smallestResult, out[bar]);
        largestSum = std::max (largestSum, lastValues.squares);
    }

    // A missing value is stored as a huge number, which makes the sums infinite. They stay so for all later bars, so
    // asking once at the end is enough.
    if (lastValues.hasMissingValue())
        return false;

    // Each result is the difference of two sums. If a result is tiny compared with the sums, it may be mostly
    // rounding errors.
    return smallestResult > largestSum * 1e-6;
}

// To tell how widely values are spread, this writes at each bar of a chart, such as each day, the sum of the squared
// distances of the last `length` values from their mean. There is a quick way, but it isn't always exact enough.
void sumSquaredDistancesFromMean (const double* x, double* out, int first, int count, int length)
{
    // Try the quick way for some bars at a time, so that only those where it fails need the slow one.
    // The quick way begins by adding up `length` values, which is only worth the time for at least `length` bars.
    const int barsAtOnce = std::max (1024, length);
    for (int start = first; start < count; start += barsAtOnce)
    {
        const int end = std::min (start + barsAtOnce, count);
        if (! trySumSquaresQuickly (x, out, start, end, length))
            sumSquaresExactly (x, out, start, end, length);
    }
}

// Replaces sums of squared distances from the mean by standard deviations, or by variances. Each is the sum for `length` values.
template <Deviation kind> WITH_AVX2_VERSION void replaceByDeviations (double* sums, int count, int length)
{
    for (int i = 0; i < count; ++i)
        sums[i] = toDeviation<kind> (sums[i], length);
}

// Writes at each bar the standard deviation of the last `length` values, or a similar measure such as their variance.
template <Deviation kind> FirstResultBar deviation (const KernelCall& call, int length)
{
    const int firstResult = call.argument1.firstValid + length - 1;
    sumSquaredDistancesFromMean (call.argument1.values, call.out, firstResult, call.barCount, length);
    replaceByDeviations<kind> (call.out + firstResult, call.barCount - firstResult, length);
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

// The standard deviation of some values, or a similar measure such as their variance. It is 0 for a sample of a single value.
template <Deviation kind> double getDeviation (const double* values, int length)
{
    if (isSample<kind> && length < 2)
        return 0;
    const double mean = getMean (values, length);
    double squares = 0;
    for (int i = 0; i < length; ++i)
        squares += (values[i] - mean) * (values[i] - mean);
    return toDeviation<kind> (squares, length);
}

// The slope of a line through some values, but 0 if it can be a rounding error. The larger the values are, the larger are such errors.
double zeroIfRoundingError (double slope, double lastValue)
{
    const double largestRoundingError = 32 * DBL_EPSILON * std::abs (lastValue);
    return std::abs (slope) <= largestRoundingError ? 0 : slope;
}

// The slope of a line, which is by how much it rises from bar to bar, or its height at its last bar. The line passes
// through `mean` at its middle. If a value is missing, the line is infinitely high or steep, and the result is NaN.
template <bool wantsSlope> double getSlopeOrEnd (double mean, double slope, double barsToMiddle)
{
    const double endOfLine = mean + slope * barsToMiddle;
    return nanIfInfinite (wantsSlope ? slope : endOfLine, mean * mean + slope * slope);
}

// Finds the straight line that comes closest to some values, one for each bar of a chart (linear regression).
// Returns its slope, which is by how much it rises from bar to bar, or its height at the last value.
template <bool wantsSlope> double getRegression (const double* values, int length)
{
    // The line passes through the mean of the values at the middle bar. By the method of least squares,
    // its slope is the sum of the products below, divided by the sum of the squares.
    const double mean = getMean (values, length), middle = (length - 1) / 2.0;
    double products = 0, squares = 0;
    for (int i = 0; i < length; ++i)
    {
        products += (values[i] - mean) * (i - middle);
        squares += (i - middle) * (i - middle);
    }

    // A slope that is tiny compared with the values counts as a rounding error, and becomes 0.
    const double slope = zeroIfRoundingError (products / squares, values[length - 1]);
    return getSlopeOrEnd<wantsSlope> (mean, slope, middle);
}

// The sum of the squared distances of a window's bars from its middle.
double getSquaredBarDistances (double length) { return length * (length * length - 1) / 12; }

// At each bar of a chart, such as each day, finds the straight line that comes closest to the last `length` values
// (linear regression). Writes the slope of the line, or its height at that bar.
template <bool wantsSlope> FirstResultBar regression (const KernelCall& call, int length)
{
    const double barsToMiddle = (length - 1) / 2.0, squaredDistances = getSquaredBarDistances (length);
    const auto getResult = [=] (const LastValues& values)
    {
        // The method of least squares gives the slope: multiply each value by the distance of its bar from the middle
        // of the `length` bars, add up the products, and divide by the sum of the squared distances.
        const double slope = values.sumTimesDistanceFromMiddle (values.newestBar - barsToMiddle) / squaredDistances;

        // A slope that is tiny compared with the newest value counts as a rounding error, and becomes 0.
        return getSlopeOrEnd<wantsSlope> (values.getMean(), zeroIfRoundingError (slope, values.newestValue), barsToMiddle);
    };
    return writeFromLastValues (call, length, getResult);
}

// Computes `function` of the last `length` values at each bar. Returns the first bar that has so many.
template <auto function> FirstResultBar computeWindows (const KernelCall& call, int length)
{
    const int firstResult = call.argument1.firstValid + length - 1;
    for (int bar = firstResult; bar < call.barCount; ++bar)
        call.out[bar] = function (call.argument1.values + bar - length + 1, length);
    return firstResult;
}

// How two series A and B vary in a window, alone and together.
struct Variances { double covariance = 0, varianceA = 0, varianceB = 0; };

bool hasMissingValue (const Variances& window) { return std::isnan (window.varianceA + window.varianceB); }
double getCovariance (const Variances& window) { return window.covariance; }

// RELATE: the correlation of two series A and B, from -1 to 1. By definition it is 1 if A doesn't change, and else 0 if B doesn't change.
double getCorrelation (const Variances& window)
{
    if (window.varianceA <= smallestNonZero)
        return 1;
    const double product = std::sqrt (window.varianceB) * std::sqrt (window.varianceA);
    return product <= smallestNonZero ? 0 : window.covariance / product;
}

// BETA2: by how much A changes when B changes by 1. 0 if B doesn't change.
double getBeta (const Variances& window) { return window.varianceB > smallestNonZero ? window.covariance / window.varianceB : 0; }

// Sums over two series: of the values a and b, of their squares, and of a times b.
struct PairSums
{
    static PairSums ofBar (double /*distance*/, double a, double b) { return { a, b, a * a, b * b, a * b }; }
    PairSums operator+ (const PairSums& other) const { return { a + other.a, b + other.b, aa + other.aa, bb + other.bb, ab + other.ab }; }

    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
};

// The covariance and the variances of two series in a window.
Variances getVariances (const PairSums& window, double valueCount)
{
    const double factor = 1 / valueCount, meanA = window.a * factor, meanB = window.b * factor;
    const double covariance = window.ab * factor - meanA * meanB;
    const double varianceA = window.aa * factor - meanA * meanA, varianceB = window.bb * factor - meanB * meanB;
    return { covariance, zeroIfNegative (varianceA), zeroIfNegative (varianceB) };
}

// At each bar of a chart, such as each day, compares how two series moved over the last `length` values, for example
// the prices of two shares. `compare` computes the result, such as the correlation: 1 if both moved alike.
template <auto compare> FirstResultBar compareInWindows (const KernelCall& call, int length)
{
    // The sums tell how much each series varied (its variance), and how much both varied together (the covariance).
    const auto compareLastValues = [length] (const PairSums& sums)
    {
        const Variances variances = getVariances (sums, length);
        return hasMissingValue (variances) ? NAN : compare (variances);
    };

    const int firstResult = getFirstCommonBar (call) + length - 1;
    writeFromSums<PairSums> (call.out, firstResult, call.barCount, length, compareLastValues, call.argument1.values, call.argument2.values);
    return firstResult;
}

// RELATE (A, B, N) in a formula tells at each bar of a chart how closely two series, such as the
// prices of two shares, moved together over the last N bars: their correlation. COVAR (A, B, N)
// gives their covariance, which also grows with the moves. `compare` computes one of these.
template <auto compare> FirstResultBar compareInWindowsOrAll (const KernelCall& call)
{
    const double n = call.argument3.number;
    if (! std::isfinite (n))
        return noResult;

    // Only bars at which both series have a value count.
    const int valueCount = call.barCount - getFirstCommonBar (call);
    const int length = toLengthBetween (1, valueCount, n);

    // If N is 0, negative or larger than valueCount, compare all values at once. Then only the last bar has a result.
    const bool comparesAll = length == impossibleLength;
    return compareInWindows<compare> (call, comparesAll ? valueCount : length);
}

// BETA2 (A, B, N): by how much A changes when B changes by 1, in the last N values.
FirstResultBar beta (const KernelCall& call)
{
    const int length = toLengthBetween (2, call.barCount - getFirstCommonBar (call), call.argument3.number);
    return length == impossibleLength ? noResult : compareInWindows<getBeta> (call, length);
}

// By bar: the return since the bar before, as the logarithm of price / previous price. The first price has none.
std::vector<double> getLogarithmicReturns (const KernelInput& prices, int barCount)
{
    std::vector<double> returns (static_cast<size_t> (barCount));
    for (int bar = prices.firstValid + 1; bar < barCount; ++bar)
        returns[static_cast<size_t> (bar)] = std::log (nanIfMissing (prices.values[bar]) / nanIfMissing (prices.values[bar - 1]));
    return returns;
}

// A return is by how much a price has changed since the bar before, such as the day before. Volatility
// tells how much the last `count` returns up to a bar differ from each other, in percent a year.
double getVolatility (const std::vector<double>& returns, int bar, int count, int returnsPerYear)
{
    const double* lastReturns = returns.data() + bar - count + 1;

    // For a single return, this is 0 / 0, which is NaN (not a number).
    const double variance = getDeviation<Deviation::sumOfSquares> (lastReturns, count) / (count - 1);

    // Over a year, the variances of all its returns add up.
    return std::sqrt (variance * returnsPerYear) * 100;
}

// VOLO (X, N, Y): how much the last N returns of the price X vary, in percent a year. Y is the number of returns in a year.
FirstResultBar volatility (const KernelCall& call)
{
    const int returnCount = countValidBars (call) - 1;
    const int length = toLengthBetween (1, returnCount, call.argument2.number);
    const auto returnsPerYear = toCount (call.argument3.number);
    if (length == impossibleLength || ! returnsPerYear)
        return noResult;
    const auto returns = getLogarithmicReturns (call.argument1, call.barCount);
    const int firstResult = call.argument1.firstValid + length;
    for (int bar = firstResult; bar < call.barCount; ++bar)
        call.out[bar] = getVolatility (returns, bar, length, *returnsPerYear);
    return firstResult;
}

constexpr KernelRow rows[] {
    { "STD", Shape::seriesAndNumber, withLength<deviation<Deviation::sample>, 1> },
    { "STDP", Shape::seriesAndNumber, withLength<deviation<Deviation::population>, 1> },
    { "VAR", Shape::seriesAndNumber, withLength<deviation<Deviation::sampleVariance>, 1> },
    { "VARP", Shape::seriesAndNumber, withLength<deviation<Deviation::populationVariance>, 1> },
    { "DEVSQ", Shape::seriesAndNumber, withLength<deviation<Deviation::sumOfSquares>, 1> },
    { "AVEDEV", Shape::seriesAndNumber, withLength<computeWindows<getAbsoluteDeviation>, 1>, true },
    { "FORCAST", Shape::seriesAndNumber, withLength<regression<false>, 1> },
    { "SLOPE", Shape::seriesAndNumber, withLength<regression<true>, 1> },
    { "STD", Shape::twoSeries, computeFromLastValues<getDeviation<Deviation::sample>>, true },
    { "STDP", Shape::twoSeries, computeFromLastValues<getDeviation<Deviation::population>>, true },
    { "VAR", Shape::twoSeries, computeFromLastValues<getDeviation<Deviation::sampleVariance>>, true },
    { "VARP", Shape::twoSeries, computeFromLastValues<getDeviation<Deviation::populationVariance>>, true },
    { "DEVSQ", Shape::twoSeries, computeFromLastValues<getDeviation<Deviation::sumOfSquares>>, true },
    { "AVEDEV", Shape::twoSeries, computeFromLastValues<getAbsoluteDeviation>, true },
    { "FORCAST", Shape::twoSeries, computeFromLastValues<getRegression<false>>, true },
    { "SLOPE", Shape::twoSeries, computeFromLastValues<getRegression<true>>, true },
    { "RELATE", Shape::twoSeriesAndNumber, compareInWindowsOrAll<getCorrelation> },
    { "COVAR", Shape::twoSeriesAndNumber, compareInWindowsOrAll<getCovariance> },
    { "BETA2", Shape::twoSeriesAndNumber, beta },
    { "VOLO", Shape::seriesAndTwoNumbers, volatility, true },
};

}

std::span<const KernelRow> getStatisticsKernels() { return rows; }
