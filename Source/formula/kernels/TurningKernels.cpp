// Reversals of a price path: the zigzag, its peaks and troughs, and the parabolic stop.
#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <vector>

namespace {

struct TurningPoint { int bar = 0; double value = 0; bool isPeak = false; };

// Finds the peaks and troughs of a price path, leaving out moves that are smaller than a threshold.
class Zigzag
{
public:
    Zigzag (const KernelCall& call, double thresholdToUse, bool isAbsolute)
        : lows (call.argument1.values), highs (call.argument4.values), firstBar (call.argument1.firstValid), lastBar (call.barCount - 1)
        , isThresholdAbsolute (isAbsolute), threshold (isAbsolute ? thresholdToUse : thresholdToUse / 100)
    {
        for (int bar = firstBar + 1; bar <= lastBar; ++bar)
            addBar (bar);
        points.push_back (latestExtreme);
    }

    // All peaks or all troughs, the oldest first. None if the series never moves by the threshold.
    std::vector<TurningPoint> getPoints (bool wantsPeaks) const
    {
        if (! hasMovedByThreshold)
            return {};
        auto wanted = points;
        std::erase_if (wanted, [wantsPeaks] (auto& point) { return point.isPeak != wantsPeaks; });
        return wanted;
    }

    // The points that the zigzag line connects: all turning points, and both ends of the series.
    std::vector<TurningPoint> getCorners() const
    {
        auto corners = points;
        if (points.front().bar > firstBar)
            corners.insert (corners.begin(), troughAt (firstBar));
        if (points.back().bar < lastBar)
            corners.push_back (points.back().isPeak ? troughAt (lastBar) : peakAt (lastBar));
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
    bool hasFallen (double from, double to) const { return isLargeEnough (from - to, from); }
    bool hasRisen (double from, double to) const { return isLargeEnough (to - from, from); }

    TurningPoint peakAt (int bar) const { return { .bar = bar, .value = getHigh (bar), .isPeak = true }; }
    TurningPoint troughAt (int bar) const { return { .bar = bar, .value = lows[bar], .isPeak = false }; }

    // Looks whether the price turns at this bar, or goes on to a new peak or trough.
    void addBar (int bar)
    {
        if (! hasMovedByThreshold)
            findFirstMove (bar, lows[bar], getHigh (bar));
        else if (latestExtreme.isPeak)
            continueRise (bar);
        else
            continueFall (bar);
    }

    // Looks whether the price has fallen or risen by the threshold since the first bar.
    void findFirstMove (int bar, double low, double high)
    {
        const double firstPrice = lows[firstBar];
        if (low < lowest)
        {
            lowest = low;
            latestExtreme = troughAt (bar);
            hasMovedByThreshold = hasFallen (firstPrice, low);
        }
        if (high > highest && ! hasMovedByThreshold)
        {
            highest = high;
            latestExtreme = peakAt (bar);
            hasMovedByThreshold = hasRisen (firstPrice, high);
        }
    }

    // While the price rises: looks whether it is higher than ever in this rise, or has begun to fall.
    void continueRise (int bar)
    {
        const double highestOfRise = latestExtreme.value;
        if (getHigh (bar) > highestOfRise)
            latestExtreme = peakAt (bar);
        else if (hasFallen (highestOfRise, lows[bar]))
            turnTowards (troughAt (bar));
    }

    // While the price falls: looks whether it is lower than ever in this fall, or has begun to rise.
    void continueFall (int bar)
    {
        const double lowestOfFall = latestExtreme.value;
        if (lows[bar] < lowestOfFall)
            latestExtreme = troughAt (bar);
        else if (hasRisen (lowestOfFall, getHigh (bar)))
            turnTowards (peakAt (bar));
    }

    void turnTowards (const TurningPoint& newExtreme)
    {
        points.push_back (latestExtreme);
        latestExtreme = newExtreme;
    }

    const double *lows, *highs;
    int firstBar, lastBar;
    bool isThresholdAbsolute, hasMovedByThreshold = false;
    double threshold, lowest = lows[firstBar], highest = lowest;
    TurningPoint latestExtreme { .bar = firstBar, .value = highest, .isPeak = true };       // of the present rise or fall
    std::vector<TurningPoint> points;
};

// Writes the values of a straight line for all bars from its begin to its end.
void drawLine (double* out, int beginBar, double begin, int endBar, double end)
{
    for (int i = beginBar; i < endBar; ++i)
        out[i] = begin + (i - beginBar) * (end - begin) / (endBar - beginBar);
    out[endBar] = end;
}

// Draws straight lines from one turning point of a series to the next. isFlat: all peaks are drawn at 1 and all troughs at 0.
template <bool isAbsolute, bool isFlat> int drawZigzag (const KernelCall& call)
{
    const auto corners = Zigzag (call, call.argument2.number, isAbsolute).getCorners();
    const TurningPoint& first = corners.front();
    call.out[first.bar] = first.value;
    for (size_t i = 1; i < corners.size(); ++i)
    {
        const TurningPoint &from = corners[i - 1], &to = corners[i];
        if (! isFlat)
            drawLine (call.out, from.bar, from.value, to.bar, to.value);
        else if (from.value > to.value)
            drawLine (call.out, from.bar, 1, to.bar, 0);
        else
            drawLine (call.out, from.bar, 0, to.bar, 1);
    }
    return first.bar;
}

bool isPositive (double number) { return number > smallestNonZero; }

// Tells at each bar about the latest peak (or trough), or about an earlier one: its value, or how many bars ago it was.
template <bool isAbsolute, bool wantsPeaks, bool wantsAge> int findTurningPoint (const KernelCall& call)
{
    const double threshold = call.argument2.number;
    const auto wantedNumber = static_cast<size_t> (toCount (call.argument3.number).value_or (0));
    if (! isPositive (threshold) || wantedNumber == 0)
        return noResult;
    const auto points = Zigzag (call, threshold, isAbsolute).getPoints (wantsPeaks);
    if (points.size() < wantedNumber)
        return noResult;
    size_t pointsSoFar = wantedNumber;
    const int firstResult = points[pointsSoFar - 1].bar;
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        if (pointsSoFar < points.size() && points[pointsSoFar].bar == bar)
            ++pointsSoFar;
        const TurningPoint& wanted = points[pointsSoFar - wantedNumber];
        call.out[bar] = wantsAge ? bar - wanted.bar : wanted.value;
    }
    return firstResult;
}

// The parabolic stop: a price that follows the market price more and more closely, until the market touches it.
class ParabolicStop
{
public:
    // Puts the stop below the market price if that price falls from the first bar to the second, and else above it.
    ParabolicStop (const KernelCall& call, int lengthToUse)
        : highs (call.argument1.values), lows (call.argument2.values), length (lengthToUse)
        , step (call.argument2.number / 100), speedLimit (call.argument3.number / 100)
    {
        const bool isFalling = highs[0] + lows[0] >= highs[1] + lows[1];
        start (isFalling, length - 1);
    }

