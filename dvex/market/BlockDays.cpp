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

int64_t weightOf (const DayFacts& facts) { return market::weightOf (facts.circulatingShares, facts.bar.scale); }
} // namespace

BlockDays::BlockDays (const Directory& d, const DailyModel& m, const ShareDays& s)
    : directory (d), model (m), shares (s), states (static_cast<size_t> (d.blockCount()))
{
}

BlockDays::~BlockDays() = default;

// What the shares that an index or a sector counts are usually worth together, in yuan. The weight of each is its part of this.
double BlockDays::usualValueOf (int block) const
{
    double value = 0;
    for (const int number : directory.memberShares (block))
        value += directory.shares()[static_cast<size_t> (number)].usualValue();
    return std::max (1.0, value);
}

double BlockDays::pointsPerValue (int block, double paid) const
{
    return 100 * startingPoints (block) / usualValueOf (block) * dividendFactor (paid) / weightSteps;
}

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

// The set for this day is kept until another day is asked for.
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
    const auto past = pastOf (day);                      // kept alive here, as another thread may ask for another day
    const auto& blocks = past->blocks;
    constexpr bool withRange = true;
    return std::make_shared<const FullDay> (FullDay { blocks.moment (block, day, wholeDay, ShareDays::flows, withRange),
                                                      blocks.minutes (block, day, wholeDay),
                                                      blocks.flowsByMinute (block, day, minutesPerDay) });
}

void BlockDays::State::forgetDay()
{
    members.clear();
    minutes.clear();
    flows.clear();
    runningMinute = -1;
    latest = nullptr;
    latestAt = { -1, 0 };
}

// What is kept of a block holds for one day, and as long as nobody makes a trade from outside.
bool BlockDays::isUpToDate (const State& state, int day) const { return state.day == day && state.outsideTrades == shares.tradesFromOutside(); }

// Begins a day of a block, unless it has begun: finds its members with their weights, and the points where it closed on the days before.
void BlockDays::beginDay (State& state, int block, int day) const
{
    if (isUpToDate (state, day))
        return;
    state.forgetDay();
    state.day = day;
    state.outsideTrades = shares.tradesFromOutside();
    const double usualValue = usualValueOf (block);
    double dividends = 0;                                // of all members since 2024 began, as parts of their prices, by weight
    std::array<DayFacts::Past, 3> past;                  // value and dividends of all members one, three and five days ago
    for (const int number : directory.memberShares (block))
    {
        const auto& share = directory.shares()[static_cast<size_t> (number)];
        const auto facts = shares.facts (share, day);
        const double partOfBlock = share.usualValue() / usualValue;
        dividends += facts.dividends * partOfBlock;
        for (size_t i = 0; i < past.size(); ++i)
        {
            past[i].value += facts.past[i].value;
            past[i].dividends += facts.past[i].dividends * partOfBlock;
        }
        if (facts.bar.previousClose != 0)                // it is listed
            state.members.push_back ({ number, facts.bar.traded, weightOf (facts), facts.bar.previousClose, facts.bar.scale, facts.isFromFile });
    }
    // The same closes as in the bars of those days, but found sooner.
    const double pointsPerYuan = startingPoints (block) / usualValue;
    const auto closeOf = [&] (const DayFacts::Past& then) { return hundredths (then.value * (pointsPerYuan * dividendFactor (then.dividends))); };
    state.previousClose = std::max (1, closeOf (past[0]));
    state.close3Days = closeOf (past[1]);
    state.close5Days = closeOf (past[2]);
    state.pointsPerValue = pointsPerValue (block, dividends);
}

// The price of a member as a part of its close on the day before. Their average shows how the block moves if all members weigh the same.
static int64_t ratioOf (int price, const BlockMember& member) { return ratioSteps * price / member.previousClose; }

// Adds a member whose price stays the same in all these minutes.
static void addSteadyPrice (MinuteSums& sums, const BlockMember& member, int price)
{
    for (auto& minute : sums.slotValues)
        for (auto& value : minute)
            value += member.weight * price;
    for (auto& ratio : sums.priceRatios)
        ratio += ratioOf (price, member);
}

