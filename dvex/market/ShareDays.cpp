#include "ShareDays.h"

#include <algorithm>
#include <cmath>

#include "Calendar.h"
#include "Random.h"

namespace market
{
constexpr uint64_t pathOfDay = 0x70, flowsOfDay = 0x71, shapeOfDay = 0x5a9e;             // subjects of random numbers

static bool hasTrade (const SlotTrade& slot) { return slot.lots > 0; }

struct ShareDays::State
{
    std::mutex mutex;
    int        day = -1;
    DayFacts   facts;
    uint64_t   bitsOfFlows = 0;

    // The minutes around the present one. When they are used up, the whole day is made anew: keeping it for all shares would take much memory.
    std::array<Minute, 32> window;
    int      windowStart = 0, windowEnd = 0;
    uint64_t pathKey = 0;
    int      firstPriceOfDay = 0;
    std::shared_ptr<const DayPath> givenPath;            // the whole day, if its minutes are from a file, or somebody has traded by hand
    std::shared_ptr<const DayPath> pathForTrades;        // the whole day, kept once its trades are asked for

    // What the minutes that are over add up to.
    struct { int minutes = 0, high = 0, low = 0; int64_t lots = 0, amount = 0; } finished;
    int        minutesCounted = 0;                       // so many have added to `slotsWithTrade`
    int64_t    slotsWithTrade = 0;

    int        minuteOfSlots = -1;                       // whose trades `slots` holds
    SlotTrades slots;
    int        minuteAfterLatestTrade = -1;              // the next two are the latest trade before this minute
    int64_t    latestLots = 0, latestTime = 0;

    FlowsByMinute flows;
    int        splitMinute = -1;                         // it isn't over
    FlowsByMinute flowsAfterSplit;                       // as they will be at its end

    // The day will be summed up anew: after a manual trade, or when somebody asks for an earlier moment.
    void forgetSums()
    {
        finished = {};
        minutesCounted = 0;
        slotsWithTrade = 0;
        minuteOfSlots = splitMinute = minuteAfterLatestTrade = -1;
    }

    // Adds the minutes up to `end`, which are over.
    void addMinutes (const PathView& path, int end, bool withSlots)
    {
        for (; finished.minutes < end; ++finished.minutes)
        {
            const auto& minute = path[finished.minutes];
            if (minute.lots == 0)
                continue;
            finished.high = std::max (finished.high, minute.high);
            finished.low = finished.low == 0 ? minute.low : std::min (finished.low, minute.low);
            finished.lots += minute.lots;
            finished.amount += minute.amount;
        }
        for (; withSlots && minutesCounted < end; ++minutesCounted)
            slotsWithTrade += path.countSlotsWithTrade (minutesCounted);
    }

    // Adds to the snapshot what the minute that still runs has brought so far.
    void addSlots (const PathView& path, Progress progress, ShareSnapshot& snapshot)
    {
        if (minuteOfSlots != progress.minute)
            path.fillTrades (progress.minute, slots);
        minuteOfSlots = progress.minute;
        int latestSlot = 0;                              // counted from 1; 0: no trade yet
        for (int slot = 1; slot <= progress.slots; ++slot)
        {
            const auto& trade = slots[static_cast<size_t> (slot - 1)];
            if (! hasTrade (trade))
                continue;
            latestSlot = slot;
            snapshot.last = trade.price;
            snapshot.lastLots = trade.lots;
            snapshot.high = std::max (snapshot.high, trade.highest());
            snapshot.low = snapshot.low == 0 ? trade.lowest() : std::min (snapshot.low, trade.lowest());
            snapshot.lots += trade.lots;
            snapshot.amount += trade.amount();
            ++snapshot.slotsWithTrade;
        }
        if (latestSlot > 0)
            snapshot.lastTime = slotTime (midnightOf (facts.bar.day), progress.minute, latestSlot);
        const auto next = std::find_if (slots.begin() + progress.slots, slots.end(), hasTrade);
        snapshot.nextPrice = next != slots.end() ? next->price : snapshot.last;
    }

