#include "ShareDays.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "Calendar.h"
#include "Random.h"

namespace market
{
constexpr uint64_t tradesOfDay = 0x70, flowsOfDay = 0x71, walkOfMarket = 0x5a9e;           // subjects of random numbers

// Estimates the price some minutes ago, from the last prices of that minute and of the one before.
static int priceMinutesAgo (int minutesAgo, const PathView& minutes, Progress now)
{
    const Progress then { .minute = std::max (0, now.minute - minutesAgo), .slots = now.slots };
    const int startPrice = minutes[std::max (0, then.minute - 1)].last, endPrice = minutes[then.minute].last;
    return startPrice + (endPrice - startPrice) * then.slots / slotsPerMinute;
}

// The number of the latest slot in which something was traded, counted from 1; 0 if nothing was.
static int latestSlotWithTrade (std::span<const SlotTrade> slots)
{
    const auto latest = std::ranges::find_if (slots.rbegin(), slots.rend(), &SlotTrade::hasTrade);
    return static_cast<int> (slots.rend() - latest);
}

// What is kept of a share for its present day.
struct ShareDays::State
{
    std::mutex mutex;
    int        day = -1;
    DayFacts   facts;
    uint64_t   seedOfTrades = 0, seedOfFlows = 0;        // for random numbers
    FlowsByMinute flowsAtOpening;

    // All minutes are kept for a few shares. Otherwise, only those around the present one are, to save memory.
    std::shared_ptr<const DayPath> allMinutes;
    std::array<Minute, 32> keptMinutes;
    int        firstKeptMinute = 0, endOfKeptMinutes = 0;

    struct { int nextMinute = 0, latestWithTrade = -1, high = 0, low = 0; int64_t lots = 0, amount = 0; } sums; // of the minutes before `nextMinute`
    struct { int nextMinute = 0; int64_t count = 0; } slotsWithTrade;
    FlowsByMinute flows;                                 // up to the end of the running minute
    int        minuteOfLoadedTrades = -1;
    SlotTrades loadedTrades;
    struct { int minute = -1; int64_t lots = 0, time = 0; } latestTrade; // of the minutes that are over; found only when it is asked for

    // Sets all sums of the day back to the opening.
    void resetSums()
    {
        sums = {};
        slotsWithTrade = {};
        flows = flowsAtOpening;
        minuteOfLoadedTrades = -1;
        latestTrade = {};
    }

    // Adds the minutes that have ended since the last call to the day's sums.
    void addFinishedMinutes (const PathView& minutes, int runningMinute)
    {
        for (; sums.nextMinute < runningMinute; ++sums.nextMinute)
        {
            const auto& minute = minutes[sums.nextMinute];
            if (minute.lots == 0)
                continue;
            sums.latestWithTrade = sums.nextMinute;
            sums.high = std::max (sums.high, minute.high);
            sums.low = sums.low == 0 ? minute.low : std::min (sums.low, minute.low);
            sums.lots += minute.lots;
            sums.amount += minute.amount;
        }
    }

    // Counts the trades in the minutes that have ended since the last call.
    void countNewTrades (const PathView& minutes, int runningMinute)
    {
        for (; slotsWithTrade.nextMinute < runningMinute; ++slotsWithTrade.nextMinute)
            slotsWithTrade.count += minutes.countSlotsWithTrade (slotsWithTrade.nextMinute);
    }

    // The first minute that is needed to bring the day's figures up to date.
    int firstMinuteNeeded (int runningMinute, bool withFlows, bool withTradeCount) const
    {
        const int minuteOfEarliestPrice = runningMinute - 5;
        const int firstForFlows = withFlows ? flows.nextMinute() : runningMinute;
        const int firstForTradeCount = withTradeCount ? slotsWithTrade.nextMinute : runningMinute;
        return std::min ({ minuteOfEarliestPrice, sums.nextMinute, firstForFlows, firstForTradeCount });
    }

