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
            speak (connection);
            const std::lock_guard lock (mutex);
            close (std::exchange (connectionCopy, -1));
        }
        if (! closing && events.onEnd)
            events.onEnd (hadPicture);
    }

    void speak (int connection)
    {
        auto* client = rfbGetClient (8, 3, 4);           // as the server: 8 bits for each of 3 colours, in 4 bytes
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
            of (c).picture.assign (static_cast<size_t> (c->width) * static_cast<size_t> (c->height), 0);
            c->frameBuffer = reinterpret_cast<uint8_t*> (of (c).picture.data());
            of (c).changed = { 0, 0, c->width, c->height };
            return TRUE;
        };
        client->GotFrameBufferUpdate = [] (rfbClient* c, int x, int y, int w, int h)
        {
            auto& area = of (c).changed;
            if (area.width == 0)
                area = { x, y, w, h };
            else
            {
                const int right = std::max (area.x + area.width, x + w), bottom = std::max (area.y + area.height, y + h);
                area.x = std::min (area.x, x), area.y = std::min (area.y, y);
                area.width = right - area.x, area.height = bottom - area.y;
            }
        };
        client->FinishedFrameBufferUpdate = [] (rfbClient* c)
        {
            auto& self = of (c);
            const auto area = std::exchange (self.changed, {});
            if (area.width > 0 && ! self.closing)
            {
                self.hadPicture = true;
                self.events.onPicture (self.picture.data(), c->width, c->height, area);
            }
        };

        if (! rfbInitClient (client, nullptr, nullptr))  // frees the client when it fails
            return;
        while (! closing)
        {
            const int waiting = WaitForMessage (client, 10000);
            if (waiting < 0 || (waiting > 0 && ! HandleRFBServerMessage (client)))
                break;
            std::vector<Task> now;
            {
                const std::lock_guard lock (mutex);
                now.swap (tasks);
            }
            for (const auto& task : now)
                task (client);
        }
        client->frameBuffer = nullptr;                   // ours
        rfbClientCleanup (client);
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
