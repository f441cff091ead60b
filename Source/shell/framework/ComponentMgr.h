// The hub: delivers commands to panels by name, later, on the message thread. It holds panels weakly.
#pragma once

#include <deque>
#include <map>

#include "shell/framework/ComponentCommand.h"

class BaseComponent;

class CComponentMgr
{
public:
    ~CComponentMgr();

    void registerComponent (const juce::String& name, BaseComponent& component);         // a later component takes the name over
    void unregisterComponent (const juce::String& name, const BaseComponent& component); // only while the name is still its own
    void stopCommandsTo (const juce::Component& page);           // its panels get no more commands, also of those that were posted already

    BaseComponent* find (const juce::String& name) const;        // null: nobody has the name
    bool postToComponent (const ComponentCommand& command);      // to its receiver; false when nobody has the name
    bool broadcast (const ComponentCommand& command);            // to all that follow this number of this sender; false: nobody
    void postToWebBrowsers (const ComponentCommand& command);    // to all WebBrowser... panels and the web dialog

    void post (BaseComponent& receiver, const ComponentCommand& command);        // whatever its name
    void deliverNow();                                           // what was posted, and what that leads to

    std::function<void (const ComponentCommand&)> sendToWebDialog; // set by the web dialog

    JUCE_DECLARE_SINGLETON (CComponentMgr, true)

private:
    CComponentMgr() = default;

    struct Posted
    {
        juce::int64 number;
        juce::WeakReference<BaseComponent> receiver;
        juce::String json;
    };

    void deliver (juce::int64 number);
    void deliverNext();

    std::deque<Posted> waiting;
    juce::int64 lastNumber = 0;
    std::map<juce::String, juce::WeakReference<BaseComponent>> components;

    JUCE_DECLARE_NON_COPYABLE (CComponentMgr)
};
