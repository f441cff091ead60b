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

// Follows a series and notes its turning points: the highest and lowest values from which it went back by at least the threshold, which is in percent
// or absolute. If there is a second series, of highs, peaks are looked for there, and troughs among the values.
class Zigzag
{
public:
    Zigzag (const KernelCall& call, double thresholdToUse, bool isAbsolute)
        : values (call.argument1.values)
        , highs (call.argument4.values)
        , isThresholdAbsolute (isAbsolute)
        , threshold (isThresholdAbsolute ? thresholdToUse : thresholdToUse / 100)
    {
        const int first = call.argument1.firstValid;
        const double origin = values[first];
        highest = lowest = origin;
        latestExtreme = { first, origin, true };
        for (int i = first + 1; i < call.barCount; ++i)
        {
            const double low = values[i], high = getHigh (i);
            if (direction == Direction::unknown)
                findFirstMove (i, low, high, origin);
            else if (direction == Direction::falling && low < lowest)
                setExtreme (i, low, false);
            else if (direction == Direction::rising && high > highest)
                setExtreme (i, high, true);
            else if (direction == Direction::rising && isLargeEnough (highest - low, highest))
                turn (Direction::falling, i, low);
            else if (direction == Direction::falling && isLargeEnough (high - lowest, lowest))
                turn (Direction::rising, i, high);
        }
        points.push_back (latestExtreme);
    }

    // The last one is the extreme since the last turn. A path that never moved by the threshold has only that.
    const std::vector<TurningPoint>& getPoints() const { return points; }
    bool hasMoved() const { return direction != Direction::unknown; }

    // Where the zigzag line ends: after a peak at the last bar's value, after a trough at its high.
    double getEnd (int lastBar) const { return points.back().isPeak ? values[lastBar] : getHigh (lastBar); }

private:
    enum class Direction { unknown, rising, falling };

    // The high of a bar, or its value if there is no series of highs. A high near 0 is moved away from it, because changes are divided by it.
    double getHigh (int bar) const
    {
        if (highs == nullptr)
            return values[bar];
        const double value = highs[bar];
        return std::abs (value) < 0.001 ? std::copysign (0.001, value) : value;
    }

    // Whether a change from `base` reaches the threshold.
    bool isLargeEnough (double change, double base) const { return (isThresholdAbsolute ? change : change / base) >= threshold; }

    // Until the series has moved by the threshold from its first value, the origin, we don't know whether it rises or falls.
    // A bar can be wider than all before it on both sides. Its low is looked at first.
    void findFirstMove (int bar, double low, double high, double origin)
    {
        if (low < lowest)
        {
            setExtreme (bar, low, false);
            if (isLargeEnough (origin - low, origin))
                direction = Direction::falling;
        }
        if (direction == Direction::unknown && high > highest)
        {
            setExtreme (bar, high, true);
            if (isLargeEnough (high - origin, origin))
                direction = Direction::rising;
        }
    }

    void setExtreme (int bar, double value, bool isPeak)
    {
        (isPeak ? highest : lowest) = value;
        latestExtreme = { bar, value, isPeak };
    }

    // The latest extreme was a turning point: from there the series goes the other way.
    void turn (Direction newDirection, int bar, double value)
    {
        points.push_back (latestExtreme);
        direction = newDirection;
        setExtreme (bar, value, newDirection == Direction::rising);
    }

    const double *values, *highs;
    bool isThresholdAbsolute;
    double threshold;
    Direction direction = Direction::unknown;
    double highest = 0, lowest = 0;                   // since the last turn in that direction
    TurningPoint latestExtreme {};
    std::vector<TurningPoint> points;
};

// ZIG (X, N) and its relatives: straight lines from one turning point of X to the next, where X turns by N percent (isAbsolute: by N).
// isFlat: all peaks are drawn at 1 and all troughs at 0.
template <bool isAbsolute, bool isFlat> int drawZigzag (const KernelCall& call)
{
    const Zigzag zigzag (call, call.argument2.number, isAbsolute);
    const int first = call.argument1.firstValid, last = call.barCount - 1;
    TurningPoint from { first, call.argument1.values[first], false };
    call.out[first] = from.value;

    const auto drawTo = [&] (const TurningPoint& to)
    {
        if (to.bar <= from.bar)
            return;
        const bool isFalling = from.value > to.value;
        const double begin = isFlat ? (isFalling ? 1 : 0) : from.value, end = isFlat ? 1 - begin : to.value;
        for (int i = from.bar; i < to.bar; ++i)
            call.out[i] = begin + (i - from.bar) * (end - begin) / (to.bar - from.bar);
        call.out[to.bar] = end;
        from = to;
    };
    for (const auto& point : zigzag.getPoints())
        drawTo (point);
    drawTo ({ last, zigzag.getEnd (last), false });
    return first;
}

