#include "ShareDays.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "Calendar.h"
#include "Random.h"

namespace market
{
struct ShareDays::State
{
    std::mutex mutex;
    int        day = -1;
    DayFacts   facts;
    uint64_t   flowKey = 0;

    // The minutes around the present one. The whole day is made anew when they are used up: that takes microseconds, and
    // keeping it for every ranked share would take much memory.
    std::array<Minute, 32> window;
    int      windowStart = 0, windowEnd = 0;
    uint64_t pathKey = 0;
    int      open = 0;
    std::shared_ptr<const DayPath> settled;   // the whole day, kept once somebody has changed it
    std::shared_ptr<const DayPath> followed;  // the whole day, kept once its trades are asked for

    // Sums of the minutes that are over.
    int     minute = 0;
    int     high = 0, low = 0;
    int64_t lots = 0, amount = 0;
    int     countedMinute = 0;        // up to which trades are counted
    int64_t trades = 0;

    int        slotsMinute = -1;      // whose trades `slots` holds
    SlotTrades slots;
    int        earlierMinute = -1;    // the next two are the latest trade before it
    int64_t    earlierLots = 0, earlierTime = 0;

    FlowCursor flows;
    int        flowMinute = 0;        // the next minute to be added to `flows`
    Flows      minuteFlows {};        // of flowMinute, not yet over
    int64_t    minuteBought = 0;
    int        splitMinute = -1;

    void rewind()
    {
        minute = countedMinute = 0;
        high = low = 0;
        lots = amount = trades = 0;
        slotsMinute = splitMinute = earlierMinute = -1;
    }

    // Minutes that are over by now.
    void addMinutes (const PathView& path, int end, bool withTrades)
    {
        for (; minute < end; ++minute)
        {
            const auto& over = path[minute];
            if (over.lots == 0)
                continue;
            high = std::max (high, over.high);
            low = low == 0 ? over.low : std::min (low, over.low);
            lots += over.lots;
            amount += over.amount;
        }
        for (; withTrades && countedMinute < end; ++countedMinute)
            trades += std::popcount (path.slotsWithTrade (countedMinute));
    }

    // What the minute that runs has brought so far.
    void addSlots (const PathView& path, Progress progress, ShareMoment& moment)
    {
        if (std::exchange (slotsMinute, progress.minute) != progress.minute)
            path.trades (progress.minute, slots);
        int64_t newLots = 0, newAmount = 0;
        for (int i = 0; i < progress.slots; ++i)
        {
            const auto& trade = slots[static_cast<size_t> (i)];
            if (trade.lots == 0)
                continue;
            moment.last = trade.price;
            moment.lastLots = trade.lots;
            moment.lastTime = i;          // only its slot: ShareDays::moment makes a time of it
            ++moment.trades;
            newLots += trade.lots;
            newAmount += trade.amount();
            moment.high = std::max (moment.high, trade.highest());
            moment.low = moment.low == 0 ? trade.lowest() : std::min (moment.low, trade.lowest());
        }
        moment.lots += newLots;
        moment.amount += newAmount;
        const auto next = std::find_if (slots.begin() + progress.slots, slots.end(), [] (const SlotTrade& trade) { return trade.lots > 0; });
        moment.next = next != slots.end() ? next->price : moment.last;
    }

