#include "formula/Words.h"

#include "constants/Tables.h"
#include "formula/FunctionTable.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace {

template <typename Value> struct Entry { std::string_view word; Value value; };

// The value that stands beside the word in a table; `missing` if the word isn't there.
template <typename Value, size_t size> Value find (const Entry<Value> (&table)[size], std::string_view word, Value missing)
{
    const auto* found = findRow (table, &Entry<Value>::word, word);
    return found == nullptr ? missing : found->value;
}

constexpr Entry<Keyword> keywords[] {
    { "INPUT", Keyword::input }, { "REFLINE", Keyword::refLine }, { "VARIABLE", Keyword::variable }, { "BEGIN", Keyword::begin },
    { "END", Keyword::end }, { "THEN", Keyword::then }, { "ELSE", Keyword::otherwise }, { "FOR", Keyword::loopFor }, { "TO", Keyword::to },
    { "DOWNTO", Keyword::downTo }, { "DO", Keyword::loopDo }, { "WHILE", Keyword::loopWhile }, { "REPEAT", Keyword::repeat },
    { "UNTIL", Keyword::until }, { "BREAK", Keyword::breakLoop }, { "CONTINUE", Keyword::continueLoop }, { "EXIT", Keyword::exit },
    { "OR", Keyword::logicalOr }, { "AND", Keyword::logicalAnd }, { "EXPLORER", Keyword::explorer }, { "SYSTEM", Keyword::system },
    { "DATA2", Keyword::otherSecurity }, { "DATA3", Keyword::otherSecurity }, { "DATA4", Keyword::otherSecurity },
    { "DATA5", Keyword::otherSecurity }, { "DATA6", Keyword::otherSecurity }, { "DATA7", Keyword::otherSecurity },
    { "DATA8", Keyword::otherSecurity }, { "DATA9", Keyword::otherSecurity }, { "DATA10", Keyword::otherSecurity } };

constexpr int black = 0x000001;                       // 0 has another meaning for the signals of a trading system
constexpr Entry<int> colours[] { { "RED", 0xff0000 }, { "GREEN", 0x00ff00 }, { "BLUE", 0x0000ff }, { "BLACK", black },
    { "WHITE", 0xffffff }, { "GRAY", 0x808080 }, { "YELLOW", 0xffff00 }, { "CYAN", 0x00ffff }, { "MAGENTA", 0xff00ff },
    { "BROWN", 0x800000 } };

constexpr Entry<int> fields[] { { "OPEN", 0 }, { "O", 0 }, { "HIGH", 1 }, { "H", 1 }, { "LOW", 2 }, { "L", 2 },
    { "CLOSE", 3 }, { "C", 3 }, { "VOL", 4 }, { "V", 4 }, { "AMOUNT", 5 }, { "OPENINT", 5 }, { "CAPITAL", capitalField } };

constexpr Entry<int> periods[] { { "MIN1", 1 }, { "MIN5", 2 }, { "MIN15", 3 }, { "MIN30", 4 }, { "MIN60", 5 }, { "DAY", 7 },
    { "WEEK", 8 }, { "MONTH", 9 }, { "YEAR", 11 } };

// Words that describe an output and end in a number, such as LINETHICK2. apply: what the number changes.
struct ValueWord
{
    std::string_view prefix;
    int maximum;
    void (*apply) (OutputAttributes& output, int value);
};

constexpr std::array<ValueWord, 6> valueWords { {
    { "LINETHICK", 9, [] (auto& output, int value) { output.thickness = static_cast<float> (2 * (value - 1)); } },
    { "PRECISION", 7, [] (auto& output, int value) { output.option = static_cast<uint8_t> ((output.option & 0xf0) | (value + 1)); } },
    { "SHIFT", 255, [] (auto& output, int value) { output.shift = static_cast<uint16_t> (value); } },
    { "ALIGN", 127, [] (auto& output, int value) { output.style = -value; } },
    { "PXUP", 127, [] (auto& output, int value) { output.thickness = static_cast<float> (value); } },
    { "PXDN", 127, [] (auto& output, int value) { output.thickness = static_cast<float> (-value); } } } };

// The number at the end of a word such as LINETHICK2, but at most the maximum of its kind. Without a number it is 0.
int readValue (std::string_view word, const ValueWord& kind)
{
    const auto digits = word.substr (kind.prefix.size());
    int value = 0;
    const bool isTooLong = std::from_chars (digits.data(), digits.data() + digits.size(), value).ec == std::errc::result_out_of_range;
    return isTooLong ? kind.maximum : std::clamp (value, 0, kind.maximum);
}

constexpr std::string_view colourPrefix = "COLOR";

constexpr int noLineStyle = 0;

// The number of a line style, such as 2 for STICK and 3 for COLORSTICK. Chinese names are understood, too.
int getLineStyle (std::string_view word)
{
    constexpr int idOfStick = 674, styleOfStick = 2;
    const auto* function = findFunction (word);
    if (function == nullptr || function->category != FormulaFunction::lineStyleCategory)
        return noLineStyle;
    return styleOfStick + (function->id - idOfStick);
}

// Reads the colour that a formula gives a line, such as the RED of COLORRED or the FF66CC of COLORFF66CC.
// What can't be read is black.
int getColour (std::string_view name)
{
    // No colour in the table is 0: black is 1 there, as 0 has a special meaning for signals to buy or sell.
    constexpr int notFound = 0;
    const int namedColour = find (colours, name, notFound);
    if (namedColour != notFound)
        return namedColour;

    // Without a name in the table, it must be a hexadecimal number: two digits each for red, green and blue.
    int colour = 0;
    const char* end = name.data() + name.size();
    const auto result = std::from_chars (name.data(), end, colour, 16);
    const bool isReadable = result.ec == std::errc() && result.ptr == end;
    return isReadable && colour > 0 ? colour & 0xffffff : black;
}

}

Keyword findKeyword (std::string_view word) { return find (keywords, word, Keyword::none); }
int findField (std::string_view word) { return find (fields, word, unknownWord); }
int findPeriodCode (std::string_view word) { return find (periods, word, unknownWord); }

// Whether a word describes how an output is drawn, such as COLORRED, STICK or LINETHICK2.
bool isAttribute (std::string_view word)
{
    return word == "NOAXIS" || word == "TFILTER" || word.starts_with (colourPrefix) || getLineStyle (word) != noLineStyle
        || std::any_of (valueWords.begin(), valueWords.end(), [&] (auto& entry) { return word.starts_with (entry.prefix); });
}

// Changes how an output is drawn, as a word such as COLORRED, STICK or LINETHICK2 says.
void applyAttribute (std::string_view word, OutputAttributes& output)
{
    const int style = getLineStyle (word);
    if (style != noLineStyle)
        output.style = style;
    else if (word.starts_with (colourPrefix))
        output.colour = getColour (word.substr (colourPrefix.size()));
    else if (word == "NOAXIS")
        output.option |= OutputAttributes::noAxis;
    else
        for (const auto& kind : valueWords)
            if (word.starts_with (kind.prefix))
                kind.apply (output, readValue (word, kind));
}
