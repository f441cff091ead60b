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

// The codes that are in both lists, in the order of the first.
juce::StringArray keepShared (const juce::StringArray& first, const juce::StringArray& second) { return without (first, without (first, second)); }
}

// A watch list was changed in this program (`here`) and on another device (`there`) since both had the codes `before`.
// The result has what either side added, and lacks what either side removed.
juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there)
{
    if (here == before)
        return there;
    if (there == before)
        return here;

    const auto removedHere = without (before, here);
    const auto addedHere = without (without (here, before), there);
    auto joinedCodes = addedHere;
    joinedCodes.addArray (without (there, removedHere));
    const bool wasOrderChangedHere = keepShared (here, before) != keepShared (before, here);
    if (! wasOrderChangedHere)
        return joinedCodes;

    // The user has dragged codes to other places here. His order stays, and the codes that the other device added come first.
    auto codesInUserOrder = without (joinedCodes, here);
    codesInUserOrder.addArray (keepShared (here, joinedCodes));
    return codesInUserOrder;
}
