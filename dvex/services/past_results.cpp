// What became of past picks: of signals, combinations and strategies, and of shares that some kind of investors bought.
#include <dvex/bxzj.h>
#include <dvex/lrcl.h>
#include <dvex/yjsd.h>

#include <algorithm>
#include <ranges>
#include <set>

#include "market/Averages.h"
#include "market/Buyers.h"
#include "market/ShareFigures.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
using market::Buyer;
using market::Exchange;
using market::Signals;
using qzxg::StrategyPool;
using Picks = std::vector<Signals::Pick>;

constexpr int quietDaysBeforePick = 10;                  // a share that was picked on one of these days isn't picked anew
constexpr int withinOneDay = 1, withinFiveDays = 5;      // in which a share gives all signals of a combination
constexpr size_t daysOfAverage = 20;                     // a price above the average of these days is rising
enum { in3Days, in10Days, in20Days };                    // the places in Signals::Outcome

// The days whose picks a page shows, and the latest trading day that is over: until then, it is known what became of the picks.
struct Days
{
    int64_t first = 0, last = 0, lastClosedDay = 0;
    bool isEmpty() const { return first > last; }
    void makeEmpty() { last = first - 1; }
    int64_t shownEnd() const { return isEmpty() ? first : last; }
    bool operator== (const Days&) const = default;
};

// Which page of a list of past picks a user looks at. `start` and `end` are dates, or empty.
struct PageRequest { std::string start, end; qzxg::PastResultOrder order; bool isDescending; int page, pageSize; };

// The trading day that lies `count` trading days before `day`, or the first one of the exchange's history, if that is later.
int64_t tradingDayBefore (const Library& library, int64_t day, int count)
{
    const int firstOfHistory = market::tradingDayNumber (library.exchange.tradingDays().front());
    return market::midnightOf (std::max (firstOfHistory, market::tradingDayNumber (day) - count));
}

// The days whose picks a page asks for, or the latest month if it names none.
Days daysAskedFor (const Library& library, const PageRequest& request)
{
    constexpr int64_t longestRange = 366 * market::secondsPerDay;
    Days days;
    days.lastClosedDay = lastClosedDay (library.exchange);
    days.last = request.end.empty() ? days.lastClosedDay : std::min (days.lastClosedDay, market::parseTime (request.end));
    days.first = request.start.empty() ? market::monthsBefore (days.last, 1) : market::parseTime (request.start);
    const bool isUnreadable = days.first <= 0 || days.last <= 0, isTooLong = days.last - days.first > longestRange;
    if (isUnreadable || isTooLong)
        days.makeEmpty();
    return days;
}

using FindPicks = std::function<Picks (Library&, const Days&)>;

// Whether a share was already picked in the 10 trading days before. The picks are sorted by share and day.
bool isRepeated (const Picks& picks, size_t index)
{
    if (index == 0 || picks[index].code != picks[index - 1].code)
        return false;
    return market::tradingDayNumber (picks[index].day) - market::tradingDayNumber (picks[index - 1].day) <= quietDaysBeforePick;
}

// Makes a search that picks a share only if it wasn't picked in the 10 trading days before.
FindPicks withoutRepeats (const FindPicks& findPicks)
{
    return [findPicks] (Library& library, const Days& days)
    {
        auto searchedDays = days;
        searchedDays.first = tradingDayBefore (library, days.first, quietDaysBeforePick);
        const auto picks = findPicks (library, searchedDays);
        Picks newPicks;
        for (size_t i = 0; i < picks.size(); ++i)
            if (picks[i].day >= days.first && ! isRepeated (picks, i))
                newPicks.push_back (picks[i]);
        return newPicks;
    };
}

void sortByCodeAndDay (Picks& picks) { std::ranges::sort (picks, {}, [] (const Signals::Pick& pick) { return std::tie (pick.code, pick.day); }); }

using PurchaseCondition = std::function<bool (const market::Purchase&)>;
const PurchaseCondition everyPurchase = [] (const market::Purchase&) { return true; }, noPurchase = [] (const market::Purchase&) { return false; };

// Picks each share on the days on which one kind of buyer bought it. Only purchases that meet the condition count.
Picks purchasesOf (Buyer buyer, const Library& library, const Days& days, const PurchaseCondition& condition)
{
    Picks picks;
    for (const auto& purchase : library.exchange.buyers().purchases (buyer, days.first, days.last, library.exchange.now()))
        if (condition (purchase))
            picks.push_back ({ purchase.code, purchase.day });
    return picks;
}

