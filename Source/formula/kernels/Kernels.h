// The functions of the formula language that compute whole series.
#pragma once

#include "formula/Results.h"

#include <dvex/records.h>

#include <cfloat>
#include <cmath>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

// Before a loop: no turn depends on another one, so the compiler may compute several at once.
#ifdef __clang__
 #define VECTORISE_LOOP
#else
 #define VECTORISE_LOOP _Pragma ("GCC ivdep")
#endif

// Before a function: it is compiled a second time for processors with AVX2, which compute four numbers at once. Sanitizers can't check this.
#if defined (__x86_64__) && defined (__GNUC__) && ! defined (__clang__) && ! defined (__SANITIZE_ADDRESS__) && ! defined (__SANITIZE_THREAD__)
 #define WITH_AVX2_VERSION __attribute__ ((flatten, target_clones ("avx2", "default")))
#else
 #define WITH_AVX2_VERSION
#endif

// A series with the index of its first valid value, or a number.
struct KernelInput { const double* values = nullptr; int firstValid = 0; double number = 0; };
inline double getValue (const KernelInput& input, int bar) { return input.values != nullptr ? input.values[bar] : input.number; }

// Each series has a value at the last bar, at least; only IF also takes one without any. Results go to out, one value per bar.
struct KernelCall
{
    int barCount = 0;
    KernelInput argument1, argument2, argument3, argument4;
    double* out = nullptr;
};

// What the functions that compute whole series return: the first bar with a valid result. If there is none, noResult or barCount.
using FirstResultBar = int;
using Kernel = FirstResultBar (*) (const KernelCall& call);
constexpr int noResult = -1;

// Which arguments are series and which numbers, in this order.
enum class Shape { series, seriesAndNumber, twoSeries, seriesAndTwoNumbers, twoSeriesAndNumber, threeSeries, fourSeries, threeNumbers };

struct KernelRow
{
    std::string_view function;
    Shape shape;
    Kernel compute;
    bool readsWindows = false;                        // work grows with the window, too
};

std::span<const KernelRow> getElementKernels();
std::span<const KernelRow> getWindowKernels();
std::span<const KernelRow> getSeriesWindowKernels();
std::span<const KernelRow> getLogicKernels();
std::span<const KernelRow> getStatisticsKernels();
std::span<const KernelRow> getTurningKernels();

const KernelRow* findKernel (int function, Shape shape);

// Writes the values of a function that needs only the bars, such as CLOSE or MONTH.
void fillBarData (int function, int period, std::span<const v1::HisQuote> bars, double* out);

// Below this everything counts as zero, unless a function says otherwise.
constexpr double smallestNonZero = FLT_MIN;
constexpr double largestPower = FLT_MAX;

inline bool isNonZero (double value) { return std::abs (value) > smallestNonZero; }
inline bool isPositive (double number) { return number > smallestNonZero; }

// Whether a condition such as that of IF (condition, A, B) holds: formulas store "no" as 0, which rounding may have changed a little.
inline bool isConditionTrue (double condition) { return std::abs (condition) >= 0.0001; }

// Turns a number in a user's formula into a whole number, such as the 5 of MA (CLOSE, 5), an average of 5 values.
// Fractions are cut off. But a computed 5 may have become 4.9999, so 0.1 is added first: even 4.9 becomes 5.
// Numbers below -0.1 have no result.
inline std::optional<int> toCount (double number)
{
    if (! std::isfinite (number) || number < -0.1)
        return {};

    // As a float, 0.1 is stored as 0.1000000015.
    constexpr float slightlyMoreThanTenth = 0.1f;

    // Much larger numbers than 1e9 wouldn't fit into an int.
    return static_cast<int> (std::min (number + slightlyMoreThanTenth, 1e9));
}

// The length of a function's windows as a formula gives it, such as the N of MA (X, N); impossibleLength if it is outside the limits.
constexpr int impossibleLength = -1;
inline int toLengthBetween (int minimum, int maximum, double number)
{
    const auto length = toCount (number);
    return length && *length >= minimum && *length <= maximum ? *length : impossibleLength;
}