    // The prices of the share now and some minutes ago, and what was traded today so far.
    ShareSnapshot tradeUntil (Progress now, const PathView& minutes)
    {
        auto snapshot = tradeBefore (now.minute, minutes);
        const bool isMinuteRunning = now.minute < tradingMinutesPerDay && now.slots > 0;
        if (isMinuteRunning)
            addRunningMinute (minutes, now, snapshot);
        snapshot.opened = snapshot.lots > 0;
        snapshot.minuteAgo = priceMinutesAgo (1, minutes, now);
        snapshot.threeMinutesAgo = priceMinutesAgo (3, minutes, now);
        snapshot.fiveMinutesAgo = priceMinutesAgo (5, minutes, now);
        return snapshot;
    }

    // The price of the share just before a minute, and what was traded today until then.
    ShareSnapshot tradeBefore (int minute, const PathView& minutes) const
    {
        const int lastPrice = minutes[minute - 1].last;
        return { .open = openingPrice(), .high = sums.high, .low = sums.low, .last = lastPrice, .priceOfWaitingOrder = lastPrice,
                 .lots = sums.lots, .amount = sums.amount, .slotsWithTrade = slotsWithTrade.count };
    }
    int openingPrice() const { return allMinutes != nullptr ? allMinutes->firstPriceOf (0) : facts.bar.open; }

    // Adds the next trade of the day to a share's last price, its highest and lowest price, and the sums of its trade.
    static void addTrade (const SlotTrade& trade, ShareSnapshot& snapshot)
    {
        snapshot.last = trade.price;
        snapshot.lastLots = trade.lots;
        snapshot.high = std::max (snapshot.high, trade.highest());
        snapshot.low = snapshot.low == 0 ? trade.lowest() : std::min (snapshot.low, trade.lowest());
        snapshot.lots += trade.lots;
        snapshot.amount += trade.amount();
        ++snapshot.slotsWithTrade;
    }

    // Adds what was traded in the running minute so far.
    void addRunningMinute (const PathView& minutes, Progress now, ShareSnapshot& snapshot)
    {
        if (minuteOfLoadedTrades != now.minute)
            minutes.fillTrades (now.minute, loadedTrades);
        minuteOfLoadedTrades = now.minute;
        const auto tradesSoFar = std::span (loadedTrades).first (static_cast<size_t> (now.slots));
        for (const auto& trade : tradesSoFar)
            if (trade.hasTrade())
                addTrade (trade, snapshot);
        if (snapshot.lastLots > 0)
            snapshot.lastTime = timeOfTrade (now.minute, latestSlotWithTrade (tradesSoFar));
        snapshot.priceOfWaitingOrder = nextPrice (now.slots, snapshot.last);
    }

    // The price of the next simulated trade in the running minute, or the last price if there is none.
    int nextPrice (int slotsSoFar, int lastPrice) const
    {
        const auto nextTrade = std::ranges::find_if (loadedTrades.begin() + slotsSoFar, loadedTrades.end(), &SlotTrade::hasTrade);
        return nextTrade != loadedTrades.end() ? nextTrade->price : lastPrice;
    }

    // Adds to a snapshot how much money large and small orders have moved today so far.
    void addFlows (const PathView& minutes, int runningMinute, ShareSnapshot& snapshot)
    {
        const int lastMinute = std::min (runningMinute, tradingMinutesPerDay - 1);
        for (int minute = flows.nextMinute(); minute <= lastMinute; ++minute)
            flows.addMinute (minutes[minute], minutes.firstPriceOf (minute), randomBits (seedOfFlows, static_cast<uint64_t> (minute)));
        snapshot.flows = flows.soFar();
        snapshot.bought = flows.lotsBoughtSoFar();
        if (runningMinute < tradingMinutesPerDay)
            removeRestOfMinute (minutes[runningMinute], snapshot);
    }

