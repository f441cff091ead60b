#include "QZ_Common/Text.h"

#include <iconv.h>

namespace
{
constexpr char hexDigits[] = "0123456789ABCDEF";

int hexValue (char digit) { return juce::CharacterFunctions::getHexDigitValue ((juce::juce_wchar) (unsigned char) digit); }

std::string convert (std::string bytes, const char* from, const char* to)
{
    const auto converter = iconv_open (to, from);
    if (converter == iconv_t (-1))
        return {};

    std::string result;
    char* next = bytes.data();
    size_t left = bytes.size();
    while (left > 0)
    {
        char buffer[1024];
        char* end = buffer;
        size_t room = sizeof (buffer);
        const auto converted = iconv (converter, &next, &left, &end, &room);
        result.append (buffer, sizeof (buffer) - room);

        if (converted == size_t (-1) && errno != E2BIG)
        {
            // One character cannot be converted: on to the next. Continuation bytes of UTF-8 belong to it.
            const bool utf8 = juce::String (from) == "UTF-8";
            do
            {
                ++next;
                --left;
            } while (utf8 && left > 0 && (*next & 0xc0) == 0x80);
        }
    }
    iconv_close (converter);
    return result;
}
}

juce::String urlEncode (const juce::String& text)
{
    std::string result;
    for (const char byte : text.toStdString())
    {
        if (juce::CharacterFunctions::isLetterOrDigit (byte) || byte == '-' || byte == '_' || byte == '.' || byte == '~')
            result += byte;
        else if (byte == ' ')
            result += '+';
        else
            result += { '%', hexDigits[(byte >> 4) & 15], hexDigits[byte & 15] };
    }
    return juce::String (result);
}

juce::String urlDecode (const juce::String& text)
{
    const auto encoded = text.toStdString();
    std::string result;
    for (size_t i = 0; i < encoded.size(); ++i)
    {
        const bool isEscape = encoded[i] == '%' && i + 2 < encoded.size();
        const int high = isEscape ? hexValue (encoded[i + 1]) : -1, low = isEscape ? hexValue (encoded[i + 2]) : -1;
        if (high >= 0 && low >= 0 && high + low > 0)     // "%00" would end the text
        {
            result += (char) (high * 16 + low);
            i += 2;
        }
        else
        {
            result += encoded[i] == '+' ? ' ' : encoded[i];
        }
    }
    return juce::CharPointer_UTF8::isValidString (result.data(), (int) result.size()) ? juce::String::fromUTF8 (result.data(), (int) result.size())
                                                                                      : text;
}

juce::String toSearchText (const juce::String& typed)
{
    constexpr juce::juce_wchar firstFullWidth = 0xff01, lastFullWidth = 0xff5e, distance = 0xfee0;
    const auto text = typed.removeCharacters ("' \t\r\n\u00a0\u3000\u200b\ufeff"_s);
    juce::String result;
    for (auto character = text.getCharPointer(); ! character.isEmpty(); ++character)
        result += juce::juce_wchar (*character >= firstFullWidth && *character <= lastFullWidth ? *character - distance : *character);
    return result;
}

bool isPhoneNumber (const juce::String& text)
{
    return text.length() == 11 && text.containsOnly ("0123456789") && text[0] == '1' && text[1] >= '3';
}

juce::String maskPhoneNumber (const juce::String& phone)
{
    return phone.length() < 8 ? phone : phone.substring (0, 3) + "****" + phone.substring (7);
}

std::string encodeGbk (const juce::String& text) { return convert (text.toStdString(), "UTF-8", "GBK"); }

juce::String decodeGbk (const std::string& bytes)
{
    const auto text = convert (bytes, "GBK", "UTF-8");
    return juce::String::fromUTF8 (text.data(), (int) text.size());
}

std::vector<std::string> toStdStrings (const juce::StringArray& texts)
{
    std::vector<std::string> result;
    for (const auto& text : texts)
        result.push_back (text.toStdString());
    return result;
}

double roundQuoteValue (double value) { return formatFixed (value, 2).getDoubleValue(); }

juce::String formatFixed (double value, int decimals)
{
    decimals = juce::jlimit (0, 20, decimals);
    const double tolerance = std::pow (10.0, -decimals - 8);     // most halves can't be held exactly: 2.675 is a little less
    char text[400];                                      // the largest double has 309 digits
    std::snprintf (text, sizeof (text), "%.*f", decimals, value + std::copysign (tolerance, value));
    const bool negativeZero = text[0] == '-' && std::string_view (text).find_first_of ("123456789infa") == std::string_view::npos;
    return juce::String (negativeZero ? text + 1 : text);
}

juce::String formatAmount (double value, int decimals, bool keepDecimals)
{
    // Missing values are NaN, -DBL_MAX, or the smallest 64-bit integer when they went through a whole number.
    if (! std::isfinite (value) || value <= (double) std::numeric_limits<int64_t>::min())
        return "--";

    const double size = std::abs (value);
    if (size >= 1e12)
        return formatFixed (value / 1e12, 2) + "万亿"_s;
    if (size >= 1e8)
        return formatFixed (value / 1e8, decimals) + "亿"_s;
    if (size >= 1e4)
        return formatFixed (value / 1e4, decimals) + "万"_s;
    return formatFixed (value, keepDecimals ? decimals : 0);
}
