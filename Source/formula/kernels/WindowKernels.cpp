// Functions that look back or forward over a number of bars.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <climits>
#include <deque>
#include <numeric>
#include <vector>

namespace {

// Calls `ofLastValues` for a function such as SUM (X, N), or `ofAllValues` if N is 0.
template <auto ofLastValues, auto ofAllValues> FirstResultBar lastOrAll (const KernelCall& call, int length)
{
    return length == 0 ? ofAllValues (call) : ofLastValues (call, length);
}

auto getValues (const KernelCall& call) { return [x = call.argument1.values] (int bar) { return x[bar]; }; }
auto getValuesOrZeros (const KernelCall& call) { return [x = call.argument1.values] (int bar) { return x[bar] == invalidValue ? 0 : x[bar]; }; }
auto getSteps (const KernelCall& call) { return [x = call.argument1.values] (int bar) { return std::abs (x[bar] - x[bar - 1]); }; }

// Writes at each bar the sum of all values so far. Returns the first bar with a sum.
template <typename GetValue> FirstResultBar writeSumsOfAllValues (const KernelCall& call, GetValue getValue)
{
    double sum = 0;
    for (int bar = call.argument1.firstValid; bar < call.barCount; ++bar)
    {
        sum += getValue (bar);
        call.out[bar] = sum;
    }
    return call.argument1.firstValid;
}

// Writes at each bar the sum of the last `length` values. Returns the first bar with a sum.
template <typename GetValue> FirstResultBar writeSumsOfLastValues (const KernelCall& call, int firstValue, int length, GetValue getValue)
{
    slideWindow (getValue, call.out, firstValue, call.barCount, length, std::plus<>());
    return firstValue + length - 1;
}

// COUNT (X, N): how many of the last N values aren't 0. COUNT (X, 0) counts all values so far.
WITH_AVX2_VERSION FirstResultBar count (const KernelCall& call, int length)
{
    const auto countBar = [x = call.argument1.values] (int bar) { return isNonZero (x[bar]) ? 1.0 : 0.0; };
    return length == 0 ? writeSumsOfAllValues (call, countBar) : writeSumsOfLastValues (call, call.argument1.firstValid, length, countBar);
}

// SUM (X, 0): the sum of all values so far.
WITH_AVX2_VERSION FirstResultBar sumSoFar (const KernelCall& call) { return writeSumsOfAllValues (call, getValuesOrZeros (call)); }

// SUM (X, N): the sum of the last N values.
WITH_AVX2_VERSION FirstResultBar sum (const KernelCall& call, int length)
{
    const int firstResult = writeSumsOfLastValues (call, call.argument1.firstValid, length, getValuesOrZeros (call));
    removeRoundingErrors (call.out + firstResult, call.barCount - firstResult);
    return firstResult;
}

// REF (X, N): the value of N bars ago.
FirstResultBar shiftForward (const KernelCall& call, int length)
{
    const int firstValue = call.argument1.firstValid, firstResult = firstValue + length;
    std::copy_n (call.argument1.values + firstValue, call.barCount - firstResult, call.out + firstResult);
    return firstResult;
}

// REFX (X, N): the value of N bars later. The last N bars get the last value.
FirstResultBar shiftBack (const KernelCall& call, int length)
{
    const double *x = call.argument1.values, *end = x + call.barCount;
    const int first = call.argument1.firstValid;
    double* lastBars = std::copy (x + first + length, end, call.out + first);
    std::fill_n (lastBars, length, x[call.barCount - 1]);
    return first;
}

// HHV (X, 0) and LLV (X, 0): the highest (or lowest) value of the whole series, at each bar.
template <auto chooseBetter> FirstResultBar extremeOfSeries (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const int first = call.argument1.firstValid;
    const double best = std::accumulate (x + first, x + call.barCount, x[first], chooseBetter);
    std::fill (call.out + first, call.out + call.barCount, best);
    return first;
}

// Writes at each of the first `count` bars the highest (or lowest) value so far.
template <auto chooseBetter> void writeBestSoFar (const KernelCall& call, int count)
{
    const double* x = call.argument1.values;
    const int first = call.argument1.firstValid, end = first + std::min (count, countValidBars (call));
    double best = x[first];
    for (int bar = first; bar < end; ++bar)
    {
        best = chooseBetter (best, x[bar]);
        call.out[bar] = best;
    }
}

// Computes HHV (X, N) and LLV (X, N) of users' formulas: at each bar of a chart (a day, for example), the highest or
// lowest of the last N values of X. `chooseBetter` returns the higher of two numbers for HHV, and the lower for LLV.
template <auto chooseBetter> FirstResultBar extreme (const KernelCall& call)
{
    // A negative N has no result.
    const auto length = toCount (call.argument2.number);
    if (! length)
        return noResult;

    // N = 0 stands for the whole series.
    if (*length == 0)
        return extremeOfSeries<chooseBetter> (call);

    // The first N - 1 bars have fewer than N values so far. They get the best of these.
    const int barsWithFewerValues = *length - 1;
    writeBestSoFar<chooseBetter> (call, barsWithFewerValues);

    // slideWindow writes all later bars, beginning with the first that has N values.
    slideWindow (getValues (call), call.out, call.argument1.firstValid, call.barCount, *length, chooseBetter);
    return call.argument1.firstValid;
}

// Divides all results by a number, and removes their rounding errors.
void divideAndRound (const KernelCall& call, int firstResult, int divisor)
{
    makeAverages (call.out + firstResult, call.barCount - firstResult, 1.0 / divisor, call.argument1.values + firstResult);
}
void roundResults (const KernelCall& call, int firstResult) { divideAndRound (call, firstResult, 1); }

// MA (X, N): the average of the last N values.
WITH_AVX2_VERSION FirstResultBar average (const KernelCall& call, int length)
{
    const int firstResult = writeSumsOfLastValues (call, call.argument1.firstValid, length, getValues (call));
    divideAndRound (call, firstResult, length);
    return firstResult;
}

// EMA (X, N): an average to which each new value adds 2 / (N + 1) of itself, so that older values count less and less.
FirstResultBar exponentialAverage (const KernelCall& call)
{
    const int length = toLengthBetween (1, INT_MAX, call.argument2.number);
    if (length == impossibleLength || countValidBars (call) < 2)
        return noResult;
    const double newWeight = 2.0 / (length + 1.0), oldWeight = (length - 1.0) / (length + 1.0);
    return writeWeightedAverages (call, newWeight, oldWeight);
}

// DMA (X, A): an average in which each new value has the weight A, from 0 to 1, and the average so far has the rest.
FirstResultBar dynamicAverage (const KernelCall& call)
{
    const double newWeight = std::clamp (call.argument2.number, 0.0, 1.0);
    return writeWeightedAverages (call, newWeight, 1 - newWeight);
}

// Computes WMA (X, N) of users' formulas: at each bar of a chart (a day, for example), an average of the last N values
// of X. The newest value has the weight N, the one before it N - 1, and the oldest 1.
WITH_AVX2_VERSION FirstResultBar weightedAverage (const KernelCall& call, int length)
{
    const double sumOfWeights = length * (length + 1.0) / 2, factor = 1 / sumOfWeights;
    const auto getAverage = [=] (const LastValues& values)
    {
        const int barBeforeOldest = values.newestBar - length;
        return values.getAverageWeightedByDistanceFrom (barBeforeOldest, factor);
    };
    const int firstResult = writeFromLastValues (call, length, getAverage);
    roundResults (call, firstResult);
    return firstResult;
}

// How much a new value counts in the average MD (X, N) of users' formulas: much if the last values went straight up or
// down, and little if they went to and fro. `change` is how far they got, and `sumOfSteps` the length of their way.
double getAdaptiveWeight (double change, double sumOfSteps)
{
    // 1 is straight up, -1 straight down, and about 0 to and fro. Values that haven't moved count as straight up.
    const double straightness = sumOfSteps < 0.0001 ? 1 : change / sumOfSteps;

    // The speed is 0.67 for straight up, -0.54 for straight down, and 0.06 for to and fro. 0.67 and 0.06 are the weights
    // that a new value has in EMA (X, 2) and EMA (X, 30).
    constexpr double speedToAndFro = 0.06451613, speedRange = 0.60215056;
    const double speed = speedToAndFro + speedRange * straightness;

    // Its square is the weight: 0.44 for straight up, 0.29 for straight down, and 0.004 for to and fro.
    return speed * speed;
}

// At each bar from firstSum on, call.out has the length of the way that X went in its last N steps from bar to bar.
// This replaces these sums by averages of X. The first average is the value of X one bar earlier. Returns that bar.
FirstResultBar replaceByAdaptiveAverages (const KernelCall& call, int firstSum, int length)
{
    const double* x = call.argument1.values;
    const int firstResult = firstSum - 1;
    double average = x[firstResult];
    call.out[firstResult] = average;
    for (int bar = firstSum; bar < call.barCount; ++bar)
    {
        const double sumOfSteps = call.out[bar], change = x[bar] - x[bar - length];
        average += getAdaptiveWeight (change, sumOfSteps) * (x[bar] - average);
        call.out[bar] = average;
    }
    return firstResult;
}

// Computes MD (X, N) of users' formulas, with a result for each bar of a chart (a day, for example). This average
// follows X quickly while X goes straight up or down, and slowly while X goes to and fro.
FirstResultBar adaptiveAverage (const KernelCall& call, int length)
{
    // First write at each bar the length of the way that X went in its last N steps. From 5 to 8, the straight way has
    // the length 3. If the way was longer, X went to and fro.
    const int firstStep = call.argument1.firstValid + 1;
    const int firstSum = writeSumsOfLastValues (call, firstStep, length, getSteps (call));

    // Then replace each of these lengths by the average, which follows X slowly if the way was much longer than the
    // straight one.
    return replaceByAdaptiveAverages (call, firstSum, length);
}

// Computes BACKSET (X, N) of users' formulas. Each bar of a chart (a day, for example) at which X isn't 0 is a signal.
// The result is 1 at each signal and at the N - 1 bars before it, and 0 at all others.
FirstResultBar setBack (const KernelCall& call, int length)
{
    // A signal counts only if there are N - 1 bars before it.
    const int first = call.argument1.firstValid, firstPossibleSignal = first + length - 1;

    // Go back from the last bar, as a signal marks the bars before it.
    int barsToMark = 0;
    for (int bar = call.barCount - 1; bar >= first; --bar, --barsToMark)
    {
        if (bar >= firstPossibleSignal && isNonZero (call.argument1.values[bar]))
            barsToMark = length;
        call.out[bar] = barsToMark > 0 ? 1 : 0;
    }
    return first;
}

// FILTER (X, N): 1 at each signal, except for those that come within N bars after a signal that was kept.
FirstResultBar filter (const KernelCall& call)
{
    const int length = toCount (call.argument2.number).value_or (0);
    int barsToSkip = 0;
    for (int i = call.argument1.firstValid; i < call.barCount; ++i)
    {
        const bool isKept = barsToSkip == 0 && isNonZero (call.argument1.values[i]);
        barsToSkip = isKept ? length : std::max (barsToSkip - 1, 0);
        call.out[i] = isKept ? 1 : 0;
    }
    return call.argument1.firstValid;
}

// FILTERX (X, N): 1 at each signal that isn't followed by another one within N bars.
FirstResultBar filterBack (const KernelCall& call)
{
    const int length = toCount (call.argument2.number).value_or (0);
    int nextSignal = INT_MAX;                         // no signal comes after the last bar
    for (int i = call.barCount - 1; i >= call.argument1.firstValid; --i)
    {
        const bool isSignal = isNonZero (call.argument1.values[i]);
        const bool isFollowed = nextSignal - i <= length;
        call.out[i] = isSignal && ! isFollowed ? 1 : 0;
        if (isSignal)
            nextSignal = i;
    }
    return call.argument1.firstValid;
}

// HHVBARS (X, 0) and LLVBARS (X, 0): how many bars ago the highest (or lowest) of all values so far was. Of equal ones the latest counts.
template <auto isBetter> FirstResultBar barsSinceExtremeSoFar (const KernelCall& call)
{
    const double* x = call.argument1.values;
    int bestBar = call.argument1.firstValid;
    for (int bar = call.argument1.firstValid; bar < call.barCount; ++bar)
    {
        const bool isOldOneBetter = isBetter (x[bestBar], x[bar]);
        if (! isOldOneBetter)
            bestBar = bar;
        call.out[bar] = bar - bestBar;
    }
    return call.argument1.firstValid;
}

// Helps to find the best (the highest or the lowest) of the last N values at each bar of a chart, such as each day.
// `candidates` has the bars whose values are or can still become the best, the oldest bar first. This adds the newest
// bar, and removes all bars with worse values: as long as they are among the last N, the newest bar is, too.
template <auto isBetter> void addCandidate (std::deque<int>& candidates, int newestBar, const double* values)
{
    while (! candidates.empty() && isBetter (values[newestBar], values[candidates.back()]))
        candidates.pop_back();
    candidates.push_back (newestBar);
}

// HHVBARS (X, N) and LLVBARS (X, N): how many bars ago the highest (or lowest) of the last N values was.
template <auto isBetter> FirstResultBar barsSinceExtreme (const KernelCall& call, int length)
{
    std::deque<int> candidates;                       // the best bar, and later ones that can still become the best
    for (int bar = call.argument1.firstValid; bar < call.barCount; ++bar)
    {
        addCandidate<isBetter> (candidates, bar, call.argument1.values);
        const int oldestBar = bar - length + 1;
        if (candidates.front() < oldestBar)
            candidates.pop_front();
        call.out[bar] = bar - candidates.front();
    }
    return call.argument1.firstValid + length - 1;
}

// HOD (X, 0) and LOD (X, 0): the rank of each value in the whole series. The highest (or lowest) has rank 1.
template <auto isBetter> FirstResultBar rankInSeries (const KernelCall& call)
{
    const double* x = call.argument1.values;
    std::vector<int> bestBarsFirst (static_cast<size_t> (countValidBars (call)));
    std::iota (bestBarsFirst.begin(), bestBarsFirst.end(), call.argument1.firstValid);
    std::stable_sort (bestBarsFirst.begin(), bestBarsFirst.end(), [x] (int a, int b) { return isBetter (x[a], x[b]); });
    int rank = 0;
    for (const int bar : bestBarsFirst)
        call.out[bar] = ++rank;
    return call.argument1.firstValid;
}

// HOD (X, N) and LOD (X, N): the rank of each value among the last N values. The highest (or lowest) has rank 1.
template <auto isBetter> FirstResultBar rank (const KernelCall& call, int length)
{
    const double* x = call.argument1.values;
    const int firstResult = call.argument1.firstValid + length - 1;
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        const auto isBetterThanNewest = [newest = x[bar]] (double value) { return isBetter (value, newest); };
        const auto betterValues = std::count_if (x + bar - length + 1, x + bar, isBetterThanNewest);
        call.out[bar] = static_cast<double> (betterValues + 1);
    }
    return firstResult;
}

