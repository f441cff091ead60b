#include "stock/StockFigures.h"

#include <cmath>

#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "constants/Tables.h"

namespace
{
enum class Form
{
    price,                                               // missing unless above 0
    change, changePercent, amplitude,                    // missing before the first trade
    percent, number,
    hands, handsPerTrade,
    count,                                               // missing when negative
    amount, amountOfHands,                               // without a sign
    shares, value, members,
    afterHoursHands, afterHoursAmount                    // missing unless above 0
};
enum class Colouring { flat, rise, fall, amount, price, change };

struct Figure
{
    ConstantText label;
    Form form;
    Colouring colouring;
    double (*value) (const v1::Dyna&);
};

// clang-format off
constexpr Figure figures[] =
{
    { "最新", Form::price, Colouring::price, [] (const v1::Dyna& q) { return q.last; } },
    { "均价", Form::price, Colouring::price, [] (const v1::Dyna& q) { return q.averagePrice; } },
    { "今开", Form::price, Colouring::price, [] (const v1::Dyna& q) { return q.open; } },
    { "最高", Form::price, Colouring::price, [] (const v1::Dyna& q) { return q.high; } },
    { "最低", Form::price, Colouring::price, [] (const v1::Dyna& q) { return q.low; } },
    { "昨收", Form::price, Colouring::flat, [] (const v1::Dyna& q) { return q.previousClose; } },
    { "涨停", Form::price, Colouring::rise, [] (const v1::Dyna& q) { return q.limitUp; } },
    { "跌停", Form::price, Colouring::fall, [] (const v1::Dyna& q) { return q.limitDown; } },
    { "涨跌", Form::change, Colouring::change, [] (const v1::Dyna& q) { return q.change; } },
    { "涨幅", Form::changePercent, Colouring::change, [] (const v1::Dyna& q) { return q.change / q.previousClose * 100; } },
    { "振幅", Form::amplitude, Colouring::flat, [] (const v1::Dyna& q) { return q.amplitude; } },
    { "换手", Form::percent, Colouring::flat, [] (const v1::Dyna& q) { return q.turnover; } },
    { "量比", Form::number, Colouring::flat, [] (const v1::Dyna& q) { return q.volumeRatio; } },
    { "总手", Form::hands, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.volume; } },
    { "现手", Form::hands, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.lastVolume; } },
    { "总笔", Form::count, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.tradeCount; } },
    { "每笔", Form::handsPerTrade, Colouring::amount, [] (const v1::Dyna& q) { return (double) q.sharesPerTrade; } },
    { "总额", Form::amount, Colouring::amount, [] (const v1::Dyna& q) { return q.amount; } },
    { "内盘", Form::amountOfHands, Colouring::fall, [] (const v1::Dyna& q) { return q.inner; } },
    { "外盘", Form::amountOfHands, Colouring::rise, [] (const v1::Dyna& q) { return q.outer; } },
    { "上涨家数", Form::members, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.rising; } },
    { "下跌家数", Form::members, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.falling; } },
    { "市盈率(动)", Form::number, Colouring::flat, [] (const v1::Dyna& q) { return q.pe; } },
    { "市净率", Form::number, Colouring::flat, [] (const v1::Dyna& q) { return q.pb; } },
    { "总股本", Form::shares, Colouring::flat, [] (const v1::Dyna& q) { return q.totalShares; } },
    { "流通股本", Form::shares, Colouring::flat, [] (const v1::Dyna& q) { return q.circulatingShares; } },
    { "总市值", Form::value, Colouring::amount, [] (const v1::Dyna& q) { return q.totalValue; } },
    { "流通市值", Form::value, Colouring::amount, [] (const v1::Dyna& q) { return q.circulatingValue; } },
    { "盘后手", Form::afterHoursHands, Colouring::flat, [] (const v1::Dyna& q) { return (double) q.afterHoursVolume; } },
    { "盘后额", Form::afterHoursAmount, Colouring::flat, [] (const v1::Dyna& q) { return q.afterHoursAmount; } },
};
// clang-format on

