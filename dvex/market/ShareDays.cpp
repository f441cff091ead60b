#include "ShareDays.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "Calendar.h"
#include "Random.h"

namespace market
{
constexpr uint64_t forTrades = 0x70, forFlows = 0x71, forWalkOfMarket = 0x5a9e;            // subjects of random numbers

static int latestMinute (Progress now) { return std::min (now.minute, tradingMinutesPerDay - 1); }        // the running one, or the last
static int secondsIntoMinute (Progress now) { return 60 * now.threeSecondSlots / slotsPerMinute; }
static int minuteBefore (int minute) { return std::max (0, minute - 1); }

// Estimates the price of a share some minutes ago, from which users see how fast it moves.
// Only the last price of each minute is looked at. In between, the price is taken to move evenly.
static int priceMinutesAgo (int minutesAgo, const PathView& minutes, Progress now)
{
    const int minute = std::max (0, now.minute - minutesAgo);
    const int priceAtStart = minutes[minuteBefore (minute)].last, priceAtEnd = minutes[minute].last;

    // For example, the price three minutes before 10:05:20 is that of 10:02:20: a third of the way from the price at
    // 10:02 to the price at 10:03.
    const int seconds = secondsIntoMinute (now);
    return priceAtStart + (priceAtEnd - priceAtStart) * seconds / 60;
}

struct ShareDays::State
{
    std::mutex mutex;
    int        day = -1;
    DayFacts   facts;
    uint64_t   seedOfTrades = 0, seedOfFlows = 0;        // for random numbers
    FlowsByMinute flowsAtOpening;

    // All minutes are kept for a few shares. Otherwise, only those around the present one are, to save memory.
    std::shared_ptr<const DayPath> allMinutes;
    static constexpr int minutesKeptBefore = 6, minutesKeptAhead = 25;
    std::array<Minute, minutesKeptBefore + minutesKeptAhead> keptMinutes;
    int        firstKeptMinute = 0, endOfKeptMinutes = 0;

    struct { int nextMinuteOfSums = 0, nextMinuteOfTradeCount = 0, minuteOfLatestTrade = -1; ShareSnapshot sums; } finishedMinutes;
    FlowsByMinute simulatedFlows;                        // up to the end of the running minute
    int        minuteOfKeptTrades = -1;
    SlotTrades keptTrades;
    struct LatestTrade { int minute = -1; int64_t lots = 0, time = 0; } latestTrade;     // found only when it is asked for

    // Drops all sums of the day's trade, so that they are counted anew from the opening.
    // They can only grow, minute by minute: another day, or an earlier time of the same day, needs new ones.
    void resetSums()
    {
        finishedMinutes = {};
        simulatedFlows = flowsAtOpening;

        // -1: no minute's trades are kept.
        minuteOfKeptTrades = -1;
        latestTrade = {};
    }

    // Adds the minutes that have ended since the last call to the day's sums.
    void addFinishedMinutes (const PathView& minutes, int runningMinute)
    {
        for (; finishedMinutes.nextMinuteOfSums < runningMinute; ++finishedMinutes.nextMinuteOfSums)
        {
            const auto& minute = minutes[finishedMinutes.nextMinuteOfSums];
            auto& sums = finishedMinutes.sums;
            sums.last = minute.last;
            if (minute.lots == 0)
                continue;
            finishedMinutes.minuteOfLatestTrade = finishedMinutes.nextMinuteOfSums;
            sums.high = std::max (sums.high, minute.high);
            sums.low = sums.low == 0 ? minute.low : std::min (sums.low, minute.low);
            sums.lots += minute.lots;
            sums.amount += minute.amount;
        }
    }

    // Counts the trades in the minutes that have ended since the last call.
    void countNewTrades (const PathView& minutes, int runningMinute)
    {
        for (int& minute = finishedMinutes.nextMinuteOfTradeCount; minute < runningMinute; ++minute)
            finishedMinutes.sums.slotsWithTrade += minutes.countSlotsWithTrade (minute);
    }

