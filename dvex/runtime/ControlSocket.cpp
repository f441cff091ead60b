#include "runtime/ControlSocket.h"

#include <cerrno>
#include <cstring>
#include <optional>
#include <poll.h>
#include <sstream>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/Files.h"
#include "runtime/Log.h"

namespace runtime
{
// The number that a file has in its file system; 0 where there is none.
static uint64_t fileNumberOf (const std::string& path)
{
    struct stat file {};
    return lstat (path.c_str(), &file) == 0 ? static_cast<uint64_t> (file.st_ino) : 0;
}

ControlSocket::ControlSocket (Answer answerTo) : answer (std::move (answerTo))
{
    makeFolder ("market");
    const SocketAddress address (controlSocketFile);
    listener = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    unlink (controlSocketFile);                          // dvexctl reaches the program that started last in this folder
    // Nobody can connect before listen(), and by then only the owner may.
    if (listener < 0 || bind (listener, reinterpret_cast<const sockaddr*> (&address.name), sizeof (address.name)) != 0
        || chmod (controlSocketFile, 0600) != 0 || listen (listener, 4) != 0)
    {
        log (std::string ("dvexctl can't reach this program: ") + std::strerror (errno));
        return;
    }
    ownFileNumber = fileNumberOf (controlSocketFile);
    stopSignal = eventfd (0, EFD_CLOEXEC);
    thread = std::thread ([this] { serveUntilStopped(); });
}

ControlSocket::~ControlSocket()
{
    if (thread.joinable())
    {
        eventfd_write (stopSignal, 1);
        thread.join();
        close (stopSignal);
        const bool isFileOfLaterProgram = fileNumberOf (controlSocketFile) != ownFileNumber;
        if (! isFileOfLaterProgram)
            unlink (controlSocketFile);
    }
    if (listener >= 0)
        close (listener);
}

// Carries out the commands of dvexctl, one after the other.
void ControlSocket::serveUntilStopped() const
{
    for (;;)
    {
        pollfd files[] { { listener, POLLIN, 0 }, { stopSignal, POLLIN, 0 } };
        const auto& [newConnection, stop] = files;
        if (poll (files, 2, -1) < 0 && errno != EINTR)
            return;
        if (stop.revents != 0)
            return;
        if (newConnection.revents == 0)
            continue;
        const int connection = accept4 (listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection < 0)
            continue;
        serve (connection);
        close (connection);
    }
}

static bool isFromSameUser (int connection)
{
    ucred peer {};
    socklen_t size = sizeof (peer);
    return getsockopt (connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
}

// What the other end sends until it stops sending. Nothing: it failed, took too long or sent too much.
static std::optional<std::string> receiveAll (int connection)
{
    constexpr size_t mostBytes = 20'000'000;
    std::string received;
    char buffer[4096];
    for (;;)
    {
        const auto count = recv (connection, buffer, sizeof (buffer), 0);
        if (count == 0)
            return received;
        if (count < 0 || received.size() > mostBytes)
            return {};
        received.append (buffer, static_cast<size_t> (count));
    }
}

// dvexctl sends the words of a command, each closed by a zero byte. The answer is its exit code, "0" or "1", and a text.
void ControlSocket::serve (int connection) const
{
    if (! isFromSameUser (connection))
        return;
    const timeval limit { 5, 0 };                        // seconds
    setsockopt (connection, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof (limit));
    setsockopt (connection, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof (limit));
    const auto command = receiveAll (connection);
    if (! command)
        return;

    Arguments words;
    std::istringstream text (*command);
    for (std::string word; std::getline (text, word, '\0') && ! text.eof();)
        words.push_back (word);
    sendAll (connection, answer (words));
}
}
