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
    const auto text = value.isString() ? value.toString().trim() : juce::String();
    const bool isWholeNumber = text.isNotEmpty() && text.length() < 20 && text.containsOnly ("-0123456789");
    if (isWholeNumber)
        return text.getLargeIntValue();

    constexpr double largestInt64 = 9.2e18;
    const auto number = toDouble (value);
    if (! number || ! std::isfinite (*number) || std::abs (*number) >= largestInt64)
        return {};
    return (int64_t) *number;
}
}

// The parser calls itself for every bracket inside another, until the program has no room left. Brackets in texts don't count.
static bool isTooDeep (const juce::String& json)
{
    constexpr int deepest = 200;
    constexpr juce::juce_wchar none = 0;
    int depth = 0;
    auto openQuote = none;                               // the mark that will end the present text
    for (auto next = json.getCharPointer(); ! next.isEmpty() && depth <= deepest;)
    {
        const auto letter = next.getAndAdvance();
        if (openQuote != none)
        {
            if (letter == '\\' && ! next.isEmpty())
                ++next;                                  // whatever follows belongs to the text
            else if (letter == openQuote)
                openQuote = none;
        }
        else if (letter == '"' || letter == '\'')
            openQuote = letter;
        else if (letter == '[' || letter == '{')
            ++depth;
        else if (letter == ']' || letter == '}')
            --depth;
    }
    return depth > deepest;
}

// JSON escapes a character beyond U+FFFF, such as an emoji, as a pair of UTF-16 units: \ud83d\ude00. The parser takes them for two
// characters. A text that is made from UTF-16 has them joined.
static void joinEscapedPairs (juce::var& value)
{
    if (value.isString())
        value = juce::String (value.toString().toUTF16());
    else if (auto* elements = value.getArray())
        for (auto& element : *elements)
            joinEscapedPairs (element);
    else if (auto* object = value.getDynamicObject())
        for (int i = 0; i < object->getProperties().size(); ++i)
            joinEscapedPairs (*object->getProperties().getVarPointerAt (i));
}

juce::var parseJson (const juce::String& json)
{
    juce::var result;
    if (isTooDeep (json) || juce::JSON::parse (json, result).failed())
        return {};
    const bool mayHavePairs = json.containsIgnoreCase ("\\ud");
    if (mayHavePairs)
        joinEscapedPairs (result);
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

// "true", "false" and numbers, also as texts: any number but 0 is true.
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

// Whether the value has objects and arrays wherever the example has some. Members may be missing. The first element of an example's
// array stands for all elements.
bool isBuiltLike (const juce::var& value, const juce::var& example)
{
    if (const auto* exampleElements = example.getArray())
        return value.isArray() && (exampleElements->isEmpty() || std::ranges::all_of (*value.getArray(), [&] (const auto& element)
        {
            return isBuiltLike (element, exampleElements->getFirst());
        }));
    if (auto* exampleObject = example.getDynamicObject())
        return value.getDynamicObject() != nullptr && std::ranges::all_of (exampleObject->getProperties(), [&] (const auto& member)
        {
            return ! value.hasProperty (member.name) || isBuiltLike (value[member.name], member.value);
        });
    return true;
}

// Most pushes of the library tell that something at a path was made, changed or deleted.
NodePush parsePush (const std::string& json)
{
    const auto push = parseJson (json);
    const int code = readInt (push, "code");
    const auto data = readNested (push, "data");
    const bool isNodePush = code >= NodePush::changed && code <= NodePush::set && data.isObject();
    if (! isNodePush)
        return {};
    return { (NodePush::Kind) code, readText (data, "nodePath"), readText (data, "nodeContent"), readNested (data, "nodeContent") };
}
