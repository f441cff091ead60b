#include "QZ_Common/Text.h"

#include <iconv.h>

namespace
{
constexpr char hexDigits[] = "0123456789ABCDEF";

int hexValue (char digit) { return juce::CharacterFunctions::getHexDigitValue ((juce::juce_wchar) (unsigned char) digit); }

// The byte that an escape such as "%E8" stands for. 0: there is no valid escape at this place. "%00" isn't valid, either.
int readEscape (const std::string& text, size_t place)
{
    if (text[place] != '%' || place + 2 >= text.size())
        return 0;
    const int high = hexValue (text[place + 1]), low = hexValue (text[place + 2]);
    return high >= 0 && low >= 0 ? high * 16 + low : 0;
}

// Converts a text from one character encoding to another. Characters that can't be converted are left out.
std::string convert (std::string text, const char* from, const char* to)
{
    const auto converter = iconv_open (to, from);
    if (converter == iconv_t (-1))
        return {};

    constexpr size_t mostBytesPerCharacter = 3;
    std::string result (text.size() * mostBytesPerCharacter, 0);
    char *input = text.data(), *output = result.data();
    size_t inputLeft = text.size(), outputLeft = result.size();
    while (inputLeft > 0)
    {
        iconv (converter, &input, &inputLeft, &output, &outputLeft);
        const bool hasStoppedAtBadCharacter = inputLeft > 0;
        if (hasStoppedAtBadCharacter)
        {
            ++input;
            --inputLeft;
        }
    }
    iconv_close (converter);
    const size_t numBytesWritten = result.size() - outputLeft;
    result.resize (numBytesWritten);
    return result;
}
}

std::string urlEncodeToStd (const juce::String& text)
{
    std::string result;
    for (const char byte : text.toStdString())
        if (juce::CharacterFunctions::isLetterOrDigit (byte) || byte == '-' || byte == '_' || byte == '.' || byte == '~')
            result += byte;
        else if (byte == ' ')
            result += '+';
        else
            result += { '%', hexDigits[(byte >> 4) & 15], hexDigits[byte & 15] };
    return result;
}

juce::String urlEncode (const juce::String& text) { return juce::String (urlEncodeToStd (text)); }

juce::String urlDecode (const juce::String& text)
{
    const auto encoded = text.toStdString();
    std::string result;
    for (size_t i = 0; i < encoded.size(); ++i)
    {
        const int escapedByte = readEscape (encoded, i);
        if (escapedByte != 0)
        {
            result += (char) escapedByte;
            i += 2;
        }
        else
            result += encoded[i] == '+' ? ' ' : encoded[i];
    }
    const bool isReadable = juce::CharPointer_UTF8::isValidString (result.data(), (int) result.size());
    return isReadable ? juce::String::fromUTF8 (result.data(), (int) result.size()) : text;
}

// Removes blanks and the marks that input methods put between syllables, and makes plain letters and digits of full-width ones.
juce::String toSearchText (const juce::String& typed)
{
    constexpr juce::juce_wchar firstFullWidth = 0xff01, lastFullWidth = 0xff5e, distanceToPlain = 0xfee0;
    const auto text = typed.removeCharacters ("' \t\r\n\u00a0\u3000\u200b\ufeff"_s);
    juce::String result;
    for (auto character = text.getCharPointer(); ! character.isEmpty(); ++character)
    {
        const bool isFullWidth = *character >= firstFullWidth && *character <= lastFullWidth;
        result += juce::juce_wchar (isFullWidth ? *character - distanceToPlain : *character);
    }
    return result;
}

bool isPhoneNumber (const juce::String& text) { return text.length() == 11 && text.containsOnly ("0123456789") && text[0] == '1' && text[1] >= '3'; }

juce::String maskPhoneNumber (const juce::String& phone) { return phone.length() < 8 ? phone : phone.replaceSection (3, 4, "****"); }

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

// Halves are rounded away from 0: 2.675 becomes "2.68". The computer holds 2.675 as a little less, so a tiny amount is added first.
juce::String formatFixed (double value, int decimals)
{
    decimals = juce::jlimit (0, 20, decimals);
    const double tinyAmount = std::pow (10.0, -decimals - 8);
    char text[400];                                      // the largest double has 309 digits
    std::snprintf (text, sizeof (text), "%.*f", decimals, value + std::copysign (tinyAmount, value));
    const bool isNegativeZero = text[0] == '-' && std::string_view (text).find_first_not_of ("-0.") == std::string_view::npos;
    return juce::String (isNegativeZero ? text + 1 : text);
}

// Writes an amount, such as a sum of money, with the units that are usual in China: 万 (10,000), 亿 (100 million) or 万亿
// (a million million). An amount below 10,000 has no unit, and has decimals only with `keepDecimals`.
juce::String formatAmount (double value, int decimals, bool keepDecimals)
{
    // In the data, a missing value is NaN, -DBL_MAX or the lowest 64-bit integer.
    const bool isMissing = ! std::isfinite (value) || value <= (double) std::numeric_limits<int64_t>::min();
    if (isMissing)
        return "--";

    // The largest unit always has 2 decimals, whatever `decimals` says: without them, 1.49万亿 would become 1万亿.
    const double size = std::abs (value);
    if (size >= 1e12)
        return formatFixed (value / 1e12, 2) + "万亿"_s;

    // The other units have as many decimals as the caller wants.
    if (size >= 1e8)
        return formatFixed (value / 1e8, decimals) + "亿"_s;
    if (size >= 1e4)
        return formatFixed (value / 1e4, decimals) + "万"_s;
    return formatFixed (value, keepDecimals ? decimals : 0);
}
