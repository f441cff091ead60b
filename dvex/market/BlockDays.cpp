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
constexpr int minutesAfterAuction = tradingMinutesPerDay - 1;    // the opening auction counts as a minute, too

int64_t weightOf (const DayFacts& facts) { return market::weightOf (facts.circulatingShares, facts.bar.scale); }
} // namespace

BlockDays::BlockDays (const Directory& d, const DailyModel& m, const ShareDays& s)
    : directory (d), model (m), shares (s), states (static_cast<size_t> (d.blockCount())) {}

BlockDays::~BlockDays() = default;

// What the shares that an index or a sector counts are usually worth together, in yuan. The weight of each is its part of this.
double BlockDays::usualValueOf (int block) const
{
    double value = 0;
    for (const int number : directory.memberShares (block))
        value += shareOf (number).usualValue();
    return std::max (1.0, value);
}

// Turns what the members of an index or a sector are worth into its points. Prices fall when a dividend is `paid`: the factor makes up for that.
double BlockDays::pointsPerValue (int block, double paid) const
{
    return 100 * startingPoints (block) / usualValueOf (block) * dividendFactor (paid) / weightSteps;
}

// The day of an index or a sector as a bar, from what was known of it at one moment of that day.
BlockDay dayOf (const BlockSnapshot& snapshot, int day)
{
    BlockDay result;
    result.flows = snapshot.flows;
    result.hasFlows = true;
    auto& bar = result.bar;
    bar.day = day;
    bar.traded = snapshot.opened;
    bar.previousClose = snapshot.previousClose;
    bar.open = snapshot.open;
    bar.high = snapshot.high;
    bar.low = snapshot.low;
    bar.close = snapshot.last;
    bar.lots = snapshot.volume / 100;                    // a lot has 100 shares
    bar.amount = snapshot.amount;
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

// The day before the present one, minute by minute. Null for any other day: its minutes are made up from its bar.
std::shared_ptr<const FullDay> BlockDays::fullDay (int block, int day, int present) const
{
    if (day != present - 1 || day < 1)
        return nullptr;
    const auto past = pastOf (day);                      // kept alive here, as another thread may ask for another day
    const auto& blocks = past->blocks;
    constexpr bool withRange = true;
    return std::make_shared<const FullDay> (FullDay { blocks.snapshot (block, day, wholeDay, ShareDays::flows, withRange),
                                                      blocks.minutes (block, day, wholeDay),
                                                      blocks.flowsByMinute (block, day, tradingMinutesPerDay) });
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

// What is kept of a block holds for one day, and as long as nobody makes a manual trade.
bool BlockDays::isUpToDate (const State& state, int day) const { return state.day == day && state.manualTrades == shares.manualTradeCount(); }

template <typename Value> static void operator+= (std::vector<Value>& sums, const std::vector<Value>& more)
{
    for (size_t i = 0; i < sums.size(); ++i)
        sums[i] += more[i];
}

// Adds up what all members of an index or a sector bring in. Several threads share the work: each adds some of the members to a copy of `nothing`.
template <typename Sums, typename Member, typename AddMember>
static Sums sumUpMembers (const std::vector<Member>& members, const Sums& nothing, const AddMember& addMember, bool isMuchWork = true)
{
    std::vector<Sums> parts (numParallelParts, nothing);
    parallelForParts (members.size(), [&] (size_t part, size_t first, size_t end)
    {
        ShareDays::Part buffer;                          // used again for each member
        for (size_t i = first; i < end; ++i)
            addMember (parts[part], members[i], buffer);
    }, isMuchWork);
    for (size_t part = 1; part < parts.size(); ++part)
        parts[0] += parts[part];
    return std::move (parts[0]);
}

// Begins a day of an index or a sector, unless it has begun: finds its members with their weights, and its earlier closes.
void BlockDays::beginDay (State& state, int block, int day) const
{
    if (isUpToDate (state, day))
        return;
    state.forgetDay();
    state.day = day;
    state.manualTrades = shares.manualTradeCount();

    // What all members were worth one, three and five days ago, and the dividends that they had paid by then, and by now.
    std::array<DayFacts::Past, 3> past;
    double dividends = 0;
    const double usualValue = usualValueOf (block);
    for (const int number : directory.memberShares (block))
    {
        const auto& share = shareOf (number);
        const auto facts = shares.facts (share, day);
        const double partOfBlock = share.usualValue() / usualValue;
        dividends += facts.dividends * partOfBlock;
        for (size_t i = 0; i < past.size(); ++i)
        {
            past[i].value += facts.past[i].value;
            past[i].dividends += facts.past[i].dividends * partOfBlock;
        }
        if (facts.bar.previousClose != 0)                // the share is listed
            state.members.push_back ({ number, facts.bar.traded, weightOf (facts), facts.bar.previousClose, facts.bar.scale, facts.isFromFile });
    }
    state.pointsPerValue = pointsPerValue (block, dividends);

    // The points follow what the members are worth. A price falls by each dividend that is paid: a factor makes up for that.
    const double pointsPerYuan = startingPoints (block) / usualValue;
    const auto closeOf = [&] (const DayFacts::Past& then) { return inHundredths (then.value * (pointsPerYuan * dividendFactor (then.dividends))); };
    state.previousClose = std::max (1, closeOf (past[0]));
    state.close3Days = closeOf (past[1]);
    state.close5Days = closeOf (past[2]);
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
    addSteadyPrice (sums, member, path[tradingMinutesPerDay - 1].last);
    if (sums.first > 0)
        return;
    int64_t lots = 0, amount = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        lots += path[m].lots;
        amount += path[m].amount;
    }
    sums.volume[0] += member.scale.shares (lots);
    sums.amount[0] += member.scale.wholeYuan (amount);
}

// Adds the price of a member in each slot of three seconds, and its ratio to the close before: of each slot while the minute runs, then of its end.
static void addPrices (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    int price = sums.first > 0 ? path[sums.first - 1].last : member.previousClose;
    SlotPrices pricesOfMinute;
    for (size_t i = 0; i < sums.slotValues.size(); ++i)
    {
        path.prices (sums.first + static_cast<int> (i), pricesOfMinute);
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        {
            const bool wasTraded = pricesOfMinute[slot] != 0;
            if (wasTraded)                               // else the last price holds
                price = pricesOfMinute[slot];
            sums.slotValues[i][slot] += member.weight * price;
            if (sums.isRunning)
                sums.priceRatios[slot] += ratioOf (price, member);
        }
        if (! sums.isRunning)
            sums.priceRatios[i] += ratioOf (price, member);
    }
}

// What was traded in a minute, in whole yuan. It is rounded in such a way that all minutes add up to the rounded amount of the day.
static int64_t yuanOfMinute (const Scale& scale, int64_t amountOfMinute, int64_t amountBefore)
{
    return scale.wholeYuan (amountBefore + amountOfMinute) - scale.wholeYuan (amountBefore);
}

// Adds what was traded of a member in each minute: the number of shares, and the amount in yuan.
static void addVolumes (MinuteSums& sums, const BlockMember& member, const PathView& path)
{
    int64_t amountBefore = 0;
    if (! member.countsWholeYuan())                      // else nothing is rounded
        for (int m = 0; m < sums.first; ++m)
            amountBefore += path[m].amount;
    for (size_t i = 0; i < sums.slotValues.size(); ++i)
    {
        const auto& minute = path[sums.first + static_cast<int> (i)];
        sums.volume[i] += member.scale.shares (minute.lots);
        sums.amount[i] += yuanOfMinute (member.scale, minute.amount, amountBefore);
        amountBefore += minute.amount;
    }
}

// Adds the prices, volumes and amounts of one member to those of its index or sector. `buffer` is used again for each member.
void BlockDays::addMember (MinuteSums& sums, const BlockMember& member, int day, ShareDays::Part& buffer) const
{
    if (! member.traded)
        return addSteadyPrice (sums, member, member.previousClose);
    const auto& share = shareOf (member.share);
    if (member.isFromFile)
    {
        shares.minutes (share, day, 0, tradingMinutesPerDay - 1, buffer);
        return addDayFromFile (sums, member, buffer.view);
    }
    const int last = sums.first + static_cast<int> (sums.slotValues.size()) - 1;
    const int firstNeeded = member.countsWholeYuan() ? sums.first : 0;           // rounding needs the day from its beginning
    shares.minutes (share, day, firstNeeded, last, buffer);
    addPrices (sums, member, buffer.view);
    if (! sums.isRunning)
        addVolumes (sums, member, buffer.view);
}

// Adds up all members of an index or a sector in the minutes from `first` to `last`, or in a single one that still runs.
MinuteSums BlockDays::sumUp (const State& state, int day, int first, int last, MinuteState minuteState) const
{
    const auto minuteCount = static_cast<size_t> (last - first + 1);
    const MinuteSums nothing (first, minuteCount, minuteState == MinuteState::running);
    const auto add = [&] (MinuteSums& sums, const BlockMember& member, ShareDays::Part& buffer) { addMember (sums, member, day, buffer); };
    const bool isMuchWork = state.members.size() * minuteCount > 20000;
    return sumUpMembers (state.members, nothing, add, isMuchWork);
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

// Adds what was traded of one share, in yuan, to the minutes of its index or sector. The last minute may still run.
void BlockDays::addAmounts (std::vector<int64_t>& minutes, const Share& share, int day, Progress progress) const
{
    const auto bars = model.days (share, day, day);
    if (bars.empty() || ! bars[0].traded)
        return;
    const auto& bar = bars[0];
    if (model.isFromFile (share))                        // a bar from a file: the whole day counts in the first minute
    {
        minutes[0] += bar.scale.wholeYuan (bar.amount);
        return;
    }
    const auto path = shares.path (share, bar);
    int64_t amountBefore = 0;
    for (int m = 0; m < std::ssize (minutes); ++m)
    {
        const bool isOver = m < progress.minute;
        const auto amount = isOver ? (*path)[m].amount : amountInSlots (*path, m, progress.slots);
        minutes[static_cast<size_t> (m)] += yuanOfMinute (bar.scale, amount, amountBefore);
        amountBefore += amount;
    }
}

// What was traded of all members of an index or a sector in each minute of a day, in yuan.
std::vector<int64_t> BlockDays::amounts (int block, int day, Progress progress) const
{
    if (progress.minute == 0)                            // the day's first minute is the opening auction, whose trades all happen at its end
        return {};
    const bool isLastMinuteRunning = progress < wholeDay && progress.slots > 0;
    const auto minuteCount = static_cast<size_t> (progress.minute + (isLastMinuteRunning ? 1 : 0));
    const auto add = [&] (std::vector<int64_t>& sums, int number, auto&) { addAmounts (sums, shareOf (number), day, progress); };
    return sumUpMembers (directory.memberShares (block), std::vector<int64_t> (minuteCount), add);
}

// The money flows of an index or a sector from the opening up to the end of each minute. Those of earlier calls are kept.
std::vector<Flows> BlockDays::flowsByMinute (int block, int day, int count) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
    const auto knownMinutes = static_cast<int> (state.flows.size());
    if (knownMinutes < count)
    {
        const std::vector<Flows> nothing (static_cast<size_t> (count), Flows {});
        const auto add = [&] (auto& sums, const BlockMember& member, auto& buffer) { addFlowsOf (member, day, knownMinutes, sums, buffer); };
        const auto sums = sumUpMembers (state.members, nothing, add);
        state.flows.insert (state.flows.end(), sums.begin() + knownMinutes, sums.end());
    }
    return { state.flows.begin(), state.flows.begin() + count };
}

static Flows flowsInYuan (const Flows& flows, const Scale& scale)
{
    const auto amount = std::accumulate (flows.begin(), flows.end(), int64_t { 0 });
    return inWholeYuan (flows, scale, amount);
}

// Adds the money flows of one member: what was bought and sold from the opening up to the end of each minute from `first` on.
void BlockDays::addFlowsOf (const BlockMember& member, int day, int first, std::vector<Flows>& sums, ShareDays::Part& buffer) const
{
    const auto& share = shareOf (member.share);
    if (share.isBShare() || ! member.traded)
        return;
    const int count = static_cast<int> (sums.size());
    // One sum since the opening is enough for a single minute, and for a day from a file, which is over.
    if (first == count - 1 || member.isFromFile)
    {
        DayFacts facts;
        const Progress endOfLastMinute { count, 0 };
        const auto flows = shares.snapshot (share, day, endOfLastMinute, ShareDays::flows, &facts).flows;
        for (int m = first; m < count; ++m)
            sums[static_cast<size_t> (m)] += flowsInYuan (flows, facts.bar.scale);
        return;
    }

    // The flows of a minute follow from those of all minutes before it.
    const auto facts = shares.facts (share, day);
    auto cursor = shares.flowCursor (share, facts.bar);
    shares.minutes (share, day, 0, count - 1, buffer);
    for (int m = 0; m < count; ++m)
    {
        cursor.addMinute (buffer.view[m], buffer.view.firstPriceOf (m), shares.randomBitsOfFlows (share, day, m));
        if (m >= first)
            sums[static_cast<size_t> (m)] += flowsInYuan (cursor.soFar(), facts.bar.scale);
    }
}

// Makes a minute of an index or a sector from its `place` in the sums over all members. While it still runs, only its first `slots` have happened.
BlockMinute BlockDays::State::makeMinute (const MinuteSums& sums, size_t place, size_t slots) const
{
    const auto pointsIn = [&] (size_t slot) { return pointsOf (sums.slotValues[place][slot]); };
    BlockMinute minute;
    minute.volume = sums.volume[place];
    minute.amount = sums.amount[place];
    minute.last = pointsIn (slots - 1);
    minute.high = minute.low = minute.last;
    const bool isAuction = sums.first == 0 && place == 0;
    const size_t firstSlotWithPrice = isAuction ? slotsPerMinute - 1 : 0;        // the opening auction has one price, at its end
    for (size_t slot = firstSlotWithPrice; slot < slots; ++slot)
    {
        minute.high = std::max (minute.high, pointsIn (slot));
        minute.low = std::min (minute.low, pointsIn (slot));
    }

    // While the minute runs, there is a sum of price ratios for each of its slots, otherwise one for each minute.
    const auto sumOfRatios = sums.isRunning ? sums.priceRatios[slots - 1] : sums.priceRatios[place];
    const double averageRatio = static_cast<double> (sumOfRatios) / ratioSteps / static_cast<double> (std::max<size_t> (1, members.size()));
    minute.equalWeightLast = static_cast<int> (previousClose * averageRatio + 0.5);
    return minute;
}

// The minute that still runs, up to now. Its members are added up once, to the minute's end, for all looks at this minute.
BlockMinute BlockDays::runningMinute (State& state, int day, Progress progress) const
{
    if (state.runningMinute != progress.minute)
    {
        state.running = sumUp (state, day, progress.minute, progress.minute, MinuteState::running);
        state.runningMinute = progress.minute;
    }
    return state.makeMinute (state.running, 0, static_cast<size_t> (progress.slots));
}

// The minutes of an index or a sector on the present day, as far as it has come. Those that are over are kept for the next call.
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
    const bool isMinuteRunning = progress.minute < tradingMinutesPerDay && progress.slots > 0;
    if (isMinuteRunning)
        result.push_back (runningMinute (state, day, progress));
    return result;
}