    // Removes what will only be traded in the rest of the running minute from the money flows of a snapshot.
    void removeRestOfMinute (const Minute& wholeMinute, ShareSnapshot& snapshot) const
    {
        const auto amountSoFar = snapshot.amount - sums.amount, lotsSoFar = snapshot.lots - sums.lots;
        snapshot.flows -= flows.ofLatestMinute();
        snapshot.flows += scaledFlows (flows.ofLatestMinute(), amountSoFar, wholeMinute.amount);
        if (wholeMinute.lots == 0)
            return;
        snapshot.bought -= flows.lotsBoughtInLatestMinute();
        snapshot.bought += flows.lotsBoughtInLatestMinute() * lotsSoFar / wholeMinute.lots;
    }

    int64_t timeOfTrade (int minute, int slot) const { return slotTime (midnightOf (facts.bar.day), minute, slot); }
    bool isAheadOf (Progress now) const { return sums.nextMinute > now.minute; }
    void reloadAtNextCall() { day = -1; }
    void forgetMinutes() { firstKeptMinute = endOfKeptMinutes = 0; }
    bool hasKept (int first, int last) const { return first >= firstKeptMinute && last < endOfKeptMinutes; }
    PathView viewOfKeptMinutes() const { return { .minutes = keptMinutes.data(), .firstMinute = firstKeptMinute, .seed = seedOfTrades }; }

