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

// Makes a folder with its parents, unless it is there already. False: there is no such folder afterwards.
bool makeFolder (const std::string& path, int mode)
{
    std::error_code error;
    if (fs::create_directories (path, error))
        chmod (path.c_str(), static_cast<mode_t> (mode));
    return fs::is_directory (path, error);
}

// Nothing: there is no such file, or it can't be read, for instance because it has more bytes than the limit. In the second case, the log tells why.
std::optional<std::string> readFile (const std::string& path, size_t limit)
{
    std::string content;
    const auto reading = safe_file::read (path, content, limit);
    if (reading == safe_file::Reading::failed)
        log (path + " can't be read: " + std::strerror (errno));
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

// Reads a file that the library will write again. A file that can't be read is set aside, so that nobody writes over it.
std::optional<std::string> readOwnFile (const std::string& path)
{
    std::string content;
    const auto reading = safe_file::read (path, content);
    if (reading == safe_file::Reading::failed)
        setAside (path);
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

// Reads the next character. Of a damaged one, only the first byte is read.
static unsigned readCharacter (rapidjson::MemoryStream& text)
{
    constexpr unsigned unknownCharacter = 0xfffd;
    const auto* start = text.src_;
    unsigned character = 0;
    if (rapidjson::UTF8<>::Decode (text, &character))
        return character;
    text.src_ = start + 1;
    return unknownCharacter;
}

// Replaces damaged characters, so that the rest of the text can still be read.
static std::string repairUtf8 (const std::string& text)
{
    rapidjson::MemoryStream in (text.data(), text.size());
    rapidjson::StringBuffer out;
    while (in.Peek() != 0)
        rapidjson::UTF8<>::Encode (out, readCharacter (in));
    return out.GetString();
}

// Reads a JSON file that the library will write again. A file whose content isn't built like the example is set aside. Null: there is no usable file.
rapidjson::Document readOwnJson (const std::string& path, const std::string& example)
{
    const auto content = readOwnFile (path);
    if (! content)
        return {};
    auto root = json::parse (repairUtf8 (*content));
    if (! json::isLike (root, json::parse (example)))
    {
        setAside (path);
        root.SetNull();
    }
    return root;
}

// Replaces the content of a file. False: the old content is still there.
bool writeFile (const std::string& path, const std::string& content, int mode)
{
    if (safe_file::replace (path, content, mode))
        return true;
    log (path + " was not saved: " + std::strerror (errno));
    return false;
}

// Adds a line to a file. A file with more bytes than the limit is kept as <path>.old, and the line begins a new file. False: the line is lost.
bool tryToAppendLine (const std::string& path, const std::string& line, size_t sizeLimit)
{
    std::error_code error;
    const auto size = fs::file_size (path, error);
    const bool isTooLarge = ! error && size > sizeLimit;
    if (isTooLarge)
        fs::rename (path, path + ".old", error);
    std::ofstream out (path, std::ios::app | std::ios::binary);
    out << line << '\n';
    out.close();
    return static_cast<bool> (out);
}

// Adds a line to a file of the library. The log tells if the line is lost.
bool appendLine (const std::string& path, const std::string& line, size_t sizeLimit)
{
    const bool isAppended = tryToAppendLine (path, line, sizeLimit);
    if (! isAppended)
        log (path + " can't be written");
    return isAppended;
}

// Renames a file that can't be read, so that nobody writes over it.
void setAside (const std::string& path)
{
    const bool isKept = safe_file::setAside (path);
    log (path + " can't be read" + (isKept ? "; it is kept as .bad" : " nor set aside: nothing is written there"));
}
}
