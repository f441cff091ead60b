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

std::mutex damagedFilesMutex;
std::set<std::string> damagedFiles;                      // their paths; `replace` renames such a file before it writes a new one

bool isDamagedFile (const std::string& path) { const std::lock_guard lock (damagedFilesMutex); return damagedFiles.contains (path); }

// False, with errno: the content isn't completely on the disk.
bool writeNewFile (const std::string& path, std::string_view content, int mode)
{
    const int handle = ::open (path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (handle < 0)
        return false;
    const bool isWritten = writeAll (handle, content) && ::fsync (handle) == 0;
    return ::close (handle) == 0 && isWritten;
}

// Returns 0 for a plain file, otherwise the error to report.
int checkIsPlainFile (int handle)
{
    struct stat file {};
    if (::fstat (handle, &file) != 0)
        return errno;
    if (S_ISDIR (file.st_mode))
        return EISDIR;
    return S_ISREG (file.st_mode) ? 0 : EINVAL;
}

// Reads up to the end of a file. Returns the error, or 0.
int readAll (int handle, std::string& content, size_t limit)
{
    char buffer[65536];
    while (content.size() <= limit)
    {
        const auto count = ::read (handle, buffer, sizeof (buffer));
        if (count == 0)
            return 0;
        if (count > 0)
            content.append (buffer, static_cast<size_t> (count));
        else if (errno != EINTR)
            return errno;
    }
    return EFBIG;
}
}

// Reads a whole file. If that fails, errno tells why.
safe_file::Reading safe_file::read (const std::string& path, std::string& content, size_t limit)
{
    content.clear();
    const int handle = ::open (path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (handle < 0)
        return errno == ENOENT || errno == ENOTDIR ? Reading::missing : Reading::failed;

    int error = checkIsPlainFile (handle);
    if (error == 0)
        error = readAll (handle, content, limit);
    ::close (handle);
    errno = error;
    return error == 0 ? Reading::done : Reading::failed;
}

// Renames a damaged file, so that it isn't overwritten. False, with errno: that has failed.
static bool renameIfDamaged (const std::string& path, bool isKnownAsDamaged)
{
    const bool mustBeKept = isKnownAsDamaged || isDamagedFile (path);
    return ! mustBeKept || safe_file::setAside (path) || errno == ENOENT;
}

// Replaces a file only once its new content is on the disk. A damaged old file is kept under another name. False, with errno: it isn't replaced.
bool safe_file::replace (const std::string& path, std::string_view content, int mode, bool isOldFileDamaged)
{
    std::error_code ignored;
    std::filesystem::create_directories (std::filesystem::path (path).parent_path(), ignored);
    const auto newFile = path + ".tmp";
    ::unlink (newFile.c_str());                          // a crash may have left such a file
    if (writeNewFile (newFile, content, mode) && renameIfDamaged (path, isOldFileDamaged) && ::rename (newFile.c_str(), path.c_str()) == 0)
        return true;
    const int error = errno;                             // which unlink may change
    ::unlink (newFile.c_str());
    errno = error;
    return false;
}

// Renames a damaged file to <name>.bad, .bad2 and so on, or else remembers that it is damaged. False, with errno: it isn't renamed.
bool safe_file::setAside (const std::string& path)
{
    auto newPath = path + ".bad";
    for (int number = 2; ::access (newPath.c_str(), F_OK) == 0; ++number)
        newPath = path + ".bad" + std::to_string (number);
    const bool isRenamed = ::rename (path.c_str(), newPath.c_str()) == 0;
    const int error = isRenamed ? 0 : errno;
    const std::lock_guard lock (damagedFilesMutex);
    if (isRenamed || error == ENOENT)
        damagedFiles.erase (path);
    else
        damagedFiles.insert (path);
    errno = error;
    return isRenamed;
}

std::string safe_file::getReason (int error)
{
    switch (error)
    {
        case ENOSPC: case EDQUOT:             return "磁盘空间不足";
        case EACCES: case EPERM: case EROFS:  return "没有写入权限";
        default:                              return "文件无法写入";
    }
}
