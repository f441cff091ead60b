// One watch list, and how two devices' changes of it come together.
#pragma once

#include "shell/framework/WatchLists.h"

struct MyStockGroup
{
    GroupName name {};
    juce::StringArray codes {};                          // in the user's order

    bool isNamed (const GroupName& other) const { return name.text.equalsIgnoreCase (other.text); }
};

// The group of this name in a vector of groups, or null.
template <typename Groups> auto* findGroup (Groups& groups, const GroupName& name)
{
    const auto found = std::ranges::find_if (groups, [&] (const MyStockGroup& group) { return group.isNamed (name); });
    return found == groups.end() ? nullptr : &*found;
}

bool isDefaultGroup (const juce::String& name);          // 自选股, which always exists

// Joins what two devices made of the same list. The order is this device's if the user has changed it here.
juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there);
