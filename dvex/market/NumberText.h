// Numbers as users read them: halves are rounded up, as in the terminal's lists.
#pragma once

#include <cmath>
#include <cstdio>
#include <string>

#include <dvex/records.h>

namespace market
{
inline std::string fixedText (double number, int decimals)
{
    char text[64];
    const double tolerance = std::pow (10.0, -decimals - 8);                     // most halves can't be held exactly: 2.675 is a little less
    std::snprintf (text, sizeof text, "%.*f", decimals, number + std::copysign (tolerance, number));
    return text;
}

// A part of a company's shares, which is never nothing.
inline std::string smallPartText (double percent) { return percent < 0.0005 ? "不足0.001%" : fixedText (percent, 3) + "%"; }

// "0.925美元": B shares have currencies of their own.
inline std::string priceText (double price, const v1::ObjInfo& info)
{
    return fixedText (price, info.decimals) + (info.type != 10 ? "元" : info.code.starts_with ("SH") ? "美元" : "港元");
}
} // namespace market