// At how many bars the first argument has a value.
inline int countValidBars (const KernelCall& call) { return call.barCount - call.argument1.firstValid; }

// The first bar at which both the first and the second argument have a value.
inline int getFirstCommonBar (const KernelCall& call) { return std::max (call.argument1.firstValid, call.argument2.firstValid); }

// Calls `kernel` with the N of a function such as MA (X, N). There is no result if N is too small, or if X has fewer than N + moreBars values.
template <auto kernel, int minimum, int moreBars = 0> FirstResultBar withLength (const KernelCall& call)
{
    const int length = toLengthBetween (minimum, countValidBars (call) - moreBars, call.argument2.number);
    return length == impossibleLength ? noResult : kernel (call, length);
}

// A window length that a series gives for one bar, without its sign. Its fraction is cut off after `summand` was added. What isn't finite is 0.
inline int toLengthAfterAdding (double summand, double number)
{
    return std::isfinite (number) ? static_cast<int> (std::min (std::abs (number) + summand, 1e9)) : 0;
}

// Three ways to make a window length of one value of a series. Functions differ in this, and formulas rely on each.
inline int roundLength (double number) { return toLengthAfterAdding (0.5, number); }
inline int cutToLength (double number) { return toLengthAfterAdding (0, number); }
inline int toWholeLength (double number) { return toLengthAfterAdding (0.1, number); }                    // cut off, but 4.9999 counts as 5

// Whether a chart has enough bars (such as days) for a function like MA (X, N) of users' formulas, the average of the
// last N values of X. N is a series, too, with a number for each bar. If its first number is 20, the function needs at
// least 20 bars, or else it has no results at all.
inline bool hasEnoughBars (const KernelCall& call)
{
    // Only bars at which both X and N have a value count.
    const int firstBar = getFirstCommonBar (call);
    const int usableBars = call.barCount - firstBar;

    const double firstN = call.argument2.values[firstBar];
    return firstN > 0 && std::floor (firstN) <= usableBars;
}

// Computes a function of the last N values at each bar, such as their average. Each bar has its own N. Returns the first bar with a result.
template <auto function> FirstResultBar computeFromLastValues (const KernelCall& call)
{
    if (! hasEnoughBars (call))
        return noResult;
    const KernelInput &x = call.argument1, &n = call.argument2;
    int firstResult = noResult;
    for (int bar = getFirstCommonBar (call); bar < call.barCount; ++bar)
    {
        call.out[bar] = invalidValue;
        const int length = std::max (cutToLength (n.values[bar]), 1), start = bar - length + 1;
        if (start < x.firstValid)
            continue;
        call.out[bar] = function (x.values + start, length);
        if (firstResult == noResult)
            firstResult = bar;
    }
    return firstResult;
}

// Computes an average in which each new value has one weight, and the average so far the other. It begins with the first value.
inline FirstResultBar writeWeightedAverages (const KernelCall& call, double newWeight, double oldWeight)
{
    const double* x = call.argument1.values;
    const int first = call.argument1.firstValid;
    call.out[first] = x[first];
    for (int i = first + 1; i < call.barCount; ++i)
        call.out[i] = newWeight * x[i] + oldWeight * call.out[i - 1];
    return first;
}

// Counts the values of a series for which a condition holds. After that, it has the count for any part of the series at hand.
class ValueCounter
{
public:
    // Counts, for each bar, the values before it for which the condition holds.
    template <typename Condition> ValueCounter (const KernelInput& series, int barCount, Condition holds)
        : countsBefore (static_cast<size_t> (barCount) + 1)
    {
        int* counts = countsBefore.data();
        for (int bar = series.firstValid; bar < barCount; ++bar)
            counts[bar + 1] = counts[bar] + (holds (series.values[bar]) ? 1 : 0);
    }

    int count (int firstBar, int lastBar) const { return countsBefore.data()[lastBar + 1] - countsBefore.data()[firstBar]; }

private:
    std::vector<int> countsBefore;                    // by bar: how many of the values before it
};

// Whether a comes before b in ascending order. Values that are no numbers (NaN) come last.
inline bool isLess (double a, double b) { return a < b || (std::isnan (b) && ! std::isnan (a)); }
