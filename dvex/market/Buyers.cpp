#include "Buyers.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Calendar.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
namespace
{
enum Subject : uint64_t { holding = 0xd1, plans = 0xd6, seatNames = 0xd8, seatSuccess = 0xd9 };
enum Side : uint64_t { sellers = 0, buyers = 1 };
enum FlowPlace : size_t { superLargeIn, superLargeOut, largeIn, largeOut };              // in Flows

uint64_t bitsOf (int number) { return static_cast<uint64_t> (number); }

constexpr std::array posts { "董事长", "总经理", "董事", "监事", "财务总监", "董事会秘书" };

// What some executives of a company plan to trade within ten days: all do the same, on each day from `firstDay` to `lastDay`.
struct ExecutivePlan
{
    static constexpr int dayCount = 10;
    uint64_t bits = 0;                    // random ones, for the details
    size_t   executives = 0, firstPost = 0;
    int      firstDay = 0, lastDay = 0;
    bool     areBuying = false;

    bool   includes (int day) const { return day >= firstDay && day <= lastDay; }
    size_t postOf (size_t executive) const { return (firstPost + executive) % posts.size(); }
};

// One share shows users an example of each kind of purchase, on the day before the exchange was started.
bool isExample (const Share& share) { return share.scenario == Scenario::limitBroken; }
bool isExampleDay (const DailyModel& model, const Share& share, int day) { return isExample (share) && day == model.programStartDay - 1; }

int randomByte (uint64_t bits, int number) { return static_cast<int> (bits >> 8 * number & 0xff); }

// Makes up what the executives of a company plan to trade within ten days: mostly nothing.
ExecutivePlan makeUpPlan (uint64_t bits, int firstOfTenDays)
{
    enum Choice : uint64_t { buyOnSeveralDays = 0, buyTogether = 1, lastToBuy = 2, lastToSell = 11, choiceCount = 200 };
    const auto choice = bits % choiceCount;
    if (choice > lastToSell) return {};
    const int firstDay = firstOfTenDays + randomByte (bits, 2) % 6;
    ExecutivePlan plan { .bits = bits, .executives = 1, .firstPost = (bits >> 24) % posts.size(), .firstDay = firstDay, .lastDay = firstDay };
    plan.areBuying = choice <= lastToBuy;
    if (choice == buyOnSeveralDays) plan.lastDay += 1 + randomByte (bits, 4) % 3;
    if (choice == buyTogether) plan.executives += 1 + (bits >> 32) % 3;
    return plan;
}

// What the executives of a company plan to trade in the ten days that a day belongs to.
ExecutivePlan planOf (const DailyModel& model, const Share& share, int day)
{
    const int period = day / ExecutivePlan::dayCount, startDay = model.programStartDay;
    const auto bits = randomBits (model.seedOf (share), Subject::plans, bitsOf (period));
    const ExecutivePlan example { .bits = bits, .executives = 1, .firstDay = startDay - 1, .lastDay = startDay, .areBuying = true };
    if (isExample (share) && example.includes (day))
        return example;
    return makeUpPlan (bits, period * ExecutivePlan::dayCount);
}

// Makes up the Chinese name of the executive who has a post in a company: three characters.
std::string executiveName (const Share& share, size_t post)
{
    constexpr std::string_view familyNames = "王李张刘陈杨赵黄周吴徐孙胡朱高林何郭马罗梁宋郑谢韩唐冯于董萧程曹袁邓许傅沈曾彭吕苏卢蒋蔡贾丁魏薛叶阎余潘杜戴夏钟汪田任姜";
    constexpr std::string_view secondCharacters = "建文晓志思静明雨海国永丽俊春庆嘉立宏世玉家子秀光兴德", thirdCharacters = "国博岚强远宜哲桐平军华梅峰林芳琪伟涛杰珍辉轩英荣成敏";
    constexpr size_t bytesPerCharacter = 3, largePrime = 7919;
    auto randomNumber = (static_cast<size_t> (share.number) * posts.size() + post) * largePrime;
    std::string name;
    for (const auto characters : { familyNames, secondCharacters, thirdCharacters })
    {
        const auto count = characters.size() / bytesPerCharacter;
        name += characters.substr (randomNumber % count * bytesPerCharacter, bytesPerCharacter);
        randomNumber /= count;
    }
    return name;
}
} // namespace

