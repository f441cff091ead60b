// The column beside a chart: order book, figures and, chosen by a tab, one more panel of the same security.
#pragma once

#include "shell/framework/InnerPanel.h"
#include "stock/StockInfoPanels.h"

class SingleVarietyInformation : public BaseComponent
{
public:
    explicit SingleVarietyInformation (const PanelContext& context);
    ~SingleVarietyInformation() override;

    void applyLayoutParams (const juce::var& settings) override;
    void commandArrived (const ComponentCommand& command) override;
    void reloadData() override;
    void setStockCode (const juce::String& code) override;
    juce::String getStockCode() const override { return params.code; }
    BaseComponent* getContent() const { return content.get(); }                  // of the current tab, or null

    void tabChanged (const TabEvent& tab) override;
    bool keyPressed (const juce::KeyPress& key) override;
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override { return {}; }       // the chart has the keyboard
    void setVisible (bool shouldBeVisible) override;
    void resized() override;

private:
    class Layer;
    struct ScrollArea final : juce::Viewport
    {
        bool keyPressed (const juce::KeyPress&) override { return false; }       // Page Up and Page Down are the chart's
        void visibleAreaChanged (const juce::Rectangle<int>&) override { onScrolled(); }
        std::function<void()> onScrolled;
    };

    void showFiguresOf (const juce::String& code);
    void changeTabs (bool isForIndex);
    void selectTabChosenLast();
    void showPanelOfCurrentTab();
    void showPanelOfTab (int tab);
    void placeContent();

    CStockInfoFive orders;
    CStockInfoDetail figures;
    InnerPanel content { *this };
    std::unique_ptr<Layer> layer;                                                // what scrolls when the window is low
    ScrollArea viewport;

    juce::Rectangle<int> contentArea;                                            // in the layer
    juce::var tabDescription;
    juce::Array<juce::var> contents;                                             // settings of the panels, one per tab
    int shownTab = -1;                                                           // -1: no panel is made
    bool showsIndex = false;
};
