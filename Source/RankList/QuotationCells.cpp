// What the cells of the quotation lists show: a value, its number form and its colour, by the column's key.
#include <cmath>

#include "QZ_Common/Text.h"
#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Columns.h"

namespace
{
const auto noValue = "一"_s;

enum class Form
{
    tradedPrice,                                         // in the security's decimals; nothing unless above 0
    price, percent, hands, amount, count
};
enum class Tone
{
    text, special, rise, fall,
    sign,                                                // by the value
    price,                                               // by the last price against yesterday's
    comparison                                           // by the value against yesterday's price
};

struct QuoteCell
{
    ConstantText key;
    Form form;
    Tone tone;
    double (*value) (const v1::Dyna&);
};

// clang-format off
constexpr double lastPrice (const v1::Dyna& q) { return q.last; }
constexpr double open (const v1::Dyna& q) { return q.open; }
constexpr double high (const v1::Dyna& q) { return q.high; }
constexpr double low (const v1::Dyna& q) { return q.low; }
constexpr double changePercent (const v1::Dyna& q) { return q.changePercent; }
constexpr double oneMinute (const v1::Dyna& q) { return q.change1Minute * 100; }
constexpr double fiveMinutes (const v1::Dyna& q) { return q.change5Minutes * 100; }
constexpr double speed (const v1::Dyna& q) { return q.speed * 100; }
constexpr double volume (const v1::Dyna& q) { return (double) (q.volume / 100); }
constexpr double amount (const v1::Dyna& q) { return q.amount; }
constexpr double volumeRatio (const v1::Dyna& q) { return q.volumeRatio; }
constexpr double amplitude (const v1::Dyna& q) { return q.amplitude; }

constexpr QuoteCell quoteCells[] =
{
    { "ZuiXin", Form::tradedPrice, Tone::price, lastPrice },
    { "XianJia", Form::tradedPrice, Tone::price, lastPrice },
    { "ZuoShou", Form::tradedPrice, Tone::text, [] (const v1::Dyna& q) { return q.previousClose; } },
    { "KaiPanJai", Form::tradedPrice, Tone::comparison, open },
    { "JinKai", Form::tradedPrice, Tone::comparison, open },
    { "ZuiGaoJia", Form::tradedPrice, Tone::comparison, high },
    { "ZuiGao", Form::tradedPrice, Tone::comparison, high },
    { "ZuiDiJia", Form::tradedPrice, Tone::comparison, low },
    { "ZuiDi", Form::tradedPrice, Tone::comparison, low },
    { "JunJia", Form::tradedPrice, Tone::text, [] (const v1::Dyna& q) { return q.averagePrice; } },
    { "ZhangDie", Form::price, Tone::sign, [] (const v1::Dyna& q) { return q.change; } },
    { "ZhangFu", Form::percent, Tone::sign, changePercent },
    { "ZhangFu%", Form::percent, Tone::sign, changePercent },
    { "DieFu%", Form::percent, Tone::sign, changePercent },
    { "QiangDu", Form::percent, Tone::sign, changePercent },
    { "ZhangFu_1_min%", Form::percent, Tone::sign, oneMinute },
    { "DieFu_1_min%", Form::percent, Tone::sign, oneMinute },
    { "ZhangFu_5_min%", Form::percent, Tone::sign, fiveMinutes },
    { "DieFu_5_min%", Form::percent, Tone::sign, fiveMinutes },
    { "ZhangSu%", Form::percent, Tone::sign, fiveMinutes },
    { "ZhangFu_3", Form::price, Tone::sign, [] (const v1::Dyna& q) { return q.change3Days * 100; } },
    { "ZhangFu_5", Form::price, Tone::sign, [] (const v1::Dyna& q) { return q.change5Days * 100; } },
    { "ZhangSu", Form::percent, Tone::sign, speed },
    { "SuDu%", Form::percent, Tone::sign, speed },
    { "DieSu", Form::percent, Tone::sign, speed },
    { "DieSu%", Form::percent, Tone::sign, speed },
    { RiseSpeedOneMinuteKey, Form::percent, Tone::sign, speed },
    { RiseSpeedFiveMinutesKey, Form::percent, Tone::sign, speed },
    { FallSpeedOneMinuteKey, Form::percent, Tone::sign, speed },
    { FallSpeedFiveMinutesKey, Form::percent, Tone::sign, speed },
    { "ChengJiaoLiang", Form::hands, Tone::text, volume },
    { "ZongShou", Form::hands, Tone::text, volume },
    { "XianShou", Form::hands, Tone::text, [] (const v1::Dyna& q) { return (double) (q.lastVolume / 100); } },
    { "ZongE", Form::amount, Tone::special, amount },
    { "JinE", Form::amount, Tone::special, amount },
    { "ZongJinE", Form::amount, Tone::special, amount },
    { "ChengJiaoE", Form::amount, Tone::text, amount },
    { "LiangBi", Form::price, Tone::text, volumeRatio },
    { "LiangBi%", Form::price, Tone::text, volumeRatio },
    { "LiDu", Form::price, Tone::text, volumeRatio },
    { "ZhenFu", Form::price, Tone::text, amplitude },
    { "ZhenFu%", Form::price, Tone::text, amplitude },
    { "ZhangTing", Form::price, Tone::rise, [] (const v1::Dyna& q) { return q.limitUp; } },
    { "DieTing", Form::price, Tone::fall, [] (const v1::Dyna& q) { return q.limitDown; } },
    { "WaiPan", Form::amount, Tone::text, [] (const v1::Dyna& q) { return q.outer; } },
    { "NeiPan", Form::amount, Tone::text, [] (const v1::Dyna& q) { return q.inner; } },
    { "ShiYingLv", Form::price, Tone::text, [] (const v1::Dyna& q) { return q.pe; } },
    { "ShiJingLv", Form::price, Tone::text, [] (const v1::Dyna& q) { return q.pb; } },
    { "ZongShiZhi", Form::amount, Tone::text, [] (const v1::Dyna& q) { return q.totalValue; } },
    { "LiuTongShiZhi", Form::amount, Tone::text, [] (const v1::Dyna& q) { return q.circulatingValue; } },
    { "ZhangJiaShu", Form::count, Tone::text, [] (const v1::Dyna& q) { return (double) q.rising; } },
    { "DieJiaShu", Form::count, Tone::text, [] (const v1::Dyna& q) { return (double) q.falling; } },
    { "WeiBi", Form::percent, Tone::price, [] (const v1::Dyna& q) { return q.orderRatio; } },
    { "HuanShouLv", Form::percent, Tone::text, [] (const v1::Dyna& q) { return q.turnover; } },
};

struct FinancialCell
{
    ConstantText key;
    Form form;
    double (*value) (const v1::Financial&);
};

constexpr FinancialCell financialCells[] =
{
    { "MeiGuShouYi", Form::price, [] (const v1::Financial& f) { return f.basicEps; } },
    { "ZhuYingShouRu", Form::amount, [] (const v1::Financial& f) { return f.MainIncome(); } },
    { "JingZiChanShouYiLv", Form::percent, [] (const v1::Financial& f) { return f.roe; } },
    { "XiaoShouMaoLiLv", Form::percent, [] (const v1::Financial& f) { return f.grossMargin; } },
    { "JingLiRunLv", Form::percent, [] (const v1::Financial& f) { return f.jlr(); } },
    { "YingYeShouRuZengZhangLv", Form::percent, [] (const v1::Financial& f) { return f.incomeGrowth; } },
    { "YingYeLiRunZengZhangLv", Form::percent, [] (const v1::Financial& f) { return f.profitGrowth; } },
    { "YingYeLiRunLv", Form::percent, [] (const v1::Financial& f) { return f.operatingMargin; } },
};

struct FlowCell
{
    ConstantText key;
    int64_t v1::FundFlow::* value;
};

constexpr FlowCell flowCells[] =
{
    { "ZiJinJingE", &v1::FundFlow::mainNet }, { "ZiJinJingLiuRu", &v1::FundFlow::mainNet },
    { "ZhuLiJingE_3_Day", &v1::FundFlow::mainNet3Days }, { "ZhuLiJingE_5_Day", &v1::FundFlow::mainNet5Days },
    { "ZhuLiJingE_10_Day", &v1::FundFlow::mainNet10Days },
};

struct OrderSize                                         // the other keys of money flows begin with it
{
    const char* prefix;
    v1::FlowBySize v1::FundFlow::* flow;
    bool ratioFollowsPrice;
};

constexpr OrderSize orderSizes[] =
{
    { "ChaoDaDan", &v1::FundFlow::superLarge, true }, { "DaDan", &v1::FundFlow::large, true },
    { "ZhongDan", &v1::FundFlow::medium, false }, { "XiaoDan", &v1::FundFlow::small, false },
};

struct TypeTag { const char* part; juce::uint32 colour; };

constexpr TypeTag typeTags[] =
{
    { "研报", 0xff77a7ff }, { "基础", 0xffff5d64 }, { "白马", 0xffff9900 }, { "预期", 0xffff2bad }, { "优选", 0xfff4ca1d }, { "", 0xffffc0cb },
};
// clang-format on

template <typename Cell, size_t size> const Cell* findCell (const Cell (&cells)[size], const juce::String& key)
{
    static const auto byKey = [&cells]
    {
        std::unordered_map<juce::String, const Cell*> result;
        for (const auto& cell : cells)
            result.emplace (cell.key, &cell);
        return result;
    }();
    const auto found = byKey.find (key);
    return found != byKey.end() ? found->second : nullptr;
}

juce::String format (Form form, double value, int decimals)
{
    switch (form)
    {
        case Form::tradedPrice: return value > 0 ? formatFixed (value, decimals) : noValue;
        case Form::price: return formatFixed (value, decimals);
        case Form::percent: return formatFixed (value, 2);
        case Form::hands: return value <= 10000 ? formatFixed (value, 0) : formatAmount (value);
        case Form::amount: return formatAmount (value);
        case Form::count: return formatFixed (value, 0);
    }
    return {};
}
}

