#include "shell/framework/WatchLists.h"

#include <dvex/lookups.h>

#include "QZ_Common/PopupMenu.h"
#include "shell/framework/PageCommands.h"

WatchLists& getWatchLists()
{
    static WatchLists watchLists;
    return watchLists;
}

// Calls a function of the watch lists. Where they aren't offered, the result is empty, or false.
template <typename Function, typename... Arguments> static auto callIfOffered (const Function& function, const Arguments&... arguments)
{
    return function != nullptr ? function (arguments...) : typename Function::result_type();
}

GroupName getDefaultGroup() { return GroupName (getMyStockGroupName()); }
std::vector<GroupName> getWatchListGroups() { return callIfOffered (getWatchLists().getGroups); }
juce::StringArray getStocksOfGroup (const GroupName& group) { return callIfOffered (getWatchLists().getGroupStocks, group); }
bool isInAnyWatchList (const juce::String& code) { return callIfOffered (getWatchLists().isMyStock, code); }

// The group was deleted or renamed, perhaps on another device, or it was the former user's.
static bool isGone (const juce::String& name)
{
    const auto& getGroups = getWatchLists().getGroups;
    return getGroups != nullptr && std::ranges::none_of (getGroups(), [&] (const GroupName& group) { return group.text == name; });
}

// The present name of a group that may have been renamed, even several times, since the user left the page that shows it.
juce::String getPresentGroupName (juce::String group)
{
    const auto& replacedNames = getWatchLists().replacedNames;
    while (isGone (group) && replacedNames.contains (group))
        group = replacedNames.at (group);
    return group;
}

// Keeps the name of the group that a panel shows, at first the default group. Groups are the user's watch lists, which
// hold the shares that he follows. The panel may create its tab bar later, so this refers to the panel's pointer.
ShownGroup::ShownGroup (std::unique_ptr<CTabBarComponent>& panelTabBar) : tabBar (panelTabBar), name (getDefaultGroup().text)
{
    // The function below runs whenever any group has changed. `formerName` is its name before the change.
    changes = getWatchLists().changed.subscribe ([this] (WatchListChange change, const GroupName& newName, const GroupName& formerName)
    {
        const bool isGroupOnShow = formerName.text == name;
        if (! isGroupOnShow)
            return;

        // If the group was deleted, the panel shows the default group instead.
        const bool wasDeleted = change == WatchListChange::deleted;
        changeName (wasDeleted ? getDefaultGroup().text : newName.text);
    });
}

// The user has put the shares that he follows into groups, and a panel shows one of them. When he comes back to the
// panel, this makes it show the same group as before. An empty name means that there is nothing to restore.
void ShownGroup::restore (const juce::String& group)
{
    if (group.isEmpty())
        return;

    // Meanwhile, he may have given the group another name.
    changeName (getPresentGroupName (group));

    // If he has deleted it, the group that every user has takes its place.
    replaceIfGone();
}

void ShownGroup::onLoginChanged() { replaceIfGone(); }

void ShownGroup::replaceIfGone()
{
    if (isGone (name))
        changeName (getDefaultGroup().text);
}

// A panel shows a group of shares that the user follows, and one of its tabs bears the name of the group. This writes
// another name on that tab, because the user has renamed the group, or because the panel shows another group now.
void ShownGroup::changeName (const juce::String& newName)
{
    // Only a tab bar of this class has a tab for a group. renameTab() finds the tab by its old name.
    if (auto* bar = dynamic_cast<CTabBarButtonWithPopupMenu*> (tabBar.get()))
        bar->renameTab (name, newName);
    name = newName;
}

