#include "BlockState.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "Calendar.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
static int64_t valueOfPriceStep (const DayFacts& facts) { return valuePerPriceStep (facts.circulatingShares, facts.bar.scale); }

constexpr int minutesAfterAuction = tradingMinutesPerDay - 1;    // the opening auction counts as a minute, too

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
    return 100 * startingPoints (block) / usualValueOf (block) * dividendFactor (paid) / valueSteps;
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

// Yesterday's minutes of an index or a sector; null for any other day.
std::shared_ptr<const FullDay> BlockDays::fullDay (int block, int day, int presentDay) const
{
    if (day != presentDay - 1)
        return nullptr;
    const auto yesterday = formerDay (day);
    constexpr bool withRange = true;
    return std::make_shared<const FullDay> (FullDay { .total = yesterday->blocks.snapshot (block, day, wholeDay, ShareDays::flows, withRange),
                                                      .minutes = yesterday->blocks.minutes (block, day, wholeDay),
                                                      .flowsSoFar = yesterday->blocks.flowsByMinute (block, day, tradingMinutesPerDay) });
}

// Forgets what was computed of a day.
void BlockDays::State::forgetDay()
{
    members.clear();
    minutes.clear();
    flows.clear();
    simulatedMinute = -1;
    latest = {};
}

// Whether what is kept of an index or a sector is of this day. A user's own trade makes it outdated.
bool BlockDays::isUpToDate (const State& state, int day) const { return state.day == day && state.manualTrades == shareDays.manualTradeCount(); }

// What all members of an index or a sector were worth one, three and five days ago, and the average of the dividends that they have paid.
struct FormerValues
{
    double dividends = 0;                                // as a part of the price
    std::array<DayFacts::Past, 3> days;

    // Adds a member to the total values, and by its weight to the average dividends.
    void add (const DayFacts& member, double weight)
    {
        dividends += member.dividends * weight;
        for (size_t i = 0; i < days.size(); ++i)
        {
            days[i].value += member.past[i].value;
            days[i].dividends += member.past[i].dividends * weight;
        }
    }
};

static bool isListed (const DayFacts& share) { return share.bar.previousClose != 0; }
static bool hasFlows (const Share& share) { return ! share.isBShare(); }

// Finds the shares that belong to an index or a sector on a new day.
void BlockDays::findMembers (State& state, int block) const
{
    for (const int number : directory.memberShares (block))
    {
        const auto facts = shareDays.facts (shareOf (number), state.day);
        if (isListed (facts))
            state.members.push_back ({ .share = number, .traded = facts.bar.traded, .valueOfPriceStep = valueOfPriceStep (facts),
                                       .previousClose = facts.bar.previousClose, .scale = facts.bar.scale, .isFromFile = facts.isFromFile });
    }
}

// The points of an index or a sector on a former day. Dividends lower the prices of its members, but not its points.
static int pointsOn (const DayFacts::Past& day, double perYuan) { return inHundredths (day.value * (perYuan * dividendFactor (day.dividends))); }

// Adds up what the members of an index or a sector were worth on the days before.
FormerValues BlockDays::findFormerValues (int block, int day) const
{
    const double usualValueOfAll = usualValueOf (block);
    FormerValues sums;
    for (const int number : directory.memberShares (block))
        sums.add (shareDays.facts (shareOf (number), day), shareOf (number).usualValue() / usualValueOfAll);
    return sums;
}

// Finds the points of an index or a sector one, three and five days ago, and how many points the value of its members makes today.
void BlockDays::findPoints (State& state, int block) const
{
    const auto values = findFormerValues (block, state.day);
    const double pointsPerYuan = startingPoints (block) / usualValueOf (block);
    state.previousClose = std::max (1, pointsOn (values.days[0], pointsPerYuan));
    state.close3Days = pointsOn (values.days[1], pointsPerYuan);
    state.close5Days = pointsOn (values.days[2], pointsPerYuan);
    state.pointsPerValue = pointsPerValue (block, values.dividends);
}

