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
template <auto function, bool givesWholeNumbers = false> WITH_AVX2_VERSION int accumulate (const KernelCall& call)
{
    const int first = call.argument1.firstValid, length = toLengthBetween (0, countValidBars (call), call.argument2.number);
    const double* x = call.argument1.values;
    if (length == impossibleLength)
        return noResult;
    if (length > 0)
    {
        slideWindow ([x] (int i) { return function (x[i]); }, call.out, first, call.barCount, length, std::plus<>());
        const int start = first + length - 1;
        if (! givesWholeNumbers)                         // sums of whole numbers have no rounding errors
            multiplyAndRemoveRoundingErrors (call.out + start, call.barCount - start, 1);
        return start;
    }
    double sum = 0;
    for (int i = first; i < call.barCount; ++i)
        call.out[i] = sum += function (x[i]);
    return first;
}

// REF (X, N): the value of N bars ago.
int shiftForward (const KernelCall& call)
{
    const int length = toLengthBetween (0, countValidBars (call) - 1, call.argument2.number), first = call.argument1.firstValid;
    if (length == impossibleLength)
        return noResult;
    std::copy (call.argument1.values + first, call.argument1.values + call.barCount - length, call.out + first + length);
    return first + length;
}

// REFX (X, N): the value of N bars later. The last N bars get the last value.
int shiftBack (const KernelCall& call)
{
    const int length = toLengthBetween (0, countValidBars (call) - 1, call.argument2.number), first = call.argument1.firstValid;
    if (length == impossibleLength)
        return noResult;
    std::copy (call.argument1.values + first + length, call.argument1.values + call.barCount, call.out + first);
    std::fill (call.out + call.barCount - length, call.out + call.barCount, call.argument1.values[call.barCount - 1]);
    return first;
}

// HHV (X, N) and LLV (X, N): the highest (or lowest) of the last N values, near the beginning of fewer. N = 0 stands for the whole series.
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
        std::fill (call.out + first, call.out + call.barCount, std::accumulate (x + first, x + call.barCount, x[first], chooseBetter));
        return first;
    }
    const int shorterWindows = std::min (*length - 1, countValidBars (call));
    double best = x[first];
    for (int i = first; i < first + shorterWindows; ++i)
        call.out[i] = best = chooseBetter (best, x[i]);
    slideWindow ([x] (int i) { return x[i]; }, call.out, first, call.barCount, *length, chooseBetter);
    return first;
}

// MA (X, N): the average of the last N values.
WITH_AVX2_VERSION int average (const KernelCall& call)
{
    const int length = toLengthBetween (1, countValidBars (call), call.argument2.number), start = call.argument1.firstValid + length - 1;
    if (length == impossibleLength)
        return noResult;
    const double* x = call.argument1.values;
    slideWindow ([x] (int i) { return x[i]; }, call.out, call.argument1.firstValid, call.barCount, length, std::plus<>());
    multiplyAndRemoveRoundingErrors (call.out + start, call.barCount - start, 1.0 / length, x + start);
    return start;
}

// EMA (X, N): an average to which each new value adds 2 / (N + 1) of itself, so that older values count less and less.
int exponentialAverage (const KernelCall& call)
{
    const int length = toLengthBetween (1, INT_MAX, call.argument2.number), first = call.argument1.firstValid;
    if (length == impossibleLength || first >= call.barCount - 1)
        return noResult;
    const double previousWeight = (length - 1.0) / (length + 1.0), weight = 2.0 / (length + 1.0);
    double average = call.out[first] = call.argument1.values[first];
    for (int i = first + 1; i < call.barCount; ++i)
        call.out[i] = average = weight * call.argument1.values[i] + previousWeight * average;
    return first;
}

// DMA (X, A): an average to which each new value adds the part A of itself, 0 to 1. The rest stays from the average so far.
int dynamicAverage (const KernelCall& call)
{
    const int first = call.argument1.firstValid;
    const double weight = std::min (std::max (call.argument2.number, 0.0), 1.0);
    double average = call.out[first] = call.argument1.values[first];
    for (int i = first + 1; i < call.barCount; ++i)
        call.out[i] = average = weight * call.argument1.values[i] + (1 - weight) * average;
    return first;
}

