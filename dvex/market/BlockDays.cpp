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
constexpr int minutesAfterAuction = tradingMinutesPerDay - 1;    // the opening auction counts as a minute, too

static int64_t weightOf (const DayFacts& facts) { return valuePerPriceStep (facts.circulatingShares, facts.bar.scale); }

BlockDays::BlockDays (const Directory& d, const DailyModel& m, const ShareDays& s)
    : directory (d), model (m), shareDays (s), states (static_cast<size_t> (d.blockCount())) {}

BlockDays::~BlockDays() = default;

// What the shares of an index or a sector are usually worth together, in yuan. Never 0, because others divide by it.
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
    constexpr int sharesPerLot = 100;
    return { .bar = { .day = day, .traded = snapshot.opened, .previousClose = snapshot.previousClose, .open = snapshot.open, .high = snapshot.high,
                      .low = snapshot.low, .close = snapshot.last, .lots = snapshot.volume / sharesPerLot, .amount = snapshot.amount },
             .flows = snapshot.flows,
             .hasFlows = true };
}

// A second set of shares, indices and sectors, for a day that is over: the first set keeps what it has computed of the present day.
struct BlockDays::FormerDay
{
    FormerDay (const BlockDays& present, int itsDay) : day (itsDay), shares (present.shareDays), blocks (present.directory, present.model, shares) {}
    const int day;
    const ShareDays shares;
    const BlockDays blocks;
};

// The shares, indices and sectors of a day that is over. They are kept until another day is asked for.
std::shared_ptr<const BlockDays::FormerDay> BlockDays::formerDay (int day) const
{
    std::lock_guard lock (formerDayMutex);
    if (latestFormerDay == nullptr || latestFormerDay->day != day)
        latestFormerDay = std::make_shared<const FormerDay> (*this, day);
    return latestFormerDay;
}

// An index or a sector on the day before the present one, minute by minute. Its members are added up again, so that a chart shows the same as on that
// day. This takes long: the minutes of older days are made up from the whole day, so the result is null for these.
std::shared_ptr<const FullDay> BlockDays::fullDay (int block, int day, int presentDay) const
{
    if (day != presentDay - 1)
        return nullptr;
    const auto dayBefore = formerDay (day);
    const auto& blocksThen = dayBefore->blocks;
    constexpr bool withRange = true;
    return std::make_shared<const FullDay> (FullDay { .end = blocksThen.snapshot (block, day, wholeDay, ShareDays::flows, withRange),
                                                      .minutes = blocksThen.minutes (block, day, wholeDay),
                                                      .flows = blocksThen.flowsByMinute (block, day, tradingMinutesPerDay) });
}

// Forgets what was found out about a day.
void BlockDays::State::forgetDay()
{
    members.clear();
    minutes.clear();
    flows.clear();
    runningMinute = -1;
    latest = nullptr;
}

// What is kept of a block holds for one day, and as long as nobody makes a manual trade.
bool BlockDays::isUpToDate (const State& state, int day) const { return state.day == day && state.manualTrades == shareDays.manualTradeCount(); }

// What the members of an index or a sector were worth together on earlier days, and what they have paid as dividends, as a part of their prices.
struct FormerValues
{
    double dividends = 0;                                // until now
    std::array<DayFacts::Past, 3> closes;                // one, three and five days ago, each with the dividends until then

    // Adds a member. Its dividends count as much as its usual part of what all members are worth.
    void add (const DayFacts& member, double partOfBlock)
    {
        dividends += member.dividends * partOfBlock;
        for (size_t i = 0; i < closes.size(); ++i)
        {
            closes[i].value += member.past[i].value;
            closes[i].dividends += member.past[i].dividends * partOfBlock;
        }
    }
};

