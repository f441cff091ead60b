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
int countLimitUpsInRow (const Exchange& exchange, const std::string& code, int day)
{
    const auto endOfDay = market::midnightOf (day) + market::secondsPerDay;
    const auto latestBar = exchange.dayBars (code, 1, endOfDay);
    const bool wasTraded = ! latestBar.empty() && market::tradingDayNumber (latestBar[0].time) == day;
    const bool closedAtLimit = wasTraded && market::isLimitUp (latestBar[0], *exchange.find (code));
    return closedAtLimit ? market::countLimitUpsBefore (exchange, code, endOfDay) : 0;
}

// A share that closed at its upper limit on one or more days in a row, and how it was traded on the next day.
struct LimitUp { std::string code; int limitUpsInRow = 0; v1::Dyna nextDay {}; };

// The shares that closed at their upper limit on this day, with their trade on the next day. Those with most limit-ups in a row come first.
std::vector<LimitUp> limitUpsOf (const Exchange& exchange, int day)
{
    std::vector<LimitUp> shares;
    for (const auto& code : allShareCodes (exchange))
        shares.push_back ({ code });
    market::parallelFor (shares.size(), [&] (size_t i) { shares[i].limitUpsInRow = countLimitUpsInRow (exchange, shares[i].code, day); });
    std::erase_if (shares, [] (const LimitUp& share) { return share.limitUpsInRow == 0; });
    std::ranges::stable_sort (shares, std::greater(), &LimitUp::limitUpsInRow);
    const auto quotesOfNextDay = exchange.quotesOn (codesOf (shares), market::midnightOf (day + 1));
    for (size_t i = 0; i < shares.size(); ++i)
        shares[i].nextDay = quotesOfNextDay[i];
    return shares;
}

constexpr double rounding = 0.0005;                      // a price at its limit may differ from it by that

bool isAtUpperLimit (const v1::Dyna& quote) { return quote.last > 0 && quote.last >= quote.limitUp - rounding; }

// What became of a share on the day after it had closed at its upper limit, as the table tells it.
const char* whetherAtLimitAgain (const v1::Dyna& quote)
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

// How much each share changed on the next day, in percent. Suspended shares are left out.
std::vector<double> changesOnNextDay (const std::vector<LimitUp>& shares)
{
    std::vector<double> changes;
    for (const auto& share : shares)
        if (share.nextDay.last > 0)
            changes.push_back (share.nextDay.changePercent);
    return changes;
}

// On the day after these shares closed at their upper limit: adds how many rose, their average change, and how many closed at the limit again.
void addNextDayFacts (const std::vector<LimitUp>& shares, const std::vector<double>& changes, const std::string& dayName, FigureTable& table)
{
    if (changes.empty())
        return;
    const auto tradedCount = static_cast<double> (changes.size());       // without suspended shares, which have no change
    const auto percentOfTraded = [tradedCount] (int64_t count) { return market::fixedText (100 * count / tradedCount, 0) + "%"; };
    const auto risingCount = std::ranges::count_if (changes, [] (double change) { return change > 0; });
    const auto limitUpCount = std::ranges::count_if (shares, [] (const LimitUp& share) { return isAtUpperLimit (share.nextDay); });
    const double sum = std::accumulate (changes.begin(), changes.end(), 0.0);
    table.facts.push_back ({ dayName + "上涨", std::to_string (risingCount) + "只", "占" + percentOfTraded (risingCount) });
    table.facts.push_back (percentFact ((dayName + "平均涨跌").c_str(), sum / tradedCount));
    table.facts.push_back ({ "继续涨停", std::to_string (limitUpCount) + "只", "晋级率" + percentOfTraded (limitUpCount) });
}

// Names the share that was at its upper limit on most days in a row, the next day included.
FigureTable::Fact longestStreakFact (const Exchange& exchange, const std::vector<LimitUp>& shares)
{
    const auto countDays = [] (const LimitUp& share) { return share.limitUpsInRow + (isAtUpperLimit (share.nextDay) ? 1 : 0); };
    const auto longest = std::ranges::max_element (shares, {}, countDays);
    if (longest == shares.end())
        return shareFact (exchange, "连续涨停最久", {}, {});
    return shareFact (exchange, "连续涨停最久", longest->code, std::to_string (countDays (*longest)) + "天");
}

