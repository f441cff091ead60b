#include "platform/helper_process/HelperChannel.h"

#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace platform
{
namespace
{
struct MessageHead { uint32_t textLength, browserId; uint64_t window; };         // The text follows.
constexpr uint32_t longestText = 64'000'000;
}

HelperChannel::HelperChannel (int itsDescriptor) : descriptor (itsDescriptor)
{
    fcntl (descriptor, F_SETFL, fcntl (descriptor, F_GETFL) | O_NONBLOCK);
    fcntl (descriptor, F_SETFD, FD_CLOEXEC);             // Otherwise, child processes would keep the channel open after this program has ended.
}

HelperChannel::~HelperChannel() { close (descriptor); }

// Sends a message as soon as the other program takes it. A text that is longer than the other program would accept isn't sent.
void HelperChannel::send (const ChannelMessage& message)
{
    if (message.text.size() > longestText)
        return;
    const MessageHead head { static_cast<uint32_t> (message.text.size()), message.browserId, message.window };
    outgoing.append (reinterpret_cast<const char*> (&head), sizeof head).append (message.text);
    flush();
}

// Sends as much as the other program takes without waiting. The next call sends the rest.
void HelperChannel::flush()
{
    while (sentBytes < outgoing.size())
    {
        const auto count = ::send (descriptor, outgoing.data() + sentBytes, outgoing.size() - sentBytes, MSG_NOSIGNAL);
        if (count >= 0)
            sentBytes += static_cast<size_t> (count);
        else if (errno == EAGAIN)
            return;                                      // The other program must read first.
        else if (errno != EINTR)
            break;                                       // The other program has ended, so the rest is dropped.
    }
    outgoing.clear();
    sentBytes = 0;
}

// Appends the messages that have arrived completely. False: the other program has ended, or what it sends makes no sense.
bool HelperChannel::receive (std::vector<ChannelMessage>& messages)
{
    const bool isOtherProgramRunning = readIncomingBytes();

    size_t position = 0;
    MessageHead head {};
    while (incoming.size() - position >= sizeof head)
    {
        std::memcpy (&head, incoming.data() + position, sizeof head);
        if (head.textLength > longestText)
            return false;
        const size_t messageSize = sizeof head + head.textLength;
        if (incoming.size() - position < messageSize)
            break;
        messages.push_back ({ head.browserId, head.window, incoming.substr (position + sizeof head, head.textLength) });
        position += messageSize;
    }
    incoming.erase (0, position);
    return isOtherProgramRunning;
}

// Reads all that the other program has sent so far. False: the other program has ended.
bool HelperChannel::readIncomingBytes()
{
    char buffer[65536];
    while (true)
    {
        const auto count = recv (descriptor, buffer, sizeof buffer, 0);
        const bool wasInterrupted = count < 0 && errno == EINTR;                 // by a signal, so it must try again
        if (count > 0)
            incoming.append (buffer, static_cast<size_t> (count));
        else if (! wasInterrupted)
            return count < 0 && errno == EAGAIN;         // EAGAIN: the other program runs, but has sent no more
    }
}

} // namespace platform