    // Keeps the minutes around the present one. At first, some shares keep fewer than others, so that not all need new ones at the same time.
    void keepMinutes (const PathView& newDay, int presentMinute, int shareNumber)
    {
        constexpr int minutesBefore = 6, minutesAfter = 25;
        const bool isFirstTime = endOfKeptMinutes == 0;
        const int minutesAhead = isFirstTime ? 2 + shareNumber % 24 : minutesAfter;
        firstKeptMinute = std::max (0, presentMinute - minutesBefore);
        endOfKeptMinutes = std::min (tradingMinutesPerDay, presentMinute + minutesAhead);
        std::copy (newDay.minutes + firstKeptMinute, newDay.minutes + endOfKeptMinutes, keptMinutes.begin());
    }
};

ShareDays::ShareDays (const Directory& d, DailyModel& m, const Company& c)
    : directory (d), model (m), company (c), states (d.shares().size()) {}
ShareDays::ShareDays (const ShareDays& other) : ShareDays (other.directory, other.model, other.company) {}
ShareDays::~ShareDays() = default;

// Makes up how the market as a whole moves during a day, as a random walk. The simulated price of each security goes a little with it.
const IntradayShape& ShareDays::marketWalk (int day) const
{
    std::lock_guard lock (walkMutex);
    const auto [entry, isNew] = marketWalks.try_emplace (day);
    auto& walk = entry->second;
    if (isNew)
    {
        Random random (randomBits (model.seedFor (walkOfMarket), static_cast<uint64_t> (day)));
        for (auto& step : walk)
            step = static_cast<float> (random.normal());
        std::partial_sum (walk.begin(), walk.end(), walk.begin());
    }
    return walk;
}

// A share with a scenario is traded at many prices early in the day, unless it has been at its upper limit since the opening.
static DayPath::Kind kindOfDay (const Share& share)
{
    return share.scenario != Scenario::none && share.scenario != Scenario::limitRun ? DayPath::Kind::lively : DayPath::Kind::share;
}

uint64_t ShareDays::seedOfFlows (const Share& s, int day) const { return randomBits (model.seedOf (s), flowsOfDay, static_cast<uint64_t> (day)); }
uint64_t ShareDays::seedOfTrades (const Share& s, int day) const { return randomBits (model.seedOf (s), tradesOfDay, static_cast<uint64_t> (day)); }

DayPath ShareDays::makeUpMinutes (const Share& share, const DayBar& bar) const
{
    return DayPath (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfDay (share));
}

// The minutes of a day that a file holds, or that a user has changed by trading. Null for all other days.
std::shared_ptr<const DayPath> ShareDays::findStoredMinutes (const Share& share, int day) const
{
    const auto stored = model.findStoredDay (share, day);
    return stored != nullptr ? stored->path : nullptr;
}

// All minutes of a share's day; null if it isn't traded on that day.
std::shared_ptr<const DayPath> ShareDays::path (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return nullptr;
    if (auto storedMinutes = findStoredMinutes (share, bar.day))
        return storedMinutes;
    return std::make_shared<const DayPath> (makeUpMinutes (share, bar));
}

// All minutes of the present day, kept for callers that ask for its trades again and again. Null if the share isn't traded today.
std::shared_ptr<const DayPath> ShareDays::presentPath (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    if (state.allMinutes == nullptr && state.facts.bar.traded)
        state.allMinutes = std::make_shared<const DayPath> (makeUpMinutes (share, state.facts.bar));
    return state.allMinutes;
}

// Finds the last price of each minute of a day.
void ShareDays::findPrices (const Share& share, const DayBar& bar, std::array<int, tradingMinutesPerDay>& pricesOut) const
{
    const auto storedMinutes = findStoredMinutes (share, bar.day);
    if (storedMinutes == nullptr)
        return DayPath::findPrices (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfDay (share), pricesOut);
    for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
        pricesOut[static_cast<size_t> (minute)] = (*storedMinutes)[minute].last;
}

// The last price of a minute of a day.
int ShareDays::findPrice (const Share& share, const DayBar& bar, int minute) const
{
    if (const auto storedMinutes = findStoredMinutes (share, bar.day))
        return (*storedMinutes)[minute].last;
    return DayPath::findPrice (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfDay (share), minute);
}

// Gets the minutes of the present day from `first` to `last`, and the minute before `first`.
ShareDays::LoadedMinutes ShareDays::loadMinutes (State& state, const Share& share, int first, int last) const
{
    if (state.allMinutes != nullptr)
        return { .minutes = state.allMinutes->view(), .owner = state.allMinutes };
    if (state.hasKept (std::max (0, first - 1), last))
        return { .minutes = state.viewOfKeptMinutes(), .owner = nullptr };
    const auto newDay = std::make_shared<const DayPath> (makeUpMinutes (share, state.facts.bar));
    state.keepMinutes (newDay->view(), last, share.number);
    return { .minutes = newDay->view(), .owner = newDay };
}

// Copies the minutes of the present day from `first` to `last`, and the minute before `first`.
void ShareDays::copyMinutes (const Share& share, int day, int first, int last, CopiedMinutes& out) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    const auto loaded = loadMinutes (state, share, first, last);
    const int firstCopied = std::max (0, first - 1);
    out.copies.assign (&loaded.minutes[firstCopied], &loaded.minutes[last] + 1);
    out.view = { out.copies.data(), firstCopied, loaded.minutes.seed, loaded.minutes.minutesWithManualTrade };
    out.ownerOfManualTrades = state.allMinutes;
}

// Takes back the new shares and dividends that a company has given since a day.
static void undoPaymentsSince (int day, const std::vector<ExRights>& payments, DailyModel::CapitalChange& capital)
{
    for (const auto& payment : payments)
        if (payment.day > day)
        {
            capital.shareFactor /= 1 + payment.newSharesPerTen / 10.0;
            capital.dividends -= payment.yield;
        }
}

// The price in yuan at the end of a day. If `days` begin later, it is the price before the first of them.
static double priceAfter (int day, const std::vector<DayBar>& days)
{
    const auto next = std::ranges::upper_bound (days, day, {}, &DayBar::day);
    return next == days.begin() ? next->scale.price (next->previousClose) : std::prev (next)->scale.price (std::prev (next)->lastPrice());
}

