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
using market::Exchange, market::ShareWithSeats;

struct Sums
{
    double net() const { return bought - sold; }
    double total() const { return bought + sold; }

    double bought = 0, sold = 0;
};

void add (Sums& sums, const ShareWithSeats::Seat& seat)
{
    if (seat.money > 0)
        sums.bought += seat.money;
    else
        sums.sold += std::abs (seat.money);
}

Sums sumsOfSeats (const ShareWithSeats& share)
{
    Sums sums;
    for (const auto& seat : share.seats)
        add (sums, seat);
    return sums;
}

Sums sumsOfInstitutions (const ShareWithSeats& share)
{
    Sums sums;
    for (const auto& seat : share.seats)
        if (seat.name == market::institutionSeat)
            add (sums, seat);
    return sums;
}

// The shares that were listed last, and how they moved on the next trading day (percent; NaN: that day hasn't come yet).
struct NewestList
{
    explicit NewestList (const Exchange& exchange)
        : day (exchange.buyers().newestDayWithSeats (exchange.now())), shares (exchange.buyers().sharesWithSeats (day)),
          nextDayChanges (changesOn (exchange, codesOf (shares), market::tradingDayNumber (day) + 1)) {}

    std::string note() const { return dayText (day) + "收盘后公布，共" + std::to_string (shares.size()) + "只"; }

    const int64_t day;
    const std::vector<ShareWithSeats> shares;
    const std::vector<double> nextDayChanges;
};

// "5月10日因日涨幅偏离值达7%上榜。十个席位合计净买入3.20亿，占成交12.0%；其中机构净卖出2000万。"
std::string reasonOf (const ShareWithSeats& share)
{
    const auto netText = [] (double net) { return std::string (net > 0 ? "净买入" : "净卖出") + moneyText (net); };
    const auto all = sumsOfSeats (share), institutions = sumsOfInstitutions (share);
    const auto part = market::fixedText (100 * std::abs (all.net()) / share.amount, 1) + "%";
    return dayText (share.day) + "因" + share.reason + "上榜。十个席位合计" + netText (all.net()) + "，占成交" + part
         + (institutions.total() > 0 ? "；其中机构" + netText (institutions.net()) : "，没有机构席位") + "。";
}

// The share that all seats together bought most of, and the share that they sold most of.
void addMostBoughtAndSold (const Exchange& exchange, const std::vector<ShareWithSeats>& shares, FigureTable& table)
{
    std::string mostBought, mostSold;                    // codes
    double highestNet = 0, lowestNet = 0;
    for (const auto& share : shares)
    {
        const double net = sumsOfSeats (share).net();
        if (net > highestNet)
        {
            highestNet = net;
            mostBought = share.code;
        }
        if (net < lowestNet)
        {
            lowestNet = net;
            mostSold = share.code;
        }
    }
    table.facts.push_back (shareFact (exchange, "净买入最多", mostBought, moneyText (highestNet)));
    table.facts.push_back (shareFact (exchange, "净卖出最多", mostSold, moneyText (-lowestNet)));
}

// The three largest net purchases and the three largest net sales. Up to six entries are all shown.
json::Value pictureOfMostBoughtAndSold (const std::string& title, std::vector<NamedMoney> list)
{
    constexpr size_t shown = 3;
    std::erase_if (list, [] (const auto& each) { return each.money == 0; });
    std::ranges::stable_sort (list, std::greater(), &NamedMoney::money);
    if (list.size() > 2 * shown)
        list.erase (list.begin() + shown, list.end() - shown);
    return pictureOfMoney (title, list);
}

// How the shares with published trading seats on the last trading day but one moved on the last one.
json::Value pictureOfNextDay (const Exchange& exchange, const NewestList& newest)
{
    const int lastDay = newestTradedDay (exchange);
    const auto publishedDay = market::midnightOf (lastDay - 1);
    const auto changes = publishedDay == newest.day ? newest.nextDayChanges
                                                    : changesOn (exchange, codesOf (exchange.buyers().sharesWithSeats (publishedDay)), lastDay);
    return pictureOfMoves (dayText (publishedDay) + "上榜的股票，" + dayText (market::midnightOf (lastDay)) + "的涨跌", changes);
}
}