    // The flows of the minutes that are over, and those of the running one so far.
    void addFlows (const PathView& path, int running, ShareMoment& moment)
    {
        const auto addTo = [&] (FlowCursor& cursor, int added)
        {
            cursor.add (path[added], path.openOf (added), mix (flowKey, static_cast<uint64_t> (added)));
        };
        for (; flowMinute < running; ++flowMinute)
            addTo (flows, flowMinute);
        moment.flows = flows.soFar();
        moment.bought = flows.boughtLots();
        if (moment.lots == lots)          // nothing yet in the running minute
            return;

        if (std::exchange (splitMinute, running) != running)
        {
            auto next = flows;
            addTo (next, running);
            minuteFlows = next.latest();
            minuteBought = next.latestBought();
        }
        const auto& whole = path[running];
        moment.flows += partOf (minuteFlows, moment.amount - amount, whole.amount);
        moment.bought += minuteBought * (moment.lots - lots) / whole.lots;
    }
};

ShareDays::ShareDays (const Directory& d, DailyModel& m, const Company& c)
    : directory (d), model (m), company (c), states (d.shares().size())
{
}

ShareDays::ShareDays (const ShareDays& other) : ShareDays (other.directory, other.model, other.company) {}

ShareDays::~ShareDays() = default;

const IntradayShape& ShareDays::shape (int day) const
{
    std::lock_guard lock (shapeMutex);
    auto& shape = shapes[day];
    if (shape == nullptr)
    {
        shape = std::make_unique<IntradayShape>();
        Random random (mix (model.mixed (0x5a9e), static_cast<uint64_t> (day)));
        float level = 0;
        for (auto& value : *shape)
            value = level += static_cast<float> (random.bell());
    }
    return *shape;
}

std::shared_ptr<const DayPath> ShareDays::path (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return nullptr;
    if (const auto settled = model.settled (share, bar.day); settled != nullptr && settled->path != nullptr)
        return settled->path;
    return std::make_shared<const DayPath> (make (share, bar));
}

std::shared_ptr<const DayPath> ShareDays::presentPath (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        begin (state, share, day);
    if (state.settled != nullptr || ! state.facts.bar.traded)
        return state.settled;
    if (state.followed == nullptr)
        state.followed = std::make_shared<const DayPath> (make (share, state.facts.bar));
    return state.followed;
}

static DayPath::Kind kindOf (const Share& share)
{
    return share.story != Story::none && share.story != Story::limitRun ? DayPath::Kind::lively : DayPath::Kind::share;
}

uint64_t ShareDays::pathKey (const Share& share, int day) const { return mix (model.mixed (share.key), 0x70, static_cast<uint64_t> (day)); }

DayPath ShareDays::make (const Share& share, const DayBar& bar) const
{
    return DayPath (bar, pathKey (share, bar.day), shape (bar.day), kindOf (share));
}

void ShareDays::findPrices (const Share& share, const DayBar& bar, std::array<int, minutesPerDay>& pricesOut) const
{
    if (const auto settled = model.settled (share, bar.day); settled != nullptr && settled->path != nullptr)
        for (size_t m = 0; m < minutesPerDay; ++m)
            pricesOut[m] = (*settled->path)[static_cast<int> (m)].last;
    else
        DayPath::findPrices (bar, pathKey (share, bar.day), shape (bar.day), kindOf (share), pricesOut);
}

int ShareDays::findPrice (const Share& share, const DayBar& bar, int minute) const
{
    if (const auto settled = model.settled (share, bar.day); settled != nullptr && settled->path != nullptr)
        return (*settled->path)[minute].last;
    return DayPath::findPrice (bar, pathKey (share, bar.day), shape (bar.day), kindOf (share), minute);
}

// A view that has the minutes from `first` to `last`, and the one before. `scratch` holds the day when it had to be made.
PathView ShareDays::viewOf (State& state, const Share& share, int first, int last, std::optional<DayPath>& scratch) const
{
    first = std::max (0, first - 1);
    if (state.settled != nullptr)
        return state.settled->view();
    if (first >= state.windowStart && last < state.windowEnd)
        return { state.window.data(), state.windowStart, state.pathKey, nullptr };

    const auto& path = scratch.emplace (make (share, state.facts.bar));
    state.open = path.openOf (0);
    state.pathKey = path.keyOfTrades();
    // So that not all shares need a new window at the same minute.
    const int ahead = state.windowEnd == 0 ? 2 + share.number % 24 : 25;
    state.windowStart = std::max (0, last - 6);
    state.windowEnd = std::min (minutesPerDay, last + ahead);
    for (int m = state.windowStart; m < state.windowEnd; ++m)
        state.window[static_cast<size_t> (m - state.windowStart)] = path[m];
    return path.view();
}

void ShareDays::minutes (const Share& share, int day, int first, int last, Part& out) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        begin (state, share, day);
    out.whole = state.settled;
    if (out.whole != nullptr)
    {
        out.view = out.whole->view();
        return;
    }
    std::optional<DayPath> scratch;
    const auto view = viewOf (state, share, first, last, scratch);
    out.buffer.clear();
    for (int m = std::max (0, first - 1); m <= last; ++m)
        out.buffer.push_back (view[m]);
    out.view = { out.buffer.data(), std::max (0, first - 1), state.pathKey, nullptr };
}

// What a share was worth at the end of an earlier day. `days` and `events` reach up to today, whose capital is given.
static DayFacts::Past worthOn (int then, const Share& share, const std::vector<DayBar>& days, const std::vector<ExRights>& events,
                               DailyModel::Capital capital)
{
    for (const auto& event : events)
        if (event.day > then)
        {
            capital.shares /= 1 + event.bonusTenths / 10.0;
            capital.paid -= event.yield;
        }
    const auto* bar = &days.front();
    for (const auto& each : days)
        if (each.day <= then)
            bar = &each;
    const bool isKnown = bar->day <= then;               // else the price before the first of `days`
    const int price = isKnown ? bar->lastPrice() : bar->previousClose;
    return { share.circulating * capital.shares * bar->scale.price (price), capital.paid };
}