// The closing price some days of trade before the last of `days`, lowered by the dividends paid since. 0 if there is none.
static double closeBefore (const std::vector<DayBar>& days, int daysOfTrade)
{
    double dividendFactor = 1;
    for (size_t today = days.size() - 1; today > 0; --today)
    {
        const auto& dayBefore = days[today - 1];
        dividendFactor *= days[today].exRightsFactor;
        if (dayBefore.traded)
            --daysOfTrade;
        if (daysOfTrade == 0)
            return dayBefore.close * dividendFactor;
    }
    return 0;
}

// How many lots were traded per minute, on average over the latest five days with trade before the last of `days`.
static double usualLotsPerMinute (const std::vector<DayBar>& days)
{
    double lots = 0;
    int daysWithTrade = 0;
    for (size_t today = days.size() - 1; today > 0 && daysWithTrade < 5; --today)
        if (const auto& dayBefore = days[today - 1]; dayBefore.traded)
        {
            lots += static_cast<double> (dayBefore.lots);
            ++daysWithTrade;
        }
    constexpr int minutesWithoutAuction = tradingMinutesPerDay - 1;
    return daysWithTrade > 0 ? lots / daysWithTrade / minutesWithoutAuction : 0;
}

// How many lots were traded on the market's five days before the last of `days`.
static double lotsOfFiveDays (const std::vector<DayBar>& days)
{
    const int today = days.back().day;
    double lots = 0;
    for (const auto& bar : days)
        if (bar.day >= today - 5 && bar.day < today)
            lots += static_cast<double> (bar.lots);
    return lots;
}

// Adds how much money large orders have moved into a share in the two, four and nine days before today.
static void addInflows (DayFacts& facts, const DailyModel& model, const Share& share, const std::vector<DayBar>& days)
{
    for (const auto& bar : days)
    {
        const int daysAgo = facts.bar.day - bar.day;
        if (! bar.traded || daysAgo == 0 || daysAgo > 9)
            continue;
        const auto inflow = bar.scale.wholeYuan (mainForceNetOf (model.flowsOf (share, bar)));
        facts.net9Days += inflow;
        facts.net4Days += daysAgo <= 4 ? inflow : 0;
        facts.net2Days += daysAgo <= 2 ? inflow : 0;
    }
}

// The latest ten days of a share, more if it was suspended, or all days that a file has.
static std::vector<DayBar> latestDays (const DailyModel& model, const Share& share, int day)
{
    if (model.isFromFile (share))
        return model.days (share, 0, day);
    auto days = model.days (share, day - 9, day);
    const bool wasSuspended = std::ranges::count (days, false, &DayBar::traded) > 4;
    return wasSuspended ? model.days (share, day - 40, day) : days;
}

// Adds what the circulating shares of a company were worth one, three and five days ago, and its dividends until then.
void ShareDays::addPastValues (DayFacts& facts, const Share& share, int day, DailyModel::CapitalChange capital, const std::vector<DayBar>& days) const
{
    const auto payments = model.exRights (share, day - DayFacts::daysAgo.back(), day);
    for (size_t i = 0; i < facts.past.size(); ++i)
    {
        const int pastDay = day - DayFacts::daysAgo[i];
        auto earlier = capital;
        undoPaymentsSince (pastDay, payments, earlier);
        facts.past[i] = { .value = share.circulatingShares * earlier.shareFactor * priceAfter (pastDay, days), .dividends = earlier.dividends };
    }
}

// Adds how many shares a company has, and what it has paid out, earned and owned.
void ShareDays::addCompany (DayFacts& facts, const Share& share, int day, const DailyModel::CapitalChange& capital) const
{
    facts.circulatingShares = std::floor (share.circulatingShares * capital.shareFactor);
    facts.totalShares = std::floor (share.totalShares * capital.shareFactor);
    facts.dividends = capital.dividends;
    if (share.isBShare())
        return;
    const auto report = company.latestReport (share, midnightOf (day));
    facts.profit = report.profitOfFourQuarters;
    facts.equity = report.equity;
}

