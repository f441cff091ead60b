// 高管交易榜: what executives bought and sold of their own companies.
#include "market/Buyers.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::ExecutiveTrade, market::isPurchase;
constexpr int daysRead = 30, daysOfNewest = 5;           // trading days, today included

double moneyOf (const ExecutiveTrade& trade) { return trade.shares * trade.price; }      // below 0: sold

std::vector<ExecutiveTrade> tradesWhere (const std::vector<ExecutiveTrade>& trades, const std::function<bool (const ExecutiveTrade&)>& condition)
{
    std::vector<ExecutiveTrade> selected;
    std::ranges::copy_if (trades, std::back_inserter (selected), condition);
    return selected;
}

// Companies publish when their executives buy or sell the company's own shares. This adds up the money of these trades
// for each company, by its code.
std::map<std::string, double> moneyByCompany (const std::vector<ExecutiveTrade>& trades)
{
    // Purchases and sales both count, so the sign is dropped: the money of a sale is below 0.
    std::map<std::string, double> money;
    for (const auto& trade : trades)
        money[trade.code] += std::abs (moneyOf (trade));
    return money;
}

// Makes a figure that stands above the table: for how much money executives bought shares of their own companies, or
// sold them. Beside it stands the number of these companies and of the trades.
FigureTable::Fact factOfAllTrades (const char* title, const std::vector<ExecutiveTrade>& trades)
{
    // moneyOf() is negative for a sale.
    double sum = 0;
    for (const auto& trade : trades)
        sum += moneyOf (trade);
    const auto companyCount = moneyByCompany (trades).size();
    return moneyFact (title, sum, std::to_string (companyCount) + "家公司，" + std::to_string (trades.size()) + "笔");
}

// Makes a figure that stands above the table: the company whose executives traded its shares for the most money.
FigureTable::Fact factOfBusiestCompany (const char* title, const Exchange& exchange, const std::vector<ExecutiveTrade>& trades)
{
    // Without a company, the page shows "--" in place of its name.
    if (trades.empty())
        return shareFact (exchange, title, {}, {});

    // Each entry is a company's code with the money: the largest money wins.
    const auto moneyByCode = moneyByCompany (trades);
    const auto& [code, money] = *std::ranges::max_element (moneyByCode, {}, &std::pair<const std::string, double>::second);
    return shareFact (exchange, title, code, moneyText (money));
}

