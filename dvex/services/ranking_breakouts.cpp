// 一致突破: shares that rise while large orders buy them.
#include <unordered_map>

#include "market/PeriodFlows.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
// For how much money large orders bought each share, less what they sold.
static std::unordered_map<std::string, double> netOfLargeOrders (const market::Exchange& exchange, int firstDay, int lastDay)
{
    std::unordered_map<std::string, double> netByCode;
    for (const auto& flow : exchange.periodFlows().ofShares (market::midnightOf (firstDay), market::midnightOf (lastDay)))
        netByCode[flow.code] = static_cast<double> (flow.mainForceNet);
    return netByCode;
}

struct Breakout : v1::Dyna { double net = 0, netOf3Days = 0; };          // net: what large orders bought, less what they sold

// Selects breakouts: shares that rise while large orders, those of big investors, buy more of them than they sell.
// `risingShares` have risen on this day. Trading days are numbered, so `day - 2` to `day` are three days.
static std::vector<Breakout> selectBreakouts (const market::Exchange& exchange, const std::vector<v1::Dyna>& risingShares, int day)
{
    auto nets = netOfLargeOrders (exchange, day, day), netsOf3Days = netOfLargeOrders (exchange, day - 2, day);

    std::vector<Breakout> breakouts;
    for (const auto& share : risingShares)
        if (share.change5Days > 0 && nets[share.code] > 0 && netsOf3Days[share.code] > 0)
            breakouts.push_back ({ share, nets[share.code], netsOf3Days[share.code] });

    // Those that rose most on this day come first.
    std::ranges::stable_sort (breakouts, std::greater(), &v1::Dyna::changePercent);
    return breakouts;
}

static void listBreakouts (const market::Exchange& exchange, const std::vector<Breakout>& breakouts, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "占成交", Kind::part },
                      { "3日主力净额", Kind::money } };
    for (const auto& share : breakouts | std::views::take (maxTableRows))
    {
        const double percentIn5Days = 100 * share.change5Days, percentOfTrade = 100 * share.net / share.amount;
        table.rows.push_back (rowOf (exchange, share.code, { share.last, share.changePercent, percentIn5Days, share.net, orNull (percentOfTrade),
                                                             share.netOf3Days }));
    }
}

// Puts three facts above a table of breakouts: shares that rise while large orders buy more of them than they sell.
// `net` is this difference, in money. `risingText` says how many shares rose, with or without large orders.
static void addFacts (const market::Exchange& exchange, const std::vector<Breakout>& breakouts, const std::string& risingText, FigureTable& table)
{
    table.facts.push_back ({ "入选", std::to_string (breakouts.size()) + "只", risingText });

    double sumOfNets = 0;
    for (const auto& share : breakouts)
        sumOfNets += share.net;
    table.facts.push_back (moneyFact ("主力净额合计", sumOfNets));

    // The share with the highest `net`. Without breakouts, its code is empty, and shareFact() writes "--" for its name.
    const auto mostBought = breakouts.empty() ? Breakout() : *std::ranges::max_element (breakouts, {}, &Breakout::net);
    table.facts.push_back (shareFact (exchange, "主力买入最多", mostBought.code, moneyText (mostBought.net)));
}

// Fills a table of a web page with breakouts: shares that rose by 3% or more on the newest trading day, and also over
// five days, while large orders, those of big investors, bought more of them than they sold.
void rankBreakouts (Library& library, const std::string&, FigureTable& table)
{
    // Trading days are numbered. Texts call the newest one "今日" (today) or give its date.
    const auto& exchange = library.exchange;
    const int dayNumber = newestTradedDay (exchange);
    const auto midnight = market::midnightOf (dayNumber);
    const auto dayName = midnight == market::beijingMidnight (exchange.now()) ? "今日" : dayText (midnight);

    // Of all shares, keep those that rose enough. A share that wasn't traded has the price 0.
    auto risingShares = exchange.quotesOn (allShareCodes (exchange), midnight);
    std::erase_if (risingShares, [] (const v1::Dyna& share) { return ! (share.last > 0 && share.changePercent >= 3); });
    const auto breakouts = selectBreakouts (exchange, risingShares, dayNumber);

    // "Today, 120 shares rose by 3% or more"
    const auto risingText = dayName + "上涨3%以上的有" + std::to_string (risingShares.size()) + "只";
    addFacts (exchange, breakouts, risingText, table);

    // The picture shows from which industries most breakouts come. The note says of which day the prices are, and
    // whether there are more breakouts than the table can list.
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codesOf (breakouts));
    table.note = dayName + "行情" + noteIfTooMany (breakouts.size(), "涨幅最大");
    listBreakouts (exchange, breakouts, table);
}
}
