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

// How many days in a row a share had closed at its limit; 0: it didn't on that day.
int daysInRow (const Exchange& exchange, const std::string& code, int day)
{
    const auto end = market::midnightOf (day) + market::secondsPerDay;
    const auto latest = exchange.dayBars (code, 1, end);       // most shares need no more
    const bool wasTraded = ! latest.empty() && market::dayNumber (latest[0].time) == day;
    return wasTraded && market::isLimitUp (latest[0], *exchange.find (code)) ? market::limitUpsBefore (exchange, code, end) : 0;
}

// Those of a day, with the longest rows first.
struct LimitUp { std::string code; int days; };
std::vector<LimitUp> limitUpsOf (const Exchange& exchange, int day)
{
    std::vector<LimitUp> shares;
    for (const auto& code : allShares (exchange))
        shares.push_back ({ code, 0 });
    market::inParts (shares.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            shares[i].days = daysInRow (exchange, shares[i].code, day);
    });
    std::erase_if (shares, [] (const LimitUp& share) { return share.days == 0; });
    std::ranges::stable_sort (shares, std::greater(), &LimitUp::days);
    return shares;
}

constexpr std::string_view heldOn = "继续涨停";

std::string_view fateOf (const v1::Dyna& quote)
{
    constexpr double halfStep = 0.0005;
    if (quote.last <= 0)
        return "停牌";
    if (quote.last >= quote.limitUp - halfStep)
        return heldOn;
    if (quote.high >= quote.limitUp - halfStep)
        return "涨停后打开";
    return quote.last <= quote.limitDown + halfStep ? "跌停" : "未触及涨停";
}
}

void rankLimitUps (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int next = newestTradedDay (exchange), day = next - 1;
    const auto shares = limitUpsOf (exchange, day);
    const auto quotes = exchange.quotesOn (codesOf (shares), market::midnightOf (next));

    const bool isToday = market::midnightOf (next) == market::beijingMidnight (exchange.now());        // else today hasn't begun, or has no trade
    const std::string then = isToday ? "今日" : "次日";
    table.columns = { { "连续涨停", Kind::number }, { then + "开盘", Kind::percent }, { then + "最高", Kind::percent },
                      { isToday ? "最新价" : "收盘价", Kind::price }, { then + "涨跌", Kind::percent }, { "成交额", Kind::number }, { then } };
    std::vector<double> changes;
    double sum = 0;
    int rising = 0, held = 0;
    LimitUp longest { {}, 0 };
    for (size_t i = 0; i < shares.size(); ++i)
    {
        const auto& [code, days] = shares[i];
        const auto& quote = quotes[i];
        const auto fate = fateOf (quote);
        const bool wasTraded = quote.last > 0, isHeld = fate == heldOn;
        if (wasTraded)
        {
            changes.push_back (quote.changePercent);
            sum += quote.changePercent;
            rising += quote.changePercent > 0;
            held += isHeld;
        }
        if (days + isHeld > longest.days)
            longest = { code, days + isHeld };
        const auto moveTo = [&] (double price) { return knownIf (wasTraded, 100 * (price / quote.previousClose - 1)); };
        if (table.rows.size() < longestTable)
            table.rows.push_back (rowOf (exchange, code, { days, moveTo (quote.open), moveTo (quote.high), knownIf (wasTraded, quote.last),
                                                           moveTo (quote.last), knownIf (wasTraded, quote.amount), fate }));
    }

    const auto date = dayText (market::midnightOf (day));
    table.note = date + "收盘涨停的股票，上市初期不设涨跌幅的除外" + limited (shares.size(), "连续涨停最久");
    table.facts.push_back ({ date + "涨停", std::to_string (shares.size()) + "只" });
    if (! changes.empty())
    {
        const auto count = static_cast<double> (changes.size());
        table.facts.push_back ({ then + "上涨", std::to_string (rising) + "只", "占" + market::fixedText (100 * rising / count, 0) + "%" });
        table.facts.push_back (percentFact (isToday ? "今日平均涨跌" : "次日平均涨跌", sum / count));
        table.facts.push_back ({ "继续涨停", std::to_string (held) + "只", "晋级率" + market::fixedText (100 * held / count, 0) + "%" });
    }
    table.facts.push_back (shareFact (exchange, "连续涨停最久", longest.code, std::to_string (longest.days) + "天"));
    table.picture = pictureOfMoves (date + "涨停的股票，" + dayText (market::midnightOf (next)) + "的涨跌", changes);
}

Background backgroundOfLimitUps (Library& library, const std::string& code)
{
    constexpr size_t shown = 10;
    const auto& exchange = library.exchange;
    const auto& info = *exchange.find (code);
    const auto bars = exchange.dayBars (code, daysOfBackground, exchange.now() + market::secondsPerDay);
    FigureTable table;
    int count = 0, followed = 0, rose = 0;
    for (size_t i = bars.size(); i-- > 0;)               // newest first
    {
        if (! market::isLimitUp (bars[i], info))
            continue;
        ++count;
        const bool hasNext = i + 1 < bars.size();
        const auto& next = hasNext ? bars[i + 1] : bars[i];
        const auto moveTo = [&] (double price) { return knownIf (hasNext, 100 * (price / next.previousClose - 1)); };
        followed += hasNext;
        rose += hasNext && next.close > next.previousClose;
        if (table.rows.size() < shown)
            table.rows.push_back (plainRow ({ market::dateText (bars[i].time), moveTo (next.open), moveTo (next.high), moveTo (next.close) }));
    }
    if (count == 0)
        return {};
    table.title = "近一年涨停" + std::to_string (count) + "次" + (followed > 0 ? "，次日上涨" + std::to_string (rose) + "次" : "");
    table.columns = { { "日期" }, { "次日开盘", Kind::percent }, { "次日最高", Kind::percent }, { "次日收盘", Kind::percent } };
    return { table };
}
}
