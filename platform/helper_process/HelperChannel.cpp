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

// Sends a message to the program at the other end of the channel, or keeps it in `outgoing` while that one is busy.
void HelperChannel::send (const ChannelMessage& message)
{
    // The other program doesn't accept longer texts.
    if (message.text.size() > longestText)
        return;

    // The head comes first, and says how long the text is. So the other program knows where the next message begins.
    const MessageHead head { static_cast<uint32_t> (message.text.size()), message.browserId, message.window };
    outgoing.append (reinterpret_cast<const char*> (&head), sizeof head).append (message.text);
    flush();
}

// Sends what waits in `outgoing`, or as much of it as the other program takes at once. The next call sends the rest.
void HelperChannel::flush()
{
    while (sentBytes < outgoing.size())
    {
        // Without MSG_NOSIGNAL, the system would end this program if the other one has ended.
        const auto newlySent = ::send (descriptor, outgoing.data() + sentBytes, outgoing.size() - sentBytes, MSG_NOSIGNAL);

        // EAGAIN means that the other program must read first, and EINTR that a signal has interrupted send(), which is
        // then repeated. After any other error, the other program has ended, so the rest is dropped.
        if (newlySent >= 0)
            sentBytes += static_cast<size_t> (newlySent);
        else if (errno == EAGAIN)
            return;
        else if (errno != EINTR)
            break;
    }
    outgoing.clear();
    sentBytes = 0;
}

// Another program sends messages through this channel. This appends those that have arrived completely to `messages`.
// Returns false if the other program has ended, or if what it sends makes no sense.
bool HelperChannel::receive (std::vector<ChannelMessage>& messages)
{
    const bool isOtherProgramRunning = readIncomingBytes();

    // Each message begins with a head of fixed size, which says how long the text after it is.
    size_t position = 0;
    MessageHead head {};
    while (incoming.size() - position >= sizeof head)
    {
        std::memcpy (&head, incoming.data() + position, sizeof head);

        // The other program never sends longer texts, so this can't be a message.
        if (head.textLength > longestText)
            return false;
        const size_t messageSize = sizeof head + head.textLength;

        // The rest of this message hasn't arrived yet.
        if (incoming.size() - position < messageSize)
            break;
        messages.push_back ({ head.browserId, head.window, incoming.substr (position + sizeof head, head.textLength) });
        position += messageSize;
    }

    // The beginning of an unfinished message stays for the next call.
    incoming.erase (0, position);
    return isOtherProgramRunning;
}

// Adds to `incoming` all that the program at the other end of the channel has sent so far.
// Returns false if that program has ended.
bool HelperChannel::readIncomingBytes()
{
    char buffer[65536];
    while (true)
    {
        const auto count = recv (descriptor, buffer, sizeof buffer, 0);

        // A signal to this program may interrupt recv(), which is then called again.
        const bool wasInterrupted = count < 0 && errno == EINTR;

        // EAGAIN means that the other program still runs, but hasn't sent any more.
        const bool hasReadAll = count < 0 && errno == EAGAIN;
        if (count > 0)
            incoming.append (buffer, static_cast<size_t> (count));
        else if (! wasInterrupted)
            return hasReadAll;
    }
}

} // namespace platform
