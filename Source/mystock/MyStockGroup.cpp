#include "mystock/MyStockGroup.h"

#include "shell/framework/PageCommands.h"

bool isDefaultGroup (const juce::String& name) { return name.equalsIgnoreCase (getMyStockGroupName()); }

namespace
{
juce::StringArray without (juce::StringArray codes, const juce::StringArray& unwantedCodes)
{
    for (const auto& code : unwantedCodes)
        codes.removeString (code, true);
    return codes;
}

juce::StringArray join (juce::StringArray first, const juce::StringArray& second)
{
    first.addArray (second);
    return first;
}

// The codes that are in both lists, in the order of the first.
juce::StringArray keepShared (const juce::StringArray& first, const juce::StringArray& second) { return without (first, without (first, second)); }

bool haveSameOrder (const juce::StringArray& a, const juce::StringArray& b) { return keepShared (a, b) == keepShared (b, a); }

// Sorts codes as they stand in another list. Codes that aren't in that list come first.
juce::StringArray sortLike (const juce::StringArray& other, const juce::StringArray& codes)
{
    return join (without (codes, other), keepShared (other, codes));
}
}

// Joins the changes that the user has made to a watch list in this program and on another device.
juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there)
{
    if (here == before)
        return there;
    if (there == before)
        return here;
    const auto addedHere = without (here, before), removedHere = without (before, here);
    const auto joinedCodes = join (without (addedHere, there), without (there, removedHere));
    return haveSameOrder (here, before) ? joinedCodes : sortLike (here, joinedCodes);
}
