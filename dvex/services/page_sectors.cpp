// Themes and industries as a trader compares them: since when they rise, how broadly, with whose money, and who leads.
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <map>

#include "market/ChartRecords.h"
#include "market/Parts.h"
#include "services/PageFigures.h"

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

json::Array leadersOf (const Exchange& exchange, const v1::stBlock& sector)
{
    constexpr int last = 33, changePercent = 199;
    constexpr size_t shown = 5;
    struct Share { std::string code; double change; };
    const auto changes = exchange.fieldValues (sector.members, changePercent);
    std::vector<Share> traded;
    for (size_t i = 0; i < changes.size(); ++i)
        if (! std::isnan (changes[i]))
            traded.push_back ({ sector.members[i], changes[i] });
    const auto count = std::min (shown, traded.size());
    std::ranges::partial_sort (traded, traded.begin() + static_cast<std::ptrdiff_t> (count), std::greater(), &Share::change);
    json::Array leaders;
    for (const auto& [code, change] : std::span (traded).first (count))
        leaders.add (json::Object { { "code", code }, { "name", exchange.find (code)->name }, { "last", exchange.fieldValues (std::array { code }, last)[0] }, { "change", change } });
    return leaders;
}

FigureTable::Row sectorRow (const Exchange& exchange, const v1::stBlock& sector)
{
    constexpr size_t minutesApart = 5;
    const auto [quote, flows, orders, isCleared] = exchange.moment (sector.code);
    std::vector<double> day { quote.previousClose }, days, money;
    const auto minutes = exchange.minutes (sector.code, 0).minutes;
    for (size_t i = 0; i < minutes.size(); ++i)
        if (i % minutesApart == 0 || i + 1 == minutes.size())
            day.push_back (minutes[i].close);
    const auto bars = latestBars (exchange, sector.code);
    for (const auto& bar : bars)
    {
        days.push_back (bar.close);
        if (days.size() > 1)
            money.push_back (market::mainNetOf (bar));
    }
    const auto lowest = std::ranges::min_element (bars, {}, &v1::HisQuote::close);
    const bool traded = quote.last > 0 && lowest != bars.end();
    const auto known = [traded] (const json::Value& value) { return traded ? value : json::raw ("null"); };
    return { sector.code, quote.name, {}, { known (quote.changePercent), json::Array (day), known (100 * quote.change5Days), json::Array (days),
                                            known (traded ? 100 * (bars.back().close / lowest->close - 1) : 0), traded ? market::dateText (lowest->time).substr (5) : "",
                                            json::Array (std::array { quote.rising, quote.falling, static_cast<uint32_t> (sector.members.size()) }),
                                            json::Array (money), known (flows.mainNet), known (flows.mainNet5Days), known (quote.amount), leadersOf (exchange, sector) } };
}
}

void makeSectors (const Exchange& exchange, const std::string& kind, FigureTable& table)
{
    using Kind = FigureTable::Kind;
    table.columns = { { "涨幅", Kind::percent }, { "分时", Kind::minutes }, { "5日涨幅", Kind::percent }, { "近20日", Kind::curve }, { "低点以来", Kind::percent }, { "低点" },
                      { "涨跌家数", Kind::breadth }, { "20日主力资金", Kind::flows }, { "主力净额", Kind::money }, { "5日主力净额", Kind::money }, { "成交额", Kind::number }, { "领涨股", Kind::stocks } };
    const auto sectors = sectorsOf (exchange, kind);
    table.rows.resize (sectors.size());
    std::atomic<size_t> next { 0 };                      // some have a hundred times as many members as others
    market::inParts (market::partsOfWork, [&] (size_t, size_t, size_t)
    {
        for (size_t i; (i = next++) < sectors.size();)
            table.rows[i] = sectorRow (exchange, *sectors[i]);
    });
}

// The strongest sectors of each of the latest days, newest first.
json::Value makeRotation (const Exchange& exchange, const std::string& kind)
{
    constexpr size_t leaders = 5;
    struct Move { const v1::stBlock* sector; double change; };
    std::map<int64_t, std::vector<Move>, std::greater<>> days;
    for (const auto* sector : sectorsOf (exchange, kind))
        for (const auto& bar : latestBars (exchange, sector->code))
            days[bar.time].push_back ({ sector, 100 * (bar.close / bar.previousClose - 1) });
    json::Array list;
    for (auto& [day, moves] : days)
    {
        std::ranges::stable_sort (moves, std::greater(), &Move::change);
        json::Array best;
        for (size_t i = 0; i < std::min (leaders, moves.size()); ++i)
            best.add (json::Object { { "code", moves[i].sector->code }, { "name", moves[i].sector->name }, { "change", moves[i].change } });
        list.add (json::Object { { "date", market::dateText (day) }, { "leaders", best } });
    }
    return json::Object { { "days", list } };
}
}
