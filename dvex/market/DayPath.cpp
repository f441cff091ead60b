#include "DayPath.h"

#include <numeric>
#include <ranges>

#include "Calendar.h"
#include "MinuteRules.h"

namespace market
{
namespace
{
using Minutes = std::array<Minute, tradingMinutesPerDay>;
constexpr int openingAuction = 0, firstOfAfternoon = 121, closingAuction = lastMinute;
constexpr bool isPauseBeforeClosing (int minute) { return minute >= closingAuction - 2 && minute < closingAuction; }
int higherOfOpenAndClose (const DayBar& bar) { return std::max (bar.open, bar.close); }
int lowerOfOpenAndClose (const DayBar& bar) { return std::min (bar.open, bar.close); }
double nearHigh (const DayBar& bar) { return higherOfOpenAndClose (bar) + 0.4 * (bar.high - higherOfOpenAndClose (bar)); }
double nearLow (const DayBar& bar) { return lowerOfOpenAndClose (bar) - 0.4 * (lowerOfOpenAndClose (bar) - bar.low); }
bool closesAtLimit (const DayBar& bar) { return bar.close == bar.upperLimit || bar.close == bar.lowerLimit; }
bool movesToLimit (const DayBar& bar, DayPath::Kind kind) { return kind != DayPath::Kind::index && closesAtLimit (bar) && bar.high > bar.low; }
int roundIntoRange (const DayBar& bar, double price) { return std::clamp (static_cast<int> (std::floor (price + 0.5)), bar.low, bar.high); }
double reflectIntoRange (double price, double low, double high) { return std::clamp (2 * std::clamp (price, low, high) - price, low, high); }
double stretchFactor (double height, int wantedHeight) { return height > 0 ? std::clamp (wantedHeight / height, 0.5, 2.5) : 1; }
double ratio (int64_t a, int64_t b) { return static_cast<double> (a) / static_cast<double> (b); }
double toleranceFor (const DayBar& bar) { return 0.05 + 0.002 * std::max (1, bar.high - bar.low); }
double heightOfArc (int minute, int duration, double highest) { return highest * 4 / (duration * duration) * minute * (duration - minute); }
double interpolate (double from, double to, int steps, int allSteps) { return from + (to - from) * steps / allSteps; }
void setAllPrices (int price, Minute& minute) { minute.last = minute.high = minute.low = price; }
void includePrice (int price, Minute& minute) { minute.high = std::max (minute.high, price); minute.low = std::min (minute.low, price); }
Minute minuteWithoutTrade (int price) { return { .last = price, .high = price, .low = price }; }
int averageRoundedDown (const Minute& m) { return static_cast<int> (std::clamp<int64_t> (m.amount / m.lots, m.last * 4 / 5, m.last * 6 / 5)); }
int averageRoundedUp (const Minute& m) { return m.amount % m.lots == 0 ? averageRoundedDown (m) : averageRoundedDown (m) + 1; }
int64_t nearestPossibleAmount (int64_t amount, const Minute& m) { return std::min (std::max (amount, leastAmount (m)), mostAmount (m)); }
int firstPriceOf (int minute, const Minutes& minutes) { return PathView { minutes.data() }.firstPriceOf (minute); }
int64_t estimateAmount (int64_t first, const Minute& m) { return nearestPossibleAmount ((first + m.last + m.high + m.low) * m.lots / 4, m); }
int64_t possibleChange (const Minute& m, bool isIncrease) { return (isIncrease ? mostAmount (m) : leastAmount (m)) - m.amount; }
int64_t nearerToZero (int64_t a, int64_t b) { return b > 0 ? std::min (a, b) : std::max (a, b); }
std::span<Minute> withoutAuctions (Minutes& minutes) { return std::span (minutes).subspan (1, lastMinute - 1); }
bool isBusy (const Minute& minute) { return minute.lots >= fewLots; }
bool staysAtPriceLimit (const DayBar& bar, const Minute& m) { return closesAtLimit (bar) && m.high == bar.close && m.low == bar.close; }
bool isVeryBusy (const Minute& minute) { return minute.lots >= 40; }
uint32_t roundToLots (double count) { return static_cast<uint32_t> (std::min (count + 0.5, 4e9)); }
uint32_t nextHigherLots (double count) { return static_cast<uint32_t> (std::min (count + 1, 4e9)); }

// How much is usually traded in a minute, compared with others: most after the opening and the lunch break, and before the close.
constexpr double usualWeight (int minute)
{
    if (isAuction (minute))
        return minute == openingAuction ? 3.5 : 4;
    if (isPauseBeforeClosing (minute))
        return 0;
    const double afterOpening = 3.2 * exponential (-minute / 14.0), beforeClose = 0.9 * exponential ((minute - closingAuction) / 12.0);
    const double afterLunch = minute < firstOfAfternoon ? 0 : 0.8 * exponential ((firstOfAfternoon - minute) / 8.0);
    return 1 + afterOpening + beforeClose + afterLunch;
}

constexpr MinuteValues findUsualVolume()
{
    MinuteValues parts {};
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        parts[static_cast<size_t> (m)] = usualWeight (m);
    const double sum = std::accumulate (parts.begin(), parts.end(), 0.0);
    for (auto& part : parts)
        part /= sum;
    return parts;
}
constexpr auto usualVolume = findUsualVolume();

// A lively first hour, which shows users large moves: the price goes far to one side, then far to the other, and back.
struct FirstHour
{
    const DayBar& bar;
    const uint64_t seed;
    const bool dayReachesLimit = bar.high == bar.upperLimit;
    const bool startsUpwards = dayReachesLimit || (seed >> 40 & 1) != 0, isLowInLateMorning = (seed >> 57 & 1) == 0;
    const double minuteOfTop = 9 + upTo255 (20) % 12, minuteOfBottom = minuteOfTop + 16 + upTo255 (30) % 12, minuteOfEnd = minuteOfBottom + 14;
    const double partOfWayUp = 0.88 + 0.18 * upTo255 (41) / 256, partOfWayDown = 0.88 + 0.18 * upTo255 (49) / 256;
    const bool missesHigh = partOfWayUp < 1, missesLow = partOfWayDown < 1;
    const double wayUp = dayReachesLimit ? 1.4 * (bar.high - bar.low) : partOfWayUp * (bar.high - bar.open);
    const double wayDown = dayReachesLimit ? wayUp : partOfWayDown * (bar.open - bar.low);
    int upTo255 (int firstBit) const { return static_cast<int> (seed >> firstBit & 0xff); }

