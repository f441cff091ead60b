#include "K_Chart/page/PaneLayout.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int smallestPane = 20;

// The usual heights by the number of panes below the candles: of so many parts in all, the price pane gets some, each pane below others.
struct Parts { double all, pricePane, paneBelow; };
constexpr Parts usualParts[] { { 1, 1, 0 }, { 10, 7, 3 }, { 5, 3, 1 }, { 5, 2, 1 }, { 20, 8, 3 },
                               { 25, 10, 3 }, { 9, 3, 1 }, { 10, 3, 1 }, { 11, 3, 1 } };
}

// Another number of panes below the candles: all get their usual heights.
void PaneLayout::setCount (int panesBelow)
{
    panesBelow = juce::jlimit (0, maxPanes, panesBelow);
    if (panesBelow == getNumPanesBelow())
        return;
    const auto& parts = usualParts[panesBelow];
    shares.assign ((size_t) panesBelow + 1, parts.paneBelow / parts.all);
    shares.front() = parts.pricePane / parts.all;
    enlargedPane = 0;
}

void PaneLayout::restoreShares (const std::vector<double>& former)
{
    if (former.size() == shares.size())
        shares = former;
}

// From top to bottom, the price pane first. Between two panes lies a border.
std::vector<juce::Range<int>> PaneLayout::getPanes (juce::Range<int> area) const
{
    std::vector<juce::Range<int>> panes;
    double shareSoFar = 0;
    int top = area.getStart();
    for (const double share : shares)
    {
        shareSoFar += share;
        const bool isLowest = &share == &shares.back();
        const int bottom = isLowest ? area.getEnd() : area.getStart() + (int) std::lround (shareSoFar * area.getLength());
        const int borderAbove = panes.empty() ? 0 : borderHeight;
        panes.emplace_back (top + borderAbove, std::max (bottom, top + borderHeight));
        top = bottom;
    }
    if (enlargedPane != 0)
        shrinkAllButEnlarged (panes);
    return panes;
}

// Below the candles: panes above the enlarged one shrink towards the top, those below it towards the bottom.
void PaneLayout::shrinkAllButEnlarged (std::vector<juce::Range<int>>& panes) const
{
    int top = panes[1].getStart(), bottom = panes.back().getEnd();
    for (int pane = 1; pane < enlargedPane; ++pane)
    {
        panes[(size_t) pane] = { top, top + smallestPane - borderHeight };
        top += smallestPane;
    }
    for (int pane = getNumPanesBelow(); pane > enlargedPane; --pane)
    {
        panes[(size_t) pane] = { bottom - smallestPane + borderHeight, bottom };
        bottom -= smallestPane;
    }
    panes[(size_t) enlargedPane] = { top, std::max (top, bottom) };
}

int PaneLayout::findBorder (juce::Range<int> area, int y) const
{
    const auto panes = getPanes (area);
    for (size_t i = 1; i < panes.size(); ++i)
        if (y >= panes[i].getStart() - borderHeight - 1 && y <= panes[i].getStart())       // a little more than the visible border
            return (int) i;
    return noBorder;
}

// The heights on show are what the user drags, also those beside an enlarged pane, which is an ordinary one then. Only where he drags
// the border of the candles, it stays enlarged, and gives or takes the height.
void PaneLayout::dragBorder (juce::Range<int> area, int border, int y)
{
    if (border < 1 || border > getNumPanesBelow() || area.getLength() <= 0)
        return;

    auto panes = getPanes (area);
    const bool staysEnlarged = enlargedPane != 0 && border == 1;
    const int heightOfSmallPanes = (getNumPanesBelow() - 1) * smallestPane;
    const int top = panes[(size_t) border - 1].getStart();
    const int bottom = staysEnlarged ? panes.back().getEnd() - heightOfSmallPanes : panes[(size_t) border].getEnd();
    if (bottom - top < 2 * smallestPane)
        return;

    const int newPlace = juce::jlimit (top + smallestPane, bottom - smallestPane, y);
    if (staysEnlarged)
        return setShareOfCandles ((double) (newPlace - area.getStart()) / area.getLength());
    panes[(size_t) border].setStart (newPlace + borderHeight);
    keepHeights (area, panes);
    enlargedPane = 0;
}

// The panes below share the rest as before.
void PaneLayout::setShareOfCandles (double share)
{
    const double stretch = (1 - share) / (1 - shares.front());
    for (double& each : shares)
        each *= stretch;
    shares.front() = share;
}

// As shares of the whole height, so that they fit any size of the chart. Each pane reaches down to the border below it.
void PaneLayout::keepHeights (juce::Range<int> area, const std::vector<juce::Range<int>>& panes)
{
    double top = 0;
    for (size_t i = 0; i < shares.size(); ++i)
    {
        const bool isLowest = i + 1 == shares.size();
        const int end = isLowest ? area.getEnd() : panes[i + 1].getStart() - borderHeight;
        const double bottom = (double) (end - area.getStart()) / area.getLength();
        shares[i] = bottom - top;
        top = bottom;
    }
}

void PaneLayout::toggleEnlarged (int pane)
{
    if (getNumPanesBelow() >= 2 && pane >= 1 && pane <= getNumPanesBelow())
        enlargedPane = enlargedPane == pane ? 0 : pane;
}
