#pragma once

#include <functional>
#include <optional>
#include <stop_token>

#include <sys/socket.h>
#include <unistd.h>

namespace platform
{
// Whether a program of this user is on the other side of a local connection. If there is no connection (-1), the answer is false.
inline bool isConnectedToOwnUser (int connection)
{
    ucred otherProgram {};
    socklen_t size = sizeof otherProgram;
    return getsockopt (connection, SOL_SOCKET, SO_PEERCRED, &otherProgram, &size) == 0 && otherProgram.uid == getuid();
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
