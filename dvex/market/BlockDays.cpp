#include "BlockState.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

#include "Calendar.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr int minutesAfterAuction = minutesPerDay - 1;   // the opening auction counts as a minute, too

int64_t weightOf (const DayFacts& facts) { return market::weightOf (facts.circulating, facts.bar.scale); }
} // namespace

BlockDays::BlockDays (const Directory& d, const DailyModel& m, const ShareDays& s)
    : directory (d), model (m), shares (s), states (static_cast<size_t> (d.blockCount()))
{
}

BlockDays::~BlockDays() = default;

double BlockDays::sizeOf (int block) const
{
    double size = 0;
    for (const int number : directory.memberShares (block))
        size += directory.shares()[static_cast<size_t> (number)].size();
    return std::max (1.0, size);
}

double BlockDays::pointsPerValue (int block, double paid) const { return 100 * baseOf (block) / sizeOf (block) * exponential (paid) / weightSteps; }

BlockDay dayOf (const BlockMoment& moment, int day)
{
    BlockDay result;
    auto& bar = result.bar;
    bar.day = day;
    bar.traded = moment.opened;
    bar.previousClose = moment.previousClose;
    bar.open = moment.open;
    bar.high = moment.high;
    bar.low = moment.low;
    bar.close = moment.last;
    bar.lots = moment.volume / 100;
    bar.amount = moment.amount;
    result.flows = moment.flows;
    result.hasFlows = true;
    return result;
}

// A second set of shares and blocks, for a day that is over: the first set keeps what it has computed of the present day.
struct BlockDays::Past
{
    Past (const BlockDays& present, int itsDay) : day (itsDay), shares (present.shares), blocks (present.directory, present.model, shares) {}
    const int day;
    const ShareDays shares;
    const BlockDays blocks;
};

std::shared_ptr<const BlockDays::Past> BlockDays::pastOf (int day) const
{
    std::lock_guard lock (pastMutex);
    if (latestPast == nullptr || latestPast->day != day)
        latestPast = std::make_shared<const Past> (*this, day);
    return latestPast;
}

std::shared_ptr<const FullDay> BlockDays::fullDay (int block, int day, int present) const
{
    if (day != present - 1 || day < 1)
        return nullptr;
    const auto held = pastOf (day);                      // another thread may begin the next day
    const auto& blocks = held->blocks;
    return std::make_shared<const FullDay> (FullDay { blocks.moment (block, day, wholeDay, ShareDays::flows, true),
                                                      blocks.minutes (block, day, wholeDay),
                                                      blocks.flowsByMinute (block, day, minutesPerDay) });
}

void BlockDays::begin (State& state, int block, int day) const
{
    state.day = day;
    state.outsideTrades = shares.tradesFromOutside();
    std::array<DayFacts::Past, 3> past;
    const double size = sizeOf (block);
    state.minutes.clear();
    state.runningMinute = -1;
    state.flows.clear();
    state.latest = nullptr;
    state.latestAt = { -1, 0 };
    state.members.clear();
    double paid = 0;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = directory.shares()[static_cast<size_t> (number)];
        const auto facts = shares.facts (share, day);
        for (size_t i = 0; i < past.size(); ++i)
        {
            past[i].value += facts.past[i].value;
            past[i].paid += facts.past[i].paid * (share.size() / size);
        }
        paid += facts.paid * (share.size() / size);
        if (facts.bar.previousClose == 0)
            continue;
        const auto weight = weightOf (facts);
        state.members.push_back ({ number, facts.bar.traded, weight, facts.bar.previousClose, facts.bar.scale, facts.fixed });
    }
    // The closes one, three and five days ago, as in the bars of those days, but without computing these.
    const double base = baseOf (block) / size;
    const auto levelOf = [&] (const DayFacts::Past& then) { return hundredths (then.value * (base * exponential (then.paid))); };
    state.previousClose = std::max (1, levelOf (past[0]));
    state.pointsPerValue = pointsPerValue (block, paid);
    state.close3Days = levelOf (past[1]);
    state.close5Days = levelOf (past[2]);
}

constexpr int64_t evenScale = 100000000;

// A price that stays the same in all these minutes.
static void addLevel (MinuteSums& sums, const BlockMember& member, int price)
{
    for (auto& minute : sums.values)
        for (auto& value : minute)
            value += member.weight * price;
    for (auto& even : sums.even)
        even += evenScale * price / member.reference;
}

