// The tab bars of panels: one row of tabs that scrolls when it is too long, and its relatives with menus, groups of
// tabs and a line below.
#pragma once

#include <memory>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

#include "widgets/TabBarListener.h"

class CHvButton;

struct TabItem
{
    juce::String id {}, text {}, icon {};                // icon: a picture's name in the skin folder
    int groupId = 0;                                     // tabs with the same number above 0 exclude each other
    bool hasMenu = false;                                // opened by an arrow at the right end of the tab
    juce::Image badge {};                                // after the caption
};

class CTabBarComponent : public juce::Component, public juce::Button::Listener
{
public:
    explicit CTabBarComponent (TabBarListener* listener = nullptr);
    ~CTabBarComponent() override;

    int  height = 20;                                    // read by the owner's layout, like the next one
    int  position = 1;                                   // 1 above, 2 below the content
    bool reportsClicksOnCurrentTab = false;

    bool isAboveContent() const { return position == 1; }

    // The tabs. Replacing them reports nothing.
    virtual void loadTabs (const juce::var& description);
    virtual int  setTabs (const std::vector<TabItem>& items);    // turns on the first tab whose id the user may use, else tab 0; returns which
    bool addTab (const TabItem& item);                           // false: without a caption, or there already
    void removeTab (int index);                                  // reports nothing
    void changeTab (int index, const juce::String& id, const juce::String& text);
    int  getNumTabs() const;
    int  findTab (const juce::String& id) const;
    juce::Rectangle<int> getTabScreenBounds (int index) const;

    // The current tab
    int          getCurrentIndex() const;
    juce::String getCurrentTabName() const;                      // its id
    juce::String getCurrentTabText() const;                      // its caption
    void setCurrentIndex (int index);                            // as if clicked
    void selectTabByName (const juce::String& id);               // reports nothing
    void turnOffCurrentTab();                                    // reports nothing
    bool selectPreviousTab();                                    // the one before the current, reports

    // Captions
    void setTabText (int index, const juce::String& text);
    void setTabTexts (const juce::StringArray& texts);
    void restoreTabTexts();                                      // as loaded
    void renameCurrentTab (const juce::String& text);

    void setListener (TabBarListener* listener);

    void paint (juce::Graphics&) override;
    void resized() override;
    void lookAndFeelChanged() override;
    void mouseUp (const juce::MouseEvent&) override;
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;
    void buttonClicked (juce::Button*) override;

protected:
    virtual void handleTabClick (int index);
    virtual void tellListener (int index);                       // that this tab was chosen
    virtual void handleArrowClick (int /*index*/) {}
    virtual void handleMinimizeClick();
    virtual void markAsCurrent (int index);                      // turns the others off, reports nothing
    virtual int  getGapBefore (int /*index*/) const { return 0; }
    virtual int  getWidthOfAddedButtons() const { return 0; }    // of a derived bar, behind the tabs
    virtual void placeAddedButtons (juce::Rectangle<int> /*areaBehindTabs*/) {}

    struct ColourMapping { int buttonId, skinId; };      // of CHvButton, of the skin
    virtual std::vector<ColourMapping> getTabColours() const;
    virtual bool isBoldWhenOn() const { return true; }
    void replaceTabs (const std::vector<TabItem>& items);        // none of them on

    TabEvent makeEvent (int index);
    const TabItem& getTab (int index) const;
    juce::String getTabText (int index) const;                   // as shown
    bool isTabOn (int index) const;
    void setTabOn (int index, bool on);
    void keepInView (int index);                                 // scrolls as little as possible
    juce::Rectangle<int> getTabBounds (int index) const;         // empty when scrolled away

    TabBarListener* listener;

private:
    struct Tab;
    class SmallButton;

    void recreateTabs (const std::vector<TabItem>& items);       // without placing them
    void appendTab (const TabItem& item);
    void toggleContent();
    void layOutTabs();
    void scrollBy (int numTabs);
    int  placeTabs (int room);
    void scrollBackIntoFreeRoom (int room);
    bool isTabInSight (int index, int room) const;
    int  getRoomForTabs() const;                                 // beside the buttons at the right end
    int  getWidthOfTabs (int first, int end) const;

    std::vector<std::unique_ptr<Tab>> tabs;
    juce::StringArray tabHistory;                                // ids of tabs that were current before, the latest last
    std::unique_ptr<SmallButton> scrollLeft, scrollRight, minimizeButton;
    int firstVisibleTab = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CTabBarComponent)
};

// Tabs may have an arrow that opens a menu. Reports through tabClicked.
class CTabBarButtonWithPopupMenu : public CTabBarComponent
{
public:
    using CTabBarComponent::CTabBarComponent;

    void renameTab (const juce::String& oldText, const juce::String& newText);   // when a watch-list group changes

protected:
    void tellListener (int index) override;
    void handleArrowClick (int index) override;
    void handleMinimizeClick() override;

private:
    void tellClick (const TabEvent& event, TabClickKind kind);
};

// Groups of tabs, one of each group on. Every click reports, since they open menus.
class CGroupTabBarComponent : public CTabBarComponent
{
public:
    using CTabBarComponent::CTabBarComponent;

    void paint (juce::Graphics&) override;

protected:
    void handleTabClick (int index) override;
    void markAsCurrent (int index) override;
    int  getGapBefore (int index) const override;
};

// With a line at its lower edge: the period tabs of charts.
class CTabBarWithBorderLine : public CTabBarComponent
{
public:
    using CTabBarComponent::CTabBarComponent;

    void paint (juce::Graphics&) override;
    void paintOverChildren (juce::Graphics&) override;
};

std::unique_ptr<CTabBarWithBorderLine> makeTabBarWithBorderLine (TabBarListener* listener);