// Finds the members of an index or a sector on the day that begins, each with its weight. Returns what they were worth together on earlier days.
FormerValues BlockDays::findMembers (State& state, int block, double usualValueOfBlock) const
{
    FormerValues former;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = shareOf (number);
        const auto facts = shareDays.facts (share, state.day);
        const bool isListed = facts.bar.previousClose != 0;
        if (isListed)
            state.members.push_back ({ number, facts.bar.traded, weightOf (facts), facts.bar.previousClose, facts.bar.scale, facts.isFromFile });
        former.add (facts, share.usualValue() / usualValueOfBlock);
    }
    return former;
}

// Sets the points with which an index or a sector closed one, three and five days ago. The price of a share falls when it pays a dividend,
// but the points of an index don't: dividendFactor() makes up for all that its members had paid by then.
void BlockDays::State::setFormerPoints (const FormerValues& former, double pointsPerYuan)
{
    const auto pointsAt = [&] (const DayFacts::Past& then) { return inHundredths (then.value * (pointsPerYuan * dividendFactor (then.dividends))); };
    previousClose = std::max (1, pointsAt (former.closes[0]));
    close3Days = pointsAt (former.closes[1]);
    close5Days = pointsAt (former.closes[2]);
}

// Begins a day of an index or a sector, unless it has begun: finds its members, and how many points it had on earlier days.
void BlockDays::beginDay (State& state, int block, int day) const
{
    if (isUpToDate (state, day))
        return;
    state.forgetDay();
    state.day = day;
    state.manualTrades = shareDays.manualTradeCount();

    const double usualValue = usualValueOf (block);
    const auto former = findMembers (state, block, usualValue);
    state.pointsPerValue = pointsPerValue (block, former.dividends);
    state.setFormerPoints (former, startingPoints (block) / usualValue);
}

template <typename Value> static void operator+= (std::vector<Value>& sums, const std::vector<Value>& more)
{
    for (size_t i = 0; i < sums.size(); ++i)
        sums[i] += more[i];
}

// Calls add (sums, member) for each member of an index or a sector, and returns the sums. If it is much work, several threads share it:
// each begins with `emptySums` and adds some of the members, and in the end their sums are added up.
template <typename Sums, typename Member, typename Add>
static Sums sumUpMembers (const std::vector<Member>& members, const Sums& emptySums, const Add& add, bool isMuchWork = true)
{
    std::vector<Sums> sumsOfThreads (numParallelParts, emptySums);
    parallelForParts (members.size(), [&] (size_t thread, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            add (sumsOfThreads[thread], members[i]);
    }, isMuchWork);
    Sums sums = emptySums;
    for (const auto& more : sumsOfThreads)
        sums += more;
    return sums;
}

// Some minutes of a share on the present day. Each thread keeps them in the same memory, so they are valid until its next call.
const PathView& BlockDays::minutesOf (const Share& share, int day, int first, int last) const
{
    thread_local ShareDays::CopiedMinutes minutes;
    shareDays.copyMinutes (share, day, first, last, minutes);
    return minutes.view;
}

// The price of a member as a part of its close on the day before. Their average shows how the block moves if all members weigh the same.
static int64_t ratioOf (int price, const BlockMember& member) { return ratioSteps * price / member.previousClose; }

// Adds a member whose price stays the same in all minutes that are summed up.
static void addSteadyPrice (MinuteSums& sums, const BlockMember& member, int price)
{
    for (auto& valuesOfMinute : sums.values)
        for (auto& value : valuesOfMinute)
            value += member.weight * price;
    for (auto* ratios : { &sums.priceRatios, &sums.slotRatios })
        for (auto& ratio : *ratios)
            ratio += ratioOf (price, member);
}

// Adds a member whose day comes from a file, which has no minutes: the close counts in all of them, and the whole trade in the first one.
static void addDayFromFile (MinuteSums& sums, const BlockMember& member, const PathView& minutes)
{
    addSteadyPrice (sums, member, minutes[tradingMinutesPerDay - 1].last);
    if (sums.firstMinute > 0)                            // the day's first minute isn't among these
        return;
    int64_t lots = 0, amount = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        lots += minutes[m].lots;
        amount += minutes[m].amount;
    }
    sums.volume[0] += member.scale.shares (lots);
    sums.amount[0] += member.scale.wholeYuan (amount);
}

