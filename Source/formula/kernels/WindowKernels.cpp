// Functions that look back or forward over a number of bars.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"
#include "formula/kernels/Sliding.h"

#include <algorithm>
#include <climits>
#include <numeric>
#include <vector>

namespace {

// The window of the call, -1 when it isn't within its limits.
int getLength (const KernelCall& call, int minimum, int maximum)
{
    const auto length = toCount (call.a.number);
    return length && *length >= minimum && *length <= maximum ? *length : -1;
}

int getValidBars (const KernelCall& call) { return call.count - call.x.first; }

template <auto function, bool counts = false> WIDE int accumulate (const KernelCall& call)
{
    const int first = call.x.first, length = getLength (call, 0, getValidBars (call));
    const double* x = call.x.values;
    if (length < 0)
        return -1;
    if (length > 0)
    {
        slideWindow ([x] (int i) { return function (x[i]); }, call.out, first, call.count, length, std::plus<>());
        if (! counts)                                    // counts are whole numbers, which lose nothing
            dropRounding (call.out + first + length - 1, call.count - first - length + 1, 1);
        return first + length - 1;
    }
    double sum = 0;
    for (int i = first; i < call.count; ++i)
        call.out[i] = sum += function (x[i]);
    return first;
}

int shiftForward (const KernelCall& call)
{
    const int length = getLength (call, 0, getValidBars (call) - 1), first = call.x.first;
    if (length < 0)
        return -1;
    std::copy (call.x.values + first, call.x.values + call.count - length, call.out + first + length);
    return first + length;
}

int shiftBack (const KernelCall& call)
{
    const int length = getLength (call, 0, getValidBars (call) - 1), first = call.x.first;
    if (length < 0)
        return -1;
    std::copy (call.x.values + first + length, call.x.values + call.count, call.out + first);
    std::fill (call.out + call.count - length, call.out + call.count, call.x.values[call.count - 1]);
    return first;
}

template <auto better> int extreme (const KernelCall& call)
{
    const double* x = call.x.values;
    const int first = call.x.first;
    const auto length = toCount (call.a.number);
    if (! length)
        return -1;

    const auto best = [] (double a, double b) { return better (b, a) ? b : a; };
    if (*length == 0)
    {
        std::fill (call.out + first, call.out + call.count, std::accumulate (x + first, x + call.count, x[first], best));
        return first;
    }
    const int beginning = std::min (*length - 1, getValidBars (call));
    double value = x[first];
    for (int i = first; i < first + beginning; ++i)
        call.out[i] = value = best (value, x[i]);
    slideWindow ([x] (int i) { return x[i]; }, call.out, first, call.count, *length, best);
    return first;
}

WIDE int average (const KernelCall& call)
{
    const int length = getLength (call, 1, getValidBars (call)), start = call.x.first + length - 1;
    if (length < 0)
        return -1;
    const double* x = call.x.values;
    slideWindow ([x] (int i) { return x[i]; }, call.out, call.x.first, call.count, length, std::plus<>());
    dropRounding (call.out + start, call.count - start, 1.0 / length, x + start);
    return start;
}

int exponentialAverage (const KernelCall& call)
{
    const int length = getLength (call, 1, INT_MAX), first = call.x.first;
    if (length < 0 || first >= call.count - 1)
        return -1;
    const double previousWeight = (length - 1.0) / (length + 1.0), weight = 2.0 / (length + 1.0);
    double value = call.out[first] = call.x.values[first];
    for (int i = first + 1; i < call.count; ++i)
        call.out[i] = value = weight * call.x.values[i] + previousWeight * value;
    return first;
}

int dynamicAverage (const KernelCall& call)
{
    const double weight = std::min (std::max (call.a.number, 0.0), 1.0);
    double value = call.x.values[call.x.first];
    for (int i = call.x.first; i < call.count; ++i)
        call.out[i] = value = i == call.x.first ? value : weight * call.x.values[i] + (1 - weight) * value;
    return call.x.first;
}

WIDE int weightedAverage (const KernelCall& call)
{
    const int length = getLength (call, 1, getValidBars (call)), start = call.x.first + length - 1;
    if (length < 0)
        return -1;
    const double* x = call.x.values;
    const double scale = 2 / (length * (length + 1.0));                // the newest value weighs length, the oldest 1
    slideLine (x, start, call.count, length, [&] (int i, const LineSums& window, int pivot)
    {
        call.out[i] = toPivot (x[pivot]) + (window.weighted + (length - (i - pivot)) * window.sum) * scale;
    });
    dropRounding (call.out + start, call.count - start, 1, x + start);
    return start;
}

// Follows straight moves closely and sideways ones slowly.
int adaptiveAverage (const KernelCall& call)
{
    const int length = getLength (call, 1, getValidBars (call) - 1), first = call.x.first, start = first + length - 1;
    if (length < 0)
        return -1;
    constexpr double slowest = 0.06451613, range = 0.60215056;           // the weights of EMA (X, 30) and up to EMA (X, 2)
    const double* x = call.x.values;
    slideWindow ([x] (int i) { return std::abs (x[i] - x[i - 1]); }, call.out, first + 1, call.count, length, std::plus<>());
    double value = call.out[start] = x[start];
    for (int i = start + 1; i < call.count; ++i)
    {
        const double path = call.out[i], efficiency = path < 0.0001 ? 1 : (x[i] - x[i - length]) / path;
        const double weight = efficiency * range + slowest;
        call.out[i] = value += weight * weight * (x[i] - value);
    }
    return start;
}

int setBack (const KernelCall& call)
{
    const int length = getLength (call, 1, getValidBars (call)), first = call.x.first;
    if (length < 0)
        return -1;
    int open = 0;                                     // bars still to be set
    for (int i = call.count - 1; i >= first; --i)
    {
        if (isSet (call.x.values[i]) && i >= first + length - 1)
            open = length;
        call.out[i] = open > 0 ? 1 : 0;
        open = std::max (open - 1, 0);
    }
    return first;
}

int filter (const KernelCall& call)
{
    const int length = toCount (call.a.number).value_or (0);
    int blocked = 0;
    for (int i = call.x.first; i < call.count; ++i)
    {
        const bool signal = blocked == 0 && isSet (call.x.values[i]);
        blocked = signal ? length : std::max (blocked - 1, 0);
        call.out[i] = signal ? 1 : 0;
    }
    return call.x.first;
}

// Only the last of several near signals stays.
int filterBack (const KernelCall& call)
{
    const int length = toCount (call.a.number).value_or (0);
    int next = -1;
    for (int i = call.count - 1; i >= call.x.first; --i)
    {
        const bool signal = isSet (call.x.values[i]);
        call.out[i] = signal && (next < 0 || next - i > length) ? 1 : 0;
        next = signal ? i : next;
    }
    return call.x.first;
}

template <auto better> int barsSinceExtreme (const KernelCall& call)
{
    const int length = getLength (call, 0, getValidBars (call)), first = call.x.first;
    const double* x = call.x.values;
    if (length < 0)
        return -1;
    if (length == 0)
    {
        int best = first;
        for (int i = first; i < call.count; ++i)
        {
            if (! better (x[best], x[i]))
                best = i;
            call.out[i] = i - best;
        }
        return first;
    }

    // Candidates, best first: each is the extreme once those before it have left the window.
    std::vector<int> candidates;
    size_t head = 0;
    for (int i = first; i < call.count; ++i)
    {
        while (candidates.size() > head && better (x[i], x[candidates.back()]))
            candidates.pop_back();
        candidates.push_back (i);
        while (candidates[head] <= i - length)
            ++head;
        call.out[i] = i - candidates[head];
    }
    return first + length - 1;
}

template <auto better> int rank (const KernelCall& call)
{
    const int length = getLength (call, 0, getValidBars (call)), first = call.x.first;
    const double* x = call.x.values;
    if (length < 0)
        return -1;
    if (length == 0)
    {
        std::vector<int> order (static_cast<size_t> (getValidBars (call)));
        std::iota (order.begin(), order.end(), first);
        std::stable_sort (order.begin(), order.end(), [&] (int a, int b) { return better (x[a], x[b]); });
        for (size_t i = 0; i < order.size(); ++i)
            call.out[order[i]] = static_cast<double> (i + 1);
        return first;
    }
    for (int i = first + length - 1; i < call.count; ++i)
    {
        const auto isBetter = [&] (double value) { return better (value, x[i]); };
        call.out[i] = 1 + static_cast<double> (std::count_if (x + i - length + 1, x + i, isBetter));
    }
    return first + length - 1;
}

int cross (const KernelCall& call)
{
    const double* x = call.x.values;
    const double line = call.a.number;
    double* out = call.out;
    out[call.x.first] = 0;
    for (int i = call.x.first + 1; i < call.count; ++i)
        out[i] = x[i - 1] < line && x[i] >= line ? 1 : 0;
    return call.x.first;
}

template <auto function> int withNumber (const KernelCall& call)
{
    const double* x = call.x.values;
    const double number = call.a.number;
    double* out = call.out;
    ELEMENTWISE
    for (int i = call.x.first; i < call.count; ++i)
        out[i] = function (x[i], number);
    return call.x.first;
}

constexpr auto greater = [] (double a, double b) { return isLess (b, a); };
constexpr auto less = [] (double a, double b) { return isLess (a, b); };

double getRemainder (double value, double divisor)
{
    divisor = std::trunc (divisor + std::copysign (0.1, divisor));
    return divisor == 0 ? 0 : std::fmod (std::trunc (value), divisor);
}

constexpr KernelRow rows[] {
    { "COUNT", Shape::SN, accumulate<[] (double x) { return isSet (x) ? 1.0 : 0.0; }, true> },
    { "SUM", Shape::SN, accumulate<[] (double x) { return x == -DBL_MAX ? 0.0 : x; }> },
    { "REF", Shape::SN, shiftForward },
    { "REFX", Shape::SN, shiftBack },
    { "BACKSET", Shape::SN, setBack },
    { "HHV", Shape::SN, extreme<[] (double a, double b) { return (a > b); }> },
    { "LLV", Shape::SN, extreme<[] (double a, double b) { return a < b; }> },
    { "MA", Shape::SN, average },
    { "EMA", Shape::SN, exponentialAverage },
    { "DMA", Shape::SN, dynamicAverage },
    { "WMA", Shape::SN, weightedAverage },
    { "MD", Shape::SN, adaptiveAverage },
    { "FILTER", Shape::SN, filter },
    { "FILTERX", Shape::SN, filterBack },
    { "HHVBARS", Shape::SN, barsSinceExtreme<greater> },
    { "LLVBARS", Shape::SN, barsSinceExtreme<less> },
    { "HOD", Shape::SN, rank<greater>, true },
    { "LOD", Shape::SN, rank<less>, true },
    { "CROSS", Shape::SN, cross },
    { "MOD", Shape::SN, withNumber<getRemainder> },
    { "MAX", Shape::SN, withNumber<[] (double x, double b) { return (x > b) ? x : b; }> },
    { "MIN", Shape::SN, withNumber<[] (double x, double b) { return x < b ? x : b; }> },
    { "POW", Shape::SN, withNumber<[] (double x, double b) { return std::min (std::pow (x, std::min (b, 10000.0)), largestPower); }> },
};

}

std::span<const KernelRow> getWindowKernels() { return rows; }
