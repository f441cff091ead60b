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
    // Finds all turning points. The threshold is a difference of prices if it is absolute, and else in percent.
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
            corners.insert (corners.begin(), getStart());
        if (points.back().bar < lastBar)
            corners.push_back (getEnd());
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
    TurningPoint getStart() const { return troughAt (firstBar); }
    TurningPoint getEnd() const { return points.back().isPeak ? troughAt (lastBar) : peakAt (lastBar); }

    // Looks whether the price turns at this bar, or goes on to a new peak or trough.
    void addBar (int bar)
    {
        if (! hasMovedByThreshold)
            findFirstMove (bar);
        else if (latestExtreme.isPeak)
            continueRise (bar);
        else
            continueFall (bar);
    }

    // Looks whether the price has fallen or risen by the threshold since the first bar.
    void findFirstMove (int bar)
    {
        if (lows[bar] < lowest)
        {
            latestExtreme = troughAt (bar);
            lowest = latestExtreme.value;
            hasMovedByThreshold = hasFallen (getStart().value, lowest);
        }
        if (! hasMovedByThreshold && getHigh (bar) > highest)
        {
            latestExtreme = peakAt (bar);
            highest = latestExtreme.value;
            hasMovedByThreshold = hasRisen (getStart().value, highest);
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

// PEAK (X, T, N) and similar functions: at each bar, the value of the Nth latest peak (or trough), or how many bars ago it was.
template <bool isAbsolute, bool wantsPeaks, bool wantsAge> int findTurningPoint (const KernelCall& call)
{
    const double threshold = call.argument2.number;
    const int n = toCount (call.argument3.number).value_or (0);
    if (! isPositive (threshold) || n == 0)
        return noResult;
    const auto points = Zigzag (call, threshold, isAbsolute).getPoints (wantsPeaks);
    if (std::ssize (points) < n)
        return noResult;
    auto wanted = points.begin();
    const int firstResult = wanted[n - 1].bar;
    for (int bar = firstResult; bar < call.barCount; ++bar)
    {
        const auto next = wanted + n;
        if (next != points.end() && next->bar == bar)
            ++wanted;
        call.out[bar] = wantsAge ? bar - wanted->bar : wanted->value;
    }
    return firstResult;
}

// The parabolic stop: a price that follows the market price more and more closely, until the market touches it.
class ParabolicStop
{
public:
    // Puts the stop on the side to which the market price moves at first: below it if it falls, and else above it.
    ParabolicStop (const KernelCall& call, int lengthToUse)
        : highs (call.argument1.values), lows (call.argument2.values), length (lengthToUse)
        , firstSpeed (call.argument2.number / 100), highestSpeed (call.argument3.number / 100)
    {
        const bool isFalling = highs[0] + lows[0] >= highs[1] + lows[1];
        start (isFalling, length - 1);
    }

    // Moves the stop to the next bar: to the other side of the market price if that has touched the stop, and else nearer to the market price.
    void moveTo (int bar)
    {
        if (isTouchedBefore (bar))
            return start (! isBelowMarket, bar - 1);
        const double target = isBelowMarket ? getHighest (bar - 1) : getLowest (bar - 1);
        if (hasMarketPassed (target, bar))
            speed = std::min (speed + firstSpeed, highestSpeed);
        price += (target - price) * speed;
        sideChange = 0;
    }

    double getPrice() const { return price; }
    int getSideChange() const { return sideChange; }  // 1: begins to lie below the market at this bar, -1: above it, 0: neither

private:
    bool isFirstMove (int bar) const { return bar == length + 1; }
    bool isTouchedBefore (int bar) const { return ! isFirstMove (bar) && ! (isBelowMarket ? lows[bar - 1] > price : highs[bar - 1] < price); }
    bool hasMarketPassed (double target, int bar) const { return ! isFirstMove (bar) && (isBelowMarket ? highs[bar] > target : lows[bar] < target); }

    // Puts the stop below the market, at the lowest price of the last bars, or above it, at the highest.
    void start (bool belowMarket, int lastBar)
    {
        isBelowMarket = belowMarket;
        price = belowMarket ? getLowest (lastBar) : getHighest (lastBar);
        speed = firstSpeed;
        sideChange = belowMarket ? 1 : -1;
    }

    // Of the last N bars up to this one.
    double getHighest (int bar) const { return *std::max_element (highs + bar - length + 1, highs + bar + 1); }
    double getLowest (int bar) const { return *std::min_element (lows + bar - length + 1, lows + bar + 1); }

    const double *highs, *lows;
    int length;
    double firstSpeed, highestSpeed, speed = 0, price = 0;
    bool isBelowMarket = false;
    int sideChange = 0;
};

template <bool wantsSideChange> double getResult (const ParabolicStop& stop) { return wantsSideChange ? stop.getSideChange() : stop.getPrice(); }

// Writes at each bar the price of the parabolic stop, or whether the stop changes to the other side of the market price there.
template <bool wantsSideChange> int parabolic (const KernelCall& call)
{
    const int length = toLengthBetween (2, call.barCount - 1, call.argument1.number);
    const double firstSpeed = call.argument2.number, highestSpeed = call.argument3.number;
    if (length == impossibleLength || ! isPositive (firstSpeed) || ! isPositive (highestSpeed))
        return noResult;
    ParabolicStop stop (call, length);
    call.out[length] = getResult<wantsSideChange> (stop);
    for (int bar = length + 1; bar < call.barCount; ++bar)
    {
        stop.moveTo (bar);
        call.out[bar] = getResult<wantsSideChange> (stop);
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
