// Reversals of a price path: the zigzag, its peaks and troughs, and the parabolic stop.
#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <vector>

namespace {

struct TurningPoint
{
    int bar = 0;
    double value = 0;
    bool isPeak = false;
};

// Follows a series and notes its turning points: the highest and lowest values from which it went back by at least the threshold, which is in percent
// or absolute. If there is a second series, of highs, peaks are looked for there, and troughs in the first one.
class Zigzag
{
public:
    // The first argument has the series, and the fourth one may have the highs. The threshold is in percent unless it is absolute.
    Zigzag (const KernelCall& call, double thresholdToUse, bool isAbsolute)
        : lows (call.argument1.values), highs (call.argument4.values)
        , isThresholdAbsolute (isAbsolute), threshold (isAbsolute ? thresholdToUse : thresholdToUse / 100)
    {
        const int firstMove = findFirstMove (call.argument1.firstValid, call.barCount);
        hasMovedByThreshold = firstMove < call.barCount;
        for (int bar = firstMove + 1; bar < call.barCount; ++bar)
            follow (bar, lows[bar], getHigh (bar));
        points.push_back (latestExtreme);
    }

    // The last one is the extreme since the last turn. A path that never moved by the threshold has only that.
    const std::vector<TurningPoint>& getPoints() const { return points; }
    bool hasMoved() const { return hasMovedByThreshold; }

    // Where the zigzag line ends: after a peak at the last bar's low, after a trough at its high.
    double getEnd (int lastBar) const { return points.back().isPeak ? lows[lastBar] : getHigh (lastBar); }

private:
    // The high of a bar. Without a series of highs it is the same as the low. A high near 0 is moved away from it, because changes are divided by it.
    double getHigh (int bar) const
    {
        if (highs == nullptr)
            return lows[bar];
        const double value = highs[bar];
        return std::abs (value) < 0.001 ? std::copysign (0.001, value) : value;
    }

    // Whether a change from `base` reaches the threshold.
    bool isLargeEnough (double change, double base) const { return (isThresholdAbsolute ? change : change / base) >= threshold; }

    // The first bar at which the series has moved by the threshold from its first value; barCount if there is none. Until then it has no direction,
    // and we note both its highest and its lowest value. A bar can be wider than all before it on both sides: its low is looked at first.
    int findFirstMove (int first, int barCount)
    {
        const double origin = lows[first];
        double highest = origin, lowest = origin;
        latestExtreme = { .bar = first, .value = origin, .isPeak = true };       // counts as a peak as long as nothing moves
        for (int bar = first + 1; bar < barCount; ++bar)
        {
            const double low = lows[bar], high = getHigh (bar);
            if (low < lowest)
            {
                lowest = low;
                latestExtreme = { .bar = bar, .value = low, .isPeak = false };
                if (isLargeEnough (origin - low, origin))
                    return bar;
            }
            if (high > highest)
            {
                highest = high;
                latestExtreme = { .bar = bar, .value = high, .isPeak = true };
                if (isLargeEnough (high - origin, origin))
                    return bar;
            }
        }
        return barCount;
    }

    // Looks at the next bar: whether the series goes on to a new extreme, or has gone back from the latest one by the threshold, and so has turned.
    void follow (int bar, double low, double high)
    {
        const bool isRising = latestExtreme.isPeak;
        const double extreme = latestExtreme.value;
        if (isRising && high > extreme)
            latestExtreme = { .bar = bar, .value = high, .isPeak = true };
        else if (! isRising && low < extreme)
            latestExtreme = { .bar = bar, .value = low, .isPeak = false };
        else if (isRising && isLargeEnough (extreme - low, extreme))
            turn ({ .bar = bar, .value = low, .isPeak = false });
        else if (! isRising && isLargeEnough (high - extreme, extreme))
            turn ({ .bar = bar, .value = high, .isPeak = true });
    }

    void turn (const TurningPoint& newExtreme)
    {
        points.push_back (latestExtreme);
        latestExtreme = newExtreme;
    }

