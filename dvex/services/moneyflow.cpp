// Rankings by who moves money.
#include <dvex/moneyflow.h>

#include <algorithm>

#include "market/PeriodFlows.h"
#include "market/ShareFigures.h"
#include "services/Service.h"

namespace
{
using service::Library, market::MarginFigures;

// A share or sector of a ranking, with its figures by their names. All rows of a ranking have the same figures in the same order.
struct Figure { std::string_view name; double value; };
struct Row { std::string code; std::vector<Figure> figures; };

// Sorts the rows of a ranking by one of their figures. Rows with equal figures are sorted by their codes.
void sortBy (std::vector<Row>& rows, const std::string& figureName, bool descending)
{
    if (rows.empty())
        return;
    const auto& figures = rows.front().figures;
    const auto found = std::ranges::find (figures, figureName, &Figure::name);
    if (found == figures.end())
        throw std::runtime_error ("no figure is called " + figureName);
    const auto column = static_cast<size_t> (found - figures.begin());

    const auto sortingNumber = [&] (const Row& row)
    {
        const double figure = row.figures[column].value;
        if (std::isnan (figure))                         // unknown figures come last, in either direction
            return std::numeric_limits<double>::infinity();
        return descending ? -figure : figure;
    };
    std::ranges::sort (rows, {}, [&] (const Row& row) { return std::pair (sortingNumber (row), std::string_view (row.code)); });
}

// A row as the program reads it: first what names its share or sector, then its figures.
json::Value recordOf (const Row& row, json::Object names)
{
    for (const auto& figure : row.figures)
        names.add (figure.name, figure.value);
    return names;
}

// How many percent of the whole a part is, to two decimals.
double percentOf (double part, double whole) { return whole > 0 ? std::round (10000 * part / whole) / 100 : 0; }

// A share or sector with its margin trading. Despite its name, "marginTradingSellAmt" is the money for which investors bought on credit.
Row marginRow (const std::string& code, const MarginFigures& margin)
{
    return { code, { { "marginTradingBalance", margin.balance },
                     { "marginTradingSellAmt", margin.bought }, { "marginTradingPayAmt", margin.repaid },
                     { "netMarginTradingSellAmt", margin.net() }, { "marginTradingSellAmtRatio", percentOf (margin.net(), margin.amount) },
                     { "netMarginTradingSellAmt5", margin.net5Days }, { "netMarginTradingSellAmt10", margin.net10Days },
                     { "netMarginTradingSellAmt20", margin.net20Days }, { "netMarginTradingSellAmt30", margin.net30Days },
                     { "shortSellingAmtBalance", margin.shortBalance },
                     { "shortSellingSellVol", margin.sold }, { "shortSellingPaymentVol", margin.covered },
                     { "netShortSellingSellVol", margin.netSold() }, { "shortSellingSellVolRatio", percentOf (margin.netSold(), margin.volume) } } };
}

using MarginOfShares = std::map<std::string, std::optional<MarginFigures>>;              // empty for shares that aren't traded on margin

// Adds up the margin trading of a sector's shares. Each share is computed only once, and kept in `computed`: it belongs to other sectors, too.
std::optional<MarginFigures> sumOfSector (const market::Exchange& exchange, const v1::stBlock& sector, MarginOfShares& computed)
{
    std::optional<MarginFigures> sum;
    for (const auto& code : sector.members)
    {
        const auto [entry, isNew] = computed.try_emplace (code);
        auto& margin = entry->second;
        if (isNew)
            margin = exchange.figures().newestMargin (code);
        if (margin && sum)
            *sum += *margin;
        else if (margin)
            sum = margin;
    }
    return sum;
}

// The rows of a ranking by margin trading. Shares and sectors without margin trading are left out.
std::vector<Row> marginRows (const market::Exchange& exchange, const std::vector<std::string>& codes)
{
    MarginOfShares computed;
    std::vector<Row> rows;
    for (const auto& code : codes)
    {
        const auto* sector = exchange.findBlock (code);
        const auto margin = sector != nullptr ? sumOfSector (exchange, *sector, computed) : exchange.figures().newestMargin (code);
        if (margin)
            rows.push_back (marginRow (code, *margin));
    }
    return rows;
}

// The shares that northbound investors may buy, with what these investors hold. "lidu5" tells by how much their part of the shares grew in 5 days.
std::vector<Row> northboundRows (const market::Exchange& exchange)
{
    constexpr auto sharesOpenToNorthbound = "qz_1_sec_10";           // 沪深股通
    std::vector<Row> rows;
    for (const auto& code : exchange.findBlock (sharesOpenToNorthbound)->members)
        if (const auto holding = exchange.figures().newestHolding (code))
            rows.push_back ({ code, { { "ccass_holding", holding->shares }, { "net_buy_vol", holding->bought },
                                      { "holding_ratio", holding->ratio }, { "holding_ratio2", holding->ratioOfAll },
                                      { "lidu1", holding->changes[0] }, { "lidu5", holding->changes[1] }, { "lidu10", holding->changes[2] },
                                      { "lidu20", holding->changes[3] }, { "lidu30", holding->changes[4] } } });
    return rows;
}
}

