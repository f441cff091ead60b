// 涨停复盘: the shares that closed at their upper limit, and what became of them on the next day.
#include <numeric>

#include "market/LimitUps.h"
#include "market/Parts.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange;

// On how many trading days in a row, up to this one, a share closed at its upper limit.
int limitUpsInRow (const Exchange& exchange, const std::string& code, int day)
{
    const auto end = market::midnightOf (day) + market::secondsPerDay;
    const auto latestBar = exchange.dayBars (code, 1, end);
    const bool wasTraded = ! latestBar.empty() && market::tradingDayNumber (latestBar[0].time) == day;
    const bool closedAtLimit = wasTraded && market::isLimitUp (latestBar[0], *exchange.find (code));
    return closedAtLimit ? market::countLimitUpsBefore (exchange, code, end) : 0;
}

struct LimitUp { std::string code; int days; };          // days: how many in a row the share closed at its upper limit

// The shares that closed at their upper limit on this day. Those that did so on most days in a row come first.
std::vector<LimitUp> limitUpsOf (const Exchange& exchange, int day)
{
    std::vector<LimitUp> shares;
    for (const auto& code : allShareCodes (exchange))
        shares.push_back ({ code, 0 });
    market::parallelFor (shares.size(), [&] (size_t i) { shares[i].days = limitUpsInRow (exchange, shares[i].code, day); });
    std::erase_if (shares, [] (const LimitUp& share) { return share.days == 0; });
    std::ranges::stable_sort (shares, std::greater(), &LimitUp::days);
    return shares;
}

constexpr double rounding = 0.0005;                      // a price at its limit may differ from it by that

bool isAtUpperLimit (const v1::Dyna& quote) { return quote.last > 0 && quote.last >= quote.limitUp - rounding; }

// What became of a share on the day after it had closed at its upper limit, as the table tells it.
const char* fateOf (const v1::Dyna& quote)
{
    if (quote.last <= 0)
        return "停牌";
    if (isAtUpperLimit (quote))
        return "继续涨停";
    if (quote.high >= quote.limitUp - rounding)
        return "涨停后打开";
    if (quote.last <= quote.limitDown + rounding)
        return "跌停";
    return "未触及涨停";
}

// Adds how shares did on the day after their limit-up: how many rose, the average change, and how many closed at their limit again.
void addNextDayFacts (const std::vector<double>& changes, int limitUpAgainCount, const std::string& nextDayName, FigureTable& table)
{
    const auto risingCount = std::ranges::count_if (changes, [] (double change) { return change > 0; });
    const double sum = std::accumulate (changes.begin(), changes.end(), 0.0);
    const auto count = static_cast<double> (changes.size());
    const auto percentText = [count] (int64_t part) { return market::fixedText (100 * part / count, 0) + "%"; };
    table.facts.push_back ({ nextDayName + "上涨", std::to_string (risingCount) + "只", "占" + percentText (risingCount) });
    table.facts.push_back (percentFact ((nextDayName + "平均涨跌").c_str(), sum / count));
    table.facts.push_back ({ "继续涨停", std::to_string (limitUpAgainCount) + "只", "晋级率" + percentText (limitUpAgainCount) });
}

// The share that closed at its upper limit on most days in a row, the next day included. `nextDay` has a quote for each share.
FigureTable::Fact longestRowFact (const Exchange& exchange, const std::vector<LimitUp>& shares, const std::vector<v1::Dyna>& nextDay)
{
    LimitUp longest { {}, 0 };
    for (size_t i = 0; i < shares.size(); ++i)
    {
        const int days = shares[i].days + (isAtUpperLimit (nextDay[i]) ? 1 : 0);
        if (days > longest.days)
            longest = { shares[i].code, days };
    }
    return shareFact (exchange, "连续涨停最久", longest.code, std::to_string (longest.days) + "天");
}
}