Buyers::Buyers (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b)
    : directory (d), model (m), shares (s), blocks (b), indexChanges (allTradingDays().size()) {}

// Calls addFindings (share, list) for each A share, and returns the whole list, in the order of the shares. Several threads share the work.
template <typename Finding, typename AddFindings>
static std::vector<Finding> searchAllShares (const std::vector<Share>& all, const AddFindings& addFindings)
{
    std::array<std::vector<Finding>, numParallelParts> parts;
    parallelForParts (all.size(), [&] (size_t part, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            if (! all[i].isBShare())
                addFindings (all[i], parts[part]);
    });
    std::vector<Finding> list;
    for (auto& part : parts)
        std::ranges::move (part, std::back_inserter (list));
    return list;
}

// The share with this code, unless it is a B share, which is traded in foreign money.
static const Share* findAShare (const Directory& directory, const std::string& code)
{
    const auto* share = directory.findShare (code);
    return share != nullptr && ! share->isBShare() ? share : nullptr;
}

// Makes up which part of a company's shares northbound investors (who buy through Hong Kong) hold at the end of a day.
double Buyers::northboundPart (const Share& share, int day) const
{
    constexpr double smallestPart = 0.01, largestRange = 0.07;
    const auto seed = model.seedOf (share);
    const double range = std::min (largestRange, 1.5 * DailyModel::usualTurnover (share));
    const double steadyPart = smallestPart + (largestRange - range) * randomFraction (seed, Subject::holding);
    return steadyPart + range * slowlyChangingFraction (seed, Subject::holding, model.latestTradingDay (share, day));
}

// Whether northbound investors hold clearly more of a share at the end of a day than at the end of an earlier one.
bool Buyers::haveNorthboundInvestorsBought (const Share& share, int earlierDay, int day) const
{
    constexpr double clearlyMore = 0.003;                // of the company's circulating shares
    return share.isInStockConnect && northboundPart (share, day) - northboundPart (share, earlierDay) > clearlyMore;
}

// The codes of the shares of which northbound investors (who buy through Hong Kong) hold clearly more than five days before, as known at `time`.
std::vector<std::string> Buyers::northboundChoice (int64_t time) const
{
    constexpr int daysOfChoice = 5;
    std::vector<std::string> codes;
    const int latestPublishedDay = tradingDayNumber (time) - 1;          // what they hold is published the next morning
    if (latestPublishedDay < daysOfChoice)
        return codes;
    for (const auto& share : directory.shares())
        if (haveNorthboundInvestorsBought (share, latestPublishedDay - daysOfChoice, latestPublishedDay))
            codes.push_back (share.info->code);
    return codes;
}

// What investors with large orders (the main force) traded of a share on a day until `time`, in yuan.
Buyers::MainForceTrade Buyers::mainForceTrade (const Share& share, const DayBar& bar, int64_t time) const
{
    const auto progress = progressAt (midnightOf (bar.day), time);
    ShareSnapshot trade;
    if (progress == wholeDay)
        trade = { .amount = bar.amount, .flows = model.flowsOf (share, bar) };
    else
        trade = shares.snapshot (share, bar.day, progress, ShareDays::flows);
    const auto inYuan = [&] (int64_t amount) { return bar.scale.yuan (1) * static_cast<double> (amount); };
    return { .bought = inYuan (trade.flows[superLargeIn] + trade.flows[largeIn]),
             .boughtLessSold = inYuan (mainForceNetOf (trade.flows)), .amountOfAll = inYuan (trade.amount) };
}