    // Adds to the snapshot who has bought and sold: in the minutes that are over, and, in proportion, in the running one so far.
    void addFlows (const PathView& path, int runningMinute, ShareSnapshot& snapshot)
    {
        const auto addNextMinute = [&] (FlowsByMinute& flowsByMinute)
        {
            const int minute = flowsByMinute.minutesAdded();
            flowsByMinute.addMinute (path[minute], path.firstPriceOf (minute), randomBits (bitsOfFlows, static_cast<uint64_t> (minute)));
        };
        while (flows.minutesAdded() < runningMinute)
            addNextMinute (flows);
        snapshot.flows = flows.soFar();
        snapshot.bought = flows.lotsBoughtSoFar();
        const auto lotsInMinute = snapshot.lots - finished.lots;
        if (lotsInMinute == 0)
            return;
        if (splitMinute != runningMinute)
        {
            flowsAfterSplit = flows;
            addNextMinute (flowsAfterSplit);
            splitMinute = runningMinute;
        }
        const auto& wholeMinute = path[runningMinute];
        snapshot.flows += partOf (flowsAfterSplit.ofLatestMinute(), snapshot.amount - finished.amount, wholeMinute.amount);
        snapshot.bought += flowsAfterSplit.lotsBoughtInLatestMinute() * lotsInMinute / wholeMinute.lots;
    }
};

ShareDays::ShareDays (const Directory& d, DailyModel& m, const Company& c)
    : directory (d), model (m), company (c), states (d.shares().size())
{
}

ShareDays::ShareDays (const ShareDays& other) : ShareDays (other.directory, other.model, other.company) {}

ShareDays::~ShareDays() = default;

// The random walk that all securities have in common on a day: each goes a little with it.
const IntradayShape& ShareDays::shape (int day) const
{
    std::lock_guard lock (shapeMutex);
    auto& shape = shapes[day];
    if (shape == nullptr)
    {
        shape = std::make_unique<IntradayShape>();
        Random random (randomBits (model.seedFor (shapeOfDay), static_cast<uint64_t> (day)));
        float level = 0;
        for (auto& value : *shape)
        {
            level += static_cast<float> (random.normal());
            value = level;
        }
    }
    return *shape;
}

// All minutes of a share's day; null if it isn't traded on that day.
std::shared_ptr<const DayPath> ShareDays::path (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return nullptr;
    if (const auto given = model.findGivenDay (share, bar.day); given != nullptr && given->path != nullptr)
        return given->path;
    return std::make_shared<const DayPath> (makePath (share, bar));
}

// All minutes of the present day, for callers that ask for its trades again and again; null if the share isn't traded.
std::shared_ptr<const DayPath> ShareDays::presentPath (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        beginDay (state, share, day);
    if (state.givenPath != nullptr || ! state.facts.bar.traded)
        return state.givenPath;
    if (state.pathForTrades == nullptr)
        state.pathForTrades = std::make_shared<const DayPath> (makePath (share, state.facts.bar));
    return state.pathForTrades;
}

static DayPath::Kind kindOf (const Share& share)
{
    return share.scenario != Scenario::none && share.scenario != Scenario::limitRun ? DayPath::Kind::lively : DayPath::Kind::share;
}

uint64_t ShareDays::pathKey (const Share& share, int day) const { return randomBits (model.seedOf (share), pathOfDay, static_cast<uint64_t> (day)); }

DayPath ShareDays::makePath (const Share& share, const DayBar& bar) const
{
    return DayPath (bar, pathKey (share, bar.day), shape (bar.day), kindOf (share));
}

// The last price of each minute: much sooner than the whole path. In a minute without trade it may differ a little.
void ShareDays::findPrices (const Share& share, const DayBar& bar, std::array<int, tradingMinutesPerDay>& pricesOut) const
{
    if (const auto given = model.findGivenDay (share, bar.day); given != nullptr && given->path != nullptr)
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            pricesOut[m] = (*given->path)[static_cast<int> (m)].last;
    else
        DayPath::findPrices (bar, pathKey (share, bar.day), shape (bar.day), kindOf (share), pricesOut);
}

int ShareDays::findPrice (const Share& share, const DayBar& bar, int minute) const
{
    if (const auto given = model.findGivenDay (share, bar.day); given != nullptr && given->path != nullptr)
        return (*given->path)[minute].last;
    return DayPath::findPrice (bar, pathKey (share, bar.day), shape (bar.day), kindOf (share), minute);
}

// The minutes from `first` to `last`, and the one before. If they aren't kept, the day is made again: `scratch` holds it as long as they are used.
PathView ShareDays::viewOf (State& state, const Share& share, int first, int last, std::optional<DayPath>& scratch) const
{
    if (state.givenPath != nullptr)
        return state.givenPath->view();
    const bool areKept = std::max (0, first - 1) >= state.windowStart && last < state.windowEnd;
    if (areKept)
        return { state.window.data(), state.windowStart, state.pathKey, nullptr };
    const auto& path = scratch.emplace (makePath (share, state.facts.bar));
    state.firstPriceOfDay = path.firstPriceOf (0);
    state.pathKey = path.keyOfTrades();
    // The price of five minutes ago is often asked for. The first time, each share keeps another number of minutes: so not all need new ones at once.
    const int minutesBack = 6, minutesAhead = state.windowEnd == 0 ? 2 + share.number % 24 : 25;
    state.windowStart = std::max (0, last - minutesBack);
    state.windowEnd = std::min (tradingMinutesPerDay, last + minutesAhead);
    for (int m = state.windowStart; m < state.windowEnd; ++m)
        state.window[static_cast<size_t> (m - state.windowStart)] = path[m];
    return path.view();
}

// Gives a caller some minutes of the present day, from `first` to `last`, and the one before. `out` holds them.
void ShareDays::minutes (const Share& share, int day, int first, int last, Part& out) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        beginDay (state, share, day);
    out.whole = state.givenPath;
    if (out.whole != nullptr)
    {
        out.view = out.whole->view();
        return;
    }
    std::optional<DayPath> scratch;
    const auto view = viewOf (state, share, first, last, scratch);
    const int firstCopied = std::max (0, first - 1);
    out.buffer.clear();
    for (int m = firstCopied; m <= last; ++m)
        out.buffer.push_back (view[m]);
    out.view = { out.buffer.data(), firstCopied, state.pathKey, nullptr };
}

