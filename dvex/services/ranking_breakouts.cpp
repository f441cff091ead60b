// 一致突破: shares that rose in a day and in five days, with money of the main force on both.
#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "market/PeriodFlows.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
// What the main force put into each share from one trading day to another, both included.
static std::unordered_map<std::string, double> netsBetween (const market::Exchange& exchange, int first, int last)
{
    std::unordered_map<std::string, double> nets;
    for (const auto& [code, net] : exchange.periodFlows().ofShares (market::midnightOf (first), market::midnightOf (last)))
        nets[code] = static_cast<double> (net);
    return nets;
}

void rankBreakouts (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int number = newestTradedDay (exchange);       // before the opening, the day before
    const auto day = market::midnightOf (number);
    auto nets = netsBetween (exchange, number, number), nets3Days = netsBetween (exchange, number - 2, number);
    size_t rising = 0;
    std::vector<v1::Dyna> chosen;
    for (const auto& quote : exchange.quotesOn (allShares (exchange), day))
    {
        if (! (quote.last > 0 && quote.changePercent >= 3))
            continue;
        ++rising;
        if (quote.change5Days > 0 && nets[quote.code] > 0 && nets3Days[quote.code] > 0)
            chosen.push_back (quote);
    }
    std::ranges::stable_sort (chosen, std::greater(), &v1::Dyna::changePercent);

    const auto codes = codesOf (chosen);
    double sum = 0;
    for (const auto& code : codes)
        sum += nets[code];
    const auto name = day == exchange.currentDay() ? nameOfToday (exchange) : dayText (day);
    table.facts = { { "入选", std::to_string (chosen.size()) + "只", name + "上涨3%以上的有" + std::to_string (rising) + "只" }, moneyFact ("主力净额合计", sum) };
    const auto most = codes.empty() ? "" : *std::ranges::max_element (codes, {}, [&] (const auto& code) { return nets[code]; });
    table.facts.push_back (shareFact (exchange, "主力买入最多", most, moneyText (nets[most])));
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codes);
    table.note = name + "行情" + limited (chosen.size(), "涨幅最大");

    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "占成交", Kind::part },
                      { "3日主力净额", Kind::money } };
    for (const auto& quote : chosen | std::views::take (longestTable))
    {
        const double net = nets[quote.code];
        table.rows.push_back (rowOf (exchange, quote.code, { quote.last, quote.changePercent, 100 * quote.change5Days, net,
                                                             known (100 * net / quote.amount), nets3Days[quote.code] }));
    }
}
}
