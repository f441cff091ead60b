#include "RankList/CellValues.h"

#include <cmath>

#include "QZ_Common/Text.h"
#include "constants/Columns.h"

namespace
{
enum class Form
{
    tradedPrice,                                         // in the security's decimals; nothing unless above 0
    price, percent, lots, amount, count,
    preciseAmount                                        // an amount with decimals below 万, too
};
enum class Colouring
{
    text, special, rise, fall,
    sign,                                                // by the value
    price,                                               // by the last price against yesterday's
    comparison                                           // by the value against yesterday's price
};

// Columns that show the same value in the same way share a row of these tables.
struct QuoteCell
{
    ConstantText keys[4];
    Form form;
    Colouring colouring;
    double (*value) (const v1::Dyna&);
};

constexpr double speed (const v1::Dyna& q) { return q.speed * 100; }
constexpr double amount (const v1::Dyna& q) { return q.amount; }

constexpr QuoteCell quoteCells[] =
{
    { { "ZuiXin", "XianJia" }, Form::tradedPrice, Colouring::price, [] (const v1::Dyna& q) { return q.last; } },
    { { "ZuoShou" }, Form::tradedPrice, Colouring::text, [] (const v1::Dyna& q) { return q.previousClose; } },
    { { "KaiPanJai", "JinKai" }, Form::tradedPrice, Colouring::comparison, [] (const v1::Dyna& q) { return q.open; } },
    { { "ZuiGaoJia", "ZuiGao" }, Form::tradedPrice, Colouring::comparison, [] (const v1::Dyna& q) { return q.high; } },
    { { "ZuiDiJia", "ZuiDi" }, Form::tradedPrice, Colouring::comparison, [] (const v1::Dyna& q) { return q.low; } },
    { { "JunJia" }, Form::tradedPrice, Colouring::text, [] (const v1::Dyna& q) { return q.averagePrice; } },
    { { "ZhangDie" }, Form::price, Colouring::sign, [] (const v1::Dyna& q) { return q.change; } },
    { { "ZhangFu", "ZhangFu%", "DieFu%", "QiangDu" }, Form::percent, Colouring::sign, [] (const v1::Dyna& q) { return q.changePercent; } },
    { { "ZhangFu_1_min%", "DieFu_1_min%" }, Form::percent, Colouring::sign, [] (const v1::Dyna& q) { return q.change1Minute * 100; } },
    { { "ZhangFu_5_min%", "DieFu_5_min%", "ZhangSu%" }, Form::percent, Colouring::sign,
      [] (const v1::Dyna& q) { return q.change5Minutes * 100; } },
    { { "ZhangFu_3" }, Form::price, Colouring::sign, [] (const v1::Dyna& q) { return q.change3Days * 100; } },
    { { "ZhangFu_5" }, Form::price, Colouring::sign, [] (const v1::Dyna& q) { return q.change5Days * 100; } },
    { { "ZhangSu", "SuDu%", "DieSu", "DieSu%" }, Form::percent, Colouring::sign, speed },
    { { RiseSpeedOneMinuteKey, RiseSpeedFiveMinutesKey, FallSpeedOneMinuteKey, FallSpeedFiveMinutesKey }, Form::percent, Colouring::sign, speed },
    { { "ChengJiaoLiang", "ZongShou" }, Form::lots, Colouring::text, [] (const v1::Dyna& q) { return (double) (q.volume / 100); } },
    { { "XianShou" }, Form::lots, Colouring::text,
      [] (const v1::Dyna& q) { return q.lastVolume >= 0 ? (double) (q.lastVolume / 100) : std::nan (""); } },
    { { "ZongE", "JinE", "ZongJinE" }, Form::amount, Colouring::special, amount },
    { { "ChengJiaoE" }, Form::amount, Colouring::text, amount },
    { { "LiangBi", "LiangBi%", "LiDu" }, Form::price, Colouring::text, [] (const v1::Dyna& q) { return q.volumeRatio; } },
    { { "ZhenFu", "ZhenFu%" }, Form::price, Colouring::text, [] (const v1::Dyna& q) { return q.amplitude; } },
    { { "ZhangTing" }, Form::tradedPrice, Colouring::rise, [] (const v1::Dyna& q) { return q.limitUp; } },
    { { "DieTing" }, Form::tradedPrice, Colouring::fall, [] (const v1::Dyna& q) { return q.limitDown; } },
    { { "WaiPan" }, Form::lots, Colouring::text, [] (const v1::Dyna& q) { return std::floor (q.outer / 100); } },
    { { "NeiPan" }, Form::lots, Colouring::text, [] (const v1::Dyna& q) { return std::floor (q.inner / 100); } },
    { { "ShiYingLv" }, Form::price, Colouring::text, [] (const v1::Dyna& q) { return q.pe; } },
    { { "ShiJingLv" }, Form::price, Colouring::text, [] (const v1::Dyna& q) { return q.pb; } },
    { { "ZongShiZhi" }, Form::amount, Colouring::text, [] (const v1::Dyna& q) { return q.totalValue; } },
    { { "LiuTongShiZhi" }, Form::amount, Colouring::text, [] (const v1::Dyna& q) { return q.circulatingValue; } },
    { { "ZhangJiaShu" }, Form::count, Colouring::text, [] (const v1::Dyna& q) { return (double) q.rising; } },
    { { "DieJiaShu" }, Form::count, Colouring::text, [] (const v1::Dyna& q) { return (double) q.falling; } },
    { { "WeiBi" }, Form::percent, Colouring::price, [] (const v1::Dyna& q) { return q.orderRatio; } },
    { { "HuanShouLv" }, Form::percent, Colouring::text, [] (const v1::Dyna& q) { return q.turnover; } },
};

struct FinancialCell
{
    ConstantText keys[1];
    Form form;
    double (*value) (const v1::Financial&);
};

constexpr FinancialCell financialCells[] =
{
    { { "MeiGuShouYi" }, Form::price, [] (const v1::Financial& f) { return f.basicEps; } },
    { { "ZhuYingShouRu" }, Form::amount, [] (const v1::Financial& f) { return f.MainIncome(); } },
    { { "JingZiChanShouYiLv" }, Form::percent, [] (const v1::Financial& f) { return f.roe; } },
    { { "XiaoShouMaoLiLv" }, Form::percent, [] (const v1::Financial& f) { return f.grossMargin; } },
    { { "JingLiRunLv" }, Form::percent, [] (const v1::Financial& f) { return f.jlr(); } },
    { { "YingYeShouRuZengZhangLv" }, Form::percent, [] (const v1::Financial& f) { return f.incomeGrowth; } },
    { { "YingYeLiRunZengZhangLv" }, Form::percent, [] (const v1::Financial& f) { return f.profitGrowth; } },
    { { "YingYeLiRunLv" }, Form::percent, [] (const v1::Financial& f) { return f.operatingMargin; } },
};

struct FlowCell
{
    ConstantText keys[2];
    int64_t v1::FundFlow::* value;
};

constexpr FlowCell flowCells[] =
{
    { { "ZiJinJingE", "ZiJinJingLiuRu" }, &v1::FundFlow::mainForceNet }, { { "ZhuLiJingE_3_Day" }, &v1::FundFlow::mainForceNet3Days },
    { { "ZhuLiJingE_5_Day" }, &v1::FundFlow::mainForceNet5Days }, { { "ZhuLiJingE_10_Day" }, &v1::FundFlow::mainForceNet10Days },
};

struct OrderSize                                         // the other keys of money flows begin with its prefix
{
    const char* prefix;
    v1::FlowBySize v1::FundFlow::* flow;
    bool isNetPercentColouredLikePrice;
    const v1::FlowBySize& selectAmounts (const v1::FundFlow& allSizes) const { return allSizes.*flow; }
};

constexpr OrderSize orderSizes[] =
{
    { "ChaoDaDan", &v1::FundFlow::superLarge, true }, { "DaDan", &v1::FundFlow::large, true },
    { "ZhongDan", &v1::FundFlow::medium, false }, { "XiaoDan", &v1::FundFlow::small, false },
};

constexpr auto boughtColumn = "LiuRu", soldColumn = "LiuChu", netColumn = "JingE", netPercentColumn = "JingEZhanBi%",
               totalColumn = "ZongE", percentOfTradingColumn = "ZongEZhanBi%";

struct ProvidedCell                                      // numbers that no quote has: the page around the list gives them
{
    ConstantText keys[9];
    Form form;
    Colouring colouring;
    int decimals = 2;
};

constexpr ProvidedCell columnsOfProvidedNumbers[] =
{
    { { "JieduanZiJiLiJingE", "NetMarginTradingSellAmt", "NetMarginTradingSellAmt5", "NetMarginTradingSellAmt10", "NetMarginTradingSellAmt20",
        "NetMarginTradingSellAmt30", "NetShortSellingSellVol", "net_buy_vol" }, Form::amount, Colouring::sign },
    { { "XiWeiZiJin", "GaoGuanZijin", "ZhuLiZiJin", "HoldingAll", "ZhanLiuTongBi%", "ZengJianGuShu", "YuQiYingShou", "YuQiJingLi", "YuQiShiYingLv" },
      Form::preciseAmount, Colouring::special },
    { { "YuQiMeiGuShouYi" }, Form::preciseAmount, Colouring::special, 4 },
    { { "MarginTradingBalance", "MarginTradingSellAmt", "MarginTradingPayAmt", "ShortSellingAmtBalance", "ShortSellingSellVol",
        "ShortSellingPaymentVol", "ccass_holding" }, Form::amount, Colouring::text },
    { { "MarginTradingSellAmtRatio", "ShortSellingSellVolRatio" }, Form::percent, Colouring::sign },
    { { "holding_ratio", "holding_ratio2" }, Form::percent, Colouring::text },
    { { "lidu1", "lidu5", "lidu10", "lidu20", "lidu30" }, Form::preciseAmount, Colouring::sign },
};

// Finds a column in one of the tables above. Null: the table hasn't got this column.
template <typename Column, size_t size> const Column* findColumn (const Column (&table)[size], const juce::String& key)
{
    const std::string_view wantedKey (key.toRawUTF8());
    if (wantedKey.empty())
        return nullptr;
    for (const auto& column : table)
        for (const auto columnKey : column.keys)
            if (columnKey == wantedKey)
                return &column;
    return nullptr;
}

// Writes a number in the form of its column. Empty: there is nothing to show.
juce::String format (Form form, double value, int decimals)
{
    constexpr bool keepDecimals = true;
    switch (form)
    {
        case Form::tradedPrice: return value > 0 ? formatFixed (value, decimals) : juce::String();
        case Form::price: return formatFixed (value, decimals);
        case Form::percent: return formatFixed (value, 2);
        case Form::lots: return value > 10000 ? formatAmount (value) : formatFixed (value, 0);
        case Form::amount: return formatAmount (value);
        case Form::count: return formatFixed (value, 0);
        case Form::preciseAmount: return formatAmount (value, decimals, keepDecimals);
    }
    return {};
}

CellTone priceTone (const v1::Dyna& quote) { return toneOf (quote.last - quote.previousClose); }

// The colour of a number in a list. Some columns have one colour for all numbers, others show by the colour what has risen or fallen.
CellTone getTone (Colouring colouring, double value, const juce::String& text, const v1::Dyna& quote)
{
    switch (colouring)
    {
        case Colouring::text: return CellTone::text;
        case Colouring::special: return CellTone::special;
        case Colouring::rise: return CellTone::rise;
        case Colouring::fall: return CellTone::fall;
        case Colouring::sign: return toneOf (text.getDoubleValue());             // "0.00" has neither risen nor fallen
        case Colouring::price: return priceTone (quote);
        case Colouring::comparison: return toneOf (value - quote.previousClose);
    }
    return CellTone::text;
}

// Lists show how much money was traded today by orders of one size, such as large ones. Finds the value for one of the
// columns about it. The result is empty if the value isn't known, or if there is no such column.
std::optional<CellValue> getValueOfOrderSize (const OrderSize& size, const juce::String& column, const quote_data::stFullQuote& quote)
{
    const auto& amounts = size.selectAmounts (quote.flow);
    const auto bought = static_cast<double> (amounts.in), sold = static_cast<double> (amounts.out);
    const auto net = static_cast<double> (amounts.net()), total = static_cast<double> (amounts.total());
    if (column == boughtColumn)
        return CellValue { formatAmount (bought), CellTone::rise };
    if (column == soldColumn)
        return CellValue { formatAmount (sold), CellTone::fall };
    if (column == netColumn)
        return CellValue { formatAmount (net), toneOf (net) };

    // Percentages aren't known until something was traded.
    if (column == netPercentColumn && total != 0)
    {
        const auto netPercent = formatFixed (net / total * 100, 2);
        return CellValue { netPercent, size.isNetPercentColouredLikePrice ? priceTone (quote.dyna) : toneOf (net) };
    }
    if (column == totalColumn)
        return CellValue { formatAmount (total) };

    // quote.dyna.amount is the money of all trades today, by orders of any size.
    if (column == percentOfTradingColumn && quote.dyna.amount > 0)
        return CellValue { formatFixed (total / quote.dyna.amount * 100, 2) };
    return std::nullopt;
}
}

