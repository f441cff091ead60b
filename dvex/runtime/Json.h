// JSON: written member by member in the order given, read with rapidjson.
#pragma once

#include <cmath>
#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#include <rapidjson/document.h>

namespace json
{
std::string quoted (std::string_view text);
std::string numberText (double number);                  // shortest text that reads back the same

// The text of one JSON value. Without a text it is absent: objects leave the member out.
struct Value
{
    Value() = default;
    Value (std::string_view content) : text (json::quoted (content)) {}
    Value (const std::string& content) : text (json::quoted (content)) {}
    Value (const char* content) : text (json::quoted (content)) {}
    Value (std::same_as<bool> auto truth) : text (truth ? "true" : "false") {}
    Value (std::floating_point auto number) : text (std::isfinite (number) ? numberText (number) : "") {}
    template <std::integral Number> requires (! std::same_as<Number, bool>)
    Value (Number number) : text (std::to_string (number)) {}

    std::string text;
};

inline Value raw (std::string jsonText) { Value value; value.text = std::move (jsonText); return value; }        // of a text that is JSON already
inline Value null() { return raw ("null"); }             // a figure that nobody knows: pages show that there is none

class Object
{
public:
    Object() = default;
    Object (std::initializer_list<std::pair<std::string_view, Value>> entries)
    {
        for (const auto& [name, value] : entries)
            add (name, value);
    }
    Object& add (std::string_view name, const Value& value);
    std::string text() const { return "{" + members + "}"; }
    operator Value() const { return raw (text()); }

private:
    std::string members;
};

class Array
{
public:
    Array() = default;
    template <typename Range> explicit Array (const Range& entries)
    {
        for (const auto& value : entries)
            add (value);
    }
    Array& add (const Value& value);
    std::string text() const { return "[" + values + "]"; }
    operator Value() const { return raw (text()); }

private:
    std::string values;
};

inline Value serialized (const Value& value) { return Value (value.text); }      // a string that itself holds JSON text

// Reading: null when the text is no JSON. Members that are missing or of another type give the default.
rapidjson::Document parse (std::string_view text);
std::string pretty (std::string_view text);
bool isLike (const rapidjson::Value& value, const rapidjson::Value& example);
const rapidjson::Value* member (const rapidjson::Value& object, const char* name);
std::string text (const rapidjson::Value& object, const char* name);      // numbers as their text
int64_t     number (const rapidjson::Value& object, const char* name, int64_t fallback = 0);   // also from texts
bool        truth (const rapidjson::Value& object, const char* name);
}