// Computes how far the indices of Shenzhen and Shanghai moved on some days, and keeps it.
void Buyers::cacheIndexChanges (int first, int last) const
{
    std::lock_guard lock (indexMutex);
    while (first <= last && isIndexChangeCached (first))
        ++first;
    while (first <= last && isIndexChangeCached (last))
        --last;
    if (first > last)
        return;
    const auto shenzhen = blocks.changes (directory.findBlock ("SZ399106"), first, last);
    const auto shanghai = blocks.changes (directory.findBlock ("SH000001"), first, last);
    for (size_t i = 0; i < shanghai.size(); ++i)
    {
        auto& changes = indexChanges[static_cast<size_t> (first) + i];
        changes.shenzhen = shenzhen[i];
        changes.shanghai = shanghai[i];
    }
}

// How far the index that a share is measured against moved on a day.
double Buyers::indexChange (const Share& share, int day) const
{
    if (! isIndexChangeCached (day))
        cacheIndexChanges (day, day);
    const auto& changes = indexChanges[static_cast<size_t> (day)];
    return share.isInShanghai ? changes.shanghai : changes.shenzhen;
}

// Which part of a company's shares was traded on a day. On quiet days, a rough number is enough.
static double turnoverOf (const DailyModel& model, const Share& share, const DayBar& bar)
{
    const double traded = static_cast<double> (bar.scale.shares (bar.lots));
    const double roughTurnover = traded / share.circulatingShares;
    return roughTurnover < 0.04 ? roughTurnover : traded / model.circulatingShares (share, bar.day);
}

// How much more than its index a share rose on a day; below 0: less. A share that hardly moved counts as 0, which saves computing the index.
double Buyers::deviationFromIndex (const Share& share, const DayBar& bar) const
{
    const bool hasHardlyMoved = std::abs (bar.change()) < 0.02;
    return hasHardlyMoved ? 0 : bar.change() - indexChange (share, bar.day);
}

// From which change, range and turnover on the exchange publishes who traded a share, and the reasons that it gives.
struct PublicationRule { bool comparesWithIndex; double change, range, turnover; const char *riseText, *fallText, *rangeText, *turnoverText; };
static constexpr PublicationRule usualRule { true, 0.07, 0.15, 0.2, "日涨幅偏离值达7%", "日跌幅偏离值达7%", "日振幅值达15%", "日换手率达20%" };
static constexpr PublicationRule ruleForWideLimits { false, 0.15, 0.3, 0.3, "日涨幅达15%", "日跌幅达15%", "日振幅值达30%", "日换手率达30%" };

// Why the exchange publishes who traded most of a share on a day; null: it doesn't.
const char* Buyers::reasonToPublishSeats (const Share& share, const DayBar& bar) const
{
    if (! bar.traded || bar.previousClose <= 0)
        return nullptr;
    const auto& rule = share.limitPercent == 20 ? ruleForWideLimits : usualRule;
    const double change = rule.comparesWithIndex ? deviationFromIndex (share, bar) : bar.change();
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    if (change >= rule.change) return rule.riseText;
    if (change <= -rule.change) return rule.fallText;
    if (range >= rule.range) return rule.rangeText;
    if (turnoverOf (model, share, bar) >= rule.turnover) return rule.turnoverText;
    return isExampleDay (model, share, bar.day) ? "重点监控证券" : nullptr;
}

// The latest day whose trading seats are published at `time`, as Beijing midnight; 0: there is none. They are published at the close.
int64_t Buyers::newestDayWithSeats (int64_t time) const
{
    const int day = tradingDayNumber (time - clock_times::close);
    return day < 0 ? 0 : midnightOf (day);
}

