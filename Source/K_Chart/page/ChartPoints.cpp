#include "K_Chart/page/ChartPoints.h"

// Where a price stands over the bar of that time. (-1, -1): there is no such bar.
juce::Point<float> ChartPoints::pointAt (int64_t time, double price) const
{
    const int index = data.indexOfTime (time);
    if (index < 0)
        return { -1, -1 };
    return { view.getSlots().getCentre (index - data.getFirstIndex()), view.getScale().getY (price) };
}

// Moves a place on screen to the middle of its bar, and notes the bar's time and the price there. Right of the newest bar, it notes
// that bar and by how many bars the place lies beyond it. Without bars, the point stays as it is.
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

// Finds the bar and the price for a place on screen. snap: it jumps to the bar's open, high, low or close within point.radius pixels.
void ChartPoints::screenToKeyPoint (KeyPoint& point, bool snap) const
{
    snapPointToBar (point);
    const auto bar = point.offset == 0 ? data.getBar (data.indexOfTime (point.time)) : std::nullopt;
    if (! snap || ! bar)
        return;

    auto smallestDistance = static_cast<float> (point.radius);
    const float y = point.y;
    for (const double price : { bar->open, bar->high, bar->low, bar->close })
    {
        const float yOfPrice = view.getScale().getY (price);
        const float distance = std::abs (yOfPrice - y);
        if (distance > smallestDistance)
            continue;
        smallestDistance = distance;
        point.y = yOfPrice;
        point.price = price;
    }
}

// Finds the place for a bar and a price, also out of sight. x and y are -FLT_MAX without such a bar, which may have to be loaded first.
void ChartPoints::keyPointToScreen (KeyPoint& point) const
{
    point.x = point.y = -FLT_MAX;
    data.loadBackTo (point.time);
    const int index = data.indexCovering (point.time);
    if (index < 0 || ! view.getScale().isValid())
        return;
    point.x = view.getSlots().getCentre (index + point.offset - data.getFirstIndex());
    point.y = view.getScale().getY (point.price);
}

// All held bars between two places, also those out of view, as they stand on screen. There are none if `to` lies left of `from`.
std::vector<_KLINEDATA> ChartPoints::collectBarRects (juce::Point<float> from, juce::Point<float> to) const
{
    const int firstOnShow = data.getFirstIndex(), size = data.size();
    const int first = std::clamp (firstOnShow + view.getSlots().getSlot (from.x), 0, size);
    const int end = std::clamp (firstOnShow + view.getSlots().getSlot (to.x) + 1, 0, size);
    std::vector<_KLINEDATA> result;
    for (int i = first; i < end; ++i)
        result.push_back (view.layOut (data.getBars()[static_cast<size_t> (i)], i - firstOnShow));
    return result;
}

