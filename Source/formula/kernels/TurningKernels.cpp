// Reversals of a price path: the zigzag, its peaks and troughs, and the parabolic stop.
#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <vector>

namespace {

struct TurningPoint { int bar = 0; double value = 0; bool isPeak = false; };

// Follows a series and notes its turning points: the highest and lowest values from which it went back by at least the threshold, which is in percent
// or absolute. The series may have a low and a high for each bar. Then peaks are looked for among the highs, and troughs among the lows.
class Zigzag
{
public:
    // The first argument of the call has the lows, and the fourth the highs. If there is no fourth, the lows stand for both.
    Zigzag (const KernelCall& call, double thresholdToUse, bool isAbsolute)
        : lows (call.argument1.values), highs (call.argument4.values), firstBar (call.argument1.firstValid), lastBar (call.barCount - 1)
        , isThresholdAbsolute (isAbsolute), threshold (isAbsolute ? thresholdToUse : thresholdToUse / 100)
    {
        // On the way, these functions keep latestExtreme up to date, and add it to the points where the series turns.
        const int firstMove = followToFirstMove();
        hasMovedByThreshold = firstMove <= lastBar;
        for (int bar = firstMove + 1; bar <= lastBar; ++bar)
            follow (bar, lows[bar], getHigh (bar));
        points.push_back (latestExtreme);
    }

    // The last point is the highest or lowest value since the series turned for the last time. If the series never turned, this is the only point.
    const std::vector<TurningPoint>& getPoints() const { return points; }
    bool hasMoved() const { return hasMovedByThreshold; }

    // The points between which the zigzag line is straight: all turning points, and both ends of the series.
    std::vector<TurningPoint> getCorners() const
    {
        auto corners = points;
        if (corners.front().bar > firstBar)
            corners.insert (corners.begin(), { .bar = firstBar, .value = lows[firstBar] });
        const auto latest = corners.back();
        if (latest.bar < lastBar)
            corners.push_back ({ .bar = lastBar, .value = latest.isPeak ? lows[lastBar] : getHigh (lastBar) });
        return corners;
    }

private:
    // The high of a bar, or its low if there are no highs. A high is never 0, because changes are divided by it.
    double getHigh (int bar) const
    {
        if (highs == nullptr)
            return lows[bar];
        constexpr double smallestHigh = 0.001;
        return std::abs (highs[bar]) < smallestHigh ? std::copysign (smallestHigh, highs[bar]) : highs[bar];
    }

    // Whether a change from `base` reaches the threshold.
    bool isLargeEnough (double change, double base) const { return (isThresholdAbsolute ? change : change / base) >= threshold; }

    // Follows the series until it has moved by the threshold from its first value, up or down, and gives the bar at which it has. If it never does,
    // gives the bar behind the last. On the way, latestExtreme is set to each value that is higher or lower than all before it.
    int followToFirstMove()
    {
        const double origin = lows[firstBar];
        double highest = origin, lowest = origin;
        latestExtreme = { .bar = firstBar, .value = origin, .isPeak = true };
        for (int bar = firstBar + 1; bar <= lastBar; ++bar)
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
        return lastBar + 1;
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
    int firstBar, lastBar;
    bool isThresholdAbsolute, hasMovedByThreshold = false;
    double threshold;
    TurningPoint latestExtreme {};                    // the highest value since the series began to rise, or the lowest since it began to fall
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
    const int first = call.argument1.firstValid;
    call.out[first] = call.argument1.values[first];   // a series with a single bar has no line
    const auto corners = Zigzag (call, call.argument2.number, isAbsolute).getCorners();
    for (size_t i = 1; i < corners.size(); ++i)
    {
        const TurningPoint &from = corners[i - 1], &to = corners[i];
        const bool isFalling = from.value > to.value;
        if (isFlat)
            drawLine (call.out, from.bar, isFalling ? 1 : 0, to.bar, isFalling ? 0 : 1);
        else
            drawLine (call.out, from.bar, from.value, to.bar, to.value);
    }
    return first;
}

// All peaks of a series (or its troughs), the oldest first. None if the series never moves by the threshold, the second argument of the call.
std::vector<TurningPoint> listTurningPoints (const KernelCall& call, bool isAbsolute, bool wantsPeaks)
{
    const Zigzag zigzag (call, call.argument2.number, isAbsolute);
    if (! zigzag.hasMoved())
        return {};
    auto points = zigzag.getPoints();
    std::erase_if (points, [wantsPeaks] (auto& point) { return point.isPeak != wantsPeaks; });
    return points;
}

// PEAK (X, N, M) and its relatives: at each bar the value of the M-th latest peak, a value from which X then fell by N percent (isAbsolute: by N).
// wantsPeaks: else troughs. wantsAge: not the value, but how many bars ago the peak was. Returns the first bar that has a result.
template <bool isAbsolute, bool wantsPeaks, bool wantsAge> int findTurningPoint (const KernelCall& call)
{
    const bool hasThreshold = call.argument2.number > smallestNonZero;
    const auto number = toCount (call.argument3.number);
    if (! hasThreshold || ! number || *number < 1)
        return noResult;

    const auto points = listTurningPoints (call, isAbsolute, wantsPeaks);
    const auto laterPoints = static_cast<size_t> (*number - 1);          // so many points come after the M-th latest
    if (points.size() <= laterPoints)
        return noResult;

    // From one point up to the next, the results refer to the same point.
    for (size_t latest = laterPoints; latest < points.size(); ++latest)
    {
        const auto& wanted = points[latest - laterPoints];
        const bool isLastPoint = latest == points.size() - 1;
        const int end = isLastPoint ? call.barCount : points[latest + 1].bar;
        for (int bar = points[latest].bar; bar < end; ++bar)
            call.out[bar] = wantsAge ? bar - wanted.bar : wanted.value;
    }
    return points[laterPoints].bar;
}

// The parabolic stop: a price below a rising market, or above a falling one, at which a trader gives up his position.
class ParabolicStop
{
public:
    // SAR (N, S, M): the length is N. The first argument also has the highs, and the second one the lows.
    ParabolicStop (const KernelCall& call, int lengthToUse)
        : highs (call.argument1.values), lows (call.argument2.values), length (lengthToUse)
        , step (call.argument2.number / 100), speedLimit (call.argument3.number / 100), speed (step)
        , isBelowMarket (highs[0] + lows[0] >= highs[1] + lows[1])       // if the market begins with a fall
        , price (isBelowMarket ? getLowest (length - 1) : getHighest (length - 1)), turn (getSide())
    {}

