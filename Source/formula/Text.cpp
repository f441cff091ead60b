#include "formula/Text.h"

#include "constants/PinyinInitials.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <iconv.h>

namespace {

// Whether this is one of the later bytes of a UTF-8 character.
bool isContinuation (char byte) { return (static_cast<uint8_t> (byte) & 0xc0) == 0x80; }

// Where the UTF-8 character ends that begins at start. A byte that can't begin one counts as a character of its own.
size_t getCharacterEnd (std::string_view text, size_t start)
{
    size_t end = start + 1;
    const bool hasMoreBytes = static_cast<uint8_t> (text[start]) >= 0xc0;
    if (hasMoreBytes)
        while (end < text.size() && end < start + 4 && isContinuation (text[end]))
            ++end;
    return end;
}

constexpr char noInitial = 0;

// The first letter of a common Chinese character's reading, such as Z for 中. The codes of these characters are sorted by it.
char getInitialOfCommonCharacter (unsigned code)
{
    struct LetterRange { unsigned end; char letter; };
    constexpr LetterRange ranges[] {
        { 0xB0C5, 'A' }, { 0xB2C1, 'B' }, { 0xB4EE, 'C' }, { 0xB6EA, 'D' }, { 0xB7A2, 'E' }, { 0xB8C1, 'F' }, { 0xB9FE, 'G' }, { 0xBBF7, 'H' },
        { 0xBFA6, 'J' }, { 0xC0AC, 'K' }, { 0xC2E8, 'L' }, { 0xC4C3, 'M' }, { 0xC5B6, 'N' }, { 0xC5BE, 'O' }, { 0xC6DA, 'P' }, { 0xC8BB, 'Q' },
        { 0xC8F6, 'R' }, { 0xCBFA, 'S' }, { 0xCDDA, 'T' }, { 0xCEF4, 'W' }, { 0xD1B9, 'X' }, { 0xD4D1, 'Y' }, { 0xD8A1, 'Z' } };
    return std::ranges::find_if (ranges, [&] (auto& range) { return code < range.end; })->letter;
}

// The first letter of a rare Chinese character's reading; noInitial if the reading isn't known. The character is given by its two bytes in GBK.
char getInitialOfRareCharacter (uint8_t lead, uint8_t trail)
{
    constexpr unsigned firstLead = 0xD8, firstTrail = 0xA1, charactersPerLead = 94;
    constexpr char withoutReading = '[';
    const std::string_view letters = SecondLevelInitials;
    const size_t place = (lead - firstLead) * charactersPerLead + trail - firstTrail;
    return place < letters.size() && letters[place] != withoutReading ? letters[place] : noInitial;
}

bool isWideDigit (uint8_t lead, uint8_t trail) { return lead == 0xA3 && trail >= 0xB0 && trail <= 0xB9; }
bool isWideCapital (uint8_t lead, uint8_t trail) { return lead == 0xA3 && trail >= 0xC1 && trail <= 0xDA; }
bool isDigitInBrackets (uint8_t lead, uint8_t trail) { return lead == 0xA2 && trail >= 0xC5 && trail <= 0xCD; }       // ⑴ to ⑼
bool isChinese (uint8_t lead, uint8_t trail) { return lead >= 0xB0 && trail >= 0xA1 && trail != 0xFF; }
bool isRareChinese (uint8_t lead, uint8_t trail) { return isChinese (lead, trail) && lead >= 0xD8; }

// The letter or digit by which users find a character, given by its two bytes in GBK: for a Chinese one the first letter of its reading.
char getInitial (uint8_t lead, uint8_t trail)
{
    if (isWideDigit (lead, trail) || isWideCapital (lead, trail))
        return static_cast<char> (trail - 0x80);
    if (isDigitInBrackets (lead, trail))
        return static_cast<char> ('1' + trail - 0xC5);
    if (isRareChinese (lead, trail))
        return getInitialOfRareCharacter (lead, trail);
    if (isChinese (lead, trail))
        return getInitialOfCommonCharacter (lead * 256u + trail);
    return noInitial;
}

// How many bytes a character takes in GBK, given by its first byte in UTF-8.
size_t getGbkWidth (char firstByte) { return static_cast<uint8_t> (firstByte) < 0x80 ? 1 : 2; }

}

