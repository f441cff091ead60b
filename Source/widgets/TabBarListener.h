// What a tab bar tells the panel it belongs to.
#pragma once

#include <juce_core/juce_core.h>

class CTabBarComponent;

struct TabEvent
{
    CTabBarComponent& bar;
    int index;                                           // 0 or -1 when no tab was clicked
    juce::String id, text;                               // id: what the panel acts on; text: the caption

    bool isMinimizeButton() const { return id.isEmpty() && text == "minimized"; }
    bool isClickBesideTabs() const { return text.isEmpty(); }
};

enum class TabClickKind
{
    tab = 0,
    popupArrow = 1,
    watchListGroup = 101,
    addStock = 102
};

class TabBarListener
{
public:
    virtual ~TabBarListener() = default;

    // Another tab, the minimise button, or a click beside the tabs (no text).
    virtual void tabChanged (const TabEvent& /*tab*/) {}
    virtual void tabClicked (const TabEvent& /*tab*/, TabClickKind /*kind*/) {}   // bars with menus only
    virtual bool wantsMinimizeButton() const { return false; }
};
