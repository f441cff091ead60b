#include "platform/files/SafeFile.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
bool writeAll (int handle, std::string_view content)
{
    while (! content.empty())
    {
        const auto written = ::write (handle, content.data(), content.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            return false;
        content.remove_prefix (static_cast<size_t> (written));
    }
    return true;
}
}

bool safe_file::replace (const std::string& path, std::string_view content, int mode, bool keepFormer)
{
    std::error_code ignored;
    if (const auto folder = std::filesystem::path (path).parent_path(); ! folder.empty())
        std::filesystem::create_directories (folder, ignored);

    const auto temporary = path + ".tmp";
    ::unlink (temporary.c_str());                        // left by a crash, perhaps with other rights
    const int handle = ::open (temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);

    bool ok = handle >= 0 && writeAll (handle, content) && ::fsync (handle) == 0;
    if (handle >= 0)
        ok = ::close (handle) == 0 && ok;
    ok = ok && (! keepFormer || setAside (path)) && ::rename (temporary.c_str(), path.c_str()) == 0;

    if (! ok)
    {
        const int reason = errno;
        ::unlink (temporary.c_str());
        errno = reason;
    }
    return ok;
}

bool safe_file::setAside (const std::string& path)
{
    auto kept = path + ".bad";
    for (int number = 2; ::access (kept.c_str(), F_OK) == 0; ++number)
        kept = path + ".bad" + std::to_string (number);
    return ::rename (path.c_str(), kept.c_str()) == 0;
}

std::string safe_file::getReason (int error)
{
    switch (error)
    {
        case ENOSPC:
        case EDQUOT: return "磁盘空间不足";
        case EACCES:
        case EPERM:
        case EROFS:  return "没有写入权限";
        default:     return "文件无法写入";
    }
}