// What all members are worth at some moments of the day.
struct BlockValues { int64_t now = 0, open = 0, minuteAgo = 0, threeMinutesAgo = 0, fiveMinutesAgo = 0; };

// Adds what a member is worth now and was worth earlier today. Before its first trade, and on a day from a file, it has one price throughout.
static void addValues (BlockValues& sum, const DayFacts& facts, const ShareSnapshot& member)
{
    const auto weight = weightOf (facts);
    const int price = member.opened ? member.last : facts.bar.previousClose;
    const bool hasEarlierPrices = member.opened && ! facts.isFromFile;
    sum.now += weight * price;
    sum.open += weight * (hasEarlierPrices ? member.open : price);
    sum.minuteAgo += weight * (hasEarlierPrices ? member.minuteAgo : price);
    sum.threeMinutesAgo += weight * (hasEarlierPrices ? member.threeMinutesAgo : price);
    sum.fiveMinutesAgo += weight * (hasEarlierPrices ? member.fiveMinutesAgo : price);
}

// Adds the shares, profit and equity of a member's company, and its usual trade. They count whether it is traded on this day or not.
static void addCompany (BlockSnapshot& sum, const DayFacts& facts, int price)
{
    sum.circulating += facts.circulatingShares;
    sum.total += facts.totalShares;
    sum.totalValue += facts.totalShares * facts.bar.scale.price (price);
    sum.profit += facts.profit;
    sum.equity += facts.equity;
    sum.usualVolumePerMinute += facts.lots5Days * facts.bar.scale.sharesPerLot / 5 / minutesAfterAuction;
    sum.net2Days += facts.net2Days;
    sum.net4Days += facts.net4Days;
    sum.net9Days += facts.net9Days;
}

