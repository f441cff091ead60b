#include "Buyers.h"

#include <algorithm>
#include <numeric>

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
    size_t   executives = 0, postOfFirst = 0;
    int      firstDay = 0, lastDay = 0;
    bool     areBuying = false;

    bool   includes (int day) const { return day >= firstDay && day <= lastDay; }
    size_t postOf (size_t executive) const { return (postOfFirst + executive) % posts.size(); }
};

// One share shows users an example of each kind of purchase. All kinds of buyers buy it on the day before the exchange was started.
bool isExample (const Share& share) { return share.scenario == Scenario::limitBroken; }
bool isExampleForUsers (const DailyModel& model, const Share& share, int day) { return isExample (share) && day == model.programStartDay - 1; }
bool hasExamplePurchase (const DailyModel& m, const Share& s, int day) { return isExampleForUsers (m, s, day) || isExampleForUsers (m, s, day - 1); }

int randomByte (uint64_t bits, int number) { return static_cast<int> (bits >> 8 * number & 0xff); }

// Makes up what the executives of a company plan to trade within ten days: mostly nothing, sometimes a sale, and seldom purchases.
ExecutivePlan makeUpPlan (uint64_t bits, int firstOfTenDays)
{
    const auto choice = bits % 200;                      // 0 to 2: they buy; 3 to 11: they sell; from 12 on: nothing
    const bool areBuying = choice < 3, areSelling = choice >= 3 && choice < 12;
    if (! areBuying && ! areSelling) return {};
    const int firstDay = firstOfTenDays + randomByte (bits, 2) % 6;
    ExecutivePlan plan { .bits = bits, .executives = 1, .postOfFirst = (bits >> 24) % posts.size(), .firstDay = firstDay, .lastDay = firstDay };
    plan.areBuying = areBuying;
    if (choice == 0) plan.lastDay += 1 + randomByte (bits, 4) % 3;       // one buys on several days
    if (choice == 1) plan.executives += 1 + (bits >> 32) % 3;            // several buy on one day
    return plan;
}

// What the executives of a company plan to trade in the ten days that `day` belongs to. On a day with an example for users, one executive buys.
ExecutivePlan planOf (const DailyModel& model, const Share& share, int day)
{
    const int period = day / ExecutivePlan::dayCount;
    const auto bits = randomBits (model.seedOf (share), Subject::plans, bitsOf (period));
    if (hasExamplePurchase (model, share, day))
        return { .bits = bits, .executives = 1, .firstDay = day, .lastDay = day, .areBuying = true };
    return makeUpPlan (bits, period * ExecutivePlan::dayCount);
}

// The Chinese character at a place in a text. After the last one, the text begins again.
std::string characterAt (size_t place, std::string_view text) { return std::string (text.substr (place % (text.size() / 3) * 3, 3)); }

