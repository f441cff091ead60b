#include "K_Chart/page/PaneLayout.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int smallestPane = 20;                         // with the border above it

// How the height is usually shared, by the number of panes below the price pane. With one pane, they share it 7 to 3.
struct Parts { double pricePane, paneBelow; };
constexpr Parts usualParts[] { { 1, 0 }, { 7, 3 }, { 3, 1 }, { 2, 1 }, { 8, 3 }, { 10, 3 }, { 3, 1 }, { 3, 1 }, { 3, 1 } };
}

// Sets how many panes with indicators the chart has below the price pane. If their number changes, all panes get their usual shares of the height.
void PaneLayout::setCount (int panesBelow)
{
    if (panesBelow == getNumPanesBelow())
        return;
    const auto [partsOfPricePane, partsOfPaneBelow] = usualParts[panesBelow];    // 7 and 3 of ten parts with one pane below
    const double allParts = partsOfPricePane + panesBelow * partsOfPaneBelow;
    shares.assign ((size_t) panesBelow + 1, partsOfPaneBelow / allParts);
    shares.front() = partsOfPricePane / allParts;
    enlargedPane = noPane;
}

void PaneLayout::restoreShares (const std::vector<double>& former)
{
    if (former.size() == shares.size())
        shares = former;
}

// The top and the bottom of each pane, from the price pane down. Each pane below the price pane has a border above it, which isn't part of the pane.
std::vector<juce::Range<int>> PaneLayout::getPanes (juce::Range<int> area) const
{
    std::vector<juce::Range<int>> panes;
    double shareAbove = 0;
    for (const double share : shares)
    {
        const int top = area.getStart() + (int) std::lround (shareAbove * area.getLength());
        shareAbove += share;
        const int bottom = area.getStart() + (int) std::lround (shareAbove * area.getLength());

        const int belowBorder = top + borderHeight;
        const bool isPricePane = panes.empty();
        panes.emplace_back (isPricePane ? top : belowBorder, std::max (bottom, belowBorder));      // a low chart may have no room for the pane
    }
    if (enlargedPane != noPane)
        shrinkAllButEnlarged (panes);
    return panes;
}

// The user has enlarged one of the panes below the price pane (panes[0]). The others there shrink to their smallest height: those above it move up to
// the price pane, those below it down to the bottom of the chart. The enlarged pane gets the room between them.
void PaneLayout::shrinkAllButEnlarged (std::vector<juce::Range<int>>& panes) const
{
    constexpr int heightBelowBorder = smallestPane - borderHeight;
    int top = panes[1].getStart(), bottom = panes.back().getEnd();               // of the room that is left
    for (int pane = 1; pane < enlargedPane; ++pane)
    {
        panes[(size_t) pane] = { top, top + heightBelowBorder };
        top += smallestPane;
    }
    for (int pane = getNumPanesBelow(); pane > enlargedPane; --pane)
    {
        panes[(size_t) pane] = { bottom - heightBelowBorder, bottom };
        bottom -= smallestPane;
    }
    panes[(size_t) enlargedPane] = { top, std::max (top, bottom) };
}

// Finds the border at the height y, which the mouse may miss by a pixel. The result is the number of the pane below it (1, 2, ...), or noBorder.
int PaneLayout::findBorder (juce::Range<int> area, int y) const
{
    const auto panes = getPanes (area);
    for (size_t i = 1; i < panes.size(); ++i)
    {
        const int endOfBorder = panes[i].getStart();
        if (juce::Range<int> (endOfBorder - borderHeight, endOfBorder).expanded (1).contains (y))
            return (int) i;
    }
    return noBorder;
}

// The user drags the border above pane 1, 2, ... to the height y. All heights on show are kept then, and an enlarged pane no longer counts as such.
void PaneLayout::dragBorder (juce::Range<int> area, int border, int y)
{
    if (border > getNumPanesBelow())                     // its pane has gone while the user was dragging
        return;
    if (border == 1 && enlargedPane != noPane)
        return dragBorderAboveEnlarged (area, y);

    auto panes = getPanes (area);
    auto &paneAbove = panes[(size_t) border - 1], &paneBelow = panes[(size_t) border];
    const int smallestY = paneAbove.getStart() + smallestPane, largestY = paneBelow.getEnd() - smallestPane;
    if (smallestY > largestY)                            // there is no room to drag
        return;
    paneAbove.setEnd (juce::jlimit (smallestY, largestY, y));
    paneBelow.setStart (paneAbove.getEnd() + borderHeight);
    keepHeights (area, panes);
    enlargedPane = noPane;
}

// The user drags the border below the price pane while a pane is enlarged. That pane stays enlarged, and gets the room that the price pane leaves.
void PaneLayout::dragBorderAboveEnlarged (juce::Range<int> area, int y)
{
    const int smallestY = area.getStart() + smallestPane;
    const int largestY = getPanes (area).back().getEnd() - getNumPanesBelow() * smallestPane;        // each pane below keeps its smallest height
    if (smallestY > largestY)                            // there is no room to drag
        return;
    const int heightOfPricePane = juce::jlimit (smallestY, largestY, y) - area.getStart();
    setShareOfPricePane ((double) heightOfPricePane / area.getLength());
}

// Gives the price pane another share of the height. The panes below it divide the rest in the same proportions as before.
void PaneLayout::setShareOfPricePane (double newShare)
{
    const double stretchOfPanesBelow = (1 - newShare) / (1 - shares.front());
    for (double& share : shares)
        share *= stretchOfPanesBelow;
    shares.front() = newShare;
}

// Remembers the heights of the panes as shares of the whole height, so that they fit any size of the chart. A share reaches down to the next border.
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
        enlargedPane = enlargedPane == pane ? noPane : pane;
}
