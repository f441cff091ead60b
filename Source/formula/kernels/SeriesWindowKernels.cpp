// As WindowKernels.cpp, with a window of its own for every bar.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"

#include <algorithm>
#include <vector>

namespace {

// Writes getResult (bar) for each bar from the first at which both arguments have a value.
template <typename GetResult> int fillForward (const KernelCall& call, GetResult getResult)
{
    const int start = getFirstPair (call);
    for (int i = start; i < call.barCount; ++i)
        call.out[i] = getResult (i);
    return start;
}

// Writes getResult (bar) from the last bar back to the first at which both arguments have a value.
template <typename GetResult> int fillBackward (const KernelCall& call, GetResult getResult)
{
    const int start = getFirstPair (call);
    for (int i = call.barCount - 1; i >= start; --i)
        call.out[i] = getResult (i);
    return start;
}

// The first bar of the window of this length that ends at a bar. It never lies before the first bar that has a value.
int getWindowStart (const KernelCall& call, int bar, int length)
{
    return std::max (bar - length + 1, call.argument1.firstValid);
}

// COUNT (X, N), N being a series: how many of the last N values are positive. Where N is 0: how many values aren't 0, from the first result on.
int count (const KernelCall& call)
{
    const ValueCounter positiveValues (call.argument1, call.barCount, [] (double value) { return value >= 1e-6f; });
    int nonZeroValues = 0;
    return fillForward (call, [&] (int bar) -> double
    {
        if (isNonZero (call.argument1.values[bar]))
            ++nonZeroValues;
        const int length = toNearestLength (call.argument2.values[bar]);
        return length == 0 ? nonZeroValues : positiveValues.count (getWindowStart (call, bar, length), bar);
    });
}

// SUM (X, N), N being a series: the sum of the last N values. N = 0 stands for all values so far. Missing values are left out.
int sum (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const auto addUnlessMissing = [] (double total, double value) { return value == invalidValue ? total : total + value; };
    double sumSoFar = 0;
    return fillForward (call, [&] (int i)
    {
        sumSoFar = addUnlessMissing (sumSoFar, x[i]);
        const int length = toNearestLength (call.argument2.values[i]);
        if (length == 0)
            return sumSoFar;
        double total = 0;
        for (int k = getWindowStart (call, i, length); k <= i; ++k)
            total = addUnlessMissing (total, x[k]);
        return removeRoundingError (total);           // so that windows with the same values have the same sum
    });
}

// REF (X, N), N being a series: the value of N bars ago. The results begin with the first bar that has one. Later bars without one get the first X.
int shiftForward (const KernelCall& call)
{
    const double *x = call.argument1.values, *distances = call.argument2.values;
    const int firstOfX = call.argument1.firstValid;
    const auto getSource = [distances] (int bar) { return bar - toWholeLength (distances[bar]); };
    int firstResult = getFirstPair (call);
    while (firstResult < call.barCount && getSource (firstResult) < firstOfX)
        ++firstResult;
    for (int i = firstResult; i < call.barCount; ++i)
    {
        const int source = getSource (i);
        call.out[i] = source < firstOfX ? x[firstOfX] : x[source];
    }
    return firstResult;
}

// REFX (X, N), N being a series: the value of N bars later, or the last one.
int shiftBack (const KernelCall& call)
{
    const auto getSource = [&] (int i) { return std::min (i + toWholeLength (call.argument2.values[i]), call.barCount - 1); };
    return fillForward (call, [&] (int i) { return call.argument1.values[getSource (i)]; });
}

// HHV (X, N) and LLV (X, N), N being a series: the highest (or lowest) of the last N values. N = 0 stands for all values so far.
template <auto isBetter> int extreme (const KernelCall& call)
{
    const double* x = call.argument1.values;
    double bestSoFar = x[getFirstPair (call)];
    return fillForward (call, [&] (int i)
    {
        if (isBetter (x[i], bestSoFar))
            bestSoFar = x[i];
        const int length = toNearestLength (call.argument2.values[i]);
        if (length == 0)
            return bestSoFar;
        double best = x[i];
        for (int k = getWindowStart (call, i, length); k < i; ++k)
            best = isBetter (x[k], best) ? x[k] : best;
        return best;
    });
}

// MA (X, N), N being a series: the average of one window. If only a rounding error tells it from the window's newest value, it is that value.
double getAverage (const double* values, int length)
{
    double total = 0;
    for (int i = 0; i < length; ++i)
        total += values[i];
    const double newest = values[length - 1];
    return removeRoundingError (total / length, newest);
}

// EMA (X, N), N being a series: an average to which each new value adds 2 / (N + 1) of itself, so that older values count less and less.
int exponentialAverage (const KernelCall& call)
{
    if (! isFirstLengthPossible (call))
        return noResult;
    const int start = getFirstPair (call);
    double average = call.argument1.values[start];
    return fillForward (call, [&] (int i)
    {
        const double length = call.argument2.values[i];
        if (i > start)
            average = ((length - 1) * average + 2 * call.argument1.values[i]) / (length + 1);
        return average;
    });
}

// DMA (X, A), A being a series: an average in which each new value has the weight A, from 0 to 1, and the average so far has the rest.
int dynamicAverage (const KernelCall& call)
{
    const int start = getFirstPair (call);
    double average = 0;
    return fillForward (call, [&] (int i)
    {
        const double newWeight = i == start ? 1 : std::clamp (call.argument2.values[i], 0.0, 1.0);
        average = newWeight * call.argument1.values[i] + (1 - newWeight) * average;
        return average;
    });
}

// BACKSET (signals, lengths): each signal sets as many bars to 1 as its length says, the last of them its own. All others are 0.
int setBack (const KernelCall& call)
{
    const double* signals = call.argument1.values;
    const double* lengths = call.argument2.values;
    int barsToSet = 0;
    return fillBackward (call, [&] (int bar)
    {
        if (isNonZero (signals[bar]))
            barsToSet = std::max (barsToSet, toWholeLength (lengths[bar]));
        if (barsToSet == 0)
            return 0;
        --barsToSet;
        return 1;
    });
}

// How many values it takes until their sum reaches the target, if one goes back from the last bar to the first. 0 if even all of them aren't enough.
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

// SUMBARS (X, A): how many of the latest values it takes until their sum reaches A, a number or a series. We go back from the last bar. The first bar
// for which even all values up to it aren't enough has no result, and neither have those before it.
int barsOfSum (const KernelCall& call)
{
    constexpr int64_t mostAdditions = 300000000;      // no formula may hold the program up
    int64_t additions = 0;
    const KernelInput &x = call.argument1, &target = call.argument2;
    const bool isTargetNumber = target.values == nullptr;
    const int start = getFirstPair (call);
    for (int bar = call.barCount - 1; bar >= start; --bar)
    {
        const int valueCount = countValuesToReach (isTargetNumber ? target.number : target.values[bar], x.values, x.firstValid, bar);
        additions += valueCount - 1;
        if (valueCount == 0 || additions > mostAdditions)
            return bar + 1;
        call.out[bar] = valueCount;
    }
    return start;
}

// FILTER (X, N), N being a series: 1 at each signal, except for those that come within N bars after a signal that was kept.
int filter (const KernelCall& call)
{
    int barsToSkip = 0;
    return fillForward (call, [&] (int i)
    {
        const bool isKept = barsToSkip == 0 && isNonZero (call.argument1.values[i]);
        barsToSkip = isKept ? toNearestLength (call.argument2.values[i]) : std::max (barsToSkip - 1, 0);
        return isKept ? 1.0 : 0.0;
    });
}

// FILTERX (X, N), N being a series: each signal reaches back over the N bars before it, and removes the signals there. 1 at each signal that is left.
int filterBack (const KernelCall& call)
{
    int earliestReached = call.barCount;              // the earliest bar that a later signal reaches. None does yet
    return fillBackward (call, [&] (int bar)
    {
        if (! isNonZero (call.argument1.values[bar]))
            return 0;
        const bool isRemoved = bar >= earliestReached;
        earliestReached = std::min (earliestReached, bar - toNearestLength (call.argument2.values[bar]));
        return isRemoved ? 0 : 1;
    });
}

// HHVBARS (X, N) and LLVBARS (X, N), N being a series: how many bars ago the highest (or lowest) of the last N values was. N = 0: of all so far.
// Of equal values the first counts, but where N is 0 the latest: formulas rely on both.
template <auto isBetter> int barsSinceExtreme (const KernelCall& call)
{
    const double* x = call.argument1.values;
    int bestSoFar = getFirstPair (call);
    return fillForward (call, [&] (int i)
    {
        if (! isBetter (x[bestSoFar], x[i]))
            bestSoFar = i;
        const int length = toNearestLength (call.argument2.values[i]);
        if (length == 0)
            return i - bestSoFar;
        int best = getWindowStart (call, i, length);
        for (int k = best + 1; k <= i; ++k)
            best = isBetter (x[k], x[best]) ? k : best;
        return i - best;
    });
}

// The window length of ANY and ALL for one bar: at least the bar itself; 0 stands for all bars so far.
int getConditionLength (double number)
{
    return number > smallestNonZero ? std::max (toWholeLength (number), 1) : 0;
}

// The latest bar, from this one backwards, at which X fulfils a condition. If there is none, the bar before the first that has a value.
template <typename Condition> int findLatest (const KernelInput& x, int bar, Condition isFulfilled)
{
    while (bar >= x.firstValid && ! isFulfilled (x.values[bar]))
        --bar;
    return bar;
}

// ANY (X, N), N being a series: 1 where the condition X held at one or more of the last N bars. N = 0 stands for all bars from the first result on.
int any (const KernelCall& call)
{
    const auto holds = [] (double x) { return std::abs (x) > 0.000001; };
    const int firstResult = getFirstPair (call);
    int latestHolding = findLatest (call.argument1, firstResult, holds);
    return fillForward (call, [&] (int bar)
    {
        if (holds (call.argument1.values[bar]))
            latestHolding = bar;
        const int length = getConditionLength (call.argument2.values[bar]);
        const int windowStart = length == 0 ? firstResult : getWindowStart (call, bar, length);
        return latestHolding >= windowStart ? 1.0 : 0.0;
    });
}

// ALL (X, N), N being a series: 1 where the condition X held at each of the last N bars. N = 0 stands for all bars from the first result on.
int all (const KernelCall& call)
{
    const auto fails = [] (double x) { return std::abs (x) < 0.0000001; };
    const int firstResult = getFirstPair (call);
    int latestFailing = findLatest (call.argument1, firstResult, fails);
    return fillForward (call, [&] (int bar)
    {
        if (fails (call.argument1.values[bar]))
            latestFailing = bar;
        const int length = getConditionLength (call.argument2.values[bar]);
        const int windowStart = length == 0 ? firstResult : bar - length + 1;
        const bool hasEnoughBars = windowStart >= call.argument1.firstValid;
        return hasEnoughBars && latestFailing < windowStart ? 1.0 : 0.0;
    });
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
