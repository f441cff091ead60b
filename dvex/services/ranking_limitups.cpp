// 涨停复盘: the shares that closed at their upper limit, and what became of them on the next day.
#include <algorithm>
#include <cmath>

#include "market/LimitUps.h"
#include "market/Parts.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange;

// On how many trading days in a row, up to this one, a share closed at its upper limit. 0: it didn't on this day.
int limitUpsInRow (const Exchange& exchange, const std::string& code, int day)
{
    const auto end = market::midnightOf (day) + market::secondsPerDay;
    const auto latest = exchange.dayBars (code, 1, end);
    const bool wasTraded = ! latest.empty() && market::tradingDayNumber (latest[0].time) == day;
    if (! wasTraded || ! market::isLimitUp (latest[0], *exchange.find (code)))
        return 0;
    return market::countLimitUpsBefore (exchange, code, end);
}

struct LimitUp { std::string code; int days; };          // days: how many in a row the share closed at its upper limit

// The shares that closed at their upper limit on this day. Those that did so on most days in a row come first.
std::vector<LimitUp> limitUpsOf (const Exchange& exchange, int day)
{
    std::vector<LimitUp> shares;
    for (const auto& code : allShareCodes (exchange))
        shares.push_back ({ code, 0 });
    market::parallelForParts (shares.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            shares[i].days = limitUpsInRow (exchange, shares[i].code, day);
    });
    std::erase_if (shares, [] (const LimitUp& share) { return share.days == 0; });
    std::ranges::stable_sort (shares, std::greater(), &LimitUp::days);
    return shares;
}

constexpr std::string_view limitUpAgain = "继续涨停";

// What became of a share on the day after it had closed at its upper limit.
std::string_view fateOf (const v1::Dyna& quote)
{
    constexpr double halfStep = 0.0005;                  // of a price: computed limits aren't exact
    if (quote.last <= 0)
        return "停牌";
    if (quote.last >= quote.limitUp - halfStep)
        return limitUpAgain;
    if (quote.high >= quote.limitUp - halfStep)
        return "涨停后打开";
    return quote.last <= quote.limitDown + halfStep ? "跌停" : "未触及涨停";
}
}

// 涨停复盘 lists the shares that closed at their upper limit on the last trading day but one, and how they moved on the last one.
void rankLimitUps (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int nextDay = newestTradedDay (exchange), limitUpDay = nextDay - 1;
    const auto shares = limitUpsOf (exchange, limitUpDay);
    const auto quotes = exchange.quotesOn (codesOf (shares), market::midnightOf (nextDay));

    const bool isToday = market::midnightOf (nextDay) == market::beijingMidnight (exchange.now());        // false before today's first trade
    const std::string nextDayName = isToday ? "今日" : "次日";
    table.columns = { { "连续涨停", Kind::number }, { nextDayName + "开盘", Kind::percent }, { nextDayName + "最高", Kind::percent },
                      { isToday ? "最新价" : "收盘价", Kind::price }, { nextDayName + "涨跌", Kind::percent }, { "成交额", Kind::number }, { nextDayName } };
    std::vector<double> changes;
    double sum = 0;
    int rising = 0, limitUpAgainCount = 0;
    LimitUp longestRow { {}, 0 };
    for (size_t i = 0; i < shares.size(); ++i)
    {
        const auto& [code, days] = shares[i];
        const auto& quote = quotes[i];
        const auto fate = fateOf (quote);
        const bool wasTraded = quote.last > 0, isLimitUpAgain = fate == limitUpAgain;
        if (wasTraded)
        {
            changes.push_back (quote.changePercent);
            sum += quote.changePercent;
            rising += quote.changePercent > 0;
            limitUpAgainCount += isLimitUpAgain;
        }
        const int daysInRow = days + (isLimitUpAgain ? 1 : 0);
        if (daysInRow > longestRow.days)
            longestRow = { code, daysInRow };
        const auto moveTo = [&] (double price) { return valueIf (wasTraded, 100 * (price / quote.previousClose - 1)); };
        if (table.rows.size() < maxTableRows)
            table.rows.push_back (rowOf (exchange, code, { days, moveTo (quote.open), moveTo (quote.high), valueIf (wasTraded, quote.last),
                                                           moveTo (quote.last), valueIf (wasTraded, quote.amount), fate }));
    }

    const auto date = dayText (market::midnightOf (limitUpDay));
    table.note = date + "收盘涨停的股票，上市初期不设涨跌幅的除外" + noteIfShortened (shares.size(), "连续涨停最久");
    table.facts.push_back ({ date + "涨停", std::to_string (shares.size()) + "只" });
    if (! changes.empty())
    {
        const auto count = static_cast<double> (changes.size());
        table.facts.push_back ({ nextDayName + "上涨", std::to_string (rising) + "只", "占" + market::fixedText (100 * rising / count, 0) + "%" });
        table.facts.push_back (percentFact (isToday ? "今日平均涨跌" : "次日平均涨跌", sum / count));
        table.facts.push_back ({ "继续涨停", std::to_string (limitUpAgainCount) + "只",
                                "晋级率" + market::fixedText (100 * limitUpAgainCount / count, 0) + "%" });
    }
    table.facts.push_back (shareFact (exchange, "连续涨停最久", longestRow.code, std::to_string (longestRow.days) + "天"));
    table.picture = pictureOfMoves (date + "涨停的股票，" + dayText (market::midnightOf (nextDay)) + "的涨跌", changes);
}

// A table for a share's page: on which days of the last year it closed at its upper limit, and how it moved on the day after each.
Background backgroundOfLimitUps (Library& library, const std::string& code)
{
    constexpr size_t shown = 10;
    const auto& exchange = library.exchange;
    const auto& info = *exchange.find (code);
    const auto bars = exchange.dayBars (code, daysOfBackground, exchange.now() + market::secondsPerDay);
    FigureTable table;
    int count = 0, withNextDay = 0, roseNextDay = 0;
    for (size_t i = bars.size(); i-- > 0;)               // newest first
    {
        if (! market::isLimitUp (bars[i], info))
            continue;
        ++count;
        const bool hasNext = i + 1 < bars.size();
        const auto& next = hasNext ? bars[i + 1] : bars[i];
        const auto moveTo = [&] (double price) { return valueIf (hasNext, 100 * (price / next.previousClose - 1)); };
        withNextDay += hasNext;
        roseNextDay += hasNext && next.close > next.previousClose;
        if (table.rows.size() < shown)
            table.rows.push_back (plainRow ({ market::dateText (bars[i].time), moveTo (next.open), moveTo (next.high), moveTo (next.close) }));
    }
    if (count == 0)
        return {};
    table.title = "近一年涨停" + std::to_string (count) + "次" + (withNextDay > 0 ? "，次日上涨" + std::to_string (roseNextDay) + "次" : "");
    table.columns = { { "日期" }, { "次日开盘", Kind::percent }, { "次日最高", Kind::percent }, { "次日收盘", Kind::percent } };
    return { table };
}
}
