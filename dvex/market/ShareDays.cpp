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

// Estimates the price some minutes ago from the prices at the start and at the end of that minute.
static int priceMinutesAgo (int minutesAgo, const PathView& minutes, Progress now)
{
    const int minute = std::max (0, now.minute - minutesAgo), minuteBefore = std::max (0, minute - 1);
    const int startPrice = minutes[minuteBefore].last, endPrice = minutes[minute].last;
    return startPrice + (endPrice - startPrice) * now.slots / slotsPerMinute;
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

    struct { int minutes = 0, latestWithTrade = -1, lastPrice = 0, high = 0, low = 0; int64_t lots = 0, amount = 0; } finished;
    struct { int nextMinute = 0; int64_t count = 0; } slotsWithTrade;
    FlowsByMinute flows;                                 // up to the end of the running minute
    int        minuteOfLoadedTrades = -1;
    SlotTrades loadedTrades;
    struct LatestTrade { int minute = -1; int64_t lots = 0, time = 0; } latestTrade;     // found only when it is asked for

    // Sets all sums of the day back to the opening.
    void resetSums()
    {
        finished = {};
        slotsWithTrade = {};
        flows = flowsAtOpening;
        minuteOfLoadedTrades = -1;
        latestTrade = {};
    }

    // Adds the minutes that have ended since the last call to the day's sums.
    void addFinishedMinutes (const PathView& minutes, int runningMinute)
    {
        for (; finished.minutes < runningMinute; ++finished.minutes)
        {
            const auto& minute = minutes[finished.minutes];
            finished.lastPrice = minute.last;
            if (minute.lots == 0)
                continue;
            finished.latestWithTrade = finished.minutes;
            finished.high = std::max (finished.high, minute.high);
            finished.low = finished.low == 0 ? minute.low : std::min (finished.low, minute.low);
            finished.lots += minute.lots;
            finished.amount += minute.amount;
        }
    }

    // Counts the trades in the minutes that have ended since the last call.
    void countNewTrades (const PathView& minutes, int runningMinute)
    {
        for (; slotsWithTrade.nextMinute < runningMinute; ++slotsWithTrade.nextMinute)
            slotsWithTrade.count += minutes.countSlotsWithTrade (slotsWithTrade.nextMinute);
    }

    // The first minute that is needed to bring the day's figures up to date, among them the price five minutes ago.
    int firstMinuteNeeded (int runningMinute, bool withFlows, bool withTradeCount) const
    {
        int first = std::min (finished.minutes, runningMinute - 5);
        if (withFlows)
            first = std::min (first, flows.nextMinute());
        if (withTradeCount)
            first = std::min (first, slotsWithTrade.nextMinute);
        return std::max (0, first);
    }

    // The prices of the share now and some minutes ago, and what was traded today so far.
    ShareSnapshot tradeUntil (Progress now, const PathView& minutes)
    {
        ShareSnapshot snapshot { .open = openingPrice(), .high = finished.high, .low = finished.low, .last = finished.lastPrice,
                                 .lots = finished.lots, .amount = finished.amount, .slotsWithTrade = slotsWithTrade.count };
        const bool isMinuteRunning = now.minute < tradingMinutesPerDay && now.slots > 0;
        if (isMinuteRunning)
            addRunningMinute (minutes, now, snapshot);
        snapshot.priceOfWaitingOrder = isMinuteRunning ? nextPrice (now.slots, snapshot.last) : snapshot.last;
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
        loadTrades (now.minute, minutes);
        const auto tradesSoFar = std::span (loadedTrades).first (static_cast<size_t> (now.slots));
        for (const auto& trade : tradesSoFar)
            if (trade.hasTrade())
                addTrade (trade, snapshot);
        if (snapshot.lastLots > 0)
            snapshot.lastTime = findLatestTrade (now.minute, tradesSoFar).time;
    }

    // Loads the trades of a minute, unless they are loaded already.
    void loadTrades (int minute, const PathView& minutes)
    {
        if (minuteOfLoadedTrades != minute)
            minutes.fillTrades (minute, loadedTrades);
        minuteOfLoadedTrades = minute;
    }

    // Finds the size and the time of the latest trade in a minute.
    LatestTrade findLatestTrade (int minute, std::span<const SlotTrade> trades) const
    {
        auto number = trades.size();
        while (number > 1 && ! trades[number - 1].hasTrade())
            --number;
        return { minute, trades[number - 1].lots, slotTime (midnightOf (facts.bar.day), minute, static_cast<int> (number)) };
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
        if (runningMinute == lastMinute)
            removeTradeToCome (minutes[runningMinute], snapshot);
    }

    // Removes what is still to be traded in the running minute from the money flows of a snapshot.
    void removeTradeToCome (const Minute& wholeMinute, ShareSnapshot& snapshot) const
    {
        const auto amountSoFar = snapshot.amount - finished.amount, lotsSoFar = snapshot.lots - finished.lots;
        snapshot.flows -= flows.ofLatestMinute();
        snapshot.flows += scaledFlows (flows.ofLatestMinute(), amountSoFar, wholeMinute.amount);
        if (wholeMinute.lots == 0)
            return;
        snapshot.bought -= flows.lotsBoughtInLatestMinute();
        snapshot.bought += flows.lotsBoughtInLatestMinute() * lotsSoFar / wholeMinute.lots;
    }

    bool isAheadOf (Progress now) const { return finished.minutes > now.minute; }
    bool isDayOver() const { return facts.isFromFile; }
    void reloadAtNextCall() { day = -1; }
    void forgetMinutes() { firstKeptMinute = endOfKeptMinutes = 0; }
    bool hasKept (int first, int last) const { return first >= firstKeptMinute && last < endOfKeptMinutes; }
    PathView viewOfKeptMinutes() const { return { .minutes = keptMinutes.data(), .firstMinute = firstKeptMinute, .seed = seedOfTrades }; }

    // How many minutes to keep in advance. At first, this differs from share to share, so that not all need new ones at the same time.
    int countMinutesAhead (int shareNumber) const { return endOfKeptMinutes == 0 ? 2 + shareNumber % 24 : 25; }

    // Keeps the minutes around the present one.
    void keepMinutes (const PathView& minutes, int presentMinute, int shareNumber)
    {
        firstKeptMinute = std::max (0, presentMinute - 6);
        endOfKeptMinutes = std::min (tradingMinutesPerDay, presentMinute + countMinutesAhead (shareNumber));
        std::copy_n (&minutes[firstKeptMinute], endOfKeptMinutes - firstKeptMinute, keptMinutes.begin());
    }
};

