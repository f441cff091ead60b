#include "mystock/StockImport.h"

#include "QZ_Common/Log.h"
#include "QZ_Common/Text.h"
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
    struct Answer { bool any = false; std::optional<v1::ObjInfo> exact {}; };

    const Answer& find (const juce::String& text)
    {
        const auto [entry, isNew] = answers.try_emplace (text);
        if (isNew)
            v1::QZdata_SpiritChange (text.toStdString(), 2, [&, &answer = entry->second] (const std::vector<v1::ObjInfo>& rows)
            {
                for (const auto& row : rows)
                {
                    const bool isWithinName = juce::String (row.name).indexOfIgnoreCase (text) > 0;
                    answer.any = answer.any || (! row.code.empty() && ! isWithinName);
                    if (! answer.exact && (isSame (row.code, text) || isSame (row.shortCode, text) || isSame (row.name, text)))
                        answer.exact = row;
                }
            }, sharesSectorsAndIndices);
        return entry->second;
    }

private:
    static constexpr int sharesSectorsAndIndices = 57;
    static bool isSame (const std::string& a, const juce::String& b) { return ! a.empty() && b.equalsIgnoreCase (juce::String (a)); }

    std::unordered_map<juce::String, Answer> answers;
};

bool isDigit (juce::juce_wchar c) { return c >= '0' && c <= '9'; }
juce::String getType (const juce::File& file) { return file.getFileExtension().toLowerCase(); }

juce::String decode (const juce::MemoryBlock& bytes)
{
    const auto* data = static_cast<const char*> (bytes.getData());
    const auto size = (int) bytes.getSize();
    if (juce::CharPointer_UTF16::isByteOrderMarkBigEndian (data) || juce::CharPointer_UTF16::isByteOrderMarkLittleEndian (data)
        || juce::CharPointer_UTF8::isValidString (data, size))
        return juce::String::createStringFromData (data, size);
    return decodeGbk (std::string (data, bytes.getSize()));
}

Result readText (const juce::File& file, juce::String& text, const IsCancelled& isCancelled)
{
    const auto type = getType (file);
    if (type == ".xls")
        switch (platform::readWorkbook (file, text))
        {
            case platform::WorkbookResult::done:    return Result::recognised;
            case platform::WorkbookResult::locked:  return Result::inUse;
            case platform::WorkbookResult::damaged: return Result::noFile;
        }
    if (type == ".txt" || type == ".csv")
    {
        juce::MemoryBlock bytes;
        if (! file.loadFileAsData (bytes))
            return Result::inUse;
        text = bytes.isEmpty() ? juce::String() : decode (bytes);
        return Result::recognised;
    }

    const auto languageFolder = platform::fileInRunFolder ("system/parsePic");
    const auto result = platform::recognizeText (file, languageFolder, isCancelled, text);
    if (result == platform::RecognitionResult::unavailable)
        getLogger().warn ("Pictures can't be read: the text recognition or its language data is missing");
    return result == platform::RecognitionResult::done         ? Result::recognised
         : result == platform::RecognitionResult::unreadable   ? Result::noFile
                                                               : Result::failed;
}
}

//======================================================================================================================
// Reads on for as long as some name or code begins like this; what was read counts if it is a whole name or code. A number that
// doesn't match as a whole names nothing by its beginning, and no sector is named by the end of an unknown word: a picture may show
// a bank whose name can't be read but for 银行.
std::vector<v1::ObjInfo> extractStocks (const juce::String& text, const IsCancelled& isCancelled)
{
    std::vector<juce::juce_wchar> characters;
    for (auto c = text.getCharPointer(); ! c.isEmpty();)
        characters.push_back (c.getAndAdvance());

    Lookup lookup;
    std::vector<v1::ObjInfo> found;
    const auto isBlank = [] (juce::juce_wchar c) { return c == ' ' || c == '\r' || c == '\n'; };
    const auto isChinese = [] (juce::juce_wchar c) { return c >= 0x4e00 && c <= 0x9fff; };
    size_t known = 0;                                    // end of the last name or code
    for (size_t start = 0; start < characters.size() && ! (isCancelled && isCancelled());)
    {
        if (isBlank (characters[start]))
        {
            ++start;
            continue;
        }
        juce::String candidate;
        auto end = start;                                // of the candidate
        const Lookup::Answer* matched = nullptr;         // for the longest candidate that a name or code begins with
        while (end < characters.size())
        {
            candidate += juce::String::charToString (characters[end]);
            const auto& answer = lookup.find (candidate);
            if (! answer.any)
                break;
            matched = &answer;
            ++end;
        }
        const bool cutNumber = end > start && end < characters.size() && isDigit (characters[end]) && isDigit (characters[end - 1]);
        const bool isRest = start > known && isChinese (characters[start - 1]) && isChinese (characters[start]);
        if (matched != nullptr && matched->exact && ! cutNumber && ! (isRest && matched->exact->isIndex()))
        {
            found.push_back (*matched->exact);
            known = end;
        }
        start = juce::jmax (end, start + 1);
    }

    std::sort (found.begin(), found.end(), [] (const auto& a, const auto& b) { return a.code < b.code; });
    found.erase (std::unique (found.begin(), found.end(), [] (const auto& a, const auto& b) { return a.code == b.code; }), found.end());
    return found;
}

Result importStocks (const juce::File& file, std::vector<v1::ObjInfo>& found, const IsCancelled& isCancelled)
{
    static const juce::StringArray types { ".xls", ".txt", ".csv", ".png", ".jpg", ".jpeg", ".gif", ".bmp" };
    if (! file.existsAsFile())
        return Result::noFile;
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

void parseStockFromFile::cancel()
{
    if (cancelled != nullptr)
        *cancelled = true;
    cancelled = nullptr;
}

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
