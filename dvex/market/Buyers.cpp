#include "Buyers.h"

#include <algorithm>
#include <cmath>

#include "Calendar.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr double clearlyMore = 0.003;                    // by which northbound investors raise their part of a share
enum Subject : uint64_t { holding = 0xd1, plans = 0xd6, seatNames = 0xd8, seatSuccess = 0xd9 };
enum Flag { northboundFlag = 32, seatsFlag = 64, mainForceFlag = 128, executivesFlag = 256 };
enum FlowPlace : size_t { superLargeIn, superLargeOut, largeIn, largeOut };              // in Flows

uint64_t bitsOf (int number) { return static_cast<uint64_t> (number); }

constexpr std::array posts { "董事长", "总经理", "董事", "监事", "财务总监", "董事会秘书" };

// What a company's executives trade within ten days: each of some executives does the same on each day from `firstDay` to `lastDay`.
struct ExecutivePlan
{
    static constexpr int length = 10;     // days
    uint64_t bits = 0;
    size_t   executives = 0;              // how many of them trade; 0 is usual
    size_t   firstPost = 0;               // of the first one: the others have the posts behind it
    int      firstDay = 0, lastDay = 0;
    bool     areBuying = false;
};

// Draws the plan for the ten days that a day belongs to.
ExecutivePlan planOf (const DailyModel& model, const Share& share, int day)
{
    const int number = day / ExecutivePlan::length;
    const auto bits = randomBits (model.seedOf (share), plans, bitsOf (number));
    ExecutivePlan plan { .bits = bits, .firstPost = (bits >> 24) % posts.size() };
    plan.firstDay = plan.lastDay = number * ExecutivePlan::length + static_cast<int> (bits >> 16 & 0xff) % 6;

    const auto draw = bits % 200;                        // 0 to 2: they buy; 3 to 11: one of them sells; from 12 on: nobody trades
    plan.areBuying = draw < 3;
    if (draw < 12)
        plan.executives = 1;
    if (draw == 0)                                       // one buys on several days
        plan.lastDay += 1 + static_cast<int> (bits >> 32 & 0xff) % 3;
    if (draw == 1)                                       // several buy on the same day
        plan.executives = 2 + (bits >> 32) % 3;
    return plan;
}

// The name of the executive who has a post in a company. No two executives have the same name.
std::string executiveName (const Share& share, size_t post)
{
    constexpr std::array families { "王", "李", "张", "刘", "陈", "杨", "赵", "黄", "周", "吴", "徐", "孙", "胡", "朱", "高", "林", "何", "郭", "马", "罗",
                                    "梁", "宋", "郑", "谢", "韩", "唐", "冯", "于", "董", "萧", "程", "曹", "袁", "邓", "许", "傅", "沈", "曾", "彭", "吕",
                                    "苏", "卢", "蒋", "蔡", "贾", "丁", "魏", "薛", "叶", "阎", "余", "潘", "杜", "戴", "夏", "钟", "汪", "田", "任", "姜" };
    constexpr std::array first { "建", "文", "晓", "志", "思", "静", "明", "雨", "海", "国", "永", "丽", "俊",
                                 "春", "庆", "嘉", "立", "宏", "世", "玉", "家", "子", "秀", "光", "兴", "德" };
    constexpr std::array second { "国", "博", "岚", "强", "远", "宜", "哲", "桐", "平", "军", "华", "梅", "峰",
                                  "林", "芳", "琪", "伟", "涛", "杰", "珍", "辉", "轩", "英", "荣", "成", "敏" };
    constexpr size_t nameCount = families.size() * first.size() * second.size();
    const auto executive = static_cast<size_t> (share.number) * posts.size() + post;
    const auto name = executive * 7919 % nameCount;      // 7919 has no factor in common with `nameCount`, so each executive has another name
    const auto givenName = name / families.size();
    return std::string (families[name % families.size()]) + first[givenName % first.size()] + second[givenName / first.size()];
}

