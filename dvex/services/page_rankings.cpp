// All rankings of the web pages, and what their files share.
#include "services/Rankings.h"

#include <algorithm>
#include <cmath>

#include "services/Pools.h"

namespace service
{
using market::Exchange;

struct Ranking
{
    const char* kind;
    MakeRanking* make;
    MakeBackground* background;                          // what it knows of one share; null: nothing
    const char* guide;
};

constexpr const char* guideToSeats = "买卖金额最大的各五个营业部由交易所公布；“机构专用”是基金、保险等机构的席位。一日的买卖不说明持有多久。";
constexpr const char* guideToExecutives = "金额要与公司的市值相比。减持也可能只是个人用钱，不一定是看淡公司。";
constexpr const char* guideToVisits = "来访的机构多，说明关注多，不说明看好。";
constexpr const char* guideToForecasts = "预期是研究机构对下一份年报净利润的平均估计，常常偏高；比高低更有用的是它在上调还是下调。";
constexpr const char* guideToReports = "研报写的是一家机构的看法。研报后的涨跌从发布后第一个收盘价算起。";

constexpr Ranking rankings[] {
    { "lh_list",     rankUnusualTrade,    backgroundOfSeats,      guideToSeats },
    { "lh_lhmm",     rankTraders,         backgroundOfSeats,      guideToSeats },
    { "lh_jgzc",     rankByInstitutions,  backgroundOfSeats,      guideToSeats },
    { "lh_yztp",     rankBreakouts,       backgroundOfSeats,      "入选条件：当日上涨3%以上，5日上涨，当日和3日主力资金都是净流入。" },
    { "ztzb_review", rankLimitUps,        backgroundOfLimitUps,   "昨日涨停的股票今日普遍上涨，说明追高的资金有收益；普遍下跌，说明它们在离场。" },
    { "gg_new",      rankExecutives,      backgroundOfExecutives, guideToExecutives },
    { "gg_buy",      rankExecutives,      backgroundOfExecutives, guideToExecutives },
    { "gg_sell",     rankExecutives,      backgroundOfExecutives, guideToExecutives },
    { "dy_new",      rankVisits,          backgroundOfVisits,     guideToVisits },
    { "dy_rank",     rankVisits,          backgroundOfVisits,     guideToVisits },
    { "yq_up",       rankForecasts,       backgroundOfResults,    guideToForecasts },
    { "yq_growth",   rankForecasts,       backgroundOfResults,    guideToForecasts },
    { "jz_pool",     rankCheapShares,     backgroundOfResults,    "入选条件：市盈率低于25，近四季净资产收益率高于10%。市盈率低也可能是因为利润将要下降。" },
    { "sd_reports",  rankReports,         backgroundOfReports,    guideToReports },
    { "yb_new",      rankReports,         backgroundOfReports,    guideToReports },
    { "yb_up",       rankReports,         backgroundOfReports,    "评级是一家机构自己的看法，与它上一篇研报相比；上调以后也可能下跌。研报后的涨跌从发布后第一个收盘价算起。" },
    { "yb_first",    rankReports,         backgroundOfReports,    "首次覆盖是一家机构近一年里写某公司的第一篇研报。研报后的涨跌从发布后第一个收盘价算起。" },
    { "theme",       rankSectors,         nullptr,                "" },
    { "hot",         rankSectors,         nullptr,                "" },
    { "hotspots",    rankHotspots,        nullptr,                "" },
    { "picks",       listPicks,           nullptr,                "" } };

static const Ranking* findRanking (const std::string& kind)
{
    const auto found = std::ranges::find (rankings, kind, &Ranking::kind);
    return found != std::end (rankings) ? found : nullptr;
}

// Makes the table of a ranking page, with a hint on how to read it. `kind` is the name of the ranking.
FigureTable makeRanking (Library& library, const std::string& kind)
{
    const auto* ranking = findRanking (kind);
    if (ranking == nullptr)
        throw std::runtime_error ("no such ranking: " + kind);
    FigureTable table;
    table.guide = ranking->guide;
    ranking->make (library, kind, table);
    return table;
}

// What a ranking knows of one share besides its row: tables for the side of the page. Some rankings know nothing more.
Background makeBackgroundTables (Library& library, const std::string& kind, const std::string& code)
{
    const auto* ranking = findRanking (kind);
    return ranking != nullptr && ranking->background != nullptr ? ranking->background (library, code) : Background();
}

// A table row on a share. `reason` says why it is in the table.
FigureTable::Row rowOf (const Exchange& exchange, const std::string& code, std::vector<json::Value> cells, std::string reason)
{
    const auto* info = exchange.find (code);
    return { code, info != nullptr ? info->name : code, {}, std::move (cells), std::move (reason) };
}

// Tells readers that a table is shortened: "，列出成交额最大的100只". A table that shows all of its `count` shares needs no such words.
std::string noteIfTooMany (size_t count, const std::string& order, const char* measureWord)
{
    return count > maxTableRows ? "，列出" + order + "的" + std::to_string (maxTableRows) + measureWord : "";
}

// Names a share that stands out, above a table. If no share does, `code` is empty, and "--" takes the place of the name.
FigureTable::Fact shareFact (const Exchange& exchange, const char* title, const std::string& code, const std::string& note)
{
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return { .title = title, .text = "--" };
    return { .title = title, .text = info->name, .note = note, .code = info->code };
}

// The number of the latest trading day with prices. Before today's first trade, that is the day before.
int newestTradedDay (const Exchange& exchange)
{
    const int today = market::tradingDayNumber (exchange.currentDay());
    return hasTradeBegun (exchange) ? today : today - 1;
}

// What texts call the day of the latest prices: "今日", or at a weekend the date of Friday.
std::string nameOfLatestDay (const Exchange& exchange)
{
    return market::beijingMidnight (exchange.now()) == exchange.currentDay() ? "今日" : dayText (exchange.currentDay());
}

// The midnight of the trading day that lies `days` trading days before the present one; at the earliest the first of the calendar.
int64_t tradingDaysAgo (const Exchange& exchange, int days)
{
    return market::midnightOf (std::max (0, market::tradingDayNumber (exchange.currentDay()) - days));
}

// How much shares rose or fell on the trading day with this number, in percent. It is NaN for a suspended share, and before the day's first trade.
std::vector<double> changesOn (const Exchange& exchange, std::span<const std::string> codes, int dayNumber)
{
    std::vector<double> changes (codes.size(), std::nan (""));
    if (dayNumber > newestTradedDay (exchange))
        return changes;
    const auto quotes = exchange.quotesOn (codes, market::midnightOf (dayNumber));
    for (size_t i = 0; i < codes.size(); ++i)
        if (quotes[i].last > 0)
            changes[i] = quotes[i].changePercent;
    return changes;
}

PriceHistory::PriceHistory (const Exchange& exchange, const std::string& code, int days)
    : bars (exchange.dayBars (code, static_cast<size_t> (days) + 2, exchange.now() + market::secondsPerDay, market::Adjustment::forward))
{
}

// How much the share had changed `later` trading days after `day`, in percent. It is NaN while that day is still to come.
double PriceHistory::change (int64_t day, size_t later) const
{
    const auto bar = static_cast<size_t> (std::ranges::find (bars, day, &v1::HisQuote::time) - bars.begin());
    return bar + later < bars.size() ? 100 * (bars[bar + later].close / bars[bar].close - 1) : std::nan ("");
}

// The change since the first close after `time`, in percent. It is NaN if there was no trade after that close.
double PriceHistory::changeSince (int64_t time) const
{
    const auto bar = std::ranges::find_if (bars, [time] (const v1::HisQuote& each) { return each.time + market::clock_times::close >= time; });
    return bar != bars.end() && std::next (bar) != bars.end() ? 100 * (bars.back().close / bar->close - 1) : std::nan ("");
}

// The data of a picture that shows how many shares rose or fell by how much. The change of a suspended share is NaN, and doesn't count.
json::Value pictureOfMoves (const std::string& title, const std::vector<double>& changes)
{
    auto knownChanges = changes;
    std::erase_if (knownChanges, [] (double change) { return std::isnan (change); });
    if (knownChanges.empty())
        return {};
    return json::Object { { "title", title }, { "steps", histogramOf (knownChanges) } };
}

// The data of a picture that shows for how much money shares were bought and sold on each day. Sales are drawn downwards, so they are negative.
json::Value pictureOfDays (const std::string& title, const std::vector<DayMoney>& days)
{
    json::Array dates, bought, sold;
    for (const auto& day : days)
    {
        dates.add (market::dateText (day.day));
        bought.add (day.bought);
        sold.add (-day.sold);
    }
    return json::Object { { "title", title }, { "days", dates }, { "bought", bought }, { "sold", sold } };
}

// The data of a picture with a bar for each name. The bar shows how much money came in or went out.
json::Value pictureOfMoney (const std::string& title, const std::vector<NamedMoney>& list)
{
    if (list.empty())
        return {};
    json::Array bars;
    for (const auto& [code, name, money] : list)
        bars.add (json::Object { { "code", code }, { "name", name }, { "value", money }, { "text", market::signedMoney (money) } });
    return json::Object { { "title", title }, { "bars", bars } };
}

// The data of a picture that shows the five industries to which most of these shares belong.
json::Value pictureOfIndustries (const Exchange& exchange, const std::string& title, const std::vector<std::string>& codes)
{
    constexpr size_t shownIndustries = 5;
    std::vector<std::string> industries;
    for (const auto& code : codes)
        if (const auto* industry = exchange.industryOf (code))
            industries.push_back (industry->code);
    if (industries.empty())
        return {};
    json::Array bars;
    const auto mostFrequentFirst = namesByFrequency (industries, std::identity());
    for (const auto& [code, count] : mostFrequentFirst | std::views::take (shownIndustries))
        bars.add (json::Object { { "code", code }, { "name", exchange.findBlock (code)->name }, { "value", count },
                                 { "text", std::to_string (count) + "只" }, { "tone", "link" } });
    return json::Object { { "title", title }, { "bars", bars } };
}
}
