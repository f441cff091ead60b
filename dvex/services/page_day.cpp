// A day in one answer, as far as it has come: how the indices went, how broadly, which sectors led and why, and who reached the limit. Its
// figures are those of the program's lists.
#include <algorithm>
#include <array>

#include "market/LimitUps.h"
#include "market/Parts.h"
#include "market/PeriodFlows.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
using market::Exchange;

struct Sector { const v1::stBlock* block = nullptr; double last = 0, change = 0, change5Days = 0, amount = 0; int rising = 0, falling = 0; int64_t net = 0; const v1::Dyna* leader = nullptr; };

std::vector<std::string> countedShares (const Exchange& exchange)
{
    auto codes = allShares (exchange);
    std::erase_if (codes, [&] (const std::string& code) { return exchange.isExample (code); });
    return codes;
}

// All that the answer is made of, read once.
class Day
{
public:
    Day (const Exchange& itsExchange, int64_t itsDay) : exchange (itsExchange), day (itsDay), quotes (exchange.quotesOn (countedShares (exchange), day))
    {
        for (const auto& quote : quotes)
            if (quote.last > 0)
                traded[quote.code] = &quote;
        for (const auto& [code, net] : exchange.periodFlows().ofSectors (day, day))
            flows[code] = net;
    }

    // Up to that day, the newest bar last.
    std::vector<v1::HisQuote> barsOf (const std::string& code, size_t count) const
    {
        return exchange.bars (code, market::dayPeriod, count, day + market::secondsPerDay, market::Adjustment::none, nullptr, 0);
    }

    std::vector<Sector> sectors (v1::eBlockType type) const
    {
        const auto blocks = exchange.blocksOfType (type);
        std::vector<Sector> list (blocks.size());
        market::inTurns (blocks.size(), [&] (size_t i) { list[i] = read (*blocks[i]); });            // some have a hundred times as many members as others
        std::erase_if (list, [] (const Sector& sector) { return sector.leader == nullptr; });
        return list;
    }

    const Exchange& exchange;
    const int64_t day;
    const std::vector<v1::Dyna> quotes;

private:
    // Without a leader, nothing was traded.
    Sector read (const v1::stBlock& block) const
    {
        const auto bars = barsOf (block.code, 5);
        if (bars.empty() || bars.back().time != day)
            return {};
        const auto changeSince = [&] (const v1::HisQuote& first) { return 100 * (bars.back().close / first.previousClose - 1); };
        Sector sector { &block, bars.back().close, changeSince (bars.back()), changeSince (bars.front()), bars.back().amount };
        for (const auto& code : block.members)
            if (const auto found = traded.find (code); found != traded.end())
            {
                const auto* quote = found->second;
                sector.rising += quote->changePercent > 0;
                sector.falling += quote->changePercent < 0;
                if (sector.leader == nullptr || quote->changePercent > sector.leader->changePercent)
                    sector.leader = quote;
            }
        if (const auto net = flows.find (block.code); net != flows.end())
            sector.net = net->second;
        return sector;
    }

    std::map<std::string, const v1::Dyna*, std::less<>> traded;
    std::map<std::string, int64_t, std::less<>> flows;
};

json::Object cardOf (const v1::Dyna& quote) { return { { "code", quote.code }, { "name", quote.name }, { "last", quote.last }, { "change", quote.changePercent } }; }

json::Value indexOf (const Day& day, const std::string& code)
{
    json::Array points;
    for (const auto& minute : day.exchange.minutes (code, day.day).minutes)
        points.add (minute.close);
    const auto bars = day.barsOf (code, 2);
    const auto& bar = bars.back();
    return json::Object { { "code", code }, { "name", day.exchange.find (code)->name }, { "last", bar.close }, { "change", changeOf (bar) }, { "previousClose", bar.previousClose },
                          { "amount", bar.amount }, { "amountBefore", bars.size() > 1 ? bars[0].amount : 0 }, { "volumeRatio", day.exchange.moment (code).quote.volumeRatio }, { "points", points } };
}

// What all shares traded, this day and the one before.
constexpr std::array markets { "SH000001", "SZ399106" };
json::Value turnover (const Day& day)
{
    double amount = 0, before = 0;
    for (const auto* code : markets)
    {
        const auto bars = day.barsOf (code, 2);
        amount += bars.back().amount;
        before += bars.front().amount;
    }
    return json::Object { { "amount", amount }, { "amountBefore", before } };
}

// The trading day that a page means: the latest one, or an earlier one. It is refused where the exchange has no prices any more.
int64_t tradingDayOf (const Exchange& exchange, int64_t asked)
{
    const auto today = exchange.currentDay();
    if (asked == 0 || asked >= today)
        return today;
    if (asked < exchange.tradingDays().front())
        throw std::runtime_error ("no figures of " + market::dateText (asked));
    return market::midnightOf (market::dayNumber (asked));
}

int64_t dayBefore (const std::vector<int64_t>& days, int64_t day)
{
    const auto place = std::ranges::lower_bound (days, day);
    return place != days.begin() ? place[-1] : day;
}

