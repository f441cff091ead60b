// Where the panes of a chart stand on its page: the candles on top, the indicators below, and between them borders to drag.
#pragma once

#include "K_Chart/page/ChartIndicators.h"
#include "K_Chart/page/PaneLayout.h"

class ChartPanes final
{
public:
    static constexpr int candles = ChartIndicators::candles, none = -2;          // other panes count from 0

    ChartPanes (CK_MainBlock& pane, const ChartIndicators& shown) : pricePane (pane), indicators (shown) {}

    void setArea (juce::Rectangle<int> allPanes);
    juce::Rectangle<int> getArea() const { return area; }
    void arrange();                                      // also when a pane came or went
    std::function<void()> onArranged;

    int findPane (juce::Point<int> position) const;      // its number, candles or none
    int findBorder (int y) const { return layout.findBorder (area.getVerticalRange(), y); }
    void dragBorder (int border, int y);
    void toggleEnlarged (int pane);
    juce::var getHeights() const;                        // as the user dragged the borders
    void restoreHeights (const juce::var& heights);

private:
    CK_MainBlock& pricePane;
    const ChartIndicators& indicators;
    PaneLayout layout;
    juce::Rectangle<int> area;
};
