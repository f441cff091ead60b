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

// Sorts the rows of a ranking by one of their figures. Each row is a share or a sector. Rows with equal figures are
// sorted by their codes.
void sortBy (std::vector<Row>& rows, const std::string& figureName, bool descending)
{
    if (rows.empty())
        return;

    // All rows have the same figures in the same order, so the first row tells where to find this one.
    const auto& figures = rows.front().figures;
    const auto found = std::ranges::find (figures, figureName, &Figure::name);
    if (found == figures.end())
        throw std::runtime_error ("no figure is called " + figureName);
    const auto column = static_cast<size_t> (found - figures.begin());

    // The row with the smallest of these numbers comes first.
    const auto sortingNumber = [&] (const Row& row)
    {
        const double figure = row.figures[column].value;

        // Unknown figures come last, in either direction.
        if (std::isnan (figure))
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

// Margin trading is to buy shares with borrowed money, or to sell borrowed shares. Makes the rows of a list that shows
// how much of this was done with some shares, or with all shares of a sector.
std::vector<Row> marginRows (const market::Exchange& exchange, const std::vector<std::string>& codes)
{
    MarginTrading marginTrading { exchange };
    std::vector<Row> rows;
    for (const auto& code : codes)
    {
        const auto* sector = exchange.findBlock (code);
        const auto margin = sector != nullptr ? marginTrading.ofSector (*sector) : marginTrading.ofShare (code);

        // Many shares can't be traded in this way, and get no row.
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

// Makes a row of the ranking of shares by what northbound investors hold. These are foreigners who buy Chinese shares
// through Hong Kong. The program knows the figures by the names given here.
Row northboundRow (const std::string& code, const market::HoldingFigures& holding)
{
    // By how many percentage points their part of the share has changed.
    const auto& [in1Day, in5Days, in10Days, in20Days, in30Days] = holding.changes;

    // "holding_ratio" is their part of the shares that can be traded, "holding_ratio2" that of all shares.
    return { code, { { "ccass_holding", holding.shares }, { "net_buy_vol", holding.bought },
                     { "holding_ratio", holding.percent }, { "holding_ratio2", holding.percentOfAll },
                     { "lidu1", in1Day }, { "lidu5", in5Days }, { "lidu10", in10Days }, { "lidu20", in20Days }, { "lidu30", in30Days } } };
}

// Lists the shares that northbound investors may buy, with what they hold of each. These are foreigners who buy
// Chinese shares through Hong Kong.
std::vector<Row> northboundRows (const market::Exchange& exchange)
{
    // The exchange has a list of these shares, 沪深股通, under this id.
    constexpr auto sharesOpenToNorthbound = "qz_1_sec_10";
    std::vector<Row> rows;
    for (const auto& code : exchange.findBlock (sharesOpenToNorthbound)->members)
        if (const auto holding = exchange.figures().newestHolding (code))
            rows.push_back (northboundRow (code, *holding));
    return rows;
}
}

// Tells for how much money large investors bought each share or sector, less what they sold it for, from one day to
// another. Both days are included.
void dvex::QZdata_getFundFlow (const std::string& start, const std::string& end, SecType type, JsonCallback callback)
{
    // The answer is computed later, on another thread.
    service::answer ("dvex::QZdata_getFundFlow", ForLog { start, end, std::to_string (static_cast<int> (type)) },
                     std::move (callback), [=] (Library& library)
    {
        // 0 stands for a text that is no day. The exception lets the request fail.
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

// Ranks shares or sectors by a figure of margin trading, which is trade with borrowed money or borrowed shares. If
// `sector` is given, its shares are ranked, otherwise the members of the list.
void dvex::QZdata_getMTSSRank (const std::string& listId, const std::string& sector, const std::string& figureName, bool descending,
                               JsonCallback callback)
{
    const std::string direction = descending ? "descending" : "ascending";

    // The answer is computed later, on another thread.
    service::answer ("dvex::QZdata_getMTSSRank", ForLog { listId, sector, figureName, direction }, std::move (callback), [=] (Library& library)
    {
        const auto& exchange = library.exchange;
        const auto* group = sector.empty() ? exchange.findBlock (listId) : findSector (exchange, sector);

        // The exception lets the request fail.
        if (group == nullptr)
            throw std::runtime_error ("there is no such list");

        // Members without margin trading get no row.
        auto rows = marginRows (exchange, group->members);
        sortBy (rows, figureName, descending);

        json::Array data;
        for (const auto& row : rows)
            data.add (withFigures (json::Object { { "secName", exchange.find (row.code)->name }, { "marketCode", row.code } }, row));
        constexpr int success = 0;
        return json::Object { { "code", success }, { "total", rows.size() }, { "data", data } }.text();
    });
}

// Northbound investors are those who buy Chinese shares through Hong Kong. Ranks shares by what they hold or have
// bought of them. `key` is the name of the figure that decides.
void dvex::QZdata_getGeGuJiHui (const std::string& key, bool ascending, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getGeGuJiHui", ForLog { key, ascending ? "ascending" : "descending" }, std::move (callback), [=] (Library& library)
    {
        auto rows = northboundRows (library.exchange);
        const bool descending = ! ascending;
        sortBy (rows, key, descending);

        json::Array data;
        for (const auto& row : rows)
            data.add (withFigures ({ { "stock_code", row.code } }, row));
        return service::dataAnswer (data);
    });
}