    // A wave that rises from 0 to 1, falls to -1 and comes back to 0.
    double waveAt (double minute) const
    {
        if (minute < minuteOfTop)
            return minute / minuteOfTop;
        if (minute < minuteOfBottom)
            return 1 - 2 * (minute - minuteOfTop) / (minuteOfBottom - minuteOfTop);
        if (minute < minuteOfEnd)
            return -(minuteOfEnd - minute) / (minuteOfEnd - minuteOfBottom);
        return 0;
    }

    // How far the wave moves the price up, or down if it is below 0.
    double movementInFirstHour (int minute) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        return wave > 0 ? wave * wayUp : wave * wayDown;
    }

    // A price moves at random all day. In a lively first hour, a large movement is added, so the random one shrinks.
    // `movement` is how far the random one has come by this minute, and `movementBefore` by the minute before.
    double shrinkRandomMovement (double movement, double movementBefore, int minute) const
    {
        // If the day reaches the highest price allowed, all movement stays until minute 40, and half from minute 65 on.
        if (dayReachesLimit)
            return movement * std::clamp ((90 - minute) / 50.0, 0.5, 1.0);

        // On other days, a quarter of the movement stays until minute 32, and 80 percent from minute 60 on.
        const double partThatStays = std::clamp ((minute - 20) / 50.0, 0.25, 0.8);

        // Of the latest step, 80 percent always stay, so that single steps are as large early on as later.
        const double latestStep = movement - movementBefore, missingPartOfLatestStep = 0.8 - partThatStays;
        return movement * partThatStays + latestStep * missingPartOfLatestStep;
    }

    // Makes the first hour of a simulated day lively. For each minute, `movements` contains how far the price is from a
    // straight line between the day's first and last price. These random distances shrink, and a large one is added.
    void changeMovements (MinuteValues& movements) const
    {
        // Each minute is computed from its own random movement and that of the minute before. So the last minute comes
        // first: the minute before is still unchanged.
        for (size_t m = lastMinute; m > 0; --m)
        {
            const auto minute = static_cast<int> (m);
            movements[m] = shrinkRandomMovement (movements[m], movements[m - 1], minute) + movementInFirstHour (minute);
        }
    }
};

struct PricedMinute { double averagePrice; Minute* minute; };
struct DayAverage { double price, volume; };
struct MissingMoney { int64_t amount = 0, allowedByPrices = 0; };        // allowedByPrices: what the minutes of a day can take at their prices
bool isMoreThanPricesAllow (const MissingMoney& m) { return std::abs (m.amount) > std::abs (m.allowedByPrices); }
double partOfPossible (const MissingMoney& m) { return m.allowedByPrices == 0 ? 0 : std::clamp (ratio (m.amount, m.allowedByPrices), 0.0, 1.0); }
struct Range { int least, most; };
constexpr Range anyMinute { 4, 153 }, lateMorning { 62, 70 }, afternoon { 140, 160 }, minutesOfVisit { 24, 73 };
int randomUpTo (int most, uint64_t random) { return static_cast<int> (random % static_cast<uint64_t> (most + 1)); }
int pickFrom (Range range, uint64_t random) { return range.least + randomUpTo (range.most - range.least, random); }
int pickMostlySmall (Range range, double luck) { return range.least + static_cast<int> ((range.most - range.least) * luck * luck); }
int upTo65535 (uint64_t random) { return static_cast<int> (random & 0xffff); }
double randomStep (uint64_t random) { return (upTo65535 (random) + upTo65535 (random >> 16) - 65535) / 27000.0; }
double randomActivity (uint64_t random) { return upTo65535 (random >> 32) / 65536.0; }
double randomDeviation (uint64_t random) { return 2.6 * (upTo65535 (random >> 48) / 65536.0 - 0.5); }
double heightOf (const MinuteValues& curve) { return std::max (1e-9, std::ranges::max (curve)) - std::min (-1e-9, std::ranges::min (curve)); }
uint64_t randomForLimit (uint64_t seed) { return randomBits (seed, 0x11d); }
uint64_t randomBitsOfMinute (size_t minute, uint64_t seed) { return randomBits (seed + minute * 0x9e3779b97f4a7c15u); }
} // namespace

// How a simulated day runs, before its trades are made up.
struct DayPlan
{
    MinuteValues movements;              // how far the price is from a straight line between open and close
    MinuteValues prices;                 // at the end of each minute, in price steps
    MinuteValues activity;               // how busy each minute is, from 0 to 1
    double highest, lowest;              // of all prices that a minute has had while the plan was made
    void setPriceAndWidenRange (int minute, double p) { prices[size_t (minute)] = p; highest = std::max (highest, p); lowest = std::min (lowest, p); }
    int firstMinuteAway = 0, returnsToLimit = tradingMinutesPerDay;      // minutes; before and after, the share stands at its limit
    double averagePriceOf (size_t m) const { return isAuction (static_cast<int> (m)) ? prices[m] : 0.5 * (prices[m] + prices[m - 1]); }
    std::span<double> pricesAwayFromLimit() { return { prices.begin() + firstMinuteAway, prices.begin() + returnsToLimit }; }
    bool isAtLimit (size_t minute) const { return minute < size_t (firstMinuteAway) || minute >= size_t (returnsToLimit); }
};

static constexpr std::array<double, tradingMinutesPerDay + 1> findVolumeBeforeEachMinute()
{
    std::array<double, tradingMinutesPerDay + 1> parts {};
    std::partial_sum (usualVolume.begin(), usualVolume.end(), parts.begin() + 1);
    return parts;
}

