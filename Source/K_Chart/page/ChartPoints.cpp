#include "K_Chart/page/ChartPoints.h"

// Where a price stands on screen, over the bar of that time. (-1, -1): there is no such bar.
juce::Point<float> ChartPoints::pointAt (int64_t time, double price) const
{
    const int index = data.indexOfTime (time);
    if (index < 0)
        return { -1, -1 };
    return { view.getSlots().getCentre (index - data.getFirstIndex()), view.getScale().getY (price) };
}

// Moves a place on screen to the middle of its bar, and notes the bar's time and the price there. Right of the newest bar, it notes
// the newest bar, and as its offset by how many bars the place lies beyond that. Without bars, the point stays as it is.
void ChartPoints::snapPointToBar (KeyPoint& point) const
{
    if (data.size() == 0 || ! view.getScale().isValid())
        return;
    const int index = data.getFirstIndex() + view.getSlots().getSlot (point.x);
    if (index < 0)
        return;
    const int newest = data.size() - 1;
    point.price = view.getScale().getValue (point.y);
    point.offset = std::max (index - newest, 0);
    point.time = data.getBarTime (std::min (index, newest));
    point.x = view.getSlots().getCentre (index - data.getFirstIndex());
}

// Finds the bar and the price for a place on screen. With snap, the point jumps to the bar's open, high, low or close if one of these
// prices stands within the point's radius.
void ChartPoints::screenToKeyPoint (KeyPoint& point, bool snap) const
{
    snapPointToBar (point);
    const bool isBeyondNewestBar = point.offset != 0;
    if (! snap || isBeyondNewestBar)
        return;
    const auto bar = data.getBar (data.indexOfTime (point.time));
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

// Finds the place on screen for the point's time and price, also out of sight. x and y are -FLT_MAX as long as there is no such bar.
void ChartPoints::keyPointToScreen (KeyPoint& point) const
{
    point.x = -FLT_MAX;
    point.y = -FLT_MAX;
    data.loadBackTo (point.time);                        // the bar comes later if it isn't there yet
    const int index = data.indexCovering (point.time);
    if (index < 0 || ! view.getScale().isValid())
        return;
    point.x = view.getSlots().getCentre (index + point.offset - data.getFirstIndex());
    point.y = view.getScale().getY (point.price);
}

// The bars between two places, as they stand on screen, also where that is out of sight. There are none if `to` lies left of `from`.
std::vector<_KLINEDATA> ChartPoints::collectBarRects (juce::Point<float> from, juce::Point<float> to) const
{
    const int firstOnShow = data.getFirstIndex();
    const int first = std::max (firstOnShow + view.getSlots().getSlot (from.x), 0);
    const int last = std::min (firstOnShow + view.getSlots().getSlot (to.x), data.size() - 1);
    std::vector<_KLINEDATA> result;
    for (int i = first; i <= last; ++i)
        result.push_back (view.layOut (data.getBars()[static_cast<size_t> (i)], i - firstOnShow));
    return result;
}

