// 专家分析: what there is to know about the security on the chart beside it now, in the order of weight.
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <ranges>

#include "market/Averages.h"
#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "services/Diagnosis.h"
#include "services/PageFigures.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::averageClose, market::Exchange, market::fixedText, market::moveText;
namespace fieldIds = market::fieldIds;
using Bars = std::span<const v1::HisQuote>;

constexpr size_t week = 5, month = 20, quarter = 60;

// The change of the price in the last `days` trading days, in percent. It is unknown for a security that is newer.
double changeSince (Bars bars, size_t days)
{
    return bars.size() > days ? 100 * (bars.back().close / bars[bars.size() - 1 - days].close - 1) : dvex::unknown;
}

//----------------------------------------------------------------------------------------------------------------------
// Whether the price is above or below its average of 20 days, and for how many days: "在20日均线上方，第3天。" If it has been there for as long as
// there are averages, it is "more than" these days.
std::string sideText (Bars bars, const std::string& today)
{
    const auto isAbove = [&] (size_t end) { return bars[end - 1].close >= averageClose (bars.first (end), month); };
    const bool above = isAbove (bars.size());
    size_t days = 1;
    while (bars.size() - days > month && isAbove (bars.size() - days) == above)
        ++days;
    const std::string side = above ? "在20日均线上方" : "在20日均线下方";
    if (bars.size() - days <= month)                     // there are no older averages
        return side + "已超过" + std::to_string (days) + "天。";
    if (days == 1)
        return side + "，" + today + "刚" + (above ? "站上。" : "跌破。");
    return side + "，第" + std::to_string (days) + "天。";
}

// How the price moved in 5 and 20 days, and where it stands beside its average. A new share has no trend yet.
std::string trendText (Bars bars, const v1::Dyna& quote, const std::string& today)
{
    if (bars.size() <= month)
        return "上市仅" + std::to_string (bars.size()) + "个交易日，走势尚未形成。";
    const bool isTraded = quote.last > 0;
    const double change5Days = isTraded ? 100 * quote.change5Days : changeSince (bars, week);
    return "5日" + moveText (change5Days) + "，20日" + moveText (changeSince (bars, month)) + "。" + sideText (bars, isTraded ? today : "");
}

//----------------------------------------------------------------------------------------------------------------------
struct Level { const char* name; double price; };

// A price that the trend may stop at, and how far it is from the present one. Without such a level, `none` says why.
json::Value levelRecord (const char* name, const Level* level, const char* none, double price, int decimals)
{
    if (level == nullptr)
        return json::Object { { "name", name }, { "note", none } };
    return json::Object { { "name", name }, { "price", level->price }, { "text", fixedText (level->price, decimals) }, { "note", level->name },
                          { "distance", 100 * (level->price / price - 1) } };
}

// The nearest price above the present one at which a rise may stop (压力), and the nearest below at which a fall may stop (支撑). These are averages,
// and the highest and lowest prices of the last 20 and 60 days, without today.
json::Array levelsOf (Bars bars, int decimals)
{
    if (bars.size() <= month)
        return {};
    const auto before = bars.first (bars.size() - 1);
    const auto latest = before.last (std::min (month, before.size())), all = before.last (std::min (quarter, before.size()));
    const auto highest = [] (Bars days) { return std::ranges::max (days, {}, &v1::HisQuote::high).high; };
    const auto lowest = [] (Bars days) { return std::ranges::min (days, {}, &v1::HisQuote::low).low; };
    const std::array levels { Level { "20日均线", averageClose (bars, month) },
                              Level { "60日均线", bars.size() < quarter ? dvex::unknown : averageClose (bars, quarter) },
                              Level { "20日最高", highest (latest) }, Level { "20日最低", lowest (latest) },
                              Level { "60日最高", highest (all) }, Level { "60日最低", lowest (all) } };

    const double price = bars.back().close;
    const Level *above = nullptr, *below = nullptr;
    for (const auto& level : levels)
    {
        if (level.price > price && (above == nullptr || level.price < above->price))
            above = &level;
        if (level.price < price && (below == nullptr || level.price > below->price))
            below = &level;
    }
    json::Array list;
    list.add (levelRecord ("压力", above, "创60日新高", price, decimals));
    list.add (levelRecord ("支撑", below, "创60日新低", price, decimals));
    return list;
}

//----------------------------------------------------------------------------------------------------------------------
// How much money large orders brought or took away, today and in five days. From the third day in a row in one direction on, it tells how many.
std::string moneyFlowText (Bars bars, bool isTraded, const std::string& today)
{
    if (bars.empty() || ! market::hasFlows (bars.back()))
        return {};
    const double net = market::mainForceNetOf (bars.back()), amount = bars.back().amount;
    const auto goesOn = [&] (const v1::HisQuote& bar)
    {
        const double netOfDay = market::mainForceNetOf (bar);
        return netOfDay != 0 && (netOfDay > 0) == (net > 0);
    };
    const auto days = std::ranges::find_if_not (bars.rbegin(), bars.rend(), goesOn) - bars.rbegin();
    double net5Days = 0;
    for (const auto& bar : bars.last (std::min (week, bars.size())))
        net5Days += market::mainForceNetOf (bar);

    std::string text;
    if (isTraded)
        text += today + "主力净" + market::flowText (net) + "，占成交额" + fixedText (100 * std::abs (net) / amount, 1) + "%；";
    text += "5日净" + market::flowText (net5Days) + "。";
    if (days > 2)
        text += "已连续" + std::to_string (days) + "天" + (net > 0 ? "净流入。" : "净流出。");
    return text;
}