// Makes up the name of a trading seat: a broker's branch in a town, or the name that all institutions trade under.
static std::string makeUpSeatName (uint64_t bits, Side side)
{
    constexpr std::array brokers { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券" };
    constexpr std::array towns { "上海", "深圳", "杭州", "宁波", "成都", "厦门", "苏州", "长沙" };
    const size_t chancesOfInstitutions = side == sellers ? 2 : 1;        // against one for each broker
    const auto choice = bits % (brokers.size() + chancesOfInstitutions);
    if (choice >= brokers.size())
        return institutionSeat;
    return std::string (brokers[choice]) + towns[(bits >> 8) % towns.size()] + "营业部";      // "branch"
}

// Whether a branch is already in a list. Institutions may be there more than once, as all have the same name.
static bool isListed (const std::string& name, const std::vector<ShareWithSeats::Seat>& list)
{
    return name != institutionSeat && std::ranges::find (list, name, &ShareWithSeats::Seat::name) != list.end();
}

// Makes up a broker's branch that traded a part of some money.
static ShareWithSeats::Seat makeUpSeat (uint64_t bits, Side side, double money)
{
    const double part = 0.2 + 0.25 * randomFraction (randomBits (bits));
    return { makeUpSeatName (bits, side), std::floor (money * part) };
}

// Makes up the five branches of brokers that bought or sold most of a share on a day, the largest first.
static std::vector<ShareWithSeats::Seat> makeUpSeats (uint64_t seedOfShare, const DayBar& bar, const Flows& flows, Side side)
{
    const auto largestOrders = flows[side == buyers ? superLargeIn : superLargeOut];
    double moneyLeft = 0.9 * bar.scale.yuan (largestOrders);
    std::vector<ShareWithSeats::Seat> seats;
    for (auto number = bitsOf (bar.day) * 64 + side; seats.size() < 5; number += 2)
    {
        const auto seat = makeUpSeat (randomBits (seedOfShare, Subject::seatNames, number), side, moneyLeft);
        if (isListed (seat.name, seats))
            continue;
        seats.push_back (seat);
        moneyLeft -= seat.money;
    }
    std::ranges::stable_sort (seats, std::greater(), &ShareWithSeats::Seat::money);
    return seats;
}

// The five trading seats that bought most of a share on a day, and then the five that sold most, with money below 0.
static std::vector<ShareWithSeats::Seat> largestSeats (uint64_t seedOfShare, const DayBar& bar, const Flows& flows)
{
    auto seats = makeUpSeats (seedOfShare, bar, flows, buyers);
    for (const auto& [name, money] : makeUpSeats (seedOfShare, bar, flows, sellers))
        seats.push_back ({ name, -money });
    return seats;
}

// Adds the days from `first` to `last` for which the exchange publishes the trading seats of a share.
void Buyers::addDaysWithSeats (const Share& share, int first, int last, std::vector<ShareWithSeats>& list) const
{
    for (const auto& bar : model.days (share, first, last))
    {
        const auto* reason = reasonToPublishSeats (share, bar);
        if (reason == nullptr)
            continue;
        const auto flows = model.flowsOf (share, bar);
        const double traded = static_cast<double> (bar.scale.shares (bar.lots));
        list.push_back ({ .code = share.info->code, .day = midnightOf (bar.day), .reason = reason,
                          .price = bar.scale.price (bar.close), .change = 100 * bar.change(),
                          .turnover = 100 * traded / model.circulatingShares (share, bar.day), .amount = bar.scale.yuan (bar.amount),
                          .mainForceNet = bar.scale.yuan (mainForceNetOf (flows)), .seats = largestSeats (model.seedOf (share), bar, flows) });
    }
}

// The shares whose largest trading seats the exchange published on a day. The share with the largest amount comes first.
std::vector<ShareWithSeats> Buyers::sharesWithSeats (int64_t day) const
{
    const int first = tradingDayNumber (day), last = first;
    const auto addShare = [&] (const Share& share, std::vector<ShareWithSeats>& found) { addDaysWithSeats (share, first, last, found); };
    auto list = searchAllShares<ShareWithSeats> (directory.shares(), addShare);
    std::ranges::stable_sort (list, std::greater(), &ShareWithSeats::amount);
    return list;
}

// The days on which the exchange published who traded most of a share, the oldest first.
std::vector<ShareWithSeats> Buyers::sharesWithSeats (const std::string& code, int64_t firstDay, int64_t lastDay) const
{
    const auto* share = findAShare (directory, code);
    if (share == nullptr)
        return {};
    const int first = std::max (0, tradingDayNumber (firstDay)), last = tradingDayNumber (lastDay);
    cacheIndexChanges (first, last);
    std::vector<ShareWithSeats> list;
    addDaysWithSeats (*share, first, last, list);
    return list;
}

// The last two or three days, if a share moved by `unusualPercent` away from its index on them, all days added up.
static std::optional<Swing> findSwingAtEnd (const std::vector<double>& deviations, double unusualPercent)
{
    for (int days = 2; days <= 3 && days <= std::ssize (deviations); ++days)
    {
        const double sum = std::accumulate (deviations.rbegin(), deviations.rbegin() + days, 0.0);
        if (std::abs (sum) >= unusualPercent)
            return Swing { .days = days, .deviation = sum };
    }
    return {};
}

// By how many percent a share must move away from its index within two or three days before its company has to explain it.
static double unusualPercentOf (const Share& share)
{
    const int largestDailyMove = share.limitPercent;
    if (largestDailyMove == 5) return 12;
    return largestDailyMove == 20 ? 30 : 20;
}

// Where the search for swings begins. No day belongs to two of them, so it depends on earlier swings where the next one begins.
static int startOfSearch (int first) { return std::max (0, first - 12); }

// Adds the times when a share moved unusually far away from its index within two or three days.
void Buyers::addSwings (const Share& share, int first, int last, std::vector<Swing>& list) const
{
    std::vector<double> deviations;                      // since the latest swing
    for (const auto& bar : model.days (share, first, last, DailyModel::Content::closesOnly))
    {
        if (! bar.traded)
            continue;
        deviations.push_back (100 * (bar.change() - indexChange (share, bar.day)));
        if (const auto swing = findSwingAtEnd (deviations, unusualPercentOf (share)))
        {
            list.push_back ({ share.info->code, midnightOf (bar.day), swing->days, swing->deviation });
            deviations.clear();
        }
    }
}

// The times when a share moved unusually far away from its index within two or three days. Without a code, those of all shares.
std::vector<Swing> Buyers::swings (int64_t firstDay, int64_t lastDay, const std::string& code) const
{
    const int first = startOfSearch (firstTradingDayFrom (firstDay)), last = tradingDayNumber (lastDay);
    cacheIndexChanges (first, last);
    const auto addShare = [&] (const Share& share, std::vector<Swing>& found) { addSwings (share, first, last, found); };
    std::vector<Swing> list;
    if (code.empty())
        list = searchAllShares<Swing> (directory.shares(), addShare);
    else if (const auto* share = findAShare (directory, code))
        addShare (*share, list);
    std::erase_if (list, [&] (const Swing& swing) { return swing.day < firstDay; });
    return list;
}

double Buyers::indexChangeOf (const std::string& code, int64_t day) const
{
    return indexChange (*directory.findShare (code), tradingDayNumber (day));
}

// The latest day whose trade has begun by `time`: this happens when the opening auction ends.
static int newestDayWithTrade (int64_t time) { return std::max (0, tradingDayNumber (time - clock_times::auctionEnd)); }

// Makes up what an executive bought or sold on a day, at the opening price.
static ExecutiveTrade makeUpTrade (const ExecutivePlan& plan, const Share& share, const DayBar& bar, size_t post)
{
    const auto hundreds = 50 + randomBits (plan.bits, bitsOf (bar.day), post) % 5000;
    const double shareCount = 100 * static_cast<double> (hundreds);
    return { .code = share.info->code, .day = midnightOf (bar.day), .name = executiveName (share, post), .post = posts[post],
             .shares = plan.areBuying ? shareCount : -shareCount, .price = bar.scale.price (bar.open) };
}

// Makes up what the executives of a company bought or sold of its share on a day.
static std::vector<ExecutiveTrade> executiveTradesOn (const DailyModel& model, const Share& share, const DayBar& bar)
{
    const auto plan = planOf (model, share, bar.day);
    std::vector<ExecutiveTrade> trades;
    if (plan.includes (bar.day) && bar.lots > 0)
        for (size_t i = 0; i < plan.executives; ++i)
            trades.push_back (makeUpTrade (plan, share, bar, plan.postOf (i)));
    return trades;
}

// Whether the executives of a company may trade in the ten days that a day belongs to.
static bool mayTrade (const DailyModel& model, const Share& share, int day) { return isExample (share) || planOf (model, share, day).executives > 0; }
static int lastOfTenDays (int day) { return day - day % ExecutivePlan::dayCount + ExecutivePlan::dayCount - 1; }

// Adds what the executives of a company traded from one day to another, the oldest trade first.
void Buyers::addExecutiveTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& list) const
{
    for (int day = first; day <= last; day = lastOfTenDays (day) + 1)
        if (mayTrade (model, share, day))
            for (const auto& bar : model.days (share, day, std::min (last, lastOfTenDays (day))))
                std::ranges::move (executiveTradesOn (model, share, bar), std::back_inserter (list));
}

