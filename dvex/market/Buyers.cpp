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
constexpr int poolDays = 20;
constexpr double mainForceBuys = 0.13, mainForceFast = 0.17, mainForceLeads = 0.29, bestChoice = 0.05;   // parts of all trade
constexpr double clearlyMore = 0.003;                    // by which northbound investors raise their part of a share
enum Subject : uint64_t { holding = 0xd1, plans = 0xd6, seatNames = 0xd8, seatSuccess = 0xd9 };
enum Flag { northboundFlag = 32, seatsFlag = 64, mainForceFlag = 128, executivesFlag = 256 };
enum FlowPlace : size_t { superLargeIn, superLargeOut, largeIn, largeOut };              // in Flows

uint64_t bitsOf (int number) { return static_cast<uint64_t> (number); }

constexpr std::array posts { "董事长", "总经理", "董事", "监事", "财务总监", "董事会秘书" };

// What a company's executives do within a stretch of ten days. Most do nothing.
struct ExecutivePlan
{
    static constexpr int stretch = 10;
    enum Action { oneBuysForDays, severalBuy, oneBuysOnce, oneSells, nothing } action;
    uint64_t bits;
    size_t   post, buyers;                // post: of the executive who trades, or the first of several
    int      firstDay, daysOfBuying;      // firstDay: within the stretch
};

// What the executives of a company trade within the ten days that a day belongs to, drawn at random.
ExecutivePlan planOf (const DailyModel& model, const Share& share, int day)
{
    using Plan = ExecutivePlan;
    const auto bits = randomBits (model.seedOf (share), plans, bitsOf (day / Plan::stretch)), turn = bits % 200;
    return { .action = turn == 0 ? Plan::oneBuysForDays : turn == 1 ? Plan::severalBuy : turn == 2 ? Plan::oneBuysOnce
                     : turn < 12 ? Plan::oneSells : Plan::nothing,
             .bits = bits,
             .post = (bits >> 24) % posts.size(),
             .buyers = 2 + (bits >> 32) % 3,
             .firstDay = static_cast<int> (bits >> 16 & 0xff) % 6,
             .daysOfBuying = 2 + static_cast<int> (bits >> 32 & 0xff) % 3 };
}

// No two executives have the same name.

std::string executiveName (const Share& share, size_t post)
{
    constexpr std::array families { "王", "李", "张", "刘", "陈", "杨", "赵", "黄", "周", "吴", "徐", "孙", "胡", "朱", "高",
                                    "林", "何", "郭", "马", "罗", "梁", "宋", "郑", "谢", "韩", "唐", "冯", "于", "董", "萧",
                                    "程", "曹", "袁", "邓", "许", "傅", "沈", "曾", "彭", "吕", "苏", "卢", "蒋", "蔡", "贾",
                                    "丁", "魏", "薛", "叶", "阎", "余", "潘", "杜", "戴", "夏", "钟", "汪", "田", "任", "姜" };
    constexpr std::array first { "建", "文", "晓", "志", "思", "静", "明", "雨", "海", "国", "永", "丽", "俊",
                                 "春", "庆", "嘉", "立", "宏", "世", "玉", "家", "子", "秀", "光", "兴", "德" };
    constexpr std::array second { "国", "博", "岚", "强", "远", "宜", "哲", "桐", "平", "军", "华", "梅", "峰",
                                  "林", "芳", "琪", "伟", "涛", "杰", "珍", "辉", "轩", "英", "荣", "成", "敏" };
    constexpr size_t count = families.size() * first.size() * second.size();
    const auto place = (static_cast<size_t> (share.number) * posts.size() + post) * 7919 % count;   // 7919 has no factor in common with `count`
    return std::string (families[place % families.size()]) + first[place / families.size() % first.size()]
         + second[place / families.size() / first.size()];
}