// How many bytes a text would have in GBK, where a Chinese character takes two. The text itself is UTF-8.
size_t getGbkLength (std::string_view text)
{
    size_t length = 0;
    for (size_t i = 0; i < text.size(); i = getCharacterEnd (text, i))
        length += getGbkWidth (text[i]);
    return length;
}

// Converts a position in the GBK form of a text to the position of the same character in its UTF-8 form.
size_t getGbkOffset (std::string_view text, size_t gbkPosition)
{
    size_t offset = 0, gbkBytesLeft = gbkPosition;
    while (offset < text.size() && getGbkWidth (text[offset]) <= gbkBytesLeft)
    {
        gbkBytesLeft -= getGbkWidth (text[offset]);
        offset = getCharacterEnd (text, offset);
    }
    return offset;
}

// Converts UTF-8 to GBK, an encoding of Chinese texts. Characters that GBK lacks are left out.
std::string toGbk (std::string_view text)
{
    const iconv_t converter = iconv_open ("GBK", "UTF-8");
    if (converter == reinterpret_cast<iconv_t> (-1))
        return {};
    std::string input (text), output (text.size() * 2, 0);
    char* from = input.data();
    char* to = output.data();
    size_t fromLeft = input.size(), toLeft = output.size();
    while (fromLeft > 0)
    {
        iconv (converter, &from, &fromLeft, &to, &toLeft);
        if (fromLeft == 0)
            break;
        const size_t unknownLength = getCharacterEnd ({ from, fromLeft }, 0);            // of the character that GBK lacks: iconv has stopped there
        from += unknownLength;
        fromLeft -= unknownLength;
    }
    iconv_close (converter);
    output.resize (output.size() - toLeft);
    return output;
}

static void replaceStart (std::string& text, std::string_view start, std::string_view replacement)
{
    if (text.starts_with (start))
        text.replace (0, start.size(), replacement);
}

// Spells some names as they sound, because they contain a character that has two readings.
static std::string replaceAmbiguousCharacters (std::string_view text)
{
    std::string result (text);
    replaceStart (result, "重庆", "虫庆");            // Chongqing
    replaceStart (result, "西藏", "西葬");            // Xizang
    const std::string_view bank = "银行", bankAsItSounds = "银航";
    for (size_t place = result.find (bank); place != std::string::npos; place = result.find (bank, place))
        result.replace (place, bank.size(), bankAsItSounds);
    return result;
}

// The first letters of a Chinese name's reading, by which users find it: ZGYH for 中国银行. Latin letters and digits stay, in capitals.
std::string toPinyinInitials (std::string_view text, size_t maxLetters)
{
    const std::string gbk = toGbk (toUpperAscii (replaceAmbiguousCharacters (text)));
    std::string result;
    size_t position = 0;
    while (position < gbk.size() && result.size() < maxLetters)
    {
        const auto byte = static_cast<uint8_t> (gbk[position]);
        const bool isAscii = byte < 0x80;
        const char letter = isAscii ? gbk[position] : getInitial (byte, static_cast<uint8_t> (gbk[position + 1]));
        if (std::isalnum (static_cast<uint8_t> (letter)))
            result += letter;
        position += isAscii ? 1 : 2;
    }
    return result;
}

// In capitals, as far as the letters are those of ASCII.
std::string toUpperAscii (std::string_view text)
{
    std::string result (text);
    for (char& c : result)
        if (c >= 'a' && c <= 'z')
            c = static_cast<char> (c - 'a' + 'A');
    return result;
}

// Gives back the number that a user has typed, such as 0.1, from its less exact stored form, such as 0.100000001.
double recoverTypedNumber (float stored)
{
    const bool isWhole = stored == std::trunc (stored);                  // NOLINT: exactly
    if (isWhole || ! std::isnormal (stored))
        return stored;
    std::array<char, 32> shortestText;
    const auto end = std::to_chars (shortestText.data(), shortestText.data() + shortestText.size(), stored).ptr;
    double typed = stored;
    std::from_chars (shortestText.data(), end, typed);
    return typed;
}
