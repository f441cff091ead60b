// The heights of the panes of a chart. What the user has dragged or enlarged stays, whatever the size of the chart, until a pane comes or goes.
#pragma once

#include <vector>

#include <juce_core/juce_core.h>

class PaneLayout final
{
public:
    static constexpr int maxPanes = 8, borderHeight = 2, noBorder = 0, noPane = 0;

    void setCount (int panesBelow);
    int getNumPanesBelowPrice() const { return (int) fractions.size() - 1; }
    const std::vector<double>& getFractions() const { return fractions; }
    void restoreFractions (const std::vector<double>& former);                   // those of another number of panes don't count

    std::vector<juce::Range<int>> getPanes (juce::Range<int> area) const;        // the price pane first
    int findBorder (juce::Range<int> area, int y) const;                         // that above pane 1, 2, ..., or noBorder
    void dragBorder (juce::Range<int> area, int pane, int y);                    // the border above pane 1, 2, ...
    void toggleEnlarged (int pane);                      // pane 1, 2, ... gets nearly all of the height below the price pane

private:
    void shrinkAllButEnlarged (std::vector<juce::Range<int>>& panes) const;
    bool mustResizeAllPanes (int lowerPane) const;
    void resizeAllPanes (juce::Range<int> area, int y);
    void resizeTwoPanes (juce::Range<int> area, int lowerPane, int y);
    void setFractionOfPricePane (double newFraction);
    void keepHeights (juce::Range<int> area, const std::vector<juce::Range<int>>& panes);

    std::vector<double> fractions { 1.0 };               // of the height, the price pane's first
    int enlargedPane = noPane;                           // one below the price pane
};
