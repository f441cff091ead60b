#include "K_Chart/page/PaneLayout.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int smallestHeight = 18;                       // pixels
constexpr int smallestHeightAboveDraggedBorder = 20;

// How high the price pane usually is, compared with each other pane, by the number of the others.
struct Heights { double pricePane, otherPane; };
constexpr Heights usualHeights[] { { 1, 0 }, { 7, 3 }, { 3, 1 }, { 2, 1 }, { 8, 3 }, { 10, 3 }, { 3, 1 }, { 3, 1 }, { 3, 1 } };

int toPixels (juce::Range<int> area, double fraction) { return area.getStart() + (int) std::lround (fraction * area.getLength()); }
double toFraction (juce::Range<int> area, int y)      { return (double) (y - area.getStart()) / area.getLength(); }
}

// Sets how many panes stand below the price pane, and gives all panes their usual heights.
void PaneLayout::setCount (int panesBelow)
{
    if (panesBelow == getNumPanesBelowPrice())
        return;
    const auto& heights = usualHeights[panesBelow];
    const double totalHeight = heights.pricePane + panesBelow * heights.otherPane;
    fractions.assign ((size_t) panesBelow + 1, heights.otherPane / totalHeight);
    fractions.front() = heights.pricePane / totalHeight;
    enlargedPane = noPane;
}

void PaneLayout::restoreFractions (const std::vector<double>& former) { if (former.size() == fractions.size()) fractions = former; }

// Finds the top and the bottom of each pane, from the price pane down. Between two panes, there is a border.
std::vector<juce::Range<int>> PaneLayout::getPanes (juce::Range<int> area) const
{
    std::vector<juce::Range<int>> panes;
    double fractionAbove = 0;
    for (const double fraction : fractions)
    {
        const int top = toPixels (area, fractionAbove) + borderHeight, bottom = toPixels (area, fractionAbove + fraction);
        panes.emplace_back (top, std::max (top, bottom));
        fractionAbove += fraction;
    }
    panes.front().setStart (area.getStart());            // no border is above the price pane
    if (enlargedPane != noPane)
        shrinkAllButEnlarged (panes);
    return panes;
}

// Gives the enlarged pane nearly all the height below the price pane, and the other panes there the smallest height.
void PaneLayout::shrinkAllButEnlarged (std::vector<juce::Range<int>>& panes) const
{
    int top = panes[1].getStart();
    const int heightOfOthers = (getNumPanesBelowPrice() - 1) * (smallestHeight + borderHeight);
    const int largeHeight = panes.back().getEnd() - top - heightOfOthers;
    for (int pane = 1; pane <= getNumPanesBelowPrice(); ++pane)
    {
        const int height = pane == enlargedPane ? largeHeight : smallestHeight;
        panes[(size_t) pane] = { top, top + height };
        top += height + borderHeight;
    }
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

// The user drags the border above a pane of the chart to the height y. The panes stand one below the other, and are
// counted from the top, where the price pane is number 0.
void PaneLayout::dragBorder (juce::Range<int> area, int lowerPane, int y)
{
    const bool wasPaneClosedMeanwhile = lowerPane > getNumPanesBelowPrice();
    if (wasPaneClosedMeanwhile)
        return;

    // Usually, only the two panes beside the border change their heights. But while a pane is enlarged, dragging the
    // bottom of the price pane changes all panes.
    if (mustResizeAllPanes (lowerPane))
        resizeAllPanes (area, y);
    else
        resizeTwoPanes (area, lowerPane, y);
}

// Usually, a dragged border only resizes the two panes beside it. But while one pane is enlarged, the others below the
// price pane are as low as possible. Then the pane next to the price pane may have no height to give.
bool PaneLayout::mustResizeAllPanes (int lowerPane) const
{
    const bool isBottomOfPricePane = lowerPane == 1, isOnePaneEnlarged = enlargedPane != noPane;
    return isBottomOfPricePane && isOnePaneEnlarged;
}

// A chart has several panes, one below the other, with borders between them. The user drags the border above the pane
// `lowerPane` to the height y. What this pane gains, the one above it loses, and the other way round.
void PaneLayout::resizeTwoPanes (juce::Range<int> area, int lowerPane, int y)
{
    auto panes = getPanes (area);
    auto &upper = panes[(size_t) lowerPane - 1], &lower = panes[(size_t) lowerPane];

    // The border stops where a pane would get too low: the upper pane keeps 20 pixels, and the lower one 18.
    const int smallestY = upper.getStart() + smallestHeightAboveDraggedBorder;
    const int largestY = lower.getEnd() - smallestHeight - borderHeight;

    // If both panes are as low as possible already, for instance beside an enlarged one, the border stays where it is.
    if (smallestY > largestY)
        return;

    // Move the border between the two panes.
    upper.setEnd (juce::jlimit (smallestY, largestY, y));
    lower.setStart (upper.getEnd() + borderHeight);
    keepHeights (area, panes);

    // All panes keep the heights that they have now, also one that was enlarged for a while.
    enlargedPane = noPane;
}

// A chart has several panes, one below the other, and the price pane is on top. The user drags the bottom of the price
// pane to the height y. The other panes share the rest of the chart. `area` tells where the chart begins and ends.
void PaneLayout::resizeAllPanes (juce::Range<int> area, int y)
{
    // The last pane usually ends with `area`. In a very low chart, the pane may reach a little further down.
    const int bottomOfLastPane = getPanes (area).back().getEnd();

    // The price pane keeps at least 20 pixels. Each pane below keeps 18, and the border above it.
    const int smallestY = area.getStart() + smallestHeightAboveDraggedBorder;
    const int largestY = bottomOfLastPane - getNumPanesBelowPrice() * (borderHeight + smallestHeight);

    // In a very low chart, there is no room for all panes, and nothing changes.
    if (smallestY > largestY)
        return;

    // The height of the price pane is kept as a fraction of the whole height.
    const int newBottom = juce::jlimit (smallestY, largestY, y);
    setFractionOfPricePane (toFraction (area, newBottom));
}

// Changes the height of the price pane. The panes below it divide the rest in the same proportions as before.
void PaneLayout::setFractionOfPricePane (double newFraction)
{
    const double stretchOfPanesBelow = (1 - newFraction) / (1 - fractions.front());
    for (double& fraction : fractions)
        fraction *= stretchOfPanesBelow;
    fractions.front() = newFraction;
}

// Remembers the heights of the panes as fractions of the whole height.
void PaneLayout::keepHeights (juce::Range<int> area, const std::vector<juce::Range<int>>& panes)
{
    double top = 0;
    for (size_t pane = 0; pane + 1 < panes.size(); ++pane)
    {
        const auto& paneBelow = panes[pane + 1];
        const double bottom = toFraction (area, paneBelow.getStart() - borderHeight);
        fractions[pane] = bottom - top;
        top = bottom;
    }
    fractions.back() = 1 - top;
}

// Gives a pane below the price pane nearly all of the height there, or takes it back.
void PaneLayout::toggleEnlarged (int pane)
{
    if (getNumPanesBelowPrice() >= 2 && pane >= 1 && pane <= getNumPanesBelowPrice())
        enlargedPane = enlargedPane == pane ? noPane : pane;
}