ShareDays::ShareDays (const Directory& d, DailyModel& m, const Company& c) : directory (d), model (m), company (c), states (d.shares().size()) {}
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
        return { .minutes = state.viewOfKeptMinutes() };
    const auto allMinutes = std::make_shared<const DayPath> (makeUpMinutes (share, state.facts.bar));
    state.keepMinutes (allMinutes->view(), last, share.number);
    return { .minutes = allMinutes->view(), .owner = allMinutes };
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

// Finds a company's capital on an earlier day, by taking back the new shares and the dividends that it has given since.
static DailyModel::CapitalChange capitalOn (int earlierDay, DailyModel::CapitalChange capital, const std::vector<ExRights>& payments)
{
    for (const auto& payment : payments)
        if (payment.day > earlierDay)
        {
            capital.shareFactor /= 1 + payment.newSharesPerTen / 10.0;
            capital.dividends -= payment.yield;
        }
    return capital;
}

// The price in yuan at the end of a day. If `days` begin later, it is the price before the first of them.
static double priceAfter (int day, const std::vector<DayBar>& days)
{
    const auto next = std::ranges::upper_bound (days, day, {}, &DayBar::day);
    return next == days.begin() ? next->scale.price (next->previousClose) : std::prev (next)->scale.price (std::prev (next)->lastPrice());
}

// The days before today, which is the last of `days`. The newest come first.
static auto earlierDays (const std::vector<DayBar>& days) { return days | std::views::reverse | std::views::drop (1); }

// The closing price of a share some days of trade ago, lowered by the dividends paid since. 0 if there was none yet.
static double closeDaysAgo (int daysOfTrade, const std::vector<DayBar>& days)
{
    double dividendFactor = days.back().exRightsFactor;
    for (const auto& day : earlierDays (days))
    {
        if (day.traded && --daysOfTrade == 0)
            return day.close * dividendFactor;
        dividendFactor *= day.exRightsFactor;
    }
    return 0;
}

