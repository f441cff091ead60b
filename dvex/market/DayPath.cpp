#include "DayPath.h"

#include <numeric>
#include <ranges>

#include "Calendar.h"
#include "MinuteRules.h"
#include "Random.h"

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
int roundIntoRange (const DayBar& bar, double price) { return std::clamp (static_cast<int> (std::floor (price + 0.5)), bar.low, bar.high); }
double reflectIntoRange (double price, double low, double high) { return std::clamp (2 * std::clamp (price, low, high) - price, low, high); }
double stretchFor (int wantedHeight, double height) { return height > 0 ? std::clamp (wantedHeight / height, 0.5, 2.5) : 1; }
double heightOfArc (int minute, int duration, double highest) { return highest * 4 / (duration * duration) * minute * (duration - minute); }
void setRange (int firstPrice, Minute& m) { m.high = std::max (firstPrice, m.last); m.low = std::min (firstPrice, m.last); }
void setOnlyPrice (int price, Minute& minute) { minute.last = minute.high = minute.low = price; }
Minute minuteWithoutTrade (int price) { return { .last = price, .high = price, .low = price }; }
int within20Percent (int price, int64_t other) { return static_cast<int> (std::clamp<int64_t> (other, price * 4 / 5, price * 6 / 5)); }
int64_t nearestPossibleAmount (int64_t amount, const Minute& m) { return std::min (std::max (amount, leastAmount (m)), mostAmount (m)); }
int64_t possibleChange (const Minute& m, bool isGrowing) { return (isGrowing ? mostAmount (m) : leastAmount (m)) - m.amount; }
std::span<Minute> withoutAuctions (Minutes& minutes) { return std::span (minutes).subspan (1, lastMinute - 1); }
bool isBusy (const Minute& minute) { return minute.lots >= fewLots; }
bool staysAtLimit (const DayBar& bar, const Minute& m) { return closesAtLimit (bar) && m.high == bar.close && m.low == bar.close; }
bool isVeryBusy (const Minute& minute) { return minute.lots >= 40; }
uint32_t toLots (double count) { return static_cast<uint32_t> (std::min (count, 4e9)); }
constexpr double extraVolume (double most, int minutesAway, double speed) { return minutesAway < 0 ? 0 : most * exponential (-minutesAway / speed); }

// How much is usually traded in a minute, compared with others: most after the opening and the lunch break, and before the close.
constexpr double usualWeight (int minute)
{
    if (isAuction (minute))
        return minute == openingAuction ? 3.5 : 4;
    if (isPauseBeforeClosing (minute))
        return 0;
    const double afterOpening = extraVolume (3.2, minute, 14), beforeClose = extraVolume (0.9, closingAuction - minute, 12);
    const double afterLunch = extraVolume (0.8, minute - firstOfAfternoon, 8);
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
    const bool startsUpwards = dayReachesLimit || (seed >> 40 & 1) != 0;
    const double firstTurn = 9 + upTo255 (20) % 12, secondTurn = firstTurn + 16 + upTo255 (30) % 12, end = secondTurn + 14;      // minutes
    const double partOfWayUp = 0.88 + 0.18 * upTo255 (41) / 256, partOfWayDown = 0.88 + 0.18 * upTo255 (49) / 256;
    const bool reachesHigh = partOfWayUp >= 1, reachesLow = partOfWayDown >= 1, isLowNext = (seed >> 57 & 1) == 0;
    const double wayUp = dayReachesLimit ? 1.4 * (bar.high - bar.low) : partOfWayUp * (bar.high - bar.open);
    const double wayDown = dayReachesLimit ? wayUp : partOfWayDown * (bar.open - bar.low);
    int upTo255 (int firstBit) const { return static_cast<int> (seed >> firstBit & 0xff); }

    // A wave that rises from 0 to 1, falls to -1 and comes back to 0.
    double waveAt (int minute) const
    {
        if (minute < firstTurn)
            return minute / firstTurn;
        if (minute < secondTurn)
            return 1 - 2 * (minute - firstTurn) / (secondTurn - firstTurn);
        return std::min (0.0, (minute - end) / (end - secondTurn));
    }

    // How far the wave moves the price up, or down if it is below 0.
    double movementAt (int minute) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        return wave > 0 ? wave * wayUp : wave * wayDown;
    }

    // Makes a random movement of the price smaller: late in the day if it reaches the price limit, and otherwise early in the day.
    double makeSmaller (double movement, double movementBefore, int minute) const
    {
        if (dayReachesLimit)
            return movement * std::clamp ((90 - minute) / 50.0, 0.5, 1.0);
        const double part = std::clamp ((minute - 20) / 50.0, 0.25, 0.8);
        return movement * part + (movement - movementBefore) * (0.8 - part);
    }

    // Makes the random movements of a day's price smaller, and adds the large ones of the first hour.
    void addTo (MinuteValues& movements) const
    {
        const auto random = movements;
        for (int m = 1; m < tradingMinutesPerDay; ++m)
            movements[at (m)] = makeSmaller (random[at (m)], random[at (m - 1)], m) + movementAt (m);
    }
};

