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
    return push.kind == NodePush::deleted ? juce::var() : push.value;
}

RoomLogin readRoom (const juce::var& request)
{
    return { readText (request, "room_id"), readText (request, "user_id"), readText (request, "token") };
}
}

juce::String getPhoneDigestOfUser() { return getPhoneDigest (getPhoneOfUser()); }

// Whoever wants to hear when customer service invites the user to a demonstration adds a callback here.
CallbackList<const RoomLogin&>& demonstrationInvitations()
{
    static CallbackList<const RoomLogin&> listeners;
    return listeners;
}

RemoteRequests::RemoteRequests()
{
    userChangeCallback = subscribeToUserChange (UserChangeStep::userLeaves, [this] { endSubscriptions(); });
}

void RemoteRequests::endSubscriptions()
{
    controlFeed = nullptr;
    demonstrationFeed = nullptr;
}

// Listens to the two requests that customer service can send to the current user: to control his computer, or to show him a demonstration.
void RemoteRequests::followUser()
{
    endSubscriptions();
    const auto phone = getPhoneOfUser();
    const auto key = getPhoneDigest (phone).toStdString();   // the server keeps the requests to a user under this key
    if (key.empty())
        return;                                          // the user has no phone number
    if (getRemoteSessions().startControl != nullptr)     // null: this program offers no remote control
    {
        controlFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteControl::subscribe (key, std::move (callback)); },
                                                  [key] { remoteControl::unsubscribe (key); });
        controlFeed->addCallback ([this, phone] (const auto& json, const auto&) { controlRequested (phone, readRequest (json)); });
    }
    if (getRemoteSessions().showDemonstration != nullptr)    // null: this program offers no demonstrations
    {
        demonstrationFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteDemo::subscribe (key, std::move (callback)); },
                                                        [key] { remoteDemo::unsubscribe (key); });
        demonstrationFeed->addCallback ([this, phone] (const auto& json, const auto&) { demonstrationRequested (phone, readRequest (json)); });
    }
}

// Customer service wants to take over the user's computer. Requests that the user has answered already are sent again, and ignored.
void RemoteRequests::controlRequested (const juce::String& phone, const juce::var& request)
{
    constexpr int notAnswered = 0, unknown = -1;
    const auto room = readRoom (request);
    const bool isUnanswered = readInt (request, "is_accept", unknown) == notAnswered;
    if (getRemoteSessions().isControlRunning() || ! isUnanswered || room.roomId.isEmpty())
        return;
    waitingControl = { phone, room };
    askUserSoon();
}

// Customer service invites the user with this phone number to a demonstration. An invitation without a time is incomplete, and ignored.
void RemoteRequests::demonstrationRequested (const juce::String& phone, const juce::var& request)
{
    const auto room = readRoom (request);
    const bool isComplete = room.roomId.isNotEmpty() && room.userId.isNotEmpty() && room.token.isNotEmpty()
                            && readText (request, "start_time").isNotEmpty();
    if (! isComplete)
        return;
    waitingDemonstration = { phone, room };
    demonstrationInvitations().call (room);              // If the user has the window "服务" open, its button leads to this room now.
    askUserSoon();                                       // whether he wants to join
}

// Asks the user in a moment, and not within the callback that has brought the request: its subscription may end while he reads the question.
void RemoteRequests::askUserSoon() { callLater (*this, [this] { askAboutNextRequest(); }); }

// Asks the user about a request of customer service that waits for his answer, and then about the next one.
void RemoteRequests::askAboutNextRequest()
{
    const bool isAnyWaiting = waitingControl || waitingDemonstration;
    if (isQuestionOpen || ! isAnyWaiting)
        return;
    const juce::WeakReference self (this);
    isQuestionOpen = true;
    if (waitingControl)
        askAboutControl();
    else
        askAboutDemonstration();
    if (self == nullptr)
        return;
    isQuestionOpen = false;
    askUserSoon();
}

static bool isForCurrentUser (const juce::String& phone) { return phone == getPhoneOfUser(); }

template <typename Request> Request takeOut (std::optional<Request>& waitingRequest) { return *std::exchange (waitingRequest, {}); }

// Asks the user about a request of customer service. Returns the room in which it waits for him.
// None: he refuses, or another user has logged in, perhaps while the question was open.
std::optional<RoomLogin> RemoteRequests::askForConsent (std::optional<Request>& waitingRequest, const std::function<bool()>& askUser)
{
    auto request = takeOut (waitingRequest);             // waitingRequest is empty now, until customer service sends another request
    const juce::WeakReference self (this);
    const bool hasAgreed = isForCurrentUser (request.phone) && askUser();
    if (self == nullptr)                                 // deleted while the question was open, and waitingRequest with it
        return {};
    const bool isRequestedAgain = waitingRequest && waitingRequest->phone == request.phone;
    if (isRequestedAgain)                                // Another request to the same user came while the question was open.
        request = takeOut (waitingRequest);              // The user's answer counts for the newer request.
    if (! hasAgreed || ! isForCurrentUser (request.phone))
        return {};
    return request.room;
}

// Whether the user lets customer service control his computer. By refusing, he also takes back an earlier consent that wasn't used yet.
static bool askUserForControl()
{
    const auto& sessions = getRemoteSessions();
    const bool hasAgreed = sessions.askConsent();
    if (! hasAgreed)
        runCallback (sessions.endControl);
    return hasAgreed;
}

static void refuseControl (const std::string& phone) { dvex::QZdata_postControl (phone, refused, {}, {}, {}); }

// Starts the remote control unless it runs already, and tells customer service how to reach the user's computer.
static void startControl (const std::string& phone, const RoomLogin& room)
{
    const auto& sessions = getRemoteSessions();
    if (sessions.isControlRunning())
        return;
    sessions.startControl (room, [phone] (const juce::String& address, const juce::String& session)
    {
        dvex::QZdata_postControl (phone, ready, address.toStdString(), session.toStdString(), {});
    });
}

// Asks the user whether customer service may control his computer. If he agrees, both meet in a room on the server.
void RemoteRequests::askAboutControl()
{
    if (getRemoteSessions().isControlRunning())
        return waitingControl.reset();
    const auto phoneOfUser = waitingControl->phone.toStdString();        // askForConsent empties waitingControl
    if (const auto roomIfAgreed = askForConsent (waitingControl, askUserForControl))
        startControl (phoneOfUser, *roomIfAgreed);
    else
        refuseControl (phoneOfUser);
}

void RemoteRequests::askAboutDemonstration()
{
    if (const auto room = askForConsent (waitingDemonstration, getRemoteSessions().askInvitation))
        getRemoteSessions().showDemonstration (*room);
}