// Finds the condition on which a purchase brings a share into a pool (a list of shares). Each kind of buyer has two conditions of its own.
PurchaseCondition conditionOfPool (const std::string& pool)
{
    constexpr auto first = &market::Purchase::meetsFirstSearchCondition, second = &market::Purchase::meetsSecondSearchCondition;
    constexpr auto firstOrSecond = &market::Purchase::meetsAnyCondition;
    static const std::map<std::string, PurchaseCondition> conditions { { "基础", everyPurchase }, { "综合优选", &market::Purchase::isBestChoice },
        { "连续增持", first }, { "集中增持", second }, { "连续+集中", firstOrSecond },     // executives: first = one buys day after day, second = several buy
        { "短期", first },     { "中期", second },     { "短期+中期", firstOrSecond },     // brokers: first = successful for some days, second = for longer
        { "火速增持", first }, { "主导增持", second }, { "火速+主导", firstOrSecond } };   // large investors: first = they buy fast, second = they buy most
    const auto found = conditions.find (pool);
    return found != conditions.end() ? found->second : noPurchase;
}

// Picks each share that executives, brokers or large investors bought.
Picks picksOfAllBuyers (const Library& library, const Days& days)
{
    Picks all;
    for (const auto buyer : { Buyer::executives, Buyer::brokers, Buyer::largeInvestors })
        std::ranges::move (purchasesOf (buyer, library, days, everyPurchase), std::back_inserter (all));
    sortByCodeAndDay (all);
    return all;
}

// Picks the shares of which northbound investors had bought most, as was known at the close of each day.
Picks northboundPicks (const Library& library, const Days& days)
{
    const int firstDay = market::tradingDayNumber (days.first), lastDay = market::tradingDayNumber (days.last);
    Picks picks;
    for (int day = firstDay; day <= lastDay; ++day)
    {
        const auto midnight = market::midnightOf (day);
        for (const auto& code : library.exchange.buyers().northboundChoice (midnight + market::clock_times::close))
            picks.push_back ({ code, midnight });
    }
    sortByCodeAndDay (picks);
    return picks;
}

// Picks a share on the day on which it has given all these signals within some days. Before that, it must not have done so for 10 trading days.
Picks signalPicks (const Library& library, const std::vector<std::string>& codes, const std::vector<std::string>& signals, int withinDays,
                   const Days& days)
{
    return library.exchange.signals().firstDays (codes, signals, days.first, days.last, quietDaysBeforePick, withinDays);
}

// The shares from which a strategy picks: those that are in its pools now, or all shares if it has no pools.
std::vector<std::string> sharesOfStrategy (Library& library, StrategyPool strategy)
{
    static const std::map<StrategyPool, std::vector<const char*>> poolsOfStrategies {
        { StrategyPool::research, { "MuBiao_YB" } }, { StrategyPool::whiteHorse, { "MuBiao_BM" } },
        { StrategyPool::forecast, { "MuBiao_YQ" } }, { StrategyPool::basic, { "MuBiao_JC" } },
        { StrategyPool::combined, { "MuBiao_ZH" } }, { StrategyPool::choice, { "MuBiao_YB", "MuBiao_BM", "MuBiao_YQ", "MuBiao_JC" } } };
    const auto pools = poolsOfStrategies.find (strategy);
    if (pools == poolsOfStrategies.end())
        return allShareCodes (library.exchange);
    std::set<std::string> codes;
    for (const auto* name : pools->second)
        codes.merge (Pool::find (name)->codes (library));
    return { codes.begin(), codes.end() };
}

constexpr int daysOfMarginBuying = 3;                    // in a row, on which investors bought more of a share on credit than they paid back

// The days on which users learned that investors had bought a share on credit for three days in a row. The exchange publishes this a day later.
std::vector<int64_t> daysAfterMarginBuying (const std::vector<market::DayMargin>& margin)
{
    std::vector<int64_t> days;
    int daysInRow = 0;
    for (const auto& day : margin)
    {
        daysInRow = day.netBuying > 0 ? daysInRow + 1 : 0;
        if (daysInRow >= daysOfMarginBuying)
            days.push_back (market::midnightOf (market::tradingDayNumber (day.day) + 1));
    }
    return days;
}

