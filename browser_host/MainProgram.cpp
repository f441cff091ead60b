#include "browser_host/MainProgram.h"

#include <vector>

#include <glib-unix.h>

namespace browser_host
{
// The main program has started this process, and sends it messages. From now on, `messageCallback` is called for each
// of them, and `endCallback` when the main program has ended.
void MainProgram::listen (std::function<void (const std::string& message)> messageCallback, std::function<void()> endCallback)
{
    onMessage = std::move (messageCallback);
    onEnd = std::move (endCallback);

    // Has the event loop call receiveMessages() when there is something to read, or when the other end of the channel
    // is closed. This goes on until receiveMessages() returns false.
    g_unix_fd_add (channel.getDescriptor(), static_cast<GIOCondition> (G_IO_IN | G_IO_HUP | G_IO_ERR),
                   [] (int, GIOCondition, gpointer self) -> gboolean { return static_cast<MainProgram*> (self)->receiveMessages(); }, this);
}

// This process shows a web page for the main program, which sends it messages. The event loop calls this function when
// some have come, or when the main program has ended. False: it has ended, and the event loop stops calling.
bool MainProgram::receiveMessages()
{
    std::vector<platform::ChannelMessage> messages;
    const bool isRunning = channel.receive (messages);

    // Even if the main program has ended, its last messages may just have come.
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

// Sets the id that goes with all messages to the main program from now on. Each page has another id, so that the main
// program can tell the messages of a new page from those of the former one.
void MainProgram::setBrowserId (uint32_t newId)
{
    // The ids of a browser's pages differ only in their last digit. All others belong to other browsers.
    constexpr uint32_t idsPerBrowser = 10;
    const bool isOfThisBrowser = newId / idsPerBrowser == browserId / idsPerBrowser;
    if (isOfThisBrowser)
        browserId = newId;
}
}