// Adds what has been traded of a member on this day.
static void addTrades (BlockSnapshot& sum, const DayFacts& facts, const ShareSnapshot& member)
{
    const auto& scale = facts.bar.scale;
    sum.opened = true;
    sum.volume += scale.shares (member.lots);
    sum.amount += scale.wholeYuan (member.amount);
    sum.lastVolume += scale.shares (member.lastLots);
    sum.bought += scale.shares (member.bought);
    sum.rising += member.last > facts.bar.previousClose ? 1 : 0;
    sum.falling += member.last < facts.bar.previousClose ? 1 : 0;
}

// Finds the highest, lowest and average points of the day so far.
static void findRange (BlockSnapshot& snapshot, const std::vector<BlockMinute>& minutes)
{
    snapshot.high = snapshot.low = snapshot.last;
    double pointsByVolume = 0, volume = 0;
    for (const auto& minute : minutes)
    {
        snapshot.high = std::max (snapshot.high, minute.high);
        snapshot.low = std::min (snapshot.low, minute.low);
        pointsByVolume += static_cast<double> (minute.last) * static_cast<double> (minute.volume);
        volume += static_cast<double> (minute.volume);
    }
    snapshot.average = volume > 0 ? std::clamp<double> (pointsByVolume / volume, snapshot.low, snapshot.high) : snapshot.last;
}

