// Panels that hold one other panel and change it: by the tabs of a bar, or by the kind of the page's security.
#pragma once

#include "shell/framework/InnerPanel.h"
#include "shell/framework/WatchLists.h"

class CombineComponent : public BaseComponent
{
public:
    explicit CombineComponent (const PanelContext& context);

    BaseComponent* getContent() const { return content.get(); }

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;                                     // the tab, and the state of its panel
    void commandArrived (const ComponentCommand& command) override;
    void onLoginChanged() override;
    int getMinimizeMode() const override { return getInnermostCombination().minimizeMode; }
    int getCollapsedHeight() const override;

    void tabClicked (const TabEvent& tab, TabClickKind kind) override;
    void tabChanged (const TabEvent& tab) override;
    bool wantsMinimizeButton() const override { return getInnermostCombination().minimizeMode != noMinimizeButton; }

    bool keyPressed (const juce::KeyPress& key) override;
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override;
    void resized() override;

protected:
    virtual void showInitialTab (const juce::var& settings);                     // the bar and the first panel

    void showContentAt (int tabIndex, bool waitsForCommand = false);             // true: the panel shows nothing until it is told its group
    void showGroupInWatchList (const juce::String& group) { content.showGroup (group); }
    std::optional<int> getFormerTab() const;
    void markTab (int index);                                                    // reports nothing
    void makeTabBar (const juce::var& settings);

    juce::Array<juce::var> contents;                                             // settings of the panels, one for each tab

private:
    enum class SecurityKind { none = -1, index = 0, stock = 1, sector = 2 };

    BaseComponent* getMainInnerPanel() const override { return content.get(); }
    static SecurityKind getKind (const juce::String& code);
    void makeTabs (const juce::var& settings);
    PanelContext makeContext (const juce::String& panelName) const;
    void showAssociatedContent (const juce::var& entryInPageFile);
    bool showContent (const juce::String& name, const juce::var& settings, bool waitsForCommand = false);
    void openTab (int index) { showContentAt (index), markTab (index); }
    void openGroup (int tabIndex, const juce::String& group);
    const CombineComponent& getInnermostCombination() const;
    void toggleMinimized();
    bool isMinimized() const { return minimizeMode == minimized; }
    bool followsPanelWithKeyboard() const;

    const PanelContext pageContext;
    InnerPanel content { *this };
    int shownTab = -1;                                                           // the tab whose panel is shown
    std::map<SecurityKind, juce::var> associations;                              // which panel belongs to a security, from the page file
    SecurityKind securityKind = SecurityKind::none;
    ShownGroup shownGroup { tabBar };
};

// What page files call "CombineComponent": it may have a tab for each watch-list group, and opens on the list that the page asks for.
class CombineComponentEx : public CombineComponent
{
public:
    using CombineComponent::CombineComponent;

    void tabClicked (const TabEvent& tab, TabClickKind kind) override;

protected:
    void showInitialTab (const juce::var& settings) override;

private:
    void makeMyStockTabBar (const juce::var& description, bool showsAddButton);
    int  findTabOf (const juce::String& panelName) const;
    std::optional<int> findInitialTab (int requestedList) const;
    std::optional<int> findTabOfList (int kindOfList) const;
    void recordTabUse (const juce::String& tabText) const;
};