// Whether a share closed above its average of 20 days on a day.
bool isAboveAverage (const std::vector<v1::HisQuote>& bars, int64_t day)
{
    const std::span barsUntilThen (bars.begin(), std::ranges::upper_bound (bars, day, {}, &v1::HisQuote::time));
    return barsUntilThen.size() >= daysOfAverage         // The average is free of rounding errors, so the close must be, too.
        && market::dropRoundingErrors (barsUntilThen.back().close) > market::averageClose (barsUntilThen, daysOfAverage);
}

// How many days must be read to know who bought in the days before this one. Two more are read in case a share was suspended.
int daysToRead (const Exchange& exchange, int64_t firstDay)
{
    return market::tradingDayNumber (exchange.currentDay()) - market::tradingDayNumber (firstDay) + daysOfMarginBuying + 2;
}

// Picks shares that investors have bought on credit for three days in a row, while the price is above its average of 20 days.
Picks marginPicks (const Library& library, const Days& days)
{
    const auto& exchange = library.exchange;
    const int marginDays = daysToRead (exchange, days.first);                            // counted back from today
    const auto priceDays = static_cast<size_t> (marginDays) + daysOfAverage;             // The first day, too, needs an average of the days before.
    Picks picks;
    for (const auto& code : allShareCodes (exchange))
    {
        auto candidates = daysAfterMarginBuying (exchange.figures().marginTrading (code, marginDays));
        std::erase_if (candidates, [&] (int64_t day) { return day < days.first || day > days.last; });
        if (candidates.empty())
            continue;
        const auto bars = exchange.dayBars (code, priceDays, days.last + market::secondsPerDay, market::Adjustment::forward);
        for (const auto day : candidates)
            if (isAboveAverage (bars, day))
                picks.push_back ({ code, day });
    }
    return picks;
}

// A share that was picked on a day, and what became of it.
struct PastPick { std::string code; int64_t day = 0; Signals::Outcome outcome; };
using PastPicks = std::vector<PastPick>;

// Finds the picks of some days, and what became of each.
PastPicks findPastPicks (Library& library, const Days& days, const FindPicks& findPicks)
{
    const auto picks = days.isEmpty() ? Picks() : findPicks (library, days);
    const auto outcomes = library.exchange.signals().outcomes (picks, days.lastClosedDay);
    PastPicks pastPicks;
    for (size_t i = 0; i < picks.size(); ++i)
        pastPicks.push_back ({ picks[i].code, picks[i].day, outcomes[i] });
    return pastPicks;
}

// Finds past picks, and keeps them for a user who sorts the list or turns its pages.
std::shared_ptr<const PastPicks> pastPicksOf (Library& library, const std::string& nameOfList, const Days& days, const FindPicks& findPicks)
{
    static KeptResults<std::pair<std::string, Days>, std::shared_ptr<const PastPicks>> lastLists;
    return lastLists.get ({ nameOfList, days }, [&] { return std::make_shared<const PastPicks> (findPastPicks (library, days, findPicks)); });
}

// The figure of a pick by which the user sorts the list.
double sortedFigure (const PastPick& pick, qzxg::PastResultOrder order)
{
    using enum qzxg::PastResultOrder;
    switch (order)
    {
        case gain3:       return pick.outcome.gain[in3Days];
        case gain10:      return pick.outcome.gain[in10Days];
        case gain20:      return pick.outcome.gain[in20Days];
        case amplitude3:  return pick.outcome.amplitude[in3Days];
        case amplitude10: return pick.outcome.amplitude[in10Days];
        case amplitude20: return pick.outcome.amplitude[in20Days];
        case pickTime:    break;
    }
    return static_cast<double> (pick.day);
}

// A share that was picked, with its gain and its amplitude in the 3, 10 and 20 trading days afterwards.
json::Value pickRecord (const PastPick& pick)
{
    const auto &gain = pick.outcome.gain, &amplitude = pick.outcome.amplitude;
    return json::Object { { "marketCode", pick.code }, { "currentDates", market::timeText (pick.day + market::clock_times::close) },
                          { "zhangfu", rounded (gain[in20Days]) }, { "zhenfu", rounded (amplitude[in20Days]) },
                          { "zhangfu10", rounded (gain[in10Days]) }, { "zhenfu10", rounded (amplitude[in10Days]) },
                          { "zhangfu3", rounded (gain[in3Days]) }, { "zhenfu3", rounded (amplitude[in3Days]) } };
}

