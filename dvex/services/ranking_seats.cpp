// 龙虎榜: shares whose trade is published with the seats behind it, in the evening of the day.
#include <algorithm>
#include <cmath>
#include <functional>
#include <set>

#include "market/Buyers.h"
#include "market/TradeAt.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::ListedShare, market::moneyText;

struct Sums
{
    double bought = 0, sold = 0;
    double net() const { return bought - sold; }
};

Sums sumsOf (const ListedShare& share, bool onlyInstitutions = false)
{
    Sums sums;
    for (const auto& seat : share.seats)
        if (! onlyInstitutions || seat.name == market::institutionSeat)
            (seat.money > 0 ? sums.bought : sums.sold) += std::abs (seat.money);
    return sums;
}

std::vector<std::string> codesOf (const std::vector<ListedShare>& shares)
{
    std::vector<std::string> codes;
    for (const auto& share : shares)
        codes.push_back (share.code);
    return codes;
}

// The list that all these pages speak of, and what its shares did on the next trading day, as far as that has come.
struct Newest
{
    explicit Newest (const Exchange& exchange) : day (exchange.buyers().newestListedDay (exchange.now())), shares (exchange.buyers().listed (day)),
                                                 next (changesOn (exchange, codesOf (shares), market::dayNumber (day) + 1)) {}

    std::string note() const { return dayText (day) + "收盘后公布，共" + std::to_string (shares.size()) + "只"; }

    const int64_t day;
    const std::vector<ListedShare> shares;
    const std::vector<double> next;
};

std::string reasonOf (const ListedShare& share)
{
    const auto all = sumsOf (share), institutions = sumsOf (share, true);
    const auto netText = [] (double net) { return std::string (net > 0 ? "净买入" : "净卖出") + moneyText (std::abs (net)); };
    return dayText (share.day) + "因" + share.reason + "上榜。十个席位合计" + netText (all.net()) + "，占成交" + market::fixedText (100 * std::abs (all.net()) / share.amount, 1) + "%"
         + (institutions.bought + institutions.sold > 0 ? "；其中机构" + netText (institutions.net()) : "，没有机构席位") + "。";
}

// The shares with the highest and the lowest net purchase.
void addEnds (const Exchange& exchange, const std::vector<ListedShare>& shares, FigureTable& table)
{
    const auto netOf = [] (const ListedShare& share) { return sumsOf (share).net(); };
    const auto [least, most] = std::ranges::minmax_element (shares, {}, netOf);
    const bool isBought = most != shares.end() && netOf (*most) > 0, isSold = least != shares.end() && netOf (*least) < 0;
    table.facts.push_back (shareFact (exchange, "净买入最多", isBought ? &most->code : nullptr, isBought ? moneyText (netOf (*most)) : ""));
    table.facts.push_back (shareFact (exchange, "净卖出最多", isSold ? &least->code : nullptr, isSold ? moneyText (-netOf (*least)) : ""));
}

// Three of each end, as far as there are.
json::Value pictureOfEnds (const std::string& title, std::vector<NamedMoney> list)
{
    constexpr size_t shown = 3;
    std::erase_if (list, [] (const auto& each) { return each.money == 0; });
    std::ranges::stable_sort (list, std::greater(), &NamedMoney::money);
    if (list.size() > 2 * shown)
        list.erase (list.begin() + shown, list.end() - shown);
    return pictureOfMoney (title, list);
}

// What became of the newest list that has seen another day.
json::Value pictureOfNextDay (const Exchange& exchange, const Newest& newest)
{
    const int next = newestTradedDay (exchange), day = next - 1;
    const bool isNewest = day == market::dayNumber (newest.day);
    const auto changes = isNewest ? newest.next : changesOn (exchange, codesOf (exchange.buyers().listed (market::midnightOf (day))), next);
    return pictureOfMoves (dayText (market::midnightOf (day)) + "上榜的股票，" + dayText (market::midnightOf (next)) + "的涨跌", changes);
}
}

