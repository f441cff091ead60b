#include "QZ_Common/Activities.h"

#include <dvex/tkhd.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"

JUCE_IMPLEMENT_SINGLETON (QZEvent_Mgr)

// Follows the activities for users. The server has a list of them, and announces when one of them begins or ends.
QZEvent_Mgr::QZEvent_Mgr() : feed (userActivities::subscribe, userActivities::unsubscribe)
{
    feed.addCallback ([this] (const std::string& json, const std::string&)
    {
        const auto change = parsePush (json).value;
        const auto id = readText (change, "eventId");
        const bool isKnown = std::ranges::find (activities, id, &Activity::id) != activities.end();
        if (isKnown)
            setState (id, readInt (change, "status"));
        else if (id.isNotEmpty())
        {
            // The activity is new. Its number and link are needed, too, so the whole list is loaded again.
            reload();
        }
    });

    // After an interruption, announcements may have been missed.
    feed.resumed.add ([this] { reload(); });
    reload();
}

// Asks the library for the activities that are meant for the current user.
void QZEvent_Mgr::reload()
{
    question.ask ([] (JsonCallback callback) { userActivities::get (CUserMgr::getInstance()->getUserId().toStdString(), std::move (callback)); });
}

// Takes the list of activities from the server's answer. Then tells the listeners which activities are new or have another
// state, because they have begun or ended.
void QZEvent_Mgr::readActivities (const juce::var& answer)
{
    // There always are some activities, so an empty list is a failure, too.
    const auto entries = readElements (readNested (answer, "data"));
    const bool hasFailed = readInt (answer, "code") != 200 || entries.isEmpty();
    if (hasFailed)
        return question.askAgainLater();

    std::vector<Activity> listedActivities;
    for (auto& entry : entries)
        listedActivities.push_back ({ readText (entry, "eventId"), readText (entry, "link"), readInt (entry, "number"), readInt (entry, "status") });
    const auto formerActivities = activities;
    activities = listedActivities;

    for (auto& activity : listedActivities)
    {
        const auto former = std::ranges::find (formerActivities, activity.id, &Activity::id);
        const bool isNew = former == formerActivities.end();
        if (isNew || former->state != activity.state)
            callbacks.call (activity.id, activity.state);
    }
}

// The server has announced the state of an activity. The listeners are told if it is another state than before.
void QZEvent_Mgr::setState (const juce::String& id, int state)
{
    const auto activity = std::ranges::find (activities, id, &Activity::id);
    if (activity == activities.end() || activity->state == state)
        return;
    activity->state = state;
    callbacks.call (id, state);
}

juce::String QZEvent_Mgr::getEventId (int number) const
{
    const auto found = std::ranges::find (activities, number, &Activity::number);
    return found != activities.end() ? found->id : juce::String();
}

int QZEvent_Mgr::getEventState (const juce::String& id) const
{
    const auto found = std::ranges::find (activities, id, &Activity::id);
    return found != activities.end() ? found->state : 0;
}

juce::String QZEvent_Mgr::getEventLink (const juce::String& id) const
{
    const auto found = std::ranges::find (activities, id, &Activity::id);
    return found != activities.end() ? found->link : juce::String();
}
