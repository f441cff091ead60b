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
    size_t   executives = 0, firstPost = 0;
    int      firstDay = 0, lastDay = 0;
    bool     areBuying = false;

    bool   includes (int day) const { return day >= firstDay && day <= lastDay; }
    size_t postOf (size_t executive) const { return (firstPost + executive) % posts.size(); }
};

// One share shows users an example of each kind of purchase. All kinds of buyers buy it on the day before the exchange was started.
bool isExample (const Share& share) { return share.scenario == Scenario::limitBroken; }
bool isExampleForUsers (const DailyModel& model, const Share& share, int day) { return isExample (share) && day == model.programStartDay - 1; }
bool hasExamplePurchase (const DailyModel& m, const Share& s, int day) { return isExampleForUsers (m, s, day) || isExampleForUsers (m, s, day - 1); }

int randomByte (uint64_t bits, int number) { return static_cast<int> (bits >> 8 * number & 0xff); }

// Makes up what the executives of a company plan to trade of its shares within ten days: mostly nothing, sometimes a
// sale, and seldom a purchase. All details follow from the random `bits`.
ExecutivePlan makeUpPlan (uint64_t bits, int firstOfTenDays)
{
    // A random number from 0 to 199 decides: with 0 to 2, they buy, with 3 to 11, they sell, and otherwise, do nothing.
    const auto choice = bits % 200;
    const bool areBuying = choice < 3, areTrading = choice < 12;
    if (! areTrading) return {};

    // Usually, one executive trades on one day. His post, such as chairman, is a random place in the list `posts`.
    const int day = firstOfTenDays + randomByte (bits, 2) % 6;
    const size_t post = (bits >> 24) % posts.size();
    ExecutivePlan plan { .bits = bits, .executives = 1, .firstPost = post, .firstDay = day, .lastDay = day, .areBuying = areBuying };

    // If the number is 0, he buys on two to four days running.
    if (choice == 0) plan.lastDay += 1 + randomByte (bits, 4) % 3;

    // If the number is 1, two to four executives buy on the same day.
    if (choice == 1) plan.executives += 1 + (bits >> 32) % 3;
    return plan;
}

// The plan that the executives of a company follow on a day when they trade its shares. Usually, they have a new plan
// for every ten days: one for days 0 to 9, the next for days 10 to 19.
ExecutivePlan planOf (const DailyModel& model, const Share& share, int day)
{
    const int period = day / ExecutivePlan::dayCount, firstDayOfPeriod = period * ExecutivePlan::dayCount;
    const auto bits = randomBits (model.seedOf (share), Subject::plans, bitsOf (period));

    // One share is an example for users: an executive always buys it on the day when the simulated exchange is started,
    // and on the day before. On these two days, the usual plan doesn't count.
    if (hasExamplePurchase (model, share, day))
        return { .bits = bits, .executives = 1, .firstDay = day, .lastDay = day, .areBuying = true };
    return makeUpPlan (bits, firstDayOfPeriod);
}

// The Chinese character at a place in a text. After the last one, the text begins again.
std::string characterAt (size_t place, std::string_view text) { return std::string (text.substr (place % (text.size() / 3) * 3, 3)); }

// Makes up the Chinese name of the executive who has a post in a company: a family name and two more characters. No two have the same.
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

// Invents which part of a company's shares northbound investors (who buy through Hong Kong) hold at the end of a day:
// from 0.01, which is one percent, to 0.08.
double Buyers::northboundPart (const Share& share, int day) const
{
    constexpr double alwaysHeld = 0.01, mostBeyondThat = 0.07;
    const auto seed = model.seedOf (share);

    // Northbound investors hold one part of the company's shares only at times. This is the most that this part can be:
    // the more a share is usually traded, the larger.
    const double largestChangingPart = std::min (mostBeyondThat, 1.5 * DailyModel::usualTurnover (share));

    // They hold another part all the time.
    const double steadyPart = alwaysHeld + (mostBeyondThat - largestChangingPart) * randomFraction (seed, Subject::holding);

    // While trade in the share is suspended, nothing changes: the latest day with trade counts.
    const int latestDayWithTrade = model.latestTradingDay (share, day);
    return steadyPart + largestChangingPart * slowlyChangingFraction (seed, Subject::holding, latestDayWithTrade);
}

