// 专家分析: what there is to know about the security on the chart beside it now, in the order of weight.
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "market/Averages.h"
#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "market/TradeAt.h"
#include "services/Diagnosis.h"
#include "services/PageFigures.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::averageClose, market::Exchange, market::fixedText, market::moneyText;
using Bars = std::span<const v1::HisQuote>;

constexpr size_t week = 5, month = 20, quarter = 60;
constexpr int changePercent = 199;

std::string moved (double change) { return std::abs (change) < 0.005 ? "持平" : (change > 0 ? "上涨" : "下跌") + fixedText (std::abs (change), 2) + "%"; }
double changeSince (Bars bars, size_t days) { return bars.size() > days ? 100 * (bars.back().close / bars[bars.size() - 1 - days].close - 1) : dvex::unknown; }
std::string flow (double net) { return (net > 0 ? "净流入" : "净流出") + moneyText (std::abs (net)); }

// On which side of its average of a month the price is, and for how many days.
std::string trendText (Bars bars, const v1::Dyna& quote, const std::string& today)
{
    if (bars.size() <= month)
        return "上市仅" + std::to_string (bars.size()) + "个交易日，走势尚未形成。";
    const auto isAbove = [&] (size_t end) { return bars[end - 1].close >= averageClose (bars.first (end), month); };
    size_t days = 1;
    while (bars.size() - days > month && isAbove (bars.size() - days) == isAbove (bars.size()))
        ++days;
    const bool above = isAbove (bars.size()), mayBeLonger = bars.size() - days <= month;
    const std::string justNow = "，" + (quote.last > 0 ? today : "") + "刚";
    return "5日" + moved (quote.last > 0 ? 100 * quote.change5Days : changeSince (bars, week)) + "，20日" + moved (changeSince (bars, month)) + "。" + (above ? "在20日均线上方" : "在20日均线下方")
           + (mayBeLonger ? "已超过" + std::to_string (days) + "天。" : days == 1 ? justNow + (above ? "站上。" : "跌破。") : "，第" + std::to_string (days) + "天。");
}

// The nearest prices above and below at which the trend of the latest months would have changed.
json::Array levels (Bars bars, int decimals)
{
    struct Level { const char* name; double price; };
    if (bars.size() <= month)
        return {};
    const auto before = bars.first (bars.size() - 1), latest = before.last (std::min (month, before.size())), all = before.last (std::min (quarter, before.size()));
    const std::array candidates { Level { "20日均线", averageClose (bars, month) }, Level { "60日均线", bars.size() < quarter ? dvex::unknown : averageClose (bars, quarter) },
                                  Level { "20日最高", std::ranges::max (latest, {}, &v1::HisQuote::high).high }, Level { "20日最低", std::ranges::min (latest, {}, &v1::HisQuote::low).low },
                                  Level { "60日最高", std::ranges::max (all, {}, &v1::HisQuote::high).high }, Level { "60日最低", std::ranges::min (all, {}, &v1::HisQuote::low).low } };
    const double price = bars.back().close;
    const Level *above = nullptr, *below = nullptr;
    for (const auto& level : candidates)
    {
        if (level.price > price && (above == nullptr || level.price < above->price))
            above = &level;
        if (level.price < price && (below == nullptr || level.price > below->price))
            below = &level;
    }
    json::Array list;
    for (const auto& [name, level, none] : { std::tuple ("压力", above, "创60日新高"), { "支撑", below, "创60日新低" } })
        list.add (level == nullptr ? json::Object { { "name", name }, { "note", none } }
                                   : json::Object { { "name", name }, { "price", level->price }, { "text", fixedText (level->price, decimals) }, { "note", level->name }, { "distance", 100 * (level->price / price - 1) } });
    return list;
}

std::string moneyFlowText (Bars bars, bool isTraded, const std::string& today)
{
    if (bars.empty() || ! market::hasFlows (bars.back()))
        return {};
    const auto netOf = [] (const auto& bar) { return market::mainNetOf (bar); };
    const bool comes = netOf (bars.back()) > 0;
    size_t days = 0;
    while (days < bars.size() && netOf (bars[bars.size() - 1 - days]) != 0 && (netOf (bars[bars.size() - 1 - days]) > 0) == comes)
        ++days;
    double net5Days = 0;
    for (const auto& bar : bars.last (std::min (week, bars.size())))
        net5Days += netOf (bar);
    std::string text = "5日" + flow (net5Days) + "。";
    if (isTraded)
        text = today + "主力" + flow (netOf (bars.back())) + "，占成交额" + fixedText (100 * std::abs (netOf (bars.back())) / bars.back().amount, 1) + "%；" + text;
    return days > 2 ? text + "已连续" + std::to_string (days) + "天" + (comes ? "净流入。" : "净流出。") : text;
}

