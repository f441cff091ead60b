// The strip below a chart that offers its indicators: plain texts, several of them on at once, and one more button.
#pragma once

#include <functional>

#include "widgets/Buttons.h"
#include "widgets/TabBars.h"

// (caption turned on, the one it replaced); the second is empty unless exactly one went off
using SelectionChange = std::function<void (const juce::String& selected, const juce::String& replaced)>;

class subTabBarComponent : public CTabBarComponent, private juce::AsyncUpdater
{
public:
    subTabBarComponent();
    ~subTabBarComponent() override;

    int  setTabs (const std::vector<TabItem>& items) override;       // turns none of them on, and returns -1
    void updateToggles (const juce::StringArray& ids);               // exactly these on; reports nothing to the listener
    juce::StringArray getToggledTexts() const;
    SelectionChange onSelectionChanged;                              // later, when the owner has set all toggles

    void paintOverChildren (juce::Graphics&) override;

protected:
    void handleTabClick (int index) override;                        // a click on a tab that is on does nothing
    std::vector<ColourMapping> getTabColours() const override;
    bool isBoldWhenOn() const override { return false; }

private:
    void tellOwnerLater() { triggerAsyncUpdate(); }                  // once for all changes until then
    void handleAsyncUpdate() override;

    juce::StringArray textsOnAtLastReport;                           // by onSelectionChanged
};

class BtnContent : public juce::Component, private TabBarListener
{
public:
    struct listener
    {
        virtual ~listener() = default;
        virtual void btnContentClicked (const juce::String& id) = 0; // of an entry, or the text of the extra button
    };

    BtnContent();

    // No extra text: no such button.
    void setContent (const std::vector<TabItem>& items, const juce::String& extraText = {}, const juce::Image& image = {},
                     const juce::Image& imageOver = {});
    void updateToggles (const juce::StringArray& ids)  { tabBar.updateToggles (ids); }
    juce::StringArray getToggledTexts() const          { return tabBar.getToggledTexts(); }
    int getPreferredHeight() const                     { return tabBar.height; }

    SelectionChange onSelectionChanged;
    bool drawTopLine = false;
    listener* owner = nullptr;

    void paint (juce::Graphics&) override;
    void resized() override;
    void lookAndFeelChanged() override { updateButtonColours(); }

private:
    void updateButtonColours();
    void tabChanged (const TabEvent& tab) override;

    subTabBarComponent tabBar;
    SubHvButton extraButton { {}, SubHvButton::roundedOutline };
};
