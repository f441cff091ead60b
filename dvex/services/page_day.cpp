// A trading day in one answer: how the indices went, how broadly, which sectors led, and which shares reached their limits.
#include <algorithm>
#include <array>
#include <map>
#include <ranges>

#include "market/LimitUps.h"
#include "services/PageFigures.h"
#include "services/Pools.h"
#include "services/Sectors.h"

namespace service
{
namespace
{
using market::Exchange;

constexpr std::array indicesOfAllShares { "SH000001", "SZ399106" };      // in Shanghai and in Shenzhen

// Finds the trading day whose figures a page gets. At weekends and on holidays, shares aren't traded: for a Sunday, the
// page gets the figures of Friday.
int64_t tradingDayOf (const Exchange& exchange, int64_t wantedDay)
{
    // The page names no day (0), or one that is still to come.
    const auto latest = exchange.currentDay();
    if (wantedDay == 0 || wantedDay >= latest)
        return latest;

    const auto oldest = exchange.tradingDays().front();
    if (wantedDay < oldest)
        throw std::runtime_error ("no figures of " + market::dateText (wantedDay));

    // This is the number of the latest trading day up to the wanted one.
    const int dayNumber = market::tradingDayNumber (wantedDay);
    return market::midnightOf (dayNumber);
}

// Finds the last trading day before `day`: weekends and holidays don't count. If the exchange knows no earlier day, the
// result is `day` itself.
int64_t dayBefore (const Exchange& exchange, int64_t day)
{
    // All days are given by the time of their midnight, and the list is sorted.
    const auto tradingDays = exchange.tradingDays();
    const auto placeOfDay = std::ranges::lower_bound (tradingDays, day);
    return placeOfDay != tradingDays.begin() ? *std::prev (placeOfDay) : day;
}

// Lists the codes of the shares that count in the summary of a trading day.
std::vector<std::string> sharesForSummary (const Exchange& exchange)
{
    auto codes = allShareCodes (exchange);

    // Leave out a few shares for which the simulated exchange makes up a rare event, such as a stop of trade, around
    // the day of its start. With a start on another day, the summary of past days would change.
    std::erase_if (codes, [&] (const std::string& code) { return exchange.showsRareEvent (code); });
    return codes;
}

// The bars of a security on the day before and on this day. On its first day it has only one.
std::vector<v1::HisQuote> barsOfTwoDays (const SharesOfDay& shares, const std::string& code)
{
    return shares.exchange.dayBars (code, 2, shares.day + market::secondsPerDay);
}

// Writes how a stock index did on a day, for a web page. An index sums up the prices of many shares.
json::Value indexRecord (const SharesOfDay& shares, const std::string& code)
{
    const auto& exchange = shares.exchange;

    // The page draws a line through the prices of all minutes.
    json::Array points;
    for (const auto& minute : exchange.minutes (code, shares.day).minutes)
        points.add (minute.close);

    // The day before is missing if the prices of the index only begin on this day.
    const auto days = barsOfTwoDays (shares, code);
    const auto& day = days.back();
    const double amountBefore = days.size() > 1 ? days[0].amount : 0;

    // The volume ratio compares the trade of today with that of the days before, even if the wanted day is a past one.
    return json::Object {
        { "code", code }, { "name", exchange.find (code)->name }, { "last", day.close }, { "change", changeOf (day) },
        { "previousClose", day.previousClose }, { "amount", day.amount }, { "amountBefore", amountBefore },
        { "volumeRatio", exchange.snapshot (code).quote.volumeRatio }, { "points", points } };
}

// Adds up the money for which all shares were traded on a day, and on the day before.
json::Value turnoverOf (const SharesOfDay& shares)
{
    // One index sums up all shares in Shanghai, the other one all in Shenzhen.
    double amount = 0, amountBefore = 0;
    for (const auto* marketIndex : indicesOfAllShares)
    {
        const auto bars = barsOfTwoDays (shares, marketIndex);
        amount += bars.back().amount;
        amountBefore += bars.front().amount;
    }
    return json::Object { { "amount", amount }, { "amountBefore", amountBefore } };
}

// Whether a share stands at the highest or lowest price that is allowed on this day. New shares have no such limits.
bool isAtUpperLimit (const v1::Dyna& quote) { return quote.limitUp > 0 && quote.last >= quote.limitUp; }
bool isAtLowerLimit (const v1::Dyna& quote) { return quote.limitDown > 0 && quote.last <= quote.limitDown; }
bool hasFallenFromUpperLimit (const v1::Dyna& quote) { return quote.limitUp > 0 && quote.high >= quote.limitUp && quote.last < quote.limitUp; }

// Counts how many shares rose, fell and stayed level on a day, which tells whether the whole market moved or only a few
// shares. "limitUp" and "limitDown" count the shares that rose or fell as far as the exchange allows in a day.
json::Value breadthOf (const SharesOfDay& shares)
{
    std::vector<double> changes;
    for (const auto& quote : shares.quotes)
        changes.push_back (quote.changePercent);

    // The histogram tells how many shares changed by 1 to 3 percent, by 3 to 5 percent, and so on.
    const auto histogram = histogramOf (changes);
    const auto rising = std::ranges::count_if (changes, [] (double change) { return change > 0; });
    const auto falling = std::ranges::count_if (changes, [] (double change) { return change < 0; });
    return json::Object {
        { "steps", histogram }, { "rising", rising }, { "falling", falling }, { "level", std::ranges::count (changes, 0) },
        { "limitUp", std::ranges::count_if (shares.quotes, isAtUpperLimit) },
        { "limitDown", std::ranges::count_if (shares.quotes, isAtLowerLimit) } };
}

// Finds the sectors of one type that were traded on this day, for the page that sums it up. They are industries, or
// concepts: groups of shares with a common theme, such as artificial intelligence.
std::vector<Sector> tradedSectors (const SharesOfDay& shares, v1::eBlockType type)
{
    // A bar has the prices of one day. The page also shows the change within a week, so the bars of a week are read.
    auto sectors = readSectors (shares, type, tradingDaysOfWeek);

    // If all shares of a sector are suspended from trade, it has no figures to compare.
    std::erase_if (sectors, [] (const Sector& sector) { return sector.traded.empty() || sector.bars.empty(); });

    // If the latest bar is of an earlier day, there are no prices of this day.
    std::erase_if (sectors, [&] (const Sector& sector) { return sector.bars.back().time != shares.day; });
    return sectors;
}

// Describes a sector (a group of shares, such as an industry) for the page that sums up a day. Its leader is the share
// that rose most. "net" is what large investors paid for its shares, less what they got by selling some.
json::Value sectorCard (const Sector& sector)
{
    // There always is a leader: sectors without traded shares were left out before.
    const auto* leader = *std::ranges::max_element (sector.traded, {}, &v1::Dyna::changePercent);
    return json::Object {
        { "code", sector.block->code }, { "name", sector.block->name }, { "change", sector.change() }, { "change5Days", sector.change5Days() },
        { "rising", sector.rising }, { "falling", sector.falling }, { "net", sector.netPurchases() }, { "leader", stockCard (*leader) } };
}

// The five best and the five worst sectors by one figure, such as the change of the day.
json::Value bestAndWorst (std::vector<Sector> sectors, double (Sector::*figure)() const)
{
    const auto shown = std::min<size_t> (5, sectors.size());
    std::ranges::stable_sort (sectors, std::greater(), figure);
    json::Array best, worst;
    for (size_t i = 0; i < shown; ++i)
    {
        best.add (sectorCard (sectors[i]));
        worst.add (sectorCard (sectors[sectors.size() - 1 - i]));
    }
    return json::Object { { "best", best }, { "worst", worst } };
}

// Lists the shares that are at their upper limit, the highest price that the exchange allows on a day, such as 10% above
// the last close. Those that have been there on most days in a row come first.
json::Array sharesAtUpperLimit (const SharesOfDay& shares)
{
    // A card is what a web page shows of a share. The map puts the largest number of days first.
    std::multimap<int, json::Value, std::greater<>> cardsByDays;
    for (const auto& quote : shares.quotes)
    {
        if (! isAtUpperLimit (quote))
            continue;

        // The present day counts, too.
        const int daysInRow = 1 + market::countLimitUpsBefore (shares.exchange, quote.code, shares.day);
        const auto* industry = shares.exchange.industryOf (quote.code);
        const auto industryName = industry != nullptr ? industry->name : "";
        cardsByDays.emplace (daysInRow, stockCard (quote).add ("days", daysInRow).add ("industry", industryName));
    }
    return json::Array (cardsByDays | std::views::values);
}

// The exchange lets a share rise or fall only up to a limit each day, such as 10%. Lists the shares at the upper limit
// ("held"), those that have been there and fallen again ("opened"), and those at the lower limit ("lowest").
json::Value sharesAtLimits (const SharesOfDay& shares)
{
    json::Array opened, lowest;
    for (const auto& quote : shares.quotes)
    {
        if (hasFallenFromUpperLimit (quote))
            opened.add (stockCard (quote));
        if (isAtLowerLimit (quote))
            lowest.add (stockCard (quote));
    }
    return json::Object { { "held", sharesAtUpperLimit (shares) }, { "opened", opened }, { "lowest", lowest } };
}
}

// Tells a page how far the trade of a day has come. An auction before the opening finds the first prices of the day:
// until it has ended, the page has nothing to show.
static std::string_view stateOfTrade (int64_t midnight, int64_t now)
{
    if (now < midnight + market::clock_times::auctionEnd)
        return "before";
    return now < midnight + market::clock_times::close ? "running" : "closed";
}

// Adds to the summary of a day how the indices, the sectors and the shares did. Sectors are groups of shares:
// industries, and concepts, whose companies have a theme in common.
static void addResults (json::Object& summary, const SharesOfDay& shares)
{
    // The main indices of Shanghai and Shenzhen, that of young companies, and that of the 300 largest companies
    json::Array indices;
    for (const auto* code : { "SH000001", "SZ399001", "SZ399006", "SH000300" })
        indices.add (indexRecord (shares, code));
    const auto industries = tradedSectors (shares, v1::eBlockType::industry);
    const auto concepts = tradedSectors (shares, v1::eBlockType::conceptBlock);

    // The turnover is the money for which shares were traded. The breadth is how many of them rose and fell.
    summary.add ("indices", indices).add ("turnover", turnoverOf (shares)).add ("breadth", breadthOf (shares));

    // The tiles form a heat map. "money" has the industries of which large investors bought most, and sold most.
    summary.add ("tiles", heatMapOf (industries)).add ("industries", bestAndWorst (industries, &Sector::change));
    summary.add ("money", bestAndWorst (industries, &Sector::netPurchases)).add ("concepts", bestAndWorst (concepts, &Sector::change));

    // The shares at the highest price that the exchange allows on this day, and also those at the lowest
    summary.add ("limitUps", sharesAtLimits (shares));
}

// Sums up for a page how the stock market did on a day. The first prices of a day come from an auction in the morning.
// Until it ends, the summary has no results.
json::Value makeDaySummary (Library& library, int64_t wantedDay)
{
    const auto& exchange = library.exchange;
    const auto now = exchange.now(), today = market::beijingMidnight (now);
    const auto day = tradingDayOf (exchange, wantedDay), timeOfFirstPrices = day + market::clock_times::auctionEnd;
    const bool opensToday = market::isTradingDay (today);

    // "date" is the day of this summary, and "before" is the trading day before "date". While this summary has no
    // results, pages show the summary of "before" instead. "opens" is false if the exchange stays closed today.
    json::Object summary {
        { "date", market::dateText (day) }, { "before", market::dateText (dayBefore (exchange, day)) }, { "isPresent", day == today },
        { "opens", opensToday }, { "time", market::clockText (now) }, { "state", stateOfTrade (day, now) } };
    if (now >= timeOfFirstPrices)
        addResults (summary, SharesOfDay (exchange, sharesForSummary (exchange), day));
    return summary;
}

// For a chart of the turnover on a day: for how much money all shares were traded from the opening up to each minute.
static json::Array turnoverByMinute (const Exchange& exchange, int64_t day)
{
    // Shares are traded in Shanghai and in Shenzhen. For each of the two, an index stands for all shares there.
    std::vector<double> turnover;
    for (const auto* index : indicesOfAllShares)
    {
        const auto moneyOfEachMinute = exchange.amounts (index, day);
        turnover.resize (std::max (turnover.size(), moneyOfEachMinute.size()));
        double moneySinceOpening = 0;
        for (size_t minute = 0; minute < moneyOfEachMinute.size(); ++minute)
        {
            moneySinceOpening += moneyOfEachMinute[minute];
            turnover[minute] += moneySinceOpening;
        }
    }
    return json::Array (turnover);
}

// The turnover of all shares minute by minute, on a day and on the day before.
json::Value makeTurnover (const Exchange& exchange, int64_t wantedDay)
{
    const auto day = tradingDayOf (exchange, wantedDay);
    return json::Object { { "sums", turnoverByMinute (exchange, day) }, { "sumsBefore", turnoverByMinute (exchange, dayBefore (exchange, day)) } };
}
}