// Finds what stays the same of a share all day.
DayFacts ShareDays::findFacts (const Share& share, int day) const
{
    const auto capital = model.capitalChange (share, day);
    DayFacts facts;
    facts.isFromFile = model.isFromFile (share);
    addCompany (facts, share, day, capital);
    const auto days = latestDays (model, share, day);
    if (days.empty())
        return facts;
    facts.bar = days.back();
    facts.close3Days = closeBefore (days, 3);
    facts.close5Days = closeBefore (days, 5);
    facts.lotsPerMinute = usualLotsPerMinute (days);
    facts.lots5Days = lotsOfFiveDays (days);
    if (! share.isBShare())
        addInflows (facts, model, share, days);
    addPastValues (facts, share, day, capital, days);
    return facts;
}

// Loads a day of a share, unless it is loaded already.
void ShareDays::loadDay (State& state, const Share& share, int day) const
{
    if (state.day == day)
        return;
    state.day = day;
    state.facts = findFacts (share, day);
    const auto& bar = state.facts.bar;
    state.allMinutes = findStoredMinutes (share, bar.day);
    state.flowsAtOpening = flowsAtOpening (share, bar);
    state.seedOfFlows = seedOfFlows (share, bar.day);
    state.seedOfTrades = seedOfTrades (share, bar.day);
    state.forgetMinutes();
    state.resetSums();
}

// What stays the same of a share all day.
DayFacts ShareDays::facts (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    return state.facts;
}

bool ShareDays::isAtRest (const Share& share, int day) const
{
    const auto today = facts (share, day);
    return ! today.bar.traded || today.isFromFile;
}

// The prices of a share at a moment of the present day, and those figures of its trade until then that the caller needs.
ShareSnapshot ShareDays::snapshot (const Share& share, int day, Progress progress, unsigned figures, DayFacts* factsOut) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    if (factsOut != nullptr)
        *factsOut = state.facts;
    const auto now = state.facts.isFromFile ? wholeDay : progress;
    if (! state.facts.bar.traded || now.minute == 0)
        return {};
    auto snapshot = tradedSoFar (state, share, now, figures);
    if ((figures & latestTrade) != 0)
        addLatestTrade (state, share, snapshot);
    return snapshot;
}

// Sums up the trade of a share from the opening to a moment of the present day.
ShareSnapshot ShareDays::tradedSoFar (State& state, const Share& share, Progress now, unsigned figures) const
{
    const bool withFlows = (figures & flows) != 0, withTradeCount = (figures & tradeCount) != 0;
    if (state.isAheadOf (now))
        state.resetSums();
    const int firstMinute = state.firstMinuteNeeded (now.minute, withFlows, withTradeCount);
    const int lastMinute = std::min (now.minute, tradingMinutesPerDay - 1);
    const auto loaded = loadMinutes (state, share, firstMinute, lastMinute);
    state.addFinishedMinutes (loaded.minutes, now.minute);
    if (withTradeCount)
        state.countNewTrades (loaded.minutes, now.minute);
    auto snapshot = state.tradeUntil (now, loaded.minutes);
    if (withFlows)
        state.addFlows (loaded.minutes, now.minute, snapshot);
    return snapshot;
}

// Adds the size and the time of the day's latest trade to a snapshot, unless it has them already.
void ShareDays::addLatestTrade (State& state, const Share& share, ShareSnapshot& snapshot) const
{
    if (snapshot.lastLots > 0)
        return;
    const int minute = state.sums.latestWithTrade;
    if (state.latestTrade.minute != minute)
    {
        const auto trades = tradesOf (state, share, minute);
        const int slot = latestSlotWithTrade (trades);
        state.latestTrade = { .minute = minute, .lots = trades[static_cast<size_t> (slot - 1)].lots, .time = state.timeOfTrade (minute, slot) };
    }
    snapshot.lastLots = state.latestTrade.lots;
    snapshot.lastTime = state.latestTrade.time;
}

