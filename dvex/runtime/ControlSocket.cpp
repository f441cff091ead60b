#include "runtime/ControlSocket.h"

#include <cerrno>
#include <cstring>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/Files.h"
#include "runtime/Log.h"

namespace runtime
{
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
    fileNumber = fileNumberOf (controlSocketFile);
    wakeUp = eventfd (0, EFD_CLOEXEC);
    thread = std::thread ([this] { run(); });
}

ControlSocket::~ControlSocket()
{
    if (thread.joinable())
    {
        eventfd_write (wakeUp, 1);
        thread.join();
        close (wakeUp);
        if (fileNumberOf (controlSocketFile) == fileNumber)
            unlink (controlSocketFile);
    }
    if (listener >= 0)
        close (listener);
}

void ControlSocket::run() const
{
    for (;;)
    {
        pollfd files[] { { listener, POLLIN, 0 }, { wakeUp, POLLIN, 0 } };
        if (poll (files, 2, -1) < 0 && errno != EINTR)
            return;
        if (files[1].revents != 0)
            return;
        if (files[0].revents == 0)
            continue;
        const int connection = accept4 (listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection < 0)
            continue;
        serve (connection);
        close (connection);
    }
}

// The words of a command, each closed by a zero byte; then the answer: "0" or "1" (the exit code) and the text.
void ControlSocket::serve (int connection) const
{
    ucred peer {};
    socklen_t size = sizeof (peer);
    if (getsockopt (connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != geteuid())
        return;
    const timeval limit { 5, 0 };
    setsockopt (connection, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof (limit));
    setsockopt (connection, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof (limit));

    std::string received;
    char buffer[4096];
    for (ssize_t count = 0; (count = recv (connection, buffer, sizeof (buffer), 0)) != 0;)
    {
        if (count < 0 || received.size() > 20'000'000)
            return;
        received.append (buffer, static_cast<size_t> (count));
    }

    Arguments words;
    for (size_t begin = 0, end = 0; (end = received.find ('\0', begin)) != std::string::npos; begin = end + 1)
        words.push_back (received.substr (begin, end - begin));

    sendAll (connection, answer (words));
}
}