juce::Colour CQuotationViewBase::signColour (double value) const
{
    return value > 0 ? colours.rise : value < 0 ? colours.fall : colours.flat;
}

juce::Colour CQuotationViewBase::priceColour (const v1::Dyna& quote) const { return signColour (quote.last - quote.previousClose); }

std::shared_ptr<CCellBase> CQuotationViewBase::createCell (const std::string& code, const juce::String& columnKey, int row)
{
    if (code.empty() || columnKey.isEmpty())
        return nullptr;

    auto cell = std::make_shared<CCellBase>();
    cell->text = noValue;
    cell->textColour = colours.text;
    switch (columnCategoryOfKey (columnKey))
    {
        case basicColumn: fillBasicCell (*cell, code, columnKey, row); break;
        case quoteColumn: fillQuoteCell (*cell, code, columnKey); break;
        case financialColumn: fillFinancialCell (*cell, code, columnKey); break;
        case fundFlowColumn: fillFundFlowCell (*cell, code, columnKey); break;
        case researchColumn:
        case marginColumn:
            if (auto extra = createExtraCell (code, columnKey))
                return extra;
            break;
        default: break;
    }
    return cell;
}

std::shared_ptr<CCellBase> CQuotationViewBase::createMaskedCell (const std::string& code, const juce::String& columnKey, int row) const
{
    const auto* quote = model->findQuote (code);
    if (quote == nullptr)
        return nullptr;
    auto cell = std::make_shared<CCellBase>();
    cell->text = columnKey == "XuHao" ? juce::String (row + 1) : juce::String ("****");
    cell->textColour = colours.text;
    if (columnKey == "ZhangFu%" || columnKey == "DieFu%")
    {
        cell->text = formatFixed (quote->dyna.changePercent, 2);
        cell->textColour = signColour (quote->dyna.changePercent);
    }
    return cell;
}

