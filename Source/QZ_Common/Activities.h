// Activities for users, whose state the server announces.
#pragma once

#include <functional>
#include <vector>

#include <juce_core/juce_core.h>

#include "QZ_Common/CallbackList.h"
#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"

class QZEvent_Mgr
{
public:
    QZEvent_Mgr();                                       // follows the activities of the current user
    ~QZEvent_Mgr() { clearSingletonInstance(); }

    juce::String getEventId (int number) const;          // empty: no such activity
    int getEventState (const juce::String& id) const;    // 0 none, 1 not begun, 2 running, 3 over
    juce::String getEventLink (const juce::String& id) const;

    void reload();                                       // for another user

    using OnStateChanged = std::function<void (const juce::String& id, int state)>;
    int addCallback (OnStateChanged callback) { return callbacks.add (std::move (callback)); }
    void removeCallback (int id) { callbacks.remove (id); }
    [[nodiscard]] CallbackHandle subscribeToChanges (OnStateChanged callback) { return callbacks.subscribe (std::move (callback)); }

    JUCE_DECLARE_SINGLETON (QZEvent_Mgr, true)

private:
    struct Activity { juce::String id {}, link {}; int number = 0, state = 0; };

    void setState (const juce::String& id, int state);
    void readActivities (const juce::var& answer);

    std::vector<Activity> activities;
    CallbackList<const juce::String&, int> callbacks;
    LibraryQuestion question { [this] (const juce::var& answer) { readActivities (answer); } };
    JsonFeed feed;

    JUCE_DECLARE_NON_COPYABLE (QZEvent_Mgr)
};

using Activities = QZEvent_Mgr;
