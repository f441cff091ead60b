// The program that started this host, at the other end of the channel.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/helper_process/HelperChannel.h"

namespace browser_host
{
class Program
{
public:
    explicit Program (uint32_t browserId) : id (browserId) {}

    void listen (std::function<void (const std::string&)> heard, std::function<void()> gone);
    void tell (const std::string& text);

    void setWindow (uint64_t pageWindow) { window = pageWindow; }
    void setBrowserId (uint32_t newId);                  // a new one for each page, so that what is still said of the former one can be told apart

private:
    bool read();
    void sendRestLater();

    platform::HelperChannel channel { platform::helperDescriptor };
    std::function<void (const std::string&)> onMessage;
    std::function<void()> onEnd;
    uint32_t id;
    uint64_t window = 0;
    bool isWaitingForRoom = false;                       // in the channel
};
}
