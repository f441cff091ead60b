// As WindowKernels.cpp, with a window of its own for every bar.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"

#include <algorithm>
#include <climits>
#include <numeric>

namespace {

// The first of the last `length` bars that have a value.
int getFirstOfLast (const KernelCall& call, int bar, int length) { return std::max (bar - length + 1, call.argument1.firstValid); }

// COUNT (X, N): how many of the last N values are positive. N = 0 stands for all values so far; then negative ones count, too.
FirstResultBar count (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const ValueCounter positiveValues (call.argument1, call.barCount, [] (double value) { return value >= 1e-6f; });
    const int first = getFirstCommonBar (call);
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

// SUM (X, N): the sum of the last N values, or of all values so far where N is 0.
FirstResultBar sum (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);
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

// REFX (X, N): the value of N bars later, or the last one. Each bar has its own N.
FirstResultBar getLaterValues (const KernelCall& call)
{
    const int first = getFirstCommonBar (call), last = call.barCount - 1;
    for (int bar = first; bar <= last; ++bar)
    {
        const int source = bar + toWholeLength (call.argument2.values[bar]);
        call.out[bar] = call.argument1.values[std::min (source, last)];
    }
    return first;
}

// The highest (or lowest) value from one bar to another.
template <auto isBetter> double findBest (const double* values, int firstBar, int lastBar)
{
    double best = values[lastBar];
    for (int bar = firstBar; bar < lastBar; ++bar)
        best = isBetter (values[bar], best) ? values[bar] : best;
    return best;
}

// HHV (X, N) and LLV (X, N): the highest (or lowest) of the last N values, or of all values so far where N is 0.
template <auto isBetter> FirstResultBar extreme (const KernelCall& call)
{
    const double *x = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);
    double bestSoFar = x[first];
    for (int bar = first; bar < call.barCount; ++bar)
    {
        bestSoFar = isBetter (x[bar], bestSoFar) ? x[bar] : bestSoFar;
        const int length = roundLength (n[bar]);
        call.out[bar] = length == 0 ? bestSoFar : findBest<isBetter> (x, getFirstOfLast (call, bar, length), bar);
    }
    return first;
}

// The average of some values. If all are equal, it is exactly their value.
double getAverage (const double* values, int length)
{
    const double sum = std::accumulate (values, values + length, 0.0), newest = values[length - 1];
    return removeRoundingError (sum / length, newest);
}

// EMA (X, N): an average in which older values count less and less. Each bar has its own N.
FirstResultBar exponentialAverage (const KernelCall& call)
{
    if (! hasEnoughBars (call))
        return noResult;
    const double* x = call.argument1.values;
    const int first = getFirstCommonBar (call);
    call.out[first] = x[first];
    for (int bar = first + 1; bar < call.barCount; ++bar)
    {
        const double length = call.argument2.values[bar], previous = call.out[bar - 1];
        call.out[bar] = ((length - 1) * previous + 2 * x[bar]) / (length + 1);
    }
    return first;
}

// DMA (X, A): an average in which each new value has the weight A, and the average so far has the rest. Each bar has its own A.
FirstResultBar dynamicAverage (const KernelCall& call)
{
    const int first = getFirstCommonBar (call);
    double average = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        const double newWeight = bar == first ? 1 : std::clamp (call.argument2.values[bar], 0.0, 1.0);
        average = newWeight * call.argument1.values[bar] + (1 - newWeight) * average;
        call.out[bar] = average;
    }
    return first;
}

// BACKSET (X, N): 1 at each signal and at the N - 1 bars before it, else 0. Each signal has its own N.
FirstResultBar setBack (const KernelCall& call)
{
    const double *signals = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);
    int barsToSet = 0;
    for (int bar = call.barCount - 1; bar >= first; --bar)
    {
        if (isNonZero (signals[bar]))
            barsToSet = std::max (barsToSet, toWholeLength (n[bar]));
        call.out[bar] = barsToSet > 0 ? 1 : 0;
        --barsToSet;
    }
    return first;
}

// Goes back from the last bar until the sum of the values reaches the target, and returns the bar at which it does.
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

// Writes the result of SUMBARS (X, A) at one bar: how many of the latest values of X must be added up to reach A.
// Returns false if even all values don't reach A, or if too many bars have been read.
bool writeBarsOfSum (const KernelCall& call, int bar, int64_t& barsLeftToRead)
{
    const KernelInput &x = call.argument1, &a = call.argument2;
    const int start = findStartOfSum (getValue (a, bar), x.values, x.firstValid, bar);
    if (start == noResult)
        return false;

    barsLeftToRead -= bar - start;
    if (barsLeftToRead < 0)
        return false;
    call.out[bar] = bar - start + 1;
    return true;
}

// SUMBARS (X, A) in a formula: at each bar, how many of the latest values of X must be added up to reach A. If X is the
// number of shares traded each day, for example, this is how many days it took to trade A shares.
FirstResultBar barsOfSum (const KernelCall& call)
{
    // To limit the time, all results together may read this many bars. writeBarsOfSum() subtracts the bars that it
    // reads, and returns false if too few are left.
    int64_t barsLeftToRead = 300000000;

    // All bars from firstResult to the last one must have a result. So go back from the last bar, and stop at a bar
    // without a result, even if earlier bars could have one.
    int firstResult = call.barCount;
    while (firstResult > getFirstCommonBar (call) && writeBarsOfSum (call, firstResult - 1, barsLeftToRead))
        --firstResult;
    return firstResult;
}

// FILTER (X, N): 1 at each signal, except for those that come within N bars after a signal that was kept. Each signal has its own N.
FirstResultBar filter (const KernelCall& call)
{
    const int first = getFirstCommonBar (call);
    int nextAllowed = first;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        const bool isKept = isNonZero (call.argument1.values[bar]) && bar >= nextAllowed;
        if (isKept)
            nextAllowed = bar + roundLength (call.argument2.values[bar]) + 1;
        call.out[bar] = isKept ? 1 : 0;
    }
    return first;
}

// FILTERX (X, N): 1 at each signal, unless a later signal clears it. Each signal clears the N bars before it.
FirstResultBar filterBack (const KernelCall& call)
{
    const double *signals = call.argument1.values, *n = call.argument2.values;
    const int first = getFirstCommonBar (call);
    int firstBarToClear = call.barCount;
    for (int bar = call.barCount - 1; bar >= first; --bar)
    {
        const bool isSignal = isNonZero (signals[bar]);
        call.out[bar] = isSignal && bar < firstBarToClear ? 1 : 0;
        if (isSignal)
            firstBarToClear = std::min (firstBarToClear, bar - roundLength (n[bar]));
    }
    return first;
}

// The bar of the highest (or lowest) value from one bar to another.
template <auto isBetter> int findBestBar (const double* values, int firstBar, int lastBar)
{
    int best = firstBar;
    for (int bar = firstBar + 1; bar <= lastBar; ++bar)
        best = isBetter (values[bar], values[best]) ? bar : best;
    return best;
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
        // Of equal values, the newest counts here. Among the last N values, findBestBar() takes the oldest.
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

// ANY (X, N): 1 where the condition X was true at one or more of the last N bars, else 0.
FirstResultBar any (const KernelCall& call)
{
    const auto isTrue = [x = call.argument1.values] (int bar) { return std::abs (x[bar]) > 0.000001; };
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

// ALL (X, N): 1 where the condition X was true at each of the last N bars, else 0.
FirstResultBar all (const KernelCall& call)
{
    const auto isFalse = [x = call.argument1.values] (int bar) { return std::abs (x[bar]) < 0.0000001; };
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
