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

// Estimates the price some minutes ago. Only the last price of each minute is known.
static int priceMinutesAgo (int minutesAgo, const PathView& minutes, Progress now)
{
    const int minute = std::max (0, now.minute - minutesAgo), minuteBefore = std::max (0, minute - 1);
    const int startPrice = minutes[minuteBefore].last, endPrice = minutes[minute].last;
    return startPrice + (endPrice - startPrice) * now.slots / slotsPerMinute;
}

// The number of the latest slot in which something was traded, counted from 1; 0 if nothing was.
static int latestSlotWithTrade (std::span<const SlotTrade> slots)
{
    auto number = slots.size();
    while (number > 0 && ! slots[number - 1].hasTrade())
        --number;
    return static_cast<int> (number);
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
    std::shared_ptr<const DayPath> wholePath;
    std::array<Minute, 32> keptMinutes;
    int        firstKeptMinute = 0, endOfKeptMinutes = 0;

    struct { int nextMinute = 0, latestWithTrade = -1, high = 0, low = 0; int64_t lots = 0, amount = 0; } sums; // of the minutes before `nextMinute`
    struct { int nextMinute = 0; int64_t count = 0; } slotsWithTrade;
    FlowsByMinute flows;                                 // up to the end of the running minute
    int        minuteOfTrades = -1;
    SlotTrades trades;                                   // of that minute
    struct { int minute = -1; int64_t lots = 0, time = 0; } latestTrade; // of the minutes that are over; found only when it is asked for

    // Sets all sums of the day back to the opening.
    void resetSums()
    {
        sums = {};
        slotsWithTrade = {};
        flows = flowsAtOpening;
        minuteOfTrades = -1;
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
        const int fiveMinutesAgo = runningMinute - 5;
        const int firstForFlows = withFlows ? flows.nextMinute() : runningMinute;
        const int firstForTradeCount = withTradeCount ? slotsWithTrade.nextMinute : runningMinute;
        return std::min ({ fiveMinutesAgo, sums.nextMinute, firstForFlows, firstForTradeCount });
    }

    // The prices of the share now and some minutes ago, and what was traded today so far.
    ShareSnapshot tradeUntil (Progress now, const PathView& minutes)
    {
        auto snapshot = tradeOfFinishedMinutes (minutes[now.minute - 1].last);
        const bool isMinuteRunning = now.minute < tradingMinutesPerDay && now.slots > 0;
        if (isMinuteRunning)
            addRunningMinute (minutes, now, snapshot);
        snapshot.opened = snapshot.lots > 0;
        snapshot.minuteAgo = priceMinutesAgo (1, minutes, now);
        snapshot.threeMinutesAgo = priceMinutesAgo (3, minutes, now);
        snapshot.fiveMinutesAgo = priceMinutesAgo (5, minutes, now);
        return snapshot;
    }

    ShareSnapshot tradeOfFinishedMinutes (int lastPrice) const
    {
        const int openingPrice = wholePath != nullptr ? wholePath->firstPriceOf (0) : facts.bar.open;
        return { .open = openingPrice, .high = sums.high, .low = sums.low, .last = lastPrice, .priceOfWaitingOrder = lastPrice,
                 .lots = sums.lots, .amount = sums.amount, .slotsWithTrade = slotsWithTrade.count };
    }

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
        if (minuteOfTrades != now.minute)
            minutes.fillTrades (now.minute, trades);
        minuteOfTrades = now.minute;
        const auto tradesSoFar = std::span (trades).first (static_cast<size_t> (now.slots));
        for (const auto& trade : tradesSoFar)
            if (trade.hasTrade())
                addTrade (trade, snapshot);
        if (const int latestSlot = latestSlotWithTrade (tradesSoFar); latestSlot > 0)
            snapshot.lastTime = slotTime (midnightOf (facts.bar.day), now.minute, latestSlot);
        snapshot.priceOfWaitingOrder = nextPrice (now.slots, snapshot.last);
    }

    // The price of the next simulated trade in the running minute, or the last price if there is none.
    int nextPrice (int slotsSoFar, int lastPrice) const
    {
        const auto nextTrade = std::ranges::find_if (trades.begin() + slotsSoFar, trades.end(), &SlotTrade::hasTrade);
        return nextTrade != trades.end() ? nextTrade->price : lastPrice;
    }

    // Adds to a snapshot how much money large and small orders have moved today so far.
    void addFlows (const PathView& minutes, int runningMinute, ShareSnapshot& snapshot)
    {
        const int lastMinute = std::min (runningMinute, tradingMinutesPerDay - 1);
        for (int minute = flows.nextMinute(); minute <= lastMinute; ++minute)
            flows.addMinute (minutes[minute], minutes.firstPriceOf (minute), randomBits (seedOfFlows, static_cast<uint64_t> (minute)));
        snapshot.flows = flows.soFar();
        snapshot.bought = flows.lotsBoughtSoFar();
        if (runningMinute == lastMinute)
            removeRestOfMinute (minutes[runningMinute], snapshot);
    }

    // Removes the part of the running minute that is still to come from the money flows of a snapshot.
    void removeRestOfMinute (const Minute& wholeMinute, ShareSnapshot& snapshot) const
    {
        const auto amountThisMinute = snapshot.amount - sums.amount, lotsThisMinute = snapshot.lots - sums.lots;
        const auto& wholeFlows = flows.ofLatestMinute();
        const auto flowsThisMinute = scaledFlows (wholeFlows, amountThisMinute, wholeMinute.amount);
        for (size_t i = 0; i < wholeFlows.size(); ++i)
            snapshot.flows[i] -= wholeFlows[i] - flowsThisMinute[i];
        const auto wholeBought = flows.lotsBoughtInLatestMinute();
        if (wholeMinute.lots > 0)
            snapshot.bought -= wholeBought - wholeBought * lotsThisMinute / wholeMinute.lots;
    }

    void reloadAtNextCall() { day = -1; }
    void forgetMinutes() { firstKeptMinute = endOfKeptMinutes = 0; }
    bool hasKept (int first, int last) const { return first >= firstKeptMinute && last < endOfKeptMinutes; }
    PathView viewOfKeptMinutes() const { return { .minutes = keptMinutes.data(), .firstMinute = firstKeptMinute, .seed = seedOfTrades }; }

    // Keeps the minutes around the present one. At first, their number differs from share to share, so that not all shares run out of them at once.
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
static DayPath::Kind kindOfPath (const Share& share)
{
    return share.scenario != Scenario::none && share.scenario != Scenario::limitRun ? DayPath::Kind::lively : DayPath::Kind::share;
}