// The bars of some shares are fixed by a file: such a day is over, and all of it counts in the first minute.
static void addFixedDay (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    addLevel (sums, member, path[minutesPerDay - 1].last);
    if (sums.first > 0)
        return;
    int64_t lots = 0, amount = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        lots += path[m].lots;
        amount += path[m].amount;
    }
    sums.volume[0] += member.scale.shares (lots);
    sums.amount[0] += member.scale.wholeYuan (amount);
}

static void addPrices (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    int price = sums.first > 0 ? path[sums.first - 1].last : member.reference;
    SlotPrices prices;
    for (size_t at = 0; at < sums.values.size(); ++at)
    {
        path.prices (sums.first + static_cast<int> (at), prices);
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        {
            if (prices[slot] != 0)
                price = prices[slot];
            sums.values[at][slot] += member.weight * price;
            if (sums.running)
                sums.even[slot] += evenScale * price / member.reference;
        }
        if (! sums.running)
            sums.even[at] += evenScale * price / member.reference;
    }
}

// The whole yuan of a minute are the difference of two sums, so that minutes add up to their day. Where amounts don't count whole yuan,
// the sums begin with the day.
static void addVolumes (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    int64_t amount = 0;
    if (! member.plain())
        for (int m = 0; m < sums.first; ++m)
            amount += path[m].amount;
    for (size_t at = 0; at < sums.values.size(); ++at)
    {
        const auto& minute = path[sums.first + static_cast<int> (at)];
        const auto before = member.scale.wholeYuan (amount);
        amount += minute.amount;
        sums.volume[at] += member.scale.shares (minute.lots);
        sums.amount[at] += member.scale.wholeYuan (amount) - before;
    }
}

// The minutes from `first` to `last`, or a single one that runs.
MinuteSums BlockDays::sumUp (const State& state, int day, int first, int last, bool running) const
{
    const auto addMember = [&] (const BlockMember& member, ShareDays::Part& part, MinuteSums& sums)
    {
        const auto& share = directory.shares()[static_cast<size_t> (member.share)];
        if (! member.traded)
            return addLevel (sums, member, member.reference);
        if (member.fixed)
        {
            shares.minutes (share, day, 0, minutesPerDay - 1, part);
            return addFixedDay (sums, member, part.view);
        }
        shares.minutes (share, day, member.plain() ? first : 0, last, part);
        addPrices (sums, member, part.view);
        if (! running)
            addVolumes (sums, member, part.view);
    };

    const auto count = static_cast<size_t> (last - first + 1);
    const auto& members = state.members;
    std::vector<MinuteSums> parts (members.size() * count > 20000 ? partsOfWork : 1, MinuteSums (first, count, running));
    const auto work = [&] (size_t part, size_t begin, size_t end)
    {
        ShareDays::Part buffer;
        for (size_t i = begin; i < end; ++i)
            addMember (members[i], buffer, parts[part]);
    };
    if (parts.size() == 1)
        work (0, 0, members.size());
    else
        inParts (members.size(), work);
    for (size_t i = 1; i < parts.size(); ++i)
        parts[0] += parts[i];
    return std::move (parts[0]);
}

std::vector<int64_t> BlockDays::amounts (int block, int day, Progress progress) const
{
    const auto& members = directory.memberShares (block);
    const auto count = progress.minute == 0 ? 0 : static_cast<size_t> (progress.minute) + (progress < wholeDay && progress.slots > 0 ? 1 : 0);
    std::vector<std::vector<int64_t>> parts (partsOfWork, std::vector<int64_t> (count));
    inParts (count == 0 ? 0 : members.size(), [&] (size_t part, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
        {
            const auto& share = directory.shares()[static_cast<size_t> (members[i])];
            const auto bars = model.days (share, day, day);
            if (bars.empty() || ! bars[0].traded)
                continue;
            const auto& scale = bars[0].scale;
            if (model.fixedHistory().daysOf (share.info->code) != nullptr)               // its whole day counts in the first minute
            {
                parts[part][0] += scale.wholeYuan (bars[0].amount);
                continue;
            }
            const auto path = shares.path (share, bars[0]);
            int64_t amount = 0;                          // differences of sums, so that whole yuan add up
            for (size_t m = 0; m < count; ++m)
            {
                const auto before = scale.wholeYuan (amount);
                if (const int minute = static_cast<int> (m); minute < progress.minute)
                    amount += (*path)[minute].amount;
                else
                {
                    SlotTrades trades;
                    path->trades (minute, trades);
                    for (const auto& trade : std::span (trades).first (static_cast<size_t> (progress.slots)))
                        amount += trade.lots > 0 ? trade.amount() : 0;
                }
                parts[part][m] += scale.wholeYuan (amount) - before;
            }
        }
    });
    for (size_t part = 1; part < parts.size(); ++part)
        std::ranges::transform (parts[0], parts[part], parts[0].begin(), std::plus());
    return std::move (parts[0]);
}

