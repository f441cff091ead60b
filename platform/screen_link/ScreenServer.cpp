#include <poll.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "platform/screen_link/Connection.h"
#include "platform/screen_link/ScreenLink.h"

#include <rfb/rfb.h>
#include <rfb/rfbclient.h>

namespace platform
{
namespace
{
using Clock = std::chrono::steady_clock;
constexpr int bitsPerColour = 8, coloursPerPixel = 3, bytesPerPixel = 4;

// Makes the socket at which viewers connect; -1: that isn't possible. Only this user can connect, since the rights are set before the socket listens.
int makeListeningSocket (const std::string& path)
{
    sockaddr_un address { AF_UNIX, {} };
    if (path.size() >= sizeof address.sun_path)
        return -1;
    path.copy (address.sun_path, path.size());
    unlink (path.c_str());                               // A server that crashed may have left its socket there.
    const int listeningSocket = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    constexpr mode_t onlyThisUser = 0600;
    constexpr int longestQueue = 2;
    if (bind (listeningSocket, reinterpret_cast<const sockaddr*> (&address), sizeof address) == 0
        && chmod (path.c_str(), onlyThisUser) == 0 && listen (listeningSocket, longestQueue) == 0)
        return listeningSocket;
    close (listeningSocket);
    return -1;
}

// Waits a moment for a viewer of this user to connect; -1: nobody has connected, or only somebody else.
int acceptConnection (int listeningSocket)
{
    constexpr int longestWait = 50;                      // milliseconds
    pollfd newViewer { listeningSocket, POLLIN, 0 };
    if (poll (&newViewer, 1, longestWait) <= 0)
        return -1;
    const int connection = accept4 (listeningSocket, nullptr, nullptr, SOCK_CLOEXEC);
    if (isConnectedToOwnUser (connection))
        return connection;
    close (connection);
    return -1;
}

// Makes the mask of a mouse pointer: a bit for each point, which is set where the pointer can be seen. The caller frees the mask with free().
unsigned char* makePointerMask (const PointerShape& shape)
{
    const size_t width = shape.width, height = shape.height, bytesPerRow = (width + 7) / 8;
    auto* mask = static_cast<unsigned char*> (std::calloc (bytesPerRow, height));
    for (size_t y = 0; y < height; ++y)
        for (size_t x = 0; x < width; ++x)
        {
            constexpr uint32_t hardlyVisible = 1;        // of 255
            const auto opacity = shape.pixels[y * width + x] >> 24;
            const auto bitOfPoint = static_cast<unsigned char> (0x80 >> (x % 8));
            if (opacity > hardlyVisible)
                mask[y * bytesPerRow + x / 8] |= bitOfPoint;
        }
    return mask;
}

// Gives the mouse pointer a new shape in the viewer's picture.
void setPointerShape (rfbScreenInfoPtr vncServer, const PointerShape& shape)
{
    auto* pixels = static_cast<uint32_t*> (std::calloc (shape.pixels.size(), bytesPerPixel));
    std::copy (shape.pixels.begin(), shape.pixels.end(), pixels);

    auto* pointer = static_cast<rfbCursorPtr> (std::calloc (1, sizeof (rfbCursor)));
    pointer->width = shape.width;
    pointer->height = shape.height;
    pointer->xhot = shape.hotX;
    pointer->yhot = shape.hotY;
    pointer->richSource = reinterpret_cast<unsigned char*> (pixels);
    pointer->mask = makePointerMask (shape);
    pointer->cleanup = pointer->cleanupRichSource = pointer->cleanupMask = TRUE;         // The VNC library frees all this memory.
    rfbSetCursor (vncServer, pointer);
}

char* pixelsOf (SharedScreen& screen) { return reinterpret_cast<char*> (screen.getPixels()); }
SharedScreen& screenOf (rfbClientPtr viewer) { return *static_cast<SharedScreen*> (viewer->screen->screenData); }

// Prepares the VNC library to show a screen to viewers who know one of the passwords. A viewer is another program,
// which sends back what its user does with mouse and keys.
rfbScreenInfoPtr makeVncServer (SharedScreen& screen, char** passwords)
{
    auto* vncServer = rfbGetScreen (nullptr, nullptr, screen.getWidth(), screen.getHeight(), bitsPerColour, coloursPerPixel, bytesPerPixel);

    // screenOf() finds the screen here.
    vncServer->screenData = &screen;
    vncServer->frameBuffer = pixelsOf (screen);

    // Without a port, nobody can connect over the network.
    constexpr int noPort = 0;
    vncServer->port = vncServer->ipv6port = noPort;

    // The library doesn't copy the passwords, so the caller must keep them.
    vncServer->authPasswdData = passwords;
    vncServer->passwordCheck = rfbCheckPasswordByList;

    // The library calls this when the viewer's user moves the mouse or clicks. rfbDefaultPtrAddEvent, a function of the
    // library, moves the pointer in the picture that the viewer gets.
    vncServer->ptrAddEvent = [] (int buttons, int x, int y, rfbClientPtr viewer)
    {
        screenOf (viewer).movePointer (x, y, buttons);
        rfbDefaultPtrAddEvent (buttons, x, y, viewer);
    };

    // The library calls this for the viewer's keys.
    vncServer->kbdAddEvent = [] (rfbBool isDown, rfbKeySym symbol, rfbClientPtr viewer) { screenOf (viewer).pressKey (symbol, isDown != 0); };
    rfbInitServer (vncServer);
    return vncServer;
}

// Sends the viewer what has changed on the screen.
void passOnChanges (rfbScreenInfoPtr vncServer, SharedScreen& screen)
{
    const int formerWidth = screen.getWidth(), formerHeight = screen.getHeight();
    const auto changed = screen.refresh();
    if (screen.isLost())
        return;
    const bool hasNewSize = formerWidth != screen.getWidth() || formerHeight != screen.getHeight();
    if (hasNewSize)
        rfbNewFramebuffer (vncServer, pixelsOf (screen), screen.getWidth(), screen.getHeight(), bitsPerColour, coloursPerPixel, bytesPerPixel);
    if (changed.width > 0)
        rfbMarkRectAsModified (vncServer, changed.x, changed.y, changed.x + changed.width, changed.y + changed.height);
    if (const auto newShape = screen.takePointerShape())
        setPointerShape (vncServer, *newShape);
    screen.writePointerPlaceTo (vncServer->cursorX, vncServer->cursorY);
}

std::atomic<void (*) (const char*)> writeLineToLog { nullptr };

// Takes the messages of the VNC library, which come as for printf and end with a line feed.
void writeMessageToLog (const char* format, ...)
{
    const auto writeLine = writeLineToLog.load();
    if (writeLine == nullptr)
        return;
    char line[512];
    va_list arguments;
    va_start (arguments, format);
    vsnprintf (line, sizeof line, format, arguments);
    va_end (arguments);
    line[strcspn (line, "\n")] = 0;
    writeLine (line);
}
}

// Shows a screen, from now on, to viewers who know the password; null: there is no screen, or no socket can be made.
std::unique_ptr<ScreenServer> ScreenServer::start (ScreenServerSettings settings)
{
    if (settings.screen == nullptr)
        return nullptr;
    const int listeningSocket = makeListeningSocket (settings.socketPath);
    if (listeningSocket < 0)
        return nullptr;
    return std::unique_ptr<ScreenServer> (new ScreenServer (std::move (settings), listeningSocket));
}

ScreenServer::ScreenServer (ScreenServerSettings itsSettings, int itsSocket)
    : settings (std::move (itsSettings)), listeningSocket (itsSocket), thread ([this] (const std::stop_token& stopToken) { run (stopToken); }) {}

// Removes the socket before the thread stops and the connection ends. So a viewer who loses the connection sees that the server won't come back.
ScreenServer::~ScreenServer() { unlink (settings.socketPath.c_str()); }

// Shows the screen to one viewer after another, until the server must end.
void ScreenServer::run (const std::stop_token& stopToken)
{
    auto& screen = *settings.screen;
    char* passwords[] { settings.password.data(), nullptr };
    auto* vncServer = makeVncServer (screen, passwords);

    bool hadViewer = false;                              // who knew the password
    const auto startTime = Clock::now();
    const auto mustEnd = [&]
    {
        const bool mayWaitForEver = hadViewer || settings.longestWaitForViewer == 0;
        const bool hasWaitedTooLong = ! mayWaitForEver && Clock::now() - startTime > std::chrono::seconds (settings.longestWaitForViewer);
        return hasWaitedTooLong || screen.isLost() || stopToken.stop_requested();
    };
    while (! mustEnd())
    {
        const int connection = acceptConnection (listeningSocket);
        if (connection < 0)
            continue;
        const DisconnectOnStop disconnectOnStop (connection, stopToken);
        rfbNewClient (vncServer, connection);
        while (vncServer->clientHead != nullptr && ! mustEnd())
        {
            passOnChanges (vncServer, screen);
            if (screen.isLost())
                break;
            constexpr long longestWaitForInput = 16000;  // microseconds
            rfbProcessEvents (vncServer, longestWaitForInput);

            const bool isPasswordRight = vncServer->clientHead != nullptr && vncServer->clientHead->state == rfbClientRec::RFB_NORMAL;
            if (isPasswordRight && ! hadViewer)
            {
                hadViewer = true;
                if (settings.onViewerCame)
                    settings.onViewerCame();
            }
        }
        if (hadViewer && settings.endsWithViewer)
            break;
    }

    vncServer->frameBuffer = nullptr;                    // The pixels belong to the screen.
    rfbShutdownServer (vncServer, TRUE);
    rfbScreenCleanup (vncServer);
    settings.screen = nullptr;
    close (listeningSocket);
    unlink (settings.socketPath.c_str());
    if (! stopToken.stop_requested() && settings.onEnd)
        settings.onEnd();
}

// From now on, this function gets all messages of the VNC library, from servers and viewers; null: nobody gets them.
void setScreenLinkLog (void (*writeLine) (const char* line))
{
    writeLineToLog = writeLine;
    rfbLog = rfbErr = rfbClientLog = rfbClientErr = writeMessageToLog;
}

} // namespace platform
