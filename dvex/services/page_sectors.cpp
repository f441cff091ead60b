// Themes and industries as a trader compares them: since when they rise, how broadly, with whose money, and who leads.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <ranges>

#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "services/Pools.h"
#include "services/Rankings.h"
#include "services/Sectors.h"

namespace service
{
namespace
{
using market::Exchange;

// Pages call the industries "hot", and the concepts "theme".
v1::eBlockType typeOf (const std::string& kind) { return kind == "hot" ? v1::eBlockType::industry : v1::eBlockType::conceptBlock; }

// All shares as they stand now. Until today's trade begins, they stand as they closed on the day before.
struct LatestShares : SharesOfDay
{
    explicit LatestShares (const Exchange& itsExchange)
        : SharesOfDay (itsExchange, allShareCodes (itsExchange), market::midnightOf (newestTradedDay (itsExchange))) {}
};

// Tells readers which day a table shows, if there are no figures of today yet.
std::string noteOf (const Exchange& exchange)
{
    const auto today = market::beijingMidnight (exchange.now());
    const auto shown = market::midnightOf (newestTradedDay (exchange));
    if (shown == today)
        return {};
    return std::string (market::isTradingDay (today) ? "今日尚未开盘" : "今日休市") + "，以下为" + dayText (shown) + "收盘时的数据";
}

//----------------------------------------------------------------------------------------------------------------------
// How many shares of a sector rise, how many fall, and how many there are.
json::Array breadthOf (const Sector& sector)
{
    return json::Array (std::array { sector.rising, sector.falling, static_cast<int> (sector.block->members.size()) });
}

// The five shares of a sector that rose most.
std::vector<const v1::Dyna*> leadersOf (const Sector& sector)
{
    constexpr size_t most = 5;
    const auto shown = std::min (most, sector.traded.size());
    auto shares = sector.traded;
    std::ranges::partial_sort (shares, shares.begin() + static_cast<std::ptrdiff_t> (shown), std::greater(), &v1::Dyna::changePercent);
    shares.resize (shown);
    return shares;
}

json::Array leaderCards (const Sector& sector)
{
    json::Array cards;
    for (const auto* share : leadersOf (sector))
        cards.add (stockCard (*share));
    return cards;
}

// How much a sector changed today and in five days, in percent. Once today's trade has begun, the numbers are taken from the program's lists, so
// that pages and lists agree to the last digit. The lists have the change of five days as a fraction.
std::pair<double, double> changesOf (const Exchange& exchange, const Sector& sector)
{
    if (! hasTradeBegun (exchange))
        return { sector.change(), sector.change5Days() };
    const auto inLists = [&] (int field) { return exchange.fieldValues (std::array { sector.block->code }, field)[0]; };
    return { inLists (market::fieldIds::change), 100 * inLists (market::fieldIds::change5Days) };
}

// A sector's row in the table of rankSectors, whose columns give the order of the cells. The first bar is there only for the days after it to be
// compared with, so its money doesn't count. A sector without trade has no changes.
FigureTable::Row sectorRow (const Exchange& exchange, const Sector& sector)
{
    std::vector<double> closes, money;
    for (const auto& bar : sector.bars)
        closes.push_back (bar.close);
    for (const auto& bar : sector.bars | std::views::drop (1))
        money.push_back (market::mainForceNetOf (bar));
    FigureTable::Row row { sector.block->code, sector.block->name, {}, {} };
    if (! sector.isTraded())
    {
        const auto none = json::null();
        row.cells = { none, none, json::Array (closes), none, "", breadthOf (sector), json::Array (money), none, none, none, leaderCards (sector) };
        return row;
    }

    const auto [change, change5Days] = changesOf (exchange, sector);
    const auto lowest = std::ranges::min_element (sector.bars, {}, &v1::HisQuote::close);
    const auto& latest = sector.bars.back();
    row.cells = { change, change5Days, json::Array (closes), 100 * (latest.close / lowest->close - 1), market::dateText (lowest->time).substr (5),
                  breadthOf (sector), json::Array (money), sector.mainForceNet(), sector.mainForceNet5Days(), latest.amount, leaderCards (sector) };
    return row;
}
}

// The table of all industries or concepts: since when they rise, how broadly, and with whose money.
void rankSectors (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    table.columns = { { "涨幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "近20日", Kind::curve }, { "低点以来", Kind::percent }, { "低点" },
                      { "涨跌家数", Kind::breadth }, { "20日主力资金", Kind::flows }, { "主力净额", Kind::money }, { "5日主力净额", Kind::money },
                      { "成交额", Kind::number }, { "领涨股", Kind::stocks } };
    table.note = noteOf (exchange);
    const LatestShares shares (exchange);
    for (const auto& sector : readSectors (shares, typeOf (kind)))
        table.rows.push_back (sectorRow (exchange, sector));
}

//======================================================================================================================
namespace
{
constexpr size_t firstPlaces = 5;

// The sectors by their change on each of the latest days, the strongest first; the newest day first.
struct Move { const v1::stBlock* block; double change; };
using MovesOfDays = std::map<int64_t, std::vector<Move>, std::greater<>>;

// Lists the sectors by their change, for each of the latest days. The newest day is the first one in the map, so the days at its end are too many.
MovesOfDays movesOfDays (const std::vector<Sector>& sectors)
{
    MovesOfDays days;
    for (const auto& sector : sectors)
        for (const auto& bar : sector.bars)
            days[bar.time].push_back ({ sector.block, changeOf (bar) });
    if (days.size() > daysOfSectors)
        days.erase (std::next (days.begin(), daysOfSectors), days.end());
    for (auto& [day, moves] : days)
        std::ranges::stable_sort (moves, std::greater(), &Move::change);
    return days;
}
}

// Which five industries or concepts were the strongest on each of the latest days.
json::Value makeRotation (const Exchange& exchange, const std::string& kind)
{
    json::Array days;
    const LatestShares shares (exchange);
    for (const auto& [day, moves] : movesOfDays (readSectors (shares, typeOf (kind))))
    {
        json::Array leaders;
        for (const auto& [block, change] : moves | std::views::take (firstPlaces))
            leaders.add (json::Object { { "code", block->code }, { "name", block->name }, { "change", change } });
        days.add (json::Object { { "date", market::dateText (day) }, { "leaders", leaders } });
    }
    return json::Object { { "days", days } };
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
            ++daysRising;
            since = bar->time;
            gain = 100 * (sector.bars.back().close / bar->previousClose - 1);
        }
        for (const auto& [day, moves] : days)
            daysInFront += static_cast<int> (std::ranges::count (moves | std::views::take (firstPlaces), sector.block, &Move::block));
    }

