#include "services/Sectors.h"

#include "market/ChartRecords.h"
#include "market/Parts.h"
#include "services/PageFigures.h"

namespace service
{
// The quotes of the shares that were traded on this day.
static std::vector<v1::Dyna> tradedOn (const market::Exchange& exchange, std::span<const std::string> codes, int64_t day)
{
    auto quotes = exchange.quotesOn (codes, day);
    std::erase_if (quotes, [] (const v1::Dyna& quote) { return ! (quote.last > 0); });
    return quotes;
}

SharesOfDay::SharesOfDay (const market::Exchange& itsExchange, std::span<const std::string> codes, int64_t midnight)
    : exchange (itsExchange), day (midnight), quotes (tradedOn (exchange, codes, day))
{
    for (const auto& quote : quotes)
        quotesByCode[quote.code] = &quote;
}

const v1::Dyna* SharesOfDay::find (std::string_view code) const
{
    const auto found = quotesByCode.find (code);
    return found != quotesByCode.end() ? found->second : nullptr;
}

static std::span<const v1::HisQuote> latestWeek (const Sector& sector)
{
    return std::span (sector.bars).last (std::min (tradingDaysOfWeek, sector.bars.size()));
}

double Sector::change() const { return changeOf (bars.back()); }
double Sector::change5Days() const { return 100 * (bars.back().close / latestWeek (*this).front().previousClose - 1); }
double Sector::netPurchases() const { return market::mainForceNetOf (bars.back()); }

// What large investors paid for shares of the sector in the latest five days, less what they got by selling.
double Sector::netPurchases5Days() const
{
    double sum = 0;
    for (const auto& bar : latestWeek (*this))
        sum += market::mainForceNetOf (bar);
    return sum;
}

// Counts a share as rising or falling. The exchange's made-up examples of rare events aren't counted.
static void countMove (Sector& sector, const market::Exchange& exchange, const v1::Dyna& share)
{
    if (exchange.showsRareEvent (share.code))
        return;
    if (share.changePercent > 0)
        ++sector.rising;
    if (share.changePercent < 0)
        ++sector.falling;
}

// Reads the latest daily prices of a sector, and how many of its shares rose and fell.
static Sector readSector (const SharesOfDay& shares, const v1::stBlock& block, size_t days)
{
    const auto end = shares.day + market::secondsPerDay;
    Sector sector { .block = &block };
    sector.bars = shares.exchange.dayBars (block.code, days + 1, end);          // one more, to compare the first with
    for (const auto& code : block.members)
        if (const auto* tradedShare = shares.find (code))
        {
            sector.traded.push_back (tradedShare);
            countMove (sector, shares.exchange, *tradedShare);
        }
    return sector;
}

// All sectors of one type, industries for instance, with their bars of the latest days.
std::vector<Sector> readSectors (const SharesOfDay& shares, v1::eBlockType type, size_t days)
{
    const auto blocks = shares.exchange.sectorsOfType (type);
    std::vector<Sector> sectors (blocks.size());
    market::parallelFor (blocks.size(), [&] (size_t i) { sectors[i] = readSector (shares, *blocks[i], days); });
    return sectors;
}

// The tiles of a heat map: coloured by the change of a sector, and as large as its turnover.
json::Array heatMapOf (const std::vector<Sector>& sectors)
{
    json::Array tiles;
    for (const auto& sector : sectors)
        if (! sector.bars.empty())
            tiles.add (json::Object { { "code", sector.block->code }, { "name", sector.block->name }, { "change", sector.change() },
                                      { "size", sector.bars.back().amount } });
    return tiles;
}
}