// The trades of one minute of the present day.
SlotTrades ShareDays::tradesOf (State& state, const Share& share, int minute) const
{
    if (state.minuteOfLoadedTrades == minute)
        return state.loadedTrades;
    const auto loaded = loadMinutes (state, share, minute, minute);
    SlotTrades trades;
    loaded.minutes.fillTrades (minute, trades);
    return trades;
}

// Where the money flows of a day count an order: purchases and sales of super-large orders come first, then those of large, medium and small ones.
static size_t placeInFlows (double yuan, bool isPurchase)
{
    constexpr std::array leastYuan { 1000000.0, 200000.0, 40000.0, 0.0 };
    const auto size = std::ranges::find_if (leastYuan, [&] (double least) { return yuan >= least; }) - leastYuan.begin();
    return static_cast<size_t> (2 * size + (isPurchase ? 0 : 1));
}

// Whether somebody may trade a share by hand at this price, which is in price steps: it must lie within the price limits of the day.
static bool canTrade (const DayFacts& today, double price, int64_t volume)
{
    constexpr int64_t mostLots = 100000000;
    const auto& bar = today.bar;
    const bool isWithinLimits = price >= bar.lowerLimit && price <= bar.upperLimit;
    return bar.traded && ! today.isFromFile && isWithinLimits && volume > 0 && volume / bar.scale.sharesPerLot <= mostLots;
}

// Adds a user's trade to a simulated day, whose later prices go on from it.
static StoredDay dayWithTrade (const StoredDay& oldDay, Progress now, int price, int64_t lots)
{
    auto newBar = oldDay.bar;
    const auto newPath = std::make_shared<const DayPath> (oldDay.path->withTrade (now, price, lots, newBar));
    const int64_t amount = price * lots, amountOfOthers = newBar.amount - amount;
    const bool isPurchase = price >= (*oldDay.path)[now.minute].last;
    auto newFlows = scaledFlows (oldDay.flows, amountOfOthers, oldDay.bar.amount);
    newFlows[placeInFlows (newBar.scale.yuan (amount), isPurchase)] += amount;
    return { .bar = newBar, .flows = newFlows, .path = newPath };
}

// Carries out a trade that a user enters by hand. Returns false if the share can't be traded at this price.
bool ShareDays::trade (const Share& share, int day, Progress now, double yuan, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    const auto& today = state.facts.bar;
    const double price = std::floor (yuan * today.scale.stepsPerYuan + 0.5);
    if (! canTrade (state.facts, price, volume))
        return false;
    const auto lots = std::max<int64_t> (1, volume / today.scale.sharesPerLot);
    const StoredDay dayWithoutTrade { .bar = today, .flows = model.flowsOf (share, today), .path = path (share, today) };
    model.storeDay (share, dayWithTrade (dayWithoutTrade, now, static_cast<int> (price), lots));
    state.reloadAtNextCall();
    ++manualTrades;
    return true;
}

// Scales purchases and sales that add up to `amount`, so that they add up to `newAmount`, exactly.
Flows scaledFlows (const Flows& flows, int64_t newAmount, int64_t amount)
{
    const double factor = static_cast<double> (newAmount) / static_cast<double> (amount);
    Flows runningTotals, scaled;
    std::partial_sum (flows.begin(), flows.end(), runningTotals.begin());
    for (auto& total : runningTotals)
        total = total == amount ? newAmount : static_cast<int64_t> (static_cast<double> (total) * factor);
    std::adjacent_difference (runningTotals.begin(), runningTotals.end(), scaled.begin());
    return scaled;
}

// Turns purchases and sales, which count price steps times lots, into yuan. `amount` is their sum.
Flows inWholeYuan (const Flows& flows, const Scale& scale, int64_t amount)
{
    return scale.stepsPerYuan == scale.sharesPerLot ? flows : scaledFlows (flows, scale.wholeYuan (amount), amount);
}
} // namespace market
