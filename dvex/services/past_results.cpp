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

// Each purchase has two marks, which tell something else of each kind of buyer.
constexpr auto firstMark = &market::Purchase::meetsFirstSearchCondition, secondMark = &market::Purchase::meetsSecondSearchCondition;
constexpr auto atLeastOneOfBoth = &market::Purchase::meetsAnyCondition;
constexpr auto executiveBoughtTwoDaysInARow = firstMark, severalExecutivesBought = secondMark;
constexpr auto brokerHasShortTermSuccess = firstMark, brokerHasMediumTermSuccess = secondMark;
constexpr auto boughtFarMoreThanSold = firstMark, boughtMuchOfAllTrade = secondMark;

// The program lists shares that executives of companies, brokers or large investors have bought. Users choose among
// several such lists, called pools. This finds the condition that a purchase must meet to bring its share into a pool.
PurchaseCondition conditionOfPool (const std::string& pool)
{
    static const std::map<std::string, PurchaseCondition> conditions {
        // Every kind of buyer has a pool with all purchases, and one with the best.
        { "基础", everyPurchase }, { "综合优选", &market::Purchase::isBestChoice },

        // Executives: a pool for each of two conditions, and one for purchases that meet at least one of both.
        { "连续增持", executiveBoughtTwoDaysInARow }, { "集中增持", severalExecutivesBought }, { "连续+集中", atLeastOneOfBoth },

        // Brokers: the same three pools, with other conditions.
        { "短期", brokerHasShortTermSuccess }, { "中期", brokerHasMediumTermSuccess }, { "短期+中期", atLeastOneOfBoth },

        // Large investors: the same three pools, with other conditions.
        { "火速增持", boughtFarMoreThanSold }, { "主导增持", boughtMuchOfAllTrade }, { "火速+主导", atLeastOneOfBoth } };

    // A pool with an unknown name stays empty.
    const auto found = conditions.find (pool);
    return found != conditions.end() ? found->second : noPurchase;
}

// Picks each share that executives, brokers or large investors bought.
Picks picksOfAnyBuyer (const Library& library, const Days& days)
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
    return library.exchange.signals().findNewPicks (codes, signals, days.first, days.last, quietDaysBeforePick, withinDays);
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

// Whether the price of a share was above its average of 20 days at the end of a day: a sign that it is rising.
// Each of the `bars` holds the prices of one day, the oldest first. `close` is the last price of the day.
bool isAboveAverage (const std::vector<v1::HisQuote>& bars, int64_t day)
{
    // Later days don't count. If there are too few before, the average isn't known.
    const std::span barsUntilThen (bars.begin(), std::ranges::upper_bound (bars, day, {}, &v1::HisQuote::time));
    if (barsUntilThen.size() < daysOfAverage)
        return false;

    // averageClose() drops rounding errors, so they must be dropped here, too. Otherwise, equal prices could differ.
    return market::dropRoundingErrors (barsUntilThen.back().close) > market::averageClose (barsUntilThen, daysOfAverage);
}

// How many days must be read to know who bought in the days before this one. Two more are read in case a share was suspended.
int daysToRead (const Exchange& exchange, int64_t firstDay)
{
    return market::tradingDayNumber (exchange.currentDay()) - market::tradingDayNumber (firstDay) + daysOfMarginBuying + 2;
}

