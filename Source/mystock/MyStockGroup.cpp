#include "mystock/MyStockGroup.h"

#include "shell/framework/PageCommands.h"

namespace
{
juce::StringArray without (juce::StringArray list, const juce::StringArray& others)
{
    for (const auto& code : others)
        list.removeString (code, true);
    return list;
}

// The codes of `list` that `others` has, too, in the order of `list`.
juce::StringArray keepShared (const juce::StringArray& list, const juce::StringArray& others) { return without (list, without (list, others)); }
}

bool isDefaultGroup (const juce::String& name) { return name.equalsIgnoreCase (getMyStockGroupName()); }

// A watch list was changed in this program (`here`) and on another device (`there`) since both had the codes `before`.
// The result has what either side added, and lacks what either side removed.
juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there)
{
    if (here == before)
        return there;
    if (there == before)
        return here;

    const auto addedHere = without (without (here, before), there);
    const auto removedHere = without (before, here);
    const auto keptThere = without (there, removedHere);
    const bool isOrderUnchangedHere = keepShared (here, before) == keepShared (before, here);
    juce::StringArray result;
    if (isOrderUnchangedHere)
    {
        result = addedHere;
        result.addArray (keptThere);
        return result;
    }

    // The user has dragged codes to other places here. His order stays, and the codes that the other device added come first.
    result = without (keptThere, here);
    for (const auto& code : here)
        if (keptThere.contains (code, true) || addedHere.contains (code, true))
            result.add (code);
    return result;
}