struct PricedMinute { double averagePrice; Minute* minute; };
struct DayAverage { double price, volume; };
struct Range { int least, most; };
struct Extreme { int price; bool isReached; uint64_t random; };
constexpr Range anyMinute { 4, 153 }, lateMorning { 62, 70 }, afternoon { 140, 160 };
int randomUpTo (int most, uint64_t random) { return static_cast<int> (random % static_cast<uint64_t> (most + 1)); }
int pickFrom (Range range, uint64_t random) { return range.least + randomUpTo (range.most - range.least, random); }
int pickMostlySmall (Range range, double luck) { return range.least + static_cast<int> ((range.most - range.least) * luck * luck); }
int upTo65535 (uint64_t random) { return static_cast<int> (random & 0xffff); }
double randomStep (uint64_t random) { return (upTo65535 (random) + upTo65535 (random >> 16) - 65535) / 27000.0; }
double randomActivity (uint64_t random) { return upTo65535 (random >> 32) / 65536.0; }
double randomDeviation (uint64_t random) { return 2.6 * (upTo65535 (random >> 48) / 65536.0 - 0.5); }
double heightOf (const MinuteValues& curve) { return std::max (1e-9, std::ranges::max (curve)) - std::min (-1e-9, std::ranges::min (curve)); }
uint64_t randomBitsOfMinute (size_t minute, uint64_t seed) { return randomBits (seed + minute * 0x9e3779b97f4a7c15u); }
} // namespace

// How a simulated day runs, before its trades are made up.
struct DayPlan
{
    MinuteValues movements;              // how far the price is from a straight line between open and close
    MinuteValues prices;                 // at the end of each minute, in price steps
    MinuteValues activity;               // how busy each minute is, from 0 to 1
    double highest, lowest;              // of all prices that a minute has had while the plan was made
    void updateHighestAndLowest (double price) { highest = std::max (highest, price); lowest = std::min (lowest, price); }
    int leavesLimit = 0, returnsToLimit = tradingMinutesPerDay;          // minutes; before and after, the share stands at its limit
    bool isAtLimit (size_t minute) const { return minute < at (leavesLimit) || minute >= at (returnsToLimit); }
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
    const double before = volumeBefore[at (progress.minute)], inMinute = volumeBefore[at (progress.minute + 1)] - before;
    return std::max (0.001, before + inMinute * progress.slots / slotsPerMinute);
}

