#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>
#include <mutex>
#include <utility>

#include "platform/screen_link/ScreenLink.h"

#include <rfb/rfbclient.h>

namespace platform
{
namespace
{
constexpr unsigned longestSilence = 10;                  // seconds, in the middle of a message

// Connects with the server at this socket, if that is a process of the same user; -1: it isn't, or there is none.
int connectTo (const std::string& path)
{
    sockaddr_un place { AF_UNIX, {} };
    if (path.size() >= sizeof place.sun_path)
        return -1;
    std::memcpy (place.sun_path, path.c_str(), path.size() + 1);
    const int line = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);        // a full queue is no reason to wait
    ucred peer {};
    socklen_t size = sizeof peer;
    if (line >= 0 && connect (line, reinterpret_cast<sockaddr*> (&place), sizeof place) == 0
        && getsockopt (line, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid())
        return line;
    if (line >= 0)
        close (line);
    return -1;
}
}

struct ScreenViewer::Line
{
    using Task = std::function<void (rfbClient*)>;

    Line (std::string itsPath, std::string itsPassword, ScreenEvents itsEvents)
        : path (std::move (itsPath)), password (std::move (itsPassword)), events (std::move (itsEvents)) {}

    static Line& of (rfbClient* client) { return *static_cast<Line*> (rfbClientGetClientData (client, nullptr)); }

    void later (Task task)
    {
        const std::lock_guard lock (mutex);
        tasks.push_back (std::move (task));
    }

    std::vector<Task> takeTasks()
    {
        const std::lock_guard lock (mutex);
        return std::exchange (tasks, {});
    }

    // All that the viewer's thread does. Its owner cuts the line by a copy of the connection, which stays valid until it is closed here.
    void run()
    {
        const int connection = connectTo (path);
        if (connection >= 0)
        {
            {
                const std::lock_guard lock (mutex);
                connectionCopy = dup (connection);
                if (closing)
                    shutdown (connection, SHUT_RDWR);
            }
            talkAndClose (connection);
            const std::lock_guard lock (mutex);
            close (std::exchange (connectionCopy, -1));
        }
        if (! closing && events.onEnd)
            events.onEnd (hadPicture);
    }

    void talkAndClose (int connection)
    {
        auto* client = makeClient (connection);
        if (! rfbInitClient (client, nullptr, nullptr))  // closes the connection when it fails
            return;
        constexpr unsigned longestWait = 10000;          // microseconds, until tasks get their turn
        while (! closing)
        {
            const int waiting = WaitForMessage (client, longestWait);
            if (waiting < 0 || (waiting > 0 && ! HandleRFBServerMessage (client)))
                break;
            for (const auto& task : takeTasks())
                task (client);
        }
        client->frameBuffer = nullptr;                   // ours
        rfbClientCleanup (client);                       // closes the connection, too
    }

    rfbClient* makeClient (int connection)
    {
        constexpr int bitsPerColour = 8, coloursPerPixel = 3, bytesPerPixel = 4;             // as the server has them
        auto* client = rfbGetClient (bitsPerColour, coloursPerPixel, bytesPerPixel);
        rfbClientSetClientData (client, nullptr, this);
        client->sock = connection;
        client->listenSpecified = TRUE;                  // is connected already
        client->canHandleNewFBSize = TRUE;
        client->readTimeout = longestSilence;
        client->appData.encodingsString = "copyrect raw";        // no compression: both sides are on the same machine
        client->format.redShift = 16, client->format.greenShift = 8, client->format.blueShift = 0;
        client->GetPassword = [] (rfbClient* c) { return strdup (of (c).password.c_str()); };
        client->MallocFrameBuffer = [] (rfbClient* c) -> rfbBool
        {
            c->frameBuffer = reinterpret_cast<uint8_t*> (of (c).makePicture (c->width, c->height));
            return TRUE;
        };
        client->GotFrameBufferUpdate = [] (rfbClient* c, int x, int y, int w, int h) { of (c).addChange ({ x, y, w, h }); };
        client->FinishedFrameBufferUpdate = [] (rfbClient* c) { of (c).showChange (c->width, c->height); };
        return client;
    }

    uint32_t* makePicture (int width, int height)
    {
        picture.assign (static_cast<size_t> (width) * static_cast<size_t> (height), 0);
        changed = { 0, 0, width, height };
        return picture.data();
    }

    // The server sends a change in several parts: what is shown in the end is the smallest area that holds them all.
    void addChange (ScreenArea part)
    {
        if (changed.width == 0)
        {
            changed = part;
            return;
        }
        const int right = std::max (changed.x + changed.width, part.x + part.width);
        const int bottom = std::max (changed.y + changed.height, part.y + part.height);
        changed.x = std::min (changed.x, part.x);
        changed.y = std::min (changed.y, part.y);
        changed.width = right - changed.x;
        changed.height = bottom - changed.y;
    }

    void showChange (int width, int height)
    {
        const auto area = std::exchange (changed, {});
        if (area.width == 0 || closing)
            return;
        hadPicture = true;
        events.onPicture (picture.data(), width, height, area);
    }

    const std::string path, password;
    const ScreenEvents events;
    std::atomic<bool> closing { false };
    bool hadPicture = false;                             // only the thread uses this and the next two
    std::vector<uint32_t> picture;
    ScreenArea changed;

    std::mutex mutex;
    int connectionCopy = -1;                             // to cut the line from any thread
    std::vector<Task> tasks;
};

ScreenViewer::ScreenViewer (std::string path, std::string password, ScreenEvents events)
    : line (std::make_shared<Line> (std::move (path), std::move (password), std::move (events))), thread ([kept = line] { kept->run(); })
{
}

ScreenViewer::~ScreenViewer()
{
    line->closing = true;
    {
        const std::lock_guard lock (line->mutex);
        if (line->connectionCopy >= 0)
            shutdown (line->connectionCopy, SHUT_RDWR);  // wakes the thread, whatever it waits for
    }
    thread.join();
}

void ScreenViewer::movePointer (int x, int y, int buttons)
{
    line->later ([=] (rfbClient* client) { SendPointerEvent (client, x, y, buttons); });
}

void ScreenViewer::pressKey (uint32_t symbol, bool down)
{
    line->later ([=] (rfbClient* client) { SendKeyEvent (client, symbol, down ? TRUE : FALSE); });
}

} // namespace platform