    // Users see what was traded since the morning. The sums are kept from call to call, so that each call only adds
    // the newest minutes. Tells the first minute that a call has to read.
    int firstMinuteNeeded (int runningMinute, bool withFlows, bool withTradeCount) const
    {
        // Users also see the price five minutes ago.
        const int fiveMinutesAgo = std::max (0, runningMinute - 5);

        // Each call adds the newest minutes to the sums of prices and volumes.
        int firstNeeded = std::min (fiveMinutesAgo, finishedMinutes.nextMinuteOfSums);

        // Flows are the money that large and small investors have moved. Only some calls ask for flows, so the flows
        // may lack more minutes than the prices do.
        if (withFlows)
            firstNeeded = std::min (firstNeeded, simulatedFlows.nextMinute());

        // Only some calls ask for the number of trades, so this number may lack more minutes, too.
        if (withTradeCount)
            firstNeeded = std::min (firstNeeded, finishedMinutes.nextMinuteOfTradeCount);
        return firstNeeded;
    }

    // Finds the prices of the share now and some minutes ago, and what was traded today so far.
    ShareSnapshot snapshotAt (Progress now, const PathView& minutes, bool withTradeCount)
    {
        // The sums of all minutes that are over are kept, so that each call only adds the latest ones.
        addFinishedMinutes (minutes, now.minute);
        if (withTradeCount)
            countNewTrades (minutes, now.minute);
        ShareSnapshot snapshot = finishedMinutes.sums;
        snapshot.open = openingPrice();

        // Adds the running minute, if some of its three-second slots are over.
        if (now < wholeDay && now.threeSecondSlots > 0)
            addRunningMinute (minutes, now, snapshot);

        snapshot.opened = snapshot.lots > 0;
        snapshot.minuteAgo = priceMinutesAgo (1, minutes, now);
        snapshot.threeMinutesAgo = priceMinutesAgo (3, minutes, now);
        snapshot.fiveMinutesAgo = priceMinutesAgo (5, minutes, now);
        return snapshot;
    }

    int  openingPrice() const { return allMinutes != nullptr ? allMinutes->firstPriceOf (0) : facts.bar.open; }

    // Adds the next trade of the day to a share's last price, its highest and lowest price, and the sums of its trade.
    static void addTrade (const SlotTrade& trade, ShareSnapshot& snapshot)
    {
        snapshot.last = trade.lastPrice;
        snapshot.high = std::max (snapshot.high, trade.highest());
        snapshot.low = snapshot.low == 0 ? trade.lowest() : std::min (snapshot.low, trade.lowest());
        snapshot.lots += trade.lots;
        snapshot.amount += trade.amount();
        ++snapshot.slotsWithTrade;
    }

    // Adds to a snapshot what was traded in the running minute so far.
    void addRunningMinute (const PathView& minutes, Progress now, ShareSnapshot& snapshot)
    {
        // The exchange is simulated, a minute at a time: the trades to come in this minute are known already.
        simulateTrades (now.minute, minutes);
        const auto slotsSoFar = static_cast<size_t> (now.threeSecondSlots);
        const auto tradesSoFar = std::span (keptTrades).first (slotsSoFar), tradesToCome = std::span (keptTrades).subspan (slotsSoFar);

        for (const auto& trade : tradesSoFar)
            if (trade.hasTrade())
                addTrade (trade, snapshot);
        setLatestTrade (findLatestTrade (now.minute, tradesSoFar), snapshot);

        // Users also see waiting orders to buy or sell the share. Some of the orders wait at the price of the next
        // trade.
        snapshot.priceOfNextTrade = findPriceOfNextTrade (tradesToCome, snapshot.last);
    }

    // Makes up the trades of a minute, and keeps them for the next calls in this minute.
    void simulateTrades (int minute, const PathView& minutes)
    {
        if (minuteOfKeptTrades == minute)
            return;
        minutes.fillTrades (minute, keptTrades);
        minuteOfKeptTrades = minute;
    }

    static void setLatestTrade (const LatestTrade& trade, ShareSnapshot& snapshot)
    {
        snapshot.lastLots = trade.lots;
        snapshot.lastTime = trade.time;
    }

    // Finds the size and the time of the latest trade in a minute. If there was none, the size is 0.
    // `slots` has an entry for each three seconds of the minute, or of its part until now.
    LatestTrade findLatestTrade (int minute, std::span<const SlotTrade> slots) const
    {
        // slotTime() counts the slots from 1.
        for (size_t slotNumber = slots.size(); slotNumber > 0; --slotNumber)
        {
            const auto& slot = slots[slotNumber - 1];
            if (slot.hasTrade())
                return { .minute = minute, .lots = slot.lots, .time = slotTime (midnightOf (facts.bar.day), minute, static_cast<int> (slotNumber)) };
        }
        return {};
    }