static int pointsOf (const DayBar& bar, int priceInSteps) { return inHundredths (bar.scale.price (priceInSteps)); }

// Takes the points of an index from its bar of a whole day, which is over: the points of some minutes ago are those of the close.
static void setPrices (BlockSnapshot& snapshot, const DayBar& day)
{
    snapshot.previousClose = pointsOf (day, day.previousClose);
    snapshot.open = pointsOf (day, day.open);
    snapshot.high = pointsOf (day, day.high);
    snapshot.low = pointsOf (day, day.low);
    snapshot.last = pointsOf (day, day.close);
    snapshot.minuteAgo = snapshot.threeMinutesAgo = snapshot.fiveMinutesAgo = snapshot.last;
    snapshot.average = (snapshot.open + snapshot.high + snapshot.low + snapshot.last) / 4.0;
}

// A file gives volume and amount. What was bought, and what was traded last, stays as the members add up to, but can't be more than all.
static void setVolumes (BlockSnapshot& snapshot, const DayBar& day)
{
    snapshot.volume = day.lots;
    snapshot.amount = day.scale.wholeYuan (day.amount);
    snapshot.bought = std::min (snapshot.bought, snapshot.volume);
    snapshot.lastVolume = std::min (snapshot.lastVolume, snapshot.volume);
}