    // Moves the stop from the bar before to this bar. It comes nearer to the market, and faster after each new high or low. But if the market has
    // touched it, it changes to the market's other side. The first move always brings it nearer, and at the first speed.
    void moveTo (int bar)
    {
        turn = 0;
        const int previousBar = bar - 1;
        const double extreme = isBelowMarket ? getHighest (previousBar) : getLowest (previousBar);
        const bool isFirstMove = previousBar == length;
        if (! isFirstMove && ! isUntouchedAt (previousBar))
            return changeSide (extreme);

        const bool isNewExtreme = isBelowMarket ? highs[bar] > extreme : lows[bar] < extreme;
        if (! isFirstMove && isNewExtreme)
            speed = std::min (speed + step, speedLimit);
        price += (extreme - price) * speed;
    }

    double getPrice() const { return price; }
    int getTurn() const { return turn; }              // 1: begins to lie below the market at this bar, -1: above it, 0: neither

private:
    int getSide() const { return isBelowMarket ? 1 : -1; }
    bool isUntouchedAt (int bar) const { return isBelowMarket ? lows[bar] > price : highs[bar] < price; }

    // The stop begins anew on the market's other side, at the highest or lowest price that the market has just reached.
    void changeSide (double newPrice)
    {
        price = newPrice;
        isBelowMarket = ! isBelowMarket;
        speed = step;
        turn = getSide();
    }

    // Of the last N bars up to this one.
    double getHighest (int bar) const { return *std::max_element (highs + bar - length + 1, highs + bar + 1); }
    double getLowest (int bar) const { return *std::min_element (lows + bar - length + 1, lows + bar + 1); }

    const double *highs, *lows;
    int length;
    double step, speedLimit, speed;
    bool isBelowMarket;
    double price;
    int turn;
};

// SAR (N, S, M): the parabolic stop, which moves towards the highest or lowest price of the last N bars. Its speed begins with S percent and grows up
// to M percent. SARTURN (wantsTurns): 1 where the stop begins to lie below the market, -1 where it begins to lie above, else 0.
template <bool wantsTurns> int parabolic (const KernelCall& call)
{
    const int length = toLengthBetween (2, call.barCount - 1, call.argument1.number);
    const bool hasSpeed = call.argument2.number > smallestNonZero && call.argument3.number > smallestNonZero;
    if (length == impossibleLength || ! hasSpeed)
        return noResult;

    ParabolicStop stop (call, length);
    const int firstResult = length;                   // the stop begins after the first N bars
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        if (bar > firstResult)
            stop.moveTo (bar);
        call.out[bar] = wantsTurns ? stop.getTurn() : stop.getPrice();
    }
    return firstResult;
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
