#include "browser_host/KeptTexts.h"

#include <cstdio>
#include <sstream>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "browser_host/Addresses.h"
#include "platform/files/SafeFile.h"

namespace browser_host
{
namespace
{
constexpr long escapedVersion = 20240601;                // older files have their items as they were

// Items are divided by white space. Inside them, white space and the escape sign "%" are written as codes. An empty item is "%".
std::string escaped (const std::string& text)
{
    std::string result;
    for (const char c : text)
        if (static_cast<unsigned char> (c) <= ' ' || c == '%')
        {
            char code[4];
            std::snprintf (code, sizeof code, "%%%02x", static_cast<unsigned> (c) & 0xff);
            result += code;
        }
        else
            result += c;
    return result.empty() ? "%" : result;
}

// Numbers may carry the digit grouping of the writer's locale.
bool readNumber (std::istream& in, long& number)
{
    std::string word;
    if (! (in >> word))
        return false;
    std::erase_if (word, [] (char c) { return c == ',' || c == '.' || (c & 0x80) != 0; });
    try { number = std::stol (word); } catch (const std::exception&) { return false; }
    return true;
}

// The content of the file. Each item has a line of its own: the version, the number of users, then of each user his name, how many texts he has, and
// their keys and texts. -1 ends the file.
std::string textOf (const KeptTexts& texts)
{
    std::ostringstream out;
    out << escapedVersion << '\n' << texts.size() << '\n';
    for (const auto& [user, entries] : texts)
    {
        out << escaped (user) << '\n' << entries.size() << '\n';
        for (const auto& [key, text] : entries)
            out << escaped (key) << '\n' << escaped (text) << '\n';
    }
    out << -1;
    return out.str();
}

// False: the file is damaged, and `texts` holds what could still be read.
bool read (const std::string& file, KeptTexts& texts)
{
    std::string content;
    if (safe_file::read (file, content) == safe_file::Reading::failed)
        return false;
    if (content.empty())
        return true;                                     // there is no file yet
    std::istringstream in (content);
    long version = 0, users = 0, entries = 0;
    if (! readNumber (in, version) || ! readNumber (in, users))
        return false;
    const auto readItem = [&] (std::string& item)
    {
        if (! (in >> item))
            return false;
        if (version == escapedVersion)
            item = item == "%" ? "" : unescaped (item);
        return true;
    };
    for (long i = 0; i < users; ++i)
    {
        std::string user, key, text;
        if (! readItem (user) || ! readNumber (in, entries))
            return false;
        auto& textsOfUser = texts[user];
        for (long k = 0; k < entries; ++k)
        {
            if (! readItem (key) || ! readItem (text))
                return false;
            textsOfUser[key] = text;
        }
    }
    return true;
}
}

KeptTexts readKeptTexts (const std::string& file)
{
    KeptTexts texts;
    read (file, texts);
    return texts;
}

// Empty: the user has no text under this key.
std::string findKeptText (const std::string& file, const std::string& user, const std::string& key)
{
    const auto texts = readKeptTexts (file);
    const auto entries = texts.find (user);
    if (entries == texts.end())
        return {};
    const auto entry = entries->second.find (key);
    return entry != entries->second.end() ? entry->second : std::string();
}

// The lock keeps the hosts of other pages from writing at the same time.
bool keepText (const std::string& file, const std::string& user, const std::string& key, const std::string& text)
{
    const int lock = open ((file + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (lock < 0)
        return false;
    bool kept = false;
    if (flock (lock, LOCK_EX) == 0)
    {
        KeptTexts texts;
        const bool isDamaged = ! read (file, texts);
        texts[user][key] = text;
        constexpr int onlyForOwner = 0600;
        const bool keepsFormerFile = isDamaged;          // under another name
        kept = safe_file::replace (file, textOf (texts), onlyForOwner, keepsFormerFile);
    }
    close (lock);
    return kept;
}
}
