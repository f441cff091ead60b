// Functions that work on texts. Positions and lengths count as in GBK, where a Chinese character takes two bytes. Characters stay whole.
#include "formula/Evaluator.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Text.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace {

// A length or position that a formula gives, without its fraction. What is below 1 is 0.
size_t toUnsigned (double number) { return number >= 1 ? static_cast<size_t> (std::min (number, 1e9)) : 0; }

// Whether a position is in the middle of a Chinese character, which takes two positions.
bool isInsideCharacter (const std::string& text, size_t position)
{
    return getGbkLength (text.substr (0, fromGbkPosition (text, position))) < position;
}

// Finds the first character that begins at a position or after it.
size_t findCharacterFrom (const std::string& text, size_t position)
{
    return fromGbkPosition (text, isInsideCharacter (text, position) ? position + 1 : position);
}

// Formulas count the positions in a text from 1, and Chinese characters count twice.
size_t getByteAtPosition (const std::string& text, size_t position) { return fromGbkPosition (text, position - 1); }
size_t getPositionOfByte (std::string_view text, size_t byte) { return getGbkLength (text.substr (0, byte)) + 1; }

// Cuts a part out of a text, without characters that lie only half in it. Start and length count Chinese characters twice.
std::string getPart (const std::string& text, size_t start, size_t length)
{
    const size_t begin = findCharacterFrom (text, start), end = fromGbkPosition (text, start + length);
    return text.substr (begin, end - begin);
}

// A part of a text from a position on, which counts from 1. The length 0 means the whole rest.
std::string getMiddle (const std::string& text, size_t position, size_t length)
{
    return getPart (text, std::max<size_t> (position, 1) - 1, length == 0 ? getGbkLength (text) : length);
}

}

// STKLABEL: the code of the security. STKNAME: its name.
Value Evaluator::callSecurityText (int id, Arguments)
{
    if (findFunction (id)->name == "STKNAME")
        return security.name;
    return security.code.empty() ? code : security.code;             // `security` is empty if nothing is known about the security with this `code`
}

// STRCMP (A, B): -1 if A comes before B, 1 if A comes after B, 0 if they are equal. STRNCMP (A, B, N) compares the first N bytes, counted as in GBK.
Value Evaluator::callCompareTexts (int, Arguments arguments)
{
    std::string_view left = arguments[0].text, right = arguments[1].text;
    const bool hasLength = arguments.size() == 3;
    if (hasLength)
    {
        const size_t length = toUnsigned (arguments[2].number);
        left = left.substr (0, fromGbkPosition (left, length));
        right = right.substr (0, fromGbkPosition (right, length));
    }
    return static_cast<double> (std::clamp (left.compare (right), -1, 1));
}

// LTRIM and RTRIM remove the blanks at the beginning or end of a text. LOWERSTR and UPPERSTR make its letters small or capital.
Value Evaluator::callChangeText (int id, Arguments arguments)
{
    const auto function = findFunction (id)->name;
    const std::string& text = arguments[0].text;
    constexpr const char* blanks = " \t\r\n\v\f";
    if (function == "LTRIM")
        return text.substr (std::min (text.find_first_not_of (blanks), text.size()));
    if (function == "RTRIM")
        return text.substr (0, text.find_last_not_of (blanks) + 1);
    if (function == "UPPERSTR")
        return toUpperAscii (text);
    std::string lowerText = text;
    for (char& c : lowerText)
        if (c >= 'A' && c <= 'Z')
            c = static_cast<char> (c - 'A' + 'a');
    return lowerText;
}

// STRLEFT (text, length), STRRIGHT (text, length) and STRMID (text, position, length) give a part of a text.
Value Evaluator::callPartOfText (int id, Arguments arguments)
{
    const auto function = findFunction (id)->name;
    const std::string& text = arguments[0].text;
    const size_t length = toUnsigned (arguments.back().number), textLength = getGbkLength (text);
    if (function == "STRLEFT")
        return getPart (text, 0, length);
    if (function == "STRRIGHT")
        return getPart (text, textLength - std::min (length, textLength), length);
    return getMiddle (text, toUnsigned (arguments[1].number), length);
}

// STRLEN (S): the length of a text, counted as in GBK, where a Chinese character takes two.
Value Evaluator::callTextLength (int, Arguments arguments) { return static_cast<double> (getGbkLength (arguments[0].text)); }

// The function NUMTOSTR (X, N) of the formula language: writes the number X as a text with N decimals. X may also be
// a series, with a value for each day, for example: then the latest counts. Without a value, the text is empty.
Value Evaluator::callNumberToText (int, Arguments arguments)
{
    const Value& value = arguments[0];
    if (! value.isNumber() && ! value.isValidSeries())
        return std::string();
    const double number = value.getLastNumber();
    if (number == invalidValue || ! std::isfinite (number))
        return std::string();
    constexpr size_t mostDecimals = 10;
    const auto decimals = static_cast<int> (std::min (toUnsigned (arguments[1].number), mostDecimals));

    // There is room for every number: the largest one has 309 digits before its point.
    std::array<char, 400> digits;
    const auto end = std::to_chars (digits.data(), digits.data() + digits.size(), number, std::chars_format::fixed, decimals).ptr;
    return std::string (digits.data(), end);
}

// STRTONUM (S): the number with which a text begins, such as 1234.5 for "1,234.50元"; 0 if it begins with no number.
Value Evaluator::callTextToNumber (int, Arguments arguments)
{
    std::string text = arguments[0].text;
    std::erase (text, ',');
    text.erase (0, std::min (text.find_first_not_of (" \t+"), text.size()));
    double number = 0;                                   // stays 0 if the text can't be read
    std::from_chars (text.data(), text.data() + text.size(), number);
    return std::isfinite (number) ? number : 0.0;
}

// The function STRFIND (text, part, position) of the formula language: searches a text for a part, from a position
// on, and gives the position where the part begins, or 0. Positions start at 1, and a Chinese character takes two.
Value Evaluator::callFindText (int, Arguments arguments)
{
    const std::string &text = arguments[0].text, &part = arguments[1].text;
    const size_t firstPosition = std::max<size_t> (toUnsigned (arguments[2].number), 1);
    const size_t positionAfterEnd = getPositionOfByte (text, text.size());
    if (firstPosition > positionAfterEnd)
        return 0.0;

    // The text is stored as UTF-8, where most Chinese characters take three bytes. So positions are converted to
    // bytes and back.
    const size_t foundByte = text.find (part, getByteAtPosition (text, firstPosition));
    return foundByte != std::string::npos ? static_cast<double> (getPositionOfByte (text, foundByte)) : 0.0;
}

// INDINOTE (NAME, ...): the description of a formula.
Value Evaluator::callFormulaNote (int, Arguments arguments)
{
    const auto found = store != nullptr ? store->getFormula (arguments[0].text) : nullptr;
    return found != nullptr ? found->getDescription() : "无此指标。";
}
