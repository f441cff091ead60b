// Quotes of past days: of shares as they were told then, of sectors from their bars and members.
#include <dvex/hisdyna.h>

#include <span>
#include <unordered_map>
#include <unordered_set>

#include "market/Parts.h"
#include "services/Service.h"

namespace service
{
namespace
{
constexpr int64_t noTradingDay = 0;

int64_t findTradingDay (const Library& library, const std::string& date)
{
    for (const auto day : library.exchange.tradingDays())
        if (market::dateText (day) == date)
            return day <= library.exchange.now() ? day : noTradingDay;
    return noTradingDay;
}

using Quotes = std::unordered_map<std::string, v1::Dyna>;                // by code
using DayBars = std::span<const v1::HisQuote>;

// Lists the shares among these codes, and the shares of the sectors among them, each once.
std::vector<std::string> listShares (const market::Exchange& exchange, const std::vector<std::string>& codes)
{
    std::unordered_set<std::string> shares;
    for (const auto& code : codes)
        if (const auto* sector = exchange.findBlock (code))
            shares.insert (sector->members.begin(), sector->members.end());
        else
            shares.insert (code);
    return { shares.begin(), shares.end() };
}

Quotes quotesOfShares (const market::Exchange& exchange, const std::vector<std::string>& shares, int64_t day)
{
    auto quotes = exchange.quotesOn (shares, day);
    Quotes quotesByCode;
    for (size_t i = 0; i < shares.size(); ++i)
        quotesByCode[shares[i]] = std::move (quotes[i]);
    return quotesByCode;
}

// Adds to a sector's quote on a past day what its shares did on that day: how many of them rose and fell, how much was
// bought and sold, and which one rose most.
void addTotalsOfShares (v1::Dyna& sectorQuote, const market::Exchange& exchange, const v1::stBlock& sector, const Quotes& shareQuotes)
{
    const v1::Dyna* leader = nullptr;
    for (const auto& code : sector.members)
    {
        const auto& share = shareQuotes.at (code);

        // A few shares of the simulated exchange are examples of a rare event, such as a stop of trade. Their last days
        // are others whenever the exchange is started on another day. A sector's past must stay the same, so the
        // examples don't count.
        const bool wasTraded = share.last > 0, isExample = exchange.showsRareEvent (code);
        if (! wasTraded || isExample)
            continue;
        sectorQuote.rising += share.change > 0 ? 1 : 0;
        sectorQuote.falling += share.change < 0 ? 1 : 0;

        // How many shares were sold at the price that buyers offered, and bought at the price that sellers asked.
        sectorQuote.inner += share.inner;
        sectorQuote.outer += share.outer;

        // For how much money large investors bought the share, less what they sold it for.
        sectorQuote.mainForceNet += share.mainForceNet;
        if (leader == nullptr || share.changePercent > leader->changePercent)
            leader = &share;
    }
    sectorQuote.leadingStock = leader != nullptr ? leader->code : "";
}

// The gain since the close of some days before, as a fraction.
double gainIn (size_t days, DayBars bars) { return bars.size() > days ? bars.back().close / bars[bars.size() - 1 - days].close - 1 : 0; }

// The volume of the last day, divided by the average volume of the days before.
double volumeRatio (DayBars dayBars)
{
    const auto earlierBars = dayBars.first (dayBars.size() - 1);
    double earlierVolume = 0;
    for (const auto& bar : earlierBars)
        earlierVolume += static_cast<double> (bar.volume);
    return earlierVolume > 0 ? static_cast<double> (dayBars.back().volume * std::ssize (earlierBars)) / earlierVolume : 0;
}

v1::Dyna quoteOfLastDay (DayBars dayBars)
{
    const auto& day = dayBars.back();
    const double change = day.close - day.previousClose;
    return { .last = day.close, .open = day.open, .high = day.high, .low = day.low, .previousClose = day.previousClose,
             .averagePrice = day.averagePrice, .volume = day.volume, .amount = day.amount,
             .change = change, .changePercent = change / day.previousClose * 100, .amplitude = (day.high - day.low) / day.previousClose * 100,
             .turnover = dvex::unknown, .volumeRatio = volumeRatio (dayBars), .limitUp = dvex::unknown, .limitDown = dvex::unknown,
             .pe = dvex::unknown, .pb = dvex::unknown, .totalValue = dvex::unknown, .circulatingValue = dvex::unknown,
             .change3Days = gainIn (3, dayBars), .change5Days = gainIn (5, dayBars) };
}

// Reads the bars that a sector's quote on a past day is made from. A bar has the prices and the trade of one day. The
// quote also tells how the sector has changed in five days, so the bars of the five days before are needed, too.
std::vector<v1::HisQuote> barsForQuote (const market::Exchange& exchange, const v1::stBlock& sector, int64_t day)
{
    constexpr size_t days = 6;

    // The highest and lowest price of a sector take long to find. The quote tells only those of its own day, the last.
    constexpr size_t daysWithHighAndLow = 1;

    // bars() could write here whether there are earlier bars.
    constexpr bool* noOutput = nullptr;
    const auto endOfDay = day + market::secondsPerDay;
    return exchange.bars (sector.code, market::dayPeriod, days, endOfDay, market::Adjustment::none, noOutput, daysWithHighAndLow);
}

// The quote of a sector on a past day. It is empty if the sector wasn't traded.
v1::Dyna quoteOfSector (const market::Exchange& exchange, const v1::stBlock& sector, int64_t day, const Quotes& shareQuotes)
{
    const auto bars = barsForQuote (exchange, sector, day);
    const bool wasTraded = ! bars.empty() && bars.back().time >= day && bars.back().volume > 0;
    if (! wasTraded)
        return {};
    auto quote = quoteOfLastDay (bars);
    addTotalsOfShares (quote, exchange, sector, shareQuotes);
    return quote;
}

// The figure that the program wants a list to be sorted by. It names the figure by a number.
double fieldOf (const v1::Dyna& quote, int fieldId)
{
    switch (fieldId)
    {
        case market::fieldIds::price:        return quote.last;
        case market::fieldIds::volume:       return static_cast<double> (quote.volume);
        case market::fieldIds::amount:       return quote.amount;
        case market::fieldIds::changeInYuan: return quote.change;
        case market::fieldIds::amplitude:    return quote.amplitude;
        case market::fieldIds::volumeRatio:  return quote.volumeRatio;
        default:                             return quote.changePercent;
    }
}

// Writes the quote of a share, a sector or an index on a past day as JSON, under the short keys by which the program
// reads it.
json::Object describeQuote (const v1::ObjInfo& security, const v1::Dyna& quote)
{
    json::Object figures {
        { "b", security.name }, { "f", quote.volume }, { "k", quote.last }, { "e", quote.previousClose }, { "h", quote.open }, { "i", quote.high },
        { "j", quote.low }, { "z", quote.averagePrice }, { "g", quote.amount }, { "x", quote.change }, { "y", quote.changePercent },
        { "aa", quote.amplitude }, { "v", quote.inner }, { "w", quote.outer }, { "ac", quote.limitUp }, { "ad", quote.limitDown },
        { "ak", quote.turnover }, { "af", quote.volumeRatio }, { "ag", quote.change3Days }, { "ah", quote.change5Days },
        { "al", quote.pe }, { "am", quote.pb }, { "an", quote.circulatingValue }, { "ao", quote.totalValue } };

    // isIndex() is also true of sectors. Both consist of shares: add which one rose most, and how many rose and fell.
    if (security.isIndex())
        return figures.add ("aq", quote.leadingStock).add ("ai", quote.rising).add ("aj", quote.falling);

    // The size of a share's last trade.
    return figures.add ("u", quote.lastVolume);
}

// Writes a row of a list of past quotes as JSON: the quote of a share or a sector, and figures of the share's company.
json::Value toJson (const market::Exchange& exchange, const v1::ObjInfo& security, const v1::Dyna& quote)
{
    json::Object companyFigures;

    // Earnings per share, and income: the latest ones, not those of the past day. Sectors have none.
    if (const auto company = exchange.financial (security.code))
        companyFigures.add ("basicEps", company->basicEps).add ("primeOperationIncome", company->MainIncome());

    // Both inner objects are sent as texts. "hugeNetData" tells for how much money large investors bought, less sales.
    return json::Object { { "stockCode", security.code }, { "object", describeQuote (security, quote).text() },
                          { "hugeNetData", static_cast<int64_t> (quote.mainForceNet) }, { "financialData", companyFigures.text() } };
}

// Finds the quotes that shares and sectors had on a past day, in the order of `codes`. The quote of a sector is made
// with those of all its shares.
std::vector<v1::Dyna> quotesOf (const market::Exchange& exchange, const std::vector<std::string>& codes, int64_t day)
{
    // listShares() adds the shares of the sectors. Each share is read only once, even if it belongs to several sectors.
    const auto shareQuotes = quotesOfShares (exchange, listShares (exchange, codes), day);
    std::vector<v1::Dyna> quotes (codes.size());
    market::parallelFor (codes.size(), [&] (size_t i)
    {
        // Null if this is the code of a share.
        const auto* sector = exchange.findBlock (codes[i]);
        quotes[i] = sector != nullptr ? quoteOfSector (exchange, *sector, day, shareQuotes) : shareQuotes.at (codes[i]);

        // The quotes of sectors, and the empty ones of what wasn't traded, have no code yet.
        quotes[i].code = codes[i];
    });
    return quotes;
}

// A block is a group of shares or of sectors. Writes a table, as JSON, of the quotes that the members of a block had on
// a past day. The rows are sorted by the figure with the number `fieldId`, the highest first. Only `count` rows are
// written, from row `first` on. The top row is 0.
std::string rowsOfDay (const Library& library, const std::string& blockId, const std::string& date, int fieldId, size_t first, size_t count)
{
    const auto& exchange = library.exchange;
    const auto* block = exchange.findBlock (blockId);
    const auto day = findTradingDay (library, date);

    // The list stays empty if there is no such block, or if there was no trade on that day.
    std::vector<v1::Dyna> quotes;
    if (block != nullptr && day != noTradingDay)
        quotes = quotesOf (exchange, block->members, day);
    const auto wasNotTraded = [] (const v1::Dyna& quote) { return quote.last <= 0; };
    std::erase_if (quotes, wasNotTraded);
    std::ranges::stable_sort (quotes, std::greater(), [fieldId] (const v1::Dyna& quote) { return fieldOf (quote, fieldId); });

    // Leave out the rows before `first`, and then all but `count` rows.
    const auto rowsFromFirst = std::span (quotes).subspan (std::min (first, quotes.size()));
    json::Array list;
    for (const auto& quote : rowsFromFirst.first (std::min (count, rowsFromFirst.size())))
        list.add (toJson (exchange, *exchange.find (quote.code), quote));
    constexpr int success = 200;
    return json::Object { { "code", success }, { "object", list } }.text();
}
}
}

// The quotes of all members of a block on a past day, sorted by the figure that has the number `fieldId`, such as the price.
void hisdyna::getDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback)
{
    constexpr size_t allRows = SIZE_MAX;
    service::answer ("hisdyna::getDynaWithBlockId", service::ForLog { blockId, date, std::to_string (fieldId) }, std::move (callback),
                     [=] (service::Library& library) { return service::rowsOfDay (library, blockId, date, fieldId, 0, allRows); });
}

// Gives the callback the quotes that the members of a block had on a past day, sorted by the figure with the number
// `fieldId`, such as the price. Only `count` rows are sent, from row `first` on.
void hisdyna::getStockDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback,
                                       unsigned first, unsigned count)
{
    const service::ForLog argumentsForLog { blockId, date, std::to_string (fieldId), std::to_string (first), std::to_string (count) };

    // For the caller, the top row is 1. For rowsOfDay(), it is 0.
    const unsigned firstRow = std::max (1u, first) - 1;
    service::answer ("hisdyna::getStockDynaWithBlockId", argumentsForLog, std::move (callback),
                     [=] (auto& library) { return service::rowsOfDay (library, blockId, date, fieldId, firstRow, count); });
}