// One well-known share is the example in which users can see what buyers do: all kinds of them buy it on the day before the exchange was started.
bool isExampleOfPurchases (const Share& share, int day, int startDay) { return share.scenario == Scenario::limitBroken && day == startDay - 1; }
} // namespace

Buyers::Buyers (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b)
    : directory (d), model (m), shares (s), blocks (b), indexChanges (allTradingDays().size())
{
    for (auto& day : indexChanges)
        for (auto& change : day)
            change = std::nan ("");
}

// Looks through all A shares at once; what is found keeps their order.
template <typename Found, typename Search> std::vector<Found> Buyers::search (const Search& searchShare) const
{
    const auto& all = directory.shares();
    std::array<std::vector<Found>, numParallelParts> parts;
    parallelForParts (all.size(), [&] (size_t part, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            if (! all[i].isBShare())
                searchShare (all[i], parts[part]);
    });
    std::vector<Found> found;
    for (auto& part : parts)
        std::ranges::move (part, std::back_inserter (found));
    return found;
}

// Looks through the A share with this code. Nothing is found if there is none.
template <typename Found, typename Search> std::vector<Found> Buyers::searchOne (const std::string& code, const Search& searchShare) const
{
    std::vector<Found> found;
    const auto* share = directory.findShare (code);
    if (share != nullptr && ! share->isBShare())
        searchShare (*share, found);
    return found;
}

// The part of a share that northbound investors hold, 1% to 8%. Some of it always stays, and the rest changes by what can be bought in a day.
double Buyers::northboundPart (const Share& share, int day) const
{
    constexpr double least = 0.01, range = 0.07;
    const auto key = model.seedOf (share);
    const double changingRange = std::min (range, 1.5 * DailyModel::usualTurnover (share));
    const double steadyPart = least + (range - changingRange) * randomFraction (key, holding);
    return steadyPart + changingRange * slowlyChangingFraction (key, holding, model.latestTradingDay (share, day));
}

std::vector<std::string> Buyers::northboundChoice (int64_t time) const
{
    std::vector<std::string> chosen;
    const int last = tradingDayNumber (time) - 1;        // holdings are published the next morning
    if (last < 5)
        return chosen;
    for (const auto& share : directory.shares())
        if (share.isInStockConnect && northboundPart (share, last) - northboundPart (share, last - 5) > clearlyMore)
            chosen.push_back (share.info->code);
    return chosen;
}

// What the main force, whose orders are large, bought of a share on a day, up to `time`.
Buyers::Money Buyers::mainForceOf (const Share& share, const DayBar& bar, int64_t time) const
{
    auto flows = model.flowsOf (share, bar);
    auto amount = bar.amount;
    const auto progress = progressAt (midnightOf (bar.day), time);
    if (progress < wholeDay)                             // it is today, and trade goes on
    {
        const auto snapshot = shares.snapshot (share, bar.day, progress, ShareDays::flows);
        flows = snapshot.flows;
        amount = snapshot.amount;
    }
    const double yuanPerUnit = bar.scale.yuan (1);
    return { .net = yuanPerUnit * static_cast<double> (mainForceNetOf (flows)),
             .bought = yuanPerUnit * static_cast<double> (flows[superLargeIn] + flows[largeIn]),
             .amount = yuanPerUnit * static_cast<double> (amount) };
}

// Learns how the indices moved that shares are measured against. Many days at once cost little more than a single one.
void Buyers::learnIndices (int first, int last) const
{
    const auto isKnown = [this] (int day) { return ! std::isnan (indexChanges[static_cast<size_t> (day)].back()); };
    std::lock_guard lock (indexMutex);
    while (first <= last && isKnown (first))
        ++first;
    while (first <= last && isKnown (last))
        --last;
    if (first > last)
        return;

    constexpr std::array indices { "SZ399106", "SH000001" };             // Shenzhen, Shanghai
    for (size_t market = 0; market < indices.size(); ++market)
    {
        auto day = static_cast<size_t> (first);
        for (const double change : blocks.changes (directory.findBlock (indices[market]), first, last))
        {
            indexChanges[day][market] = change;
            ++day;
        }
    }
}