//======================================================================================================================
// Lists the shares of the newest 龙虎榜, with what all seats and what the institutions bought on balance.
void rankSharesWithSeats (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const NewestList newest (exchange);
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "成交额", Kind::number }, { "换手率", Kind::part }, { "席位净买入", Kind::money },
                      { "机构净买入", Kind::money }, { "次日涨跌", Kind::percent }, { "上榜原因" } };
    double net = 0;                                      // of all institutions
    for (size_t i = 0; i < newest.shares.size(); ++i)
    {
        const auto& share = newest.shares[i];
        const auto institutions = sumsOfInstitutions (share);
        net += institutions.net();
        const auto netOfInstitutions = valueIf (institutions.total() > 0, institutions.net());
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, share.amount, share.turnover, sumsOfSeats (share).net(),
                                                             netOfInstitutions, orNull (newest.nextDayChanges[i]), share.reason }, reasonOf (share)));
    }
    const auto rising = std::ranges::count_if (newest.shares, [] (const auto& share) { return share.change > 0; });
    table.facts = { { "上榜", std::to_string (newest.shares.size()) + "只", "当日上涨" + std::to_string (rising) + "只" },
                    moneyFact ("机构净买入", net, "全部机构席位") };
    addMostBoughtAndSold (exchange, newest.shares, table);
    table.note = newest.note();
    table.picture = pictureOfNextDay (exchange, newest);
}

//======================================================================================================================
namespace
{
// Which shares a seat traded, and for how much.
struct Activity { std::set<std::string> shares; Sums sums; };
using Activities = std::map<std::string, Activity>;     // by the seat's name; institutions hide behind a common one

Activities activitiesOf (const std::vector<ShareWithSeats>& shares)
{
    Activities activities;
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
        {
            auto& [codes, sums] = activities[seat.name];
            codes.insert (share.code);
            add (sums, seat);
        }
    return activities;
}

// The largest purchase and the largest sale of one seat.
void addLargestTrades (const Exchange& exchange, const std::vector<ShareWithSeats>& shares, FigureTable& table)
{
    struct Trade { const ShareWithSeats* share; const ShareWithSeats::Seat* seat; };
    std::vector<Trade> trades;
    for (const auto& share : shares)
        for (const auto& seat : share.seats)
            trades.push_back ({ &share, &seat });
    if (trades.empty())
        return;

    const auto moneyOf = [] (const Trade& trade) { return trade.seat->money; };
    const auto addFact = [&] (const char* title, const Trade& trade)
    {
        table.facts.push_back (shareFact (exchange, title, trade.share->code, trade.seat->name + " " + moneyText (moneyOf (trade))));
    };
    const auto& purchase = *std::ranges::max_element (trades, {}, moneyOf);
    const auto& sale = *std::ranges::min_element (trades, {}, moneyOf);
    if (moneyOf (purchase) > 0)
        addFact ("最大一笔买入", purchase);
    if (moneyOf (sale) < 0)
        addFact ("最大一笔卖出", sale);
}
}

// Lists each trade of a seat, that is of a broker's branch or an institution, on the newest 龙虎榜.
void rankSeats (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const NewestList newest (exchange);
    auto activities = activitiesOf (newest.shares);
    table.columns = { { "营业部" }, { "方向" }, { "金额", Kind::money }, { "占成交", Kind::part }, { "涨跌幅", Kind::percent }, { "次日涨跌", Kind::percent } };
    for (size_t i = 0; i < newest.shares.size(); ++i)
    {
        const auto& share = newest.shares[i];
        for (const auto& seat : share.seats)
        {
            if (seat.money == 0)
                continue;
            const auto& [codes, sums] = activities[seat.name];
            const auto reason = seat.name + "当日上榜" + std::to_string (codes.size()) + "只股票，共买入" + moneyText (sums.bought) + "、卖出"
                              + moneyText (sums.sold) + "。";
            const double part = 100 * std::abs (seat.money) / share.amount;
            table.rows.push_back (rowOf (exchange, share.code, { seat.name, seat.money > 0 ? "买入" : "卖出", seat.money, part, share.change,
                                                                 orNull (newest.nextDayChanges[i]) }, reason));
        }
    }

    const auto institutions = activities.extract (market::institutionSeat);
    if (! institutions.empty())
    {
        const auto& [codes, sums] = institutions.mapped();
        table.facts.push_back (moneyFact ("机构净买入", sums.net(), "上榜" + std::to_string (codes.size()) + "只"));
    }
    const auto busiest = std::ranges::max_element (activities, {}, [] (const auto& seat) { return seat.second.shares.size(); });
    if (busiest != activities.end())
    {
        const auto& [name, activity] = *busiest;
        table.facts.push_back ({ "最活跃的营业部", name, std::to_string (activity.shares.size()) + "只，净额" + market::signedMoney (activity.sums.net()) });
    }
    addLargestTrades (exchange, newest.shares, table);
    std::vector<NamedMoney> nets;
    for (const auto& [name, activity] : activities)
        nets.push_back ({ {}, name, activity.sums.net() });
    table.picture = pictureOfMostBoughtAndSold ("净买入和净卖出最多的营业部", nets);
    table.note = newest.note();
}

