#include "browser_host/MainProgram.h"

#include <vector>

#include <glib-unix.h>

namespace browser_host
{
// From now on, the first function is called for each message of the main program, and the second one when the main program has ended.
void MainProgram::listen (std::function<void (const std::string& message)> messageCallback, std::function<void()> endCallback)
{
    onMessage = std::move (messageCallback);
    onEnd = std::move (endCallback);
    g_unix_fd_add (channel.getDescriptor(), static_cast<GIOCondition> (G_IO_IN | G_IO_HUP | G_IO_ERR),
                   [] (int, GIOCondition, gpointer self) -> gboolean { return static_cast<MainProgram*> (self)->receiveMessages(); }, this);
}

// Hands on what the main program has sent. False: the main program has ended, and nothing more can come.
bool MainProgram::receiveMessages()
{
    std::vector<platform::ChannelMessage> messages;
    const bool isRunning = channel.receive (messages);
    for (const auto& message : messages)
        onMessage (message.text);
    if (! isRunning)
        onEnd();
    return isRunning;
}

void MainProgram::tell (const std::string& message)
{
    channel.send ({ browserId, pageWindow, message });
    sendRestLater();
}

// If the main program is busy, it may not take a whole message at once. The rest is sent as soon as there is room again
// in the channel between the two programs.
void MainProgram::sendRestLater()
{
    if (isWaitingForRoom || ! channel.hasUnsent())
        return;
    isWaitingForRoom = true;

    // The event loop calls this function when there is room (G_IO_OUT), and again until it returns false.
    g_unix_fd_add (channel.getDescriptor(), G_IO_OUT, [] (int, GIOCondition, gpointer self) -> gboolean
    {
        auto& program = *static_cast<MainProgram*> (self);
        program.channel.flush();
        program.isWaitingForRoom = program.channel.hasUnsent();
        return program.isWaitingForRoom;
    }, this);
}

// Sets the id that goes with all messages from now on. Each browser has ten ids of its own, and ignores those of others.
void MainProgram::setBrowserId (uint32_t newId)
{
    constexpr uint32_t idsPerBrowser = 10;
    const bool isOfThisBrowser = newId / idsPerBrowser == browserId / idsPerBrowser;
    if (isOfThisBrowser)
        browserId = newId;
}
}
