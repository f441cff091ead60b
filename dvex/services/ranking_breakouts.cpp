// 一致突破: shares that rose in a day and in five days, with money of the main force on both.
#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "market/PeriodFlows.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
// The main force trades in large orders. This is the money for which it bought each share, less that for which it sold,
// from the first to the last day.
static std::unordered_map<std::string, double> netsBetween (const market::Exchange& exchange, int firstDay, int lastDay)
{
    std::unordered_map<std::string, double> nets;
    for (const auto& [code, net] : exchange.periodFlows().ofShares (market::midnightOf (firstDay), market::midnightOf (lastDay)))
        nets[code] = static_cast<double> (net);
    return nets;
}

// 一致突破 lists shares that rose by at least 3% on the newest trading day and that also rose over five days.
// The main force must have bought more than it sold, both on this day and over three days.
void rankBreakouts (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int lastDay = newestTradedDay (exchange);      // before the opening: yesterday
    const auto day = market::midnightOf (lastDay);
    auto netsOfDay = netsBetween (exchange, lastDay, lastDay), nets3Days = netsBetween (exchange, lastDay - 2, lastDay);
    constexpr double leastRise = 3;                      // percent
    size_t rising = 0;
    std::vector<v1::Dyna> chosen;
    for (const auto& quote : exchange.quotesOn (allShareCodes (exchange), day))
    {
        const bool wasTraded = quote.last > 0;
        if (! wasTraded || ! (quote.changePercent >= leastRise))
            continue;
        ++rising;
        if (quote.change5Days > 0 && netsOfDay[quote.code] > 0 && nets3Days[quote.code] > 0)
            chosen.push_back (quote);
    }
    std::ranges::stable_sort (chosen, std::greater(), &v1::Dyna::changePercent);

    const auto codes = codesOf (chosen);
    double sum = 0;
    for (const auto& code : codes)
        sum += netsOfDay[code];
    const auto nameOfDay = day == exchange.currentDay() ? nameOfToday (exchange) : dayText (day);
    table.facts = { { "入选", std::to_string (chosen.size()) + "只", nameOfDay + "上涨3%以上的有" + std::to_string (rising) + "只" },
                    moneyFact ("主力净额合计", sum) };
    const auto mostBought = codes.empty() ? "" : *std::ranges::max_element (codes, {}, [&] (const auto& code) { return netsOfDay[code]; });
    table.facts.push_back (shareFact (exchange, "主力买入最多", mostBought, moneyText (netsOfDay[mostBought])));
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codes);
    table.note = nameOfDay + "行情" + noteIfShortened (chosen.size(), "涨幅最大");

    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "占成交", Kind::part },
                      { "3日主力净额", Kind::money } };
    for (const auto& quote : chosen | std::views::take (maxTableRows))
    {
        const double net = netsOfDay[quote.code];
        table.rows.push_back (rowOf (exchange, quote.code, { quote.last, quote.changePercent, 100 * quote.change5Days, net,
                                                             orNull (100 * net / quote.amount), nets3Days[quote.code] }));
    }
}
}
