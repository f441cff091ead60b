// What customer service asks of the current user: to take over his computer, or to come to a demonstration.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "shell/framework/RemoteSessions.h"

juce::String getAssistanceKey();                         // of the current user; empty without a phone number

class RemoteRequests
{
public:
    RemoteRequests();
    ~RemoteRequests();

    void followUser();                                   // listens for the current user

private:
    using Feed = DataFeed<std::string, std::string>;

    void endSubscriptions();
    void controlRequested (const juce::var& request);
    void demonstrationRequested (const juce::var& request);

    std::unique_ptr<Feed> controls, demonstrations;
    bool asking = false;                                 // one question at a time, of either kind
    RoomLogin controlRoom, demonstrationRoom;            // the latest: who says yes means that one
    CallbackHandle userEnds;

    JUCE_DECLARE_WEAK_REFERENCEABLE (RemoteRequests)
};