json::Array strongest (const Exchange& exchange, const std::vector<std::string>& codes, size_t count)
{
    const auto changes = exchange.fieldValues (codes, changePercent);
    std::vector<size_t> order;
    for (size_t i = 0; i < codes.size(); ++i)
        if (! std::isnan (changes[i]))
            order.push_back (i);
    count = std::min (count, order.size());
    std::ranges::partial_sort (order, order.begin() + static_cast<std::ptrdiff_t> (count), std::greater(), [&] (size_t i) { return changes[i]; });
    json::Array list;
    for (const auto i : std::span (order).first (count))
        list.add (stockCard (exchange, codes[i]));
    return list;
}

// The industry today and the share's place in it.
json::Value industryToday (const Exchange& exchange, const v1::stBlock& industry, const std::string& code)
{
    const auto quote = exchange.moment (industry.code).quote;
    const auto changes = exchange.fieldValues (industry.members, changePercent);
    const double own = exchange.fieldValues (std::array { code }, changePercent)[0];
    json::Object record { { "code", industry.code }, { "name", industry.name }, { "change", quote.changePercent }, { "rising", quote.rising }, { "falling", quote.falling },
                          { "count", industry.members.size() }, { "leaders", strongest (exchange, industry.members, 3) } };
    if (! std::isnan (own))
        record.add ("place", 1 + std::ranges::count_if (changes, [own] (double change) { return change > own; }))
              .add ("of", std::ranges::count_if (changes, [] (double change) { return ! std::isnan (change); }));
    return record;
}

// The concepts that it belongs to, the strongest today first.
json::Array conceptsToday (const Exchange& exchange, const std::string& code)
{
    constexpr int kindOfConcepts = 2;
    std::vector<v1::Dyna> quotes;
    for (const auto* block : exchange.blocksOf (code))
        if (block->kind == kindOfConcepts)
            quotes.push_back (exchange.moment (block->code).quote);
    std::ranges::stable_sort (quotes, std::greater(), &v1::Dyna::changePercent);
    json::Array list;
    for (const auto& quote : quotes)
        list.add (json::Object { { "code", quote.code }, { "name", quote.name }, { "last", quote.last }, { "change", quote.changePercent }, { "change5Days", 100 * quote.change5Days } });
    return list;
}

std::string resultsText (const Exchange& exchange, const std::string& code, const v1::Dyna& quote, const IndustryDiagnosis& industry)
{
    const auto figures = exchange.financial (code);
    if (figures == nullptr)
        return "尚未披露财报。";
    const double profit = figures->supplement()->netProfit;
    const auto growth = figures->profitGrowth;
    auto text = periodText (*figures) + (profit > 0 ? "净利润" : "亏损") + moneyText (std::abs (profit)) + "，" + (profit > 0 ? "同比" + std::string (growth > 0 ? "增长" : "下降") : growth > 0 ? "同比减亏" : "同比多亏")
                + fixedText (std::abs (growth), 2) + "%。";
    if (! (quote.pe > 0))                                // B shares have none
        return quote.pe < 0 ? text + "近四个季度合计亏损。" : text;
    return text + "市盈率" + fixedText (quote.pe, 2) + (industry.usualRatio > 0 ? "，行业中位数" + fixedText (industry.usualRatio, 2) + "。" : "。");
}
}

json::Value makeOutlook (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    const auto quote = exchange.moment (info->code).quote;
    const auto bars = exchange.bars (info->code, market::dayPeriod, quarter + month, exchange.now() + market::secondsPerDay, market::Adjustment::forward, nullptr, 0);
    const auto today = nameOfToday (exchange);
    const bool isSuspended = ! bars.empty() && bars.back().time < lastClosedDay (exchange);
    const auto trend = (isSuspended ? dayText (bars.back().time) + "之后停牌。停牌前" : "") + trendText (bars, quote, today);
    json::Object answer { { "code", info->code }, { "name", info->name }, { "isShare", ! info->isIndex() }, { "traded", quote.last > 0 }, { "trend", trend }, { "levels", levels (bars, info->decimals) },
                          { "money", isSuspended ? "" : moneyFlowText (bars, quote.last > 0, today) }, { "today", today } };
    if (const auto* block = exchange.findBlock (info->code); block != nullptr)
        return answer.add ("rising", quote.rising).add ("falling", quote.falling).add ("count", block->members.size()).add ("leaders", strongest (exchange, block->members, 8));

    const auto diagnosis = library.diagnoses.of (info->code);
    const auto& own = *diagnosis->find (info->code);
    if (own.score >= 0)
        answer.add ("score", own.score).add ("scorePlace", 1 + std::ranges::count_if (diagnosis->members, [&] (const auto& member) { return member.score > own.score; }));
    if (const auto* industry = industryOf (exchange, info->code))
        answer.add ("industry", industryToday (exchange, *industry, info->code));
    return answer.add ("concepts", conceptsToday (exchange, info->code)).add ("results", resultsText (exchange, info->code, quote, *diagnosis));
}
}
