// 龙虎榜: shares whose trade is published with the seats behind it, in the evening of the day.
#include <algorithm>
#include <cmath>
#include <functional>
#include <set>

#include "market/Buyers.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::ListedShare;

struct Sums
{
    double net() const { return bought - sold; }
    double all() const { return bought + sold; }

    double bought = 0, sold = 0;
};

Sums sumsOf (const ListedShare& share, bool onlyInstitutions = false)
{
    Sums sums;
    for (const auto& seat : share.seats)
        if (! onlyInstitutions || seat.name == market::institutionSeat)
            (seat.money > 0 ? sums.bought : sums.sold) += std::abs (seat.money);
    return sums;
}

// The list that all these pages speak of, and what its shares did on the next trading day, as far as that has come.
struct Newest
{
    explicit Newest (const Exchange& exchange)
        : day (exchange.buyers().newestListedDay (exchange.now())), shares (exchange.buyers().listed (day)),
          next (changesOn (exchange, codesOf (shares), market::dayNumber (day) + 1)) {}

    std::string note() const { return dayText (day) + "收盘后公布，共" + std::to_string (shares.size()) + "只"; }

    const int64_t day;
    const std::vector<ListedShare> shares;
    const std::vector<double> next;
};

// "5月10日因日涨幅偏离值达7%上榜。十个席位合计净买入3.20亿，占成交12.0%；其中机构净卖出2000万。"
std::string reasonOf (const ListedShare& share)
{
    const auto netText = [] (double net) { return std::string (net > 0 ? "净买入" : "净卖出") + moneyText (net); };
    const auto all = sumsOf (share), institutions = sumsOf (share, true);
    const auto part = market::fixedText (100 * std::abs (all.net()) / share.amount, 1) + "%";
    return dayText (share.day) + "因" + share.reason + "上榜。十个席位合计" + netText (all.net()) + "，占成交" + part
         + (institutions.all() > 0 ? "；其中机构" + netText (institutions.net()) : "，没有机构席位") + "。";
}

// The shares with the highest and the lowest net purchase.
void addEnds (const Exchange& exchange, const std::vector<ListedShare>& shares, FigureTable& table)
{
    std::string bought, sold;                            // codes
    double most = 0, least = 0;
    for (const auto& share : shares)
    {
        const double net = sumsOf (share).net();
        if (net > most)
        {
            most = net;
            bought = share.code;
        }
        if (net < least)
        {
            least = net;
            sold = share.code;
        }
    }
    table.facts.push_back (shareFact (exchange, "净买入最多", bought, moneyText (most)));
    table.facts.push_back (shareFact (exchange, "净卖出最多", sold, moneyText (-least)));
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
    const int next = newestTradedDay (exchange);
    const auto day = market::midnightOf (next - 1);
    const auto changes = day == newest.day ? newest.next : changesOn (exchange, codesOf (exchange.buyers().listed (day)), next);
    return pictureOfMoves (dayText (day) + "上榜的股票，" + dayText (market::midnightOf (next)) + "的涨跌", changes);
}
}

//======================================================================================================================
void rankListed (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const Newest newest (exchange);
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "成交额", Kind::number }, { "换手率", Kind::part }, { "席位净买入", Kind::money },
                      { "机构净买入", Kind::money }, { "次日涨跌", Kind::percent }, { "上榜原因" } };
    double net = 0;                                      // of all institutions
    for (size_t i = 0; i < newest.shares.size(); ++i)
    {
        const auto& share = newest.shares[i];
        const auto institutions = sumsOf (share, true);
        net += institutions.net();
        const auto netOfInstitutions = knownIf (institutions.all() > 0, institutions.net());
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, share.amount, share.turnover, sumsOf (share).net(),
                                                             netOfInstitutions, known (newest.next[i]), share.reason }, reasonOf (share)));
    }
    const auto rising = std::ranges::count_if (newest.shares, [] (const auto& share) { return share.change > 0; });
    table.facts = { { "上榜", std::to_string (newest.shares.size()) + "只", "当日上涨" + std::to_string (rising) + "只" },
                    moneyFact ("机构净买入", net, "全部机构席位") };
    addEnds (exchange, newest.shares, table);
    table.note = newest.note();
    table.picture = pictureOfNextDay (exchange, newest);
}

//======================================================================================================================
namespace
{
// What a seat did on all shares of the list.
struct Activity { std::set<std::string> shares; Sums sums; };
using Houses = std::map<std::string, Activity>;          // by the seat's name; institutions hide behind a common one

Houses housesOf (const std::vector<ListedShare>& shares)
{
    Houses houses;
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
        {
            auto& [codes, sums] = houses[seat.name];
            codes.insert (share.code);
            (seat.money < 0 ? sums.sold : sums.bought) += std::abs (seat.money);
        }
    return houses;
}

// The largest purchase (sign 1) or sale (-1) of one seat.
void addLargest (const Exchange& exchange, const std::vector<ListedShare>& shares, double sign, FigureTable& table)
{
    const ListedShare* largestShare = nullptr;
    const ListedShare::Seat* largest = nullptr;
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
            if (sign * seat.money > (largest != nullptr ? sign * largest->money : 0))
            {
                largest = &seat;
                largestShare = &share;
            }
    if (largest == nullptr)
        return;
    const auto note = largest->name + " " + moneyText (largest->money);
    table.facts.push_back (shareFact (exchange, sign > 0 ? "最大一笔买入" : "最大一笔卖出", largestShare->code, note));
}
}

