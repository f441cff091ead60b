#include "mystock/StockImport.h"

#include <ranges>

#include "QZ_Common/Log.h"
#include "QZ_Common/Text.h"
#include "mystock/SearchHistory.h"
#include "platform/paths/Paths.h"
#include "platform/text_recognition/TextRecognition.h"
#include "platform/workbook/Workbook.h"

JUCE_IMPLEMENT_SINGLETON (parseStockFromFile)

namespace
{
constexpr juce::int64 largestFile = 20 * 1024 * 1024;
using Result = parseStockFromFile::em_ReturnStyle;

// Asks the library each beginning of a name or code once: long lists repeat them.
class Lookup
{
public:
    // Whether some name or code begins with the text, and the security whose whole name or code the text is.
    struct Answer { bool isBeginning = false; std::unique_ptr<v1::ObjInfo> security {}; };

    const Answer& find (const juce::String& text)
    {
        auto known = answers.find (text);
        if (known == answers.end())
            known = answers.emplace (text, askLibrary (text)).first;
        return known->second;
    }

private:
    // Finds out whether some name or code begins with the text, and which security has the text as its whole name or code.
    static Answer askLibrary (const juce::String& text)
    {
        Answer answer;
        for (const auto& match : findBestMatches (text))
        {
            if (beginsWith (match, text))
                answer.isBeginning = true;
            const bool isNameOrCode = isSame (match.code, text) || isSame (match.shortCode, text) || isSame (match.name, text);
            if (isNameOrCode && answer.security == nullptr)
                answer.security = std::make_unique<v1::ObjInfo> (match);
        }
        return answer;
    }

    static std::vector<v1::ObjInfo> findBestMatches (const juce::String& text)
    {
        constexpr int numBestMatches = 2;
        std::vector<v1::ObjInfo> bestMatches;            // The library's search fills it before it returns.
        v1::QZdata_SpiritChange (text.toStdString(), numBestMatches, [&] (const auto& matches) { bestMatches = matches; },
                                 searchedShares | searchedSectors | searchedIndices);
        return bestMatches;
    }

    // The library also finds names with the text in their middle.
    static bool beginsWith (const v1::ObjInfo& match, const juce::String& text) { return juce::String (match.name).indexOfIgnoreCase (text) <= 0; }
    static bool isSame (const std::string& a, const juce::String& b) { return ! a.empty() && b.equalsIgnoreCase (juce::String (a)); }

    std::unordered_map<juce::String, Answer> answers;
};

bool isDigit (juce::juce_wchar c)   { return c >= '0' && c <= '9'; }
bool isChinese (juce::juce_wchar c) { return c >= 0x4e00 && c <= 0x9fff; }
bool isBlank (juce::juce_wchar c)   { return c == ' ' || c == '\r' || c == '\n'; }

// Whether a place in the text is between two digits, or between two Chinese characters.
bool isBetween (bool (*isOfKind) (juce::juce_wchar), const std::wstring& text, size_t place)
{
    return place > 0 && place < text.size() && isOfKind (text[place - 1]) && isOfKind (text[place]);
}

struct Word
{
    size_t start = 0, end = 0;
    const v1::ObjInfo* security = nullptr;               // whose name or code this is as a whole
};

// Reads on from `start` while the text is the beginning of some name or code. The word names a security only if it is the whole name or code.
Word readWord (const std::wstring& text, size_t start, Lookup& lookup)
{
    Word longestWord { .start = start, .end = start + 1, .security = nullptr };
    if (isBlank (text[start]))
        return longestWord;
    juce::String candidate;
    for (size_t i = start; i < text.size(); ++i)
    {
        candidate += juce::String::charToString (text[i]);
        const auto& answer = lookup.find (candidate);
        if (! answer.isBeginning)
            break;
        longestWord = { .start = start, .end = i + 1, .security = answer.security.get() };
    }
    return longestWord;
}

// Reads a text word by word, and finds the securities that it names.
class SecurityReader
{
public:
    explicit SecurityReader (const juce::String& wholeText) : text (wholeText.toWideCharPointer()) {}
    bool isAtEnd() const { return word.end >= text.size(); }

    // Reads the next word of the text. Returns the security that the word names, or null if it names none.
    const v1::ObjInfo* readNext()
    {
        const auto previousWord = word;
        word = readWord (text, previousWord.end, lookup);
        if (isPartOfLongerNumber (word) || isPartOfLongerName (word, previousWord))
            word.security = nullptr;
        return word.security;
    }

private:
    bool isPartOfLongerNumber (const Word& code) const { return isBetween (isDigit, text, code.end); }

    // Whether the word is an industry, such as 银行 (banks), at the end of an unknown company's name.
    bool isPartOfLongerName (const Word& name, const Word& previousWord) const
    {
        const bool isIndustry = name.security != nullptr && name.security->isIndex();
        return isIndustry && previousWord.security == nullptr && isBetween (isChinese, text, name.start);
    }