    // The price of the first of these trades, or the last price if nothing is to be traded.
    static int findPriceOfNextTrade (std::span<const SlotTrade> tradesToCome, int lastPrice)
    {
        const auto nextTrade = std::ranges::find_if (tradesToCome, &SlotTrade::hasTrade);
        return nextTrade != tradesToCome.end() ? nextTrade->lastPrice : lastPrice;
    }

    // Adds to a snapshot how much money large and small orders have moved today until now (the flows), and how many
    // lots (packets of shares) were bought.
    void addFlows (const PathView& minutes, Progress now, ShareSnapshot& snapshot)
    {
        // Flows are simulated for whole minutes. So at 10:05:20, they already contain all trade until 10:06.
        simulateFlows (latestMinute (now), minutes);
        snapshot.flows = simulatedFlows.soFar();
        snapshot.bought = simulatedFlows.lotsBoughtSoFar();
        if (now >= wholeDay)
            return;

        // Take off what is still to come in the running minute. This follows from what was traded in this minute so
        // far: the trade until now (`snapshot`), less the trade until the minute began (`finishedMinutes`).
        snapshot.flows -= flowsToCome (minutes[now.minute], snapshot.amount - finishedMinutes.sums.amount);
        snapshot.bought -= purchasesToCome (minutes[now.minute], snapshot.lots - finishedMinutes.sums.lots);
    }

    // Makes up the flows of all minutes up to `lastMinute` that have none yet.
    void simulateFlows (int lastMinute, const PathView& minutes)
    {
        for (int minute = simulatedFlows.nextMinute(); minute <= lastMinute; ++minute)
        {
            const auto random = randomBits (seedOfFlows, static_cast<uint64_t> (minute));
            simulatedFlows.addMinute (minutes[minute], minutes.firstPriceOf (minute), random);
        }
    }

    // The flows in the rest of the running minute. If a third of the minute's money has been paid, two thirds of its
    // flows are still to come.
    Flows flowsToCome (const Minute& runningMinute, int64_t amountSoFar) const
    {
        auto flows = simulatedFlows.ofLatestMinute();
        flows -= scaledFlows (flows, amountSoFar, runningMinute.amount);
        return flows;
    }

    // How many lots will be bought in the rest of the running minute.
    int64_t purchasesToCome (const Minute& runningMinute, int64_t lotsSoFar) const
    {
        const auto boughtInMinute = simulatedFlows.lotsBoughtInLatestMinute();
        const auto boughtSoFar = runningMinute.lots > 0 ? boughtInMinute * lotsSoFar / runningMinute.lots : 0;
        return boughtInMinute - boughtSoFar;
    }

    void forgetKeptMinutes() { firstKeptMinute = endOfKeptMinutes = 0; }
    bool hasKept (int first, int last) const { return first >= firstKeptMinute && last < endOfKeptMinutes; }
    PathView viewOfKeptMinutes() const { return { .minutes = keptMinutes.data(), .firstMinute = firstKeptMinute, .seedOfTrades = seedOfTrades }; }

    // How many minutes to keep in advance. At first, this differs from share to share, so that not all need new ones at the same time.
    int countMinutesAhead() const { return endOfKeptMinutes == 0 ? 2 + static_cast<int> (seedOfTrades % 24) : minutesKeptAhead; }