// One well-known share serves as an example: everybody buys it on the day on which the exchange was started, and on the day before.
bool isExampleOfPurchases (const Share& share, int day, int startDay)
{
    return share.scenario == Scenario::limitBroken && (day == startDay || day == startDay - 1);
}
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
        found.insert (found.end(), std::make_move_iterator (part.begin()), std::make_move_iterator (part.end()));
    return found;
}

//======================================================================================================================
// Northbound investors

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
    const int last = tradingDayNumber (time) - 1;        // holdings are published the next morning
    std::vector<std::string> chosen;
    for (const auto& share : directory.shares())
        if (share.isInStockConnect && last >= 5 && northboundPart (share, last) - northboundPart (share, last - 5) > clearlyMore)
            chosen.push_back (share.info->code);
    return chosen;
}

// What the main force, whose orders are large, bought of a share on a day, up to `time`.
Buyers::Money Buyers::mainForceOf (const Share& share, const DayBar& bar, int64_t time) const
{
    auto flows = model.flowsOf (share, bar);
    double amount = static_cast<double> (bar.amount);
    if (const auto progress = progressAt (midnightOf (bar.day), time); progress < wholeDay)
    {
        const auto snapshot = shares.snapshot (share, bar.day, progress, ShareDays::flows);
        flows = snapshot.flows;
        amount = static_cast<double> (snapshot.amount);
    }
    return { bar.scale.yuan (1) * static_cast<double> (mainForceNetOf (flows)),
             bar.scale.yuan (1) * static_cast<double> (flows[superLargeIn] + flows[largeIn]),
             bar.scale.yuan (1) * amount };
}

//======================================================================================================================
// Seats

// The indices that shares are measured against. Many days at once cost little more than a single one.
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
    size_t market = 0;
    for (const auto* index : { "SZ399106", "SH000001" })
    {
        auto day = static_cast<size_t> (first);
        for (const double change : blocks.changes (directory.findBlock (index), first, last))
            indexChanges[day++][market] = change;
        ++market;
    }
}

// How far the index that a share is measured against moved on a day. It is computed when a day is first asked for.
double Buyers::indexChange (const Share& share, int day) const
{
    const auto& changes = indexChanges[static_cast<size_t> (day)];
    const bool isKnown = ! std::isnan (changes[share.isInShanghai]);
    if (! isKnown)
        learnIndices (day, day);                         // fills `changes`
    return changes[share.isInShanghai];
}

// The part of its circulating shares that was traded on a day; 0 where it must be below 20%, which doesn't matter to anybody. Before 2024 there were
// fewer shares, but never less than a fifth. So less than 4% of those of 2024 were always below 20%, and the true number needn't be looked up.
double Buyers::turnoverIfLarge (const Share& share, const DayBar& bar) const
{
    const double traded = static_cast<double> (bar.scale.shares (bar.lots));
    return traded < 0.04 * share.circulatingShares ? 0 : traded / model.circulatingShares (share, bar.day);
}

// Why the exchange publishes which trading seats bought and sold most of a share on a day; null: it doesn't.
const char* Buyers::reasonOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded || bar.previousClose <= 0)
        return nullptr;
    const double change = bar.change(), range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    const double turnover = turnoverIfLarge (share, bar);
    if (share.limitPercent == 20)                        // these may move twice as far as others
    {
        if (change >= 0.15)  return "日涨幅达15%";
        if (change <= -0.15) return "日跌幅达15%";
        if (range >= 0.3)    return "日振幅值达30%";
        if (turnover >= 0.3) return "日换手率达30%";
        return nullptr;
    }
    // Other shares are measured against their index. It never moves more than 5% in a day, so for small changes it needn't be looked up.
    constexpr double largestDeviation = 0.07, farthestIndex = 0.05;
    const bool mayDeviate = std::abs (change) >= largestDeviation - farthestIndex;
    const double deviation = mayDeviate ? change - indexChange (share, bar.day) : 0;
    if (deviation >= largestDeviation)  return "日涨幅偏离值达7%";
    if (deviation <= -largestDeviation) return "日跌幅偏离值达7%";
    if (range >= 0.15)                  return "日振幅值达15%";
    if (turnover >= 0.2)                return "日换手率达20%";
    const bool isExample = isExampleOfPurchases (share, bar.day, model.programStartDay) && bar.day < model.programStartDay;
    return isExample ? "重点监控证券" : nullptr;
}

