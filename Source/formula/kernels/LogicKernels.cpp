// Comparing and choosing between series.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace {

template <auto function> int combine (const KernelCall& call)
{
    const int start = std::max (call.x.first, call.a.first);
    const double *x = call.x.values, *a = call.a.values;
    double* out = call.out;
    ELEMENTWISE
    for (int i = start; i < call.count; ++i)
        out[i] = function (x[i], a[i]);
    return start;
}

int cross (const KernelCall& call)
{
    const int start = std::max (call.x.first, call.a.first);
    const double *x = call.x.values, *a = call.a.values;
    double* out = call.out;
    out[start] = 0;
    for (int i = start + 1; i < call.count; ++i)
        out[i] = x[i - 1] < a[i - 1] && x[i] >= a[i] ? 1 : 0;
    return start;
}

// Keeps a signal only when it is the first after the latest opposite one.
int filterAlternately (const KernelCall& call)
{
    bool open = false;
    for (int i = call.x.first; i < call.count; ++i)
    {
        const double signal = call.x.values[i];
        const bool isSignal = std::abs (signal) > 0.00001;
        if (i >= call.a.first && std::abs (call.a.values[i]) > 0.00001)
            open = false;
        call.out[i] = isSignal && open ? 0 : signal;
        open |= isSignal;
    }
    return call.x.first;
}

int choose (const KernelCall& call)
{
    constexpr double threshold = 0.0001;
    const double *x = call.x.values, *a = call.a.values, *b = call.b.values;
    double* out = call.out;

    int first = call.x.first;
    for (int i = first; i < std::min (std::max (call.a.first, call.b.first), call.count); ++i)
        first = std::max (first, std::abs (x[i]) >= threshold ? call.a.first : call.b.first);
    ELEMENTWISE
    for (int i = first; i < call.count; ++i)
    {
        const double yes = a[i], no = b[i];           // both are read: so the loop needs no branches
        out[i] = std::abs (x[i]) >= threshold ? yes : no;
    }
    return first < call.count ? first : -1;
}

int getStart (const KernelCall& call)
{
    return std::max ({ call.x.first, call.a.first, call.b.first });
}

// A was below B for some bars and now crosses it.
int longCross (const KernelCall& call)
{
    const double *a = call.x.values, *b = call.a.values;
    const int start = getStart (call), lowest = std::max (call.x.first, call.a.first);
    int lastNotBelow = -1;
    for (int i = lowest; i < start; ++i)
        lastNotBelow = a[i] < b[i] ? lastNotBelow : i;
    for (int i = start; i < call.count; ++i)
    {
        const int length = toCount (call.b.values[i]).value_or (0);
        call.out[i] = i > start && length > 0 && a[i] >= b[i] && lastNotBelow < std::max (i - length, lowest) ? 1 : 0;
        lastNotBelow = a[i] < b[i] ? lastNotBelow : i;
    }
    return start;
}

template <auto function> int compareThree (const KernelCall& call)
{
    const int start = getStart (call);
    const double *x = call.x.values, *a = call.a.values, *b = call.b.values;
    double* out = call.out;
    ELEMENTWISE
    for (int i = start; i < call.count; ++i)
        out[i] = function (x[i], a[i], b[i]) ? 1.0 : 0.0;
    return start;
}

// The condition held from A bars ago to B bars ago.
int last (const KernelCall& call)
{
    const int start = getStart (call), first = call.x.first;
    std::vector<int> lastUnset (static_cast<size_t> (call.count), -1);
    for (int i = first, unset = -1; i < call.count; ++i)
        lastUnset[static_cast<size_t> (i)] = unset = isSet (call.x.values[i]) ? unset : i;

    const auto getBar = [] (int bar, double back) { return std::isfinite (back) ? bar - std::trunc (back) : -1.0; };
    for (int i = start; i < call.count; ++i)
    {
        double low = getBar (i, call.a.values[i]);
        double high = std::trunc (call.b.values[i]) == 0 ? start : getBar (i, call.b.values[i]);
        if (low > high)
            std::swap (low, high);
        call.out[i] = low >= first && high < call.count && lastUnset[static_cast<size_t> (high)] < low ? 1 : 0;
    }
    return start;
}