void rankListed (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const Newest newest (exchange);
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "成交额", Kind::number }, { "换手率", Kind::share }, { "席位净买入", Kind::money }, { "机构净买入", Kind::money }, { "次日涨跌", Kind::percent }, { "上榜原因" } };
    for (size_t i = 0; i < newest.shares.size(); ++i)
    {
        const auto& share = newest.shares[i];
        const auto institutions = sumsOf (share, true);
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, share.amount, share.turnover, sumsOf (share).net(), known (institutions.bought + institutions.sold > 0 ? institutions.net() : std::nan ("")),
                                                             known (newest.next[i]), share.reason }, reasonOf (share)));
    }
    double institutions = 0;
    for (const auto& share : newest.shares)
        institutions += sumsOf (share, true).net();
    const auto rising = std::ranges::count_if (newest.shares, [] (const auto& share) { return share.change > 0; });
    table.facts = { { "上榜", std::to_string (newest.shares.size()) + "只", "当日上涨" + std::to_string (rising) + "只" }, moneyFact ("机构净买入", institutions, "全部机构席位") };
    addEnds (exchange, newest.shares, table);
    table.note = newest.note();
    table.picture = pictureOfNextDay (exchange, newest);
}

void rankSeats (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const Newest newest (exchange);
    struct Activity { std::set<std::string> shares; Sums sums; };
    std::map<std::string, Activity> houses;              // by the seat's name; institutions hide behind a common one
    const ListedShare* largestShare[2] {};
    const ListedShare::Seat* largest[2] {};              // buyer, seller
    for (const auto& share : newest.shares)
        for (const auto& seat : share.seats)
        {
            const bool sells = seat.money < 0;
            if (largest[sells] == nullptr || std::abs (seat.money) > std::abs (largest[sells]->money))
            {
                largest[sells] = &seat;
                largestShare[sells] = &share;
            }
            auto& activity = houses[seat.name];
            activity.shares.insert (share.code);
            (sells ? activity.sums.sold : activity.sums.bought) += std::abs (seat.money);
        }

    table.columns = { { "营业部" }, { "方向" }, { "金额", Kind::money }, { "占成交", Kind::share }, { "涨跌幅", Kind::percent }, { "次日涨跌", Kind::percent } };
    for (size_t i = 0; i < newest.shares.size(); ++i)
        for (const auto& share = newest.shares[i]; const auto& seat : share.seats)
            if (seat.money != 0)
            {
                const auto& [shares, sums] = houses[seat.name];
                const auto reason = seat.name + "当日上榜" + std::to_string (shares.size()) + "只股票，共买入" + moneyText (sums.bought) + "、卖出" + moneyText (sums.sold) + "。";
                table.rows.push_back (rowOf (exchange, share.code, { seat.name, seat.money > 0 ? "买入" : "卖出", seat.money, 100 * std::abs (seat.money) / share.amount, share.change, known (newest.next[i]) }, reason));
            }

    const auto institutions = houses.extract (market::institutionSeat);
    std::vector<NamedMoney> nets;
    for (const auto& [name, activity] : houses)
        nets.push_back ({ {}, name, activity.sums.net() });
    table.picture = pictureOfEnds ("净买入和净卖出最多的营业部", nets);
    const auto busiest = std::ranges::max_element (houses, {}, [] (const auto& house) { return house.second.shares.size(); });
    if (! institutions.empty())
        table.facts.push_back (moneyFact ("机构净买入", institutions.mapped().sums.net(), "上榜" + std::to_string (institutions.mapped().shares.size()) + "只"));
    if (busiest != houses.end())
        table.facts.push_back ({ "最活跃的营业部", busiest->first, std::to_string (busiest->second.shares.size()) + "只，净额" + moneyFact ("", busiest->second.sums.net()).text });
    for (const bool sells : { false, true })
        if (largest[sells] != nullptr)
            table.facts.push_back (shareFact (exchange, sells ? "最大一笔卖出" : "最大一笔买入", &largestShare[sells]->code, largest[sells]->name + " " + moneyText (std::abs (largest[sells]->money))));
    table.note = newest.note();
}

