// Functions that work on texts. Positions and lengths count as in GBK, where a Chinese character takes two bytes. Characters stay whole.
#include "formula/Evaluator.h"
#include "formula/FormulaStore.h"
#include "formula/FunctionTable.h"
#include "formula/Text.h"

#include <algorithm>
#include <charconv>

namespace {

size_t toLength (double number)
{
    return number >= 1 ? static_cast<size_t> (std::min (number, 1e9)) : 0;
}

// Where the first character begins that doesn't lie before a position, which counts as in GBK.
size_t getWholeCharacterOffset (const std::string& text, size_t gbkPosition)
{
    const size_t offset = getGbkOffset (text, gbkPosition);
    const bool isInsideCharacter = getGbkLength (text.substr (0, offset)) < gbkPosition && offset < text.size();
    return isInsideCharacter ? getGbkOffset (text, gbkPosition + 1) : offset;
}

}

Value Evaluator::callSecurityText (int id, Arguments)
{
    return findFunction (id)->name == "STKLABEL" ? (security.code.empty() ? code : security.code) : security.name;
}

// STRCMP (A, B): -1 if A comes before B, 1 if behind, 0 if they are equal. STRNCMP (A, B, N) compares N bytes, counted as in GBK.
Value Evaluator::callCompareTexts (int, Arguments arguments)
{
    std::string_view left = arguments[0].text, right = arguments[1].text;
    if (arguments.size() > 2)
    {
        const size_t length = toLength (arguments[2].number);
        left = left.substr (0, getGbkOffset (left, length));
        right = right.substr (0, getGbkOffset (right, length));
    }
    const int order = left.compare (right);
    return order < 0 ? -1.0 : order > 0 ? 1.0 : 0.0;
}

// LTRIM and RTRIM take blanks from one end of a text, LOWERSTR and UPPERSTR change its letters.
Value Evaluator::callChangeText (int id, Arguments arguments)
{
    const auto name = findFunction (id)->name;
    constexpr const char* blanks = " \t\r\n\v\f";
    std::string text = arguments[0].text;
    if (name == "LTRIM")
        text.erase (0, std::min (text.find_first_not_of (blanks), text.size()));
    else if (name == "RTRIM")
        text.erase (text.find_last_not_of (blanks) + 1);
    else if (name == "LOWERSTR")
    {
        for (char& c : text)
            c = c >= 'A' && c <= 'Z' ? static_cast<char> (c - 'A' + 'a') : c;
    }
    else
        text = toUpperAscii (text);
    return text;
}

// STRLEFT (S, N) and STRRIGHT (S, N): N bytes at the beginning or end of S. STRMID (S, P, N): those from P on, and with N = 0 all. Positions
// and lengths count as in GBK, where a Chinese character has two bytes. Characters stay whole.
Value Evaluator::callPartOfText (int id, Arguments arguments)
{
    const auto name = findFunction (id)->name;
    const std::string& text = arguments[0].text;
    const size_t textLength = getGbkLength (text);
    size_t start = 0, length = toLength (arguments.back().number);
    if (name == "STRRIGHT")
        start = textLength - std::min (length, textLength);
    if (name == "STRMID")
    {
        start = std::max<size_t> (toLength (arguments[1].number), 1) - 1;
        length = length == 0 ? textLength : length;
    }
    const size_t begin = getWholeCharacterOffset (text, start), end = getGbkOffset (text, start + length);
    return text.substr (begin, end - begin);
}

Value Evaluator::callTextLength (int, Arguments arguments)
{
    return static_cast<double> (getGbkLength (arguments[0].text));
}

// NUMTOSTR (X, N): a number, or the latest value of a series, with N decimals.
Value Evaluator::callNumberToText (int, Arguments arguments)
{
    const Value& value = arguments[0];
    const double number = value.isNumber() ? value.number : value.isValidSeries() ? value.series->getLast() : invalidValue;
    if (number == invalidValue || ! std::isfinite (number))
        return std::string();
    char digits[400];
    const auto decimals = static_cast<int> (std::min<size_t> (toLength (arguments[1].number), 10));
    const auto end = std::to_chars (digits, std::end (digits), number, std::chars_format::fixed, decimals).ptr;
    return std::string (digits, end);
}

// STRTONUM (S): the number with which a text begins, as 1234.5 for "1,234.50元". 0: there is none.
Value Evaluator::callTextToNumber (int, Arguments arguments)
{
    std::string text = arguments[0].text;
    std::erase (text, ',');
    text.erase (0, std::min (text.find_first_not_of (" \t+"), text.size()));
    double number = 0;
    std::from_chars (text.data(), text.data() + text.size(), number);
    return std::isfinite (number) ? number : 0.0;
}

// STRFIND (S, PART, P): where PART begins in S, at P or behind. Positions count from 1 as in GBK, where a Chinese character takes two. 0: nowhere.
Value Evaluator::callFindText (int, Arguments arguments)
{
    const std::string& text = arguments[0].text;
    const size_t start = std::max<size_t> (toLength (arguments[2].number), 1) - 1;
    const size_t found = text.find (arguments[1].text, getGbkOffset (text, start));
    if (found == std::string::npos || start > getGbkLength (text))
        return 0.0;
    return static_cast<double> (getGbkLength (text.substr (0, found)) + 1);
}

Value Evaluator::callFormulaNote (int, Arguments arguments)
{
    const auto found = store != nullptr ? store->getFormula (arguments[0].text) : nullptr;
    return found != nullptr ? found->getDescription() : "无此指标。";
}