// The price of a share after each slot of three seconds in a minute.
static SlotPrices pricesInMinute (const PathView& minutes, int minute, int priceBefore)
{
    SlotPrices prices;
    minutes.fillPrices (minute, prices);
    int latestPrice = priceBefore;
    for (auto& price : prices)
    {
        if (price == 0)                                  // no trade in this slot
            price = latestPrice;
        latestPrice = price;
    }
    return prices;
}

// Adds what a member is worth after each slot of three seconds, and how its price compares with the close of the day before.
static void addPrices (MinuteSums& sums, const BlockMember& member, const PathView& minutes)
{
    int latestPrice = sums.firstMinute > 0 ? minutes[sums.firstMinute - 1].last : member.previousClose;
    for (size_t i = 0; i < sums.values.size(); ++i)
    {
        const auto prices = pricesInMinute (minutes, sums.firstMinute + static_cast<int> (i), latestPrice);
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
            sums.values[i][slot] += member.weight * prices[slot];
        latestPrice = prices.back();
        sums.priceRatios[i] += ratioOf (latestPrice, member);
        if (sums.isRunning())                            // then this is the only minute, and its slots are shown one after the other
            for (size_t slot = 0; slot < slotsPerMinute; ++slot)
                sums.slotRatios[slot] += ratioOf (prices[slot], member);
    }
}

// The amount of a minute in whole yuan. What rounding leaves over counts in the next minute: so it also depends on the amount of the day before that.
static int64_t yuanOfMinute (const Scale& scale, int64_t amountOfMinute, int64_t amountBefore)
{
    return scale.wholeYuan (amountBefore + amountOfMinute) - scale.wholeYuan (amountBefore);
}

// Adds what was traded of a member in each minute: the number of shares, and the amount in yuan.
static void addVolumes (MinuteSums& sums, const BlockMember& member, const PathView& minutes)
{
    int64_t amountBefore = 0;
    if (member.isAmountRounded())                        // then earlier minutes may have left something over
        for (int m = 0; m < sums.firstMinute; ++m)
            amountBefore += minutes[m].amount;
    for (size_t i = 0; i < sums.volume.size(); ++i)
    {
        const auto& minute = minutes[sums.firstMinute + static_cast<int> (i)];
        sums.volume[i] += member.scale.shares (minute.lots);
        sums.amount[i] += yuanOfMinute (member.scale, minute.amount, amountBefore);
        amountBefore += minute.amount;
    }
}

// Adds the prices and the trade of one member to those of its index or sector.
void BlockDays::addMember (MinuteSums& sums, const BlockMember& member, int day) const
{
    const auto& share = shareOf (member.share);
    if (! member.traded)
        return addSteadyPrice (sums, member, member.previousClose);
    if (member.isFromFile)
        return addDayFromFile (sums, member, minutesOf (share, day, 0, tradingMinutesPerDay - 1));

    const int firstNeeded = member.isAmountRounded() ? 0 : sums.firstMinute;     // then an amount depends on those before it
    const int lastMinute = sums.firstMinute + static_cast<int> (sums.values.size()) - 1;
    const auto& minutes = minutesOf (share, day, firstNeeded, lastMinute);
    addPrices (sums, member, minutes);
    if (! sums.isRunning())                              // the trade of a minute is shown when the minute is over
        addVolumes (sums, member, minutes);
}

// Adds up all members of an index or a sector in the minutes of `emptySums`.
MinuteSums BlockDays::sumUpMinutes (const State& state, int day, const MinuteSums& emptySums) const
{
    const auto add = [&] (MinuteSums& sums, const BlockMember& member) { addMember (sums, member, day); };
    const bool isMuchWork = state.members.size() * emptySums.values.size() > 20000;
    return sumUpMembers (state.members, emptySums, add, isMuchWork);
}

