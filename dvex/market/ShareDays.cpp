#include "ShareDays.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "Calendar.h"
#include "Random.h"

namespace market
{
constexpr uint64_t pathOfDay = 0x70, flowsOfDay = 0x71, walkOfMarket = 0x5a9e;           // subjects of random numbers

// The price some minutes ago. Only prices at the ends of minutes are kept: in between, it is estimated by how many slots of three seconds are over.
static int priceMinutesAgo (int minutesAgo, const PathView& path, Progress now)
{
    const int minute = now.minute - minutesAgo;          // the moment asked for lies in this one
    const int priceAtItsStart = path[std::max (0, minute - 1)].last, priceAtItsEnd = path[std::max (0, minute)].last;
    return priceAtItsStart + (priceAtItsEnd - priceAtItsStart) * now.slots / slotsPerMinute;
}

// What is kept of a share for its present day.
struct ShareDays::State
{
    std::mutex mutex;
    int        day = -1;
    DayFacts   facts;
    uint64_t   pathKey = 0, bitsOfFlows = 0;             // for random numbers
    FlowsByMinute flowsAtOpening;

    // All minutes are kept if they are from a file, if somebody has traded by hand, or once trades are asked for. Otherwise, only those around the
    // present minute are kept, as memory is short, and when these are used up, the day is made up anew.
    std::shared_ptr<const DayPath> wholePath;
    std::array<Minute, 32> keptMinutes;
    int        firstKeptMinute = 0, endOfKeptMinutes = 0;

    // What the minutes that are over add up to.
    struct { int count = 0, latestWithTrade = -1, high = 0, low = 0; int64_t lots = 0, amount = 0; } finishedMinutes;
    struct { int minutesCounted = 0; int64_t withTrade = 0; } slotsOfFinishedMinutes;    // counted only when they are asked for
    FlowsByMinute flows;                                 // up to the end of the running minute
    int        minuteOfSlots = -1;                       // the minute whose trades `slots` holds
    SlotTrades slots;
    struct { int minute = -1; int64_t lots = 0, time = 0; } latestTrade; // of the minutes that are over; found only when it is asked for

    // The day will be summed up anew: after a manual trade, or when somebody asks for an earlier moment.
    void forgetSums()
    {
        finishedMinutes = {};
        flows = flowsAtOpening;
        slotsOfFinishedMinutes = {};
        minuteOfSlots = -1;
        latestTrade = {};
    }

    // Sums up the trade of all minutes before the running one. Those that were summed up for an earlier snapshot aren't read again.
    void addFinishedMinutes (const PathView& path, int runningMinute)
    {
        auto& sums = finishedMinutes;
        for (; sums.count < runningMinute; ++sums.count)
        {
            const auto& minute = path[sums.count];
            if (minute.lots == 0)
                continue;
            sums.latestWithTrade = sums.count;
            sums.high = std::max (sums.high, minute.high);
            sums.low = sums.low == 0 ? minute.low : std::min (sums.low, minute.low);
            sums.lots += minute.lots;
            sums.amount += minute.amount;
        }
    }

    // Counts in how many slots of three seconds the share was traded, in all minutes before the running one.
    void countSlotsWithTrade (const PathView& path, int runningMinute)
    {
        auto& [minutesCounted, withTrade] = slotsOfFinishedMinutes;
        for (; minutesCounted < runningMinute; ++minutesCounted)
            withTrade += path.countSlotsWithTrade (minutesCounted);
    }

    // The first minute that a snapshot reads: that of the price five minutes ago, or an earlier one that isn't summed up yet.
    int firstMinuteNeeded (int runningMinute, bool withFlows, bool withTradeCount) const
    {
        const int firstForFlows = withFlows ? flows.minutesAdded() : runningMinute;
        const int firstForTradeCount = withTradeCount ? slotsOfFinishedMinutes.minutesCounted : runningMinute;
        return std::min ({ runningMinute - 5, finishedMinutes.count, firstForFlows, firstForTradeCount });
    }

