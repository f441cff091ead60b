// Comparing and choosing between series.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace {

// Computes `function` of two series, bar by bar.
template <auto function> int combine (const KernelCall& call)
{
    const int start = std::max (call.argument1.firstValid, call.argument2.firstValid);
    const double *x = call.argument1.values, *a = call.argument2.values;
    double* out = call.out;
    VECTORISE_LOOP
    for (int i = start; i < call.barCount; ++i)
        out[i] = function (x[i], a[i]);
    return start;
}

// CROSS (X, A): 1 where the series X was below A at the bar before, and no longer is.
int cross (const KernelCall& call)
{
    const int start = std::max (call.argument1.firstValid, call.argument2.firstValid);
    const double *x = call.argument1.values, *a = call.argument2.values;
    double* out = call.out;
    out[start] = 0;
    for (int i = start + 1; i < call.barCount; ++i)
        out[i] = x[i - 1] < a[i - 1] && x[i] >= a[i] ? 1 : 0;
    return start;
}

// ALTFILTER (signals, opposite signals): of several signals in a row only the first stays, until an opposite one has come.
int filterAlternately (const KernelCall& call)
{
    const auto &signals = call.argument1, &opposites = call.argument2;
    const auto isSignal = [] (double value) { return std::abs (value) > 0.00001; };
    bool isAwaitingOpposite = false;
    for (int i = signals.firstValid; i < call.barCount; ++i)
    {
        if (i >= opposites.firstValid && isSignal (opposites.values[i]))
            isAwaitingOpposite = false;

        const double value = signals.values[i];
        const bool isRepeated = isSignal (value) && isAwaitingOpposite;
        call.out[i] = isRepeated ? 0 : value;
        isAwaitingOpposite |= isSignal (value);
    }
    return signals.firstValid;
}

// IF (X, A, B): the value of A where the condition X holds, else that of B.
int choose (const KernelCall& call)
{
    constexpr double threshold = 0.0001;
    const double *x = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    const int firstOfA = call.argument2.firstValid, firstOfB = call.argument3.firstValid;
    double* out = call.out;

    // At some bars only A or only B has begun. If one is chosen there, the results can't begin before its first value.
    int start = call.argument1.firstValid;
    const int bothHaveBegun = std::min (std::max (firstOfA, firstOfB), call.barCount);
    for (int i = start; i < bothHaveBegun; ++i)
        start = std::max (start, std::abs (x[i]) >= threshold ? firstOfA : firstOfB);

    VECTORISE_LOOP
    for (int i = start; i < call.barCount; ++i)
    {
        const double yes = a[i], no = b[i];           // both are read: so the loop needs no branches
        out[i] = std::abs (x[i]) >= threshold ? yes : no;
    }
    return start < call.barCount ? start : noResult;
}

// The first bar at which all three arguments have a value.
int getStart (const KernelCall& call)
{
    return std::max ({ call.argument1.firstValid, call.argument2.firstValid, call.argument3.firstValid });
}

// LONGCROSS (A, B, N): 1 where A reaches B after it was below B for at least N bars.
int longCross (const KernelCall& call)
{
    const double *a = call.argument1.values, *b = call.argument2.values;
    const int start = getStart (call), firstPair = std::max (call.argument1.firstValid, call.argument2.firstValid);
    int lastNotBelow = -1;
    for (int i = firstPair; i < start; ++i)
        lastNotBelow = a[i] < b[i] ? lastNotBelow : i;

    for (int i = start; i < call.barCount; ++i)
    {
        const int length = toCount (call.argument3.values[i]).value_or (0);
        const bool wasBelow = lastNotBelow < std::max (i - length, firstPair);
        call.out[i] = i > start && length > 0 && a[i] >= b[i] && wasBelow ? 1 : 0;
        lastNotBelow = a[i] < b[i] ? lastNotBelow : i;
    }
    return start;
}

// 1 where `function`, a condition on three series, holds, else 0.
template <auto function> int compareThree (const KernelCall& call)
{
    const int start = getStart (call);
    const double *x = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    double* out = call.out;
    VECTORISE_LOOP
    for (int i = start; i < call.barCount; ++i)
        out[i] = function (x[i], a[i], b[i]) ? 1.0 : 0.0;
    return start;
}

// LAST (X, A, B): 1 where the condition X held at every bar from A bars ago to B bars ago. B = 0 doesn't mean the current bar but the first.
int last (const KernelCall& call)
{
    const int start = getStart (call), firstOfX = call.argument1.firstValid;
    std::vector<int> lastFailures (static_cast<size_t> (call.barCount));         // by bar: the last one up to it at which X didn't hold, or -1
    for (int i = firstOfX, lastFailure = -1; i < call.barCount; ++i)
    {
        lastFailure = isNonZero (call.argument1.values[i]) ? lastFailure : i;
        lastFailures[static_cast<size_t> (i)] = lastFailure;
    }
    const auto goBack = [] (int bar, double distance) { return std::isfinite (distance) ? bar - std::trunc (distance) : -1.0; };
    for (int i = start; i < call.barCount; ++i)
    {
        double from = goBack (i, call.argument2.values[i]);
        double to = std::trunc (call.argument3.values[i]) == 0 ? start : goBack (i, call.argument3.values[i]);
        if (from > to)
            std::swap (from, to);
        const bool isInside = from >= firstOfX && to < call.barCount;
        call.out[i] = isInside && lastFailures[static_cast<size_t> (to)] < from ? 1 : 0;
    }
    return start;
}