// Which part of a day's volume has usually been traded by a time of day: at least a thousandth.
double usualPartOfVolume (Progress progress)
{
    static constexpr auto volumeBefore = findVolumeBeforeEachMinute();
    if (progress >= wholeDay)
        return 1;
    const double atStartOfMinute = volumeBefore[size_t (progress.minute)], atEndOfMinute = volumeBefore[size_t (progress.minute + 1)];
    return std::max (0.001, interpolate (atStartOfMinute, atEndOfMinute, progress.threeSecondSlots, slotsPerMinute));
}

// Makes the random movements of a price begin and end at 0, and almost as high as the day's price range.
static void fitMovements (const DayBar& bar, MinuteValues& movements)
{
    const double start = movements.front(), risePerMinute = (movements.back() - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        movements[size_t (m)] -= start + risePerMinute * m;
    const double almostWholeRange = 0.95 * (bar.high - bar.low), stretch = almostWholeRange / heightOf (movements);
    for (auto& movement : movements)
        movement *= stretch;
}

// Makes up at random how busy each minute of a simulated day is (its activity, from 0 to 1), and how the price moves.
// Only the proportions between the movements count: they are later stretched to the price range of the day.
static DayPlan makeRandomMovements (uint64_t seed, const IntradayShape& market)
{
    DayPlan plan;
    double movementSinceOpen = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto random = randomBitsOfMinute (m, seed);
        plan.activity[m] = randomActivity (random);

        // In each minute, the price goes a random step up or down. In busy minutes, the steps are larger.
        const double sizeOfStep = 0.5 + 1.2 * plan.activity[m];
        if (m > 0)
            movementSinceOpen += randomStep (random) * sizeOfStep;

        // `market` says how far all shares together have moved since the opening. Each minute also deviates at random.
        const double movementWithMarket = 0.8 * market[m];
        plan.movements[m] = movementSinceOpen + movementWithMarket + randomDeviation (random);
    }
    return plan;
}

// Lets the price of a simulated day go to `target` in an arc, and come back. This begins in one of `firstMinutes`.
static void visitPrice (int target, Range firstMinutes, uint64_t random, DayPlan& plan)
{
    const int duration = pickFrom (minutesOfVisit, random), firstMinute = pickFrom (firstMinutes, random >> 16);

    // The arc is added to the planned prices. It is highest in the middle, where the price must reach the target.
    const double heightInMiddle = target - plan.prices[size_t (firstMinute + duration / 2)];
    for (int elapsed = 0; elapsed <= duration; ++elapsed)
    {
        const int minute = firstMinute + elapsed;
        plan.setPriceAndWidenRange (minute, plan.prices[size_t (minute)] + heightOfArc (elapsed, duration, heightInMiddle));
    }
}
static void visitHigh (const DayBar& bar, Range firstMinutes, uint64_t seed, DayPlan& plan) { visitPrice (bar.high, firstMinutes, seed >> 8, plan); }
static void visitLow (const DayBar& bar, Range firstMinutes, uint64_t seed, DayPlan& plan) { visitPrice (bar.low, firstMinutes, seed >> 16, plan); }

// Lets the price of a simulated day go to its highest and its lowest price, unless it has already come near them.
static void addMissingHighAndLow (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    if (plan.highest < nearHigh (bar))
        visitHigh (bar, anyMinute, seed, plan);
    if (plan.lowest > nearLow (bar))
        visitLow (bar, anyMinute, seed, plan);
}

// The highest and the lowest price of a simulated day are fixed before its minutes are made up. If the price has missed
// one of them in a lively first hour, this lets it go there later.
static void addHighAndLowAfterFirstHour (const DayBar& bar, uint64_t seed, const FirstHour& firstHour, DayPlan& plan)
{
    // Chance decides which of the two prices belongs to the late morning. The other one belongs to the afternoon.
    if (firstHour.isLowInLateMorning)
    {
        if (firstHour.missesLow)
            visitLow (bar, lateMorning, seed, plan);
        if (firstHour.missesHigh)
            visitHigh (bar, afternoon, seed, plan);
    }
    else
    {
        if (firstHour.missesHigh)
            visitHigh (bar, lateMorning, seed, plan);
        if (firstHour.missesLow)
            visitLow (bar, afternoon, seed, plan);
    }
}

static double stretchFrom (double start, double price, double factor) { return start + (price - start) * factor; }

// Stretches or shrinks the planned prices of a simulated day, so that they rise and fall about as far as they must: to
// `bar.high` and `bar.low`, the day's highest and lowest price.
static void stretchToHighAndLow (const DayBar& bar, DayPlan& plan)
{
    // Prices between the first and the last price of the day stay as they are.
    const int upper = higherOfOpenAndClose (bar), lower = lowerOfOpenAndClose (bar);
    const double plannedRise = plan.highest - upper, plannedFall = lower - plan.lowest;
    const double factorAbove = stretchFactor (plannedRise, bar.high - upper), factorBelow = stretchFactor (plannedFall, lower - bar.low);
    for (auto& price : plan.prices)
    {
        if (price > upper)
            price = stretchFrom (upper, price, factorAbove);
        else if (price < lower)
            price = stretchFrom (lower, price, factorBelow);

        // A price that still lies beyond the day's highest or lowest one turns back there, like light at a mirror.
        price = reflectIntoRange (price, bar.low, bar.high);
    }
}

// Fits the planned prices of a simulated share into fewer minutes: if there are 100 prices for 50 minutes, every second
// price is left out. `priceLimit` is the highest or the lowest price that the exchange allows on the day.
static void fitIntoFewerMinutes (std::span<const double> prices, int priceLimit, std::span<double> fewerPrices)
{
    for (size_t m = 0; m < fewerPrices.size(); ++m)
        fewerPrices[m] = prices[m * prices.size() / fewerPrices.size()];

    // The price farthest from the limit is always kept, so that the share goes as far away from the limit as planned.
    const auto distance = [&] (double price) { return std::abs (price - priceLimit); };
    const auto farthest = static_cast<size_t> (std::ranges::max_element (prices, {}, distance) - prices.begin());
    fewerPrices[farthest * fewerPrices.size() / prices.size()] = prices[farthest];
}