    // Keeps the minutes around the present one.
    void keepMinutesAround (int presentMinute, const PathView& minutes)
    {
        firstKeptMinute = std::max (0, presentMinute - minutesKeptBefore);
        endOfKeptMinutes = std::min (tradingMinutesPerDay, presentMinute + countMinutesAhead());
        std::copy_n (&minutes[firstKeptMinute], endOfKeptMinutes - firstKeptMinute, keptMinutes.begin());
    }
};

ShareDays::ShareDays (const Directory& d, DailyModel& m, const Company& c) : directory (d), model (m), companies (c), states (d.shares().size()) {}
ShareDays::ShareDays (const ShareDays& other) : ShareDays (other.directory, other.model, other.companies) {}
ShareDays::~ShareDays() = default;

// Makes up how the market as a whole moves during a day, as a random walk. The simulated price of each security goes a little with it.
const IntradayShape& ShareDays::marketWalk (int day) const
{
    std::lock_guard lock (walkMutex);
    const auto [entry, isNew] = marketWalks.try_emplace (day);
    auto& walk = entry->second;
    if (isNew)
    {
        Random random (randomBits (model.seedFor (forWalkOfMarket), static_cast<uint64_t> (day)));
        for (auto& step : walk)
            step = static_cast<float> (random.normal());
        std::partial_sum (walk.begin(), walk.end(), walk.begin());
    }
    return walk;
}

// A share with a scenario is traded at many prices early in the day, unless it has been at its upper limit since the opening.
static DayPath::Kind kindOfDay (const Share& share)
{
    return share.isDemo() && share.scenario != Scenario::limitRun ? DayPath::Kind::lively : DayPath::Kind::share;
}

uint64_t ShareDays::seedOfFlows (const Share& s, int day) const { return randomBits (model.seedOf (s), forFlows, static_cast<uint64_t> (day)); }
uint64_t ShareDays::seedOfTrades (const Share& s, int day) const { return randomBits (model.seedOf (s), forTrades, static_cast<uint64_t> (day)); }

DayPath ShareDays::makeUpMinutes (const Share& s, const DayBar& b) const { return { b, seedOfTrades (s, b.day), marketWalk (b.day), kindOfDay (s) }; }

// The minutes of a day that a file holds, or that a user has changed by trading. Null for all other days.
std::shared_ptr<const DayPath> ShareDays::findStoredMinutes (const Share& share, int day) const
{
    const auto stored = model.findStoredDay (share, day);
    return stored != nullptr ? stored->minutes : nullptr;
}

// All minutes of a share's day; null if it isn't traded on that day.
std::shared_ptr<const DayPath> ShareDays::minutesOfDay (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return nullptr;
    if (auto storedMinutes = findStoredMinutes (share, bar.day))
        return storedMinutes;
    return std::make_shared<const DayPath> (makeUpMinutes (share, bar));
}

// All minutes of the present day, which are kept until the next day. Null if the share isn't traded today.
std::shared_ptr<const DayPath> ShareDays::minutesOfToday (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    if (state.allMinutes == nullptr && state.facts.bar.traded)
        state.allMinutes = std::make_shared<const DayPath> (makeUpMinutes (share, state.facts.bar));
    return state.allMinutes;
}

// Finds the last price of each minute of a day. If the day's minutes aren't stored, the prices are made up.
void ShareDays::findPrices (const Share& share, const DayBar& bar, std::array<int, tradingMinutesPerDay>& pricesOut) const
{
    const auto storedMinutes = findStoredMinutes (share, bar.day);
    if (storedMinutes == nullptr)
        return DayPath::makeUpPrices (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfDay (share), pricesOut);
    for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
        pricesOut[static_cast<size_t> (minute)] = (*storedMinutes)[minute].last;
}

// The last price of a minute of a day. If the day's minutes aren't stored, it is made up.
int ShareDays::findPrice (const Share& share, const DayBar& bar, int minute) const
{
    if (const auto storedMinutes = findStoredMinutes (share, bar.day))
        return (*storedMinutes)[minute].last;
    return DayPath::makeUpPrice (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfDay (share), minute);
}

// Gets the minutes of a share's present day from `first` to `last`. To save memory, `state` mostly keeps only a few
// minutes of the day. If others are needed, the whole day is simulated again, with the same result.
ShareDays::LoadedMinutes ShareDays::loadMinutes (State& state, const Share& share, int first, int last) const
{
    if (state.allMinutes != nullptr)
        return { .minutes = state.allMinutes->view() };

    // The minute before `first` is needed, too: its last price is the first price of the next minute.
    if (state.hasKept (minuteBefore (first), last))
        return { .minutes = state.viewOfKeptMinutes() };

    // Simulates the day, and keeps copies of the minutes around `last`, which the next calls will mostly ask for.
    const auto newMinutes = std::make_shared<const DayPath> (makeUpMinutes (share, state.facts.bar));
    state.keepMinutesAround (last, newMinutes->view());

    // The copies may begin after `first`. So the caller gets the whole day, which lives as long as its `owner`.
    return { .minutes = newMinutes->view(), .owner = newMinutes };
}

// Copies the minutes of a day from `first` to `last`, which can then be read through `out.view`.
static void copyRange (const PathView& day, int first, int last, ShareDays::CopiedMinutes& out)
{
    out.copies.assign (&day[first], &day[last] + 1);
    out.view = day;
    out.view.minutes = out.copies.data();
    out.view.firstMinute = first;
}

// Copies some minutes of a share's present day for a caller, as other threads may replace the originals.
void ShareDays::copyMinutes (const Share& share, int presentDay, int first, int last, CopiedMinutes& out) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, presentDay);
    const auto loaded = loadMinutes (state, share, first, last);

    // The last price of the minute before is the first price of minute `first`.
    copyRange (loaded.minutes, minuteBefore (first), last, out);

    // Trades that users have entered by hand aren't copied: `out.view` refers to the originals, which belong to
    // `state.allMinutes`. This pointer keeps the originals alive for the caller.
    out.ownerOfManualTrades = state.allMinutes;
}

