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
constexpr int poolDays = 20, planDays = 10;
constexpr double mainForceBuys = 0.13, mainForceFast = 0.17, mainForceLeads = 0.29, chosenWith = 0.05;   // parts of the amount
enum Subject : uint64_t { holding = 0xd1, plans = 0xd6, seatNames = 0xd8, seatSuccess = 0xd9 };
enum Flag { northboundFlag = 32, seatsFlag = 64, mainForceFlag = 128, executivesFlag = 256 };

uint64_t bitsOf (int number) { return static_cast<uint64_t> (number); }

// What a company's executives do within a stretch of days. Most do nothing.
enum class Plan { buysForDays, severalBuy, buysOnce, sells, none };
Plan planOf (uint64_t bits)
{
    const auto turn = bits % 200;
    return turn == 0 ? Plan::buysForDays : turn == 1 ? Plan::severalBuy : turn == 2 ? Plan::buysOnce : turn < 12 ? Plan::sells : Plan::none;
}

// No two executives have the same name.
constexpr std::array posts { "董事长", "总经理", "董事", "监事", "财务总监", "董事会秘书" };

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

bool isDayOfStory (const Share& share, int day, int anchor) { return share.story == Story::limitBroken && day <= anchor && day > anchor - 2; }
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
    std::array<std::vector<Found>, partsOfWork> parts;
    inParts (all.size(), [&] (size_t part, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            if (! all[i].isB())
                searchShare (all[i], parts[part]);
    });
    std::vector<Found> found;
    for (auto& part : parts)
        found.insert (found.end(), std::make_move_iterator (part.begin()), std::make_move_iterator (part.end()));
    return found;
}

//======================================================================================================================
// Northbound investors

double Buyers::northboundPart (const Share& share, int day) const
{
    // What they buy in a day is a part of its trade, which is small for large companies.
    const auto key = model.seedOf (share);
    const double range = std::min (0.07, 1.5 * DailyModel::usualTurnover (share));
    return 0.01 + (0.07 - range) * unitOf (mix (key, holding)) + range * wander (key, holding, model.latestTradingDay (share, day));
}

std::vector<std::string> Buyers::northboundChoice (int64_t time) const
{
    const int last = dayNumber (time) - 1;               // holdings are published the next morning
    std::vector<std::string> chosen;
    for (const auto& share : directory.shares())
        if (share.connect && last >= 5 && northboundPart (share, last) - northboundPart (share, last - 5) > 0.003)
            chosen.push_back (share.info->code);
    return chosen;
}

//======================================================================================================================
// Main force

Buyers::Money Buyers::mainForceOf (const Share& share, const DayBar& bar, int64_t time) const
{
    auto flows = model.flowsOf (share, bar);
    double amount = static_cast<double> (bar.amount);
    if (const auto progress = progressAt (midnightOf (bar.day), time); progress < wholeDay)
    {
        const auto moment = shares.moment (share, bar.day, progress, ShareDays::flows);
        flows = moment.flows;
        amount = static_cast<double> (moment.amount);
    }
    return { bar.scale.yuan (1) * static_cast<double> (mainNetOf (flows)),
             bar.scale.yuan (1) * static_cast<double> (flows[0] + flows[2]),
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

double Buyers::indexChange (const Share& share, int day) const
{
    const auto& change = indexChanges[static_cast<size_t> (day)][share.shanghai];
    if (std::isnan (change))
        learnIndices (day, day);
    return change;
}

const char* Buyers::reasonOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded || bar.previousClose <= 0)
        return nullptr;
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    // Bonus shares never multiplied a capital by five: with less than 4% of the shares of 2024 traded, no turnover is 20%.
    const double traded = static_cast<double> (bar.scale.shares (bar.lots));
    const double turnover = traded < 0.04 * share.circulating ? 0 : traded / model.circulating (share, bar.day);
    if (share.limitPercent == 20)
        return bar.change() >= 0.15  ? "日涨幅达15%"
             : bar.change() <= -0.15 ? "日跌幅达15%"
             : range >= 0.3          ? "日振幅值达30%"
             : turnover >= 0.3       ? "日换手率达30%"
                                     : nullptr;

    constexpr double farthestIndex = 0.05;               // no index moves more in a day
    const double deviation = std::abs (bar.change()) < 0.07 - farthestIndex ? 0 : bar.change() - indexChange (share, bar.day);
    if (deviation >= 0.07)  return "日涨幅偏离值达7%";
    if (deviation <= -0.07) return "日跌幅偏离值达7%";
    if (range >= 0.15)      return "日振幅值达15%";
    if (turnover >= 0.2)    return "日换手率达20%";
    return isDayOfStory (share, bar.day, model.anchor()) && bar.day < model.anchor() ? "重点监控证券" : nullptr;
}

