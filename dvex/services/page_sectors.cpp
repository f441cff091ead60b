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
std::string noteOnShownDay (const Exchange& exchange)
{
    const auto today = market::beijingMidnight (exchange.now());
    const auto shown = market::midnightOf (newestTradedDay (exchange));
    if (shown == today)
        return {};
    return std::string (market::isTradingDay (today) ? "今日尚未开盘" : "今日休市") + "，以下为" + dayText (shown) + "收盘时的数据";
}

// How many shares of a sector rise, how many fall, and how many there are.
json::Array breadthOf (const Sector& sector)
{
    return json::Array (std::array { sector.rising, sector.falling, static_cast<int> (sector.block->members.size()) });
}

// The five shares of a sector that rose most on the latest day.
std::vector<const v1::Dyna*> leadersOf (const Sector& sector)
{
    constexpr size_t countOfLeaders = 5;
    auto shares = sector.traded;
    keepLargest (shares, countOfLeaders, &v1::Dyna::changePercent);
    return shares;
}

// What the page shows of the five shares that rose most.
json::Array leaderCards (const Sector& sector)
{
    return json::Array (leadersOf (sector) | std::views::transform ([] (const v1::Dyna* share) { return stockCard (*share); }));
}

// How much a sector changed on the latest day and in five days, in percent. The numbers are those of the program's lists, to the last digit. Before
// today's first trade, these lists are empty.
std::pair<double, double> changesOf (const Exchange& exchange, const Sector& sector)
{
    if (! hasTradeBegun (exchange))
        return { sector.change(), sector.change5Days() };
    const std::array code { sector.block->code };
    const double change = exchange.fieldValues (code, market::fieldIds::change).front();
    const double fractionIn5Days = exchange.fieldValues (code, market::fieldIds::change5Days).front();
    return { change, 100 * fractionIn5Days };
}

// The row of a sector in a table that compares all sectors. What needs trade on the latest day is left open for a sector without trade.
FigureTable::Row sectorRow (const Exchange& exchange, const Sector& sector)
{
    std::vector<double> closes, flows;
    for (const auto& bar : sector.bars)
        closes.push_back (bar.close);
    for (const auto& bar : sector.bars | std::views::drop (1))           // the first close only shows where the curve begins
        flows.push_back (market::mainForceNetOf (bar));

    auto change = json::null(), change5Days = json::null(), changeSinceLowest = json::null();
    auto mainForceNet = json::null(), mainForceNet5Days = json::null(), amount = json::null();
    std::string dayOfLowest;
    if (sector.isTraded())
    {
        const auto& latest = sector.bars.back();
        const auto lowest = std::ranges::min_element (sector.bars, {}, &v1::HisQuote::close);
        std::tie (change, change5Days) = changesOf (exchange, sector);
        changeSinceLowest = 100 * (latest.close / lowest->close - 1);
        dayOfLowest = market::dateText (lowest->time).substr (5);        // "05-10"
        mainForceNet = sector.mainForceNet();
        mainForceNet5Days = sector.mainForceNet5Days();
        amount = latest.amount;
    }
    return { sector.block->code, sector.block->name, {},
             { change, change5Days, json::Array (closes), changeSinceLowest, dayOfLowest, breadthOf (sector), json::Array (flows), mainForceNet,
               mainForceNet5Days, amount, leaderCards (sector) } };
}

constexpr size_t placesInFront = 5;

// The sectors by their change on each of the latest days, the strongest first. The newest day is the first one in the map.
struct SectorChange { const v1::stBlock* sector; double percent; };
using SectorsByDay = std::map<int64_t, std::vector<SectorChange>, std::greater<>>;

// Ranks the sectors by their change on each of the 20 latest days, the newest first. The sectors may have older bars, too: these days are left out.
SectorsByDay rankByDay (const std::vector<Sector>& sectors)
{
    SectorsByDay days;
    for (const auto& sector : sectors)
        for (const auto& bar : sector.bars)
            days[bar.time].push_back ({ sector.block, changeOf (bar) });
    while (days.size() > daysOfSectors)
        days.erase (std::prev (days.end()));             // the oldest day, as the map begins with the newest
    for (auto& [day, changes] : days)
        std::ranges::stable_sort (changes, std::greater(), &SectorChange::percent);
    return days;
}

struct Heat { int daysRising = 0, daysInFront = 0; int64_t risingSince = 0; double gain = 0; };          // gain: in percent, since then

// Finds out for how many days in a row a sector has risen, and on how many days it was one of the five strongest.
Heat heatOf (const Sector& sector, const SectorsByDay& sectorsByDay)
{
    Heat heat;
    const auto hasRisen = [] (const v1::HisQuote& bar) { return changeOf (bar) > 0; };
    for (const auto& bar : sector.bars | std::views::reverse | std::views::take_while (hasRisen))
    {
        ++heat.daysRising;
        heat.risingSince = bar.time;
        heat.gain = 100 * (sector.bars.back().close / bar.previousClose - 1);
    }
    for (const auto& [day, strongestFirst] : sectorsByDay)
        for (const auto& [strongSector, change] : strongestFirst | std::views::take (placesInFront))
            if (strongSector == sector.block)
                ++heat.daysInFront;
    return heat;
}

