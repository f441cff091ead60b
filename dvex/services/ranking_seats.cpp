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
    // Reads for which shares a day's largest traders ("seats") were published, how these shares moved on the next day, and what institutions traded.
    SeatList (const Exchange& exchange, int64_t midnight) : day (midnight)
    {
        const auto published = exchange.buyers().sharesWithSeats (day);
        const auto nextDayChanges = changesOn (exchange, codesOf (published), market::tradingDayNumber (day) + 1);
        for (size_t i = 0; i < published.size(); ++i)
            shares.push_back ({ published[i], nextDayChanges[i], purchasesAndSales (published[i], market::institutionSeat) });
    }
    std::string note() const { return dayText (day) + "收盘后公布，共" + std::to_string (shares.size()) + "只"; }

    int64_t day;
    std::vector<ListedShare> shares;
};

SeatList newestUnusualTrade (const Exchange& exchange) { return { exchange, exchange.buyers().newestDayWithSeats (exchange.now()) }; }

// A text on why the trade in a share was unusual, and who bought and sold it.
std::string textOnUnusualTrade (const ShareWithSeats& share)
{
    const auto netText = [] (const Sums& sums) { return (sums.net() > 0 ? "净买入" : "净卖出") + moneyText (std::abs (sums.net())); };
    const auto all = purchasesAndSales (share), institutions = purchasesAndSales (share, market::institutionSeat);
    const auto percent = market::fixedText (percentOfTrade (all.net(), share), 1) + "%";
    return dayText (share.day) + "因" + share.reason + "上榜。十个席位合计" + netText (all) + "，占成交" + percent
         + (institutions.total() > 0 ? "；其中机构" + netText (institutions) : "，没有机构席位") + "。";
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

// A picture of the three largest net purchases and the three largest net sales. Up to six entries are all shown.
json::Value pictureOfMostBoughtAndSold (const std::string& title, std::vector<NamedMoney> nets)
{
    constexpr size_t shownOfEach = 3;
    std::erase_if (nets, [] (const NamedMoney& net) { return net.money == 0; });
    std::ranges::stable_sort (nets, std::greater(), &NamedMoney::money);
    if (nets.size() > 2 * shownOfEach)
        nets.erase (nets.begin() + shownOfEach, nets.end() - shownOfEach);
    return pictureOfMoney (title, nets);
}

// A picture of how many shares rose and fell on the newest trading day. Only those with unusual trade on the day before are counted.
json::Value pictureOfRisesAndFalls (const Exchange& exchange, const SeatList& newestList)
{
    const int numberOfTradingDay = newestTradedDay (exchange);
    const auto newestDay = market::midnightOf (numberOfTradingDay), dayBefore = market::midnightOf (numberOfTradingDay - 1);
    const auto listOfDayBefore = newestList.day == dayBefore ? newestList : SeatList (exchange, dayBefore);  // newestList may be a day newer
    std::vector<double> changes;
    for (const auto& share : listOfDayBefore.shares)
        changes.push_back (share.nextDayChange);         // the change on the newest day
    return pictureOfMoves (dayText (dayBefore) + "上榜的股票，" + dayText (newestDay) + "的涨跌", changes);
}

// Which shares a seat traded, and for how much.
struct Activity { std::set<std::string> codes; Sums sums; };
using Activities = std::map<std::string, Activity>;      // by the seat's name; institutions hide behind a common one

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

// Adds a row for each seat (a broker's branch, or an institution) that bought or sold a share.
void listTraders (const Exchange& exchange, const std::vector<ListedShare>& shares, const Activities& activities, FigureTable& table)
{
    table.columns = { { "营业部" }, { "方向" }, { "金额", Kind::money }, { "占成交", Kind::part }, { "涨跌幅", Kind::percent }, { "次日涨跌", Kind::percent } };
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
        {
            if (seat.money == 0)
                continue;
            const auto& all = activities.at (seat.name);
            const auto explanation = seat.name + "当日上榜" + std::to_string (all.codes.size()) + "只股票，共买入" + moneyText (all.sums.bought) + "、卖出"
                                   + moneyText (all.sums.sold) + "。";
            const auto* direction = seat.money > 0 ? "买入" : "卖出";
            table.rows.push_back (rowOf (exchange, share.code, { seat.name, direction, seat.money, percentOfTrade (seat.money, share), share.change,
                                                                 orNull (share.nextDayChange) }, explanation));
        }
}

// Institutions bought more of some shares than they sold. Adds how many of these shares rose on the next day.
void addNextDayFact (std::vector<ListedShare> shares, FigureTable& table)
{
    std::erase_if (shares, [] (const ListedShare& share) { return share.institutions.net() <= 0 || std::isnan (share.nextDayChange); });
    if (shares.empty())
        return;
    const auto rising = std::ranges::count_if (shares, [] (const ListedShare& share) { return share.nextDayChange > 0; });
    table.facts.push_back ({ "机构净买入的股票次日上涨", std::to_string (rising) + "只", "共" + std::to_string (shares.size()) + "只" });
}

// Fills the table with what institutions traded. The shares that they bought most of come first.
void listTradesOfInstitutions (const Exchange& exchange, std::vector<ListedShare> shares, FigureTable& table)
{
    std::ranges::stable_sort (shares, std::greater(), [] (const ListedShare& share) { return share.institutions.net(); });
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "机构买入", Kind::number }, { "机构卖出", Kind::number }, { "净买入", Kind::money },
                      { "占成交", Kind::part }, { "次日涨跌", Kind::percent } };         // all sums are in yuan; Kind::money also shows the sign
    for (const auto& share : shares)
        table.rows.push_back (rowOf (exchange, share.code,
                    { share.price, share.change, share.institutions.bought, share.institutions.sold, share.institutions.net(),
                      percentOfTrade (share.institutions.total(), share), orNull (share.nextDayChange) }, textOnUnusualTrade (share)));
}