// Makes up the Chinese name of the executive who has a post in a company: a family name and two more characters.
std::string executiveName (const Share& share, size_t post)
{
    constexpr std::string_view familyNames = "王李张刘陈杨赵黄周吴徐孙胡朱高林何郭马罗梁宋郑谢韩唐冯于董萧程曹袁邓许傅沈曾彭吕苏卢蒋蔡贾丁魏薛叶阎余潘杜戴夏钟汪田任姜";
    constexpr std::string_view secondCharacters = "建文晓志思静明雨海国永丽俊春庆嘉立宏世玉家子秀光兴德", thirdCharacters = "国博岚强远宜哲桐平军华梅峰林芳琪伟涛杰珍辉轩英荣成敏";
    constexpr size_t familyNameCount = 60, characterCount = 26, largePrime = 7919;       // so that colleagues aren't named alike
    const auto numberOfExecutive = static_cast<size_t> (share.number) * posts.size() + post;
    const auto numberOfName = numberOfExecutive * largePrime;
    const auto family = numberOfName % familyNameCount, givenName = numberOfName / familyNameCount;
    const auto second = givenName % characterCount, third = givenName / characterCount % characterCount;
    return characterAt (family, familyNames) + characterAt (second, secondCharacters) + characterAt (third, thirdCharacters);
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

// Invents a number: the part of a company's shares that northbound investors (who buy through Hong Kong) hold at the end of a day.
double Buyers::northboundPart (const Share& share, int day) const
{
    constexpr double alwaysHeld = 0.01, mostBeyondThat = 0.07;
    const auto seed = model.seedOf (share);
    const double changingPart = std::min (mostBeyondThat, 1.5 * DailyModel::usualTurnover (share));      // small if the share is seldom traded
    const double steadyPart = alwaysHeld + (mostBeyondThat - changingPart) * randomFraction (seed, Subject::holding);  // both parts: up to 8%
    return steadyPart + changingPart * slowlyChangingFraction (seed, Subject::holding, model.latestTradingDay (share, day));
}

// Whether northbound investors hold clearly more of a share at the end of a day than at the end of an earlier one.
bool Buyers::haveNorthboundInvestorsBought (const Share& share, int earlierDay, int day) const
{
    constexpr double clearlyMore = 0.003;                // of the company's circulating shares
    return share.isInStockConnect && northboundPart (share, day) - northboundPart (share, earlierDay) > clearlyMore;
}

// The codes of the shares that northbound investors (who buy through Hong Kong) have bought within the last five days, as known at `time`.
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
    const auto trade = progress == wholeDay ? ShareSnapshot { .amount = bar.amount, .flows = model.flowsOf (share, bar) }
                                            : shares.snapshot (share, bar.day, progress, ShareDays::withFlows);  // adds up the minutes so far
    const auto bought = trade.flows[superLargeIn] + trade.flows[largeIn], sold = trade.flows[superLargeOut] + trade.flows[largeOut];
    const auto inYuan = [yuanPerUnit = bar.units.amountToYuan (1)] (int64_t amount) { return yuanPerUnit * static_cast<double> (amount); };
    return { .bought = inYuan (bought), .netPurchase = inYuan (bought - sold), .amountOfAll = inYuan (trade.amount) };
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

// Which part of a company's shares was traded on a day. If it is small, it is only estimated, which is faster.
static double turnoverOf (const DailyModel& model, const Share& share, const DayBar& bar)
{
    const double traded = static_cast<double> (bar.units.lotsToShares (bar.lots));
    const double estimate = traded / share.circulatingShares;
    if (estimate < 0.04) return estimate;
    return traded / model.circulatingShares (share, bar.day);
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
static constexpr PublicationRule ruleForLargeMoves { false, 0.15, 0.3, 0.3, "日涨幅达15%", "日跌幅达15%", "日振幅值达30%", "日换手率达30%" };

// Why the exchange publishes who traded most of a share on a day; null: it doesn't.
const char* Buyers::reasonToPublishTraders (const Share& share, const DayBar& bar) const
{
    if (! bar.traded || bar.previousClose <= 0)
        return nullptr;
    const auto& rule = share.limitPercent == 20 ? ruleForLargeMoves : usualRule;
    const double change = rule.comparesWithIndex ? deviationFromIndex (share, bar) : bar.change();
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    if (change >= rule.change) return rule.riseText;
    if (change <= -rule.change) return rule.fallText;
    if (range >= rule.range) return rule.rangeText;
    if (turnoverOf (model, share, bar) >= rule.turnover) return rule.turnoverText;
    return isExampleForUsers (model, share, bar.day) ? "重点监控证券" : nullptr;            // "closely watched": an example that users always find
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

// Makes up the five branches of brokers that bought or sold most of a share on a day, the largest first.
static std::vector<ShareWithSeats::Seat> makeUpSeats (uint64_t seedOfShare, const DayBar& bar, const Flows& flows, Side side)
{
    const auto largestOrders = flows[side == buyers ? superLargeIn : superLargeOut];
    double moneyLeft = 0.9 * bar.units.amountToYuan (largestOrders);
    std::vector<ShareWithSeats::Seat> seats;
    for (uint64_t attempt = 0; seats.size() < 5; ++attempt)
    {
        const auto uniqueNumber = bitsOf (bar.day) * 64 + 2 * attempt + side;    // differs between days, attempts and sides
        const auto bits = randomBits (seedOfShare, Subject::seatNames, uniqueNumber);
        const auto name = makeUpSeatName (bits, side);
        if (isListed (name, seats))                      // the next attempt makes up another name
            continue;
        const double partOfMoneyLeft = 0.2 + 0.25 * randomFraction (randomBits (bits));
        const double money = std::floor (moneyLeft * partOfMoneyLeft);
        seats.push_back ({ name, money });
        moneyLeft -= money;
    }
    std::ranges::stable_sort (seats, std::greater(), &ShareWithSeats::Seat::money);
    return seats;
}

// The five trading seats (branches of brokers) that bought most of a share on a day, then the five that sold most, with money below 0.
static std::vector<ShareWithSeats::Seat> largestSeats (uint64_t seedOfShare, const DayBar& bar, const Flows& flows)
{
    auto seats = makeUpSeats (seedOfShare, bar, flows, buyers);
    for (const auto& [name, money] : makeUpSeats (seedOfShare, bar, flows, sellers))
        seats.push_back ({ name, -money });
    return seats;
}

// Adds the days from `first` to `last` for which the exchange publishes the largest traders of a share: branches of brokers, called seats.
void Buyers::addDaysWithSeats (const Share& share, int first, int last, std::vector<ShareWithSeats>& list) const
{
    for (const auto& bar : model.days (share, first, last))
    {
        const auto* reason = reasonToPublishTraders (share, bar);
        if (reason == nullptr)
            continue;
        const auto flows = model.flowsOf (share, bar);
        const double traded = static_cast<double> (bar.units.lotsToShares (bar.lots));
        list.push_back ({ .code = share.info->code, .day = midnightOf (bar.day), .reason = reason, .price = bar.units.priceToYuan (bar.close),
                          .change = 100 * bar.change(), .turnover = 100 * traded / model.circulatingShares (share, bar.day),
                          .amount = bar.units.amountToYuan (bar.amount), .mainForceNet = bar.units.amountToYuan (mainForceNetOf (flows)),
                          .seats = largestSeats (model.seedOf (share), bar, flows) });
    }
}

// The shares for which the exchange published who traded most on a day (the "seats"). The share with the largest amount comes first.
std::vector<ShareWithSeats> Buyers::sharesWithSeats (int64_t day) const
{
    const int first = tradingDayNumber (day), last = first;
    const auto addShare = [&] (const Share& share, std::vector<ShareWithSeats>& found) { addDaysWithSeats (share, first, last, found); };
    auto list = searchAllShares<ShareWithSeats> (directory.shares(), addShare);
    std::ranges::stable_sort (list, std::greater(), &ShareWithSeats::amount);
    return list;
}

// The days on which the exchange published who traded most of a share (the "seats"), the oldest first.
std::vector<ShareWithSeats> Buyers::daysWithSeats (const std::string& code, int64_t firstMidnight, int64_t lastMidnight) const
{
    const auto* share = findAShare (directory, code);
    if (share == nullptr)
        return {};
    const int first = std::max (0, tradingDayNumber (firstMidnight)), last = tradingDayNumber (lastMidnight);   // at a weekend: Friday
    cacheIndexChanges (first, last);                     // seats are published if a share moved unlike its index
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
std::vector<Swing> Buyers::swings (int64_t firstMidnight, int64_t lastMidnight, const std::string& code) const
{
    constexpr int daysBefore = 12;                       // searched, too: each swing begins after the last one. Swings on these days are erased below
    const int first = std::max (0, firstTradingDayFrom (firstMidnight) - daysBefore), last = tradingDayNumber (lastMidnight);
    cacheIndexChanges (first, last);
    const auto addShare = [&] (const Share& share, std::vector<Swing>& found) { addSwings (share, first, last, found); };
    std::vector<Swing> list;
    if (code.empty())
        list = searchAllShares<Swing> (directory.shares(), addShare);
    else if (const auto* share = findAShare (directory, code))
        addShare (*share, list);
    std::erase_if (list, [&] (const Swing& swing) { return swing.day < firstMidnight; });        // those found in `daysBefore`
    return list;
}

// The latest day whose trade has begun by `time`: this happens when the opening auction ends.
static int numberOfNewestDayWithTrade (int64_t time) { return std::max (0, tradingDayNumber (time - clock_times::auctionEnd)); }

// Makes up what an executive bought or sold on a day, at the opening price.
static ExecutiveTrade makeUpTrade (const ExecutivePlan& plan, const Share& share, const DayBar& bar, size_t post)
{
    const auto hundreds = 50 + randomBits (plan.bits, bitsOf (bar.day), post) % 5000;
    const double shareCount = 100 * static_cast<double> (hundreds);
    return { .code = share.info->code, .day = midnightOf (bar.day), .name = executiveName (share, post), .post = posts[post],
             .shares = plan.areBuying ? shareCount : -shareCount, .price = bar.units.priceToYuan (bar.open) };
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

// Whether the executives of a company surely trade nothing in the ten days that a day belongs to.
static bool isPlanEmpty (const DailyModel& m, const Share& s, int day) { return ! isExample (s) && planOf (m, s, day).executives == 0; }
static int lastOfTenDays (int day) { return day - day % ExecutivePlan::dayCount + ExecutivePlan::dayCount - 1; }

// Adds what the executives of a company traded from one day to another, the oldest trade first. They plan their trade for ten days at a time.
void Buyers::addExecutiveTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& list) const
{
    while (first <= last)
    {
        const int lastOfPlan = std::min (last, lastOfTenDays (first));
        if (! isPlanEmpty (model, share, first))         // most plans are empty
            for (const auto& bar : model.days (share, first, lastOfPlan))
                std::ranges::move (executiveTradesOn (model, share, bar), std::back_inserter (list));
        first = lastOfPlan + 1;
    }
}

// What the executives of all companies traded of their shares from a day up to now, the newest day first.
std::vector<ExecutiveTrade> Buyers::executiveTrades (int64_t firstMidnight, int64_t now) const
{
    const int first = firstTradingDayFrom (firstMidnight), last = numberOfNewestDayWithTrade (now);
    const auto addShare = [&] (const Share& share, std::vector<ExecutiveTrade>& found) { addExecutiveTrades (share, first, last, found); };
    auto list = searchAllShares<ExecutiveTrade> (directory.shares(), addShare);
    std::ranges::stable_sort (list, std::greater(), &ExecutiveTrade::day);
    return list;
}

// What the executives of one company traded of its share from a day up to now, the newest trade first.
std::vector<ExecutiveTrade> Buyers::executiveTradesOf (const std::string& code, int64_t firstMidnight, int64_t now) const
{
    std::vector<ExecutiveTrade> list;
    if (const auto* share = findAShare (directory, code))
        addExecutiveTrades (*share, firstTradingDayFrom (firstMidnight), numberOfNewestDayWithTrade (now), list);
    std::ranges::reverse (list);
    return list;
}

// What one kind of buyer bought of a share on a day, as far as it is known at `time`.
std::optional<Purchase> Buyers::purchaseOf (Buyer kind, const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return {};
    if (kind == Buyer::largeInvestors)
        return purchaseOfMainForce (share, bar, time);
    return kind == Buyer::brokers ? purchaseOfSeats (share, bar, time) : purchaseOfExecutives (share, bar, time);
}

// What the main force (large investors) bought of a share on a day, if much more than it sold. Users can search by two conditions.
std::optional<Purchase> Buyers::purchaseOfMainForce (const Share& share, const DayBar& bar, int64_t time) const
{
    const auto trade = mainForceTrade (share, bar, time);
    if (trade.netPurchase <= 0.13 * trade.amountOfAll)
        return {};
    const bool hasBoughtVeryMuch = trade.netPurchase > 0.17 * trade.amountOfAll;
    const bool hasLedTheTrade = trade.bought > 0.29 * trade.amountOfAll;
    return Purchase { .day = midnightOf (bar.day), .money = trade.netPurchase,
                      .meetsFirstSearchCondition = hasBoughtVeryMuch, .meetsSecondSearchCondition = hasLedTheTrade };
}

// Adds what a seat (a broker's branch) spent on a share. Users can search for seats with success in the short or medium term, which is made up.
static void addSeat (const ShareWithSeats::Seat& seat, int day, Purchase& sum)
{
    constexpr int daysBetweenDraws = 60;                 // then it is drawn anew whether a seat has success
    const auto bits = randomBits (hashText (seat.name), Subject::seatSuccess, bitsOf (day / daysBetweenDraws));
    const bool hasShortTermSuccess = bits % 8 == 0, hasMediumTermSuccess = (bits >> 8) % 8 == 0;
    sum.money += seat.money;
    sum.meetsFirstSearchCondition |= hasShortTermSuccess;
    sum.meetsSecondSearchCondition |= hasMediumTermSuccess;
}

// What the largest buyers of a share spent on a day, if this has been published by `time`. Each buyer is a broker's branch, called a seat.
std::optional<Purchase> Buyers::purchaseOfSeats (const Share& share, const DayBar& bar, int64_t time) const
{
    if (reasonToPublishTraders (share, bar) == nullptr || midnightOf (bar.day) > newestDayWithSeats (time))
        return {};
    Purchase sum { .day = midnightOf (bar.day) };
    for (const auto& seat : makeUpSeats (model.seedOf (share), bar, model.flowsOf (share, bar), Side::buyers))
        if (seat.money > 0)
            addSeat (seat, bar.day, sum);
    if (isExampleForUsers (model, share, bar.day))       // users find it with both search conditions
        sum.meetsFirstSearchCondition = sum.meetsSecondSearchCondition = true;   // buyers with success in the short term, and in the medium term
    return sum;
}

static bool hasExecutiveBoughtOnDay (const std::string& name, const DailyModel& model, const Share& share, int day)
{
    for (const auto& bar : model.days (share, day, day))
        for (const auto& trade : executiveTradesOn (model, share, bar))
            if (trade.name == name && isPurchase (trade))
                return true;
    return false;
}

// What a company's executives bought on a day, if known at `time`. Users can search for purchases on two days in a row, or by several executives.
std::optional<Purchase> Buyers::purchaseOfExecutives (const Share& share, const DayBar& bar, int64_t time) const
{
    if (bar.day > numberOfNewestDayWithTrade (time))
        return {};
    auto purchases = executiveTradesOn (model, share, bar);
    std::erase_if (purchases, std::not_fn (isPurchase));
    if (purchases.empty())
        return {};
    Purchase sum { .day = midnightOf (bar.day) };
    for (const auto& purchase : purchases)
        sum.money += purchase.shares * purchase.price;
    // Purchases are made up so that either one executive buys on several days, or several on one day: the first purchase tells enough.
    sum.meetsFirstSearchCondition = hasExecutiveBoughtOnDay (purchases.front().name, model, share, bar.day - 1);
    sum.meetsSecondSearchCondition = purchases.size() > 1;               // by several executives
    return sum;
}

// Whether the main force (all who place large orders) bought clearly more of a share than it sold, on these days together.
bool Buyers::hasMainForceBought (const Share& share, std::span<const DayBar> days, int64_t time) const
{
    double netPurchase = 0, amountOfAll = 0;
    for (const auto& bar : days)
    {
        if (! bar.traded)
            continue;
        const auto trade = mainForceTrade (share, bar, time);
        netPurchase += trade.netPurchase;
        amountOfAll += trade.amountOfAll;
    }
    return netPurchase > 0.05 * amountOfAll;             // of everybody's trade
}

static std::span<const DayBar> selectDays (const std::vector<DayBar>& bars, int first, int last)
{
    return { std::ranges::lower_bound (bars, first, {}, &DayBar::day), std::ranges::upper_bound (bars, last, {}, &DayBar::day) };
}

static int firstOfFiveDays (int last) { return std::max (0, last - 4); }

// Adds a buyer's purchases of a share, as known at `time`. The best ones meet a condition while the main force (large investors) buys, too.
void Buyers::addPurchases (Buyer kind, const Share& share, int first, int last, int64_t time, std::vector<Purchase>& list) const
{
    const auto bars = model.days (share, firstOfFiveDays (first), last);                 // also the four days before each purchase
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
std::vector<Purchase> Buyers::purchases (Buyer kind, int64_t firstMidnight, int64_t lastMidnight, int64_t time) const
{
    constexpr int firstDayWithPurchases = 2;             // the two days before are left out, as they have no history to compare with
    const int first = std::max (firstDayWithPurchases, firstTradingDayFrom (firstMidnight)), last = tradingDayNumber (lastMidnight);
    if (kind == Buyer::brokers)                          // whether their trade was published depends on how a share moved compared with its index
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

// Removes purchases before the newest day, unless the broker had success in the medium term, which is users' second search condition.
static void removeOldPurchasesByUnsuccessfulBrokers (std::vector<Purchase>& purchases, int64_t newestDay)
{
    std::erase_if (purchases, [&] (const Purchase& purchase) { return purchase.day != newestDay && ! purchase.meetsSecondSearchCondition; });
    for (auto& purchase : purchases)
        if (purchase.day != newestDay)
            purchase.meetsFirstSearchCondition = false;  // success in the short term, which only counts on the newest day
}

// The shares that one kind of buyer bought lately, each with the sum of its purchases. Brokers' branches are called seats.
std::vector<Purchase> Buyers::latestPurchases (Buyer kind, int64_t time) const
{
    const auto newestMidnight = kind == Buyer::brokers ? newestDayWithSeats (time) : midnightOf (numberOfNewestDayWithTrade (time));
    const int dayCount = kind == Buyer::largeInvestors ? 1 : 20;
    const auto firstMidnight = midnightOf (std::max (0, tradingDayNumber (newestMidnight) - dayCount + 1));
    auto list = purchases (kind, firstMidnight, newestMidnight, time);
    if (kind == Buyer::brokers) removeOldPurchasesByUnsuccessfulBrokers (list, newestMidnight);     // users follow brokers with lasting success
    return addUpByShare (list, newestMidnight);
}

// Who bought a share on a day, as far as it is known at `time`: a sum of flags.
int Buyers::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    constexpr int northboundFlag = 32, brokersFlag = 64, largeInvestorsFlag = 128, executivesFlag = 256;
    int flags = 0;
    if (isNorthboundPurchaseKnown (share, bar, time)) flags += northboundFlag;
    if (purchaseOf (Buyer::brokers, share, bar, time)) flags += brokersFlag;
    if (purchaseOf (Buyer::largeInvestors, share, bar, time)) flags += largeInvestorsFlag;
    if (purchaseOf (Buyer::executives, share, bar, time)) flags += executivesFlag;
    return flags;
}
} // namespace market
