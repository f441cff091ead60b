// 一致突破: shares that rise today and in five days, with money of the main force on both.
#include <algorithm>
#include <cmath>

#include "market/TradeAt.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
void rankBreakouts (Library& library, const std::string&, FigureTable& table)
{
    enum FieldId { last = 33, amount = 43, changePercent = 199, change5Days = 222, mainNet = 1000, mainNet3Days = 1001 };
    const auto& exchange = library.exchange;
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "5日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "占成交", Kind::share }, { "3日主力净额", Kind::money } };
    if (newestTradedDay (exchange) < market::dayNumber (exchange.currentDay()))
    {
        table.note = "今日尚未开盘，开盘后从当日行情里选。";
        return;
    }
    const auto& all = allShares (exchange);
    const auto changes = exchange.fieldValues (all, changePercent);
    std::vector<std::string> rising;                     // few are left to be asked for the rest
    for (size_t i = 0; i < all.size(); ++i)
        if (changes[i] >= 3)
            rising.push_back (all[i]);
    struct Share { std::string code; double price, change, change5Days, amount, net, net3Days; };
    std::vector<Share> chosen;
    const auto values = [&] (int field) { return exchange.fieldValues (rising, field); };
    const auto prices = values (last), moves = values (changePercent), moves5Days = values (change5Days), amounts = values (amount), nets = values (mainNet), nets3Days = values (mainNet3Days);
    for (size_t i = 0; i < rising.size(); ++i)
        if (moves[i] >= 3 && moves5Days[i] > 0 && nets[i] > 0 && nets3Days[i] > 0)
            chosen.push_back ({ rising[i], prices[i], moves[i], 100 * moves5Days[i], amounts[i], nets[i], nets3Days[i] });
    std::ranges::stable_sort (chosen, std::greater(), &Share::change);

    double sum = 0;
    std::vector<std::string> codes;
    for (const auto& share : chosen)
    {
        sum += share.net;
        codes.push_back (share.code);
    }
    const auto most = std::ranges::max_element (chosen, {}, &Share::net);
    table.facts = { { "入选", std::to_string (chosen.size()) + "只", nameOfToday (exchange) + "上涨3%以上的有" + std::to_string (rising.size()) + "只" }, moneyFact ("主力净额合计", sum),
                    shareFact (exchange, "主力买入最多", most != chosen.end() ? &most->code : nullptr, most != chosen.end() ? market::moneyText (most->net) : "") };
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codes);
    table.note = nameOfToday (exchange) + "行情" + limited (chosen.size(), "涨幅最大");
    for (const auto& share : std::span (chosen).first (std::min (longestTable, chosen.size())))
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, share.change5Days, share.net, known (100 * share.net / share.amount), share.net3Days }));
}
}
