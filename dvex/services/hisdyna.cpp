// Quotes of past days, put together from the day bars.
#include <dvex/hisdyna.h>

#include <cmath>
#include <charconv>
#include <unordered_map>

#include "market/Parts.h"
#include "services/Service.h"

namespace service
{
namespace
{
constexpr int dayPeriod = 5;
constexpr int64_t secondsPerDay = 86400;

int64_t midnightOf (const Library& library, const std::string& date)             // 0: no trading day
{
    for (const auto day : library.exchange.tradingDays())
        if (market::timeText (day).starts_with (date))
            return date.size() == 10 && day <= library.exchange.now() ? day : 0;
    return 0;
}

struct Row
{
    v1::HisQuote bar;
    std::vector<v1::HisQuote> earlier;                   // newest last
    std::string leader;
    int rising = 0, falling = 0;
    double outer = -1;                                   // -1: unknown

    double change() const { return bar.close - bar.previousClose; }
    double percent() const { return bar.previousClose > 0 ? change() / bar.previousClose * 100 : 0; }
    double amplitude() const { return bar.previousClose > 0 ? (bar.high - bar.low) / bar.previousClose * 100 : 0; }
    double changeSince (size_t days) const               // a fraction
    {
        return earlier.size() >= days && earlier[earlier.size() - days].close > 0 ? bar.close / earlier[earlier.size() - days].close - 1 : 0;
    }
    double volumeRatio() const
    {
        double sum = 0;
        for (const auto& other : earlier)
            sum += static_cast<double> (other.volume);
        return sum > 0 ? static_cast<double> (bar.volume) * static_cast<double> (earlier.size()) / sum : 0;
    }
};

// Nothing when it wasn't traded on that day.
std::optional<Row> rowOf (const Library& library, const std::string& code, int64_t day, size_t daysBefore)
{
    auto bars = library.exchange.bars (code, dayPeriod, daysBefore + 1, day + secondsPerDay, market::Adjustment::forward, nullptr, 1);
    if (bars.empty() || bars.back().time < day || bars.back().volume <= 0)
        return {};
    Row row;
    row.bar = bars.back();
    bars.pop_back();
    row.earlier = std::move (bars);
    return row;
}

// Of a share as it was told on that day. The buyers' part of the money stands in for that of all members of a sector.
double outerOf (const Library& library, const v1::ObjInfo& info, const v1::HisQuote& bar)
{
    if (! info.isIndex())
        return library.exchange.outerOn (info.code, bar.time);
    double in = 0, out = 0;
    for (const auto& [bought, sold] : { std::pair { bar.superLargeIn, bar.superLargeOut }, { bar.largeIn, bar.largeOut }, { bar.mediumIn, bar.mediumOut }, { bar.smallIn, bar.smallOut } })
    {
        in += std::max (0.0, bought);
        out += std::max (0.0, sold);
    }
    return in + out > 0 ? std::round (static_cast<double> (bar.volume) * in / (in + out)) : -1;
}

// How much each member of the sectors changed on that day; NaN: not traded.
using Changes = std::unordered_map<std::string, double>;

Changes changesOf (const Library& library, const std::vector<const v1::stBlock*>& sectors, int64_t day)
{
    Changes changes;
    for (const auto* sector : sectors)
        for (const auto& member : sector->members)
            changes.emplace (member, std::nan (""));
    std::vector<Changes::value_type*> entries;
    for (auto& entry : changes)
        entries.push_back (&entry);
    market::inParts (entries.size(), [&] (size_t, size_t begin, size_t end)
    {
        for (size_t i = begin; i < end; ++i)
            if (const auto found = rowOf (library, entries[i]->first, day, 0))
                entries[i]->second = found->percent();
    });
    return changes;
}

void countMembers (const v1::stBlock& block, Row& row, const Changes& changes)
{
    double best = -1e9;
    for (const auto& member : block.members)
    {
        const double change = changes.at (member);
        if (std::isnan (change))
            continue;
        row.rising += change > 0;
        row.falling += change < 0;
        if (change > best)
        {
            best = change;
            row.leader = member;
        }
    }
}

double fieldOf (const Row& row, int fieldId)
{
    switch (fieldId)
    {
        case 33: return row.bar.close;
        case 42: return static_cast<double> (row.bar.volume);
        case 43: return row.bar.amount;
        case 198: return row.change();
        case 201: return row.amplitude();
        case 205: return row.volumeRatio();
        default: return row.percent();
    }
}

json::Value toJson (const Library& library, const v1::ObjInfo& info, const Row& row)
{
    const auto& bar = row.bar;
    json::Object quote { { "b", info.name }, { "k", bar.close }, { "e", bar.previousClose }, { "h", bar.open }, { "i", bar.high }, { "j", bar.low },
                         { "z", bar.averagePrice }, { "f", bar.volume }, { "g", bar.amount }, { "x", row.change() }, { "y", row.percent() },
                         { "aa", row.amplitude() }, { "af", row.volumeRatio() }, { "ag", row.changeSince (3) }, { "ah", row.changeSince (5) } };
    if (row.outer >= 0)
    {
        quote.add ("w", row.outer);
        quote.add ("v", static_cast<double> (bar.volume) - row.outer);
    }

    json::Object financial;
    if (info.isIndex())
    {
        quote.add ("aq", row.leader);
        quote.add ("ai", row.rising);
        quote.add ("aj", row.falling);
    }
    else
    {
        const auto limit = [&, steps = std::pow (10, info.decimals)] (double part) { return std::floor (bar.previousClose * steps * part + 0.5 + 1e-6) / steps; };
        quote.add ("ac", limit (1 + info.limit));
        quote.add ("ad", limit (1 - info.limit));
        const double circulating = library.exchange.capitalOn (info.code, bar.time);
        if (circulating > 0)
        {
            quote.add ("ak", static_cast<double> (bar.volume) / circulating * 100);
            quote.add ("an", circulating * bar.close);
        }
        if (const auto company = library.exchange.financial (info.code))
        {
            if (std::isfinite (company->totalShares))
                quote.add ("ao", company->totalShares * bar.close);
            if (company->netAssetsPerShare > 0)
                quote.add ("am", bar.close / company->netAssetsPerShare);
            if (std::isfinite (company->basicEps))
                financial.add ("basicEps", company->basicEps);
            if (std::isfinite (company->MainIncome()))
                financial.add ("primeOperationIncome", company->MainIncome());
        }
    }

    const auto flow = [] (double value) { return value > -1e300 ? value : 0; };
    const double net = flow (bar.superLargeIn) + flow (bar.largeIn) - flow (bar.superLargeOut) - flow (bar.largeOut);
    return json::Object { { "stockCode", info.code }, { "object", quote.text() }, { "hugeNetData", static_cast<int64_t> (net) }, { "financialData", financial.text() } };
}

std::string rowsOfDay (const Library& library, const std::string& blockId, const std::string& date, int fieldId, size_t first, size_t count)
{
    const auto* block = library.exchange.findBlock (blockId);
    const auto day = midnightOf (library, date);
    std::vector<std::pair<const v1::ObjInfo*, Row>> rows;
    if (block != nullptr && day > 0)
    {
        std::vector<std::optional<Row>> found (block->members.size());
        market::inParts (found.size(), [&] (size_t, size_t begin, size_t end)
        {
            for (size_t i = begin; i < end; ++i)
                if (const auto* info = library.exchange.find (block->members[i]); info != nullptr)
                    if (found[i] = rowOf (library, info->code, day, 5); found[i])
                        found[i]->outer = outerOf (library, *info, found[i]->bar);
        });
        std::vector<const v1::stBlock*> sectors;
        for (size_t i = 0; i < found.size(); ++i)
            if (const auto* info = library.exchange.find (block->members[i]); info != nullptr && found[i])
            {
                sectors.push_back (info->isIndex() ? library.exchange.findBlock (info->code) : nullptr);
                rows.emplace_back (info, std::move (*found[i]));
            }
        std::vector<const v1::stBlock*> known;
        std::ranges::copy_if (sectors, std::back_inserter (known), [] (const auto* sector) { return sector != nullptr; });
        const auto changes = changesOf (library, known, day);
        for (size_t i = 0; i < rows.size(); ++i)
            if (sectors[i] != nullptr)
                countMembers (*sectors[i], rows[i].second, changes);
    }

    std::ranges::stable_sort (rows, std::greater(), [fieldId] (const auto& row) { return fieldOf (row.second, fieldId); });
    json::Array list;
    for (size_t i = first; i < rows.size() && i - first < count; ++i)
        list.add (toJson (library, *rows[i].first, rows[i].second));
    return json::Object { { "code", 200 }, { "object", list } }.text();
}
}
}

void hisdyna::getDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback)
{
    service::answer ("hisdyna::getDynaWithBlockId", { blockId, date, std::to_string (fieldId) }, std::move (callback),
                     [=] (service::Library& library) { return service::rowsOfDay (library, blockId, date, fieldId, 0, SIZE_MAX); });
}

void hisdyna::getStockDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback, unsigned first, unsigned count)
{
    service::answer ("hisdyna::getStockDynaWithBlockId", { blockId, date, std::to_string (fieldId), std::to_string (first), std::to_string (count) }, std::move (callback),
                     [=] (service::Library& library) { return service::rowsOfDay (library, blockId, date, fieldId, std::max (1u, first) - 1, count); });
}
