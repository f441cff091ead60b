// Settings of the program, whoever uses it: UserCustom/config.
// Keys: "log_level" (name of a level), "net_type_name" (0 default network, 1 backup network), "device_id".
#pragma once

#include <juce_events/juce_events.h>

class AppConfig : private juce::Timer
{
public:
    AppConfig();
    ~AppConfig() override;

    juce::var getValue (const juce::String& key) const;  // void when absent
    void setValue (const juce::String& key, const juce::var& value);             // written soon after
    bool save();                                         // now; false when the file could not be written

    JUCE_DECLARE_SINGLETON (AppConfig, true)

private:
    void timerCallback() override { save(); }

    juce::File file;                                     // where it was loaded from
    juce::NamedValueSet values;
    bool hasUnsavedValues = false;
};
