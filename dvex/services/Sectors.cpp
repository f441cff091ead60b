#include "services/Sectors.h"

#include "market/ChartRecords.h"
#include "market/Parts.h"
#include "services/PageFigures.h"

namespace service
{
// Reads the prices and the trade of these shares on a day. Shares that weren't traded on it are left out.
static std::vector<v1::Dyna> tradedOn (const market::Exchange& exchange, std::span<const std::string> codes, int64_t day)
{
    // Without trade, the last price is 0.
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

// What large investors paid for shares of this sector in the latest five trading days, less what they got by selling. A
// sector is a group of shares, such as an industry.
double Sector::netPurchases5Days() const
{
    // Each bar holds the trade of one day.
    double sum = 0;
    for (const auto& bar : latestWeek (*this))
        sum += market::mainForceNetOf (bar);
    return sum;
}

// A sector is a group of shares, such as an industry. Counts one of its shares as rising or falling, or as neither if
// the price hasn't changed.
static void countMove (Sector& sector, const market::Exchange& exchange, const v1::Dyna& share)
{
    // Some shares only show rare events, such as a suspension. What happens to them depends on the day on which the
    // simulated exchange was started, so they are never counted.
    if (exchange.showsRareEvent (share.code))
        return;
    if (share.changePercent > 0)
        ++sector.rising;
    if (share.changePercent < 0)
        ++sector.falling;
}

// Reads the latest daily prices of a sector: a group of shares, such as an industry. Also finds which of its shares
// were traded on the latest day, and how many of them rose and fell.
static Sector readSector (const SharesOfDay& shares, const v1::stBlock& block, size_t days)
{
    // One more day is read, with which the first one can be compared.
    const auto endOfLatestDay = shares.day + market::secondsPerDay;
    Sector sector { .block = &block };
    sector.bars = shares.exchange.dayBars (block.code, days + 1, endOfLatestDay);

    // find() gives nothing if a share wasn't traded.
    for (const auto& code : block.members)
        if (const auto* tradedShare = shares.find (code))
        {
            sector.traded.push_back (tradedShare);
            countMove (sector, shares.exchange, *tradedShare);
        }
    return sector;
}

// Reads all sectors of one type, for instance all industries, with their prices of the latest days. A sector is a group
// of shares, which the exchange calls a block.
std::vector<Sector> readSectors (const SharesOfDay& shares, v1::eBlockType type, size_t days)
{
    const auto blocks = shares.exchange.sectorsOfType (type);
    std::vector<Sector> sectors (blocks.size());

    // Several threads share the work.
    market::parallelFor (blocks.size(), [&] (size_t i) { sectors[i] = readSector (shares, *blocks[i], days); });
    return sectors;
}

// A heat map shows each sector as a tile. The colour tells by how many percent the sector has changed, and the size for
// how much money its shares were traded. A sector is a group of shares, such as an industry.
json::Array heatMapOf (const std::vector<Sector>& sectors)
{
    // Each of the `bars` holds the prices and the trade of one day, the last one those of the latest day.
    json::Array tiles;
    for (const auto& sector : sectors)
        if (! sector.bars.empty())
            tiles.add (json::Object { { "code", sector.block->code }, { "name", sector.block->name }, { "change", sector.change() },
                                      { "size", sector.bars.back().amount } });
    return tiles;
}
}
