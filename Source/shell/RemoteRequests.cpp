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

// The phone number by which customer service knows the current user.
juce::String getPhoneOfUser()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->phone : juce::String();
}

// The request in a message of the server. Void: the message only says that a request was deleted.
juce::var readRequest (const std::string& json)
{
    const auto push = parsePush (json);
    const bool isRequest = push.kind == NodePush::changed || push.kind == NodePush::set;
    return isRequest ? push.value : juce::var();
}

RoomLogin readRoom (const juce::var& request)
{
    return { readText (request, "room_id"), readText (request, "user_id"), readText (request, "token") };
}
}

juce::String getAssistanceKey() { return getAssistanceKey (getPhoneOfUser()); }

// Whoever wants to hear when customer service invites the user to a demonstration adds a callback here.
CallbackList<const RoomLogin&>& demonstrationInvitations()
{
    static CallbackList<const RoomLogin&> listeners;
    return listeners;
}

RemoteRequests::RemoteRequests()
{
    userChangeCallback = subscribeToUserChange (UserChangeStep::endSubscriptions, [this] { endSubscriptions(); });
}

RemoteRequests::~RemoteRequests() = default;

void RemoteRequests::endSubscriptions()
{
    controlFeed = nullptr;
    demonstrationFeed = nullptr;
}

// Listens to the requests of customer service to the current user, whom it knows by his phone number.
void RemoteRequests::followUser()
{
    endSubscriptions();
    const auto phone = getPhoneOfUser();
    const auto key = getAssistanceKey().toStdString();
    if (key.empty())
        return;                                          // the user has no phone number

    if (isOffered (getRemoteSessions().startAssistance))
    {
        controlFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteControl::subscribe (key, std::move (callback)); },
                                                  [key] { remoteControl::unsubscribe (key); });
        controlFeed->addCallback ([this, phone] (const std::string& json, const std::string&) { controlRequested (phone, readRequest (json)); });
    }
    if (isOffered (getRemoteSessions().showDemonstration))
    {
        demonstrationFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteDemo::subscribe (key, std::move (callback)); },
                                                        [key] { remoteDemo::unsubscribe (key); });
        demonstrationFeed->addCallback ([this, phone] (const std::string& json, const std::string&)
        {
            demonstrationRequested (phone, readRequest (json));
        });
    }
}

// Customer service wants to take over the user's computer. Requests that the user has answered already are sent again, and ignored.
void RemoteRequests::controlRequested (const juce::String& phone, const juce::var& request)
{
    constexpr int notAnswered = 0, unknown = -1;
    const auto room = readRoom (request);
    const bool isUnanswered = readInt (request, "is_accept", unknown) == notAnswered;
    if (getRemoteSessions().isAssistanceRunning() || ! isUnanswered || room.roomId.isEmpty())
        return;
    waitingControl = { phone, room };
    askSoon();
}

// Customer service invites the user to a demonstration.
void RemoteRequests::demonstrationRequested (const juce::String& phone, const juce::var& request)
{
    const auto room = readRoom (request);
    const bool isComplete = room.roomId.isNotEmpty() && room.userId.isNotEmpty() && room.token.isNotEmpty()
                            && readText (request, "start_time").isNotEmpty();
    if (! isComplete)
        return;
    waitingDemonstration = { phone, room };
    demonstrationInvitations().call (room);
    askSoon();
}

// While the question is open, the subscription that brought the request may end. It can't do so within its own callback, so the question comes later.
void RemoteRequests::askSoon() { callLater (*this, [this] { askAboutNextRequest(); }); }

// Asks the user about a waiting request. If he still reads another question, this function is called again after his answer.
void RemoteRequests::askAboutNextRequest()
{
    const bool isAnyWaiting = waitingControl || waitingDemonstration;
    if (isUserAsked || ! isAnyWaiting)
        return;

    isUserAsked = true;
    const juce::WeakReference self (this);
    if (waitingControl)
        askAboutControl();
    else
        askAboutDemonstration();

    const bool hasProgramEnded = self == nullptr;
    if (hasProgramEnded)
        return;
    isUserAsked = false;
    askSoon();
}

// Asks the user about the waiting request, and removes it. Returns the room to enter, or none if he refuses.
std::optional<RoomLogin> RemoteRequests::askForConsent (std::optional<Request>& waitingRequest, const std::function<bool()>& askUser)
{
    const auto phone = waitingRequest->phone;
    const juce::WeakReference self (this);
    bool hasAgreed = false;
    if (phone == getPhoneOfUser())
        hasAgreed = askUser();
    const bool hasProgramEnded = self == nullptr;
    if (hasProgramEnded)
        return {};

    // A newer request may have come while the user read the question. His answer counts for that request, too, unless it is meant for another user.
    const auto latestRequest = *waitingRequest;
    const bool isForAnotherUser = latestRequest.phone != phone;
    if (isForAnotherUser)
        return {};

    waitingRequest.reset();
    const bool isSameUser = phone == getPhoneOfUser();
    return hasAgreed && isSameUser ? std::optional (latestRequest.room) : std::nullopt;
}

// Asks whether customer service may take over the computer, and sends the answer, under the phone number of the user who was asked.
void RemoteRequests::askAboutControl()
{
    const auto& sessions = getRemoteSessions();
    if (sessions.isAssistanceRunning())                  // after an earlier request
    {
        waitingControl.reset();
        return;
    }

    const auto phone = waitingControl->phone.toStdString();
    const auto room = askForConsent (waitingControl, [&sessions]
    {
        const bool hasAgreed = sessions.askConsent();
        if (! hasAgreed)
            runCallback (sessions.endAssistance);        // the user may have agreed to an earlier request, and still wait for the adviser
        return hasAgreed;
    });

    if (! room)
    {
        dvex::QZdata_postControl (phone, refused, {}, {}, {});
        return;
    }
    const bool hasAdviserComeMeanwhile = sessions.isAssistanceRunning();
    if (hasAdviserComeMeanwhile)
        return;
    sessions.startAssistance (*room, [phone] (const juce::String& address, const juce::String& session)
    {
        dvex::QZdata_postControl (phone, ready, address.toStdString(), session.toStdString(), {});
    });
}

void RemoteRequests::askAboutDemonstration()
{
    if (const auto room = askForConsent (waitingDemonstration, getRemoteSessions().askInvitation))
        getRemoteSessions().showDemonstration (*room);
}
