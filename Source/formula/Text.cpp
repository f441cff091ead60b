#include "formula/Text.h"

#include "constants/PinyinInitials.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <iconv.h>

namespace {

bool isContinuation (char byte) { return (static_cast<uint8_t> (byte) & 0xc0) == 0x80; }

size_t getCharacterEnd (std::string_view text, size_t start)
{
    size_t end = start + 1;
    if (static_cast<uint8_t> (text[start]) >= 0xc0)
        while (end < text.size() && end < start + 4 && isContinuation (text[end]))
            ++end;
    return end;
}

// First letters of the common characters, which GB2312 sorts by their reading.
struct LetterRange { unsigned end; char letter; };
constexpr std::array<LetterRange, 23> letterRanges { {
    { 0xB0C5, 'A' }, { 0xB2C1, 'B' }, { 0xB4EE, 'C' }, { 0xB6EA, 'D' }, { 0xB7A2, 'E' }, { 0xB8C1, 'F' }, { 0xB9FE, 'G' },
    { 0xBBF7, 'H' }, { 0xBFA6, 'J' }, { 0xC0AC, 'K' }, { 0xC2E8, 'L' }, { 0xC4C3, 'M' }, { 0xC5B6, 'N' }, { 0xC5BE, 'O' },
    { 0xC6DA, 'P' }, { 0xC8BB, 'Q' }, { 0xC8F6, 'R' }, { 0xCBFA, 'S' }, { 0xCDDA, 'T' }, { 0xCEF4, 'W' }, { 0xD1B9, 'X' },
    { 0xD4D1, 'Y' }, { 0xD8A1, 'Z' } } };

char getInitial (uint8_t lead, uint8_t trail)
{
    if (lead == 0xA3 && ((trail >= 0xB0 && trail <= 0xB9) || (trail >= 0xC1 && trail <= 0xDA)))
        return static_cast<char> (trail - 0x80);      // full-width digits and capitals
    if (lead == 0xA2 && trail >= 0xC5 && trail <= 0xCD)
        return static_cast<char> ('1' + trail - 0xC5);               // ⑴ to ⑼
    if (lead < 0xB0 || trail < 0xA1 || trail == 0xFF)
        return 0;
    if (lead >= 0xD8)                                 // rarer characters, which aren't sorted by their reading
    {
        const std::string_view letters = SecondLevelInitials;
        const size_t index = (lead - 0xD8u) * 94u + trail - 0xA1u;
        return index < letters.size() && letters[index] != '[' ? letters[index] : 0;
    }
    const unsigned code = lead * 256u + trail;
    return std::find_if (letterRanges.begin(), letterRanges.end(), [&] (auto& range) { return code < range.end; })->letter;
}

}

size_t getGbkLength (std::string_view text)
{
    size_t length = 0;
    for (size_t i = 0; i < text.size(); i = getCharacterEnd (text, i))
        length += static_cast<uint8_t> (text[i]) < 0x80 ? 1u : 2u;
    return length;
}

size_t getGbkOffset (std::string_view text, size_t gbkPosition)
{
    size_t offset = 0, length = 0;
    while (offset < text.size())
    {
        length += static_cast<uint8_t> (text[offset]) < 0x80 ? 1u : 2u;
        if (length > gbkPosition)
            break;
        offset = getCharacterEnd (text, offset);
    }
    return offset;
}

std::string toGbk (std::string_view text)
{
    const iconv_t converter = iconv_open ("GBK", "UTF-8");
    if (converter == reinterpret_cast<iconv_t> (-1))
        return {};

    std::string input (text), output (text.size() * 2, 0);
    char* from = input.data();
    char* to = output.data();
    size_t fromLeft = input.size(), toLeft = output.size();
    while (fromLeft > 0 && iconv (converter, &from, &fromLeft, &to, &toLeft) == static_cast<size_t> (-1) && fromLeft > 0)
    {
        const size_t step = getCharacterEnd ({ from, fromLeft }, 0);
        from += step;
        fromLeft -= step;
    }
    iconv_close (converter);
    output.resize (output.size() - toLeft);
    return output;
}

std::string toPinyinInitials (std::string_view text, size_t most)
{
    // Names that are read differently from their single characters.
    constexpr std::array<std::pair<std::string_view, std::string_view>, 2> beginnings { { { "重庆", "CQ" }, { "西藏", "XZ" } } };
    constexpr std::string_view bank = "\xD2\xF8\xD0\xD0";              // 银行 in GBK: H, though 行 alone gives X

    std::string result;
    for (const auto& [name, initials] : beginnings)
        if (text.starts_with (name))
        {
            result = initials;
            text.remove_prefix (name.size());
            break;
        }

    const std::string gbk = toGbk (text);
    for (size_t i = 0; i < gbk.size() && result.size() < most; ++i)
    {
        const auto byte = static_cast<uint8_t> (gbk[i]);
        if (byte < 0x80)
        {
            if ((byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z'))
                result += toUpperAscii ({ &gbk[i], 1 });
            continue;
        }
        if (i + 1 >= gbk.size())
            break;
        const char letter = getInitial (byte, static_cast<uint8_t> (gbk[i + 1]));
        if (letter != 0)
            result += letter;
        if (gbk.compare (i, 4, bank) == 0)
        {
            if (result.size() < most)
                result += 'H';
            i += 2;
        }
        ++i;
    }
    return result;
}

std::string toUpperAscii (std::string_view text)
{
    std::string result (text);
    for (char& c : result)
        if (c >= 'a' && c <= 'z')
            c = static_cast<char> (c - 'a' + 'A');
    return result;
}

double toWrittenNumber (float stored)
{
    double number = stored;
    if (! std::isnormal (stored) || number == std::trunc (number))       // NOLINT: a whole number
        return number;
    std::array<char, 32> text;
    const auto end = std::to_chars (text.data(), text.data() + text.size(), stored).ptr;
    std::from_chars (text.data(), end, number);
    return number;
}
