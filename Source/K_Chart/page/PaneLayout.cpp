#include "K_Chart/page/PaneLayout.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int smallestPane = 20;

struct Weights { double all, price, below; };
constexpr Weights weights[] { { 1, 1, 0 }, { 10, 7, 3 }, { 5, 3, 1 }, { 5, 2, 1 }, { 20, 8, 3 },
                              { 25, 10, 3 }, { 9, 3, 1 }, { 10, 3, 1 }, { 11, 3, 1 } };
}

void PaneLayout::setCount (int panesBelow)
{
    panesBelow = juce::jlimit (0, maxPanes, panesBelow);
    if (panesBelow == getCount())
        return;
    const auto& weight = weights[panesBelow];
    shares.assign ((size_t) panesBelow + 1, weight.below / weight.all);
    shares.front() = weight.price / weight.all;
    enlarged = 0;
}

void PaneLayout::restoreShares (const std::vector<double>& former)
{
    if (former.size() == shares.size())
        shares = former;
}

std::vector<juce::Range<int>> PaneLayout::getPanes (juce::Range<int> area) const
{
    std::vector<juce::Range<int>> panes;
    double edge = 0;
    int top = area.getStart();
    for (const double share : shares)
    {
        edge += share;
        const int bottom = &share == &shares.back() ? area.getEnd() : area.getStart() + (int) std::lround (edge * area.getLength());
        panes.emplace_back (top + (panes.empty() ? 0 : borderHeight), std::max (bottom, top + borderHeight));
        top = bottom;
    }
    if (enlarged == 0)
        return panes;

    // The others shrink: those above the enlarged pane towards the top, those below it towards the bottom.
    top = panes[1].getStart();
    const int bottom = panes.back().getEnd(), count = getCount();
    for (int i = 1; i <= count; ++i)
    {
        const int start = i <= enlarged ? top + (i - 1) * smallestPane : bottom - (count - i + 1) * smallestPane + borderHeight;
        const int end = i < enlarged ? top + i * smallestPane - borderHeight : bottom - (count - i) * smallestPane;
        panes[(size_t) i] = { start, std::max (start, end) };
    }
    return panes;
}

int PaneLayout::findBorder (juce::Range<int> area, int y) const
{
    const auto panes = getPanes (area);
    for (size_t i = 1; i < panes.size(); ++i)
        if (y >= panes[i].getStart() - borderHeight - 1 && y <= panes[i].getStart())       // a little more than the visible border
            return (int) i;
    return 0;
}

void PaneLayout::dragBorder (juce::Range<int> area, int border, int y)
{
    if (border < 1 || border > getCount() || area.getLength() <= 0)
        return;

    // What is on show now is what the user drags, also beside an enlarged pane.
    auto panes = getPanes (area);
    const auto& upper = panes[(size_t) border - 1], lower = panes[(size_t) border];
    const bool staysEnlarged = enlarged != 0 && border == 1;                     // then the enlarged pane gives or takes the height
    const int lowerEnd = staysEnlarged ? panes.back().getEnd() - (getCount() - 1) * smallestPane : lower.getEnd();
    if (lowerEnd - upper.getStart() < 2 * smallestPane)
        return;
    y = juce::jlimit (upper.getStart() + smallestPane, lowerEnd - smallestPane, y);
    if (staysEnlarged)
    {
        const double price = (double) (y - area.getStart()) / area.getLength(), stretch = (1 - price) / (1 - shares.front());
        for (double& share : shares)
            share *= stretch;
        shares.front() = price;
        return;
    }

    double top = 0;
    for (size_t i = 0; i < shares.size(); ++i)
    {
        const int end = (int) i == border - 1 ? y : i + 1 == shares.size() ? area.getEnd() : panes[i + 1].getStart() - borderHeight;
        const double bottom = (double) (end - area.getStart()) / area.getLength();
        shares[i] = bottom - top;
        top = bottom;
    }
    enlarged = 0;
}

void PaneLayout::toggleEnlarged (int pane)
{
    if (getCount() >= 2 && pane >= 1 && pane <= getCount())
        enlarged = enlarged == pane ? 0 : pane;
}
