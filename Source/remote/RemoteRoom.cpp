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

// The user watches the screen of an adviser, of which one area has changed. This copies the area into `image`, which
// the program shows. `pixels` is the adviser's whole screen, line after line, with each pixel as 0x00rrggbb.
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
            constexpr juce::uint8 opaque = 255;
            reinterpret_cast<juce::PixelRGB*> (pixel)->setARGB (opaque, red, green, blue);
            pixel += target.pixelStride;
        }
    }
}
}

// The adviser's screen as far as it has arrived. The viewer's thread writes it, and the message thread paints it.
struct URTCEngineImpl::Picture
{
    // An adviser shows the user his screen. `pixels` is a picture of the whole screen, of which only `area` is new.
    // This copies the new part to `image`, which the user's window shows.
    void update (const uint32_t* pixels, int width, int height, platform::ScreenArea area)
    {
        // The window paints the image on another thread.
        const std::lock_guard lock (mutex);

        // If the adviser's screen has changed its size, all of it is copied, to a new image in plain memory.
        if (image.getWidth() != width || image.getHeight() != height)
        {
            constexpr bool isCleared = false;
            image = juce::Image (juce::Image::RGB, width, height, isCleared, juce::SoftwareImageType());
            area = { 0, 0, width, height };
        }
        copyPixels (pixels, image, area);
        addChangedArea ({ area.x, area.y, area.width, area.height });
    }

    // The user watches an adviser's screen in a window. A part of the screen has changed, so the window must paint this
    // area again.
    void addChangedArea (juce::Rectangle<int> area)
    {
        const bool isFirst = changedArea.isEmpty();
        changedArea = changedArea.getUnion (area);

        // The window looks a little later, and takes all areas that are there by then. So it is told only of the first.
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

// A room is where an adviser shows his screen to the user. The user leaves it, and sees no more of the screen.
void URTCEngineImpl::leaveRoom()
{
    // If the connection was lost, the timer would connect again.
    stopTimer();

    // A picture that is still on its way will be ignored.
    connections.ignoreAnswers();

    // This closes the connection.
    viewer = nullptr;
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

// The user watches an adviser's screen, of which a new picture has arrived. This tells the window which part to paint
// again. `connection` is the number of the connection that has brought the picture.
void URTCEngineImpl::showChanges (int connection)
{
    // The program may have connected anew since then.
    if (! connections.isLatest (connection))
        return;

    // The connection works. If it fails later, the program may try as often as at first to connect again.
    retries = 0;
    hasJoined = true;
    runCallback (onPicture, picture->takeChangedArea());
}

void URTCEngineImpl::withPicture (const std::function<void (const juce::Image&)>& draw) const
{
    const std::lock_guard lock (picture->mutex);
    draw (picture->image);
}

// The user wants to watch the screen of an adviser, but the connection has failed. Tells whether to try again.
bool URTCEngineImpl::mayRetry() const
{
    // There is one pause before each retry. After the last of them, the program gives up.
    if (retries == std::size (pausesBeforeRetry))
        return false;

    // If the user has seen the screen before, the connection can only come back while the adviser is still there.
    if (hasJoined)
        return isAdviserThere();

    // Otherwise, the adviser may not be ready yet. The user waits a few seconds for him.
    const auto millisecondsOfWaiting = juce::Time::getMillisecondCounter() - joiningSince;
    return millisecondsOfWaiting < longestJoining;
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
