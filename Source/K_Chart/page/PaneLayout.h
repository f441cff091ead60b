// The heights of the panes of a chart: the price pane on top, below it up to eight indicators. Borders that the user dragged
// and an enlarged pane stay as they are, whatever the size of the chart, until a pane comes or goes.
#pragma once

#include <vector>

#include <juce_core/juce_core.h>

class PaneLayout final
{
public:
    static constexpr int maxPanes = 8, borderHeight = 2, noBorder = 0;

    void setCount (int panesBelow);
    int getNumPanesBelow() const { return (int) shares.size() - 1; }
    const std::vector<double>& getShares() const { return shares; }
    void restoreShares (const std::vector<double>& former);                      // those of another number of panes don't count

    // From the top; the price pane first. Between two panes lies a border to drag.
    std::vector<juce::Range<int>> getPanes (juce::Range<int> area) const;
    int findBorder (juce::Range<int> area, int y) const;                         // that above pane 1, 2, ..., or noBorder
    void dragBorder (juce::Range<int> area, int border, int y);

    // Gives pane 1, 2, ... nearly all of the height below the price pane, or takes it back. Nothing happens when it is alone.
    void toggleEnlarged (int pane);

private:
    void shrinkAllButEnlarged (std::vector<juce::Range<int>>& panes) const;
    void setShareOfCandles (double share);
    void keepHeights (juce::Range<int> area, const std::vector<juce::Range<int>>& panes);

    std::vector<double> shares { 1.0 };                  // of the height, the price pane's first
    int enlargedPane = 0;                                // 0: none is
};