// Without a sign. Large values are given in 亿 (a hundred million) or 万 (ten thousand).
juce::String formatUnsigned (double value)
{
    value = std::abs (value);
    if (value > 1e8)
        return formatFixed (value / 1e8, 2) + "亿"_s;
    if (value > 1e4)
        return formatFixed (value / 1e4, 2) + "万"_s;
    return formatFixed (value, 2);
}

// One figure of a live quote as text. The text is empty if the exchange doesn't give the figure, or not yet.
juce::String format (const Figure& figure, const v1::Dyna& quote, int decimals, double sharesPerHand)
{
    const double value = figure.value (quote);
    const juce::String sign (quote.change > 0 ? "+" : "");
    const bool hasTraded = quote.last > 0;
    if (! std::isfinite (value))
        return {};

    switch (figure.form)
    {
        case Form::price: return value > 0 ? formatFixed (value, decimals) : juce::String();
        case Form::change: return hasTraded ? sign + formatFixed (value, decimals) : juce::String();
        case Form::changePercent: return hasTraded && quote.previousClose > 0 ? sign + formatFixed (value, 2) + "%" : juce::String();
        case Form::amplitude: return hasTraded ? formatFixed (value, decimals) + "%" : juce::String();
        case Form::percent: return formatFixed (value, decimals) + "%";
        case Form::number: return formatFixed (value, decimals);
        case Form::hands: return formatAmount (std::trunc (value / sharesPerHand), decimals);
        case Form::handsPerTrade: return value >= 0 ? formatAmount (value / sharesPerHand, decimals, true) : juce::String();
        case Form::count: return value >= 0 ? formatAmount (value, decimals) : juce::String();
        case Form::amount: return formatUnsigned (value);
        case Form::amountOfHands: return formatUnsigned (value / sharesPerHand);
        case Form::shares:
        case Form::value: return formatAmount (value, decimals);
        case Form::members: return formatFixed (value, 0);
        case Form::afterHoursHands: return value > 0 ? formatAmount (std::trunc (value / sharesPerHand), decimals) : juce::String();
        case Form::afterHoursAmount: return value > 0 ? formatAmount (value, decimals) : juce::String();
    }
    return {};
}

FigureTone toneOfSign (double value) { return value > 0 ? FigureTone::rise : value < 0 ? FigureTone::fall : FigureTone::flat; }

// What the colour of this figure says: for instance, that a price is above yesterday's close.
FigureTone getTone (const Figure& figure, const v1::Dyna& quote)
{
    switch (figure.colouring)
    {
        case Colouring::flat: return FigureTone::flat;
        case Colouring::rise: return FigureTone::rise;
        case Colouring::fall: return FigureTone::fall;
        case Colouring::amount: return FigureTone::amount;
        case Colouring::price: return toneOfSign (figure.value (quote) - quote.previousClose);
        case Colouring::change: return toneOfSign (quote.change);
    }
    return FigureTone::flat;
}
}

// Stands in place of a figure that the exchange doesn't give.
juce::String getMissingText() { return "一"_s; }

// The text and colour of the figure with this label, for instance 最高, the day's highest price.
// Before the day's first quote (isBlank) only yesterday's closing price (昨收) is known.
StockFigure getStockFigure (const juce::String& label, const v1::Dyna& quote, const v1::ObjInfo& security, bool isBlank)
{
    const auto* figure = findRow (figures, &Figure::label, label);
    if (figure == nullptr)
        return {};
    if (isBlank && label != "昨收"_s)
        return { getMissingText() };

    const int decimals = security.decimals < 0 ? 2 : security.decimals;          // below 0: the exchange doesn't say how many
    const int sharesPerHand = std::max (1, security.volUnit);
    const auto text = format (*figure, quote, decimals, sharesPerHand);
    if (text.isEmpty())
        return { getMissingText() };
    return { text, getTone (*figure, quote) };
}
