#include "mystock/StockImport.h"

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
    // isBeginning: some name or code begins with the text. exact: the security whose name or code the text is.
    struct Answer { bool isBeginning = false; std::optional<v1::ObjInfo> exact {}; };

    const Answer& find (const juce::String& text)
    {
        const auto [entry, isNew] = answers.try_emplace (text);
        if (isNew)
            entry->second = askLibrary (text);
        return entry->second;
    }

private:
    static Answer askLibrary (const juce::String& text)
    {
        constexpr int mostMatches = 2;                   // the best ones come first
        Answer answer;
        v1::QZdata_SpiritChange (text.toStdString(), mostMatches, [&] (const std::vector<v1::ObjInfo>& matches)
        {
            for (const auto& match : matches)
            {
                const bool isWithinName = juce::String (match.name).indexOfIgnoreCase (text) > 0;
                if (! match.code.empty() && ! isWithinName)
                    answer.isBeginning = true;
                if (! answer.exact && (isSame (match.code, text) || isSame (match.shortCode, text) || isSame (match.name, text)))
                    answer.exact = match;
            }
        }, searchedShares | searchedSectors | searchedIndices);
        return answer;
    }

    static bool isSame (const std::string& a, const juce::String& b) { return ! a.empty() && b.equalsIgnoreCase (juce::String (a)); }

    std::unordered_map<juce::String, Answer> answers;
};

bool isDigit (juce::juce_wchar c)   { return c >= '0' && c <= '9'; }
bool isChinese (juce::juce_wchar c) { return c >= 0x4e00 && c <= 0x9fff; }
bool isBlank (juce::juce_wchar c)   { return c == ' ' || c == '\r' || c == '\n'; }

// Whether a digit follows a digit at this place, or a Chinese character another one: a number or name goes on there.
bool goesOnAt (const std::wstring& text, size_t place, bool (*isOfKind) (juce::juce_wchar))
{
    return place > 0 && place < text.size() && isOfKind (text[place - 1]) && isOfKind (text[place]);
}

struct Word
{
    size_t end;
    const v1::ObjInfo* security;                         // whose name or code this is as a whole
};

// The longest piece of the text with which some name or code begins. If the piece is only the beginning of a name, it has no security,
// even where a shorter piece would have one: the text meant something else.
Word readWord (const std::wstring& text, size_t start, Lookup& lookup)
{
    Word word { start, nullptr };
    juce::String candidate;
    for (; word.end < text.size(); ++word.end)
    {
        candidate += juce::String::charToString (text[word.end]);
        const auto& answer = lookup.find (candidate);
        if (! answer.isBeginning)
            break;
        word.security = answer.exact ? &*answer.exact : nullptr;
    }
    return word;
}

juce::String getType (const juce::File& file) { return file.getFileExtension().toLowerCase(); }

// A text file can be in UTF-16, in UTF-8, or in GBK, as Chinese programs write it.
juce::String decode (const juce::MemoryBlock& bytes)
{
    const auto* data = static_cast<const char*> (bytes.getData());
    const auto size = (int) bytes.getSize();
    if (juce::CharPointer_UTF16::isByteOrderMarkBigEndian (data) || juce::CharPointer_UTF16::isByteOrderMarkLittleEndian (data)
        || juce::CharPointer_UTF8::isValidString (data, size))
        return juce::String::createStringFromData (data, size);
    return decodeGbk (std::string (data, bytes.getSize()));
}

Result readWorkbook (const juce::File& file, juce::String& text)
{
    const auto result = platform::readWorkbook (file, text);
    if (result == platform::WorkbookResult::locked)
        return Result::inUse;
    return result == platform::WorkbookResult::done ? Result::recognised : Result::unreadable;
}

Result readTextFile (const juce::File& file, juce::String& text)
{
    juce::MemoryBlock bytes;
    if (! file.loadFileAsData (bytes))
        return Result::inUse;
    text = bytes.isEmpty() ? juce::String() : decode (bytes);
    return Result::recognised;
}

Result readPicture (const juce::File& file, juce::String& text, const IsCancelled& isCancelled)
{
    const auto languageFolder = platform::fileInRunFolder ("system/parsePic");
    const auto result = platform::recognizeText (file, languageFolder, isCancelled, text);
    if (result == platform::RecognitionResult::unavailable)
        getLogger().warn ("Pictures can't be read: the text recognition or its language data is missing");
    if (result == platform::RecognitionResult::unreadable)
        return Result::unreadable;
    return result == platform::RecognitionResult::done ? Result::recognised : Result::failed;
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

//======================================================================================================================
std::vector<v1::ObjInfo> extractStocks (const juce::String& text, const IsCancelled& isCancelled)
{
    const std::wstring characters (text.toWideCharPointer());
    Lookup lookup;
    std::vector<v1::ObjInfo> found;
    size_t endOfLatestFound = 0;
    size_t start = 0;
    while (start < characters.size() && ! (isCancelled && isCancelled()))
    {
        if (isBlank (characters[start]))
        {
            ++start;
            continue;
        }
        const auto [end, security] = readWord (characters, start, lookup);
        // 6000001 doesn't name 600000.
        const bool isPartOfNumber = goesOnAt (characters, end, isDigit);
        // Of a bank's name in a picture, perhaps only 银行 could be read, which is a sector's name, too.
        const bool isRestOfName = start > endOfLatestFound && goesOnAt (characters, start, isChinese);
        if (security != nullptr && ! isPartOfNumber && ! (isRestOfName && security->isIndex()))
        {
            found.push_back (*security);
            endOfLatestFound = end;
        }
        start = std::max (end, start + 1);
    }

    std::ranges::sort (found, {}, &v1::ObjInfo::code);
    const auto repeated = std::ranges::unique (found, {}, &v1::ObjInfo::code);
    found.erase (repeated.begin(), repeated.end());
    return found;
}

// Finds the securities in a text, workbook or picture. Runs on a thread of its own, as a picture takes seconds.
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
    if (const auto result = readText (file, text, isCancelled); result != Result::recognised)
        return result;
    found = extractStocks (text, isCancelled);
    return found.empty() ? Result::nothingFound : Result::recognised;
}

//======================================================================================================================
parseStockFromFile::~parseStockFromFile()
{
    cancel();
    threads.removeAllJobs (true, 10'000);
    clearSingletonInstance();
}

// Gives up the import that runs. It stops soon, and its callback is never called.
void parseStockFromFile::cancel()
{
    if (cancelled != nullptr)
        *cancelled = true;
    cancelled = nullptr;
}

// Reads a user's file in the background. The callback gets the result on the message thread.
void parseStockFromFile::start (const juce::File& file, Callback callback)
{
    cancel();
    cancelled = std::make_shared<std::atomic<bool>> (false);
    threads.addJob ([file, callback = std::move (callback), givenUp = cancelled]
    {
        std::vector<v1::ObjInfo> found;
        auto result = failed;
        try
        {
            result = importStocks (file, found, [&] { return givenUp->load(); });
        }
        catch (const std::exception& error)
        {
            getLogger().warn ("Importing a list failed: {}", error.what());
        }
        juce::MessageManager::callAsync ([callback, givenUp, result, found]
        {
            if (! *givenUp)
                callback (result, found);
        });
    });
}
