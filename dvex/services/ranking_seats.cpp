// 龙虎榜: shares whose trade is published with the seats behind it, in the evening of the day.
#include <set>

#include "market/Buyers.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::ShareWithSeats;

// For how much money seats bought and sold.
struct Sums
{
    void add (double money)                              // below 0: a sale
    {
        double& sum = money > 0 ? bought : sold;
        sum += std::abs (money);
    }
    double net() const { return bought - sold; }
    double total() const { return bought + sold; }

    double bought = 0, sold = 0;
};

// For how much money a share was bought and sold, by everybody or only by those with this name.
Sums purchasesAndSales (const ShareWithSeats& share, std::string_view name = {})
{
    Sums sums;
    for (const auto& seat : share.seats)
        if (name.empty() || seat.name == name)
            sums.add (seat.money);
    return sums;
}

// Never below 0, also for the money of a sale.
double percentOfTrade (double money, const ShareWithSeats& share) { return 100 * std::abs (money) / share.amount; }
json::Value netIfTraded (const Sums& sums) { return valueIf (sums.total() > 0, sums.net()); }

struct ListedShare : ShareWithSeats
{
    double nextDayChange = 0;                            // percent; NaN: the next trading day hasn't come yet
    Sums institutions {};
};

// The 龙虎榜 of a day: the shares with unusual trade, and the seats (branches of brokers, and institutions) that traded most of each.
struct SeatList
{
    // If the trade in a share was unusual, the exchange publishes its largest traders of the day, called "seats". This
    // collects all such shares of one day, and how their prices changed on the next day.
    SeatList (const Exchange& exchange, int64_t midnight) : day (midnight)
    {
        const auto published = exchange.buyers().sharesWithSeats (day);

        // Only trading days are numbered, so the day after a Friday is a Monday.
        const int nextDay = market::tradingDayNumber (day) + 1;
        const auto nextDayChanges = changesOn (exchange, codesOf (published), nextDay);

        // What institutions (such as funds) traded is added up for each share. They all trade under the same name.
        for (size_t i = 0; i < published.size(); ++i)
            shares.push_back ({ published[i], nextDayChanges[i], purchasesAndSales (published[i], market::institutionSeat) });
    }
    std::string note() const { return dayText (day) + "收盘后公布，共" + std::to_string (shares.size()) + "只"; }

    int64_t day;
    std::vector<ListedShare> shares;
};

SeatList newestUnusualTrade (const Exchange& exchange) { return { exchange, exchange.buyers().newestDayWithSeats (exchange.now()) }; }

// If the trade in a share was unusual, the exchange publishes why, and the ten largest traders of the day ("seats").
// This text tells users the reason, and whether these traders together bought or sold more.
std::string textOnUnusualTrade (const ShareWithSeats& share)
{
    // Writes "more bought" or "more sold" in place of a sign, and by how much money.
    const auto netText = [] (const Sums& sums) { return (sums.net() > 0 ? "净买入" : "净卖出") + moneyText (std::abs (sums.net())); };

    // Institutions, such as funds, may be among the ten. They all trade under the same name.
    const auto all = purchasesAndSales (share), institutions = purchasesAndSales (share, market::institutionSeat);

    // Also for a net sale, percentOfTrade() gives a figure without a minus sign.
    const auto partOfTrade = market::fixedText (percentOfTrade (all.net(), share), 1) + "%";
    const auto textOnInstitutions = institutions.total() > 0 ? "；其中机构" + netText (institutions) : "，没有机构席位";
    return dayText (share.day) + "因" + share.reason + "上榜。十个席位合计" + netText (all) + "，占成交" + partOfTrade + textOnInstitutions + "。";
}

