#include "QZ_Common/Activities.h"

#include <dvex/tkhd.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"

JUCE_IMPLEMENT_SINGLETON (QZEvent_Mgr)

QZEvent_Mgr::QZEvent_Mgr() : feed (userActivities::subscribe, userActivities::unsubscribe)
{
    feed.addCallback ([this] (const std::string& json, const std::string&)
    {
        const auto change = parsePush (json).value;
        const auto id = readText (change, "eventId");
        if (find (id) != nullptr)
            setState (id, readInt (change, "status"));
        else if (id.isNotEmpty())
            reload();                                    // a new activity: its number and link are needed too
    });
    feed.resumed.add ([this] { reload(); });             // changes may have been missed
    reload();
}

QZEvent_Mgr::~QZEvent_Mgr() { clearSingletonInstance(); }

// Asks the library for the activities that are meant for the current user.
void QZEvent_Mgr::reload()
{
    question.ask ([] (JsonCallback callback)
    {
        const auto* user = CUserMgr::getInstance()->getCurrentUser();
        const auto userId = user != nullptr ? user->userId.toStdString() : std::string();
        userActivities::get (userId, std::move (callback));
    });
}

void QZEvent_Mgr::readActivities (const juce::var& answer)
{
    const auto entries = readElements (readNested (answer, "data"));
    if (readInt (answer, "code") != 200 || entries.isEmpty())                    // the list is never empty: activities that are over are in it, too
        return question.askAgainLater();

    const auto formerActivities = std::exchange (activities, {});
    for (auto& entry : entries)
        activities.push_back ({ readText (entry, "eventId"), readText (entry, "link"), readInt (entry, "number"), readInt (entry, "status") });

    const auto newActivities = activities;               // a copy: whoever hears of one may have the list loaded again
    for (auto& activity : newActivities)
    {
        const auto former = std::find_if (formerActivities.begin(), formerActivities.end(), [&] (auto& other) { return other.id == activity.id; });
        if (former == formerActivities.end() || former->state != activity.state)
            callbacks.call (activity.id, activity.state);
    }
}

void QZEvent_Mgr::setState (const juce::String& id, int state)
{
    for (auto& activity : activities)
        if (activity.id == id && activity.state != state)
        {
            activity.state = state;
            return callbacks.call (id, state);
        }
}

const QZEvent_Mgr::Activity* QZEvent_Mgr::find (const juce::String& id) const
{
    const auto found = std::find_if (activities.begin(), activities.end(), [&] (auto& activity) { return activity.id == id; });
    return found != activities.end() ? &*found : nullptr;
}

juce::String QZEvent_Mgr::getEventId (int number) const
{
    const auto found = std::find_if (activities.begin(), activities.end(), [&] (auto& activity) { return activity.number == number; });
    return found != activities.end() ? found->id : juce::String();
}

int QZEvent_Mgr::getEventState (const juce::String& id) const
{
    const auto* activity = find (id);
    return activity != nullptr ? activity->state : 0;
}

juce::String QZEvent_Mgr::getEventLink (const juce::String& id) const
{
    const auto* activity = find (id);
    return activity != nullptr ? activity->link : juce::String();
}

int QZEvent_Mgr::addCallback (std::function<void (const juce::String&, int)> onStateChanged) { return callbacks.add (std::move (onStateChanged)); }

void QZEvent_Mgr::removeCallback (int id) { callbacks.remove (id); }

CallbackHandle QZEvent_Mgr::subscribeToChanges (std::function<void (const juce::String&, int)> onStateChanged)
{
    return callbacks.subscribe (std::move (onStateChanged));
}