// What was traded so far in the minute that still runs. `progress` says which minute that is, and how many of its slots of three seconds are over.
static int64_t amountOfRunningMinute (const DayPath& path, Progress progress)
{
    SlotTrades trades;
    path.fillTrades (progress.minute, trades);
    int64_t amount = 0;
    for (const auto& trade : std::span (trades).first (static_cast<size_t> (progress.slots)))
        amount += trade.amount();
    return amount;
}

// Adds what was traded of one share in each minute of a day, in yuan. The last minute may still run: then it counts up to now.
static void addAmountsByMinute (std::vector<int64_t>& minutes, const DayPath& path, const Scale& scale, Progress progress)
{
    int64_t amountBefore = 0;
    for (int m = 0; m < std::ssize (minutes); ++m)
    {
        const bool isOver = m < progress.minute;
        const auto amount = isOver ? path[m].amount : amountOfRunningMinute (path, progress);
        minutes[static_cast<size_t> (m)] += yuanOfMinute (scale, amount, amountBefore);
        amountBefore += amount;
    }
}

// Adds what was traded of one share on a day to the minutes of its index or sector, in yuan.
void BlockDays::addAmounts (std::vector<int64_t>& minutes, const Share& share, int day, Progress progress) const
{
    const auto bars = model.days (share, day, day);
    if (bars.empty() || ! bars[0].traded)
        return;
    const auto& bar = bars[0];
    if (model.isFromFile (share))                        // a file has no minutes: the whole day counts in the first one
        minutes[0] += bar.scale.wholeYuan (bar.amount);
    else
        addAmountsByMinute (minutes, *shareDays.path (share, bar), bar.scale, progress);
}

// What was traded of all members of an index or a sector in each minute of a day, in yuan. The last minute may still run.
std::vector<int64_t> BlockDays::amounts (int block, int day, Progress progress) const
{
    const int minutesOver = progress.minute;
    if (minutesOver == 0)                                // trade hasn't begun
        return {};
    const bool isMinuteRunning = progress.slots > 0;
    const std::vector<int64_t> emptySums (static_cast<size_t> (isMinuteRunning ? minutesOver + 1 : minutesOver));
    const auto add = [&] (std::vector<int64_t>& sums, int number) { addAmounts (sums, shareOf (number), day, progress); };
    return sumUpMembers (directory.memberShares (block), emptySums, add);
}

// What was bought and sold of an index or a sector from the opening up to the end of each minute. The first `count` minutes are over.
std::vector<Flows> BlockDays::flowsByMinute (int block, int day, int count) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
    const auto knownMinutes = static_cast<int> (state.flows.size());
    if (knownMinutes < count)
    {
        const std::vector<Flows> emptySums (static_cast<size_t> (count - knownMinutes), Flows {});
        const auto add = [&] (std::vector<Flows>& sums, const BlockMember& member) { addFlows (sums, member, day, knownMinutes); };
        const auto newFlows = sumUpMembers (state.members, emptySums, add);
        state.flows.insert (state.flows.end(), newFlows.begin(), newFlows.end());
    }
    return { state.flows.begin(), state.flows.begin() + count };
}

static Flows flowsInYuan (const Flows& flows, const Scale& scale)
{
    const auto amount = std::accumulate (flows.begin(), flows.end(), int64_t { 0 });
    return inWholeYuan (flows, scale, amount);
}

// Adds the money flows of one member: what was bought and sold from the opening up to the end of each minute, beginning with `firstMinute`.
void BlockDays::addFlows (std::vector<Flows>& sums, const BlockMember& member, int day, int firstMinute) const
{
    const auto& share = shareOf (member.share);
    if (! member.traded || share.isBShare())             // B shares have no figures of money flows
        return;
    const bool areAllMinutesTheSame = sums.size() == 1 || member.isFromFile;     // a file only has the flows of its whole day
    if (! areAllMinutesTheSame)
        return addFlowsByMinute (sums, member, day, firstMinute);

    const int endOfMinutes = firstMinute + static_cast<int> (sums.size());
    const auto atEnd = shareDays.snapshot (share, day, { .minute = endOfMinutes }, ShareDays::flows);
    const auto flows = flowsInYuan (atEnd.flows, member.scale);
    for (auto& sum : sums)
        sum += flows;
}