// TMA (X, A, B): A times the result of the bar before, plus B times X.
int recursiveAverage (const KernelCall& call)
{
    const int start = getStart (call);
    double value = 0;
    for (int i = start; i < call.barCount; ++i)
        call.out[i] = value = (i == start ? 0 : value * call.argument2.values[i]) + call.argument3.values[i] * call.argument1.values[i];
    return start;
}

// SMA (X, N, M): M parts of the new value and N - M parts of the average so far, divided by N.
int smoothedAverage (const KernelCall& call)
{
    const auto length = toCount (call.argument2.number), weight = toCount (call.argument3.number);
    const int first = call.argument1.firstValid;
    if (! length || ! weight || *weight <= 0 || *weight >= *length || first + 1 >= call.barCount)
        return noResult;
    const double newPart = static_cast<double> (*weight) / *length, oldPart = static_cast<double> (*length - *weight) / *length;
    double average = call.argument1.values[first];
    for (int i = first + 1; i < call.barCount; ++i)
        call.out[i] = average = average * oldPart + call.argument1.values[i] * newPart;
    return first + 1;
}

// Bars that have no value yet. The last of them before any bar is found in a few steps: each bar that was set refers to an earlier one,
// and every search shortens these ways for the next.
class UnsetBars
{
public:
    explicit UnsetBars (int barCount) : references (static_cast<size_t> (barCount) + 1) { std::iota (references.begin(), references.end(), 0); }

    bool contains (int bar) { return getReference (bar + 1) == bar + 1; }
    void remove (int bar) { getReference (bar + 1) = bar; }

    // The last unset bar that isn't later than this one; -1: there is none.
    int findUpTo (int bar)
    {
        int place = bar + 1;
        while (getReference (place) != place)
        {
            getReference (place) = getReference (getReference (place));
            place = getReference (place);
        }
        return place - 1;
    }

private:
    int& getReference (int place) { return references[static_cast<size_t> (place)]; }

    std::vector<int> references;                      // by bar + 1: place 0 is the end of every search
};

// SETVAL (X, A, N, V): where X isn't 0, the next N bars get the value V; if N is negative, the bars before; if it is 0, the bar itself. All others
// get the value of A. Of several values for a bar the one that comes from the latest bar counts. So we go backwards and set each bar only once.
int setValues (const KernelCall& call)
{
    const int start = std::max (getStart (call), call.argument4.firstValid);
    UnsetBars unsetBars (call.barCount);
    const auto setUnsetBars = [&] (int first, int last, double value)
    {
        for (int bar = unsetBars.findUpTo (last); bar >= first; bar = unsetBars.findUpTo (bar))
        {
            call.out[bar] = value;
            unsetBars.remove (bar);
        }
    };

    for (int i = call.barCount - 1; i >= start; --i)
    {
        if (! isNonZero (call.argument1.values[i]))
            continue;
        const int distance = static_cast<int> (toWholeNumber (std::clamp (call.argument3.values[i], -1e9, 1e9)));
        const double value = call.argument4.values[i];
        setUnsetBars (i, i, distance == 0 ? value : call.argument2.values[i]);
        if (distance > 0)
            setUnsetBars (i + 1, std::min (i + distance, call.barCount - 1), value);
        else if (distance < 0)
            setUnsetBars (std::max (i + distance, start), i - 1, value);
    }
    for (int i = start; i < call.barCount; ++i)
        if (unsetBars.contains (i))
            call.out[i] = call.argument2.values[i];
    return start;
}

// MOD (X, N): both without their fractions. The remainder of a division by 0 is 0.
double getRemainder (double value, double divisor)
{
    divisor = std::trunc (divisor);
    return divisor == 0 ? 0 : std::fmod (std::trunc (value), divisor);
}

constexpr KernelRow rows[] {
    { "CROSS", Shape::twoSeries, cross },
    { "MOD", Shape::twoSeries, combine<getRemainder> },
    { "MAX", Shape::twoSeries, combine<[] (double x, double b) { return (x > b) ? x : b; }> },
    { "MIN", Shape::twoSeries, combine<[] (double x, double b) { return x < b ? x : b; }> },
    { "POW", Shape::twoSeries, combine<[] (double x, double b) { return std::min (std::pow (x, b), largestPower); }> },
    { "DATEDIFF", Shape::twoSeries, combine<getDaysBetween> },
    { "ALTFILTER", Shape::twoSeries, filterAlternately },
    { "IF", Shape::threeSeries, choose },
    { "LONGCROSS", Shape::threeSeries, longCross },
    { "BETWEEN", Shape::threeSeries, compareThree<[] (double x, double a, double b) { return (a < x && x < b) || (b < x && x < a); }> },
    { "RANGE", Shape::threeSeries, compareThree<[] (double x, double a, double b) { return a < x && x < b; }> },
    { "LAST", Shape::threeSeries, last },
    { "TMA", Shape::threeSeries, recursiveAverage },
    { "SMA", Shape::seriesAndTwoNumbers, smoothedAverage },
    { "SETVAL", Shape::fourSeries, setValues },
};

}

std::span<const KernelRow> getLogicKernels() { return rows; }
