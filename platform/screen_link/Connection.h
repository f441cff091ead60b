#pragma once

#include <functional>
#include <optional>
#include <stop_token>

#include <sys/socket.h>
#include <unistd.h>

namespace platform
{
// Programs on this computer connect to each other to show a screen. Other users mustn't see or control it, so this
// tells whether the program on the other side belongs to the same user. Without a connection (-1), the answer is false.
inline bool isConnectedToOwnUser (int connection)
{
    // The system itself says whose program that is (SO_PEERCRED), so the other side can't lie.
    ucred otherProgram {};
    socklen_t size = sizeof otherProgram;
    const bool isOtherProgramKnown = getsockopt (connection, SOL_SOCKET, SO_PEERCRED, &otherProgram, &size) == 0;
    return isOtherProgramKnown && otherProgram.uid == getuid();
}

// Ends a connection as soon as the thread that uses the connection is asked to stop. Otherwise, the thread might go on waiting for the other side.
class DisconnectOnStop
{
public:
    // This keeps a copy of the connection, since the VNC library may close the connection itself at any moment.
    DisconnectOnStop (int connection, const std::stop_token& stopToken) : connectionCopy (dup (connection))
    {
        callback.emplace (stopToken, [this] { shutdown (connectionCopy, SHUT_RDWR); });
    }

    ~DisconnectOnStop()
    {
        callback.reset();
        close (connectionCopy);
    }

private:
    const int connectionCopy;
    std::optional<std::stop_callback<std::function<void()>>> callback;
};
}