// Adds the money flows of one member from the opening up to the end of each minute. The exchange makes them up minute by minute, from the opening on,
// so the minutes before `firstMinute` are gone through, too.
void BlockDays::addFlowsByMinute (std::vector<Flows>& sums, const BlockMember& member, int day, int firstMinute) const
{
    const auto& share = shareOf (member.share);
    const int endOfMinutes = firstMinute + static_cast<int> (sums.size());
    auto flows = shareDays.flowsAtOpening (share, shareDays.facts (share, day).bar);
    const auto& minutes = minutesOf (share, day, 0, endOfMinutes - 1);
    for (int m = 0; m < endOfMinutes; ++m)
    {
        flows.addMinute (minutes[m], minutes.firstPriceOf (m), shareDays.randomBitsOfFlows (share, day, m));
        if (m >= firstMinute)
            sums[static_cast<size_t> (m - firstMinute)] += flowsInYuan (flows.soFar(), member.scale);
    }
}

// Makes a minute of an index or a sector, but for its trade. `values` is what the members were worth together after each slot of three seconds, and
// `priceRatios` the sum of their latest prices, each as a part of its close on the day before.
BlockMinute BlockDays::State::makeMinute (std::span<const int64_t> values, int64_t priceRatios) const
{
    const double averageRatio = static_cast<double> (priceRatios) / ratioSteps / static_cast<double> (std::max<size_t> (1, members.size()));
    return { .last = pointsOf (values.back()),
             .high = pointsOf (std::ranges::max (values)),
             .low = pointsOf (std::ranges::min (values)),
             .equalWeightLast = static_cast<int> (previousClose * averageRatio + 0.5) };
}

// Keeps the minutes of an index or a sector that are over, as far as they aren't known yet.
void BlockDays::keepMinutes (State& state, int day, int minutesOver) const
{
    const int knownMinutes = static_cast<int> (state.minutes.size());
    if (knownMinutes >= minutesOver)
        return;
    const auto newMinutes = static_cast<size_t> (minutesOver - knownMinutes);
    const auto sums = sumUpMinutes (state, day, MinuteSums (knownMinutes, newMinutes));
    for (size_t i = 0; i < newMinutes; ++i)
    {
        const bool isOpeningAuction = state.minutes.empty();             // it has a single price, which comes last
        const std::span<const int64_t> values (sums.values[i]);
        auto minute = state.makeMinute (isOpeningAuction ? values.last (1) : values, sums.priceRatios[i]);
        minute.volume = sums.volume[i];
        minute.amount = sums.amount[i];
        state.minutes.push_back (minute);
    }
}

// The minute that still runs, up to now. As the exchange makes up its trade, all prices are known up to the minute's end. So the members are added up
// only once in a minute, and each call takes the slots of three seconds that are over by now.
BlockMinute BlockDays::runningMinute (State& state, int day, Progress progress) const
{
    if (state.runningMinute != progress.minute)
    {
        state.running = sumUpMinutes (state, day, MinuteSums::ofRunningMinute (progress.minute));
        state.runningMinute = progress.minute;
    }
    const auto slotsOver = static_cast<size_t> (progress.slots);
    return state.makeMinute (std::span (state.running.values[0]).first (slotsOver), state.running.slotRatios[slotsOver - 1]);
}