// A company pays its owners in money (dividends) or in new shares. `change` sums up the payments from the beginning of
// 2024 until today. This function takes off the payments after `day`, and so returns the sum until that day.
static DailyModel::CapitalChange capitalChangeUntil (int day, DailyModel::CapitalChange change, const std::vector<ExRights>& latestPayments)
{
    for (const auto& payment : latestPayments)
        if (payment.day > day)
        {
            // Three new shares for every ten old ones had multiplied the number of shares by 1.3.
            change.shareFactor /= 1 + payment.newSharesPerTen / 10.0;

            // The yield is the dividend of a share as a part of its price. `dividends` adds up yields.
            change.dividends -= payment.yield;
        }
    return change;
}

// The price in yuan at the end of a day. If `days` begin later, it is the price before the first of them.
static double priceAtEndOf (int day, const std::vector<DayBar>& days)
{
    const auto next = std::ranges::upper_bound (days, day, {}, &DayBar::day);
    return next == days.begin() ? next->units.priceToYuan (next->previousClose) : std::prev (next)->units.priceToYuan (std::prev (next)->lastPrice());
}

static auto earlierDaysNewestFirst (const std::vector<DayBar>& days) { return days | std::views::reverse | std::views::drop (1); }

// Finds at which price a share closed some days ago, not counting days without trade. When a company pays a dividend,
// the price of its share drops: older prices are lowered, too, so that they can be compared with today's.
static double closeDaysAgo (int daysOfTrade, const std::vector<DayBar>& days)
{
    // The last of `days` is today. The factor is below 1 on the day of a dividend ("ex-rights"), and otherwise 1.
    double factorOfDividends = days.back().exRightsFactor;
    for (const auto& day : earlierDaysNewestFirst (days))
    {
        if (day.traded)
            --daysOfTrade;
        if (daysOfTrade == 0)
            return day.close * factorOfDividends;

        // A dividend on this day lowers the prices of all days before it.
        factorOfDividends *= day.exRightsFactor;
    }

    // The share wasn't traded on so many days.
    return 0;
}

// How many lots were traded per minute, on average over the latest five days of trade before today.
static double usualLotsPerMinute (const std::vector<DayBar>& days)
{
    constexpr int minutesPerDay = 4 * 60;
    double lots = 0;
    int daysCounted = 0;
    for (const auto& day : earlierDaysNewestFirst (days) | std::views::filter (&DayBar::traded) | std::views::take (5))
    {
        lots += static_cast<double> (day.lots);
        ++daysCounted;
    }
    return daysCounted > 0 ? lots / daysCounted / minutesPerDay : 0;
}

// How many lots were traded on the market's five days before the last of `days`.
static double lotsOfFiveDays (const std::vector<DayBar>& days)
{
    const int today = days.back().day;                   // the market's trading days are numbered without gaps
    double lots = 0;
    for (const auto& bar : days)
        if (bar.day >= today - 5 && bar.day < today)
            lots += static_cast<double> (bar.lots);
    return lots;
}

// Adds how much money large orders have moved into a share (their purchases less their sales) in the two, four and nine
// trading days before today. With today's, this makes the sums of three, five and ten days that users see.
static void addInflows (DayFacts& facts, const DailyModel& model, const Share& share, const std::vector<DayBar>& days)
{
    for (const auto& bar : earlierDaysNewestFirst (days))
    {
        // The last of `days` is today. Trading days are numbered without gaps.
        const int tradingDaysAgo = days.back().day - bar.day;
        if (! bar.traded || tradingDaysAgo > 9)
            continue;

        // The "main force" are those who give large orders.
        const auto inflowByLargeOrders = mainForceNetOf (model.flowsOf (share, bar));
        const auto yuan = bar.units.amountToWholeYuan (inflowByLargeOrders);
        facts.netPurchase9Days += yuan;
        facts.netPurchase4Days += tradingDaysAgo <= 4 ? yuan : 0;
        facts.netPurchase2Days += tradingDaysAgo <= 2 ? yuan : 0;
    }
}

// Whether there was no trade in a share on at least five of these days.
static bool wasSuspendedForLong (const std::vector<DayBar>& days) { return std::ranges::count (days, false, &DayBar::traded) >= 5; }