// CROSS (X, A): 1 where the series X was below the number A at the bar before, and no longer is.
FirstResultBar cross (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const double line = call.argument2.number;
    call.out[call.argument1.firstValid] = 0;
    for (int i = call.argument1.firstValid + 1; i < call.barCount; ++i)
        call.out[i] = x[i - 1] < line && x[i] >= line ? 1 : 0;
    return call.argument1.firstValid;
}

// Computes `function` of each value of a series and one number.
template <auto function> FirstResultBar withNumber (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const double number = call.argument2.number;
    double* out = call.out;
    VECTORISE_LOOP
    for (int i = call.argument1.firstValid; i < call.barCount; ++i)
        out[i] = function (x[i], number);
    return call.argument1.firstValid;
}

constexpr auto greater = [] (double a, double b) { return isLess (b, a); };
constexpr auto less = [] (double a, double b) { return isLess (a, b); };

// MOD (X, N): both without their fractions. The tenth makes up for a divisor that a computation left a little too small, such as 4.9999.
double getRemainder (double value, double divisor)
{
    const double wholeDivisor = std::trunc (divisor + std::copysign (0.1, divisor));
    return wholeDivisor == 0 ? 0 : std::fmod (std::trunc (value), wholeDivisor);
}

constexpr KernelRow rows[] {
    { "COUNT", Shape::seriesAndNumber, withLength<count, 0> },
    { "SUM", Shape::seriesAndNumber, withLength<lastOrAll<sum, sumSoFar>, 0> },
    { "REF", Shape::seriesAndNumber, withLength<shiftForward, 0, 1> },
    { "REFX", Shape::seriesAndNumber, withLength<shiftBack, 0, 1> },
    { "BACKSET", Shape::seriesAndNumber, withLength<setBack, 1> },
    { "HHV", Shape::seriesAndNumber, extreme<[] (double a, double b) { return (b > a) ? b : a; }> },
    { "LLV", Shape::seriesAndNumber, extreme<[] (double a, double b) { return b < a ? b : a; }> },
    { "MA", Shape::seriesAndNumber, withLength<average, 1> },
    { "EMA", Shape::seriesAndNumber, exponentialAverage },
    { "DMA", Shape::seriesAndNumber, dynamicAverage },
    { "WMA", Shape::seriesAndNumber, withLength<weightedAverage, 1> },
    { "MD", Shape::seriesAndNumber, withLength<adaptiveAverage, 1, 1> },
    { "FILTER", Shape::seriesAndNumber, filter },
    { "FILTERX", Shape::seriesAndNumber, filterBack },
    { "HHVBARS", Shape::seriesAndNumber, withLength<lastOrAll<barsSinceExtreme<greater>, barsSinceExtremeSoFar<greater>>, 0> },
    { "LLVBARS", Shape::seriesAndNumber, withLength<lastOrAll<barsSinceExtreme<less>, barsSinceExtremeSoFar<less>>, 0> },
    { "HOD", Shape::seriesAndNumber, withLength<lastOrAll<rank<greater>, rankInSeries<greater>>, 0>, true },
    { "LOD", Shape::seriesAndNumber, withLength<lastOrAll<rank<less>, rankInSeries<less>>, 0>, true },
    { "CROSS", Shape::seriesAndNumber, cross },
    { "MOD", Shape::seriesAndNumber, withNumber<getRemainder> },
    { "MAX", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return (x > b) ? x : b; }> },
    { "MIN", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return x < b ? x : b; }> },
    { "POW", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return std::min (std::pow (x, std::min (b, 10000.0)), largestPower); }> },
};

}

std::span<const KernelRow> getWindowKernels() { return rows; }
