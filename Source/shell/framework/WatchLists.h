// What every panel may use of the watch lists, whose folder fills this in at start. What is null here is not offered.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "QZ_Common/CallbackList.h"
#include "shell/framework/ComponentParams.h"
#include "widgets/TabBars.h"

// A type of its own, so that no code can be passed for a group.
struct GroupName
{
    explicit GroupName (const juce::String& name = {}) : text (name) {}
    juce::String text;
};

enum class WatchListResult { done = 0, noGroup = 1, present = 2, signInNeeded = 3, notAllowed = 4, full = 5, emptyName = 6, reservedName = 8 };
enum class WatchListChange { created = 0, deleted = 1, changed = 2 };            // what became of a group; changed: codes or name
enum class GroupChange { add, remove };                                          // what is to be done with shares and a group

struct ChosenStock
{
    juce::String code {}, name {};
    juce::StringArray codes {};                                                  // the list it was in
};

struct WatchLists
{
    std::function<std::vector<GroupName>()> getGroups;                           // in the user's order
    std::function<juce::StringArray (const GroupName& group)> getGroupStocks;
    std::function<bool (const juce::String& code)> isMyStock;                    // in any group
    std::function<bool (const juce::String& code, const GroupName& group)> isInGroup;
    std::function<WatchListResult (const juce::StringArray& codes, const GroupName& group)> addStocks, removeStocks;
    CallbackList<WatchListChange, GroupName, GroupName> changed;                 // group, previous name
    std::map<juce::String, juce::String> replacedNames;                          // former names of groups -> their new names

    std::function<void()> manageGroups;
    std::function<GroupName()> chooseGroup;                                      // an empty name: cancelled
    // An empty group: the codes are from another list, from which nothing can be removed.
    std::function<void (const juce::StringArray& codes, const juce::StringArray& selected, const GroupName& group)> openBatchOperation;
    std::function<void (const GroupName& group)> showAddStockDialog;
    std::function<ChosenStock()> showStockSelectDialog;                          // an empty code: cancelled
    std::function<void (const juce::String& code)> showHistoryRiseFallDialog;

    // The bar with a tab for each group ("MyStockTabBar"). It follows changes of the groups and of the user by itself.
    std::function<std::unique_ptr<CTabBarComponent> (TabBarListener* listener, bool withAddButton)> makeTabBar;
};

WatchLists& getWatchLists();

GroupName getDefaultGroup();                             // "自选股", which every user has
std::vector<GroupName> getWatchListGroups();             // nothing where watch lists aren't offered, like the next two functions
juce::StringArray getStocksOfGroup (const GroupName& group);
bool isInAnyWatchList (const juce::String& code);

juce::String getPresentGroupName (juce::String group);   // of a group that may have been renamed

// The group that one tab of a panel shows. The default group takes the place of one that is gone.
class ShownGroup
{
public:
    explicit ShownGroup (std::unique_ptr<CTabBarComponent>& tabBar);

    const juce::String& getName() const { return name; }
    void choose (const juce::String& group) { name = group; }
    void restore (const juce::String& group);            // when the panel comes back; empty: nothing was kept
    void onLoginChanged();

private:
    void replaceIfGone();
    void changeName (const juce::String& newName);

    std::unique_ptr<CTabBarComponent>& tabBar;                                   // of the panel, which may get it later
    juce::String name;
    CallbackHandle changes;
};

juce::String getNeighbourStock (const ComponentParams& shown, int step);         // -1: the one before, 1: the next; empty: none
void showGroupMenu (juce::Component& owner, const TabEvent& tab, std::function<void (const juce::String& group)> onChosen);
