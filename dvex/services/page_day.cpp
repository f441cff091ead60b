// A day in one answer, as far as it has come: how the indices went, how broadly, which sectors led and why, and who reached the limit. Its
// figures are those of the program's lists.
#include <algorithm>
#include <array>

#include "market/LimitUps.h"
#include "services/PageFigures.h"
#include "services/Pools.h"
#include "services/Sectors.h"

namespace service
{
namespace
{
using market::Exchange;

// What all shares traded is the sum of these two.
constexpr std::array markets { "SH000001", "SZ399106" };

// The trading day that a page means: the latest one, or an earlier one. Days of which the exchange has no prices any more are refused.
int64_t tradingDayOf (const Exchange& exchange, int64_t asked)
{
    const auto latest = exchange.currentDay();
    if (asked == 0 || asked >= latest)
        return latest;
    if (asked < exchange.tradingDays().front())
        throw std::runtime_error ("no figures of " + market::dateText (asked));
    return market::midnightOf (market::tradingDayNumber (asked));        // of a Sunday: the Friday before
}

// The trading day before `day`. The first day of the exchange's calendar has none, and stands for itself.
int64_t dayBefore (const Exchange& exchange, int64_t day)
{
    const auto days = exchange.tradingDays();
    const auto place = std::ranges::lower_bound (days, day);
    return place != days.begin() ? place[-1] : day;
}

// All shares except the examples. What an example does depends on the day on which the program was started; figures of the whole market mustn't.
std::vector<std::string> countedShares (const Exchange& exchange)
{
    auto codes = allShareCodes (exchange);
    std::erase_if (codes, [&] (const std::string& code) { return exchange.hasStagedDays (code); });
    return codes;
}

//----------------------------------------------------------------------------------------------------------------------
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
        { "code", code },
        { "name", exchange.find (code)->name },
        { "last", bar.close },
        { "change", changeOf (bar) },
        { "previousClose", bar.previousClose },
        { "amount", bar.amount },
        { "amountBefore", bars.size() > 1 ? bars[0].amount : 0 },
        { "volumeRatio", exchange.snapshot (code).quote.volumeRatio },
        { "points", points } };
}

// The money for which all shares were traded on this day, and on the day before.
json::Value turnoverOf (const SharesOfDay& shares)
{
    double amount = 0, before = 0;
    for (const auto* code : markets)
    {
        const auto bars = barsOfTwoDays (shares, code);
        amount += bars.back().amount;
        before += bars.front().amount;
    }
    return json::Object { { "amount", amount }, { "amountBefore", before } };
}

// How many shares rose, fell, stayed level, and stand at the limit of what they may rise or fall in a day.
json::Value breadthOf (const SharesOfDay& shares)
{
    std::vector<double> changes;
    int rising = 0, falling = 0, level = 0;
    int limitUp = 0, limitDown = 0;
    for (const auto& quote : shares.quotes)
    {
        changes.push_back (quote.changePercent);
        rising += quote.changePercent > 0;
        falling += quote.changePercent < 0;
        level += quote.changePercent == 0;
        limitUp += quote.limitUp > 0 && quote.last >= quote.limitUp;
        limitDown += quote.limitDown > 0 && quote.last <= quote.limitDown;
    }
    return json::Object { { "steps", histogramOf (changes) }, { "rising", rising }, { "falling", falling }, { "level", level },
                          { "limitUp", limitUp }, { "limitDown", limitDown } };
}

//----------------------------------------------------------------------------------------------------------------------
// Industries or concepts with trade on this day. Sectors whose shares are all suspended have no figures to compare.
std::vector<Sector> tradedSectors (const SharesOfDay& shares, v1::eBlockType type)
{
    auto sectors = readSectors (shares, type, weekOfSectors);
    std::erase_if (sectors, [&] (const Sector& sector)
    {
        return sector.traded.empty() || sector.bars.empty() || sector.bars.back().time != shares.day;
    });
    return sectors;
}

// What the summary of a day shows of a sector. Its leader is the share that rose most.
json::Value sectorCard (const Sector& sector)
{
    const auto* leader = *std::ranges::max_element (sector.traded, {}, &v1::Dyna::changePercent);
    return json::Object {
        { "code", sector.block->code },
        { "name", sector.block->name },
        { "change", sector.change() },
        { "change5Days", sector.change5Days() },
        { "rising", sector.rising },
        { "falling", sector.falling },
        { "net", sector.mainForceNet() },
        { "leader", stockCard (*leader) } };
}

