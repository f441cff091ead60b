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

// The trading day that a page means: the latest if it names none, and Friday if it names a Sunday. Days before the oldest prices are refused.
int64_t tradingDayOf (const Exchange& exchange, int64_t wantedDay)
{
    const auto latest = exchange.currentDay();
    if (wantedDay == 0 || wantedDay >= latest)
        return latest;
    if (wantedDay < exchange.tradingDays().front())
        throw std::runtime_error ("no figures of " + market::dateText (wantedDay));
    return market::midnightOf (market::tradingDayNumber (wantedDay));
}

// The trading day before `day`, or `day` itself if the exchange has no earlier prices.
int64_t dayBefore (const Exchange& exchange, int64_t day)
{
    const auto days = exchange.tradingDays();
    const auto place = std::ranges::lower_bound (days, day);
    return place != days.begin() ? *std::prev (place) : day;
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

// An index on one day: where it stands, what was traded, and its line by the minute.
json::Value indexRecord (const SharesOfDay& shares, const std::string& code)
{
    const auto& exchange = shares.exchange;
    json::Array points;
    for (const auto& minute : exchange.minutes (code, shares.day).minutes)
        points.add (minute.close);

    const auto bars = barsOfTwoDays (shares, code);
    const auto& bar = bars.back();
    return json::Object {
        { "code", code }, { "name", exchange.find (code)->name }, { "last", bar.close }, { "change", changeOf (bar) },
        { "previousClose", bar.previousClose }, { "amount", bar.amount }, { "amountBefore", bars.size() > 1 ? bars[0].amount : 0 },
        { "volumeRatio", exchange.snapshot (code).quote.volumeRatio }, { "points", points } };
}

// The money for which all shares were traded on this day, and on the day before.
json::Value turnoverOf (const SharesOfDay& shares)
{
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

// How many shares rose, fell, stayed level, and stand at the limit of what they may rise or fall in a day, with a histogram of all changes.
json::Value breadthOf (const SharesOfDay& shares)
{
    std::vector<double> changes;
    for (const auto& quote : shares.quotes)
        changes.push_back (quote.changePercent);
    return json::Object {
        { "steps", histogramOf (changes) }, { "rising", std::ranges::count_if (changes, [] (double change) { return change > 0; }) },
        { "falling", std::ranges::count_if (changes, [] (double change) { return change < 0; }) }, { "level", std::ranges::count (changes, 0) },
        { "limitUp", std::ranges::count_if (shares.quotes, isAtUpperLimit) },
        { "limitDown", std::ranges::count_if (shares.quotes, isAtLowerLimit) } };
}

// Industries or concepts with trade on this day. Sectors whose shares are all suspended have no figures to compare.
std::vector<Sector> tradedSectors (const SharesOfDay& shares, v1::eBlockType type)
{
    auto sectors = readSectors (shares, type, tradingDaysOfWeek);
    std::erase_if (sectors, [] (const Sector& sector) { return sector.traded.empty() || sector.bars.empty(); });
    std::erase_if (sectors, [&] (const Sector& sector) { return sector.bars.back().time != shares.day; });
    return sectors;
}

// What the summary of a day shows of a sector. Its leader is the share that rose most.
json::Value sectorCard (const Sector& sector)
{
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

// How far the trade of a day has come, in the words of pages. No share has a price before the first auction is over.
static std::string_view stateOfTrade (int64_t day, int64_t now)
{
    if (now < day + market::clock_times::auctionEnd)
        return "before";
    return now < day + market::clock_times::close ? "running" : "closed";
}

// Adds to the summary of a day how the indices, the sectors and the shares did.
static void addResults (json::Object& summary, const SharesOfDay& shares)
{
    json::Array indices;
    for (const auto* code : { "SH000001", "SZ399001", "SZ399006", "SH000300" })
        indices.add (indexRecord (shares, code));
    const auto industries = tradedSectors (shares, v1::eBlockType::industry);
    const auto concepts = tradedSectors (shares, v1::eBlockType::conceptBlock);
    summary.add ("indices", indices).add ("turnover", turnoverOf (shares)).add ("breadth", breadthOf (shares));
    summary.add ("tiles", heatMapOf (industries)).add ("industries", bestAndWorst (industries, &Sector::change));
    summary.add ("money", bestAndWorst (industries, &Sector::netPurchases)).add ("concepts", bestAndWorst (concepts, &Sector::change));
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

// The money for which all shares were traded from the opening of a day up to each of its minutes.
static json::Array turnoverByMinute (const Exchange& exchange, int64_t day)
{
    std::vector<double> turnover;
    for (const auto* index : indicesOfAllShares)
    {
        const auto amounts = exchange.amounts (index, day);
        turnover.resize (std::max (turnover.size(), amounts.size()));
        double sinceOpening = 0;
        for (size_t minute = 0; minute < amounts.size(); ++minute)
        {
            sinceOpening += amounts[minute];
            turnover[minute] += sinceOpening;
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
