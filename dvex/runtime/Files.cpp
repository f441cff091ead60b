#include "runtime/Files.h"

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>

#include <rapidjson/memorystream.h>
#include <rapidjson/stringbuffer.h>

#include "platform/files/SafeFile.h"
#include "runtime/Json.h"
#include "runtime/Log.h"

namespace runtime
{
namespace fs = std::filesystem;

// False: there is no such folder afterwards.
bool makeFolder (const std::string& path, int mode)
{
    std::error_code error;
    if (fs::is_directory (path, error))
        return true;
    if (fs::create_directories (path, error))
        chmod (path.c_str(), static_cast<mode_t> (mode));
    return fs::is_directory (path, error);
}

// Nothing: there is no such file, or it can't be read, which the log tells.
std::optional<std::string> readFile (const std::string& path, size_t limit)
{
    std::string content;
    const auto reading = safe_file::read (path, content, limit);
    if (reading == safe_file::Reading::failed)
        log (path + " can't be read: " + std::strerror (errno));
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

// For files that will be written again: one that can't be read is set aside, so that it isn't overwritten.
std::optional<std::string> readOwnFile (const std::string& path)
{
    std::string content;
    const auto reading = safe_file::read (path, content);
    if (reading == safe_file::Reading::failed)
        setAside (path);
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

// Whoever gets the text later would refuse all of it for one damaged letter. So each byte that belongs to no letter becomes the sign that stands
// for an unknown one.
static std::string replaceDamagedLetters (const std::string& text)
{
    constexpr unsigned unknownLetter = 0xfffd;
    rapidjson::MemoryStream in (text.data(), text.size());                       // knows its end: a letter may be cut off there
    rapidjson::StringBuffer out;
    while (in.Peek() != 0)
    {
        const auto* start = in.src_;
        unsigned letter = 0;
        if (! rapidjson::UTF8<>::Decode (in, &letter))
        {
            in.src_ = start + 1;                         // whole letters may follow the damaged byte
            letter = unknownLetter;
        }
        rapidjson::UTF8<>::Encode (out, letter);
    }
    return out.GetString();
}

// Null: there is no such file, or its content isn't built like the example. Then it is set aside.
rapidjson::Document readOwnJson (const std::string& path, const std::string& example)
{
    const auto content = readOwnFile (path);
    auto root = json::parse (replaceDamagedLetters (content.value_or ("")));
    const bool isUnusable = content && ! json::isLike (root, json::parse (example));
    if (isUnusable)
    {
        setAside (path);
        root.SetNull();
    }
    return root;
}

// False: the old content is still there.
bool writeFile (const std::string& path, const std::string& content, int mode)
{
    if (safe_file::replace (path, content, mode))
        return true;
    log (path + " was not saved: " + std::strerror (errno));
    return false;
}

// A file that has grown beyond the limit is kept as <path>.old, and a new one begins.
bool appendLine (const std::string& path, const std::string& line, size_t sizeLimit)
{
    std::error_code error;
    const auto size = fs::file_size (path, error);
    if (! error && size > sizeLimit)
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
    const bool isKept = safe_file::setAside (path);
    log (path + " can't be read" + (isKept ? "; it is kept as .bad" : " nor set aside: nothing is written there"));
}
}
