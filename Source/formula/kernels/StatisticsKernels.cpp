// Deviations, regression and correlation over windows.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <vector>

namespace {

// A missing value is stored as a huge one, whose square is infinite. Results that it has gone into must be NaN, for which no
// condition holds. So this is added to them: 0, or NaN where the squares are infinite; without a branch, for speed.
double checkSquares (double squares) { return squares * 0; }
double dropMissing (double value) { return value + checkSquares (value * value); }

enum class Deviation { sample, population, sampleVariance, populationVariance, squares };

template <Deviation kind> double getScale (double length)
{
    const bool isSample = kind == Deviation::sample || kind == Deviation::sampleVariance;
    return kind == Deviation::squares ? 1 : 1 / (isSample ? length - 1 : length);
}

template <Deviation kind> double finishDeviation (double squares, double scale)
{
    return kind == Deviation::sample || kind == Deviation::population ? std::sqrt (squares * scale) : squares * scale;
}

template <Deviation kind> WIDE void finishDeviations (double* values, int count, double length)
{
    const double scale = getScale<kind> (length);
    ELEMENTWISE
    for (int i = 0; i < count; ++i)
        values[i] = finishDeviation<kind> (values[i], scale);
}

// The window of the call, -1 when it doesn't fit.
int getLength (const KernelCall& call, double number, int minimum)
{
    const auto length = toCount (number);
    return length && *length >= minimum && *length <= call.count - call.x.first ? *length : -1;
}

struct SquareSums
{
    SquareSums operator+ (const SquareSums& other) const { return { sum + other.sum, squares + other.squares }; }

    double sum = 0, squares = 0;
};

// Only rounding can make squares negative.
double cleanSquares (double squares) { return (squares < 0 ? 0 : squares) + checkSquares (squares); }

void sumSquares (const double* x, double* out, int start, int end, int length)
{
    const double scale = 1.0 / length;
    const auto makeAdder = [x] (int pivot)
    {
        return [values = x + pivot, base = toPivot (x[pivot])] (SquareSums& sums, int i, double)
        {
            const double value = values[i] - base;
            sums.sum += value;
            sums.squares += value * value;
        };
    };
    slideSums<SquareSums> (start, end, length, makeAdder, [out, scale] (int i, const SquareSums& window, int)
    {
        out[i] = cleanSquares (window.squares - window.sum * window.sum * scale);
    });
}

// The same with running sums, in half the time. False: too much was lost by subtraction.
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
    double largest = squares, smallestResult = DBL_MAX;
    out[start] = squares - sum * sum * scale;
    for (int i = start + 1; i < end; ++i)
    {
        const double added = x[i] - pivot, left = x[i - length] - pivot;
        sum += added - left;
        squares += (added - left) * (added + left);
        const double result = squares - sum * sum * scale;
        largest = std::max (largest, squares);
        smallestResult = std::min (smallestResult, result);
        out[i] = result;
    }
    // What isn't finite stays in the sums.
    return std::isfinite (sum + squares) && std::min (smallestResult, out[start]) > largest * smallestPart;
}

template <Deviation kind> int deviation (const KernelCall& call)
{
    const int length = getLength (call, call.a.number, 1), start = call.x.first + length - 1;
    if (length < 0)
        return -1;
    const int part = std::max (1024, length);
    for (int from = start; from < call.count; from += part)
    {
        const int end = std::min (from + part, call.count);
        if (! sumSquaresQuickly (call.x.values, call.out, from, end, length))
            sumSquares (call.x.values, call.out, from, end, length);
        finishDeviations<kind> (call.out + from, end - from, length);
    }
    return start;
}

double getMean (const double* values, int length)
{
    double sum = 0;
    for (int i = 0; i < length; ++i)
        sum += dropMissing (values[i]);
    return sum / length;
}

double getAbsoluteDeviation (const double* values, int length)
{
    const double mean = getMean (values, length);
    double sum = 0;
    for (int i = 0; i < length; ++i)
        sum += std::abs (values[i] - mean);
    return sum / length;
}

template <Deviation kind> double getDeviation (const double* values, int length)
{
    const double mean = getMean (values, length);
    double squares = 0;
    for (int i = 0; i < length; ++i)
        squares += (values[i] - mean) * (values[i] - mean);
    const bool isSample = kind == Deviation::sample || kind == Deviation::sampleVariance;
    return isSample && length < 2 ? 0 : finishDeviation<kind> (squares, getScale<kind> (length));       // unlike `deviation`, which gives no value
}

// The line through the values: its slope, and its value at the last of them.
struct Line { double slope, end; };

// A slope that is no more than the rounding of the values counts as 0: it must not change its sign by chance.
Line makeLine (double slope, double mean, double length, double newest)
{
    constexpr double rounding = 32 * DBL_EPSILON;
    slope = (std::abs (slope) <= rounding * std::abs (newest) ? 0 : slope) + checkSquares (mean * mean + slope * slope);
    return { slope, mean + slope * (length - 1) / 2 };
}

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

template <bool wantsSlope> int regression (const KernelCall& call)
{
    const int length = getLength (call, call.a.number, 1), start = call.x.first + length - 1;
    if (length < 0)
        return -1;
    const double* x = call.x.values;
    const double size = length, centre = (size - 1) / 2, variance = size * (size * size - 1) / 12, scale = 1 / size;
    slideLine (x, start, call.count, length, [&] (int i, const LineSums& window, int pivot)
    {
        const double slope = (window.weighted - (i - pivot - centre) * window.sum) / variance;
        const auto line = makeLine (slope, toPivot (x[pivot]) + window.sum * scale, size, x[i]);
        call.out[i] = wantsSlope ? line.slope : line.end;
    });
    return start;
}

