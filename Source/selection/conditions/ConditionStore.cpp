#include "selection/conditions/ConditionStore.h"

#include <charconv>

#include "QZ_Common/Files.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Text.h"
#include "platform/paths/Paths.h"

namespace
{
constexpr const char* signature = "serialization::archive";
constexpr int archiveVersion = 17, recordVersion = 256;

class Writer
{
public:
    Writer() { add (signature); add (archiveVersion); }

    void add (const juce::String& text) { add (encodeGbk (text)); }
    void add (const std::string& bytes)                  // a text begins with its length
    {
        add (bytes.size());
        content += ' ' + bytes;
    }
    void add (const char* bytes) { add (std::string (bytes)); }
    void add (bool truth) { add (truth ? 1 : 0); }
    void add (std::integral auto number) { addToken (std::to_string (number)); }
    // With 17 decimals, the same number is read again. Infinite values have no form in the file, and become 0.
    void add (double number)
    {
        constexpr int decimals = 17;
        char buffer[40];
        const double written = std::isfinite (number) ? number : 0.0;
        auto* end = std::to_chars (buffer, buffer + sizeof (buffer), written, std::chars_format::scientific, decimals).ptr;
        addToken ({ buffer, end });
    }

    std::string content;

private:
    void addToken (const std::string& token) { content += (content.empty() ? "" : " ") + token; }
};

// Throws when the content ends early or has another form.
class Reader
{
public:
    explicit Reader (const std::string& text) : content (text) {}

    // Reads the next number, with the blanks in front of it.
    template <typename Number> Number number()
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

    bool truth() { return number<int>() != 0; }

    // Reads a text: its length comes first, then a blank, then its bytes.
    std::string bytes()
    {
        const auto length = number<size_t>();
        const size_t start = position + 1;
        if (start > content.size() || length > content.size() - start)
            throw std::runtime_error ("a text is too long");
        position = start + length;
        return content.substr (start, length);
    }

    juce::String text() { return decodeGbk (bytes()); }

    // Reads the number of entries in a list. Each entry takes a byte at least: in a damaged file, the rest may be too short for the list.
    size_t count()
    {
        const auto entries = number<size_t>();
        if (entries > content.size() - position)
            throw std::runtime_error ("a list is too long");
        return entries;
    }

private:
    const std::string& content;
    size_t position = 0;
};

// Writes a condition into the file of its combination. The order of the values is that of the file.
void write (Writer& writer, const st_condition& condition)
{
    writer.add (recordVersion);
    writer.add (condition.name);
    writer.add (condition.keyWord);
    writer.add (condition.isFormula);
    writer.add (condition.group);
    writer.add (condition.explain);
    writer.add (condition.isSystem);
    writer.add (condition.whichVar);
    writer.add (condition.varExtra);
    writer.add (condition.varType);
    writer.add (condition.period);
    writer.add (condition.hasFirstCondition);
    writer.add (condition.firstValue);
    writer.add (condition.hasSecondCondition);
    writer.add (condition.secondValue);
    writer.add (condition.decimalDigits);
    writer.add (condition.unit);
    writer.add (condition.negative);
    writer.add (condition.periodList.size());
    for (const auto& period : condition.periodList)
        writer.add (period);
    writer.add (condition.formula_param.size());
    for (const double parameter : condition.formula_param)
        writer.add (parameter);
}

// Reads a condition from the file of its combination. The order of the values is that of the file.
st_condition read (Reader& reader)
{
    st_condition condition;
    reader.number<unsigned>();                           // its version: all of them have the same form
    condition.name = reader.text();
    condition.keyWord = reader.text();
    condition.isFormula = reader.truth();
    condition.group = reader.text();
    condition.explain = reader.text();
    condition.isSystem = reader.truth();
    condition.whichVar = reader.number<int>();
    condition.varExtra = reader.text();
    condition.varType = reader.number<int>();
    condition.period = reader.number<int>();
    condition.hasFirstCondition = reader.truth();
    condition.firstValue = reader.number<double>();
    condition.hasSecondCondition = reader.truth();
    condition.secondValue = reader.number<double>();
    condition.decimalDigits = reader.number<int>();
    condition.unit = reader.number<double>();
    condition.negative = reader.truth();
    for (auto left = reader.count(); left > 0; --left)
        condition.periodList.add (reader.text());
    for (auto left = reader.count(); left > 0; --left)
        condition.formula_param.push_back (reader.number<double>());
    return condition;
}
}

// The content of the file of a combination. The program doesn't use the flags and numbers in it, but keeps them as they were read.
std::string writeCombination (const select_stock_combine_condition& combination)
{
    Writer writer;
    writer.add (combination.name);
    writer.add (combination.parentName);
    writer.add (combination.flag1);
    writer.add (combination.flag2);
    writer.add (combination.number1);
    writer.add (combination.number2);
    writer.add (combination.conditions.size());
    for (const auto& condition : combination.conditions)
        write (writer, condition);
    return writer.content;
}

// Reads a combination from the content of its file. The program doesn't use its flags and numbers, but keeps them for when it writes the file.
std::optional<select_stock_combine_condition> readCombination (const std::string& content)
{
    try
    {
        Reader reader (content);
        const bool isCombination = reader.bytes() == signature;
        if (! isCombination)
            return {};
        const bool isFromNewerProgram = reader.number<int>() > archiveVersion;
        if (isFromNewerProgram)
            return {};
        select_stock_combine_condition combination;
        combination.name = reader.text();
        combination.parentName = reader.text();
        combination.flag1 = reader.truth();
        combination.flag2 = reader.truth();
        combination.number1 = reader.number<int>();
        combination.number2 = reader.number<int>();
        for (auto left = reader.count(); left > 0; --left)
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

// Reads all conditions and combinations from their files. A damaged file gets another name, so that it isn't read again.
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
        }
        else if (findByName (combination->name) == nullptr)                      // else the file is a copy that somebody made
            combinations.push_back (std::move (*combination));
    }
}

// The combination with this name; null: there is none.
const select_stock_combine_condition* combine_condition_mgr::findByName (const juce::String& name) const
{
    const auto found = std::ranges::find (combinations, name, &select_stock_combine_condition::name);
    return found != combinations.end() ? &*found : nullptr;
}

// Writes a combination to its file. It replaces the one of the same name. False: the file couldn't be written, and nothing has changed.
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
