// One room of an adviser: joining it, joining again after a broken line, and the picture that he shows there.
#pragma once

#include <functional>
#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

#include "QZ_Common/MessageThread.h"
#include "shell/framework/RemoteSessions.h"

namespace platform { class ScreenViewer; }

class URTCEngineImpl final : private juce::Timer
{
public:
    URTCEngineImpl();
    ~URTCEngineImpl() override;                          // leaves the room

    bool joinRoom (const RoomLogin& room);               // false: there can't be such a room
    void leaveRoom();                                    // at once, also when the other side hangs
    bool isAdviserThere() const;                         // false: he has left the room

    // All on the message thread, all may destroy this object.
    std::function<void (const std::optional<juce::Rectangle<int>>& changedPart)> onPicture;          // no part: the whole picture
    std::function<void()> onRoomEnded;
    std::function<void()> onJoinFailed;

    // Calls draw (picture) while nobody changes it; an invalid one before the first picture.
    void withPicture (const std::function<void (const juce::Image&)>& draw) const;

private:
    struct Picture;

    void connect();
    void connectionEnded (int connection, bool sawPicture);
    bool mayRetry() const;
    void showChanges (int connection);
    void timerCallback() override;

    RoomLogin login;
    std::shared_ptr<Picture> picture;
    std::unique_ptr<platform::ScreenViewer> viewer;
    RequestNumber connections;                           // what is reported of former ones is ignored
    size_t retries = 0;                                  // since the last picture
    bool hasJoined = false;                              // the adviser's screen has been seen
    juce::uint32 joiningSince = 0;                       // milliseconds

    JUCE_DECLARE_WEAK_REFERENCEABLE (URTCEngineImpl)
};