json::Value breadth (const Day& day)
{
    std::vector<double> changes;
    int up = 0, down = 0, rising = 0, falling = 0, level = 0;
    for (const auto& quote : day.quotes)
    {
        if (! (quote.last > 0))
            continue;
        changes.push_back (quote.changePercent);
        ++(quote.changePercent > 0 ? rising : quote.changePercent < 0 ? falling : level);
        up += quote.limitUp > 0 && quote.last >= quote.limitUp ? 1 : 0;
        down += quote.limitDown > 0 && quote.last <= quote.limitDown ? 1 : 0;
    }
    return json::Object { { "steps", movesOf (changes) }, { "rising", rising }, { "falling", falling }, { "level", level }, { "limitUp", up }, { "limitDown", down } };
}

// The first and last sectors by one figure.
template <typename Figure> json::Value ends (std::vector<Sector> sectors, Figure figure)
{
    constexpr size_t shown = 5;
    std::ranges::stable_sort (sectors, std::greater(), figure);
    const auto card = [] (const Sector& sector)
    {
        return json::Object { { "code", sector.block->code }, { "name", sector.block->name }, { "last", sector.last }, { "change", sector.change }, { "change5Days", sector.change5Days },
                              { "rising", sector.rising }, { "falling", sector.falling }, { "net", sector.net }, { "leader", cardOf (*sector.leader) } };
    };
    json::Array best, worst;
    for (size_t i = 0; i < std::min (shown, sectors.size()); ++i)
    {
        best.add (card (sectors[i]));
        worst.add (card (sectors[sectors.size() - 1 - i]));
    }
    return json::Object { { "best", best }, { "worst", worst } };
}

// Shares at their limit, those that have been there for the most days first, those that broke away from it, and those at the lower one.
json::Value limitUps (const Day& day)
{
    struct Held { const v1::Dyna* quote; int days; };
    std::vector<Held> held;
    json::Array opened, lowest;
    int broken = 0;
    for (const auto& quote : day.quotes)
    {
        if (quote.last > 0 && quote.last <= quote.limitDown)
            lowest.add (cardOf (quote));
        if (quote.limitUp <= 0 || quote.high < quote.limitUp)
            continue;
        if (quote.last < quote.limitUp)
        {
            ++broken;
            opened.add (cardOf (quote));
            continue;
        }
        held.push_back ({ &quote, 1 + market::limitUpsBefore (day.exchange, quote.code, day.day) });
    }
    std::ranges::stable_sort (held, std::greater(), &Held::days);
    json::Array list;
    for (const auto& [quote, days] : held)
    {
        const auto* industry = industryOf (day.exchange, quote->code);
        list.add (cardOf (*quote).add ("days", days).add ("industry", industry != nullptr ? industry->name : ""));
    }
    return json::Object { { "held", list }, { "broken", broken }, { "opened", opened }, { "lowest", lowest } };
}
}

json::Array movesOf (const std::vector<double>& changes)
{
    constexpr std::array limits { -9.0, -7.0, -5.0, -3.0, -1.0, 1.0, 3.0, 5.0, 7.0, 9.0 };
    std::array<int, limits.size() + 1> steps {};
    for (const double change : changes)
        ++steps[static_cast<size_t> (std::ranges::upper_bound (limits, change) - limits.begin())];
    return json::Array (steps);
}

// The latest day may have yet to begin. before: the trading day before it. opens: when the present day is another one, whether it will be traded on.
json::Value makeDaySummary (Library& library, int64_t asked)
{
    const auto& exchange = library.exchange;
    const auto day = tradingDayOf (exchange, asked), today = exchange.currentDay(), now = exchange.now(), present = market::beijingMidnight (now);
    const auto state = day < today || now - today >= market::clock_times::close ? "closed" : hasBegun (exchange) ? "running" : "before";
    const auto days = exchange.tradingDays();
    json::Object answer { { "date", market::dateText (day) }, { "before", market::dateText (dayBefore (days, day)) }, { "isPresent", present == day }, { "opens", std::ranges::binary_search (days, present) }, { "time", market::timeText (now).substr (11, 5) }, { "state", state } };
    if (state == std::string ("before"))
        return answer;

    const Day facts (exchange, day);
    json::Array indices;
    for (const auto* code : { "SH000001", "SZ399001", "SZ399006", "SH000300" })
        indices.add (indexOf (facts, code));
    const auto industries = facts.sectors (v1::eBlockType::industry);
    json::Array tiles;                                   // of a heat map
    for (const auto& industry : industries)
        tiles.add (json::Object { { "code", industry.block->code }, { "name", industry.block->name }, { "change", industry.change }, { "size", industry.amount } });
    return answer.add ("indices", indices).add ("turnover", turnover (facts)).add ("breadth", breadth (facts)).add ("tiles", tiles).add ("industries", ends (industries, &Sector::change)).add ("money", ends (industries, &Sector::net))
                 .add ("concepts", ends (facts.sectors (v1::eBlockType::conceptBlock), &Sector::change)).add ("limitUps", limitUps (facts));
}

// What all shares traded, minute by minute from the opening on: what had been traded by then, and on the day before.
json::Value makeTurnover (const Exchange& exchange, int64_t asked)
{
    const auto sums = [&] (int64_t day)
    {
        std::vector<double> list;
        for (const auto* code : markets)
        {
            const auto amounts = exchange.amounts (code, day);
            list.resize (std::max (list.size(), amounts.size()));
            double sum = 0;
            for (size_t i = 0; i < amounts.size(); ++i)
                list[i] += sum += amounts[i];
        }
        return json::Array (list);
    };
    const auto day = tradingDayOf (exchange, asked);
    return json::Object { { "sums", sums (day) }, { "sumsBefore", sums (dayBefore (exchange.tradingDays(), day)) } };
}
}