// WMA (X, N): the average of the last N values, of which the newest counts N times and the oldest once.
// slideLine gives sums relative to the value of the pivot, a bar in the window, also weighted with each bar's distance from the pivot.
WITH_AVX2_VERSION int weightedAverage (const KernelCall& call)
{
    const int length = toLengthBetween (1, countValidBars (call), call.argument2.number), start = call.argument1.firstValid + length - 1;
    if (length == impossibleLength)
        return noResult;
    const double* x = call.argument1.values;
    const double scale = 2 / (length * (length + 1.0));                // one divided by the sum of all weights
    slideLine (x, start, call.barCount, length, [&] (int i, const LineSums& window, int pivot)
    {
        // The pivot's own weight is length - (i - pivot), and its neighbours' weights are one more or less for each bar of distance.
        call.out[i] = zeroIfMissing (x[pivot]) + (window.weighted + (length - (i - pivot)) * window.sum) * scale;
    });
    multiplyAndRemoveRoundingErrors (call.out + start, call.barCount - start, 1, x + start);
    return start;
}

// MD (X, N): an average that follows straight rises closely, and sideways moves slowly. A move is straight if its result is as large as the way that
// the values went, up and down. For a fall this ratio is negative: so is the formula defined.
int adaptiveAverage (const KernelCall& call)
{
    const int length = toLengthBetween (1, countValidBars (call) - 1, call.argument2.number), first = call.argument1.firstValid;
    if (length == impossibleLength)
        return noResult;
    constexpr double slowestWeight = 0.06451613, weightRange = 0.60215056;       // the weights of EMA (X, 30) and up to EMA (X, 2)
    const int start = first + length - 1;
    const double* x = call.argument1.values;
    slideWindow ([x] (int i) { return std::abs (x[i] - x[i - 1]); }, call.out, first + 1, call.barCount, length, std::plus<>());
    double average = call.out[start] = x[start];
    for (int i = start + 1; i < call.barCount; ++i)
    {
        const double wayOfValues = call.out[i];       // slideWindow has put it there
        const double straightness = wayOfValues < 0.0001 ? 1 : (x[i] - x[i - length]) / wayOfValues;
        const double weight = straightness * weightRange + slowestWeight;
        call.out[i] = average += weight * weight * (x[i] - average);
    }
    return start;
}

