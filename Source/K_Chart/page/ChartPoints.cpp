#include "K_Chart/page/ChartPoints.h"

// Moves a point on screen to the middle of its bar, and notes the time of that bar and the price at the point. To the right of the newest bar, the
// point gets the time of the newest bar and, as its offset, the number of bars from there. Where no bar can be, the point stays as it is.
void ChartPoints::snapPointToBar (KeyPoint& point) const
{
    if (bars.size() == 0 || ! view.getScale().isValid())
        return;
    const int firstOnShow = bars.getFirstIndex();
    const int index = firstOnShow + view.getSlots().getSlot (point.x);
    if (index < 0)                                       // before the oldest bar
        return;
    const int newest = bars.size() - 1;
    point.x = view.getSlots().getCentre (index - firstOnShow);
    point.price = view.getScale().getValue (point.y);
    point.time = bars.getBarTime (std::min (index, newest));
    point.offset = std::max (index - newest, 0);
}

// Finds the bar and the price for a point on screen. The point may also snap to a price of that bar.
void ChartPoints::screenToKeyPoint (KeyPoint& point, bool snapsToPrice) const
{
    snapPointToBar (point);
    const bool isBeyondNewestBar = point.offset != 0;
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

// Finds the place on screen for a point's time and price, also if it is out of sight. If that bar isn't loaded yet, x and y are -FLT_MAX for now.
void ChartPoints::keyPointToScreen (KeyPoint& point) const
{
    point.x = -FLT_MAX;
    point.y = -FLT_MAX;
    bars.loadBackTo (point.time);
    const int index = bars.indexCovering (point.time);
    if (index < 0 || ! view.getScale().isValid())
        return;
    const int barsBeyondNewest = point.offset;           // of a point to the right of all bars. It has the time of the newest one
    const int slot = index + barsBeyondNewest - bars.getFirstIndex();            // counted from the first bar on show
    point.x = view.getSlots().getCentre (slot);
    point.y = view.getScale().getY (point.price);
}

// The bars from one place on the chart to another, each with its place on screen, also if it is out of sight. Empty if `to` lies left of `from`.
std::vector<_KLINEDATA> ChartPoints::collectBarRects (juce::Point<float> from, juce::Point<float> to) const
{
    const int firstOnShow = bars.getFirstIndex();
    const int first = std::max (firstOnShow + view.getSlots().getSlot (from.x), 0);
    const int last = std::min (firstOnShow + view.getSlots().getSlot (to.x), bars.size() - 1);
    std::vector<_KLINEDATA> result;
    for (int i = first; i <= last; ++i)
        result.push_back (view.placeBar (bars.getBars()[static_cast<size_t> (i)], i - firstOnShow));
    return result;
}
