// One watch list, and how two devices' changes of it come together.
#pragma once

#include "shell/framework/WatchLists.h"

struct MyStockGroup
{
    GroupName name {};
    juce::StringArray codes {};                          // in the user's order

    bool isNamed (const GroupName& other) const { return name.text.equalsIgnoreCase (other.text); }
};

bool isDefaultGroup (const juce::String& name);          // 自选股, which always exists

// `before` is what both sides started from. What either added or removed since then stays added or removed, and the order
// is this side's if this side changed it.
juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there);
