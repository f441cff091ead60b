// Helpers are programs that this one starts, such as browser hosts, and the line to each of them: one socket pair, made before the helper starts,
// so nobody else can speak on it, and the end of either side shows at the other one. Built into both programs; needs nothing but the system.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace platform
{
struct ChannelMessage
{
    uint32_t    browserId = 0;
    uint64_t    window = 0;               // the helper's own
    std::string text;                     // whole, whatever it holds
};

// One end. Sending never waits: what the other side doesn't take yet is kept and goes out with the next flush.
class HelperChannel
{
public:
    explicit HelperChannel (int descriptor);             // owns it
    ~HelperChannel();
    HelperChannel (const HelperChannel&) = delete;

    int  getDescriptor() const { return descriptor; }
    void send (const ChannelMessage& message);
    void flush();
    bool hasUnsent() const { return ! outgoing.empty(); }
    bool receive (std::vector<ChannelMessage>& arrived); // false: the other side has gone or talks nonsense

private:
    const int descriptor;
    std::string outgoing, incoming;
    size_t sent = 0;
};

constexpr int helperDescriptor = 3;                      // the helper's end of the channel
constexpr auto pressProperty = "_TARNWICK_PRESS";        // of the screen: time and place of the latest press in the program's own windows

// A helper, with the program's end of the channel. Destroying this closes the line, which ends the helper.
class HelperProcess
{
public:
    static std::unique_ptr<HelperProcess> start (const std::string& program, const std::vector<std::string>& arguments); // null: not started
    ~HelperProcess();

    HelperChannel channel;

private:
    struct Child;
    HelperProcess (int descriptor, std::shared_ptr<Child> child);

    const std::shared_ptr<Child> child;
};

} // namespace platform