// The planned prices of a simulated day, minute by minute, before they reach `limit`: the highest or lowest price
// that the exchange allows on the day.
static std::vector<double> pricesUntilLimit (int limit, const MinuteValues& prices)
{
    // Planned prices aren't rounded yet, but the limit is a whole number.
    const auto isAtLimit = [&] (double price) { return std::abs (price - limit) < 0.5; };

    // The first price is always included, so that there is at least one.
    const auto afterOpening = prices.begin() + 1;
    return { prices.begin(), std::find_if (afterOpening, prices.end(), isAtLimit) };
}
static std::vector<double> allButLastPrice (const MinuteValues& prices) { return { prices.begin(), prices.end() - 1 }; }

// Picks the planned prices for the time that a share spends away from its price limit, where it closes. These are the
// prices of the whole day, or only those until the share reaches the limit.
static std::vector<double> pickPricesAway (bool opensAtLimit, int limit, uint64_t random, const MinuteValues& prices)
{
    const bool usesWholeDay = opensAtLimit || random % 4 == 0;
    return usesWholeDay ? allButLastPrice (prices) : pricesUntilLimit (limit, prices);
}

// Makes up how many minutes a share spends away from its price limit: at least 8. A share that leaves the limit during
// the day is back after 48 minutes at most. From the opening on, it may be away for as many minutes as were planned.
static int makeUpMinutesAway (int firstMinuteAway, int plannedMinutes, uint64_t random)
{
    constexpr int fewest = 8, mostDuringDay = 48;
    const int most = firstMinuteAway == openingAuction ? std::max (fewest, plannedMinutes) : mostDuringDay;
    return pickMostlySmall ({ fewest, most }, randomFraction (randomBits (random)));
}

// Lets a simulated share that closes at its price limit, the highest or lowest price that the exchange allows, stand there
// all day, except for a stretch of minutes with other prices.
static void stayAtLimit (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    // The share closes at its limit. So if its first price is the same as its last, it opens at the limit, too.
    const bool opensAtLimit = bar.open == bar.close;
    const auto random = randomForLimit (seed);

    // Copies some of the prices that were planned for the day. The share gets them while it is away from its limit.
    const auto pricesAway = pickPricesAway (opensAtLimit, bar.close, random, plan.prices);

    // A share that opens at its limit leaves it in one of the first 90 minutes. Any other share is away from its limit
    // from the day's first minute on, which is the opening auction.
    plan.firstMinuteAway = opensAtLimit ? randomUpTo (89, random) : openingAuction;
    plan.returnsToLimit = plan.firstMinuteAway + makeUpMinutesAway (plan.firstMinuteAway, static_cast<int> (pricesAway.size()), random);

    // At first, all minutes get the limit as their price. Then the minutes away from it get the copied prices.
    plan.prices.fill (bar.close);
    fitIntoFewerMinutes (pricesAway, bar.close, plan.pricesAwayFromLimit());
}

// Makes up the prices of a simulated day: a straight line from open to close, with random movements around it.
static void makePrices (const DayBar& bar, DayPlan& plan)
{
    plan.highest = higherOfOpenAndClose (bar);
    plan.lowest = lowerOfOpenAndClose (bar);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        plan.setPriceAndWidenRange (m, interpolate (bar.open, bar.close, m, lastMinute) + plan.movements[size_t (m)]);
}
static void makeUsualPrices (const DayBar& bar, uint64_t seed, DayPlan& plan) { makePrices (bar, plan); addMissingHighAndLow (bar, seed, plan); }

// Makes up the prices of a simulated day with large moves in its first hour, so that users soon see something happen.
// The moves are largest if the day reaches its upper limit, the highest price that the exchange allows.
static void makeLivelyPrices (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    const FirstHour firstHour { bar, seed };
    firstHour.changeMovements (plan.movements);
    makePrices (bar, plan);

    // The day's highest and lowest price are fixed. If the first hour hasn't reached one of them, the price must go
    // there later: in the late morning or the afternoon, or at any time if the day reaches its upper limit.
    if (firstHour.dayReachesLimit)
        addMissingHighAndLow (bar, seed, plan);
    else
        addHighAndLowAfterFirstHour (bar, seed, firstHour, plan);
}

// Makes up the price of each minute of a simulated day, from its open to its close.
static DayPlan planDay (const DayBar& bar, uint64_t seed, const IntradayShape& market, DayPath::Kind kind)
{
    auto plan = makeRandomMovements (seed, market);
    fitMovements (bar, plan.movements);
    if (kind == DayPath::Kind::lively)
        makeLivelyPrices (bar, seed, plan);
    else
        makeUsualPrices (bar, seed, plan);
    stretchToHighAndLow (bar, plan);
    if (movesToLimit (bar, kind))
        stayAtLimit (bar, seed, plan);
    return plan;
}

// The average price of a day's trades, if each minute has this price and volume.
static DayAverage averageOf (const MinuteValues& prices, const MinuteValues& volumes)
{
    double volumeOfDay = 0, turnover = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        volumeOfDay += volumes[m];
        turnover += volumes[m] * prices[m];
    }
    return { .price = turnover / volumeOfDay, .volume = volumeOfDay };
}

// By how much a day's turnover (the money paid for all shares) would grow if dear minutes got more volume, and cheap
// ones less: 20 percent more at a price of 0.2 above the average, and 20 percent less at 0.2 below it.
static double turnoverGrowthInTrial (double averagePrice, const MinuteValues& prices, const MinuteValues& volumes)
{
    double growth = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        // Each share that moves here from a minute with the average price costs more by `aboveAverage`.
        const double aboveAverage = prices[m] - averagePrice, addedVolume = volumes[m] * aboveAverage;
        growth += addedVolume * aboveAverage;
    }
    return growth;
}

