// As WindowKernels.cpp, with a window of its own for every bar.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"

#include <algorithm>
#include <climits>

namespace {

// The first of the last `length` bars that have a value.
int getWindowStart (const KernelCall& call, int bar, int length) { return std::max (bar - length + 1, call.argument1.firstValid); }

// COUNT (X, N): how many of the last N values are positive, or for N = 0, how many so far aren't 0. Each bar has its own N.
int count (const KernelCall& call)
{
    const ValueCounter positiveValues (call.argument1, call.barCount, [] (double value) { return value >= 1e-6f; });
    const int first = getFirstPair (call);
    int nonZeroSoFar = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        if (isNonZero (call.argument1.values[bar]))
            ++nonZeroSoFar;
        const int length = toNearestLength (call.argument2.values[bar]);
        call.out[bar] = length == 0 ? nonZeroSoFar : positiveValues.count (getWindowStart (call, bar, length), bar);
    }
    return first;
}

double zeroIfInvalid (double value) { return value == invalidValue ? 0 : value; }

double addUp (const double* values, int firstBar, int lastBar)
{
    double sum = 0;
    for (int bar = firstBar; bar <= lastBar; ++bar)
        sum += zeroIfInvalid (values[bar]);
    return sum;
}

// SUM (X, N): the sum of the last N values, or of all so far if N is 0. Each bar has its own N.
int sum (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const int first = getFirstPair (call);
    double sumSoFar = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        sumSoFar += zeroIfInvalid (x[bar]);
        const int length = toNearestLength (call.argument2.values[bar]);
        call.out[bar] = length == 0 ? sumSoFar : removeRoundingError (addUp (x, getWindowStart (call, bar, length), bar));
    }
    return first;
}

// REF (X, N): the value of N bars ago. After the first result, bars that have fewer before them get the first value. Each bar has its own N.
int shiftForward (const KernelCall& call)
{
    const KernelInput& x = call.argument1;
    const auto getSource = [&] (int bar) { return bar - toWholeLength (call.argument2.values[bar]); };
    int firstResult = getFirstPair (call);
    while (firstResult < call.barCount && getSource (firstResult) < x.firstValid)
        ++firstResult;
    for (int bar = firstResult; bar < call.barCount; ++bar)
        call.out[bar] = x.values[std::max (getSource (bar), x.firstValid)];
    return firstResult;
}

// REFX (X, N): the value of N bars later, or the last one. Each bar has its own N.
int shiftBack (const KernelCall& call)
{
    const int first = getFirstPair (call), last = call.barCount - 1;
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

// HHV (X, N) and LLV (X, N): the highest (or lowest) of the last N values, or of all so far if N is 0. Each bar has its own N.
template <auto isBetter> int extreme (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const int first = getFirstPair (call);
    double bestSoFar = x[first];
    for (int bar = first; bar < call.barCount; ++bar)
    {
        if (isBetter (x[bar], bestSoFar))
            bestSoFar = x[bar];
        const int length = toNearestLength (call.argument2.values[bar]);
        call.out[bar] = length == 0 ? bestSoFar : findBest<isBetter> (x, getWindowStart (call, bar, length), bar);
    }
    return first;
}

double getAverage (const double* values, int length)
{
    double sum = 0;
    for (int i = 0; i < length; ++i)
        sum += values[i];
    return removeRoundingError (sum / length, values[length - 1]);
}

// EMA (X, N): an average in which older values count less and less. Each bar has its own N.
int exponentialAverage (const KernelCall& call)
{
    if (! isFirstLengthPossible (call))
        return noResult;
    const double* x = call.argument1.values;
    const int first = getFirstPair (call);
    call.out[first] = x[first];
    for (int bar = first + 1; bar < call.barCount; ++bar)
    {
        const double length = call.argument2.values[bar], previous = call.out[bar - 1];
        call.out[bar] = ((length - 1) * previous + 2 * x[bar]) / (length + 1);
    }
    return first;
}

// DMA (X, A): an average in which each new value has the weight A, and the average so far has the rest. Each bar has its own A.
int dynamicAverage (const KernelCall& call)
{
    const int first = getFirstPair (call);
    double average = 0;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        const double newWeight = bar == first ? 1 : std::clamp (call.argument2.values[bar], 0.0, 1.0);
        average = newWeight * call.argument1.values[bar] + (1 - newWeight) * average;
        call.out[bar] = average;
    }
    return first;
}

// BACKSET (X, N): 1 at the last N bars up to each signal, and 0 at all others. Each signal has its own N.
int setBack (const KernelCall& call)
{
    const int first = getFirstPair (call);
    int barsToSet = 0;
    for (int bar = call.barCount - 1; bar >= first; --bar)
    {
        if (isNonZero (call.argument1.values[bar]))
            barsToSet = std::max (barsToSet, toWholeLength (call.argument2.values[bar]));
        call.out[bar] = barsToSet > 0 ? 1 : 0;
        --barsToSet;
    }
    return first;
}

