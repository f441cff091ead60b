#include "selection/conditions/ConditionStore.h"

#include <charconv>

#include "QZ_Common/Files.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Text.h"
#include "platform/paths/Paths.h"

namespace
{
const std::string signature = "serialization::archive";
constexpr int archiveVersion = 17, recordVersion = 256;

class Writer
{
public:
    Writer() { add (signature, archiveVersion); }

    // Adds values to the content, in this order.
    void add (const auto&... values) { (addValue (values), ...); }

    std::string content;

private:
    void addValue (const juce::String& text) { addValue (encodeGbk (text)); }
    void addValue (const std::string& bytes)             // a text begins with its length
    {
        addValue (bytes.size());
        content += ' ' + bytes;
    }
    void addValue (std::integral auto number) { addToken (std::to_string (number)); }        // true is 1, false is 0

    // Adds a number with so many decimals that exactly the same number is read again. The file can't contain an infinite number: 0 takes its place.
    void addValue (double number)
    {
        constexpr int decimals = 17;
        char buffer[40];
        const double finiteNumber = std::isfinite (number) ? number : 0.0;
        auto* end = std::to_chars (buffer, buffer + sizeof (buffer), finiteNumber, std::chars_format::scientific, decimals).ptr;
        addToken ({ buffer, end });
    }

    void addToken (const std::string& token) { content += (content.empty() ? "" : " ") + token; }
};

// Throws when the content ends early or has another form.
class Reader
{
public:
    explicit Reader (const std::string& text) : content (text) {}

    // Reads the next values of the content, in this order.
    void read (auto&... values) { (readValue (values), ...); }
    juce::String readText() { return decodeGbk (readBytes()); }

    // Reads the next number, after the blanks in front of it.
    template <typename Number> Number readNumber()
    {
        while (position < content.size() && std::isspace (static_cast<unsigned char> (content[position])))
            ++position;
        Number value {};
        const auto [end, error] = std::from_chars (content.data() + position, content.data() + content.size(), value);
        if (error != std::errc())
            throw std::runtime_error ("no number");
        position = static_cast<size_t> (end - content.data());
        return value;
    }

    // Reads the number of entries in a list. In a damaged file, this may be more than the rest of the file has room for.
    size_t readCount()
    {
        const auto count = readNumber<size_t>();
        const size_t remainingBytes = content.size() - position;
        if (count > remainingBytes)
            throw std::runtime_error ("a list is too long");
        return count;
    }

private:
    void readValue (std::string& bytes) { bytes = readBytes(); }
    void readValue (juce::String& text) { text = readText(); }
    void readValue (bool& truth) { truth = readNumber<int>() != 0; }
    template <typename Number> void readValue (Number& number) { number = readNumber<Number>(); }

    // Reads a text: its length comes first, then a blank, then its bytes.
    std::string readBytes()
    {
        const auto length = readNumber<size_t>();
        const size_t start = position + 1;
        if (start > content.size() || length > content.size() - start)
            throw std::runtime_error ("a text is too long");
        position = start + length;
        return content.substr (start, length);
    }

    const std::string& content;
    size_t position = 0;
};

// Writes a condition into the file of its combination.
void write (Writer& writer, const st_condition& condition)
{
    writer.add (recordVersion, condition.name, condition.keyWord, condition.isFormula, condition.group, condition.explain, condition.isSystem,
                condition.whichVar, condition.varExtra, condition.varType, condition.period, condition.hasFirstCondition, condition.firstValue,
                condition.hasSecondCondition, condition.secondValue, condition.decimalDigits, condition.unit, condition.negative);
    writer.add (condition.periodList.size());
    for (const auto& period : condition.periodList)
        writer.add (period);
    writer.add (condition.formula_param.size());
    for (const double parameter : condition.formula_param)
        writer.add (parameter);
}

// Reads a condition from the file of its combination. The file may have another version of conditions, but all versions have the same form.
st_condition read (Reader& reader)
{
    unsigned version = 0;
    st_condition condition;
    reader.read (version, condition.name, condition.keyWord, condition.isFormula, condition.group, condition.explain, condition.isSystem,
                 condition.whichVar, condition.varExtra, condition.varType, condition.period, condition.hasFirstCondition, condition.firstValue,
                 condition.hasSecondCondition, condition.secondValue, condition.decimalDigits, condition.unit, condition.negative);
    for (auto left = reader.readCount(); left > 0; --left)
        condition.periodList.add (reader.readText());
    for (auto left = reader.readCount(); left > 0; --left)
        condition.formula_param.push_back (reader.readNumber<double>());
    return condition;
}
}

