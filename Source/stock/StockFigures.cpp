#include "stock/StockFigures.h"

#include <cmath>

#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "constants/Tables.h"

namespace
{
// How a value is written. Large amounts are given in 万 (ten thousand) or 亿 (a hundred million). A lot is the unit of trade, mostly 100 shares.
enum class Form { decimals, withoutDecimals, signedDecimals, percent, signedPercent, amount, lots, lotsPerTrade, unsignedAmount, unsignedLots };
enum class Colouring { flat, rise, fall, amount, price, change };

struct Figure
{
    ConstantText label;
    Form form;
    Colouring colouring;
    double (*value) (const v1::Dyna&);                   // not finite: there is none
};

constexpr double noValue = std::numeric_limits<double>::quiet_NaN();
constexpr double ifPositive (double value) { return value > 0 ? value : noValue; }
constexpr double ifNotNegative (double value) { return value >= 0 ? value : noValue; }
constexpr double ifTraded (const v1::Dyna& quote, double value) { return quote.last > 0 ? value : noValue; }

double changeInPercent (const v1::Dyna& quote) { return ifTraded (quote, quote.change / ifPositive (quote.previousClose) * 100); }

// clang-format off
constexpr Figure figures[] =
{
    { "最新", Form::decimals, Colouring::price, [] (const v1::Dyna& q) { return ifPositive (q.last); } },
    { "均价", Form::decimals, Colouring::price, [] (const v1::Dyna& q) { return ifPositive (q.averagePrice); } },
    { "今开", Form::decimals, Colouring::price, [] (const v1::Dyna& q) { return ifPositive (q.open); } },
    { "最高", Form::decimals, Colouring::price, [] (const v1::Dyna& q) { return ifPositive (q.high); } },
    { "最低", Form::decimals, Colouring::price, [] (const v1::Dyna& q) { return ifPositive (q.low); } },
    { "昨收", Form::decimals, Colouring::flat, [] (const v1::Dyna& q) { return ifPositive (q.previousClose); } },
    { "涨停", Form::decimals, Colouring::rise, [] (const v1::Dyna& q) { return ifPositive (q.limitUp); } },
    { "跌停", Form::decimals, Colouring::fall, [] (const v1::Dyna& q) { return ifPositive (q.limitDown); } },
    { "涨跌", Form::signedDecimals, Colouring::change, [] (const v1::Dyna& q) { return ifTraded (q, q.change); } },
    { "涨幅", Form::signedPercent, Colouring::change, changeInPercent },
    { "振幅", Form::percent, Colouring::flat, [] (const v1::Dyna& q) { return ifTraded (q, q.amplitude); } },
    { "换手", Form::percent, Colouring::flat, [] (const v1::Dyna& q) { return q.turnover; } },
    { "量比", Form::decimals, Colouring::flat, [] (const v1::Dyna& q) { return q.volumeRatio; } },
    { "总手", Form::lots, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.volume; } },
    { "现手", Form::lots, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.lastVolume; } },
    { "总笔", Form::amount, Colouring::flat, [] (const v1::Dyna& q) { return ifNotNegative ((double) q.tradeCount); } },
    { "每笔", Form::lotsPerTrade, Colouring::amount, [] (const v1::Dyna& q) { return ifNotNegative ((double) q.sharesPerTrade); } },
    { "总额", Form::unsignedAmount, Colouring::amount, [] (const v1::Dyna& q) { return q.amount; } },
    { "内盘", Form::unsignedLots, Colouring::fall, [] (const v1::Dyna& q) { return q.inner; } },
    { "外盘", Form::unsignedLots, Colouring::rise, [] (const v1::Dyna& q) { return q.outer; } },
    { "上涨家数", Form::withoutDecimals, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.rising; } },
    { "下跌家数", Form::withoutDecimals, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.falling; } },
    { "市盈率(动)", Form::decimals, Colouring::flat, [] (const v1::Dyna& q) { return q.pe; } },
    { "市净率", Form::decimals, Colouring::flat, [] (const v1::Dyna& q) { return q.pb; } },
    { "总股本", Form::amount, Colouring::flat, [] (const v1::Dyna& q) { return q.totalShares; } },
    { "流通股本", Form::amount, Colouring::flat, [] (const v1::Dyna& q) { return q.circulatingShares; } },
    { "总市值", Form::amount, Colouring::amount, [] (const v1::Dyna& q) { return q.totalValue; } },
    { "流通市值", Form::amount, Colouring::amount, [] (const v1::Dyna& q) { return q.circulatingValue; } },
    { "盘后手", Form::lots, Colouring::flat, [] (const v1::Dyna& q) { return ifPositive ((double) q.afterHoursVolume); } },
    { "盘后额", Form::amount, Colouring::flat, [] (const v1::Dyna& q) { return ifPositive (q.afterHoursAmount); } },
};
// clang-format on

