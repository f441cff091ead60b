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

// On how many trading days in a row, up to and including this one, a share closed at its upper limit. This is the
// highest price that the exchange allows on a day, such as 10% above the last close.
int countLimitUpsInRow (const Exchange& exchange, const std::string& code, int day)
{
    // Get the share's latest bar, which holds the prices of a day. It is older if the share wasn't traded on this day.
    const auto nextMidnight = market::midnightOf (day) + market::secondsPerDay;
    const auto latestBar = exchange.dayBars (code, 1, nextMidnight);
    const bool wasTraded = ! latestBar.empty() && market::tradingDayNumber (latestBar[0].time) == day;

    // All days before the next midnight are counted, so this day is, too.
    const bool closedAtLimit = wasTraded && market::isLimitUp (latestBar[0], *exchange.find (code));
    return closedAtLimit ? market::countLimitUpsBefore (exchange, code, nextMidnight) : 0;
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

// Adds facts that stand above a table of shares that closed at their upper limit, the highest price that the exchange
// allows on a day. They say how these shares did on the next day, which the page calls `dayName`.
void addNextDayFacts (const std::vector<LimitUp>& shares, const std::vector<double>& changes, const std::string& dayName, FigureTable& table)
{
    if (changes.empty())
        return;

    // Only shares that were traded on the next day have a change. The others don't count.
    const auto tradedCount = static_cast<double> (changes.size());
    const auto percentOfTraded = [tradedCount] (int64_t count) { return market::fixedText (100 * count / tradedCount, 0) + "%"; };
    const auto risingCount = std::ranges::count_if (changes, [] (double change) { return change > 0; });
    const auto limitUpCount = std::ranges::count_if (shares, [] (const LimitUp& share) { return isAtUpperLimit (share.nextDay); });
    const double sumOfChanges = std::accumulate (changes.begin(), changes.end(), 0.0);

    // How many rose, by how many percent all changed on average, and how many were at their upper limit again.
    table.facts.push_back ({ dayName + "上涨", std::to_string (risingCount) + "只", "占" + percentOfTraded (risingCount) });
    table.facts.push_back (percentFact ((dayName + "平均涨跌").c_str(), sumOfChanges / tradedCount));
    table.facts.push_back ({ "继续涨停", std::to_string (limitUpCount) + "只", "晋级率" + percentOfTraded (limitUpCount) });
}

// Names the share that was at its upper limit on the most trading days in a row. The upper limit is the highest price
// that the exchange allows for a share on a day.
FigureTable::Fact longestStreakFact (const Exchange& exchange, const std::vector<LimitUp>& shares)
{
    // For example, `limitUpsInRow` counts 5 days until Monday, and `nextDay` has the prices of Tuesday. If the share is
    // at its upper limit on Tuesday, too, that makes 6 days.
    const auto countDays = [] (const LimitUp& share) { return share.limitUpsInRow + (isAtUpperLimit (share.nextDay) ? 1 : 0); };
    const auto longest = std::ranges::max_element (shares, {}, countDays);

    // If there are no shares, the page shows "--" in place of a name.
    if (longest == shares.end())
        return shareFact (exchange, "连续涨停最久", {}, {});
    return shareFact (exchange, "连续涨停最久", longest->code, std::to_string (countDays (*longest)) + "天");
}

// Fills a table with shares that closed at their upper limit, the highest price that the exchange allows on a day, and
// with how each did on the next day. The titles call that day `dayName`: "今日" (today) or "次日" (the next day).
void listNextDay (const Exchange& exchange, const std::vector<LimitUp>& shares, const std::string& dayName, FigureTable& table)
{
    // Today's price is called the latest one, as it may still change. That of an earlier day is the closing price.
    const auto* titleOfPrice = dayName == "今日" ? "最新价" : "收盘价";

    // The titles of the seven columns: days at the limit in a row, opening, highest price, last price, change, money of
    // all trades, and whether the share was at its limit again. The title of the last column is the name of the day.
    table.columns = { { "连续涨停", Kind::number }, { dayName + "开盘", Kind::percent }, { dayName + "最高", Kind::percent }, { titleOfPrice, Kind::price },
                      { dayName + "涨跌", Kind::percent }, { "成交额", Kind::number }, { dayName } };

    for (const auto& share : shares | std::views::take (maxTableRows))
    {
        // If the share wasn't traded on the next day, the cells for its prices stay empty.
        const auto& quote = share.nextDay;
        const bool wasTraded = quote.last > 0;

        // The opening and the highest price are shown as changes in percent, compared with the close of the day before.
        const auto changeTo = [&] (double price) { return valueIf (wasTraded, 100 * (price / quote.previousClose - 1)); };

        // The seven cells of a row, in the order of the titles.
        const std::vector<json::Value> cells { share.limitUpsInRow, changeTo (quote.open), changeTo (quote.high), valueIf (wasTraded, quote.last),
                                               changeTo (quote.last), valueIf (wasTraded, quote.amount), whetherAtLimitAgain (quote) };
        table.rows.push_back (rowOf (exchange, share.code, cells));
    }
}
}

