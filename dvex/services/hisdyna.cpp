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

// Adds to the quote of a sector what its shares did on the same day. Shares that only show users an example of a rare event don't count.
void addTotalsOfShares (v1::Dyna& sectorQuote, const market::Exchange& exchange, const v1::stBlock& sector, const Quotes& shareQuotes)
{
    const v1::Dyna* leader = nullptr;
    for (const auto& code : sector.members)
    {
        const auto& share = shareQuotes.at (code);
        const bool wasTraded = share.last > 0, isExample = exchange.showsRareEvent (code);
        if (! wasTraded || isExample)
            continue;
        sectorQuote.rising += share.change > 0 ? 1 : 0;
        sectorQuote.falling += share.change < 0 ? 1 : 0;
        sectorQuote.inner += share.inner;
        sectorQuote.outer += share.outer;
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

// The bars that the quote of a sector is made from: that of the day, and those of the five days before, with which it is compared.
std::vector<v1::HisQuote> barsForQuote (const market::Exchange& exchange, const v1::stBlock& sector, int64_t day)
{
    constexpr size_t days = 6, daysWithHighAndLow = 1;   // the quote tells the highest and lowest price of its own day only
    constexpr bool* noOutput = nullptr;                  // bars() could write here whether there are earlier bars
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

// The figures of a quote, under the short names by which the program knows them.
json::Object describeQuote (const v1::ObjInfo& info, const v1::Dyna& quote)
{
    json::Object figures {
        { "b", info.name }, { "f", quote.volume }, { "k", quote.last }, { "e", quote.previousClose }, { "h", quote.open }, { "i", quote.high },
        { "j", quote.low }, { "z", quote.averagePrice }, { "g", quote.amount }, { "x", quote.change }, { "y", quote.changePercent },
        { "aa", quote.amplitude }, { "v", quote.inner }, { "w", quote.outer }, { "ac", quote.limitUp }, { "ad", quote.limitDown },
        { "ak", quote.turnover }, { "af", quote.volumeRatio }, { "ag", quote.change3Days }, { "ah", quote.change5Days },
        { "al", quote.pe }, { "am", quote.pb }, { "an", quote.circulatingValue }, { "ao", quote.totalValue } };
    if (info.isIndex())
        return figures.add ("aq", quote.leadingStock).add ("ai", quote.rising).add ("aj", quote.falling);
    return figures.add ("u", quote.lastVolume);
}

// A row of the list: the quote of a share or a sector, and figures of the company.
json::Value toJson (const market::Exchange& exchange, const v1::ObjInfo& info, const v1::Dyna& quote)
{
    json::Object companyFigures;
    if (const auto company = exchange.financial (info.code))
        companyFigures.add ("basicEps", company->basicEps).add ("primeOperationIncome", company->MainIncome());
    return json::Object { { "stockCode", info.code }, { "object", describeQuote (info, quote).text() },
                          { "hugeNetData", static_cast<int64_t> (quote.mainForceNet) }, { "financialData", companyFigures.text() } };
}

// The quotes on a day of shares and of sectors. Those of sectors are computed from all their shares.
std::vector<v1::Dyna> quotesOf (const market::Exchange& exchange, const std::vector<std::string>& codes, int64_t day)
{
    const auto shareQuotes = quotesOfShares (exchange, listShares (exchange, codes), day);
    std::vector<v1::Dyna> quotes (codes.size());
    market::parallelFor (codes.size(), [&] (size_t i)
    {
        const auto* sector = exchange.findBlock (codes[i]);
        quotes[i] = sector != nullptr ? quoteOfSector (exchange, *sector, day, shareQuotes) : shareQuotes.at (codes[i]);
        quotes[i].code = codes[i];
    });
    return quotes;
}

// The quotes of a block's members on a past day, sorted by a figure, the highest first. Only `count` rows from the row `first` on are sent.
std::string rowsOfDay (const Library& library, const std::string& blockId, const std::string& date, int fieldId, size_t first, size_t count)
{
    const auto& exchange = library.exchange;
    const auto* block = exchange.findBlock (blockId);
    const auto day = findTradingDay (library, date);
    std::vector<v1::Dyna> quotes;
    if (block != nullptr && day != noTradingDay)
        quotes = quotesOf (exchange, block->members, day);
    const auto wasNotTraded = [] (const v1::Dyna& quote) { return quote.last <= 0; };
    std::erase_if (quotes, wasNotTraded);
    std::ranges::stable_sort (quotes, std::greater(), [fieldId] (const v1::Dyna& quote) { return fieldOf (quote, fieldId); });
    json::Array list;
    for (size_t i = first; i < quotes.size() && i - first < count; ++i)
        list.add (toJson (exchange, *exchange.find (quotes[i].code), quotes[i]));
    return json::Object { { "code", 200 }, { "object", list } }.text();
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

// Quotes of a block's members on a past day, sorted by the figure with the number `fieldId`: `count` rows from row `first` on. The top row is 1.
void hisdyna::getStockDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback,
                                       unsigned first, unsigned count)
{
    service::answer ("hisdyna::getStockDynaWithBlockId", service::ForLog { blockId, date, std::to_string (fieldId), std::to_string (first),
                                                                           std::to_string (count) }, std::move (callback),
                     [=] (auto& library) { return service::rowsOfDay (library, blockId, date, fieldId, std::max (1u, first) - 1, count); });
}
