#include "runtime/Json.h"

#include <algorithm>
#include <charconv>

#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

namespace json
{
// The text as JSON writes it, with quotation marks around it.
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
        else if (static_cast<unsigned char> (c) < 0x20)
        {
            constexpr char digits[] = "0123456789abcdef";
            result += "\\u00";
            result += { digits[c >> 4], digits[c & 15] };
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

// For a text that is JSON already.
Value raw (std::string jsonText)
{
    Value value;
    value.text = std::move (jsonText);
    return value;
}

// A value without a text is absent, and so is its member then.
Object& Object::add (std::string_view name, const Value& value)
{
    if (! value.text.empty())
        members += (members.empty() ? "" : ",") + quoted (name) + ":" + value.text;
    return *this;
}

// A value without a text is absent, and left out.
Array& Array::add (const Value& value)
{
    if (! value.text.empty())
        values += (values.empty() ? "" : ",") + value.text;
    return *this;
}

// Null: the text is no JSON.
rapidjson::Document parse (std::string_view text)
{
    rapidjson::Document document;
    document.Parse<rapidjson::kParseIterativeFlag> (text.data(), text.size());
    if (document.HasParseError())
        document.SetNull();
    return document;
}

// With line breaks and indents, for people to read.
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

// What a file holds is compared with an example of what it should hold: an object where the example has one, and so on. In the example, a member
// "*" stands for all members that it doesn't name, and one element for all elements of an array.
bool isLike (const rapidjson::Value& value, const rapidjson::Value& example)
{
    if (example.IsObject())
        return value.IsObject() && std::all_of (value.MemberBegin(), value.MemberEnd(), [&] (const auto& entry)
        {
            const auto* exampleOfMember = member (example, entry.name.GetString());
            if (exampleOfMember == nullptr)
                exampleOfMember = member (example, "*");
            return exampleOfMember == nullptr || isLike (entry.value, *exampleOfMember);
        });
    if (example.IsArray())
        return value.IsArray() && std::all_of (value.Begin(), value.End(), [&] (const auto& element)
        {
            return example.Empty() || isLike (element, example[0]);
        });
    if (example.IsString())
        return value.IsString() || value.IsNumber();     // text() reads both
    if (example.IsBool())
        return value.IsBool();
    return value.IsInt64();                              // the files have whole numbers only
}

// Null: the value is no object, or has no such member.
const rapidjson::Value* member (const rapidjson::Value& object, const char* name)
{
    if (! object.IsObject())
        return nullptr;
    const auto found = object.FindMember (name);
    return found == object.MemberEnd() ? nullptr : &found->value;
}

// A member as text, also when it is a number. Empty: there is none.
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

// A member as whole number, also when that is written as a text.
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

bool truth (const rapidjson::Value& object, const char* name)
{
    const auto* value = member (object, name);
    return value != nullptr && value->IsBool() && value->GetBool();
}
}
