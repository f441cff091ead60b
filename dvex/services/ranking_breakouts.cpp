// 一致突破: shares that rose in a day and in five days, with money of the main force on both.
#include <unordered_map>

#include "market/PeriodFlows.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
// What the main force, which trades in large orders, paid for each share from the first to the last day, less what it got by selling.
static std::unordered_map<std::string, double> mainForceNets (const market::Exchange& exchange, int firstDay, int lastDay)
{
    std::unordered_map<std::string, double> netByCode;
    for (const auto& flow : exchange.periodFlows().ofShares (market::midnightOf (firstDay), market::midnightOf (lastDay)))
        netByCode[flow.code] = static_cast<double> (flow.mainForceNet);
    return netByCode;
}

// 一致突破 lists shares that rose by at least 3% on the newest trading day and that also rose over five days.
// The main force must have bought more than it sold, both on this day and over three days.
void rankBreakouts (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int dayNumber = newestTradedDay (exchange);
    const auto day = market::midnightOf (dayNumber);
    auto netOfDay = mainForceNets (exchange, dayNumber, dayNumber), netOf3Days = mainForceNets (exchange, dayNumber - 2, dayNumber);

    auto shares = exchange.quotesOn (allShareCodes (exchange), day);
    std::erase_if (shares, [] (const v1::Dyna& quote) { return ! (quote.last > 0 && quote.changePercent >= 3); });
    const auto risingCount = std::to_string (shares.size());
    const auto isBreakout = [&] (const v1::Dyna& quote) { return quote.change5Days > 0 && netOfDay[quote.code] > 0 && netOf3Days[quote.code] > 0; };
    std::erase_if (shares, std::not_fn (isBreakout));
    std::ranges::stable_sort (shares, std::greater(), &v1::Dyna::changePercent);

    const auto codes = codesOf (shares);
    double sum = 0;
    std::string mostBought;                              // a code; empty if no share was chosen
    for (const auto& code : codes)
    {
        sum += netOfDay[code];
        if (mostBought.empty() || netOfDay[code] > netOfDay[mostBought])
            mostBought = code;
    }
    const auto nameOfDay = day == exchange.currentDay() ? nameOfToday (exchange) : dayText (day);
    table.facts = { { "入选", std::to_string (shares.size()) + "只", nameOfDay + "上涨3%以上的有" + risingCount + "只" }, moneyFact ("主力净额合计", sum),
                    shareFact (exchange, "主力买入最多", mostBought, moneyText (netOfDay[mostBought])) };
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codes);
    table.note = nameOfDay + "行情" + noteIfShortened (shares.size(), "涨幅最大");

    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "占成交", Kind::part },
                      { "3日主力净额", Kind::money } };
    for (const auto& quote : shares | std::views::take (maxTableRows))
    {
        const double net = netOfDay[quote.code], percentOfTrade = 100 * net / quote.amount, percentIn5Days = 100 * quote.change5Days;
        table.rows.push_back (rowOf (exchange, quote.code, { quote.last, quote.changePercent, percentIn5Days, net, orNull (percentOfTrade),
                                                             netOf3Days[quote.code] }));
    }
}
}