// Whether northbound investors hold clearly more of a share at the end of a day than at the end of an earlier one.
bool Buyers::haveNorthboundInvestorsBought (const Share& share, int earlierDay, int day) const
{
    constexpr double clearlyMore = 0.003;                // of the company's circulating shares
    return share.isInStockConnect && northboundPart (share, day) - northboundPart (share, earlierDay) > clearlyMore;
}

// The codes of the shares that northbound investors (who buy through Hong Kong) have bought within five days, as far as
// this is known at `time`.
std::vector<std::string> Buyers::northboundChoice (int64_t time) const
{
    constexpr int daysOfChoice = 5;
    std::vector<std::string> codes;

    // What they hold at the end of a day is only published on the next one.
    const int latestPublishedDay = tradingDayNumber (time) - 1;

    // There must be an earlier day to compare with, and day 0 is the first that the exchange knows.
    if (latestPublishedDay < daysOfChoice)
        return codes;

    for (const auto& share : directory.shares())
        if (haveNorthboundInvestorsBought (share, latestPublishedDay - daysOfChoice, latestPublishedDay))
            codes.push_back (share.info->code);
    return codes;
}

// How much investors with large orders (the "main force") bought of a share on a day until `time`, how much of that is
// left after their sales, and how much everybody traded. All of this is in yuan.
Buyers::MainForceTrade Buyers::mainForceTrade (const Share& share, const DayBar& bar, int64_t time) const
{
    // The totals of a day that is over are known. On a day that still runs, the minutes so far are added up.
    const auto progress = progressAt (midnightOf (bar.day), time);
    const auto trade = progress == wholeDay ? ShareSnapshot { .amount = bar.amount, .flows = model.flowsOf (share, bar) }
                                            : shares.snapshot (share, bar.day, progress, ShareDays::withFlows);

    // `flows` tells for each size of orders how much money went in (purchases) and out (sales).
    const auto bought = trade.flows[superLargeIn] + trade.flows[largeIn], sold = trade.flows[superLargeOut] + trade.flows[largeOut];

    // Up to here, amounts are whole numbers of a unit that depends on the share.
    const double yuanPerUnit = bar.units.amountToYuan (1);
    const auto inYuan = [yuanPerUnit] (int64_t amount) { return yuanPerUnit * static_cast<double> (amount); };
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

// The exchange publishes who traded most of a share on a day if its price or its trade was unusual. This is the reason
// that it gives, as a text for users; null: it publishes nothing.
const char* Buyers::reasonToPublishTraders (const Share& share, const DayBar& bar) const
{
    if (! bar.traded || bar.previousClose <= 0)
        return nullptr;

    // Some shares may rise or fall by 20 percent a day, more than others: only larger moves are unusual for them.
    const auto& rule = share.limitPercent == 20 ? ruleForLargeMoves : usualRule;
    const double change = rule.comparesWithIndex ? deviationFromIndex (share, bar) : bar.change();
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    if (change >= rule.change) return rule.riseText;
    if (change <= -rule.change) return rule.fallText;
    if (range >= rule.range) return rule.rangeText;

    // The turnover is the part of the company's shares that was traded.
    if (turnoverOf (model, share, bar) >= rule.turnover) return rule.turnoverText;

    // One share is an example for users: on the day before the simulated exchange was started, it is published even
    // without a real reason. The text means "closely watched".
    return isExampleForUsers (model, share, bar.day) ? "重点监控证券" : nullptr;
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

// Makes up the five largest buyers or sellers of a share on a day, called seats, and the money that each of them
// traded. Most seats are branches of brokers, and some are institutions. The largest seat comes first.
static std::vector<ShareWithSeats::Seat> makeUpSeats (uint64_t seedOfShare, const DayBar& bar, const Flows& flows, Side side)
{
    // Together, the five seats get at most 90 percent of the money in the day's largest orders.
    const auto amountOfLargestOrders = flows[side == buyers ? superLargeIn : superLargeOut];
    double moneyLeft = 0.9 * bar.units.amountToYuan (amountOfLargestOrders);

    std::vector<ShareWithSeats::Seat> seats;
    for (uint64_t attempt = 0; seats.size() < 5; ++attempt)
    {
        // Each attempt has a number of its own, from which its random bits follow. A day has 64 numbers. As `side` is 0
        // for sellers and 1 for buyers, sellers get the even numbers, and buyers the odd ones.
        const auto numberOfAttempt = bitsOf (bar.day) * 64 + 2 * attempt + side;
        const auto bits = randomBits (seedOfShare, Subject::seatNames, numberOfAttempt);

        // No branch is listed twice: the next attempt makes up another name.
        const auto name = makeUpSeatName (bits, side);
        if (isListed (name, seats))
            continue;

        // The seat gets 20 to 45 percent of the money that is left. `bits` have chosen the name, so randomBits() turns
        // them into new random bits for the money.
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

// When the trade in a share is unusual, the exchange publishes its largest buyers and sellers of that day, called
// seats. This adds all such days from `first` to `last`.
void Buyers::addDaysWithSeats (const Share& share, int first, int last, std::vector<ShareWithSeats>& list) const
{
    for (const auto& bar : model.days (share, first, last))
    {
        const auto* reason = reasonToPublishTraders (share, bar);
        if (reason == nullptr)
            continue;

        // `flows` tell how much money large and small investors spent on the share, and received for it. Large
        // investors are called the main force: `mainForceNet` is how much more they spent than they received.
        const auto flows = model.flowsOf (share, bar);

        // The change of the price and the turnover (the part of all shares that was traded) are in percent.
        const double tradedShares = static_cast<double> (bar.units.lotsToShares (bar.lots));
        list.push_back ({ .code = share.info->code, .day = midnightOf (bar.day), .reason = reason, .price = bar.units.priceToYuan (bar.close),
                          .change = 100 * bar.change(), .turnover = 100 * tradedShares / model.circulatingShares (share, bar.day),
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

// When the trade in a share is unusual, the exchange publishes its largest buyers and sellers of that day, called
// seats. The result has one entry for each such day of this share, the oldest first.
std::vector<ShareWithSeats> Buyers::daysWithSeats (const std::string& code, int64_t firstMidnight, int64_t lastMidnight) const
{
    // There is nothing on B shares, which are traded in foreign money: only on the others, called A shares.
    const auto* share = findAShare (directory, code);
    if (share == nullptr)
        return {};

    // Only trading days have numbers. A Sunday has the number of the Friday before.
    const int first = std::max (0, tradingDayNumber (firstMidnight)), last = tradingDayNumber (lastMidnight);

    // Trade can be unusual because the share rose or fell much more than its index, which measures the whole market. To
    // save time, the index is computed for all days at once.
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

// Finds the swings of one share or, if `code` is empty, of all shares. B shares, traded in foreign money, have none.
std::vector<Swing> Buyers::findSwings (const std::string& code, int first, int last) const
{
    const auto addShare = [&] (const Share& share, std::vector<Swing>& found) { addSwings (share, first, last, found); };
    if (code.empty())
        return searchAllShares<Swing> (directory.shares(), addShare);
    std::vector<Swing> list;
    if (const auto* share = findAShare (directory, code))
        addShare (*share, list);
    return list;
}

// Finds swings: a share has a swing when it moves so far away from its index within two or three days that its company
// must explain the move. If `code` is empty, finds the swings of all shares.
std::vector<Swing> Buyers::swings (int64_t firstMidnight, int64_t lastMidnight, const std::string& code) const
{
    // No day belongs to two swings, so it depends on earlier swings where the next one begins. That's why the search
    // begins some days early.
    constexpr int daysBefore = 12;
    const int first = std::max (0, firstTradingDayFrom (firstMidnight) - daysBefore), last = tradingDayNumber (lastMidnight);
    cacheIndexChanges (first, last);
    auto list = findSwings (code, first, last);
    std::erase_if (list, [&] (const Swing& swing) { return swing.day < firstMidnight; });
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

// Adds what the executives of a company bought and sold of its shares from one day to another, the oldest trade first.
// They have a new plan for every ten days, so this goes from plan to plan.
void Buyers::addExecutiveTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& list) const
{
    while (first <= last)
    {
        const int lastDayOfPlan = std::min (last, lastOfTenDays (first));

        // Most plans are empty. Then the share's prices on these days aren't needed, which saves time.
        if (! isPlanEmpty (model, share, first))
            for (const auto& bar : model.days (share, first, lastDayOfPlan))
                std::ranges::move (executiveTradesOn (model, share, bar), std::back_inserter (list));
        first = lastDayOfPlan + 1;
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

// What one kind of buyer bought of a share on the day of `bar`. The result is empty if that is nothing, or not worth
// telling. `time` is the present time: if the day isn't over, only what is known by then counts.
std::optional<Purchase> Buyers::purchaseOf (Buyer kind, const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return {};

    // Large investors are also called the main force, and the branches of brokers are called seats.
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

// Whether the earlier purchases of a buyer were a success.
struct BuyerSuccess { bool inShortTerm, inMediumTerm; };

// Makes up whether the earlier purchases of a buyer were a success. The result is the same for 60 days.
static BuyerSuccess makeUpSuccess (const std::string& buyer, int day)
{
    constexpr int daysBetweenDraws = 60;
    const auto bits = randomBits (hashText (buyer), Subject::seatSuccess, bitsOf (day / daysBetweenDraws));
    return { .inShortTerm = bits % 8 == 0, .inMediumTerm = (bits >> 8) % 8 == 0 };
}

// Adds what one large buyer, called a seat, spent on a share to `sum`, the purchase of all its large buyers together.
// Users can search for purchases by buyers whose earlier purchases were a success.
static void addSeat (const ShareWithSeats::Seat& buyer, int day, Purchase& sum)
{
    const auto success = makeUpSuccess (buyer.name, day);
    sum.money += buyer.money;

    // The first condition of the search is success in the short term, and the second is success in the medium term.
    sum.meetsFirstSearchCondition |= success.inShortTerm;
    sum.meetsSecondSearchCondition |= success.inMediumTerm;
}

// Whether the exchange has published by `time` who traded most of a share on a day. This only follows unusual trade.
bool Buyers::areSeatsPublished (const Share& share, const DayBar& bar, int64_t time) const
{
    return reasonToPublishTraders (share, bar) != nullptr && midnightOf (bar.day) <= newestDayWithSeats (time);
}

// What the largest buyers of a share, called seats, spent on it on a day. The result is empty if that isn't published.
// Users can search for such purchases by two conditions: the buyers' success in the short term, and in the medium term.
std::optional<Purchase> Buyers::purchaseOfSeats (const Share& share, const DayBar& bar, int64_t time) const
{
    if (! areSeatsPublished (share, bar, time))
        return {};
    Purchase sum { .day = midnightOf (bar.day) };
    for (const auto& buyer : makeUpSeats (model.seedOf (share), bar, model.flowsOf (share, bar), Side::buyers))
        if (buyer.money > 0)
            addSeat (buyer, bar.day, sum);

    // One purchase is an example for users. It meets both conditions, so that every search finds it.
    if (isExampleForUsers (model, share, bar.day))
        sum.meetsFirstSearchCondition = sum.meetsSecondSearchCondition = true;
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

// What the executives of a company bought of its shares on a day, without what they sold.
static std::vector<ExecutiveTrade> executivePurchasesOn (const DailyModel& model, const Share& share, const DayBar& bar)
{
    auto trades = executiveTradesOn (model, share, bar);
    std::erase_if (trades, std::not_fn (isPurchase));
    return trades;
}

static double moneySpentOn (const std::vector<ExecutiveTrade>& purchases)
{
    double money = 0;
    for (const auto& purchase : purchases)
        money += purchase.shares * purchase.price;
    return money;
}

// What a company's executives spent on its shares on a day, as known at `time`. Empty if they bought none.
// Users can search for an executive who bought on two days in a row, or for several who bought on the same day.
std::optional<Purchase> Buyers::purchaseOfExecutives (const Share& share, const DayBar& bar, int64_t time) const
{
    if (bar.day > numberOfNewestDayWithTrade (time))
        return {};
    const auto purchases = executivePurchasesOn (model, share, bar);
    if (purchases.empty())
        return {};

    // Only an executive who buys alone can have bought on the day before, too: several buyers together always buy on a
    // single day. So it is enough to look at the first buyer.
    const bool hasBoughtTwoDaysInARow = hasExecutiveBoughtOnDay (purchases.front().name, model, share, bar.day - 1);
    const bool haveSeveralBought = purchases.size() > 1;
    return Purchase { .day = midnightOf (bar.day), .money = moneySpentOn (purchases),
                      .meetsFirstSearchCondition = hasBoughtTwoDaysInARow, .meetsSecondSearchCondition = haveSeveralBought };
}

// Whether the main force (investors with large orders) bought clearly more of a share than it sold, on all these days
// together: the difference must be more than 5 percent of what everybody traded (`amountOfAll`).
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
    return netPurchase > 0.05 * amountOfAll;
}

static std::span<const DayBar> selectDays (const std::vector<DayBar>& bars, int first, int last)
{
    return { std::ranges::lower_bound (bars, first, {}, &DayBar::day), std::ranges::upper_bound (bars, last, {}, &DayBar::day) };
}

static int firstOfFiveDays (int last) { return std::max (0, last - 4); }

// Whether a purchase is one of the best, which users can choose to see alone: it meets a search condition, and large
// investors (the main force) bought clearly more of the share than they sold, on that day and the four before together.
bool Buyers::isBestChoice (const Purchase& purchase, const Share& share, int day, const std::vector<DayBar>& bars, int64_t time) const
{
    return purchase.meetsAnyCondition() && hasMainForceBought (share, selectDays (bars, firstOfFiveDays (day), day), time);
}

// Adds what one kind of buyer, such as the company's executives, bought of a share on each day from `first` to `last`.
void Buyers::addPurchases (Buyer kind, const Share& share, int first, int last, int64_t time, std::vector<Purchase>& list) const
{
    // Each bar is a day. isBestChoice() also needs the four days before.
    const auto bars = model.days (share, firstOfFiveDays (first), last);
    for (const auto& bar : selectDays (bars, first, last))
        if (auto purchase = purchaseOf (kind, share, bar, time))
        {
            purchase->code = share.info->code;
            purchase->isBestChoice = isBestChoice (*purchase, share, bar.day, bars, time);
            list.push_back (std::move (*purchase));
        }
}

// Every purchase by one kind of buyer from one day to another, as far as it is known at `time`.
std::vector<Purchase> Buyers::purchases (Buyer kind, int64_t firstMidnight, int64_t lastMidnight, int64_t time) const
{
    // Days 0 and 1, the first that the exchange knows, are left out.
    constexpr int firstDayWithPurchases = 2;
    const int first = std::max (firstDayWithPurchases, firstTradingDayFrom (firstMidnight)), last = tradingDayNumber (lastMidnight);

    // Whether brokers' purchases are published also depends on how the indices moved on these days.
    if (kind == Buyer::brokers)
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

// Removes the purchases before the newest day, except those by brokers with success in the medium term.
static void removeOldPurchasesByUnsuccessfulBrokers (std::vector<Purchase>& purchases, int64_t newestDay)
{
    std::erase_if (purchases, [&] (const Purchase& purchase)
    {
        const bool hasMediumTermSuccess = purchase.meetsSecondSearchCondition;
        return purchase.day != newestDay && ! hasMediumTermSuccess;
    });
}

// Removes the mark for a broker's success in the short term from older purchases: it only counts on the newest day.
static void ignoreShortTermSuccessOfOldPurchases (std::vector<Purchase>& purchases, int64_t newestDay)
{
    // For purchases by brokers, the first search condition is success in the short term.
    for (auto& purchase : purchases)
        if (purchase.day != newestDay)
            purchase.meetsFirstSearchCondition = false;
}

// The newest day of which it is known at `time` what one kind of buyer bought.
int64_t Buyers::newestDayWithPurchases (Buyer kind, int64_t time) const
{
    // What brokers (also called seats) bought is only published when the day's trade ends.
    return kind == Buyer::brokers ? newestDayWithSeats (time) : midnightOf (numberOfNewestDayWithTrade (time));
}

// The first of `dayCount` trading days in a row that end with `lastDay`.
static int64_t firstOfDays (int dayCount, int64_t lastDay) { return midnightOf (std::max (0, tradingDayNumber (lastDay) - dayCount + 1)); }

// The shares that one kind of buyer bought lately, each with the sum of its purchases. For large investors, this is the
// newest day, and for others the newest 20 days.
std::vector<Purchase> Buyers::latestPurchases (Buyer kind, int64_t time) const
{
    const auto newestDay = newestDayWithPurchases (kind, time);
    const int dayCount = kind == Buyer::largeInvestors ? 1 : 20;
    auto list = purchases (kind, firstOfDays (dayCount, newestDay), newestDay, time);

    // Each purchase tells whether the broker's earlier purchases were a success: in the short term, and in the medium
    // term. Before the newest day, only success in the medium term counts, and purchases without it are left out.
    if (kind == Buyer::brokers)
    {
        removeOldPurchasesByUnsuccessfulBrokers (list, newestDay);
        ignoreShortTermSuccessOfOldPurchases (list, newestDay);
    }
    return addUpByShare (list, newestDay);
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