template <auto function> int overNumber (const KernelCall& call)
{
    const int length = getLength (call, call.a.number, 1), start = call.x.first + length - 1;
    if (length < 0)
        return -1;
    for (int i = start; i < call.count; ++i)
        call.out[i] = function (call.x.values + i - length + 1, length);
    return start;
}

template <auto function> int overSeries (const KernelCall& call)
{
    int first = std::max (call.x.first, call.a.first);
    if (! isFirstWindowPossible (call))
        return -1;
    for (int i = first; i < call.count; ++i)
    {
        const int length = std::max (toWindow (call.a.values[i], 0), 1);
        if (i - length + 1 >= call.x.first)
            call.out[i] = function (call.x.values + i - length + 1, length);
        else
        {
            if (first == i)
                ++first;
            call.out[i] = -DBL_MAX;
        }
    }
    return first < call.count ? first : -1;
}

struct Moments { double covariance = 0, varianceA = 0, varianceB = 0; };

double getCovariance (const Moments& window) { return window.covariance; }

double getCorrelation (const Moments& window)
{
    const double product = std::sqrt (window.varianceB) * std::sqrt (window.varianceA);
    const double result = product <= smallest ? 0 : window.covariance / product;
    return window.varianceA <= smallest && result == 0 ? 1 : result;
}

double getBeta (const Moments& window) { return window.varianceB > smallest ? window.covariance / window.varianceB : 0; }

struct PairSums
{
    PairSums operator+ (const PairSums& other) const { return { a + other.a, b + other.b, aa + other.aa, bb + other.bb, ab + other.ab }; }

    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
};

// Windows that don't fit become the whole series, except for beta.
template <auto function, bool mustFit> int overTwo (const KernelCall& call)
{
    KernelCall both = call;
    both.x.first = std::max (call.x.first, call.a.first);
    int length = getLength (both, call.b.number, mustFit ? 2 : 1);
    if (length < 0 && (mustFit || ! std::isfinite (call.b.number) || both.x.first >= call.count))
        return -1;
    if (length < 0)
        length = call.count - both.x.first;

    const double *a = call.x.values, *b = call.a.values, scale = 1.0 / length;
    const int start = both.x.first + length - 1;
    const auto makeAdder = [a, b] (int pivot)
    {
        return [valuesA = a + pivot, valuesB = b + pivot, baseA = toPivot (a[pivot]), baseB = toPivot (b[pivot])] (PairSums& sums, int i, double)
        {
            const double valueA = valuesA[i] - baseA, valueB = valuesB[i] - baseB;
            sums.a += valueA;
            sums.b += valueB;
            sums.aa += valueA * valueA;
            sums.bb += valueB * valueB;
            sums.ab += valueA * valueB;
        };
    };
    slideSums<PairSums> (start, call.count, length, makeAdder, [&] (int i, const PairSums& window, int)
    {
        const double meanA = window.a * scale, meanB = window.b * scale;
        const Moments moments { window.ab * scale - meanA * meanB,
                                cleanSquares (window.aa * scale - meanA * meanA), cleanSquares (window.bb * scale - meanB * meanB) };
        call.out[i] = function (moments) + checkSquares (moments.varianceA + moments.varianceB);
    });
    return start;
}

int volatility (const KernelCall& call)
{
    const auto length = toCount (call.a.number), periods = toCount (call.b.number);
    const int first = call.x.first;
    if (! length || *length < 1 || ! periods || *length >= call.count - first)
        return -1;
    std::vector<double> returns (static_cast<size_t> (call.count));
    for (int i = first + 1; i < call.count; ++i)
        returns[static_cast<size_t> (i)] = std::log (dropMissing (call.x.values[i]) / dropMissing (call.x.values[i - 1]));
    for (int i = first + *length; i < call.count; ++i)                           // a single return gives no value: 0 / 0
        call.out[i] = std::sqrt (getDeviation<Deviation::squares> (returns.data() + i - *length + 1, *length) / (*length - 1) * *periods) * 100;
    return first + *length;
}

constexpr KernelRow rows[] {
    { "STD", Shape::SN, deviation<Deviation::sample> },
    { "STDP", Shape::SN, deviation<Deviation::population> },
    { "VAR", Shape::SN, deviation<Deviation::sampleVariance> },
    { "VARP", Shape::SN, deviation<Deviation::populationVariance> },
    { "DEVSQ", Shape::SN, deviation<Deviation::squares> },
    { "AVEDEV", Shape::SN, overNumber<getAbsoluteDeviation>, true },
    { "FORCAST", Shape::SN, regression<false> },
    { "SLOPE", Shape::SN, regression<true> },
    { "STD", Shape::SS, overSeries<getDeviation<Deviation::sample>>, true },
    { "STDP", Shape::SS, overSeries<getDeviation<Deviation::population>>, true },
    { "VAR", Shape::SS, overSeries<getDeviation<Deviation::sampleVariance>>, true },
    { "VARP", Shape::SS, overSeries<getDeviation<Deviation::populationVariance>>, true },
    { "DEVSQ", Shape::SS, overSeries<getDeviation<Deviation::squares>>, true },
    { "AVEDEV", Shape::SS, overSeries<getAbsoluteDeviation>, true },
    { "FORCAST", Shape::SS, overSeries<getForecast>, true },
    { "SLOPE", Shape::SS, overSeries<getSlope>, true },
    { "RELATE", Shape::SSN, overTwo<getCorrelation, false> },
    { "COVAR", Shape::SSN, overTwo<getCovariance, false> },
    { "BETA2", Shape::SSN, overTwo<getBeta, true> },
    { "VOLO", Shape::SNN, volatility, true },
};

}

std::span<const KernelRow> getStatisticsKernels() { return rows; }
