// As WindowKernels.cpp, with a window of its own for every bar.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"

#include <algorithm>
#include <climits>
#include <numeric>

namespace {

// The first of the last `length` bars that have a value.
int getFirstOfLast (const KernelCall& call, int bar, int length) { return std::max (bar - length + 1, call.argument1.firstValid); }

// Computes COUNT (X, N) of users' formulas: at each bar of a chart (a day, for example), how many of the last N
// values of X are positive. Each bar has its own N.
FirstResultBar count (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const ValueCounter positiveValues (call.argument1, call.barCount, [] (double value) { return value >= 1e-6f; });
    const int first = getFirstCommonBar (call);

    // N = 0 stands for all values so far. Then negative ones count, too.
    int nonZeroSoFar = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        nonZeroSoFar += isNonZero (x[bar]) ? 1 : 0;
        const int length = roundLength (n[bar]);
        call.out[bar] = length == 0 ? nonZeroSoFar : positiveValues.count (getFirstOfLast (call, bar, length), bar);
    }
    return first;
}

double zeroIfInvalid (double value) { return value == invalidValue ? 0 : value; }

// Adds up the values from one bar to another.
double addUp (const double* values, int firstBar, int lastBar)
{
    double sum = 0;
    for (int bar = firstBar; bar <= lastBar; ++bar)
        sum += zeroIfInvalid (values[bar]);
    return removeRoundingError (sum);
}

// Computes SUM (X, N) of users' formulas: at each bar of a chart (a day, for example), the sum of
// the last N values of X. Each bar has its own N.
FirstResultBar sum (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);

    // N = 0 stands for all values so far.
    double sumSoFar = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        sumSoFar += zeroIfInvalid (x[bar]);
        const int length = roundLength (n[bar]);
        call.out[bar] = length == 0 ? sumSoFar : addUp (x, getFirstOfLast (call, bar, length), bar);
    }
    return first;
}

int getEarlierBar (const KernelCall& call, int bar) { return bar - toWholeLength (call.argument2.values[bar]); }
bool hasEarlierValue (const KernelCall& call, int bar) { return getEarlierBar (call, bar) >= call.argument1.firstValid; }

// REF (X, N) in a formula gives each bar of a chart, such as each day, the value that X had N bars earlier.
// Here, N is a series, too: it may be different at each bar.
FirstResultBar getEarlierValues (const KernelCall& call)
{
    const KernelInput& x = call.argument1;

    // At the first bars, X may have no value so far back. The results begin where it has one.
    int firstResult = getFirstCommonBar (call);
    while (firstResult < call.barCount && ! hasEarlierValue (call, firstResult))
        ++firstResult;

    // A later N may still reach too far back. Then the result is the first value of X.
    for (int bar = firstResult; bar < call.barCount; ++bar)
        call.out[bar] = hasEarlierValue (call, bar) ? x.values[getEarlierBar (call, bar)] : x.values[x.firstValid];
    return firstResult;
}

// Computes REFX (X, N) in a user's formula: the value that X has N bars later. A bar is one period of a chart, such
// as a day, and each bar has its own N.
FirstResultBar getLaterValues (const KernelCall& call)
{
    const int first = getFirstCommonBar (call), last = call.barCount - 1;
    for (int bar = first; bar <= last; ++bar)
    {
        // Where the chart ends before that, the last value counts.
        const int laterBar = bar + toWholeLength (call.argument2.values[bar]);
        call.out[bar] = call.argument1.values[std::min (laterBar, last)];
    }
    return first;
}

// Returns the highest or the lowest value from one bar of a chart (such as a day) to another. `isBetter` says which of
// the two is wanted: it compares two values.
template <auto isBetter> double findBest (const double* values, int firstBar, int lastBar)
{
    double best = values[lastBar];
    for (int bar = firstBar; bar < lastBar; ++bar)
        best = isBetter (values[bar], best) ? values[bar] : best;
    return best;
}

// HHV (X, N) in a formula gives each bar of a chart, such as each day, the highest of the last N values of X.
// LLV (X, N) gives the lowest. `isBetter` tells whether a value is higher than another, or lower for LLV.
template <auto isBetter> FirstResultBar extreme (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const int firstResult = getFirstCommonBar (call);
    double bestSoFar = x[firstResult];
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        bestSoFar = isBetter (x[bar], bestSoFar) ? x[bar] : bestSoFar;

        // Each bar has its own N. 0 stands for all values so far.
        const int length = roundLength (n[bar]);
        call.out[bar] = length == 0 ? bestSoFar : findBest<isBetter> (x, getFirstOfLast (call, bar, length), bar);
    }
    return firstResult;
}

// The average of some values. If all are equal, it is exactly their value.
double getAverage (const double* values, int length)
{
    const double sum = std::accumulate (values, values + length, 0.0), newest = values[length - 1];
    return removeRoundingError (sum / length, newest);
}

