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

// Makes a folder, and those around it that are missing. False: there is no such folder afterwards.
bool makeFolder (const std::string& path, int mode)
{
    std::error_code error;

    // Only a new folder gets these access rights. One that was there already keeps its own.
    const bool isNew = fs::create_directories (path, error);
    if (isNew)
        chmod (path.c_str(), static_cast<mode_t> (mode));
    return fs::is_directory (path, error);
}

// Reads a whole file. The result is empty if there is no such file, or if it can't be read,
// for instance because it has more bytes than the limit.
std::optional<std::string> readFile (const std::string& path, size_t limit)
{
    std::string content;
    const auto outcome = safe_file::read (path, content, limit);

    // A missing file doesn't count as a failure, and the log doesn't mention it.
    if (outcome == safe_file::Reading::failed)
        log (path + " can't be read: " + std::strerror (errno));

    return outcome == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

// Reads a file that the simulated exchange keeps and will write again, such as the accounts of its users. If it can't
// be read, it is set aside under another name, so that the next write doesn't destroy it.
std::optional<std::string> readOwnFile (const std::string& path)
{
    std::string content;
    const auto reading = safe_file::read (path, content);
    if (reading == safe_file::Reading::failed)
        setAside (path);

    // There is also nothing to return if the file is just missing, as before its first write.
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

// Reads a JSON file that the simulated exchange keeps and will write again. The example shows how the content must be
// built. If it isn't, the file is set aside under another name, so that the next write doesn't destroy it.
rapidjson::Document readOwnJson (const std::string& path, const std::string& example)
{
    // Without a usable file, the result is the JSON value null.
    const auto content = readOwnFile (path);
    if (! content)
        return {};

    // A few damaged characters are replaced, so that the rest of the file isn't lost.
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

// Adds a line to a file that mustn't grow for ever, such as a log. False: the line is lost.
bool tryToAppendLine (const std::string& path, const std::string& line, size_t sizeLimit)
{
    // There may be no file yet. Then file_size() sets the error.
    std::error_code error;
    const auto size = fs::file_size (path, error);
    const bool isTooLarge = ! error && size > sizeLimit;

    // The line begins a new file. The old one is kept, in place of any that was kept before.
    if (isTooLarge)
        fs::rename (path, path + ".old", error);

    std::ofstream out (path, std::ios::app | std::ios::binary);
    out << line << '\n';

    // The line may be written only now, and that can fail, for instance on a full disk.
    out.close();
    return static_cast<bool> (out);
}

// Adds a line to a file. If the file has more than sizeLimit bytes, it is renamed, and the line begins a new one.
// False: the line is lost, and the log tells so.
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
