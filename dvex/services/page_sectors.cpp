// Themes and industries as a trader compares them: since when they rise, how broadly, with whose money, and who leads.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <ranges>

#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "market/Parts.h"
#include "market/TradeAt.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange;

constexpr size_t daysShown = 20;

std::vector<const v1::stBlock*> sectorsOf (const Exchange& exchange, const std::string& kind)
{
    return exchange.blocksOfType (kind == "hot" ? v1::eBlockType::industry : v1::eBlockType::conceptBlock);
}

// Today's bar included; the first one is there to be compared with.
std::vector<v1::HisQuote> latestBars (const Exchange& exchange, const std::string& code)
{
    return exchange.bars (code, market::dayPeriod, daysShown + 1, exchange.now() + market::secondsPerDay, market::Adjustment::none, nullptr, 0);
}

// The shares as they closed on the day before, by their codes. Empty once today's trade has begun.
using Closed = std::map<std::string, v1::Dyna, std::less<>>;
Closed readClosed (const Exchange& exchange)
{
    Closed closed;
    if (! hasBegun (exchange))
        for (auto& quote : exchange.quotesOn (allShares (exchange), market::midnightOf (newestTradedDay (exchange))))
            if (quote.last > 0)
                closed.emplace (quote.code, std::move (quote));
    return closed;
}

// A sector as it stands now, or as it closed.
struct Sector
{
    Sector (const Exchange& exchange, const v1::stBlock& itsBlock, const Closed& closed) : block (&itsBlock), bars (latestBars (exchange, itsBlock.code))
    {
        if (closed.empty())
            readNow (exchange);
        else if (bars.size() > 1)
            readLatestDay (exchange, closed);
        const auto count = std::min (leadersShown, leaders.size());
        std::ranges::partial_sort (leaders, leaders.begin() + static_cast<std::ptrdiff_t> (count), std::greater(), &Share::change);
        leaders.resize (count);
    }

    void readNow (const Exchange& exchange)
    {
        enum Field { amountField = 43, changeField = 199, risingField = 213, fallingField = 214, change5DaysField = 222, mainNetField = 1000, mainNet5DaysField = 1002 };
        const auto value = [&] (int field) { return exchange.fieldValues (std::array { block->code }, field)[0]; };
        mainNet = value (mainNetField);                  // comes first: what it needs is enough for the others
        mainNet5Days = value (mainNet5DaysField);
        change = value (changeField);
        change5Days = 100 * value (change5DaysField);
        amount = value (amountField);
        rising = value (risingField);
        falling = value (fallingField);

        const auto changes = exchange.fieldValues (block->members, changeField);
        for (size_t i = 0; i < changes.size(); ++i)
            if (! std::isnan (changes[i]))
                leaders.push_back ({ &block->members[i], changes[i] });
    }

    void readLatestDay (const Exchange& exchange, const Closed& closed)
    {
        const auto week = std::span (bars).last (std::min<size_t> (5, bars.size() - 1));
        change = changeOf (bars.back());
        change5Days = 100 * (bars.back().close / week.front().previousClose - 1);
        amount = bars.back().amount;
        mainNet = market::mainNetOf (bars.back());
        mainNet5Days = rising = falling = 0;
        for (const auto& bar : week)
            mainNet5Days += market::mainNetOf (bar);
        for (const auto& code : block->members)
            if (const auto found = closed.find (code); found != closed.end())
            {
                leaders.push_back ({ &code, found->second.changePercent, found->second.last });
                if (exchange.isExample (code))
                    continue;                            // the sector itself doesn't count it
                rising += found->second.changePercent > 0;
                falling += found->second.changePercent < 0;
            }
    }

    bool isTraded() const { return ! std::isnan (change) && bars.size() > 1; }

    static constexpr size_t leadersShown = 5;
    struct Share { const std::string* code; double change, price = 0; };          // price: of a day that is over

    const v1::stBlock* block;
    std::vector<v1::HisQuote> bars;
    double change = dvex::unknown, change5Days = 0, amount = 0, rising = 0, falling = 0, mainNet = 0, mainNet5Days = 0;
    std::vector<Share> leaders;           // those that rose most
};

