#include "runtime/Text.h"

#include <cctype>
#include <charconv>

namespace runtime
{
static bool isHexDigit (char c) { return std::isxdigit (static_cast<unsigned char> (c)) != 0; }

// Decodes a text from a web form or an address, where "%E8%87%AA" stands for "自", and "+" for a blank.
std::string decoded (std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i)
    {
        const bool isCode = text[i] == '%' && i + 2 < text.size() && isHexDigit (text[i + 1]) && isHexDigit (text[i + 2]);
        if (isCode)
        {
            const auto* digits = &text[i + 1];
            unsigned byte = 0;
            std::from_chars (digits, digits + 2, byte, 16);
            result += static_cast<char> (byte);
            i += 2;
        }
        else
            result += text[i] == '+' ? ' ' : text[i];
    }
    return result;
}

// Reads the fields of a web form, which are sent as "phone=1&code=2".
Fields formFields (std::string_view text)
{
    Fields fields;
    for (const auto& field : split (text, "&"))
    {
        const auto equals = field.find ('=');
        const bool hasValue = equals != std::string::npos;
        fields[decoded (field.substr (0, equals))] = hasValue ? decoded (field.substr (equals + 1)) : "";
    }
    return fields;
}

std::string fieldOf (const Fields& fields, std::string_view name)
{
    const auto found = fields.find (name);
    return found != fields.end() ? found->second : std::string();
}

std::string upperCase (std::string_view text)
{
    std::string result (text);
    for (auto& c : result)
        if (c >= 'a' && c <= 'z')
            c = static_cast<char> (c - 'a' + 'A');
    return result;
}

std::string lowerCase (std::string_view text)
{
    std::string result (text);
    for (auto& c : result)
        if (c >= 'A' && c <= 'Z')
            c = static_cast<char> (c - 'A' + 'a');
    return result;
}

// The text without the white space around it.
std::string trimmed (std::string_view text)
{
    constexpr auto blanks = " \t\r";                     // "\r" stands at the end of lines that were written on Windows
    const auto first = text.find_first_not_of (blanks);
    if (first == std::string_view::npos)
        return {};
    const auto last = text.find_last_not_of (blanks);
    return std::string (text.substr (first, last - first + 1));
}

// The parts between the separators. Empty parts are left out.
std::vector<std::string> split (std::string_view text, std::string_view separator)
{
    std::vector<std::string> parts;
    while (! text.empty())
    {
        const auto end = text.find (separator);
        if (end != 0)
            parts.emplace_back (text.substr (0, end));
        text = end == std::string_view::npos ? std::string_view() : text.substr (end + separator.size());
    }
    return parts;
}

std::string joined (const Arguments& parts, std::string_view separator)
{
    std::string text;
    for (size_t i = 0; i < parts.size(); ++i)
    {
        if (i > 0)
            text += separator;
        text += parts[i];
    }
    return text;
}

std::string withoutQuery (const std::string& address) { return address.substr (0, address.find ('?')); }
std::string queryOf (const std::string& address) { return address.find ('?') == std::string::npos ? "" : address.substr (address.find ('?') + 1); }

std::string masked (const std::string& text) { return text.empty() ? "" : "***"; }
}