// Adds a member whose bars are fixed by a file: such a day is over, and all of its trade counts in the first minute.
static void addDayFromFile (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    addSteadyPrice (sums, member, path[minutesPerDay - 1].last);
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

// Adds a member's price in each slot of three seconds, and its ratio at the end of each minute; at the end of each slot while the minute runs.
static void addPrices (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    int price = sums.first > 0 ? path[sums.first - 1].last : member.previousClose;
    SlotPrices prices;
    for (size_t i = 0; i < sums.slotValues.size(); ++i)
    {
        path.prices (sums.first + static_cast<int> (i), prices);
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        {
            const bool wasTraded = prices[slot] != 0;
            if (wasTraded)
                price = prices[slot];
            sums.slotValues[i][slot] += member.weight * price;
            if (sums.isRunning)
                sums.priceRatios[slot] += ratioOf (price, member);
        }
        if (! sums.isRunning)
            sums.priceRatios[i] += ratioOf (price, member);
    }
}

// Adds what was traded of a member. Each minute has the difference between rounded sums of the day, so that they add up to it in whole yuan.
static void addVolumes (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    int64_t amountSoFar = 0;
    if (! member.countsWholeYuan())
        for (int m = 0; m < sums.first; ++m)
            amountSoFar += path[m].amount;
    for (size_t i = 0; i < sums.slotValues.size(); ++i)
    {
        const auto& minute = path[sums.first + static_cast<int> (i)];
        const auto yuanBefore = member.scale.wholeYuan (amountSoFar);
        amountSoFar += minute.amount;
        sums.volume[i] += member.scale.shares (minute.lots);
        sums.amount[i] += member.scale.wholeYuan (amountSoFar) - yuanBefore;
    }
}

// Adds up all members in the minutes from `first` to `last`, or in a single one that still runs.
MinuteSums BlockDays::sumUp (const State& state, int day, int first, int last, MinuteState minuteState) const
{
    const bool isRunning = minuteState == MinuteState::running;
    const auto addMember = [&] (const BlockMember& member, ShareDays::Part& minutes, MinuteSums& sums)
    {
        const auto& share = directory.shares()[static_cast<size_t> (member.share)];
        if (! member.traded)
            return addSteadyPrice (sums, member, member.previousClose);
        if (member.isFromFile)
        {
            shares.minutes (share, day, 0, minutesPerDay - 1, minutes);
            return addDayFromFile (sums, member, minutes.view);
        }
        const int firstNeeded = member.countsWholeYuan() ? first : 0;            // addVolumes() may need the day from its beginning
        shares.minutes (share, day, firstNeeded, last, minutes);
        addPrices (sums, member, minutes.view);
        if (! isRunning)
            addVolumes (sums, member, minutes.view);
    };

    const auto count = static_cast<size_t> (last - first + 1);
    const auto& members = state.members;
    const bool needsThreads = members.size() * count > 20000;
    std::vector<MinuteSums> parts (needsThreads ? partsOfWork : 1, MinuteSums (first, count, isRunning));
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

// What was traded in the first slots of a minute that still runs.
static int64_t amountInSlots (const DayPath& path, int minute, int slots)
{
    SlotTrades trades;
    path.trades (minute, trades);
    int64_t amount = 0;
    for (const auto& trade : std::span (trades).first (static_cast<size_t> (slots)))
        amount += trade.lots > 0 ? trade.amount() : 0;
    return amount;
}

// Adds what was traded of a share. Each minute has the difference between rounded sums of the day, so that they add up to it in whole yuan.
static void addAmounts (std::vector<int64_t>& minutes, const DayPath& path, const Scale& scale, Progress progress)
{
    int64_t amountSoFar = 0;
    for (size_t i = 0; i < minutes.size(); ++i)
    {
        const int minute = static_cast<int> (i);
        const auto yuanBefore = scale.wholeYuan (amountSoFar);
        amountSoFar += minute < progress.minute ? path[minute].amount : amountInSlots (path, minute, progress.slots);
        minutes[i] += scale.wholeYuan (amountSoFar) - yuanBefore;
    }
}

std::vector<int64_t> BlockDays::amounts (int block, int day, Progress progress) const
{
    const auto& members = directory.memberShares (block);
    const bool isLastMinuteRunning = progress < wholeDay && progress.slots > 0;
    const auto count = progress.minute == 0 ? 0 : static_cast<size_t> (progress.minute) + (isLastMinuteRunning ? 1 : 0);
    std::vector<std::vector<int64_t>> parts (partsOfWork, std::vector<int64_t> (count));
    inParts (count == 0 ? 0 : members.size(), [&] (size_t part, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
        {
            const auto& share = directory.shares()[static_cast<size_t> (members[i])];
            const auto bars = model.days (share, day, day);
            if (bars.empty() || ! bars[0].traded)
                continue;
            const auto& bar = bars[0];
            if (model.isFromFile (share))                // a bar from a file: the whole day counts in the first minute
                parts[part][0] += bar.scale.wholeYuan (bar.amount);
            else
                addAmounts (parts[part], *shares.path (share, bar), bar.scale, progress);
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
    beginDay (state, block, day);
    if (const int known = static_cast<int> (state.flows.size()); known < count)
    {
        state.flows.resize (static_cast<size_t> (count), Flows {});
        addFlows (state, day, known);
    }
    return { state.flows.begin(), state.flows.begin() + count };
}

// Adds up the flows of all members, for the minutes from `first` to the last one in `state.flows`.
void BlockDays::addFlows (State& state, int day, int first) const
{
    const auto& members = state.members;
    std::vector<std::vector<Flows>> parts (partsOfWork, std::vector<Flows> (state.flows.size()));
    inParts (members.size(), [&] (size_t part, size_t firstMember, size_t lastMember)
    {
        ShareDays::Part buffer;
        for (size_t i = firstMember; i < lastMember; ++i)
            addFlowsOf (members[i], day, first, parts[part], buffer);
    });
    for (const auto& sums : parts)
        for (size_t m = 0; m < sums.size(); ++m)
            state.flows[m] += sums[m];
}

// Adds the money flows of one member: what was bought and sold from the opening up to the end of each minute from `first` on.
void BlockDays::addFlowsOf (const BlockMember& member, int day, int first, std::vector<Flows>& sums, ShareDays::Part& minutes) const
{
    const auto& share = directory.shares()[static_cast<size_t> (member.share)];
    if (share.isB() || ! member.traded)
        return;
    const auto add = [] (Flows& sum, const Flows& flows, const DayBar& bar)
    {
        sum += inWholeYuan (flows, bar.scale, std::accumulate (flows.begin(), flows.end(), int64_t { 0 }));
    };
    const int count = static_cast<int> (sums.size());
    const bool isOneSumEnough = first + 1 == count || member.isFromFile;         // for a single minute, or for a day that is over
    if (isOneSumEnough)
    {
        DayFacts facts;
        const auto flows = shares.moment (share, day, { count, 0 }, ShareDays::flows, &facts).flows;
        for (int m = first; m < count; ++m)
            add (sums[static_cast<size_t> (m)], flows, facts.bar);
        return;
    }
    const auto facts = shares.facts (share, day);
    auto cursor = shares.flowCursor (share, facts.bar);  // it needs all minutes, one after the other
    shares.minutes (share, day, 0, count - 1, minutes);
    for (int m = 0; m < count; ++m)
    {
        cursor.add (minutes.view[m], minutes.view.firstPriceOf (m), shares.flowKey (share, day, m));
        if (m >= first)
            add (sums[static_cast<size_t> (m)], cursor.soFar(), facts.bar);
    }
}

// One minute of a block, from the sums over its members. While the minute still runs, only its first `slots` have happened.
BlockMinute BlockDays::State::makeMinute (const MinuteSums& sums, size_t place, size_t slots) const
{
    const auto pointsIn = [&] (size_t slot) { return pointsOf (sums.slotValues[place][slot]); };
    BlockMinute minute;
    minute.volume = sums.volume[place];
    minute.amount = sums.amount[place];
    minute.last = pointsIn (slots - 1);
    minute.high = minute.low = minute.last;
    const bool isAuction = sums.first == 0 && place == 0;                        // it has one price, in its last slot
    for (size_t slot = isAuction ? slotsPerMinute - 1 : 0; slot < slots; ++slot)
    {
        minute.high = std::max (minute.high, pointsIn (slot));
        minute.low = std::min (minute.low, pointsIn (slot));
    }
    const auto sumOfRatios = sums.priceRatios[sums.isRunning ? slots - 1 : place];
    const double averageRatio = static_cast<double> (sumOfRatios) / ratioSteps / static_cast<double> (std::max<size_t> (1, members.size()));
    minute.equalWeightLast = static_cast<int> (previousClose * averageRatio + 0.5);
    return minute;
}

std::vector<BlockMinute> BlockDays::minutes (int block, int day, Progress progress) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);

    const int knownMinutes = static_cast<int> (state.minutes.size());
    if (knownMinutes < progress.minute)
    {
        const auto sums = sumUp (state, day, knownMinutes, progress.minute - 1, MinuteState::over);
        for (size_t i = 0; i < sums.slotValues.size(); ++i)
            state.minutes.push_back (state.makeMinute (sums, i, slotsPerMinute));
    }
    std::vector<BlockMinute> result (state.minutes.begin(), state.minutes.begin() + progress.minute);
    const bool isMinuteRunning = progress.minute < minutesPerDay && progress.slots > 0;
    if (! isMinuteRunning)
        return result;
    if (state.runningMinute != progress.minute)
    {
        state.running = sumUp (state, day, progress.minute, progress.minute, MinuteState::running);
        state.runningMinute = progress.minute;
    }
    result.push_back (state.makeMinute (state.running, 0, static_cast<size_t> (progress.slots)));
    return result;
}

// What all members are worth at some moments of the day.
struct BlockValues { int64_t now = 0, open = 0, minuteAgo = 0, threeMinutesAgo = 0, fiveMinutesAgo = 0; };

// Adds what a member is worth now and was worth earlier today. Before its first trade, and on a day from a file, it has one price throughout.
static void addValues (BlockValues& sum, const DayFacts& facts, const ShareMoment& member)
{
    const auto weight = weightOf (facts);
    const int price = member.opened ? member.last : facts.bar.previousClose;
    const bool isFromFile = facts.isFromFile, moves = member.opened && ! isFromFile;
    sum.now += weight * price;
    sum.open += weight * (moves ? member.open : price);
    sum.minuteAgo += weight * (moves ? member.minuteAgo : price);
    sum.threeMinutesAgo += weight * (moves ? member.threeMinutesAgo : price);
    sum.fiveMinutesAgo += weight * (moves ? member.fiveMinutesAgo : price);
}

// Adds the shares, profit and equity of a member's company, and its usual trade. They count whether it is traded on this day or not.
static void addCompany (BlockMoment& sum, const DayFacts& facts, int price)
{
    sum.circulating += facts.circulatingShares;
    sum.total += facts.totalShares;
    sum.totalValue += facts.totalShares * facts.bar.scale.price (price);
    sum.profit += facts.profit;
    sum.equity += facts.equity;
    sum.usualVolumePerMinute += facts.lots5Days * facts.bar.scale.lot / 5 / minutesAfterAuction;
    sum.net2Days += facts.net2Days;
    sum.net4Days += facts.net4Days;
    sum.net9Days += facts.net9Days;
}

// Adds what has been traded of a member on this day.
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

// Finds the highest, lowest and average points of the day so far.
static void findRange (BlockMoment& moment, const std::vector<BlockMinute>& minutes)
{
    moment.high = moment.low = moment.last;
    double weighted = 0, volume = 0;                     // weighted: the points by volume
    for (const auto& minute : minutes)
    {
        moment.high = std::max (moment.high, minute.high);
        moment.low = std::min (moment.low, minute.low);
        weighted += static_cast<double> (minute.last) * static_cast<double> (minute.volume);
        volume += static_cast<double> (minute.volume);
    }
    moment.average = volume > 0 ? std::clamp<double> (weighted / volume, moment.low, moment.high) : moment.last;
}

static int pointsOf (const DayBar& bar, int priceInSteps) { return hundredths (bar.scale.price (priceInSteps)); }

static void setPrices (BlockMoment& moment, const DayBar& day)
{
    moment.previousClose = pointsOf (day, day.previousClose);
    moment.open = pointsOf (day, day.open);
    moment.high = pointsOf (day, day.high);
    moment.low = pointsOf (day, day.low);
    moment.last = moment.minuteAgo = moment.threeMinutesAgo = moment.fiveMinutesAgo = pointsOf (day, day.close);
    moment.average = (moment.open + moment.high + moment.low + moment.last) / 4.0;
}

// A file gives volume and amount. What was bought, and what was traded last, stays as the members add up to, but can't be more than all.
static void setVolumes (BlockMoment& moment, const DayBar& day)
{
    moment.volume = day.lots;
    moment.amount = day.scale.wholeYuan (day.amount);
    moment.bought = std::min (moment.bought, moment.volume);
    moment.lastVolume = std::min (moment.lastVolume, moment.volume);
}

// The close so many days before the latest bar; 0: unknown.
static int closeBefore (const std::vector<DayBar>& bars, size_t days)
{
    if (days >= bars.size())
        return 0;
    const auto& bar = bars[bars.size() - 1 - days];
    return pointsOf (bar, bar.close);
}

// The average of the five days before the latest one.
static double usualVolumePerMinute (const std::vector<DayBar>& bars)
{
    const auto count = std::min<size_t> (5, bars.size() - 1);
    double volume = 0;
    for (size_t days = 1; days <= count; ++days)
        volume += static_cast<double> (bars[bars.size() - 1 - days].lots);
    return count == 0 ? 0 : volume / static_cast<double> (count) / minutesAfterAuction;
}

// The past of some indices is given by a file. Its latest day takes the place of what the members of the index add up to.
static void takeDayFromFile (BlockMoment& moment, const std::vector<DayBar>& bars)
{
    const auto& latestDay = bars.back();
    moment.opened = moment.isFromFile = true;
    moment.lastTime = midnightOf (latestDay.day) + clock_times::close;
    setPrices (moment, latestDay);
    setVolumes (moment, latestDay);
    moment.close3Days = closeBefore (bars, 3);
    moment.close5Days = closeBefore (bars, 5);
    moment.usualVolumePerMinute = usualVolumePerMinute (bars);
}

// Adds up all members in `sum`, and what they are worth in the result. The leader is the member that has risen most.
BlockValues BlockDays::addMembers (BlockMoment& sum, int block, int day, Progress progress, unsigned parts) const
{
    BlockValues values;
    double largestChange = -1e9;
    DayFacts facts;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = directory.shares()[static_cast<size_t> (number)];
        const auto member = shares.moment (share, day, progress, parts, &facts);
        if (facts.bar.previousClose == 0)
            continue;
        addValues (values, facts, member);
        addCompany (sum, facts, member.opened ? member.last : facts.bar.previousClose);
        if (! member.opened)
            continue;
        addTrades (sum, facts, member, ! share.isB() && (parts & ShareDays::flows) != 0);
        const double change = static_cast<double> (member.last) / facts.bar.previousClose;
        if (change > largestChange)
        {
            largestChange = change;
            sum.leader = number;
        }
    }
    return values;
}

// The first look at a day has to get to know each member: if there are many, several threads share that work.
void BlockDays::learnMembers (State& state, int block, int day, Progress progress, unsigned parts) const
{
    const auto& members = directory.memberShares (block);
    constexpr size_t many = 500;
    if (members.size() <= many || state.knownDay.exchange (day) == day)
        return;
    inParts (members.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            shares.moment (directory.shares()[static_cast<size_t> (members[i])], day, progress, parts);
    });
}

std::shared_ptr<const BlockMoment> BlockDays::moment (int block, int day, Progress progress, unsigned parts, bool withRange) const
{
    auto& state = states[block];
    {
        std::lock_guard lock (state.mutex);
        const bool hasAllParts = (parts & ~state.latestParts) == 0 && (state.latestHasRange || ! withRange);
        if (isUpToDate (state, day) && state.latest != nullptr && state.latestAt == progress && hasAllParts)
            return state.latest;
    }
    learnMembers (state, block, day, progress, parts);
    {
        std::lock_guard lock (state.mutex);
        beginDay (state, block, day);
    }

    auto moment = std::make_shared<BlockMoment>();
    auto& b = *moment;
    const auto values = addMembers (b, block, day, progress, parts);
    b.circulatingValue = static_cast<double> (values.now) / weightSteps;

    std::vector<BlockMinute> minutesSoFar;
    if (withRange && b.opened)
        minutesSoFar = minutes (block, day, progress);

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
    if (! minutesSoFar.empty())
        findRange (b, minutesSoFar);
    if (const auto* rows = fileOf (block))
        if (const auto bars = barsOfFile (*rows, 10, 0, day); ! bars.empty())
            takeDayFromFile (b, bars);
    state.latest = moment;
    state.latestAt = progress;
    state.latestParts = parts;
    state.latestHasRange = withRange;
    return moment;
}
} // namespace market