// The minutes of an index or a sector on the present day, as far as it has come. The last minute may still run.
std::vector<BlockMinute> BlockDays::minutes (int block, int day, Progress progress) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
    keepMinutes (state, day, progress.minute);
    std::vector<BlockMinute> result (state.minutes.begin(), state.minutes.begin() + progress.minute);
    const bool isMinuteRunning = progress.slots > 0;
    if (isMinuteRunning)
        result.push_back (runningMinute (state, day, progress));
    return result;
}

// What all members are worth at some moments of the day.
struct BlockValues { int64_t now = 0, open = 0, minuteAgo = 0, threeMinutesAgo = 0, fiveMinutesAgo = 0; };

// Adds what a member is worth now, at the opening and some minutes ago. `price` is its latest price, which may be older than today.
static void addValues (BlockValues& sum, const DayFacts& facts, const ShareSnapshot& member, int price)
{
    const bool areEarlierPricesKnown = member.opened && ! facts.isFromFile;      // a file doesn't tell when its prices were reached
    BlockValues prices { price, price, price, price, price };
    if (areEarlierPricesKnown)
        prices = { price, member.open, member.minuteAgo, member.threeMinutesAgo, member.fiveMinutesAgo };
    const auto weight = weightOf (facts);
    sum.now += weight * prices.now;
    sum.open += weight * prices.open;
    sum.minuteAgo += weight * prices.minuteAgo;
    sum.threeMinutesAgo += weight * prices.threeMinutesAgo;
    sum.fiveMinutesAgo += weight * prices.fiveMinutesAgo;
}

// Adds what is known of a member's company, and of the days before this one. It counts whether the share is traded today or not.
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

// Adds what has been traded of a member today, and whether its price has risen or fallen since the close of the day before.
static void addTrades (BlockSnapshot& sum, const ShareSnapshot& member, const DayBar& dayOfMember)
{
    const auto& scale = dayOfMember.scale;
    sum.opened = true;
    sum.volume += scale.shares (member.lots);
    sum.amount += scale.wholeYuan (member.amount);
    sum.lastVolume += scale.shares (member.lastLots);
    sum.bought += scale.shares (member.bought);
    sum.rising += member.last > dayOfMember.previousClose ? 1 : 0;
    sum.falling += member.last < dayOfMember.previousClose ? 1 : 0;
}

// Finds the highest, lowest and average points of the day so far. The average is weighted by what was traded in each minute.
static void findRange (BlockSnapshot& snapshot, const std::vector<BlockMinute>& minutes)
{
    snapshot.high = snapshot.low = snapshot.last;
    double volume = 0, pointsTimesVolume = 0;
    for (const auto& minute : minutes)
    {
        snapshot.high = std::max (snapshot.high, minute.high);
        snapshot.low = std::min (snapshot.low, minute.low);
        volume += static_cast<double> (minute.volume);
        pointsTimesVolume += static_cast<double> (minute.last) * static_cast<double> (minute.volume);
    }
    snapshot.average = volume > 0 ? std::clamp<double> (pointsTimesVolume / volume, snapshot.low, snapshot.high) : snapshot.last;
}

static int pointsOf (const DayBar& bar, int priceInSteps) { return inHundredths (bar.scale.price (priceInSteps)); }

// Takes the points of an index from the bar of a day that is over. A bar doesn't tell when they were reached, so the close counts for all earlier
// minutes, and the average is that of the four points.
static void takePointsFromBar (BlockSnapshot& snapshot, const DayBar& bar)
{
    snapshot.previousClose = pointsOf (bar, bar.previousClose);
    snapshot.open = pointsOf (bar, bar.open);
    snapshot.high = pointsOf (bar, bar.high);
    snapshot.low = pointsOf (bar, bar.low);
    snapshot.last = pointsOf (bar, bar.close);
    snapshot.minuteAgo = snapshot.threeMinutesAgo = snapshot.fiveMinutesAgo = snapshot.last;
    snapshot.average = (snapshot.open + snapshot.high + snapshot.low + snapshot.last) / 4.0;
}

