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

// The user's watch list, the stocks that he keeps an eye on, has groups with names. A page may remember a group by a
// name that he has changed since then, even several times. This finds the present name.
juce::String getPresentGroupName (juce::String group)
{
    // Each former name leads to the one that replaced it.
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
// Finds the security (a share, for instance) that stands `step` places after another one in a list, or before it if
// `step` is negative. After the last one, the list begins again. The result is empty if there is no other security.
juce::String getNeighbour (const juce::StringArray& codes, const juce::String& code, int step)
{
    const int place = codes.indexOf (code), count = codes.size();
    if (place < 0 || count < 2)
        return {};

    // Whole rounds through the list lead back to the same place. `count` is added because the rest may be negative.
    const int stepWithoutRounds = step % count;
    return codes[(place + stepWithoutRounds + count) % count];
}

bool isInWatchList (const ComponentParams& shown)
{
    return shown.typeLinkage == ComponentParams::watchListGroup && getWatchLists().getGroupStocks != nullptr && ! isGone (shown.sourceLinkage);
}

// The user can remove a stock from his watch list while he looks at it. So that Page Up and Page Down still lead to its
// neighbours, this returns a copy of the list in which the stock has its former place.
juce::StringArray putBack (const juce::String& removedCode, const juce::StringArray& watchList, const juce::StringArray& formerWatchList)
{
    // The former list tells the order. What else was removed since then is left out.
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

// Finds what comes before (step -1) or after (step 1) a stock in the exchange's list of all stocks. Indices and sectors
// have lists of their own. The result is empty if there is no neighbour.
juce::String getNeighbourAtExchange (const juce::String& code, int step)
{
    v1::ObjInfo neighbour;
    if (! v1::QZdata_GetGoodsinfo (neighbour, code.toStdString(), step))
        return {};

    // After the last one comes the first, so that a single one is its own neighbour.
    const juce::String neighbourCode (neighbour.code);
    const bool isOnlyOneInList = neighbourCode == code;
    return isOnlyOneInList ? juce::String() : neighbourCode;
}

juce::StringArray getNamesOfGroups()
{
    juce::StringArray names;
    for (const auto& group : getWatchListGroups())
        names.add (group.text);
    return names;
}

// The user has clicked the arrow of a tab, which opens a menu. This says where the menu opens, and how it looks.
juce::PopupMenu::Options placeMenuAtTab (juce::Component& owner, const TabEvent& tab)
{
    // It opens right at the tab, and covers the panel that the tabs belong to. This panel is above or below the tabs.
    using Options = juce::PopupMenu::Options;
    const auto placeOfTab = tab.bar.getTabScreenBounds (tab.index);
    const auto towardsPanel = tab.bar.isAboveContent() ? Options::PopupDirection::downwards : Options::PopupDirection::upwards;

    // If the owner is deleted while the menu is open, the user's choice has no effect.
    return Options().withDeletionCheck (owner)
                    .withTargetScreenArea (placeOfTab)
                    .withPreferredPopupDirection (towardsPanel)
                    .withMaximumNumColumns (1)
                    .withStandardItemHeight (23)
                    .withMinimumWidth (100);
}
}

// Page Up (step -1) and Page Down (step 1) lead from the stock on show to its neighbour in the list in which the user
// has chosen it. Returns the code of this neighbour, or an empty text if there is none.
juce::String getNeighbourStock (const ComponentParams& shown, int step)
{
    if (shown.code.isEmpty() || step == 0)
        return {};

    // The user may have changed his watch list since then. Its present state counts.
    if (isInWatchList (shown))
        return getNeighbourInWatchList (shown, step);

    // Of any other list, the codes were kept when he chose the stock. Without them, the list of the exchange has to do.
    if (shown.stockList.contains (shown.code))
        return getNeighbour (shown.stockList, shown.code, step);
    return getNeighbourAtExchange (shown.code, step);
}

// Opens a menu at a tab, in which the user chooses one of his groups for this tab. Groups are his watch lists, which
// hold the shares that he follows.
void showGroupMenu (juce::Component& owner, const TabEvent& tab, std::function<void (const juce::String& group)> onChosen)
{
    const auto groups = getNamesOfGroups();
    if (groups.isEmpty())
        return;

    // The tab has the name of the group that it shows. If there is no such group, the first one gets the tick.
    const int tickedGroup = std::max (0, groups.indexOf (tab.text));

    // The user's own names of groups are private. The usage records only say that he has chosen a group (分组).
    PopupMenu menu (&owner);
    menu.textForUsageRecords = "分组"_s;
    constexpr bool isEnabled = true;
    for (int i = 0; i < groups.size(); ++i)
        menu.addItem (i + 1, groups[i], isEnabled, i == tickedGroup);

    menu.showAsync (placeMenuAtTab (owner, tab), owner, [groups, onChosen] (juce::Component&, int id)
    {
        // The id 0 means that the user has chosen nothing. The chosen group may have been deleted meanwhile.
        const bool wasMenuClosed = id == 0;
        if (! wasMenuClosed && ! isGone (groups[id - 1]))
            onChosen (groups[id - 1]);
    });
}