// Computes EMA (X, N) in a user's formula: an average of X in which older values count less and less. There is one for
// each bar of a chart, such as a day, and each bar has its own N. The larger N is, the more the older values count.
FirstResultBar exponentialAverage (const KernelCall& call)
{
    // There must be at least N bars.
    if (! hasEnoughBars (call))
        return noResult;

    // The average begins with the first value.
    const double* x = call.argument1.values;
    const int first = getFirstCommonBar (call);
    call.out[first] = x[first];

    // Each new value makes up 2 / (N + 1) of the new average, and the previous average makes up the rest.
    for (int bar = first + 1; bar < call.barCount; ++bar)
    {
        const double n = call.argument2.values[bar], previous = call.out[bar - 1];
        call.out[bar] = ((n - 1) * previous + 2 * x[bar]) / (n + 1);
    }
    return first;
}

// Computes DMA (X, A) of users' formulas: an average at each bar of a chart (a day, for example). The new value of X
// has the weight A, from 0 to 1, and the average so far has the rest. Each bar has its own A.
FirstResultBar dynamicAverage (const KernelCall& call)
{
    const double *x = call.argument1.values, *a = call.argument2.values;
    const int first = getFirstCommonBar (call);
    double average = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        // At the first bar, there is no average so far.
        const double newWeight = bar == first ? 1 : std::clamp (a[bar], 0.0, 1.0);
        average = newWeight * x[bar] + (1 - newWeight) * average;
        call.out[bar] = average;
    }
    return first;
}

// Computes BACKSET (X, N) in a user's formula. Each bar of a chart (such as a day) where X isn't 0 is a signal. The
// result is 1 at each signal and at the N - 1 bars before it, and 0 elsewhere. Each signal has its own N.
FirstResultBar setBack (const KernelCall& call)
{
    const double *signals = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);

    // Goes from the last bar to the first, because signals set the bars before them.
    int barsToSet = 0;
    for (int bar = call.barCount - 1; bar >= first; --bar)
    {
        // A later signal may still have more bars to set than this one.
        if (isNonZero (signals[bar]))
            barsToSet = std::max (barsToSet, toWholeLength (n[bar]));
        call.out[bar] = barsToSet > 0 ? 1 : 0;
        --barsToSet;
    }
    return first;
}

// `values` has a number for each bar of a chart (a day, for example). This adds them up from lastBar backwards until
// their sum reaches the target. Returns the bar at which it does, or noResult.
int findStartOfSum (double target, const double* values, int firstBar, int lastBar)
{
    double sum = 0;
    for (int bar = lastBar; bar >= firstBar; --bar)
    {
        sum += values[bar];
        if (sum >= target)
            return bar;
    }
    return noResult;
}

// SUMBARS (X, A) in a formula tells at each bar of a chart, such as each day, how many of the
// latest values of X must be added up to reach A. If X is the number of shares traded, for example,
// it tells how many days it took to trade A shares.
FirstResultBar barsOfSum (const KernelCall& call)
{
    const KernelInput &x = call.argument1, &a = call.argument2;

    // Each result may have to read many bars. This is the limit for all together, as more would take too long.
    int64_t barsLeftToRead = 300000000;

    // Go backwards from the last bar, and stop at a bar without a result: there must be no gaps between results.
    int firstResult = call.barCount;
    for (int bar = call.barCount - 1; bar >= getFirstCommonBar (call); --bar)
    {
        // There is no result if even all values up to this bar don't reach A.
        const int start = findStartOfSum (getValue (a, bar), x.values, x.firstValid, bar);
        if (start == noResult)
            break;

        barsLeftToRead -= bar - start;
        if (barsLeftToRead < 0)
            break;
        call.out[bar] = bar - start + 1;
        firstResult = bar;
    }
    return firstResult;
}

// Computes FILTER (X, N) of users' formulas. Each bar of a chart (a day, for example) at which X
// isn't 0 is a signal. After a signal that is kept, all signals at the next N bars are left out.
// The result is 1 where a signal is kept, else 0.
FirstResultBar filter (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);
    int nextAllowed = first;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        const bool isKept = isNonZero (x[bar]) && bar >= nextAllowed;
        if (isKept)
            nextAllowed = bar + roundLength (n[bar]) + 1;
        call.out[bar] = isKept ? 1 : 0;
    }
    return first;
}

// Computes FILTERX (X, N) of users' formulas. Each bar of a chart (a day, for example) at which X isn't 0 is a signal,
// and clears all signals at the N bars before it. The result is 1 where a signal is left, else 0.
FirstResultBar filterBack (const KernelCall& call)
{
    const double *signals = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);

    // Go back from the last bar, as signals clear earlier ones.
    int firstBarToClear = call.barCount;
    for (int bar = call.barCount - 1; bar >= first; --bar)
    {
        const bool isSignal = isNonZero (signals[bar]);
        call.out[bar] = isSignal && bar < firstBarToClear ? 1 : 0;

        // Even a signal that is cleared itself clears those before it.
        if (isSignal)
            firstBarToClear = std::min (firstBarToClear, bar - roundLength (n[bar]));
    }
    return first;
}