// How far the index that a share is measured against moved on a day. It is computed when a day is first asked for.
double Buyers::indexChange (const Share& share, int day) const
{
    const auto& change = indexChanges[static_cast<size_t> (day)][share.isInShanghai ? 1 : 0];
    const bool isKnown = ! std::isnan (change);
    if (! isKnown)
        learnIndices (day, day);                         // sets `change`
    return change;
}

// The part of a company's circulating shares that was traded on a day. If it must be below 20%, it matters to nobody, and may be given as 0.
double Buyers::turnoverIfLarge (const Share& share, const DayBar& bar) const
{
    const double traded = static_cast<double> (bar.scale.shares (bar.lots));
    // Before 2024 there were fewer shares, but never less than a fifth of those of 2024. 4% is a fifth of 20%.
    const bool mustBeSmall = traded < 0.04 * share.circulatingShares;
    return mustBeSmall ? 0 : traded / model.circulatingShares (share, bar.day);
}

// How much more than its index a share rose on a day; below 0: less. If it must be less than 7% either way, it matters to nobody, and is given as 0.
double Buyers::deviationIfLarge (const Share& share, const DayBar& bar) const
{
    constexpr double large = 0.07, farthestIndex = 0.05; // no index ever moves more than 5% in a day
    const bool mustBeSmall = std::abs (bar.change()) < large - farthestIndex;
    return mustBeSmall ? 0 : bar.change() - indexChange (share, bar.day);
}

// Why the exchange publishes which trading seats bought and sold most of a share on a day; null: it doesn't.
const char* Buyers::reasonOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded || bar.previousClose <= 0)
        return nullptr;
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    const double turnover = turnoverIfLarge (share, bar);
    if (share.limitPercent == 20)                        // such shares may move twice as far as others
    {
        if (bar.change() >= 0.15)  return "日涨幅达15%";
        if (bar.change() <= -0.15) return "日跌幅达15%";
        if (range >= 0.3)          return "日振幅值达30%";
        if (turnover >= 0.3)       return "日换手率达30%";
        return nullptr;
    }

    const double deviation = deviationIfLarge (share, bar);
    if (deviation >= 0.07)  return "日涨幅偏离值达7%";
    if (deviation <= -0.07) return "日跌幅偏离值达7%";
    if (range >= 0.15)      return "日振幅值达15%";
    if (turnover >= 0.2)    return "日换手率达20%";
    return isExampleOfPurchases (share, bar.day, model.programStartDay) ? "重点监控证券" : nullptr;              // "watched closely"
}

// The latest day whose trading seats are published, which happens after its close; 0: none.
int64_t Buyers::newestDayWithSeats (int64_t time) const
{
    const int day = tradingDayNumber (time);
    if (day < 1)
        return 0;
    const bool isClosed = time - midnightOf (day) >= clock_times::close;
    return midnightOf (isClosed ? day : day - 1);
}

