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

// Waits from now on for commands of dvexctl, a tool by which tests control the simulated exchange. If several programs
// run in the same folder, the one that has started last gets them.
ControlSocket::ControlSocket (Answer answerTo) : answer (std::move (answerTo))
{
    makeFolder ("market");

    // A socket is a file. It can't be made while that of an earlier program is still there.
    unlink (socketFile);
    listener = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);

    // Other users of the computer can't open the socket, so they can't send commands.
    constexpr int onlyForOwner = 0600, mostWaiting = 4;
    const auto* address = reinterpret_cast<const sockaddr*> (&controlSocketAddress);
    const bool isOpen = listener >= 0 && bind (listener, address, sizeof controlSocketAddress) == 0
                        && chmod (socketFile, onlyForOwner) == 0 && listen (listener, mostWaiting) == 0;
    if (! isOpen)
    {
        log (std::string ("dvexctl can't reach this program: ") + std::strerror (errno));
        return;
    }

    // By this number, the destructor tells the file from that of a later program, which it mustn't remove.
    ownInode = findInodeOfSocket();
    thread = std::thread ([this] { serveUntilStopped(); });
}

// Takes no more commands of dvexctl, a tool by which tests control the simulated exchange. They come through a socket,
// which is a file, and are carried out on a thread.
ControlSocket::~ControlSocket()
{
    if (thread.joinable())
    {
        // This wakes the thread, which waits for the next command.
        shutdown (listener, SHUT_RDWR);
        thread.join();

        // A program that started later may have put its own file in the place of this one. That file stays.
        if (findInodeOfSocket() == ownInode)
            unlink (socketFile);
    }

    // If the constructor has failed halfway, there is a socket, but no thread.
    if (listener >= 0)
        close (listener);
}

// The program contains a simulated stock exchange. dvexctl is a command line tool that controls it while the program
// runs. This carries out its commands one after the other, on a thread of its own.
void ControlSocket::serveUntilStopped() const
{
    for (;;)
    {
        // Waits for the next command.
        const int connection = accept4 (listener, nullptr, nullptr, SOCK_CLOEXEC);

        // To end this loop, the destructor shuts the socket down, which causes this error.
        const bool isStopped = connection < 0 && errno == EINVAL;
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

// Carries out a command of dvexctl, a tool by which tests control the simulated exchange, and sends back the answer.
void ControlSocket::serve (int connection) const
{
    // No other user of the computer may control the program.
    if (! isFromSameUser (connection))
        return;

    // Commands are served one by one: without time limits, a sender that stops halfway would block all others.
    const timeval fiveSeconds { 5, 0 };
    setsockopt (connection, SOL_SOCKET, SO_RCVTIMEO, &fiveSeconds, sizeof (fiveSeconds));
    setsockopt (connection, SOL_SOCKET, SO_SNDTIMEO, &fiveSeconds, sizeof (fiveSeconds));
    const auto command = receiveAll (connection);
    if (! command)
        return;

    // A command consists of words, each of which ends with a zero byte.
    Arguments words;
    std::istringstream text (*command);
    for (std::string word; std::getline (text, word, '\0');)
        words.push_back (word);
    sendAll (connection, answer (words));
}
}
