// One result for each value of a series.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <vector>

namespace {

// Computes `function` of each value of the series.
template <auto function> FirstResultBar map (const KernelCall& call)
{
    const double* x = call.argument1.values;
    double* out = call.out;
    VECTORISE_LOOP
    for (int i = call.argument1.firstValid; i < call.barCount; ++i)
        out[i] = function (x[i]);
    return call.argument1.firstValid;
}

// `function` is a logarithm. That of 0 is minus infinity, for which -100 stands.
double limitLogarithm (double value, double (*function) (double))
{
    const double result = function (value);
    return std::isinf (result) && result < 0 ? -100 : result;
}

// BARSCOUNT (X): how many values X has had up to each bar.
FirstResultBar barsCount (const KernelCall& call)
{
    const int first = call.argument1.firstValid;
    for (int i = first; i < call.barCount; ++i)
        call.out[i] = i - first + 1;
    return first;
}

// BARSSINCE (X): how many bars ago the condition X held for the first time.
FirstResultBar barsSince (const KernelCall& call)
{
    const auto holds = [x = call.argument1.values] (int bar) { return std::abs (x[bar]) >= 0.000001; };
    int first = call.argument1.firstValid;
    while (first < call.barCount && ! holds (first))
        ++first;
    for (int bar = first; bar < call.barCount; ++bar)
        call.out[bar] = bar - first;
    return first;
}

// BARSLAST (X): how many bars ago the condition X was true for the last time.
FirstResultBar barsLast (const KernelCall& call)
{
    const auto isTrue = [x = call.argument1.values] (int bar) { return std::abs (x[bar]) > 1e-6f; };
    int firstTrue = call.argument1.firstValid;
    while (firstTrue < call.barCount && ! isTrue (firstTrue))
        ++firstTrue;
    for (int bar = firstTrue, latestTrue = firstTrue; bar < call.barCount; ++bar)
    {
        latestTrue = isTrue (bar) ? bar : latestTrue;
        call.out[bar] = bar - latestTrue;
    }
    return firstTrue;
}

// The median of some values: the middle one if they are sorted. Of an even number of values, it is the upper one of the
// two in the middle. But if there are only two values, it is their mean.
double getMedian (std::vector<double> values)
{
    if (values.size() == 2)
        return (values[0] + values[1]) / 2;

    // Sort only as far as it takes to have the right value in the middle.
    const auto middle = values.begin() + static_cast<std::ptrdiff_t> (values.size() / 2);
    std::nth_element (values.begin(), middle, values.end());
    return *middle;
}

// MEDIAN (X): the median of all positive values of X, at each bar.
FirstResultBar median (const KernelCall& call)
{
    const int first = call.argument1.firstValid;
    std::vector<double> positiveValues;
    std::copy_if (call.argument1.values + first, call.argument1.values + call.barCount, std::back_inserter (positiveValues),
                  [] (double value) { return value > 0; });
    if (positiveValues.size() < 2)
        return noResult;
    std::fill (call.out + first, call.out + call.barCount, getMedian (std::move (positiveValues)));
    return first;
}

constexpr KernelRow rows[] {
    { "REVERSE", Shape::series, map<[] (double x) { return -x; }> },
    { "ABS", Shape::series, map<[] (double x) { return std::abs (x); }> },
    { "SGN", Shape::series, map<[] (double x) { return (x > 0.00005) ? 1.0 : x < -0.00005 ? -1.0 : 0.0; }> },
    { "NOT", Shape::series, map<[] (double x) { return std::abs (x) < 1 ? 1.0 : 0.0; }> },
    { "LOG", Shape::series, map<[] (double x) { return limitLogarithm (x, std::log10); }> },
    { "LN", Shape::series, map<[] (double x) { return limitLogarithm (x, std::log); }> },
    { "EXP", Shape::series, map<[] (double x) { return std::min (std::exp (x), DBL_MAX); }> },
    { "SQRT", Shape::series, map<[] (double x) { return std::sqrt (std::max (x, 0.0)); }> },
    { "SIN", Shape::series, map<[] (double x) { return std::sin (x); }> },
    { "COS", Shape::series, map<[] (double x) { return std::cos (x); }> },
    { "TAN", Shape::series, map<[] (double x) { return std::tan (x); }> },
    { "ASIN", Shape::series, map<[] (double x) { return std::asin (x); }> },
    { "ACOS", Shape::series, map<[] (double x) { return std::acos (x); }> },
    { "ATAN", Shape::series, map<[] (double x) { return std::atan (x); }> },
    { "CEILING", Shape::series, map<[] (double x) { return std::ceil (x); }> },
    { "FLOOR", Shape::series, map<[] (double x) { return std::floor (x); }> },
    { "INTPART", Shape::series, map<[] (double x) { return std::trunc (x); }> },
    { "FRACPART", Shape::series, map<[] (double x) { return x - std::trunc (x); }> },
    { "ROUND", Shape::series, map<[] (double x) { return std::round (x); }> },
    { "D1970TODATE", Shape::series, map<dayToDate> },
    { "DATETOD1970", Shape::series, map<dateToDay> },
    { "T0TOTIME", Shape::series, map<secondToTime> },
    { "TIMETOT0", Shape::series, map<timeToSecond> },
    { "BARSCOUNT", Shape::series, barsCount },
    { "BARSSINCE", Shape::series, barsSince },
    { "BARSLAST", Shape::series, barsLast },
    { "MEDIAN", Shape::series, median },
};

}

std::span<const KernelRow> getElementKernels() { return rows; }
