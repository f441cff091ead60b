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
    std::string content;
    const auto reading = safe_file::read (path, content, limit);
    if (reading == safe_file::Reading::failed)
        log (path + " can't be read: " + std::strerror (errno));
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

std::optional<std::string> readOwnFile (const std::string& path)
{
    std::string content;
    const auto reading = safe_file::read (path, content);
    if (reading == safe_file::Reading::failed)
        setAside (path);
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

// For one damaged letter, the receiver of a text would refuse all of it.
static std::string withWholeLetters (const std::string& text)
{
    rapidjson::MemoryStream in (text.data(), text.size());                       // knows its end: a letter may be cut off there
    rapidjson::StringBuffer out;
    while (in.Peek() != 0)
    {
        const auto* start = in.src_;
        unsigned letter = 0;
        if (! rapidjson::UTF8<>::Decode (in, &letter))
        {
            in.src_ = start + 1;
            letter = 0xfffd;
        }
        rapidjson::UTF8<>::Encode (out, letter);
    }
    return out.GetString();
}

rapidjson::Document readOwnJson (const std::string& path, const std::string& example)
{
    const auto content = readOwnFile (path);
    auto root = json::parse (withWholeLetters (content.value_or ("")));
    if (content && ! json::isLike (root, json::parse (example)))
    {
        setAside (path);
        root.SetNull();
    }
    return root;
}

bool writeFile (const std::string& path, const std::string& content, int mode)
{
    if (safe_file::replace (path, content, mode))
        return true;
    log (path + " was not saved: " + std::strerror (errno));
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
    log (path + " can't be read" + (safe_file::setAside (path) ? "; it is kept as .bad" : " nor set aside: nothing is written there"));
}
}