// Makes the random movements of a price begin and end at 0, and nearly fill the day's price range.
static void fitMovements (const DayBar& bar, MinuteValues& movements)
{
    const double start = movements.front(), risePerMinute = (movements.back() - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        movements[at (m)] -= start + risePerMinute * m;
    const double wantedHeight = 0.95 * (bar.high - bar.low), stretch = wantedHeight / heightOf (movements);
    for (auto& movement : movements)
        movement *= stretch;
}

// Makes up at random how busy the minutes of a day are, and how its price moves. It partly follows the market.
static DayPlan drawMovements (uint64_t seed, const IntradayShape& market)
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

// Leads the price of a simulated day to `target` and back, along an arc.
static void leadTo (int target, uint64_t random, Range firstMinutes, DayPlan& plan)
{
    const int duration = pickFrom ({ 24, 73 }, random), firstMinute = pickFrom (firstMinutes, random >> 16), middle = firstMinute + duration / 2;
    const double distance = target - plan.prices[at (middle)];
    for (int m = 0; m <= duration; ++m)
    {
        auto& price = plan.prices[at (firstMinute + m)];
        price += heightOfArc (m, duration, distance);
        plan.updateHighestAndLowest (price);
    }
}

// Leads the price of a simulated day to its highest and lowest price, unless it has already come near them.
static void reachBothSides (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    if (plan.highest < nearHigh (bar))
        leadTo (bar.high, seed >> 8, anyMinute, plan);
    if (plan.lowest > nearLow (bar))
        leadTo (bar.low, seed >> 16, anyMinute, plan);
}

// Leads the price of a lively day to its highest and lowest price, if these weren't reached in the first hour.
static void reachRestOfRange (const DayBar& bar, uint64_t seed, const FirstHour& firstHour, DayPlan& plan)
{
    Extreme first { bar.high, firstHour.reachesHigh, seed >> 8 }, second { bar.low, firstHour.reachesLow, seed >> 16 };
    if (firstHour.isLowNext)
        std::swap (first, second);
    if (! first.isReached)
        leadTo (first.price, first.random, lateMorning, plan);
    if (! second.isReached)
        leadTo (second.price, second.random, afternoon, plan);
}

// Makes the prices of a simulated day fill the range between its lowest and highest price.
static void fillRange (const DayBar& bar, DayPlan& plan)
{
    const int upper = higherOfOpenAndClose (bar), lower = lowerOfOpenAndClose (bar);
    const double stretchAbove = stretchFor (bar.high - upper, plan.highest - upper);
    const double stretchBelow = stretchFor (lower - bar.low, lower - plan.lowest);
    for (auto& price : plan.prices)
    {
        if (price > upper)
            price = upper + (price - upper) * stretchAbove;
        else if (price < lower)
            price = lower - (lower - price) * stretchBelow;
        price = reflectIntoRange (price, bar.low, bar.high);
    }
}

// Copies a series of prices into fewer minutes by leaving some out, but never the one that is farthest from the day's price limit.
static void shorten (std::span<const double> prices, int limit, std::span<double> fewerMinutes)
{
    const size_t length = prices.size(), newLength = fewerMinutes.size();
    for (size_t m = 0; m < newLength; ++m)
        fewerMinutes[m] = prices[m * length / newLength];
    const auto distance = [&] (double price) { return std::abs (price - limit); };
    const auto farthest = static_cast<size_t> (std::ranges::max_element (prices, {}, distance) - prices.begin());
    fewerMinutes[farthest * newLength / length] = prices[farthest];
}

// The first minute after the opening in which a made-up price comes to the day's price limit. If none does: the number of minutes in a day.
static int firstMinuteAtLimit (int limit, const MinuteValues& prices)
{
    const auto isAtLimit = [&] (double price) { return std::abs (price - limit) < 0.5; };        // when rounded to a whole price step
    return static_cast<int> (std::find_if (prices.begin() + 1, prices.end(), isAtLimit) - prices.begin());
}

// Keeps the price of a simulated share at its limit, but for some minutes. These get the prices of the day's first `movingMinutes`.
static void stayAtLimit (int limit, int movingMinutes, DayPlan& plan)
{
    const auto oldPrices = plan.prices;
    plan.prices.fill (limit);
    const std::span minutesAway (plan.prices.begin() + plan.leavesLimit, plan.prices.begin() + plan.returnsToLimit);
    shorten (std::span (oldPrices).first (at (movingMinutes)), limit, minutesAway);
}

// Lets a simulated share that closes at its price limit stand there for most of the day.
static void holdLimit (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    constexpr int timesAtLimit = 0x11d, latestToLeave = 89, fewestMinutes = 8, mostIfItOpensThere = 48;
    const auto random = randomBits (seed, timesAtLimit);
    const bool opensAtLimit = bar.open == bar.close, leavesAgain = opensAtLimit || random % 4 == 0;
    const int movingMinutes = leavesAgain ? lastMinute : firstMinuteAtLimit (bar.close, plan.prices);
    plan.leavesLimit = opensAtLimit ? randomUpTo (latestToLeave, random) : 0;
    const Range minutesAway { fewestMinutes, plan.leavesLimit > 0 ? mostIfItOpensThere : std::max (fewestMinutes, movingMinutes) };
    plan.returnsToLimit = plan.leavesLimit + pickMostlySmall (minutesAway, randomFraction (randomBits (random)));
    stayAtLimit (bar.close, movingMinutes, plan);
}

// Makes up the prices of a simulated day: a straight line from open to close, with random movements around it.
static void drawPrices (const DayBar& bar, DayPlan& plan)
{
    plan.highest = higherOfOpenAndClose (bar);
    plan.lowest = lowerOfOpenAndClose (bar);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double line = bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;
        plan.prices[at (m)] = line + plan.movements[at (m)];
        plan.updateHighestAndLowest (plan.prices[at (m)]);
    }
}
static void drawUsualPrices (const DayBar& bar, uint64_t seed, DayPlan& plan) { drawPrices (bar, plan); reachBothSides (bar, seed, plan); }