void CQuotationViewBase::fillBasicCell (CCellBase& cell, const std::string& code, const juce::String& columnKey, int row) const
{
    if (columnKey == "XuHao")
    {
        cell.text = juce::String (row + 1);
        return;
    }

    const auto fullCode = juce::String::fromUTF8 (code.c_str());
    cell.text = columnKey == "DaiMa" ? fullCode.substring (2) : juce::String::fromUTF8 (model->getSecurity (code).name.c_str());
    const auto& isMyStock = getWatchLists().isMyStock;
    cell.textColour = ! isMyStockView() && isMyStock && isMyStock (fullCode) ? colours.myStock : colours.code;
    if (codeColourHook)
        codeColourHook (fullCode, cell.textColour);
}

void CQuotationViewBase::fillQuoteCell (CCellBase& cell, const std::string& code, const juce::String& columnKey) const
{
    const auto* record = model->findQuote (code);
    if (record == nullptr)
        return;
    const auto& quote = record->dyna;

    if (columnKey == "LingZhangGu")
    {
        cell.text = quote.leadingStock.empty() ? juce::String() : juce::String::fromUTF8 (model->getSecurity (quote.leadingStock).name.c_str());
        return;
    }
    const auto* rule = findCell (quoteCells, columnKey);
    if (rule == nullptr)
        return;

    const double value = rule->value (quote);
    cell.text = format (rule->form, value, model->getSecurity (code).getDecimal());
    if (cell.text == noValue)
        return;
    switch (rule->tone)
    {
        case Tone::text: break;
        case Tone::special: cell.textColour = colours.special; break;
        case Tone::rise: cell.textColour = colours.rise; break;
        case Tone::fall: cell.textColour = colours.fall; break;
        case Tone::sign: cell.textColour = signColour (value); break;
        case Tone::price: cell.textColour = priceColour (quote); break;
        case Tone::comparison: cell.textColour = signColour (value - quote.previousClose); break;
    }
}

