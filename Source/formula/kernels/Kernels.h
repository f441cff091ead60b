// The functions of the formula language that compute whole series.
#pragma once

#include <dvex/records.h>

#include <cfloat>
#include <cmath>
#include <optional>
#include <span>
#include <string_view>

// The loop that follows works on single elements, in place or not.
#ifdef __clang__
 #define ELEMENTWISE
#else
 #define ELEMENTWISE _Pragma ("GCC ivdep")
#endif

// Compiled for wider registers, too; the processor decides which is called. Sanitizers don't know such functions.
#if defined (__x86_64__) && defined (__GNUC__) && ! defined (__clang__) && ! defined (__SANITIZE_ADDRESS__) && ! defined (__SANITIZE_THREAD__)
 #define WIDE __attribute__ ((flatten, target_clones ("avx2", "default")))
#else
 #define WIDE
#endif

// A series with the index of its first valid value, or a number.
struct KernelInput
{
    const double* values = nullptr;
    int first = 0;
    double number = 0;
};

// Inputs are valid; results go to out, one value per bar.
struct KernelCall
{
    int count = 0;                                    // bars
    KernelInput x, a, b, c;                           // the arguments in their order
    double* out = nullptr;
};

// The index of the first valid result, -1: none.
using Kernel = int (*) (const KernelCall& call);

// Which arguments are series (S) and which numbers (N).
enum class Shape { S, SN, SS, SNN, SSN, SSS, SSSS, NNN };

struct KernelRow
{
    std::string_view function;
    Shape shape;
    Kernel kernel;
    bool readsWindows = false;                        // work grows with the window, too
};

std::span<const KernelRow> getElementKernels();
std::span<const KernelRow> getWindowKernels();
std::span<const KernelRow> getSeriesWindowKernels();
std::span<const KernelRow> getLogicKernels();
std::span<const KernelRow> getStatisticsKernels();
std::span<const KernelRow> getTurningKernels();

const KernelRow* findKernel (int function, Shape shape);

// A field of the bars; false for a function that isn't one.
bool fillBarData (int function, int period, std::span<const v1::HisQuote> bars, double* out);

// Below this everything counts as zero, unless a function says otherwise.
constexpr double smallest = FLT_MIN;
constexpr double largestPower = FLT_MAX;

inline bool isSet (double value) { return std::abs (value) > smallest; }

// Numbers that count bars come from the user: none for anything that isn't a count.
inline std::optional<int> toCount (double number)
{
    if (! std::isfinite (number) || number + 0.1 < 0)
        return {};
    return static_cast<int> (std::min (number + 0.1f, 1e9));
}

// The same for a number from a series: its sign doesn't matter, and nonsense is 0. The rounding is added before the fraction is
// cut off: 0.5 gives the nearest whole number, 0.1 only makes up for whole numbers that a computation left a little too small.
inline int toWindow (double number, double rounding)
{
    return std::isfinite (number) ? static_cast<int> (std::min (std::abs (number) + rounding, 1e9)) : 0;
}

// Where each bar has a window of its own (a): the first must fit into the series.
inline bool isFirstWindowPossible (const KernelCall& call)
{
    const int start = std::max (call.x.first, call.a.first);
    return start < call.count && call.a.values[start] > 0 && call.a.values[start] < call.count - start + 1;
}

// An order that holds for values that are no numbers, too.
inline bool isLess (double a, double b)
{
    return a < b || (std::isnan (b) && ! std::isnan (a));
}
