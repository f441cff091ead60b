#include "runtime/Text.h"

namespace runtime
{
// The value of a hexadecimal digit; -1 for any other sign.
static int hexDigit (char c)
{
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    return -1;
}

// Forms write "自" as "%E8%87%AA", and a blank as "+".
std::string decoded (std::string_view text)
{
    const auto isEncodedByte = [&] (size_t i)
    {
        return text[i] == '%' && i + 2 < text.size() && hexDigit (text[i + 1]) >= 0 && hexDigit (text[i + 2]) >= 0;
    };
    std::string result;
    for (size_t i = 0; i < text.size(); ++i)
    {
        if (isEncodedByte (i))
        {
            result += static_cast<char> (hexDigit (text[i + 1]) * 16 + hexDigit (text[i + 2]));
            i += 2;
        }
        else
            result += text[i] == '+' ? ' ' : text[i];
    }
    return result;
}

// The fields of a form that is sent as "phone=1&code=2", or stands in an address like that.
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

// Without the blanks around it, and without the sign that ends lines on Windows.
std::string trimmed (std::string_view text)
{
    constexpr auto blanks = " \t\r";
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