std::vector<Flows> BlockDays::flowsByMinute (int block, int day, int count) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    if (state.day != day || state.outsideTrades != shares.tradesFromOutside())
        begin (state, block, day);
    const int over = static_cast<int> (state.flows.size());
    if (over < count)
        state.flows.resize (static_cast<size_t> (count), Flows {});
    const auto add = [] (Flows& sum, const Flows& flows, const DayBar& bar)
    {
        sum += inWholeYuan (flows, bar.scale, std::accumulate (flows.begin(), flows.end(), int64_t { 0 }));
    };
    const auto addMember = [&] (const BlockMember& member, ShareDays::Part& minutes, std::vector<Flows>& sums)
    {
        const auto& share = directory.shares()[static_cast<size_t> (member.share)];
        if (share.isB() || ! member.traded)
            return;
        DayFacts facts;
        if (over + 1 == count || member.fixed)   // ShareDays has the sum of the flows up to now
        {
            const auto flows = shares.moment (share, day, { count, 0 }, ShareDays::flows, &facts).flows;
            for (int m = over; m < count; ++m)
                add (sums[static_cast<size_t> (m)], flows, facts.bar);
            return;
        }
        facts = shares.facts (share, day);
        auto cursor = shares.flowCursor (share, facts.bar);
        shares.minutes (share, day, 0, count - 1, minutes);
        for (int m = 0; m < count; ++m)
        {
            cursor.add (minutes.view[m], minutes.view.openOf (m), shares.flowKey (share, day, m));
            if (m >= over)
                add (sums[static_cast<size_t> (m)], cursor.soFar(), facts.bar);
        }
    };
    const auto& members = state.members;
    std::vector<std::vector<Flows>> parts (partsOfWork, std::vector<Flows> (state.flows.size()));
    inParts (over < count ? members.size() : 0, [&] (size_t part, size_t first, size_t last)
    {
        ShareDays::Part buffer;
        for (size_t i = first; i < last; ++i)
            addMember (members[i], buffer, parts[part]);
    });
    for (const auto& sums : parts)
        for (size_t m = 0; m < sums.size(); ++m)
            state.flows[m] += sums[m];
    return { state.flows.begin(), state.flows.begin() + count };
}

std::vector<BlockMinute> BlockDays::minutes (int block, int day, Progress progress) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    if (state.day != day || state.outsideTrades != shares.tradesFromOutside())
        begin (state, block, day);
    const auto minuteOf = [&] (const MinuteSums& sums, size_t at, int m, size_t seen, int64_t evenSum)
    {
        BlockMinute minute;
        const auto pointsAt = [&] (size_t slot) { return state.pointsOf (sums.values[at][slot]); };
        minute.volume = sums.volume[at];
        minute.amount = sums.amount[at];
        minute.last = pointsAt (seen - 1);
        minute.high = minute.low = minute.last;
        // The auction has one price; later minutes also count what they begin with.
        for (size_t slot = m == 0 ? slotsPerMinute - 1 : 0; slot < seen; ++slot)
        {
            minute.high = std::max (minute.high, pointsAt (slot));
            minute.low = std::min (minute.low, pointsAt (slot));
        }
        const double even = static_cast<double> (evenSum) / evenScale / static_cast<double> (std::max<size_t> (1, state.members.size()));
        minute.evenLast = static_cast<int> (state.previousClose * even + 0.5);
        return minute;
    };

    if (const int over = static_cast<int> (state.minutes.size()); over < progress.minute)
    {
        const auto sums = sumUp (state, day, over, progress.minute - 1, false);
        for (size_t at = 0; at < sums.values.size(); ++at)
            state.minutes.push_back (minuteOf (sums, at, over + static_cast<int> (at), slotsPerMinute, sums.even[at]));
    }
    std::vector<BlockMinute> result (state.minutes.begin(), state.minutes.begin() + progress.minute);
    if (progress.minute < minutesPerDay && progress.slots > 0)
    {
        if (std::exchange (state.runningMinute, progress.minute) != progress.minute)
            state.running = sumUp (state, day, progress.minute, progress.minute, true);
        const auto seen = static_cast<size_t> (progress.slots);
        result.push_back (minuteOf (state.running, 0, progress.minute, seen, state.running.even[seen - 1]));
    }
    return result;
}

