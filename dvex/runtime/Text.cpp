#include "runtime/Text.h"

namespace runtime
{
static int hexDigit (char c)
{
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    return -1;
}

std::string decoded (std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i)
    {
        if (text[i] == '%' && i + 2 < text.size() && hexDigit (text[i + 1]) >= 0 && hexDigit (text[i + 2]) >= 0)
        {
            result += static_cast<char> (hexDigit (text[i + 1]) * 16 + hexDigit (text[i + 2]));
            i += 2;
        }
        else
            result += text[i] == '+' ? ' ' : text[i];
    }
    return result;
}

Fields formFields (std::string_view text)
{
    Fields fields;
    for (const auto& part : split (text, "&"))
    {
        const auto equals = part.find ('=');
        fields[decoded (part.substr (0, equals))] = equals == std::string::npos ? "" : decoded (part.substr (equals + 1));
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

std::string trimmed (std::string_view text)
{
    constexpr auto blanks = " \t\r";
    const auto first = text.find_first_not_of (blanks);
    return first == std::string_view::npos ? std::string() : std::string (text.substr (first, text.find_last_not_of (blanks) - first + 1));
}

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
        (text += i == 0 ? "" : separator) += parts[i];
    return text;
}

std::string secret (const std::string& text) { return text.empty() ? "" : "***"; }
}