// Prepares an index or a sector for a day, unless that has been done.
void BlockDays::beginDay (State& state, int block, int day) const
{
    if (isUpToDate (state, day))
        return;
    state.forgetDay();
    state.day = day;
    state.manualTrades = shareDays.manualTradeCount();
    findMembers (state, block);
    findPoints (state, block);
}

template <typename Value> static void operator+= (std::vector<Value>& sums, const std::vector<Value>& more) { addEach (sums, more); }

// Adds all members of an index or a sector to `sums`, which are zero at first, with add (sums, member). Several threads may share the work.
template <typename Sums> static void addAll (Sums& sums, const auto& members, const auto& add, bool isMuchWork = true)
{
    std::vector<Sums> sumsOfThreads (numParallelParts, sums);
    parallelForParts (members.size(), [&] (size_t thread, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            add (sumsOfThreads[thread], members[i]);
    }, isMuchWork);
    for (const auto& sumsOfThread : sumsOfThreads)
        sums += sumsOfThread;
}

// Some minutes of a share. They are valid until the same thread asks for others.
const PathView& BlockDays::minutesOf (const Share& share, int day, int first, int last) const
{
    thread_local ShareDays::CopiedMinutes minutes;
    shareDays.copyMinutes (share, day, first, last, minutes);
    return minutes.view;
}

// A price compared with the close of the day before.
static int64_t relativePrice (int price, const BlockMember& member) { return relativePriceSteps * price / member.previousClose; }

static void addToEach (auto& sums, const auto& number) { for (auto& sum : sums) sum += number; }

// Adds a member whose price is the same in all minutes.
static void addSteadyPrice (MinuteSums& sums, const BlockMember& member, int price)
{
    for (auto& valuesInMinute : sums.values)
        addToEach (valuesInMinute, member.valueOfPriceStep * price);
    addToEach (sums.relativePrices, relativePrice (price, member));
    addToEach (sums.relativePricesInMinute, relativePrice (price, member));
}

// Adds what was traded of a member on a whole day. As nobody knows in which minutes, all of it counts in the first one.
static void addTradeOfDay (MinuteSums& sums, const BlockMember& member, const PathView& day)
{
    int64_t amount = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        sums.volume[0] += member.scale.shares (day[m].lots);
        amount += day[m].amount;
    }
    sums.amount[0] += member.scale.wholeYuan (amount);
}

// Adds a member of which only the whole day is known: its closing price to all minutes, and its trade to minute 0.
static void addWholeDay (MinuteSums& sums, const BlockMember& member, const PathView& day)
{
    const int closingPrice = day[tradingMinutesPerDay - 1].last;
    addSteadyPrice (sums, member, closingPrice);
    if (sums.firstMinute == 0)
        addTradeOfDay (sums, member, day);
}

// The latest price of a share after each three seconds of a minute.
static SlotPrices pricesInMinute (const PathView& minutes, int minute, int latestPrice)
{
    SlotPrices prices;
    minutes.fillPrices (minute, prices);
    for (auto& price : prices)
    {
        if (price != 0)
            latestPrice = price;
        price = latestPrice;
    }
    return prices;
}

// Adds what all shares of a member are worth at each price of a minute.
static void addValues (std::array<int64_t, slotsPerMinute>& values, const BlockMember& member, const SlotPrices& prices)
{
    for (size_t i = 0; i < prices.size(); ++i)
        values[i] += member.valueOfPriceStep * prices[i];
}

// Adds the prices of a member in all minutes.
static void addPrices (MinuteSums& sums, const BlockMember& member, const PathView& minutes)
{
    int latestPrice = sums.firstMinute > 0 ? minutes[sums.firstMinute - 1].last : member.previousClose;
    for (size_t i = 0; i < sums.values.size(); ++i)
    {
        const auto prices = pricesInMinute (minutes, sums.firstMinute + static_cast<int> (i), latestPrice);
        latestPrice = prices.back();
        addValues (sums.values[i], member, prices);
        sums.relativePrices[i] += relativePrice (latestPrice, member);
        for (size_t slot = 0; slot < sums.relativePricesInMinute.size(); ++slot)
            sums.relativePricesInMinute[slot] += relativePrice (prices[slot], member);
    }
}