// Gets the latest days of a share until `day`: enough for averages over five days of trade.
static std::vector<DayBar> latestDays (const DailyModel& model, const Share& share, int day)
{
    // Prices from a file may end years before `day`, so all of them are taken.
    if (model.isFromFile (share))
        return model.days (share, 0, day);

    auto tenDays = model.days (share, day - 9, day);
    if (wasSuspendedForLong (tenDays))
        return model.days (share, day - 40, day);
    return tenDays;
}

// What all shares of a company that can be traded were worth at the end of a day, and its dividends until then.
static DayFacts::Past pastValue (const Share& share, int day, const DailyModel::CapitalChange& changeUntilThen, const std::vector<DayBar>& days)
{
    const double circulatingShares = share.circulatingShares * changeUntilThen.shareFactor;
    return { .value = circulatingShares * priceAtEndOf (day, days), .dividends = changeUntilThen.dividends };
}

// Adds what a company was worth one, three and five days ago: the price of a share, times the number of shares that can
// be traded. From this, the points of indices and sectors on these days are computed.
void ShareDays::addPastValues (DayFacts& facts, const Share& share, int today, DailyModel::CapitalChange changeUntilToday,
    const std::vector<DayBar>& days) const
{
    // A company may pay its owners in new shares, and then has more shares than before. `changeUntilToday` sums up all
    // payments since 2024. To find how many shares there were three days ago, the payments since then are taken off.
    const auto latestPayments = model.exRights (share, today - std::ranges::max (DayFacts::daysAgo), today);
    for (size_t i = 0; i < facts.past.size(); ++i)
    {
        const int earlierDay = today - DayFacts::daysAgo[i];
        const auto changeUntilThen = capitalChangeUntil (earlierDay, changeUntilToday, latestPayments);
        facts.past[i] = pastValue (share, earlierDay, changeUntilThen, days);
    }
}

// Adds how many shares a company has, and what it has paid out, earned and owned.
void ShareDays::addCompany (DayFacts& facts, const Share& share, int day, const DailyModel::CapitalChange& changeSince2024) const
{
    // `share` has the numbers of early 2024. They change when the company gives new shares to its owners. Circulating
    // shares are those that can be traded.
    facts.circulatingShares = std::floor (share.circulatingShares * changeSince2024.shareFactor);
    facts.totalShares = std::floor (share.totalShares * changeSince2024.shareFactor);
    facts.dividends = changeSince2024.dividends;

    // B shares, which are traded in foreign money, have no profit and no equity in quotes.
    if (share.isBShare())
        return;

    // The equity is what a company owns, less its debts.
    const auto report = companies.latestReport (share, midnightOf (day));
    facts.profit = report.profitOfFourQuarters;
    facts.equity = report.equity;
}

// Adds the prices and volumes of a share today and on the days before, and how much money large orders moved into it.
static void addPricesAndVolumes (DayFacts& facts, const DailyModel& model, const Share& share, const std::vector<DayBar>& days)
{
    facts.bar = days.back();
    facts.close3Days = closeDaysAgo (3, days);
    facts.close5Days = closeDaysAgo (5, days);
    facts.lotsPerMinute = usualLotsPerMinute (days);
    facts.lots5Days = lotsOfFiveDays (days);
    if (share.hasKnownInvestors())
        addInflows (facts, model, share, days);
}

// Finds all that stays the same of a share during a day.
DayFacts ShareDays::findFacts (const Share& share, int day) const
{
    DayFacts facts { .isFromFile = model.isFromFile (share) };
    const auto capitalChange = model.capitalChange (share, day);
    addCompany (facts, share, day, capitalChange);
    const auto days = latestDays (model, share, day);
    if (days.empty())
        return facts;
    addPricesAndVolumes (facts, model, share, days);
    addPastValues (facts, share, day, capitalChange, days);
    return facts;
}

// Prepares what is kept of a share for a trading day, unless this has been done.
void ShareDays::switchToDay (State& state, const Share& share, int day) const
{
    if (state.day == day)
        return;
    state.day = day;
    state.forgetKeptMinutes();
    state.facts = findFacts (share, day);

    // `facts.bar` has the prices of the day that users see. This is `day`, or the last day in the share's file if its
    // prices come from a file that ends earlier.
    prepareSimulation (state, share, state.facts.bar);
    state.resetSums();
}