// What the executives of all companies traded of their shares from a day up to now, the newest day first.
std::vector<ExecutiveTrade> Buyers::executiveTrades (int64_t firstDay, int64_t now) const
{
    const int first = firstTradingDayFrom (firstDay), last = newestDayWithTrade (now);
    const auto addShare = [&] (const Share& share, std::vector<ExecutiveTrade>& found) { addExecutiveTrades (share, first, last, found); };
    auto list = searchAllShares<ExecutiveTrade> (directory.shares(), addShare);
    std::ranges::stable_sort (list, std::greater(), &ExecutiveTrade::day);
    return list;
}

// What the executives of one company traded of its share from a day up to now, the newest trade first.
std::vector<ExecutiveTrade> Buyers::executiveTradesOf (const std::string& code, int64_t firstDay, int64_t now) const
{
    std::vector<ExecutiveTrade> list;
    if (const auto* share = findAShare (directory, code))
        addExecutiveTrades (*share, firstTradingDayFrom (firstDay), newestDayWithTrade (now), list);
    std::ranges::reverse (list);
    return list;
}

// What one kind of buyer bought of a share on a day, as far as it is known at `time`.
std::optional<Purchase> Buyers::purchaseOf (Buyer kind, const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return {};
    if (kind == Buyer::mainForce)
        return purchaseOfMainForce (share, bar, time);
    return kind == Buyer::seats ? purchaseOfSeats (share, bar, time) : purchaseOfExecutives (share, bar, time);
}

