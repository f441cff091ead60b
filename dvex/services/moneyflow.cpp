// Rankings by who moves money.
#include <dvex/moneyflow.h>

#include <algorithm>

#include "market/PeriodFlows.h"
#include "market/ShareFigures.h"
#include "services/Service.h"

namespace
{
using service::ForLog, service::Library, market::MarginFigures;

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

// Adds all figures of a share or sector to its JSON record.
json::Value withFigures (json::Object record, const Row& row)
{
    for (const auto& figure : row.figures)
        record.add (figure.name, figure.value);
    return record;
}

// How many percent of the whole a part is, to two decimals.
double percentOf (double part, double whole) { return whole > 0 ? std::round (10000 * part / whole) / 100 : 0; }

// Makes the row of a share or sector in a ranking by margin trading: trade with borrowed money or borrowed shares. The
// program knows the figures by these names, in which "marginTradingSell" stands for purchases.
Row marginRow (const std::string& code, const MarginFigures& margin)
{
    return { code, {
        // Borrowed money: what investors owe, what they borrowed and repaid on the last day, and the difference.
        { "marginTradingBalance", margin.balance }, { "marginTradingSellAmt", margin.bought }, { "marginTradingPayAmt", margin.repaid },
        { "netMarginTradingSellAmt", margin.net() },

        // This difference in percent of all trade, not only of that with borrowed money.
        { "marginTradingSellAmtRatio", percentOf (margin.net(), margin.amount) },

        // The same difference over some days.
        { "netMarginTradingSellAmt5", margin.net5Days }, { "netMarginTradingSellAmt10", margin.net10Days },
        { "netMarginTradingSellAmt20", margin.net20Days }, { "netMarginTradingSellAmt30", margin.net30Days },

        // Borrowed shares: the value of those that investors owe, and how many they sold and gave back on the last day.
        { "shortSellingAmtBalance", margin.shortBalance }, { "shortSellingSellVol", margin.sold },
        { "shortSellingPaymentVol", margin.covered }, { "netShortSellingSellVol", margin.netSold() },
        { "shortSellingSellVolRatio", percentOf (margin.netSold(), margin.volume) } } };
}

// The latest margin trading of shares and sectors. It is computed only once for each share.
struct MarginTrading
{
    std::optional<MarginFigures> ofShare (const std::string& code)
    {
        const auto [share, isNew] = knownShares.try_emplace (code);
        if (isNew)
            share->second = exchange.figures().newestMargin (code);
        return share->second;
    }

    std::optional<MarginFigures> ofSector (const v1::stBlock& sector)
    {
        std::optional<MarginFigures> sum;
        for (const auto& code : sector.members)
        {
            const auto margin = ofShare (code);
            if (margin && sum)
                *sum += *margin;
            else if (margin)
                sum = margin;
        }
        return sum;
    }

    const market::Exchange& exchange;
    std::map<std::string, std::optional<MarginFigures>> knownShares {};
};

// The rows of a ranking of shares or sectors by margin trading.
std::vector<Row> marginRows (const market::Exchange& exchange, const std::vector<std::string>& codes)
{
    MarginTrading marginTrading { exchange };
    std::vector<Row> rows;
    for (const auto& code : codes)
    {
        const auto* sector = exchange.findBlock (code);
        const auto margin = sector != nullptr ? marginTrading.ofSector (*sector) : marginTrading.ofShare (code);
        if (margin)
            rows.push_back (marginRow (code, *margin));
    }
    return rows;
}

// Finds a sector by its code, with or without the letters QZ in front.
const v1::stBlock* findSector (const market::Exchange& exchange, const std::string& code)
{
    const auto* sector = exchange.findBlock (code);
    return sector != nullptr ? sector : exchange.findBlock ("QZ" + code);
}

// A share with what northbound investors hold of it. "lidu5" is the change of their percentage in five days.
Row northboundRow (const std::string& code, const market::HoldingFigures& holding)
{
    const auto& [in1Day, in5Days, in10Days, in20Days, in30Days] = holding.changes;
    return { code, { { "ccass_holding", holding.shares }, { "net_buy_vol", holding.bought },
                     { "holding_ratio", holding.percent }, { "holding_ratio2", holding.percentOfAll },
                     { "lidu1", in1Day }, { "lidu5", in5Days }, { "lidu10", in10Days }, { "lidu20", in20Days }, { "lidu30", in30Days } } };
}

// The shares that northbound investors may buy, with what these investors hold.
std::vector<Row> northboundRows (const market::Exchange& exchange)
{
    constexpr auto sharesOpenToNorthbound = "qz_1_sec_10";           // 沪深股通
    std::vector<Row> rows;
    for (const auto& code : exchange.findBlock (sharesOpenToNorthbound)->members)
        if (const auto holding = exchange.figures().newestHolding (code))
            rows.push_back (northboundRow (code, *holding));
    return rows;
}
}

// How much more money large investors paid for each share or sector between two days than they got by selling.
void dvex::QZdata_getFundFlow (const std::string& start, const std::string& end, SecType type, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getFundFlow", ForLog { start, end, std::to_string (static_cast<int> (type)) },
                     std::move (callback), [=] (Library& library)
    {
        const auto firstDay = market::parseTime (start), lastDay = market::parseTime (end);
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

// Ranks the shares of a sector by a figure of margin trading. If no sector is named, it ranks the members of a list.
void dvex::QZdata_getMTSSRank (const std::string& listId, const std::string& sector, const std::string& key, bool descending, JsonCallback callback)
{
    const std::string direction = descending ? "descending" : "ascending";
    service::answer ("dvex::QZdata_getMTSSRank", ForLog { listId, sector, key, direction }, std::move (callback), [=] (Library& library)
    {
        const auto& exchange = library.exchange;
        const auto* ranked = sector.empty() ? exchange.findBlock (listId) : findSector (exchange, sector);
        if (ranked == nullptr)
            throw std::runtime_error ("there is no such list");
        auto rows = marginRows (exchange, ranked->members);
        sortBy (rows, key, descending);

        json::Array data;
        for (const auto& row : rows)
            data.add (withFigures (json::Object { { "secName", exchange.find (row.code)->name }, { "marketCode", row.code } }, row));
        constexpr int success = 0;
        return json::Object { { "code", success }, { "total", rows.size() }, { "data", data } }.text();
    });
}

// Ranks shares by one of the figures on what northbound investors hold and have bought.
void dvex::QZdata_getGeGuJiHui (const std::string& key, bool ascending, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getGeGuJiHui", ForLog { key, ascending ? "ascending" : "descending" }, std::move (callback), [=] (Library& library)
    {
        auto rows = northboundRows (library.exchange);
        sortBy (rows, key, ! ascending);

        json::Array data;
        for (const auto& row : rows)
            data.add (withFigures ({ { "stock_code", row.code } }, row));
        return service::dataAnswer (data);
    });
}
