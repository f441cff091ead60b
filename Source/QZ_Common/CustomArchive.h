// Settings and panel states of the current user: customArchive.json in his folder.
#pragma once

#include <juce_core/juce_core.h>

class CustomMgr
{
public:
    CustomMgr() = default;
    ~CustomMgr() { clearSingletonInstance(); }

    void load();                                         // for the current user; at each change of user
    bool save();                                         // to the user it was loaded for
    juce::var getValue (const juce::String& key);        // a copy; void when absent
    void setValue (const juce::String& key, const juce::var& value);             // stored at once

    JUCE_DECLARE_SINGLETON (CustomMgr, true)

private:
    bool isLoaded() const { return file != juce::File(); }
    juce::File file;
    juce::NamedValueSet values;
};

using UserSettings = CustomMgr;
