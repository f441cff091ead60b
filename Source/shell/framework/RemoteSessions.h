// Remote assistance and demonstrations, which fill in these functions at start. While they are empty, neither is offered.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

struct RoomLogin { juce::String roomId {}, userId {}, token {}; };

struct RemoteSessions
{
    std::function<bool()> askConsent;                    // modal; true: the agent may take over
    // Joins the room and starts the client, which reports its address and session once it is ready.
    std::function<void (const RoomLogin& room,
                        std::function<void (const juce::String& address, const juce::String& session)> onReady)> startControl;
    std::function<bool()> isControlRunning;              // the agent is there
    std::function<void()> endControl;                    // also while the agent hasn't come yet

    std::function<bool()> askInvitation;                 // modal; true: enter the demonstration
    std::function<void (const RoomLogin& room)> showDemonstration;

    std::function<void()> startAssistanceByPhone;        // a form for somebody who can't sign in
};

inline RemoteSessions& getRemoteSessions()
{
    static RemoteSessions sessions;
    return sessions;
}

juce::String getPhoneDigest (const juce::String& phone);     // under which customer service asks; empty without a number