// What all circulating shares were worth at the end of an earlier day, and which dividends had been paid by then, going back from today's `capital`.
static DayFacts::Past worthOn (int then, const Share& share, const std::vector<DayBar>& days, const std::vector<ExRights>& events,
                               DailyModel::CapitalChange capital)
{
    for (const auto& event : events)                     // from today back to that day
        if (event.day > then)
        {
            capital.shareFactor /= 1 + event.newSharesPerTen / 10.0;
            capital.dividends -= event.yield;
        }
    const auto* latest = &days.front();
    for (const auto& day : days)
        if (day.day <= then)
            latest = &day;
    const bool isKnown = latest->day <= then;            // else it is the first of `days`, which begins with the price that is wanted
    const int price = isKnown ? latest->lastPrice() : latest->previousClose;
    return { share.circulatingShares * capital.shareFactor * latest->scale.price (price), capital.dividends };
}

// Finds closes, volumes and flows before the last of `days`. Closes and lotsPerMinute count days with trade only, the others all days.
void ShareDays::lookBack (DayFacts& facts, const Share& share, const std::vector<DayBar>& days) const
{
    double factor = facts.bar.exRightsFactor;            // makes earlier closes comparable with today's price
    double lots = 0;
    int daysWithTrade = 0;
    for (size_t i = days.size() - 1; i-- > 0;)           // newest first
    {
        const auto& bar = days[i];
        const double close = bar.close * factor;
        factor *= bar.exRightsFactor;
        if (! bar.traded)
            continue;

        ++daysWithTrade;
        if (daysWithTrade == 3)
            facts.close3Days = close;
        if (daysWithTrade == 5)
            facts.close5Days = close;
        if (daysWithTrade <= 5)
            lots += static_cast<double> (bar.lots);

        const int daysAgo = facts.bar.day - bar.day;
        if (daysAgo <= 5)
            facts.lots5Days += static_cast<double> (bar.lots);
        if (share.isBShare() || daysAgo > 9)
            continue;
        const auto net = bar.scale.wholeYuan (mainForceNetOf (model.flowsOf (share, bar)));
        facts.net9Days += net;
        facts.net4Days += daysAgo <= 4 ? net : 0;
        facts.net2Days += daysAgo <= 2 ? net : 0;
    }
    facts.lotsPerMinute = daysWithTrade > 0 ? lots / std::min (daysWithTrade, 5) / (tradingMinutesPerDay - 1) : 0;
}

// The latest days of a share, at least five with trade: after a suspension they lie further back. In a file, the last day stays the present one.
static std::vector<DayBar> latestDays (const DailyModel& model, const Share& share, int day)
{
    if (model.isFromFile (share))
        return model.days (share, 0, day);
    auto days = model.days (share, day - 9, day);
    const bool hasRested = std::ranges::count (days, false, &DayBar::traded) > 4;
    return hasRested ? model.days (share, day - 40, day) : days;
}