// The close so many days before the latest bar; 0: unknown.
static int closeBefore (const std::vector<DayBar>& bars, size_t days)
{
    if (days >= bars.size())
        return 0;
    const auto& bar = bars[bars.size() - 1 - days];
    return pointsOf (bar, bar.close);
}

// How much is usually traded in a minute: the average of the five days before the latest one.
static double usualVolumePerMinute (const std::vector<DayBar>& bars)
{
    const auto count = std::min<size_t> (5, bars.size() - 1);
    double volume = 0;
    for (size_t days = 1; days <= count; ++days)
        volume += static_cast<double> (bars[bars.size() - 1 - days].lots);
    return count == 0 ? 0 : volume / static_cast<double> (count) / minutesAfterAuction;
}

// The past of some indices is given by a file, as `bars`. The latest one takes the place of what the members of the index add up to.
static void takeDayFromFile (BlockSnapshot& snapshot, const std::vector<DayBar>& bars)
{
    if (bars.empty())
        return;
    const auto& latestDay = bars.back();
    snapshot.opened = snapshot.isFromFile = true;
    snapshot.lastTime = midnightOf (latestDay.day) + clock_times::close;
    setPrices (snapshot, latestDay);
    setVolumes (snapshot, latestDay);
    snapshot.close3Days = closeBefore (bars, 3);
    snapshot.close5Days = closeBefore (bars, 5);
    snapshot.usualVolumePerMinute = usualVolumePerMinute (bars);
}