// Makes up the prices of a day that shows users large moves in its first hour.
static void drawLivelyPrices (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    const FirstHour firstHour { bar, seed };
    firstHour.addTo (plan.movements);
    drawPrices (bar, plan);
    if (firstHour.dayReachesLimit)
        reachBothSides (bar, seed, plan);
    else
        reachRestOfRange (bar, seed, firstHour, plan);
}

// Makes up the price of each minute of a simulated day, from its open to its close.
static DayPlan planDay (const DayBar& bar, uint64_t seed, const IntradayShape& market, DayPath::Kind kind)
{
    auto plan = drawMovements (seed, market);
    fitMovements (bar, plan.movements);
    if (kind == DayPath::Kind::lively)
        drawLivelyPrices (bar, seed, plan);
    else
        drawUsualPrices (bar, seed, plan);
    fillRange (bar, plan);
    if (kind != DayPath::Kind::index && closesAtLimit (bar) && bar.high > bar.low)
        holdLimit (bar, seed, plan);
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

// Raises the average price of a day's trades: minutes with high prices get more volume, and the others less. A negative rise lowers it.
static void raiseAverage (double rise, const DayAverage& average, const MinuteValues& prices, MinuteValues& volumes)
{
    double squaredDistances = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        squaredDistances += volumes[m] * (prices[m] - average.price) * (prices[m] - average.price);
    if (squaredDistances < 0.001 * average.volume)
        return;
    const double growthPerStep = rise * average.volume / squaredDistances;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        volumes[m] *= std::clamp (1 + growthPerStep * (prices[m] - average.price), 0.4, 2.5);
}

// Moves volume between the minutes of a simulated day until the average price of its trades is nearly right.
static void meetAveragePrice (const DayBar& bar, const DayPlan& plan, MinuteValues& volumes)
{
    const double wantedPrice = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
    const double tolerance = 0.05 + 0.002 * std::max (1, bar.high - bar.low);
    auto prices = plan.prices;
    for (size_t m = openingAuction + 1; m < closingAuction; ++m)
        prices[m] = 0.5 * (plan.prices[m] + plan.prices[m - 1]);
    for (int attempt = 0; attempt < 24; ++attempt)
    {
        const auto average = averageOf (prices, volumes);
        const double missingRise = wantedPrice - average.price;
        if (std::abs (missingRise) < tolerance)
            return;
        raiseAverage (missingRise, average, prices, volumes);
    }
}

// Lets more of a share be traded in busy minutes, less while it stands at its price limit, and more when its price moves.
static void followPrices (const DayBar& bar, const DayPlan& plan, MinuteValues& volumes)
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
static MinuteValues makeVolumes (const DayBar& bar, DayPath::Kind kind, const DayPlan& plan)
{
    auto volumes = usualVolume;
    if (kind == DayPath::Kind::index)
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            volumes[m] *= 0.8 + 0.4 * plan.activity[m];
    else
    {
        followPrices (bar, plan, volumes);
        meetAveragePrice (bar, plan, volumes);
    }
    return volumes;
}

// How many of a day's lots have been traded when a part of its volume is over: at least one, and never the last one.
static int64_t lotsUntil (double partOfVolume, int64_t lotsOfDay)
{
    if (lotsOfDay < 2)
        return lotsOfDay;
    return std::clamp<int64_t> (static_cast<int64_t> (static_cast<double> (lotsOfDay) * partOfVolume), 1, lotsOfDay - 1);
}

// Divides a day's lots among its minutes, in proportion to their volumes. The opening and the closing auction get at least one lot each.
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
void DayPath::findPrices (const DayBar& bar, uint64_t seed, const IntradayShape& market, Kind kind, std::array<int, tradingMinutesPerDay>& prices)
{
    const auto plan = planDay (bar, seed, market, kind);
    prices.front() = bar.open;
    for (size_t m = 1; m < lastMinute; ++m)
        prices[m] = static_cast<int> (plan.prices[m] + 0.5);
    prices.back() = bar.close;
}

// The last price of a minute of a simulated day. A minute without trade keeps the price before it.
int DayPath::findPrice (const DayBar& bar, uint64_t seed, const IntradayShape& market, Kind kind, int minute)
{
    if (minute == closingAuction)
        return bar.close;
    const auto plan = planDay (bar, seed, market, kind);
    const auto minutes = divideLots (bar.lots, makeVolumes (bar, kind, plan));
    while (minute > openingAuction && minutes[at (minute)].lots == 0)
        --minute;
    return minute == openingAuction ? bar.open : roundIntoRange (bar, plan.prices[at (minute)]);
}

// Lets the price of a busy minute go a little beyond its first and last one.
static void widenRange (const DayBar& bar, uint64_t random, Minute& minute)
{
    const int mostSteps = 1 + (bar.high - bar.low) / 60;
    minute.high = std::min (bar.high, minute.high + randomUpTo (mostSteps, random));
    minute.low = std::max (bar.low, minute.low - randomUpTo (mostSteps, random >> 20));
}

// Lets one minute of a simulated day reach its highest price, and one its lowest, unless the day opens or closes there.
static void reachExtremes (const DayBar& bar, Minutes& minutes)
{
    const auto candidates = withoutAuctions (minutes);
    auto busyMinutes = candidates | std::views::filter (isBusy);
    auto& busiest = *std::ranges::max_element (candidates, {}, &Minute::lots);
    auto& highest = busyMinutes.empty() ? busiest : *std::ranges::max_element (busyMinutes, {}, &Minute::high);
    auto& lowest = busyMinutes.empty() ? busiest : *std::ranges::min_element (busyMinutes, {}, &Minute::low);
    if (bar.high > higherOfOpenAndClose (bar))
        highest.high = bar.high;
    if (bar.low < lowerOfOpenAndClose (bar))
        lowest.low = bar.low;
}

// Gives each minute of a simulated day its last, highest and lowest price.
static void placePrices (const DayBar& bar, const DayPlan& plan, uint64_t seed, Minutes& minutes)
{
    setOnlyPrice (bar.open, minutes[openingAuction]);
    setOnlyPrice (bar.close, minutes[closingAuction]);
    for (size_t m = openingAuction + 1; m < closingAuction; ++m)
    {
        auto& minute = minutes[m];
        const int priceBefore = minutes[m - 1].last;
        minute.last = minute.lots > 0 ? roundIntoRange (bar, plan.prices[m]) : priceBefore;
        setRange (isBusy (minute) ? priceBefore : minute.last, minute);
        if (isVeryBusy (minute) && ! staysAtLimit (bar, minute))
            widenRange (bar, randomBits (seed, m), minute);
    }
    reachExtremes (bar, minutes);
}

// Divides an index's turnover of a simulated day among its minutes, in proportion to their volume.
static void placeAmountsByVolume (const DayBar& bar, Minutes& minutes)
{
    int64_t lotsSoFar = 0, amountBefore = 0;
    for (auto& minute : minutes)
    {
        lotsSoFar += minute.lots;
        const double partOfDay = static_cast<double> (lotsSoFar) / static_cast<double> (bar.lots);
        const auto amountSoFar = static_cast<int64_t> (static_cast<double> (bar.amount) * partOfDay);
        minute.amount = amountSoFar - amountBefore;
        amountBefore = amountSoFar;
    }
}

// Makes up the turnover of each minute from its average price. Returns that of the whole day.
static int64_t payAveragePrices (Minutes& minutes)
{
    int64_t turnover = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        const int64_t sumOfFourPrices = int64_t { PathView { minutes.data() }.firstPriceOf (m) } + minute.last + minute.high + minute.low;
        minute.amount = nearestPossibleAmount (sumOfFourPrices * minute.lots / 4, minute);
        turnover += minute.amount;
    }
    return turnover;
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

// Moves lots to a minute with another price until the day's turnover has changed by `wantedChange`. Returns by how much it has changed.
static double moveLotsBetween (const PricedMinute& giver, const PricedMinute& taker, double wantedChange)
{
    const double changePerLot = std::abs (taker.averagePrice - giver.averagePrice);
    if (changePerLot <= 0)
        return 0;
    const auto enoughLots = toLots (wantedChange / changePerLot + 1);
    const auto lots = std::min ({ enoughLots, lotsToGive (*giver.minute), lotsToTake (*taker.minute) });
    giver.minute->lots -= lots;
    taker.minute->lots += lots;
    return changePerLot * lots;
}

// Moves lots from cheap minutes to expensive ones, so that the day's turnover grows by `missingMoney`. If it is below 0, they move back.
static void moveLots (int64_t missingMoney, Minutes& minutes)
{
    const auto sorted = sortByPrice (withoutAuctions (minutes), missingMoney > 0);
    double stillMissing = std::abs (static_cast<double> (missingMoney));
    for (size_t i = 0; i < sorted.size() / 2 && stillMissing > 0; ++i)
        stillMissing -= moveLotsBetween (sorted[i], sorted[sorted.size() - 1 - i], stillMissing);
}

// Adds missing money to the turnover of the minutes, up to a part of what their prices allow. Returns how much is still missing.
static int64_t addMoney (int64_t missingMoney, double part, Minutes& minutes)
{
    for (auto& minute : minutes)
    {
        const auto limit = static_cast<int64_t> (part * static_cast<double> (possibleChange (minute, missingMoney > 0)));
        const auto change = missingMoney > 0 ? std::min (limit, missingMoney) : std::max (limit, missingMoney);
        minute.amount += change;
        missingMoney -= change;
    }
    return missingMoney;
}

// By how much the turnover of a day's minutes can grow without a change of their prices, or shrink.
static int64_t possibleChangeOfDay (const Minutes& minutes, bool isGrowing)
{
    int64_t sum = 0;
    for (const auto& minute : minutes)
        sum += possibleChange (minute, isGrowing);
    return sum;
}

// Makes up how much money was paid in each minute of a simulated day. Returns how much of the day's turnover no minute could take.
static int64_t placeAmounts (const DayBar& bar, Minutes& minutes)
{
    auto missingMoney = bar.amount - payAveragePrices (minutes), possible = possibleChangeOfDay (minutes, missingMoney > 0);
    for (int attempt = 0; attempt < 20 && std::abs (missingMoney) > std::abs (possible); ++attempt)
    {
        moveLots (missingMoney - possible / 2, minutes);
        missingMoney = bar.amount - payAveragePrices (minutes);
        possible = possibleChangeOfDay (minutes, missingMoney > 0);
    }
    const double part = possible != 0 ? std::clamp (static_cast<double> (missingMoney) / static_cast<double> (possible), 0.0, 1.0) : 0;
    const auto restFromRounding = addMoney (missingMoney, part, minutes);
    return addMoney (restFromRounding, 1, minutes);
}

// Makes up the minutes of a simulated day, so that they add up to its bar, which is given.
DayPath::DayPath (const DayBar& bar, uint64_t seedOfDay, const IntradayShape& market, Kind kind) : seed (seedOfDay)
{
    if (! bar.traded)
        return;
    const auto plan = planDay (bar, seed, market, kind);
    minutes = divideLots (bar.lots, makeVolumes (bar, kind, plan));
    placePrices (bar, plan, seed, minutes);
    if (kind == Kind::index)
        placeAmountsByVolume (bar, minutes);
    else
        moneyLeftOver = placeAmounts (bar, minutes);
}

// Estimates the highest and lowest price of a minute, so that its first, last and average price lie between them.
static void estimateRange (int firstPrice, Minute& minute)
{
    setRange (firstPrice, minute);
    if (minute.lots == 0)
        return;
    const int average = within20Percent (minute.last, minute.amount / minute.lots);
    minute.high = std::max (minute.high, minute.amount % minute.lots == 0 ? average : average + 1);
    minute.low = std::min (minute.low, average);
}

// Adds a row of a price file to the minute in which it was traded.
static void addRow (const FixedBar& row, const Scale& scale, Minute& minute)
{
    minute.last = scale.inSteps (row.close);
    minute.lots += toLots (row.volume + 0.5);
    minute.amount += static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5);
}

