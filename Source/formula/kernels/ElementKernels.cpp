// One result for each value of a series.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int noResult = -1;                          // in place of the first bar that has one

template <auto function> int map (const KernelCall& call)
{
    const double* x = call.x.values;
    double* out = call.out;
    ELEMENTWISE
    for (int i = call.x.first; i < call.count; ++i)
        out[i] = function (x[i]);
    return call.x.first;
}

double logarithm (double value, double (*function) (double))
{
    const double result = function (value);
    return std::isinf (result) && result < 0 ? -100 : result;
}

int barsCount (const KernelCall& call)
{
    for (int i = call.x.first; i < call.count; ++i)
        call.out[i] = i - call.x.first + 1;
    return call.x.first;
}

int barsSince (const KernelCall& call)
{
    const double* x = call.x.values;
    int start = call.x.first;
    while (start < call.count && ! (std::abs (x[start]) >= 0.000001))
        ++start;
    for (int i = start; i < call.count; ++i)
        call.out[i] = i - start;
    return start < call.count ? start : noResult;
}

int barsLast (const KernelCall& call)
{
    int start = -1, last = -1;
    for (int i = call.x.first; i < call.count; ++i)
    {
        if (std::abs (call.x.values[i]) > 1e-6f)
        {
            last = i;
            start = start < 0 ? i : start;
        }
        call.out[i] = i - last;
    }
    return start;
}

std::vector<double> getPositiveValues (const KernelCall& call)
{
    std::vector<double> values;
    std::copy_if (call.x.values + call.x.first, call.x.values + call.count, std::back_inserter (values),
                  [] (double value) { return value > 0; });
    return values;
}

// Of an even number of values, it is the upper one of the two in the middle. Of just two, it is their mean.
double findMiddle (std::vector<double> values)
{
    if (values.size() == 2)
        return (values[0] + values[1]) / 2;
    const auto middle = values.begin() + static_cast<std::ptrdiff_t> (values.size() / 2);
    std::nth_element (values.begin(), middle, values.end());
    return *middle;
}

// MEDIAN: the middle one of all positive values, the same at every bar. It takes at least two of them.
int median (const KernelCall& call)
{
    const auto values = getPositiveValues (call);
    if (values.size() < 2)
        return noResult;
    std::fill (call.out + call.x.first, call.out + call.count, findMiddle (values));
    return call.x.first;
}

constexpr KernelRow rows[] {
    { "REVERSE", Shape::S, map<[] (double x) { return -x; }> },
    { "ABS", Shape::S, map<[] (double x) { return std::abs (x); }> },
    { "SGN", Shape::S, map<[] (double x) { return (x > 0.00005) ? 1.0 : x < -0.00005 ? -1.0 : 0.0; }> },
    { "NOT", Shape::S, map<[] (double x) { return std::abs (x) < 1 ? 1.0 : 0.0; }> },
    { "LOG", Shape::S, map<[] (double x) { return logarithm (x, std::log10); }> },
    { "LN", Shape::S, map<[] (double x) { return logarithm (x, std::log); }> },
    { "EXP", Shape::S, map<[] (double x) { return std::min (std::exp (x), DBL_MAX); }> },
    { "SQRT", Shape::S, map<[] (double x) { return std::sqrt (std::max (x, 0.0)); }> },
    { "SIN", Shape::S, map<[] (double x) { return std::sin (x); }> },
    { "COS", Shape::S, map<[] (double x) { return std::cos (x); }> },
    { "TAN", Shape::S, map<[] (double x) { return std::tan (x); }> },
    { "ASIN", Shape::S, map<[] (double x) { return std::asin (x); }> },
    { "ACOS", Shape::S, map<[] (double x) { return std::acos (x); }> },
    { "ATAN", Shape::S, map<[] (double x) { return std::atan (x); }> },
    { "CEILING", Shape::S, map<[] (double x) { return std::ceil (x); }> },
    { "FLOOR", Shape::S, map<[] (double x) { return std::floor (x); }> },
    { "INTPART", Shape::S, map<[] (double x) { return std::trunc (x); }> },
    { "FRACPART", Shape::S, map<[] (double x) { return x - std::trunc (x); }> },
    { "ROUND", Shape::S, map<[] (double x) { return std::round (x); }> },
    { "D1970TODATE", Shape::S, map<dayToDate> },
    { "DATETOD1970", Shape::S, map<dateToDay> },
    { "T0TOTIME", Shape::S, map<secondToTime> },
    { "TIMETOT0", Shape::S, map<timeToSecond> },
    { "BARSCOUNT", Shape::S, barsCount },
    { "BARSSINCE", Shape::S, barsSince },
    { "BARSLAST", Shape::S, barsLast },
    { "MEDIAN", Shape::S, median },
};

}

std::span<const KernelRow> getElementKernels() { return rows; }