    // Moves the stop to the next bar: nearer to the market price, or to its other side if the market has touched the stop.
    void moveTo (int bar)
    {
        turn = 0;
        const bool hasMovedBefore = bar > length + 1;
        if (hasMovedBefore && isTouchedAt (bar - 1))
            return start (! isBelowMarket, bar - 1);
        const double target = isBelowMarket ? getHighest (bar - 1) : getLowest (bar - 1);
        if (hasMovedBefore && hasMarketPassed (target, bar))
            speed = std::min (speed + step, speedLimit);
        approach (target);
    }

    double getPrice() const { return price; }
    int getTurn() const { return turn; }              // 1: begins to lie below the market at this bar, -1: above it, 0: neither

private:
    bool isTouchedAt (int bar) const { return ! (isBelowMarket ? lows[bar] > price : highs[bar] < price); }
    bool hasMarketPassed (double target, int bar) const { return isBelowMarket ? highs[bar] > target : lows[bar] < target; }
    void approach (double target) { price += (target - price) * speed; }

    // Puts the stop at the lowest market price of the last bars, or at the highest. From there it approaches the market slowly at first.
    void start (bool belowMarket, int lastBar)
    {
        isBelowMarket = belowMarket;
        price = belowMarket ? getLowest (lastBar) : getHighest (lastBar);
        speed = step;
        turn = belowMarket ? 1 : -1;
    }

    // Of the last N bars up to this one.
    double getHighest (int bar) const { return *std::max_element (highs + bar - length + 1, highs + bar + 1); }
    double getLowest (int bar) const { return *std::min_element (lows + bar - length + 1, lows + bar + 1); }

    const double *highs, *lows;
    int length;
    double step, speedLimit, speed = 0, price = 0;
    bool isBelowMarket = false;
    int turn = 0;
};

// Writes at each bar a price that follows the market price (the parabolic stop), or whether it changes to the other side of the market price there.
template <bool wantsTurns> int parabolic (const KernelCall& call)
{
    const int length = toLengthBetween (2, call.barCount - 1, call.argument1.number);
    const double firstSpeed = call.argument2.number, highestSpeed = call.argument3.number;
    if (length == impossibleLength || ! isPositive (firstSpeed) || ! isPositive (highestSpeed))
        return noResult;
    ParabolicStop stop (call, length);
    const int firstResult = length;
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