// Closes, volumes and money flows of the days before the last of `days`. Flows and lots5Days count days of the market, closes and
// lotsPerMinute those on which the share traded.
void ShareDays::lookBack (DayFacts& facts, const Share& share, const std::vector<DayBar>& days) const
{
    double factor = facts.bar.exFactor;                  // carries closes to today's terms
    double lots = 0;
    int traded = 0;
    for (size_t i = days.size() - 1; i-- > 0;)
    {
        const auto& bar = days[i];
        const double close = bar.close * factor;
        factor *= bar.exFactor;
        if (! bar.traded)
            continue;

        ++traded;
        if (traded == 3)
            facts.close3Days = close;
        if (traded == 5)
            facts.close5Days = close;
        if (traded <= 5)
            lots += static_cast<double> (bar.lots);

        const int ago = facts.bar.day - bar.day;
        if (ago <= 5)
            facts.lots5Days += static_cast<double> (bar.lots);
        if (share.isB() || ago > 9)
            continue;
        const auto net = bar.scale.wholeYuan (mainNetOf (model.flowsOf (share, bar)));
        facts.net9Days += net;
        facts.net4Days += ago <= 4 ? net : 0;
        facts.net2Days += ago <= 2 ? net : 0;
    }
    facts.lotsPerMinute = traded > 0 ? lots / std::min (traded, 5) / (minutesPerDay - 1) : 0;
}

void ShareDays::begin (State& state, const Share& share, int day) const
{
    auto& facts = state.facts = {};
    state.day = day;
    state.settled = state.followed = nullptr;
    state.windowStart = state.windowEnd = 0;
    state.rewind();

    facts.fixed = model.fixedHistory().daysOf (share.info->code) != nullptr;
    const int first = facts.fixed ? 0 : day - 9;         // the last day of a file stays the present one, however old it is
    auto days = model.days (share, first, day);
    if (! facts.fixed && std::ranges::count (days, false, &DayBar::traded) > 4)          // a suspension; five days with trade are needed before today
        days = model.days (share, day - 40, day);
    const auto capital = model.capital (share, day);
    facts.circulating = std::floor (share.circulating * capital.shares);
    facts.total = std::floor (share.total * capital.shares);
    facts.paid = capital.paid;
    if (! share.isB())
        if (const auto report = company.latestReport (share, midnightOf (day)); report.quarter > 0)
        {
            facts.profit = report.profitOfFourQuarters;
            facts.equity = report.equity;
        }
    if (days.empty())
        return;

    facts.bar = days.back();
    const auto events = model.exRights (share, day - 4, day);
    for (size_t i = 0; i < facts.past.size(); ++i)
        facts.past[i] = worthOn (day - DayFacts::daysAgo[i], share, days, events, capital);
    lookBack (facts, share, days);

    state.flowKey = flowKey (share, facts.bar.day);
    if (const auto settled = model.settled (share, facts.bar.day); settled != nullptr)
        state.settled = settled->path;
    state.flows = flowCursor (share, facts.bar);
    state.flowMinute = 0;
}

DayFacts ShareDays::facts (const Share& share, int day) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        begin (state, share, day);
    return state.facts;
}

bool ShareDays::sleeps (const Share& share, int day) const
{
    const auto present = facts (share, day);
    return ! present.bar.traded || present.fixed;
}

ShareMoment ShareDays::moment (const Share& share, int day, Progress progress, unsigned parts, DayFacts* factsOut) const
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        begin (state, share, day);
    if (factsOut != nullptr)
        *factsOut = state.facts;

    ShareMoment moment;
    if (! state.facts.bar.traded)
        return moment;
    if (state.facts.fixed)
        progress = wholeDay;
    if (progress.minute == 0)
        return moment;

    const bool withFlows = (parts & flows) != 0, withTrades = (parts & tradeCount) != 0;
    if (state.minute > progress.minute)
        state.rewind();
    if (withFlows && state.flowMinute > progress.minute)
    {
        state.flows = flowCursor (share, state.facts.bar);
        state.flowMinute = 0;
    }
    const int running = std::min (progress.minute, minutesPerDay - 1);
    int first = std::min (state.minute, progress.minute - 5);            // for the price of five minutes ago
    if (withFlows)
        first = std::min (first, state.flowMinute);
    if (withTrades)
        first = std::min (first, state.countedMinute);
    std::optional<DayPath> scratch;
    const auto path = viewOf (state, share, first, running, scratch);

    state.addMinutes (path, progress.minute, withTrades);
    moment.open = state.settled != nullptr ? path.openOf (0) : state.open;
    moment.high = state.high;
    moment.low = state.low;
    moment.last = moment.next = path[progress.minute - 1].last;
    moment.lots = state.lots;
    moment.amount = state.amount;
    moment.trades = state.trades;
    if (progress.minute < minutesPerDay && progress.slots > 0)
        state.addSlots (path, progress, moment);
    moment.opened = moment.lots > 0;

    const auto earlier = [&] (int minutes)               // between the prices at which two minutes ended
    {
        const int before = path[std::max (0, progress.minute - 1 - minutes)].last, after = path[std::max (0, progress.minute - minutes)].last;
        return before + (after - before) * progress.slots / slotsPerMinute;
    };
    moment.minuteAgo = earlier (1);
    moment.threeMinutesAgo = earlier (3);
    moment.fiveMinutesAgo = earlier (5);

    if (withFlows)
        state.addFlows (path, progress.minute, moment);
    if ((parts & latestTrade) == 0)
        return moment;
    if (moment.lots > state.lots)
        moment.lastTime = slotTime (midnightOf (state.facts.bar.day), progress.minute, static_cast<int> (moment.lastTime) + 1);
    else
    {
        if (std::exchange (state.earlierMinute, progress.minute) != progress.minute)
            findEarlierTrade (state, share);             // called last, since it may change `window`
        moment.lastLots = state.earlierLots;
        moment.lastTime = state.earlierTime;
    }
    return moment;
}

