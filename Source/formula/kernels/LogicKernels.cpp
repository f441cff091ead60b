// Comparing and choosing between series.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <vector>

namespace {

// Computes a function of two values at each bar, such as MAX (A, B). Returns the first bar with a result.
template <auto function> FirstResultBar combine (const KernelCall& call)
{
    const double *a = call.argument1.values, *b = call.argument2.values;
    const int firstResult = getFirstCommonBar (call);
    double* out = call.out;
    VECTORISE_LOOP
    for (int bar = firstResult; bar < call.barCount; ++bar)
        out[bar] = function (a[bar], b[bar]);
    return firstResult;
}

// CROSS (X, A): 1 where the series X was below A at the bar before, and no longer is.
FirstResultBar cross (const KernelCall& call)
{
    const double *x = call.argument1.values, *a = call.argument2.values;
    const int firstBar = getFirstCommonBar (call);
    call.out[firstBar] = 0;
    for (int bar = firstBar + 1; bar < call.barCount; ++bar)
        call.out[bar] = x[bar - 1] < a[bar - 1] && x[bar] >= a[bar] ? 1 : 0;
    return firstBar;
}

bool hasSignal (const KernelInput& series, int bar) { return bar >= series.firstValid && std::abs (series.values[bar]) > 0.00001; }

// ALTFILTER (A, B): keeps the first signal of A, and the first one after each signal of B. It replaces all others by 0.
FirstResultBar filterAlternately (const KernelCall& call)
{
    const KernelInput &a = call.argument1, &b = call.argument2;
    bool isNextKept = true;
    for (int bar = a.firstValid; bar < call.barCount; ++bar)
    {
        if (hasSignal (b, bar))
            isNextKept = true;
        const bool isSignal = hasSignal (a, bar);
        call.out[bar] = isSignal && ! isNextKept ? 0 : a.values[bar];
        if (isSignal)
            isNextKept = false;
    }
    return a.firstValid;
}

// Whether IF (condition, A, B) chooses a side at a bar where this side has no value yet.
// A is chosen where the condition is true, and B where it is false.
bool isChosenBeforeFirstValue (const KernelInput& side, bool conditionOfSide, const KernelCall& call)
{
    const KernelInput& condition = call.argument1;
    const int firstBarOfSide = std::min (side.firstValid, call.barCount);
    for (int bar = condition.firstValid; bar < firstBarOfSide; ++bar)
        if (isConditionTrue (condition.values[bar]) == conditionOfSide)
            return true;
    return false;
}

// Finds the first bar (such as a day) of a chart at which IF (condition, A, B) has a result. The series A and B may
// begin later than the condition.
FirstResultBar findFirstResultOfIf (const KernelCall& call)
{
    const KernelInput &condition = call.argument1, &a = call.argument2, &b = call.argument3;
    int firstResult = condition.firstValid;

    // If the condition is true at a bar where A has no value yet, all results wait for A's first value.
    if (isChosenBeforeFirstValue (a, true, call))
        firstResult = std::max (firstResult, a.firstValid);

    // If the condition is false at a bar where B has no value yet, all results wait for B's first value.
    if (isChosenBeforeFirstValue (b, false, call))
        firstResult = std::max (firstResult, b.firstValid);
    return firstResult;
}

// IF (condition, A, B) in formulas: at each bar (such as a day) of a chart, the value of A if the condition holds,
// else that of B. Returns the first bar with a result.
FirstResultBar choose (const KernelCall& call)
{
    const double *condition = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    const int firstResult = findFirstResultOfIf (call);
    double* out = call.out;
    VECTORISE_LOOP
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        // Reading both values is faster, though only one is needed.
        const double valueOfA = a[bar], valueOfB = b[bar];
        out[bar] = isConditionTrue (condition[bar]) ? valueOfA : valueOfB;
    }
    return firstResult;
}

// The first bar at which all arguments have a value.
int getStart (const KernelCall& call)
{
    return std::max ({ call.argument1.firstValid, call.argument2.firstValid, call.argument3.firstValid, call.argument4.firstValid });
}