int64_t Buyers::newestListedDay (int64_t time) const
{
    const int day = dayNumber (time);
    return day < 1 ? 0 : midnightOf (time - midnightOf (day) >= clock_times::close ? day : day - 1);
}

// Most of the largest orders of a day came from five seats a side.
std::vector<ListedShare::Seat> Buyers::seatsOf (const Share& share, const DayBar& bar, const Flows& flows) const
{
    // The last one is for sellers only: most of these shares have risen, and institutions take their profits.
    constexpr std::array houses { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券", institutionSeat, institutionSeat };
    constexpr std::array towns { "上海", "深圳", "杭州", "宁波", "成都", "厦门", "苏州", "长沙" };
    constexpr size_t eachSide = 5;
    std::vector<ListedShare::Seat> seats;
    for (const bool buys : { true, false })
    {
        std::vector<ListedShare::Seat> side;
        double left = 0.9 * bar.scale.yuan (flows[buys ? 0 : 1]);
        for (uint64_t draw = 0; side.size() < eachSide; ++draw)
        {
            const auto bits = mix (model.seedOf (share), seatNames, bitsOf (bar.day) * 64 + draw * 2 + buys);
            std::string name = houses[bits % (houses.size() - (buys ? 1 : 0))];
            if (name != institutionSeat)
                name += towns[(bits >> 8) % towns.size()] + std::string ("营业部");
            if (name != institutionSeat && std::ranges::find (side, name, &ListedShare::Seat::name) != side.end())
                continue;
            const double money = std::floor (left * (0.2 + 0.25 * unitOf (mix (bits))));
            left -= money;
            side.push_back ({ name, money });
        }
        std::ranges::stable_sort (side, std::greater(), &ListedShare::Seat::money);
        for (const auto& [name, money] : side)
            seats.push_back ({ name, buys ? money : -money });
    }
    return seats;
}

void Buyers::addListed (const Share& share, const DayBar& bar, std::vector<ListedShare>& found) const
{
    const auto* reason = reasonOf (share, bar);
    if (reason == nullptr)
        return;
    const auto flows = model.flowsOf (share, bar);
    found.push_back ({ share.info->code, midnightOf (bar.day), reason, bar.scale.price (bar.close), 100 * bar.change(),
                       100 * static_cast<double> (bar.scale.shares (bar.lots)) / model.circulating (share, bar.day), bar.scale.yuan (bar.amount),
                       bar.scale.yuan (mainNetOf (flows)), seatsOf (share, bar, flows) });
}

std::vector<ListedShare> Buyers::listed (int64_t day) const
{
    const int number = dayNumber (day);
    auto list = search<ListedShare> ([&] (const Share& share, std::vector<ListedShare>& found)
    {
        for (const auto& bar : model.days (share, number, number))
            addListed (share, bar, found);
    });
    std::stable_sort (list.begin(), list.end(), [] (const auto& a, const auto& b) { return a.amount > b.amount; });
    return list;
}

std::vector<ListedShare> Buyers::listed (const std::string& code, int64_t first, int64_t last) const
{
    std::vector<ListedShare> list;
    if (const auto* share = directory.findShare (code); share != nullptr && ! share->isB())
    {
        learnIndices (std::max (0, dayNumber (first)), dayNumber (last));        // all at once costs far less than one by one
        for (const auto& bar : model.days (*share, std::max (0, dayNumber (first)), dayNumber (last)))
            addListed (*share, bar, list);
    }
    return list;
}

//======================================================================================================================
// Unusual movements

// Each day counts once: after an announcement the sum begins anew.
void Buyers::addSwings (const Share& share, int first, int last, std::vector<Swing>& found) const
{
    constexpr int longestRun = 12;                       // so far back the sums may hang together
    constexpr size_t mostDays = 3;
    const double unusual = share.limitPercent == 5 ? 12 : share.limitPercent == 20 ? 30 : 20;
    std::vector<double> deviations;                      // of the days that count
    for (const auto& bar : model.days (share, std::max (0, first - longestRun), last, DailyModel::Whole::none))
    {
        if (! bar.traded)
            continue;
        deviations.push_back (100 * (bar.change() - indexChange (share, bar.day)));
        double sum = deviations.back();
        for (size_t days = 2; days <= std::min (mostDays, deviations.size()); ++days)
            if (sum += deviations[deviations.size() - days]; std::abs (sum) >= unusual)
            {
                if (bar.day >= first)
                    found.push_back ({ share.info->code, midnightOf (bar.day), static_cast<int> (days), sum });
                deviations.clear();
                break;
            }
    }
}

std::vector<Swing> Buyers::swings (int64_t firstDay, int64_t lastDay, const std::string& code) const
{
    const int first = firstDayFrom (firstDay), last = dayNumber (lastDay);
    learnIndices (std::max (0, first - 12), last);
    if (code.empty())
        return search<Swing> ([&] (const Share& share, std::vector<Swing>& found) { addSwings (share, first, last, found); });
    std::vector<Swing> found;
    if (const auto* share = directory.findShare (code); share != nullptr && ! share->isB())
        addSwings (*share, first, last, found);
    return found;
}

double Buyers::indexChangeOf (const std::string& code, int64_t day) const { return indexChange (*directory.findShare (code), dayNumber (day)); }

//======================================================================================================================
// Executives

// The last day that has seen a trade.
static int newestTradedDay (int64_t time)
{
    const int day = dayNumber (time);
    return std::max (0, day >= 0 && progressAt (midnightOf (day), time).minute > 0 ? day : day - 1);
}

std::vector<ExecutiveTrade> Buyers::tradesOf (const Share& share, const DayBar& bar) const
{
    std::vector<ExecutiveTrade> trades;
    if (! bar.traded || bar.lots == 0)
        return trades;
    const auto planBits = mix (model.seedOf (share), plans, bitsOf (bar.day / planDays));
    const auto plan = planOf (planBits);
    const int start = static_cast<int> (planBits >> 16 & 0xff) % 6, day = bar.day % planDays - start;            // day: since the plan began
    const size_t who = (planBits >> 24) % posts.size();
    const auto add = [&] (size_t post, int sign)
    {
        const auto bits = mix (planBits, bitsOf (bar.day), post);
        const double price = bar.scale.price (bar.open);     // the open, as it stays the same all day
        trades.push_back ({ share.info->code, midnightOf (bar.day), executiveName (share, post), posts[post],
                            sign * 100.0 * static_cast<double> (50 + bits % 5000), price });
    };
    if (isDayOfStory (share, bar.day, model.anchor()))
        add (0, 1);
    else if (plan == Plan::buysForDays && day >= 0 && day < 2 + static_cast<int> (planBits >> 32 & 0xff) % 3)
        add (who, 1);
    else if (plan == Plan::severalBuy && day == 0)
        for (size_t i = 0; i < 2 + (planBits >> 32) % 3; ++i)
            add ((who + i) % posts.size(), 1);
    else if (plan == Plan::buysOnce && day == 0)
        add (who, 1);
    else if (plan == Plan::sells && day == 0)
        add (who, -1);
    return trades;
}

void Buyers::addTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& found) const
{
    for (int day = first; day <= last; day = (day / planDays + 1) * planDays)
        if (share.story == Story::limitBroken || planOf (mix (model.seedOf (share), plans, bitsOf (day / planDays))) != Plan::none)
            for (const auto& bar : model.days (share, day, std::min (last, (day / planDays + 1) * planDays - 1)))
                std::ranges::move (tradesOf (share, bar), std::back_inserter (found));
}