int64_t Buyers::newestDayWithSeats (int64_t time) const
{
    const int day = tradingDayNumber (time);
    return day < 1 ? 0 : midnightOf (time - midnightOf (day) >= clock_times::close ? day : day - 1);
}

// The five trading seats that bought most of a share on a day, and the five that sold most. Most of the largest orders came from them.
std::vector<ShareWithSeats::Seat> Buyers::seatsOf (const Share& share, const DayBar& bar, const Flows& flows) const
{
    // Sellers may draw the last one, too, so that institutions sell more often than they buy: most of these shares have risen.
    constexpr std::array houses { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券", institutionSeat, institutionSeat };
    constexpr std::array towns { "上海", "深圳", "杭州", "宁波", "成都", "厦门", "苏州", "长沙" };
    constexpr size_t eachSide = 5;
    std::vector<ShareWithSeats::Seat> seats;
    for (const bool buys : { true, false })
    {
        std::vector<ShareWithSeats::Seat> side;
        double left = 0.9 * bar.scale.yuan (flows[buys ? superLargeIn : superLargeOut]);
        for (uint64_t draw = 0; side.size() < eachSide; ++draw)
        {
            const auto bits = randomBits (model.seedOf (share), seatNames, bitsOf (bar.day) * 64 + draw * 2 + buys);
            std::string name = houses[bits % (houses.size() - (buys ? 1 : 0))];
            if (name != institutionSeat)
                name += towns[(bits >> 8) % towns.size()] + std::string ("营业部");
            const bool isThere = std::ranges::find (side, name, &ShareWithSeats::Seat::name) != side.end();
            if (isThere && name != institutionSeat)      // several institutions may trade under the same name
                continue;
            const double money = std::floor (left * (0.2 + 0.25 * randomFraction (randomBits (bits))));
            left -= money;
            side.push_back ({ name, money });
        }
        std::ranges::stable_sort (side, std::greater(), &ShareWithSeats::Seat::money);
        for (const auto& [name, money] : side)
            seats.push_back ({ name, buys ? money : -money });
    }
    return seats;
}

void Buyers::addIfSeatsArePublished (const Share& share, const DayBar& bar, std::vector<ShareWithSeats>& found) const
{
    const auto* reason = reasonOf (share, bar);
    if (reason == nullptr)
        return;
    const auto flows = model.flowsOf (share, bar);
    found.push_back ({ share.info->code, midnightOf (bar.day), reason, bar.scale.price (bar.close), 100 * bar.change(),
                       100 * static_cast<double> (bar.scale.shares (bar.lots)) / model.circulatingShares (share, bar.day),
                       bar.scale.yuan (bar.amount),
                       bar.scale.yuan (mainForceNetOf (flows)), seatsOf (share, bar, flows) });
}

std::vector<ShareWithSeats> Buyers::sharesWithSeats (int64_t day) const
{
    const int number = tradingDayNumber (day);
    auto list = search<ShareWithSeats> ([&] (const Share& share, std::vector<ShareWithSeats>& found)
    {
        for (const auto& bar : model.days (share, number, number))
            addIfSeatsArePublished (share, bar, found);
    });
    std::stable_sort (list.begin(), list.end(), [] (const auto& a, const auto& b) { return a.amount > b.amount; });
    return list;
}

std::vector<ShareWithSeats> Buyers::sharesWithSeats (const std::string& code, int64_t first, int64_t last) const
{
    std::vector<ShareWithSeats> list;
    if (const auto* share = directory.findShare (code); share != nullptr && ! share->isBShare())
    {
        learnIndices (std::max (0, tradingDayNumber (first)), tradingDayNumber (last));  // all at once costs far less than one by one
        for (const auto& bar : model.days (*share, std::max (0, tradingDayNumber (first)), tradingDayNumber (last)))
            addIfSeatsArePublished (*share, bar, list);
    }
    return list;
}

//======================================================================================================================
// Unusual movements

// Each day counts once, so whether it belongs to a movement may depend on days before it. Twelve are enough to tell.
constexpr int daysBeforeSwings = 12;

// Adds the movements away from the index that the company had to announce: two or three days with an unusual sum. Each day counts once.
void Buyers::addSwings (const Share& share, int first, int last, std::vector<Swing>& found) const
{
    constexpr size_t mostDays = 3;
    const double unusual = share.limitPercent == 5 ? 12 : share.limitPercent == 20 ? 30 : 20;            // percent
    std::vector<double> deviations;                      // of the days since the last movement
    for (const auto& bar : model.days (share, std::max (0, first - daysBeforeSwings), last, DailyModel::Content::closesOnly))
    {
        if (! bar.traded)
            continue;
        deviations.push_back (100 * (bar.change() - indexChange (share, bar.day)));
        double sum = deviations.back();
        for (size_t days = 2; days <= std::min (mostDays, deviations.size()); ++days)
        {
            sum += deviations[deviations.size() - days];
            if (std::abs (sum) < unusual)
                continue;
            if (bar.day >= first)
                found.push_back ({ share.info->code, midnightOf (bar.day), static_cast<int> (days), sum });
            deviations.clear();
            break;
        }
    }
}

std::vector<Swing> Buyers::swings (int64_t firstDay, int64_t lastDay, const std::string& code) const
{
    const int first = firstTradingDayFrom (firstDay), last = tradingDayNumber (lastDay);
    learnIndices (std::max (0, first - daysBeforeSwings), last);
    if (code.empty())
        return search<Swing> ([&] (const Share& share, std::vector<Swing>& found) { addSwings (share, first, last, found); });
    std::vector<Swing> found;
    if (const auto* share = directory.findShare (code); share != nullptr && ! share->isBShare())
        addSwings (*share, first, last, found);
    return found;
}

double Buyers::indexChangeOf (const std::string& code, int64_t day) const
{
    return indexChange (*directory.findShare (code), tradingDayNumber (day));
}

//======================================================================================================================
// Executives

// The last day that has seen a trade.
static int newestTradedDay (int64_t time)
{
    const int day = tradingDayNumber (time);
    return std::max (0, day >= 0 && progressAt (midnightOf (day), time).minute > 0 ? day : day - 1);
}

// What the executives of a company traded of its share on a day, as their plan for these ten days says.
std::vector<ExecutiveTrade> Buyers::tradesOf (const Share& share, const DayBar& bar) const
{
    std::vector<ExecutiveTrade> trades;
    if (! bar.traded || bar.lots == 0)
        return trades;
    const auto plan = planOf (model, share, bar.day);
    const int dayOfPlan = bar.day % ExecutivePlan::stretch - plan.firstDay;              // 0: the first one
    constexpr int buys = 1, sells = -1;
    const auto add = [&] (size_t post, int sign)
    {
        const auto bits = randomBits (plan.bits, bitsOf (bar.day), post);
        const double price = bar.scale.price (bar.open);     // the open, as it stays the same all day
        trades.push_back ({ share.info->code, midnightOf (bar.day), executiveName (share, post), posts[post],
                            sign * 100.0 * static_cast<double> (50 + bits % 5000), price });
    };
    if (isExampleOfPurchases (share, bar.day, model.programStartDay))
        add (0, buys);
    else if (plan.action == ExecutivePlan::oneBuysForDays && dayOfPlan >= 0 && dayOfPlan < plan.daysOfBuying)
        add (plan.post, buys);
    else if (plan.action == ExecutivePlan::severalBuy && dayOfPlan == 0)
        for (size_t i = 0; i < plan.buyers; ++i)
            add ((plan.post + i) % posts.size(), buys);
    else if (plan.action == ExecutivePlan::oneBuysOnce && dayOfPlan == 0)
        add (plan.post, buys);
    else if (plan.action == ExecutivePlan::oneSells && dayOfPlan == 0)
        add (plan.post, sells);
    return trades;
}

// Adds what a company's executives traded. The days of the share take time to find, so only those with a plan to trade are looked at.
void Buyers::addTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& found) const
{
    int day = first;
    while (day <= last)
    {
        const int nextStretch = (day / ExecutivePlan::stretch + 1) * ExecutivePlan::stretch;
        const bool isExample = share.scenario == Scenario::limitBroken;
        if (isExample || planOf (model, share, day).action != ExecutivePlan::nothing)
            for (const auto& bar : model.days (share, day, std::min (last, nextStretch - 1)))
                std::ranges::move (tradesOf (share, bar), std::back_inserter (found));
        day = nextStretch;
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
    std::vector<ExecutiveTrade> list;
    if (const auto* share = directory.findShare (code); share != nullptr && ! share->isBShare())
        addTrades (*share, firstTradingDayFrom (first), newestTradedDay (time), list);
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

// Nothing, unless the main force has bought much more of the share than it has sold.
std::optional<Purchase> Buyers::purchaseOfMainForce (const Share& share, const DayBar& bar, int64_t time) const
{
    const auto money = mainForceOf (share, bar, time);
    if (! (money.net > mainForceBuys * money.amount))
        return {};
    return Purchase { .day = midnightOf (bar.day), .money = money.net,
                      .meetsFirst = money.net > mainForceFast * money.amount, .meetsSecond = money.bought > mainForceLeads * money.amount };
}

// What the published trading seats bought. Some are known for success in the short term, others in the medium term, for some months each.
std::optional<Purchase> Buyers::purchaseOfSeats (const Share& share, const DayBar& bar, int64_t time) const
{
    const bool arePublished = reasonOf (share, bar) != nullptr && midnightOf (bar.day) <= newestDayWithSeats (time);
    if (! arePublished)
        return {};
    const bool isExample = isExampleOfPurchases (share, bar.day, model.programStartDay)          // with both kinds of seats
                           && bar.day < model.programStartDay;
    Purchase purchase { .day = midnightOf (bar.day) };
    for (const auto& seat : seatsOf (share, bar, model.flowsOf (share, bar)))
    {
        if (seat.money <= 0)                             // it has sold
            continue;
        constexpr int daysOfSuccess = 60;
        const auto bits = randomBits (hashText (seat.name), seatSuccess, bitsOf (bar.day / daysOfSuccess));
        const bool isSuccessfulSoon = bits % 8 == 0, isSuccessfulLater = (bits >> 8) % 8 == 0;
        purchase.money += seat.money;
        purchase.meetsFirst |= isSuccessfulSoon || isExample;
        purchase.meetsSecond |= isSuccessfulLater || isExample;
    }
    return purchase;
}

// What the executives of a company bought of its share. It is worth more if one of them also bought on the day before, or if several did so.
std::optional<Purchase> Buyers::purchaseOfExecutives (const Share& share, const DayBar& bar, int64_t time) const
{
    if (bar.day > newestTradedDay (time))
        return {};
    Purchase purchase { .day = midnightOf (bar.day) };
    std::vector<std::string> buyers;
    for (const auto& trade : tradesOf (share, bar))
        if (trade.shares > 0)
        {
            purchase.money += trade.shares * trade.price;
            buyers.push_back (trade.name);
        }
    if (buyers.empty())
        return {};
    for (const auto& dayBefore : model.days (share, bar.day - 1, bar.day - 1))
        for (const auto& trade : tradesOf (share, dayBefore))
            purchase.meetsFirst |= trade.shares > 0 && trade.name == buyers[0];
    purchase.meetsSecond = buyers.size() > 1;
    return purchase;
}

constexpr int daysOfMainForce = 5;

// Whether the main force bought clearly more of a share than it sold, in the five days that end with the last of these bars.
bool Buyers::hasMainForceBought (const Share& share, std::span<const DayBar> bars, int64_t time) const
{
    double net = 0, amount = 0;
    const auto first = std::ranges::lower_bound (bars, bars.back().day - daysOfMainForce + 1, {}, &DayBar::day);
    for (const auto& bar : std::span (first, bars.end()))
        if (bar.traded)
        {
            const auto money = mainForceOf (share, bar, time);
            net += money.net;
            amount += money.amount;
        }
    return net > bestChoice * amount;
}

std::vector<Purchase> Buyers::purchases (Buyer kind, int64_t first, int64_t last, int64_t time) const
{
    const int from = std::max (2, tradingDayNumber (first)), to = tradingDayNumber (last);
    if (kind == Buyer::seats)
        learnIndices (from, to);
    return search<Purchase> ([&] (const Share& share, std::vector<Purchase>& found)
    {
        const auto bars = model.days (share, std::max (0, from - daysOfMainForce + 1), to);
        for (size_t i = 0; i < bars.size(); ++i)
        {
            const auto& bar = bars[i];
            const bool isAskedFor = bar.day >= from && midnightOf (bar.day) >= first;
            auto purchase = isAskedFor ? purchaseOf (kind, share, bar, time) : std::nullopt;
            if (! purchase)
                continue;
            purchase->code = share.info->code;
            purchase->isBestChoice = purchase->meetsAny() && hasMainForceBought (share, std::span (bars).first (i + 1), time);
            found.push_back (std::move (*purchase));
        }
    });
}

// One entry for each share, with the sum of its purchases.
std::vector<Purchase> Buyers::pool (Buyer kind, int64_t time) const
{
    const auto newestDay = kind == Buyer::seats ? newestDayWithSeats (time) : midnightOf (newestTradedDay (time));
    const auto first = kind == Buyer::mainForce ? newestDay : midnightOf (std::max (0, tradingDayNumber (newestDay) - poolDays + 1));
    std::vector<Purchase> pool;
    for (auto& purchase : purchases (kind, first, newestDay, time))              // by share, and then by day
    {
        const bool isNewest = purchase.day == newestDay;
        purchase.newest = isNewest ? purchase.money : 0;
        if (kind == Buyer::seats && ! isNewest)
        {
            if (! purchase.meetsSecond)                  // only success in the medium term makes an older purchase count
                continue;
            purchase.meetsFirst = false;
        }
        if (pool.empty() || pool.back().code != purchase.code)
        {
            pool.push_back (std::move (purchase));
            continue;
        }
        auto& sum = pool.back();
        sum.day = purchase.day;
        sum.money += purchase.money;
        sum.newest = purchase.newest;
        sum.meetsFirst |= purchase.meetsFirst;
        sum.meetsSecond |= purchase.meetsSecond;
        sum.isBestChoice |= purchase.isBestChoice;
    }
    return pool;
}

// Who has bought a share on a day: a sum of flags.
int Buyers::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    int flags = 0;
    for (const auto& [kind, flag] : { std::pair (Buyer::seats, seatsFlag), std::pair (Buyer::mainForce, mainForceFlag),
                                      std::pair (Buyer::executives, executivesFlag) })
        if (purchaseOf (kind, share, bar, time))
            flags |= flag;
    const bool isHoldingPublished = share.isInStockConnect && bar.traded && bar.day > 0 && bar.day < tradingDayNumber (time);
    if (isHoldingPublished && northboundPart (share, bar.day) - northboundPart (share, bar.day - 1) > clearlyMore)
        flags |= northboundFlag;
    return flags;
}
} // namespace market