// BACKSET (X, N): each signal sets N bars to 1, the last of them its own. All others are 0. A signal with fewer than N bars up to it has no effect.
int setBack (const KernelCall& call)
{
    const int length = toLengthBetween (1, countValidBars (call), call.argument2.number), first = call.argument1.firstValid;
    if (length == impossibleLength)
        return noResult;
    int barsToSet = 0;
    for (int i = call.barCount - 1; i >= first; --i)
    {
        if (isNonZero (call.argument1.values[i]) && i >= first + length - 1)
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
    constexpr int none = -1;
    const int length = toCount (call.argument2.number).value_or (0);
    int nextSignal = none;
    for (int i = call.barCount - 1; i >= call.argument1.firstValid; --i)
    {
        const bool isSignal = isNonZero (call.argument1.values[i]);
        const bool isFollowed = nextSignal != none && nextSignal - i <= length;
        call.out[i] = isSignal && ! isFollowed ? 1 : 0;
        nextSignal = isSignal ? i : nextSignal;
    }
    return call.argument1.firstValid;
}

// HHVBARS (X, N) and LLVBARS (X, N): how many bars ago the highest (or lowest) of the last N values was. N = 0 stands for all values so far.
template <auto isBetter> int barsSinceExtreme (const KernelCall& call)
{
    const int length = toLengthBetween (0, countValidBars (call), call.argument2.number), first = call.argument1.firstValid;
    const double* x = call.argument1.values;
    if (length == impossibleLength)
        return noResult;
    if (length == 0)
    {
        int best = first;
        for (int i = first; i < call.barCount; ++i)
        {
            if (! isBetter (x[best], x[i]))
                best = i;
            call.out[i] = i - best;
        }
        return first;
    }

    // Bars that are or can become the extreme, best first: each is the extreme once those before it have left the window. bestPlace: the current one.
    std::vector<int> candidates;
    size_t bestPlace = 0;
    for (int i = first; i < call.barCount; ++i)
    {
        while (candidates.size() > bestPlace && isBetter (x[i], x[candidates.back()]))
            candidates.pop_back();
        candidates.push_back (i);
        while (candidates[bestPlace] <= i - length)
            ++bestPlace;
        call.out[i] = i - candidates[bestPlace];
    }
    return first + length - 1;
}

// HOD (X, N) and LOD (X, N): the place of each value among the last N ones, counted from the highest (or lowest). N = 0 stands for the whole series.
template <auto isBetter> int rank (const KernelCall& call)
{
    const int length = toLengthBetween (0, countValidBars (call), call.argument2.number), first = call.argument1.firstValid;
    const double* x = call.argument1.values;
    if (length == impossibleLength)
        return noResult;
    if (length == 0)
    {
        std::vector<int> barsByRank (static_cast<size_t> (countValidBars (call)));
        std::iota (barsByRank.begin(), barsByRank.end(), first);
        std::stable_sort (barsByRank.begin(), barsByRank.end(), [&] (int a, int b) { return isBetter (x[a], x[b]); });
        for (size_t i = 0; i < barsByRank.size(); ++i)
            call.out[barsByRank[i]] = static_cast<double> (i + 1);
        return first;
    }
    for (int i = first + length - 1; i < call.barCount; ++i)
    {
        const auto isBetterThanNewest = [&] (double value) { return isBetter (value, x[i]); };
        call.out[i] = 1 + static_cast<double> (std::count_if (x + i - length + 1, x + i, isBetterThanNewest));
    }
    return first + length - 1;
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
    { "COUNT", Shape::seriesAndNumber, accumulate<[] (double x) { return isNonZero (x) ? 1.0 : 0.0; }, true> },
    { "SUM", Shape::seriesAndNumber, accumulate<[] (double x) { return x == -DBL_MAX ? 0.0 : x; }> },
    { "REF", Shape::seriesAndNumber, shiftForward },
    { "REFX", Shape::seriesAndNumber, shiftBack },
    { "BACKSET", Shape::seriesAndNumber, setBack },
    { "HHV", Shape::seriesAndNumber, extreme<[] (double a, double b) { return (a > b); }> },
    { "LLV", Shape::seriesAndNumber, extreme<[] (double a, double b) { return a < b; }> },
    { "MA", Shape::seriesAndNumber, average },
    { "EMA", Shape::seriesAndNumber, exponentialAverage },
    { "DMA", Shape::seriesAndNumber, dynamicAverage },
    { "WMA", Shape::seriesAndNumber, weightedAverage },
    { "MD", Shape::seriesAndNumber, adaptiveAverage },
    { "FILTER", Shape::seriesAndNumber, filter },
    { "FILTERX", Shape::seriesAndNumber, filterBack },
    { "HHVBARS", Shape::seriesAndNumber, barsSinceExtreme<greater> },
    { "LLVBARS", Shape::seriesAndNumber, barsSinceExtreme<less> },
    { "HOD", Shape::seriesAndNumber, rank<greater>, true },
    { "LOD", Shape::seriesAndNumber, rank<less>, true },
    { "CROSS", Shape::seriesAndNumber, cross },
    { "MOD", Shape::seriesAndNumber, withNumber<getRemainder> },
    { "MAX", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return (x > b) ? x : b; }> },
    { "MIN", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return x < b ? x : b; }> },
    { "POW", Shape::seriesAndNumber, withNumber<[] (double x, double b) { return std::min (std::pow (x, std::min (b, 10000.0)), largestPower); }> },
};

}

std::span<const KernelRow> getWindowKernels() { return rows; }
