// The door of dvexctl: a socket in the run folder that only the same user can open.
#pragma once

#include <functional>
#include <string>
#include <thread>

#include <sys/socket.h>
#include <sys/un.h>

#include "runtime/Text.h"

namespace runtime
{
constexpr sockaddr_un controlSocketAddress { AF_UNIX, "market/control" };

class ControlSocket
{
public:
    using Answer = std::function<std::string (const Arguments& words)>;

    explicit ControlSocket (Answer answerTo);            // called for each command, on the socket's own thread
    ~ControlSocket();                                    // waits for a running command

private:
    void serveUntilStopped() const;
    void serve (int connection) const;

    const Answer answer;
    int listener = -1;
    uint64_t ownInode = 0;                               // of the socket's file, which a program that starts later may replace
    std::thread thread;
};
}
