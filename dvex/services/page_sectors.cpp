// Themes and industries as a trader compares them: since when they rise, how broadly, with whose money, and who leads.
#include <algorithm>
#include <array>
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
SharesOfDay sharesNow (const Exchange& exchange) { return { exchange, allShareCodes (exchange), market::midnightOf (newestTradedDay (exchange)) }; }

// Tells readers which day a table shows, if there are no figures of today yet.
std::string noteOnShownDay (const Exchange& exchange)
{
    const auto today = market::beijingMidnight (exchange.now());
    const auto shown = market::midnightOf (newestTradedDay (exchange));
    if (shown == today)
        return {};
    return std::string (market::isTradingDay (today) ? "今日尚未开盘" : "今日休市") + "，以下为" + dayText (shown) + "收盘时的数据";
}

std::string monthAndDay (int64_t time) { return market::dateText (time).substr (5); }    // "05-10"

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
json::Array topShares (const Sector& sector)
{
    return json::Array (leadersOf (sector) | std::views::transform ([] (const v1::Dyna* share) { return stockCard (*share); }));
}

// How much a sector changed on the latest day and in five days, in percent.
std::pair<double, double> changesOf (const Exchange& exchange, const Sector& sector)
{
    if (! hasTradeBegun (exchange))                      // the exchange has no changes of today yet, but `sector` has those of the day before
        return { sector.change(), sector.change5Days() };
    const std::array code { sector.block->code };
    const double changeInPercent = exchange.fieldValues (code, market::fieldIds::change).front();
    const double change5DaysAsFraction = exchange.fieldValues (code, market::fieldIds::change5Days).front();
    return { changeInPercent, 100 * change5DaysAsFraction };
}

struct TradeFigures { json::Value change, change5Days, changeSinceLowest, lowestDay, netPurchases, netPurchases5Days, turnover; };

// What a table tells of the trade in a sector, which joins the shares of an industry or a theme: how its price changed,
// how much was traded (`turnover`), and for how much large investors bought, less what they sold (`netPurchases`).
TradeFigures tradeFiguresOf (const Exchange& exchange, const Sector& sector)
{
    // Without trade, all figures are unknown.
    const auto none = json::null();
    if (! sector.isTraded())
        return { .change = none, .change5Days = none, .changeSinceLowest = none, .lowestDay = "", .netPurchases = none,
                 .netPurchases5Days = none, .turnover = none };

    const auto [change, change5Days] = changesOf (exchange, sector);

    // How far the sector has risen since its lowest close of the latest weeks.
    const auto& latest = sector.bars.back();
    const auto& lowest = *std::ranges::min_element (sector.bars, {}, &v1::HisQuote::close);
    const double changeSinceLowest = 100 * (latest.close / lowest.close - 1);
    return { .change = change, .change5Days = change5Days, .changeSinceLowest = changeSinceLowest,
             .lowestDay = monthAndDay (lowest.time), .netPurchases = sector.netPurchases(), .netPurchases5Days = sector.netPurchases5Days(),
             .turnover = latest.amount };
}

// The row of a sector in the table that compares all sectors. A sector joins the shares of an industry or a theme.
FigureTable::Row sectorRow (const Exchange& exchange, const Sector& sector)
{
    // `bars` has one entry for each of the latest days. The closing prices are drawn as a curve.
    const json::Array closes (sector.bars | std::views::transform (&v1::HisQuote::close));

    // What large investors bought on each day, less what they sold. The first day is left out: its closing price is
    // only the point from which the curve of prices starts.
    json::Array netPurchases;
    for (const auto& day : sector.bars | std::views::drop (1))
        netPurchases.add (market::mainForceNetOf (day));

    // The cells stand in the order of the table's columns.
    const auto trade = tradeFiguresOf (exchange, sector);
    return { .code = sector.block->code, .name = sector.block->name, .link = {},
             .cells = { trade.change, trade.change5Days, closes, trade.changeSinceLowest, trade.lowestDay, breadthOf (sector),
                        netPurchases, trade.netPurchases, trade.netPurchases5Days, trade.turnover, topShares (sector) } };
}

constexpr size_t placesInFront = 5;
struct SectorChange { const v1::stBlock* sector; double percent; };
using SectorsByDay = std::map<int64_t, std::vector<SectorChange>, std::greater<>>;

// Ranks the sectors by their change on each of the 20 latest days, the newest day first.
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

struct Rise { size_t days = 0; int64_t firstDay = 0; double percent = 0; };

// For how many days in a row a sector has risen, and how far.
Rise latestRiseOf (const Sector& sector)
{
    const auto& bars = sector.bars;
    size_t days = 0;
    while (days < bars.size() && changeOf (bars[bars.size() - 1 - days]) > 0)
        ++days;
    if (days == 0)
        return {};
    const auto& firstBar = bars[bars.size() - days];
    return { days, firstBar.time, 100 * (bars.back().close / firstBar.previousClose - 1) };
}

int countDaysInTopFive (const Sector& sector, const SectorsByDay& strongestByDay)
{
    int days = 0;
    for (const auto& [day, strongestFirst] : strongestByDay)
        for (const auto& strongSector : strongestFirst | std::views::take (placesInFront))
            if (strongSector.sector == sector.block)
                ++days;
    return days;
}

// Tells readers for how long one of the strongest sectors has risen, and how far. A sector is a group of shares, such as
// an industry.
std::string riseText (const Sector& sector, const Rise& rise)
{
    // On a bad day, even the strongest sectors may fall: "Fell by 0.50% on this day, which is little".
    if (rise.days == 0)
        return "当日下跌" + percentText (sector.change()) + "，跌幅较小";

    // "Has risen for the first day, by 1.20%"
    if (rise.days == 1)
        return "上涨第一日，涨" + percentText (rise.percent);

    // "Has risen for 3 days in a row, by 4.50% since 05-10"
    return "连涨" + std::to_string (rise.days) + "日，自" + monthAndDay (rise.firstDay) + "起累计上涨" + percentText (rise.percent);
}

