// Functions that work on texts. Positions and lengths count as in GBK, characters stay whole.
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

}

Value Evaluator::callSecurityText (int id, Arguments)
{
    return findFunction (id)->name == "STKLABEL" ? (security.code.empty() ? code : security.code) : security.name;
}

Value Evaluator::callCompareTexts (int, Arguments arguments)
{
    std::string_view left = arguments[0].text, right = arguments[1].text;
    if (arguments.size() > 2)
    {
        left = left.substr (0, getGbkOffset (left, toLength (arguments[2].number)));
        right = right.substr (0, getGbkOffset (right, toLength (arguments[2].number)));
    }
    const int order = left.compare (right);
    return order < 0 ? -1.0 : order > 0 ? 1.0 : 0.0;
}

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

// STRLEFT (S, N), STRRIGHT (S, N), STRMID (S, P, N); N = 0: everything from P on.
Value Evaluator::callPartOfText (int id, Arguments arguments)
{
    const auto name = findFunction (id)->name;
    const std::string& text = arguments[0].text;
    const size_t length = getGbkLength (text);
    size_t start = 0, count = toLength (arguments.back().number);
    if (name == "STRRIGHT")
        start = length - std::min (count, length);
    else if (name != "STRLEFT")
    {
        start = std::max<size_t> (toLength (arguments[1].number), 1) - 1;
        count = count == 0 ? length : count;
    }
    size_t begin = getGbkOffset (text, start);
    if (getGbkLength (text.substr (0, begin)) < start && begin < text.size())        // starts inside a character
        begin = getGbkOffset (text, start + 1);
    return text.substr (begin, getGbkOffset (text, start + count) - begin);
}

Value Evaluator::callTextLength (int, Arguments arguments)
{
    return static_cast<double> (getGbkLength (arguments[0].text));
}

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

Value Evaluator::callTextToNumber (int, Arguments arguments)
{
    std::string text = arguments[0].text;
    std::erase (text, ',');
    text.erase (0, std::min (text.find_first_not_of (" \t+"), text.size()));
    double number = 0;
    std::from_chars (text.data(), text.data() + text.size(), number);
    return std::isfinite (number) ? number : 0.0;
}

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
