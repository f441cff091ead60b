#include <sys/un.h>

#include <cstring>
#include <mutex>
#include <utility>

#include "platform/screen_link/Connection.h"
#include "platform/screen_link/ScreenLink.h"

#include <rfb/rfbclient.h>

namespace platform
{
// Connects to the server at this socket; -1: there is no server, or it belongs to another user. If the server is busy, this doesn't wait for it.
static int connectTo (const std::string& socketPath)
{
    sockaddr_un address { AF_UNIX, {} };
    if (socketPath.size() >= sizeof address.sun_path)
        return -1;
    socketPath.copy (address.sun_path, socketPath.size());
    const int connection = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (connect (connection, reinterpret_cast<const sockaddr*> (&address), sizeof address) == 0 && isConnectedToOwnUser (connection))
        return connection;
    close (connection);
    return -1;
}

// What the viewer's thread does and knows.
struct ScreenViewer::Session
{
    using SendFunction = std::function<void (rfbClient*)>;       // sends one event of the mouse or a key

    Session (std::string itsPath, std::string itsPassword, ScreenEvents itsEvents)
        : socketPath (std::move (itsPath)), password (std::move (itsPassword)), events (std::move (itsEvents)) {}

    static Session& sessionOf (rfbClient* vncClient) { return *static_cast<Session*> (rfbClientGetClientData (vncClient, nullptr)); }

    void sendLater (SendFunction sendEvent)
    {
        const std::lock_guard lock (mutex);
        waitingToSend.push_back (std::move (sendEvent));
    }

    std::vector<SendFunction> takeWaitingToSend()
    {
        const std::lock_guard lock (mutex);
        return std::exchange (waitingToSend, {});
    }

    // Connects to the server and follows its screen until one of the two sides ends the connection.
    void run (const std::stop_token& stopToken)
    {
        const int connection = connectTo (socketPath);
        if (connection >= 0)
        {
            const DisconnectOnStop disconnectOnStop (connection, stopToken);
            followScreen (connection, stopToken);
        }
        if (! stopToken.stop_requested() && events.onEnd)
            events.onEnd (hadPicture);
    }

    // Receives pictures of another program's screen, and sends what the user does there with mouse and keys. In the
    // end, the VNC library closes the connection.
    void followScreen (int connection, const std::stop_token& stopToken)
    {
        // If this fails, the library has already closed the connection and freed vncClient.
        auto* vncClient = makeVncClient (connection);
        if (! rfbInitClient (vncClient, nullptr, nullptr))
            return;
        while (! stopToken.stop_requested())
        {
            // The wait is short, because what the user does is sent only after it.
            constexpr unsigned longestWaitInMicroseconds = 10000;
            const int messageCount = WaitForMessage (vncClient, longestWaitInMicroseconds);
            const bool isConnectionLost = messageCount < 0 || (messageCount > 0 && ! HandleRFBServerMessage (vncClient));
            if (isConnectionLost)
                break;

            // Each function sends one thing that the user has done, such as a click.
            for (const auto& sendEvent : takeWaitingToSend())
                sendEvent (vncClient);
        }

        // This memory belongs to `picture`, and not to the library.
        vncClient->frameBuffer = nullptr;
        rfbClientCleanup (vncClient);
    }

    // Prepares the VNC library to receive the pictures of another program's screen over this connection. The library
    // calls this session when it needs the password or has received something.
    rfbClient* makeVncClient (int connection)
    {
        constexpr int bitsPerColour = 8, coloursPerPixel = 3, bytesPerPixel = 4;
        auto* vncClient = rfbGetClient (bitsPerColour, coloursPerPixel, bytesPerPixel);

        // The pictures come without compression, since both programs are on the same computer.
        vncClient->appData.encodingsString = "copyrect raw";

        // If a message stops for longer than this, the connection counts as lost.
        constexpr unsigned longestPauseInSeconds = 10;
        vncClient->readTimeout = longestPauseInSeconds;

        // Without listenSpecified, the library would look for a server itself, and not use this connection.
        vncClient->sock = connection;
        vncClient->listenSpecified = TRUE;

        // The screen may change its size.
        vncClient->canHandleNewFBSize = TRUE;

        // sessionOf() finds this session here. The library frees the copy of the password itself.
        rfbClientSetClientData (vncClient, nullptr, this);
        vncClient->GetPassword = [] (rfbClient* client) { return strdup (sessionOf (client).password.c_str()); };

        // The library asks for memory for a picture of a new size.
        vncClient->MallocFrameBuffer = [] (rfbClient* client) -> rfbBool
        {
            client->frameBuffer = reinterpret_cast<uint8_t*> (sessionOf (client).makePicture (client->width, client->height));
            return TRUE;
        };

        // A change of the picture comes as several areas. Once all have come, the session shows them together.
        vncClient->GotFrameBufferUpdate = [] (rfbClient* client, int x, int y, int width, int height)
        {
            auto& session = sessionOf (client);
            session.changedArea = unite (session.changedArea, { x, y, width, height });
        };
        vncClient->FinishedFrameBufferUpdate = [] (rfbClient* client) { sessionOf (client).showChanges (client->width, client->height); };
        return vncClient;
    }

    // Makes a black picture of this size, in which the VNC library then paints what it receives.
    uint32_t* makePicture (int width, int height)
    {
        picture.assign (static_cast<size_t> (width) * static_cast<size_t> (height), 0);
        changedArea = { 0, 0, width, height };
        return picture.data();
    }

    // Passes the picture on, with the area that has changed since the last call.
    void showChanges (int width, int height)
    {
        if (changedArea.width == 0)
            return;
        hadPicture = true;
        events.onPicture (picture.data(), width, height, changedArea);
        changedArea = {};
    }

    const std::string socketPath, password;
    const ScreenEvents events;
    std::mutex mutex;                                    // for waitingToSend
    std::vector<SendFunction> waitingToSend;

    // Only the viewer's thread uses these.
    bool hadPicture = false;
    std::vector<uint32_t> picture;
    ScreenArea changedArea;                              // since the picture was last passed on
};

ScreenViewer::ScreenViewer (std::string socketPath, std::string password, ScreenEvents events)
    : session (std::make_unique<Session> (std::move (socketPath), std::move (password), std::move (events))),
      thread ([this] (const std::stop_token& stopToken) { session->run (stopToken); })
{
}

ScreenViewer::~ScreenViewer() = default;

void ScreenViewer::movePointer (int x, int y, int buttons)
{
    session->sendLater ([=] (rfbClient* vncClient) { SendPointerEvent (vncClient, x, y, buttons); });
}

void ScreenViewer::pressKey (uint32_t symbol, bool isDown)
{
    session->sendLater ([=] (rfbClient* vncClient) { SendKeyEvent (vncClient, symbol, isDown ? TRUE : FALSE); });
}

} // namespace platform