// PEAK (X, N, M) and its relatives: the value of the M-th peak back from every bar, where X turns by N percent (isAbsolute: by N).
// wantsPeaks: else troughs. wantsAge: how many bars ago the point was, in the place of its value.
template <bool isAbsolute, bool wantsPeaks, bool wantsAge> int findTurningPoint (const KernelCall& call)
{
    const auto number = toCount (call.argument3.number);
    if (! (call.argument2.number > smallestNonZero) || ! number || *number < 1)
        return noResult;
    const Zigzag zigzag (call, call.argument2.number, isAbsolute);
    if (! zigzag.hasMoved())
        return noResult;
    auto points = zigzag.getPoints();
    std::erase_if (points, [] (auto& point) { return point.isPeak != wantsPeaks; });

    // From the newest-th point up to the next, the point that we look for stands `distance` places before it.
    const auto distance = static_cast<size_t> (*number) - 1;
    if (points.size() <= distance)
        return noResult;
    for (size_t newest = distance; newest < points.size(); ++newest)
    {
        const auto& wanted = points[newest - distance];
        const int end = newest + 1 < points.size() ? points[newest + 1].bar : call.barCount;
        for (int bar = points[newest].bar; bar < end; ++bar)
            call.out[bar] = wantsAge ? bar - wanted.bar : wanted.value;
    }
    return points[distance].bar;
}

// SAR (N, S, M), the parabolic stop: a price below a rising market, or above a falling one, at which a trader gives up his position.
// At each bar it moves towards the extreme of the last N bars by a part of the distance, the speed. The speed begins with S percent and grows by S
// percent, up to M, when the market goes on to a new extreme. Where prices touch the stop, it changes to the other side.
// SARTURN (wantsTurns): 1 where it turns upwards, -1 where it turns downwards, else 0.
// The first argument has the highs and N, the second one the lows and S.
template <bool wantsTurns> int parabolic (const KernelCall& call)
{
    const double *high = call.argument1.values, *low = call.argument2.values;
    const auto length = toCount (call.argument1.number);
    const double step = call.argument2.number / 100, speedLimit = call.argument3.number / 100;
    if (! length || *length <= 1 || *length >= call.barCount
        || ! (call.argument2.number > smallestNonZero) || ! (call.argument3.number > smallestNonZero))
        return noResult;

    const auto getHighest = [&] (int bar) { return *std::max_element (high + bar - *length + 1, high + bar + 1); };
    const auto getLowest = [&] (int bar) { return *std::min_element (low + bar - *length + 1, low + bar + 1); };
    bool isRising = high[0] + low[0] >= high[1] + low[1];                // begins against the first move
    const auto getTurn = [&] { return isRising ? 1 : -1; };
    double stop = isRising ? getLowest (*length - 1) : getHighest (*length - 1), speed = step;
    call.out[*length] = wantsTurns ? getTurn() : stop;
    for (int bar = *length; bar < call.barCount - 1; ++bar)
    {
        const double extreme = isRising ? getHighest (bar) : getLowest (bar);
        const bool isFirst = bar == *length;
        const bool isUntouched = isFirst || (isRising ? stop < low[bar] : stop > high[bar]);
        if (isUntouched)
        {
            const bool isExtremeNext = isRising ? extreme < high[bar + 1] : extreme > low[bar + 1];
            if (isExtremeNext && ! isFirst)
                speed = std::min (speed + step, speedLimit);
            stop += (extreme - stop) * speed;
        }
        else
        {
            stop = extreme;
            isRising = ! isRising;
            speed = step;
        }
        const int turn = isUntouched ? 0 : getTurn();
        call.out[bar + 1] = wantsTurns ? turn : stop;
    }
    return *length;
}

constexpr KernelRow rows[] {
    { "ZIG", Shape::seriesAndNumber, drawZigzag<false, false> },
    { "FLATZIG", Shape::seriesAndNumber, drawZigzag<false, true> },
    { "ZIGA", Shape::seriesAndNumber, drawZigzag<true, false> },
    { "FLATZIGA", Shape::seriesAndNumber, drawZigzag<true, true> },
    { "PEAK", Shape::seriesAndTwoNumbers, findTurningPoint<false, true, false> },
    { "PEAKBARS", Shape::seriesAndTwoNumbers, findTurningPoint<false, true, true> },
    { "TROUGH", Shape::seriesAndTwoNumbers, findTurningPoint<false, false, false> },
    { "TROUGHBARS", Shape::seriesAndTwoNumbers, findTurningPoint<false, false, true> },
    { "PEAKA", Shape::seriesAndTwoNumbers, findTurningPoint<true, true, false> },
    { "PEAKBARSA", Shape::seriesAndTwoNumbers, findTurningPoint<true, true, true> },
    { "TROUGHA", Shape::seriesAndTwoNumbers, findTurningPoint<true, false, false> },
    { "TROUGHBARSA", Shape::seriesAndTwoNumbers, findTurningPoint<true, false, true> },
    { "SAR", Shape::threeNumbers, parabolic<false>, true },
    { "SARTURN", Shape::threeNumbers, parabolic<true>, true },
};

}

std::span<const KernelRow> getTurningKernels() { return rows; }
