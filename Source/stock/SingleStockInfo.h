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
    BaseComponent* getContent() const { return tabPanel.get(); }                 // null while the column is hidden

    void tabChanged (const TabEvent& tab) override;
    bool keyPressed (const juce::KeyPress& key) override;
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override { return {}; }       // the chart has the keyboard
    void setVisible (bool shouldBeVisible) override;
    void resized() override;

private:
    // Lies behind the panels, and scrolls with them. Its grey shows in the gaps between them as lines.
    struct ScrolledPart final : juce::Component
    {
        ScrolledPart() { setOpaque (true); }
        void paint (juce::Graphics& g) override { g.fillAll (juce::Colour (0xff585858)); }
    };
    struct ScrollArea final : juce::Viewport
    {
        bool keyPressed (const juce::KeyPress&) override { return false; }       // Page Up and Page Down are the chart's
        void visibleAreaChanged (const juce::Rectangle<int>&) override { onScrolled(); }
        std::function<void()> onScrolled;
    };

    void showFiguresOf (const juce::String& code);
    void loadTabs();
    void selectTabChosenLast();
    void showPanelOfCurrentTab();
    void showPanelOfTab (int tab);
    void placeTabPanel();

    CStockInfoFive orders;
    CStockInfoDetail figures;
    InnerPanel tabPanel { *this };                                               // the panel of the open tab
    ScrolledPart scrolledPart;                                                   // holds the three, and scrolls if the column is low
    ScrollArea viewport;

    juce::var tabDescription;
    juce::Array<juce::var> settingsOfTabPanels;
    int shownTab = -1;                                                           // -1: no panel is made
    bool showsIndex = false;
};