// Adds the share that all seats together bought most of, and the share that they sold most of.
void addMostBoughtAndSold (const Exchange& exchange, const std::vector<ListedShare>& shares, FigureTable& table)
{
    NamedMoney mostBought, mostSold;
    for (const auto& share : shares)
    {
        const double net = purchasesAndSales (share).net();
        if (net > mostBought.money)
            mostBought = { share.code, {}, net };
        if (net < mostSold.money)
            mostSold = { share.code, {}, net };
    }
    table.facts.push_back (shareFact (exchange, "净买入最多", mostBought.code, moneyText (mostBought.money)));
    table.facts.push_back (shareFact (exchange, "净卖出最多", mostSold.code, moneyText (-mostSold.money)));
}

// Makes a picture for a web page: a bar for each of the three largest net purchases, and for each of the three largest
// net sales. Up to six entries are all shown. "Net" is the money of purchases, less that of sales.
json::Value pictureOfMostBoughtAndSold (const std::string& title, std::vector<NamedMoney> nets)
{
    constexpr size_t shownOfEach = 3;
    std::erase_if (nets, [] (const NamedMoney& net) { return net.money == 0; });

    // Now the purchases come first, and the largest sale is the last. What lies between the shown ones is left out.
    std::ranges::stable_sort (nets, std::greater(), &NamedMoney::money);
    if (nets.size() > 2 * shownOfEach)
        nets.erase (nets.begin() + shownOfEach, nets.end() - shownOfEach);
    return pictureOfMoney (title, nets);
}

// Each day, the exchange publishes a list of shares with unusual trade. This picture shows how those on the list of the
// day before moved on the newest trading day: how many rose, how many fell, and by how much.
json::Value pictureOfRisesAndFalls (const Exchange& exchange, const SeatList& newestList)
{
    const int numberOfNewestDay = newestTradedDay (exchange);
    const auto newestDay = market::midnightOf (numberOfNewestDay), dayBefore = market::midnightOf (numberOfNewestDay - 1);

    // For example, the newest day is a Tuesday, and the picture needs Monday's list. During Tuesday's trade,
    // `newestList` is Monday's. After the close, `newestList` is Tuesday's, and Monday's list must be read again.
    const bool isNewestListWanted = newestList.day == dayBefore;
    const auto listOfDayBefore = isNewestListWanted ? newestList : SeatList (exchange, dayBefore);

    // In Monday's list, `nextDayChange` tells how the price of a share changed on the next day, Tuesday.
    std::vector<double> changesOnNewestDay;
    for (const auto& share : listOfDayBefore.shares)
        changesOnNewestDay.push_back (share.nextDayChange);
    return pictureOfMoves (dayText (dayBefore) + "上榜的股票，" + dayText (newestDay) + "的涨跌", changesOnNewestDay);
}

// Which shares a seat traded, and for how much.
struct Activity { std::set<std::string> codes; Sums sums; };
using Activities = std::map<std::string, Activity>;      // by the seat's name; institutions hide behind a common one

// After a day of unusual trade in a share, its largest buyers and sellers are published, the "seats". This finds, by the
// name of each, which shares he traded, and for how much money in all.
Activities activityByTrader (const std::vector<ListedShare>& shares)
{
    Activities activities;
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
        {
            auto& activity = activities[seat.name];
            activity.codes.insert (share.code);
            activity.sums.add (seat.money);
        }
    return activities;
}

// Adds the largest purchase and the largest sale of a share by a single seat.
void addLargestTrades (const Exchange& exchange, const std::vector<ListedShare>& shares, FigureTable& table)
{
    NamedMoney purchase, sale;                           // with the name of the seat
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
        {
            if (seat.money > purchase.money)
                purchase = { share.code, seat.name, seat.money };
            if (seat.money < sale.money)
                sale = { share.code, seat.name, seat.money };
        }
    if (purchase.money > 0)
        table.facts.push_back (shareFact (exchange, "最大一笔买入", purchase.code, purchase.name + " " + moneyText (purchase.money)));
    if (sale.money < 0)
        table.facts.push_back (shareFact (exchange, "最大一笔卖出", sale.code, sale.name + " " + moneyText (sale.money)));
}

