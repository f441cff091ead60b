#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>
#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "platform/screen_link/ScreenLink.h"

#include <rfb/rfb.h>
#include <rfb/rfbclient.h>

namespace platform
{
namespace
{
using Clock = std::chrono::steady_clock;
constexpr int bitsPerColour = 8, coloursPerPixel = 3, bytesPerPixel = 4;

// Makes the socket at which visitors arrive; -1: it can't be made. No other user can open it at any moment: bind makes its file with the rights
// that the socket itself has by then.
int makeDoor (const std::string& path)
{
    sockaddr_un place { AF_UNIX, {} };
    if (path.size() >= sizeof place.sun_path)
        return -1;
    std::memcpy (place.sun_path, path.c_str(), path.size() + 1);
    const int door = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    constexpr mode_t onlyThisUser = 0600;
    unlink (path.c_str());
    fchmod (door, onlyThisUser);
    if (door >= 0 && bind (door, reinterpret_cast<sockaddr*> (&place), sizeof place) == 0
        && chmod (path.c_str(), onlyThisUser) == 0 && listen (door, 2) == 0)
        return door;
    if (door >= 0)
        close (door);
    return -1;
}

// Lets in who knocks if that is a process of the same user; -1: it isn't.
int acceptOwnUser (int door)
{
    const int line = accept4 (door, nullptr, nullptr, SOCK_CLOEXEC);
    ucred peer {};
    socklen_t size = sizeof peer;
    if (line >= 0 && getsockopt (line, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid())
        return line;
    if (line >= 0)
        close (line);
    return -1;
}

ScreenSource& sourceOf (rfbClientPtr client) { return *static_cast<ScreenSource*> (client->screen->screenData); }

// Gives the visitor the shape of the mouse pointer, and a mask of one bit per point, which says where something is to be painted.
void setPointerShape (rfbScreenInfoPtr screen, const PointerShape& shape)
{
    const auto width = static_cast<size_t> (shape.width), height = static_cast<size_t> (shape.height);
    const auto points = width * height, maskBytesPerRow = (width + 7) / 8;
    // The library frees all three.
    auto* cursor = static_cast<rfbCursorPtr> (std::calloc (1, sizeof (rfbCursor)));
    auto* pixels = static_cast<uint32_t*> (std::malloc (std::max<size_t> (points, 1) * bytesPerPixel));
    auto* mask = static_cast<unsigned char*> (std::calloc (std::max<size_t> (maskBytesPerRow, 1), std::max<size_t> (height, 1)));
    for (size_t i = 0; i < points; ++i)
    {
        const auto x = i % width, y = i / width;
        pixels[i] = shape.pixels[i];
        const auto opacity = pixels[i] >> 24;            // of 255
        const bool canBeSeen = opacity > 1;
        if (canBeSeen)
            mask[y * maskBytesPerRow + x / 8] |= static_cast<unsigned char> (0x80 >> (x % 8));
    }
    cursor->width = static_cast<unsigned short> (shape.width), cursor->height = static_cast<unsigned short> (shape.height);
    cursor->xhot = static_cast<unsigned short> (shape.hotX), cursor->yhot = static_cast<unsigned short> (shape.hotY);
    cursor->cleanup = cursor->cleanupRichSource = cursor->cleanupMask = TRUE;
    cursor->richSource = reinterpret_cast<unsigned char*> (pixels);
    cursor->mask = mask;
    rfbSetCursor (screen, cursor);
}

void setColourOrder (rfbScreenInfoPtr screen)
{
    screen->serverFormat.redShift = 16, screen->serverFormat.greenShift = 8, screen->serverFormat.blueShift = 0;
}

char* pixelsOf (const ScreenSource& source) { return const_cast<char*> (reinterpret_cast<const char*> (source.getPixels())); }

// Source and passwords must stay as long as the screen does.
rfbScreenInfoPtr makeScreen (ScreenSource& source, char** passwords)
{
    auto* screen = rfbGetScreen (nullptr, nullptr, source.getWidth(), source.getHeight(), bitsPerColour, coloursPerPixel, bytesPerPixel);
    screen->screenData = &source;
    screen->frameBuffer = pixelsOf (source);
    screen->paddedWidthInBytes = source.getRowLength() * bytesPerPixel;
    setColourOrder (screen);
    screen->port = screen->ipv6port = 0;                 // no network
    screen->autoPort = FALSE;
    screen->permitFileTransfer = FALSE;
    screen->deferUpdateTime = 5;
    screen->desktopName = "screen";
    screen->authPasswdData = passwords;
    screen->passwordCheck = rfbCheckPasswordByList;
    screen->ptrAddEvent = [] (int buttons, int x, int y, rfbClientPtr client)
    {
        sourceOf (client).movePointer (x, y, buttons);
        rfbDefaultPtrAddEvent (buttons, x, y, client);
    };
    screen->kbdAddEvent = [] (rfbBool down, rfbKeySym symbol, rfbClientPtr client) { sourceOf (client).pressKey (symbol, down != 0); };
    rfbInitServer (screen);
    return screen;
}

void closeCopy (std::atomic<int>& lineCopy)
{
    if (const int line = lineCopy.exchange (-1); line >= 0)
        close (line);
}

// Waits a moment for somebody at the door. False: nobody came in. The library closes the line itself once the visitor has gone, so other threads
// that want to end it need a copy.
bool admitVisitor (rfbScreenInfoPtr screen, int door, std::atomic<int>& lineCopy)
{
    pollfd knock { door, POLLIN, 0 };
    if (poll (&knock, 1, 50) <= 0)
        return false;
    const int line = acceptOwnUser (door);
    if (line < 0)
        return false;
    lineCopy = dup (line);
    if (rfbNewClient (screen, line) != nullptr)
        return true;
    closeCopy (lineCopy);
    return false;
}

// Takes over what has changed at the source. False: it has ended.
bool refreshScreen (rfbScreenInfoPtr screen, ScreenSource& source)
{
    const int formerWidth = source.getWidth(), formerHeight = source.getHeight();
    const auto changed = source.refresh();
    if (source.getWidth() == 0)
        return false;
    if (formerWidth != source.getWidth() || formerHeight != source.getHeight())
    {
        rfbNewFramebuffer (screen, pixelsOf (source), source.getWidth(), source.getHeight(), bitsPerColour, coloursPerPixel, bytesPerPixel);
        screen->paddedWidthInBytes = source.getRowLength() * bytesPerPixel;
        setColourOrder (screen);
        for (auto* client = screen->clientHead; client != nullptr; client = client->next)
            screen->setTranslateFunction (client);
    }
    if (changed.width > 0)
        rfbMarkRectAsModified (screen, changed.x, changed.y, changed.x + changed.width, changed.y + changed.height);
    if (const auto shape = source.takePointerShape())
        setPointerShape (screen, *shape);
    source.getPointer (screen->cursorX, screen->cursorY);
    return true;
}
}

std::unique_ptr<ScreenServer> ScreenServer::start (ScreenDoor door)
{
    auto source = door.open();
    if (source == nullptr)
        return nullptr;
    const int socket = makeDoor (door.path);
    return socket < 0 ? nullptr : std::unique_ptr<ScreenServer> (new ScreenServer (std::move (door), socket, std::move (source)));
}

ScreenServer::ScreenServer (ScreenDoor itsDoor, int socket, std::unique_ptr<ScreenSource> itsSource)
    : door (std::move (itsDoor)), doorSocket (socket), source (std::move (itsSource)), thread ([this] { run(); })
{
}

ScreenServer::~ScreenServer()
{
    closing = true;
    unlink (door.path.c_str());                          // first: whoever loses the line then knows that it is over
    if (const int line = visitorLineCopy.exchange (-1); line >= 0)
    {
        shutdown (line, SHUT_RDWR);                      // wakes the thread, whatever it waits for
        close (line);
    }
    thread.join();
}

// Shows the screen to one visitor after the other, on a thread of its own, until the owner or the visitor ends it, or nobody comes.
void ScreenServer::run()
{
    auto password = door.password;
    char* passwords[] { password.data(), nullptr };
    auto* screen = makeScreen (*source, passwords);

    bool isSomebodyThere = false;                        // on the line, perhaps without the right password
    bool hadVisitor = false;                             // who knew the password
    const auto opened = Clock::now();
    while (! closing)
    {
        const bool hasJustLeft = isSomebodyThere && screen->clientHead == nullptr;
        if (hasJustLeft)
        {
            isSomebodyThere = false;
            closeCopy (visitorLineCopy);
            if (hadVisitor && door.endsWithVisitor)
                break;
        }
        if (! hadVisitor && door.patience > 0 && Clock::now() - opened > std::chrono::seconds (door.patience))
            break;

        if (! isSomebodyThere)
            isSomebodyThere = admitVisitor (screen, doorSocket, visitorLineCopy);
        if (! isSomebodyThere)
            continue;
        if (! refreshScreen (screen, *source))
            break;
        constexpr long longestWait = 16000;              // microseconds, for mouse and keys of the visitor
        rfbProcessEvents (screen, longestWait);

        if (! hadVisitor && screen->clientHead != nullptr && screen->clientHead->state == rfbClientRec::RFB_NORMAL)
        {
            hadVisitor = true;
            if (door.onVisitor)
                door.onVisitor();
        }
    }

    screen->frameBuffer = nullptr;                       // belongs to the source
    rfbShutdownServer (screen, TRUE);
    rfbScreenCleanup (screen);
    source = nullptr;
    closeCopy (visitorLineCopy);
    close (doorSocket);
    unlink (door.path.c_str());
    if (! closing && door.onEnd)
        door.onEnd();
}

//======================================================================================================================
namespace
{
std::atomic<void (*) (const char*)> logSink { nullptr };

void writeLine (const char* format, ...)
{
    const auto sink = logSink.load();
    if (sink == nullptr)
        return;
    char line[512];
    va_list arguments;
    va_start (arguments, format);
    vsnprintf (line, sizeof line, format, arguments);
    va_end (arguments);
    line[strcspn (line, "\n")] = 0;
    sink (line);
}
}

void setScreenLinkLog (void (*sink) (const char* line))
{
    logSink = sink;
    rfbLog = rfbErr = writeLine;
    rfbClientLog = rfbClientErr = writeLine;
}

} // namespace platform
