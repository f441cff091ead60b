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
constexpr long versionWithPercentCodes = 20240601;       // older files hold users, keys and texts as they are

// Makes one word of a text, for a file that is read word by word: white space and "%" become codes such as "%20". An empty text becomes "%".
static std::string toWord (const std::string& text)
{
    if (text.empty())
        return "%";
    std::string word;
    for (const char c : text)
    {
        const auto byte = static_cast<unsigned char> (c);
        if (byte <= ' ' || c == '%')
        {
            char code[4];
            std::snprintf (code, sizeof code, "%%%02x", byte);
            word += code;
        }
        else
            word += c;
    }
    return word;
}

// Writes the texts of all users as the content of their file.
static std::string toFileContent (const KeptTexts& texts)
{
    std::ostringstream out;
    out << versionWithPercentCodes << '\n' << texts.size() << '\n';
    for (const auto& [user, textsOfUser] : texts)
    {
        out << toWord (user) << '\n' << textsOfUser.size() << '\n';
        for (const auto& [key, text] : textsOfUser)
            out << toWord (key) << '\n' << toWord (text) << '\n';
    }
    constexpr int endMark = -1;
    out << endMark;
    return out.str();
}

// Reads a number from the file with the texts that pages keep. Older files may hold "20,181,114", with signs between groups of digits.
static long readNumber (std::istream& file)
{
    std::string word;
    file >> word;
    std::erase_if (word, [] (char c) { return c == ',' || c == '.' || ! isascii (c); });
    return std::stol (word);
}

// Reads a text from the file. Only newer files have codes such as "%20", and a single "%" for an empty text.
static std::string readText (std::istream& file, bool hasPercentCodes)
{
    std::string word;
    file >> word;
    if (! hasPercentCodes)
        return word;
    return word == "%" ? "" : decodePercentCodes (word);
}

// Takes over the texts of all users from the content of their file. Throws where the file is damaged.
static void parseFileContent (const std::string& content, KeptTexts& texts)
{
    std::istringstream file (content);
    file.exceptions (std::ios::failbit);
    const bool hasPercentCodes = readNumber (file) == versionWithPercentCodes;
    const long userCount = readNumber (file);
    for (long i = 0; i < userCount; ++i)
    {
        const auto user = readText (file, hasPercentCodes);
        const long textCount = readNumber (file);
        auto& textsOfUser = texts[user];
        for (long j = 0; j < textCount; ++j)
        {
            const auto key = readText (file, hasPercentCodes);
            textsOfUser[key] = readText (file, hasPercentCodes);
        }
    }
}

// Reads the texts that pages keep. False: the file is damaged, and `texts` holds what could still be read.
static bool read (const std::string& file, KeptTexts& texts)
{
    std::string content;
    if (safe_file::read (file, content) == safe_file::Reading::failed)
        return false;
    if (content.empty())
        return true;                                     // no page has kept a text yet
    try
    {
        parseFileContent (content, texts);
        return true;
    }
    catch (const std::exception&)
    {
        return false;
    }
}

// All texts that could be read. A damaged file may hold more.
KeptTexts readKeptTexts (const std::string& file)
{
    KeptTexts texts;
    read (file, texts);
    return texts;
}

// The text that a page has kept for this user under this key. Empty: there is none.
std::string findKeptText (const std::string& file, const std::string& user, const std::string& key)
{
    auto texts = readKeptTexts (file);
    return texts[user][key];
}

// Keeps a text for a web page, which can find it again by user and key, even after the program was restarted. One file
// holds the texts of all pages. False: nothing was written.
bool keepText (const std::string& file, const std::string& user, const std::string& key, const std::string& text)
{
    // Pages in other processes keep their texts in the same file. Only the process that has locked this second, empty
    // file may write. The others wait for it in flock().
    constexpr int onlyForOwner = 0600;
    const int lock = open ((file + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, onlyForOwner);
    if (lock < 0)
        return false;
    bool isKept = false;
    const bool isLocked = flock (lock, LOCK_EX) == 0;
    if (isLocked)
    {
        // If the old file is damaged, replace() renames it instead of overwriting it.
        KeptTexts texts;
        const bool isOldFileDamaged = ! read (file, texts);
        texts[user][key] = text;
        isKept = safe_file::replace (file, toFileContent (texts), onlyForOwner, isOldFileDamaged);
    }

    // This also ends the lock.
    close (lock);
    return isKept;
}
}
