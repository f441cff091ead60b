// What customer service asks of the current user: to take over his computer, or to come to a demonstration.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "shell/framework/RemoteSessions.h"

juce::String getPhoneDigestOfUser();                     // empty without a phone number

CallbackList<const RoomLogin&>& demonstrationInvitations();                      // each for the current user, also while he is asked

class RemoteRequests
{
public:
    RemoteRequests();

    void followUser();                                   // listens for the current user

private:
    struct Request { juce::String phone; RoomLogin room; };                      // phone: of the user that the request is meant for

    void endSubscriptions();
    void controlRequested (const juce::String& phone, const juce::var& request);
    void demonstrationRequested (const juce::String& phone, const juce::var& request);
    void askUserSoon();
    void askAboutNextRequest();
    void askAboutControl();
    void askAboutDemonstration();
    std::optional<RoomLogin> askForConsent (std::optional<Request>& waitingRequest, const std::function<bool()>& askUser);

    std::unique_ptr<JsonFeed> controlFeed, demonstrationFeed;
    bool isQuestionOpen = false;                         // one question at a time, of either kind
    std::optional<Request> waitingControlRequest, waitingInvitation;             // the latest of a kind replaces the others
    CallbackHandle userChangeCallback;

    JUCE_DECLARE_WEAK_REFERENCEABLE (RemoteRequests)
};