// Draws the name of a trading seat: a broker's branch in a town, or the name that all institutions trade under.
static std::string seatName (uint64_t bits, bool buys)
{
    constexpr std::array names { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券", institutionSeat, institutionSeat };
    constexpr std::array towns { "上海", "深圳", "杭州", "宁波", "成都", "厦门", "苏州", "长沙" };
    // Institutions sell more often than they buy, as most of these shares have risen: buyers never get the last name.
    const std::string name = names[bits % (buys ? names.size() - 1 : names.size())];
    return name == institutionSeat ? name : name + towns[(bits >> 8) % towns.size()] + "营业部";
}

// The five trading seats that bought most of a share on a day, or sold most, the largest first. Together they traded less than `amount`.
static std::vector<ShareWithSeats::Seat> largestSeats (uint64_t seedOfShare, int day, bool buys, double amount)
{
    std::vector<ShareWithSeats::Seat> seats;
    for (uint64_t draw = 0; seats.size() < 5; ++draw)
    {
        const auto bits = randomBits (seedOfShare, seatNames, bitsOf (day) * 64 + draw * 2 + buys);
        const auto name = seatName (bits, buys);
        const bool isThere = std::ranges::find (seats, name, &ShareWithSeats::Seat::name) != seats.end();
        if (isThere && name != institutionSeat)          // several institutions may trade under the same name
            continue;
        const double money = std::floor (amount * (0.2 + 0.25 * randomFraction (randomBits (bits))));
        amount -= money;
        seats.push_back ({ name, money });
    }
    std::ranges::stable_sort (seats, std::greater(), &ShareWithSeats::Seat::money);
    return seats;
}

// The five trading seats that bought most of a share on a day, and the five that sold most. Most of the largest orders came from them.
std::vector<ShareWithSeats::Seat> Buyers::seatsOf (const Share& share, const DayBar& bar, const Flows& flows) const
{
    constexpr bool buyers = true, sellers = false;
    constexpr double partOfLargestOrders = 0.9;
    const auto seed = model.seedOf (share);
    auto seats = largestSeats (seed, bar.day, buyers, partOfLargestOrders * bar.scale.yuan (flows[superLargeIn]));
    for (const auto& [name, money] : largestSeats (seed, bar.day, sellers, partOfLargestOrders * bar.scale.yuan (flows[superLargeOut])))
        seats.push_back ({ name, -money });
    return seats;
}

// Adds the days from `first` to `last` for which the exchange publishes the trading seats of a share.
void Buyers::addDaysWithSeats (const Share& share, int first, int last, std::vector<ShareWithSeats>& found) const
{
    for (const auto& bar : model.days (share, first, last))
    {
        const auto* reason = reasonOf (share, bar);
        if (reason == nullptr)
            continue;
        const auto flows = model.flowsOf (share, bar);
        const double traded = static_cast<double> (bar.scale.shares (bar.lots));
        found.push_back ({ .code = share.info->code, .day = midnightOf (bar.day), .reason = reason,
                           .price = bar.scale.price (bar.close), .change = 100 * bar.change(),
                           .turnover = 100 * traded / model.circulatingShares (share, bar.day), .amount = bar.scale.yuan (bar.amount),
                           .mainForceNet = bar.scale.yuan (mainForceNetOf (flows)), .seats = seatsOf (share, bar, flows) });
    }
}

std::vector<ShareWithSeats> Buyers::sharesWithSeats (int64_t day) const
{
    const int number = tradingDayNumber (day);
    auto list = search<ShareWithSeats> ([&] (const Share& share, std::vector<ShareWithSeats>& found)
    {
        addDaysWithSeats (share, number, number, found);
    });
    std::stable_sort (list.begin(), list.end(), [] (const auto& a, const auto& b) { return a.amount > b.amount; });
    return list;
}

std::vector<ShareWithSeats> Buyers::sharesWithSeats (const std::string& code, int64_t firstDay, int64_t lastDay) const
{
    const int first = std::max (0, tradingDayNumber (firstDay)), last = tradingDayNumber (lastDay);
    return searchOne<ShareWithSeats> (code, [&] (const Share& share, std::vector<ShareWithSeats>& found)
    {
        learnIndices (first, last);                      // all at once costs far less than one by one
        addDaysWithSeats (share, first, last, found);
    });
}

// Whether a day belongs to a movement may depend on days before it, as each day counts once. Twelve are enough to tell.
constexpr int daysBeforeSwings = 12;

// Adds the movements away from the index that a company had to announce: two or three days in a row whose deviations have an unusual sum.
void Buyers::addSwings (const Share& share, int first, int last, std::vector<Swing>& found) const
{
    double unusual = 20;                                 // percent; it depends on how far a share may move in a day
    if (share.limitPercent == 5)
        unusual = 12;
    if (share.limitPercent == 20)
        unusual = 30;
    std::vector<double> deviations;                      // in percent, of the days since the last movement
    for (const auto& bar : model.days (share, std::max (0, first - daysBeforeSwings), last, DailyModel::Content::closesOnly))
    {
        if (! bar.traded)
            continue;
        deviations.push_back (100 * (bar.change() - indexChange (share, bar.day)));
        const auto count = deviations.size();
        const double twoDays = count < 2 ? 0 : deviations[count - 1] + deviations[count - 2];
        const double threeDays = count < 3 ? 0 : twoDays + deviations[count - 3];
        const bool areTwoUnusual = std::abs (twoDays) >= unusual;
        if (! areTwoUnusual && std::abs (threeDays) < unusual)
            continue;
        deviations.clear();                              // each day counts once
        if (bar.day >= first)
            found.push_back ({ share.info->code, midnightOf (bar.day), areTwoUnusual ? 2 : 3, areTwoUnusual ? twoDays : threeDays });
    }
}

std::vector<Swing> Buyers::swings (int64_t firstDay, int64_t lastDay, const std::string& code) const
{
    const int first = firstTradingDayFrom (firstDay), last = tradingDayNumber (lastDay);
    learnIndices (std::max (0, first - daysBeforeSwings), last);
    const auto searchShare = [&] (const Share& share, std::vector<Swing>& found) { addSwings (share, first, last, found); };
    return code.empty() ? search<Swing> (searchShare) : searchOne<Swing> (code, searchShare);
}

double Buyers::indexChangeOf (const std::string& code, int64_t day) const
{
    return indexChange (*directory.findShare (code), tradingDayNumber (day));
}

// The last day that has seen a trade.
static int newestTradedDay (int64_t time)
{
    const int day = tradingDayNumber (time);
    const bool hasTradeBegun = day >= 0 && progressAt (midnightOf (day), time).minute > 0;
    return std::max (0, hasTradeBegun ? day : day - 1);
}

// What the executives of a company traded of its share on a day, as their plan says.
std::vector<ExecutiveTrade> Buyers::tradesOf (const Share& share, const DayBar& bar) const
{
    std::vector<ExecutiveTrade> trades;
    if (! bar.traded || bar.lots == 0)
        return trades;
    auto plan = planOf (model, share, bar.day);
    const int startDay = model.programStartDay;
    // One share serves as an example: its chairman buys on the day before the exchange was started, and on that day.
    const bool isExample = isExampleOfPurchases (share, bar.day, startDay) || isExampleOfPurchases (share, bar.day - 1, startDay);
    if (isExample)
        plan = { .bits = plan.bits, .executives = 1, .firstPost = 0, .firstDay = bar.day, .lastDay = bar.day, .areBuying = true };
    if (bar.day < plan.firstDay || bar.day > plan.lastDay)
        return trades;

    for (size_t i = 0; i < plan.executives; ++i)
    {
        const auto post = (plan.firstPost + i) % posts.size();
        const auto bits = randomBits (plan.bits, bitsOf (bar.day), post);
        const double traded = 100.0 * static_cast<double> (50 + bits % 5000);            // in lots of 100 shares
        const double price = bar.scale.price (bar.open);                                 // the open, as it stays the same all day
        trades.push_back ({ share.info->code, midnightOf (bar.day), executiveName (share, post), posts[post],
                            plan.areBuying ? traded : -traded, price });
    }
    return trades;
}

// Adds what a company's executives traded from one day to another.
void Buyers::addTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& found) const
{
    int day = first;
    while (day <= last)
    {
        const int nextPlan = (day / ExecutivePlan::length + 1) * ExecutivePlan::length;
        const bool isExample = share.scenario == Scenario::limitBroken;  // its chairman also trades without a plan
        const bool mayTrade = isExample || planOf (model, share, day).executives > 0;
        if (mayTrade)                                    // else the days of the share, which take time to find, aren't needed
            for (const auto& bar : model.days (share, day, std::min (last, nextPlan - 1)))
                std::ranges::move (tradesOf (share, bar), std::back_inserter (found));
        day = nextPlan;
    }
}