// 涨停复盘 lists the shares that closed at their upper limit on the last trading day but one, and how they moved on the last one.
void rankLimitUps (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int nextDay = newestTradedDay (exchange), limitUpDay = nextDay - 1;
    const auto shares = limitUpsOf (exchange, limitUpDay);
    const auto quotes = exchange.quotesOn (codesOf (shares), market::midnightOf (nextDay));
    std::vector<double> changes;                         // of the shares that were traded
    for (const auto& quote : quotes)
        if (quote.last > 0)
            changes.push_back (quote.changePercent);

    const bool isToday = market::midnightOf (nextDay) == market::beijingMidnight (exchange.now());        // false before today's first trade
    const std::string nextDayName = isToday ? "今日" : "次日";
    const auto date = dayText (market::midnightOf (limitUpDay));
    table.note = date + "收盘涨停的股票，上市初期不设涨跌幅的除外" + noteIfShortened (shares.size(), "连续涨停最久");
    table.facts.push_back ({ date + "涨停", std::to_string (shares.size()) + "只" });
    if (! changes.empty())
        addNextDayFacts (changes, static_cast<int> (std::ranges::count_if (quotes, isAtUpperLimit)), nextDayName, table);
    table.facts.push_back (longestRowFact (exchange, shares, quotes));
    table.picture = pictureOfMoves (date + "涨停的股票，" + dayText (market::midnightOf (nextDay)) + "的涨跌", changes);

    table.columns = { { "连续涨停", Kind::number }, { nextDayName + "开盘", Kind::percent }, { nextDayName + "最高", Kind::percent },
                      { isToday ? "最新价" : "收盘价", Kind::price }, { nextDayName + "涨跌", Kind::percent }, { "成交额", Kind::number }, { nextDayName } };
    for (size_t i = 0; i < std::min (shares.size(), maxTableRows); ++i)
    {
        const auto& quote = quotes[i];
        const bool wasTraded = quote.last > 0;
        const auto changeTo = [&] (double price) { return valueIf (wasTraded, 100 * (price / quote.previousClose - 1)); };
        table.rows.push_back (rowOf (exchange, shares[i].code, { shares[i].days, changeTo (quote.open), changeTo (quote.high),
                                                                 valueIf (wasTraded, quote.last), changeTo (quote.last),
                                                                 valueIf (wasTraded, quote.amount), fateOf (quote) }));
    }
}

// A table for a share's page: on which days of the last year it closed at its upper limit, and how it moved on the day after each.
Background backgroundOfLimitUps (Library& library, const std::string& code)
{
    constexpr size_t rowsShown = 10;
    const auto& exchange = library.exchange;
    const auto& share = *exchange.find (code);
    const auto bars = exchange.dayBars (code, daysOfBackground, exchange.now() + market::secondsPerDay);
    FigureTable table;
    int limitUpCount = 0, nextDayCount = 0, risingNextDayCount = 0;
    for (size_t i = bars.size(); i-- > 0;)               // the newest day first
    {
        if (! market::isLimitUp (bars[i], share))
            continue;
        ++limitUpCount;
        const auto date = market::dateText (bars[i].time);
        const bool hasNextDay = i + 1 < bars.size();
        if (! hasNextDay)
        {
            table.rows.push_back (plainRow ({ date, json::null(), json::null(), json::null() }));
            continue;
        }
        const auto& nextDay = bars[i + 1];
        ++nextDayCount;
        risingNextDayCount += nextDay.close > nextDay.previousClose;
        const auto changeTo = [&] (double price) { return orNull (100 * (price / nextDay.previousClose - 1)); };
        if (table.rows.size() < rowsShown)
            table.rows.push_back (plainRow ({ date, changeTo (nextDay.open), changeTo (nextDay.high), changeTo (nextDay.close) }));
    }
    if (limitUpCount == 0)
        return {};
    table.title = "近一年涨停" + std::to_string (limitUpCount) + "次"
                + (nextDayCount > 0 ? "，次日上涨" + std::to_string (risingNextDayCount) + "次" : "");
    table.columns = { { "日期" }, { "次日开盘", Kind::percent }, { "次日最高", Kind::percent }, { "次日收盘", Kind::percent } };
    return { table };
}
}