CellTone toneOf (double value) { return value > 0 ? CellTone::rise : value < 0 ? CellTone::fall : CellTone::flat; }

std::optional<CellValue> getQuoteValue (const juce::String& columnKey, const v1::Dyna& quote, int decimals)
{
    const auto* column = findColumn (quoteCells, columnKey);
    if (column == nullptr)
        return std::nullopt;
    const double value = column->value (quote);
    if (std::isnan (value))
        return std::nullopt;
    const auto text = format (column->form, value, decimals);
    if (text.isEmpty())
        return std::nullopt;
    return CellValue { text, getTone (column->colouring, value, text, quote) };
}

double getFinancialNumber (const juce::String& columnKey, const v1::Financial& record)
{
    const auto* column = findColumn (financialCells, columnKey);
    return column != nullptr ? column->value (record) : std::nan ("");
}

std::optional<CellValue> getFinancialValue (const juce::String& columnKey, const v1::Financial& record, int decimals)
{
    const auto* column = findColumn (financialCells, columnKey);
    const double value = getFinancialNumber (columnKey, record);
    if (column == nullptr || std::isnan (value))
        return std::nullopt;
    return CellValue { format (column->form, value, decimals) };
}

// Money flows tell for how much money a share was bought and sold by large orders, or by orders of another size. Finds
// the value of a list's column about them. The result is empty if the column or its value isn't known.
std::optional<CellValue> getFundFlowValue (const juce::String& columnKey, const quote_data::stFullQuote& quote)
{
    // Some columns show the net amount (bought less sold) of all large orders together, today or over some days.
    if (const auto* column = findColumn (flowCells, columnKey))
    {
        const auto netAmount = static_cast<double> (quote.flow.*column->value);
        return CellValue { formatAmount (netAmount), toneOf (netAmount) };
    }

    // The others are about orders of one size, with which their keys begin: "DaDan" (large) in "DaDanLiuRu".
    for (const auto& size : orderSizes)
        if (columnKey.startsWith (size.prefix))
            return getValueOfOrderSize (size, columnKey.replaceFirstOccurrenceOf (size.prefix, {}), quote);
    return std::nullopt;
}

// Some columns of a list show what the exchange's quotes don't have, such as forecasts. The page around the list gives
// these values as texts. Numbers get the form and colour of their column, other texts stay as they are.
CellValue getProvidedValue (const juce::String& columnKey, const juce::String& text)
{
    const auto* numberColumn = findColumn (columnsOfProvidedNumbers, columnKey);
    if (numberColumn == nullptr)
        return { text };
    const double value = text.getDoubleValue();
    const auto formattedText = format (numberColumn->form, value, numberColumn->decimals);

    // getTone wants a quote, but the colours of these columns don't depend on it.
    const v1::Dyna noQuote {};
    return { formattedText, getTone (numberColumn->colouring, value, formattedText, noQuote) };
}