// Adds how much more institutions bought than they sold, if they traded at all.
void addInstitutions (const Activities& activities, FigureTable& table)
{
    if (! activities.contains (market::institutionSeat))
        return;
    const auto& institutions = activities.at (market::institutionSeat);
    table.facts.push_back (moneyFact ("机构净买入", institutions.sums.net(), "上榜" + std::to_string (institutions.codes.size()) + "只"));
}

// A picture of the brokers' branches that bought or sold most.
json::Value pictureOfBranches (const Activities& branches)
{
    std::vector<NamedMoney> nets;
    for (const auto& [name, activity] : branches)
        nets.push_back ({ .code = {}, .name = name, .money = activity.sums.net() });
    return pictureOfMostBoughtAndSold ("净买入和净卖出最多的营业部", nets);
}

// Adds the broker's branch that traded the largest number of different shares.
void addMostActiveBranch (const Activities& branches, FigureTable& table)
{
    if (branches.empty())
        return;
    const auto countCodes = [] (const auto& branch) { return branch.second.codes.size(); };
    const auto& [name, activity] = *std::ranges::max_element (branches, {}, countCodes);
    table.facts.push_back ({ "最活跃的营业部", name, std::to_string (activity.codes.size()) + "只，净额" + market::signedMoney (activity.sums.net()) });
}

// Fills the table with the largest traders of each share on a day. They are called "seats": brokers' branches, and
// institutions. `activities` has what each of them traded on that day, all shares together.
void listTraders (const Exchange& exchange, const std::vector<ListedShare>& shares, const Activities& activities, FigureTable& table)
{
    table.columns = { { "营业部" }, { "方向" }, { "金额", Kind::money }, { "占成交", Kind::part }, { "涨跌幅", Kind::percent }, { "次日涨跌", Kind::percent } };
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
        {
            // If there were hardly any very large orders for a share, its list of seats also has names that traded nothing.
            if (seat.money == 0)
                continue;

            // When a user chooses the row, he also reads how many shares this seat traded, and for how much money.
            const auto& allTrades = activities.at (seat.name);
            const auto explanation = seat.name + "当日上榜" + std::to_string (allTrades.codes.size()) + "只股票，共买入"
                                   + moneyText (allTrades.sums.bought) + "、卖出" + moneyText (allTrades.sums.sold) + "。";

            // "Bought" or "sold": the money of a sale is below 0.
            const auto* direction = seat.money > 0 ? "买入" : "卖出";

            // The change on the next day is unknown while that day is still to come, or if the share wasn't traded on it.
            table.rows.push_back (rowOf (exchange, share.code, { seat.name, direction, seat.money, percentOfTrade (seat.money, share), share.change,
                                                                 orNull (share.nextDayChange) }, explanation));
        }
}

// Takes the shares of which institutions, such as funds, bought more on a day than they sold. Adds a figure above the
// table: how many of them rose on the next day, and of how many.
void addRisesOfBoughtShares (std::vector<ListedShare> shares, FigureTable& table)
{
    // The change is NaN while the next day is still to come, and for a share that wasn't traded on it.
    std::erase_if (shares, [] (const ListedShare& share) { return share.institutions.net() <= 0 || std::isnan (share.nextDayChange); });
    if (shares.empty())
        return;
    const auto risingCount = std::ranges::count_if (shares, [] (const ListedShare& share) { return share.nextDayChange > 0; });
    table.facts.push_back ({ "机构净买入的股票次日上涨", std::to_string (risingCount) + "只", "共" + std::to_string (shares.size()) + "只" });
}