// Fills the table with shares that closed at their upper limit, and with how each was traded on the next day, which the titles call `dayName`.
void listNextDay (const Exchange& exchange, const std::vector<LimitUp>& shares, const std::string& dayName, FigureTable& table)
{
    const auto* titleOfPrice = dayName == "今日" ? "最新价" : "收盘价";      // today's price may still change
    table.columns = { { "连续涨停", Kind::number }, { dayName + "开盘", Kind::percent }, { dayName + "最高", Kind::percent }, { titleOfPrice, Kind::price },
                      { dayName + "涨跌", Kind::percent }, { "成交额", Kind::number }, { dayName } };     // { dayName }: whether at the limit again
    for (const auto& share : shares | std::views::take (maxTableRows))
    {
        const auto& quote = share.nextDay;
        const bool wasTraded = quote.last > 0;
        const auto changeTo = [&] (double price) { return valueIf (wasTraded, 100 * (price / quote.previousClose - 1)); };
        const std::vector<json::Value> cells { share.limitUpsInRow, changeTo (quote.open), changeTo (quote.high), valueIf (wasTraded, quote.last),
                                               changeTo (quote.last), valueIf (wasTraded, quote.amount), whetherAtLimitAgain (quote) };
        table.rows.push_back (rowOf (exchange, share.code, cells));
    }
}
}

// Lists the shares that closed at their upper limit on one trading day, and how they were traded on the next day, the newest with prices.
void rankLimitUps (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int numberOfNextDay = newestTradedDay (exchange), numberOfLimitUpDay = numberOfNextDay - 1;         // trading days are numbered
    const auto nextDay = market::midnightOf (numberOfNextDay);
    const auto limitUpDate = dayText (market::midnightOf (numberOfLimitUpDay));
    const auto nameOfNextDay = nextDay == market::beijingMidnight (exchange.now()) ? "今日" : "次日";
    const auto shares = limitUpsOf (exchange, numberOfLimitUpDay);
    const auto changes = changesOnNextDay (shares);
    table.note = limitUpDate + "收盘涨停的股票，上市初期不设涨跌幅的除外" + noteIfTooMany (shares.size(), "连续涨停最久");
    table.facts.push_back ({ limitUpDate + "涨停", std::to_string (shares.size()) + "只" });
    addNextDayFacts (shares, changes, nameOfNextDay, table);
    table.facts.push_back (longestStreakFact (exchange, shares));
    table.picture = pictureOfMoves (limitUpDate + "涨停的股票，" + dayText (nextDay) + "的涨跌", changes);
    listNextDay (exchange, shares, nameOfNextDay, table);
}

// The date of a limit-up, and by how many percent the share moved on the next day. Null: that day is still to come.
static FigureTable::Row rowOfLimitUp (const v1::HisQuote& limitUp, const v1::HisQuote* nextDay)
{
    const auto date = market::dateText (limitUp.time);
    if (nextDay == nullptr)
        return plainRow ({ date, json::null(), json::null(), json::null() });
    const auto changeTo = [nextDay] (double price) { return orNull (100 * (price / nextDay->previousClose - 1)); };
    return plainRow ({ date, changeTo (nextDay->open), changeTo (nextDay->high), changeTo (nextDay->close) });
}

// The trading day after one of these days, or null if it is still to come.
static const v1::HisQuote* findNextDay (const std::vector<v1::HisQuote>& days, const v1::HisQuote& day)
{
    const auto nextDay = std::ranges::upper_bound (days, day.time, {}, &v1::HisQuote::time);
    return nextDay != days.end() ? &*nextDay : nullptr;
}

// "，次日上涨2次": how often a share rose on the day after a limit-up. Empty if no such day has come.
static std::string textOnNextDays (const std::vector<v1::HisQuote>& limitUps, const std::vector<v1::HisQuote>& days)
{
    std::vector<v1::HisQuote> nextDays;
    for (const auto& limitUp : limitUps)
        if (const auto* nextDay = findNextDay (days, limitUp))
            nextDays.push_back (*nextDay);
    const auto risingCount = std::ranges::count_if (nextDays, [] (const v1::HisQuote& day) { return day.close > day.previousClose; });
    return nextDays.empty() ? "" : "，次日上涨" + std::to_string (risingCount) + "次";
}

// A table for a share's page: on which days of the last year it closed at its upper limit, and how it moved on the day after each.
Background backgroundOfLimitUps (Library& library, const std::string& code)
{
    constexpr size_t rowsShown = 10;
    const auto& share = *library.exchange.find (code);
    const auto tomorrow = library.exchange.now() + market::secondsPerDay;
    const auto days = library.exchange.dayBars (code, daysOfBackground, tomorrow);
    auto limitUps = days;
    std::erase_if (limitUps, [&share] (const v1::HisQuote& day) { return ! market::isLimitUp (day, share); });
    if (limitUps.empty())
        return {};
    FigureTable table;
    table.title = "近一年涨停" + std::to_string (limitUps.size()) + "次" + textOnNextDays (limitUps, days);
    table.columns = { { "日期" }, { "次日开盘", Kind::percent }, { "次日最高", Kind::percent }, { "次日收盘", Kind::percent } };
    for (const auto& limitUp : limitUps | std::views::reverse | std::views::take (rowsShown))
        table.rows.push_back (rowOfLimitUp (limitUp, findNextDay (days, limitUp)));
    return { table };
}
}