// Reads the minutes of a day from a price file, which counts single shares instead of lots. `bar` becomes what they add up to.
DayPath DayPath::fromFile (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t seed)
{
    bar.traded = true;
    bar.scale.sharesPerLot = 1;
    DayPath day;
    day.seed = seed;
    const auto midnight = midnightOf (bar.day);
    auto nextRow = rows.begin();
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = day.minutes[at (m)];
        minute.last = m > 0 ? day.minutes[at (m - 1)].last : bar.scale.inSteps (rows.front().close);
        for (; nextRow != rows.end() && nextRow->time <= endOfMinute (midnight, m); ++nextRow)
            addRow (*nextRow, bar.scale, minute);
    }
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        estimateRange (day.firstPriceOf (m), day.minutes[at (m)]);
    day.sumUp (bar);
    return day;
}

// Makes the bar of a day what its minutes add up to.
void DayPath::sumUp (DayBar& bar) const
{
    bar.lots = bar.amount = bar.high = bar.low = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[at (m)];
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
    bar.amount += moneyLeftOver;
}

// What the trades of a minute add up to. Without trade, the minute keeps `firstPrice`.
Minute minuteOf (std::span<const SlotTrade> trades, int firstPrice)
{
    auto minute = minuteWithoutTrade (firstPrice);
    for (const auto& trade : trades)
        if (trade.lots > 0)
        {
            minute.last = trade.price;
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
    const auto latest = trades.begin() + std::max (0, now.slots - 1);
    *latest = { .price = price, .lots = latest->lots + static_cast<uint32_t> (lots), .lotsAtOtherPrice = latest->lots, .otherPrice = latest->price };
    std::fill (latest + 1, trades.end(), SlotTrade());
    return trades;
}

// The same simulated day after a user has traded. Later prices go on from his. `bar` becomes what the new day adds up to.
DayPath DayPath::withTrade (Progress now, int price, int64_t lots, DayBar& bar) const
{
    const auto trades = addManualTrade (*this, now, price, lots);
    const int priceChange = price - minutes[at (now.minute)].last;
    auto newDay = *this;
    newDay.minutes[at (now.minute)] = minuteOf (trades, price);
    newDay.minutesWithManualTrade[now.minute] = trades;
    newDay.changePricesAfter (now.minute, priceChange, bar);
    newDay.sumUp (bar);
    return newDay;
}

// Changes the prices of a minute, as far as the day's price limits allow, and its turnover with them.
static void changePrices (int priceChange, const DayBar& bar, Minute& minute)
{
    for (auto* price : { &minute.last, &minute.high, &minute.low })
        *price = std::clamp (*price + priceChange, bar.lowerLimit, bar.upperLimit);
    minute.amount = nearestPossibleAmount (minute.amount + int64_t { priceChange } * minute.lots, minute);
}

// Changes the prices of a day's later minutes after a user has traded. What users had traded in these minutes is forgotten.
void DayPath::changePricesAfter (int minuteOfTrade, int priceChange, const DayBar& bar)
{
    minutesWithManualTrade.erase (minutesWithManualTrade.upper_bound (minuteOfTrade), minutesWithManualTrade.end());
    for (size_t m = at (minuteOfTrade + 1); m < tradingMinutesPerDay; ++m)
        if (minutes[m].lots > 0)
            changePrices (priceChange, bar, minutes[m]);
        else
            minutes[m] = minuteWithoutTrade (minutes[m - 1].last);
}

} // namespace market