// What all members are worth at some moments of the day.
struct BlockValues { int64_t now = 0, open = 0, minuteAgo = 0, threeMinutesAgo = 0, fiveMinutesAgo = 0; };

static void addValues (BlockValues& sum, const DayFacts& facts, const ShareMoment& member)
{
    const auto weight = weightOf (facts);
    const int price = member.opened ? member.last : facts.bar.previousClose;
    const bool moves = member.opened && ! facts.fixed;
    sum.now += weight * price;
    sum.open += weight * (moves ? member.open : price);
    sum.minuteAgo += weight * (moves ? member.minuteAgo : price);
    sum.threeMinutesAgo += weight * (moves ? member.threeMinutesAgo : price);
    sum.fiveMinutesAgo += weight * (moves ? member.fiveMinutesAgo : price);
}

// What a member adds to the figures of its block, traded or not.
static void addFigures (BlockMoment& sum, const DayFacts& facts, int price)
{
    sum.circulating += facts.circulating;
    sum.total += facts.total;
    sum.totalValue += facts.total * facts.bar.scale.price (price);
    sum.profit += facts.profit;
    sum.equity += facts.equity;
    sum.usualVolumePerMinute += facts.lots5Days * facts.bar.scale.lot / 5 / minutesAfterAuction;
    sum.net2Days += facts.net2Days;
    sum.net4Days += facts.net4Days;
    sum.net9Days += facts.net9Days;
}

static void addTrades (BlockMoment& sum, const DayFacts& facts, const ShareMoment& member, bool withFlows)
{
    const auto& scale = facts.bar.scale;
    sum.opened = true;
    sum.volume += scale.shares (member.lots);
    sum.amount += scale.wholeYuan (member.amount);
    sum.lastVolume += scale.shares (member.lastLots);
    sum.bought += scale.shares (member.bought);
    sum.rising += member.last > facts.bar.previousClose ? 1 : 0;
    sum.falling += member.last < facts.bar.previousClose ? 1 : 0;
    if (withFlows)
        sum.flows += inWholeYuan (member.flows, scale, member.amount);
}

static void findRange (BlockMoment& moment, const std::vector<BlockMinute>& minutes)
{
    moment.high = moment.low = moment.last;
    double weighted = 0, volume = 0;
    for (const auto& minute : minutes)
    {
        moment.high = std::max (moment.high, minute.high);
        moment.low = std::min (moment.low, minute.low);
        weighted += static_cast<double> (minute.last) * static_cast<double> (minute.volume);
        volume += static_cast<double> (minute.volume);
    }
    moment.average = volume > 0 ? std::clamp<double> (weighted / volume, moment.low, moment.high) : moment.last;
}

static int pointsOf (const DayBar& bar, int steps) { return hundredths (bar.scale.price (steps)); }

static void setPrices (BlockMoment& moment, const DayBar& day)
{
    moment.previousClose = pointsOf (day, day.previousClose);
    moment.open = pointsOf (day, day.open);
    moment.high = pointsOf (day, day.high);
    moment.low = pointsOf (day, day.low);
    moment.last = moment.minuteAgo = moment.threeMinutesAgo = moment.fiveMinutesAgo = pointsOf (day, day.close);
    moment.average = (moment.open + moment.high + moment.low + moment.last) / 4.0;
}

// A file doesn't tell how much was bought, and how much traded last: both stay as the members have them, but are never more than all.
static void setVolumes (BlockMoment& moment, const DayBar& day)
{
    moment.volume = day.lots;
    moment.amount = day.scale.wholeYuan (day.amount);
    moment.bought = std::min (moment.bought, moment.volume);
    moment.lastVolume = std::min (moment.lastVolume, moment.volume);
}

static int closeBefore (const std::vector<DayBar>& bars, size_t days)          // 0: unknown
{
    if (days >= bars.size())
        return 0;
    const auto& bar = bars[bars.size() - 1 - days];
    return pointsOf (bar, bar.close);
}

