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

// Estimates the price some minutes ago. It lies between the last price of that minute and the last price of the minute before.
static int priceMinutesAgo (int minutesAgo, const PathView& minutes, Progress now)
{
    const int minute = std::max (0, now.minute - minutesAgo), minuteBefore = std::max (0, minute - 1);
    const int priceBefore = minutes[minuteBefore].last, lastPrice = minutes[minute].last;
    return priceBefore + (lastPrice - priceBefore) * secondsIntoMinute (now) / 60;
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
    FlowsByMinute flowsToEndOfMinute;                    // of the running one
    int        minuteOfLoadedTrades = -1;
    SlotTrades loadedTrades;
    struct LatestTrade { int minute = -1; int64_t lots = 0, time = 0; } latestTrade;     // found only when it is asked for

    // Drops all sums of the day's trade, so that they are counted anew from the opening.
    void resetSums()
    {
        finishedMinutes = {};
        flowsToEndOfMinute = flowsAtOpening;
        minuteOfLoadedTrades = -1;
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

    // The first minute that is needed: the price five minutes ago is always shown, and each sum of the day goes on where it stopped at the last call.
    int firstMinuteNeeded (int runningMinute, bool withFlows, bool withTradeCount) const
    {
        const int fiveMinutesAgo = std::max (0, runningMinute - 5);
        int first = std::min (fiveMinutesAgo, finishedMinutes.nextMinuteOfSums);
        if (withFlows)
            first = std::min (first, flowsToEndOfMinute.nextMinute());
        if (withTradeCount)
            first = std::min (first, finishedMinutes.nextMinuteOfTradeCount);
        return first;
    }

    // The prices of the share now and some minutes ago, and what was traded today so far.
    ShareSnapshot snapshotAt (Progress now, const PathView& minutes)
    {
        addFinishedMinutes (minutes, now.minute);
        ShareSnapshot snapshot = finishedMinutes.sums;   // the day's trade and the last price before the running minute
        snapshot.open = openingPrice();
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

    // Adds what was traded in the running minute so far. The whole minute is simulated in advance, with one entry for each three seconds.
    void addRunningMinute (const PathView& minutes, Progress now, ShareSnapshot& snapshot)
    {
        if (minuteOfLoadedTrades != now.minute)
            minutes.fillTrades (now.minute, loadedTrades);
        minuteOfLoadedTrades = now.minute;
        const auto tradesSoFar = std::span (loadedTrades).first (static_cast<size_t> (now.threeSecondSlots));
        for (const auto& trade : tradesSoFar)
            if (trade.hasTrade())
                addTrade (trade, snapshot);
        const auto latest = findLatestTrade (now.minute, tradesSoFar);
        snapshot.lastLots = latest.lots;
        snapshot.lastTime = latest.time;
        snapshot.priceOfWaitingOrder = findPriceOfWaitingOrder (now.threeSecondSlots, snapshot.last);   // users see the next order until it is traded
    }

    // Finds the size and the time of the latest trade in a minute, if there was any. The first slot of three seconds has the number 1.
    LatestTrade findLatestTrade (int minute, std::span<const SlotTrade> slots) const
    {
        for (size_t number = slots.size(); number > 0; --number)
            if (const auto& slot = slots[number - 1]; slot.hasTrade())
                return { minute, slot.lots, slotTime (midnightOf (facts.bar.day), minute, static_cast<int> (number)) };
        return {};
    }

    // The price of the order that will be traded next in the running minute, or the last price if there is none.
    int findPriceOfWaitingOrder (int slotsSoFar, int lastPrice) const
    {
        const auto nextTrade = std::ranges::find_if (loadedTrades.begin() + slotsSoFar, loadedTrades.end(), &SlotTrade::hasTrade);
        return nextTrade != loadedTrades.end() ? nextTrade->lastPrice : lastPrice;
    }

    // Makes up how much money large and small orders have moved today so far, and how many lots were bought. Adds both to a snapshot.
    void addFlows (const PathView& minutes, Progress now, ShareSnapshot& snapshot)
    {
        for (int minute = flowsToEndOfMinute.nextMinute(); minute <= latestMinute (now); ++minute)   // adds the running minute as a whole
            flowsToEndOfMinute.addMinute (minutes[minute], minutes.firstPriceOf (minute), randomBits (seedOfFlows, static_cast<uint64_t> (minute)));
        snapshot.flows = flowsToEndOfMinute.soFar();
        snapshot.bought = flowsToEndOfMinute.lotsBoughtSoFar();
        if (now < wholeDay)
            removeRestOfMinute (minutes[now.minute], snapshot);      // the snapshot ends now, within the running minute
    }

    // Takes the rest of the running minute off a snapshot's money flows and purchases. Its amount and its lots have only the part until now.
    void removeRestOfMinute (const Minute& minute, ShareSnapshot& snapshot) const
    {
        const auto amountOfMinuteSoFar = snapshot.amount - finishedMinutes.sums.amount, lotsOfMinuteSoFar = snapshot.lots - finishedMinutes.sums.lots;
        const auto boughtInWholeMinute = flowsToEndOfMinute.lotsBoughtInLatestMinute();
        snapshot.flows -= flowsToEndOfMinute.ofLatestMinute();
        snapshot.flows += scaledFlows (flowsToEndOfMinute.ofLatestMinute(), amountOfMinuteSoFar, minute.amount);
        snapshot.bought -= boughtInWholeMinute;
        if (minute.lots > 0)
            snapshot.bought += boughtInWholeMinute * lotsOfMinuteSoFar / minute.lots;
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

// Gets minutes of the present day: at least those from `first` to `last`, and the one before.
ShareDays::LoadedMinutes ShareDays::loadMinutes (State& state, const Share& share, int first, int last) const
{
    if (state.allMinutes != nullptr)
        return { .minutes = state.allMinutes->view() };
    const int minuteBefore = std::max (0, first - 1);
    if (state.hasKept (minuteBefore, last))
        return { .minutes = state.viewOfKeptMinutes() };
    const auto newMinutes = std::make_shared<const DayPath> (makeUpMinutes (share, state.facts.bar));
    state.keepMinutesAround (last, newMinutes->view());  // copies some for the next calls, which mostly ask for minutes near `last`
    return { .minutes = newMinutes->view(), .owner = newMinutes };       // `state` doesn't keep all new minutes, so the caller must own them
}

// Copies a share's minutes of the present day, `day`, from `first` to `last`, and the one before. Other threads may replace the originals.
void ShareDays::copyMinutes (const Share& share, int day, int first, int last, CopiedMinutes& out) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    const auto loaded = loadMinutes (state, share, first, last);
    const int minuteBefore = std::max (0, first - 1);
    out.copies.assign (&loaded.minutes[minuteBefore], &loaded.minutes[last] + 1);
    out.view = { .minutes = out.copies.data(), .firstMinute = minuteBefore, .seedOfTrades = loaded.minutes.seedOfTrades,
                 .minutesWithManualTrade = loaded.minutes.minutesWithManualTrade };
    out.ownerOfManualTrades = state.allMinutes;          // owns `minutesWithManualTrade`: a day without `allMinutes` has no manual trades
}

// The change of a company's capital until today (`change`), without the new shares and the dividends after an earlier day.
static DailyModel::CapitalChange withoutPaymentsAfter (int earlierDay, DailyModel::CapitalChange change, const std::vector<ExRights>& payments)
{
    for (const auto& payment : payments)
        if (payment.day > earlierDay)
        {
            change.shareFactor /= 1 + payment.newSharesPerTen / 10.0;
            change.dividends -= payment.yield;           // `dividends` adds up yields: each dividend as a part of the price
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

// The closing price of a share some days of trade ago, lowered by the dividends paid since. 0: it wasn't traded on so many days.
static double closeDaysAgo (int daysOfTrade, const std::vector<DayBar>& days)
{
    double factorOfDividends = days.back().exRightsFactor;       // today's
    for (const auto& day : earlierDaysNewestFirst (days))
    {
        if (day.traded)
            --daysOfTrade;
        if (daysOfTrade == 0)
            return day.close * factorOfDividends;
        factorOfDividends *= day.exRightsFactor;         // lowers the prices of the days before
    }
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

// Adds how much money large orders have moved into a share in the two, four and nine trading days before today.
static void addInflows (DayFacts& facts, const DailyModel& model, const Share& share, const std::vector<DayBar>& days)
{
    for (const auto& bar : earlierDaysNewestFirst (days))
    {
        const int tradingDaysAgo = days.back().day - bar.day;    // from today; trading days are numbered without gaps
        if (! bar.traded || tradingDaysAgo > 9)
            continue;
        const auto inflowByLargeOrders = mainForceNetOf (model.flowsOf (share, bar));
        const auto yuan = bar.units.amountToWholeYuan (inflowByLargeOrders);
        facts.netPurchase9Days += yuan;
        facts.netPurchase4Days += tradingDaysAgo <= 4 ? yuan : 0;
        facts.netPurchase2Days += tradingDaysAgo <= 2 ? yuan : 0;
    }
}

// The market's latest 10 days for a share. If it was suspended on more than 4 of them, the latest 41, so that enough days with trade are included.
static std::vector<DayBar> latestDays (const DailyModel& model, const Share& share, int day)
{
    if (model.isFromFile (share))
        return model.days (share, 0, day);               // all days of the file, which may end long before `day`
    auto days = model.days (share, day - 9, day);
    const auto daysWithoutTrade = std::ranges::count (days, false, &DayBar::traded);
    return daysWithoutTrade > 4 ? model.days (share, day - 40, day) : days;
}

// Adds what the circulating shares of a company were worth one, three and five days ago, and which dividends it had paid by then.
void ShareDays::addPastValues (DayFacts& facts, const Share& share, int day, DailyModel::CapitalChange changeSince2024,
    const std::vector<DayBar>& days) const
{
    const auto latestPayments = model.exRights (share, day - std::ranges::max (DayFacts::daysAgo), day);
    for (size_t i = 0; i < facts.past.size(); ++i)
    {
        const int earlierDay = day - DayFacts::daysAgo[i];
        const auto changeUntilThen = withoutPaymentsAfter (earlierDay, changeSince2024, latestPayments);
        const double circulatingShares = share.circulatingShares * changeUntilThen.shareFactor;  // `share` has the number of early 2024
        facts.past[i] = { .value = circulatingShares * priceAtEndOf (earlierDay, days), .dividends = changeUntilThen.dividends };
    }
}

// Adds how many shares a company has, and what it has paid out, earned and owned.
void ShareDays::addCompany (DayFacts& facts, const Share& share, int day, const DailyModel::CapitalChange& changeSince2024) const
{
    facts.circulatingShares = std::floor (share.circulatingShares * changeSince2024.shareFactor);    // `share` has the numbers of early 2024
    facts.totalShares = std::floor (share.totalShares * changeSince2024.shareFactor);
    facts.dividends = changeSince2024.dividends;
    if (share.isBShare())                                // their reports aren't published
        return;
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

// Loads a day of a share, unless it is loaded already.
void ShareDays::switchToDay (State& state, const Share& share, int day) const
{
    if (state.day == day)
        return;
    state.day = day;
    state.forgetKeptMinutes();
    state.facts = findFacts (share, day);
    const auto& bar = state.facts.bar;                   // if the prices come from a file that ended before `day`, this is the file's last day
    state.allMinutes = findStoredMinutes (share, bar.day);
    state.flowsAtOpening = flowCounterAtOpening (share, bar);
    state.seedOfFlows = seedOfFlows (share, bar.day);
    state.seedOfTrades = seedOfTrades (share, bar.day);
    state.resetSums();
}

// What stays the same of a share all day.
DayFacts ShareDays::facts (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    return state.facts;
}

// Finds how a share has been traded today until now, and also its facts of the day if the caller wants them.
ShareSnapshot ShareDays::snapshot (const Share& share, int day, Progress now, unsigned wantedFigures, DayFacts* facts) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    if (facts != nullptr)
        *facts = state.facts;
    if (state.facts.isFromFile)                          // a file has no minutes
        now = wholeDay;
    const bool hasOpened = state.facts.bar.traded && now.minute > 0;
    return hasOpened ? tradedSoFar (state, share, now, wantedFigures) : ShareSnapshot();
}

// Sums up the wanted figures of a share's trade today.
ShareSnapshot ShareDays::tradedSoFar (State& state, const Share& share, Progress now, unsigned wantedFigures) const
{
    const bool areFlowsWanted = (wantedFigures & withFlows) != 0, isTradeCountWanted = (wantedFigures & withTradeCount) != 0;
    if (state.finishedMinutes.nextMinuteOfSums > now.minute)     // the sums were last asked for at a later time
        state.resetSums();
    const int firstMinute = state.firstMinuteNeeded (now.minute, areFlowsWanted, isTradeCountWanted);
    const auto loaded = loadMinutes (state, share, firstMinute, latestMinute (now));
    if (isTradeCountWanted)
        state.countNewTrades (loaded.minutes, now.minute);
    auto snapshot = state.snapshotAt (now, loaded.minutes);
    if (areFlowsWanted)
        state.addFlows (loaded.minutes, now, snapshot);
    if ((wantedFigures & withLatestTrade) != 0 && ! snapshot.hasLatestTrade())
        addLatestTrade (state, share, snapshot);         // may replace the minutes that `loaded` points to
    return snapshot;
}

// Adds the size and the time of the latest trade before the running minute to a snapshot.
void ShareDays::addLatestTrade (State& state, const Share& share, ShareSnapshot& snapshot) const
{
    const int minute = state.finishedMinutes.minuteOfLatestTrade;
    if (state.latestTrade.minute != minute)              // the trade hasn't been looked for yet
        state.latestTrade = state.findLatestTrade (minute, tradesOf (state, share, minute));
    snapshot.lastLots = state.latestTrade.lots;
    snapshot.lastTime = state.latestTrade.time;
}

// The trades of one minute of the present day. `state` belongs to the share.
SlotTrades ShareDays::tradesOf (State& state, const Share& share, int minute) const
{
    if (state.minuteOfLoadedTrades == minute)            // only the running minute's trades are kept, by `addRunningMinute`
        return state.loadedTrades;
    SlotTrades trades;
    loadMinutes (state, share, minute, minute).minutes.fillTrades (minute, trades);     // `minute` is the first and the last one needed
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

// Adds a user's trade to a simulated day, which also changes the prices and amounts of all later trades.
static StoredDay dayWithTrade (const StoredDay& oldDay, Progress now, int price, int64_t lots)
{
    auto newBar = oldDay.bar;
    auto newMinutes = oldDay.minutes->addTradeAndUpdateBar (now, price, lots, newBar);
    const int64_t amount = price * lots, amountOfOtherTrades = newBar.amount - amount;   // price steps times lots, like all flows
    const bool isPurchase = price >= (*oldDay.minutes)[now.minute].last;
    auto newFlows = scaledFlows (oldDay.flows, amountOfOtherTrades, oldDay.bar.amount);  // the new trade has changed the amounts of later ones
    auto& flowOfTrade = flowOfOrder (newBar.units.amountToYuan (amount), isPurchase, newFlows);  // one of `newFlows`, chosen by the size in yuan
    flowOfTrade += amount;
    return { .bar = newBar, .flows = newFlows, .minutes = std::make_shared<const DayPath> (std::move (newMinutes)) };
}

// Adds a trade that a user enters by hand at the time `now` to the simulated day. Returns false if the share can't be traded at this price.
bool ShareDays::trade (const Share& share, int day, Progress now, double yuan, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    switchToDay (state, share, day);
    if (! canTrade (state.facts, yuan, volume))
        return false;
    const auto& bar = state.facts.bar;
    const StoredDay oldDay { .bar = bar, .flows = model.flowsOf (share, bar), .minutes = minutesOfDay (share, bar) };
    const auto lots = std::max<int64_t> (1, volume / bar.units.sharesPerLot);
    model.storeDay (share, dayWithTrade (oldDay, now, bar.units.yuanToSteps (yuan), lots));
    state.day = -1;                                      // so that the next call loads the changed day
    ++manualTrades;
    return true;
}

// Scales purchases and sales that add up to `amount`, so that they add up to exactly `newAmount`.
Flows scaledFlows (const Flows& flows, int64_t newAmount, int64_t amount)
{
    const double factor = static_cast<double> (newAmount) / static_cast<double> (amount);
    Flows runningTotals, newFlows;
    std::partial_sum (flows.begin(), flows.end(), runningTotals.begin());
    for (auto& total : runningTotals)                    // the last one is `amount`, and becomes `newAmount` without rounding
        total = total == amount ? newAmount : static_cast<int64_t> (static_cast<double> (total) * factor);
    std::adjacent_difference (runningTotals.begin(), runningTotals.end(), newFlows.begin());
    return newFlows;
}

// Turns purchases and sales, which count price steps times lots, into yuan. `amount` is their sum.
Flows flowsInYuan (const Flows& flows, const Units& units, int64_t amount)
{
    return units.stepsPerYuan == units.sharesPerLot ? flows : scaledFlows (flows, units.amountToWholeYuan (amount), amount);
}
} // namespace market
