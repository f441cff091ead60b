// Comparing and choosing between series.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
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
    const double *x = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    const int firstOfA = call.argument2.firstValid, firstOfB = call.argument3.firstValid;
    const auto holds = [x] (int bar) { return std::abs (x[bar]) >= 0.0001; };

    // The condition may choose A or B at a bar where this series hasn't begun yet. Then there are no results before it begins.
    int start = call.argument1.firstValid;
    const int bothHaveBegun = std::min (std::max (firstOfA, firstOfB), call.barCount);
    for (int i = call.argument1.firstValid; i < bothHaveBegun; ++i)
        start = std::max (start, holds (i) ? firstOfA : firstOfB);

    double* out = call.out;
    VECTORISE_LOOP
    for (int i = start; i < call.barCount; ++i)
    {
        const double yes = a[i], no = b[i];           // both are read in any case, which makes the loop faster
        out[i] = holds (i) ? yes : no;
    }
    return start;
}

// The first bar at which all three arguments have a value.
int getStart (const KernelCall& call)
{
    return std::max ({ call.argument1.firstValid, call.argument2.firstValid, call.argument3.firstValid });
}

// LONGCROSS (A, B, N): 1 where A reaches B after it was below B for N bars, else 0. Near the beginning of the series fewer bars are enough.
int longCross (const KernelCall& call)
{
    const double *a = call.argument1.values, *b = call.argument2.values;
    const int firstPair = std::max (call.argument1.firstValid, call.argument2.firstValid);
    const int start = getStart (call);
    call.out[start] = 0;
    int lastNotBelow = -1;                            // the last bar at which A wasn't below B
    for (int i = firstPair; i < call.barCount; ++i)
    {
        if (i > start)
        {
            const int length = toCount (call.argument3.values[i]).value_or (0);
            const int windowStart = std::max (i - length, firstPair);
            const bool wasBelow = length > 0 && lastNotBelow < windowStart;
            call.out[i] = wasBelow && a[i] >= b[i] ? 1 : 0;
        }
        const bool isBelow = a[i] < b[i];
        if (! isBelow)
            lastNotBelow = i;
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

// LAST (X, A, B): 1 where the condition X held at every bar from A bars ago to B bars ago, else 0. B = 0 stands for the first bar of the results.
int last (const KernelCall& call)
{
    const int start = getStart (call), firstOfX = call.argument1.firstValid;
    std::vector<int> counts (static_cast<size_t> (call.barCount) + 1);
    int* failuresBefore = counts.data();              // for each bar: at how many bars before it X didn't hold
    for (int i = firstOfX; i < call.barCount; ++i)
        failuresBefore[i + 1] = failuresBefore[i] + (isNonZero (call.argument1.values[i]) ? 0 : 1);

    const auto isInSeries = [&] (double bar) { return bar >= firstOfX && bar < call.barCount; };
    const auto heldBetween = [&] (double barA, double barB)
    {
        const auto from = static_cast<int> (std::min (barA, barB)), to = static_cast<int> (std::max (barA, barB));
        return failuresBefore[from] == failuresBefore[to + 1];           // so there was no failure in between
    };
    for (int i = start; i < call.barCount; ++i)
    {
        const double a = std::trunc (call.argument2.values[i]), b = std::trunc (call.argument3.values[i]);
        const double barA = i - a, barB = b == 0 ? start : i - b;
        call.out[i] = isInSeries (barA) && isInSeries (barB) && heldBetween (barA, barB) ? 1 : 0;
    }
    return start;
}

// TMA (X, A, B): A times the result of the bar before, plus B times X.
int recursiveAverage (const KernelCall& call)
{
    const int start = getStart (call);
    double result = 0;
    for (int i = start; i < call.barCount; ++i)
    {
        const double partOfPrevious = i == start ? 0 : call.argument2.values[i] * result;
        result = partOfPrevious + call.argument3.values[i] * call.argument1.values[i];
        call.out[i] = result;
    }
    return start;
}

// SMA (X, N, M): M parts of the new value and N - M parts of the average so far, divided by N. M must lie between 0 and N.
int smoothedAverage (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const int first = call.argument1.firstValid;
    const auto allParts = toCount (call.argument2.number), newParts = toCount (call.argument3.number);
    if (! allParts || ! newParts || *newParts <= 0 || *newParts >= *allParts)
        return noResult;

    const double newWeight = static_cast<double> (*newParts) / *allParts;
    const double oldWeight = static_cast<double> (*allParts - *newParts) / *allParts;
    call.out[first] = x[first];                       // not a result yet: the first average is that of the next bar
    for (int i = first + 1; i < call.barCount; ++i)
        call.out[i] = call.out[i - 1] * oldWeight + x[i] * newWeight;
    return first + 1;
}

// SETVAL (X, A, N, V): where X isn't 0, which is a signal, the next N bars get the value V. If N is negative, the bars before get V; if N is 0, the
// signal's own bar. All others get the value of A. Where several signals reach the same bar, the latest counts.
int setValues (const KernelCall& call)
{
    const double *x = call.argument1.values, *a = call.argument2.values, *n = call.argument3.values, *v = call.argument4.values;
    const int start = std::max (getStart (call), call.argument4.firstValid);
    const auto getFarthestBar = [n] (int signal) { return signal + toWholeNumber (n[signal]); };

    // First, each bar gets the value of the latest signal before it that reaches it. Signals that end before the bar are dropped for good.
    std::vector<int> signals;                         // the latest at the end
    for (int bar = start; bar < call.barCount; ++bar)
    {
        while (! signals.empty() && getFarthestBar (signals.back()) < bar)
            signals.pop_back();
        call.out[bar] = signals.empty() ? a[bar] : v[signals.back()];
        if (isNonZero (x[bar]))
        {
            call.out[bar] = getFarthestBar (bar) == bar ? v[bar] : a[bar];
            signals.push_back (bar);
        }
    }

    // Then, signals after the bar that reach back to it take precedence, because they are later. Again, the latest of them counts.
    signals.clear();                                  // the latest first
    size_t latest = 0;                                // the latest signal that may still reach back so far
    for (int bar = call.barCount - 1; bar >= start; --bar)
    {
        while (latest < signals.size() && getFarthestBar (signals[latest]) > bar)
            ++latest;
        if (latest < signals.size())
            call.out[bar] = v[signals[latest]];
        if (isNonZero (x[bar]))
            signals.push_back (bar);
    }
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
