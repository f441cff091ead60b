// Reversals of a price path: the zigzag, its peaks and troughs, and the parabolic stop.
#include "formula/kernels/Kernels.h"

#include <algorithm>
#include <vector>

namespace {

struct TurningPoint { int bar = 0; double value = 0; bool isPeak = false; };

// Finds the peaks and troughs of a price, leaving out moves that are smaller than a threshold.
template <bool isThresholdInPercent> class Zigzag
{
public:
    // Finds all peaks and troughs. The first argument of the call has the lows of the price, and the fourth has the highs.
    Zigzag (const KernelCall& call, double thresholdToUse)
        : lows (call.argument1.values), highs (call.argument4.values), firstBar (call.argument1.firstValid), lastBar (call.barCount - 1)
        , threshold (isThresholdInPercent ? thresholdToUse / 100 : thresholdToUse)
    {
        for (int bar = firstBar + 1; bar <= lastBar; ++bar)
            addBar (bar);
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
    // The highest price at a bar of the chart, such as a day. A series with a single price for each bar has no `highs`,
    // and its prices are taken as they are.
    double getHigh (int bar) const { return highs != nullptr ? keepAwayFromZero (highs[bar]) : lows[bar]; }

    // Moves a price near 0 to 0.001 or -0.001, so that falls can be computed in percent of the price.
    static double keepAwayFromZero (double price)
    {
        constexpr double smallestPrice = 0.001;
        return std::abs (price) < smallestPrice ? std::copysign (smallestPrice, price) : price;
    }

    bool reachesThreshold (double change, double base) const { return (isThresholdInPercent ? change / base : change) >= threshold; }
    bool hasFallen (double from, double to) const { return reachesThreshold (from - to, from); }
    bool hasRisen (double from, double to) const { return reachesThreshold (to - from, from); }

    TurningPoint peakAt (int bar) const { return { .bar = bar, .value = getHigh (bar), .isPeak = true }; }
    TurningPoint troughAt (int bar) const { return { .bar = bar, .value = lows[bar], .isPeak = false }; }
    TurningPoint getStart() const { return troughAt (firstBar); }
    TurningPoint getEnd() const { return points.back().isPeak ? troughAt (lastBar) : peakAt (lastBar); }

    // Looks whether the price turns at this bar, or goes on to a new peak or trough.
    void addBar (int bar)
    {
        if (! hasMovedByThreshold)
            updateFirstTurningPoint (bar);
        else if (points.back().isPeak)                // the price still counts as rising: a higher one moves this peak
            continueRise (bar);
        else
            continueFall (bar);
    }

    // Until the price has moved far enough from where it began, each new low or high becomes the first turning point.
    void updateFirstTurningPoint (int bar)
    {
        if (lows[bar] < lowest)
            beginWithTrough (bar);
        if (! hasMovedByThreshold && getHigh (bar) > highest)
            beginWithPeak (bar);
    }

    // Makes the lowest price so far the first turning point.
    void beginWithTrough (int bar)
    {
        lowest = lows[bar];
        points.front() = troughAt (bar);
        hasMovedByThreshold = hasFallen (/*from*/ lows[firstBar], /*to*/ lowest);
    }

    // Makes the highest price so far the first turning point.
    void beginWithPeak (int bar)
    {
        highest = getHigh (bar);
        points.front() = peakAt (bar);
        hasMovedByThreshold = hasRisen (/*from*/ lows[firstBar], /*to*/ highest);
    }

    // While the price rises: moves the latest peak to this bar if the price is higher here, or adds a trough if the price has fallen far enough.
    void continueRise (int bar)
    {
        const double peak = points.back().value;
        if (getHigh (bar) > peak)
            points.back() = peakAt (bar);
        else if (hasFallen (peak, lows[bar]))
            points.push_back (troughAt (bar));
    }

    // While the price falls: moves the latest trough to this bar if the price is lower here, or adds a peak if the price has risen far enough.
    void continueFall (int bar)
    {
        const double trough = points.back().value;
        if (lows[bar] < trough)
            points.back() = troughAt (bar);
        else if (hasRisen (trough, getHigh (bar)))
            points.push_back (peakAt (bar));
    }

    const double *lows, *highs;
    int firstBar, lastBar;
    bool hasMovedByThreshold = false;
    double threshold, lowest = lows[firstBar], highest = lowest;
    std::vector<TurningPoint> points { TurningPoint { .bar = firstBar, .value = highest, .isPeak = true } };
};

// Draws a straight line between two points, as one value for each bar.
void drawLine (double* out, TurningPoint from, TurningPoint to)
{
    for (int bar = from.bar; bar < to.bar; ++bar)
        out[bar] = from.value + (bar - from.bar) * (to.value - from.value) / (to.bar - from.bar);
    out[to.bar] = to.value;
}

// Draws a line from 1 down to 0 if the price falls between two points, and else from 0 up to 1.
void drawLineBetween0And1 (double* out, TurningPoint from, TurningPoint to)
{
    const bool isFalling = from.value > to.value;
    from.value = isFalling ? 1 : 0;
    to.value = isFalling ? 0 : 1;
    drawLine (out, from, to);
}

// ZIG (X, T) and similar functions: a line from each corner of the zigzag to the next. Moves of the price X that are smaller than T are left out.
template <bool isThresholdInPercent, auto draw> FirstResultBar drawZigzag (const KernelCall& call)
{
    const double threshold = call.argument2.number;
    const auto corners = Zigzag<isThresholdInPercent> (call, threshold).getCorners();
    const TurningPoint& start = corners.front();
    call.out[start.bar] = start.value;
    for (size_t i = 1; i < corners.size(); ++i)
        draw (call.out, corners[i - 1], corners[i]);
    return start.bar;
}

// The points are peaks of a price, or its troughs, the oldest first. At each bar of the chart, such as each
// day, this writes the price at the Nth latest of them, as seen from that bar, or how many bars ago it was.
template <bool wantsBarsAgo> FirstResultBar writeNthLatest (size_t n, const std::vector<TurningPoint>& points, double* out, int barCount)
{
    if (points.size() < n)
        return noResult;

    // The first bar with a result is that of the Nth point. Before this bar, there are n - 1 points.
    size_t pointsSoFar = n - 1;
    const int firstResult = points[n - 1].bar;
    for (int bar = firstResult; bar < barCount; ++bar)
    {
        const bool hasNewPoint = pointsSoFar < points.size() && points[pointsSoFar].bar == bar;
        if (hasNewPoint)
            ++pointsSoFar;

        // Of 5 points so far, the latest is points[4], and the 2nd latest points[3], which is points[5 - 2].
        const TurningPoint& nthLatest = points[pointsSoFar - n];
        out[bar] = wantsBarsAgo ? bar - nthLatest.bar : nthLatest.value;
    }
    return firstResult;
}

// PEAK (X, T, N) in a formula gives each bar of a chart, such as each day, the price at the Nth latest peak of X. Moves
// that are smaller than the threshold T make no peak. Similar functions look for troughs, or tell how many bars ago the
// point was. This writes the results to call.out, and returns the first bar that has one.
template <bool isThresholdInPercent, bool wantsPeaks, bool wantsBarsAgo> FirstResultBar writeTurningPoints (const KernelCall& call)
{
    // An N that is negative or no number counts as 0, too.
    const double threshold = call.argument2.number;
    const auto n = static_cast<size_t> (toCount (call.argument3.number).value_or (0));
    if (! isPositive (threshold) || n == 0)
        return noResult;

    // The zigzag finds the points where the price turns.
    const auto points = Zigzag<isThresholdInPercent> (call, threshold).getPoints (wantsPeaks);
    return writeNthLatest<wantsBarsAgo> (n, points, call.out, call.barCount);
}

// SAR and SARTURN get the highs of the bars together with their first number, and the lows with the second.
const double* getHighs (const KernelCall& call) { return call.argument1.values; }
const double* getLows (const KernelCall& call) { return call.argument2.values; }

// The parabolic stop: a price that follows the market price more and more closely, until the market touches it.
class ParabolicStop
{
public:
    // Starts a "parabolic stop": a price that follows the market price faster and faster, until the market touches it.
    // Then it begins again on the other side of the market. Formulas give its speeds in percent.
    ParabolicStop (const KernelCall& call, int lengthToUse)
        : highs (getHighs (call)), lows (getLows (call)), length (lengthToUse)
        , firstSpeed (call.argument2.number / 100), highestSpeed (call.argument3.number / 100)
    {
        // A bar is one period of the chart, such as a day. Its price is the middle between its high and its low. If the
        // price falls from the first bar to the second, or stays the same, the stop begins below the market, and else
        // above. Usually, it is the other way round.
        const double twiceFirstPrice = highs[0] + lows[0], twiceSecondPrice = highs[1] + lows[1];
        isBelowMarket = twiceFirstPrice >= twiceSecondPrice;

        // The first price of the stop is found from the market prices of the `length` bars before it.
        start (length);
    }

    // Moves the stop to the next bar. If the market price touched the stop one bar before, the stop changes sides, except
    // at its first move. Otherwise it comes nearer.
    void moveTo (int bar)
    {
        hasChangedSide = wasTouchedAt (bar - 1);
        if (! hasChangedSide)
            return approachMarket (bar);
        isBelowMarket = ! isBelowMarket;              // from below the market price to above it, or back
        start (bar);
    }

    double getPrice() const { return price; }
    int getSide() const { return isBelowMarket ? 1 : -1; }
    int getSideChange() const { return hasChangedSide ? getSide() : 0; }

private:
    bool isFirstMove (int bar) const { return bar == length + 1; }
    bool wasTouchedAt (int bar) const { return ! isFirstMove (bar + 1) && ! (isBelowMarket ? lows[bar] > price : highs[bar] < price); }
    bool hasMarketPassed (double target, int bar) const { return ! isFirstMove (bar) && (isBelowMarket ? highs[bar] > target : lows[bar] < target); }

    // Moves the "parabolic stop" on by one bar of the chart (a day, for example). This line, whose height is `price`,
    // runs below or above the market price and comes nearer to it at each bar. When the two touch, this is a sign to
    // sell or to buy.
    void approachMarket (int bar)
    {
        // From below, it heads for the highest of the last market prices, and from above for the lowest.
        const double target = isBelowMarket ? getHighestBefore (bar) : getLowestBefore (bar);

        // If the market price goes beyond these at this bar, the stop gets faster, except at its first move.
        if (hasMarketPassed (target, bar))
            speed = std::min (speed + firstSpeed, highestSpeed);

        // `speed` is the part of the way to the target that it covers at each bar.
        price += (target - price) * speed;
    }

    // Puts the stop at the lowest price of the last bars if it is below the market, and else at the highest. From there it moves slowly at first.
    void start (int bar)
    {
        price = isBelowMarket ? getLowestBefore (bar) : getHighestBefore (bar);
        speed = firstSpeed;
    }

    double getHighestBefore (int bar) const { return *std::max_element (highs + bar - length, highs + bar); }
    double getLowestBefore (int bar) const { return *std::min_element (lows + bar - length, lows + bar); }

    const double *highs, *lows;
    int length;
    double firstSpeed, highestSpeed, speed = 0, price = 0;
    bool isBelowMarket = false, hasChangedSide = true;
};

// SAR and SARTURN: at each bar, the price of the parabolic stop, or whether the stop changes to the other side of the market price there.
template <auto getResult> FirstResultBar parabolic (const KernelCall& call)
{
    const int length = toLengthBetween (2, call.barCount - 1, call.argument1.number);
    const double firstSpeed = call.argument2.number, highestSpeed = call.argument3.number;
    if (length == impossibleLength || ! isPositive (firstSpeed) || ! isPositive (highestSpeed))
        return noResult;
    ParabolicStop stop (call, length);
    const int firstResult = length;
    call.out[firstResult] = (stop.*getResult)();
    for (int bar = firstResult + 1; bar < call.barCount; ++bar)
    {
        stop.moveTo (bar);
        call.out[bar] = (stop.*getResult)();
    }
    return firstResult;
}

constexpr KernelRow rows[] {
    { "ZIG", Shape::seriesAndNumber, drawZigzag<true, drawLine> },
    { "FLATZIG", Shape::seriesAndNumber, drawZigzag<true, drawLineBetween0And1> },
    { "ZIGA", Shape::seriesAndNumber, drawZigzag<false, drawLine> },
    { "FLATZIGA", Shape::seriesAndNumber, drawZigzag<false, drawLineBetween0And1> },
    { "PEAK", Shape::seriesAndTwoNumbers, writeTurningPoints<true, true, false> },
    { "PEAKBARS", Shape::seriesAndTwoNumbers, writeTurningPoints<true, true, true> },
    { "TROUGH", Shape::seriesAndTwoNumbers, writeTurningPoints<true, false, false> },
    { "TROUGHBARS", Shape::seriesAndTwoNumbers, writeTurningPoints<true, false, true> },
    { "PEAKA", Shape::seriesAndTwoNumbers, writeTurningPoints<false, true, false> },
    { "PEAKBARSA", Shape::seriesAndTwoNumbers, writeTurningPoints<false, true, true> },
    { "TROUGHA", Shape::seriesAndTwoNumbers, writeTurningPoints<false, false, false> },
    { "TROUGHBARSA", Shape::seriesAndTwoNumbers, writeTurningPoints<false, false, true> },
    { "SAR", Shape::threeNumbers, parabolic<&ParabolicStop::getPrice>, true },
    { "SARTURN", Shape::threeNumbers, parabolic<&ParabolicStop::getSideChange>, true },
};

}

std::span<const KernelRow> getTurningKernels() { return rows; }