    // The prices of the share now and some minutes ago, and what was traded today so far. The minutes that are over have been summed up before.
    ShareSnapshot tradeUntil (Progress now, const PathView& path)
    {
        ShareSnapshot snapshot { .high = finishedMinutes.high, .low = finishedMinutes.low, .lots = finishedMinutes.lots,
                                 .amount = finishedMinutes.amount, .slotsWithTrade = slotsOfFinishedMinutes.withTrade };
        snapshot.open = wholePath != nullptr ? wholePath->firstPriceOf (0) : facts.bar.open;
        snapshot.last = snapshot.nextPrice = path[now.minute - 1].last;
        const bool isMinuteRunning = now.minute < tradingMinutesPerDay && now.slots > 0;
        if (isMinuteRunning)
            addRunningMinute (path, now, snapshot);
        snapshot.opened = snapshot.lots > 0;
        snapshot.minuteAgo = priceMinutesAgo (1, path, now);
        snapshot.threeMinutesAgo = priceMinutesAgo (3, path, now);
        snapshot.fiveMinutesAgo = priceMinutesAgo (5, path, now);
        return snapshot;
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

    // Adds to a snapshot what was traded in the running minute so far. A minute has slots of three seconds, each with one trade at most.
    void addRunningMinute (const PathView& path, Progress now, ShareSnapshot& snapshot)
    {
        if (minuteOfSlots != now.minute)
            path.fillTrades (now.minute, slots);
        minuteOfSlots = now.minute;
        int latestSlotWithTrade = 0;                     // the first slot has the number 1
        for (int slot = 1; slot <= now.slots; ++slot)
        {
            const auto& trade = slots[static_cast<size_t> (slot - 1)];
            if (! trade.hasTrade())
                continue;
            latestSlotWithTrade = slot;
            addTrade (trade, snapshot);
        }
        if (latestSlotWithTrade > 0)
            snapshot.lastTime = slotTime (midnightOf (facts.bar.day), now.minute, latestSlotWithTrade);
        snapshot.nextPrice = nextPriceInMinute (now.slots, snapshot.last);
    }

    // The price of the next trade in the running minute, or the last price if there is none. The simulation makes up all trades of a day in advance,
    // and quotes must show somebody who offers this price already.
    int nextPriceInMinute (int slotsThatAreOver, int lastPrice) const
    {
        const auto nextTrade = std::ranges::find_if (slots.begin() + slotsThatAreOver, slots.end(), &SlotTrade::hasTrade);
        return nextTrade != slots.end() ? nextTrade->price : lastPrice;
    }

    // Adds to a snapshot how much money large and small orders have moved so far. The simulation makes up these flows for whole minutes.
    void addFlows (const PathView& path, int runningMinute, ShareSnapshot& snapshot)
    {
        const bool isDayOver = runningMinute == tradingMinutesPerDay;
        while (flows.minutesAdded() < (isDayOver ? tradingMinutesPerDay : runningMinute + 1))
        {
            const int minute = flows.minutesAdded();
            flows.addMinute (path[minute], path.firstPriceOf (minute), randomBits (bitsOfFlows, static_cast<uint64_t> (minute)));
        }
        snapshot.flows = flows.soFar();
        snapshot.bought = flows.lotsBoughtSoFar();
        if (! isDayOver)
            takeOffRestOfMinute (path[runningMinute], snapshot);
    }

    // The flows of a snapshot include the whole running minute. Takes off the part of them that goes with the trade still to come in this minute.
    void takeOffRestOfMinute (const Minute& wholeMinute, ShareSnapshot& snapshot) const
    {
        const auto amountUntilNow = snapshot.amount - finishedMinutes.amount;            // in this minute, as all that follows
        const auto lotsUntilNow = snapshot.lots - finishedMinutes.lots;
        const auto& flowsOfMinute = flows.ofLatestMinute();
        const auto flowsUntilNow = scaledFlows (flowsOfMinute, amountUntilNow, wholeMinute.amount);
        for (size_t i = 0; i < flowsUntilNow.size(); ++i)
            snapshot.flows[i] -= flowsOfMinute[i] - flowsUntilNow[i];
        if (const auto boughtInMinute = flows.lotsBoughtInLatestMinute(); wholeMinute.lots > 0)
            snapshot.bought -= boughtInMinute - boughtInMinute * lotsUntilNow / wholeMinute.lots;
    }

    // Keeps the minutes around the present one of a day that was just made up. At first, each share keeps another number of minutes: otherwise, the
    // days of all shares would have to be made up anew in the same minute, which takes long.
    void keepMinutes (const PathView& newDay, int presentMinute, int shareNumber)
    {
        const bool areFirstOfDay = endOfKeptMinutes == 0;
        const int minutesAhead = areFirstOfDay ? 2 + shareNumber % 24 : 25;
        firstKeptMinute = std::max (0, presentMinute - 6);               // as the price of five minutes ago is often asked for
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
    const auto [walk, isNew] = marketWalks.try_emplace (day);
    if (isNew)
    {
        Random random (randomBits (model.seedFor (walkOfMarket), static_cast<uint64_t> (day)));
        for (auto& step : walk->second)
            step = static_cast<float> (random.normal());
        std::partial_sum (walk->second.begin(), walk->second.end(), walk->second.begin());
    }
    return walk->second;
}

// A share with a scenario is traded at many prices early in the day, unless it has been at its upper limit since the opening.
static DayPath::Kind kindOfPath (const Share& share)
{
    return share.scenario != Scenario::none && share.scenario != Scenario::limitRun ? DayPath::Kind::lively : DayPath::Kind::share;
}

uint64_t ShareDays::pathKey (const Share& share, int day) const { return randomBits (model.seedOf (share), pathOfDay, static_cast<uint64_t> (day)); }

DayPath ShareDays::makeUpPath (const Share& share, const DayBar& bar) const
{
    return DayPath (bar, pathKey (share, bar.day), marketWalk (bar.day), kindOfPath (share));
}

// All minutes of a share's day; null if it isn't traded on that day. They are made up, unless they are from a file or somebody has traded by hand.
std::shared_ptr<const DayPath> ShareDays::path (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return nullptr;
    if (const auto given = model.findGivenDay (share, bar.day))
        return given->path;
    return std::make_shared<const DayPath> (makeUpPath (share, bar));
}

// All minutes of the present day, kept for callers that ask for its trades again and again. Null if the share isn't traded today.
std::shared_ptr<const DayPath> ShareDays::presentPath (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    beginDay (state, share, day);
    if (state.wholePath == nullptr && state.facts.bar.traded)
        state.wholePath = std::make_shared<const DayPath> (makeUpPath (share, state.facts.bar));
    return state.wholePath;
}

// Finds the last price of each minute of a day, much faster than `path` does. In a minute without trade, it may differ a little.
void ShareDays::findPrices (const Share& share, const DayBar& bar, std::array<int, tradingMinutesPerDay>& pricesOut) const
{
    const auto given = model.findGivenDay (share, bar.day);
    if (given == nullptr)
        return DayPath::findPrices (bar, pathKey (share, bar.day), marketWalk (bar.day), kindOfPath (share), pricesOut);
    for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
        pricesOut[static_cast<size_t> (minute)] = (*given->path)[minute].last;
}

// The last price of a minute of a day.
int ShareDays::findPrice (const Share& share, const DayBar& bar, int minute) const
{
    if (const auto given = model.findGivenDay (share, bar.day))
        return (*given->path)[minute].last;
    return DayPath::findPrice (bar, pathKey (share, bar.day), marketWalk (bar.day), kindOfPath (share), minute);
}

// The minutes of the present day from `first` to `last`, and the one before. If they aren't kept, the simulation makes up the whole day anew. It is
// put into `newPath`, which the caller holds as long as he reads the minutes.
PathView ShareDays::minutesOf (State& state, const Share& share, int first, int last, std::optional<DayPath>& newPath) const
{
    if (state.wholePath != nullptr)
        return state.wholePath->view();
    const bool areKept = std::max (0, first - 1) >= state.firstKeptMinute && last < state.endOfKeptMinutes;
    if (areKept)
        return { .minutes = state.keptMinutes.data(), .firstMinute = state.firstKeptMinute, .key = state.pathKey };
    newPath = makeUpPath (share, state.facts.bar);
    state.keepMinutes (newPath->view(), last, share.number);
    return newPath->view();
}

// Copies the minutes of the present day from `first` to `last`, and the one before, as other threads may replace the originals. Trades that somebody
// made by hand aren't copied: `ownerOfManualTrades` keeps them alive for the caller.
void ShareDays::copyMinutes (const Share& share, int day, int first, int last, CopiedMinutes& out) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    beginDay (state, share, day);
    std::optional<DayPath> newPath;                      // holds the minutes until they are copied, if they aren't kept
    const auto minutes = minutesOf (state, share, first, last, newPath);
    const int firstCopied = std::max (0, first - 1);
    out.copies.assign (&minutes[firstCopied], &minutes[last] + 1);
    out.view = { out.copies.data(), firstCopied, minutes.key, minutes.minutesWithManualTrade };
    out.ownerOfManualTrades = state.wholePath;
}

// Which new shares and dividends a company had given by an earlier day: those given by today, without those of the ex-rights days since.
static DailyModel::CapitalChange capitalChangeBy (int pastDay, DailyModel::CapitalChange byToday, const std::vector<ExRights>& exRightsDays)
{
    for (const auto& exRights : exRightsDays | std::views::filter ([&] (const ExRights& each) { return each.day > pastDay; }))
    {
        byToday.shareFactor /= 1 + exRights.newSharesPerTen / 10.0;
        byToday.dividends -= exRights.yield;
    }
    return byToday;
}

// The price in yuan at the end of a day. If `days` begin later, it is the price before the first of them.
static double priceAfter (int day, const std::vector<DayBar>& days)
{
    const auto next = std::ranges::upper_bound (days, day, {}, &DayBar::day);
    return next == days.begin() ? next->scale.price (next->previousClose) : std::prev (next)->scale.price (std::prev (next)->lastPrice());
}

// The close `daysBefore` days with trade before the last of `days`. It is lowered by the ex-rights days since, to be compared with today's price.
static double closeBefore (const std::vector<DayBar>& days, int daysBefore)
{
    double loweredBy = days.back().exRightsFactor;       // by all ex-rights days since
    int daysWithTrade = 0;
    for (const auto& bar : days | std::views::reverse | std::views::drop (1))
    {
        if (bar.traded)
            ++daysWithTrade;
        if (daysWithTrade == daysBefore)
            return bar.close * loweredBy;
        loweredBy *= bar.exRightsFactor;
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

// Adds up what was traded on the five days before the present one, and what large orders ("the main force") bought net on the 2, 4 and 9 days before.
void ShareDays::addDaysBefore (DayFacts& facts, const Share& share, const std::vector<DayBar>& days) const
{
    for (const auto& bar : days)
    {
        const int daysAgo = facts.bar.day - bar.day;
        if (! bar.traded || daysAgo == 0 || daysAgo > 9)
            continue;
        if (daysAgo <= 5)
            facts.lots5Days += static_cast<double> (bar.lots);
        if (share.isBShare())                            // B shares have no figures of money flows
            continue;
        const auto net = bar.scale.wholeYuan (mainForceNetOf (model.flowsOf (share, bar)));
        facts.net9Days += net;
        if (daysAgo <= 4)
            facts.net4Days += net;
        if (daysAgo <= 2)
            facts.net2Days += net;
    }
}

// The latest days of a share up to `day`, with at least five days of trade before. If it was suspended, these lie further back.
static std::vector<DayBar> latestDays (const DailyModel& model, const Share& share, int day)
{
    if (model.isFromFile (share))                        // the file may have ended long ago: its last day then stays the present one
        return model.days (share, 0, day);
    auto days = model.days (share, day - 9, day);
    const bool wasSuspended = std::ranges::count (days, false, &DayBar::traded) > 4;
    return wasSuspended ? model.days (share, day - 40, day) : days;
}

// Notes what the shares of a company in circulation were worth one, three and five days before `day`. `capital` has its new shares and dividends.
static void addPastValues (DayFacts& facts, const DailyModel& model, const Share& share, int day, const DailyModel::CapitalChange& capital,
    const std::vector<DayBar>& days)
{
    const int firstDay = day - DayFacts::daysAgo.back() + 1;
    const auto exRightsDays = model.exRights (share, firstDay, day);     // on which the company gave new shares or dividends
    for (size_t i = 0; i < facts.past.size(); ++i)
    {
        const int pastDay = day - DayFacts::daysAgo[i];
        const auto [shareFactor, dividends] = capitalChangeBy (pastDay, capital, exRightsDays);
        facts.past[i] = { .value = share.circulatingShares * shareFactor * priceAfter (pastDay, days), .dividends = dividends };
    }
}

// Finds out what stays the same all day: the day's bar, the size and results of the company, and its value and trade on the days before.
DayFacts ShareDays::findFacts (const Share& share, int day) const
{
    DayFacts facts;
    const auto capital = model.capitalChange (share, day);
    facts.isFromFile = model.isFromFile (share);
    facts.circulatingShares = std::floor (share.circulatingShares * capital.shareFactor);
    facts.totalShares = std::floor (share.totalShares * capital.shareFactor);
    facts.dividends = capital.dividends;
    if (! share.isBShare())                              // B shares have no figures of the company
    {
        const auto report = company.latestReport (share, midnightOf (day));
        facts.profit = report.profitOfFourQuarters;
        facts.equity = report.equity;
    }
    const auto days = latestDays (model, share, day);
    if (days.empty())
        return facts;
    facts.bar = days.back();
    addPastValues (facts, model, share, day, capital, days);
    facts.close3Days = closeBefore (days, 3);
    facts.close5Days = closeBefore (days, 5);
    facts.lotsPerMinute = usualLotsPerMinute (days);
    addDaysBefore (facts, share, days);
    return facts;
}

// Begins a day of a share, unless it has begun: forgets the day before.
void ShareDays::beginDay (State& state, const Share& share, int day) const
{
    if (state.day == day)
        return;
    state.day = day;
    state.facts = findFacts (share, day);
    const auto& bar = state.facts.bar;
    state.pathKey = pathKey (share, bar.day);
    state.bitsOfFlows = randomBitsOfFlows (share, bar.day);
    state.flowsAtOpening = flowsAtOpening (share, bar);
    const auto given = model.findGivenDay (share, bar.day);              // by a file, or by somebody who traded by hand
    state.wholePath = given != nullptr ? given->path : nullptr;
    state.firstKeptMinute = state.endOfKeptMinutes = 0;  // no minutes are kept yet
    state.forgetSums();
}

// What stays the same of a share all day.
DayFacts ShareDays::facts (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    beginDay (state, share, day);
    return state.facts;
}

bool ShareDays::isAtRest (const Share& share, int day) const
{
    const auto present = facts (share, day);
    return ! present.bar.traded || present.isFromFile;
}

// The simulated trade of a share up to one moment of the present day: its prices and, if `parts` asks for them, its money flows, the number of its
// trades and the latest one. A day from a file is over, whatever the time.
ShareSnapshot ShareDays::snapshot (const Share& share, int day, Progress progress, unsigned parts, DayFacts* factsOut) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    beginDay (state, share, day);
    if (factsOut != nullptr)
        *factsOut = state.facts;
    const auto now = state.facts.isFromFile ? wholeDay : progress;
    if (! state.facts.bar.traded || now.minute == 0)     // suspended, or before the opening
        return {};
    if (state.finishedMinutes.count > now.minute)        // the sums go further, as somebody has asked for a later moment before
        state.forgetSums();
    return tradedSoFar (state, share, now, parts);
}

// Sums up the simulated trade of a share from the opening to a moment of the present day, with the `parts` that a snapshot is to have.
ShareSnapshot ShareDays::tradedSoFar (State& state, const Share& share, Progress now, unsigned parts) const
{
    const bool withFlows = (parts & flows) != 0, withTradeCount = (parts & tradeCount) != 0, withLatestTrade = (parts & latestTrade) != 0;
    const int firstMinute = state.firstMinuteNeeded (now.minute, withFlows, withTradeCount);
    std::optional<DayPath> newPath;                      // holds the minutes while they are read, if the day must be made up anew
    const auto path = minutesOf (state, share, firstMinute, std::min (now.minute, tradingMinutesPerDay - 1), newPath);
    state.addFinishedMinutes (path, now.minute);
    if (withTradeCount)
        state.countSlotsWithTrade (path, now.minute);

    auto snapshot = state.tradeUntil (now, path);
    if (withFlows)
        state.addFlows (path, now.minute, snapshot);

    const bool hasTradeInMinute = snapshot.lots > state.finishedMinutes.lots;
    if (withLatestTrade && ! hasTradeInMinute)
    {
        findLatestTrade (state, share);                  // last, as it may replace the minutes that `path` reads
        snapshot.lastLots = state.latestTrade.lots;
        snapshot.lastTime = state.latestTrade.time;
    }
    return snapshot;
}

// Finds the latest trade of all minutes that are over. Each minute has slots of three seconds, with one trade at most.
void ShareDays::findLatestTrade (State& state, const Share& share) const
{
    const int minute = state.finishedMinutes.latestWithTrade;
    const bool wasTraded = minute >= 0, isKnown = state.latestTrade.minute == minute;
    if (! wasTraded || isKnown)
        return;
    auto slots = state.slots;                            // they may be those of this minute already
    std::optional<DayPath> newPath;                      // holds the minute while it is read, if it isn't kept
    if (state.minuteOfSlots != minute)
        minutesOf (state, share, minute, minute, newPath).fillTrades (minute, slots);
    const auto latest = std::ranges::find_if (slots.rbegin(), slots.rend(), &SlotTrade::hasTrade);
    const auto slotNumber = static_cast<int> (slots.rend() - latest);
    state.latestTrade = { minute, latest->lots, slotTime (midnightOf (state.facts.bar.day), minute, slotNumber) };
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

// The money flows of a day after somebody has traded by hand. Those of all other trade are scaled to what it amounts to now.
static Flows flowsWithTrade (const Flows& flowsBefore, int64_t amountBefore, const DayBar& newBar, int64_t amountOfTrade, bool isPurchase)
{
    const int64_t amountOfOthers = newBar.amount - amountOfTrade;
    auto newFlows = scaledFlows (flowsBefore, amountOfOthers, amountBefore);
    newFlows[placeInFlows (newBar.scale.yuan (amountOfTrade), isPurchase)] += amountOfTrade;
    return newFlows;
}

// Makes up a share's day anew after somebody has traded by hand: the simulated prices go on from the price of this trade.
static GivenDay dayWithTrade (const GivenDay& dayWithoutTrade, Progress now, int newPrice, int64_t volume)
{
    const auto& [barBefore, flowsBefore, pathBefore] = dayWithoutTrade;
    const auto lots = std::max<int64_t> (1, volume / barBefore.scale.sharesPerLot);
    auto newBar = barBefore;                             // `withTrade` changes it to what the new day adds up to
    const auto newPath = std::make_shared<const DayPath> (pathBefore->withTrade (now, newPrice, lots, newBar));
    const bool isPurchase = newPrice >= (*pathBefore)[now.minute].last;
    const auto newFlows = flowsWithTrade (flowsBefore, barBefore.amount, newBar, newPrice * lots, isPurchase);
    return { .bar = newBar, .flows = newFlows, .path = newPath };
}

// Makes a trade that somebody enters by hand. The simulated trade goes on from its price. Returns false if the share can't be traded at this price.
bool ShareDays::trade (const Share& share, int day, Progress now, double price, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    beginDay (state, share, day);
    const auto& bar = state.facts.bar;
    const double priceInSteps = std::floor (price * bar.scale.stepsPerYuan + 0.5);
    if (! canTrade (state.facts, priceInSteps, volume))
        return false;
    const GivenDay dayWithoutTrade { .bar = bar, .flows = model.flowsOf (share, bar), .path = path (share, bar) };
    const auto newDay = dayWithTrade (dayWithoutTrade, now, static_cast<int> (priceInSteps), volume);
    state.facts.bar = newDay.bar;
    state.wholePath = newDay.path;
    state.flowsAtOpening = FlowsByMinute (newDay.flows, newDay.bar.upperLimit, newDay.bar.lowerLimit);
    state.forgetSums();
    model.setGivenDay (share, newDay);
    ++manualTrades;
    return true;
}

uint64_t ShareDays::randomBitsOfFlows (const Share& share, int day) const
{
    return randomBits (model.seedOf (share), flowsOfDay, static_cast<uint64_t> (day));
}

uint64_t ShareDays::randomBitsOfFlows (const Share& share, int day, int minute) const
{
    return randomBits (randomBitsOfFlows (share, day), static_cast<uint64_t> (minute));
}

// Scales purchases and sales that add up to `amount`, so that they add up to `newAmount`, exactly.
Flows scaledFlows (const Flows& flows, int64_t newAmount, int64_t amount)
{
    const double factor = static_cast<double> (newAmount) / static_cast<double> (amount);
    Flows scaled {};
    int64_t sum = 0, scaledSum = 0;                      // of the flows so far: the sums are rounded, so that no rounding errors add up
    for (size_t i = 0; i < flows.size(); ++i)
    {
        const auto scaledSumBefore = scaledSum;
        sum += flows[i];
        scaledSum = sum == amount ? newAmount : static_cast<int64_t> (static_cast<double> (sum) * factor);
        scaled[i] = scaledSum - scaledSumBefore;
    }
    return scaled;
}

// Turns purchases and sales, which count price steps times lots, into yuan. `amount` is their sum.
Flows inWholeYuan (const Flows& flows, const Scale& scale, int64_t amount)
{
    return scale.stepsPerYuan == scale.sharesPerLot ? flows : scaledFlows (flows, scale.wholeYuan (amount), amount);
}
} // namespace market