// Returns the bar of a chart (such as a day) that has the highest or the lowest value from one bar to another.
// `isBetter` says which of the two is wanted: it compares two values.
template <auto isBetter> int findBestBar (const double* values, int firstBar, int lastBar)
{
    int bestBar = firstBar;
    for (int bar = firstBar + 1; bar <= lastBar; ++bar)
        bestBar = isBetter (values[bar], values[bestBar]) ? bar : bestBar;
    return bestBar;
}

// HHVBARS (X, N) in a formula tells at each bar of a chart, such as each day, how many bars ago the highest
// of the last N values of X was. LLVBARS (X, N) does the same for the lowest.
// `isBetter` tells whether a value is higher than another, or lower for LLVBARS.
template <auto isBetter> FirstResultBar barsSinceExtreme (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const int firstResult = getFirstCommonBar (call);
    int bestBarSoFar = firstResult;
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        // If both values are equal, the newer one counts.
        bestBarSoFar = isBetter (x[bestBarSoFar], x[bar]) ? bestBarSoFar : bar;

        // Each bar has its own N. 0 stands for all values so far.
        const int length = roundLength (n[bar]);
        const int bestBar = length == 0 ? bestBarSoFar : findBestBar<isBetter> (x, getFirstOfLast (call, bar, length), bar);
        call.out[bar] = bar - bestBar;
    }
    return firstResult;
}

// The N of ANY (X, N) and ALL (X, N) for one bar. N = 0 stands for all bars so far.
int getConditionLength (const KernelCall& call, int bar)
{
    const double length = call.argument2.values[bar];
    return length > smallestNonZero ? std::max (toWholeLength (length), 1) : bar - getFirstCommonBar (call) + 1;
}

// Computes ANY (X, N) of users' formulas: 1 at each bar of a chart (a day, for example) if the condition X was true at
// one or more of the last N bars, else 0. Each bar has its own N.
FirstResultBar any (const KernelCall& call)
{
    const auto isTrue = [x = call.argument1.values] (int bar) { return std::abs (x[bar]) > 0.000001; };

    // N may begin later than X, and with it the results. But these also depend on what X was before.
    const int firstResult = getFirstCommonBar (call);
    int latestTrue = INT_MIN;
    for (int bar = call.argument1.firstValid; bar < call.barCount; ++bar)
    {
        if (isTrue (bar))
            latestTrue = bar;
        if (bar >= firstResult)
            call.out[bar] = latestTrue > bar - getConditionLength (call, bar) ? 1 : 0;
    }
    return firstResult;
}

// Computes ALL (X, N) in a user's formula: 1 where the condition X was true at each of the last N bars, and 0
// elsewhere. A bar is one period of a chart, such as a day, and each bar has its own N.
FirstResultBar all (const KernelCall& call)
{
    // Formulas store conditions as numbers, and 0 means false. Rounding may have changed it a little.
    const auto isFalse = [x = call.argument1.values] (int bar) { return std::abs (x[bar]) < 0.0000001; };

    // N may begin later than X. The results begin with N, but the earlier values of X count for them, too.
    const int firstResult = getFirstCommonBar (call);
    int trueInARow = 0;
    for (int bar = call.argument1.firstValid; bar < call.barCount; ++bar)
    {
        trueInARow = isFalse (bar) ? 0 : trueInARow + 1;
        if (bar >= firstResult)
            call.out[bar] = trueInARow >= getConditionLength (call, bar) ? 1 : 0;
    }
    return firstResult;
}

constexpr auto greater = [] (double a, double b) { return a > b; };
constexpr auto less = [] (double a, double b) { return a < b; };

constexpr KernelRow rows[] {
    { "COUNT", Shape::twoSeries, count },
    { "SUM", Shape::twoSeries, sum, true },
    { "REF", Shape::twoSeries, getEarlierValues },
    { "REFX", Shape::twoSeries, getLaterValues },
    { "BACKSET", Shape::twoSeries, setBack },
    { "HHV", Shape::twoSeries, extreme<greater>, true },
    { "LLV", Shape::twoSeries, extreme<less>, true },
    { "MA", Shape::twoSeries, computeFromLastValues<getAverage>, true },
    { "EMA", Shape::twoSeries, exponentialAverage },
    { "DMA", Shape::twoSeries, dynamicAverage },
    { "SUMBARS", Shape::seriesAndNumber, barsOfSum },
    { "SUMBARS", Shape::twoSeries, barsOfSum },
    { "FILTER", Shape::twoSeries, filter },
    { "FILTERX", Shape::twoSeries, filterBack },
    { "HHVBARS", Shape::twoSeries, barsSinceExtreme<greater>, true },
    { "LLVBARS", Shape::twoSeries, barsSinceExtreme<less>, true },
    { "ANY", Shape::twoSeries, any },
    { "ALL", Shape::twoSeries, all },
};

}

std::span<const KernelRow> getSeriesWindowKernels() { return rows; }