// LONGCROSS (A, B, N) in formulas finds where A reaches B after it was below B for N bars (such as days) of a chart.
// This checks the N bars before `bar`, or all bars before it if there are fewer.
bool wasBelow (const KernelCall& call, int bar)
{
    const double *a = call.argument1.values, *b = call.argument2.values, *n = call.argument3.values;

    // Only bars at which both A and B have a value count. An N that is no count, such as -1, becomes 0.
    const int barsBefore = bar - getFirstCommonBar (call);
    const int barsToCheck = std::min (toCount (n[bar]).value_or (0), barsBefore);

    // Written with `!`, the condition also finds NaN (not a number), which isn't below anything.
    for (int barsAgo = 1; barsAgo <= barsToCheck; ++barsAgo)
        if (! (a[bar - barsAgo] < b[bar - barsAgo]))
            return false;

    // With no bars to check, A wasn't below B.
    return barsToCheck > 0;
}

// LONGCROSS (A, B, N): 1 where A reaches B after it was below B for N bars, else 0. The first result is always 0.
FirstResultBar longCross (const KernelCall& call)
{
    const double *a = call.argument1.values, *b = call.argument2.values;
    const int firstResult = getStart (call);
    call.out[firstResult] = 0;
    for (int bar = firstResult + 1; bar < call.barCount; ++bar)
        call.out[bar] = a[bar] >= b[bar] && wasBelow (call, bar) ? 1 : 0;
    return firstResult;
}

// 1 where `function`, a condition on three series, holds, else 0.
template <auto function> FirstResultBar compareThree (const KernelCall& call)
{
    const int start = getStart (call);
    const double *x = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    double* out = call.out;
    VECTORISE_LOOP
    for (int i = start; i < call.barCount; ++i)
        out[i] = function (x[i], a[i], b[i]) ? 1.0 : 0.0;
    return start;
}

// Whether a condition was true at all bars from one to another, of which either may come first. False if one of them has no value.
bool wasTrueBetween (double barA, double barB, const KernelCall& call, const ValueCounter& falseValues)
{
    const auto hasValue = [&] (double bar) { return bar >= call.argument1.firstValid && bar < call.barCount; };
    if (! hasValue (barA) || ! hasValue (barB))
        return false;
    const int earlier = static_cast<int> (std::min (barA, barB)), later = static_cast<int> (std::max (barA, barB));
    return falseValues.count (earlier, later) == 0;
}

// LAST (X, A, B) in formulas: 1 at each bar (such as a day) of a chart if the condition X was true at all bars from
// A bars ago to B bars ago, else 0. LAST (X, 5, 2), for example, checks the bars from 5 bars ago to 2 bars ago.
FirstResultBar last (const KernelCall& call)
{
    const KernelInput &x = call.argument1, &a = call.argument2, &b = call.argument3;

    // Count once where X is false, so that each range of bars is checked quickly.
    const ValueCounter falseValues (x, call.barCount, [] (double value) { return ! isNonZero (value); });

    // The first bar is the one from which on X, A and B all have values.
    const int firstBar = getStart (call);
    for (int bar = firstBar; bar < call.barCount; ++bar)
    {
        // A and B can differ from bar to bar. Their fractions don't count.
        const double barsAgoA = std::trunc (a.values[bar]), barsAgoB = std::trunc (b.values[bar]);

        // If B is 0, it stands for the first bar.
        const double barA = bar - barsAgoA;
        const double barB = barsAgoB == 0 ? firstBar : bar - barsAgoB;
        call.out[bar] = wasTrueBetween (barA, barB, call, falseValues) ? 1 : 0;
    }
    return firstBar;
}

// TMA (X, A, B) in formulas: at each bar (such as a day) of a chart, A times the result of the bar before, plus B times
// X. With 0.9 and 0.1, for example, this is an average of X in which older values count less and less.
FirstResultBar recursiveAverage (const KernelCall& call)
{
    const double *x = call.argument1.values, *a = call.argument2.values, *b = call.argument3.values;
    const int first = getStart (call);
    double result = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        // The first bar has no previous result, and its A doesn't count.
        const double partOfPrevious = bar > first ? a[bar] * result : 0;
        result = partOfPrevious + b[bar] * x[bar];
        call.out[bar] = result;
    }
    return first;
}

