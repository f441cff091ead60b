// The mouse over a chart: it selects and enlarges panes, drags their borders, marks a range of bars, and opens menus and days.
#pragma once

#include "K_Chart/page/ChartMenus.h"
#include "K_Chart/page/PaneLayout.h"

class ChartMouse final : public juce::MouseListener
{
public:
    ChartMouse (QZ_KChart& chart, ChartMenus& menus);
    ~ChartMouse() override;

    void mouseMove (const juce::MouseEvent& event) override;
    void mouseExit (const juce::MouseEvent& event) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDrag (const juce::MouseEvent& event) override;
    void mouseUp (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;

private:
    bool isTakenByDrawings (const juce::MouseEvent& event) const;
    void giveKeyboardToChart (const juce::MouseEvent& press);
    void selectPaneAt (const juce::MouseEvent& event);
    void beginDrag (const juce::MouseEvent& event);
    void toggleCrossHair();
    void paneDoubleClicked (juce::Point<float> position);
    void candlesDoubleClicked (juce::Point<float> position);

    QZ_KChart& chart;
    ChartMenus& menus;
    juce::Point<int> lastPosition;
    int draggedBorder = PaneLayout::noBorder;
};
