#include "browser_host/Program.h"

#include <vector>

#include <glib-unix.h>

namespace host
{
void Program::listen (std::function<void (const std::string&)> heard, std::function<void()> gone)
{
    onMessage = std::move (heard);
    onEnd = std::move (gone);
    g_unix_fd_add (channel.getDescriptor(), static_cast<GIOCondition> (G_IO_IN | G_IO_HUP | G_IO_ERR),
                   [] (int, GIOCondition, gpointer self) -> gboolean { return static_cast<Program*> (self)->read(); }, this);
}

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
    flush();
}

void Program::flush()
{
    if (flushing || ! channel.hasUnsent())
        return;
    flushing = true;
    g_unix_fd_add (channel.getDescriptor(), G_IO_OUT, [] (int, GIOCondition, gpointer self) -> gboolean
    {
        auto& program = *static_cast<Program*> (self);
        program.channel.flush();
        program.flushing = program.channel.hasUnsent();
        return program.flushing;
    }, this);
}

void Program::setBrowserId (uint32_t newId)
{
    if (newId / 10 == id / 10)                           // else it is none of this host's: they differ in the last digit only
        id = newId;
}
}