// The content of the file of a combination. Flags and numbers have no meaning for the program: it writes them as it has read them.
std::string writeCombination (const select_stock_combine_condition& combination)
{
    Writer writer;
    writer.add (combination.name, combination.parentName, combination.flag1, combination.flag2, combination.number1, combination.number2);
    writer.add (combination.conditions.size());
    for (const auto& condition : combination.conditions)
        write (writer, condition);
    return writer.content;
}

// Reads a combination from the content of its file. Nothing: the file is damaged, or a newer program has written it.
std::optional<select_stock_combine_condition> readCombination (const std::string& content)
{
    try
    {
        Reader reader (content);
        std::string fileSignature;
        int fileVersion = 0;
        reader.read (fileSignature, fileVersion);
        if (fileSignature != signature || fileVersion > archiveVersion)
            return {};

        select_stock_combine_condition combination;
        reader.read (combination.name, combination.parentName, combination.flag1, combination.flag2, combination.number1, combination.number2);
        for (auto left = reader.readCount(); left > 0; --left)
            combination.conditions.push_back (read (reader));
        return combination;
    }
    catch (const std::exception&)
    {
        return {};
    }
}

//======================================================================================================================
combine_condition_mgr::combine_condition_mgr (const juce::File& conditionFolder) : folder (conditionFolder) { loadAll(); }

combine_condition_mgr& combine_condition_mgr::getInstance()
{
    static combine_condition_mgr manager (platform::fileInRunFolder ("Formula/condition"));
    return manager;
}

// Reads all conditions and combinations from their files. A damaged file gets another name, so that it isn't read again. Copies of files don't count.
void combine_condition_mgr::loadAll()
{
    auto files = folder.findChildFiles (juce::File::findFiles, false, "*.sc");
    files.sort();
    for (const auto& file : files)
    {
        const auto content = readOwnFile (file);
        if (! content)
            continue;
        auto combination = readCombination (*content);
        if (! combination)
        {
            getLogger().error ("{} is damaged and was set aside", file.getFullPathName().toStdString());
            setFileAside (file);
            continue;
        }
        const bool isCopy = findByName (combination->name) != nullptr;
        if (! isCopy)
            combinations.push_back (std::move (*combination));
    }
}

// The combination with this name; null: there is none.
const select_stock_combine_condition* combine_condition_mgr::findByName (const juce::String& name) const
{
    const auto found = std::ranges::find (combinations, name, &select_stock_combine_condition::name);
    return found != combinations.end() ? &*found : nullptr;
}

// Stores a combination in its file, and replaces one with the same name. False: the file couldn't be written, and nothing has changed.
bool combine_condition_mgr::save (const select_stock_combine_condition& combination)
{
    const auto content = writeCombination (combination);
    if (! folder.createDirectory() || ! replaceFile (getFile (combination.name), content.data(), content.size()))
        return false;
    std::erase_if (combinations, [&] (const auto& stored) { return stored.name == combination.name; });
    combinations.push_back (combination);
    return true;
}

// Removes a combination and its file. False: the file couldn't be deleted, and nothing has changed.
bool combine_condition_mgr::remove (const juce::String& name)
{
    const auto file = getFile (name);
    if (file.exists() && ! file.deleteFile())
        return false;
    std::erase_if (combinations, [&] (const auto& stored) { return stored.name == name; });
    return true;
}
