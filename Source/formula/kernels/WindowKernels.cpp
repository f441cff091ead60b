// Functions that look back or forward over a number of bars.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <climits>
#include <numeric>
#include <vector>

namespace {

// SUM (X, N) and COUNT (X, N): at each bar the sum of `function` over the last N values. N = 0 stands for all values so far.
template <auto function, bool givesWholeNumbers = false> WITH_AVX2_VERSION int accumulate (const KernelCall& call, int length)
{
    const double* x = call.argument1.values;
    const int first = call.argument1.firstValid;
    if (length == 0)
    {
        double sumSoFar = 0;
        for (int i = first; i < call.barCount; ++i)
        {
            sumSoFar += function (x[i]);
            call.out[i] = sumSoFar;
        }
        return first;
    }

    slideWindow ([x] (int i) { return function (x[i]); }, call.out, first, call.barCount, length, std::plus<>());
    const int firstResult = first + length - 1;
    if (! givesWholeNumbers)                          // sums of whole numbers have no rounding errors
        removeRoundingErrors (call.out + firstResult, call.barCount - firstResult);
    return firstResult;
}

// REF (X, N): the value of N bars ago.
int shiftForward (const KernelCall& call, int length)
{
    const int first = call.argument1.firstValid;
    std::copy (call.argument1.values + first, call.argument1.values + call.barCount - length, call.out + first + length);
    return first + length;
}

// REFX (X, N): the value of N bars later. The last N bars get the last value.
int shiftBack (const KernelCall& call, int length)
{
    const int first = call.argument1.firstValid;
    std::copy (call.argument1.values + first + length, call.argument1.values + call.barCount, call.out + first);
    std::fill (call.out + call.barCount - length, call.out + call.barCount, call.argument1.values[call.barCount - 1]);
    return first;
}

// HHV (X, N) and LLV (X, N): the highest (or lowest) of the last N values. Near the beginning there are fewer. N = 0 stands for the whole series.
template <auto isBetter> int extreme (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const int first = call.argument1.firstValid;
    const auto length = toCount (call.argument2.number);
    if (! length)
        return noResult;

    const auto chooseBetter = [] (double a, double b) { return isBetter (b, a) ? b : a; };
    if (*length == 0)
    {
        const double bestOfAll = std::accumulate (x + first, x + call.barCount, x[first], chooseBetter);
        std::fill (call.out + first, call.out + call.barCount, bestOfAll);
        return first;
    }

    const int firstFullWindow = std::min (first + *length - 1, call.barCount);
    std::partial_sum (x + first, x + firstFullWindow, call.out + first, chooseBetter);       // the best value up to each bar
    slideWindow ([x] (int i) { return x[i]; }, call.out, first, call.barCount, *length, chooseBetter);
    return first;
}

// MA (X, N): the average of the last N values. If only a rounding error tells it from the newest value, it is that value.
WITH_AVX2_VERSION int average (const KernelCall& call, int length)
{
    const double* x = call.argument1.values;
    slideWindow ([x] (int i) { return x[i]; }, call.out, call.argument1.firstValid, call.barCount, length, std::plus<>());
    const int firstResult = call.argument1.firstValid + length - 1;
    const double* newestOfWindows = x + firstResult;
    makeAverages (call.out + firstResult, call.barCount - firstResult, 1.0 / length, newestOfWindows);
    return firstResult;
}

// EMA (X, N): an average to which each new value adds 2 / (N + 1) of itself, so that older values count less and less.
int exponentialAverage (const KernelCall& call)
{
    const int length = toLengthBetween (1, INT_MAX, call.argument2.number);
    if (length == impossibleLength || countValidBars (call) < 2)
        return noResult;
    const double newWeight = 2.0 / (length + 1.0), oldWeight = (length - 1.0) / (length + 1.0);
    return averageWithWeights (call, newWeight, oldWeight);
}

// DMA (X, A): an average in which each new value has the weight A, from 0 to 1, and the average so far has the rest.
int dynamicAverage (const KernelCall& call)
{
    const double newWeight = std::clamp (call.argument2.number, 0.0, 1.0);
    return averageWithWeights (call, newWeight, 1 - newWeight);
}

// WMA (X, N): the average of the last N values, of which the newest counts N times and the oldest once.
WITH_AVX2_VERSION int weightedAverage (const KernelCall& call, int length)
{
    const double* x = call.argument1.values;
    const int firstResult = call.argument1.firstValid + length - 1;
    const double scale = 2 / (length * (length + 1.0));                  // 1 divided by the sum of the weights 1 to N
    const auto writeResult = [&] (int newest, const LineSums& differences, int pivot)
    {
        // slideSums has subtracted the value of one bar, the pivot, from all values of the window. So we add it to their average again.
        const int barBeforeWindow = newest - length;                     // a value's weight is its distance from there
        const double weightedSum = differences.timesDistanceFrom (barBeforeWindow - pivot);
        call.out[newest] = zeroIfMissing (x[pivot]) + weightedSum * scale;
    };
    slideSums<LineSums> (firstResult, call.barCount, length, writeResult, x);
    const double* newestOfWindows = x + firstResult;
    makeAverages (call.out + firstResult, call.barCount - firstResult, 1, newestOfWindows);              // only removes rounding errors
    return firstResult;
}

// MD (X, N): an average that follows X quickly while X goes straight up or down, and slowly while it goes to and fro.
int adaptiveAverage (const KernelCall& call, int length)
{
    // A step is the distance from one value to the next. At first each bar behind the first result gets the sum of the last N steps.
    const double* x = call.argument1.values;
    const auto getStep = [x] (int i) { return std::abs (x[i] - x[i - 1]); };
    const int firstResult = call.argument1.firstValid + length - 1, firstStep = call.argument1.firstValid + 1;
    slideWindow (getStep, call.out, firstStep, call.barCount, length, std::plus<>());

    // Then the average takes the place of each sum.
    constexpr double slowestSpeed = 0.06451613;                          // the weight that EMA (X, 30) gives to a new value
    constexpr double additionalSpeed = 0.60215056;                       // on a straight way up: together, the weight in EMA (X, 2)
    call.out[firstResult] = x[firstResult];
    for (int i = firstResult + 1; i < call.barCount; ++i)
    {
        const double sumOfSteps = call.out[i], previousAverage = call.out[i - 1];
        const double change = x[i] - x[i - length];
        const double straightness = sumOfSteps < 0.0001 ? 1 : change / sumOfSteps;           // 1: straight up, -1: straight down
        const double speed = straightness * additionalSpeed + slowestSpeed;
        const double newWeight = speed * speed;       // never negative, though a fall has a negative speed
        call.out[i] = previousAverage + newWeight * (x[i] - previousAverage);
    }
    return firstResult;
}

// BACKSET (X, N): each signal sets N bars to 1, the last of them its own. All others are 0. A signal with fewer than N bars up to it has no effect.
int setBack (const KernelCall& call, int length)
{
    const int first = call.argument1.firstValid;
    int barsToSet = 0;
    for (int i = call.barCount - 1; i >= first; --i)
    {
        const bool isSignal = isNonZero (call.argument1.values[i]);
        const bool hasEnoughBars = i - first + 1 >= length;
        if (isSignal && hasEnoughBars)
            barsToSet = length;
        call.out[i] = barsToSet > 0 ? 1 : 0;
        barsToSet = std::max (barsToSet - 1, 0);
    }
    return first;
}

// FILTER (X, N): 1 at each signal, except for those that come within N bars after a signal that was kept.
int filter (const KernelCall& call)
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
int filterBack (const KernelCall& call)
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
template <auto isBetter> int barsSinceExtremeSoFar (const KernelCall& call)
{
    const double* x = call.argument1.values;
    int bestBar = call.argument1.firstValid;
    for (int i = call.argument1.firstValid; i < call.barCount; ++i)
    {
        if (! isBetter (x[bestBar], x[i]))
            bestBar = i;
        call.out[i] = i - bestBar;
    }
    return call.argument1.firstValid;
}

// HHVBARS (X, N) and LLVBARS (X, N): how many bars ago the highest (or lowest) of the last N values was. N = 0 stands for all values so far.
template <auto isBetter> int barsSinceExtreme (const KernelCall& call, int length)
{
    const double* x = call.argument1.values;
    const int first = call.argument1.firstValid;
    if (length == 0)
        return barsSinceExtremeSoFar<isBetter> (call);

    // The bars that can still become the best of a window, best first. A bar no longer can once a better one has come after it.
    std::vector<int> candidates;
    size_t bestCandidate = 0;                         // those before it have left the window
    for (int i = first; i < call.barCount; ++i)
    {
        while (candidates.size() > bestCandidate && isBetter (x[i], x[candidates.back()]))
            candidates.pop_back();
        candidates.push_back (i);

        const int windowStart = i - length + 1;
        while (candidates[bestCandidate] < windowStart)
            ++bestCandidate;
        call.out[i] = i - candidates[bestCandidate];
    }
    return first + length - 1;
}

// HOD (X, 0) and LOD (X, 0): the place of each value in the whole series, counted from the highest (or lowest).
template <auto isBetter> int rankInSeries (const KernelCall& call)
{
    const double* x = call.argument1.values;
    std::vector<int> barsByRank (static_cast<size_t> (countValidBars (call)));
    std::iota (barsByRank.begin(), barsByRank.end(), call.argument1.firstValid);
    std::stable_sort (barsByRank.begin(), barsByRank.end(), [x] (int a, int b) { return isBetter (x[a], x[b]); });
    for (size_t i = 0; i < barsByRank.size(); ++i)
        call.out[barsByRank[i]] = static_cast<double> (i + 1);
    return call.argument1.firstValid;
}

// HOD (X, N) and LOD (X, N): the place of each value among the last N ones, counted from the highest (or lowest). N = 0 stands for the whole series.
template <auto isBetter> int rank (const KernelCall& call, int length)
{
    if (length == 0)
        return rankInSeries<isBetter> (call);

    const double* x = call.argument1.values;
    const int firstResult = call.argument1.firstValid + length - 1;
    for (int i = firstResult; i < call.barCount; ++i)
    {
        const double* windowStart = x + i - length + 1;
        const auto isBetterThanNewest = [&] (double value) { return isBetter (value, x[i]); };
        call.out[i] = 1 + static_cast<double> (std::count_if (windowStart, x + i, isBetterThanNewest));
    }
    return firstResult;
}

// CROSS (X, A): 1 where the series X was below the number A at the bar before, and no longer is.
int cross (const KernelCall& call)
{
    const double* x = call.argument1.values;
    const double line = call.argument2.number;
    double* out = call.out;
    out[call.argument1.firstValid] = 0;
    for (int i = call.argument1.firstValid + 1; i < call.barCount; ++i)
        out[i] = x[i - 1] < line && x[i] >= line ? 1 : 0;
    return call.argument1.firstValid;
}

// Computes `function` of each value of a series and one number.
template <auto function> int withNumber (const KernelCall& call)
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
// The remainder of a division by 0 is 0.
double getRemainder (double value, double divisor)
{
    const double wholeDivisor = std::trunc (divisor + std::copysign (0.1, divisor));
    return wholeDivisor == 0 ? 0 : std::fmod (std::trunc (value), wholeDivisor);
}

constexpr KernelRow rows[] {
    { "COUNT", Shape::seriesAndNumber, withLength<accumulate<[] (double x) { return isNonZero (x) ? 1.0 : 0.0; }, true>, 0> },
    { "SUM", Shape::seriesAndNumber, withLength<accumulate<[] (double x) { return x == invalidValue ? 0.0 : x; }>, 0> },
    { "REF", Shape::seriesAndNumber, withLength<shiftForward, 0, 1> },
    { "REFX", Shape::seriesAndNumber, withLength<shiftBack, 0, 1> },
    { "BACKSET", Shape::seriesAndNumber, withLength<setBack, 1> },
    { "HHV", Shape::seriesAndNumber, extreme<[] (double a, double b) { return (a > b); }> },
    { "LLV", Shape::seriesAndNumber, extreme<[] (double a, double b) { return a < b; }> },
    { "MA", Shape::seriesAndNumber, withLength<average, 1> },
    { "EMA", Shape::seriesAndNumber, exponentialAverage },
    { "DMA", Shape::seriesAndNumber, dynamicAverage },
    { "WMA", Shape::seriesAndNumber, withLength<weightedAverage, 1> },
    { "MD", Shape::seriesAndNumber, withLength<adaptiveAverage, 1, 1> },
    { "FILTER", Shape::seriesAndNumber, filter },
    { "FILTERX", Shape::seriesAndNumber, filterBack },
    { "HHVBARS", Shape::seriesAndNumber, withLength<barsSinceExtreme<greater>, 0> },
    { "LLVBARS", Shape::seriesAndNumber, withLength<barsSinceExtreme<less>, 0> },
    { "HOD", Shape::seriesAndNumber, withLength<rank<greater>, 0>, true },
    { "LOD", Shape::seriesAndNumber, withLength<rank<less>, 0>, true },
    { "CROSS", Shape::seriesAndNumber, cross },
    { "MOD", Shape::seriesAndNumber, withNumber<getRemainder> },
    { "MAX", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return (x > b) ? x : b; }> },
    { "MIN", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return x < b ? x : b; }> },
    { "POW", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return std::min (std::pow (x, std::min (b, 10000.0)), largestPower); }> },
};

}

std::span<const KernelRow> getWindowKernels() { return rows; }