void rankSeats (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const Newest newest (exchange);
    auto houses = housesOf (newest.shares);
    table.columns = { { "营业部" }, { "方向" }, { "金额", Kind::money }, { "占成交", Kind::part }, { "涨跌幅", Kind::percent }, { "次日涨跌", Kind::percent } };
    for (size_t i = 0; i < newest.shares.size(); ++i)
    {
        const auto& share = newest.shares[i];
        for (const auto& seat : share.seats)
        {
            if (seat.money == 0)
                continue;
            const auto& [codes, sums] = houses[seat.name];
            const auto reason = seat.name + "当日上榜" + std::to_string (codes.size()) + "只股票，共买入" + moneyText (sums.bought) + "、卖出"
                              + moneyText (sums.sold) + "。";
            const double part = 100 * std::abs (seat.money) / share.amount;
            table.rows.push_back (rowOf (exchange, share.code, { seat.name, seat.money > 0 ? "买入" : "卖出", seat.money, part, share.change,
                                                                 known (newest.next[i]) }, reason));
        }
    }

    const auto institutions = houses.extract (market::institutionSeat);
    if (! institutions.empty())
    {
        const auto& [codes, sums] = institutions.mapped();
        table.facts.push_back (moneyFact ("机构净买入", sums.net(), "上榜" + std::to_string (codes.size()) + "只"));
    }
    const auto busiest = std::ranges::max_element (houses, {}, [] (const auto& house) { return house.second.shares.size(); });
    if (busiest != houses.end())
    {
        const auto& [name, activity] = *busiest;
        table.facts.push_back ({ "最活跃的营业部", name, std::to_string (activity.shares.size()) + "只，净额" + market::signedMoney (activity.sums.net()) });
    }
    addLargest (exchange, newest.shares, 1, table);
    addLargest (exchange, newest.shares, -1, table);
    std::vector<NamedMoney> nets;
    for (const auto& [name, activity] : houses)
        nets.push_back ({ {}, name, activity.sums.net() });
    table.picture = pictureOfEnds ("净买入和净卖出最多的营业部", nets);
    table.note = newest.note();
}

//======================================================================================================================
void rankInstitutions (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const Newest newest (exchange);
    struct Trade { double net() const { return sums.net(); } size_t place; Sums sums; };
    std::vector<Trade> trades;
    std::vector<NamedMoney> nets;
    Sums all;
    for (size_t i = 0; i < newest.shares.size(); ++i)
    {
        const auto sums = sumsOf (newest.shares[i], true);
        if (! (sums.all() > 0))
            continue;
        const auto& code = newest.shares[i].code;
        trades.push_back ({ i, sums });
        nets.push_back ({ code, exchange.find (code)->name, sums.net() });
        all.bought += sums.bought;
        all.sold += sums.sold;
    }
    std::ranges::stable_sort (trades, std::greater(), &Trade::net);

    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "机构买入", Kind::number }, { "机构卖出", Kind::number }, { "净买入", Kind::money },
                      { "占成交", Kind::part }, { "次日涨跌", Kind::percent } };
    int followed = 0, rising = 0;                        // whether it helped to know that institutions bought
    for (const auto& [place, sums] : trades)
    {
        const auto& share = newest.shares[place];
        const double next = newest.next[place];
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, sums.bought, sums.sold, sums.net(),
                                                             100 * sums.all() / share.amount, known (next) }, reasonOf (share)));
        if (sums.net() > 0 && ! std::isnan (next))
        {
            ++followed;
            rising += next > 0;
        }
    }
    table.facts = { { "有机构买卖", std::to_string (trades.size()) + "只", "全部上榜" + std::to_string (newest.shares.size()) + "只" },
                    moneyFact ("机构净买入", all.net(), "买入" + moneyText (all.bought) + "，卖出" + moneyText (all.sold)) };
    if (followed > 0)
        table.facts.push_back ({ "机构净买入的股票次日上涨", std::to_string (rising) + "只", "共" + std::to_string (followed) + "只" });
    table.picture = pictureOfEnds ("机构净买入和净卖出最多的股票", nets);
    table.note = newest.note();
}

//======================================================================================================================
namespace
{
FigureTable seatsOf (const ListedShare& share)
{
    FigureTable table;
    table.title = dayText (share.day) + "的买卖席位";
    table.columns = { { "营业部" }, { "金额", Kind::money }, { "占成交", Kind::part } };
    for (const auto& seat : share.seats)
        table.rows.push_back (plainRow ({ seat.name, seat.money, 100 * std::abs (seat.money) / share.amount }));
    return table;
}

FigureTable historyOf (const std::vector<ListedShare>& listings, const Afterwards& afterwards)
{
    constexpr size_t shown = 8;
    FigureTable table;
    table.title = "近一年上榜" + std::to_string (listings.size()) + "次，之后的涨跌";
    table.columns = { { "日期" }, { "当日", Kind::percent }, { "席位净买入", Kind::money }, { "次日", Kind::percent }, { "5日后", Kind::percent } };
    for (const auto& listing : listings | std::views::take (shown))
        table.rows.push_back (plainRow ({ market::dateText (listing.day), listing.change, sumsOf (listing).net(),
                                          known (afterwards.next (listing.day)), known (afterwards.within5Days (listing.day)) }));
    return table;
}
}

Background backgroundOfListings (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto lastDay = exchange.buyers().newestListedDay (exchange.now());
    auto listings = exchange.buyers().listed (code, daysAgo (exchange, daysOfBackground), lastDay);
    if (listings.empty())
        return {};
    std::ranges::reverse (listings);                     // newest first
    const auto seats = seatsOf (listings.front()), earlier = historyOf (listings, Afterwards (exchange, code));
    if (listings.front().day == lastDay)                 // the first one stands above the chart
        return { seats, earlier };
    return { earlier, seats };
}
}