// The amount of one minute in whole yuan. What was rounded off before is added as soon as it makes a whole yuan.
static int64_t yuanOf (int64_t amount, int64_t before, const Scale& scale) { return scale.wholeYuan (before + amount) - scale.wholeYuan (before); }

// Adds what was traded of a member in each minute that is over: the number of shares, and the amount in yuan.
static void addVolumes (MinuteSums& sums, const BlockMember& member, const PathView& minutes)
{
    if (sums.isRunning())
        return;
    int64_t amountBefore = 0;
    for (int m = minutes.firstMinute; m < sums.firstMinute; ++m)
        amountBefore += minutes[m].amount;
    for (size_t i = 0; i < sums.volume.size(); ++i)
    {
        const auto& minute = minutes[sums.firstMinute + static_cast<int> (i)];
        sums.volume[i] += member.scale.shares (minute.lots);
        sums.amount[i] += yuanOf (minute.amount, amountBefore, member.scale);
        amountBefore += minute.amount;
    }
}

// Rounded amounts depend on all minutes before.
static int firstMinuteNeeded (const MinuteSums& sums, const BlockMember& member) { return member.isAmountRounded() ? 0 : sums.firstMinute; }

// Adds the prices and the trade of one member to those of its index or sector.
void BlockDays::addMember (MinuteSums& sums, const BlockMember& member, int day) const
{
    const auto& share = shareOf (member.share);
    if (! member.traded)
        return addSteadyPrice (sums, member, member.previousClose);
    if (member.isFromFile)
        return addWholeDay (sums, member, minutesOf (share, day, 0, tradingMinutesPerDay - 1));

    const int lastMinute = sums.firstMinute + static_cast<int> (sums.values.size()) - 1;
    const auto& minutes = minutesOf (share, day, firstMinuteNeeded (sums, member), lastMinute);
    addPrices (sums, member, minutes);
    addVolumes (sums, member, minutes);
}

// Adds up the prices and the trade of all members of an index or a sector in the minutes of `sums`, which are zero at first.
MinuteSums BlockDays::sumUpMinutes (const State& state, int day, MinuteSums sums) const
{
    constexpr size_t worthSeveralThreads = 20000;
    const bool isMuchWork = state.members.size() * sums.values.size() > worthSeveralThreads;
    addAll (sums, state.members, [&] (auto& sumsOfThread, const BlockMember& member) { addMember (sumsOfThread, member, day); }, isMuchWork);
    return sums;
}

static bool isMinuteRunning (Progress now) { return now.slots > 0; }
static size_t countMinutes (Progress now) { return static_cast<size_t> (isMinuteRunning (now) ? now.minute + 1 : now.minute); }

// How much of a share has been traded in the minute that still runs.
static int64_t amountOfRunningMinute (const DayPath& path, Progress now)
{
    SlotTrades trades;
    path.fillTrades (now.minute, trades);
    int64_t amount = 0;
    for (size_t i = 0; i < static_cast<size_t> (now.slots); ++i)
        amount += trades[i].amount();
    return amount;
}

// Adds what was traded of a share in each minute, in yuan. The last minute may still run.
static void addAmountsByMinute (std::vector<int64_t>& minutes, const DayPath& path, const Scale& scale, Progress now)
{
    int64_t amountBefore = 0;
    for (int m = 0; m < std::ssize (minutes); ++m)
    {
        const auto amount = m == now.minute ? amountOfRunningMinute (path, now) : path[m].amount;
        minutes[static_cast<size_t> (m)] += yuanOf (amount, amountBefore, scale);
        amountBefore += amount;
    }
}

// Adds what was traded of one share on a day to the minutes of its index or sector, in yuan.
void BlockDays::addAmounts (std::vector<int64_t>& minutes, const Share& share, int day, Progress now) const
{
    const auto bars = model.days (share, day, day);
    if (bars.empty() || ! bars[0].traded)
        return;
    const auto& bar = bars[0];
    if (model.isFromFile (share))                        // a file has no minutes: the whole day counts in the first one
        minutes[0] += bar.scale.wholeYuan (bar.amount);
    else
        addAmountsByMinute (minutes, *shareDays.path (share, bar), bar.scale, now);
}

