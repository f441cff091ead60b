#include "K_Chart/page/PaneLayout.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int smallestPane = 20;

// How the height is usually shared, by the number of panes below the price pane. With one pane, they share it 7 to 3.
struct Parts { double pricePane, paneBelow; };
constexpr Parts usualParts[] { { 1, 0 }, { 7, 3 }, { 3, 1 }, { 2, 1 }, { 8, 3 }, { 10, 3 }, { 3, 1 }, { 3, 1 }, { 3, 1 } };
}

// Another number of panes below the price pane: all panes get their usual heights.
void PaneLayout::setCount (int panesBelow)
{
    panesBelow = juce::jlimit (0, maxPanes, panesBelow);
    if (panesBelow == getNumPanesBelow())
        return;
    const auto [pricePane, paneBelow] = usualParts[panesBelow];
    const double allParts = pricePane + panesBelow * paneBelow;
    shares.assign ((size_t) panesBelow + 1, paneBelow / allParts);
    shares.front() = pricePane / allParts;
    enlargedPane = 0;
}

void PaneLayout::restoreShares (const std::vector<double>& former)
{
    if (former.size() == shares.size())
        shares = former;
}

// The top and the bottom of each pane, the price pane first. Between two panes, a border takes the first pixels of the lower one.
std::vector<juce::Range<int>> PaneLayout::getPanes (juce::Range<int> area) const
{
    std::vector<juce::Range<int>> panes;
    double shareSoFar = 0;
    int top = area.getStart();
    for (const double share : shares)
    {
        shareSoFar += share;
        const int bottom = area.getStart() + (int) std::lround (shareSoFar * area.getLength());
        const int belowBorder = top + borderHeight;
        const bool isPricePane = panes.empty();          // no border lies above it
        panes.emplace_back (isPricePane ? top : belowBorder, std::max (bottom, belowBorder));
        top = bottom;
    }
    if (enlargedPane != 0)
        shrinkAllButEnlarged (panes);
    return panes;
}

// Below the price pane, all panes but the enlarged one get their smallest height: those above it at the top, the others at the bottom.
void PaneLayout::shrinkAllButEnlarged (std::vector<juce::Range<int>>& panes) const
{
    constexpr int smallestInside = smallestPane - borderHeight;
    int top = panes[1].getStart();
    for (int pane = 1; pane < enlargedPane; ++pane)
    {
        panes[(size_t) pane] = { top, top + smallestInside };
        top += smallestInside + borderHeight;
    }

    int bottom = panes.back().getEnd();
    for (int pane = getNumPanesBelow(); pane > enlargedPane; --pane)
    {
        panes[(size_t) pane] = { bottom - smallestInside, bottom };
        bottom -= smallestInside + borderHeight;
    }
    panes[(size_t) enlargedPane] = { top, std::max (top, bottom) };
}

// The number of the pane (1, 2, ...) whose upper border lies at the height y, or noBorder.
int PaneLayout::findBorder (juce::Range<int> area, int y) const
{
    const auto panes = getPanes (area);
    for (size_t i = 1; i < panes.size(); ++i)
        if (y >= panes[i].getStart() - borderHeight - 1 && y <= panes[i].getStart())       // the border, and a pixel above and below it
            return (int) i;
    return noBorder;
}

// The user drags the border above pane 1, 2, ... to the height y. The panes on both sides of the border keep a smallest height.
void PaneLayout::dragBorder (juce::Range<int> area, int border, int y)
{
    if (border < 1 || border > getNumPanesBelow() || area.getLength() <= 0)
        return;
    if (border == 1 && enlargedPane != 0)
        return dragBorderAboveEnlarged (area, y);
    auto panes = getPanes (area);
    const int highestPlace = panes[(size_t) border - 1].getStart() + smallestPane;
    const int lowestPlace = panes[(size_t) border].getEnd() - smallestPane;
    if (highestPlace > lowestPlace)
        return;
    panes[(size_t) border].setStart (juce::jlimit (highestPlace, lowestPlace, y) + borderHeight);
    keepHeights (area, panes);
    enlargedPane = 0;                                    // the heights that were on show are ordinary ones from now on
}

// The user drags the border below the price pane while a pane is enlarged. This pane gives or takes the height, and stays enlarged.
void PaneLayout::dragBorderAboveEnlarged (juce::Range<int> area, int y)
{
    const int highestPlace = area.getStart() + smallestPane;
    const int lowestPlace = getPanes (area).back().getEnd() - getNumPanesBelow() * smallestPane;
    if (highestPlace > lowestPlace)
        return;
    const double shareOfPricePane = (double) (juce::jlimit (highestPlace, lowestPlace, y) - area.getStart()) / area.getLength();
    const double stretch = (1 - shareOfPricePane) / (1 - shares.front());        // the panes below keep their proportions
    for (double& share : shares)
        share *= stretch;
    shares.front() = shareOfPricePane;
}

// Remembers the heights of the panes as shares of the whole height, so that they fit any size of the chart.
void PaneLayout::keepHeights (juce::Range<int> area, const std::vector<juce::Range<int>>& panes)
{
    double shareAbove = 0;
    for (size_t i = 0; i < shares.size(); ++i)
    {
        const bool isLowest = i + 1 == shares.size();
        const int bottom = isLowest ? area.getEnd() : panes[i + 1].getStart() - borderHeight;
        const double shareDownToBottom = (double) (bottom - area.getStart()) / area.getLength();
        shares[i] = shareDownToBottom - shareAbove;
        shareAbove = shareDownToBottom;
    }
}

// Gives a pane below the price pane nearly all of the height there, or takes it back.
void PaneLayout::toggleEnlarged (int pane)
{
    if (getNumPanesBelow() >= 2 && pane >= 1 && pane <= getNumPanesBelow())
        enlargedPane = enlargedPane == pane ? 0 : pane;
}
