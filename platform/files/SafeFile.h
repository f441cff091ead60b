// Writing and keeping files so that a full disk, a crash or a broken file never costs what was there before. Needs no JUCE.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace safe_file
{
// Reads a whole file. Failed, with errno: something is there, but can't be read: no right to, a folder, more than `limit` bytes.
enum class Reading { done, missing, failed };
Reading read (const std::string& path, std::string& content, size_t limit = SIZE_MAX);

// Writes beside the file, flushes, checks, and renames over it. A damaged old file is set aside once the new content is on the disk.
// False, with errno: the old content is still there.
bool replace (const std::string& path, std::string_view content, int mode = 0644, bool isOldFileDamaged = false);

// Renames the file to <name>.bad, .bad2 and so on. False, with errno: it is still in its place, and `replace` tries again before it writes there.
bool setAside (const std::string& path);

// What errno says of a write that failed, in the user's words: "磁盘空间不足".
std::string getReason (int error);
}
