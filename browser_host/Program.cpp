#include "browser_host/Program.h"

#include <vector>

#include <glib-unix.h>

namespace browser_host
{
// heard: what the program says; gone: it has ended.
void Program::listen (std::function<void (const std::string&)> heard, std::function<void()> gone)
{
    onMessage = std::move (heard);
    onEnd = std::move (gone);
    g_unix_fd_add (channel.getDescriptor(), static_cast<GIOCondition> (G_IO_IN | G_IO_HUP | G_IO_ERR),
                   [] (int, GIOCondition, gpointer self) -> gboolean { return static_cast<Program*> (self)->read(); }, this);
}

// False: the program has gone, and nothing more can come.
bool Program::read()
{
    std::vector<platform::ChannelMessage> arrived;
    const bool isOpen = channel.receive (arrived);
    for (const auto& message : arrived)
        onMessage (message.text);
    if (! isOpen)
        onEnd();
    return isOpen;
}

void Program::tell (const std::string& text)
{
    channel.send ({ id, window, text });
    sendRestLater();
}

// What a busy program doesn't take at once goes out later, as soon as there is room in the channel again.
void Program::sendRestLater()
{
    if (isWaitingForRoom || ! channel.hasUnsent())
        return;
    isWaitingForRoom = true;
    g_unix_fd_add (channel.getDescriptor(), G_IO_OUT, [] (int, GIOCondition, gpointer self) -> gboolean
    {
        auto& program = *static_cast<Program*> (self);
        program.channel.flush();
        program.isWaitingForRoom = program.channel.hasUnsent();
        return program.isWaitingForRoom;
    }, this);
}

void Program::setBrowserId (uint32_t newId)
{
    const bool isOfThisHost = newId / 10 == id / 10;     // its ids differ in the last digit only
    if (isOfThisHost)
        id = newId;
}
}