std::vector<ExecutiveTrade> Buyers::executiveTrades (int64_t first, int64_t time) const
{
    const int from = firstDayFrom (first), to = newestTradedDay (time);
    auto list = search<ExecutiveTrade> ([&] (const Share& share, std::vector<ExecutiveTrade>& found) { addTrades (share, from, to, found); });
    std::stable_sort (list.begin(), list.end(), [] (const auto& a, const auto& b) { return a.day > b.day; });
    return list;
}

std::vector<ExecutiveTrade> Buyers::executiveTradesOf (const std::string& code, int64_t first, int64_t time) const
{
    std::vector<ExecutiveTrade> list;
    if (const auto* share = directory.findShare (code); share != nullptr && ! share->isB())
        addTrades (*share, firstDayFrom (first), newestTradedDay (time), list);
    std::ranges::reverse (list);
    return list;
}

//======================================================================================================================

bool Buyers::purchaseOf (Buyer kind, const Share& share, const DayBar& bar, int64_t time, Purchase& out) const
{
    if (! bar.traded || bar.amount == 0 || (kind == Buyer::seats && reasonOf (share, bar) == nullptr))
        return false;
    out = { .day = midnightOf (bar.day) };
    if (kind == Buyer::mainForce)
    {
        const auto money = mainForceOf (share, bar, time);
        out.money = money.net;
        out.first = money.net > mainForceFast * money.amount;
        out.second = money.in > mainForceLeads * money.amount;
        return money.net > mainForceBuys * money.amount;
    }
    if (kind == Buyer::seats)
    {
        if (out.day > newestListedDay (time))
            return false;
        const bool story = isDayOfStory (share, bar.day, model.anchor()) && bar.day < model.anchor();
        for (const auto& seat : seatsOf (share, bar, model.flowsOf (share, bar)))
            if (seat.money > 0)
            {
                const auto bits = mix (hashText (seat.name), seatSuccess, bitsOf (bar.day / 60));
                out.money += seat.money;
                out.first |= bits % 8 == 0 || story;
                out.second |= (bits >> 8) % 8 == 0 || story;
            }
        return true;
    }
    if (bar.day > newestTradedDay (time))
        return false;
    std::vector<std::string> names;
    for (const auto& trade : tradesOf (share, bar))
        if (trade.shares > 0)
        {
            out.money += trade.shares * trade.price;
            names.push_back (trade.name);
        }
    if (names.empty())
        return false;
    out.second = names.size() > 1;
    if (const auto before = model.days (share, bar.day - 1, bar.day - 1); ! before.empty())
        for (const auto& trade : tradesOf (share, before[0]))
            out.first |= trade.shares > 0 && trade.name == names[0];
    return true;
}