// Writes the value without its sign. Large values are given in 亿 (a hundred million) or 万 (ten thousand).
juce::String formatWithoutSign (double value)
{
    const double amount = std::abs (value);
    if (amount > 1e8)
        return formatFixed (amount / 1e8, 2) + "亿"_s;
    if (amount > 1e4)
        return formatFixed (amount / 1e4, 2) + "万"_s;
    return formatFixed (amount, 2);
}

// Writes one figure of a live quote in its usual form. Most figures have as many decimals as the security's price.
juce::String format (double value, Form form, int decimals, double sharesPerLot)
{
    const juce::String plusSign (value > 0 ? "+" : "");
    switch (form)
    {
        case Form::decimals: return formatFixed (value, decimals);
        case Form::withoutDecimals: return formatFixed (value, 0);
        case Form::signedDecimals: return plusSign + formatFixed (value, decimals);
        case Form::percent: return formatFixed (value, decimals) + "%";
        case Form::signedPercent: return plusSign + formatFixed (value, 2) + "%";
        case Form::amount: return formatAmount (value, decimals);
        case Form::lots: return formatAmount (std::trunc (value / sharesPerLot), decimals);
        case Form::lotsPerTrade: return formatAmount (value / sharesPerLot, decimals, /*hasDecimalsBelowTenThousand*/ true);
        case Form::unsignedAmount: return formatWithoutSign (value);
        case Form::unsignedLots: return formatWithoutSign (value / sharesPerLot);
    }
    return {};
}

// Chooses the colour of a figure. Some figures always have the same colour. A price is coloured by how it differs from yesterday's close.
int getColour (double value, Colouring colouring, const v1::Dyna& quote)
{
    switch (colouring)
    {
        case Colouring::flat: return skin::window::flat;
        case Colouring::rise: return skin::window::rise;
        case Colouring::fall: return skin::window::fall;
        case Colouring::amount: return skin::stockInfo::amount;
        case Colouring::price: return getColourOfChange (value - quote.previousClose);
        case Colouring::change: return getColourOfChange (quote.change);
    }
    return skin::window::flat;
}
}

int getColourOfChange (double change, int colourOfNoChange)
{
    if (change > 0)
        return skin::window::rise;
    if (change < 0)
        return skin::window::fall;
    return colourOfNoChange;
}

// A negative number means that the exchange doesn't say how many decimals the price has.
int getPriceDecimals (const v1::ObjInfo& security) { return security.decimals < 0 ? 2 : security.decimals; }

int getSharesPerLot (const v1::ObjInfo& security) { return std::max (1, security.sharesPerLot); }

// Stands in place of a figure that the exchange doesn't give.
juce::String getTextForMissingValue() { return "一"_s; }

// The text and colour of a figure by its label, such as 最高, the day's highest price. Without figures of today, only yesterday's close (昨收) is known.
StockFigure getStockFigure (const juce::String& label, const v1::Dyna& quote, const v1::ObjInfo& security, bool hasFiguresOfToday)
{
    const auto* figure = findRow (figures, &Figure::label, label);
    if (figure == nullptr)
        return {};

    const double value = figure->value (quote);
    const bool isKnown = std::isfinite (value) && (hasFiguresOfToday || label == "昨收"_s);
    if (! isKnown)
        return { getTextForMissingValue() };
    return { format (value, figure->form, getPriceDecimals (security), getSharesPerLot (security)), getColour (value, figure->colouring, quote) };
}