// What was traded of all members of an index or a sector in each minute of a day, in yuan. The last minute may still run.
std::vector<int64_t> BlockDays::amounts (int block, int day, Progress now) const
{
    if (now.minute == 0)
        return {};
    std::vector<int64_t> amounts (countMinutes (now));
    addAll (amounts, directory.memberShares (block), [&] (auto& sums, int number) { addAmounts (sums, shareOf (number), day, now); });
    return amounts;
}

// Finds the money flows up to the end of each minute, as far as they aren't known yet.
void BlockDays::findFlows (State& state, int day, int minuteCount) const
{
    const auto known = static_cast<int> (state.flows.size());
    if (known >= minuteCount)
        return;
    std::vector<Flows> newFlows (static_cast<size_t> (minuteCount - known));
    addAll (newFlows, state.members, [&] (auto& sums, const BlockMember& member) { addFlows (sums, member, day, known); });
    std::ranges::copy (newFlows, std::back_inserter (state.flows));
}

// The money that has flowed into and out of an index or a sector by the end of each minute.
std::vector<Flows> BlockDays::flowsByMinute (int block, int day, int count) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
    findFlows (state, day, count);
    return { state.flows.begin(), state.flows.begin() + count };
}

static Flows flowsInYuan (const Flows& flows, const Scale& scale)
{
    const auto amount = std::accumulate (flows.begin(), flows.end(), int64_t { 0 });
    return inWholeYuan (flows, scale, amount);
}

// Adds the money that has flowed into and out of a member by the end of each minute. A file only has that of the whole day.
void BlockDays::addFlows (std::vector<Flows>& sums, const BlockMember& member, int day, int firstMinute) const
{
    const auto& share = shareOf (member.share);
    if (! member.traded || ! hasFlows (share))
        return;
    const bool areAllTheSame = sums.size() == 1 || member.isFromFile;
    if (! areAllTheSame)
        return addFlowsByMinute (sums, member, day, firstMinute);

    const Progress end { .minute = firstMinute + static_cast<int> (sums.size()) };
    const auto today = shareDays.snapshot (share, day, end, ShareDays::flows);
    addToEach (sums, flowsInYuan (today.flows, member.scale));
}

// Simulates how money flows into and out of a member from the opening on, and adds what has flowed by the end of each minute.
void BlockDays::addFlowsByMinute (std::vector<Flows>& sums, const BlockMember& member, int day, int firstMinute) const
{
    const auto& share = shareOf (member.share);
    const int end = firstMinute + static_cast<int> (sums.size());
    const auto& minutes = minutesOf (share, day, 0, end - 1);
    auto flowsSinceOpening = shareDays.flowsAtOpening (share, shareDays.facts (share, day).bar);
    for (int m = 0; m < end; ++m)
    {
        flowsSinceOpening.addMinute (minutes[m], minutes.firstPriceOf (m), shareDays.randomBitsOfFlows (share, day, m));
        if (m >= firstMinute)
            sums[static_cast<size_t> (m - firstMinute)] += flowsInYuan (flowsSinceOpening.soFar(), member.scale);
    }
}

// The points of an index or a sector if all its members counted the same. Relative prices are those compared with the close of the day before.
int BlockDays::State::equalWeightPoints (int64_t sumOfRelativePrices) const
{
    const double sum = static_cast<double> (sumOfRelativePrices) / relativePriceSteps;
    const double averageRelativePrice = sum / static_cast<double> (std::max<size_t> (1, members.size()));
    return static_cast<int> (previousClose * averageRelativePrice + 0.5);
}

// The highest, lowest and last points of a minute, from what all members were worth in the course of it.
BlockMinute BlockDays::State::pointsInMinute (std::span<const int64_t> values) const
{
    return { .last = pointsOf (values.back()), .high = pointsOf (std::ranges::max (values)), .low = pointsOf (std::ranges::min (values)) };
}

// What all members were worth in the course of a minute. The opening auction has a single price.
static std::span<const int64_t> valuesInMinute (const MinuteSums& sums, size_t i)
{
    const bool isOpeningAuction = sums.firstMinute == 0 && i == 0;
    return std::span (sums.values[i]).last (isOpeningAuction ? 1 : slotsPerMinute);
}