// Adds a row for each share on a day's list: how it was traded, and for how much money its largest traders bought more than they sold.
void listShares (const Exchange& exchange, const std::vector<ListedShare>& shares, FigureTable& table)
{
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "成交额", Kind::number }, { "换手率", Kind::part }, { "席位净买入", Kind::money },
                      { "机构净买入", Kind::money }, { "次日涨跌", Kind::percent }, { "上榜原因" } };
    for (const auto& share : shares)
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, share.amount, share.turnover, purchasesAndSales (share).net(),
                                                             netIfTraded (share.institutions), orNull (share.nextDayChange), share.reason },
                                     textOnUnusualTrade (share)));       // an explanation that belongs to no column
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

FigureTable tableOfTraders (const ShareWithSeats& share)
{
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

// Ranks the shares with unusual trade on the newest day, and tells how much more of each its largest traders bought than they sold.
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

// Lists what institutions bought and sold of the shares with unusual trade on the newest published day, and sums it up above the list.
void rankByInstitutions (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto newest = newestUnusualTrade (exchange);
    auto traded = newest.shares;
    std::erase_if (traded, [] (const ListedShare& share) { return share.institutions.total() == 0; });
    std::vector<NamedMoney> nets;
    Sums all;
    for (const auto& share : traded)
    {
        nets.push_back ({ share.code, exchange.find (share.code)->name, share.institutions.net() });
        all.bought += share.institutions.bought;
        all.sold += share.institutions.sold;
    }
    table.facts = { { "有机构买卖", std::to_string (traded.size()) + "只", "全部上榜" + std::to_string (newest.shares.size()) + "只" },
                    moneyFact ("机构净买入", all.net(), "买入" + moneyText (all.bought) + "，卖出" + moneyText (all.sold)) };
    addNextDayFact (traded, table);                      // adds nothing while the next day is still to come
    table.picture = pictureOfMostBoughtAndSold ("机构净买入和净卖出最多的股票", nets);
    table.note = newest.note();
    listTradesOfInstitutions (exchange, traded, table);
}

// Two tables for a share's page: who traded most of it on the latest day with unusual trade, and how its price moved after each such day.
Background backgroundOfSeats (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto newestPublishedDay = exchange.buyers().newestDayWithSeats (exchange.now());
    auto unusualDays = exchange.buyers().daysWithSeats (code, tradingDaysAgo (exchange, daysOfBackground), newestPublishedDay);
    if (unusualDays.empty())
        return {};
    std::ranges::reverse (unusualDays);                  // Now the latest day is the first.
    const auto traders = tableOfTraders (unusualDays.front());
    const auto priceMoves = tableOfPriceMoves (unusualDays, PriceHistory (exchange, code));
    const bool areTradersNew = unusualDays.front().day == newestPublishedDay;
    return areTradersNew ? Background { traders, priceMoves } : Background { priceMoves, traders };         // news comes first
}
}