// For how many days a sector has risen, and how far. Only the strongest sectors are described: if one of them fell today, most others fell more.
std::string riseText (const Sector& sector, const Heat& heat)
{
    if (heat.daysRising == 0)
        return "当日下跌" + percentText (sector.change()) + "，跌幅较小";
    if (heat.daysRising == 1)
        return "上涨第一日，涨" + percentText (heat.gain);
    const auto firstDay = market::dateText (heat.risingSince).substr (5);                // "05-10"
    return "连涨" + std::to_string (heat.daysRising) + "日，自" + firstDay + "起累计上涨" + percentText (heat.gain);
}

// Why a sector is among the hot ones: its rise, how often it was one of the five strongest, how many shares rise, and the money of large orders.
std::string reasonOf (const Sector& sector, const Heat& heat, const std::string& kindOfSector)
{
    auto text = riseText (sector, heat);
    if (heat.daysInFront > 1)
        text += "，近" + std::to_string (daysOfSectors) + "日" + std::to_string (heat.daysInFront) + "次居" + kindOfSector + "前五";
    text += "。";
    if (! sector.isTraded())
        return text;

    text += std::to_string (sector.rising) + "只上涨、" + std::to_string (sector.falling) + "只下跌";
    const auto* strongestShare = leadersOf (sector).front();
    if (strongestShare->changePercent > 0)
        text += "，" + strongestShare->name + "上涨" + percentText (strongestShare->changePercent) + "居首";
    const double mainForceNet = sector.mainForceNet();
    return text + "，主力资金净" + (mainForceNet < 0 ? "流出" : "流入") + moneyText (mainForceNet) + "。";
}
}

// Fills the table of all industries or concepts: since when they rise, how broadly, and with whose money.
void rankSectors (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    table.columns = { { "涨幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "近20日", Kind::curve }, { "低点以来", Kind::percent }, { "低点" },
                      { "涨跌家数", Kind::breadth }, { "20日主力资金", Kind::flows }, { "主力净额", Kind::money }, { "5日主力净额", Kind::money },
                      { "成交额", Kind::number }, { "领涨股", Kind::stocks } };
    table.note = noteOnShownDay (exchange);
    const LatestShares shares (exchange);
    for (const auto& sector : readSectors (shares, typeOf (kind)))
        table.rows.push_back (sectorRow (exchange, sector));
}

// Which five industries or concepts were the strongest on each of the latest days.
json::Value makeRotation (const Exchange& exchange, const std::string& kind)
{
    json::Array days;
    const LatestShares shares (exchange);
    for (const auto& [day, strongestFirst] : rankByDay (readSectors (shares, typeOf (kind))))
    {
        json::Array leaders;
        for (const auto& [sector, change] : strongestFirst | std::views::take (placesInFront))
            leaders.add (json::Object { { "code", sector->code }, { "name", sector->name }, { "change", change } });
        days.add (json::Object { { "date", market::dateText (day) }, { "leaders", leaders } });
    }
    return json::Object { { "days", days } };
}

// The row of an industry or a concept in the table of what is hot now: for how long it has risen, who leads it, and why it is there.
FigureTable::Row hotspotRow (const Sector& sector, const SectorsByDay& sectorsByDay, const char* typeOfSector)
{
    const auto heat = heatOf (sector, sectorsByDay);
    const auto gainSinceRising = valueIf (heat.daysRising > 0, heat.gain), mainForceNet = valueIf (sector.isTraded(), sector.mainForceNet());
    return { sector.block->code, sector.block->name, {},
             { typeOfSector, sector.change(), heat.daysRising, gainSinceRising, heat.daysInFront, breadthOf (sector), mainForceNet,
               leaderCards (sector) },
             reasonOf (sector, heat, typeOfSector) };
}

// Fills the table of what is hot now, and why: the ten strongest industries and the twenty strongest concepts.
void rankHotspots (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    table.columns = { { "类别" }, { "涨幅", Kind::percent }, { "连涨（日）", Kind::number }, { "连涨以来", Kind::percent }, { "20日居前五（次）", Kind::number },
                      { "涨跌家数", Kind::breadth }, { "主力净额", Kind::money }, { "领涨股", Kind::stocks } };
    table.note = noteOnShownDay (exchange);
    const LatestShares shares (exchange);
    struct Group { v1::eBlockType type; const char* name; size_t shownSectors; };
    for (const auto& group : { Group { v1::eBlockType::industry, "行业", 10 }, Group { v1::eBlockType::conceptBlock, "概念", 20 } })
    {
        auto sectors = readSectors (shares, group.type);
        std::erase_if (sectors, [] (const Sector& sector) { return sector.bars.empty(); });
        const auto sectorsByDay = rankByDay (sectors);
        std::ranges::stable_sort (sectors, std::greater(), &Sector::change);
        for (const auto& sector : sectors | std::views::take (group.shownSectors))
            table.rows.push_back (hotspotRow (sector, sectorsByDay, group.name));
    }
}

// All industries for a heat map.
json::Value makeTiles (const Exchange& exchange)
{
    const LatestShares shares (exchange);
    return json::Object { { "tiles", heatMapOf (readSectors (shares, v1::eBlockType::industry)) } };
}
}