// What investors with large orders (the main force) bought of a share on a day, if it was much more than they sold.
std::optional<Purchase> Buyers::purchaseOfMainForce (const Share& share, const DayBar& bar, int64_t time) const
{
    const auto trade = mainForceTrade (share, bar, time);
    if (trade.boughtLessSold <= 0.13 * trade.amountOfAll)
        return {};
    const bool haveBoughtVeryMuch = trade.boughtLessSold > 0.17 * trade.amountOfAll;
    const bool haveLedTheTrade = trade.bought > 0.29 * trade.amountOfAll;
    return Purchase { .day = midnightOf (bar.day), .money = trade.boughtLessSold,
                      .meetsFirstCondition = haveBoughtVeryMuch, .meetsSecondCondition = haveLedTheTrade };
}

struct Success { bool isShortTerm = false, isMediumTerm = false; };

// Makes up whether a broker's branch is known for success in the short term, and in the medium term.
static Success makeUpSuccess (const std::string& branch, int day)
{
    constexpr int daysOfSuccess = 60;
    const auto bits = randomBits (hashText (branch), Subject::seatSuccess, bitsOf (day / daysOfSuccess));
    return { .isShortTerm = bits % 8 == 0, .isMediumTerm = (bits >> 8) % 8 == 0 };
}

