// The tabs of the open pages. When they don't fit, a button switches between the first and the newest ones.
#pragma once

#include "shell/PageManager.h"
#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"

// One tab: icon, caption and, on all but the home page, a close mark.
class ButtonWithCloseComponent final : public juce::Component
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual juce::String getTabTitle (const PageRecord& page) = 0;
        virtual void tabClicked (ButtonWithCloseComponent& tab) = 0;             // on its caption
        virtual void tabClosed (ButtonWithCloseComponent& tab) = 0;              // may delete the tab
    };

    ButtonWithCloseComponent (Listener& listener, const PageRecord& record);

    const PageRecord& getPage() const { return page; }
    void setPage (const PageRecord& newPage) { page = newPage; }                 // another page that shares the tab
    void setSelected (bool shouldBeSelected);
    void refreshCaption();                                                       // the page may show another security now
    void setCaption (const juce::String& text);
    int getPreferredWidth() const;

    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    int getCaptionX() const;
    void updateLook();
    void setHovered (bool shouldBeHovered);

    Listener& listener;
    PageRecord page;
    DoubleClickCountsOnce<CHvButton> captionButton;      // the next tab comes to lie under the mouse that closed one
    DoubleClickCountsOnce<juce::ImageButton> closeButton;
    std::vector<juce::Image> closeImages;
    bool closable, selected = false, hovered = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (ButtonWithCloseComponent)
};

class LabelPageComponent final : public juce::Component, public CPageMgr::Listener, private ButtonWithCloseComponent::Listener
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual juce::String getStockName() = 0;                                 // of the page on show
        virtual juce::String getWebTitle() = 0;
        virtual void openPageByFile (const juce::String& file) = 0;
        virtual void pageClosed (bool wasShown) = 0;
    };

    LabelPageComponent();
    ~LabelPageComponent() override;

    bool canOpen (const juce::String& file);                                     // called before a page is loaded; tells the user if there is no room
    void onPageAdded (const PageRecord& page) override;

    juce::String getCurrentPage() const;
    void refreshCurrentTab();                                                    // fetches its caption again
    void setCurrentTabCaption (const juce::String& caption);
    void closePages (const juce::StringArray& files);                            // those not allowed any more
    void closeAllButFirst();                                                     // and opens the first, which is the home page
    void setListener (Listener* newListener) { listener = newListener; }

    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    using Tabs = std::vector<ButtonWithCloseComponent*>;

    juce::String getTabTitle (const PageRecord& page) override;
    void tabClicked (ButtonWithCloseComponent& tab) override;
    void tabClosed (ButtonWithCloseComponent& tab) override;

    ButtonWithCloseComponent* findTab (const PageRecord& page) const;
    void addTab (const PageRecord& page);
    void closeTabsOf (const juce::StringArray& files);
    void select (ButtonWithCloseComponent& tab);
    void scrollToOtherEnd();
    void moveToSecondPlace (const ButtonWithCloseComponent& tab);
    int getWidthOfAllTabs() const;
    Tabs chooseTabsToShow (int widthOfAllTabs) const;
    void placeSideBySide (const Tabs& shownTabs);
    juce::Rectangle<int> placeMoreButton (juce::Rectangle<int> area);
    void layOut();
    void layOutWithCurrentTabInView();
    void bringIntoView (const ButtonWithCloseComponent& tab);
    void updateMoreButton();

    std::vector<std::unique_ptr<ButtonWithCloseComponent>> tabs;
    ButtonWithCloseComponent* currentTab = nullptr;
    juce::ImageButton moreButton;                                                // shows the hidden tabs
    bool isScrolledToEnd = false;                                                // false: the last tabs are hidden if there is no room for all
    int freeWidth = 0;                                                           // right of the last tab
    Listener* listener = nullptr;
};
