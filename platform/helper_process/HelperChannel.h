// Helpers are programs that this program starts, such as browser hosts. Each helper has a channel: a pair of sockets that exists before the helper
// starts, so no third program can speak on it, and either side notices when the other side ends. Built into both programs, so it doesn't use JUCE.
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
    uint64_t    window = 0;               // of the helper
    std::string text;
};

// One end of a channel. Sending never waits: what the other side doesn't take yet is kept until the next flush.
class HelperChannel
{
public:
    explicit HelperChannel (int descriptor);             // which the channel closes at the end
    ~HelperChannel();
    HelperChannel (const HelperChannel&) = delete;

    int  getDescriptor() const { return descriptor; }
    void send (const ChannelMessage& message);
    void flush();
    bool hasUnsent() const { return ! outgoing.empty(); }
    bool receive (std::vector<ChannelMessage>& messages);        // false: the other program has ended, or what it sends makes no sense

private:
    bool readIncomingBytes();

    const int descriptor;
    std::string outgoing, incoming;
    size_t sentBytes = 0;                                // of `outgoing`
};

constexpr int helperDescriptor = 3;                      // at which each helper finds its end of the channel
constexpr auto pressProperty = "_TARNWICK_PRESS";        // of the screen: time and place of the latest press in the program's own windows

// A helper, with the program's end of the channel. The helper ends when this object is destroyed, because that closes the channel.
class HelperProcess
{
public:
    static std::unique_ptr<HelperProcess> start (const std::string& program, const std::vector<std::string>& arguments);
    ~HelperProcess();

    HelperChannel channel;

private:
    struct Process;
    HelperProcess (int descriptor, std::shared_ptr<Process> process);

    const std::shared_ptr<Process> process;
};

} // namespace platform
