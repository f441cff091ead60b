#include "K_Chart/page/ChartPoints.h"

int ChartPoints::getBarAt (float x) const { return bars.getFirstIndex() + view.getSlots().getSlot (x); }
float ChartPoints::getCentreOf (int bar) const { return view.getSlots().getCentre (bar - bars.getFirstIndex()); }

// What the user draws on the chart consists of points, each of which belongs to a time and a price. This finds both for
// a point on the screen, and moves it to the middle of the bar there. A bar stands for a day, for instance.
void ChartPoints::snapPointToBar (KeyPoint& point) const
{
    // The chart is still empty.
    if (bars.size() == 0 || ! view.getScale().isValid())
        return;

    // Bars are counted from the oldest one. Left of it, there is no time to which the point could belong.
    const int bar = getBarAt (point.x), newestBar = bars.size() - 1;
    if (bar < 0)
        return;
    point.x = getCentreOf (bar);
    point.price = view.getScale().getValue (point.y);

    // A point in the future gets the time of the newest bar, and stands `barsAhead` bars right of it.
    point.barsAhead = std::max (bar - newestBar, 0);
    point.time = bars.getBarTime (bar - point.barsAhead);
}

// What the user draws on the chart consists of points, each of which belongs to a time and a price.
// This finds both for a point on the screen.
void ChartPoints::screenToKeyPoint (KeyPoint& point, bool snapsToPrice) const
{
    // The point moves to the middle of the bar there. A bar stands for a day, for instance.
    snapPointToBar (point);

    // With snapsToPrice, it also moves to a price of this bar, if one is near. In the future, there are no prices yet.
    const bool isBeyondNewestBar = point.barsAhead != 0;
    if (snapsToPrice && ! isBeyondNewestBar)
        snapPointToPrice (point);
}

// What the user draws on the chart consists of points. This moves a point to the nearest price of its bar, which stands
// for a day, for instance: the first price (open), the highest, the lowest or the last (close).
void ChartPoints::snapPointToPrice (KeyPoint& point) const
{
    const auto bar = bars.getBar (bars.indexOfTime (point.time));
    if (! bar)
        return;

    // If no price is within the point's radius (in pixels), the point stays where it is.
    const float formerY = point.y;
    auto smallestDistance = static_cast<float> (point.radius);
    for (const double price : { bar->open, bar->high, bar->low, bar->close })
    {
        const float yOfPrice = view.getScale().getY (price);
        const float distance = std::abs (yOfPrice - formerY);
        if (distance > smallestDistance)
            continue;
        smallestDistance = distance;
        point.y = yOfPrice;
        point.price = price;
    }
}

// What the user draws on the chart consists of points, each of which belongs to a time and a price.
// This finds the place of such a point on the screen.
void ChartPoints::keyPointToScreen (KeyPoint& point) const
{
    constexpr float nowhere = -FLT_MAX;
    point.x = point.y = nowhere;

    // A bar stands for a day, for instance. As long as the bar for this time isn't loaded, the point is nowhere.
    bars.loadBackTo (point.time);
    const int barOfTime = bars.indexCovering (point.time);
    if (barOfTime < 0 || ! view.getScale().isValid())
        return;

    // A point in the future has the time of the newest bar, and stands `barsAhead` bars right of it.
    point.x = getCentreOf (barOfTime + point.barsAhead);
    point.y = view.getScale().getY (point.price);
}

// Lists the bars between two points, and where each bar stands on the chart. A bar shows the prices of a day, for
// instance. The points may lie beside the visible part of the chart. Nothing is listed if `to` lies left of `from`.
std::vector<_KLINEDATA> ChartPoints::collectBarRects (juce::Point<float> from, juce::Point<float> to) const
{
    const int first = std::max (getBarAt (from.x), 0), last = std::min (getBarAt (to.x), bars.size() - 1);
    std::vector<_KLINEDATA> result;
    for (int index = first; index <= last; ++index)
    {
        // The first visible bar has slot 0. Bars to the left of the visible part have negative slots.
        const int slot = index - bars.getFirstIndex();
        result.push_back (view.placeBar (bars.getBars()[static_cast<size_t> (index)], slot));
    }
    return result;
}
