// What the grid, the order book and the financial summary say for given numbers.
#include <gtest/gtest.h>

#include "constants/Literals.h"
#include "stock/FinancialView.h"
#include "stock/StockFigures.h"
#include "stock/StockInfoPanels.h"

namespace
{
constexpr int flat = skin::window::flat, rise = skin::window::rise, fall = skin::window::fall, amount = skin::stockInfo::amount;

struct Case
{
    const char* label;
    std::function<void (v1::Dyna&)> change;
    const char* text;
    int colour = flat;
};

v1::Dyna makeQuote()
{
    v1::Dyna quote;
    quote.last = 10.5;
    quote.previousClose = 10;
    quote.change = 0.5;
    quote.volume = 1234;
    quote.tradeCount = 20000;
    quote.sharesPerTrade = 1234;
    quote.averagePrice = 9.8;
    quote.limitUp = 11;
    quote.limitDown = 9;
    quote.turnover = 1.234;
    quote.volumeRatio = 0.85;
    quote.totalValue = 2.5e12;
    quote.circulatingValue = 1.5e10;
    return quote;
}
}

TEST (Figures, Values)
{
    const Case cases[]
    {
        { "最新", [] (auto&) {}, "10.50", rise },
        { "最新", [] (auto& q) { q.last = 0; }, "一" },
        { "昨收", [] (auto&) {}, "10.00" },
        { "均价", [] (auto&) {}, "9.80", fall },
        { "涨停", [] (auto&) {}, "11.00", rise },
        { "跌停", [] (auto&) {}, "9.00", fall },
        { "换手", [] (auto&) {}, "1.23%" },
        { "量比", [] (auto&) {}, "0.85" },
        { "今开", [] (auto& q) { q.open = 10.2; }, "10.20", rise },
        { "最低", [] (auto& q) { q.low = 9.99; }, "9.99", fall },
        { "涨跌", [] (auto&) {}, "+0.50", rise },
        { "涨幅", [] (auto&) {}, "+5.00%", rise },
        { "涨幅", [] (auto& q) { q.change = -0.5; }, "-5.00%", fall },
        { "涨幅", [] (auto& q) { q.previousClose = 0; }, "一" },
        { "涨幅", [] (auto& q) { q.last = 0; q.change = 0; }, "一" },
        { "总额", [] (auto& q) { q.amount = -250000000; }, "2.50亿", amount },
        { "总手", [] (auto&) {}, "12" },
        { "总手", [] (auto& q) { q.volume = 105134500; }, "105.13万" },
        { "每笔", [] (auto&) {}, "12.34", amount },
        { "每笔", [] (auto& q) { q.sharesPerTrade = -1; }, "一" },
        { "总笔", [] (auto&) {}, "2.00万" },
        { "总笔", [] (auto& q) { q.tradeCount = -1; }, "一" },
        { "外盘", [] (auto& q) { q.outer = 3000000; }, "3.00万", rise },
        { "内盘", [] (auto& q) { q.inner = std::nan (""); }, "一" },
        { "市盈率(动)", [] (auto& q) { q.pe = -12.345; }, "-12.35" },
        { "总市值", [] (auto&) {}, "2.50万亿", amount },
        { "流通市值", [] (auto&) {}, "150.00亿", amount },
        { "盘后手", [] (auto& q) { q.afterHoursVolume = 500; }, "5" },
        { "盘后额", [] (auto&) {}, "一" },
        { "上涨家数", [] (auto& q) { q.rising = 31; }, "31" },
        { "别的", [] (auto&) {}, "" },
    };
    for (const auto& [label, change, text, colour] : cases)
    {
        auto quote = makeQuote();
        change (quote);
        const auto figure = getStockFigure (juce::String::fromUTF8 (label), quote, {}, true);
        EXPECT_EQ (figure.text, juce::String::fromUTF8 (text)) << label;
        EXPECT_EQ (figure.colour, figure.text == "一"_s ? flat : colour) << label;
    }

    // Before the first trade of a day only yesterday's close is known.
    EXPECT_EQ (getStockFigure ("昨收"_s, makeQuote(), {}, false).text, "10.00");
    EXPECT_EQ (getStockFigure ("最新"_s, makeQuote(), {}, false).text, "一"_s);
}

TEST (Figures, TheOrderBookCountsHandsAndFallsFromTheFifthOfferToTheFifthBid)
{
    const v1::FiveOrder orders { .bid = { 15, 14, 13, 12, 11 }, .ask = { 16, 17, 18, 19, 20 }, .bidVolume = { 900, 800, 700, 600, 500 },
                                 .askVolume = { 100, 200, 300, 400, 500 }, .orderRatio = 40, .orderDifference = 2000 };
    juce::StringArray rows;
    for (const auto& [name, price, lots] : getOrderLevels (orders, {}))
        rows.add (name + juce::String (price, 0) + ":" + juce::String (lots));
    EXPECT_EQ (rows.joinIntoString (" "), "卖五20:5 卖四19:4 卖三18:3 卖二17:2 卖一16:1 买一15:9 买二14:8 买三13:7 买四12:6 买五11:5"_s);
    EXPECT_EQ (getOrderBalance (orders, {}), std::pair (juce::String ("+40.00%"), juce::String ("+20")));
}

TEST (Figures, CompanyFigures)
{
    v1::Financial record;
    record.totalShares = 1.5e9;
    record.basicEps = 0;
    record.roe = 12.5;
    record.profitGrowth = -20000;
    record.debtRatio = 45.6;
    record.currentAssets = 25000;

    std::map<juce::String, juce::String> values, missing;
    for (const auto& [label, value] : getFinancialFigures (record))
        values[label] = value;
    for (const auto& [label, value] : getFinancialFigures ({}))
        missing[label] = value;

    EXPECT_EQ (values["总股本"_s], "15.00亿"_s);
    EXPECT_EQ (values["每股收益"_s], "0.00");
    EXPECT_EQ (values["净资产收益率"_s], "12.50%");
    EXPECT_EQ (values["净利润同比"_s], "-20000.00");
    EXPECT_EQ (values["资产负债率"_s], "45.60%");
    EXPECT_EQ (values["流动资产"_s], "2.50万"_s);
    EXPECT_EQ (values["总负债"_s], "一"_s);
    EXPECT_EQ (missing["净资产收益率"_s], "一"_s);
    EXPECT_EQ (missing["资产负债率"_s], "一%"_s);

    record.roe = record.debtRatio = 0;
    for (const auto& [label, value] : getFinancialFigures (record))
        values[label] = value;
    EXPECT_EQ (values["净资产收益率"_s], "0.00");
    EXPECT_EQ (values["资产负债率"_s], "0.00%");
}
