// Figures as users read them: halves are rounded up, as in the terminal's lists.
#pragma once

#include <string>

#include <dvex/records.h>

namespace market
{
std::string fixedText (double number, int decimals);

// Without a sign: the words around them say which way it went.
std::string percentText (double percent);                // "1.20%"
std::string moneyText (double yuan);                     // "1.25亿元"

std::string signedPercent (double percent);              // "+1.20%", "0.00%"
std::string signedMoney (double yuan);                   // "-1.25亿元"
bool roundsToZero (double percent);                      // shown as 0.00%
std::string moveText (double percent);                   // "上涨1.20%", "持平"
std::string growthText (double percent);                 // "同比增长1.20%", "同比持平"
std::string flowText (double yuan);                      // "流入1.25亿元"

std::string smallPartText (double percent);              // of a company's shares, which is never nothing
std::string priceText (double price, const v1::ObjInfo& info);           // "0.925美元": B shares have currencies of their own
} // namespace market
