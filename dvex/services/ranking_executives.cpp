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

bool isPurchase (const ExecutiveTrade& trade) { return trade.shares > 0; }
bool isSale (const ExecutiveTrade& trade)     { return trade.shares < 0; }

std::vector<ExecutiveTrade> tradesWhere (const std::vector<ExecutiveTrade>& trades, const std::function<bool (const ExecutiveTrade&)>& condition)
{
    std::vector<ExecutiveTrade> selected;
    std::ranges::copy_if (trades, std::back_inserter (selected), condition);
    return selected;
}

// How much money the executives of each company moved, by the company's code.
std::map<std::string, double> sumsOfCompanies (const std::vector<ExecutiveTrade>& trades)
{
    std::map<std::string, double> sums;
    for (const auto& trade : trades)
        sums[trade.code] += std::abs (moneyOf (trade));
    return sums;
}

// The sum of these trades, with the number of companies and trades.
FigureTable::Fact factOfAll (const char* title, const std::vector<ExecutiveTrade>& trades)
{
    double sum = 0;
    for (const auto& trade : trades)
        sum += moneyOf (trade);
    const auto companies = sumsOfCompanies (trades).size();
    return moneyFact (title, sum, std::to_string (companies) + "家公司，" + std::to_string (trades.size()) + "笔");
}

// The company whose executives moved most money.
FigureTable::Fact factOfLargest (const char* title, const Exchange& exchange, const std::vector<ExecutiveTrade>& trades)
{
    const auto companies = sumsOfCompanies (trades);
    const auto most = std::ranges::max_element (companies, {}, &std::pair<const std::string, double>::second);
    const auto [code, money] = most != companies.end() ? *most : std::pair<const std::string, double>();
    return shareFact (exchange, title, code, moneyText (money));
}

// What executives bought and sold on each trading day from `start` until today.
std::vector<DayMoney> sumsOfDays (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, int64_t start)
{
    std::vector<DayMoney> days;
    for (int day = market::tradingDayNumber (start); day <= market::tradingDayNumber (exchange.currentDay()); ++day)
        days.push_back ({ market::midnightOf (day) });
    for (const auto& trade : trades)
    {
        auto& day = *std::ranges::find (days, trade.day, &DayMoney::day);
        double& sum = isPurchase (trade) ? day.bought : day.sold;
        sum += std::abs (moneyOf (trade));
    }
    return days;
}

void addRows (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, FigureTable& table)
{
    table.columns = { { "日期" }, { "姓名" }, { "职务" }, { "增减股数", Kind::money }, { "均价", Kind::price }, { "金额", Kind::money },
                      { "至今涨跌", Kind::percent } };
    for (const auto& trade : trades | std::views::take (maxTableRows))
    {
        const double part = 100 * std::abs (trade.shares) / exchange.snapshot (trade.code).quote.totalShares;
        const double changeSince = Afterwards (exchange, trade.code, daysCounted).changeUntilNow (trade.day);
        const auto reason = dayText (trade.day) + "，" + trade.post + trade.name + (isPurchase (trade) ? "增持" : "减持") + "的股份占总股本"
                          + market::smallPartText (part) + "。";
        table.rows.push_back (rowOf (exchange, trade.code, { market::dateText (trade.day), trade.name, trade.post, trade.shares, trade.price,
                                                             moneyOf (trade), orNull (changeSince) }, reason));
    }
}

void listNewest (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, FigureTable& table)
{
    const auto firstDay = tradingDaysAgo (exchange, newestDays - 1);
    const auto newest = tradesWhere (trades, [firstDay] (const auto& trade) { return trade.day >= firstDay; });
    table.note = "近5个交易日，共" + std::to_string (newest.size()) + "笔" + (newest.size() > maxTableRows ? "，列出最新的100笔" : "");
    addRows (exchange, newest, table);
}

void listLargest (const Exchange& exchange, std::vector<ExecutiveTrade> trades, FigureTable& table)
{
    std::ranges::stable_sort (trades, std::greater(), [] (const auto& trade) { return std::abs (moneyOf (trade)); });
    table.note = "近30个交易日，共" + std::to_string (trades.size()) + "笔" + (trades.size() > maxTableRows ? "，列出金额最大的100笔" : "");
    addRows (exchange, trades, table);
}
}

// 高管交易榜 shows what all executives bought and sold in 30 days, and lists the largest purchases, the largest sales or the newest trades.
void rankExecutives (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto start = tradingDaysAgo (exchange, daysCounted - 1);
    const auto trades = exchange.buyers().executiveTrades (start, exchange.now());
    const auto purchases = tradesWhere (trades, isPurchase), sales = tradesWhere (trades, isSale);

    table.facts.push_back (factOfAll ("近30日增持", purchases));
    table.facts.push_back (factOfLargest ("增持最多", exchange, purchases));
    table.facts.push_back (factOfAll ("近30日减持", sales));
    table.facts.push_back (factOfLargest ("减持最多", exchange, sales));
    table.picture = pictureOfDays ("近30个交易日的增持和减持", sumsOfDays (exchange, trades, start));

    if (kind == "gg_buy")
        listLargest (exchange, purchases, table);
    else if (kind == "gg_sell")
        listLargest (exchange, sales, table);
    else
        listNewest (exchange, trades, table);
}

// A table for a share's page: what the company's executives traded within a year, and how the price moved afterwards.
Background backgroundOfExecutives (Library& library, const std::string& code)
{
    constexpr size_t shown = 12;
    const auto& exchange = library.exchange;
    const auto trades = exchange.buyers().executiveTradesOf (code, tradingDaysAgo (exchange, daysOfBackground), exchange.now());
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
        table.rows.push_back (plainRow ({ market::dateText (trade.day), trade.name, moneyOf (trade),
                                          orNull (afterwards.changeWithin5Days (trade.day)), orNull (afterwards.changeUntilNow (trade.day)) }));
    return { table };
}
}
