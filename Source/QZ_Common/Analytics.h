// Client of the usage analytics. Without a collection host (servers.ini) it drops everything it is given.
// Events wait in UserCustom/sensor.temp and go out from a thread of their own.
#pragma once

#include <memory>

#include <juce_core/juce_core.h>

class Analytics
{
public:
    Analytics();
    ~Analytics();

    struct Start { juce::File queueFile {}; juce::String address {}, distinctId {}; };           // distinctId: of the device or user
    void start (const Start& settings);                  // nothing with an empty address
    void stop();                                         // what was not sent stays in the queue

    using Properties = juce::NamedValueSet;              // texts, numbers, bools
    void registerProperties (const Properties& properties);                      // go along with every event from now on
    void track (const juce::String& event, const Properties& properties = {});
    void login (const juce::String& userId);
    void clearLogin (const juce::String& distinctId);
    void flush();                                        // sends now

    JUCE_DECLARE_SINGLETON (Analytics, true)

private:
    class Sender;
    std::unique_ptr<Sender> sender;                      // null: nothing is collected
    Properties commonProperties;                         // of every event

    JUCE_DECLARE_NON_COPYABLE (Analytics)
};
