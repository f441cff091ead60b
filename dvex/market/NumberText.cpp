#include "NumberText.h"

#include <cmath>
#include <cstdio>

#include "RecordNumbers.h"

namespace market
{
// A number with so many decimals. Halves are rounded up, even if a double holds them a little too small: so 2.675 becomes "2.68".
std::string fixedText (double number, int decimals)
{
    char text[64];
    const double tinyPart = std::pow (10.0, -decimals - 8);
    std::snprintf (text, sizeof text, "%.*f", decimals, number + std::copysign (tinyPart, number));
    return text;
}

std::string percentText (double percent) { return fixedText (std::abs (percent), 2) + "%"; }

// An amount of money without its sign: the words around it say which way it went.
std::string moneyText (double yuan)
{
    const double size = std::abs (yuan);
    if (size >= 1e12)
        return fixedText (size / 1e12, 2) + "万亿元";
    if (size >= 1e8)
        return fixedText (size / 1e8, 2) + "亿元";
    return size >= 1e4 ? fixedText (size / 1e4, 0) + "万元" : fixedText (size, 0) + "元";
}

static std::string signOf (double value) { return value > 0 ? "+" : value < 0 ? "-" : ""; }
std::string signedPercent (double percent) { return (roundsToZero (percent) ? "" : signOf (percent)) + percentText (percent); }
std::string signedMoney (double yuan) { return signOf (yuan) + moneyText (yuan); }

bool roundsToZero (double percent) { return percentText (percent) == "0.00%"; }
std::string moveText (double percent) { return roundsToZero (percent) ? "持平" : (percent > 0 ? "上涨" : "下跌") + percentText (percent); }
std::string growthText (double percent) { return roundsToZero (percent) ? "同比持平" : (percent > 0 ? "同比增长" : "同比下降") + percentText (percent); }
std::string flowText (double yuan) { return (yuan > 0 ? "流入" : "流出") + moneyText (yuan); }

std::string smallPartText (double percent) { return percent < 0.0005 ? "不足0.001%" : fixedText (percent, 3) + "%"; }

// The price of a share with its currency. B shares are traded in US dollars in Shanghai, and in Hong Kong dollars in Shenzhen.
std::string priceText (double price, const v1::ObjInfo& info)
{
    const auto amount = fixedText (price, info.decimals);
    if (info.type != securityTypes::bShare)
        return amount + "元";
    return amount + (info.code.starts_with ("SH") ? "美元" : "港元");
}
} // namespace market