// Changes the average price of a simulated day's trades by about `change`. The price of each minute stays the same,
// but minutes whose prices lie in the wanted direction get more volume (traded shares), and the others less.
static void changeVolumes (double change, const DayAverage& average, const MinuteValues& prices, MinuteValues& volumes)
{
    // The trial changes nothing yet. It finds by how much the day's turnover (the money paid) would grow if minutes with
    // a price of 0.2 above the average got 20 percent more volume, and those at 0.2 below it 20 percent less.
    const double growthInTrial = turnoverGrowthInTrial (average.price, prices, volumes);

    // If all prices are nearly the same, other volumes can't change their average.
    if (growthInTrial < 0.001 * average.volume)
        return;

    // If the turnover must grow by half as much as in the trial, the volumes change by half as much. Large changes are
    // left to the next call, as the caller goes on until the average is right.
    const double wantedGrowth = change * average.volume, partOfTrial = wantedGrowth / growthInTrial;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        volumes[m] *= std::clamp (1 + partOfTrial * (prices[m] - average.price), 0.4, 2.5);
}

// Moves volume between the minutes of a simulated day until the average price of its trades is nearly right.
static void meetAveragePrice (const DayBar& bar, const DayPlan& plan, MinuteValues& volumes)
{
    const double rightPrice = ratio (bar.amount, bar.lots);
    MinuteValues averagePrices;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        averagePrices[m] = plan.averagePriceOf (m);
    for (int attempt = 0; attempt < 24; ++attempt)
    {
        const auto average = averageOf (averagePrices, volumes);
        if (std::abs (rightPrice - average.price) < toleranceFor (bar))
            return;
        changeVolumes (rightPrice - average.price, average, averagePrices, volumes);
    }
}

// Lets more of a share be traded in busy minutes, less while it stands at its price limit, and more when its price moves.
static void adaptToPrices (const DayBar& bar, const DayPlan& plan, MinuteValues& volumes)
{
    const double priceRange = std::max (1, bar.high - bar.low);
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        volumes[m] *= 0.3 + 1.6 * plan.activity[m] * plan.activity[m];
        if (plan.isAtLimit (m))
            volumes[m] *= 0.25;
        if (m > 0)
            volumes[m] *= 0.6 + 12 * std::abs (plan.prices[m] - plan.prices[m - 1]) / priceRange;
    }
}

// Makes up how the volume of an index or a share is spread over a simulated day. Only the proportions count.
static MinuteValues makeVolumeWeights (const DayBar& bar, DayPath::Kind kind, const DayPlan& plan)
{
    auto volumes = usualVolume;
    if (kind == DayPath::Kind::index)
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            volumes[m] *= 0.8 + 0.4 * plan.activity[m];      // many shares together are traded more evenly than one
    else
    {
        adaptToPrices (bar, plan, volumes);
        meetAveragePrice (bar, plan, volumes);           // more volume at high prices raises the day's average price
    }
    return volumes;
}

// How many of a day's lots (of mostly 100 shares) have been traded at a time before the close, when `partOfDay` of the
// day's trade is over. One lot at least is traded at the opening, and one at least is left for the close.
static int64_t wholeLotsBeforeClose (double partOfDay, int64_t lotsOfDay)
{
    // If the day has only one lot, this is traded at the opening.
    if (lotsOfDay < 2)
        return lotsOfDay;
    const auto roundedDown = static_cast<int64_t> (static_cast<double> (lotsOfDay) * partOfDay);
    return std::clamp<int64_t> (roundedDown, 1, lotsOfDay - 1);
}

// Divides the lots (of mostly 100 shares) that are traded on a simulated day among its minutes, in proportion to their
// `volumes`.
static Minutes divideLots (int64_t lotsOfDay, const MinuteValues& volumes)
{
    const double volumeOfDay = std::accumulate (volumes.begin(), volumes.end(), 0.0);
    Minutes minutes;

    // Only the sums since the opening are rounded to whole lots. If each minute were rounded, the errors would add up.
    double volumeSoFar = 0;
    int64_t lotsBefore = 0;
    for (size_t m = 0; m < closingAuction; ++m)
    {
        volumeSoFar += volumes[m];
        const double partOfDay = volumeSoFar / volumeOfDay;
        const auto lotsSoFar = wholeLotsBeforeClose (partOfDay, lotsOfDay);
        minutes[m].lots = static_cast<uint32_t> (lotsSoFar - lotsBefore);
        lotsBefore = lotsSoFar;
    }

    // The last minute, which is the auction at the close, gets the rest.
    minutes[closingAuction].lots = static_cast<uint32_t> (lotsOfDay - lotsBefore);
    return minutes;
}

// Makes up the price at the end of each minute of a simulated day. The first and the last minute are auctions, in which
// all shares are traded at one price: the known first and last price of the day (`open` and `close`).
void DayPath::makeUpPrices (const DayBar& bar, uint64_t seed, const IntradayShape& market, Kind kind, std::array<int, tradingMinutesPerDay>& prices)
{
    const auto plan = planDay (bar, seed, market, kind);
    prices.front() = bar.open;
    prices.back() = bar.close;

    // Prices are whole numbers of small steps, such as 0.01 yuan. Those of the plan have fractions, and are rounded.
    for (size_t m = 1; m < lastMinute; ++m)
        prices[m] = static_cast<int> (plan.prices[m] + 0.5);
}

// The last price of a minute of a simulated day. A minute without trade keeps the price before it.
int DayPath::makeUpPrice (const DayBar& bar, uint64_t seed, const IntradayShape& market, Kind kind, int minute)
{
    if (minute == closingAuction)
        return bar.close;
    const auto plan = planDay (bar, seed, market, kind);
    const auto minutes = divideLots (bar.lots, makeVolumeWeights (bar, kind, plan));
    while (minute > openingAuction && minutes[size_t (minute)].lots == 0)
        --minute;
    return minute == openingAuction ? bar.open : roundIntoRange (bar, plan.prices[size_t (minute)]);
}

// Raises the highest price of a minute a little, and lowers its lowest one, within the range of the day.
static void widenRange (const DayBar& bar, uint64_t random, Minute& minute)
{
    const int littleWay = 1 + (bar.high - bar.low) / 60;
    minute.high = std::min (bar.high, minute.high + randomUpTo (littleWay, random));
    minute.low = std::max (bar.low, minute.low - randomUpTo (littleWay, random >> 20));
}