std::vector<Purchase> Buyers::purchases (Buyer kind, int64_t first, int64_t last, int64_t time) const
{
    const int from = std::max (2, dayNumber (first)), to = dayNumber (last);
    if (kind == Buyer::seats)
        learnIndices (from, to);
    return search<Purchase> ([&] (const Share& share, std::vector<Purchase>& found)
    {
        const auto bars = model.days (share, std::max (0, from - 4), to);
        for (auto bar = bars.begin(); bar != bars.end(); ++bar)
        {
            Purchase purchase;
            if (bar->day < from || midnightOf (bar->day) < first || ! purchaseOf (kind, share, *bar, time, purchase))
                continue;
            if (purchase.first || purchase.second)
            {
                double net = 0, amount = 0;
                for (auto day = std::ranges::lower_bound (bars, bar->day - 4, {}, &DayBar::day); day <= bar; ++day)
                    if (day->traded)
                    {
                        const auto money = mainForceOf (share, *day, time);
                        net += money.net;
                        amount += money.amount;
                    }
                purchase.chosen = net > chosenWith * amount;
            }
            purchase.code = share.info->code;
            found.push_back (std::move (purchase));
        }
    });
}

std::vector<Purchase> Buyers::pool (Buyer kind, int64_t time) const
{
    const auto newest = kind == Buyer::seats ? newestListedDay (time) : midnightOf (newestTradedDay (time));
    const auto first = kind == Buyer::mainForce ? newest : midnightOf (std::max (0, dayNumber (newest) - poolDays + 1));
    std::vector<Purchase> pool;
    for (auto& purchase : purchases (kind, first, newest, time))
    {
        purchase.newest = purchase.day == newest ? purchase.money : 0;
        if (kind == Buyer::seats)                        // older purchases count when the seat is successful in the medium term
        {
            purchase.first &= purchase.day == newest;
            purchase.chosen &= purchase.first || purchase.second;
            if (purchase.day < newest && ! purchase.second)
                continue;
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
        sum.first |= purchase.first;
        sum.second |= purchase.second;
        sum.chosen |= purchase.chosen;
    }
    return pool;
}

int Buyers::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    int flags = 0;
    Purchase purchase;
    for (const auto& [kind, flag] : { std::pair (Buyer::seats, seatsFlag), std::pair (Buyer::mainForce, mainForceFlag),
                                      std::pair (Buyer::executives, executivesFlag) })
        if (purchaseOf (kind, share, bar, time, purchase))
            flags |= flag;
    if (share.connect && bar.traded && bar.day > 0 && bar.day < dayNumber (time)
        && northboundPart (share, bar.day) - northboundPart (share, bar.day - 1) > 0.003)
        flags |= northboundFlag;
    return flags;
}

} // namespace market
