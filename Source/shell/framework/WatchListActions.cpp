#include "shell/framework/WatchListActions.h"

#include "QZ_Common/PopupMenu.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"

// Tells the user whether shares were added to a watch-list group, or removed from the group. If he has to sign in first, the login opens.
void reportGroupChange (juce::Component& owner, WatchListResult result, GroupChange change, const char* messageIfFull)
{
    if (result == WatchListResult::done)
        showBubbleOver (owner, change == GroupChange::add ? "已添加自选股"_s : "已删除自选股"_s);
    else if (result == WatchListResult::signInNeeded)
        requestLoginDialog ("自选股"_s);
    else if (result == WatchListResult::full)
        showQZMessageBox ("提示"_s, juce::String::fromUTF8 (messageIfFull));
}

// Adds the shares to a watch-list group, or removes them, and tells the user of a failure or, with reportsSuccess, also that it is done.
WatchListResult changeGroupAndReport (juce::Component& owner, const juce::StringArray& codes, const GroupName& group,
                                      GroupChange change, const char* messageIfFull, bool reportsSuccess)
{
    const auto& changeStocks = change == GroupChange::add ? getWatchLists().addStocks : getWatchLists().removeStocks;
    if (changeStocks == nullptr || codes.isEmpty() || group.text.isEmpty())
        return WatchListResult::noGroup;

    const juce::Component::SafePointer ownerPointer (&owner);
    const auto result = changeStocks (codes, group);
    const bool wasOwnerClosed = ownerPointer == nullptr;
    const bool hasFailed = result != WatchListResult::done;
    if (! wasOwnerClosed && (hasFailed || reportsSuccess))
        reportGroupChange (owner, result, change, messageIfFull);
    return result;
}

// The groups to which shares can be added, or from which they can be removed. For a single share, those where this changes nothing are left out.
std::vector<GroupName> getOfferedGroups (const juce::StringArray& codes, GroupChange change)
{
    const auto& lists = getWatchLists();
    const bool areWatchListsThere = lists.getGroups != nullptr && lists.isInGroup != nullptr;
    if (! areWatchListsThere)
        return {};

    auto groups = lists.getGroups();
    const bool shouldBeInGroup = change == GroupChange::add;
    if (codes.size() == 1)
        std::erase_if (groups, [&] (const GroupName& group) { return lists.isInGroup (codes[0], group) == shouldBeInGroup; });
    return groups;
}

// Adds a sub-menu with the groups to which the shares can be added, or from which they can be removed.
void GroupMenus::addTo (PopupMenu& menu, const juce::String& title, int firstId, const juce::StringArray& codes, GroupChange change)
{
    PopupMenu groupMenu;
    groupMenu.textForUsageRecords = "分组"_s;            // as the user's own names of groups are private
    int id = firstId;
    for (const auto& group : getOfferedGroups (codes, change))
    {
        groupMenu.addItem (id, group.text);
        choices.insert_or_assign (id, Choice { group, change, codes });
        ++id;
    }
    if (! groupMenu.isEmpty())
        menu.addSubMenu (title, groupMenu);
}

std::optional<GroupMenus::Choice> GroupMenus::find (int id) const
{
    const auto choice = choices.find (id);
    return choice != choices.end() ? std::optional (choice->second) : std::nullopt;
}

// Adds menu entries that remove other securities from a chart: all of them or, if there are several, each by its name.
void addRemovalOfOverlays (PopupMenu& menu, const juce::StringArray& names, int idOfAll, int idOfFirst)
{
    if (names.size() == 1)
        menu.addItem (idOfAll, "删除叠加品种"_s);
    if (names.size() < 2)
        return;
    PopupMenu removal;
    removal.addItem (idOfAll, "删除全部品种"_s);
    removal.addSeparator();
    for (int i = 0; i < names.size(); ++i)
        removal.addItem (idOfFirst + i, names[i]);
    menu.addSubMenu ("删除叠加品种"_s, removal);
}
