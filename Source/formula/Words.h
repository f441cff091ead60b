// The words of the formula language that aren't functions.
#pragma once

#include "formula/Formula.h"

#include <string_view>

enum class Keyword
{
    none, input, refLine, variable, begin, end, then, otherwise, loopFor, to, downTo, loopDo, loopWhile, repeat, until, breakLoop,
    continueLoop, exit, logicalOr, logicalAnd, explorer, system, otherSecurity
};

Keyword findKeyword (std::string_view word);

// Words that describe an output: COLORRED, LINETHICK2, NOAXIS, ...
bool isAttribute (std::string_view word);
void applyAttribute (std::string_view word, OutputAttributes& output);

// Fields of a bar and periods, as references name them.
constexpr int unknownWord = -1;
constexpr int capitalField = 6;
int findField (std::string_view word);                // 0 OPEN ... 5 AMOUNT, 6 CAPITAL
int findPeriodCode (std::string_view word);           // as stored: MIN1 1 ... MIN60 5, DAY 7, WEEK 8, MONTH 9, YEAR 11
