#include "remote/RemoteRoom.h"

#include "platform/paths/Paths.h"
#include "platform/screen_link/ScreenLink.h"
#include "widgets/Callback.h"

namespace
{
constexpr int pausesBeforeRetry[] { 1000, 2000, 4000 };  // milliseconds
constexpr juce::uint32 longestJoining = 8000;

// The name of a room comes from a server and becomes that of a file.
bool isRoomName (const juce::String& id)
{
    return id.isNotEmpty() && id.containsOnly ("0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ");
}

// The socket at which the adviser's side lets viewers in. It is there as long as he is in his room.
juce::File getSocketFile (const juce::String& roomId) { return platform::fileInRunFolder ("market/rooms/" + roomId); }

// The path from the current folder, as the system accepts only short paths of sockets.
std::string getShortPath (const juce::File& socket) { return socket.getRelativePathFrom (juce::File::getCurrentWorkingDirectory()).toStdString(); }

// Copies the changed area of a picture. The pixels are those of the whole picture, line after line, each as 0x00rrggbb.
void copyPixels (const uint32_t* pixels, juce::Image& image, platform::ScreenArea area)
{
    juce::Image::BitmapData target (image, juce::Image::BitmapData::writeOnly);
    for (int y = area.y; y < area.y + area.height; ++y)
    {
        const auto* line = pixels + static_cast<size_t> (y) * static_cast<size_t> (image.getWidth());
        auto* pixel = target.getPixelPointer (area.x, y);
        for (int x = area.x; x < area.x + area.width; ++x)
        {
            const auto red = static_cast<juce::uint8> (line[x] >> 16);
            const auto green = static_cast<juce::uint8> (line[x] >> 8);
            const auto blue = static_cast<juce::uint8> (line[x]);
            reinterpret_cast<juce::PixelRGB*> (pixel)->setARGB (255, red, green, blue);
            pixel += target.pixelStride;
        }
    }
}
}

// The adviser's screen as far as it has arrived. The viewer's thread writes it, and the message thread paints it.
struct URTCEngineImpl::Picture
{
    // Takes over an area in which the adviser's screen has changed. After a change of size, that is the whole screen.
    void update (const uint32_t* pixels, int width, int height, platform::ScreenArea area)
    {
        const std::lock_guard lock (mutex);
        if (image.getWidth() != width || image.getHeight() != height)
        {
            image = juce::Image (juce::Image::RGB, width, height, false, juce::SoftwareImageType());
            area = { 0, 0, width, height };
        }
        copyPixels (pixels, image, area);
        addChangedArea ({ area.x, area.y, area.width, area.height });
    }

    // Adds an area that the window must paint again. The window is told of the first one, and then takes all that have come.
    void addChangedArea (juce::Rectangle<int> area)
    {
        const bool isFirst = changedArea.isEmpty();
        changedArea = changedArea.getUnion (area);
        if (isFirst)
            onChange();
    }

    // The area that has changed since the last call. Without a value, the whole picture has changed.
    std::optional<juce::Rectangle<int>> takeChangedArea()
    {
        const std::lock_guard lock (mutex);
        const auto area = std::exchange (changedArea, {});
        if (area.contains (image.getBounds()))
            return std::nullopt;
        return area;
    }

    std::function<void()> onChange;

    std::mutex mutex;
    juce::Image image;
    juce::Rectangle<int> changedArea;                    // since the window has looked
};

URTCEngineImpl::URTCEngineImpl() : picture (std::make_shared<Picture>()) {}
URTCEngineImpl::~URTCEngineImpl() { leaveRoom(); }

// Goes to the room in which the adviser shows his screen. False: there can't be a room of that name.
bool URTCEngineImpl::joinRoom (const RoomLogin& room)
{
    leaveRoom();
    if (! isRoomName (room.roomId))
        return false;
    login = room;
    retries = 0;
    hasJoined = false;
    joiningSince = juce::Time::getMillisecondCounter();
    connect();
    return true;
}

void URTCEngineImpl::leaveRoom()
{
    stopTimer();
    connections.ignoreAnswers();                         // A picture that is still on its way will be ignored.
    viewer = nullptr;                                    // This closes the connection to the room.
}

bool URTCEngineImpl::isAdviserThere() const { return getSocketFile (login.roomId).exists(); }

// Connects to the "room" where an adviser shows his screen to the user. The `viewer` receives a picture of this screen.
void URTCEngineImpl::connect()
{
    // What an earlier connection still reports is recognised by its number, and ignored.
    const int connection = connections.startNew();
    const auto onChange = [connection] (URTCEngineImpl& self) { self.showChanges (connection); };
    const auto onEnd = [connection] (URTCEngineImpl& self, bool sawPicture) { self.connectionEnded (connection, sawPicture); };

    // The viewer has a thread of its own, on which it calls Picture::update to write into the picture. But onChange and
    // onEnd change windows, which only the message thread may do. So toMessageThread() has them called there.
    picture = std::make_shared<Picture>();
    picture->onChange = toMessageThread (*this, onChange);
    platform::ScreenEvents events { .onPicture = std::bind_front (&Picture::update, picture), .onEnd = toMessageThread (*this, onEnd) };

    // The room is reached through a socket, which is a file. The system accepts only short paths of sockets.
    const auto pathOfSocket = getShortPath (getSocketFile (login.roomId));
    viewer = std::make_unique<platform::ScreenViewer> (pathOfSocket, login.token.toStdString(), std::move (events));
}

// Tells the window which area of the picture to paint again.
void URTCEngineImpl::showChanges (int connection)
{
    if (! connections.isLatest (connection))
        return;
    retries = 0;
    hasJoined = true;
    runCallback (onPicture, picture->takeChangedArea());
}

void URTCEngineImpl::withPicture (const std::function<void (const juce::Image&)>& draw) const
{
    const std::lock_guard lock (picture->mutex);
    draw (picture->image);
}

// Whether to try again after the connection has failed.
bool URTCEngineImpl::mayRetry() const
{
    if (retries == std::size (pausesBeforeRetry))
        return false;
    if (hasJoined)
        return isAdviserThere();
    return juce::Time::getMillisecondCounter() - joiningSince < longestJoining;
}

// Connects again after a pause, or gives up.
void URTCEngineImpl::connectionEnded (int connection, bool sawPicture)
{
    if (! connections.isLatest (connection))
        return;
    viewer = nullptr;
    hasJoined |= sawPicture;
    if (mayRetry())
        startTimer (pausesBeforeRetry[retries++]);
    else
        runCallback (hasJoined ? onRoomEnded : onJoinFailed);
}

void URTCEngineImpl::timerCallback() { stopTimer(); connect(); }
