#include "shell/framework/WatchListActions.h"

#include "QZ_Common/PopupMenu.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"

void reportGroupChange (juce::Component& owner, WatchListResult result, bool add, const char* fullText)
{
    if (result == WatchListResult::done)
        showBubbleOver (owner, add ? "已添加自选股"_s : "已删除自选股"_s);
    else if (result == WatchListResult::signInNeeded)
        requestLoginDialog ("自选股"_s);
    else if (result == WatchListResult::full)
        showQZMessageBox ("提示"_s, juce::String::fromUTF8 (fullText));
}

WatchListResult changeGroupOf (juce::Component& owner, const juce::StringArray& codes, const GroupName& group,
                               bool add, const char* fullText, bool saysDone)
{
    const auto& change = add ? getWatchLists().addStocks : getWatchLists().removeStocks;
    if (! change || codes.isEmpty() || group.text.isEmpty())
        return WatchListResult::noGroup;

    const juce::Component::SafePointer alive (&owner);
    const auto result = change (codes, group);           // its listeners may close the panel
    if (alive != nullptr && (saysDone || result != WatchListResult::done))
        reportGroupChange (owner, result, add, fullText);
    return result;
}

std::vector<GroupName> getOfferedGroups (const juce::StringArray& codes, bool toRemove)
{
    const auto& lists = getWatchLists();
    if (! lists.getGroups || ! lists.isInGroup)
        return {};

    auto groups = lists.getGroups();
    if (codes.size() == 1)
        std::erase_if (groups, [&] (const GroupName& group) { return lists.isInGroup (codes[0], group) != toRemove; });
    return groups;
}

void GroupMenus::addTo (CBuryPopupMenu& menu, const juce::String& title, int firstId, const juce::StringArray& codes, bool add)
{
    CBuryPopupMenu groups;
    groups.recordedText = "分组"_s;                      // names of groups are private
    for (int id = firstId; const auto& group : getOfferedGroups (codes, ! add))
    {
        groups.addItem (id, group.text);
        choices.insert_or_assign (id++, Choice { group, add, codes });
    }
    if (! groups.isEmpty())
        menu.addSubMenu (title, groups);
}

std::optional<GroupMenus::Choice> GroupMenus::find (int id) const
{
    const auto choice = choices.find (id);
    return choice != choices.end() ? std::optional (choice->second) : std::nullopt;
}
