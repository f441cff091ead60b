#include "remote/RemoteRoom.h"

#include "QZ_Common/MessageThread.h"
#include "platform/paths/Paths.h"
#include "platform/screen_link/ScreenLink.h"
#include "widgets/Callback.h"

namespace
{
constexpr int pauses[] { 1000, 2000, 4000 };             // milliseconds before each new attempt
constexpr juce::uint32 longestJoining = 8000;

// The name of a room comes from a server and becomes that of a file.
bool isRoomName (const juce::String& id)
{
    return id.isNotEmpty() && id.containsOnly ("0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ");
}

juce::File getDoor (const juce::String& id) { return platform::fileInRunFolder ("market/rooms/" + id); }
}

// Written by the viewer's thread, painted by the message thread.
struct URTCEngineImpl::Picture
{
    std::mutex mutex;
    juce::Image image;
    juce::Rectangle<int> changed;
    std::atomic<bool> told { false };                    // one message at a time
};

URTCEngineImpl::URTCEngineImpl() : picture (std::make_shared<Picture>()) {}
URTCEngineImpl::~URTCEngineImpl() { leaveRoom(); }

int URTCEngineImpl::joinRoom (const RoomLogin& room)
{
    leaveRoom();
    if (! isRoomName (room.roomId))
        return -1;
    login = room;
    attempts = 0;
    shown = false;
    begun = juce::Time::getMillisecondCounter();
    connect();
    return 0;
}

void URTCEngineImpl::leaveRoom()
{
    stopTimer();
    ++line;
    viewer = nullptr;
}

bool URTCEngineImpl::isRoomThere() const { return getDoor (login.roomId).exists(); }

void URTCEngineImpl::connect()
{
    const int number = ++line;
    picture = std::make_shared<Picture>();
    const auto tell = toMessageThread (*this, [number] (URTCEngineImpl& self) { self.showChanges (number); });

    // From the run folder, in which the program works: an address of a socket must be short.
    const auto door = getDoor (login.roomId).getRelativePathFrom (juce::File::getCurrentWorkingDirectory()).toStdString();
    viewer = std::make_unique<platform::ScreenViewer> (door, login.token.toStdString(), platform::ScreenEvents {
        .onPicture = [target = picture, tell] (const uint32_t* pixels, int width, int height, platform::ScreenArea area)
        {
            const std::lock_guard lock (target->mutex);
            auto& image = target->image;
            if (image.getWidth() != width || image.getHeight() != height)
            {
                image = juce::Image (juce::Image::RGB, width, height, false, juce::SoftwareImageType());
                area = { 0, 0, width, height };
            }
            juce::Image::BitmapData to (image, juce::Image::BitmapData::writeOnly);
            for (int y = area.y; y < area.y + area.height; ++y)
            {
                const auto* from = pixels + static_cast<size_t> (y) * static_cast<size_t> (width);
                auto* point = to.getPixelPointer (area.x, y);
                for (int x = area.x; x < area.x + area.width; ++x, point += to.pixelStride)
                {
                    auto& rgb = *reinterpret_cast<juce::PixelRGB*> (point);
                    rgb.setARGB (255, static_cast<juce::uint8> (from[x] >> 16), static_cast<juce::uint8> (from[x] >> 8),
                                 static_cast<juce::uint8> (from[x]));
                }
            }
            target->changed = target->changed.getUnion ({ area.x, area.y, area.width, area.height });
            if (! target->told.exchange (true))
                tell();
        },
        .onEnd = toMessageThread (*this, [number] (URTCEngineImpl& self, bool hadPicture) { self.lineEnded (number, hadPicture); }) });
}

void URTCEngineImpl::showChanges (int number)
{
    if (number != line)
        return;
    picture->told = false;
    juce::Rectangle<int> changed;
    {
        const std::lock_guard lock (picture->mutex);
        changed = std::exchange (picture->changed, {});
        if (changed.contains (picture->image.getBounds()))
            changed = {};                                // the first one, or one of another size
    }
    attempts = 0;
    shown = true;
    runCallback (onPicture, changed);
}

void URTCEngineImpl::withPicture (const std::function<void (const juce::Image&)>& draw) const
{
    const std::lock_guard lock (picture->mutex);
    draw (picture->image);
}

void URTCEngineImpl::lineEnded (int number, bool hadPicture)
{
    if (number != line)
        return;
    viewer = nullptr;
    shown = shown || hadPicture;
    const bool mayBeReached = shown ? isRoomThere() : juce::Time::getMillisecondCounter() - begun < longestJoining;
    if (mayBeReached && attempts < static_cast<int> (std::size (pauses)))
        return startTimer (pauses[attempts++]);
    runCallback (shown ? onRoomEnded : onJoinFailed);
}

void URTCEngineImpl::timerCallback()
{
    stopTimer();
    connect();
}
