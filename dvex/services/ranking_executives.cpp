// 高管交易榜: what executives bought and sold of their own companies.
#include <algorithm>
#include <cmath>
#include <set>

#include "market/Buyers.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::ExecutiveTrade;
constexpr int daysCounted = 30, newestDays = 5;

double moneyOf (const ExecutiveTrade& trade) { return trade.shares * trade.price; }      // below 0: sold

// What was bought (sign 1) or sold (-1) in all, and the company with most of it.
void addFacts (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, double sign, FigureTable& table)
{
    std::map<std::string, double> companies;
    double sum = 0;
    int count = 0;
    for (const auto& trade : trades)
        if (const double money = sign * moneyOf (trade); money > 0)
        {
            companies[trade.code] += money;
            sum += money;
            ++count;
        }
    const bool areBought = sign > 0;
    const auto extent = std::to_string (companies.size()) + "家公司，" + std::to_string (count) + "笔";
    table.facts.push_back (moneyFact (areBought ? "近30日增持" : "近30日减持", sign * sum, extent));

    const auto most = std::ranges::max_element (companies, {}, &std::pair<const std::string, double>::second);
    const auto [code, money] = most != companies.end() ? *most : std::pair<const std::string, double>();
    table.facts.push_back (shareFact (exchange, areBought ? "增持最多" : "减持最多", code, moneyText (money)));
}

std::vector<DayMoney> sumsOfDays (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, int64_t start)
{
    std::vector<DayMoney> days;
    for (int day = market::dayNumber (start); day <= market::dayNumber (exchange.currentDay()); ++day)
        days.push_back ({ market::midnightOf (day) });
    for (const auto& trade : trades)
    {
        auto& day = *std::ranges::find (days, trade.day, &DayMoney::day);
        (trade.shares > 0 ? day.bought : day.sold) += std::abs (moneyOf (trade));
    }
    return days;
}
}

void rankExecutives (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto start = daysAgo (exchange, daysCounted - 1);
    auto trades = exchange.buyers().executiveTrades (start, exchange.now());
    addFacts (exchange, trades, 1, table);
    addFacts (exchange, trades, -1, table);
    table.picture = pictureOfDays ("近30个交易日的增持和减持", sumsOfDays (exchange, trades, start));

    const bool isNewest = kind != "gg_buy" && kind != "gg_sell";         // else the largest ones of one kind
    if (isNewest)
        std::erase_if (trades, [first = daysAgo (exchange, newestDays - 1)] (const auto& trade) { return trade.day < first; });
    else
    {
        const double sign = kind == "gg_buy" ? 1 : -1;
        std::erase_if (trades, [sign] (const auto& trade) { return sign * trade.shares <= 0; });
        std::ranges::stable_sort (trades, std::greater(), [] (const auto& trade) { return std::abs (moneyOf (trade)); });
    }
    table.note = (isNewest ? "近5个交易日，共" : "近30个交易日，共") + std::to_string (trades.size()) + "笔";
    if (trades.size() > longestTable)
        table.note += isNewest ? "，列出最新的100笔" : "，列出金额最大的100笔";

    table.columns = { { "日期" }, { "姓名" }, { "职务" }, { "增减股数", Kind::money }, { "均价", Kind::price }, { "金额", Kind::money },
                      { "至今涨跌", Kind::percent } };
    for (const auto& trade : trades | std::views::take (longestTable))
    {
        const double part = 100 * std::abs (trade.shares) / exchange.moment (trade.code).quote.totalShares;
        const double since = Afterwards (exchange, trade.code, daysCounted).untilNow (trade.day);
        const auto reason = dayText (trade.day) + "，" + trade.post + trade.name + (trade.shares > 0 ? "增持" : "减持") + "的股份占总股本"
                          + market::smallPartText (part) + "。";
        table.rows.push_back (rowOf (exchange, trade.code, { market::dateText (trade.day), trade.name, trade.post, trade.shares, trade.price,
                                                             moneyOf (trade), known (since) }, reason));
    }
}

Background backgroundOfExecutives (Library& library, const std::string& code)
{
    constexpr size_t shown = 12;
    const auto& exchange = library.exchange;
    const auto trades = exchange.buyers().executiveTradesOf (code, daysAgo (exchange, daysOfBackground), exchange.now());
    if (trades.empty())
        return {};
    double sum = 0;
    for (const auto& trade : trades)
        sum += moneyOf (trade);

    const Afterwards afterwards (exchange, code);
    FigureTable table;
    table.title = "近一年" + std::to_string (trades.size()) + "笔，合计" + (sum > 0 ? "净增持" : "净减持") + moneyText (sum);
    table.columns = { { "日期" }, { "姓名" }, { "金额", Kind::money }, { "5日后", Kind::percent }, { "至今", Kind::percent } };
    for (const auto& trade : trades | std::views::take (shown))
        table.rows.push_back (plainRow ({ market::dateText (trade.day), trade.name, moneyOf (trade), known (afterwards.within5Days (trade.day)),
                                          known (afterwards.untilNow (trade.day)) }));
    return { table };
}
}
