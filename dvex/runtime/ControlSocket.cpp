#include "runtime/ControlSocket.h"

#include <cerrno>
#include <cstring>
#include <optional>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/Files.h"
#include "runtime/Log.h"

namespace runtime
{
static const char* const socketFile = controlSocketAddress.sun_path;

// The number that the file system has given to the socket's file, which another program may replace by its own. 0: there is no such file.
static uint64_t findInodeOfSocket()
{
    struct stat file {};
    return lstat (socketFile, &file) == 0 ? static_cast<uint64_t> (file.st_ino) : 0;
}

// Waits for commands of dvexctl from now on. If several programs run in the same folder, dvexctl reaches the one that has started last.
ControlSocket::ControlSocket (Answer answerTo) : answer (std::move (answerTo))
{
    makeFolder ("market");
    unlink (socketFile);
    listener = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    constexpr int onlyForOwner = 0600, mostWaiting = 4;
    const bool isOpen = listener >= 0 && bind (listener, reinterpret_cast<const sockaddr*> (&controlSocketAddress), sizeof controlSocketAddress) == 0
                        && chmod (socketFile, onlyForOwner) == 0 && listen (listener, mostWaiting) == 0;
    if (! isOpen)
    {
        log (std::string ("dvexctl can't reach this program: ") + std::strerror (errno));
        return;
    }
    ownInode = findInodeOfSocket();                     // the destructor removes this file, but not that of a later program
    thread = std::thread ([this] { serveUntilStopped(); });
}

// Ends the thread, which waits for the next connection until shutdown() wakes it.
ControlSocket::~ControlSocket()
{
    if (thread.joinable())
    {
        shutdown (listener, SHUT_RDWR);
        thread.join();
        if (findInodeOfSocket() == ownInode)             // Otherwise, a program that started later has put its own file there.
            unlink (socketFile);
    }
    if (listener >= 0)
        close (listener);
}

// Carries out the commands of dvexctl, one after the other.
void ControlSocket::serveUntilStopped() const
{
    for (;;)
    {
        const int connection = accept4 (listener, nullptr, nullptr, SOCK_CLOEXEC);
        const bool isStopped = connection < 0 && errno == EINVAL;        // the destructor has shut the socket down
        if (isStopped)
            return;
        if (connection >= 0)
        {
            serve (connection);
            close (connection);
        }
    }
}

static bool isFromSameUser (int connection)
{
    ucred peer {};
    socklen_t size = sizeof (peer);
    return getsockopt (connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
}

// Receives a command from another program, until that program stops sending. Returns nullopt if the command is too
// long, or if recv() fails, for example because nothing has come for too long.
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
            return std::nullopt;
        received.append (buffer, static_cast<size_t> (count));
    }
}

static void sendAll (int connection, std::string_view text)
{
    while (! text.empty())
    {
        const auto count = send (connection, text.data(), text.size(), MSG_NOSIGNAL);
        if (count <= 0)
            return;
        text.remove_prefix (static_cast<size_t> (count));
    }
}

// Carries out a command of dvexctl, which sends the words of the command, each closed by a zero byte. The answer is the
// exit code of dvexctl, "0" or "1", with a text after it.
void ControlSocket::serve (int connection) const
{
    if (! isFromSameUser (connection))
        return;
    const timeval fiveSeconds { 5, 0 };
    setsockopt (connection, SOL_SOCKET, SO_RCVTIMEO, &fiveSeconds, sizeof (fiveSeconds));
    setsockopt (connection, SOL_SOCKET, SO_SNDTIMEO, &fiveSeconds, sizeof (fiveSeconds));
    const auto command = receiveAll (connection);
    if (! command)
        return;
    Arguments words;
    std::istringstream text (*command);
    for (std::string word; std::getline (text, word, '\0');)
        words.push_back (word);
    sendAll (connection, answer (words));
}
}