namespace
{
// The code that stands so many places after this one, or before it if the step is negative. The list goes round in a circle.
juce::String getNeighbour (const juce::StringArray& codes, const juce::String& code, int step)
{
    const int place = codes.indexOf (code), count = codes.size();
    if (place < 0 || count < 2)
        return {};
    const int steps = step % count;                      // between -count and count
    return codes[(place + steps + count) % count];
}

bool isInWatchList (const ComponentParams& shown)
{
    return shown.typeLinkage == ComponentParams::watchListGroup && getWatchLists().getGroupStocks != nullptr && ! isGone (shown.sourceLinkage);
}

// Puts a removed security back into its former place in a watch list, and returns the new list.
juce::StringArray putBack (const juce::String& removedCode, const juce::StringArray& watchList, const juce::StringArray& formerWatchList)
{
    juce::StringArray codes;
    for (const auto& code : formerWatchList)
        if (code == removedCode || watchList.contains (code))
            codes.add (code);
    return codes;
}

// Page Up and Page Down lead from the share on show to its neighbours in a watch list, which holds the shares that the
// user follows. This finds the neighbour: -1 is a step up in the list, and 1 a step down.
juce::String getNeighbourInWatchList (const ComponentParams& shown, int step)
{
    // Copy the codes of all shares in the watch list. `sourceLinkage` is its name.
    auto codes = getWatchLists().getGroupStocks (GroupName (shown.sourceLinkage));

    // If the user has removed the share from the watch list while looking at it, the copy gets the share back at its
    // former place. `stockList` has the codes from before the removal.
    const auto& formerCodes = shown.stockList;
    if (! codes.contains (shown.code))
        codes = putBack (shown.code, codes, formerCodes);
    return getNeighbour (codes, shown.code, step);
}

// The neighbour among all securities of the same kind, in the order of the exchange. Empty: there is no other security of that kind.
juce::String getNeighbourAtExchange (const juce::String& code, int step)
{
    v1::ObjInfo neighbour;
    if (! v1::QZdata_GetGoodsinfo (neighbour, code.toStdString(), step))
        return {};
    const juce::String neighbourCode (neighbour.code);
    const bool isOnlyOneOfItsKind = neighbourCode == code;
    return isOnlyOneOfItsKind ? juce::String() : neighbourCode;
}

juce::StringArray getNamesOfGroups()
{
    juce::StringArray names;
    for (const auto& group : getWatchListGroups())
        names.add (group.text);
    return names;
}

// The menu belongs to the owner, and opens at the tab, over the panel's content.
juce::PopupMenu::Options placeMenuAtTab (juce::Component& owner, const TabEvent& tab)
{
    using Options = juce::PopupMenu::Options;
    return Options().withDeletionCheck (owner)
                    .withTargetScreenArea (tab.bar.getTabScreenBounds (tab.index))
                    .withPreferredPopupDirection (tab.bar.isAboveContent() ? Options::PopupDirection::downwards : Options::PopupDirection::upwards)
                    .withMaximumNumColumns (1)
                    .withStandardItemHeight (23)
                    .withMinimumWidth (100);
}
}

// Page Up (-1) and Page Down (1) lead to the neighbour of the security on show, in the list in which it was chosen. Empty: it has none.
juce::String getNeighbourStock (const ComponentParams& shown, int step)
{
    if (shown.code.isEmpty() || step == 0)
        return {};
    if (isInWatchList (shown))
        return getNeighbourInWatchList (shown, step);
    if (shown.stockList.contains (shown.code))
        return getNeighbour (shown.stockList, shown.code, step);
    return getNeighbourAtExchange (shown.code, step);
}

// Opens a menu of all watch-list groups at a tab. The group whose name the tab shows is ticked, or else the first one.
void showGroupMenu (juce::Component& owner, const TabEvent& tab, std::function<void (const juce::String& group)> onChosen)
{
    const auto groups = getNamesOfGroups();
    if (groups.isEmpty())
        return;
    const int tickedGroup = std::max (0, groups.indexOf (tab.text));
    PopupMenu menu (&owner);
    menu.textForUsageRecords = "分组"_s;                 // as the user's own names of groups are private
    for (int i = 0; i < groups.size(); ++i)
        menu.addItem (i + 1, groups[i], true, i == tickedGroup);

    menu.showAsync (placeMenuAtTab (owner, tab), owner, [groups, onChosen] (juce::Component&, int id)
    {
        const bool wasMenuClosed = id == 0;
        if (! wasMenuClosed && ! isGone (groups[id - 1]))
            onChosen (groups[id - 1]);
    });
}
