#include "mystock/MyStockGroup.h"

namespace
{
// The codes of `list` that are, or are not, in `others`.
juce::StringArray filtered (const juce::StringArray& list, const juce::StringArray& others, bool wanted)
{
    juce::StringArray result;
    for (const auto& code : list)
        if (others.contains (code, true) == wanted)
            result.add (code);
    return result;
}
}

juce::StringArray joinChanges (const juce::StringArray& before, const juce::StringArray& here, const juce::StringArray& there)
{
    if (here == before)
        return there;
    if (there == before)
        return here;

    const auto added = filtered (filtered (here, before, false), there, false);
    const auto removed = filtered (before, here, false);
    const auto keptThere = filtered (there, removed, false);

    juce::StringArray result;
    if (filtered (here, before, true) == filtered (before, here, true))
    {
        result = added;
        result.addArray (keptThere);
    }
    else                                                 // codes were dragged here: the order here counts, new codes from there come first
    {
        result = filtered (keptThere, here, false);
        for (const auto& code : here)
            if (keptThere.contains (code, true) || added.contains (code, true))
                result.add (code);
    }
    return result;
}