//----------------------------------------------------------------------------------------------------------------------
// Cards of the shares that rose most today. Suspended ones are left out.
json::Array strongest (const Exchange& exchange, const std::vector<std::string>& codes, size_t most)
{
    const auto changes = exchange.fieldValues (codes, fieldIds::change);
    std::vector<size_t> order;
    for (size_t i = 0; i < codes.size(); ++i)
        if (! std::isnan (changes[i]))
            order.push_back (i);
    const auto count = std::min (most, order.size());
    std::ranges::partial_sort (order, order.begin() + static_cast<std::ptrdiff_t> (count), std::greater(), [&] (size_t i) { return changes[i]; });
    json::Array list;
    for (const auto i : order | std::views::take (count))
        list.add (stockCard (exchange, codes[i]));
    return list;
}

// How a share's industry does today, and the share's place among its members by the change of the day. A suspended share has no place.
json::Value industryToday (const Exchange& exchange, const v1::stBlock& industry, const std::string& code)
{
    const auto quote = exchange.snapshot (industry.code).quote;
    const double own = exchange.fieldValues (std::array { code }, fieldIds::change)[0];
    json::Object record { { "code", industry.code }, { "name", industry.name }, { "change", quote.changePercent },
                          { "rising", quote.rising }, { "falling", quote.falling }, { "count", industry.members.size() },
                          { "leaders", strongest (exchange, industry.members, 3) } };
    if (std::isnan (own))
        return record;
    const auto changes = exchange.fieldValues (industry.members, fieldIds::change);
    record.add ("place", 1 + std::ranges::count_if (changes, [own] (double change) { return change > own; }));
    record.add ("of", std::ranges::count_if (changes, [] (double change) { return ! std::isnan (change); }));
    return record;
}

// The concepts that a share belongs to, those that rose most today first.
json::Array conceptsToday (const Exchange& exchange, const std::string& code)
{
    std::vector<v1::Dyna> quotes;
    for (const auto* block : exchange.sectorsOf (code))
        if (block->kind == market::blockKinds::theme)
            quotes.push_back (exchange.snapshot (block->code).quote);
    std::ranges::stable_sort (quotes, std::greater(), &v1::Dyna::changePercent);
    json::Array list;
    for (const auto& quote : quotes)
        list.add (stockCard (quote));
    return list;
}

//----------------------------------------------------------------------------------------------------------------------
// "2026年前三季度净利润3.20亿，同比增长12.00%。" Growth has no number where a profit became a loss, or a loss a profit.
std::string profitText (const v1::Financial& figures)
{
    const double profit = figures.supplement()->netProfit, growth = figures.profitGrowth;
    const bool isLoss = ! (profit > 0), isBetter = growth > 0;
    if (std::isnan (growth))
        return periodText (figures) + (isLoss ? "由盈转亏，亏损" : "扭亏为盈，净利润") + moneyText (profit) + "。";
    const std::string change = isLoss ? (isBetter ? "同比减亏" : "同比多亏") : (isBetter ? "同比增长" : "同比下降");
    return periodText (figures) + (isLoss ? "亏损" : "净利润") + moneyText (profit) + "，" + change + percentText (growth) + "。";
}

// What a company earned, and how its price compares with that, beside the industry.
std::string resultsText (const Exchange& exchange, const v1::Dyna& quote, const IndustryDiagnosis& industry)
{
    const auto figures = exchange.financial (quote.code);
    if (figures == nullptr)
        return "尚未披露财报。";
    auto text = profitText (*figures);
    if (quote.pe < 0)
        text += "近四个季度合计亏损。";
    if (quote.pe > 0)                                    // B shares have none
        text += "市盈率" + fixedText (quote.pe, 2) + (industry.medianPriceToProfit > 0 ? "，行业中位数" + fixedText (industry.medianPriceToProfit, 2) : "") + "。";
    return text;
}
}

// 专家分析: what there is to know about a security now, in sentences. A suspended share is told of as it stood before. A sector has its strongest
// members in the place of a score and results.
json::Value makeOutlook (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    const auto quote = exchange.snapshot (info->code).quote;
    const auto end = exchange.now() + market::secondsPerDay;
    const auto bars = exchange.bars (info->code, market::dayPeriod, quarter + month, end, market::Adjustment::forward);
    const auto today = nameOfToday (exchange);
    const bool isTraded = quote.last > 0, isSuspended = ! bars.empty() && bars.back().time < lastClosedDay (exchange);
    const auto pause = isSuspended ? dayText (bars.back().time) + "之后停牌。停牌前" : "";
    json::Object answer {
        { "name", info->name },
        { "trend", pause + trendText (bars, quote, today) },
        { "levels", levelsOf (bars, info->decimals) },
        { "money", isSuspended ? "" : moneyFlowText (bars, isTraded, today) },
        { "today", today } };
    if (const auto* block = exchange.findBlock (info->code))
    {
        answer.add ("rising", quote.rising).add ("falling", quote.falling).add ("count", block->members.size());
        return answer.add ("leaders", strongest (exchange, block->members, 8));
    }

    const auto diagnoses = library.diagnoses.of (info->code);
    if (const int own = diagnoses->of (info->code).score; own >= 0)
    {
        const auto better = std::ranges::count_if (diagnoses->members, [own] (const auto& member) { return member.score > own; });
        answer.add ("score", own).add ("scorePlace", 1 + better);
    }
    if (const auto* industry = exchange.industryOf (info->code))
        answer.add ("industry", industryToday (exchange, *industry, info->code));
    answer.add ("concepts", conceptsToday (exchange, info->code));
    return answer.add ("results", resultsText (exchange, quote, *diagnoses));
}
}