std::vector<ExecutiveTrade> Buyers::executiveTrades (int64_t first, int64_t time) const
{
    const int from = firstTradingDayFrom (first), to = newestTradedDay (time);
    auto list = search<ExecutiveTrade> ([&] (const Share& share, std::vector<ExecutiveTrade>& found) { addTrades (share, from, to, found); });
    std::stable_sort (list.begin(), list.end(), [] (const auto& a, const auto& b) { return a.day > b.day; });
    return list;
}

std::vector<ExecutiveTrade> Buyers::executiveTradesOf (const std::string& code, int64_t first, int64_t time) const
{
    auto list = searchOne<ExecutiveTrade> (code, [&] (const Share& share, std::vector<ExecutiveTrade>& found)
    {
        addTrades (share, firstTradingDayFrom (first), newestTradedDay (time), found);
    });
    std::ranges::reverse (list);
    return list;
}

std::optional<Purchase> Buyers::purchaseOf (Buyer kind, const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return {};
    switch (kind)
    {
        case Buyer::mainForce:  return purchaseOfMainForce (share, bar, time);
        case Buyer::seats:      return purchaseOfSeats (share, bar, time);
        case Buyer::executives: return purchaseOfExecutives (share, bar, time);
    }
    return {};
}

// What the main force bought of a share on a day. Nothing, unless it bought much more than it sold.
std::optional<Purchase> Buyers::purchaseOfMainForce (const Share& share, const DayBar& bar, int64_t time) const
{
    constexpr double much = 0.13, fast = 0.17, leading = 0.29;           // parts of all trade
    const auto money = mainForceOf (share, bar, time);
    if (money.net <= much * money.amount)
        return {};
    return Purchase { .day = midnightOf (bar.day), .money = money.net,
                      .meetsFirst = money.net > fast * money.amount, .meetsSecond = money.bought > leading * money.amount };
}

