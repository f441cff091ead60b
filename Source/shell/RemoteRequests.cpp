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

// The request that the server has sent. Void: it has only taken one back.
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

// Listens to what customer service asks of the current user. It finds him by his phone number: without one, nothing can come.
void RemoteRequests::followUser()
{
    endSubscriptions();
    const auto key = getAssistanceKey().toStdString();
    if (key.empty())
        return;

    // A request opens a dialog, and that may end the subscription which still delivers the request. So the dialog waits for the next turn.
    using Handler = void (RemoteRequests::*) (const juce::String& phone, const juce::var& request);
    const auto handleLater = [this] (Handler handle)
    {
        return [this, handle, phone = getPhoneOfUser()] (const std::string& json, const std::string&)
        {
            if (const auto request = readRequest (json); request.isObject())
                callLater (*this, [this, handle, phone, request] { (this->*handle) (phone, request); });
        };
    };

    if (isOffered (getRemoteSessions().startAssistance))
    {
        controlFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteControl::subscribe (key, std::move (callback)); },
                                                  [key] { remoteControl::unsubscribe (key); });
        controlFeed->addCallback (handleLater (&RemoteRequests::controlRequested));
    }
    if (isOffered (getRemoteSessions().showDemonstration))
    {
        demonstrationFeed = std::make_unique<JsonFeed> ([key] (JsonFeed::Callback callback) { remoteDemo::subscribe (key, std::move (callback)); },
                                                        [key] { remoteDemo::unsubscribe (key); });
        demonstrationFeed->addCallback (handleLater (&RemoteRequests::demonstrationRequested));
    }
}

// Customer service wants to take over the user's computer. Requests that were answered already come here, too.
void RemoteRequests::controlRequested (const juce::String& phone, const juce::var& request)
{
    constexpr int notAnswered = 0, unknown = -1;
    const auto room = readRoom (request);
    const bool isUnanswered = readInt (request, "is_accept", unknown) == notAnswered;
    if (getRemoteSessions().isAssistanceRunning() || ! isUnanswered || room.roomId.isEmpty())
        return;
    waitingControl = { phone, room };
    askAboutNextRequest();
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
    askAboutNextRequest();
}

// Asks the user about a waiting request, but never two questions at once. After each answer, this function is called again.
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
    if (self == nullptr)
        return;
    isUserAsked = false;
    callLater (*this, [this] { askAboutNextRequest(); });                        // not at once, since the program may be ending
}

// Asks the user about the waiting request. Returns the room to enter, or none if he refuses.
std::optional<RoomLogin> RemoteRequests::askForConsent (std::optional<Request>& waitingRequest, const std::function<bool()>& question)
{
    auto request = *std::exchange (waitingRequest, {});
    if (request.phone != getPhoneOfUser())
        return {};

    const juce::WeakReference self (this);
    const bool hasAgreed = question();
    if (self == nullptr)
        return {};

    const bool hasNewerCome = waitingRequest && waitingRequest->phone == request.phone;
    if (hasNewerCome)                                    // while he read the question: his answer is for the newer room
        request = *std::exchange (waitingRequest, {});
    const bool isSameUser = request.phone == getPhoneOfUser();
    return hasAgreed && isSameUser ? std::optional (request.room) : std::nullopt;
}

// Asks whether customer service may take over the computer, and sends it the answer, under the phone number of the user who was asked.
void RemoteRequests::askAboutControl()
{
    const bool hasAdviserCome = getRemoteSessions().isAssistanceRunning();       // by an earlier request
    if (hasAdviserCome)
    {
        waitingControl.reset();
        return;
    }

    const auto phone = waitingControl->phone.toStdString();
    bool hasRefused = false;
    const auto room = askForConsent (waitingControl, [&hasRefused]
    {
        hasRefused = ! getRemoteSessions().askConsent();
        return ! hasRefused;
    });
    if (hasRefused)
        runCallback (getRemoteSessions().endAssistance);         // he may have agreed to an earlier request, for which the adviser hasn't come yet

    if (! room)
        dvex::QZdata_postControl (phone, refused, {}, {}, {});
    else if (! getRemoteSessions().isAssistanceRunning())
        getRemoteSessions().startAssistance (*room, [phone] (const juce::String& address, const juce::String& session)
        {
            dvex::QZdata_postControl (phone, ready, address.toStdString(), session.toStdString(), {});
        });
}

void RemoteRequests::askAboutDemonstration()
{
    if (const auto room = askForConsent (waitingDemonstration, getRemoteSessions().askInvitation))
        getRemoteSessions().showDemonstration (*room);
}
