#include "mystock/MyStockGroup.h"

namespace
{
juce::StringArray without (juce::StringArray list, const juce::StringArray& others)
{
    for (const auto& code : others)
        list.removeString (code, true);
    return list;
}

// In the order of `list`.
juce::StringArray common (const juce::StringArray& list, const juce::StringArray& others) { return without (list, without (list, others)); }
}

juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there)
{
    if (here == before)
        return there;
    if (there == before)
        return here;

    const auto added = without (without (here, before), there);
    const auto removed = without (before, here);
    const auto keptThere = without (there, removed);

    juce::StringArray result;
    if (common (here, before) == common (before, here))
    {
        result = added;
        result.addArray (keptThere);
    }
    else                                                 // codes were dragged here: the order here counts, new codes from there come first
    {
        result = without (keptThere, here);
        for (const auto& code : here)
            if (keptThere.contains (code, true) || added.contains (code, true))
                result.add (code);
    }
    return result;
}
