#include "platform/files/SafeFile.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <set>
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

// Unreadable files that couldn't be set aside. `replace` tries that again first, so that they aren't lost once it may write there.
std::mutex unreadableMutex;
std::set<std::string> unreadableFiles;

bool isStillToBeSetAside (const std::string& path)
{
    const std::lock_guard lock (unreadableMutex);
    return unreadableFiles.contains (path);
}

// Why this can't be read to its end, as errno: it is a folder or a device. 0: it is a plain file.
int findReasonNotToRead (int handle)
{
    struct stat file {};
    if (::fstat (handle, &file) != 0)
        return errno;
    if (S_ISDIR (file.st_mode))
        return EISDIR;
    return S_ISREG (file.st_mode) ? 0 : EINVAL;
}
}

safe_file::Reading safe_file::read (const std::string& path, std::string& content, size_t limit)
{
    content.clear();
    const int handle = ::open (path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (handle < 0)
        return errno == ENOENT || errno == ENOTDIR ? Reading::missing : Reading::failed;

    int reason = findReasonNotToRead (handle);
    char buffer[65536];
    while (reason == 0)
    {
        const auto count = ::read (handle, buffer, sizeof (buffer));
        if (count == 0)
            break;
        if (count > 0)
            content.append (buffer, static_cast<size_t> (count));
        else if (errno != EINTR)
            reason = errno;
        if (content.size() > limit)
            reason = EFBIG;
    }
    ::close (handle);
    errno = reason;
    return reason == 0 ? Reading::done : Reading::failed;
}

// Writes a new file beside the old one and puts it in its place once it is on the disk: so a crash or a full disk never costs what was there.
// keepFormer: the old file is unreadable, and is set aside instead of overwritten. False, with errno: the old file is still there.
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
    if (ok && (keepFormer || isStillToBeSetAside (path)))
        ok = setAside (path) || errno == ENOENT;         // or there was no file
    ok = ok && ::rename (temporary.c_str(), path.c_str()) == 0;

    if (! ok)
    {
        const int reason = errno;
        ::unlink (temporary.c_str());
        errno = reason;
    }
    return ok;
}

// Renames an unreadable file to <name>.bad, .bad2 and so on. If that fails, the path is remembered, so that `replace` doesn't overwrite the file.
bool safe_file::setAside (const std::string& path)
{
    auto kept = path + ".bad";
    for (int number = 2; ::access (kept.c_str(), F_OK) == 0; ++number)
        kept = path + ".bad" + std::to_string (number);
    const bool ok = ::rename (path.c_str(), kept.c_str()) == 0;

    const int reason = errno;
    const std::lock_guard lock (unreadableMutex);
    if (ok || reason == ENOENT)
        unreadableFiles.erase (path);
    else
        unreadableFiles.insert (path);
    errno = reason;
    return ok;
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