// Sorts past picks as the user wants it, and writes the page that he wants to see.
std::string pageOfPastPicks (const PastPicks& picks, const Days& days, const PageRequest& request)
{
    struct SortedPick { double figure; const PastPick* pick; };
    std::vector<SortedPick> sortedPicks;
    for (const auto& pick : picks)
        sortedPicks.push_back ({ sortedFigure (pick, request.order), &pick });
    if (request.isDescending)
        std::ranges::stable_sort (sortedPicks, std::greater(), &SortedPick::figure);
    else
        std::ranges::stable_sort (sortedPicks, std::less(), &SortedPick::figure);
    const std::ptrdiff_t pageSize = request.pageSize, picksBefore = (request.page - 1) * pageSize;
    json::Array list;
    for (const auto& [figure, pick] : sortedPicks | std::views::drop (picksBefore) | std::views::take (pageSize))
        list.add (pickRecord (*pick));
    return dataAnswer (json::Object { { "total", picks.size() }, { "pageNum", request.page }, { "startTime", market::timeText (days.first) },
                                      { "endTime", market::timeText (days.shownEnd()) }, { "list", list } });
}

// Answers a request with one page of a list of shares that were picked on past days. `selection` says which list, if the request has several.
void answerPastPicks (const std::string& call, const PageRequest& request, JsonCallback callback, const FindPicks& findPicks,
                      const std::string& selection = {})
{
    const Arguments argumentsForLog { selection, request.start, request.end, std::to_string (static_cast<int> (request.order)),
                                      request.isDescending ? "descending" : "ascending", std::to_string (request.page) };
    answer (call, argumentsForLog, std::move (callback), [=] (Library& library)
    {
        if (request.page < 1 || request.pageSize < 1)
            return refusal (400, "页码有误");
        const auto days = daysAskedFor (library, request);
        const auto picks = pastPicksOf (library, call + selection, days, findPicks);       // keeps the list under this name
        return pageOfPastPicks (*picks, days, request);
    });
}

// Makes a search of all shares for those that gave all these signals within some days.
FindPicks searchForSignals (const std::vector<std::string>& signals, int withinDays = withinOneDay)
{
    return [=] (Library& library, const Days& days) { return signalPicks (library, allShareCodes (library.exchange), signals, withinDays, days); };
}

// Makes a search for what one kind of buyer bought, as far as it belongs to the pool with this name.
FindPicks searchForPurchases (Buyer buyer, const std::string& poolName)
{
    const auto condition = conditionOfPool (poolName);
    return withoutRepeats ([=] (Library& library, const Days& days) { return purchasesOf (buyer, library, days, condition); });
}

// Makes a search for what a pool picked on past days. `choice` is what the user chose within the pool.
FindPicks searchOfPool (StrategyPool pool, const std::string& choice = {})
{
    if (pool == StrategyPool::contested)                 // what any kind of buyer bought, without a choice
        return withoutRepeats (picksOfAllBuyers);
    if (pool == StrategyPool::executives)
        return searchForPurchases (Buyer::executives, choice);
    if (pool == StrategyPool::seats)
        return searchForPurchases (Buyer::brokers, choice);
    if (pool == StrategyPool::mainForce)
        return searchForPurchases (Buyer::largeInvestors, choice);
    const std::vector<std::string> usualSignals { "放量上攻", "趋势共振" }, chosenSignals = runtime::split (choice, ",");   // of any other pool
    const auto signals = chosenSignals.empty() ? usualSignals : chosenSignals;
    return [=] (auto& library, const Days& days) { return signalPicks (library, sharesOfStrategy (library, pool), signals, withinFiveDays, days); };
}

// Picks the shares that meet all conditions of `screenShares` on the last day. The conditions are fixed, as an example of a strategy.
Picks picksByConditions (const Library& library, const Days& days)
{
    const auto sharesLeftByEachCondition = screenShares (library.exchange, days.last);
    Picks picks;
    for (const auto& code : sharesLeftByEachCondition.back().codes)
        picks.push_back ({ code, days.last });
    return picks;
}

