#include "runtime/ControlSocket.h"

#include <fcntl.h>
#include <unistd.h>

namespace runtime
{
// The address of a socket has no room for a long path. So the folder is opened, and the system has a short path for every open file.
SocketAddress::SocketAddress (const std::string& file)
{
    const auto slash = file.rfind ('/');
    const auto fileName = slash == std::string::npos ? file : file.substr (slash + 1);
    const auto parent = slash == std::string::npos ? "." : file.substr (0, slash);
    folder = open (parent.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    const auto shortPath = "/proc/self/fd/" + std::to_string (folder) + "/" + fileName;
    shortPath.copy (name.sun_path, sizeof name.sun_path - 1);
}

SocketAddress::~SocketAddress()
{
    if (folder >= 0)
        close (folder);
}

bool sendAll (int connection, std::string_view text)
{
    while (! text.empty())
    {
        const auto count = send (connection, text.data(), text.size(), MSG_NOSIGNAL);
        if (count <= 0)
            return false;
        text.remove_prefix (static_cast<size_t> (count));
    }
    return true;
}
}
