// Changing a watch-list group and telling the user, and menus for shares: the same in every panel.
#pragma once

#include <map>
#include <optional>

#include "shell/framework/WatchLists.h"

class CBuryPopupMenu;
using PopupMenu = CBuryPopupMenu;

// How it is said that a group is full.
inline constexpr const char* listsFullMessage = "自选股最多可添加200条数据！";
inline constexpr const char* groupFullMessage = "自选股组合最多可添加200只股票！";

// The owner may be gone after this function and after the next one.
void reportGroupChange (juce::Component& owner, WatchListResult result, GroupChange change, const char* messageIfFull);

WatchListResult changeGroupAndReport (juce::Component& owner, const juce::StringArray& codes, const GroupName& group,
                                      GroupChange change, const char* messageIfFull = groupFullMessage, bool reportsSuccess = true);

// Menus with the groups that codes can be added to or removed from. For a single code, each group is in only one of the two.
class GroupMenus
{
public:
    struct Choice { GroupName group; GroupChange change; juce::StringArray codes; };     // codes: those for which the menu was opened

    // Nothing is added where there is no group to choose. Ids count on from the first one.
    void addTo (PopupMenu& menu, const juce::String& title, int firstId, const juce::StringArray& codes, GroupChange change);
    std::optional<Choice> find (int id) const;           // none: an item of another menu

private:
    std::map<int, Choice> choices;
};

// For a chart over whose prices other securities lie. idOfFirst: removes the first of them.
void addRemovalOfOverlays (PopupMenu& menu, const juce::StringArray& names, int idOfAll, int idOfFirst);

std::vector<GroupName> getOfferedGroups (const juce::StringArray& codes, GroupChange change);
