// Comparing and choosing between series.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <deque>
#include <vector>

namespace {

// Computes `function` of two series, bar by bar.
template <auto function> int combine (const KernelCall& call)
{
    const int start = getFirstPair (call);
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
    const int start = getFirstPair (call);
    const double *x = call.argument1.values, *a = call.argument2.values;
    call.out[start] = 0;
    for (int i = start + 1; i < call.barCount; ++i)
        call.out[i] = x[i - 1] < a[i - 1] && x[i] >= a[i] ? 1 : 0;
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

// Whether the condition of IF (condition, A, B) holds: formulas store "no" as 0, which rounding may have changed a little.
bool isConditionTrue (double condition) { return std::abs (condition) >= 0.0001; }

// The first bar at which IF (condition, A, B) has a result.
int findFirstChoice (const KernelCall& call)
{
    const KernelInput &condition = call.argument1, &a = call.argument2, &b = call.argument3;
    const int firstOfBoth = std::min (std::max (a.firstValid, b.firstValid), call.barCount);
    int firstResult = condition.firstValid;
    for (int bar = condition.firstValid; bar < firstOfBoth; ++bar)
    {
        const KernelInput& chosen = isConditionTrue (condition.values[bar]) ? a : b;
        firstResult = std::max (firstResult, chosen.firstValid);
    }
    return firstResult;
}

// IF (condition, A, B): at each bar the value of A if the condition holds there, else that of B. Reading both each time is faster.
int choose (const KernelCall& call)
{
    const double *condition = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    const int firstResult = findFirstChoice (call);
    double* out = call.out;
    VECTORISE_LOOP
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        const double valueOfA = a[bar], valueOfB = b[bar];
        out[bar] = isConditionTrue (condition[bar]) ? valueOfA : valueOfB;
    }
    return firstResult;
}

// The first bar at which all three arguments have a value.
int getStart (const KernelCall& call)
{
    return std::max ({ call.argument1.firstValid, call.argument2.firstValid, call.argument3.firstValid });
}

// LONGCROSS (A, B, N): 1 where A reaches B after it was below B for N bars, else 0.
int longCross (const KernelCall& call)
{
    const double *a = call.argument1.values, *b = call.argument2.values, *n = call.argument3.values;
    const int first = getFirstPair (call), firstResult = getStart (call);
    call.out[firstResult] = 0;
    int barsBelow = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        if (bar > firstResult)
        {
            const int barsSoFar = bar - first;
            const int barsNeeded = std::min (toCount (n[bar]).value_or (0), barsSoFar);
            const bool wasBelow = barsNeeded > 0 && barsBelow >= barsNeeded;
            call.out[bar] = wasBelow && a[bar] >= b[bar] ? 1 : 0;
        }
        barsBelow = a[bar] < b[bar] ? barsBelow + 1 : 0;
    }
    return firstResult;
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

// LAST (X, A, B): 1 where the condition X held at every bar from A bars ago to B bars ago, else 0.
int last (const KernelCall& call)
{
    const ValueCounter failures (call.argument1, call.barCount, [] (double x) { return ! isNonZero (x); });
    const auto isInSeries = [&] (double bar) { return bar >= call.argument1.firstValid && bar < call.barCount; };
    const int firstResult = getStart (call);
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        const double a = std::trunc (call.argument2.values[bar]), b = std::trunc (call.argument3.values[bar]);
        const double barA = bar - a, barB = b == 0 ? firstResult : bar - b;
        const auto [from, to] = std::minmax ({ barA, barB });
        const bool areInSeries = isInSeries (barA) && isInSeries (barB);
        call.out[bar] = areInSeries && failures.count (static_cast<int> (from), static_cast<int> (to)) == 0 ? 1 : 0;
    }
    return firstResult;
}

// TMA (X, A, B): A times the result of the bar before, plus B times X.
int recursiveAverage (const KernelCall& call)
{
    const double *x = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    const int first = getStart (call);
    double result = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        const double partOfPrevious = bar > first ? a[bar] * result : 0;
        result = partOfPrevious + b[bar] * x[bar];
        call.out[bar] = result;
    }
    return first;
}

// SMA (X, N, M): M parts of the new value and N - M parts of the average so far, divided by N. M must lie between 0 and N.
int smoothedAverage (const KernelCall& call)
{
    const auto allParts = toCount (call.argument2.number), newParts = toCount (call.argument3.number);
    if (! allParts || ! newParts || *newParts <= 0 || *newParts >= *allParts)
        return noResult;

    const double newWeight = static_cast<double> (*newParts) / *allParts;
    const double oldWeight = static_cast<double> (*allParts - *newParts) / *allParts;
    return averageWithWeights (call, newWeight, oldWeight) + 1;          // the first value isn't an average yet
}

// The last bar that a signal of SETVAL (signals, A, N, V) sets: N bars after the signal, or before it if N is negative.
int64_t getFarthestBar (const KernelCall& call, int signalBar)
{
    const double barsToSet = std::clamp (call.argument3.values[signalBar], -1e9, 1e9);
    return signalBar + toWholeNumber (barsToSet);
}

// Gives the bars after each signal the value V of the signal, and all others their own value A.
void setBarsAfterSignals (const KernelCall& call, int firstResult)
{
    const double *signals = call.argument1.values, *a = call.argument2.values, *v = call.argument4.values;
    std::vector<int> activeSignals;
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        while (! activeSignals.empty() && getFarthestBar (call, activeSignals.back()) < bar)
            activeSignals.pop_back();
        if (isNonZero (signals[bar]))
        {
            const bool setsOnlyItself = getFarthestBar (call, bar) == bar;
            call.out[bar] = setsOnlyItself ? v[bar] : a[bar];
            activeSignals.push_back (bar);
        }
        else
            call.out[bar] = activeSignals.empty() ? a[bar] : v[activeSignals.back()];
    }
}

// Gives the bars before each signal with a negative N the value V of the signal.
void setBarsBeforeSignals (const KernelCall& call, int firstResult)
{
    const double *signals = call.argument1.values, *v = call.argument4.values;
    std::deque<int> activeSignals;
    for (int bar = call.barCount - 1; bar >= firstResult; --bar)
    {
        while (! activeSignals.empty() && getFarthestBar (call, activeSignals.front()) > bar)
            activeSignals.pop_front();
        if (! activeSignals.empty())
            call.out[bar] = v[activeSignals.front()];
        if (isNonZero (signals[bar]))
            activeSignals.push_back (bar);
    }
}

// SETVAL (signals, A, N, V): the N bars after a signal get the value V, or those before it if N is negative. All others get the value of A.
int setValues (const KernelCall& call)
{
    const int firstResult = std::max (getStart (call), call.argument4.firstValid);
    setBarsAfterSignals (call, firstResult);
    setBarsBeforeSignals (call, firstResult);
    return firstResult;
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
