#include "K_Chart/page/ChartPoints.h"

// Moves a point to the middle of its bar, and notes the bar's time and the price at the point.
void ChartPoints::snapPointToBar (KeyPoint& point) const
{
    if (bars.size() == 0 || ! view.getScale().isValid())
        return;
    const int slot = view.getSlots().getSlot (point.x);
    const int bar = bars.getFirstIndex() + slot, newestBar = bars.size() - 1;
    if (bar < 0)
        return;
    const int barsBeyondNewest = std::max (bar - newestBar, 0);
    point.x = view.getSlots().getCentre (slot);
    point.price = view.getScale().getValue (point.y);
    point.time = bars.getBarTime (bar - barsBeyondNewest);
    point.offset = barsBeyondNewest;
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

// Finds the place on screen for a point's time and price.
void ChartPoints::keyPointToScreen (KeyPoint& point) const
{
    constexpr float unknown = -FLT_MAX;
    point.x = unknown;
    point.y = unknown;
    bars.loadBackTo (point.time);
    const int barOfTime = bars.indexCovering (point.time);
    if (barOfTime < 0 || ! view.getScale().isValid())
        return;
    const int barsBeyondNewest = point.offset;
    const int slot = barOfTime + barsBeyondNewest - bars.getFirstIndex();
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
