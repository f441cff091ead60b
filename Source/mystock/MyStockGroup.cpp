#include "mystock/MyStockGroup.h"

#include "shell/framework/PageCommands.h"

bool isDefaultGroup (const juce::String& name) { return name.equalsIgnoreCase (getDefaultGroup().text); }

namespace
{
juce::StringArray without (juce::StringArray codes, const juce::StringArray& unwantedCodes)
{
    for (const auto& code : unwantedCodes)
        codes.removeString (code, true);
    return codes;
}

// Puts new codes in front of a list, apart from those that it has already.
juce::StringArray addInFront (const juce::StringArray& newCodes, const juce::StringArray& codes)
{
    auto result = without (newCodes, codes);
    result.addArray (codes);
    return result;
}

// The codes that are in both lists, in the order of the first.
juce::StringArray keepShared (const juce::StringArray& first, const juce::StringArray& second) { return without (first, without (first, second)); }

// Whether the user has put codes that were in the list before into another order.
bool wasOrderChanged (const juce::StringArray& before, const juce::StringArray& now) { return keepShared (before, now) != keepShared (now, before); }

// Sorts codes as they stand in another list. Codes that aren't in that list come first.
juce::StringArray putInOrderOf (const juce::StringArray& other, const juce::StringArray& codes)
{
    return addInFront (codes, keepShared (other, codes));
}
}

// Joins what the user has changed in a watch list, a list of shares that he follows, in this program (`here`) and on
// another device (`there`). `before` is the list without either change. All three lists hold the codes of the shares.
juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there)
{
    if (here == before)
        return there;
    if (there == before)
        return here;

    // Both have changed: what was added or removed here is also added to the other device's list, or removed from it.
    const auto addedHere = without (here, before);
    const auto removedHere = without (before, here);
    const auto joined = addInFront (addedHere, without (there, removedHere));

    // If the user has put the shares into another order here, this order counts.
    return wasOrderChanged (before, here) ? putInOrderOf (here, joined) : joined;
}
