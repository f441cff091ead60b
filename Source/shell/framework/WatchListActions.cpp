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

// Adds shares to one of the user's watch lists, or removes them from it. A watch list, also called a group, holds the
// shares that he follows. He is told if this fails and, with `reportsSuccess`, also if it succeeds.
WatchListResult changeGroupAndReport (juce::Component& owner, const juce::StringArray& codes, const GroupName& group,
                                      GroupChange change, const char* messageIfFull, bool reportsSuccess)
{
    // Choose the function that makes the change. It is null if the program runs without watch lists.
    const auto& changeStocks = change == GroupChange::add ? getWatchLists().addStocks : getWatchLists().removeStocks;
    if (changeStocks == nullptr || codes.isEmpty() || group.text.isEmpty())
        return WatchListResult::noGroup;

    // The message appears over `owner`, a part of the window. If the change makes the program delete this part,
    // `ownerPointer` becomes null, and there is no message.
    const juce::Component::SafePointer ownerPointer (&owner);
    const auto result = changeStocks (codes, group);
    const bool wasOwnerDeleted = ownerPointer == nullptr;
    const bool hasFailed = result != WatchListResult::done;
    if (! wasOwnerDeleted && (hasFailed || reportsSuccess))
        reportGroupChange (owner, result, change, messageIfFull);
    return result;
}

// Finds the groups that a menu offers when the user wants to add shares to a group, or to remove them from one. Groups
// are his watch lists, which hold the shares that he follows.
std::vector<GroupName> getOfferedGroups (const juce::StringArray& codes, GroupChange change)
{
    // If the program runs without watch lists, it has no groups to offer.
    const auto& lists = getWatchLists();
    const bool areWatchListsThere = lists.getGroups != nullptr && lists.isInGroup != nullptr;
    if (! areWatchListsThere)
        return {};

    // Several shares can be added to any group, or removed from any.
    auto groups = lists.getGroups();
    if (codes.size() != 1)
        return groups;

    // A single share can only be removed from the groups that have it, and only be added to the others.
    const bool mustHaveShare = change == GroupChange::remove;
    std::erase_if (groups, [&] (const GroupName& group) { return lists.isInGroup (codes[0], group) != mustHaveShare; });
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