// Fills a table of a web page with shares that closed at their upper limit, the highest price that the exchange allows
// on a day, and with how they did on the next day. This next day is the newest one with prices.
void rankLimitUps (Library& library, const std::string&, FigureTable& table)
{
    // Trading days are numbered without gaps, so the one before Monday is Friday.
    const auto& exchange = library.exchange;
    const int numberOfNextDay = newestTradedDay (exchange), numberOfLimitUpDay = numberOfNextDay - 1;
    const auto nextDay = market::midnightOf (numberOfNextDay);
    const auto limitUpDate = dayText (market::midnightOf (numberOfLimitUpDay));

    // Texts call the next day "今日" (today) or "次日" (the next day).
    const auto nameOfNextDay = nextDay == market::beijingMidnight (exchange.now()) ? "今日" : "次日";

    const auto shares = limitUpsOf (exchange, numberOfLimitUpDay);
    const auto changes = changesOnNextDay (shares);

    // The note says that new shares are left out: in their first days, they have no limit.
    table.note = limitUpDate + "收盘涨停的股票，上市初期不设涨跌幅的除外" + noteIfTooMany (shares.size(), "连续涨停最久");

    // The facts above the table: how many shares there are, how they did on the next day, and which of them has been at
    // its limit for most days in a row.
    table.facts.push_back ({ limitUpDate + "涨停", std::to_string (shares.size()) + "只" });
    addNextDayFacts (shares, changes, nameOfNextDay, table);
    table.facts.push_back (longestStreakFact (exchange, shares));

    // The picture shows how many of them rose or fell by how much on the next day.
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

// Makes a table on one share, for the side of a web page. It lists the share's limit-ups of the last year: days on
// which it closed at the highest price that the exchange allows. With each stands how the share did on the next day.
Background backgroundOfLimitUps (Library& library, const std::string& code)
{
    constexpr size_t rowsShown = 10;

    // Read the prices of each day before tomorrow, so that today is included.
    const auto& share = *library.exchange.find (code);
    const auto tomorrow = library.exchange.now() + market::secondsPerDay;
    const auto days = library.exchange.dayBars (code, daysOfBackground, tomorrow);

    // Of these days, keep the limit-ups.
    auto limitUps = days;
    std::erase_if (limitUps, [&share] (const v1::HisQuote& day) { return ! market::isLimitUp (day, share); });
    if (limitUps.empty())
        return {};

    // The title says how many there were, and how often the share rose on the next day.
    FigureTable table;
    table.title = "近一年涨停" + std::to_string (limitUps.size()) + "次" + textOnNextDays (limitUps, days);

    // The columns: the date, and the changes to the first, the highest and the last price of the next day.
    table.columns = { { "日期" }, { "次日开盘", Kind::percent }, { "次日最高", Kind::percent }, { "次日收盘", Kind::percent } };

    // The newest limit-up comes first.
    for (const auto& limitUp : limitUps | std::views::reverse | std::views::take (rowsShown))
        table.rows.push_back (rowOfLimitUp (limitUp, findNextDay (days, limitUp)));
    return { table };
}
}