uint64_t ShareDays::seedOfFlows (const Share& s, int day) const { return randomBits (model.seedOf (s), flowsOfDay, static_cast<uint64_t> (day)); }
uint64_t ShareDays::seedOfTrades (const Share& s, int day) const { return randomBits (model.seedOf (s), tradesOfDay, static_cast<uint64_t> (day)); }

DayPath ShareDays::makeUpPath (const Share& share, const DayBar& bar) const
{
    return DayPath (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfPath (share));
}

// The minutes of a day that a file holds, or that a user has changed by trading. Null for all other days.
std::shared_ptr<const DayPath> ShareDays::findStoredPath (const Share& share, int day) const
{
    const auto stored = model.findStoredDay (share, day);
    return stored != nullptr ? stored->path : nullptr;
}

// All minutes of a share's day; null if it isn't traded on that day.
std::shared_ptr<const DayPath> ShareDays::path (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return nullptr;
    if (auto storedPath = findStoredPath (share, bar.day))
        return storedPath;
    return std::make_shared<const DayPath> (makeUpPath (share, bar));
}

// All minutes of the present day, kept for callers that ask for its trades again and again. Null if the share isn't traded today.
std::shared_ptr<const DayPath> ShareDays::presentPath (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    if (state.wholePath == nullptr && state.facts.bar.traded)
        state.wholePath = std::make_shared<const DayPath> (makeUpPath (share, state.facts.bar));
    return state.wholePath;
}

// Finds the last price of each minute of a day.
void ShareDays::findPrices (const Share& share, const DayBar& bar, std::array<int, tradingMinutesPerDay>& pricesOut) const
{
    const auto storedPath = findStoredPath (share, bar.day);
    if (storedPath == nullptr)
        return DayPath::findPrices (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfPath (share), pricesOut);
    for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
        pricesOut[static_cast<size_t> (minute)] = (*storedPath)[minute].last;
}

// The last price of a minute of a day.
int ShareDays::findPrice (const Share& share, const DayBar& bar, int minute) const
{
    if (const auto storedPath = findStoredPath (share, bar.day))
        return (*storedPath)[minute].last;
    return DayPath::findPrice (bar, seedOfTrades (share, bar.day), marketWalk (bar.day), kindOfPath (share), minute);
}

// Gets the minutes of the present day from `first` to `last`, and the one before.
ShareDays::LoadedMinutes ShareDays::loadMinutes (State& state, const Share& share, int first, int last) const
{
    if (state.wholePath != nullptr)
        return { .minutes = state.wholePath->view(), .owner = state.wholePath };
    if (state.hasKept (std::max (0, first - 1), last))
        return { .minutes = state.viewOfKeptMinutes(), .owner = nullptr };
    const auto newDay = std::make_shared<const DayPath> (makeUpPath (share, state.facts.bar));
    state.keepMinutes (newDay->view(), last, share.number);
    return { .minutes = newDay->view(), .owner = newDay };
}

