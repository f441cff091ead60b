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
struct Head { uint32_t length, browserId; uint64_t window; };
constexpr uint32_t longestText = 64'000'000;
}

HelperChannel::HelperChannel (int itsDescriptor) : descriptor (itsDescriptor)
{
    fcntl (descriptor, F_SETFL, fcntl (descriptor, F_GETFL) | O_NONBLOCK);
    fcntl (descriptor, F_SETFD, FD_CLOEXEC);             // else the processes of web pages would keep the line open after their host has ended
}

HelperChannel::~HelperChannel() { close (descriptor); }

void HelperChannel::send (const ChannelMessage& message)
{
    if (message.text.size() > longestText)
        return;
    const Head head { static_cast<uint32_t> (message.text.size()), message.browserId, message.window };
    outgoing.append (reinterpret_cast<const char*> (&head), sizeof head).append (message.text);
    flush();
}

// Sends as much as the other side takes without waiting. The rest stays for the next call (hasUnsent).
void HelperChannel::flush()
{
    while (sent < outgoing.size())
    {
        const auto count = ::send (descriptor, outgoing.data() + sent, outgoing.size() - sent, MSG_NOSIGNAL);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0 && errno == EAGAIN)
            return;                                      // the other side has to read first
        if (count < 0)
            break;                                       // the other side has gone, which receive() reports: nothing can be sent any more
        sent += static_cast<size_t> (count);
    }
    outgoing.clear();
    sent = 0;
}

// Adds the messages that are here in full. False: the other side has gone or talks nonsense.
bool HelperChannel::receive (std::vector<ChannelMessage>& arrived)
{
    bool open = true;
    for (char buffer[65536]; open;)
    {
        const auto count = recv (descriptor, buffer, sizeof buffer, 0);
        if (count > 0)
            incoming.append (buffer, static_cast<size_t> (count));
        else if (count < 0 && errno == EAGAIN)
            break;
        else if (count == 0 || errno != EINTR)
            open = false;
    }

    size_t at = 0;                                       // each message: a Head, and a text of the length that it names
    Head head {};
    while (incoming.size() - at >= sizeof head)
    {
        std::memcpy (&head, incoming.data() + at, sizeof head);
        if (head.length > longestText)
            return false;
        if (incoming.size() - at < sizeof head + head.length)
            break;
        arrived.push_back ({ head.browserId, head.window, incoming.substr (at + sizeof head, head.length) });
        at += sizeof head + head.length;
    }
    incoming.erase (0, at);
    return open;
}

} // namespace platform