void rankInstitutions (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const Newest newest (exchange);
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "机构买入", Kind::number }, { "机构卖出", Kind::number }, { "净买入", Kind::money }, { "占成交", Kind::share }, { "次日涨跌", Kind::percent } };
    struct Trade { size_t place; Sums sums; double net() const { return sums.net(); } };
    std::vector<Trade> trades;
    std::vector<NamedMoney> nets;
    Sums all;
    for (size_t i = 0; i < newest.shares.size(); ++i)
        if (const auto sums = sumsOf (newest.shares[i], true); sums.bought + sums.sold > 0)
        {
            const auto& code = newest.shares[i].code;
            trades.push_back ({ i, sums });
            nets.push_back ({ code, exchange.find (code)->name, sums.net() });
            all.bought += sums.bought;
            all.sold += sums.sold;
        }
    std::ranges::stable_sort (trades, std::greater(), &Trade::net);
    for (const auto& [place, sums] : trades)
    {
        const auto& share = newest.shares[place];
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, sums.bought, sums.sold, sums.net(), 100 * (sums.bought + sums.sold) / share.amount, known (newest.next[place]) }, reasonOf (share)));
    }
    table.facts = { { "有机构买卖", std::to_string (trades.size()) + "只", "全部上榜" + std::to_string (newest.shares.size()) + "只" },
                    moneyFact ("机构净买入", all.net(), "买入" + moneyText (all.bought) + "，卖出" + moneyText (all.sold)) };
    table.picture = pictureOfEnds ("机构净买入和净卖出最多的股票", nets);
    table.note = newest.note();

    // Whether it helped to know that institutions bought.
    int followed = 0, rising = 0;
    for (const auto& trade : trades)
        if (trade.net() > 0 && ! std::isnan (newest.next[trade.place]))
        {
            ++followed;
            rising += newest.next[trade.place] > 0;
        }
    if (followed > 0)
        table.facts.push_back ({ "机构净买入的股票次日上涨", std::to_string (rising) + "只", "共" + std::to_string (followed) + "只" });
}

Background backgroundOfListings (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto lastDay = exchange.buyers().newestListedDay (exchange.now());
    auto listings = exchange.buyers().listed (code, daysAgo (exchange, daysOfBackground), lastDay);
    if (listings.empty())
        return {};
    std::ranges::reverse (listings);                     // newest first
    const auto& newest = listings.front();
    FigureTable seats, earlier;
    seats.title = dayText (newest.day) + "的买卖席位";
    seats.columns = { { "营业部" }, { "金额", Kind::money }, { "占成交", Kind::share } };
    for (const auto& seat : newest.seats)
        seats.rows.push_back ({ {}, {}, {}, { seat.name, seat.money, 100 * std::abs (seat.money) / newest.amount } });

    constexpr size_t shown = 8;
    const Afterwards afterwards (exchange, code);
    earlier.title = "近一年上榜" + std::to_string (listings.size()) + "次，之后的涨跌";
    earlier.columns = { { "日期" }, { "当日", Kind::percent }, { "席位净买入", Kind::money }, { "次日", Kind::percent }, { "5日后", Kind::percent } };
    for (const auto& listing : std::span (listings).first (std::min (shown, listings.size())))
        earlier.rows.push_back ({ {}, {}, {}, { market::dateText (listing.day), listing.change, sumsOf (listing).net(), known (afterwards.next (listing.day)), known (afterwards.within5Days (listing.day)) } });
    return newest.day == lastDay ? Background { seats, earlier } : Background { earlier, seats };           // the first one stands above the chart
}
}
