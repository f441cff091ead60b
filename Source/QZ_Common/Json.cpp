#include "QZ_Common/Json.h"

namespace
{
// The number in a value, or in a text that begins with one.
std::optional<double> toDouble (const juce::var& value)
{
    if (value.isDouble() || value.isInt() || value.isInt64() || value.isBool())
        return (double) value;

    const auto text = value.isString() ? value.toString().trim() : juce::String();
    if (text.isEmpty() || ! juce::String ("+-.0123456789").containsChar (text[0]))
        return {};
    return text.getDoubleValue();
}

std::optional<int64_t> toInt64 (const juce::var& value)
{
    if (value.isInt() || value.isInt64())
        return (juce::int64) value;

    // Whole numbers written as texts may be too long for a double.
    if (const auto text = value.isString() ? value.toString().trim() : juce::String(); text.isNotEmpty() && text.length() < 20
                                                                                       && text.containsOnly ("-0123456789"))
        return text.getLargeIntValue();

    const auto number = toDouble (value);
    if (! number || ! std::isfinite (*number) || std::abs (*number) >= 9.2e18)
        return {};
    return (int64_t) *number;
}
}

// The parser calls itself for every bracket inside another, until the program has no room left.
static bool isTooDeep (const juce::String& json)
{
    constexpr int deepest = 200;
    int depth = 0;
    juce::juce_wchar quote = 0;                          // of the text that the letter is in
    for (auto c = json.getCharPointer(); ! c.isEmpty() && depth <= deepest;)
    {
        const auto letter = c.getAndAdvance();
        if (quote != 0 && letter == '\\' && ! c.isEmpty())
            ++c;
        else if (letter == quote)
            quote = 0;
        else if (quote == 0 && (letter == '"' || letter == '\''))
            quote = letter;
        else if (quote == 0 && (letter == '[' || letter == '{'))
            ++depth;
        else if (quote == 0 && (letter == ']' || letter == '}'))
            --depth;
    }
    return depth > deepest;
}

// A letter beyond \uffff is written as two halves, which the parser takes for two letters.
static void joinHalves (juce::var& value)
{
    if (value.isString())
        value = juce::String (value.toString().toUTF16());
    else if (auto* elements = value.getArray())
        for (auto& element : *elements)
            joinHalves (element);
    else if (auto* object = value.getDynamicObject())
        for (int i = 0; i < object->getProperties().size(); ++i)
            joinHalves (*object->getProperties().getVarPointerAt (i));
}

juce::var parseJson (const juce::String& json)
{
    juce::var result;
    if (isTooDeep (json) || juce::JSON::parse (json, result).failed())
        return {};
    if (json.containsIgnoreCase ("\\ud"))
        joinHalves (result);
    return result;
}

juce::var parseJson (const std::string& json)
{
    // A text that is no UTF-8 would be read as something else.
    if (! juce::CharPointer_UTF8::isValidString (json.data(), (int) json.size()))
        return {};
    return parseJson (juce::String::fromUTF8 (json.data(), (int) json.size()));
}

juce::String readText (const juce::var& object, const juce::Identifier& key)
{
    const auto value = object.getProperty (key, {});
    return value.isObject() || value.isArray() ? juce::String() : value.toString();
}

double readDouble (const juce::var& object, const juce::Identifier& key, double missing)
{
    return toDouble (object.getProperty (key, {})).value_or (missing);
}

int64_t readInt64 (const juce::var& object, const juce::Identifier& key, int64_t missing)
{
    return toInt64 (object.getProperty (key, {})).value_or (missing);
}

int readInt (const juce::var& object, const juce::Identifier& key, int missing)
{
    constexpr auto lowest = (int64_t) std::numeric_limits<int>::min(), highest = (int64_t) std::numeric_limits<int>::max();
    return (int) std::clamp (readInt64 (object, key, missing), lowest, highest);
}

bool readBool (const juce::var& object, const juce::Identifier& key, bool missing)
{
    const auto value = object.getProperty (key, {});
    if (value.isString() && value.toString().equalsIgnoreCase ("true"))
        return true;
    if (value.isString() && value.toString().equalsIgnoreCase ("false"))
        return false;
    const auto number = toDouble (value);
    return number ? *number != 0 : missing;
}

juce::var readNested (const juce::var& object, const juce::Identifier& key)
{
    const auto value = object.getProperty (key, {});
    if (value.isString())
        return parseJson (value.toString());
    return value.isObject() || value.isArray() ? value : juce::var();
}

juce::Array<juce::var> readElements (const juce::var& array)
{
    const auto* elements = array.getArray();
    return elements != nullptr ? *elements : juce::Array<juce::var>();
}

juce::Array<juce::var> readElements (const juce::var& object, const juce::Identifier& key) { return readElements (readNested (object, key)); }

juce::StringArray readTexts (const juce::var& array)
{
    juce::StringArray texts;
    for (const auto& element : readElements (array))
        texts.add (element.toString());
    return texts;
}

juce::var makeObject (const juce::NamedValueSet& members)
{
    auto* object = new juce::DynamicObject;
    object->getProperties() = members;
    return object;
}

bool isBuiltLike (const juce::var& value, const juce::var& example)
{
    if (const auto* elements = example.getArray())
        return value.isArray() && (elements->isEmpty() || std::ranges::all_of (*value.getArray(), [&] (const auto& entry)
        {
            return isBuiltLike (entry, elements->getFirst());
        }));
    if (auto* object = example.getDynamicObject())
        return value.getDynamicObject() != nullptr && std::ranges::all_of (object->getProperties(), [&] (const auto& member)
        {
            return ! value.hasProperty (member.name) || isBuiltLike (value[member.name], member.value);
        });
    return true;
}

NodePush parseNode (const std::string& json)
{
    const auto push = parseJson (json);
    const int code = readInt (push, "code");
    const auto data = readNested (push, "data");
    if (code < NodePush::changed || code > NodePush::set || ! data.isObject())
        return {};
    return { (NodePush::Kind) code, readText (data, "nodePath"), readText (data, "nodeContent"), readNested (data, "nodeContent") };
}