// Adds up what all members of an index or a sector do at one moment in `sum`, and returns what they are worth together.
BlockValues BlockDays::addMembers (BlockSnapshot& sum, int block, int day, Progress progress, unsigned parts) const
{
    const bool withFlows = (parts & ShareDays::flows) != 0;
    BlockValues values;
    double changeOfLeader = 0;
    DayFacts facts;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = shareOf (number);
        const auto member = shares.snapshot (share, day, progress, parts, &facts);
        if (facts.bar.previousClose == 0)                // the share isn't listed yet
            continue;
        addValues (values, facts, member);
        addCompany (sum, facts, member.opened ? member.last : facts.bar.previousClose);
        if (! member.opened)
            continue;

        addTrades (sum, facts, member);
        if (withFlows && ! share.isBShare())
            sum.flows += inWholeYuan (member.flows, facts.bar.scale, member.amount);
        const double change = static_cast<double> (member.last) / facts.bar.previousClose;
        if (change > changeOfLeader)                     // the leader is the member that has risen most
        {
            sum.leader = number;
            changeOfLeader = change;
        }
    }
    sum.circulatingValue = static_cast<double> (values.now) / weightSteps;
    return values;
}

// Begins a day of an index or a sector. The first look at a share on a day takes long: if there are many members, several threads share the work.
void BlockDays::prepareDay (State& state, int block, int day, Progress progress, unsigned parts) const
{
    const auto& members = directory.memberShares (block);
    const bool hasManyMembers = members.size() > 500;
    const bool isFirstLook = state.knownDay.exchange (day) != day;
    if (hasManyMembers && isFirstLook)
    {
        parallelForParts (members.size(), [&] (size_t, size_t first, size_t end)
        {
            for (size_t i = first; i < end; ++i)
                shares.snapshot (shareOf (members[i]), day, progress, parts);
        });
    }
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
}

// The latest answer about an index or a sector, if it was for the same moment and has all that is asked for now; otherwise null.
std::shared_ptr<const BlockSnapshot> BlockDays::keptSnapshot (State& state, int day, Progress progress, unsigned parts, bool withRange) const
{
    std::lock_guard lock (state.mutex);
    const bool isOfSameMoment = isUpToDate (state, day) && state.latestAt == progress;
    const bool hasAllParts = (parts & ~state.latestParts) == 0 && (state.latestHasRange || ! withRange);
    return isOfSameMoment && hasAllParts ? state.latest : nullptr;
}

// Sets the points of an index or a sector, which follow from what its members are worth together.
void BlockDays::setPoints (BlockSnapshot& snapshot, const State& state, const BlockValues& values)
{
    snapshot.previousClose = state.previousClose;
    snapshot.close3Days = state.close3Days;
    snapshot.close5Days = state.close5Days;
    if (! snapshot.opened)
        return;
    snapshot.last = state.pointsOf (values.now);
    snapshot.open = state.pointsOf (values.open);
    snapshot.minuteAgo = state.pointsOf (values.minuteAgo);
    snapshot.threeMinutesAgo = state.pointsOf (values.threeMinutesAgo);
    snapshot.fiveMinutesAgo = state.pointsOf (values.fiveMinutesAgo);
}

// What an index or a sector does at one moment of a day: its points, its trade and its money flows, as its members add up to them.
std::shared_ptr<const BlockSnapshot> BlockDays::snapshot (int block, int day, Progress progress, unsigned parts, bool withRange) const
{
    auto& state = states[block];
    if (auto kept = keptSnapshot (state, day, progress, parts, withRange))
        return kept;

    prepareDay (state, block, day, progress, parts);
    auto snapshot = std::make_shared<BlockSnapshot>();
    const auto values = addMembers (*snapshot, block, day, progress, parts);
    std::vector<BlockMinute> minutesSoFar;
    if (withRange && snapshot->opened)
        minutesSoFar = minutes (block, day, progress);

    std::lock_guard lock (state.mutex);
    setPoints (*snapshot, state, values);
    const auto latestSlot = progress.slots > 0 ? progress : Progress { progress.minute - 1, slotsPerMinute };
    if (snapshot->opened)
        snapshot->lastTime = slotTime (midnightOf (day), latestSlot.minute, latestSlot.slots);
    if (! minutesSoFar.empty())
        findRange (*snapshot, minutesSoFar);
    constexpr int limitPercentOfIndices = 10;
    if (const auto* file = fixedBarsOf (block))
        takeDayFromFile (*snapshot, barsOfFile (*file, limitPercentOfIndices, 0, day));

    state.latest = snapshot;
    state.latestAt = progress;
    state.latestParts = parts;
    state.latestHasRange = withRange;
    return snapshot;
}
} // namespace market
