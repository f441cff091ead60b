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

// Finds the place on screen for a point's time and price. Without a bar for that time, the point is nowhere.
void ChartPoints::keyPointToScreen (KeyPoint& point) const
{
    constexpr float nowhere = -FLT_MAX;
    point.x = point.y = nowhere;
    bars.loadBackTo (point.time);
    const int barOfTime = bars.indexCovering (point.time);
    if (barOfTime < 0 || ! view.getScale().isValid())
        return;
    point.x = getCentreOf (barOfTime + point.barsAhead);
    point.y = view.getScale().getY (point.price);
}

// The bars from one place on the chart to another, each with its place on screen, also if it is out of sight. Empty if `to` lies left of `from`.
std::vector<_KLINEDATA> ChartPoints::collectBarRects (juce::Point<float> from, juce::Point<float> to) const
{
    const int first = std::max (getBarAt (from.x), 0), last = std::min (getBarAt (to.x), bars.size() - 1);
    std::vector<_KLINEDATA> result;
    for (int i = first; i <= last; ++i)
        result.push_back (view.placeBar (bars.getBars()[static_cast<size_t> (i)], i - bars.getFirstIndex()));
    return result;
}