    int     daysRising = 0, daysInFront = 0;
    int64_t since = 0;
    double  gain = 0;
};

// For how many days a sector has risen, and how far. Only the strongest sectors are listed. So a sector that fell today fell less than the others.
std::string riseText (const Sector& sector, const Heat& heat)
{
    if (heat.daysRising == 0)
        return "当日下跌" + percentText (sector.change()) + "，跌幅较小";
    if (heat.daysRising == 1)
        return "上涨第一日，涨" + percentText (heat.gain);
    return "连涨" + std::to_string (heat.daysRising) + "日，自" + market::dateText (heat.since).substr (5) + "起累计上涨" + percentText (heat.gain);
}

// Why a sector is among the hot ones: its rise, how often it was in front, how many of its shares rise, and the money of large orders.
std::string reasonOf (const Sector& sector, const Heat& heat, const std::string& kindName)
{
    auto text = riseText (sector, heat);
    if (heat.daysInFront > 1)
        text += "，近" + std::to_string (daysOfSectors) + "日" + std::to_string (heat.daysInFront) + "次居" + kindName + "前五";
    text += "。";
    if (! sector.isTraded())
        return text;

    text += std::to_string (sector.rising) + "只上涨、" + std::to_string (sector.falling) + "只下跌";
    if (const auto* leader = leadersOf (sector).front(); leader->changePercent > 0)
        text += "，" + leader->name + "上涨" + percentText (leader->changePercent) + "居首";
    return text + "，主力资金净" + (sector.mainForceNet() < 0 ? "流出" : "流入") + moneyText (sector.mainForceNet()) + "。";
}
}

// What is hot now, and why: the first industries and concepts.
void rankHotspots (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    table.columns = { { "类别" }, { "涨幅", Kind::percent }, { "连涨（日）", Kind::number }, { "连涨以来", Kind::percent }, { "20日居前五（次）", Kind::number },
                      { "涨跌家数", Kind::breadth }, { "主力净额", Kind::money }, { "领涨股", Kind::stocks } };
    table.note = noteOf (exchange);
    const LatestShares shares (exchange);
    struct Group { const char* kind; const char* name; size_t count; };
    for (const auto& [kind, kindName, count] : { Group { "hot", "行业", 10 }, Group { "theme", "概念", 20 } })
    {
        auto sectors = readSectors (shares, typeOf (kind));
        std::erase_if (sectors, [] (const Sector& sector) { return sector.bars.empty(); });
        const auto days = movesOfDays (sectors);
        std::ranges::stable_sort (sectors, std::greater(), &Sector::change);
        for (const auto& sector : sectors | std::views::take (count))
        {
            const Heat heat (sector, days);
            const auto gain = heat.daysRising > 0 ? json::Value (heat.gain) : json::null();
            const auto mainForceNet = sector.isTraded() ? json::Value (sector.mainForceNet()) : json::null();
            table.rows.push_back ({ sector.block->code, sector.block->name, {},
                                    { kindName, sector.change(), heat.daysRising, gain, heat.daysInFront, breadthOf (sector), mainForceNet,
                                      leaderCards (sector) },
                                    reasonOf (sector, heat, kindName) });
        }
    }
}

// All industries for a heat map.
json::Value makeTiles (const Exchange& exchange)
{
    const LatestShares shares (exchange);
    return json::Object { { "tiles", heatMapOf (readSectors (shares, v1::eBlockType::industry)) } };
}
}
