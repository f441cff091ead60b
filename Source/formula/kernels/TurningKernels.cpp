// Reversals of a price path: the zigzag, its peaks and troughs, and the parabolic stop.
#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <vector>

namespace {

struct TurningPoint
{
    int bar;
    double value;
    bool isPeak;
};

// Follows a path of values (highs: the upper side, when it has one of its own) and notes where it turns by the threshold.
class Zigzag
{
public:
    Zigzag (const KernelCall& call, double thresholdToUse, bool isAbsolute)
        : values (call.x.values)
        , highs (call.c.values)
        , absolute (isAbsolute)
        , threshold (absolute ? thresholdToUse : thresholdToUse / 100)
    {
        const double origin = values[call.x.first];
        high = low = origin;
        extreme = { call.x.first, origin, true };
        for (int i = call.x.first + 1; i < call.count; ++i)
        {
            const double down = values[i], up = getHigh (i);
            if (direction == 0)
            {
                // A bar can be wider than all before it on both sides.
                if (down < low)
                {
                    setExtreme (i, down, false);
                    direction = reaches (origin - down, origin) ? -1 : 0;
                }
                if (direction == 0 && up > high)
                {
                    setExtreme (i, up, true);
                    direction = reaches (up - origin, origin) ? 1 : 0;
                }
            }
            else if (direction < 0 && down < low)
                setExtreme (i, down, false);
            else if (direction > 0 && up > high)
                setExtreme (i, up, true);
            else if (direction > 0 && reaches (high - down, high))
                turn (i, down);
            else if (direction < 0 && reaches (up - low, low))
                turn (i, up);
        }
        points.push_back (extreme);
    }

    // The last one is the extreme since the last turn. A path that never moved by the threshold has only that.
    const std::vector<TurningPoint>& getPoints() const { return points; }
    bool hasMoved() const { return direction != 0; }

    double getEnd (int last) const                    // where the line ends after its last extreme
    {
        return points.back().isPeak ? values[last] : getHigh (last);
    }

private:
    double getHigh (int i) const
    {
        if (highs == nullptr)
            return values[i];
        const double value = highs[i];
        return std::abs (value) < 0.001 ? std::copysign (0.001, value) : value;
    }

    bool reaches (double change, double base) const { return (absolute ? change : change / base) >= threshold; }

    void setExtreme (int bar, double value, bool isPeak)
    {
        (isPeak ? high : low) = value;
        extreme = { bar, value, isPeak };
    }

    void turn (int bar, double value)
    {
        points.push_back (extreme);
        direction = -direction;
        setExtreme (bar, value, direction > 0);
    }

    const double *values, *highs;
    bool absolute;
    double threshold;
    int direction = 0;                                // 1 rising, -1 falling, 0 not known yet
    double high = 0, low = 0;
    TurningPoint extreme {};                          // the latest
    std::vector<TurningPoint> points;
};

template <bool absolute, bool flat> int drawZigzag (const KernelCall& call)
{
    const Zigzag zigzag (call, call.a.number, absolute);
    const int last = call.count - 1;
    TurningPoint from { call.x.first, call.x.values[call.x.first], false };
    call.out[from.bar] = from.value;

    const auto drawTo = [&] (const TurningPoint& to)
    {
        if (to.bar <= from.bar)
            return;
        const double begin = flat ? (from.value > to.value ? 1 : 0) : from.value, end = flat ? 1 - begin : to.value;
        for (int i = from.bar; i < to.bar; ++i)
            call.out[i] = begin + (i - from.bar) * (end - begin) / (to.bar - from.bar);
        call.out[to.bar] = end;
        from = to;
    };
    for (const auto& point : zigzag.getPoints())
        drawTo (point);
    drawTo ({ last, zigzag.getEnd (last), false });
    return call.x.first;
}

// The number-th peak (or trough) back from every bar: its value, or how long ago it was.
template <bool absolute, bool peaks, bool bars> int findTurningPoint (const KernelCall& call)
{
    const auto number = toCount (call.b.number);
    if (! (call.a.number > smallest) || ! number || *number < 1)
        return -1;
    const Zigzag zigzag (call, call.a.number, absolute);
    if (! zigzag.hasMoved())
        return -1;
    auto points = zigzag.getPoints();
    std::erase_if (points, [] (auto& point) { return point.isPeak != peaks; });

    const auto back = static_cast<size_t> (*number) - 1;
    if (points.size() <= back)
        return -1;
    for (size_t i = 0; back + i < points.size(); ++i)
    {
        const int end = back + i + 1 < points.size() ? points[back + i + 1].bar : call.count;
        for (int k = points[back + i].bar; k < end; ++k)
            call.out[k] = bars ? k - points[i].bar : points[i].value;
    }
    return points[back].bar;
}

// x: highs and the number of bars, a: lows and the step, b: the limit, both in percent.
template <bool turns> int parabolic (const KernelCall& call)
{
    const double *high = call.x.values, *low = call.a.values;
    const auto length = toCount (call.x.number);
    const double step = call.a.number / 100, limit = call.b.number / 100;
    if (! length || *length <= 1 || *length >= call.count || ! (call.a.number > smallest) || ! (call.b.number > smallest))
        return -1;

    const auto getHigh = [&] (int bar) { return *std::max_element (high + bar - *length + 1, high + bar + 1); };
    const auto getLow = [&] (int bar) { return *std::min_element (low + bar - *length + 1, low + bar + 1); };
    bool rising = high[0] + low[0] >= high[1] + low[1];                  // begins against the first move
    double value = rising ? getLow (*length - 1) : getHigh (*length - 1), speed = step;
    call.out[*length] = turns ? (rising ? 1 : -1) : value;
    for (int bar = *length; bar < call.count - 1; ++bar)
    {
        const double extreme = rising ? getHigh (bar) : getLow (bar);
        const bool first = bar == *length, holds = first || (rising ? value < low[bar] : value > high[bar]);
        if (holds)
        {
            if (! first && (rising ? extreme < high[bar + 1] : extreme > low[bar + 1]))
                speed = std::min (speed + step, limit);
            value += (extreme - value) * speed;
        }
        else
        {
            value = extreme;
            rising = ! rising;
            speed = step;
        }
        call.out[bar + 1] = turns ? (holds ? 0 : rising ? 1 : -1) : value;
    }
    return *length;
}

constexpr KernelRow rows[] {
    { "ZIG", Shape::SN, drawZigzag<false, false> },
    { "FLATZIG", Shape::SN, drawZigzag<false, true> },
    { "ZIGA", Shape::SN, drawZigzag<true, false> },
    { "FLATZIGA", Shape::SN, drawZigzag<true, true> },
    { "PEAK", Shape::SNN, findTurningPoint<false, true, false> },
    { "PEAKBARS", Shape::SNN, findTurningPoint<false, true, true> },
    { "TROUGH", Shape::SNN, findTurningPoint<false, false, false> },
    { "TROUGHBARS", Shape::SNN, findTurningPoint<false, false, true> },
    { "PEAKA", Shape::SNN, findTurningPoint<true, true, false> },
    { "PEAKBARSA", Shape::SNN, findTurningPoint<true, true, true> },
    { "TROUGHA", Shape::SNN, findTurningPoint<true, false, false> },
    { "TROUGHBARSA", Shape::SNN, findTurningPoint<true, false, true> },
    { "SAR", Shape::NNN, parabolic<false>, true },
    { "SARTURN", Shape::NNN, parabolic<true>, true },
};

}

std::span<const KernelRow> getTurningKernels() { return rows; }