// How many of the latest values it takes until their sum reaches the target. 0 if all of them aren't enough.
int countValuesToReach (double target, const double* values, int firstBar, int lastBar)
{
    double sum = 0;
    for (int bar = lastBar; bar >= firstBar; --bar)
    {
        sum += values[bar];
        if (sum >= target)
            return lastBar - bar + 1;
    }
    return 0;
}

// SUMBARS (X, A): how many of the latest values it takes until their sum reaches A.
// The results begin after the last bar at which even all values aren't enough, or later if it takes too long to compute them.
int barsOfSum (const KernelCall& call)
{
    const KernelInput &x = call.argument1, &target = call.argument2;
    const int first = getFirstPair (call);
    constexpr int64_t mostAdditions = 300000000;
    int64_t additions = 0;
    for (int bar = call.barCount - 1; bar >= first; --bar)
    {
        const double wantedSum = target.values != nullptr ? target.values[bar] : target.number;
        const int valueCount = countValuesToReach (wantedSum, x.values, x.firstValid, bar);
        additions += valueCount - 1;
        if (valueCount == 0 || additions > mostAdditions)
            return bar + 1;
        call.out[bar] = valueCount;
    }
    return first;
}

// FILTER (X, N): 1 at each signal, except for those that come within N bars after a signal that was kept. Each signal has its own N.
int filter (const KernelCall& call)
{
    const int first = getFirstPair (call);
    int nextAllowed = first;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        const bool isKept = isNonZero (call.argument1.values[bar]) && bar >= nextAllowed;
        if (isKept)
            nextAllowed = bar + toNearestLength (call.argument2.values[bar]) + 1;
        call.out[bar] = isKept ? 1 : 0;
    }
    return first;
}

// FILTERX (X, N): 1 at each signal, except for those within the N bars before another signal. Each signal has its own N.
int filterBack (const KernelCall& call)
{
    const int first = getFirstPair (call);
    int barsToClear = 0;
    for (int bar = call.barCount - 1; bar >= first; --bar)
    {
        const bool isSignal = isNonZero (call.argument1.values[bar]);
        call.out[bar] = isSignal && barsToClear <= 0 ? 1 : 0;
        --barsToClear;
        if (isSignal)
            barsToClear = std::max (barsToClear, toNearestLength (call.argument2.values[bar]));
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

// HHVBARS (X, N) and LLVBARS (X, N): how many bars ago the highest (or lowest) of the last N values was. Each bar has its own N.
// If N is 0, it is that of all values so far. Then the latest of equal values counts, otherwise the earliest.
template <auto isBetter> int barsSinceExtreme (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const int first = getFirstPair (call);
    int bestSoFar = first;
    for (int bar = first; bar < call.barCount; ++bar)
    {
        if (! isBetter (x[bestSoFar], x[bar]))
            bestSoFar = bar;
        const int length = toNearestLength (call.argument2.values[bar]);
        call.out[bar] = bar - (length == 0 ? bestSoFar : findBestBar<isBetter> (x, getWindowStart (call, bar, length), bar));
    }
    return first;
}

// The N of ANY (X, N) and ALL (X, N) for one bar. N = 0 stands for all bars so far.
int getConditionLength (const KernelCall& call, int bar)
{
    const double length = call.argument2.values[bar];
    return length > smallestNonZero ? std::max (toWholeLength (length), 1) : bar - getFirstPair (call) + 1;
}

// ANY (X, N): 1 where the condition X was true at one or more of the last N bars. Each bar has its own N.
int any (const KernelCall& call)
{
    const KernelInput& x = call.argument1;
    const int firstResult = getFirstPair (call);
    int latestTrue = INT_MIN;
    for (int bar = x.firstValid; bar < call.barCount; ++bar)
    {
        if (std::abs (x.values[bar]) > 0.000001)
            latestTrue = bar;
        if (bar >= firstResult)
            call.out[bar] = latestTrue > bar - getConditionLength (call, bar) ? 1 : 0;
    }
    return firstResult;
}

// ALL (X, N): 1 where the condition X was true at each of the last N bars. Each bar has its own N.
int all (const KernelCall& call)
{
    const KernelInput& x = call.argument1;
    const int firstResult = getFirstPair (call);
    int trueInARow = 0;
    for (int bar = x.firstValid; bar < call.barCount; ++bar)
    {
        trueInARow = std::abs (x.values[bar]) < 0.0000001 ? 0 : trueInARow + 1;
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
    { "REF", Shape::twoSeries, shiftForward },
    { "REFX", Shape::twoSeries, shiftBack },
    { "BACKSET", Shape::twoSeries, setBack },
    { "HHV", Shape::twoSeries, extreme<greater>, true },
    { "LLV", Shape::twoSeries, extreme<less>, true },
    { "MA", Shape::twoSeries, computeWindowsOfOwnLength<getAverage>, true },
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