// How many lots were traded per minute, on average over the latest five days of trade before today.
static double usualLotsPerMinute (const std::vector<DayBar>& days)
{
    constexpr int minutesPerDay = 4 * 60;
    double lots = 0;
    int daysCounted = 0;
    for (const auto& day : earlierDays (days) | std::views::filter (&DayBar::traded) | std::views::take (5))
    {
        lots += static_cast<double> (day.lots);
        ++daysCounted;
    }
    return daysCounted > 0 ? lots / daysCounted / minutesPerDay : 0;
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

// Adds what the circulating shares of a company were worth one, three and five days ago, and which dividends it had paid by then.
void ShareDays::addPastValues (DayFacts& facts, const Share& share, int day, DailyModel::CapitalChange capital, const std::vector<DayBar>& days) const
{
    const auto payments = model.exRights (share, day - DayFacts::daysAgo.back(), day);
    for (size_t i = 0; i < facts.past.size(); ++i)
    {
        const int earlierDay = day - DayFacts::daysAgo[i];
        const auto earlierCapital = capitalOn (earlierDay, capital, payments);
        const double earlierShares = share.circulatingShares * earlierCapital.shareFactor;
        facts.past[i] = { .value = earlierShares * priceAfter (earlierDay, days), .dividends = earlierCapital.dividends };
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

// Adds how a share is traded today, and how it was traded on the days before.
static void addTrade (DayFacts& facts, const DailyModel& model, const Share& share, const std::vector<DayBar>& days)
{
    facts.bar = days.back();
    facts.close3Days = closeDaysAgo (3, days);
    facts.close5Days = closeDaysAgo (5, days);
    facts.lotsPerMinute = usualLotsPerMinute (days);
    facts.lots5Days = lotsOfFiveDays (days);
    if (! share.isBShare())
        addInflows (facts, model, share, days);
}

// Finds the figures of a share that stay the same all day.
DayFacts ShareDays::findFacts (const Share& share, int day) const
{
    DayFacts facts;
    facts.isFromFile = model.isFromFile (share);
    const auto capital = model.capitalChange (share, day);
    addCompany (facts, share, day, capital);
    const auto days = latestDays (model, share, day);
    if (days.empty())
        return facts;
    addTrade (facts, model, share, days);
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

// The prices of a share at a moment of the present day, and the other figures of its trade that the caller needs.
ShareSnapshot ShareDays::snapshot (const Share& share, int day, Progress progress, unsigned figures, DayFacts* factsOut) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    if (factsOut != nullptr)
        *factsOut = state.facts;
    const auto now = state.isDayOver() ? wholeDay : progress;
    if (! state.facts.bar.traded || now.minute == 0)
        return {};
    auto snapshot = tradedSoFar (state, share, now, figures);
    if ((figures & latestTrade) != 0)
        addLatestTrade (state, share, snapshot);
    return snapshot;
}

// Sums up the trade of a share on the present day until now. Only the minutes since the last call have to be added.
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
    const int minute = state.finished.latestWithTrade;
    if (state.latestTrade.minute != minute)
        state.latestTrade = state.findLatestTrade (minute, tradesOf (state, share, minute));
    snapshot.lastLots = state.latestTrade.lots;
    snapshot.lastTime = state.latestTrade.time;
}

// The trades of one minute of the present day.
SlotTrades ShareDays::tradesOf (State& state, const Share& share, int minute) const
{
    if (state.minuteOfLoadedTrades == minute)
        return state.loadedTrades;
    SlotTrades trades;
    loadMinutes (state, share, minute, minute).minutes.fillTrades (minute, trades);
    return trades;
}

// The money flow to which an order of this size belongs: that of super-large, large, medium or small purchases or sales.
static int64_t& flowOfOrder (double yuan, bool isPurchase, Flows& flows)
{
    constexpr std::array leastYuan { 1000000.0, 200000.0, 40000.0, 0.0 };
    const auto size = std::ranges::find_if (leastYuan, [&] (double least) { return yuan >= least; }) - leastYuan.begin();
    return flows[static_cast<size_t> (2 * size + (isPurchase ? 0 : 1))];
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
    const int64_t amount = price * lots, amountOfOtherTrades = newDay.bar.amount - amount;
    const bool isPurchase = price >= (*oldDay.path)[now.minute].last;
    newDay.flows = scaledFlows (oldDay.flows, amountOfOtherTrades, oldDay.bar.amount);
    flowOfOrder (newDay.bar.scale.yuan (amount), isPurchase, newDay.flows) += amount;
    return newDay;
}

// Adds a trade that a user enters by hand to the simulated day. Returns false if the share can't be traded at this price.
bool ShareDays::trade (const Share& share, int day, Progress now, double yuan, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    loadDay (state, share, day);
    const auto& bar = state.facts.bar;
    const double priceInSteps = std::floor (yuan * bar.scale.stepsPerYuan + 0.5);
    if (! canTrade (state.facts, priceInSteps, volume))
        return false;
    const auto lots = std::max<int64_t> (1, volume / bar.scale.sharesPerLot);
    const StoredDay oldDay { .bar = bar, .flows = model.flowsOf (share, bar), .path = path (share, bar) };
    model.storeDay (share, dayWithTrade (oldDay, now, static_cast<int> (priceInSteps), lots));
    state.reloadAtNextCall();
    ++manualTrades;
    return true;
}

// Scales purchases and sales that add up to `amount`, so that they add up to `newAmount` without rounding errors.
Flows scaledFlows (const Flows& flows, int64_t newAmount, int64_t amount)
{
    const double factor = static_cast<double> (newAmount) / static_cast<double> (amount);
    Flows totals, scaledFlows;
    std::partial_sum (flows.begin(), flows.end(), totals.begin());
    for (auto& total : totals)
        total = total == amount ? newAmount : static_cast<int64_t> (static_cast<double> (total) * factor);
    std::adjacent_difference (totals.begin(), totals.end(), scaledFlows.begin());
    return scaledFlows;
}

// Turns purchases and sales, which count price steps times lots, into yuan. `amount` is their sum.
Flows inWholeYuan (const Flows& flows, const Scale& scale, int64_t amount)
{
    return scale.stepsPerYuan == scale.sharesPerLot ? flows : scaledFlows (flows, scale.wholeYuan (amount), amount);
}
} // namespace market