// Prepares the simulation of a share's day. Its minutes are only made up when they are needed.
void ShareDays::prepareSimulation (State& state, const Share& share, const DayBar& bar) const
{
    state.allMinutes = findStoredMinutes (share, bar.day);
    state.seedOfFlows = seedOfFlows (share, bar.day);
    state.seedOfTrades = seedOfTrades (share, bar.day);
    state.flowsAtOpening = flowCounterAtOpening (share, bar);
}

// What stays the same of a share all day.
DayFacts ShareDays::facts (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    return state.facts;
}

// Finds how a share has been traded today until now, for example its last price. `wantedFigures` has a flag for each
// figure that takes longer to find. If `facts` is given, it gets what stays the same of the share all day.
ShareSnapshot ShareDays::snapshot (const Share& share, int day, Progress now, unsigned wantedFigures, DayFacts* facts) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    if (facts != nullptr)
        *facts = state.facts;

    // The prices of some shares come from a file. Instead of today, users see the whole last day of this file.
    if (state.facts.isFromFile)
        now = wholeDay;

    // Minute 0 is the opening auction, which finds the first price. Until it is over, nothing has been traded.
    const bool hasOpened = state.facts.bar.traded && now.minute > 0;
    return hasOpened ? tradedSoFar (state, share, now, wantedFigures) : ShareSnapshot();
}

// Sums up how a share has been traded today until now. Between the calls, `state` keeps the sums of all minutes that
// are over, so each call only adds the minutes since the last one.
ShareSnapshot ShareDays::tradedSoFar (State& state, const Share& share, Progress now, unsigned wantedFigures) const
{
    const bool areFlowsWanted = (wantedFigures & withFlows) != 0, isTradeCountWanted = (wantedFigures & withTradeCount) != 0;
    const bool isLatestTradeWanted = (wantedFigures & withLatestTrade) != 0;

    // If an earlier call asked for a later time, the sums contain too many minutes, and begin again at the opening.
    if (state.finishedMinutes.nextMinuteOfSums > now.minute)
        state.resetSums();

    // Each figure has its own sum, which lacks all minutes since somebody last wanted this figure. Loads the minutes
    // that the sums of the wanted figures lack, and the running minute.
    const int firstMinute = state.firstMinuteNeeded (now.minute, areFlowsWanted, isTradeCountWanted);
    const auto loaded = loadMinutes (state, share, firstMinute, latestMinute (now));

    // Adds the loaded minutes to the sums, and finds the prices and volumes, which are always wanted.
    auto snapshot = state.snapshotAt (now, loaded.minutes, isTradeCountWanted);

    // Flows are the money of purchases and sales, by the size of their orders.
    if (areFlowsWanted)
        state.addFlows (loaded.minutes, now, snapshot);

    // If nothing was traded in the running minute yet, the latest trade is in an earlier minute. Loading this minute
    // may overwrite `loaded`, so this step must be the last one.
    if (isLatestTradeWanted && ! snapshot.hasLatestTrade())
        addTradeOfEarlierMinute (state, share, snapshot);
    return snapshot;
}

// Adds the size and the time of a share's latest trade to a snapshot. This is only called if the share hasn't been
// traded in the running minute yet, so that its latest trade is in an earlier minute.
void ShareDays::addTradeOfEarlierMinute (State& state, const Share& share, ShareSnapshot& snapshot) const
{
    // Without any trade today, the minute is -1, and the size and the time stay 0.
    const int minute = state.finishedMinutes.minuteOfLatestTrade;
    if (minute < 0)
        return;

    // Looks for the trade, unless an earlier call has found it.
    if (state.latestTrade.minute != minute)
        state.latestTrade = state.findLatestTrade (minute, tradesOf (state, share, minute));
    State::setLatestTrade (state.latestTrade, snapshot);
}

// Gets a share's trades in one minute of the present day.
SlotTrades ShareDays::tradesOf (State& state, const Share& share, int minute) const
{
    if (state.minuteOfKeptTrades == minute)
        return state.keptTrades;

    const auto loaded = loadMinutes (state, share, minute, minute);
    SlotTrades trades;
    loaded.minutes.fillTrades (minute, trades);
    return trades;
}

// The money flow to which an order of this size belongs: that of super-large, large, medium or small purchases or sales.
static int64_t& flowOfOrder (double yuan, bool isPurchase, Flows& flows)
{
    constexpr std::array leastYuan { 1000000.0, 200000.0, 40000.0, 0.0 };
    const auto size = std::ranges::find_if (leastYuan, [&] (double least) { return yuan >= least; }) - leastYuan.begin();
    return flows[static_cast<size_t> (2 * size + (isPurchase ? 0 : 1))];
}

