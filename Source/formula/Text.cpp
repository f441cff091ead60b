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

// Users find Chinese names by the first letter of each character's sound in Latin writing, such as Z for 中 (zhong).
// This gives the letter of a rare character. Its `code` is that of the encoding GBK, which doesn't sort these by sound.
char getInitialOfRareCharacter (unsigned code)
{
    // GBK is a table of characters: the first byte of a code is the row, and the second one the column.
    constexpr unsigned firstRow = 0xD8, firstColumn = 0xA1, columnCount = 94;
    const unsigned row = code / 256, column = code % 256;

    // SecondLevelInitials lists the letters of all rare characters, row by row.
    const std::string_view initials = SecondLevelInitials;
    const size_t place = (row - firstRow) * columnCount + (column - firstColumn);
    return place < initials.size() ? initials[place] : noInitial;
}

constexpr unsigned wideZero = 0xA3B0, wideA = 0xA3C1, oneInBrackets = 0xA2C5;            // ０, Ａ and ⑴ in GBK
bool isWideDigit (unsigned code) { return code >= wideZero && code < wideZero + 10; }
bool isWideCapital (unsigned code) { return code >= wideA && code < wideA + 26; }
bool isDigitInBrackets (unsigned code) { return code >= oneInBrackets && code < oneInBrackets + 9; }
bool isChinese (unsigned code) { return code >= 0xB000 && code % 256 >= 0xA1 && code % 256 != 0xFF; }
bool isRareChinese (unsigned code) { return isChinese (code) && code >= 0xD800; }

// The letter or digit by which users find a character, such as Z for 中. The character is given by its code in GBK.
char getInitial (unsigned code)
{
    if (isWideDigit (code))
        return static_cast<char> ('0' + (code - wideZero));
    if (isWideCapital (code))
        return static_cast<char> ('A' + (code - wideA));
    if (isDigitInBrackets (code))
        return static_cast<char> ('1' + (code - oneInBrackets));
    if (isRareChinese (code))
        return getInitialOfRareCharacter (code);
    return isChinese (code) ? getInitialOfCommonCharacter (code) : noInitial;
}

bool isAscii (char byte) { return static_cast<uint8_t> (byte) < 0x80; }

// How many bytes the character at this place of a text takes in GBK.
size_t getGbkWidth (std::string_view text, size_t place) { return isAscii (text[place]) ? 1 : 2; }

void skipCharacter (char*& text, size_t& bytesLeft)
{
    const size_t length = getCharacterEnd ({ text, bytesLeft }, 0);
    text += length;
    bytesLeft -= length;
}

}

// How many bytes a text would have in GBK, where a Chinese character takes two. The text itself is UTF-8.
size_t getGbkLength (std::string_view text)
{
    size_t length = 0;
    for (size_t i = 0; i < text.size(); i = getCharacterEnd (text, i))
        length += getGbkWidth (text, i);
    return length;
}

// Finds the character at a position that counts bytes as in GBK, and gives its position in the text itself, which is UTF-8.
size_t fromGbkPosition (std::string_view text, size_t gbkPosition)
{
    size_t position = 0, gbkBytesLeft = gbkPosition;
    while (position < text.size() && getGbkWidth (text, position) <= gbkBytesLeft)
    {
        gbkBytesLeft -= getGbkWidth (text, position);
        position = getCharacterEnd (text, position);
    }
    return position;
}

// Converts UTF-8 to GBK, an encoding of Chinese texts. Characters that GBK lacks are left out.
std::string toGbk (std::string_view text)
{
    const iconv_t converter = iconv_open ("GBK", "UTF-8");
    if (converter == reinterpret_cast<iconv_t> (-1))
        return {};
    std::string input (text), output (text.size() * 2, 0);
    char *from = input.data(), *to = output.data();
    size_t bytesLeft = input.size(), spaceLeft = output.size();
    constexpr auto stoppedAtUnknownCharacter = static_cast<size_t> (-1);
    while (iconv (converter, &from, &bytesLeft, &to, &spaceLeft) == stoppedAtUnknownCharacter)
        skipCharacter (from, bytesLeft);
    iconv_close (converter);
    output.resize (output.size() - spaceLeft);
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

static unsigned toUnsigned (char byte) { return static_cast<uint8_t> (byte); }
static unsigned getGbkCode (const std::string& gbk, size_t place) { return toUnsigned (gbk[place]) * 256 + toUnsigned (gbk[place + 1]); }

// The first letters of a Chinese name's reading, by which users find it: ZGYH for 中国银行. Latin letters and digits stay, in capitals.
std::string toPinyinInitials (std::string_view text, size_t maxLetters)
{
    const std::string gbk = toGbk (toUpperAscii (replaceAmbiguousCharacters (text)));
    std::string result;
    size_t position = 0;
    while (position < gbk.size() && result.size() < maxLetters)
    {
        const char letter = isAscii (gbk[position]) ? gbk[position] : getInitial (getGbkCode (gbk, position));
        if (std::isalnum (static_cast<uint8_t> (letter)))
            result += letter;
        position += getGbkWidth (gbk, position);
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
double getNumberAsTyped (float stored)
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
