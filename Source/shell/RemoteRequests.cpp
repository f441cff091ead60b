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

// Customer service can send the current user two kinds of requests: to control his computer, and to show him a
// demonstration. From now on, this object hears of them.
void RemoteRequests::followUser()
{
    endSubscriptions();

    // The server keeps the requests to a user under a key made from his phone number. Without a number, there are none.
    const auto phone = getPhoneOfUser();
    const auto key = getPhoneDigest (phone).toStdString();
    if (key.empty())
        return;

    // startControl is null if the program offers no remote control. A feed gets two functions: by the first one, it
    // subscribes at the server, and by the second one, it ends that.
    if (getRemoteSessions().startControl != nullptr)
    {
        controlFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteControl::subscribe (key, std::move (callback)); },
                                                  [key] { remoteControl::unsubscribe (key); });
        controlFeed->addCallback ([this, phone] (const auto& json, const auto&) { controlRequested (phone, readRequest (json)); });
    }

    if (getRemoteSessions().showDemonstration != nullptr)
    {
        demonstrationFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteDemo::subscribe (key, std::move (callback)); },
                                                        [key] { remoteDemo::unsubscribe (key); });
        demonstrationFeed->addCallback ([this, phone] (const auto& json, const auto&) { demonstrationRequested (phone, readRequest (json)); });
    }
}

// Customer service wants to control the computer of the user with this phone number. Both would meet in a "room" on the
// server. Soon, the user is asked whether he agrees.
void RemoteRequests::controlRequested (const juce::String& phone, const juce::var& request)
{
    // The server also sends requests that the user has answered already. These are ignored.
    constexpr int notAnswered = 0, unknown = -1;
    const auto room = readRoom (request);
    const bool isUnanswered = readInt (request, "is_accept", unknown) == notAnswered;
    if (getRemoteSessions().isControlRunning() || ! isUnanswered || room.roomId.isEmpty())
        return;

    waitingControlRequest = { phone, room };
    askUserSoon();
}

// Customer service invites the user with this phone number to a demonstration, in a "room" on the server. Soon, he is
// asked whether he wants to join.
void RemoteRequests::demonstrationRequested (const juce::String& phone, const juce::var& request)
{
    // An incomplete invitation is ignored.
    const auto room = readRoom (request);
    const bool isComplete = room.roomId.isNotEmpty() && room.userId.isNotEmpty() && room.token.isNotEmpty()
                            && readText (request, "start_time").isNotEmpty();
    if (! isComplete)
        return;

    // The invitation waits here until the user is asked.
    waitingInvitation = { phone, room };

    // If the window of customer service is open already, its button for demonstrations leads to this room from now on.
    demonstrationInvitations().call (room);
    askUserSoon();
}

// Asks the user in a moment, and not within the callback that has brought the request: its subscription may end while he reads the question.
void RemoteRequests::askUserSoon() { callLater (*this, [this] { askAboutNextRequest(); }); }

// Customer service may have asked to control the user's computer, or have invited him to a demonstration. This asks him
// whether he agrees. If both requests are waiting, he is asked about one after the other.
void RemoteRequests::askAboutNextRequest()
{
    const bool isAnyWaiting = waitingControlRequest || waitingInvitation;
    if (isQuestionOpen || ! isAnyWaiting)
        return;

    // If the program ends while the question is open, this object is deleted, and `self` becomes null.
    const juce::WeakReference self (this);

    // askAboutControl() and askAboutDemonstration() return when the user has answered. The answered request isn't
    // waiting any more then.
    isQuestionOpen = true;
    if (waitingControlRequest)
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

// Asks the user whether he agrees to a request of customer service. If he agrees, returns the "room" on the server in
// which both meet. Returns nothing if he refuses, or if the request isn't meant for the current user.
std::optional<RoomLogin> RemoteRequests::askForConsent (std::optional<Request>& waitingRequest, const std::function<bool()>& askUser)
{
    // Take the request out of `waitingRequest`. While the question is open, a newer request may arrive in its place.
    auto request = takeOut (waitingRequest);

    // askUser() returns when the user has answered. If the program ends before that, this object is deleted, and `self`
    // becomes null.
    const juce::WeakReference self (this);
    const bool hasAgreed = isForCurrentUser (request.phone) && askUser();
    if (self == nullptr)
        return {};

    // If a newer request for the same user has arrived meanwhile, his answer counts for that one: he isn't asked twice.
    const bool hasNewerRequest = waitingRequest && waitingRequest->phone == request.phone;
    if (hasNewerRequest)
        request = takeOut (waitingRequest);

    // While the question was open, another user may have signed in. The answer doesn't count for that one.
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

// Asks the user whether customer service may control his computer, and passes on the answer. If he agrees, both meet in
// a "room" on the server.
void RemoteRequests::askAboutControl()
{
    // Customer service controls the computer already. The request is dropped.
    if (getRemoteSessions().isControlRunning())
        return waitingControlRequest.reset();

    // This comes first, as askForConsent() empties waitingControlRequest.
    const auto phoneOfUser = waitingControlRequest->phone.toStdString();
    if (const auto roomIfAgreed = askForConsent (waitingControlRequest, askUserForControl))
        startControl (phoneOfUser, *roomIfAgreed);
    else
        refuseControl (phoneOfUser);
}

void RemoteRequests::askAboutDemonstration()
{
    if (const auto room = askForConsent (waitingInvitation, getRemoteSessions().askInvitation))
        getRemoteSessions().showDemonstration (*room);
}