// What the published trading seats bought of a share on a day. Some seats are known for success in the short term, others in the medium term.
std::optional<Purchase> Buyers::purchaseOfSeats (const Share& share, const DayBar& bar, int64_t time) const
{
    const bool arePublished = reasonOf (share, bar) != nullptr && midnightOf (bar.day) <= newestDayWithSeats (time);
    if (! arePublished)
        return {};
    const bool isExample = isExampleOfPurchases (share, bar.day, model.programStartDay);         // one share always has both kinds
    Purchase purchase { .day = midnightOf (bar.day), .meetsFirst = isExample, .meetsSecond = isExample };
    for (const auto& seat : seatsOf (share, bar, model.flowsOf (share, bar)))
    {
        if (seat.money <= 0)                             // it has sold
            continue;
        purchase.money += seat.money;
        constexpr int daysOfSuccess = 60;                // then others are successful
        const auto bits = randomBits (hashText (seat.name), seatSuccess, bitsOf (bar.day / daysOfSuccess));
        const bool isSuccessfulSoon = bits % 8 == 0;
        const bool isSuccessfulLater = (bits >> 8) % 8 == 0;
        purchase.meetsFirst |= isSuccessfulSoon;
        purchase.meetsSecond |= isSuccessfulLater;
    }
    return purchase;
}

// What the executives of a company bought of its share on a day. It counts for more if one bought on days in a row, or if several bought.
std::optional<Purchase> Buyers::purchaseOfExecutives (const Share& share, const DayBar& bar, int64_t time) const
{
    if (bar.day > newestTradedDay (time))
        return {};
    auto trades = tradesOf (share, bar);
    const auto hasSold = [] (const ExecutiveTrade& trade) { return trade.shares < 0; };
    std::erase_if (trades, hasSold);
    if (trades.empty())
        return {};
    Purchase purchase { .day = midnightOf (bar.day), .meetsSecond = trades.size() > 1 };
    for (const auto& trade : trades)
        purchase.money += trade.shares * trade.price;
    const auto& buyer = trades.front().name;             // only one who buys alone does so on days in a row
    for (const auto& dayBefore : model.days (share, bar.day - 1, bar.day - 1))
        for (const auto& trade : tradesOf (share, dayBefore))
            purchase.meetsFirst |= trade.name == buyer && ! hasSold (trade);
    return purchase;
}