// Makes a search for the past picks of a strategy, or for shares that gave some signals.
FindPicks searchFor (const std::string& strategyOrSignals)
{
    static const std::map<std::string, FindPicks> strategies {
        { "融资策略", withoutRepeats (marginPicks) }, { "北向优选", withoutRepeats (northboundPicks) }, { "条件选股", picksByConditions },
        { "研报", searchOfPool (StrategyPool::research) }, { "白马", searchOfPool (StrategyPool::whiteHorse) },
        { "预期", searchOfPool (StrategyPool::forecast) }, { "基础", searchOfPool (StrategyPool::basic) },
        { "综合", searchOfPool (StrategyPool::combined) }, { "放量上攻,趋势共振", searchOfPool (StrategyPool::choice) } };    // named after its signals
    const auto strategy = strategies.find (strategyOrSignals);
    if (strategy != strategies.end())
        return strategy->second;
    const auto signals = runtime::split (strategyOrSignals, ",");
    return searchForSignals (signals, signals.size() > 1 ? withinFiveDays : withinOneDay);   // several signals rarely come on the same day
}

constexpr int followedDays = 20;                         // trading days after a pick

// Whether a share was suspended on one of the days that followed its pick.
bool wasSuspendedAfter (const Exchange& exchange, const PastPick& pick)
{
    const auto end = market::midnightOf (market::tradingDayNumber (pick.day) + followedDays) + market::secondsPerDay;
    return exchange.dayBars (pick.code, followedDays + 1, end)[0].time != pick.day;
}

// The pick at a place of the list, or the next one whose share was traded on all days afterwards.
const PastPick& findExample (const Exchange& exchange, const PastPicks& picks, size_t place)
{
    while (place + 1 < picks.size() && wasSuspendedAfter (exchange, picks[place]))
        ++place;
    return picks[place];
}

// Two picks with their charts: one from the middle of the list, and one near the worst.
json::Array exampleRecords (Library& library, const PastPicks& worstFirst)
{
    json::Array records;
    if (worstFirst.empty())
        return records;
    const size_t middle = worstFirst.size() / 2, nearWorst = worstFirst.size() / 10;
    for (const size_t place : { middle, nearWorst })
    {
        const auto& pick = findExample (library.exchange, worstFirst, place);
        records.add (json::Object { { "day", market::dateText (pick.day) }, { "change", pick.outcome.change[in20Days] },
                                    { "highest", pick.outcome.gain[in20Days] }, { "share", makeBars (library, pick.code, pick.day, followedDays) } });
    }
    return records;
}

// How much an index changed in the 20 trading days after a day, in percent. `bars` are its latest days.
double indexChangeAfter (int64_t day, const std::vector<v1::HisQuote>& bars)
{
    const auto bar = std::ranges::lower_bound (bars, day, {}, &v1::HisQuote::time);
    return bars.end() - bar > followedDays ? 100 * (bar[followedDays].close / bar->close - 1) : 0;
}
}

struct IndexComparison { double averageIndexChange, picksAheadOfIndex; };        // both in percent; NaN without picks, which answers leave out

// How the index did on average in the 20 trading days after each pick, and how many of the picks did better.
IndexComparison compareWithIndex (const market::Exchange& exchange, const PastPicks& picks, int64_t midnightOfLastDay)
{
    constexpr size_t indexDays = 70;                     // more than a month of picks and the 20 trading days after it
    const auto indexBars = exchange.dayBars ("SH000001", indexDays, midnightOfLastDay + market::secondsPerDay);
    double sumOfIndexChanges = 0;
    int picksAheadOfIndex = 0;
    for (const auto& pick : picks)
    {
        const double indexChange = indexChangeAfter (pick.day, indexBars);
        sumOfIndexChanges += indexChange;
        if (pick.outcome.change[in20Days] > indexChange)
            ++picksAheadOfIndex;
    }
    const auto count = static_cast<double> (picks.size());
    return { sumOfIndexChanges / count, 100 * picksAheadOfIndex / count };
}

// The latest month for whose picks it is known how they did in the 20 trading days afterwards.
static Days latestMonthWithResults (const Library& library)
{
    const auto lastClosed = lastClosedDay (library.exchange), lastPickDay = tradingDayBefore (library, lastClosed, followedDays);
    return { .first = market::monthsBefore (lastPickDay, 1), .last = lastPickDay, .lastClosedDay = lastClosed };
}

static double changeIn20Days (const PastPick& pick) { return pick.outcome.change[in20Days]; }

