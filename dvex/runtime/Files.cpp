#include "runtime/Files.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/Log.h"

namespace runtime
{
namespace fs = std::filesystem;

bool makeFolder (const std::string& path, int mode)
{
    std::error_code error;
    if (fs::is_directory (path, error))
        return true;
    if (fs::create_directories (path, error))
        chmod (path.c_str(), static_cast<mode_t> (mode));
    return fs::is_directory (path, error);
}

std::optional<std::string> readFile (const std::string& path, size_t limit)
{
    std::error_code error;
    if (! fs::is_regular_file (path, error) || fs::file_size (path, error) > limit)
        return {};
    std::ifstream in (path, std::ios::binary);
    if (! in)
        return {};
    return std::string (std::istreambuf_iterator<char> (in), {});
}

bool writeFile (const std::string& path, const std::string& content, int mode)
{
    const auto beside = path + ".new";
    unlink (beside.c_str());
    const int file = open (beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, static_cast<mode_t> (mode));
    size_t written = 0;
    while (file >= 0 && written < content.size())
    {
        const auto count = write (file, content.data() + written, content.size() - written);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            break;
        written += static_cast<size_t> (count);
    }

    const bool complete = file >= 0 && written == content.size();
    auto reason = errno;
    const bool closed = file < 0 || close (file) == 0;
    if (complete && closed && rename (beside.c_str(), path.c_str()) == 0)
        return true;
    if (complete)
        reason = errno;
    unlink (beside.c_str());
    log (path + " was not saved: " + std::strerror (reason));
    return false;
}

bool appendLine (const std::string& path, const std::string& line, size_t limit)
{
    std::error_code error;
    if (const auto size = fs::file_size (path, error); ! error && size > limit)
        fs::rename (path, path + ".old", error);
    std::ofstream out (path, std::ios::app | std::ios::binary);
    out << line << '\n';
    out.flush();
    if (! out)
        log (path + " can't be written");
    return static_cast<bool> (out);
}

void setAside (const std::string& path)
{
    std::error_code error;
    fs::rename (path, path + ".unreadable", error);
    log (path + " can't be read" + (error ? "" : "; it now lies in " + path + ".unreadable"));
}

std::string fileNameFor (const std::string& text)
{
    auto name = text;
    for (auto& c : name)
        if (! std::isalnum (static_cast<unsigned char> (c)) || static_cast<unsigned char> (c) > 127)
            c = '_';
    return name;
}
}
