// What customer service asks of the current user: to take over his computer, or to come to a demonstration.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "shell/framework/RemoteSessions.h"

juce::String getAssistanceKey();                         // of the current user; empty without a phone number

CallbackList<const RoomLogin&>& demonstrationInvitations();                      // each for the current user, also while he is asked

class RemoteRequests
{
public:
    RemoteRequests();
    ~RemoteRequests();

    void followUser();                                   // listens for the current user

private:
    struct Request { juce::String phone; RoomLogin room; };                      // phone: of the user that the request is meant for

    void endSubscriptions();
    void controlRequested (const juce::String& phone, const juce::var& request);
    void demonstrationRequested (const juce::String& phone, const juce::var& request);
    void answerNext();
    void answerControl();
    void answerDemonstration();
    std::optional<RoomLogin> ask (std::optional<Request>& waiting, const std::function<bool()>& question);

    std::unique_ptr<JsonFeed> controls, demonstrations;
    bool asking = false;                                 // one question at a time, of either kind
    std::optional<Request> control, demonstration;       // waiting; the latest of a kind replaces the others
    CallbackHandle userEnds;

    JUCE_DECLARE_WEAK_REFERENCEABLE (RemoteRequests)
};
