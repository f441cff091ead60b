// What the web pages say of one company, and of groups of shares that belong together.
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "market/Averages.h"
#include "market/NumberText.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::averageClose, market::Exchange, market::fixedText;

json::Value stockCard (const Exchange& exchange, const std::string& code)
{
    const auto quote = exchange.moment (code).quote;
    return json::Object { { "code", code }, { "name", quote.name }, { "last", quote.last }, { "change", quote.changePercent } };
}
}

json::Value makeCompany (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    json::Array blocks, years, dividends, members;
    for (const auto* block : exchange.blocksOf (info->code))
        blocks.add (json::Object { { "code", block->code }, { "name", block->name }, { "kind", block->kind } });
    for (const auto& report : exchange.annualReports (info->code, 5))
        years.add (json::Object { { "year", report.year }, { "income", report.income }, { "profit", report.profit }, { "equity", report.equity } });
    for (const auto& payment : exchange.dividends (info->code, 8))
        dividends.add (json::Object { { "date", market::dateText (payment.day) }, { "cash", payment.cash }, { "bonus", payment.bonusTenths } });
    if (const auto* block = exchange.findBlock (info->code); block != nullptr)
        for (size_t i = 0; i < std::min<size_t> (block->members.size(), 20); ++i)
            members.add (stockCard (exchange, block->members[i]));

    json::Object company { { "code", info->code }, { "name", info->name }, { "index", info->isIndex() }, { "board", info->isSciTechInno() ? "科创板" : info->code.starts_with ("SZ3") ? "创业板" : info->type == 10 ? "B股" : "主板" },
                           { "blocks", blocks }, { "years", years }, { "dividends", dividends }, { "members", members } };
    const auto quote = exchange.moment (info->code).quote;
    company.add ("totalShares", quote.totalShares).add ("circulatingShares", quote.circulatingShares).add ("totalValue", quote.totalValue)
           .add ("rising", quote.rising).add ("falling", quote.falling);
    if (const auto f = exchange.financial (info->code))
    {
        company.add ("figures", json::Object { { "期末", f->supplement() != nullptr ? f->supplement()->period : "" }, { "每股收益", f->basicEps }, { "每股净资产", f->netAssetsPerShare },
            { "每股公积金", f->reservePerShare }, { "每股未分配利润", f->undistributedPerShare }, { "每股现金流", f->cashPerShare }, { "净资产收益率%", f->roe }, { "毛利率%", f->grossMargin },
            { "净利率%", f->netMargin }, { "资产负债率%", f->debtRatio }, { "营业收入同比%", f->incomeGrowth }, { "净利润同比%", f->profitGrowth } });
    }
    return company;
}