    const double *lows, *highs;
    bool isThresholdAbsolute, hasMovedByThreshold = false;
    double threshold;
    TurningPoint latestExtreme {};
    std::vector<TurningPoint> points;
};

// Writes the values of a straight line for all bars from its begin to its end.
void drawLine (double* out, int beginBar, double begin, int endBar, double end)
{
    for (int i = beginBar; i < endBar; ++i)
        out[i] = begin + (i - beginBar) * (end - begin) / (endBar - beginBar);
    out[endBar] = end;
}

// ZIG (X, N) and its relatives: straight lines from one turning point of X to the next, where X turns by N percent (isAbsolute: by N).
// isFlat: all peaks are drawn at 1 and all troughs at 0.
template <bool isAbsolute, bool isFlat> int drawZigzag (const KernelCall& call)
{
    const Zigzag zigzag (call, call.argument2.number, isAbsolute);
    const int first = call.argument1.firstValid, last = call.barCount - 1;
    auto points = zigzag.getPoints();
    points.push_back ({ last, zigzag.getEnd (last) });                   // the line goes on to the last bar

    TurningPoint from { first, call.argument1.values[first] };
    call.out[first] = from.value;                     // stays if there is only this bar
    for (const auto& to : points)
    {
        if (to.bar <= from.bar)
            continue;
        const bool isFalling = from.value > to.value;
        if (isFlat)
            drawLine (call.out, from.bar, isFalling ? 1 : 0, to.bar, isFalling ? 0 : 1);
        else
            drawLine (call.out, from.bar, from.value, to.bar, to.value);
        from = to;
    }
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
    const auto distance = static_cast<size_t> (*number) - 1;             // from the latest point back to the M-th
    if (points.size() <= distance)
        return noResult;
    for (size_t latest = distance; latest < points.size(); ++latest)
    {
        const auto& wanted = points[latest - distance];
        const int end = latest + 1 < points.size() ? points[latest + 1].bar : call.barCount;
        for (int bar = points[latest].bar; bar < end; ++bar)
            call.out[bar] = wantsAge ? bar - wanted.bar : wanted.value;
    }
    return points[distance].bar;
}

// The parabolic stop: a price below a rising market, or above a falling one, at which a trader gives up his position.
class ParabolicStop
{
public:
    // SAR (N, S, M): the length is N. The first argument also has the highs, and the second one the lows.
    ParabolicStop (const KernelCall& call, int lengthToUse)
        : highs (call.argument1.values), lows (call.argument2.values), length (lengthToUse)
        , step (call.argument2.number / 100), speedLimit (call.argument3.number / 100), speed (step)
        , isRising (highs[0] + lows[0] >= highs[1] + lows[1])            // the stop begins against the first move
        , price (isRising ? getLowest (length - 1) : getHighest (length - 1))
    {
    }

    // Moves the stop on to the next bar. True if prices of the bar before touched the stop: then it changes to the other side of the market.
    // Otherwise it becomes faster if the market goes on to a new extreme. The very first move looks at neither.
    bool moveTo (int bar)
    {
        const int previousBar = bar - 1;
        const bool isFirstMove = previousBar == length;
        const double extreme = isRising ? getHighest (previousBar) : getLowest (previousBar);
        const bool isUntouched = isRising ? price < lows[previousBar] : price > highs[previousBar];
        if (! isUntouched && ! isFirstMove)
        {
            price = extreme;
            isRising = ! isRising;
            speed = step;
            return true;
        }

        const bool isNewExtreme = isRising ? highs[bar] > extreme : lows[bar] < extreme;
        if (isNewExtreme && ! isFirstMove)
            speed = std::min (speed + step, speedLimit);
        price += (extreme - price) * speed;
        return false;
    }

    double getPrice() const { return price; }
    int getDirection() const { return isRising ? 1 : -1; }

private:
    double getHighest (int bar) const { return *std::max_element (highs + bar - length + 1, highs + bar + 1); }
    double getLowest (int bar) const { return *std::min_element (lows + bar - length + 1, lows + bar + 1); }

    const double *highs, *lows;
    int length;
    double step, speedLimit, speed;
    bool isRising;
    double price;
};

// SAR (N, S, M): the parabolic stop, which moves towards the extreme of the last N bars. Its speed begins with S percent and grows up to M percent.
// SARTURN (wantsTurns): 1 where the stop changes to below the market, -1 where it changes to above, else 0.
template <bool wantsTurns> int parabolic (const KernelCall& call)
{
    const int length = toLengthBetween (2, call.barCount - 1, call.argument1.number);
    const bool hasSpeed = call.argument2.number > smallestNonZero && call.argument3.number > smallestNonZero;
    if (length == impossibleLength || ! hasSpeed)
        return noResult;

    ParabolicStop stop (call, length);
    call.out[length] = wantsTurns ? stop.getDirection() : stop.getPrice();
    for (int bar = length + 1; bar < call.barCount; ++bar)
    {
        const bool hasTurned = stop.moveTo (bar);
        const int turn = hasTurned ? stop.getDirection() : 0;
        call.out[bar] = wantsTurns ? turn : stop.getPrice();
    }
    return length;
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