// Makes up what the largest buyers of a share spent on a day, once the exchange has published it.
std::optional<Purchase> Buyers::purchaseOfSeats (const Share& share, const DayBar& bar, int64_t time) const
{
    if (reasonToPublishSeats (share, bar) == nullptr || midnightOf (bar.day) > newestDayWithSeats (time))
        return {};
    double money = 0;
    bool hasShortTermSuccess = isExampleDay (model, share, bar.day), hasMediumTermSuccess = hasShortTermSuccess;
    for (const auto& buyer : makeUpSeats (model.seedOf (share), bar, model.flowsOf (share, bar), buyers))
    {
        if (buyer.money <= 0)
            continue;
        const auto success = makeUpSuccess (buyer.name, bar.day);
        money += buyer.money;
        hasShortTermSuccess |= success.isShortTerm;
        hasMediumTermSuccess |= success.isMediumTerm;
    }
    return Purchase { .day = midnightOf (bar.day), .money = money,
                      .meetsFirstCondition = hasShortTermSuccess, .meetsSecondCondition = hasMediumTermSuccess };
}

static bool hasExecutiveBought (const std::string& name, const DailyModel& model, const Share& share, int day)
{
    for (const auto& bar : model.days (share, day, day))
        for (const auto& trade : executiveTradesOn (model, share, bar))
            if (trade.name == name && trade.shares > 0)
                return true;
    return false;
}

// What a company's executives bought of its share on a day.
std::optional<Purchase> Buyers::purchaseOfExecutives (const Share& share, const DayBar& bar, int64_t time) const
{
    if (bar.day > newestDayWithTrade (time))
        return {};
    const auto trades = executiveTradesOn (model, share, bar);
    if (trades.empty() || trades[0].shares < 0)
        return {};
    double money = 0;
    for (const auto& trade : trades)
        money += trade.shares * trade.price;
    const bool hasBoughtOnDayBefore = hasExecutiveBought (trades[0].name, model, share, bar.day - 1);
    const bool haveSeveralBought = trades.size() > 1;
    return Purchase { .day = midnightOf (bar.day), .money = money,
                      .meetsFirstCondition = hasBoughtOnDayBefore, .meetsSecondCondition = haveSeveralBought };
}

// Whether the main force (all who place large orders) bought clearly more of a share than it sold, on these days together.
bool Buyers::hasMainForceBought (const Share& share, std::span<const DayBar> days, int64_t time) const
{
    double boughtLessSold = 0, amountOfAll = 0;
    for (const auto& bar : days)
    {
        if (! bar.traded)
            continue;
        const auto trade = mainForceTrade (share, bar, time);
        boughtLessSold += trade.boughtLessSold;
        amountOfAll += trade.amountOfAll;
    }
    return boughtLessSold > 0.05 * amountOfAll;          // of everybody's trade
}

static std::span<const DayBar> selectDays (const std::vector<DayBar>& bars, int first, int last)
{
    return { std::ranges::lower_bound (bars, first, {}, &DayBar::day), std::ranges::upper_bound (bars, last, {}, &DayBar::day) };
}

static int firstOfFiveDays (int last) { return std::max (0, last - 4); }