// The points of an index or a sector in one minute, and what was traded, from the sums of its members.
BlockMinute BlockDays::State::finishedMinute (const MinuteSums& sums, size_t i) const
{
    auto minute = pointsInMinute (valuesInMinute (sums, i));
    minute.equalWeightLast = equalWeightPoints (sums.relativePrices[i]);
    minute.volume = sums.volume[i];
    minute.amount = sums.amount[i];
    return minute;
}

// The first minutes of a day, all of which are over. Those that are known from an earlier call aren't computed again.
std::vector<BlockMinute> BlockDays::finishedMinutes (State& state, int day, int count) const
{
    const int known = static_cast<int> (state.minutes.size());
    if (known < count)
    {
        const auto newMinutes = sumUpMinutes (state, day, MinuteSums (known, static_cast<size_t> (count - known)));
        for (size_t i = 0; i < newMinutes.values.size(); ++i)
            state.minutes.push_back (state.finishedMinute (newMinutes, i));
    }
    return { state.minutes.begin(), state.minutes.begin() + count };
}

// The points of an index or a sector in the minute that still runs, up to now. The minute is simulated only once, up to its end.
BlockMinute BlockDays::runningMinute (State& state, int day, Progress now) const
{
    if (state.simulatedMinute != now.minute)
        state.simulatedSums = sumUpMinutes (state, day, MinuteSums::ofRunningMinute (now.minute));
    state.simulatedMinute = now.minute;
    const auto count = static_cast<size_t> (now.slots);
    const auto valuesSoFar = std::span (state.simulatedSums.values[0]).first (count);
    const auto relativePricesSoFar = std::span (state.simulatedSums.relativePricesInMinute).first (count);
    auto minute = state.pointsInMinute (valuesSoFar);
    minute.equalWeightLast = state.equalWeightPoints (relativePricesSoFar.back());
    return minute;
}

// The minutes of an index or a sector on the present day, up to now.
std::vector<BlockMinute> BlockDays::minutes (int block, int day, Progress now) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
    auto minutes = finishedMinutes (state, day, now.minute);
    if (isMinuteRunning (now))
        minutes.push_back (runningMinute (state, day, now));
    return minutes;
}

// Fills in a single price if a share hasn't been traded today, or if only the close of the day is known.
static void completePrices (ShareSnapshot& today, const DayFacts& facts)
{
    if (! today.opened)
        today.last = facts.bar.previousClose;
    if (! today.opened || facts.isFromFile)
        today.open = today.minuteAgo = today.threeMinutesAgo = today.fiveMinutesAgo = today.last;
}

static double usualVolumePerMinute (const DayFacts& facts) { return facts.lots5Days * facts.bar.scale.sharesPerLot / 5 / minutesAfterAuction; }

// Adds what is known of a company, and what was traded of its shares on the days before.
static void addBackground (BlockSnapshot& sum, const DayFacts& facts, int price)
{
    sum.circulatingShares += facts.circulatingShares;
    sum.totalShares += facts.totalShares;
    sum.totalValue += facts.totalShares * facts.bar.scale.price (price);
    sum.profit += facts.profit;
    sum.equity += facts.equity;
    sum.usualVolumePerMinute += usualVolumePerMinute (facts);
    sum.net2Days += facts.net2Days;
    sum.net4Days += facts.net4Days;
    sum.net9Days += facts.net9Days;
}

