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
    void add (const std::string& bytes)
    {
        add (bytes.size());
        content += ' ' + bytes;
    }
    void add (const char* bytes) { add (std::string (bytes)); }
    void add (bool truth) { add (truth ? 1 : 0); }
    void add (std::integral auto number) { addToken (std::to_string (number)); }
    void add (double number)
    {
        char buffer[40];
        addToken ({ buffer, std::to_chars (buffer, buffer + sizeof (buffer), std::isfinite (number) ? number : 0.0,
                                           std::chars_format::scientific, 17).ptr });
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

    std::string bytes()
    {
        const auto size = number<size_t>();
        if (position >= content.size() || size > content.size() - position - 1)
            throw std::runtime_error ("a text is too long");
        position += 1 + size;
        return content.substr (position - size, size);
    }

    juce::String text() { return decodeGbk (bytes()); }

    size_t count()                                       // the length of a list; throws if the rest of the file is too short for it
    {
        const auto size = number<size_t>();
        if (size > content.size() - position)
            throw std::runtime_error ("a list is too long");
        return size;
    }

private:
    const std::string& content;
    size_t position = 0;
};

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

st_condition read (Reader& reader)
{
    st_condition condition;
    reader.number<unsigned>();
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

std::optional<select_stock_combine_condition> readCombination (const std::string& content)
{
    try
    {
        Reader reader (content);
        if (reader.bytes() != signature || reader.number<int>() > archiveVersion)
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

const select_stock_combine_condition* combine_condition_mgr::findByName (const juce::String& name) const
{
    const auto found = std::ranges::find (combinations, name, &select_stock_combine_condition::name);
    return found != combinations.end() ? &*found : nullptr;
}

bool combine_condition_mgr::save (const select_stock_combine_condition& combination)
{
    const auto content = writeCombination (combination);
    if (! folder.createDirectory() || ! replaceFile (getFile (combination.name), content.data(), content.size()))
        return false;
    std::erase_if (combinations, [&] (const auto& held) { return held.name == combination.name; });
    combinations.push_back (combination);
    return true;
}

bool combine_condition_mgr::remove (const juce::String& name)
{
    if (const auto file = getFile (name); file.exists() && ! file.deleteFile())
        return false;
    std::erase_if (combinations, [&] (const auto& held) { return held.name == name; });
    return true;
}
