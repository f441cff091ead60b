// 一致突破: shares that rose in a day and in five days, with money of the main force on both.
#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "market/PeriodFlows.h"
#include "market/TradeAt.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
void rankBreakouts (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "占成交", Kind::share }, { "3日主力净额", Kind::money } };
    const int number = newestTradedDay (exchange);       // before the opening, the day before
    const auto day = market::midnightOf (number);
    const auto name = day == exchange.currentDay() ? nameOfToday (exchange) : dayText (day);
    const auto netsSince = [&] (int first)
    {
        std::unordered_map<std::string, double> nets;
        for (const auto& [code, net] : exchange.periodFlows().ofShares (market::midnightOf (first), day))
            nets[code] = static_cast<double> (net);
        return nets;
    };
    auto nets = netsSince (number), nets3Days = netsSince (number - 2);

    size_t rising = 0;
    std::vector<v1::Dyna> chosen;
    for (const auto& quote : exchange.quotesOn (allShares (exchange), day))
        if (quote.last > 0 && quote.changePercent >= 3)
        {
            ++rising;
            if (quote.change5Days > 0 && nets[quote.code] > 0 && nets3Days[quote.code] > 0)
                chosen.push_back (quote);
        }
    std::ranges::stable_sort (chosen, std::greater(), &v1::Dyna::changePercent);

    double sum = 0;
    std::vector<std::string> codes;
    for (const auto& quote : chosen)
    {
        sum += nets[quote.code];
        codes.push_back (quote.code);
    }
    const auto most = std::ranges::max_element (codes, {}, [&] (const auto& code) { return nets[code]; });
    table.facts = { { "入选", std::to_string (chosen.size()) + "只", name + "上涨3%以上的有" + std::to_string (rising) + "只" }, moneyFact ("主力净额合计", sum),
                    shareFact (exchange, "主力买入最多", most != codes.end() ? &*most : nullptr, most != codes.end() ? market::moneyText (nets[*most]) : "") };
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codes);
    table.note = name + "行情" + limited (chosen.size(), "涨幅最大");
    for (const auto& quote : std::span (chosen).first (std::min (longestTable, chosen.size())))
        table.rows.push_back (rowOf (exchange, quote.code, { quote.last, quote.changePercent, 100 * quote.change5Days, nets[quote.code], known (100 * nets[quote.code] / quote.amount), nets3Days[quote.code] }));
}
}