// Selects the minutes that are busy enough to have several trades, and so several prices. If there are none, only the
// minute with the most trade is selected. The result refers to the given minutes, and doesn't copy them.
static auto selectBusyMinutes (std::span<Minute> minutes)
{
    const auto* busiest = &*std::ranges::max_element (minutes, {}, &Minute::lots);
    return minutes | std::views::filter ([busiest] (const Minute& m) { return isBusy (m) || &m == busiest; });
}

// Makes sure that some minute of a simulated day has the day's highest price, and some minute the lowest one.
// `minutes` are all but the first and the last minute, whose prices are fixed.
static void reachExtremes (const DayBar& bar, std::span<Minute> minutes)
{
    // `busyMinutes` refers to elements of `minutes`, and has no copies.
    auto busyMinutes = selectBusyMinutes (minutes);
    const bool opensOrClosesAtHighest = bar.high <= higherOfOpenAndClose (bar);
    const bool opensOrClosesAtLowest = bar.low >= lowerOfOpenAndClose (bar);

    // If the day neither opens nor closes at its highest price, the busy minute that comes nearest to this price gets
    // it. The same goes for the lowest price.
    if (! opensOrClosesAtHighest)
        std::ranges::max_element (busyMinutes, {}, &Minute::high)->high = bar.high;
    if (! opensOrClosesAtLowest)
        std::ranges::min_element (busyMinutes, {}, &Minute::low)->low = bar.low;
}

// Gives each minute of a simulated day its last, highest and lowest price. They follow `plan`, but must fit the first,
// last, highest and lowest price of the whole day, which `bar` contains.
static void placePrices (const DayBar& bar, const DayPlan& plan, uint64_t seed, Minutes& minutes)
{
    // The day begins and ends with an auction, in which all shares are traded at one price.
    setAllPrices (bar.open, minutes[openingAuction]);
    setAllPrices (bar.close, minutes[closingAuction]);
    for (size_t m = openingAuction + 1; m < closingAuction; ++m)
    {
        // A minute without trade keeps the price before it.
        const int priceBefore = minutes[m - 1].last;
        auto& minute = minutes[m];
        setAllPrices (minute.lots > 0 ? roundIntoRange (bar, plan.prices[m]) : priceBefore, minute);

        // A busy minute has several trades, and the first of them has the price before it.
        if (isBusy (minute))
            includePrice (priceBefore, minute);

        // Very busy minutes have more prices, unless the share stands at the highest or lowest price allowed.
        if (isVeryBusy (minute) && ! staysAtPriceLimit (bar, minute))
            widenRange (bar, randomBits (seed, m), minute);
    }

    // Some minute must reach the highest price of the day, and some minute the lowest.
    reachExtremes (bar, withoutAuctions (minutes));
}

// Divides an index's turnover of a simulated day among its minutes, in proportion to their volume.
static void placeAmountsByVolume (const DayBar& bar, Minutes& minutes)
{
    int64_t lotsSoFar = 0, amountBefore = 0;
    for (auto& minute : minutes)
    {
        lotsSoFar += minute.lots;
        const auto amountSoFar = static_cast<int64_t> (static_cast<double> (bar.amount) * ratio (lotsSoFar, bar.lots));
        minute.amount = amountSoFar - amountBefore;
        amountBefore = amountSoFar;
    }
}

// How much more money can have been paid in all minutes at their prices, or how much less (a number below 0).
static int64_t possibleChangeOfDay (const Minutes& minutes, bool isIncrease)
{
    int64_t sum = 0;
    for (const auto& minute : minutes)
        sum += possibleChange (minute, isIncrease);
    return sum;
}

// Estimates from its prices how much money was paid in each minute of a simulated day. Returns how much is missing to
// the known amount of the whole day, and how much more can have been paid at these prices. If the estimates are too
// high, both numbers are below 0, and the second one tells how much less can have been paid.
static MissingMoney estimateAmounts (const DayBar& bar, Minutes& minutes)
{
    int64_t missing = bar.amount;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[size_t (m)];
        minute.amount = estimateAmount (firstPriceOf (m, minutes), minute);
        missing -= minute.amount;
    }

    // If 10 lots were traded at prices from 8 to 9, they can't have cost more than 90. So if the estimate for a minute
    // is 85, its prices allow 5 more at most.
    return { .amount = missing, .allowedByPrices = possibleChangeOfDay (minutes, missing > 0) };
}

// How many lots a minute can give away or take, so that a busy minute stays busy, and another one doesn't become busy.
static uint32_t lotsToGive (const Minute& m) { return isBusy (m) ? std::min (m.lots - fewLots, m.lots / 2) : m.lots - 1; }
static uint32_t lotsToTake (const Minute& m) { return isBusy (m) ? m.lots : fewLots - 1 - m.lots; }

static std::vector<PricedMinute> sortByPrice (std::span<Minute> minutes, bool isCheapestFirst)
{
    std::vector<PricedMinute> sorted;
    for (auto& minute : minutes)
        if (minute.lots > 0)
            sorted.push_back ({ static_cast<double> (minute.amount) / minute.lots, &minute });
    const auto comesFirst = [&] (double a, double b) { return isCheapestFirst ? a < b : a > b; };
    std::ranges::stable_sort (sorted, comesFirst, &PricedMinute::averagePrice);
    return sorted;
}

// Moves lots to a dearer or cheaper minute until the day's turnover differs by `wantedDifference`, which is positive. Returns the difference made.
static double moveLotsBetween (const PricedMinute& giver, const PricedMinute& taker, double wantedDifference)
{
    const double differencePerLot = std::abs (taker.averagePrice - giver.averagePrice);
    if (differencePerLot <= 0)
        return 0;
    const auto enoughLots = nextHigherLots (wantedDifference / differencePerLot);
    const auto lots = std::min ({ enoughLots, lotsToGive (*giver.minute), lotsToTake (*taker.minute) });
    giver.minute->lots -= lots;
    taker.minute->lots += lots;
    return differencePerLot * lots;
}