// The latest trade before state.earlierMinute.
void ShareDays::findEarlierTrade (State& state, const Share& share) const
{
    const auto start = midnightOf (state.facts.bar.day);
    state.earlierLots = state.earlierTime = 0;
    std::optional<DayPath> scratch;
    for (int minute = state.earlierMinute - 1; minute >= 0 && state.earlierLots == 0; --minute)
        if (const auto path = viewOf (state, share, minute, minute, scratch); path[minute].lots > 0)
        {
            SlotTrades others;
            if (state.slotsMinute != minute)
                path.trades (minute, others);
            const auto& slots = state.slotsMinute == minute ? state.slots : others;
            for (int i = slotsPerMinute; i-- > 0 && state.earlierLots == 0;)
            {
                state.earlierLots = slots[static_cast<size_t> (i)].lots;
                state.earlierTime = slotTime (start, minute, i + 1);
            }
        }
}

bool ShareDays::trade (const Share& share, int day, Progress progress, double price, int64_t volume)
{
    auto& state = states[share.number];
    std::lock_guard lock (state.mutex);
    if (state.day != day)
        begin (state, share, day);
    auto& facts = state.facts;
    const auto& scale = facts.bar.scale;
    const double inSteps = std::floor (price * scale.steps + 0.5);
    const auto lots = std::max<int64_t> (1, volume / scale.lot);
    if (! facts.bar.traded || facts.fixed || ! (inSteps >= facts.bar.down && inSteps <= facts.bar.up) || volume <= 0
        || lots > 100000000)
        return false;

    const auto formerFlows = model.flowsOf (share, facts.bar);
    const auto whole = path (share, facts.bar);
    const int step = static_cast<int> (inSteps), before = (*whole)[std::min (progress.minute, minutesPerDay - 1)].last;
    SettledDay traded;
    traded.bar = facts.bar;
    traded.path = std::make_shared<const DayPath> (whole->withTrade (progress, step, lots, traded.bar));

    // The trade itself is one order; the others keep their proportions.
    const int64_t own = step * lots, others = traded.bar.amount - own;
    traded.flows = partOf (formerFlows, others, facts.bar.amount);
    const double yuan = scale.yuan (own);
    const size_t size = yuan >= 1000000 ? 0 : yuan >= 200000 ? 2 : yuan >= 40000 ? 4 : 6;
    traded.flows[size + (step >= before ? 0 : 1)] += own;

    facts.bar = traded.bar;
    state.settled = traded.path;
    state.rewind();
    state.flows = FlowCursor (traded.flows, facts.bar.up, facts.bar.down);
    state.flowMinute = 0;
    model.settle (share, std::move (traded));
    ++outsideTrades;
    return true;
}

uint64_t ShareDays::flowKey (const Share& share, int day) const { return mix (model.mixed (share.key), 0x71, static_cast<uint64_t> (day)); }
uint64_t ShareDays::flowKey (const Share& share, int day, int minute) const { return mix (flowKey (share, day), static_cast<uint64_t> (minute)); }

Flows partOf (const Flows& flows, int64_t amount, int64_t whole)
{
    Flows part {};
    int64_t sum = 0, placed = 0;
    for (size_t i = 0; i < flows.size(); ++i)
    {
        sum += flows[i];
        const auto next = sum == whole ? amount : static_cast<int64_t> (static_cast<double> (sum)
            * (static_cast<double> (amount) / static_cast<double> (whole)));
        part[i] = next - placed;
        placed = next;
    }
    return part;
}

Flows inWholeYuan (const Flows& flows, const Scale& scale, int64_t amount)
{
    return scale.steps == scale.lot ? flows : partOf (flows, scale.wholeYuan (amount), amount);
}
} // namespace market