// SMA (X, N, M): an average in which each new value has the weight M / N, and the average so far has the rest. It begins at the second bar of X.
FirstResultBar smoothedAverage (const KernelCall& call)
{
    const int n = toCount (call.argument2.number).value_or (0), m = toCount (call.argument3.number).value_or (0);
    if (m <= 0 || m >= n)
        return noResult;
    const double newWeight = static_cast<double> (m) / n, oldWeight = static_cast<double> (n - m) / n;
    writeWeightedAverages (call, newWeight, oldWeight);
    return call.argument1.firstValid + 1;
}

// The N of a signal of SETVAL (signals, A, N, V), as a whole number.
int64_t getN (const KernelCall& call, int signalBar) { return toWholeNumber (std::clamp (call.argument3.values[signalBar], -1e9, 1e9)); }

// The farthest bar that a signal of SETVAL (signals, A, N, V) sets: N bars after the signal, or before it if N is negative.
int64_t getFarthestBar (const KernelCall& call, int signalBar) { return signalBar + getN (call, signalBar); }

// Removes the latest signals of SETVAL (signals, A, N, V) if they don't set this bar any more.
void removeEndedSignals (std::vector<int>& signalBars, const KernelCall& call, int bar)
{
    while (! signalBars.empty() && getFarthestBar (call, signalBars.back()) < bar)
        signalBars.pop_back();
}

// SETVAL (signals, A, N, V) in formulas copies the series A, but sets some bars of the chart (days, for example) to V.
// A signal is a bar where `signals` isn't 0. If its N is 3, the 3 bars after the signal get the signal's V. If its N is
// 0, only the signal's own bar gets V. This copies A, and sets the bars for all signals whose N isn't negative.
void copyAndSetBarsAfterSignals (const KernelCall& call, int firstResult)
{
    const double *signals = call.argument1.values, *a = call.argument2.values, *v = call.argument4.values;

    // The signals whose N bars aren't over yet, with the latest at the end.
    std::vector<int> activeSignals;
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        // A signal with a negative N sets no bars after it, so it is removed at the next bar.
        removeEndedSignals (activeSignals, call, bar);

        if (isNonZero (signals[bar]))
        {
            // The signal's own bar gets V only if N is 0.
            const bool setsOwnBar = getN (call, bar) == 0;
            call.out[bar] = setsOwnBar ? v[bar] : a[bar];
            activeSignals.push_back (bar);
        }
        else if (activeSignals.empty())
            call.out[bar] = a[bar];
        else
        {
            // If the N bars of several signals overlap here, the latest signal counts.
            const int latestSignal = activeSignals.back();
            call.out[bar] = v[latestSignal];
        }
    }
}

// Whether there is a signal of SETVAL (signals, A, N, V) at a bar, and sets the bars before.
bool setsBarsBefore (const KernelCall& call, int bar) { return isNonZero (call.argument1.values[bar]) && getN (call, bar) < 0; }

// SETVAL (signals, A, N, V) in formulas copies the series A, but sets some bars of the chart (days, for example) to V.
// This sets the bars for signals with a negative N: if N is -3, the 3 bars before the signal get the signal's V.
void setBarsBeforeSignals (const KernelCall& call, int firstResult)
{
    const double* v = call.argument4.values;

    // If two signals would set the same bar, the later signal counts. So the loop begins with the latest signal, and
    // each signal only sets bars before `firstBarSetByLaterSignals`.
    int64_t firstBarSetByLaterSignals = call.barCount;
    for (int signalBar = call.barCount - 1; signalBar >= firstResult; --signalBar)
    {
        if (! setsBarsBefore (call, signalBar))
            continue;

        // If N is -3, the signal's farthest bar is 3 bars before the signal.
        const int64_t start = std::max<int64_t> (getFarthestBar (call, signalBar), firstResult);
        const int64_t end = std::min<int64_t> (signalBar, firstBarSetByLaterSignals);
        for (int64_t bar = start; bar < end; ++bar)
            call.out[bar] = v[signalBar];

        firstBarSetByLaterSignals = std::min (firstBarSetByLaterSignals, start);
    }
}

// SETVAL (signals, A, N, V) in formulas copies the series A, but sets some bars of the chart (days, for example) to V.
// A signal is a bar where `signals` isn't 0, and has its own N and V. If its N is 3, the 3 bars after the signal get
// its V. If its N is -3, the 3 bars before the signal do.
FirstResultBar setValues (const KernelCall& call)
{
    const int firstResult = getStart (call);
    copyAndSetBarsAfterSignals (call, firstResult);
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
