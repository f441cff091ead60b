// The main program, which started this process, at the other end of the channel.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/helper_process/HelperChannel.h"

namespace browser_host
{
class MainProgram
{
public:
    explicit MainProgram (uint32_t idOfBrowser) : browserId (idOfBrowser) {}

    void listen (std::function<void (const std::string& message)> messageCallback, std::function<void()> endCallback);
    void tell (const std::string& message);

    void setPageWindow (uint64_t window) { pageWindow = window; }
    void setBrowserId (uint32_t newId);

private:
    bool receiveMessages();
    void sendRestLater();

    platform::HelperChannel channel { platform::helperDescriptor };
    std::function<void (const std::string&)> onMessage;
    std::function<void()> onEnd;
    uint32_t browserId;
    uint64_t pageWindow = 0;
    bool isWaitingForRoom = false;                       // in the channel
};
}