// Changes the turnover of a simulated day, the money paid for its shares, by about `wantedChange`, up or down.
// To raise it, lots (bundles of shares) move from minutes with a low price to minutes with a high one.
static void changeTurnoverByMovingLots (int64_t wantedChange, Minutes& minutes)
{
    // Lots move from the first minutes of this list to the last ones. It holds pointers, so `minutes` itself changes.
    // The auctions at the opening and the close keep their lots.
    const bool isCheapestFirst = wantedChange > 0;
    const auto minutesByPrice = sortByPrice (withoutAuctions (minutes), isCheapestFirst);

    // The pair with the greatest difference in price comes first, so that few lots have to move.
    double changeLeft = std::abs (static_cast<double> (wantedChange));
    for (int giver = 0, taker = static_cast<int> (minutesByPrice.size()) - 1; giver < taker && changeLeft > 0; ++giver, --taker)
        changeLeft -= moveLotsBetween (minutesByPrice[size_t (giver)], minutesByPrice[size_t (taker)], changeLeft);
}

// Adds `missingMoney` to what was paid in the minutes of a simulated day, or takes it away if it is negative.
// A minute's prices limit how far its amount can change, and only `partOfPossible` (0 to 1) of that is used.
// Returns what is still missing.
static int64_t changeTurnover (int64_t missingMoney, double partOfPossible, Minutes& minutes)
{
    for (auto& minute : minutes)
    {
        // All these numbers are negative if money must be taken away.
        const bool mustRise = missingMoney > 0;
        const auto possible = static_cast<double> (possibleChange (minute, mustRise));
        const auto allowed = static_cast<int64_t> (partOfPossible * possible);
        const auto change = nearerToZero (allowed, missingMoney);
        minute.amount += change;
        missingMoney -= change;
    }
    return missingMoney;
}

// Sets how much money was paid in each minute of a simulated day, so that the sum is the turnover of the whole day.
// The prices of a minute limit how much its lots (bundles of shares) can have cost. Returns what fits into no minute.
static int64_t placeAmountsByPrice (const DayBar& bar, Minutes& minutes)
{
    // Gives each minute a first amount. `missing.amount` is what their sum lacks, such as 100, and
    // `missing.allowedByPrices` is how much the minutes can add at their prices, such as 60. Both are negative if the
    // sum is too large.
    auto missing = estimateAmounts (bar, minutes);

    // If the minutes can only add 60 of 100, lots must move to minutes with higher prices, where they cost more. Moving
    // lots shall bring 70, so that the minutes only need to add 30, half of what they can.
    constexpr int mostAttempts = 20;
    for (int attempt = 0; attempt < mostAttempts && isMoreThanPricesAllow (missing); ++attempt)
    {
        const auto addedWithoutMoving = missing.allowedByPrices / 2;
        changeTurnoverByMovingLots (missing.amount - addedWithoutMoving, minutes);
        missing = estimateAmounts (bar, minutes);
    }

    // Each minute takes the same part of what its prices allow.
    const auto restFromRounding = changeTurnover (missing.amount, partOfPossible (missing), minutes);

    // The first minutes take as much of the rest as they can.
    return changeTurnover (restFromRounding, 1, minutes);
}

// Makes up how a day of the simulated exchange ran from minute to minute: its prices, its volume and the money paid.
// `bar` holds what is known of the whole day. The same `seedOfDay` always leads to the same minutes.
DayPath::DayPath (const DayBar& bar, uint64_t seedOfDay, const IntradayShape& market, Kind kind) : seed (seedOfDay)
{
    if (! bar.traded)
        return;

    // The price moves at random, and partly with the whole market.
    const auto plan = planDay (bar, seed, market, kind);

    // Busy minutes get more of the day's lots (bundles of shares).
    const auto volumeWeights = makeVolumeWeights (bar, kind, plan);
    minutes = divideLots (bar.lots, volumeWeights);
    placePrices (bar, plan, seed, minutes);

    // An index isn't traded itself: its money was paid for many companies' shares, and isn't bound to its own price.
    // The money paid for a single share must fit its prices in each minute. What fits into none is left over.
    if (kind == Kind::index)
        placeAmountsByVolume (bar, minutes);
    else
        amountLeftOver = placeAmountsByPrice (bar, minutes);
}

// A price file tells only the last price of each minute, and how much was traded. This estimates the highest and the
// lowest price of a minute. `firstPrice` is mostly the last price of the minute before.
static void estimateRange (int firstPrice, Minute& minute)
{
    // At first, the last price is also the highest and the lowest. Each call of `includePrice` raises the highest price
    // or lowers the lowest one, if necessary.
    setAllPrices (minute.last, minute);
    includePrice (firstPrice, minute);

    // Without trade, there is no average price.
    if (minute.lots == 0)
        return;

    // Prices are whole numbers of small steps. The average mostly lies between two of them, and both are included.
    includePrice (averageRoundedDown (minute), minute);
    includePrice (averageRoundedUp (minute), minute);
}

// Adds a row of a price file to the minute in which it was traded.
static void addRow (const FixedBar& row, const Units& units, Minute& minute)
{
    minute.last = units.yuanToSteps (row.close);
    minute.lots += roundToLots (row.volume);
    minute.amount += static_cast<int64_t> (row.amount * units.stepsPerYuan + 0.5);
}

// The rows of a price file that belong to one minute of its day.
static std::span<const FixedBar> rowsOfMinute (const std::vector<FixedBar>& rows, int64_t midnight, int minute)
{
    const auto findEnd = [&] (int m) { return std::ranges::upper_bound (rows, endOfMinute (midnight, m), {}, &FixedBar::time); };
    return { minute == openingAuction ? rows.begin() : findEnd (minute - 1), findEnd (minute) };
}

