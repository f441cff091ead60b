#include "runtime/ControlSocket.h"

#include <fcntl.h>
#include <unistd.h>

namespace runtime
{
SocketAddress::SocketAddress (const std::string& file)
{
    const auto slash = file.rfind ('/');
    const auto name = slash == std::string::npos ? file : file.substr (slash + 1);
    const auto parent = slash == std::string::npos ? "." : file.substr (0, slash);
    folder = open (parent.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    path = "/proc/self/fd/" + std::to_string (folder) + "/" + name;
}

SocketAddress::~SocketAddress()
{
    if (folder >= 0)
        close (folder);
}
}