// Copies the minutes of the present day from `first` to `last`, and the one before.
void ShareDays::copyMinutes (const Share& share, int day, int first, int last, CopiedMinutes& out) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    const auto [minutes, owner] = loadMinutes (state, share, first, last);
    const int firstCopied = std::max (0, first - 1);
    out.copies.assign (&minutes[firstCopied], &minutes[last] + 1);
    out.view = { out.copies.data(), firstCopied, minutes.seed, minutes.minutesWithManualTrade };
    out.ownerOfManualTrades = state.wholePath;
}

// How new shares and dividends had changed a company's capital by an earlier day. `change` also has the later ones.
static DailyModel::CapitalChange capitalChangeUntil (int pastDay, DailyModel::CapitalChange change, const std::vector<ExRights>& payments)
{
    for (const auto& payment : payments)
        if (payment.day > pastDay)
        {
            change.shareFactor /= 1 + payment.newSharesPerTen / 10.0;
            change.dividends -= payment.yield;
        }
    return change;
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
    int daysCounted = 0;
    for (auto day = std::prev (days.end()); day != days.begin();)
    {
        dividendFactor *= day->exRightsFactor;
        --day;
        if (day->traded)
            ++daysCounted;
        if (daysCounted == daysOfTrade)
            return day->close * dividendFactor;
    }
    return 0;
}

// How many lots were traded per minute, on average over the latest five days with trade before the last of `days`.
static double usualLotsPerMinute (const std::vector<DayBar>& days)
{
    double lots = 0;
    int daysWithTrade = 0;
    for (const auto& bar : days | std::views::reverse | std::views::drop (1) | std::views::filter (&DayBar::traded) | std::views::take (5))
    {
        lots += static_cast<double> (bar.lots);
        ++daysWithTrade;
    }
    constexpr int minutesAfterAuction = tradingMinutesPerDay - 1;
    return daysWithTrade > 0 ? lots / daysWithTrade / minutesAfterAuction : 0;
}