// Tells how the shares that a strategy picked in a month, or that gave some signals, did in the 20 trading days afterwards, compared with the index.
json::Value makeTrackRecord (Library& library, const std::string& strategyOrSignals)
{
    const auto month = latestMonthWithResults (library);
    const auto nameOfList = "track record of " + strategyOrSignals;               // The picks are kept under this name.
    const auto picks = pastPicksOf (library, nameOfList, month, searchFor (strategyOrSignals));
    const auto comparison = compareWithIndex (library.exchange, *picks, month.lastClosedDay);
    auto worstFirst = *picks;
    std::ranges::stable_sort (worstFirst, {}, changeIn20Days);
    const json::Array changes (worstFirst | std::views::transform (changeIn20Days) | std::views::transform (rounded));
    return json::Object { { "first", market::dateText (month.first) }, { "last", market::dateText (month.last) }, { "changes", changes },
                          { "index", comparison.averageIndexChange }, { "better", comparison.picksAheadOfIndex },
                          { "examples", exampleRecords (library, worstFirst) } };
}
}

using namespace service;

// 历史战绩: answers with the past picks of one signal, and what became of them.
void qzxg::QZdata_getLiShiZhanJi (const std::string& name, const std::string& start, const std::string& end, PastResultOrder order,
                                  bool descending, JsonCallback callback, int page, int pageSize)
{
    const auto signal = runtime::decoded (name), cacheKey = signal;
    const PageRequest request { start, end, order, descending, page, pageSize };
    answerPastPicks ("qzxg::QZdata_getLiShiZhanJi", request, std::move (callback), searchForSignals ({ signal }), cacheKey);
}

// Answers with the past picks of a strategy pool, and what became of them. The user's choice within the pool is a name, or a list of signals.
void qzxg::QZdata_get20CeLueXuanGu (StrategyPool pool, const std::string& encodedChoice, const std::string& start, const std::string& end,
                                    PastResultOrder order, bool descending, JsonCallback callback, int page, int pageSize)
{
    const auto choice = runtime::decoded (encodedChoice), cacheKey = std::to_string (static_cast<int> (pool)) + " " + choice;
    const PageRequest request { start, end, order, descending, page, pageSize };
    answerPastPicks ("qzxg::QZdata_get20CeLueXuanGu", request, std::move (callback), searchOfPool (pool, choice), cacheKey);
}

// Answers with the shares that executives, brokers or large investors bought on past days. One of the three is enough, despite the name.
void qzxg::QZdata_get20Intersection (const std::string& start, const std::string& end, PastResultOrder order, bool descending,
                                     JsonCallback callback, int page, int pageSize)
{
    answerPastPicks ("qzxg::QZdata_get20Intersection", { start, end, order, descending, page, pageSize }, std::move (callback),
                     withoutRepeats (picksOfAllBuyers));
}

// The past picks of one of the program's combinations: shares that gave all of its signals within five days.
void yjsd::getHistoryResult (TypeGroup combination, const std::string& start, const std::string& end, qzxg::PastResultOrder order,
                             bool descending, JsonCallback callback, int page, int pageSize)
{
    static const std::vector<std::string> combinations[] {
        { "蓝变粉" }, { "蓝变粉", "站上中轨" }, { "蓝变粉", "站上中轨", "吸筹完毕" }, { "蓝变粉", "站上中轨", "开始进场" },
        { "蓝变粉", "开始进场", "吸筹完毕" }, { "蓝变粉", "中期彩带蓝变粉" } };
    const auto number = static_cast<size_t> (combination);               // For an unknown number, nothing is found.
    const auto signals = number < std::size (combinations) ? combinations[number] : std::vector<std::string>();
    answerPastPicks ("yjsd::getHistoryResult", { start, end, order, descending, page, pageSize }, std::move (callback),
                     searchForSignals (signals, withinFiveDays), std::to_string (number));        // The number is the cache key.
}

// 北向优选: the past picks by northbound money, and what became of them.
void bxzj::getHistoryResult (const std::string& start, const std::string& end, qzxg::PastResultOrder order, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    const PageRequest request { start, end, order, descending, page, pageSize };
    answerPastPicks ("bxzj::getHistoryResult", request, std::move (callback), withoutRepeats (northboundPicks));
}

// 融资策略: the past picks by buying on credit, and what became of them.
void lrcl::getHistoryResult (const std::string& start, const std::string& end, qzxg::PastResultOrder order, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    answerPastPicks ("lrcl::getHistoryResult", { start, end, order, descending, page, pageSize }, std::move (callback), withoutRepeats (marginPicks));
}
