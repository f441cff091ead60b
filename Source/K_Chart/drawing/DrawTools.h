// The drawing palette. It lives as long as the program and moves to the chart that opens it.
#pragma once

#include "K_Chart/drawing/ToolTable.h"

class Brush;
class CLine_Manager;
class CSetBrush;

class CDrawLineTools final : public juce::Component
{
public:
    ~CDrawLineTools() override;

    void openOver (juce::Component& page, CLine_Manager& drawings, juce::Point<int> position);

    int getPreferredWidth() const;
    int getPreferredHeight() const;
    int getActiveToolId() const;                         // or noTool; with a tool, the chart leaves the mouse to the drawings
    void releaseTool (int id);
    void releaseAllTools();
    bool isHidePressed() const;
    void updateHideButton (const CLine_Manager& drawings);
    void pressTool (int id);                             // as a click on its button

    void visibilityChanged() override;
    void parentHierarchyChanged() override;
    void parentSizeChanged() override;
    void moved() override { placeBrushPanel(); }
    void lookAndFeelChanged() override;
    void paint (juce::Graphics& g) override;
    void resized() override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDrag (const juce::MouseEvent& event) override;

    JUCE_DECLARE_SINGLETON (CDrawLineTools, true)

private:
    class CDrawItem;

    CDrawLineTools();
    void buttonClicked (CDrawItem& item);
    void turn();                                         // between upright and level
    CDrawItem* findItem (int id) const;
    void openBrush();
    void closeBrush();
    void updateBrushButton();
    void showBrush (bool shown);
    void changeBrushStyle();
    void askToClearBrush();
    void placeBrushPanel();
    void placeOnPage (juce::Point<int> position);
    bool isBrushShown() const;                           // open, and not hidden

    std::vector<std::unique_ptr<CDrawItem>> items;
    juce::ImageButton closeButton;
    std::unique_ptr<Brush> brush;
    std::unique_ptr<CSetBrush> brushPanel;
    juce::WeakReference<CLine_Manager> target;           // the drawings of the chart that opened the palette
    bool isUpright = false;
    juce::ComponentDragger dragger;
    juce::ComponentBoundsConstrainer constrainer;
};