// Read from the day bars, so that it can be checked on the chart.
json::Value makeAnalysis (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    const auto bars = info == nullptr ? std::vector<v1::HisQuote>() : exchange.bars (info->code, market::dayPeriod, 60, exchange.now() + market::secondsPerDay, market::Adjustment::forward);
    if (info == nullptr)
        return json::Object();
    json::Object result { { "code", info->code }, { "name", info->name } };
    if (bars.size() < 20)
        return result.add ("short", true);

    const auto quote = exchange.moment (info->code).quote;
    const double close = averageClose (bars, 1), ma5 = averageClose (bars, 5), ma10 = averageClose (bars, 10), ma20 = averageClose (bars, 20);
    double lowest = bars.back().low, highest = bars.back().high;
    for (size_t i = bars.size() - 20; i < bars.size(); ++i)
    {
        lowest = std::min (lowest, bars[i].low);
        highest = std::max (highest, bars[i].high);
    }
    const auto price = [&] (double value) { return fixedText (value, info->decimals); };
    const bool rises = close > ma5 && ma5 > ma10 && ma10 > ma20, falls = close < ma5 && ma5 < ma10 && ma10 < ma20;
    const auto trend = std::string (rises ? "均线多头排列，上升趋势" : falls ? "均线空头排列，下降趋势" : close > ma20 ? "站上20日均线，震荡偏强" : "位于20日均线下方，震荡偏弱")
                       + "。5日均线" + price (ma5) + "，20日均线" + price (ma20) + "。";
    const double support = close > ma20 ? std::max (ma20, lowest) : lowest;
    const auto level = "支撑位" + price (support) + "，压力位" + price (std::max (highest, close)) + "，20日振幅" + fixedText (100 * (highest / lowest - 1), 1) + "%。";
    const double ratio = quote.volumeRatio;
    const std::string notTraded = "当日暂无成交。";      // suspended, or before the opening
    const auto volume = quote.volume == 0 ? notTraded
                      : std::string (ratio > 1.5 ? "明显放量" : ratio > 1 ? "温和放量" : ratio > 0.6 ? "量能平稳" : "缩量") + "，量比" + fixedText (ratio, 2)
                        + "，换手率" + fixedText (quote.turnover, 2) + "%。";

    const auto flows = exchange.moment (info->code).flows;
    const auto figures = exchange.financial (info->code);
    const auto points = [] (double value) { return static_cast<int> (std::clamp (std::round (value), 0.0, 20.0)); };
    const bool hasFlows = flows.mainIn + flows.mainOut > 0;              // B shares have none
    const double mainShare = quote.amount > 0 ? 100 * static_cast<double> (flows.mainNet) / quote.amount : 0;
    struct Part { const char* name; int points; std::string reason; };
    const std::array parts {
        Part { "趋势", rises ? 18 : falls ? 5 : close > ma20 ? 13 : 9, trend },
        Part { "资金", points (10 + mainShare), quote.volume == 0 ? notTraded : ! hasFlows ? "暂无资金流向数据。" : "主力净额占成交额" + fixedText (mainShare, 2) + "%。" },
        Part { "量能", points (8 + 5 * (ratio - 0.5)), volume },
        Part { "业绩", figures == nullptr ? 0 : points (10 + figures->profitGrowth / 5), figures == nullptr ? "暂无财务数据。" : "净利润同比" + fixedText (figures->profitGrowth, 2) + "%，净资产收益率" + fixedText (figures->roe, 2) + "%。" },
        Part { "估值", quote.pe > 0 ? points (20 - quote.pe / 5) : 4, quote.pe > 0 ? "市盈率" + fixedText (quote.pe, 2) + "，市净率" + fixedText (quote.pb, 2) + "。" : "市盈率为负或暂缺。" } };
    json::Array list;
    int score = 0;
    for (const auto& part : parts)
    {
        score += part.points;
        list.add (json::Object { { "name", part.name }, { "points", part.points }, { "reason", part.reason } });
    }
    return result.add ("trend", trend).add ("support", level).add ("volume", volume).add ("score", score).add ("parts", list);
}

// Sector blocks with their strongest members: themes are concepts, hot ones industries.
json::Value makeStrategies (Library& library, const std::string& kind)
{
    const auto& exchange = library.exchange;
    constexpr int changePercent = 199;
    constexpr size_t cards = 12, stocks = 6;

    const auto blocks = exchange.blocksOfType (kind == "hot" ? v1::eBlockType::industry : v1::eBlockType::conceptBlock);
    std::vector<std::string> codes;
    for (const auto* block : blocks)
        codes.push_back (block->code);
    const auto changes = exchange.fieldValues (codes, changePercent);
    std::vector<size_t> order (blocks.size());
    std::iota (order.begin(), order.end(), size_t { 0 });
    std::sort (order.begin(), order.end(), [&] (size_t a, size_t b) { return changes[a] > changes[b]; });

    json::Array list;
    for (size_t i = 0; i < std::min (cards, order.size()); ++i)
    {
        const auto& block = *blocks[order[i]];
        auto members = block.members;
        const auto values = exchange.fieldValues (members, changePercent);
        std::vector<size_t> best (members.size());
        std::iota (best.begin(), best.end(), size_t { 0 });
        std::erase_if (best, [&] (size_t member) { return std::isnan (values[member]); });
        std::sort (best.begin(), best.end(), [&] (size_t a, size_t b) { return values[a] > values[b]; });
        json::Array shares;
        for (size_t place = 0; place < std::min (stocks, best.size()); ++place)
            shares.add (stockCard (exchange, members[best[place]]));
        list.add (json::Object { { "code", block.code }, { "title", block.name }, { "change", changes[order[i]] }, { "count", members.size() }, { "stocks", shares } });
    }
    return json::Object { { "cards", list } };
}
}
