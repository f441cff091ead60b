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

// The trading day that a page means: the latest one, or an earlier one. It is refused where the exchange has no prices any more.
int64_t tradingDayOf (const Exchange& exchange, int64_t asked)
{
    const auto latest = exchange.currentDay();
    if (asked == 0 || asked >= latest)
        return latest;
    if (asked < exchange.tradingDays().front())
        throw std::runtime_error ("no figures of " + market::dateText (asked));
    return market::midnightOf (market::dayNumber (asked));
}

// The trading day before `day`. The first day of the calendar has none, and stands for itself.
int64_t dayBefore (const std::vector<int64_t>& days, int64_t day)
{
    const auto place = std::ranges::lower_bound (days, day);
    return place != days.begin() ? place[-1] : day;
}

// All shares except the examples. What an example does depends on the day on which the program was started; figures of the whole market mustn't.
std::vector<std::string> countedShares (const Exchange& exchange)
{
    auto codes = allShares (exchange);
    std::erase_if (codes, [&] (const std::string& code) { return exchange.isExample (code); });
    return codes;
}

//----------------------------------------------------------------------------------------------------------------------
// The day's bar and the one before it.
// The bar of the day that is told of, after the one before it. A security in its first day has only one.
std::vector<v1::HisQuote> twoBars (const SharesOfDay& shares, const std::string& code)
{
    return shares.exchange.dayBars (code, 2, shares.day + market::secondsPerDay);
}

// An index on the day: where it stands, what was traded, and its line by the minute.
json::Value indexRecord (const SharesOfDay& shares, const std::string& code)
{
    const auto& exchange = shares.exchange;
    json::Array points;
    for (const auto& minute : exchange.minutes (code, shares.day).minutes)
        points.add (minute.close);

    const auto bars = twoBars (shares, code);
    const auto& bar = bars.back();
    return json::Object {
        { "code", code },
        { "name", exchange.find (code)->name },
        { "last", bar.close },
        { "change", changeOf (bar) },
        { "previousClose", bar.previousClose },
        { "amount", bar.amount },
        { "amountBefore", bars.size() > 1 ? bars[0].amount : 0 },
        { "volumeRatio", exchange.moment (code).quote.volumeRatio },
        { "points", points } };
}

// The money for which all shares were traded on this day, and on the day before.
json::Value turnoverOf (const SharesOfDay& shares)
{
    double amount = 0, before = 0;
    for (const auto* code : markets)
    {
        const auto bars = twoBars (shares, code);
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
    return json::Object { { "steps", movesOf (changes) }, { "rising", rising }, { "falling", falling }, { "level", level },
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
        { "net", sector.mainNet() },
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
// The shares that reached a limit of the day's prices. `held` are at the upper limit now, those with the most such days in a row first. `opened`
// reached the upper limit and fell back. `lowest` are at the lower one.
json::Value limitUpsOf (const SharesOfDay& shares)
{
    struct Held { const v1::Dyna* quote; int days; };
    std::vector<Held> held;
    json::Array opened, lowest;
    for (const auto& quote : shares.quotes)
    {
        if (quote.last <= quote.limitDown)
            lowest.add (stockCard (quote));

        const bool hasReached = quote.limitUp > 0 && quote.high >= quote.limitUp;
        if (hasReached && quote.last >= quote.limitUp)
            held.push_back ({ &quote, 1 + market::limitUpsBefore (shares.exchange, quote.code, shares.day) });
        else if (hasReached)
            opened.add (stockCard (quote));
    }
    std::ranges::stable_sort (held, std::greater(), &Held::days);

    json::Array list;
    for (const auto& [quote, days] : held)
    {
        const auto* industry = shares.exchange.industryOf (quote->code);
        list.add (stockCard (*quote).add ("days", days).add ("industry", industry != nullptr ? industry->name : ""));
    }
    return json::Object { { "held", list }, { "opened", opened }, { "lowest", lowest } };
}
}

//======================================================================================================================
// Sums up a trading day for pages: indices, turnover, sectors, and shares at their limits. Before the first trade of a day there are only its dates.
// `before` is the trading day before. `opens` tells whether there is trade today: a page that shows Friday on a Sunday says so.
json::Value makeDaySummary (Library& library, int64_t asked)
{
    const auto& exchange = library.exchange;
    const auto now = exchange.now(), latest = exchange.currentDay(), today = market::beijingMidnight (now);
    const auto day = tradingDayOf (exchange, asked);
    const auto days = exchange.tradingDays();
    const bool isOver = day < latest || now - latest >= market::clock_times::close;
    const bool isYetToBegin = ! isOver && ! hasBegun (exchange);
    json::Object answer {
        { "date", market::dateText (day) },
        { "before", market::dateText (dayBefore (days, day)) },
        { "isPresent", today == day },
        { "opens", std::ranges::binary_search (days, today) },
        { "time", market::timeText (now).substr (11, 5) },
        { "state", isOver ? "closed" : isYetToBegin ? "before" : "running" } };
    if (isYetToBegin)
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
    answer.add ("money", endsOf (industries, &Sector::mainNet));
    answer.add ("concepts", endsOf (concepts, &Sector::change));
    answer.add ("limitUps", limitUpsOf (shares));
    return answer;
}

// For each minute of a day the money for which all shares had been traded since the opening. The day before has the same sums, to compare with.
json::Value makeTurnover (const Exchange& exchange, int64_t asked)
{
    const auto sumsOf = [&] (int64_t day)
    {
        std::vector<double> sums;
        for (const auto* code : markets)
        {
            const auto amounts = exchange.amounts (code, day);
            sums.resize (std::max (sums.size(), amounts.size()));
            double sum = 0;
            for (size_t i = 0; i < amounts.size(); ++i)
            {
                sum += amounts[i];
                sums[i] += sum;
            }
        }
        return json::Array (sums);
    };
    const auto day = tradingDayOf (exchange, asked);
    return json::Object { { "sums", sumsOf (day) }, { "sumsBefore", sumsOf (dayBefore (exchange.tradingDays(), day)) } };
}
}