// Finds the highest, lowest and average points of the day so far. The average is weighted by what was traded in each minute.
static void findRange (BlockSnapshot& snapshot, const std::vector<BlockMinute>& minutes)
{
    if (minutes.empty())
        return;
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

// Takes the points of an index, and what was traded of it, from the bar of a day that is over.
static void takeDay (BlockSnapshot& snapshot, const DayBar& bar)
{
    snapshot.previousClose = pointsOf (bar, bar.previousClose);
    snapshot.open = pointsOf (bar, bar.open);
    snapshot.high = pointsOf (bar, bar.high);
    snapshot.low = pointsOf (bar, bar.low);
    snapshot.last = pointsOf (bar, bar.close);
    snapshot.minuteAgo = snapshot.threeMinutesAgo = snapshot.fiveMinutesAgo = snapshot.last;
    snapshot.average = (snapshot.open + snapshot.high + snapshot.low + snapshot.last) / 4.0;
    snapshot.volume = bar.scale.shares (bar.lots);
    snapshot.amount = bar.scale.wholeYuan (bar.amount);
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

// Takes the latest day of an index from its bars in a file. What its members have traded can't be more than the volume of that day.
static void takeLatestDay (BlockSnapshot& snapshot, const std::vector<DayBar>& bars)
{
    if (bars.empty())
        return;
    snapshot.opened = snapshot.isFromFile = true;
    snapshot.lastTime = midnightOf (bars.back().day) + clock_times::close;
    takeDay (snapshot, bars.back());
    snapshot.bought = std::min (snapshot.bought, snapshot.volume);
    snapshot.lastVolume = std::min (snapshot.lastVolume, snapshot.volume);
    snapshot.close3Days = closeBefore (bars, 3);
    snapshot.close5Days = closeBefore (bars, 5);
    snapshot.usualVolumePerMinute = usualVolumePerMinute (bars);
}

// What all members of an index or a sector add up to. The snapshot has no points yet: they follow from the values.
struct MemberSums
{
    BlockSnapshot snapshot;
    int64_t valueNow = 0, valueAtOpening = 0, valueMinuteAgo = 0, valueThreeMinutesAgo = 0, valueFiveMinutesAgo = 0;
    double highestRatio = 0;                             // of a price to the close of the day before
};

// Adds what all shares of a company are worth now, and were worth at the opening and some minutes ago.
static void addValues (MemberSums& sums, const DayFacts& facts, const ShareSnapshot& today)
{
    const auto valuePerStep = valueOfPriceStep (facts);
    sums.valueNow += valuePerStep * today.last;
    sums.valueAtOpening += valuePerStep * today.open;
    sums.valueMinuteAgo += valuePerStep * today.minuteAgo;
    sums.valueThreeMinutesAgo += valuePerStep * today.threeMinutesAgo;
    sums.valueFiveMinutesAgo += valuePerStep * today.fiveMinutesAgo;
}

// Counts a member as rising or falling, and finds the one that has risen most.
static void addChange (MemberSums& sums, int number, int price, int previousClose)
{
    sums.snapshot.rising += price > previousClose ? 1 : 0;
    sums.snapshot.falling += price < previousClose ? 1 : 0;
    const double ratio = static_cast<double> (price) / previousClose;
    if (ratio > sums.highestRatio)
    {
        sums.highestRatio = ratio;
        sums.snapshot.leader = number;
    }
}

// Adds what has been traded of a share today: numbers of shares, and amounts in yuan.
static void addTrades (MemberSums& sums, const Share& share, const DayFacts& facts, const ShareSnapshot& today)
{
    const auto& scale = facts.bar.scale;
    auto& sum = sums.snapshot;
    sum.opened = true;
    sum.volume += scale.shares (today.lots);
    sum.amount += scale.wholeYuan (today.amount);
    sum.lastVolume += scale.shares (today.lastLots);
    sum.bought += scale.shares (today.bought);
    if (hasFlows (share))
        sum.flows += inWholeYuan (today.flows, scale, today.amount);
    addChange (sums, share.number, today.last, facts.bar.previousClose);
}

// When the latest three seconds of trade ended.
static int64_t endOfLatestSlot (int day, Progress now)
{
    const auto midnight = midnightOf (day);
    return isMinuteRunning (now) ? slotTime (midnight, now.minute, now.slots) : slotTime (midnight, now.minute - 1, slotsPerMinute);
}

// Adds up what all members of an index or a sector have done by one moment of a day, and finds its points.
BlockSnapshot BlockDays::sumUpMembers (int block, int day, Progress now, unsigned figures) const
{
    MemberSums sums;
    for (const int number : directory.memberShares (block))
        addShare (sums, shareOf (number), day, now, figures);
    if (sums.snapshot.opened)
        sums.snapshot.lastTime = endOfLatestSlot (day, now);
    sums.snapshot.circulatingValue = static_cast<double> (sums.valueNow) / valueSteps;
    setPoints (sums, block);
    return sums.snapshot;
}

// Adds what a share has done by one moment of a day, if it was in the stock market by then.
void BlockDays::addShare (MemberSums& sums, const Share& share, int day, Progress now, unsigned figures) const
{
    DayFacts facts;
    auto today = shareDays.snapshot (share, day, now, figures, &facts);
    if (! isListed (facts))
        return;
    completePrices (today, facts);
    addValues (sums, facts, today);
    addBackground (sums.snapshot, facts, today.last);
    if (today.opened)
        addTrades (sums, share, facts, today);
}

// Prepares an index or a sector for a day. If it has many members, several threads simulate their trade in advance.
void BlockDays::prepareDay (int block, int day, Progress now, unsigned figures) const
{
    auto& state = states[block];
    const auto& members = directory.memberShares (block);
    constexpr size_t worthSeveralThreads = 500;
    const int latestPreparedDay = state.preparedDay.exchange (day);
    if (day != latestPreparedDay && members.size() > worthSeveralThreads)
        parallelFor (members.size(), [&] (size_t i) { shareDays.snapshot (shareOf (members[i]), day, now, figures); });
    std::lock_guard lock (state.mutex);
    beginDay (state, block, day);
}

static bool includes (unsigned figures, unsigned wanted) { return (figures & wanted) == wanted; }

// The latest snapshot of an index or a sector, if it shows all that is asked for; otherwise null.
std::shared_ptr<const BlockSnapshot> BlockDays::keptSnapshot (int block, int day, Progress now, unsigned figures, bool withRange) const
{
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    const auto& latest = state.latest;
    if (! isUpToDate (state, day) || latest.time != now)
        return nullptr;
    if (withRange && ! latest.hasRange)
        return nullptr;
    return includes (latest.figures, figures) ? latest.snapshot : nullptr;
}

// Sets the points of an index or a sector, which follow from what its members are worth together.
void BlockDays::setPoints (MemberSums& members, int block) const
{
    auto& snapshot = members.snapshot;
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    snapshot.previousClose = state.previousClose;
    snapshot.close3Days = state.close3Days;
    snapshot.close5Days = state.close5Days;
    if (! snapshot.opened)
        return;
    snapshot.last = state.pointsOf (members.valueNow);
    snapshot.open = state.pointsOf (members.valueAtOpening);
    snapshot.minuteAgo = state.pointsOf (members.valueMinuteAgo);
    snapshot.threeMinutesAgo = state.pointsOf (members.valueThreeMinutesAgo);
    snapshot.fiveMinutesAgo = state.pointsOf (members.valueFiveMinutesAgo);
}

// Finds what an index or a sector does at one moment of a day. Bars from a file take the place of points that follow from its members.
BlockSnapshot BlockDays::makeSnapshot (int block, int day, Progress now, unsigned figures, bool withRange) const
{
    prepareDay (block, day, now, figures);
    auto snapshot = sumUpMembers (block, day, now, figures);
    if (withRange && snapshot.opened)
        findRange (snapshot, minutes (block, day, now));
    if (const auto* barsInFile = fixedBarsOf (block))
        takeLatestDay (snapshot, barsOfFile (*barsInFile, limitPercentOfIndices, 0, day));
    return snapshot;
}

// What an index or a sector does at one moment of a day. The latest answer is kept for others who ask.
std::shared_ptr<const BlockSnapshot> BlockDays::snapshot (int block, int day, Progress now, unsigned figures, bool withRange) const
{
    if (auto kept = keptSnapshot (block, day, now, figures, withRange))
        return kept;
    const auto snapshot = std::make_shared<const BlockSnapshot> (makeSnapshot (block, day, now, figures, withRange));
    auto& state = states[block];
    std::lock_guard lock (state.mutex);
    state.latest = { .snapshot = snapshot, .time = now, .figures = figures, .hasRange = withRange };
    return snapshot;
}
} // namespace market