// Which day the figures are of, where it isn't today.
std::string noteOf (const Exchange& exchange)
{
    const auto today = market::beijingMidnight (exchange.now()), shown = market::midnightOf (newestTradedDay (exchange));
    return shown == today ? "" : std::string (market::isTradingDay (today) ? "今日尚未开盘" : "今日休市") + "，以下为" + dayText (shown) + "收盘时的数据";
}

std::vector<Sector> readSectors (const Exchange& exchange, const std::string& kind, const Closed& closed = {})
{
    const auto blocks = sectorsOf (exchange, kind);
    std::vector<std::optional<Sector>> found (blocks.size());
    market::inTurns (blocks.size(), [&] (size_t i) { found[i].emplace (exchange, *blocks[i], closed); });            // some have a hundred times as many members as others
    std::vector<Sector> sectors;
    for (auto& sector : found)
        sectors.push_back (std::move (*sector));
    return sectors;
}

json::Array breadthOf (const Sector& sector) { return json::Array (std::array { sector.rising, sector.falling, static_cast<double> (sector.block->members.size()) }); }

json::Array leadersOf (const Exchange& exchange, const Sector& sector)
{
    constexpr int last = 33;
    json::Array leaders;
    for (const auto& [code, change, price] : sector.leaders)
        leaders.add (json::Object { { "code", *code }, { "name", exchange.find (*code)->name }, { "last", price > 0 ? price : exchange.fieldValues (std::array { *code }, last)[0] }, { "change", change } });
    return leaders;
}

FigureTable::Row sectorRow (const Exchange& exchange, const Sector& sector)
{
    std::vector<double> days, money;
    for (const auto& bar : sector.bars)
    {
        days.push_back (bar.close);
        if (days.size() > 1)
            money.push_back (market::mainNetOf (bar));
    }
    const auto lowest = std::ranges::min_element (sector.bars, {}, &v1::HisQuote::close);
    const bool traded = sector.isTraded();
    const auto known = [traded] (const json::Value& value) { return traded ? value : json::raw ("null"); };
    return { sector.block->code, sector.block->name, {}, { known (sector.change), known (sector.change5Days), json::Array (days),
                                                           known (traded ? 100 * (sector.bars.back().close / lowest->close - 1) : 0), traded ? market::dateText (lowest->time).substr (5) : "",
                                                           breadthOf (sector), json::Array (money), known (sector.mainNet), known (sector.mainNet5Days), known (sector.amount), leadersOf (exchange, sector) } };
}
}