void CQuotationViewBase::fillFinancialCell (CCellBase& cell, const std::string& code, const juce::String& columnKey) const
{
    const auto record = model->getFinancial (code);
    const auto* rule = findCell (financialCells, columnKey);
    if (record == nullptr || rule == nullptr)
        return;
    if (const double value = rule->value (*record); ! std::isnan (value))
        cell.text = format (rule->form, value, model->getSecurity (code).getDecimal());
}

void CQuotationViewBase::fillFundFlowCell (CCellBase& cell, const std::string& code, const juce::String& columnKey) const
{
    const auto* record = model->findQuote (code);
    if (record == nullptr)
        return;

    if (const auto* rule = findCell (flowCells, columnKey))
    {
        const auto value = static_cast<double> (record->flow.*rule->value);
        cell.text = formatAmount (value);
        cell.textColour = signColour (value);
        return;
    }

    const auto size = std::ranges::find_if (orderSizes, [&] (const OrderSize& candidate) { return columnKey.startsWith (candidate.prefix); });
    if (size == std::end (orderSizes))
        return;
    const auto& flow = record->flow.*size->flow;
    const auto what = columnKey.substring (static_cast<int> (std::strlen (size->prefix)));
    const auto net = static_cast<double> (flow.net()), total = static_cast<double> (flow.total());
    if (what == "LiuRu")
    {
        cell.text = formatAmount (static_cast<double> (flow.in));
        cell.textColour = colours.rise;
    }
    else if (what == "LiuChu")
    {
        cell.text = formatAmount (static_cast<double> (flow.out));
        cell.textColour = colours.fall;
    }
    else if (what == "JingE")
    {
        cell.text = formatAmount (net);
        cell.textColour = signColour (net);
    }
    else if (what == "JingEZhanBi%" && total != 0)
    {
        cell.text = formatFixed (net / total * 100, 2);
        cell.textColour = size->ratioFollowsPrice ? priceColour (record->dyna) : signColour (net);
    }
    else if (what == "ZongE")
        cell.text = formatAmount (total);
    else if (what == "ZongEZhanBi%" && record->dyna.amount > 0)
        cell.text = formatFixed (total / record->dyna.amount * 100, 2);
}

// Columns that the page fills itself. Null: it has nothing for this one.
std::shared_ptr<CCellBase> CQuotationViewBase::createExtraCell (const std::string& code, const juce::String& columnKey) const
{
    quote_data::stUserDefineItem item;
    if (! model->valueProvider || ! model->valueProvider (code, columnKey.toStdString(), item) || item.texts.empty())
        return nullptr;

    const auto& first = item.texts.front();
    const double value = first.getDoubleValue();
    auto cell = std::make_shared<CCellBase>();
    cell->textColour = colours.text;

    if (columnKey == "LeiXing")
    {
        auto tags = std::make_shared<CCellMultiText>();
        for (const auto& text : item.texts)
        {
            const auto tag = std::ranges::find_if (typeTags, [&] (const TypeTag& candidate) { return text.contains (juce::String::fromUTF8 (candidate.part)); });
            CCellBase part;
            part.text = text;
            part.textColour = juce::Colours::white;
            part.decoration = 2;
            part.tagColour = juce::Colour (tag->colour);
            tags->cells.push_back (part);
        }
        return tags;
    }

    if (columnKey == "YanBaoBiaoTi" || columnKey == "YanBaoRiQi" || columnKey == "TouZiPingJi")
        cell->text = first;
    else if (columnCategoryOfKey (columnKey) == researchColumn)
    {
        if (item.tag == 1)
            cell->decoration = value > 0 ? 3 : 0;
        else
        {
            cell->text = formatAmount (value, columnKey == "YuQiMeiGuShouYi" ? 4 : 2, true);
            cell->textColour = colours.special;
        }
    }
    else if (columnKey.endsWith ("Ratio"))
    {
        cell->text = formatFixed (value, 2);
        cell->textColour = signColour (value);
    }
    else
    {
        cell->text = formatAmount (value);
        if (columnKey.startsWith ("Net"))
            cell->textColour = signColour (value);
    }
    return cell;
}