    const std::wstring text;
    Lookup lookup;
    Word word;
};

juce::String getType (const juce::File& file) { return file.getFileExtension().toLowerCase(); }

// Text files are in UTF-16, in UTF-8, or in GBK, as Chinese programs write them.
juce::String decode (const juce::MemoryBlock& bytes)
{
    if (bytes.isEmpty())
        return {};
    const auto* data = static_cast<const char*> (bytes.getData());
    const auto size = (int) bytes.getSize();
    const bool isUtf16 = juce::CharPointer_UTF16::isByteOrderMarkBigEndian (data) || juce::CharPointer_UTF16::isByteOrderMarkLittleEndian (data);
    if (isUtf16 || juce::CharPointer_UTF8::isValidString (data, size))
        return juce::String::createStringFromData (data, size);
    return decodeGbk (std::string (data, bytes.getSize()));
}

Result readTextFile (const juce::File& file, juce::String& text)
{
    juce::MemoryBlock bytes;
    if (! file.loadFileAsData (bytes))
        return Result::inUse;
    text = decode (bytes);
    return Result::done;
}

Result readWorkbook (const juce::File& file, juce::String& text)
{
    const auto result = platform::readWorkbook (file, text);
    if (result == platform::WorkbookResult::cannotOpenFile)
        return Result::inUse;
    return result == platform::WorkbookResult::done ? Result::done : Result::unreadable;
}

Result readPicture (const juce::File& file, juce::String& text, const IsCancelled& isCancelled)
{
    const auto languageFolder = platform::fileInRunFolder ("system/parsePic");
    const auto result = platform::recognizeText (file, languageFolder, isCancelled, text);
    if (result == platform::RecognitionResult::done)
        return Result::done;
    if (result == platform::RecognitionResult::unreadable)
        return Result::unreadable;
    if (result == platform::RecognitionResult::unavailable)
        getLogger().warn ("Pictures can't be read: the text recognition or its language data is missing");
    return Result::failed;
}

Result readText (const juce::File& file, juce::String& text, const IsCancelled& isCancelled)
{
    const auto type = getType (file);
    if (type == ".xls")
        return readWorkbook (file, text);
    if (type == ".txt" || type == ".csv")
        return readTextFile (file, text);
    return readPicture (file, text, isCancelled);
}
}

// Finds the securities that a text names by code or name: each once, sorted by code.
std::vector<v1::ObjInfo> extractStocks (const juce::String& text, const IsCancelled& isCancelled)
{
    SecurityReader reader (text);
    std::map<std::string, v1::ObjInfo> foundByCode;
    while (! reader.isAtEnd() && ! (isCancelled && isCancelled()))
        if (const auto* security = reader.readNext())
            foundByCode.try_emplace (security->code, *security);
    const auto found = std::views::values (foundByCode);
    return { found.begin(), found.end() };
}

// Finds the securities in a user's text file, workbook or picture. A picture takes seconds.
Result importStocks (const juce::File& file, std::vector<v1::ObjInfo>& found, const IsCancelled& isCancelled)
{
    static const juce::StringArray types { ".xls", ".txt", ".csv", ".png", ".jpg", ".jpeg", ".gif", ".bmp" };
    if (! file.existsAsFile())
        return Result::unreadable;
    if (file.getSize() > largestFile)
        return Result::tooLarge;
    if (! types.contains (getType (file)))
        return Result::unsupported;
    juce::String text;
    if (const auto result = readText (file, text, isCancelled); result != Result::done)
        return result;
    found = extractStocks (text, isCancelled);
    return found.empty() ? Result::nothingFound : Result::recognised;
}

parseStockFromFile::~parseStockFromFile()
{
    cancel();
    constexpr int longestWait = 10'000;                  // milliseconds
    threads.removeAllJobs (true, longestWait);
    clearSingletonInstance();
}

// Gives up the import that runs. It stops soon, and its callback is never called.
void parseStockFromFile::cancel()
{
    if (isImportCancelled != nullptr)
        *isImportCancelled = true;
    isImportCancelled = nullptr;
}

// Reads a user's file in the background. The callback gets the result on the message thread, unless the import is cancelled before.
void parseStockFromFile::start (const juce::File& file, Callback callback)
{
    cancel();
    isImportCancelled = std::make_shared<std::atomic<bool>> (false);
    threads.addJob ([file, callback = std::move (callback), isCancelled = isImportCancelled]
    {
        std::vector<v1::ObjInfo> found;
        auto result = failed;
        try { result = importStocks (file, found, [&] { return isCancelled->load(); }); }
        catch (const std::exception& error) { getLogger().warn ("Importing a list failed: {}", error.what()); }
        juce::MessageManager::callAsync ([callback, isCancelled, result, found] { if (! *isCancelled) callback (result, found); });
    });
}