// Adds what one kind of buyer bought of a share on each day from `first` to `last`, as far as it is known at `time`.
void Buyers::addPurchases (Buyer kind, const Share& share, int first, int last, int64_t time, std::vector<Purchase>& list) const
{
    const auto bars = model.days (share, firstOfFiveDays (first), last);
    for (const auto& bar : selectDays (bars, first, last))
        if (auto purchase = purchaseOf (kind, share, bar, time))
        {
            const auto latestFiveDays = selectDays (bars, firstOfFiveDays (bar.day), bar.day);
            purchase->code = share.info->code;
            purchase->isBestChoice = purchase->meetsAnyCondition() && hasMainForceBought (share, latestFiveDays, time);
            list.push_back (std::move (*purchase));
        }
}

// Every purchase by one kind of buyer from one day to another, as far as it is known at `time`.
std::vector<Purchase> Buyers::purchases (Buyer kind, int64_t firstDay, int64_t lastDay, int64_t time) const
{
    constexpr int firstDayWithPurchases = 2;
    const int first = std::max (firstDayWithPurchases, firstTradingDayFrom (firstDay)), last = tradingDayNumber (lastDay);
    if (kind == Buyer::seats)
        cacheIndexChanges (first, last);
    const auto addShare = [&] (const Share& share, std::vector<Purchase>& found) { addPurchases (kind, share, first, last, time, found); };
    return searchAllShares<Purchase> (directory.shares(), addShare);
}

// Adds up the purchases of each share. In the list, those of the same share follow each other.
static std::vector<Purchase> addUpByShare (const std::vector<Purchase>& purchases, int64_t newestDay)
{
    std::vector<Purchase> sums;
    for (const auto& purchase : purchases)
    {
        if (sums.empty() || sums.back().code != purchase.code)
            sums.push_back ({ .code = purchase.code });
        sums.back() += purchase;
        if (purchase.day == newestDay)
            sums.back().moneyOfNewestDay += purchase.money;
    }
    return sums;
}

// Removes purchases before the newest day, except those by buyers with success in the medium term. Success in the short term is outdated.
static void removeOutdated (std::vector<Purchase>& purchases, int64_t newestDay)
{
    std::erase_if (purchases, [&] (const Purchase& purchase) { return purchase.day != newestDay && ! purchase.meetsSecondCondition; });
    for (auto& purchase : purchases)
        if (purchase.day != newestDay)
            purchase.meetsFirstCondition = false;
}

// The shares that one kind of buyer bought lately, each with the sum of its purchases. Of the main force, only the newest day counts.
std::vector<Purchase> Buyers::pool (Buyer kind, int64_t time) const
{
    const auto newestDay = kind == Buyer::seats ? newestDayWithSeats (time) : midnightOf (newestDayWithTrade (time));
    const int dayCount = kind == Buyer::mainForce ? 1 : 20;
    const auto firstDay = midnightOf (std::max (0, tradingDayNumber (newestDay) - dayCount + 1));
    auto latestPurchases = purchases (kind, firstDay, newestDay, time);
    if (kind == Buyer::seats)
        removeOutdated (latestPurchases, newestDay);
    return addUpByShare (latestPurchases, newestDay);
}

// What northbound investors (who buy through Hong Kong) bought is published on the next day.
static bool isNorthboundTradeKnown (const DayBar& bar, int64_t time) { return bar.traded && bar.day > 0 && bar.day < tradingDayNumber (time); }

// Who bought a share on a day, as far as it is known at `time`: a sum of flags.
int Buyers::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    constexpr int northboundFlag = 32, seatsFlag = 64, mainForceFlag = 128, executivesFlag = 256;
    int flags = 0;
    if (isNorthboundTradeKnown (bar, time) && haveNorthboundInvestorsBought (share, bar.day - 1, bar.day)) flags += northboundFlag;
    if (purchaseOf (Buyer::seats, share, bar, time)) flags += seatsFlag;
    if (purchaseOf (Buyer::mainForce, share, bar, time)) flags += mainForceFlag;
    if (purchaseOf (Buyer::executives, share, bar, time)) flags += executivesFlag;
    return flags;
}
} // namespace market