int recursiveAverage (const KernelCall& call)
{
    const int start = getStart (call);
    double value = 0;
    for (int i = start; i < call.count; ++i)
        call.out[i] = value = (i == start ? 0 : value * call.a.values[i]) + call.b.values[i] * call.x.values[i];
    return start;
}

int smoothedAverage (const KernelCall& call)
{
    const auto length = toCount (call.a.number), weight = toCount (call.b.number);
    const int first = call.x.first;
    if (! length || ! weight || *weight <= 0 || *weight >= *length || first + 1 >= call.count)
        return -1;
    const double part = static_cast<double> (*weight) / *length, rest = static_cast<double> (*length - *weight) / *length;
    double value = call.x.values[first];
    for (int i = first + 1; i < call.count; ++i)
        call.out[i] = value = value * rest + call.x.values[i] * part;
    return first + 1;
}

// Each bar at which X is set gives some bars after (or before) it a value of its own; all others get that of the second series.
// The latest such bar wins: so from the end on each bar is set once, and next leads from every bar to the last unset one before it.
int setValues (const KernelCall& call)
{
    const int start = std::max (getStart (call), call.c.first);
    std::vector<int> next (static_cast<size_t> (std::max (call.count - start, 0)) + 1);       // by bar - start + 1; 0: no unset bar is left
    std::iota (next.begin(), next.end(), 0);
    const auto findUnset = [&] (int bar)
    {
        auto place = static_cast<size_t> (bar - start + 1);
        while (next[place] != static_cast<int> (place))
            place = static_cast<size_t> (next[place] = next[static_cast<size_t> (next[place])]);
        return static_cast<int> (place) + start - 1;
    };
    const auto set = [&] (int first, int last, double value)
    {
        for (int bar = findUnset (last); bar >= first; bar = findUnset (bar))
        {
            call.out[bar] = value;
            next[static_cast<size_t> (bar - start + 1)] = bar - start;
        }
    };

    for (int i = call.count - 1; i >= start; --i)
    {
        if (! isSet (call.x.values[i]))
            continue;
        const int distance = static_cast<int> (toWhole (std::clamp (call.b.values[i], -1e9, 1e9)));
        const double value = call.c.values[i];
        set (i, i, distance == 0 ? value : call.a.values[i]);
        if (distance > 0)
            set (i + 1, std::min (i + distance, call.count - 1), value);
        else if (distance < 0)
            set (std::max (i + distance, start), i - 1, value);
    }
    for (int i = start; i < call.count; ++i)
        if (next[static_cast<size_t> (i - start + 1)] == i - start + 1)
            call.out[i] = call.a.values[i];
    return start;
}

double getRemainder (double value, double divisor)
{
    divisor = std::trunc (divisor);
    return divisor == 0 ? 0 : std::fmod (std::trunc (value), divisor);
}

constexpr KernelRow rows[] {
    { "CROSS", Shape::SS, cross },
    { "MOD", Shape::SS, combine<getRemainder> },
    { "MAX", Shape::SS, combine<[] (double x, double b) { return (x > b) ? x : b; }> },
    { "MIN", Shape::SS, combine<[] (double x, double b) { return x < b ? x : b; }> },
    { "POW", Shape::SS, combine<[] (double x, double b) { return std::min (std::pow (x, b), largestPower); }> },
    { "DATEDIFF", Shape::SS, combine<getDaysBetween> },
    { "ALTFILTER", Shape::SS, filterAlternately },
    { "IF", Shape::SSS, choose },
    { "LONGCROSS", Shape::SSS, longCross },
    { "BETWEEN", Shape::SSS, compareThree<[] (double x, double a, double b) { return (a < x && x < b) || (b < x && x < a); }> },
    { "RANGE", Shape::SSS, compareThree<[] (double x, double a, double b) { return a < x && x < b; }> },
    { "LAST", Shape::SSS, last },
    { "TMA", Shape::SSS, recursiveAverage },
    { "SMA", Shape::SNN, smoothedAverage },
    { "SETVAL", Shape::SSSS, setValues },
};

}

std::span<const KernelRow> getLogicKernels() { return rows; }
