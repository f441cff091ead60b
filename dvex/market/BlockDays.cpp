#include "BlockState.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "Calendar.h"
#include "Random.h"

namespace market
{
static double inYuan (int64_t value) { return static_cast<double> (value) / valueSteps; }
static int64_t findValueOfPriceStep (const DayFacts& facts) { return valuePerPriceStep (facts.circulatingShares, facts.bar.units); }

constexpr int minutesAfterAuction = tradingMinutesPerDay - 1;    // the opening auction counts as a minute, too

BlockDays::BlockDays (const Directory& d, const DailyModel& m, const ShareDays& s)
    : directory (d), model (m), shareDays (s), states (static_cast<size_t> (d.blockCount())) {}

BlockDays::~BlockDays() = default;

// What the shares of an index or a sector are usually worth together, in yuan. Never 0, because others divide by it.
double BlockDays::usualValueOf (int indexOrSector) const
{
    double value = 0;
    for (const int number : directory.memberShares (indexOrSector))
        value += shareOf (number).usualValue();
    return std::max (1.0, value);
}

// Turns what the members of an index or a sector are worth into its points. Prices fall when a dividend is `paid`: the factor makes up for that.
double BlockDays::findPointsFactor (int indexOrSector, double paid) const
{
    return 100 * startingPoints (indexOrSector) / usualValueOf (indexOrSector) * dividendFactor (paid) / valueSteps;
}

// Makes a day for the chart of an index or a sector: its first, highest, lowest and last points, how many shares were
// traded, and for how much money. Until the day is over, the latest points count as its close.
BlockDay dayOf (const BlockSnapshot& snapshot, int day)
{
    const bool hasTrade = snapshot.opened;
    const DayBar bar { .day = day, .traded = hasTrade, .previousClose = snapshot.previousClose, .open = snapshot.open, .high = snapshot.high,
                       .low = snapshot.low, .close = snapshot.last, .lots = snapshot.volume / sharesPerLot, .amount = snapshot.amount };

    // `flows` tell how much money large and small investors have spent and received.
    return { .bar = bar, .flows = snapshot.flows, .hasFlows = true };
}

// A second set of shares, indices and sectors, for a day that is over: the first set keeps what it has computed of the present day.
struct BlockDays::FinishedDay
{
    FinishedDay (const BlockDays& other, int itsDay) : day (itsDay), shares (other.shareDays), blocks (other.directory, other.model, shares) {}
    const int day;
    const ShareDays shares;
    const BlockDays blocks;
};

// The shares, indices and sectors of a day that is over. They are kept until another day is asked for.
std::shared_ptr<const BlockDays::FinishedDay> BlockDays::finishedDay (int day) const
{
    std::lock_guard lock (finishedDayMutex);
    if (latestFinishedDay == nullptr || latestFinishedDay->day != day)
        latestFinishedDay = std::make_shared<const FinishedDay> (*this, day);
    return latestFinishedDay;
}

// The points of an index or a sector, and the trade in its shares, in each minute of yesterday, the last trading day
// before `presentDay`. If `day` is any other day, the result is null.
std::shared_ptr<const DayByMinute> BlockDays::yesterdayByMinute (int indexOrSector, int day, int presentDay) const
{
    if (day != presentDay - 1)
        return nullptr;

    // Yesterday has a second set of indices and sectors (`blocks`), as the first set would have to forget what it has
    // computed of today.
    const auto yesterday = finishedDay (day);
    constexpr bool withHighAndLow = true;

    // `wholeDay` is the moment when the day is over.
    return std::make_shared<const DayByMinute> (DayByMinute {
        .total = yesterday->blocks.snapshot (indexOrSector, day, wholeDay, ShareDays::withFlows, withHighAndLow),
        .minutes = yesterday->blocks.minutes (indexOrSector, day, wholeDay),
        .flowsSoFar = yesterday->blocks.flowsByMinute (indexOrSector, day, tradingMinutesPerDay) });
}

// Forgets all results. The next ones belong to this day, and to the number of trades that users have entered by hand.
void BlockDays::State::startAgain (int newDay, unsigned newManualTradeCount)
{
    day = newDay;
    manualTradeCount = newManualTradeCount;
    members.clear();
    minutes.clear();
    flows.clear();
    simulatedMinute = -1;
    latest = {};
}

// Whether what is kept of an index or a sector is of this day. A user's own trade makes it outdated.
bool BlockDays::isUpToDate (const State& state, int day) const { return state.day == day && state.manualTradeCount == shareDays.manualTradeCount(); }

// Adds what a company was worth on a day, and by its weight what it had paid in dividends.
static void addValueAndDividends (DayFacts::Past& sum, auto day, double weight) { sum.value += day.value; sum.dividends += day.dividends * weight; }

// What all companies of an index or a sector were worth on some days before, and the average of the dividends that they have paid up to today.
struct FormerValues
{
    double dividendsUpToToday = 0;
    DayFacts::Past yesterday, threeDaysAgo, fiveDaysAgo;

