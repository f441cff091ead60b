#include "shell/RemoteRequests.h"

#include <dvex/assistance.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "widgets/Callback.h"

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
    return push.kind == NodePush::changed || push.kind == NodePush::set ? push.value : juce::var();
}

RoomLogin readRoom (const juce::var& request)
{
    return { readText (request, "room_id"), readText (request, "user_id"), readText (request, "token") };
}
}

juce::String getAssistanceKey() { return getAssistanceKey (getPhone()); }

CallbackList<const RoomLogin&>& demonstrationInvitations()
{
    static CallbackList<const RoomLogin&> listeners;
    return listeners;
}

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

    // A request is handled on the next turn: it opens a dialog, which may end the subscription that the request came from.
    const auto later = [this] (void (RemoteRequests::*handle) (const juce::String&, const juce::var&))
    {
        return [this, handle, phone = getPhone()] (const std::string& json, const std::string&)
        {
            if (const auto request = readRequest (json); request.isObject())
                callLater (*this, [this, handle, phone, request] { (this->*handle) (phone, request); });
        };
    };

    if (getRemoteSessions().startAssistance)
    {
        controls = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteControl::subscribe (key, std::move (callback)); },
                                               [key] { remoteControl::unsubscribe (key); });
        controls->addCallback (later (&RemoteRequests::controlRequested));
    }
    if (getRemoteSessions().showDemonstration)
    {
        demonstrations = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteDemo::subscribe (key, std::move (callback)); },
                                                     [key] { remoteDemo::unsubscribe (key); });
        demonstrations->addCallback (later (&RemoteRequests::demonstrationRequested));
    }
}

void RemoteRequests::controlRequested (const juce::String& phone, const juce::var& request)
{
    const auto room = readRoom (request);
    const bool isUnanswered = readInt (request, "is_accept", -1) == 0;
    if (getRemoteSessions().isAssistanceRunning() || ! isUnanswered || room.roomId.isEmpty())
        return;
    control = { phone, room };
    answerNext();
}

void RemoteRequests::demonstrationRequested (const juce::String& phone, const juce::var& request)
{
    const auto room = readRoom (request);
    if (room.roomId.isEmpty() || room.userId.isEmpty() || room.token.isEmpty() || readText (request, "start_time").isEmpty())
        return;
    demonstration = { phone, room };
    demonstrationInvitations().call (room);
    answerNext();
}

void RemoteRequests::answerNext()
{
    if (asking || ! (control || demonstration))
        return;

    asking = true;
    const juce::WeakReference self (this);
    if (control)
        answerControl();
    else
        answerDemonstration();
    if (self == nullptr)
        return;
    asking = false;
    callLater (*this, [this] { answerNext(); });         // not at once: the program may be ending
}

// The room that the user wants to enter: the latest that came for him.
std::optional<RoomLogin> RemoteRequests::ask (std::optional<Request>& waiting, const std::function<bool()>& question)
{
    auto request = *std::exchange (waiting, {});
    if (request.phone != getPhone())
        return {};

    const juce::WeakReference self (this);
    const bool accepted = question();
    if (self == nullptr)
        return {};
    if (waiting && waiting->phone == request.phone)
        request = *std::exchange (waiting, {});
    return accepted && request.phone == getPhone() ? std::optional (request.room) : std::nullopt;
}

// The answer belongs to the number that was asked, also when somebody else has signed in meanwhile.
void RemoteRequests::answerControl()
{
    if (getRemoteSessions().isAssistanceRunning())
        return control.reset();                          // the adviser has come while this request waited

    const auto phone = control->phone.toStdString();
    bool declined = false;
    const auto room = ask (control, [&declined]
    {
        declined = ! getRemoteSessions().askConsent();
        return ! declined;
    });
    if (declined)
        runCallback (getRemoteSessions().endAssistance);         // takes back a former yes, too

    if (! room)
        dvex::QZdata_postControl (phone, refused, {}, {}, {});
    else if (! getRemoteSessions().isAssistanceRunning())
        getRemoteSessions().startAssistance (*room, [phone] (const juce::String& address, const juce::String& session)
        {
            dvex::QZdata_postControl (phone, ready, address.toStdString(), session.toStdString(), {});
        });
}

void RemoteRequests::answerDemonstration()
{
    if (const auto room = ask (demonstration, getRemoteSessions().askInvitation))
        getRemoteSessions().showDemonstration (*room);
}
