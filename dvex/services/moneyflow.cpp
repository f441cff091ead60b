// Rankings by who moves money.
#include <dvex/moneyflow.h>

#include <algorithm>

#include "market/PeriodFlows.h"
#include "market/ShareFigures.h"
#include "services/Service.h"

namespace
{
using service::Library;

// The figures of a row by their names, to be sorted by one of them.
struct Row { std::string code; std::vector<std::pair<const char*, double>> figures; };

// Sorts rows by the figure of that name. Rows without this figure come last, and equal ones follow their codes.
void sortBy (std::vector<Row>& rows, const std::string& key, bool descending)
{
    if (rows.empty())
        return;
    const auto& names = rows.front().figures;
    const auto column = static_cast<size_t> (std::find_if (names.begin(), names.end(),
                                                           [&] (const auto& figure) { return key == figure.first; })
                                             - names.begin());
    if (column == names.size())
        throw std::runtime_error ("no figure is called " + key);
    std::sort (rows.begin(), rows.end(), [&] (const Row& a, const Row& b)
    {
        const double figureA = a.figures[column].second, figureB = b.figures[column].second;
        const bool isKnownA = ! std::isnan (figureA), isKnownB = ! std::isnan (figureB);
        if (isKnownA != isKnownB)
            return isKnownA;
        if (! isKnownA || figureA == figureB)
            return a.code < b.code;
        return descending ? figureA > figureB : figureA < figureB;
    });
}

double percentOf (double part, double whole) { return whole > 0 ? std::round (10000 * part / whole) / 100 : 0; }

// Margin trading by the names that the program knows. Despite its name, "marginTradingSellAmt" is what investors bought on credit.
std::vector<std::pair<const char*, double>> named (const market::MarginFigures& figures)
{
    return { { "marginTradingBalance", figures.balance }, { "marginTradingSellAmt", figures.bought }, { "marginTradingPayAmt", figures.repaid },
             { "netMarginTradingSellAmt", figures.net() }, { "marginTradingSellAmtRatio", percentOf (figures.net(), figures.amount) },
             { "netMarginTradingSellAmt5", figures.net5Days }, { "netMarginTradingSellAmt10", figures.net10Days },
             { "netMarginTradingSellAmt20", figures.net20Days }, { "netMarginTradingSellAmt30", figures.net30Days },
             { "shortSellingAmtBalance", figures.shortBalance }, { "shortSellingSellVol", figures.sold },
             { "shortSellingPaymentVol", figures.covered }, { "netShortSellingSellVol", figures.netSold() },
             { "shortSellingSellVolRatio", percentOf (figures.netSold(), figures.volume) } };
}

// A row for each share or sector with its margin trading. The figures of a sector are the sums of its shares.
std::vector<Row> marginRows (const market::Exchange& exchange, const std::vector<std::string>& codes)
{
    std::map<std::string_view, std::optional<market::MarginFigures>> ofShares;          // computed once each, as a share is in several sectors
    const auto figuresOf = [&] (const std::string& code) -> const std::optional<market::MarginFigures>&
    {
        const auto [entry, isNew] = ofShares.try_emplace (code);
        if (isNew)
            entry->second = exchange.figures().newestMargin (code);
        return entry->second;
    };

    std::vector<Row> rows;
    for (const auto& code : codes)
    {
        std::optional<market::MarginFigures> sum;
        const auto* info = exchange.find (code);
        const auto* block = info != nullptr && info->isIndex() ? exchange.findBlock (code) : nullptr;
        if (block == nullptr)
            sum = figuresOf (code);
        else
            for (const auto& member : block->members)
                if (const auto& figures = figuresOf (member); figures && sum)
                    *sum += *figures;
                else if (figures)
                    sum = figures;
        if (sum)
            rows.push_back ({ code, named (*sum) });
    }
    return rows;
}
}

// What large investors bought more than they sold between two days, for each share or sector.
void dvex::QZdata_getFundFlow (const std::string& start, const std::string& end, SecType type, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getFundFlow", { start, end, std::to_string (static_cast<int> (type)) },
                     std::move (callback), [=] (Library& library)
    {
        const auto first = market::parseTime (start), last = market::parseTime (end);
        if (first == 0 || last == 0)
            throw std::runtime_error ("days are given as 20240510");
        const auto& flows = library.exchange.periodFlows();
        json::Array list;
        for (const auto& entry : type == SecType::sectors ? flows.ofSectors (first, last) : flows.ofShares (first, last))
            list.add (json::Object { { "seccode", entry.code }, { "hugenet", entry.mainNet } });
        return service::dataAnswer (json::Object { { type == SecType::sectors ? "sector_huge_net_set" : "share_huge_net_set", list } });
    });
}

// Ranks the shares or sectors of a list by a figure of margin trading.
void dvex::QZdata_getMTSSRank (const std::string& listId, const std::string& memberBlock, const std::string& key, bool descending,
                               JsonCallback callback)
{
    service::answer ("dvex::QZdata_getMTSSRank", { listId, memberBlock, key, descending ? "descending" : "ascending" },
                     std::move (callback), [=] (Library& library)
    {
        // The program asks for a whole list, or for one sector of the list. Then it leaves out the letters QZ that the sector's code begins with.
        const auto& exchange = library.exchange;
        const auto* list = exchange.findBlock (memberBlock.empty() ? listId : memberBlock);
        if (list == nullptr)
            list = exchange.findBlock ("QZ" + memberBlock);
        if (list == nullptr)
            throw std::runtime_error ("there is no such list");
        auto rows = marginRows (exchange, list->members);
        sortBy (rows, key, descending);

        json::Array data;
        for (const auto& row : rows)
        {
            json::Object record { { "secName", exchange.find (row.code)->name }, { "marketCode", row.code } };
            for (const auto& [name, value] : row.figures)
                record.add (name, value);
            data.add (record);
        }
        return json::Object { { "code", 0 }, { "total", rows.size() }, { "data", data } }.text();
    });
}

// Ranks shares by what northbound investors hold or have bought.
void dvex::QZdata_getGeGuJiHui (const std::string& key, bool ascending, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getGeGuJiHui", { key, ascending ? "ascending" : "descending" }, std::move (callback), [=] (Library& library)
    {
        constexpr auto sharesOpenToNorthbound = "qz_1_sec_10";           // 沪深股通
        std::vector<Row> rows;
        for (const auto& code : library.exchange.findBlock (sharesOpenToNorthbound)->members)
            if (const auto held = library.exchange.figures().newestHolding (code))
                rows.push_back ({ code, { { "ccass_holding", held->shares }, { "net_buy_vol", held->bought },
                                          { "holding_ratio", held->ratio }, { "holding_ratio2", held->ratioOfAll },
                                          { "lidu1", held->changes[0] }, { "lidu5", held->changes[1] },
                                          { "lidu10", held->changes[2] }, { "lidu20", held->changes[3] },
                                          { "lidu30", held->changes[4] } } });
        sortBy (rows, key, ! ascending);

        json::Array data;
        for (const auto& row : rows)
        {
            json::Object record { { "stock_code", row.code } };
            for (const auto& [name, value] : row.figures)
                record.add (name, value);
            data.add (record);
        }
        return service::dataAnswer (data);
    });
}