// Tells users why a sector is listed among the strongest now. A sector joins the shares of an industry (行业) or a theme
// (概念): `kindOfSector` is one of these two words.
std::string reasonOf (const Sector& sector, const Rise& rise, int daysInTopFive, const std::string& kindOfSector)
{
    auto text = riseText (sector, rise);

    // "On ... of the latest 20 days, it was among the five strongest industries", or themes.
    if (daysInTopFive > 1)
        text += "，近" + std::to_string (daysOfSectors) + "日" + std::to_string (daysInTopFive) + "次居" + kindOfSector + "前五";
    text += "。";
    if (! sector.isTraded())
        return text;

    // "... shares rise, ... fall, and ... leads with a rise of ..."
    text += std::to_string (sector.rising) + "只上涨、" + std::to_string (sector.falling) + "只下跌";
    const auto* strongestShare = leadersOf (sector).front();
    if (strongestShare->changePercent > 0)
        text += "，" + strongestShare->name + "上涨" + percentText (strongestShare->changePercent) + "居首";

    // "Large investors took out ...", or brought in: what they bought, less what they sold.
    const double netPurchases = sector.netPurchases();
    return text + "，主力资金净" + (netPurchases < 0 ? "流出" : "流入") + moneyText (netPurchases) + "。";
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
    const auto shares = sharesNow (exchange);
    for (const auto& sector : readSectors (shares, typeOf (kind)))
        table.rows.push_back (sectorRow (exchange, sector));
}

// Shows readers how sectors take turns in the lead: the five that rose most on each of the latest days, the newest day
// first. A sector is a group of shares: an industry, or a "concept", which is any other theme that companies have in common.
json::Value makeRotation (const Exchange& exchange, const std::string& kind)
{
    json::Array days;
    const auto shares = sharesNow (exchange);

    // `kind` says whether industries or concepts are wanted.
    for (const auto& [day, strongestFirst] : rankByDay (readSectors (shares, typeOf (kind))))
    {
        json::Array leaders;
        for (const auto& [sector, percent] : strongestFirst | std::views::take (placesInFront))
            leaders.add (json::Object { { "code", sector->code }, { "name", sector->name }, { "change", percent } });
        days.add (json::Object { { "date", market::dateText (day) }, { "leaders", leaders } });
    }
    return json::Object { { "days", days } };
}

// Makes one row of the table of "hot" sectors: those that rose most on the latest day. A sector is a group of shares,
// such as an industry. `strongestByDay` ranks the sectors on each of the latest 20 days.
static FigureTable::Row hotspotRow (const Sector& sector, const SectorsByDay& strongestByDay, const char* kindOfSector)
{
    // For how many days in a row the sector has risen, and by how many percent in all. If the sector hasn't risen, the
    // cell for the percent stays empty.
    const auto rise = latestRiseOf (sector);
    const auto percentRise = valueIf (rise.days > 0, rise.percent);
    const int daysInTopFive = countDaysInTopFive (sector, strongestByDay);

    // What large investors paid for the sector's shares, less what they got by selling. Empty without trade.
    const auto netPurchases = valueIf (sector.isTraded(), sector.netPurchases());

    // The cells follow the columns of the table. breadthOf() counts the sector's rising and falling shares, and
    // topShares() lists those that rose most. The reason tells readers in words why the sector is in the table.
    return { .code = sector.block->code, .name = sector.block->name, .link = {},
             .cells = { kindOfSector, sector.change(), rise.days, percentRise, daysInTopFive, breadthOf (sector), netPurchases, topShares (sector) },
             .reason = reasonOf (sector, rise, daysInTopFive, kindOfSector) };
}

// Adds the industries or the concepts that rose most on the latest day to the table of what is hot now.
static void addHotspots (FigureTable& table, const SharesOfDay& shares, v1::eBlockType type, const char* nameOfType, size_t count)
{
    auto sectors = readSectors (shares, type);
    std::erase_if (sectors, [] (const Sector& sector) { return sector.bars.empty(); });
    const auto strongestByDay = rankByDay (sectors);     // tells how often each sector was among the strongest
    std::ranges::stable_sort (sectors, std::greater(), &Sector::change);
    for (const auto& sector : sectors | std::views::take (count))
        table.rows.push_back (hotspotRow (sector, strongestByDay, nameOfType));
}

// Fills the table of what is hot now, and why: the ten strongest industries and the twenty strongest concepts.
void rankHotspots (Library& library, const std::string&, FigureTable& table)
{
    table.columns = { { "类别" }, { "涨幅", Kind::percent }, { "连涨（日）", Kind::number }, { "连涨以来", Kind::percent }, { "20日居前五（次）", Kind::number },
                      { "涨跌家数", Kind::breadth }, { "主力净额", Kind::money }, { "领涨股", Kind::stocks } };
    table.note = noteOnShownDay (library.exchange);
    const auto shares = sharesNow (library.exchange);
    addHotspots (table, shares, v1::eBlockType::industry, "行业", 10);
    addHotspots (table, shares, v1::eBlockType::conceptBlock, "概念", 20);
}

// All industries for a heat map.
json::Value makeTiles (const Exchange& exchange)
{
    const auto shares = sharesNow (exchange);
    return json::Object { { "tiles", heatMapOf (readSectors (shares, v1::eBlockType::industry)) } };
}
}
