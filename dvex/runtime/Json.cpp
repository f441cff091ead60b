#include "runtime/Json.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

namespace json
{
// Writes a text as a JSON string, with quotation marks around it.
std::string quoted (std::string_view text)
{
    std::string result = "\"";
    for (const char c : text)
    {
        if (c == '"' || c == '\\')
            result += { '\\', c };
        else if (c == '\n')
            result += "\\n";
        else if (c == '\r')
            result += "\\r";
        else if (c == '\t')
            result += "\\t";
        else if (static_cast<unsigned char> (c) < ' ')   // any other control character
        {
            char code[7];
            std::snprintf (code, sizeof code, "\\u%04x", static_cast<unsigned> (c));
            result += code;
        }
        else
            result += c;
    }
    return result + '"';
}

std::string numberText (double number)
{
    char buffer[32];
    return { buffer, std::to_chars (buffer, buffer + sizeof (buffer), number).ptr };
}

// Adds a member. A value without a text is unknown: then nothing is added.
Object& Object::add (std::string_view name, const Value& value)
{
    if (! value.text.empty())
        members += (members.empty() ? "" : ",") + quoted (name) + ":" + value.text;
    return *this;
}

// Adds an element. A value without a text is unknown: then nothing is added.
Array& Array::add (const Value& value)
{
    if (! value.text.empty())
        values += (values.empty() ? "" : ",") + value.text;
    return *this;
}

// Reads a JSON text. Null: the text is no JSON.
rapidjson::Document parse (std::string_view text)
{
    rapidjson::Document document;
    document.Parse<rapidjson::kParseIterativeFlag> (text.data(), text.size());
    if (document.HasParseError())
        document.SetNull();
    return document;
}

// Writes a JSON text with line breaks and indents, for people to read.
std::string pretty (std::string_view text)
{
    const auto document = parse (text);
    if (document.IsNull())
        return std::string (text);
    rapidjson::StringBuffer buffer;
    rapidjson::PrettyWriter<rapidjson::StringBuffer> writer (buffer);
    writer.SetIndent (' ', 2);
    writer.SetFormatOptions (rapidjson::kFormatSingleLineArray);
    document.Accept (writer);
    return buffer.GetString();
}

// Whether the members of an object are built like their examples. The example named "*" is for all members that have none of their own.
static bool areMembersLike (const rapidjson::Value& object, const rapidjson::Value& example)
{
    for (const auto& entry : object.GetObject())
    {
        const auto* ownExample = member (example, entry.name.GetString());
        const auto* usedExample = ownExample != nullptr ? ownExample : member (example, "*");
        if (usedExample != nullptr && ! isLike (entry.value, *usedExample))
            return false;
    }
    return true;
}

// Whether all elements of an array are built like the first one of the example.
static bool areElementsLike (const rapidjson::Value& array, const rapidjson::Value& example)
{
    return example.Empty() || std::all_of (array.Begin(), array.End(), [&] (const auto& element) { return isLike (element, example[0]); });
}

// Whether a JSON value is built like an example, so that the program can read it.
// For instance, {"codes":5} isn't like the example {"codes":[""]}, which has a list of texts.
bool isLike (const rapidjson::Value& value, const rapidjson::Value& example)
{
    if (example.IsObject())
        return value.IsObject() && areMembersLike (value, example);
    if (example.IsArray())
        return value.IsArray() && areElementsLike (value, example);

    // A number can also be read as a text.
    if (example.IsString())
        return value.IsString() || value.IsNumber();

    if (example.IsBool())
        return value.IsBool();

    // All other examples are whole numbers.
    return value.IsInt64();
}

// Finds a member of an object. Null: the value is no object, or has no such member.
const rapidjson::Value* member (const rapidjson::Value& object, const char* name)
{
    if (! object.IsObject())
        return nullptr;
    const auto found = object.FindMember (name);
    return found == object.MemberEnd() ? nullptr : &found->value;
}

// The text of a member, which may also be a number. Empty: there is no such member.
std::string text (const rapidjson::Value& object, const char* name)
{
    const auto* value = member (object, name);
    if (value == nullptr)
        return {};
    if (value->IsString())
        return { value->GetString(), value->GetStringLength() };
    if (value->IsInt64())
        return std::to_string (value->GetInt64());
    return value->IsDouble() ? numberText (value->GetDouble()) : std::string();
}

// The whole number in a member, which may also be a text such as "12". The fallback is for a member that is missing or no number.
int64_t number (const rapidjson::Value& object, const char* name, int64_t fallback)
{
    const auto* value = member (object, name);
    if (value == nullptr)
        return fallback;
    if (value->IsInt64())
        return value->GetInt64();
    int64_t result = fallback;
    if (value->IsString())
        std::from_chars (value->GetString(), value->GetString() + value->GetStringLength(), result);
    return result;
}

// Whether a member is true. A missing member counts as false.
bool truth (const rapidjson::Value& object, const char* name)
{
    const auto* value = member (object, name);
    return value != nullptr && value->IsBool() && value->GetBool();
}
}