// The five best and the five worst sectors by one figure, such as the change of the day.
json::Value endsOf (std::vector<Sector> sectors, double (Sector::*figure)() const)
{
    constexpr size_t most = 5;
    const auto shown = std::min (most, sectors.size());
    std::ranges::stable_sort (sectors, std::greater(), figure);
    json::Array best, worst;
    for (size_t i = 0; i < shown; ++i)
    {
        best.add (sectorCard (sectors[i]));
        worst.add (sectorCard (sectors[sectors.size() - 1 - i]));
    }
    return json::Object { { "best", best }, { "worst", worst } };
}

//----------------------------------------------------------------------------------------------------------------------
// The shares that reached a limit of the day's prices: those at the upper limit, those that fell back from it, and those at the lower limit.
json::Value limitUpsOf (const SharesOfDay& shares)
{
    struct Held { const v1::Dyna* quote; int daysInRow; };
    std::vector<Held> held;
    json::Array opened, lowest;
    for (const auto& quote : shares.quotes)
    {
        const bool hasReachedUpperLimit = quote.limitUp > 0 && quote.high >= quote.limitUp;
        const bool isAtUpperLimit = hasReachedUpperLimit && quote.last >= quote.limitUp;
        if (isAtUpperLimit)
            held.push_back ({ &quote, 1 + market::countLimitUpsBefore (shares.exchange, quote.code, shares.day) });
        else if (hasReachedUpperLimit)
            opened.add (stockCard (quote));
        if (quote.limitDown > 0 && quote.last <= quote.limitDown)
            lowest.add (stockCard (quote));
    }
    std::ranges::stable_sort (held, std::greater(), &Held::daysInRow);

    json::Array heldCards;
    for (const auto& [quote, daysInRow] : held)
    {
        const auto* industry = shares.exchange.industryOf (quote->code);
        heldCards.add (stockCard (*quote).add ("days", daysInRow).add ("industry", industry != nullptr ? industry->name : ""));
    }
    return json::Object { { "held", heldCards }, { "opened", opened }, { "lowest", lowest } };
}
}

//======================================================================================================================
// How far the trade of a day has come, as pages know it. Before the first auction is over, no share has a price.
static std::string_view stateOf (int64_t day, int64_t now)
{
    if (now < day + market::clock_times::auctionEnd)
        return "before";
    return now < day + market::clock_times::close ? "running" : "closed";
}

// Sums up a trading day for pages: indices, turnover, sectors, and shares at their limits. Before the first trade of a day there are only its dates.
json::Value makeDaySummary (Library& library, int64_t asked)
{
    const auto& exchange = library.exchange;
    const auto now = exchange.now();
    const auto today = market::beijingMidnight (now);
    const auto day = tradingDayOf (exchange, asked);
    const auto state = stateOf (day, now);
    json::Object answer {
        { "date", market::dateText (day) },
        { "before", market::dateText (dayBefore (exchange, day)) },
        { "isPresent", today == day },
        { "opens", market::isTradingDay (today) },       // `day` may be an earlier one
        { "time", market::timeText (now).substr (11, 5) },               // "10:30"
        { "state", state } };
    if (state == "before")
        return answer;

    const SharesOfDay shares (exchange, countedShares (exchange), day);
    json::Array indices;
    for (const auto* code : { "SH000001", "SZ399001", "SZ399006", "SH000300" })
        indices.add (indexRecord (shares, code));
    const auto industries = tradedSectors (shares, v1::eBlockType::industry);
    const auto concepts = tradedSectors (shares, v1::eBlockType::conceptBlock);
    answer.add ("indices", indices);
    answer.add ("turnover", turnoverOf (shares));
    answer.add ("breadth", breadthOf (shares));
    answer.add ("tiles", heatMapOf (industries));
    answer.add ("industries", endsOf (industries, &Sector::change));
    answer.add ("money", endsOf (industries, &Sector::mainForceNet));
    answer.add ("concepts", endsOf (concepts, &Sector::change));
    answer.add ("limitUps", limitUpsOf (shares));
    return answer;
}

// For each minute of a day the money for which all shares had been traded since the opening.
static json::Array turnoverByMinute (const Exchange& exchange, int64_t day)
{
    std::vector<double> turnover;
    for (const auto* code : markets)
    {
        const auto amounts = exchange.amounts (code, day);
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
json::Value makeTurnover (const Exchange& exchange, int64_t asked)
{
    const auto day = tradingDayOf (exchange, asked);
    return json::Object { { "sums", turnoverByMinute (exchange, day) }, { "sumsBefore", turnoverByMinute (exchange, dayBefore (exchange, day)) } };
}
}