void rankSectors (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    table.columns = { { "涨幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "近20日", Kind::curve }, { "低点以来", Kind::percent }, { "低点" },
                      { "涨跌家数", Kind::breadth }, { "20日主力资金", Kind::flows }, { "主力净额", Kind::money }, { "5日主力净额", Kind::money }, { "成交额", Kind::number }, { "领涨股", Kind::stocks } };
    table.note = noteOf (exchange);
    for (const auto& sector : readSectors (exchange, kind, readClosed (exchange)))
        table.rows.push_back (sectorRow (exchange, sector));
}

// The sectors by their change on each of the latest days, the strongest first; the newest day first.
namespace
{
struct Move { const v1::stBlock* block; double change; };
using MovesOfDays = std::map<int64_t, std::vector<Move>, std::greater<>>;
constexpr size_t firstPlaces = 5;

MovesOfDays movesOfDays (const std::vector<Sector>& sectors)
{
    MovesOfDays days;
    for (const auto& sector : sectors)
        for (const auto& bar : sector.bars)
            days[bar.time].push_back ({ sector.block, changeOf (bar) });
    if (days.size() > daysShown)
        days.erase (std::next (days.begin(), daysShown), days.end());
    for (auto& [day, moves] : days)
        std::ranges::stable_sort (moves, std::greater(), &Move::change);
    return days;
}
}

json::Value makeRotation (const Exchange& exchange, const std::string& kind)
{
    json::Array list;
    for (const auto& [day, moves] : movesOfDays (readSectors (exchange, kind)))
    {
        json::Array best;
        for (const auto& [block, change] : std::span (moves).first (std::min (firstPlaces, moves.size())))
            best.add (json::Object { { "code", block->code }, { "name", block->name }, { "change", change } });
        list.add (json::Object { { "date", market::dateText (day) }, { "leaders", best } });
    }
    return json::Object { { "days", list } };
}

//======================================================================================================================
namespace
{
// Since when a sector rises without a day's rest, and how often it was among the first of its kind lately.
struct Heat
{
    Heat (const Sector& sector, const MovesOfDays& days)
    {
        for (auto bar = sector.bars.rbegin(); bar != sector.bars.rend() && changeOf (*bar) > 0; ++bar)
        {
            ++rising;
            since = bar->time;
            gain = 100 * (sector.bars.back().close / bar->previousClose - 1);
        }
        for (const auto& [day, moves] : days)
            times += static_cast<int> (std::ranges::count (moves | std::views::take (firstPlaces), sector.block, &Move::block));
    }

    int     rising = 0, times = 0;        // days
    int64_t since = 0;
    double  gain = 0;
};

std::string percentOf (double change) { return market::fixedText (std::abs (change), 2) + "%"; }

std::string reasonOf (const Exchange& exchange, const Sector& sector, const Heat& heat, const std::string& kindName)
{
    std::string text = heat.rising == 0 ? "当日下跌" + percentOf (changeOf (sector.bars.back())) + "，跌幅较小"
                     : heat.rising == 1 ? "上涨第一日，涨" + percentOf (heat.gain) : "连涨" + std::to_string (heat.rising) + "日，自" + market::dateText (heat.since).substr (5) + "起累计上涨" + percentOf (heat.gain);
    if (heat.times > 1)
        text += "，近" + std::to_string (daysShown) + "日" + std::to_string (heat.times) + "次居" + kindName + "前五";
    if (! sector.isTraded())
        return text + "。";
    text += "。" + std::to_string (static_cast<int> (sector.rising)) + "只上涨、" + std::to_string (static_cast<int> (sector.falling)) + "只下跌";
    if (! sector.leaders.empty() && sector.leaders[0].change > 0)
        text += "，" + exchange.find (*sector.leaders[0].code)->name + "上涨" + percentOf (sector.leaders[0].change) + "居首";
    return text + "，主力资金净" + (sector.mainNet < 0 ? "流出" : "流入") + market::moneyText (std::abs (sector.mainNet)) + "。";
}
}

// What is hot now, and why: the first industries and concepts.
void rankHotspots (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    table.columns = { { "类别" }, { "涨幅", Kind::percent }, { "连涨（日）", Kind::number }, { "连涨以来", Kind::percent }, { "20日居前五（次）", Kind::number },
                      { "涨跌家数", Kind::breadth }, { "主力净额", Kind::money }, { "领涨股", Kind::stocks } };
    table.note = noteOf (exchange);
    const auto closed = readClosed (exchange);
    struct Group { const char* kind; const char* name; size_t count; };
    for (const auto& [kind, kindName, count] : { Group { "hot", "行业", 10 }, Group { "theme", "概念", 20 } })
    {
        auto sectors = readSectors (exchange, kind, closed);
        std::erase_if (sectors, [] (const Sector& sector) { return sector.bars.empty(); });
        const auto days = movesOfDays (sectors);
        std::ranges::stable_sort (sectors, std::greater(), [] (const Sector& sector) { return changeOf (sector.bars.back()); });
        for (const auto& sector : sectors | std::views::take (count))
        {
            const Heat heat (sector, days);
            table.rows.push_back ({ sector.block->code, sector.block->name, {}, { kindName, changeOf (sector.bars.back()), heat.rising, heat.rising > 0 ? json::Value (heat.gain) : json::raw ("null"), heat.times, breadthOf (sector),
                                                                                  sector.isTraded() ? json::Value (sector.mainNet) : json::raw ("null"), leadersOf (exchange, sector) },
                                    reasonOf (exchange, sector, heat, kindName) });
        }
    }
}

// All industries for a heat map.
json::Value makeTiles (const Exchange& exchange)
{
    json::Array tiles;
    for (const auto& sector : readSectors (exchange, "hot"))
        if (! sector.bars.empty())
            tiles.add (json::Object { { "code", sector.block->code }, { "name", sector.block->name }, { "change", changeOf (sector.bars.back()) }, { "size", sector.bars.back().amount } });
    return json::Object { { "tiles", tiles } };
}
}
