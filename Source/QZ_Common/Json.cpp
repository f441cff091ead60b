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

// Reads a whole number from a JSON value. Servers also write numbers as texts, or with decimals, which are dropped.
std::optional<int64_t> toInt64 (const juce::var& value)
{
    if (value.isInt() || value.isInt64())
        return (juce::int64) value;

    // A whole number in a text is read directly. By way of a double, a long one would lose its last digits.
    constexpr int mostDigits = 19;
    const auto text = value.isString() ? value.toString().trim() : juce::String();
    const bool isWholeNumber = text.isNotEmpty() && text.length() <= mostDigits && text.containsOnly ("-0123456789");
    if (isWholeNumber)
        return text.getLargeIntValue();

    // Anything else is read as a double. There is no result if it isn't a number, or too large for 64 bits.
    constexpr double largestInt64 = 9.2e18;
    const auto number = toDouble (value);
    if (! number || ! std::isfinite (*number) || std::abs (*number) >= largestInt64)
        return {};
    return (int64_t) *number;
}
}

// Moves to the end of a string in a JSON text. A quotation mark after a backslash doesn't end the string.
static void skipString (juce::String::CharPointerType& text, juce::juce_wchar quotationMark)
{
    while (! text.isEmpty())
    {
        const auto letter = text.getAndAdvance();
        if (letter == quotationMark)
            return;
        if (letter == '\\' && ! text.isEmpty())
            ++text;
    }
}

// Whether a JSON text has so many arrays and objects within one another that reading it would crash the program.
static bool isTooDeep (const juce::String& json)
{
    constexpr int deepest = 200;
    int depth = 0;
    for (auto text = json.getCharPointer(); ! text.isEmpty() && depth <= deepest;)
    {
        const auto letter = text.getAndAdvance();
        if (letter == '"' || letter == '\'')
            skipString (text, letter);
        else if (letter == '[' || letter == '{')
            ++depth;
        else if (letter == ']' || letter == '}')
            --depth;
    }
    return depth > deepest;
}

// The parser has split some emoji into two halves. Converting a text to UTF-16 and back joins them. This is done for all texts in the value.
static void repairEmoji (juce::var& value)
{
    if (value.isString())
        value = juce::String (value.toString().toUTF16());
    else if (auto* elements = value.getArray())
        for (auto& element : *elements)
            repairEmoji (element);
    else if (auto* object = value.getDynamicObject())
        for (int i = 0; i < object->getProperties().size(); ++i)
            repairEmoji (*object->getProperties().getVarPointerAt (i));
}

juce::var parseJson (const juce::String& json)
{
    juce::var result;
    if (isTooDeep (json) || juce::JSON::parse (json, result).failed())
        return {};
    const bool mayHaveSplitEmoji = json.containsIgnoreCase ("\\ud");
    if (mayHaveSplitEmoji)
        repairEmoji (result);
    return result;
}

juce::var parseJson (const std::string& json)
{
    const bool isUtf8 = juce::CharPointer_UTF8::isValidString (json.data(), (int) json.size());
    return isUtf8 ? parseJson (juce::String::fromUTF8 (json.data(), (int) json.size())) : juce::var();
}

juce::String readText (const juce::var& object, const juce::Identifier& key)
{
    const auto value = object.getProperty (key, {});
    return value.isObject() || value.isArray() ? juce::String() : value.toString();
}

double readDouble (const juce::var& object, const juce::Identifier& key, double defaultValue)
{
    return toDouble (object.getProperty (key, {})).value_or (defaultValue);
}

int64_t readInt64 (const juce::var& object, const juce::Identifier& key, int64_t defaultValue)
{
    return toInt64 (object.getProperty (key, {})).value_or (defaultValue);
}

int readInt (const juce::var& object, const juce::Identifier& key, int defaultValue)
{
    constexpr auto lowest = (int64_t) std::numeric_limits<int>::min(), highest = (int64_t) std::numeric_limits<int>::max();
    return (int) std::clamp (readInt64 (object, key, defaultValue), lowest, highest);
}

// "true", "false" and numbers, also as texts: any number but 0 is true.
bool readBool (const juce::var& object, const juce::Identifier& key, bool defaultValue)
{
    const auto value = object.getProperty (key, {});
    if (value.isString() && value.toString().equalsIgnoreCase ("true"))
        return true;
    if (value.isString() && value.toString().equalsIgnoreCase ("false"))
        return false;
    const auto number = toDouble (value);
    return number ? *number != 0 : defaultValue;
}

// An object or array that the server may have sent as a JSON text.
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

// Whether all elements of an array are built like the example.
static bool areElementsBuiltLike (const juce::Array<juce::var>& elements, const juce::var& example)
{
    for (const auto& element : elements)
        if (! isBuiltLike (element, example))
            return false;
    return true;
}

// Whether all members of an object are built like those of the example. The object needn't have all of them.
static bool areMembersBuiltLike (const juce::var& object, const juce::NamedValueSet& exampleMembers)
{
    for (const auto& [name, example] : exampleMembers)
        if (object.hasProperty (name) && ! isBuiltLike (object[name], example))
            return false;
    return true;
}

// Whether a JSON value has arrays and objects wherever the example has some.
bool isBuiltLike (const juce::var& value, const juce::var& example)
{
    if (example.isArray())
        return value.isArray() && areElementsBuiltLike (*value.getArray(), example.getArray()->getFirst());
    if (auto* exampleObject = example.getDynamicObject())
        return value.getDynamicObject() != nullptr && areMembersBuiltLike (value, exampleObject->getProperties());
    return true;
}

// Reads a message of the library that something at a path was made, changed or deleted. Any other message gives an empty result.
NodePush parsePush (const std::string& json)
{
    const auto push = parseJson (json);
    const int code = readInt (push, "code");
    const auto data = readNested (push, "data");
    const bool isNodePush = code == NodePush::changed || code == NodePush::deleted || code == NodePush::set;
    if (! isNodePush || ! data.isObject())
        return {};
    const auto contentAsText = readText (data, "nodeContent");
    const auto contentAsObject = readNested (data, "nodeContent");
    return { static_cast<NodePush::Kind> (code), readText (data, "nodePath"), contentAsText, contentAsObject };
}
