// Quotes of past days: of shares as they were told then, of sectors from their bars and members.
#include <dvex/hisdyna.h>

#include <unordered_map>

#include "market/Parts.h"
#include "services/Service.h"

namespace service
{
namespace
{
constexpr int64_t noTradingDay = 0;

// The past or present trading day with this date.
int64_t findTradingDay (const Library& library, const std::string& date)
{
    for (const auto day : library.exchange.tradingDays())
        if (market::dateText (day) == date)
            return day <= library.exchange.now() ? day : noTradingDay;
    return noTradingDay;
}

using Quotes = std::unordered_map<std::string, v1::Dyna>;

// The codes are shares and sectors. The result has quotes of these shares, and of all members of these sectors.
Quotes quotesOf (const market::Exchange& exchange, const std::vector<std::string>& codes, int64_t day)
{
    Quotes quotes;
    for (const auto& code : codes)
    {
        const auto* sector = exchange.findBlock (code);
        if (sector == nullptr)
            quotes.try_emplace (code);
        else
            for (const auto& member : sector->members)
                quotes.try_emplace (member);
    }

    std::vector<std::string> shares;
    for (const auto& entry : quotes)
        shares.push_back (entry.first);
    auto found = exchange.quotesOn (shares, day);
    for (size_t i = 0; i < shares.size(); ++i)
        quotes[shares[i]] = std::move (found[i]);
    return quotes;
}

// The quote of a sector on a past day. Prices and volumes are those of its chart, the rest comes from the quotes of its members.
v1::Dyna quoteOfSector (const market::Exchange& exchange, const v1::stBlock& sector, int64_t day, const Quotes& quotes)
{
    constexpr size_t daysBefore = 5, daysWithRange = 1;  // highest and lowest prices take long to compute: only that day gets them
    v1::Dyna quote;
    auto bars = exchange.bars (sector.code, market::dayPeriod, daysBefore + 1, day + market::secondsPerDay, market::Adjustment::none, nullptr,
                               daysWithRange);
    const bool wasTraded = ! bars.empty() && bars.back().time >= day && bars.back().volume > 0;
    if (! wasTraded)
        return quote;
    const auto bar = bars.back();
    bars.pop_back();
    quote.last = bar.close;
    quote.previousClose = bar.previousClose;
    quote.open = bar.open;
    quote.high = bar.high;
    quote.low = bar.low;
    quote.averagePrice = bar.averagePrice;
    quote.volume = bar.volume;
    quote.amount = bar.amount;
    quote.change = bar.close - bar.previousClose;
    quote.changePercent = quote.change / bar.previousClose * 100;
    quote.amplitude = (bar.high - bar.low) / bar.previousClose * 100;
    const auto changeSince = [&] (size_t days) { return bars.size() >= days ? bar.close / bars[bars.size() - days].close - 1 : 0; };
    quote.change3Days = changeSince (3);
    quote.change5Days = changeSince (5);
    double volumes = 0;
    for (const auto& earlier : bars)
        volumes += static_cast<double> (earlier.volume);
    quote.volumeRatio = volumes > 0 ? static_cast<double> (bar.volume * static_cast<int64_t> (bars.size())) / volumes : 0;
    for (const auto figure : { &v1::Dyna::limitUp, &v1::Dyna::limitDown, &v1::Dyna::turnover, &v1::Dyna::pe, &v1::Dyna::pb,
                               &v1::Dyna::circulatingValue, &v1::Dyna::totalValue })
        quote.*figure = dvex::unknown;

    const v1::Dyna* best = nullptr;
    for (const auto& code : sector.members)
    {
        const auto& member = quotes.at (code);
        if (member.last <= 0 || exchange.hasStagedDays (code))
            continue;
        quote.rising += member.change > 0;
        quote.falling += member.change < 0;
        quote.inner += member.inner;
        quote.outer += member.outer;
        quote.mainForceNet += member.mainForceNet;
        if (best == nullptr || member.changePercent > best->changePercent)
            best = &member;
    }
    quote.leadingStock = best != nullptr ? best->code : "";
    return quote;
}

// The figure that a list is sorted by.
double fieldOf (const v1::Dyna& quote, int fieldId)
{
    enum { price = market::fieldIds::price, volume = 42, amount = 43, change = 198, amplitude = 201, volumeRatio = 205 };
    switch (fieldId)
    {
        case price:       return quote.last;
        case volume:      return static_cast<double> (quote.volume);
        case amount:      return quote.amount;
        case change:      return quote.change;
        case amplitude:   return quote.amplitude;
        case volumeRatio: return quote.volumeRatio;
        default:          return quote.changePercent;
    }
}

// A row of the list. The program knows each figure by a short key.
json::Value toJson (const market::Exchange& exchange, const v1::ObjInfo& info, const v1::Dyna& quote)
{
    static constexpr std::pair<const char*, double v1::Dyna::*> figures[] {
        { "k", &v1::Dyna::last }, { "e", &v1::Dyna::previousClose }, { "h", &v1::Dyna::open }, { "i", &v1::Dyna::high },
        { "j", &v1::Dyna::low }, { "z", &v1::Dyna::averagePrice }, { "g", &v1::Dyna::amount }, { "x", &v1::Dyna::change },
        { "y", &v1::Dyna::changePercent }, { "aa", &v1::Dyna::amplitude }, { "v", &v1::Dyna::inner }, { "w", &v1::Dyna::outer },
        { "ac", &v1::Dyna::limitUp }, { "ad", &v1::Dyna::limitDown }, { "ak", &v1::Dyna::turnover },
        { "af", &v1::Dyna::volumeRatio }, { "ag", &v1::Dyna::change3Days }, { "ah", &v1::Dyna::change5Days },
        { "al", &v1::Dyna::pe }, { "am", &v1::Dyna::pb }, { "an", &v1::Dyna::circulatingValue }, { "ao", &v1::Dyna::totalValue } };
    json::Object values { { "b", info.name }, { "f", quote.volume } }, financial;
    for (const auto& [key, figure] : figures)
        values.add (key, quote.*figure);
    if (info.isIndex())
        values.add ("aq", quote.leadingStock).add ("ai", quote.rising).add ("aj", quote.falling);
    else
        values.add ("u", quote.lastVolume);
    if (const auto company = exchange.financial (info.code))
        financial.add ("basicEps", company->basicEps).add ("primeOperationIncome", company->MainIncome());
    return json::Object { { "stockCode", info.code }, { "object", values.text() },
                          { "hugeNetData", static_cast<int64_t> (quote.mainForceNet) }, { "financialData", financial.text() } };
}

// The quotes of a block's members on a past day, sorted by a figure, the highest first. A block consists of shares or of sectors.
// Only `count` rows from the row `first` on are sent.
std::string rowsOfDay (const Library& library, const std::string& blockId, const std::string& date, int fieldId, size_t first, size_t count)
{
    const auto& exchange = library.exchange;
    const auto* block = exchange.findBlock (blockId);
    const auto day = findTradingDay (library, date);
    std::vector<v1::Dyna> rows;
    if (block != nullptr && day != noTradingDay)
    {
        const auto quotes = quotesOf (exchange, block->members, day);
        rows.resize (block->members.size());
        market::parallelForParts (rows.size(), [&] (size_t, size_t begin, size_t end)
        {
            for (size_t i = begin; i < end; ++i)
            {
                const auto* sector = exchange.findBlock (block->members[i]);
                rows[i] = sector != nullptr ? quoteOfSector (exchange, *sector, day, quotes) : quotes.at (block->members[i]);
                rows[i].code = block->members[i];
            }
        });
    }
    std::erase_if (rows, [] (const auto& quote) { return quote.last <= 0; });            // not traded on that day
    std::ranges::stable_sort (rows, std::greater(), [fieldId] (const auto& quote) { return fieldOf (quote, fieldId); });
    json::Array list;
    for (size_t i = first; i < rows.size() && i - first < count; ++i)
        list.add (toJson (exchange, *exchange.find (rows[i].code), rows[i]));
    return json::Object { { "code", 200 }, { "object", list } }.text();
}
}
}

void hisdyna::getDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback)
{
    constexpr size_t allRows = SIZE_MAX;
    service::answer ("hisdyna::getDynaWithBlockId", { blockId, date, std::to_string (fieldId) }, std::move (callback),
                     [=] (service::Library& library) { return service::rowsOfDay (library, blockId, date, fieldId, 0, allRows); });
}

void hisdyna::getStockDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback,
                                       unsigned first, unsigned count)
{
    service::answer ("hisdyna::getStockDynaWithBlockId",
                     { blockId, date, std::to_string (fieldId), std::to_string (first), std::to_string (count) },
                     std::move (callback), [=] (service::Library& library)
    {
        const auto firstRow = std::max (1u, first) - 1;                  // the program counts rows from 1
        return service::rowsOfDay (library, blockId, date, fieldId, firstRow, count);
    });
}