// Takes volume and amount of an index from the bar of a day. What was bought and what was traded last are only known of the members of the index:
// these volumes stay, but can't be more than that of the whole day.
static void takeVolumesFromBar (BlockSnapshot& snapshot, const DayBar& bar)
{
    snapshot.volume = bar.scale.shares (bar.lots);
    snapshot.amount = bar.scale.wholeYuan (bar.amount);
    snapshot.bought = std::min (snapshot.bought, snapshot.volume);
    snapshot.lastVolume = std::min (snapshot.lastVolume, snapshot.volume);
}

// The points with which an index closed some days before the last one of `bars`; 0: that is longer ago than its first bar.
static int closeBefore (const std::vector<DayBar>& bars, size_t days)
{
    if (days >= bars.size())
        return 0;
    const auto& bar = bars[bars.size() - 1 - days];
    return pointsOf (bar, bar.close);
}

// How much is usually traded in a minute: the average of up to five days before the last one of `bars`.
static double usualVolumePerMinute (const std::vector<DayBar>& bars)
{
    const auto daysBefore = std::span (bars).first (bars.size() - 1);
    const auto averagedDays = daysBefore.last (std::min<size_t> (5, daysBefore.size()));
    if (averagedDays.empty())
        return 0;
    double volume = 0;
    for (const auto& bar : averagedDays)
        volume += static_cast<double> (bar.lots);
    return volume / static_cast<double> (averagedDays.size()) / minutesAfterAuction;
}

// Some indices have their days from a file. Such a day takes the place of what the members of the index add up to. What a file doesn't tell, such as
// money flows, stays.
static void takeDayFromFile (BlockSnapshot& snapshot, const std::vector<FixedBar>& file, int day)
{
    const auto bars = barsOfFile (file, limitPercentOfIndices, 0, day);
    if (bars.empty())
        return;
    const auto& lastBar = bars.back();
    snapshot.opened = snapshot.isFromFile = true;
    snapshot.lastTime = midnightOf (lastBar.day) + clock_times::close;
    takePointsFromBar (snapshot, lastBar);
    takeVolumesFromBar (snapshot, lastBar);
    snapshot.close3Days = closeBefore (bars, 3);
    snapshot.close5Days = closeBefore (bars, 5);
    snapshot.usualVolumePerMinute = usualVolumePerMinute (bars);
}

// Finds the member of an index or a sector whose price has risen most since the close of the day before.
struct LeaderSearch
{
    int leader = -1;                                     // number of the share; -1: no member has been traded yet
    double highestRatio = 0;                             // of its price to the close of the day before

    void compare (int number, int price, int previousClose)
    {
        const double ratio = static_cast<double> (price) / previousClose;
        if (ratio > highestRatio)
            leader = number;
        highestRatio = std::max (highestRatio, ratio);
    }
};

// Adds a listed member: its company, what it is worth and, if it has been traded today, its trade.
static void addListedMember (BlockSnapshot& sum, BlockValues& values, const DayFacts& facts, const ShareSnapshot& member)
{
    const int latestPrice = member.opened ? member.last : facts.bar.previousClose;
    addValues (values, facts, member, latestPrice);
    addCompany (sum, facts, latestPrice);
    if (member.opened)
        addTrades (sum, member, facts.bar);
}

// Adds up what all members of an index or a sector have done by one moment of a day. Returns what they are worth together: the points follow from it.
// `parts` are flags of ShareDays::Parts, for figures that are only found if they are wanted.
BlockValues BlockDays::addMembers (BlockSnapshot& sum, int block, int day, Progress progress, unsigned parts) const
{
    const bool areFlowsWanted = (parts & ShareDays::flows) != 0;
    BlockValues values;
    LeaderSearch search;
    DayFacts facts;                                      // of one member after the other
    for (const int number : directory.memberShares (block))
    {
        const auto& share = shareOf (number);
        const auto member = shareDays.snapshot (share, day, progress, parts, &facts); // finds `facts`, too
        if (facts.bar.previousClose == 0)                // the share isn't listed yet
            continue;
        addListedMember (sum, values, facts, member);
        if (member.opened)
            search.compare (number, member.last, facts.bar.previousClose);
        if (member.opened && areFlowsWanted && ! share.isBShare())               // B shares have no figures of money flows
            sum.flows += inWholeYuan (member.flows, facts.bar.scale, member.amount);
    }
    sum.leader = search.leader;
    sum.circulatingValue = static_cast<double> (values.now) / weightSteps;       // in yuan, while values count ten-thousandths of a yuan
    return values;
}