// Finds what a strategy picked on past days. It picks a share if investors have bought it on credit (this is called
// margin trading) for three days in a row, and if its price is above its average of 20 days.
Picks marginPicks (const Library& library, const Days& days)
{
    // marginTrading() lists as many of the latest days as it is told. These reach back to shortly before the first
    // wanted day.
    const auto& exchange = library.exchange;
    const int marginDays = daysToRead (exchange, days.first);

    // Prices are needed from still earlier days, to find the average for the first day.
    const auto priceDays = static_cast<size_t> (marginDays) + daysOfAverage;
    Picks picks;
    for (const auto& code : allShareCodes (exchange))
    {
        // Find the wanted days on which it became known that the share had been bought on credit for three days.
        auto candidates = daysAfterMarginBuying (exchange.figures().marginTrading (code, marginDays));
        std::erase_if (candidates, [&] (int64_t day) { return day < days.first || day > days.last; });
        if (candidates.empty())
            continue;

        // A price falls when the company pays a dividend. `forward` lowers all earlier prices to match.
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

// The program picks shares for its users by rules. This finds what a rule picked on some past days, and how the price of
// each share moved afterwards, which is the outcome.
PastPicks findPastPicks (Library& library, const Days& days, const FindPicks& findPicks)
{
    const auto picks = days.isEmpty() ? Picks() : findPicks (library, days);

    // outcomes[0] tells how the price of picks[0] moved, and so on. Today's prices may still change, so each price is
    // only followed up to the last trading day that is over.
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

// Answers a request of the program with one page of a list: the shares that `findPicks` finds for past days, and how
// their prices moved afterwards. The whole list is kept for the next page. If a request can ask for several lists, each
// is kept under a name of its own, `nameOfSearch`.
void answerPastPicks (const std::string& requestName, const PageRequest& request, JsonCallback callback, const FindPicks& findPicks,
                      const std::string& nameOfSearch = {})
{
    const Arguments argumentsForLog { nameOfSearch, request.start, request.end, std::to_string (static_cast<int> (request.order)),
                                      request.isDescending ? "descending" : "ascending", std::to_string (request.page) };

    // The answer is found later, on another thread.
    answer (requestName, argumentsForLog, std::move (callback), [=] (Library& library)
    {
        // The message says that the page number is wrong.
        if (request.page < 1 || request.pageSize < 1)
            return refusal (400, "页码有误");

        // The whole list is kept under its name and days. When the user turns the page, it needn't be found again.
        const auto days = daysAskedFor (library, request);
        const auto nameOfList = requestName + nameOfSearch;
        const auto picks = pastPicksOf (library, nameOfList, days, findPicks);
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

// Makes a function that finds what would have been picked from a pool on past days. Pools are the program's lists of
// shares that may be worth buying. `choice` names the purchases or the signals that the user wants.
FindPicks searchOfPool (StrategyPool pool, const std::string& choice = {})
{
    // "Contested" shares are those that executives, brokers or large investors bought. There is nothing to choose.
    if (pool == StrategyPool::contested)
        return withoutRepeats (picksOfAnyBuyer);

    // The pools `executives`, `seats` (brokers) and `mainForce` (large investors) have what one kind of buyer bought.
    // `choice` names the purchases that count, such as "集中增持": several executives buy on the same day.
    if (pool == StrategyPool::executives)
        return searchForPurchases (Buyer::executives, choice);
    if (pool == StrategyPool::seats)
        return searchForPurchases (Buyer::brokers, choice);
    if (pool == StrategyPool::mainForce)
        return searchForPurchases (Buyer::largeInvestors, choice);

    // Of any other pool, the present shares (of `technical` and `funds`, all shares) are searched for the days on which
    // they had given certain signals within five days: patterns in their trade that may announce a rise. `choice` lists
    // the names of the signals, with commas in between. If the user chose none, two count: much trade at a rising price,
    // and a steady rise.
    const std::vector<std::string> usualSignals { "放量上攻", "趋势共振" }, chosenSignals = runtime::split (choice, ",");
    const auto signals = chosenSignals.empty() ? usualSignals : chosenSignals;
    return [=] (Library& library, const Days& days)
    {
        const auto shares = sharesOfStrategy (library, pool);
        return signalPicks (library, shares, signals, withinFiveDays, days);
    };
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
    return searchForSignals (signals, signals.size() > 1 ? withinFiveDays : withinOneDay);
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

// Gives readers two examples of shares that the program picked on past days, with charts of their prices: a typical
// one, and one that did badly. `worstFirst` has all picks, sorted by how their price changed in 20 trading days.
json::Array exampleRecords (Library& library, const PastPicks& worstFirst)
{
    json::Array records;
    if (worstFirst.empty())
        return records;
    const size_t middle = worstFirst.size() / 2, nearWorst = worstFirst.size() / 10;
    for (const size_t place : { middle, nearWorst })
    {
        // If the share at this place wasn't traded on all of the 20 days, the next one that was is taken.
        const auto& pick = findExample (library.exchange, worstFirst, place);

        // "change" is how far the price had moved at the end of the 20 days, and "highest" how far it rose in between.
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

// Tells readers of a web page how good a strategy of the program is: how the shares that it picked in a month did in
// the 20 trading days afterwards, compared with the index, which stands for the whole market. Instead of a strategy,
// the text may name signals: patterns in the trade of a share that may announce a rise.
json::Value makeTrackRecord (Library& library, const std::string& strategyOrSignals)
{
    // The month ends 20 trading days ago, so that the outcome of all picks is known.
    const auto month = latestMonthWithResults (library);

    // Finding the picks takes long, so they are kept under this name for the next request.
    const auto nameOfList = "track record of " + strategyOrSignals;
    const auto picks = pastPicksOf (library, nameOfList, month, searchFor (strategyOrSignals));

    // Each pick is followed for 20 trading days, so prices are needed beyond the month: until the last closed day.
    const auto lastDayOfPrices = month.lastClosedDay;
    const auto comparison = compareWithIndex (library.exchange, *picks, lastDayOfPrices);

    // List by how many percent the price of each picked share changed.
    auto worstFirst = *picks;
    std::ranges::stable_sort (worstFirst, {}, changeIn20Days);
    const json::Array changes (worstFirst | std::views::transform (changeIn20Days) | std::views::transform (rounded));

    // For each pick, the index was followed for the same 20 days as the share. "index" is the average of these changes
    // of the index, and "better" tells how many percent of the picks did better than the index.
    return json::Object { { "first", market::dateText (month.first) }, { "last", market::dateText (month.last) }, { "changes", changes },
                          { "index", comparison.averageIndexChange }, { "better", comparison.picksAheadOfIndex },
                          { "examples", exampleRecords (library, worstFirst) } };
}
}

using namespace service;

// Answers a request for the track record of a signal: a pattern in the trade of a share that may announce a rise. The
// answer lists which shares gave the signal between two dates, and how their prices moved afterwards.
void qzxg::QZdata_getLiShiZhanJi (const std::string& encodedSignal, const std::string& start, const std::string& end, PastResultOrder order,
                                  bool descending, JsonCallback callback, int page, int pageSize)
{
    // The name of the signal is encoded as in a web form.
    const auto signal = runtime::decoded (encodedSignal);
    const PageRequest request { start, end, order, descending, page, pageSize };

    // The shares that were found are kept under this name, so that the user can turn the page without a new search.
    const auto& nameOfSearch = signal;
    answerPastPicks ("qzxg::QZdata_getLiShiZhanJi", request, std::move (callback), searchForSignals ({ signal }), nameOfSearch);
}

// Answers a request for the track record of a pool: one of the program's lists of shares that may be worth buying. The
// answer tells which shares would have been picked from it between two dates, and how their prices moved afterwards.
void qzxg::QZdata_get20CeLueXuanGu (StrategyPool pool, const std::string& encodedChoice, const std::string& start, const std::string& end,
                                    PastResultOrder order, bool descending, JsonCallback callback, int page, int pageSize)
{
    // The user may have chosen certain purchases or signals. The choice is encoded as in a web form.
    const auto choice = runtime::decoded (encodedChoice);
    const PageRequest request { start, end, order, descending, page, pageSize };

    // The shares that were found are kept under this name, so that the user can turn the page without a new search.
    const auto nameOfSearch = std::to_string (static_cast<int> (pool)) + " " + choice;
    answerPastPicks ("qzxg::QZdata_get20CeLueXuanGu", request, std::move (callback), searchOfPool (pool, choice), nameOfSearch);
}

// Answers a request for the shares that executives, brokers or large investors bought between two dates, and for how
// their prices moved in the 20 trading days afterwards. In spite of the request's name, "intersection", a share is also
// listed if only one of these buyers bought it.
void qzxg::QZdata_get20Intersection (const std::string& start, const std::string& end, PastResultOrder order, bool descending,
                                     JsonCallback callback, int page, int pageSize)
{
    // withoutRepeats() leaves out a share that was already bought in the ten trading days before.
    answerPastPicks ("qzxg::QZdata_get20Intersection", { start, end, order, descending, page, pageSize }, std::move (callback),
                     withoutRepeats (picksOfAnyBuyer));
}

// Answers a request for the shares that gave certain signals between two dates, and for how their prices moved
// afterwards. A signal is a pattern in the latest prices or purchases that may announce a rise. The program offers six
// combinations of them, which are known by their numbers.
void yjsd::getHistoryResult (TypeGroup combination, const std::string& start, const std::string& end, qzxg::PastResultOrder order,
                             bool descending, JsonCallback callback, int page, int pageSize)
{
    // The signals of each combination, from number 0 on. They mean that prices turn upwards, or large investors buy.
    static const std::vector<std::string> combinations[] {
        { "蓝变粉" }, { "蓝变粉", "站上中轨" }, { "蓝变粉", "站上中轨", "吸筹完毕" }, { "蓝变粉", "站上中轨", "开始进场" },
        { "蓝变粉", "开始进场", "吸筹完毕" }, { "蓝变粉", "中期彩带蓝变粉" } };

    // An unknown number has no signals, and so nothing is found.
    const auto number = static_cast<size_t> (combination);
    const auto signals = number < std::size (combinations) ? combinations[number] : std::vector<std::string>();

    // The shares that were found are kept under this name, so that the user can turn the page without a new search.
    const auto nameOfSearch = std::to_string (number);

    // A share is found if it gave all signals of the combination within five days.
    answerPastPicks ("yjsd::getHistoryResult", { start, end, order, descending, page, pageSize }, std::move (callback),
                     searchForSignals (signals, withinFiveDays), nameOfSearch);
}

// The page 北向优选 lists the shares of which foreign investors, who buy through Hong Kong ("northbound"), have bought most.
// This answers with the shares that were picked for the page in the past, and how their prices have moved since.
void bxzj::getHistoryResult (const std::string& start, const std::string& end, qzxg::PastResultOrder order, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    const PageRequest request { start, end, order, descending, page, pageSize };

    // A pick only counts if the share wasn't picked in the 10 trading days before.
    answerPastPicks ("bxzj::getHistoryResult", request, std::move (callback), withoutRepeats (northboundPicks));
}

// 融资策略: the past picks by buying on credit, and what became of them.
void lrcl::getHistoryResult (const std::string& start, const std::string& end, qzxg::PastResultOrder order, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    answerPastPicks ("lrcl::getHistoryResult", { start, end, order, descending, page, pageSize }, std::move (callback), withoutRepeats (marginPicks));
}