// What large investors bought more than they sold between two days, for each share or sector.
void dvex::QZdata_getFundFlow (const std::string& start, const std::string& end, SecType type, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getFundFlow", { start, end, std::to_string (static_cast<int> (type)) },
                     std::move (callback), [=] (Library& library)
    {
        const auto firstDay = market::parseTime (start);
        const auto lastDay = market::parseTime (end);
        if (firstDay == 0 || lastDay == 0)
            throw std::runtime_error ("days are given as 20240510");

        const bool areSectors = type == SecType::sectors;
        const auto& flows = library.exchange.periodFlows();
        json::Array list;
        for (const auto& flow : areSectors ? flows.ofSectors (firstDay, lastDay) : flows.ofShares (firstDay, lastDay))
            list.add (json::Object { { "seccode", flow.code }, { "hugenet", flow.mainForceNet } });
        return service::dataAnswer (json::Object { { areSectors ? "sector_huge_net_set" : "share_huge_net_set", list } });
    });
}

// Ranks the shares or sectors of a list by a figure of margin trading. If `memberBlock` names one of these sectors, its shares are ranked instead.
void dvex::QZdata_getMTSSRank (const std::string& listId, const std::string& memberBlock, const std::string& key, bool descending,
                               JsonCallback callback)
{
    service::answer ("dvex::QZdata_getMTSSRank", { listId, memberBlock, key, descending ? "descending" : "ascending" },
                     std::move (callback), [=] (Library& library)
    {
        const auto& exchange = library.exchange;
        const auto* ranked = exchange.findBlock (memberBlock.empty() ? listId : memberBlock);
        if (ranked == nullptr)                           // the program may leave out the letters QZ that the code of a sector begins with
            ranked = exchange.findBlock ("QZ" + memberBlock);
        if (ranked == nullptr)
            throw std::runtime_error ("there is no such list");
        auto rows = marginRows (exchange, ranked->members);
        sortBy (rows, key, descending);

        json::Array data;
        for (const auto& row : rows)
            data.add (recordOf (row, { { "secName", exchange.find (row.code)->name }, { "marketCode", row.code } }));
        return json::Object { { "code", 0 }, { "total", rows.size() }, { "data", data } }.text();
    });
}

// Ranks shares by what northbound investors hold or have bought.
void dvex::QZdata_getGeGuJiHui (const std::string& key, bool ascending, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getGeGuJiHui", { key, ascending ? "ascending" : "descending" }, std::move (callback), [=] (Library& library)
    {
        auto rows = northboundRows (library.exchange);
        sortBy (rows, key, ! ascending);

        json::Array data;
        for (const auto& row : rows)
            data.add (recordOf (row, { { "stock_code", row.code } }));
        return service::dataAnswer (data);
    });
}
