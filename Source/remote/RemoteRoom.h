// One room of an adviser: joining it, joining again after a broken line, and the picture that he shows there.
#pragma once

#include <functional>
#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

#include "shell/framework/RemoteSessions.h"

namespace platform { class ScreenViewer; }

class URTCEngineImpl final : private juce::Timer
{
public:
    URTCEngineImpl();
    ~URTCEngineImpl() override;                          // leaves the room

    int  joinRoom (const RoomLogin& room);               // -1: there can't be such a room
    void leaveRoom();                                    // at once, also when the other side hangs
    bool isRoomThere() const;                            // else the adviser has left it

    // All on the message thread, all may destroy this object.
    std::function<void (juce::Rectangle<int> changed)> onPicture;                // an empty area: the whole picture
    std::function<void()> onRoomEnded;
    std::function<void()> onJoinFailed;

    // Calls draw (picture) while nobody changes it; an invalid one before the first picture.
    void withPicture (const std::function<void (const juce::Image&)>& draw) const;

private:
    struct Picture;

    void connect();
    void lineEnded (int number, bool hadPicture);
    void showChanges (int number);
    void timerCallback() override;

    RoomLogin login;
    std::shared_ptr<Picture> picture;
    std::unique_ptr<platform::ScreenViewer> viewer;
    int line = 0;                                        // the viewer's number: events of former ones are void
    int attempts = 0;
    bool shown = false;                                  // the adviser's screen was there
    juce::uint32 begun = 0;

    JUCE_DECLARE_WEAK_REFERENCEABLE (URTCEngineImpl)
};