// Begins a day of an index or a sector. The first snapshot of a share on a day takes long, because the share keeps much of it for later ones.
// If there are many members, several threads take these first snapshots.
void BlockDays::prepareDay (int block, int day, Progress progress, unsigned parts) const
{
    auto& state = states[block];
    const auto& members = directory.memberShares (block);
    constexpr size_t manyMembers = 500;
    const int dayPreparedBefore = state.preparedDay.exchange (day);
    if (members.size() > manyMembers && dayPreparedBefore != day)
        parallelFor (members.size(), [&] (size_t i) { shareDays.snapshot (shareOf (members[i]), day, progress, parts); });
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
}

// The latest snapshot of an index or a sector, if it is of the same moment and has all that is wanted now; otherwise null.
std::shared_ptr<const BlockSnapshot> BlockDays::keptSnapshot (int block, int day, Progress progress, unsigned parts, bool withRange) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    const bool isOfSameMoment = isUpToDate (state, day) && state.latestAt == progress;
    const bool hasAllParts = (state.latestParts & parts) == parts;
    const bool hasRangeIfWanted = state.latestHasRange || ! withRange;
    return isOfSameMoment && hasAllParts && hasRangeIfWanted ? state.latest : nullptr;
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

// When the latest slot of three seconds ended that was over at some moment of a day.
static int64_t endOfLatestSlot (int day, Progress progress)
{
    const bool isMinuteRunning = progress.slots > 0;
    const auto latestSlot = isMinuteRunning ? progress : Progress { .minute = progress.minute - 1, .slots = slotsPerMinute };
    return slotTime (midnightOf (day), latestSlot.minute, latestSlot.slots);
}

// Keeps the latest snapshot of an index or a sector, with the moment it shows and the figures it has, for whoever asks for the same again.
void BlockDays::State::keepLatest (std::shared_ptr<const BlockSnapshot> snapshot, Progress progress, unsigned parts, bool hasRange)
{
    latest = std::move (snapshot);
    latestAt = progress;
    latestParts = parts;
    latestHasRange = hasRange;
}

// What an index or a sector does at one moment of a day: its points, its trade and its money flows, as its members add up to them.
// `parts` are flags of ShareDays::Parts, for figures that are only found if they are wanted; so are the day's highest and lowest points.
std::shared_ptr<const BlockSnapshot> BlockDays::snapshot (int block, int day, Progress progress, unsigned parts, bool withRange) const
{
    if (auto kept = keptSnapshot (block, day, progress, parts, withRange))
        return kept;

    prepareDay (block, day, progress, parts);
    auto snapshot = std::make_shared<BlockSnapshot>();
    const auto values = addMembers (*snapshot, block, day, progress, parts);
    const auto minutesForRange = withRange && snapshot->opened ? minutes (block, day, progress) : std::vector<BlockMinute>();

    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    setPoints (*snapshot, state, values);
    if (snapshot->opened)
        snapshot->lastTime = endOfLatestSlot (day, progress);
    if (! minutesForRange.empty())
        findRange (*snapshot, minutesForRange);
    if (const auto* file = fixedBarsOf (block))          // some indices have their points from a file: these replace what was added up
        takeDayFromFile (*snapshot, *file, day);

    state.keepLatest (snapshot, progress, parts, withRange);
    return snapshot;
}
} // namespace market
