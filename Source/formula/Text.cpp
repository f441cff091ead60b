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

// The first letter of a common Chinese character's reading, such as Z for 中. GB2312 sorts these characters by their reading: those before the code
// `end` begin with the letter.
char getInitialOfCommonCharacter (unsigned code)
{
    struct LetterRange { unsigned end; char letter; };
    constexpr LetterRange ranges[] {
        { 0xB0C5, 'A' }, { 0xB2C1, 'B' }, { 0xB4EE, 'C' }, { 0xB6EA, 'D' }, { 0xB7A2, 'E' }, { 0xB8C1, 'F' }, { 0xB9FE, 'G' },
        { 0xBBF7, 'H' }, { 0xBFA6, 'J' }, { 0xC0AC, 'K' }, { 0xC2E8, 'L' }, { 0xC4C3, 'M' }, { 0xC5B6, 'N' }, { 0xC5BE, 'O' },
        { 0xC6DA, 'P' }, { 0xC8BB, 'Q' }, { 0xC8F6, 'R' }, { 0xCBFA, 'S' }, { 0xCDDA, 'T' }, { 0xCEF4, 'W' }, { 0xD1B9, 'X' },
        { 0xD4D1, 'Y' }, { 0xD8A1, 'Z' } };
    return std::ranges::find_if (ranges, [&] (auto& range) { return code < range.end; })->letter;
}

// The first letter of a rare Chinese character's reading, given by its place among them: it stands in a table. noInitial if the reading isn't known.
char getInitialOfRareCharacter (size_t place)
{
    constexpr char withoutReading = '[';
    const std::string_view letters = SecondLevelInitials;
    return place < letters.size() && letters[place] != withoutReading ? letters[place] : noInitial;
}

// The first letter of a Chinese character's reading, or the digit or capital that a wide character stands for. noInitial for all others.
// The character is given by its two bytes in GBK.
char getInitial (uint8_t lead, uint8_t trail)
{
    const bool isWideDigit = lead == 0xA3 && trail >= 0xB0 && trail <= 0xB9;
    const bool isWideCapital = lead == 0xA3 && trail >= 0xC1 && trail <= 0xDA;
    if (isWideDigit || isWideCapital)
        return static_cast<char> (trail - 0x80);
    const bool isDigitInBrackets = lead == 0xA2 && trail >= 0xC5 && trail <= 0xCD;       // ⑴ to ⑼
    if (isDigitInBrackets)
        return static_cast<char> ('1' + trail - 0xC5);
    const bool isChinese = lead >= 0xB0 && trail >= 0xA1 && trail != 0xFF;
    if (! isChinese)
        return noInitial;
    const bool isRare = lead >= 0xD8;
    constexpr unsigned trailsOfLead = 94;             // so many characters have the same first byte
    return isRare ? getInitialOfRareCharacter ((lead - 0xD8u) * trailsOfLead + trail - 0xA1u) : getInitialOfCommonCharacter (lead * 256u + trail);
}

}

// How many bytes a text would have in GBK, where a Chinese character takes two. The text itself is UTF-8.
size_t getGbkLength (std::string_view text)
{
    size_t length = 0;
    for (size_t i = 0; i < text.size(); i = getCharacterEnd (text, i))
        length += static_cast<uint8_t> (text[i]) < 0x80 ? 1u : 2u;
    return length;
}

// Where a character begins in a UTF-8 text, given by the number of bytes before it in GBK. There a Chinese character takes two bytes.
size_t getGbkOffset (std::string_view text, size_t gbkPosition)
{
    size_t offset = 0, gbkLength = 0;
    while (offset < text.size())
    {
        gbkLength += static_cast<uint8_t> (text[offset]) < 0x80 ? 1u : 2u;
        if (gbkLength > gbkPosition)
            break;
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

// Some characters are read differently in certain words. There we put another character in their place, one that is always read like that.
static std::string replaceAmbiguousCharacters (std::string_view text)
{
    std::string result (text);
    const std::string_view chongqing = "重庆", xizang = "西藏", yinhang = "银行";
    if (text.starts_with (chongqing))                 // the name of a city, with which names of companies begin. Elsewhere 重 is read ZHONG
        result.replace (0, chongqing.size(), "虫庆");
    if (text.starts_with (xizang))                    // Tibet. Elsewhere 藏 is read CANG
        result.replace (0, xizang.size(), "西葬");
    for (size_t place = result.find (yinhang); place != std::string::npos; place = result.find (yinhang, place))
        result.replace (place, yinhang.size(), "银航");                    // bank. Elsewhere 行 is read XING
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
        char letter = noInitial;
        if (! isAscii)
            letter = getInitial (byte, static_cast<uint8_t> (gbk[position + 1]));
        else if (std::isalnum (byte))
            letter = gbk[position];
        if (letter != noInitial)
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

// Gives back the number that a user has typed, such as 0.1. Formulas store it in single precision, as 0.100000001. The typed number is the shortest
// decimal that would be stored in the same way.
double recoverTypedNumber (float stored)
{
    double number = stored;
    const bool isWhole = number == std::trunc (number);                  // NOLINT: exactly
    if (! std::isnormal (stored) || isWhole)
        return number;
    std::array<char, 32> text;
    const auto end = std::to_chars (text.data(), text.data() + text.size(), stored).ptr;
    std::from_chars (text.data(), end, number);
    return number;
}