//======================================================================================================================
// Lists the shares of the newest 龙虎榜 that institutions traded, those that they bought most of first.
void rankInstitutions (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const NewestList newest (exchange);
    struct Trade { double net() const { return sums.net(); } size_t place; Sums sums; };
    std::vector<Trade> trades;
    std::vector<NamedMoney> nets;
    Sums all;
    for (size_t i = 0; i < newest.shares.size(); ++i)
    {
        const auto sums = sumsOfInstitutions (newest.shares[i]);
        const bool hasInstitutions = sums.total() > 0;
        if (! hasInstitutions)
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
    int boughtCount = 0, risingCount = 0;                // shares that institutions bought, and those of them that rose on the next day
    for (const auto& [place, sums] : trades)
    {
        const auto& share = newest.shares[place];
        const double next = newest.nextDayChanges[place];
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, sums.bought, sums.sold, sums.net(),
                                                             100 * sums.total() / share.amount, orNull (next) }, reasonOf (share)));
        if (sums.net() > 0 && ! std::isnan (next))
        {
            ++boughtCount;
            risingCount += next > 0;
        }
    }
    table.facts = { { "有机构买卖", std::to_string (trades.size()) + "只", "全部上榜" + std::to_string (newest.shares.size()) + "只" },
                    moneyFact ("机构净买入", all.net(), "买入" + moneyText (all.bought) + "，卖出" + moneyText (all.sold)) };
    if (boughtCount > 0)
        table.facts.push_back ({ "机构净买入的股票次日上涨", std::to_string (risingCount) + "只", "共" + std::to_string (boughtCount) + "只" });
    table.picture = pictureOfMostBoughtAndSold ("机构净买入和净卖出最多的股票", nets);
    table.note = newest.note();
}

//======================================================================================================================
namespace
{
FigureTable tableOfSeats (const ShareWithSeats& share)
{
    FigureTable table;
    table.title = dayText (share.day) + "的买卖席位";
    table.columns = { { "营业部" }, { "金额", Kind::money }, { "占成交", Kind::part } };
    for (const auto& seat : share.seats)
        table.rows.push_back (plainRow ({ seat.name, seat.money, 100 * std::abs (seat.money) / share.amount }));
    return table;
}

FigureTable tableOfDaysWithSeats (const std::vector<ShareWithSeats>& daysWithSeats, const Afterwards& afterwards)
{
    constexpr size_t shown = 8;
    FigureTable table;
    table.title = "近一年上榜" + std::to_string (daysWithSeats.size()) + "次，之后的涨跌";
    table.columns = { { "日期" }, { "当日", Kind::percent }, { "席位净买入", Kind::money }, { "次日", Kind::percent }, { "5日后", Kind::percent } };
    for (const auto& share : daysWithSeats | std::views::take (shown))
        table.rows.push_back (plainRow ({ market::dateText (share.day), share.change, sumsOfSeats (share).net(),
                                          orNull (afterwards.changeOnNextDay (share.day)), orNull (afterwards.changeWithin5Days (share.day)) }));
    return table;
}
}

// Two tables for a share's page: its latest published trading seats, and how its price moved after each day of the last year that had some.
Background backgroundOfSeats (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto lastDay = exchange.buyers().newestDayWithSeats (exchange.now());
    auto daysWithSeats = exchange.buyers().sharesWithSeats (code, tradingDaysAgo (exchange, daysOfBackground), lastDay);
    if (daysWithSeats.empty())
        return {};
    std::ranges::reverse (daysWithSeats);                // newest first
    const auto seats = tableOfSeats (daysWithSeats.front()), earlier = tableOfDaysWithSeats (daysWithSeats, Afterwards (exchange, code));
    // The first table stands above the chart. The seats belong there only if the share is on the newest list.
    if (daysWithSeats.front().day == lastDay)
        return { seats, earlier };
    return { earlier, seats };
}
}