// Fills the table with the shares whose trade was unusual on a day, and for how much money institutions (such as funds)
// bought and sold each of them.
void listTradesOfInstitutions (const Exchange& exchange, std::vector<ListedShare> shares, FigureTable& table)
{
    // The share of which they bought most comes first. What they sold is subtracted.
    std::ranges::stable_sort (shares, std::greater(), [] (const ListedShare& share) { return share.institutions.net(); });

    // Purchases and sales are money, too, but only their difference needs the sign and the colour of Kind::money.
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "机构买入", Kind::number }, { "机构卖出", Kind::number }, { "净买入", Kind::money },
                      { "占成交", Kind::part }, { "次日涨跌", Kind::percent } };

    // The text after the cells belongs to no column: it appears when a user chooses the row.
    for (const auto& share : shares)
    {
        const auto& institutions = share.institutions;
        table.rows.push_back (rowOf (exchange, share.code,
                    { share.price, share.change, institutions.bought, institutions.sold, institutions.net(),
                      percentOfTrade (institutions.total(), share), orNull (share.nextDayChange) }, textOnUnusualTrade (share)));
    }
}

// Fills the table with the shares whose trade was unusual on a day. The exchange publishes the largest traders of each
// such share, called "seats". The table shows for how much more money all seats together bought the share than they
// sold it, and the same for institutions (such as funds) alone.
void listShares (const Exchange& exchange, const std::vector<ListedShare>& shares, FigureTable& table)
{
    // The columns: price, change, money of all trades (`amount`), traded part of all shares (`turnover`), netOfSeats,
    // netOfInstitutions, change on the next day, reason why the trade counts as unusual
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "成交额", Kind::number }, { "换手率", Kind::part }, { "席位净买入", Kind::money },
                      { "机构净买入", Kind::money }, { "次日涨跌", Kind::percent }, { "上榜原因" } };

    for (const auto& share : shares)
    {
        const double netOfSeats = purchasesAndSales (share).net();
        const auto netOfInstitutions = netIfTraded (share.institutions);
        const std::vector<json::Value> cells { share.price, share.change, share.amount, share.turnover, netOfSeats, netOfInstitutions,
                                               orNull (share.nextDayChange), share.reason };

        // This text belongs to no column: it appears when a user chooses the row.
        table.rows.push_back (rowOf (exchange, share.code, cells, textOnUnusualTrade (share)));
    }
}

// Adds how many shares are listed, how many of them rose, and how much more institutions bought than they sold.
void addSummary (const std::vector<ListedShare>& shares, FigureTable& table)
{
    const auto rising = std::ranges::count_if (shares, [] (const ListedShare& share) { return share.change > 0; });
    double netOfInstitutions = 0;
    for (const auto& share : shares)
        netOfInstitutions += share.institutions.net();
    table.facts = { { "上榜", std::to_string (shares.size()) + "只", "当日上涨" + std::to_string (rising) + "只" },
                    moneyFact ("机构净买入", netOfInstitutions, "全部机构席位") };
}

// Makes a table of the largest traders of a share on a day, and of the money for which each bought or sold it. Such a
// trader is called a "seat": the branch of a broker, or an institution such as a fund.
FigureTable tableOfTraders (const ShareWithSeats& share)
{
    // The columns: name of the seat, money (below 0 for a sale), the same in percent of all trade in the share
    FigureTable table;
    table.title = dayText (share.day) + "的买卖席位";
    table.columns = { { "营业部" }, { "金额", Kind::money }, { "占成交", Kind::part } };
    for (const auto& seat : share.seats)
        table.rows.push_back (plainRow ({ seat.name, seat.money, percentOfTrade (seat.money, share) }));
    return table;
}

// A table of the latest days on which the trade in a share was unusual, and how its price moved after each.
FigureTable tableOfPriceMoves (const std::vector<ShareWithSeats>& unusualDays, const PriceHistory& prices)
{
    constexpr size_t rowsShown = 8;
    FigureTable table;
    table.title = "近一年上榜" + std::to_string (unusualDays.size()) + "次，之后的涨跌";
    table.columns = { { "日期" }, { "当日", Kind::percent }, { "席位净买入", Kind::money }, { "次日", Kind::percent }, { "5日后", Kind::percent } };
    for (const auto& unusualDay : unusualDays | std::views::take (rowsShown))
        table.rows.push_back (plainRow ({ market::dateText (unusualDay.day), unusualDay.change, purchasesAndSales (unusualDay).net(),
                                          orNull (prices.changeOnNextDay (unusualDay.day)), orNull (prices.changeWithin5Days (unusualDay.day)) }));
    return table;
}
}