// Adds up the trade of the last five days before today, and the money that large orders have moved in the last two, four and nine days.
static void addDaysBefore (DayFacts& facts, const DailyModel& model, const Share& share, const std::vector<DayBar>& days)
{
    for (const auto& bar : days)
    {
        const int daysAgo = facts.bar.day - bar.day;
        if (! bar.traded || daysAgo == 0 || daysAgo > 9)
            continue;
        const bool hasFlows = ! share.isBShare();
        const auto netInflow = hasFlows ? bar.scale.wholeYuan (mainForceNetOf (model.flowsOf (share, bar))) : 0;
        facts.net9Days += netInflow;
        if (daysAgo <= 5)
            facts.lots5Days += static_cast<double> (bar.lots);
        if (daysAgo <= 4)
            facts.net4Days += netInflow;
        if (daysAgo <= 2)
            facts.net2Days += netInflow;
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

// Adds what the shares of a company were worth one, three and five days ago, and its dividends until then.
void ShareDays::addPastValues (DayFacts& facts, const Share& share, int day, DailyModel::CapitalChange capital, const std::vector<DayBar>& days) const
{
    const auto payments = model.exRights (share, day - DayFacts::daysAgo.back(), day);
    for (size_t i = 0; i < facts.past.size(); ++i)
    {
        const int pastDay = day - DayFacts::daysAgo[i];
        const auto capitalThen = capitalChangeUntil (pastDay, capital, payments);
        const double sharesThen = share.circulatingShares * capitalThen.shareFactor;
        facts.past[i] = { .value = sharesThen * priceAfter (pastDay, days), .dividends = capitalThen.dividends };
    }
}

// Finds the figures of a share that stay the same all day.
DayFacts ShareDays::findFacts (const Share& share, int day) const
{
    DayFacts facts;
    const auto capital = model.capitalChange (share, day);
    facts.isFromFile = model.isFromFile (share);
    facts.circulatingShares = std::floor (share.circulatingShares * capital.shareFactor);
    facts.totalShares = std::floor (share.totalShares * capital.shareFactor);
    facts.dividends = capital.dividends;
    if (! share.isBShare())
    {
        const auto report = company.latestReport (share, midnightOf (day));
        facts.profit = report.profitOfFourQuarters;
        facts.equity = report.equity;
    }
    const auto days = latestDays (model, share, day);
    if (days.empty())
        return facts;
    facts.bar = days.back();
    facts.close3Days = closeBefore (days, 3);
    facts.close5Days = closeBefore (days, 5);
    facts.lotsPerMinute = usualLotsPerMinute (days);
    addDaysBefore (facts, model, share, days);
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
    state.seedOfTrades = seedOfTrades (share, bar.day);
    state.seedOfFlows = seedOfFlows (share, bar.day);
    state.flowsAtOpening = flowsAtOpening (share, bar);
    state.wholePath = findStoredPath (share, bar.day);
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
    const auto present = facts (share, day);
    return ! present.bar.traded || present.isFromFile;
}

// The prices of a share at a moment of the present day, and what was traded until then. `figures`: what the caller needs besides prices.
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
    if ((figures & latestTrade) != 0 && snapshot.lastLots == 0)
        addLatestTrade (state, share, snapshot);
    return snapshot;
}

// Sums up the trade of a share from the opening to a moment of the present day.
ShareSnapshot ShareDays::tradedSoFar (State& state, const Share& share, Progress now, unsigned figures) const
{
    const bool withFlows = (figures & flows) != 0, withTradeCount = (figures & tradeCount) != 0;
    if (state.sums.nextMinute > now.minute)
        state.resetSums();
    const int firstMinute = state.firstMinuteNeeded (now.minute, withFlows, withTradeCount);
    const int lastMinute = std::min (now.minute, tradingMinutesPerDay - 1);
    const auto [minutes, owner] = loadMinutes (state, share, firstMinute, lastMinute);
    state.addFinishedMinutes (minutes, now.minute);
    if (withTradeCount)
        state.countNewTrades (minutes, now.minute);
    auto snapshot = state.tradeUntil (now, minutes);
    if (withFlows)
        state.addFlows (minutes, now.minute, snapshot);
    return snapshot;
}

// Adds the size and the time of the latest trade before the running minute to a snapshot.
void ShareDays::addLatestTrade (State& state, const Share& share, ShareSnapshot& snapshot) const
{
    const int minute = state.sums.latestWithTrade;
    if (state.latestTrade.minute != minute)
    {
        const auto trades = tradesOf (state, share, minute);
        const int slot = latestSlotWithTrade (trades);
        const auto time = slotTime (midnightOf (state.facts.bar.day), minute, slot);
        state.latestTrade = { .minute = minute, .lots = trades[static_cast<size_t> (slot - 1)].lots, .time = time };
    }
    snapshot.lastLots = state.latestTrade.lots;
    snapshot.lastTime = state.latestTrade.time;
}

// The trades of one minute of the present day.
SlotTrades ShareDays::tradesOf (State& state, const Share& share, int minute) const
{
    if (state.minuteOfTrades == minute)
        return state.trades;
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
    auto newDay = oldDay;
    newDay.path = std::make_shared<const DayPath> (oldDay.path->withTrade (now, price, lots, newDay.bar));
    const int64_t amount = price * lots, amountOfOthers = newDay.bar.amount - amount;
    const bool isPurchase = price >= (*oldDay.path)[now.minute].last;
    newDay.flows = scaledFlows (oldDay.flows, amountOfOthers, oldDay.bar.amount);
    newDay.flows[placeInFlows (newDay.bar.scale.yuan (amount), isPurchase)] += amount;
    return newDay;
}

// Carries out a trade that a user enters by hand. Returns false if the share can't be traded at this price.
bool ShareDays::trade (const Share& share, int day, Progress now, double price, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    const auto& bar = state.facts.bar;
    const double priceInSteps = std::floor (price * bar.scale.stepsPerYuan + 0.5);
    if (! canTrade (state.facts, priceInSteps, volume))
        return false;
    const auto lots = std::max<int64_t> (1, volume / bar.scale.sharesPerLot);
    const StoredDay oldDay { .bar = bar, .flows = model.flowsOf (share, bar), .path = path (share, bar) };
    model.storeDay (share, dayWithTrade (oldDay, now, static_cast<int> (priceInSteps), lots));
    state.reloadAtNextCall();
    ++manualTrades;
    return true;
}

// Scales purchases and sales that add up to `amount`, so that they add up to `newAmount`, exactly.
Flows scaledFlows (const Flows& flows, int64_t newAmount, int64_t amount)
{
    const double factor = static_cast<double> (newAmount) / static_cast<double> (amount);
    Flows sums, scaled;
    std::partial_sum (flows.begin(), flows.end(), sums.begin());
    for (auto& sum : sums)
        sum = sum == amount ? newAmount : static_cast<int64_t> (static_cast<double> (sum) * factor);
    std::adjacent_difference (sums.begin(), sums.end(), scaled.begin());
    return scaled;
}

// Turns purchases and sales, which count price steps times lots, into yuan. `amount` is their sum.
Flows inWholeYuan (const Flows& flows, const Scale& scale, int64_t amount)
{
    return scale.stepsPerYuan == scale.sharesPerLot ? flows : scaledFlows (flows, scale.wholeYuan (amount), amount);
}
} // namespace market
