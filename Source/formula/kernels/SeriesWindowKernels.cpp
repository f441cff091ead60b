// As WindowKernels.cpp, with a window of its own for every bar.
#include "formula/kernels/Kernels.h"
#include "formula/kernels/Rounding.h"

#include <algorithm>
#include <vector>

namespace {

int getStart (const KernelCall& call) { return std::max (call.x.first, call.a.first); }

// Runs over the bars from the first at which both series are valid.
template <typename Step> int forEachBar (const KernelCall& call, Step step)
{
    const int start = getStart (call);
    for (int i = start; i < call.count; ++i)
        call.out[i] = step (i);
    return start < call.count ? start : -1;
}

template <typename Step> int forEachBarFromLast (const KernelCall& call, Step step)
{
    const int start = getStart (call);
    for (int i = call.count - 1; i >= start; --i)
        call.out[i] = step (i);
    return start < call.count ? start : -1;
}

// Without its fraction. What is added makes up for whole numbers that a computation left a little too small.
int toWholeWindow (double length) { return toWindow (length, 0.1); }

// First bar of the window that ends at a bar, never before the first valid one.
int getWindowStart (const KernelCall& call, int bar, int length)
{
    return std::max (bar - length + 1, call.x.first);
}

int count (const KernelCall& call)
{
    std::vector<int> sums (static_cast<size_t> (call.count) + 1);        // positive values before each bar
    int* positives = sums.data();
    for (int i = call.x.first; i < call.count; ++i)
        positives[i + 1] = positives[i] + (call.x.values[i] >= 1e-6f ? 1 : 0);
    int running = 0;
    return forEachBar (call, [&] (int i) -> double
    {
        running += isSet (call.x.values[i]) ? 1 : 0;
        const int length = toWindow (call.a.values[i], 0.5);
        return length == 0 ? running : positives[i + 1] - positives[getWindowStart (call, i, length)];
    });
}

int sum (const KernelCall& call)
{
    const double* x = call.x.values;
    const auto add = [] (double total, double value) { return value == -DBL_MAX ? total : total + value; };
    double running = 0;
    return forEachBar (call, [&] (int i)
    {
        running = add (running, x[i]);
        const int length = toWindow (call.a.values[i], 0.5);
        double total = 0;
        for (int k = getWindowStart (call, i, length); length > 0 && k <= i; ++k)
            total = add (total, x[k]);
        return length == 0 ? running : dropRounding (total);
    });
}

int shiftForward (const KernelCall& call)
{
    int first = getStart (call);
    for (int i = first; i < call.count; ++i)
    {
        const int source = i - toWholeWindow (call.a.values[i]);
        if (source < call.x.first && first == i)
            ++first;
        call.out[i] = call.x.values[std::max (source, call.x.first)];
    }
    return first < call.count ? first : -1;
}

int shiftBack (const KernelCall& call)
{
    return forEachBar (call, [&] (int i) { return call.x.values[std::min (i + toWholeWindow (call.a.values[i]), call.count - 1)]; });
}

template <auto better> int extreme (const KernelCall& call)
{
    const double* x = call.x.values;
    double running = x[std::min (getStart (call), call.count - 1)];
    return forEachBar (call, [&] (int i)
    {
        running = better (x[i], running) ? x[i] : running;
        const int length = toWindow (call.a.values[i], 0.5);
        double best = x[i];
        for (int k = getWindowStart (call, i, length); length > 0 && k < i; ++k)
            best = better (x[k], best) ? x[k] : best;
        return length == 0 ? running : best;
    });
}

int average (const KernelCall& call)
{
    if (! isFirstWindowPossible (call))
        return -1;
    int first = getStart (call);
    for (int i = first; i < call.count; ++i)
    {
        const int length = std::max (toWindow (call.a.values[i], 0), 1), start = i - length + 1;
        if (start < call.x.first)
        {
            if (first == i)
                ++first;
            call.out[i] = -DBL_MAX;
            continue;
        }
        double total = 0;
        for (int k = start; k <= i; ++k)
            total += call.x.values[k];
        call.out[i] = dropRounding (total / length, call.x.values[i]);
    }
    return first < call.count ? first : -1;
}

int exponentialAverage (const KernelCall& call)
{
    if (! isFirstWindowPossible (call))
        return -1;
    double value = call.x.values[getStart (call)];
    return forEachBar (call, [&] (int i)
    {
        const double length = call.a.values[i];
        if (i > getStart (call))
            value = ((length - 1) * value + 2 * call.x.values[i]) / (length + 1);
        return value;
    });
}

int dynamicAverage (const KernelCall& call)
{
    double value = 0;
    return forEachBar (call, [&] (int i)
    {
        const double weight = i == getStart (call) ? 1 : std::min (std::max (call.a.values[i], 0.0), 1.0);
        return value = weight * call.x.values[i] + (1 - weight) * value;
    });
}

// BACKSET (signals, lengths): each signal sets as many bars to 1 as its length says, the last of them its own. All others are 0.
int setBack (const KernelCall& call)
{
    const double* signals = call.x.values;
    const double* lengths = call.a.values;
    int barsToSet = 0;
    return forEachBarFromLast (call, [&] (int bar)
    {
        if (isSet (signals[bar]))
            barsToSet = std::max (barsToSet, toWholeWindow (lengths[bar]));
        if (barsToSet == 0)
            return 0;
        --barsToSet;
        return 1;
    });
}

// Number and series in one: call.a.values is null for a number.
int barsOfSum (const KernelCall& call)
{
    constexpr int64_t limit = 300000000;              // steps, so that no formula holds the program up
    const double* x = call.x.values;
    int64_t steps = 0;
    const int start = call.a.values == nullptr ? call.x.first : getStart (call);
    for (int i = call.count - 1; i >= start; --i)
    {
        const double target = call.a.values == nullptr ? call.a.number : call.a.values[i];
        double total = x[i];
        int k = i;
        while (! (total >= target) && k > call.x.first)
            total += x[--k];
        steps += i - k;
        if (! (total >= target) || steps > limit)
            return i == call.count - 1 ? -1 : i + 1;
        call.out[i] = i - k + 1;
    }
    return start;
}

int filter (const KernelCall& call)
{
    int blocked = 0;
    return forEachBar (call, [&] (int i)
    {
        const bool signal = blocked == 0 && isSet (call.x.values[i]);
        blocked = signal ? toWindow (call.a.values[i], 0.5) : std::max (blocked - 1, 0);
        return signal ? 1.0 : 0.0;
    });
}

int filterBack (const KernelCall& call)
{
    int cleared = call.count;                         // signals from here up to the current bar are dropped
    return forEachBarFromLast (call, [&] (int i)
    {
        const bool signal = isSet (call.x.values[i]), isKept = signal && i < cleared;
        if (signal)
            cleared = std::min (cleared, i - toWindow (call.a.values[i], 0.5));
        return isKept ? 1 : 0;
    });
}

template <auto better> int barsSinceExtreme (const KernelCall& call)
{
    const double* x = call.x.values;
    int running = std::min (getStart (call), call.count - 1);
    return forEachBar (call, [&] (int i)
    {
        running = better (x[running], x[i]) ? running : i;
        const int length = toWindow (call.a.values[i], 0.5);
        int best = length == 0 ? running : getWindowStart (call, i, length);
        for (int k = best + 1; length > 0 && k <= i; ++k)
            best = better (x[k], x[best]) ? k : best;
        return i - best;
    });
}

// At least the bar itself; 0: all bars so far.
int getConditionWindow (double number)
{
    return number > smallest ? std::max (toWholeWindow (number), 1) : 0;
}

// The last bar at which a condition held decides about every window.
int any (const KernelCall& call)
{
    int last = -1;
    for (int i = call.x.first; i < std::min (getStart (call), call.count); ++i)
        last = std::abs (call.x.values[i]) > 0.000001 ? i : last;
    return forEachBar (call, [&] (int i)
    {
        last = std::abs (call.x.values[i]) > 0.000001 ? i : last;
        const int length = getConditionWindow (call.a.values[i]);
        return last >= (length == 0 ? getStart (call) : getWindowStart (call, i, length)) ? 1.0 : 0.0;
    });
}

int all (const KernelCall& call)
{
    int last = -1;
    for (int i = call.x.first; i < std::min (getStart (call), call.count); ++i)
        last = std::abs (call.x.values[i]) < 0.0000001 ? i : last;
    return forEachBar (call, [&] (int i)
    {
        last = std::abs (call.x.values[i]) < 0.0000001 ? i : last;
        const int length = getConditionWindow (call.a.values[i]);
        const int start = length == 0 ? getStart (call) : i - length + 1;
        return start >= call.x.first && last < start ? 1.0 : 0.0;
    });
}

constexpr auto greater = [] (double a, double b) { return a > b; };
constexpr auto less = [] (double a, double b) { return a < b; };

constexpr KernelRow rows[] {
    { "COUNT", Shape::SS, count },
    { "SUM", Shape::SS, sum, true },
    { "REF", Shape::SS, shiftForward },
    { "REFX", Shape::SS, shiftBack },
    { "BACKSET", Shape::SS, setBack },
    { "HHV", Shape::SS, extreme<greater>, true },
    { "LLV", Shape::SS, extreme<less>, true },
    { "MA", Shape::SS, average, true },
    { "EMA", Shape::SS, exponentialAverage },
    { "DMA", Shape::SS, dynamicAverage },
    { "SUMBARS", Shape::SN, barsOfSum },
    { "SUMBARS", Shape::SS, barsOfSum },
    { "FILTER", Shape::SS, filter },
    { "FILTERX", Shape::SS, filterBack },
    { "HHVBARS", Shape::SS, barsSinceExtreme<greater>, true },
    { "LLVBARS", Shape::SS, barsSinceExtreme<less>, true },
    { "ANY", Shape::SS, any },
    { "ALL", Shape::SS, all },
};

}

std::span<const KernelRow> getSeriesWindowKernels() { return rows; }
