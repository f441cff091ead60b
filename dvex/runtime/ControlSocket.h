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
constexpr const char* controlSocketFile = "market/control";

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
    int listener = -1, stopSignal = -1;                  // a socket, and what wakes the thread to end it
    uint64_t ownFileNumber = 0;                          // of the socket's file, which a program that starts later may replace
    std::thread thread;
};

// Address of a socket file in a folder. The folder must stay open until the address has been used.
struct SocketAddress
{
    explicit SocketAddress (const std::string& file);
    ~SocketAddress();
    SocketAddress (const SocketAddress&) = delete;
    SocketAddress& operator= (const SocketAddress&) = delete;

    int folder = -1;
    sockaddr_un name { AF_UNIX, {} };
};

bool sendAll (int connection, std::string_view text);
}