// Forgets the day before, and finds out what stays the same all day.
void ShareDays::beginDay (State& state, const Share& share, int day) const
{
    auto& facts = state.facts = {};
    state.day = day;
    state.givenPath = state.pathForTrades = nullptr;
    state.windowStart = state.windowEnd = 0;
    state.forgetSums();

    const auto capital = model.capitalChange (share, day);
    facts.isFromFile = model.isFromFile (share);
    facts.circulatingShares = std::floor (share.circulatingShares * capital.shareFactor);
    facts.totalShares = std::floor (share.totalShares * capital.shareFactor);
    facts.dividends = capital.dividends;
    if (! share.isBShare())
        if (const auto report = company.latestReport (share, midnightOf (day)); report.quarter > 0)
        {
            facts.profit = report.profitOfFourQuarters;
            facts.equity = report.equity;
        }
    const auto days = latestDays (model, share, day);
    if (days.empty())
        return;

    facts.bar = days.back();
    const auto events = model.exRights (share, day - 4, day);
    for (size_t i = 0; i < facts.past.size(); ++i)
        facts.past[i] = worthOn (day - DayFacts::daysAgo[i], share, days, events, capital);
    lookBack (facts, share, days);

    state.bitsOfFlows = randomBitsOfFlows (share, facts.bar.day);
    if (const auto given = model.findGivenDay (share, facts.bar.day); given != nullptr)
        state.givenPath = given->path;
    state.flows = flowsByMinute (share, facts.bar);
}

DayFacts ShareDays::facts (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        beginDay (state, share, day);
    return state.facts;
}

bool ShareDays::isAtRest (const Share& share, int day) const
{
    const auto present = facts (share, day);
    return ! present.bar.traded || present.isFromFile;
}

// A share at one moment of the present day: its prices, and those of `parts` that are asked for. A day from a file is over, whatever the time.
ShareSnapshot ShareDays::snapshot (const Share& share, int day, Progress progress, unsigned parts, DayFacts* factsOut) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        beginDay (state, share, day);
    if (factsOut != nullptr)
        *factsOut = state.facts;
    if (state.facts.isFromFile)
        progress = wholeDay;
    ShareSnapshot snapshot;
    if (! state.facts.bar.traded || progress.minute == 0)
        return snapshot;

    const bool withFlows = (parts & flows) != 0, withSlots = (parts & tradeCount) != 0, withLatestTrade = (parts & latestTrade) != 0;
    if (state.finished.minutes > progress.minute)        // somebody has asked for a later moment before
        state.forgetSums();
    if (withFlows && state.flows.minutesAdded() > progress.minute)
        state.flows = flowsByMinute (share, state.facts.bar);
    int firstNeeded = std::min (state.finished.minutes, progress.minute - 5);            // for the price of five minutes ago
    if (withFlows)
        firstNeeded = std::min (firstNeeded, state.flows.minutesAdded());
    if (withSlots)
        firstNeeded = std::min (firstNeeded, state.minutesCounted);
    std::optional<DayPath> scratch;
    const auto path = viewOf (state, share, firstNeeded, std::min (progress.minute, tradingMinutesPerDay - 1), scratch);

    state.addMinutes (path, progress.minute, withSlots);
    snapshot.open = state.givenPath != nullptr ? path.firstPriceOf (0) : state.firstPriceOfDay;
    snapshot.high = state.finished.high;
    snapshot.low = state.finished.low;
    snapshot.last = snapshot.nextPrice = path[progress.minute - 1].last;
    snapshot.lots = state.finished.lots;
    snapshot.amount = state.finished.amount;
    snapshot.slotsWithTrade = state.slotsWithTrade;
    if (progress.minute < tradingMinutesPerDay && progress.slots > 0)
        state.addSlots (path, progress, snapshot);
    snapshot.opened = snapshot.lots > 0;

    const auto priceBefore = [&] (int minutes)           // between the prices at which two minutes ended
    {
        const int earlier = path[std::max (0, progress.minute - 1 - minutes)].last, later = path[std::max (0, progress.minute - minutes)].last;
        return earlier + (later - earlier) * progress.slots / slotsPerMinute;
    };
    snapshot.minuteAgo = priceBefore (1);
    snapshot.threeMinutesAgo = priceBefore (3);
    snapshot.fiveMinutesAgo = priceBefore (5);
    if (withFlows)
        state.addFlows (path, progress.minute, snapshot);

    const bool hasTradeInMinute = snapshot.lots > state.finished.lots;
    if (withLatestTrade && ! hasTradeInMinute)
    {
        if (state.minuteAfterLatestTrade != progress.minute)
            findLatestTradeBefore (progress.minute, state, share);       // called last, since `path` may change
        snapshot.lastLots = state.latestLots;
        snapshot.lastTime = state.latestTime;
    }
    return snapshot;
}

