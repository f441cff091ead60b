// What the quotation lists use of the watch lists, whose folder stands above this one and fills this in at start. What is
// missing here is not offered: no menu entry, no key, no colour.
#pragma once

#include <functional>
#include <vector>

#include <juce_core/juce_core.h>

// A group is never swapped with a code.
struct GroupName
{
    explicit GroupName (const juce::String& name = {}) : text (name) {}
    juce::String text;
};

enum class WatchListResult { done = 0, noGroup = 1, present = 2, signInNeeded = 3, notAllowed = 4, full = 5, emptyName = 6, reservedName = 8 };

struct WatchLists
{
    std::function<std::vector<GroupName>()> getGroups;                           // in the user's order
    std::function<bool (const juce::String& code)> isMyStock;                    // in any group
    std::function<bool (const juce::String& code, const GroupName& group)> isInGroup;
    std::function<WatchListResult (const juce::StringArray& codes, const GroupName& group)> addStocks, removeStocks;

    std::function<void()> manageGroups;
    std::function<void (const juce::StringArray& codes, const std::vector<int>& selected)> openBatchOperation;   // positions in codes
    std::function<void (const juce::String& code)> showHistoryRiseFallDialog;
};

WatchLists& getWatchLists();