constexpr int daysOfBestChoice = 5;

// Whether the main force bought clearly more of a share than it sold, in the five days that end with the last of these bars.
bool Buyers::hasMainForceBought (const Share& share, std::span<const DayBar> bars, int64_t time) const
{
    double net = 0, amount = 0;
    const int firstDay = bars.back().day - daysOfBestChoice + 1;
    for (const auto& bar : bars)
    {
        if (bar.day < firstDay || ! bar.traded)
            continue;
        const auto money = mainForceOf (share, bar, time);
        net += money.net;
        amount += money.amount;
    }
    return net > 0.05 * amount;                          // clearly: 5% of all trade
}

// Every purchase by one kind of buyer from one day to another, by share and day.
std::vector<Purchase> Buyers::purchases (Buyer kind, int64_t firstDay, int64_t lastDay, int64_t time) const
{
    const int first = std::max (2, firstTradingDayFrom (firstDay));      // no index has a change before day 2
    const int last = tradingDayNumber (lastDay);
    if (kind == Buyer::seats)
        learnIndices (first, last);                      // all at once costs far less than one by one
    return search<Purchase> ([&] (const Share& share, std::vector<Purchase>& found)
    {
        const auto bars = model.days (share, std::max (0, first - daysOfBestChoice + 1), last);
        for (size_t i = 0; i < bars.size(); ++i)
        {
            if (bars[i].day < first)                     // it is only there for the best choice
                continue;
            auto purchase = purchaseOf (kind, share, bars[i], time);
            if (! purchase)
                continue;
            purchase->code = share.info->code;
            const auto barsUntilThen = std::span (bars).first (i + 1);
            purchase->isBestChoice = purchase->meetsAny() && hasMainForceBought (share, barsUntilThen, time);
            found.push_back (std::move (*purchase));
        }
    });
}

// The shares that one kind of buyer bought lately, each with the sum of its purchases. Of the main force, only the newest day counts.
std::vector<Purchase> Buyers::pool (Buyer kind, int64_t time) const
{
    constexpr int poolDays = 20;
    const auto newestDay = kind == Buyer::seats ? newestDayWithSeats (time) : midnightOf (newestTradedDay (time));
    const auto firstDay = kind == Buyer::mainForce ? newestDay : midnightOf (std::max (0, tradingDayNumber (newestDay) - poolDays + 1));
    std::vector<Purchase> pool;
    for (auto& purchase : purchases (kind, firstDay, newestDay, time))           // by share, and then by day
    {
        const bool isNewest = purchase.day == newestDay;
        if (isNewest)
            purchase.newest = purchase.money;
        else if (kind == Buyer::seats)
        {
            // An older purchase only counts if one of the seats is successful in the medium term.
            if (! purchase.meetsSecond)
                continue;
            purchase.meetsFirst = false;
        }
        const bool isFirstOfShare = pool.empty() || pool.back().code != purchase.code;
        if (isFirstOfShare)
            pool.push_back (std::move (purchase));
        else
            pool.back() += purchase;
    }
    return pool;
}

// Who has bought a share on a day: a sum of flags.
int Buyers::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    int flags = 0;
    if (purchaseOf (Buyer::seats, share, bar, time))
        flags |= seatsFlag;
    if (purchaseOf (Buyer::mainForce, share, bar, time))
        flags |= mainForceFlag;
    if (purchaseOf (Buyer::executives, share, bar, time))
        flags |= executivesFlag;
    const bool isHoldingPublished = share.isInStockConnect && bar.traded && bar.day > 0 && bar.day < tradingDayNumber (time);
    if (isHoldingPublished && northboundPart (share, bar.day) - northboundPart (share, bar.day - 1) > clearlyMore)
        flags |= northboundFlag;
    return flags;
}
} // namespace market