// If the trade in a share was unusual, such as a steep rise, the exchange publishes its largest traders of the day.
// This fills the table of a web page with all such shares of the newest day.
void rankUnusualTrade (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto newest = newestUnusualTrade (exchange);
    listShares (exchange, newest.shares, table);

    addSummary (newest.shares, table);
    addMostBoughtAndSold (exchange, newest.shares, table);

    table.note = newest.note();
    table.picture = pictureOfRisesAndFalls (exchange, newest);
}

// If the trade in a share is unusual, the exchange publishes its largest traders: brokers' branches and institutions. Lists those of the newest day.
void rankTraders (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto newest = newestUnusualTrade (exchange);
    const auto traders = activityByTrader (newest.shares);
    auto branches = traders;
    branches.erase (market::institutionSeat);
    listTraders (exchange, newest.shares, traders, table);
    addInstitutions (traders, table);
    addMostActiveBranch (branches, table);
    addLargestTrades (exchange, newest.shares, table);
    table.picture = pictureOfBranches (branches);
    table.note = newest.note();
}

// Makes the web page on what institutions, such as funds, bought and sold on a day. The page has only the shares with
// unusual trade, as the exchange doesn't publish who traded the others. Monday's traders are published when trade ends
// on Monday, and stay on the page until trade ends on Tuesday.
void rankByInstitutions (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto newest = newestUnusualTrade (exchange);
    auto tradedShares = newest.shares;
    std::erase_if (tradedShares, [] (const ListedShare& share) { return share.institutions.total() == 0; });

    // For how much more money the institutions bought each share than they sold it, and the sums for all shares.
    std::vector<NamedMoney> netPurchases;
    Sums allTrades;
    for (const auto& share : tradedShares)
    {
        netPurchases.push_back ({ share.code, exchange.find (share.code)->name, share.institutions.net() });
        allTrades.bought += share.institutions.bought;
        allTrades.sold += share.institutions.sold;
    }

    // The figures above the list: how many shares institutions traded, and for how much money.
    table.facts = { { "有机构买卖", std::to_string (tradedShares.size()) + "只", "全部上榜" + std::to_string (newest.shares.size()) + "只" },
                    moneyFact ("机构净买入", allTrades.net(), "买入" + moneyText (allTrades.bought) + "，卖出" + moneyText (allTrades.sold)) };

    // While shares are traded on Tuesday, a third figure tells how many of Monday's shares are rising. Only those count
    // of which institutions bought more than they sold: the function leaves out the others.
    addRisesOfBoughtShares (tradedShares, table);

    table.picture = pictureOfMostBoughtAndSold ("机构净买入和净卖出最多的股票", netPurchases);
    table.note = newest.note();
    listTradesOfInstitutions (exchange, tradedShares, table);
}

// When a user chooses a share in a list, two tables appear beside the list. If the trade in a share was unusual on a
// day, the exchange publishes its largest buyers and sellers, called "seats". One table has the seats of the latest
// unusual day, the other one shows how the price moved after each unusual day.
Background backgroundOfSeats (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;

    // The newest day on which seats were published for any share, and all such days of this share in the last year.
    const auto newestPublishedDay = exchange.buyers().newestDayWithSeats (exchange.now());
    auto unusualDays = exchange.buyers().daysWithSeats (code, tradingDaysAgo (exchange, daysOfBackground), newestPublishedDay);
    if (unusualDays.empty())
        return {};

    // From here on, the latest day is the first.
    std::ranges::reverse (unusualDays);
    const auto seats = tableOfTraders (unusualDays.front());
    const auto priceMoves = tableOfPriceMoves (unusualDays, PriceHistory (exchange, code));

    // The seats come first if they are those of the newest day.
    const bool areSeatsNew = unusualDays.front().day == newestPublishedDay;
    return areSeatsNew ? Background { seats, priceMoves } : Background { priceMoves, seats };
}
}