// Takes the minutes of a share's day from a price file instead of making them up. Writes the day's totals into `bar`. A
// row of the file contains a minute's last price, its volume and the money paid.
DayPath DayPath::fromFileAndUpdateBar (const std::vector<FixedBar>& rowsOfDay, DayBar& bar, uint64_t seed)
{
    bar.traded = true;

    // The file counts single shares. Elsewhere, volumes count lots (bundles of shares).
    bar.units.sharesPerLot = 1;

    // The file doesn't contain single trades. Whenever the program needs them, it makes them up from this seed.
    DayPath day;
    day.seed = seed;

    const int firstPrice = bar.units.yuanToSteps (rowsOfDay.front().close);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        // Without a row in the file, a minute keeps the price before it. Minutes before the first row have its price.
        auto& minute = day.minutes[size_t (m)];
        minute.last = m > 0 ? day.minutes[size_t (m - 1)].last : firstPrice;
        for (const auto& row : rowsOfMinute (rowsOfDay, midnightOf (bar.day), m))
            addRow (row, bar.units, minute);

        // The file doesn't tell the highest and the lowest price of a minute.
        estimateRange (day.firstPriceOf (m), minute);
    }
    day.writeTotals (bar);
    return day;
}

// Writes what the minutes of a day add up to into `bar`: its first, highest, lowest and last price, how many lots
// (packets of shares) were traded, and the amount of money that was paid for them.
void DayPath::writeTotals (DayBar& bar) const
{
    bar.lots = bar.amount = bar.high = bar.low = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[size_t (m)];
        if (minute.lots == 0)
            continue;

        // The day opens with its first trade.
        const bool isFirstWithTrade = bar.lots == 0;
        if (isFirstWithTrade)
            bar.open = bar.low = firstPriceOf (m);
        bar.high = std::max (bar.high, minute.high);
        bar.low = std::min (bar.low, minute.low);
        bar.close = minute.last;
        bar.lots += minute.lots;
        bar.amount += minute.amount;
    }

    // Money that fits into no minute at its prices still counts for the day.
    bar.amount += amountLeftOver;
}

// What the trades of a minute add up to. Without trade, the minute keeps `firstPrice`.
Minute minuteOf (std::span<const SlotTrade> trades, int firstPrice)
{
    auto minute = minuteWithoutTrade (firstPrice);
    for (const auto& trade : trades)
        if (trade.lots > 0)
        {
            minute.last = trade.lastPrice;
            minute.lots += trade.lots;
            minute.amount += trade.amount();
            minute.high = std::max (minute.high, trade.highest());
            minute.low = std::min (minute.low, trade.lowest());
        }
    return minute;
}

// Returns all trades of the running minute after a user has bought or sold `lots` (bundles of shares) at `price`.
// A minute has 20 slots of three seconds with one trade each, so the user's lots join the latest trade.
static SlotTrades tradesIncludingUser (const DayPath& day, Progress now, int price, int64_t lots)
{
    // The simulation has planned the whole minute in advance. So this gives past trades, and also those still to come.
    SlotTrades trades;
    day.fillTrades (now.minute, trades);

    // The slot that has just ended, or the first one if none has ended yet.
    const auto latestSlot = trades.begin() + std::max (0, now.threeSecondSlots - 1);

    // The joint trade has two prices: `lastPrice` for the user's lots, and `otherPrice` for all lots from before.
    const auto oldTrade = *latestSlot;
    const auto allLots = oldTrade.lots + static_cast<uint32_t> (lots);
    *latestSlot = { .lastPrice = price, .otherPrice = oldTrade.lastPrice, .lots = allLots, .lotsAtOtherPrice = oldTrade.lots };

    // The planned trades after the user's are dropped.
    std::fill (latestSlot + 1, trades.end(), SlotTrade());
    return trades;
}

// Returns this simulated day as it runs after a user has traded, and writes its new totals into `bar`.
// The whole day was made up in advance. If the user's price isn't the planned one, later prices move by as much.
DayPath DayPath::addTradeAndUpdateBar (Progress now, int price, int64_t lots, DayBar& bar) const
{
    const auto allTradesOfMinute = tradesIncludingUser (*this, now, price, lots);
    const int plannedPrice = minutes[size_t (now.minute)].last;
    const int changeOfLaterPrices = price - plannedPrice;

    // Other trades are made up from the day's seed whenever they are needed. Those of this minute must be stored,
    // because the seed knows nothing of the user.
    auto newDay = *this;
    newDay.minutes[size_t (now.minute)] = minuteOf (allTradesOfMinute, price);
    newDay.minutesWithManualTrade[now.minute] = allTradesOfMinute;

    // Later prices stay within the limits that the exchange sets for each day.
    newDay.changePricesAfter (now.minute, changeOfLaterPrices, bar.lowerLimit, bar.upperLimit);
    newDay.writeTotals (bar);
    return newDay;
}

// Moves the prices of a simulated minute by `priceChange`, because a user has traded earlier on the same day.
// They stay within the two limits that the exchange sets for the day.
static void changePrices (int priceChange, int lowerLimit, int upperLimit, Minute& minute)
{
    for (auto* price : { &minute.last, &minute.high, &minute.low })
        *price = std::clamp (*price + priceChange, lowerLimit, upperLimit);

    // `amount` is the sum of the prices of all lots (bundles of shares): 5 lots at a price of 1000 make 5000.
    const auto changeOfAmount = int64_t { priceChange } * minute.lots;

    // A limit may have changed the prices by less than `priceChange`. The amount must be possible at the new prices.
    minute.amount = nearestPossibleAmount (minute.amount + changeOfAmount, minute);
}

// Moves all prices of a simulated day after `minuteOfTrade` by `priceChange`, because a user has traded in that minute.
// They stay within the two limits that the exchange sets for the day.
void DayPath::changePricesAfter (int minuteOfTrade, int priceChange, int lowerLimit, int upperLimit)
{
    // Single trades are only stored for minutes in which a user has traded. All others are made up when they are
    // needed. Stored trades of later minutes don't fit the new prices, and are deleted, so that new ones are made up.
    const auto firstLaterMinute = minutesWithManualTrade.upper_bound (minuteOfTrade);
    minutesWithManualTrade.erase (firstLaterMinute, minutesWithManualTrade.end());

    // A minute in which nothing is traded keeps the last price of the minute before.
    for (int m = minuteOfTrade + 1; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[size_t (m)];
        if (minute.lots > 0)
            changePrices (priceChange, lowerLimit, upperLimit, minute);
        else
            minute = minuteWithoutTrade (minutes[size_t (m - 1)].last);
    }
}

} // namespace market