    // Adds a company. In the average of the dividends, it counts by its `weight`: 0.1 is a tenth.
    void add (const DayFacts& company, double weight)
    {
        dividendsUpToToday += company.dividends * weight;
        addValueAndDividends (yesterday, company.past[0], weight);
        addValueAndDividends (threeDaysAgo, company.past[1], weight);
        addValueAndDividends (fiveDaysAgo, company.past[2], weight);
    }
};

static bool isListed (const DayFacts& share) { return share.bar.previousClose != 0; }

// Notes what stays the same about a share all day, for the index or the sector that it belongs to.
static BlockMember makeMember (int shareNumber, const DayFacts& share)
{
    const auto& today = share.bar;
    return { .share = shareNumber, .traded = today.traded, .valueOfPriceStep = findValueOfPriceStep (share),
             .previousClose = today.previousClose, .units = today.units, .isFromFile = share.isFromFile };
}

// Lists the shares that count in an index or a sector on a new day: those that can be traded by then.
void BlockDays::findMembers (State& state, int indexOrSector) const
{
    for (const int number : directory.memberShares (indexOrSector))
    {
        const auto share = shareDays.facts (shareOf (number), state.day);
        if (isListed (share))
            state.members.push_back (makeMember (number, share));
    }
}

// The points of an index or a sector on a former day. Dividends lower the prices of its members, but not its points.
static int pointsOn (const DayFacts::Past& day, double perYuan) { return inHundredths (day.value * (perYuan * dividendFactor (day.dividends))); }

// Adds up what the companies of an index or a sector were worth one, three and five trading days before `day`. Also
// finds their average dividend, in which large companies count more than small ones.
FormerValues BlockDays::findFormerValues (int indexOrSector, int day) const
{
    const double valueOfAllCompanies = usualValueOf (indexOrSector);
    FormerValues sums;
    for (const int number : directory.memberShares (indexOrSector))
    {
        const auto& share = shareOf (number);

        // A company with a tenth of the value of all companies counts a tenth in the average dividend.
        const double dividendWeight = share.usualValue() / valueOfAllCompanies;
        sums.add (shareDays.facts (share, day), dividendWeight);
    }
    return sums;
}

// How many points an index or a sector had at the beginning of 2024 for each yuan that its companies were worth.
double BlockDays::startingPointsPerYuan (int indexOrSector) const { return startingPoints (indexOrSector) / usualValueOf (indexOrSector); }

// Prepares the points of an index or a sector for a new day. Points are what all its companies are worth, times a
// factor. The factor grows with each dividend: otherwise, the points would fall, as a share's price falls when a
// dividend is paid.
void BlockDays::preparePoints (State& state, int indexOrSector, int day) const
{
    const auto values = findFormerValues (indexOrSector, day);

    // Finds the points of former days, to compare today's points with them. `startingFactor` is the factor at the
    // beginning of 2024, and pointsOn() raises it for the dividends since then.
    const double startingFactor = startingPointsPerYuan (indexOrSector);
    state.close3Days = pointsOn (values.threeDaysAgo, startingFactor);
    state.close5Days = pointsOn (values.fiveDaysAgo, startingFactor);

    // Changes are computed in percent of yesterday's points, which therefore must not be 0.
    state.previousClose = std::max (1, pointsOn (values.yesterday, startingFactor));

    // The factor for today is kept apart: it already contains the dividends, and is for values in ten-thousandths of a
    // yuan.
    state.todaysFactor = findPointsFactor (indexOrSector, values.dividendsUpToToday);
}

// Prepares an index or a sector for a day, unless that has been done. After each trade that a user enters by hand, it is done again.
void BlockDays::beginDay (State& state, int indexOrSector, int day) const
{
    if (isUpToDate (state, day))
        return;
    state.startAgain (day, shareDays.manualTradeCount());
    findMembers (state, indexOrSector);
    preparePoints (state, indexOrSector, day);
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

static double asFraction (int64_t relativePrice) { return static_cast<double> (relativePrice) / relativePriceSteps; }
static bool includesOpening (const MinuteSums& sums) { return sums.firstMinute == 0; }
static void addToEach (auto& sums, const auto& number) { for (auto& sum : sums) sum += number; }

// Adds what a company is worth to the sums of its index or sector, at every moment.
static void addSteadyValue (MinuteSums& sums, int64_t value)
{
    for (auto& valuesInMinute : sums.values)
        addToEach (valuesInMinute, value);
}

// Adds a price, compared with the close of the day before, to the sums of an index or a sector, at every moment.
static void addSteadyRelativePrice (MinuteSums& sums, int64_t price)
{
    addToEach (sums.relativePricesEveryMinute, price);
    addToEach (sums.relativePricesEveryThreeSeconds, price);
}

// Adds a company whose price stays the same to the sums of its index or sector.
static void addSteadyPrice (MinuteSums& sums, const BlockMember& company, int price)
{
    addSteadyValue (sums, company.valueOfPriceStep * price);
    addSteadyRelativePrice (sums, relativePrice (price, company));
}

// How much of a share was traded before a minute.
static int64_t amountBefore (int endMinute, const PathView& minutes)
{
    int64_t amount = 0;
    for (int minute = minutes.firstMinute; minute < endMinute; ++minute)
        amount += minutes[minute].amount;
    return amount;
}

// Adds what was traded of a company on a whole day to the first minute of its index or sector. This is for companies
// whose trade comes from a file, which tells only the total of each day, and nothing about single minutes.
static void addTradeOfDayToOpening (MinuteSums& sums, const BlockMember& company, const PathView& madeUpMinutes)
{
    // The simulation has spread the total over invented minutes. Added up, they give the total again.
    int64_t lots = 0, amount = 0;
    for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
    {
        lots += madeUpMinutes[minute].lots;
        amount += madeUpMinutes[minute].amount;
    }

    // The sums count single shares and whole yuan.
    sums.volume[0] += company.units.lotsToShares (lots);
    sums.amount[0] += company.units.amountToWholeYuan (amount);
}

// Adds a company whose prices come from a file to the sums of its index or sector. The file tells the last price of a
// day (the close) and its total trade, but nothing about single minutes. So `madeUpMinutes` were invented: they end
// with the right close, and add up to the right trade.
static void addCompanyFromFile (MinuteSums& sums, const BlockMember& company, const PathView& madeUpMinutes)
{
    // The close counts as the price in every minute.
    const int close = madeUpMinutes[tradingMinutesPerDay - 1].last;
    addSteadyPrice (sums, company, close);

    // All trade of the day counts in its first minute, which `sums` may lack.
    if (includesOpening (sums))
        addTradeOfDayToOpening (sums, company, madeUpMinutes);
}

// Adds what all shares of a member are worth at each price of a minute.
static void addValues (std::array<int64_t, slotsPerMinute>& values, const BlockMember& member, const SlotPrices& prices)
{
    for (size_t i = 0; i < prices.size(); ++i)
        values[i] += member.valueOfPriceStep * prices[i];
}

// Adds a company's prices in one minute, the one at `place` in the sums of its index or sector.
static void addPricesOfMinute (MinuteSums& sums, size_t place, const BlockMember& company, const SlotPrices& prices)
{
    addValues (sums.values[place], company, prices);
    sums.relativePricesEveryMinute[place] += relativePrice (prices.back(), company);

    // A minute that still runs is shown up to now, so its prices are needed for every three seconds.
    if (sums.isMinuteStillRunning())
        for (size_t i = 0; i < prices.size(); ++i)
            sums.relativePricesEveryThreeSeconds[i] += relativePrice (prices[i], company);
}

// The last price of a company before a minute. Before the first minute of a day, it is the close of the day before.
static int priceBefore (int minute, const BlockMember& company, const PathView& minutes)
{
    return minute == 0 ? company.previousClose : minutes[minute - 1].last;
}

// Adds a company's prices in some minutes to the sums of its index or sector.
static void addPrices (MinuteSums& sums, const BlockMember& company, const PathView& minutes)
{
    int minute = sums.firstMinute;
    int latestPrice = priceBefore (minute, company, minutes);
    for (size_t place = 0; place < sums.values.size(); ++place, ++minute)
    {
        const auto prices = pricesEveryThreeSeconds (minutes, minute, latestPrice);
        addPricesOfMinute (sums, place, company, prices);
        latestPrice = prices.back();
    }
}

// Adds what was traded of a company in each minute to the sums of its index or sector, in yuan and in shares.
static void addVolumes (MinuteSums& sums, const BlockMember& company, const PathView& minutes)
{
    // `minute` counts from the opening, `i` within `sums`.
    int minute = sums.firstMinute;
    int64_t amountSoFar = amountBefore (minute, minutes);
    for (size_t i = 0; i < sums.volume.size(); ++i, ++minute)
    {
        // Round the total so far to whole yuan, not each minute: otherwise, the errors would add up.
        const auto yuanBefore = company.units.amountToWholeYuan (amountSoFar);
        amountSoFar += minutes[minute].amount;
        sums.amount[i] += company.units.amountToWholeYuan (amountSoFar) - yuanBefore;
        sums.volume[i] += company.units.lotsToShares (minutes[minute].lots);
    }
}

// Rounded amounts depend on all minutes before.
static int firstMinuteNeeded (const MinuteSums& sums, const BlockMember& company) { return company.isAmountRounded() ? 0 : sums.firstMinute; }
static int lastMinuteOf (const MinuteSums& sums) { return sums.firstMinute + static_cast<int> (sums.values.size()) - 1; }

// Adds a company's prices to the sums of its index or sector and, for minutes that are over, the trade in its shares.
static void addPricesAndVolumes (MinuteSums& sums, const BlockMember& company, const PathView& minutes)
{
    addPrices (sums, company, minutes);
    if (! sums.isMinuteStillRunning())
        addVolumes (sums, company, minutes);
}

// Adds one company to the sums of its index or sector: what it was worth in each minute in `sums`, and its trade.
void BlockDays::addMember (MinuteSums& sums, const BlockMember& company, int day) const
{
    const auto& share = shareOf (company.share);

    // Without trade, the price stays the same all day. A file only tells the total trade of a day, which the simulation
    // has spread over made-up minutes: so for a company from a file, all minutes are needed to find the total again.
    if (! company.traded)
        addSteadyPrice (sums, company, company.previousClose);
    else if (company.isFromFile)
        addCompanyFromFile (sums, company, minutesOf (share, day, 0, tradingMinutesPerDay - 1));
    else
        addPricesAndVolumes (sums, company, minutesOf (share, day, firstMinuteNeeded (sums, company), lastMinuteOf (sums)));
}

// Adds up what all companies of an index or a sector were worth in each of `wantedMinutes`, and the trade in their
// shares. All sums in `wantedMinutes` are 0: the result begins as a copy of it, to which each company is added.
MinuteSums BlockDays::sumUpMinutes (const State& state, int day, const MinuteSums& wantedMinutes) const
{
    constexpr size_t worthSeveralThreads = 20000;
    const size_t minuteCount = wantedMinutes.values.size();
    const bool isMuchWork = state.members.size() * minuteCount > worthSeveralThreads;
    const auto addCompany = [&] (MinuteSums& minutes, const BlockMember& company) { addMember (minutes, company, day); };
    return sumUp (state.members, wantedMinutes, addCompany, isMuchWork);
}

static size_t countMinutes (Progress now) { return static_cast<size_t> (now.isMinuteRunning() ? now.minute + 1 : now.minute); }

// How much money has been paid for a share in a minute that is over, or in the running one up to `now`.
// The result counts price steps (mostly 0.01 yuan) times lots (mostly 100 shares).
static int64_t amountInMinute (const DayPath& minutes, int minute, Progress now)
{
    const bool isOver = minute < now.minute;
    if (isOver)
        return minutes[minute].amount;

    // The simulation knows the running minute up to its end, in slots of three seconds. Only slots that are over count.
    SlotTrades trades;
    minutes.fillTrades (minute, trades);
    int64_t amount = 0;
    for (size_t slot = 0; slot < static_cast<size_t> (now.threeSecondSlots); ++slot)
        amount += trades[slot].amount();
    return amount;
}

// Adds what has been traded of a share in each minute up to now, in yuan. Only totals are rounded, so that errors don't add up.
static void addAmountsByMinute (std::vector<int64_t>& minutes, const DayPath& path, const Units& units, Progress now)
{
    int64_t amountSoFar = 0;
    for (size_t minute = 0; minute < minutes.size(); ++minute)
    {
        const auto yuanBefore = units.amountToWholeYuan (amountSoFar);
        amountSoFar += amountInMinute (path, static_cast<int> (minute), now);
        minutes[minute] += units.amountToWholeYuan (amountSoFar) - yuanBefore;
    }
}

// Adds one company to the `minutes` of its index or sector, which tell for how much money shares were traded in each
// minute of a day, in yuan.
void BlockDays::addAmounts (std::vector<int64_t>& minutes, const Share& share, int day, Progress now) const
{
    const auto tradeOfDay = findDay (model, share, day);
    if (! tradeOfDay.traded)
        return;

    // The trade of some companies comes from a file, which has only whole days: the first minute gets all the money.
    if (model.isFromFile (share))
        minutes[0] += tradeOfDay.units.amountToWholeYuan (tradeOfDay.amount);
    else
        addAmountsByMinute (minutes, *shareDays.minutesOfDay (share, tradeOfDay), tradeOfDay.units, now);
}

// What has been traded of all members of an index or a sector in each minute of a day up to now, in yuan.
std::vector<int64_t> BlockDays::amounts (int indexOrSector, int day, Progress now) const
{
    if (now.minute == 0)                                 // the opening auction isn't over
        return {};
    const std::vector<int64_t> emptyMinutes (countMinutes (now));
    const auto add = [&] (std::vector<int64_t>& minutes, int shareNumber) { addAmounts (minutes, shareOf (shareNumber), day, now); };
    return sumUp (directory.memberShares (indexOrSector), emptyMinutes, add);
}

// Adds up how much money has flowed into and out of all companies of an index or a sector since the opening.
// The result has a total for the end of each of `minuteCount` minutes, beginning with `firstMinute`.
std::vector<Flows> BlockDays::sumUpFlows (const State& state, int day, int firstMinute, int minuteCount) const
{
    const std::vector<Flows> zeroInEachMinute (static_cast<size_t> (minuteCount));
    const auto addCompany = [&] (std::vector<Flows>& totals, const BlockMember& company) { addFlows (totals, company, day, firstMinute); };
    return sumUp (state.members, zeroInEachMinute, addCompany);
}

// Makes sure that `state` has the money flows of an index or a sector in the first `minuteCount` minutes of a day.
void BlockDays::findFlows (State& state, int day, int minuteCount) const
{
    const auto knownCount = static_cast<int> (state.flows.size());
    if (knownCount >= minuteCount)
        return;
    const auto missingFlows = sumUpFlows (state, day, knownCount, minuteCount - knownCount);
    std::ranges::copy (missingFlows, std::back_inserter (state.flows));
}

// The money that has flowed into and out of an index or a sector by the end of each minute.
std::vector<Flows> BlockDays::flowsByMinute (int indexOrSector, int day, int count) const
{
    auto& state = states[indexOrSector];
    std::lock_guard lock (state.mutex);
    beginDay (state, indexOrSector, day);
    findFlows (state, day, count);
    return { state.flows.begin(), state.flows.begin() + count };
}

static Flows flowsInYuan (const Flows& flows, const Units& units) { return flowsInYuan (flows, units, std::reduce (flows.begin(), flows.end())); }

// How much money has flowed into and out of a company's shares from the opening until a minute begins, in yuan.
Flows BlockDays::flowsBefore (int minute, const BlockMember& company, int day) const
{
    const Progress beginOfMinute { .minute = minute };
    const auto snapshot = shareDays.snapshot (shareOf (company.share), day, beginOfMinute, ShareDays::withFlows);
    return flowsInYuan (snapshot.flows, company.units);
}

// Adds the money that investors have moved into and out of a company's shares, called flows, to the totals of its index
// or sector. `totals` has one total for each minute from `firstMinute` on: the flows from the opening to its end.
void BlockDays::addFlows (std::vector<Flows>& totals, const BlockMember& company, int day, int firstMinute) const
{
    if (! company.traded || ! shareOf (company.share).hasKnownInvestors())
        return;
    const int endMinute = firstMinute + static_cast<int> (totals.size());

    // If a company's trade comes from a file, only the flows of the whole day are known. They are added to each total.
    if (company.isFromFile)
        return addToEach (totals, flowsBefore (endMinute, company, day));
    if (totals.size() > 1)
        return addFlowsByMinute (totals, company, day, firstMinute);

    // A single total is found faster without counting minute by minute.
    totals.front() += flowsBefore (endMinute, company, day);
}

// Adds the money that investors have moved into and out of a company's shares, called flows, to the totals of its index
// or sector. `totals` has one total for each minute from `firstMinute` on: the flows from the opening to its end.
void BlockDays::addFlowsByMinute (std::vector<Flows>& totals, const BlockMember& company, int day, int firstMinute) const
{
    const auto& share = shareOf (company.share);
    const int endMinute = firstMinute + static_cast<int> (totals.size());

    // Every total begins at the opening, so the minutes before `firstMinute` are counted, too.
    const auto& minutes = minutesOf (share, day, 0, endMinute - 1);
    auto counter = shareDays.flowCounterAtOpening (share, shareDays.facts (share, day).bar);
    for (int minute = 0; minute < endMinute; ++minute)
    {
        counter.addMinute (minutes[minute], minutes.firstPriceOf (minute), shareDays.randomBitsOfFlows (share, day, minute));

        // The counter counts in the units of the share's prices and trade, but `totals` are in yuan.
        if (minute >= firstMinute)
            totals[static_cast<size_t> (minute - firstMinute)] += flowsInYuan (counter.soFar(), company.units);
    }
}

// The points of an index or a sector if the prices of all its members counted the same.
int BlockDays::State::equalWeightPoints (int64_t sumOfRelativePrices) const
{
    const auto memberCount = static_cast<double> (std::max<size_t> (1, members.size()));
    const double averageRelativePrice = asFraction (sumOfRelativePrices) / memberCount;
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
    const bool isOpeningAuction = includesOpening (sums) && i == 0;
    return std::span (sums.values[i]).last (isOpeningAuction ? 1 : slotsPerMinute);
}

// The points of an index or a sector in one minute, and what was traded, from the sums of its members.
BlockMinute BlockDays::State::makeMinute (const MinuteSums& sums, size_t i) const
{
    auto minute = pointsInMinute (valuesInMinute (sums, i));
    minute.equalWeightLast = equalWeightPoints (sums.relativePricesEveryMinute[i]);
    minute.volume = sums.volume[i];
    minute.amount = sums.amount[i];
    return minute;
}

// The points of an index or a sector, and the trade in its shares, in each of the first minutes of a day.
// `state` keeps the minutes that have been computed before, so only the missing ones are computed.
std::vector<BlockMinute> BlockDays::firstMinutes (State& state, int day, int count) const
{
    const int firstMissing = static_cast<int> (state.minutes.size());
    const int missingCount = count - firstMissing;
    if (missingCount > 0)
    {
        // Adds up what all companies were worth in the missing minutes, and turns these sums into points.
        const auto sums = sumUpMinutes (state, day, MinuteSums (firstMissing, static_cast<size_t> (missingCount)));
        for (size_t i = 0; i < sums.values.size(); ++i)
            state.minutes.push_back (state.makeMinute (sums, i));
    }
    return { state.minutes.begin(), state.minutes.begin() + count };
}

// Simulates the companies of an index or a sector up to the end of a minute, unless that has been done.
void BlockDays::simulateMinute (State& state, int day, int minute) const
{
    if (state.simulatedMinute == minute)
        return;
    state.simulatedSums = sumUpMinutes (state, day, MinuteSums::ofRunningMinute (minute));
    state.simulatedMinute = minute;
}

// The latest, highest and lowest points of an index or a sector in the minute that still runs.
BlockMinute BlockDays::runningMinute (State& state, int day, Progress now) const
{
    // Simulates the whole minute, up to its end: what all companies together are worth after each three seconds.
    simulateMinute (state, day, now.minute);

    // Only the values up to now count: after 15 seconds, the first five values.
    const auto countUntilNow = static_cast<size_t> (now.threeSecondSlots);

    // Only one minute was simulated, so `values` has a single list, with all values of this minute.
    const std::span valuesOfMinute = state.simulatedSums.values.front();
    auto points = state.pointsInMinute (valuesOfMinute.first (countUntilNow));

    // Charts also show what the latest points would be if all companies counted the same, whatever their size.
    points.equalWeightLast = state.equalWeightPoints (state.simulatedSums.relativePricesEveryThreeSeconds[countUntilNow - 1]);
    return points;
}

// The minutes of an index or a sector on the present day, up to now.
std::vector<BlockMinute> BlockDays::minutes (int indexOrSector, int day, Progress now) const
{
    auto& state = states[indexOrSector];
    std::lock_guard lock (state.mutex);
    beginDay (state, indexOrSector, day);
    auto minutes = firstMinutes (state, day, now.minute);
    if (now.isMinuteRunning())
        minutes.push_back (runningMinute (state, day, now));
    return minutes;
}

static void setAllPrices (ShareSnapshot& all, int price) { all.open = all.last = all.minuteAgo = all.threeMinutesAgo = all.fiveMinutesAgo = price; }

// Fills in yesterday's price if a share hasn't been traded today. A file only has the latest price of a day, which then stands for all.
static void fillMissingPrices (ShareSnapshot& today, const DayFacts& share)
{
    if (! today.opened)
        setAllPrices (today, share.bar.previousClose);
    else if (share.isFromFile)
        setAllPrices (today, today.last);
}

static double usualVolumePerMinute (const DayFacts& facts) { return facts.lots5Days * facts.bar.units.sharesPerLot / 5 / minutesAfterAuction; }

// Adds a company's size and profit, its usual trade, and by how much large investors bought more than they sold on the days before.
static void addSizeProfitAndUsualTrade (BlockSnapshot& sum, const DayFacts& facts, int price)
{
    sum.circulatingShares += facts.circulatingShares;
    sum.totalShares += facts.totalShares;
    sum.totalValue += facts.totalShares * facts.bar.units.priceToYuan (price);
    sum.profit += facts.profit;
    sum.equity += facts.equity;
    sum.usualVolumePerMinute += usualVolumePerMinute (facts);
    sum.netPurchase2Days += facts.netPurchase2Days;
    sum.netPurchase4Days += facts.netPurchase4Days;
    sum.netPurchase9Days += facts.netPurchase9Days;
}

// Finds the highest, lowest and average points of the day so far. The average is weighted by what was traded in each minute.
static void findHighAndLow (BlockSnapshot& snapshot, const std::vector<BlockMinute>& minutes)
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

static int pointsOf (const DayBar& bar, int priceInSteps) { return inHundredths (bar.units.priceToYuan (priceInSteps)); }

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
    snapshot.volume = bar.units.lotsToShares (bar.lots);
    snapshot.amount = bar.units.amountToWholeYuan (bar.amount);
}

// Finds the points that an index or a sector had at the end of an earlier day. `bars` has an entry for each day, and
// `daysBefore` counts back from the last one. If `bars` doesn't go back so far, the result is 0.
static int closeBefore (const std::vector<DayBar>& bars, size_t daysBefore)
{
    if (daysBefore >= bars.size())
        return 0;
    const size_t lastDay = bars.size() - 1;
    const auto& bar = bars[lastDay - daysBefore];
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

// An index or a sector has points, as a share has a price. This replaces its simulated points and trade by those of the
// latest day in a file. `bars` has an entry for each day of the file.
static void replaceByLatestDay (BlockSnapshot& snapshot, const std::vector<DayBar>& bars)
{
    if (bars.empty())
        return;

    // Days in a file are always over.
    const auto& latestDay = bars.back();
    snapshot.opened = snapshot.isFromFile = true;
    snapshot.lastTime = midnightOf (latestDay.day) + clock_times::close;
    takeDay (snapshot, latestDay);

    // These two are still simulated, and parts of the day's volume: they mustn't be larger than the volume in the file.
    snapshot.bought = std::min (snapshot.bought, snapshot.volume);
    snapshot.lastVolume = std::min (snapshot.lastVolume, snapshot.volume);

    // Figures of the days before, for comparison.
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

static int64_t valueAtPrice (int price, const DayFacts& company) { return findValueOfPriceStep (company) * price; }

// Adds what all shares of a company are worth now, and were worth at the opening and some minutes ago.
static void addMarketValues (MemberSums& sums, const DayFacts& company, const ShareSnapshot& today)
{
    sums.valueNow += valueAtPrice (today.last, company);
    sums.valueAtOpening += valueAtPrice (today.open, company);
    sums.valueMinuteAgo += valueAtPrice (today.minuteAgo, company);
    sums.valueThreeMinutesAgo += valueAtPrice (today.threeMinutesAgo, company);
    sums.valueFiveMinutesAgo += valueAtPrice (today.fiveMinutesAgo, company);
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

// Adds today's trade in one share to that of its block (an index or a sector).
// `today` counts lots (packets of shares) and price steps: `units` turns them into single shares and yuan.
static void addTrades (BlockSnapshot& sum, const Share& share, const Units& units, const ShareSnapshot& today)
{
    sum.volume += units.lotsToShares (today.lots);
    sum.amount += units.amountToWholeYuan (today.amount);

    // The size of the latest trade.
    sum.lastVolume += units.lotsToShares (today.lastLots);

    // What was bought by people who accepted a seller's price.
    sum.bought += units.lotsToShares (today.bought);

    // How much money large and small investors moved into the share and out of it.
    if (share.hasKnownInvestors())
        sum.flows += flowsInYuan (today, units);
}

// When the latest three seconds of trade ended.
static int64_t endOfLatestSlot (int day, Progress now)
{
    const auto midnight = midnightOf (day);
    return now.isMinuteRunning() ? slotTime (midnight, now.minute, now.threeSecondSlots) : slotTime (midnight, now.minute - 1, slotsPerMinute);
}

// Adds up what all members of an index or a sector have done by one moment of a day, and finds its points.
BlockSnapshot BlockDays::sumUpMembers (int indexOrSector, int day, Progress now, unsigned wantedFigures) const
{
    MemberSums sums;
    for (const int number : directory.memberShares (indexOrSector))
        addShare (sums, shareOf (number), day, now, wantedFigures);
    if (sums.snapshot.opened)
        sums.snapshot.lastTime = endOfLatestSlot (day, now);
    sums.snapshot.circulatingValue = inYuan (sums.valueNow);
    setPoints (sums, indexOrSector);
    return sums.snapshot;
}

// Adds a company to the sums of its index or sector: its value, its profit, and the trade in its shares up to now.
// The points of the index or sector are later computed from the value of all its companies.
void BlockDays::addShare (MemberSums& sums, const Share& share, int day, Progress now, unsigned wantedFigures) const
{
    // This call also fills in `company`: what stays the same all day.
    DayFacts company;
    auto trade = shareDays.snapshot (share, day, now, wantedFigures, &company);

    // Before its shares can be traded, a company doesn't count.
    if (! isListed (company))
        return;

    // The value counts even if nothing was traded today: then the shares still have yesterday's price.
    fillMissingPrices (trade, company);
    addMarketValues (sums, company, trade);
    addSizeProfitAndUsualTrade (sums.snapshot, company, trade.last);

    // All else is about today's trade.
    if (! trade.opened)
        return;
    sums.snapshot.opened = true;
    addTrades (sums.snapshot, share, company.bar.units, trade);
    addChange (sums, share.number, trade.last, company.bar.previousClose);
}

// If there are many companies, simulates their trade in several threads. `shareDays` keeps the trade, so that later
// snapshots are made fast: those made here aren't needed.
void BlockDays::simulateInAdvance (const std::vector<int>& companies, int day, Progress now, unsigned wantedFigures) const
{
    constexpr size_t worthSeveralThreads = 500;
    if (companies.size() > worthSeveralThreads)
        parallelFor (companies.size(), [&] (size_t i) { shareDays.snapshot (shareOf (companies[i]), day, now, wantedFigures); });
}

// Prepares an index or a sector for a day, before the trade of its companies is added up.
void BlockDays::prepareDay (int indexOrSector, int day, Progress now, unsigned wantedFigures) const
{
    auto& state = states[indexOrSector];

    // If there are many companies, the first call on a day simulates their trade in advance, in several threads.
    if (state.isFirstCallOn (day))
        simulateInAdvance (directory.memberShares (indexOrSector), day, now, wantedFigures);

    // Finds what stays the same all day, such as yesterday's points.
    std::lock_guard lock (state.mutex);
    beginDay (state, indexOrSector, day);
}

static bool includes (unsigned figures, unsigned wanted) { return (figures & wanted) == wanted; }

// The latest snapshot of an index or a sector, which is kept because others often ask for the same moment.
// Null if it is of another moment or lacks something that is wanted: then a new one must be made.
std::shared_ptr<const BlockSnapshot> BlockDays::keptSnapshot (int indexOrSector, int day, Progress now, unsigned wanted, bool withHighAndLow) const
{
    auto& state = states[indexOrSector];
    std::lock_guard lock (state.mutex);
    const auto& latest = state.latest;

    // The snapshot must be of the same moment, and users must not have entered a trade by hand since then.
    if (! isUpToDate (state, day) || latest.progress != now)
        return nullptr;

    // The day's highest and lowest points take long to find, so not every snapshot has them.
    if (withHighAndLow && ! latest.hasHighAndLow)
        return nullptr;
    return includes (latest.figures, wanted) ? latest.snapshot : nullptr;
}

// An index or a sector is a group of shares, and has points, as a single share has a price. This sets the points from
// what all shares of the group are worth together: now, at the opening and some minutes ago.
void BlockDays::setPoints (MemberSums& members, int indexOrSector) const
{
    auto& snapshot = members.snapshot;
    auto& state = states[indexOrSector];
    std::lock_guard lock (state.mutex);

    // The points of former days were found when the group was prepared for this day.
    snapshot.previousClose = state.previousClose;
    snapshot.close3Days = state.close3Days;
    snapshot.close5Days = state.close5Days;

    // The group has no points of today until one of its shares is traded.
    if (! snapshot.opened)
        return;
    snapshot.last = state.pointsOf (members.valueNow);
    snapshot.open = state.pointsOf (members.valueAtOpening);
    snapshot.minuteAgo = state.pointsOf (members.valueMinuteAgo);
    snapshot.threeMinutesAgo = state.pointsOf (members.valueThreeMinutesAgo);
    snapshot.fiveMinutesAgo = state.pointsOf (members.valueFiveMinutesAgo);
}

// For some indices, a file has the points and the trade of whole days. They take the place of the simulated ones.
void BlockDays::replacePointsByFile (BlockSnapshot& snapshot, int indexOrSector, int day) const
{
    constexpr int firstDayOfAll = 0;
    if (const auto* file = fixedBarsOf (indexOrSector))
        replaceByLatestDay (snapshot, barsOfIndex (*file, firstDayOfAll, day));
}

// Finds all figures of an index or a sector at one moment of a day, such as its points and the trade in its shares.
BlockSnapshot BlockDays::makeSnapshot (int indexOrSector, int day, Progress now, unsigned wantedFigures, bool withHighAndLow) const
{
    prepareDay (indexOrSector, day, now, wantedFigures);
    auto snapshot = sumUpMembers (indexOrSector, day, now, wantedFigures);
    if (withHighAndLow && snapshot.opened)
        findHighAndLow (snapshot, minutes (indexOrSector, day, now));

    // This only changes indices whose days come from a file.
    replacePointsByFile (snapshot, indexOrSector, day);
    return snapshot;
}

// What an index or a sector does at one moment of a day. The latest answer is kept for others who ask.
std::shared_ptr<const BlockSnapshot> BlockDays::snapshot (int indexOrSector, int day, Progress now, unsigned wantedFigures, bool withHighAndLow) const
{
    if (auto kept = keptSnapshot (indexOrSector, day, now, wantedFigures, withHighAndLow))
        return kept;
    const auto snapshot = std::make_shared<const BlockSnapshot> (makeSnapshot (indexOrSector, day, now, wantedFigures, withHighAndLow));
    auto& state = states[indexOrSector];
    std::lock_guard lock (state.mutex);
    state.latest = { .snapshot = snapshot, .progress = now, .figures = wantedFigures, .hasHighAndLow = withHighAndLow };
    return snapshot;
}
} // namespace market
