#include "QZ_Common/Json.h"

namespace
{
// Servers and web pages write a number either as such or as a text: 5 or "5". This reads both. The result is empty if
// there is no number.
std::optional<double> toDouble (const juce::var& value)
{
    if (value.isDouble() || value.isInt() || value.isInt64() || value.isBool())
        return (double) value;
    const auto text = value.isString() ? value.toString().trim() : juce::String();

    // Of a text that doesn't begin like a number, getDoubleValue() would make 0.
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

// Whether a JSON text has too many arrays and objects within one another. The toolkit's parser calls itself for each of
// them, so thousands would crash the program.
static bool isTooDeep (const juce::String& json)
{
    constexpr int deepest = 200;

    // `depth` counts the arrays and objects that have begun, but not ended, before the rest of the text.
    int depth = 0;
    for (auto rest = json.getCharPointer(); ! rest.isEmpty() && depth <= deepest;)
    {
        const auto letter = rest.getAndAdvance();

        // Brackets within a string don't count, so `rest` skips it. Some strings have single quotation marks.
        if (letter == '"' || letter == '\'')
            skipString (rest, letter);
        else if (letter == '[' || letter == '{')
            ++depth;
        else if (letter == ']' || letter == '}')
            --depth;
    }
    return depth > deepest;
}

// Repairs the emoji in all texts of a JSON value. JSON may write an emoji as two codes, which are its halves in UTF-16.
// The toolkit's parser takes each half for a character of its own.
static void repairEmoji (juce::var& value)
{
    // Converting a text to UTF-16 and back joins the halves.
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

// Reads a yes or no from a JSON object. Servers write it in several ways: true, 1, "true" or "1".
// If the object has nothing like that under this key, the result is the default value.
bool readBool (const juce::var& object, const juce::Identifier& key, bool defaultValue)
{
    const auto value = object.getProperty (key, {});
    if (value.isString() && value.toString().equalsIgnoreCase ("true"))
        return true;
    if (value.isString() && value.toString().equalsIgnoreCase ("false"))
        return false;

    // A true or false that isn't a text counts as 1 or 0 here.
    const auto number = toDouble (value);
    return number ? *number != 0 : defaultValue;
}

// Reads the object or array that `object` has under this key. Some servers send it as a text, which is JSON again:
// "{\"id\":5}". Anything else, such as a number, gives an empty result.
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

// A file is compared with an example. It counts as damaged if it has anything else where the example has an object or
// an array. This compares the members of an object, which needn't have all members of the example.
static bool areMembersBuiltLike (const juce::var& object, const juce::NamedValueSet& exampleMembers)
{
    for (const auto& [name, example] : exampleMembers)
        if (object.hasProperty (name) && ! isBuiltLike (object[name], example))
            return false;
    return true;
}

// Tells whether the JSON from a file has the expected form: arrays and objects wherever the example has some.
// An array of the example needs only one element, which shows how all elements have to be built.
bool isBuiltLike (const juce::var& value, const juce::var& example)
{
    if (example.isArray())
        return value.isArray() && areElementsBuiltLike (*value.getArray(), example.getArray()->getFirst());
    if (auto* exampleObject = example.getDynamicObject())
        return value.getDynamicObject() != nullptr && areMembersBuiltLike (value, exampleObject->getProperties());

    // Where the example has neither, any value will do.
    return true;
}

// The server keeps data in nodes, each of which has a path, like a file. This reads a message that a node was set,
// changed or deleted. Any other message gives an empty result.
NodePush parsePush (const std::string& json)
{
    const auto push = parseJson (json);
    const int code = readInt (push, "code");
    const auto data = readNested (push, "data");
    const bool isNodePush = code == NodePush::changed || code == NodePush::deleted || code == NodePush::set;
    if (! isNodePush || ! data.isObject())
        return {};

    // The content may be a plain text, an object or array, or an object or array that is written as a text.
    const auto contentAsText = readText (data, "nodeContent");
    const auto contentAsObject = readNested (data, "nodeContent");
    return { static_cast<NodePush::Kind> (code), readText (data, "nodePath"), contentAsText, contentAsObject };
}
