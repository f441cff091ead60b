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

    // A and B may begin later than X. If the one that is chosen at a bar hasn't begun there, the results can't begin before its first value.
    int start = call.argument1.firstValid;
    const int bothHaveBegun = std::min (std::max (firstOfA, firstOfB), call.barCount);
    for (int i = call.argument1.firstValid; i < bothHaveBegun; ++i)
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

// LONGCROSS (A, B, N): 1 where A reaches B after it was below B at each of the N bars before. Near the beginning of the series fewer bars are enough.
int longCross (const KernelCall& call)
{
    const double *a = call.argument1.values, *b = call.argument2.values;
    const int firstPair = std::max (call.argument1.firstValid, call.argument2.firstValid);
    const int start = getStart (call);
    int barsBelow = 0;                                // in a row, up to the bar before
    for (int i = firstPair; i < call.barCount; ++i)
    {
        if (i >= start)
        {
            const int length = toCount (call.argument3.values[i]).value_or (0);
            const int barsNeeded = std::min (length, i - firstPair);
            const bool reachesB = i > start && a[i] >= b[i];
            call.out[i] = reachesB && length > 0 && barsBelow >= barsNeeded ? 1 : 0;
        }
        barsBelow = a[i] < b[i] ? barsBelow + 1 : 0;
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

// LAST (X, A, B): 1 where the condition X held at every bar from A bars ago to B bars ago. If B is 0, the first bar takes the place of B bars ago.
int last (const KernelCall& call)
{
    const int start = getStart (call), firstOfX = call.argument1.firstValid;
    std::vector<int> lastFailures (static_cast<size_t> (call.barCount));         // by bar: the last one up to it at which X didn't hold, or -1
    for (int i = firstOfX, lastFailure = -1; i < call.barCount; ++i)
    {
        lastFailure = isNonZero (call.argument1.values[i]) ? lastFailure : i;
        lastFailures[static_cast<size_t> (i)] = lastFailure;
    }

    constexpr double beforeAllBars = -1;
    const auto goBack = [] (int bar, double distance) { return std::isfinite (distance) ? bar - std::trunc (distance) : beforeAllBars; };
    for (int i = start; i < call.barCount; ++i)
    {
        const double a = call.argument2.values[i], b = call.argument3.values[i];
        const double barA = goBack (i, a);
        const double barB = std::trunc (b) == 0 ? start : goBack (i, b);
        const double from = std::min (barA, barB), to = std::max (barA, barB);
        const bool isInSeries = from >= firstOfX && to < call.barCount;
        call.out[i] = isInSeries && lastFailures[static_cast<size_t> (to)] < from ? 1 : 0;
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

// SMA (X, N, M): M parts of the new value and N - M parts of the average so far, divided by N.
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

// The bars that have no value yet. An unset bar refers to itself, and a set one to an earlier bar, where the search for an unset one goes on.
class UnsetBars
{
public:
    explicit UnsetBars (int barCount) : references (static_cast<size_t> (barCount) + 1) { std::iota (references.begin(), references.end(), 0); }

    void remove (int bar) { getReference (bar + 1) = bar; }

    // The last unset bar that isn't later than this one; -1 if there is none. Each bar on the way gets a reference further back: so the next search
    // takes fewer steps.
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
// get the value of A. Where several signals of X reach the same bar, the latest counts. So we go backwards and set each bar only once.
int setValues (const KernelCall& call)
{
    const double *x = call.argument1.values, *a = call.argument2.values, *n = call.argument3.values, *v = call.argument4.values;
    const int start = std::max (getStart (call), call.argument4.firstValid);
    const int lastBar = call.barCount - 1;
    std::copy (a + start, a + call.barCount, call.out + start);

    UnsetBars unsetBars (call.barCount);
    const auto setUnsetBars = [&] (int from, int to, double value)
    {
        for (int bar = unsetBars.findUpTo (to); bar >= from; bar = unsetBars.findUpTo (bar))
        {
            call.out[bar] = value;
            unsetBars.remove (bar);
        }
    };
    for (int i = lastBar; i >= start; --i)
    {
        if (! isNonZero (x[i]))
            continue;
        const int distance = static_cast<int> (toWholeNumber (std::clamp (n[i], -1e9, 1e9)));
        setUnsetBars (i, i, distance == 0 ? v[i] : a[i]);                // now: so no earlier signal reaches the bar of this one
        if (distance > 0)
            setUnsetBars (i + 1, std::min (i + distance, lastBar), v[i]);
        else if (distance < 0)
            setUnsetBars (std::max (i + distance, start), i - 1, v[i]);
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
