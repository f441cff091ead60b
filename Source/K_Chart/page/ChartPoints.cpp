#include "K_Chart/page/ChartPoints.h"

int ChartPoints::getBarAt (float x) const { return bars.getFirstIndex() + view.getSlots().getSlot (x); }
float ChartPoints::getCentreOf (int bar) const { return view.getSlots().getCentre (bar - bars.getFirstIndex()); }

// Moves a point to the middle of its bar, and notes the price and the time there. Beyond the newest bar, it notes how many bars it is ahead.
void ChartPoints::snapPointToBar (KeyPoint& point) const
{
    if (bars.size() == 0 || ! view.getScale().isValid())
        return;
    const int bar = getBarAt (point.x), newestBar = bars.size() - 1;
    if (bar < 0)
        return;
    point.x = getCentreOf (bar);
    point.price = view.getScale().getValue (point.y);
    point.barsAhead = std::max (bar - newestBar, 0);
    point.time = bars.getBarTime (bar - point.barsAhead);
}

// Moves a point to the middle of its bar and, if it snaps to prices, to a nearby price of this bar.
void ChartPoints::screenToKeyPoint (KeyPoint& point, bool snapsToPrice) const
{
    snapPointToBar (point);
    const bool isBeyondNewestBar = point.barsAhead != 0;
    if (snapsToPrice && ! isBeyondNewestBar)
        snapPointToPrice (point);
}

// Moves a point to the open, high, low or close of its bar, whichever is nearest. Prices farther away than the point's radius don't count.
void ChartPoints::snapPointToPrice (KeyPoint& point) const
{
    const auto bar = bars.getBar (bars.indexOfTime (point.time));
    if (! bar)
        return;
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
