// 高管交易榜: what executives bought and sold of their own companies.
#include "market/Buyers.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::ExecutiveTrade, market::isPurchase;
constexpr int daysOfPage = 30, daysOfNewest = 5;         // trading days, today included

double moneyOf (const ExecutiveTrade& trade) { return trade.shares * trade.price; }      // below 0: sold

std::vector<ExecutiveTrade> tradesWhere (const std::vector<ExecutiveTrade>& trades, const std::function<bool (const ExecutiveTrade&)>& condition)
{
    std::vector<ExecutiveTrade> selected;
    std::ranges::copy_if (trades, std::back_inserter (selected), condition);
    return selected;
}

// For how much money the executives of each company bought and sold its shares, by the company's code.
std::map<std::string, double> moneyByCompany (const std::vector<ExecutiveTrade>& trades)
{
    std::map<std::string, double> money;
    for (const auto& trade : trades)
        money[trade.code] += std::abs (moneyOf (trade));
    return money;
}

// A figure above the table: the money of all these trades, with the number of companies and trades.
FigureTable::Fact factOfAllTrades (const char* title, const std::vector<ExecutiveTrade>& trades)
{
    double sum = 0;
    for (const auto& trade : trades)
        sum += moneyOf (trade);
    const auto companyCount = moneyByCompany (trades).size();
    return moneyFact (title, sum, std::to_string (companyCount) + "家公司，" + std::to_string (trades.size()) + "笔");
}

// A figure above the table: the company whose executives traded for the most money.
FigureTable::Fact factOfBusiestCompany (const char* title, const Exchange& exchange, const std::vector<ExecutiveTrade>& trades)
{
    if (trades.empty())
        return shareFact (exchange, title, {}, {});
    const auto companies = moneyByCompany (trades);
    const auto& [code, money] = *std::ranges::max_element (companies, {}, &std::pair<const std::string, double>::second);
    return shareFact (exchange, title, code, moneyText (money));
}

// For how much money executives bought and sold on each trading day from `start` until today. All trades must be of these days.
std::vector<DayMoney> moneyByDay (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, int64_t start)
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

// Explains a row in a table of trades, in which executives bought or sold shares of their own companies: "On 10 May, the
// director 王强 bought 0.02% of all shares."
std::string reasonOf (const Exchange& exchange, const ExecutiveTrade& trade)
{
    // The number of shares is below 0 for a sale.
    const double percentOfCompany = 100 * std::abs (trade.shares) / exchange.snapshot (trade.code).quote.totalShares;
    const auto* boughtOrSold = isPurchase (trade) ? "增持" : "减持";
    return dayText (trade.day) + "，" + trade.post + trade.name + boughtOrSold + "的股份占总股本" + market::smallPartText (percentOfCompany) + "。";
}

// Fills a table with trades of executives. Numbers of shares are written like money, and a sentence explains each trade.
void listTrades (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, FigureTable& table)
{
    table.columns = { { "日期" }, { "姓名" }, { "职务" }, { "增减股数", Kind::money }, { "均价", Kind::price }, { "金额", Kind::money },
                      { "至今涨跌", Kind::percent } };
    for (const auto& trade : trades | std::views::take (maxTableRows))
    {
        const double change = PriceHistory (exchange, trade.code, daysOfPage).changeSince (trade.day);
        table.rows.push_back (rowOf (exchange, trade.code, { market::dateText (trade.day), trade.name, trade.post, trade.shares, trade.price,
                                                             moneyOf (trade), orNull (change) }, reasonOf (exchange, trade)));
    }
}

void listNewest (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, FigureTable& table)
{
    const auto firstDay = tradingDaysAgo (exchange, daysOfNewest - 1);
    const auto newest = tradesWhere (trades, [firstDay] (const auto& trade) { return trade.day >= firstDay; });
    table.note = "近" + std::to_string (daysOfNewest) + "个交易日，共" + std::to_string (newest.size()) + "笔" + noteIfTooMany (newest.size(), "最新", "笔");
    listTrades (exchange, newest, table);
}

// Fills a table with trades of executives, those for the most money first. A table has room for 100 trades:
// listTrades() leaves out the others, and noteIfTooMany() tells users so.
void listLargest (const Exchange& exchange, std::vector<ExecutiveTrade> trades, FigureTable& table)
{
    std::ranges::stable_sort (trades, std::greater(), [] (const auto& trade) { return std::abs (moneyOf (trade)); });
    table.note = "近" + std::to_string (daysOfPage) + "个交易日，共" + std::to_string (trades.size()) + "笔" + noteIfTooMany (trades.size(), "金额最大", "笔");
    listTrades (exchange, trades, table);
}
}

// 高管交易榜 shows what all executives bought and sold in 30 days, and lists the largest purchases, the largest sales or the newest trades.
void rankExecutives (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto start = tradingDaysAgo (exchange, daysOfPage - 1);
    const auto trades = exchange.buyers().executiveTrades (start, exchange.now());
    const auto purchases = tradesWhere (trades, isPurchase), sales = tradesWhere (trades, std::not_fn (isPurchase));
    table.facts = { factOfAllTrades ("近30日增持", purchases), factOfBusiestCompany ("增持最多", exchange, purchases),
                    factOfAllTrades ("近30日减持", sales), factOfBusiestCompany ("减持最多", exchange, sales) };
    table.picture = pictureOfDays ("近30个交易日的增持和减持", moneyByDay (exchange, trades, start));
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
    constexpr size_t rowsShown = 12;
    const auto& exchange = library.exchange;
    const auto trades = exchange.buyers().executiveTradesOf (code, tradingDaysAgo (exchange, daysOfBackground), exchange.now());
    if (trades.empty())
        return {};
    double sum = 0;
    for (const auto& trade : trades)
        sum += moneyOf (trade);
    const PriceHistory prices (exchange, code);
    FigureTable table;
    table.title = "近一年" + std::to_string (trades.size()) + "笔，合计" + (sum > 0 ? "净增持" : "净减持") + moneyText (sum);
    table.columns = { { "日期" }, { "姓名" }, { "金额", Kind::money }, { "5日后", Kind::percent }, { "至今", Kind::percent } };
    for (const auto& trade : trades | std::views::take (rowsShown))
        table.rows.push_back (plainRow ({ market::dateText (trade.day), trade.name, moneyOf (trade),
                                          orNull (prices.changeWithin5Days (trade.day)), orNull (prices.changeSince (trade.day)) }));
    return { table };
}
}