// On the five days before the latest one.
static double usualVolumePerMinute (const std::vector<DayBar>& bars)
{
    const auto count = std::min<size_t> (5, bars.size() - 1);
    double volume = 0;
    for (size_t days = 1; days <= count; ++days)
        volume += static_cast<double> (bars[bars.size() - 1 - days].lots);
    return count == 0 ? 0 : volume / static_cast<double> (count) / minutesAfterAuction;
}

// The past of some indices is given by a file. Its latest day takes the place of what the members of the index add up to.
static void setFixedDay (BlockMoment& moment, const std::vector<DayBar>& bars)
{
    const auto& latestDay = bars.back();
    moment.opened = moment.fixed = true;
    moment.lastTime = midnightOf (latestDay.day) + clock_times::close;
    setPrices (moment, latestDay);
    setVolumes (moment, latestDay);
    moment.close3Days = closeBefore (bars, 3);
    moment.close5Days = closeBefore (bars, 5);
    moment.usualVolumePerMinute = usualVolumePerMinute (bars);
}

BlockValues BlockDays::addMembers (BlockMoment& sum, int block, int day, Progress progress, unsigned parts) const
{
    BlockValues values;
    double best = -1e9;
    DayFacts facts;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = directory.shares()[static_cast<size_t> (number)];
        const auto member = shares.moment (share, day, progress, parts, &facts);
        if (facts.bar.previousClose == 0)
            continue;
        addValues (values, facts, member);
        addFigures (sum, facts, member.opened ? member.last : facts.bar.previousClose);
        if (! member.opened)
            continue;
        addTrades (sum, facts, member, ! share.isB() && (parts & ShareDays::flows) != 0);
        if (const double change = static_cast<double> (member.last) / facts.bar.previousClose; change > best)
        {
            best = change;
            sum.leader = number;
        }
    }
    return values;
}

std::shared_ptr<const BlockMoment> BlockDays::moment (int block, int day, Progress progress, unsigned parts, bool wide) const
{
    auto& state = states[block];
    {
        std::lock_guard lock (state.mutex);
        if (state.day == day && state.outsideTrades == shares.tradesFromOutside() && state.latest != nullptr
            && state.latestAt == progress && (parts & ~state.latestParts) == 0 && (state.latestWide || ! wide))
            return state.latest;
    }

    // The first look at a day has to get to know each member: if there are many, several threads share that work.
    const auto& members = directory.memberShares (block);
    if (members.size() > 500 && state.knownDay.exchange (day) != day)
        inParts (members.size(), [&] (size_t, size_t first, size_t last)
                 {
                     for (size_t i = first; i < last; ++i)
                         shares.moment (directory.shares()[static_cast<size_t> (members[i])], day, progress, parts);
                 });
    {
        std::lock_guard lock (state.mutex);
        if (state.day != day || state.outsideTrades != shares.tradesFromOutside())
            begin (state, block, day);
    }

    auto moment = std::make_shared<BlockMoment>();
    auto& b = *moment;
    const auto values = addMembers (b, block, day, progress, parts);
    b.circulatingValue = static_cast<double> (values.now) / weightSteps;

    std::vector<BlockMinute> path;
    if (wide && b.opened)
        path = minutes (block, day, progress);

    std::lock_guard lock (state.mutex);
    b.previousClose = state.previousClose;
    b.close3Days = state.close3Days;
    b.close5Days = state.close5Days;
    if (b.opened)
    {
        b.last = state.pointsOf (values.now);
        b.open = state.pointsOf (values.open);
        b.minuteAgo = state.pointsOf (values.minuteAgo);
        b.threeMinutesAgo = state.pointsOf (values.threeMinutesAgo);
        b.fiveMinutesAgo = state.pointsOf (values.fiveMinutesAgo);
        const auto midnight = midnightOf (day);
        b.lastTime = progress.slots > 0 ? slotTime (midnight, progress.minute, progress.slots)
            : slotTime (midnight, progress.minute - 1, slotsPerMinute);
    }
    if (! path.empty())
        findRange (b, path);
    if (const auto* rows = fileOf (block))
        if (const auto bars = barsOfFile (*rows, 10, 0, day); ! bars.empty())
            setFixedDay (b, bars);
    state.latest = moment;
    state.latestAt = progress;
    state.latestParts = parts;
    state.latestWide = wide;
    return moment;
}

} // namespace market
