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
double moderateFactorFromTo (double height, int wantedHeight) { return height > 0 ? std::clamp (wantedHeight / height, 0.5, 2.5) : 1; }
double ratio (int64_t a, int64_t b) { return static_cast<double> (a) / static_cast<double> (b); }
double toleranceFor (const DayBar& bar) { return 0.05 + 0.002 * std::max (1, bar.high - bar.low); }
double heightOfArc (int minute, int duration, double highest) { return highest * 4 / (duration * duration) * minute * (duration - minute); }
double interpolate (double from, double to, int steps, int allSteps) { return from + (to - from) * steps / allSteps; }
void setOnlyPrice (int price, Minute& minute) { minute.last = minute.high = minute.low = price; }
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
    const bool startsUpwards = dayReachesLimit || (seed >> 40 & 1) != 0, isLowNext = (seed >> 57 & 1) == 0;
    const double minuteOfTop = 9 + upTo255 (20) % 12, minuteOfBottom = minuteOfTop + 16 + upTo255 (30) % 12, minuteOfEnd = minuteOfBottom + 14;
    const double partOfWayUp = 0.88 + 0.18 * upTo255 (41) / 256, partOfWayDown = 0.88 + 0.18 * upTo255 (49) / 256;
    const bool leavesLowForMorning = partOfWayDown < 1 && isLowNext, leavesLowForAfternoon = partOfWayDown < 1 && ! isLowNext;
    const bool leavesHighForMorning = partOfWayUp < 1 && ! isLowNext, leavesHighForAfternoon = partOfWayUp < 1 && isLowNext;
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

    // Makes a random movement of the price smaller, depending on the time of day and on whether the day reaches its upper price limit.
    double makeSmaller (double movement, double latestStep, int minute) const
    {
        if (dayReachesLimit)
            return movement * std::clamp ((90 - minute) / 50.0, 0.5, 1.0);           // all of it until minute 40, half of it from minute 65 on
        const double partOfOlderSteps = std::clamp ((minute - 20) / 50.0, 0.25, 0.8);        // a quarter until minute 32, most from minute 60 on
        return movement * partOfOlderSteps + latestStep * (0.8 - partOfOlderSteps);  // `movement` contains the latest step: 80 percent of that stay
    }

    // Changes how far a price is from a straight line in each minute: makes its random distances smaller, and adds the movement of the first hour.
    void changeMovements (MinuteValues& distances) const
    {
        for (size_t m = lastMinute; m > 0; --m)          // backwards, as each minute needs the old value of the minute before
        {
            const double latestStep = distances[m] - distances[m - 1];   // it may keep more of its size than older steps
            distances[m] = makeSmaller (distances[m], latestStep, int (m)) + movementInFirstHour (int (m));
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

// Makes up at random how busy the minutes of a day are, and how its price moves. It partly follows the market.
static DayPlan makeRandomMovements (uint64_t seed, const IntradayShape& market)
{
    DayPlan plan;
    double movementSinceOpen = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto random = randomBitsOfMinute (m, seed);
        plan.activity[m] = randomActivity (random);
        if (m > 0)
            movementSinceOpen += randomStep (random) * (0.5 + 1.2 * plan.activity[m]);
        plan.movements[m] = movementSinceOpen + 0.8 * market[m] + randomDeviation (random);
    }
    return plan;
}

// Lets the price of a simulated day rise or fall to `target` and come back. This begins in one of `firstMinutes`.
static void visitPrice (int target, Range firstMinutes, uint64_t random, DayPlan& plan)
{
    const int duration = pickFrom (minutesOfVisit, random), firstMinute = pickFrom (firstMinutes, random >> 16);
    const double distanceInMiddle = target - plan.prices[size_t (firstMinute + duration / 2)];
    for (int m = 0; m <= duration; ++m)
        plan.setPriceAndWidenRange (firstMinute + m, plan.prices[size_t (firstMinute + m)] + heightOfArc (m, duration, distanceInMiddle));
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

// Lets the price of a simulated day go to its highest and its lowest price after the first hour, if that hour has left this for later.
static void addHighAndLowAfterFirstHour (const DayBar& bar, uint64_t seed, const FirstHour& firstHour, DayPlan& plan)
{
    if (firstHour.leavesLowForMorning)
        visitLow (bar, lateMorning, seed, plan);
    if (firstHour.leavesHighForMorning)
        visitHigh (bar, lateMorning, seed, plan);
    if (firstHour.leavesHighForAfternoon)
        visitHigh (bar, afternoon, seed, plan);
    if (firstHour.leavesLowForAfternoon)
        visitLow (bar, afternoon, seed, plan);
}

// Stretches the planned prices of a simulated day moderately, so that they come near its highest and lowest price, but never lie beyond.
static void stretchToHighAndLow (const DayBar& bar, DayPlan& plan)
{
    const int upper = higherOfOpenAndClose (bar), lower = lowerOfOpenAndClose (bar);
    const double factorAbove = moderateFactorFromTo (plan.highest - upper, bar.high - upper);
    const double factorBelow = moderateFactorFromTo (lower - plan.lowest, lower - bar.low);
    for (auto& price : plan.prices)
    {
        if (price > upper)
            price = upper + (price - upper) * factorAbove;
        else if (price < lower)
            price = lower - (lower - price) * factorBelow;
        price = reflectIntoRange (price, bar.low, bar.high);
    }
}

// Copies prices into fewer minutes by leaving some out, but keeps the one that is farthest from the day's price limit.
static void squeeze (std::span<const double> prices, int priceLimit, std::span<double> fewerMinutes)
{
    for (size_t m = 0; m < fewerMinutes.size(); ++m)
        fewerMinutes[m] = prices[m * prices.size() / fewerMinutes.size()];
    const auto distance = [&] (double price) { return std::abs (price - priceLimit); };
    const auto farthest = static_cast<size_t> (std::ranges::max_element (prices, {}, distance) - prices.begin());
    fewerMinutes[farthest * fewerMinutes.size() / prices.size()] = prices[farthest];
}

// The prices of a simulated day until they reach `limit` after the opening.
static std::vector<double> pricesUntilLimit (int limit, const MinuteValues& prices)
{
    const auto isAtLimit = [&] (double price) { return std::abs (price - limit) < 0.5; };
    const auto afterOpening = prices.begin() + 1;
    return { prices.begin(), std::find_if (afterOpening, prices.end(), isAtLimit) };
}
static std::vector<double> allButLastPrice (const MinuteValues& prices) { return { prices.begin(), prices.end() - 1 }; }

// Lets a simulated share that closes at its price limit stand there all day, except for some minutes. The planned prices are squeezed into these.
static void stayAtLimit (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    constexpr int latestToLeave = 89, fewestMinutesAway = 8, longestBreak = 48;
    const auto random = randomForLimit (seed);
    const bool opensAtLimit = bar.open == bar.close, usesWholeDay = opensAtLimit || random % 4 == 0;
    const std::vector<double> pricesAway = usesWholeDay ? allButLastPrice (plan.prices) : pricesUntilLimit (bar.close, plan.prices);
    plan.firstMinuteAway = opensAtLimit ? randomUpTo (latestToLeave, random) : openingAuction;
    const bool startsAway = plan.firstMinuteAway == openingAuction;      // then it may be away for as many minutes as there are prices
    const int mostMinutesAway = startsAway ? std::max (fewestMinutesAway, static_cast<int> (pricesAway.size())) : longestBreak;
    plan.returnsToLimit = plan.firstMinuteAway + pickMostlySmall ({ fewestMinutesAway, mostMinutesAway }, randomFraction (randomBits (random)));
    plan.prices.fill (bar.close);
    squeeze (pricesAway, bar.close, plan.pricesAwayFromLimit());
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

// Makes up the prices of a day that shows users large moves in its first hour: the largest if the day reaches its upper price limit.
static void makeLivelyPrices (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    const FirstHour firstHour { bar, seed };
    firstHour.changeMovements (plan.movements);
    makePrices (bar, plan);
    if (firstHour.dayReachesLimit)
        addMissingHighAndLow (bar, seed, plan);          // seldom missing after such large moves
    else
        addHighAndLowAfterFirstHour (bar, seed, firstHour, plan);        // smaller moves may stop just before the day's high or low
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

// Changes the average price of a day's trades by about `change`, by giving more volume to minutes whose prices are in that direction.
static void changeVolumes (double change, const DayAverage& average, const MinuteValues& prices, MinuteValues& volumes)
{
    const auto distance = [&] (size_t minute) { return prices[minute] - average.price; };
    double growthInTrial = 0;                            // how much the day's turnover would grow if each volume were multiplied by 1 + distance
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        growthInTrial += volumes[m] * distance (m) * distance (m);
    if (growthInTrial < 0.001 * average.volume)
        return;                                          // all prices are nearly the same
    const double wantedGrowth = change * average.volume, partOfTrial = wantedGrowth / growthInTrial;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        volumes[m] *= std::clamp (1 + partOfTrial * distance (m), 0.4, 2.5);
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
            volumes[m] *= 0.8 + 0.4 * plan.activity[m];
    else
    {
        adaptToPrices (bar, plan, volumes);
        meetAveragePrice (bar, plan, volumes);           // more volume at high prices raises the day's average price
    }
    return volumes;
}

// Rounds a part of a day's lots down to whole lots, but at least to one. If the day has several, one always stays for the closing auction.
static int64_t lotsUntil (double partOfDay, int64_t lotsOfDay)
{
    if (lotsOfDay < 2)
        return lotsOfDay;
    return std::clamp<int64_t> (static_cast<int64_t> (static_cast<double> (lotsOfDay) * partOfDay), 1, lotsOfDay - 1);
}

// Divides a day's lots among its minutes, in proportion to their volumes. The closing auction gets the rest.
static Minutes divideLots (int64_t lotsOfDay, const MinuteValues& volumes)
{
    const double volumeOfDay = std::accumulate (volumes.begin(), volumes.end(), 0.0);
    Minutes minutes;
    double volumeSoFar = 0;
    int64_t lotsBefore = 0;
    for (size_t m = 0; m < closingAuction; ++m)
    {
        volumeSoFar += volumes[m];
        const auto lotsSoFar = lotsUntil (volumeSoFar / volumeOfDay, lotsOfDay);
        minutes[m].lots = static_cast<uint32_t> (lotsSoFar - lotsBefore);
        lotsBefore = lotsSoFar;
    }
    minutes[closingAuction].lots = static_cast<uint32_t> (lotsOfDay - lotsBefore);
    return minutes;
}

// Makes up the last price of each minute of a simulated day.
void DayPath::makeUpPrices (const DayBar& bar, uint64_t seed, const IntradayShape& market, Kind kind, std::array<int, tradingMinutesPerDay>& prices)
{
    const auto plan = planDay (bar, seed, market, kind);
    prices.front() = bar.open;
    for (size_t m = 1; m < lastMinute; ++m)
        prices[m] = static_cast<int> (plan.prices[m] + 0.5);
    prices.back() = bar.close;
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

// Lets one busy minute of a simulated day reach its highest price, and one its lowest, unless the day opens or closes there.
static void reachExtremes (const DayBar& bar, std::span<Minute> minutes)
{
    const auto& busiest = *std::ranges::max_element (minutes, {}, &Minute::lots);
    auto busyMinutes = minutes | std::views::filter ([&] (const Minute& m) { return isBusy (m) || &m == &busiest; });  // at least the busiest
    if (bar.high > higherOfOpenAndClose (bar))
        std::ranges::max_element (busyMinutes, {}, &Minute::high)->high = bar.high;
    if (bar.low < lowerOfOpenAndClose (bar))
        std::ranges::min_element (busyMinutes, {}, &Minute::low)->low = bar.low;
}

// Gives each minute of a simulated day its last, highest and lowest price.
static void placePrices (const DayBar& bar, const DayPlan& plan, uint64_t seed, Minutes& minutes)
{
    setOnlyPrice (bar.open, minutes[openingAuction]);
    setOnlyPrice (bar.close, minutes[closingAuction]);
    for (size_t m = openingAuction + 1; m < closingAuction; ++m)
    {
        const int priceBefore = minutes[m - 1].last;
        auto& minute = minutes[m];
        setOnlyPrice (minute.lots > 0 ? roundIntoRange (bar, plan.prices[m]) : priceBefore, minute);
        if (isBusy (minute))                             // it has several trades, and may begin at the price before
            includePrice (priceBefore, minute);
        if (isVeryBusy (minute) && ! staysAtPriceLimit (bar, minute))
            widenRange (bar, randomBits (seed, m), minute);
    }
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

// Estimates each minute's turnover. Returns what their sum lacks, and what the minutes' prices allow to add: both below 0 if the sum is too large.
static MissingMoney estimateAmounts (const DayBar& bar, Minutes& minutes)
{
    MissingMoney missing { .amount = bar.amount };
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[size_t (m)];
        minute.amount = estimateAmount (firstPriceOf (m, minutes), minute);
        missing.amount -= minute.amount;
    }
    for (const auto& minute : minutes)
        missing.allowedByPrices += possibleChange (minute, missing.amount > 0);
    return missing;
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

// Moves lots from cheap minutes to expensive ones until the day's turnover has grown by `wantedChange`. If that is below 0, they move back.
static void changeTurnoverByMovingLots (int64_t wantedChange, Minutes& minutes)
{
    const bool isCheapestFirst = wantedChange > 0;
    const auto sorted = sortByPrice (withoutAuctions (minutes), isCheapestFirst);        // pointers to the minutes
    double changeLeft = std::abs (static_cast<double> (wantedChange));
    for (int giver = 0, taker = static_cast<int> (sorted.size()) - 1; giver < taker && changeLeft > 0; ++giver, --taker)
        changeLeft -= moveLotsBetween (sorted[size_t (giver)], sorted[size_t (taker)], changeLeft);
}

// Changes the minutes' turnover by `wantedChange` in all, but each by at most `partOfPossible` of what its prices allow. Returns what is missing.
static int64_t changeTurnover (int64_t wantedChange, double partOfPossible, Minutes& minutes)
{
    for (auto& minute : minutes)
    {
        const auto allowed = static_cast<int64_t> (partOfPossible * static_cast<double> (possibleChange (minute, wantedChange > 0)));
        const auto change = nearerToZero (allowed, wantedChange);        // both are negative if the turnover must fall
        minute.amount += change;
        wantedChange -= change;
    }
    return wantedChange;
}

// Makes up how much money was paid in each minute of a simulated day. Returns what is left of the day's turnover because it fits no minute's prices.
static int64_t placeAmountsByPrice (const DayBar& bar, Minutes& minutes)
{
    auto missing = estimateAmounts (bar, minutes);       // also sets the amounts of the minutes
    for (int attempt = 0; attempt < 20 && isMoreThanPricesAllow (missing); ++attempt)
    {
        const auto addedAfterLoop = missing.allowedByPrices / 2;         // no lots must move for this: prices allow twice as much
        changeTurnoverByMovingLots (missing.amount - addedAfterLoop, minutes);           // to minutes where a lot costs more, or less
        missing = estimateAmounts (bar, minutes);
    }
    const auto restFromRounding = changeTurnover (missing.amount, partOfPossible (missing), minutes);   // each takes the same part of what it can
    return changeTurnover (restFromRounding, 1, minutes);                // as much as possible in the first minutes
}

// Makes up the prices, the volume and the turnover of each minute of a simulated day.
DayPath::DayPath (const DayBar& bar, uint64_t seedOfDay, const IntradayShape& market, Kind kind) : seed (seedOfDay)
{
    if (! bar.traded)
        return;
    const auto plan = planDay (bar, seed, market, kind);
    minutes = divideLots (bar.lots, makeVolumeWeights (bar, kind, plan));
    placePrices (bar, plan, seed, minutes);
    if (kind == Kind::index)
        placeAmountsByVolume (bar, minutes);             // divides the whole turnover
    else
        amountLeftOver = placeAmountsByPrice (bar, minutes);             // the part of the turnover that fits no minute's prices
}

// Estimates the highest and lowest price of a minute, so that its first, last and average price lie between them.
static void estimateRange (int firstPrice, Minute& minute)
{
    setOnlyPrice (minute.last, minute);
    includePrice (firstPrice, minute);
    if (minute.lots == 0)
        return;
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

// Reads the minutes of a day from a price file, and their totals into `bar`. The file counts single shares, and gives no highest and lowest prices.
DayPath DayPath::fromFile (const std::vector<FixedBar>& rowsOfDay, DayBar& bar, uint64_t seed)
{
    bar.traded = true;
    bar.units.sharesPerLot = 1;
    DayPath day;
    day.seed = seed;
    const int firstPrice = bar.units.yuanToSteps (rowsOfDay.front().close);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = day.minutes[size_t (m)];
        minute.last = m > 0 ? day.minutes[size_t (m - 1)].last : firstPrice;     // stays so if nothing was traded in this minute
        for (const auto& row : rowsOfMinute (rowsOfDay, midnightOf (bar.day), m))
            addRow (row, bar.units, minute);
        estimateRange (day.firstPriceOf (m), minute);
    }
    day.writeTotals (bar);
    return day;
}

// Writes the prices, the volume and the turnover of the whole day into its bar.
void DayPath::writeTotals (DayBar& bar) const
{
    bar.lots = bar.amount = bar.high = bar.low = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[size_t (m)];
        if (minute.lots == 0)
            continue;
        if (bar.lots == 0)
            bar.open = bar.low = firstPriceOf (m);
        bar.high = std::max (bar.high, minute.high);
        bar.low = std::min (bar.low, minute.low);
        bar.close = minute.last;
        bar.lots += minute.lots;
        bar.amount += minute.amount;
    }
    bar.amount += amountLeftOver;                        // belongs to the day's turnover, but to none of its minutes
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

// The trades of the running minute after a user has traded. His lots are added to the latest trade, and later trades are dropped.
static SlotTrades addManualTrade (const DayPath& day, Progress now, int price, int64_t lots)
{
    SlotTrades trades;
    day.fillTrades (now.minute, trades);
    const auto latest = trades.begin() + std::max (0, now.threeSecondSlots - 1);         // of the three seconds that have just ended
    const auto old = *latest;
    const auto allLots = old.lots + static_cast<uint32_t> (lots);
    *latest = { .lastPrice = price, .otherPrice = old.lastPrice, .lots = allLots, .lotsAtOtherPrice = old.lots };      // all old lots get one price
    std::fill (latest + 1, trades.end(), SlotTrade());
    return trades;
}

// The same simulated day after a user has traded. Later prices rise or fall by as much as his price differs from the one without his trade.
DayPath DayPath::addTradeAndUpdateBar (Progress now, int price, int64_t lots, DayBar& bar) const
{
    const auto trades = addManualTrade (*this, now, price, lots);
    const int changeOfLaterPrices = price - minutes[size_t (now.minute)].last;
    auto newDay = *this;
    newDay.minutes[size_t (now.minute)] = minuteOf (trades, price);
    newDay.minutesWithManualTrade[now.minute] = trades;
    newDay.changePricesAfter (now.minute, changeOfLaterPrices, bar.lowerLimit, bar.upperLimit);
    newDay.writeTotals (bar);
    return newDay;
}

// Changes the prices of a minute, as far as the day's price limits allow, and its turnover with them.
static void changePrices (int priceChange, int lowerLimit, int upperLimit, Minute& minute)
{
    for (auto* price : { &minute.last, &minute.high, &minute.low })
        *price = std::clamp (*price + priceChange, lowerLimit, upperLimit);
    minute.amount = nearestPossibleAmount (minute.amount + int64_t { priceChange } * minute.lots, minute);       // amounts are prices times lots
}

// Changes a day's prices after the minute of a user's trade. Trades that are stored for later minutes don't fit the new prices: they are removed.
void DayPath::changePricesAfter (int minuteOfTrade, int priceChange, int lowerLimit, int upperLimit)
{
    const auto firstLaterMinute = minutesWithManualTrade.upper_bound (minuteOfTrade);
    minutesWithManualTrade.erase (firstLaterMinute, minutesWithManualTrade.end());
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
