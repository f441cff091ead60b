#include "shell/RemoteRequests.h"

#include <dvex/assistance.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"

namespace
{
enum ControlAnswer { ready = 1, refused = 2 };

juce::String getPhone()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->phone : juce::String();
}

// The request inside a push, or nothing when it is none.
juce::var readRequest (const std::string& json)
{
    const auto push = parseNode (json);
    return push.kind == NodePush::changed || push.kind == NodePush::set ? parseJson (push.content) : juce::var();
}

RoomLogin readRoom (const juce::var& request) { return { readText (request, "room_id"), readText (request, "user_id"), readText (request, "token") }; }
}

juce::String getAssistanceKey() { return getAssistanceKey (getPhone()); }

RemoteRequests::RemoteRequests()
{
    userEnds = keepUserChangeCallback (UserChangeStep::endSubscriptions, [this] { endSubscriptions(); });
}

RemoteRequests::~RemoteRequests() = default;

void RemoteRequests::endSubscriptions()
{
    controls = nullptr;
    demonstrations = nullptr;
}

void RemoteRequests::followUser()
{
    endSubscriptions();
    const auto key = getAssistanceKey().toStdString();
    if (key.empty())
        return;

    // The answers open dialogs, which may end the subscription they came from: on the next turn.
    const auto later = [this] (void (RemoteRequests::*handle) (const juce::var&))
    {
        return [this, handle] (const std::string& json, const std::string&)
        {
            if (const auto request = readRequest (json); request.isObject())
                juce::MessageManager::callAsync ([self = juce::WeakReference (this), handle, request]
                {
                    if (self != nullptr)
                        (self->*handle) (request);
                });
        };
    };

    if (getRemoteSessions().startAssistance)
    {
        controls = std::make_unique<Feed> ([key] (Feed::Callback callback) { yckz::subscribe (key, std::move (callback)); }, [key] { yckz::unsubscribe (key); });
        controls->addCallback (later (&RemoteRequests::controlRequested));
    }
    if (getRemoteSessions().showDemonstration)
    {
        demonstrations = std::make_unique<Feed> ([key] (Feed::Callback callback) { ycys::subscribe (key, std::move (callback)); }, [key] { ycys::unsubscribe (key); });
        demonstrations->addCallback (later (&RemoteRequests::demonstrationRequested));
    }
}

void RemoteRequests::controlRequested (const juce::var& request)
{
    auto& sessions = getRemoteSessions();
    const auto room = readRoom (request);
    if (sessions.isAssistanceRunning() || readInt (request, "is_accept", 404) != 0 || room.roomId.isEmpty())
        return;
    controlRoom = room;
    if (asking)
        return;

    // The answer belongs to the number that was asked, also when somebody else has signed in meanwhile.
    const auto phone = getPhone().toStdString();
    if (phone.empty())
        return;

    asking = true;
    const juce::WeakReference self (this);
    const bool accepted = sessions.askConsent();
    if (self != nullptr)
        asking = false;

    if (! accepted)
        dvex::QZdata_postControl (phone, refused, {}, {}, {});
    else if (self != nullptr)
        sessions.startAssistance (controlRoom, [phone] (const juce::String& address, const juce::String& session)
        {
            dvex::QZdata_postControl (phone, ready, address.toStdString(), session.toStdString(), {});
        });
}

void RemoteRequests::demonstrationRequested (const juce::var& request)
{
    const auto room = readRoom (request);
    if (room.roomId.isEmpty() || room.userId.isEmpty() || room.token.isEmpty() || readText (request, "start_time").isEmpty())
        return;
    demonstrationRoom = room;
    if (asking)
        return;

    asking = true;
    const juce::WeakReference self (this);
    const bool accepted = getRemoteSessions().askInvitation();
    if (self != nullptr)
        asking = false;
    if (accepted && self != nullptr)
        getRemoteSessions().showDemonstration (demonstrationRoom);
}
