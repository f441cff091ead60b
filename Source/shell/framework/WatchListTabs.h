// What the watch lists lend to panels that show them, which know nothing of their manager. Their folder fills this in at
// start; until then there are no groups.
#pragma once

#include <functional>
#include <memory>

#include "widgets/TabBars.h"

struct WatchListTabs
{
    std::function<juce::StringArray()> getGroups;                                // names, in the user's order

    // The bar with a tab for each group ("MyStockTabBar"). It follows changes of the groups and of the user by itself.
    std::function<std::unique_ptr<CTabBarComponent> (TabBarListener* listener, bool withAddButton)> makeTabBar;
};

WatchListTabs& getWatchListTabs();

// The menu of all groups at a tab, with the group ticked that the tab names. The owner may be gone before a choice.
void showGroupMenu (juce::Component& owner, const TabEvent& tab, std::function<void (const juce::String& group)> onChosen);