// Adds up for how much money executives bought and sold shares on each trading day from `start` until today. All
// trades must be from these days.
std::vector<DayMoney> moneyByDay (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, int64_t start)
{
    // Each trading day gets an entry, also without a trade. Trading days are numbered; an entry has
    // the midnight of its day.
    std::vector<DayMoney> days;
    for (int dayNumber = market::tradingDayNumber (start); dayNumber <= market::tradingDayNumber (exchange.currentDay()); ++dayNumber)
        days.push_back ({ market::midnightOf (dayNumber) });

    // moneyOf() is negative for a sale, but both sums are positive.
    for (const auto& trade : trades)
    {
        auto& dayOfTrade = *std::ranges::find (days, trade.day, &DayMoney::day);
        double& sum = isPurchase (trade) ? dayOfTrade.bought : dayOfTrade.sold;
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

// Fills the table with trades in which executives bought or sold shares of their own companies.
void listTrades (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, FigureTable& table)
{
    // The columns: day, name, post, number of shares, price, money, change of the price since then. The number of
    // shares is shown like money, because that has a sign: plus for a purchase, minus for a sale.
    table.columns = { { "日期" }, { "姓名" }, { "职务" }, { "增减股数", Kind::money }, { "均价", Kind::price }, { "金额", Kind::money },
                      { "至今涨跌", Kind::percent } };
    for (const auto& trade : trades | std::views::take (maxTableRows))
    {
        const double changeSinceTrade = PriceHistory (exchange, trade.code, daysRead).changeSince (trade.day);

        // reasonOf() writes a sentence on the trade, which the page shows when the user chooses the row.
        table.rows.push_back (rowOf (exchange, trade.code, { market::dateText (trade.day), trade.name, trade.post, trade.shares, trade.price,
                                                             moneyOf (trade), orNull (changeSinceTrade) }, reasonOf (exchange, trade)));
    }
}

// Fills the table of a web page with the trades of the last five trading days in which executives bought or sold shares
// of their own companies.
void listNewest (const Exchange& exchange, const std::vector<ExecutiveTrade>& trades, FigureTable& table)
{
    // Today is one of the five days.
    const auto firstDay = tradingDaysAgo (exchange, daysOfNewest - 1);
    const auto newest = tradesWhere (trades, [firstDay] (const auto& trade) { return trade.day >= firstDay; });

    // "120 trades in the last 5 trading days, of which the newest 100 are listed". The end is only there if the table
    // can't list them all.
    table.note = "近" + std::to_string (daysOfNewest) + "个交易日，共" + std::to_string (newest.size()) + "笔" + noteIfTooMany (newest.size(), "最新", "笔");
    listTrades (exchange, newest, table);
}

// Fills the table with trades of executives, those for the most money first. The note above it says how
// many trades there were in the last `daysRead` trading days, and that only the largest are listed if the
// table can't hold them all.
void listLargest (const Exchange& exchange, std::vector<ExecutiveTrade> trades, FigureTable& table)
{
    // moneyOf() is negative for a sale.
    std::ranges::stable_sort (trades, std::greater(), [] (const auto& trade) { return std::abs (moneyOf (trade)); });
    table.note = "近" + std::to_string (daysRead) + "个交易日，共" + std::to_string (trades.size()) + "笔" + noteIfTooMany (trades.size(), "金额最大", "笔");
    listTrades (exchange, trades, table);
}
}

// Fills a table of a web page with trades that executives made in shares of their own companies. `kind` chooses whether
// it lists the largest purchases, the largest sales or the newest trades.
void rankExecutives (Library& library, const std::string& kind, FigureTable& table)
{
    // Read the trades of the last `daysRead` trading days. Today is one of them.
    const auto& exchange = library.exchange;
    const auto firstDay = tradingDaysAgo (exchange, daysRead - 1);
    const auto trades = exchange.buyers().executiveTrades (firstDay, exchange.now());
    const auto purchases = tradesWhere (trades, isPurchase), sales = tradesWhere (trades, std::not_fn (isPurchase));

    // The facts above the table: for how much money executives bought in all, and in which company they bought most.
    // Then the same of their sales.
    table.facts = { factOfAllTrades ("近30日增持", purchases), factOfBusiestCompany ("增持最多", exchange, purchases),
                    factOfAllTrades ("近30日减持", sales), factOfBusiestCompany ("减持最多", exchange, sales) };

    // The picture shows for how much money executives bought and sold on each day.
    table.picture = pictureOfDays ("近30个交易日的增持和减持", moneyByDay (exchange, trades, firstDay));

    if (kind == "gg_buy")
        listLargest (exchange, purchases, table);
    else if (kind == "gg_sell")
        listLargest (exchange, sales, table);
    else
        listNewest (exchange, trades, table);
}

// Makes a table for the page of a share: for how much money executives of the company bought and sold it within a
// year, and how its price moved afterwards.
Background backgroundOfExecutives (Library& library, const std::string& code)
{
    constexpr size_t rowsShown = 12;
    const auto& exchange = library.exchange;
    const auto trades = exchange.buyers().executiveTradesOf (code, tradingDaysAgo (exchange, daysOfBackground), exchange.now());
    if (trades.empty())
        return {};

    // moneyOf() is negative for a sale, so the sum is above 0 if they bought more than they sold.
    double sum = 0;
    for (const auto& trade : trades)
        sum += moneyOf (trade);
    const PriceHistory prices (exchange, code);

    // The title: the number of trades, and the sum. The columns: day, name, money, change after 5
    // days, change until today
    FigureTable table;
    table.title = "近一年" + std::to_string (trades.size()) + "笔，合计" + (sum > 0 ? "净增持" : "净减持") + moneyText (sum);
    table.columns = { { "日期" }, { "姓名" }, { "金额", Kind::money }, { "5日后", Kind::percent }, { "至今", Kind::percent } };
    for (const auto& trade : trades | std::views::take (rowsShown))
        table.rows.push_back (plainRow ({ market::dateText (trade.day), trade.name, moneyOf (trade),
                                          orNull (prices.changeWithin5Days (trade.day)), orNull (prices.changeSince (trade.day)) }));
    return { table };
}
}
