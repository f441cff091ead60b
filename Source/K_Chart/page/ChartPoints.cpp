#include "K_Chart/page/ChartPoints.h"

juce::Point<float> ChartPoints::pointAt (int64_t time, double price) const
{
    const int index = data.indexOfTime (time);
    if (index < 0)
        return { -1, -1 };
    return { view.getSlots().getCentre (index - data.getFirstIndex()), view.getScale().getY (price) };
}

void ChartPoints::snapPointToBar (KeyPoint& point) const
{
    if (data.size() == 0 || ! view.getScale().isValid())
        return;
    const int index = data.getFirstIndex() + view.getSlots().getSlot (point.x);
    if (index < 0)
        return;
    const int last = data.size() - 1;
    point.price = view.getScale().getValue (point.y);
    point.offset = std::max (index - last, 0);
    point.time = data.getBarTime (std::min (index, last));
    point.x = view.getSlots().getCentre (index - data.getFirstIndex());
}

void ChartPoints::screenToKeyPoint (KeyPoint& point, bool snap) const
{
    snapPointToBar (point);
    const auto bar = point.offset == 0 ? data.getBar (data.indexOfTime (point.time)) : std::nullopt;
    if (! snap || ! bar)
        return;

    auto nearest = static_cast<float> (point.radius);
    const float y = point.y;
    for (const double price : { bar->open, bar->high, bar->low, bar->close })
    {
        const float candidate = view.getScale().getY (price);
        if (const float distance = std::abs (candidate - y); distance <= nearest)
        {
            nearest = distance;
            point.y = candidate;
            point.price = price;
        }
    }
}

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

juce::Range<int> ChartPoints::getIndicesBetween (juce::Point<float> from, juce::Point<float> to) const
{
    const int first = data.getFirstIndex(), size = data.size();
    const int a = first + view.getSlots().getSlot (from.x), b = first + view.getSlots().getSlot (to.x);
    return b < a ? juce::Range<int>() : juce::Range<int> (std::clamp (a, 0, size), std::clamp (b + 1, 0, size));
}

std::vector<_KLINEDATA> ChartPoints::collectBarRects (juce::Point<float> from, juce::Point<float> to) const
{
    std::vector<_KLINEDATA> result;
    const auto indices = getIndicesBetween (from, to);
    for (int i = indices.getStart(); i < indices.getEnd(); ++i)
        result.push_back (view.layOut (data.getBars()[static_cast<size_t> (i)], i - data.getFirstIndex()));
    return result;
}

