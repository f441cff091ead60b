#include "shell/framework/WatchListActions.h"

#include "QZ_Common/PopupMenu.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"

// Tells the user that shares were added to one of his watch lists, or removed from it, or what keeps him from that: he
// has to sign in first, or the list is full. A watch list holds the shares that he follows.
void reportGroupChange (juce::Component& owner, WatchListResult result, GroupChange change, const char* messageIfFull)
{
    // If he has to sign in, the login window opens. The usage records note what has asked for it: a watch list (自选股).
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

// Adds a sub-menu in which the user chooses the group that the shares are added to, or removed from. Groups are his
// watch lists, which hold the shares that he follows.
void GroupMenus::addTo (PopupMenu& menu, const juce::String& title, int firstId, const juce::StringArray& codes, GroupChange change)
{
    // The user's own names of groups are private. The usage records only say that he has chosen a group (分组).
    PopupMenu groupMenu;
    groupMenu.textForUsageRecords = "分组"_s;

    // Remember what each entry of the menu stands for. find() reads this when the user has chosen one.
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

// A chart can show the prices of other stocks over those of its own ("overlays"). This adds an entry to the chart's
// menu that removes them. If there are several, it is a sub-menu, in which the user can also remove a single one.
void addRemovalOfOverlays (PopupMenu& menu, const juce::StringArray& names, int idOfAll, int idOfFirst)
{
    const auto removeOverlays = "删除叠加品种"_s, removeAll = "删除全部品种"_s;
    if (names.size() == 1)
        menu.addItem (idOfAll, removeOverlays);
    if (names.size() < 2)
        return;

    PopupMenu subMenu;
    subMenu.addItem (idOfAll, removeAll);
    subMenu.addSeparator();

    // When the user chooses an entry, its id tells which stock to remove.
    for (int i = 0; i < names.size(); ++i)
        subMenu.addItem (idOfFirst + i, names[i]);
    menu.addSubMenu (removeOverlays, subMenu);
}