// Whether somebody may trade a share by hand at this price: it must lie within the price limits of the day.
static bool canTrade (const DayFacts& today, double yuan, int64_t volume)
{
    constexpr int64_t mostLots = 100000000;
    const auto& bar = today.bar;
    const double price = std::floor (yuan * bar.units.stepsPerYuan + 0.5);
    const bool isWithinLimits = price >= bar.lowerLimit && price <= bar.upperLimit;
    return ! today.isAtRest() && isWithinLimits && volume > 0 && volume / bar.units.sharesPerLot <= mostLots;
}

// Adds a trade of a user to the flows of a day: the money of purchases and sales by large and small orders.
static Flows flowsWithTrade (const StoredDay& oldDay, const DayBar& newBar, int64_t amountOfTrade, bool isPurchase)
{
    // The user's trade has changed the prices of later trades, and so the money that all other trades move.
    const int64_t amountOfOtherTrades = newBar.amount - amountOfTrade;
    auto flows = scaledFlows (oldDay.flows, amountOfOtherTrades, oldDay.bar.amount);

    flowOfOrder (newBar.units.amountToYuan (amountOfTrade), isPurchase, flows) += amountOfTrade;
    return flows;
}

// Makes a copy of a simulated day to which a user's trade is added. Later prices of the day go up or down with it.
static StoredDay dayWithTrade (const StoredDay& oldDay, Progress now, int price, int64_t lots)
{
    auto newBar = oldDay.bar;
    auto newMinutes = oldDay.minutes->addTradeAndUpdateBar (now, price, lots, newBar);

    // The trade counts as a purchase, unless its price is below the simulated one.
    const bool isPurchase = price >= (*oldDay.minutes)[now.minute].last;
    const auto newFlows = flowsWithTrade (oldDay, newBar, price * lots, isPurchase);
    return { .bar = newBar, .flows = newFlows, .minutes = std::make_shared<const DayPath> (std::move (newMinutes)) };
}

// Adds a trade that a user enters by hand to the simulated day: `volume` shares for `yuan` each. Returns false if this
// isn't possible, for example because the price lies outside the limits of the day.
bool ShareDays::trade (const Share& share, int day, Progress now, double yuan, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    if (! canTrade (state.facts, yuan, volume))
        return false;
    const auto& bar = state.facts.bar;
    const StoredDay oldDay { .bar = bar, .flows = model.flowsOf (share, bar), .minutes = minutesOfDay (share, bar) };

    // Shares are traded in lots, mostly of 100. A smaller volume counts as one lot.
    const auto lots = std::max<int64_t> (1, volume / bar.units.sharesPerLot);

    // From now on, the changed day takes the place of the simulated one.
    model.storeDay (share, dayWithTrade (oldDay, now, bar.units.yuanToSteps (yuan), lots));

    // Makes the next call load the changed day.
    state.day = -1;

    // By this number, indices and sectors notice that they must be computed again.
    ++manualTrades;
    return true;
}

// Scales flows (the money of purchases and sales by large and small orders), so that their sum changes from `amount` to
// exactly `newAmount`. For example, flows of 1, 1 and 1 with a sum of 3 become 0, 1 and 1 with a sum of 2.
Flows scaledFlows (const Flows& flows, int64_t newAmount, int64_t amount)
{
    // If each flow were rounded down by itself, the example would become 0, 0 and 0. So the running totals are scaled
    // instead: 1, 2 and 3 become 0, 1 and 2.
    Flows runningTotals, newFlows;
    std::partial_sum (flows.begin(), flows.end(), runningTotals.begin());

    // The last total is `amount`, and must become exactly `newAmount`, so it isn't multiplied and rounded. If `amount`
    // is 0, all flows and totals are 0, too. Then the factor, a division by 0, is never used.
    const double factor = static_cast<double> (newAmount) / static_cast<double> (amount);
    for (auto& total : runningTotals)
        total = total == amount ? newAmount : static_cast<int64_t> (static_cast<double> (total) * factor);

    // Each new flow is the difference between its total and the one before.
    std::adjacent_difference (runningTotals.begin(), runningTotals.end(), newFlows.begin());
    return newFlows;
}

// Turns purchases and sales, which count price steps times lots, into yuan. `amount` is their sum.
Flows flowsInYuan (const Flows& flows, const Units& units, int64_t amount)
{
    return units.stepsPerYuan == units.sharesPerLot ? flows : scaledFlows (flows, units.amountToWholeYuan (amount), amount);
}
} // namespace market