// Finds the latest trade of the minutes before this one. There may be none.
void ShareDays::findLatestTradeBefore (int minute, State& state, const Share& share) const
{
    state.minuteAfterLatestTrade = minute;
    state.latestLots = state.latestTime = 0;
    std::optional<DayPath> scratch;
    while (--minute >= 0)
    {
        const auto path = viewOf (state, share, minute, minute, scratch);
        if (path[minute].lots == 0)
            continue;
        auto slots = state.slots;
        if (state.minuteOfSlots != minute)
            path.fillTrades (minute, slots);
        const auto latest = std::find_if (slots.rbegin(), slots.rend(), hasTrade);
        const auto slotNumber = static_cast<int> (slots.rend() - latest);
        state.latestLots = latest->lots;
        state.latestTime = slotTime (midnightOf (state.facts.bar.day), minute, slotNumber);
        return;
    }
}

// Somebody trades by hand, now, and the rest of the day goes on from his price. false: that price isn't possible today.
bool ShareDays::trade (const Share& share, int day, Progress progress, double price, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        beginDay (state, share, day);
    auto& facts = state.facts;
    const auto& scale = facts.bar.scale;
    const double roundedPrice = std::floor (price * scale.stepsPerYuan + 0.5);
    const bool isWithinLimits = roundedPrice >= facts.bar.lowerLimit && roundedPrice <= facts.bar.upperLimit;
    const auto lots = std::max<int64_t> (1, volume / scale.sharesPerLot);
    constexpr int64_t mostLots = 100000000;
    if (! facts.bar.traded || facts.isFromFile || ! isWithinLimits || volume <= 0 || lots > mostLots)
        return false;

    const auto flowsBefore = model.flowsOf (share, facts.bar);
    const auto pathBefore = path (share, facts.bar);
    const int newPrice = static_cast<int> (roundedPrice), priceBefore = (*pathBefore)[progress.minute].last;
    GivenDay changed;
    changed.bar = facts.bar;
    changed.path = std::make_shared<const DayPath> (pathBefore->withTrade (progress, newPrice, lots, changed.bar));

    // The trade is one order, a purchase if the price doesn't fall. All others keep their proportions.
    const int64_t amount = newPrice * lots;
    changed.flows = partOf (flowsBefore, changed.bar.amount - amount, facts.bar.amount);
    const double yuan = scale.yuan (amount);
    const size_t sizeOfOrder = yuan >= 1000000 ? 0 : yuan >= 200000 ? 1 : yuan >= 40000 ? 2 : 3;         // super-large, large, medium, small
    changed.flows[2 * sizeOfOrder + (newPrice >= priceBefore ? 0 : 1)] += amount;

    facts.bar = changed.bar;
    state.givenPath = changed.path;
    state.forgetSums();
    state.flows = FlowsByMinute (changed.flows, facts.bar.upperLimit, facts.bar.lowerLimit);
    model.setGivenDay (share, std::move (changed));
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

// Scales purchases and sales that add up to `whole`, so that they add up to `amount`, exactly.
Flows partOf (const Flows& flows, int64_t amount, int64_t whole)
{
    Flows scaled {};
    const double factor = static_cast<double> (amount) / static_cast<double> (whole);
    int64_t sum = 0, scaledSumBefore = 0;
    for (size_t i = 0; i < flows.size(); ++i)
    {
        sum += flows[i];
        const auto scaledSum = sum == whole ? amount : static_cast<int64_t> (static_cast<double> (sum) * factor);
        scaled[i] = scaledSum - scaledSumBefore;
        scaledSumBefore = scaledSum;
    }
    return scaled;
}

// Turns purchases and sales, which count price steps times lots, into yuan. `amount` is their sum.
Flows inWholeYuan (const Flows& flows, const Scale& scale, int64_t amount)
{
    return scale.stepsPerYuan == scale.sharesPerLot ? flows : partOf (flows, scale.wholeYuan (amount), amount);
}
} // namespace market
