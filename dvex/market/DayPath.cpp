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
struct Point { int time; double height; };
double heightBetween (Point a, Point b, int time) { return a.height + (b.height - a.height) * (time - a.time) / (b.time - a.time); }
bool closesAtLimit (const DayBar& bar) { return bar.close == bar.upperLimit || bar.close == bar.lowerLimit; }
int roundIntoRange (const DayBar& bar, double price) { return std::clamp (static_cast<int> (std::floor (price + 0.5)), bar.low, bar.high); }
double bounceIntoRange (double price, double low, double high) { return std::clamp (2 * std::clamp (price, low, high) - price, low, high); }
double stretchFor (int wantedHeight, double height) { return height > 0 ? std::clamp (wantedHeight / height, 0.5, 2.5) : 1; }
double heightOfArc (int minute, int duration, double highest) { return highest * 4 / (duration * duration) * minute * (duration - minute); }
void setRange (int firstPrice, Minute& m) { m.high = std::max (firstPrice, m.last); m.low = std::min (firstPrice, m.last); }
void setOnlyPrice (int price, Minute& minute) { minute.last = minute.high = minute.low = price; }
int64_t nearestPossibleAmount (int64_t amount, const Minute& m) { return std::clamp (amount, leastAmount (m), mostAmount (m)); }
int64_t possibleChange (const Minute& m, int64_t missingMoney) { return (missingMoney > 0 ? mostAmount (m) : leastAmount (m)) - m.amount; }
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
    const int firstTurn = 9 + upTo255 (20) % 12, secondTurn = firstTurn + 16 + upTo255 (30) % 12, end = secondTurn + 14;         // minutes
    const double partOfWayUp = 0.88 + 0.18 * upTo255 (41) / 256, partOfWayDown = 0.88 + 0.18 * upTo255 (49) / 256;
    const double wayUp = dayReachesLimit ? 1.4 * (bar.high - bar.low) : partOfWayUp * (bar.high - bar.open);
    const double wayDown = dayReachesLimit ? wayUp : partOfWayDown * (bar.open - bar.low);
    int upTo255 (int firstBit) const { return static_cast<int> (seed >> firstBit & 0xff); }

    // A wave that rises from 0 to 1, falls to -1 and comes back to 0.
    double waveAt (int minute) const
    {
        const Point beginning { 0, 0 }, top { firstTurn, 1 }, bottom { secondTurn, -1 }, ending { end, 0 };
        if (minute < top.time)
            return heightBetween (beginning, top, minute);
        if (minute < bottom.time)
            return heightBetween (top, bottom, minute);
        return minute < ending.time ? heightBetween (ending, bottom, minute) : 0;
    }

    // How far the wave moves the price up, or down if it is below 0.
    double movementAt (int minute) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        return wave > 0 ? wave * wayUp : wave * wayDown;
    }

    // Makes a random movement of the price smaller, so that the wave stands out.
    double calm (double movement, double latestStep, int minute) const
    {
        if (dayReachesLimit)
            return movement * std::clamp (heightBetween ({ 90, 0 }, { 40, 1 }, minute), 0.5, 1.0);
        const double part = std::clamp (heightBetween ({ 20, 0 }, { 70, 1 }, minute), 0.25, 0.8);
        return movement * part + latestStep * (0.8 - part);
    }

    // Adds the wave to the random movements of a day's price.
    void addWaveTo (MinuteValues& movements) const
    {
        const auto random = movements;
        for (int m = 1; m < tradingMinutesPerDay; ++m)
            movements[at (m)] = calm (random[at (m)], random[at (m)] - random[at (m - 1)], m) + movementAt (m);
    }
};

struct PricedMinute { double averagePrice; Minute* minute; };
struct DayAverage { double price, volume; };
struct Range { int least, most; };
int randomUpTo (int most, uint64_t random) { return static_cast<int> (random % static_cast<uint64_t> (most + 1)); }
int pickFrom (Range range, uint64_t random) { return range.least + randomUpTo (range.most - range.least, random); }
int pickMostlySmall (Range range, double luck) { return range.least + static_cast<int> ((range.most - range.least) * luck * luck); }
int upTo65535 (uint64_t random) { return static_cast<int> (random & 0xffff); }
double upTo1 (uint64_t random) { return upTo65535 (random) / 65536.0; }
double randomStep (uint64_t random) { return (upTo65535 (random) + upTo65535 (random >> 16) - 65535) / 27000.0; }
double randomDeviation (uint64_t random) { return 2.6 * (upTo1 (random) - 0.5); }
uint64_t randomBitsOfMinute (size_t minute, uint64_t seed) { return randomBits (seed + minute * 0x9e3779b97f4a7c15u); }
} // namespace

// How a simulated day runs, before its trades are made up.
struct DayPlan
{
    MinuteValues movements;              // how far the price is from a straight line between open and close
    MinuteValues prices;                 // at the end of each minute, in price steps
    MinuteValues activity;               // how busy each minute is, from 0 to 1
    double highest, lowest;              // of all prices that a minute has had while the plan was made
    void include (double price) { highest = std::max (highest, price); lowest = std::min (lowest, price); }
    int leavesLimit = 0, returnsToLimit = tradingMinutesPerDay;          // minutes; before and after, the share stands at its limit
    bool isAtLimit (size_t minute) const { return minute < at (leavesLimit) || minute >= at (returnsToLimit); }
};

static constexpr std::array<double, tradingMinutesPerDay + 1> findVolumeBeforeEachMinute()
{
    std::array<double, tradingMinutesPerDay + 1> parts {};
    std::partial_sum (usualVolume.begin(), usualVolume.end(), parts.begin() + 1);
    return parts;
}

// Which part of a day's volume has usually been traded by a time of day. It is never 0.
double usualPartOfVolume (Progress progress)
{
    static constexpr auto volumeBefore = findVolumeBeforeEachMinute();
    if (progress >= wholeDay)
        return 1;
    const double before = volumeBefore[at (progress.minute)], after = volumeBefore[at (progress.minute + 1)];
    return std::max (1e-3, heightBetween ({ 0, before }, { slotsPerMinute, after }, progress.slots));
}

// Tilts and stretches the random movements of a price, so that they begin and end at 0 and nearly fill the day's price range.
static void fitMovements (const DayBar& bar, MinuteValues& movements)
{
    const double start = movements.front(), risePerMinute = (movements.back() - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        movements[at (m)] -= start + risePerMinute * m;
    const double tiny = 1e-9, highest = std::max (tiny, std::ranges::max (movements)), lowest = std::min (-tiny, std::ranges::min (movements));
    const double stretch = 0.95 * (bar.high - bar.low) / (highest - lowest);
    for (auto& movement : movements)
        movement *= stretch;
}

// Makes up how busy the minutes of a day are, and how the price moves at random. It partly follows the market.
static DayPlan drawMovements (uint64_t seed, const IntradayShape& market)
{
    DayPlan plan;
    double movement = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto random = randomBitsOfMinute (m, seed);
        plan.activity[m] = upTo1 (random >> 32);
        if (m > 0)
            movement += randomStep (random) * (0.5 + 1.2 * plan.activity[m]);
        plan.movements[m] = movement + 0.8 * market[m] + randomDeviation (random >> 48);
    }
    return plan;
}

// Leads the price of a simulated day to `target` and back, along an arc.
static void leadTo (int target, uint64_t random, Range firstMinutes, DayPlan& plan)
{
    const int duration = pickFrom ({ 24, 73 }, random), firstMinute = pickFrom (firstMinutes, random >> 16);
    const double distance = target - plan.prices[at (firstMinute + duration / 2)];
    for (int m = 0; m <= duration; ++m)
    {
        auto& price = plan.prices[at (firstMinute + m)];
        price += heightOfArc (m, duration, distance);
        plan.include (price);
    }
}
static void leadToHigh (const DayBar& bar, uint64_t seed, Range firstMinutes, DayPlan& plan) { leadTo (bar.high, seed >> 8, firstMinutes, plan); }
static void leadToLow (const DayBar& bar, uint64_t seed, Range firstMinutes, DayPlan& plan) { leadTo (bar.low, seed >> 16, firstMinutes, plan); }

// Leads the price of a simulated day to its highest and lowest price, unless it has already come near them.
static void reachBothSides (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    constexpr Range anyTime { 4, 153 };
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double nearHigh = top + 0.4 * (bar.high - top), nearLow = bottom - 0.4 * (bottom - bar.low);
    if (plan.highest < nearHigh)
        leadToHigh (bar, seed, anyTime, plan);
    if (plan.lowest > nearLow)
        leadToLow (bar, seed, anyTime, plan);
}

// Leads the price of a lively day to its highest and lowest price, if the first hour didn't reach them.
static void reachRestOfRange (const DayBar& bar, uint64_t seed, const FirstHour& firstHour, DayPlan& plan)
{
    constexpr Range inMorning { 62, 70 }, inAfternoon { 140, 160 };
    const bool isHighMissing = firstHour.partOfWayUp < 1, isLowMissing = firstHour.partOfWayDown < 1, isHighFirst = (seed >> 57 & 1) != 0;
    if (isHighMissing && isHighFirst)
        leadToHigh (bar, seed, inMorning, plan);
    if (isLowMissing)
        leadToLow (bar, seed, isHighFirst ? inAfternoon : inMorning, plan);
    if (isHighMissing && ! isHighFirst)
        leadToHigh (bar, seed, inAfternoon, plan);
}

// Stretches the prices of a simulated day to the range between its lowest and highest price.
static void fitIntoRange (const DayBar& bar, DayPlan& plan)
{
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double stretchAbove = stretchFor (bar.high - top, plan.highest - top);
    const double stretchBelow = stretchFor (bottom - bar.low, bottom - plan.lowest);
    for (auto& price : plan.prices)
    {
        if (price > top)
            price = top + (price - top) * stretchAbove;
        else if (price < bottom)
            price = bottom - (bottom - price) * stretchBelow;
        price = bounceIntoRange (price, bar.low, bar.high);
    }
}

// Copies a series of prices into fewer minutes by leaving some out. The price farthest from the day's price limit is always kept.
static void squeeze (std::span<const double> prices, int limit, std::span<double> fewerMinutes)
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

// Keeps a simulated share at its price limit, but for some minutes. In these, its price moves as it would have done in `movingMinutes`.
static void stayAtLimit (int limit, int movingMinutes, DayPlan& plan)
{
    const auto pricesBefore = plan.prices;
    plan.prices.fill (limit);
    const std::span minutesAway (plan.prices.begin() + plan.leavesLimit, plan.prices.begin() + plan.returnsToLimit);
    squeeze (std::span (pricesBefore).first (at (movingMinutes)), limit, minutesAway);
}

// Lets a simulated share that closes at its price limit stand there for most of the day.
static void holdLimit (const DayBar& bar, uint64_t seed, DayPlan& plan)
{
    constexpr int timesAtLimit = 0x11d, latestToLeave = 89, fewestMinutes = 8, mostIfItOpensThere = 48;
    const auto random = randomBits (seed, timesAtLimit);
    const bool opensAtLimit = bar.open == bar.close, staysOnceThere = ! opensAtLimit && random % 4 != 0;
    const int movingMinutes = staysOnceThere ? firstMinuteAtLimit (bar.close, plan.prices) : lastMinute;
    plan.leavesLimit = opensAtLimit ? randomUpTo (latestToLeave, random) : 0;
    const int mostMinutes = plan.leavesLimit > 0 ? mostIfItOpensThere : std::max (fewestMinutes, movingMinutes);
    plan.returnsToLimit = plan.leavesLimit + pickMostlySmall ({ fewestMinutes, mostMinutes }, randomFraction (randomBits (random)));
    stayAtLimit (bar.close, movingMinutes, plan);
}

// Makes up the prices of a simulated day: a straight line from open to close, with random movements around it.
static void drawPrices (const DayBar& bar, DayPlan& plan)
{
    plan.highest = std::max (bar.open, bar.close);
    plan.lowest = std::min (bar.open, bar.close);
    const Point start { 0, static_cast<double> (bar.open) }, end { lastMinute, static_cast<double> (bar.close) };
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        plan.prices[at (m)] = heightBetween (start, end, m) + plan.movements[at (m)];
        plan.include (plan.prices[at (m)]);
    }
}

// Makes up the price of each minute of a simulated day, from its open to its close.
static DayPlan planDay (const DayBar& bar, uint64_t seed, const IntradayShape& market, DayPath::Kind kind)
{
    const bool isLively = kind == DayPath::Kind::lively, hasPriceLimits = kind != DayPath::Kind::index;
    const FirstHour firstHour { bar, seed };
    auto plan = drawMovements (seed, market);
    fitMovements (bar, plan.movements);
    if (isLively)
        firstHour.addWaveTo (plan.movements);
    drawPrices (bar, plan);
    if (isLively && ! firstHour.dayReachesLimit)
        reachRestOfRange (bar, seed, firstHour, plan);
    else
        reachBothSides (bar, seed, plan);
    fitIntoRange (bar, plan);
    if (hasPriceLimits && closesAtLimit (bar) && bar.high > bar.low)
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

// Raises the average price of a day's trades: volume grows in minutes with high prices, and shrinks in others. A negative rise lowers it.
static void raiseAverage (double rise, const DayAverage& average, const MinuteValues& prices, MinuteValues& volumes)
{
    double squaredDistances = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        squaredDistances += volumes[m] * (prices[m] - average.price) * (prices[m] - average.price);
    if (squaredDistances < 1e-3 * average.volume)
        return;
    const double growthPerStep = rise * average.volume / squaredDistances;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        volumes[m] *= std::clamp (1 + growthPerStep * (prices[m] - average.price), 0.4, 2.5);
}

// Moves volume between the minutes of a simulated day until the average price of its trades is right.
static void meetAveragePrice (const DayBar& bar, const DayPlan& plan, MinuteValues& volumes)
{
    const double wantedPrice = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
    const double tolerance = 0.05 + 0.002 * std::max (1, bar.high - bar.low);
    auto averagePrices = plan.prices;
    for (size_t m = 1; m < lastMinute; ++m)
        averagePrices[m] = 0.5 * (plan.prices[m] + plan.prices[m - 1]);
    for (int attempt = 0; attempt < 24; ++attempt)
    {
        const auto average = averageOf (averagePrices, volumes);
        const double missingRise = wantedPrice - average.price;
        if (std::abs (missingRise) < tolerance)
            return;
        raiseAverage (missingRise, average, averagePrices, volumes);
    }
}

// Lets more be traded in a share's busy minutes, and when its price moves, but little at its price limit.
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
    if (bar.high > std::max (bar.open, bar.close))
        highest.high = bar.high;
    if (bar.low < std::min (bar.open, bar.close))
        lowest.low = bar.low;
}

// Gives each minute of a simulated day its last, highest and lowest price.
static void placePrices (const DayBar& bar, const DayPlan& plan, uint64_t seed, Minutes& minutes)
{
    setOnlyPrice (bar.open, minutes[openingAuction]);
    setOnlyPrice (bar.close, minutes[closingAuction]);
    for (size_t m = 1; m < closingAuction; ++m)
    {
        auto& minute = minutes[m];
        const int priceBefore = minutes[m - 1].last;
        setOnlyPrice (minute.lots > 0 ? roundIntoRange (bar, plan.prices[m]) : priceBefore, minute);
        if (isBusy (minute))
            setRange (priceBefore, minute);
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
    const auto lots = std::min ({ lotsToGive (*giver.minute), lotsToTake (*taker.minute), toLots (wantedChange / changePerLot + 1) });
    giver.minute->lots -= lots;
    taker.minute->lots += lots;
    return changePerLot * lots;
}

// Moves trades from cheap minutes to dear ones, so that the day's turnover grows by `missingMoney`. If it is below 0, they move the other way.
static void moveLots (int64_t missingMoney, Minutes& minutes)
{
    const auto sorted = sortByPrice (withoutAuctions (minutes), missingMoney > 0);
    double stillMissing = std::abs (static_cast<double> (missingMoney));
    for (size_t i = 0; i < sorted.size() / 2 && stillMissing > 0; ++i)
        stillMissing -= moveLotsBetween (sorted[i], sorted[sorted.size() - 1 - i], stillMissing);
}

// Changes the turnover of each minute by a part of what its prices allow, until no money is missing. Returns what is still missing.
static int64_t addMoney (int64_t missingMoney, double part, Minutes& minutes)
{
    for (auto& minute : minutes)
    {
        const auto most = static_cast<int64_t> (part * static_cast<double> (possibleChange (minute, missingMoney)));
        const auto change = missingMoney > 0 ? std::min (most, missingMoney) : std::max (most, missingMoney);
        minute.amount += change;
        missingMoney -= change;
    }
    return missingMoney;
}

// How much of the missing money the minutes of a day can take at their prices.
static int64_t possibleChangeOfDay (const Minutes& minutes, int64_t missingMoney)
{
    int64_t sum = 0;
    for (const auto& minute : minutes)
        sum += possibleChange (minute, missingMoney);
    return sum;
}

// Makes up how much money was paid in each minute of a simulated day. If it can't add up to the day's turnover, trades move to other minutes.
static int64_t placeAmounts (const DayBar& bar, Minutes& minutes)
{
    auto missingMoney = bar.amount - payAveragePrices (minutes), possible = possibleChangeOfDay (minutes, missingMoney);
    for (int attempt = 0; attempt < 20 && std::abs (missingMoney) > std::abs (possible); ++attempt)
    {
        moveLots (missingMoney - possible / 2, minutes);
        missingMoney = bar.amount - payAveragePrices (minutes);
        possible = possibleChangeOfDay (minutes, missingMoney);
    }
    const double part = possible != 0 ? std::min (1.0, static_cast<double> (missingMoney) / static_cast<double> (possible)) : 0;
    const auto rest = addMoney (missingMoney, part, minutes);
    return addMoney (rest, 1, minutes);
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
        unexplainedMoney = placeAmounts (bar, minutes);
}

// Estimates the highest and lowest price of a minute, so that its first, last and average price lie between them.
static void estimateRange (int firstPrice, Minute& minute)
{
    setRange (firstPrice, minute);
    if (minute.lots == 0)
        return;
    const auto average = static_cast<int> (std::clamp<int64_t> (minute.amount / minute.lots, minute.last * 4 / 5, minute.last * 6 / 5));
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
        estimateRange (day.firstPriceOf (m), minute);
    }
    bar.traded = true;
    bar.scale.sharesPerLot = 1;
    day.sumUp (bar);
    return day;
}

// Makes the bar of a day what its minutes add up to.
void DayPath::sumUp (DayBar& bar) const
{
    bar.lots = bar.high = bar.low = 0;
    bar.amount = unexplainedMoney;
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
}

// What the trades of a minute add up to. Without trade, the minute keeps `firstPrice`.
Minute minuteOf (std::span<const SlotTrade> trades, int firstPrice)
{
    Minute minute { .last = firstPrice, .high = firstPrice, .low = firstPrice };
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

// Changes the prices of a day's later minutes after a user has traded. A minute without trade keeps the price before it.
void DayPath::changePricesAfter (int minuteOfTrade, int priceChange, const DayBar& bar)
{
    minutesWithManualTrade.erase (minutesWithManualTrade.upper_bound (minuteOfTrade), minutesWithManualTrade.end());
    for (size_t m = at (minuteOfTrade + 1); m < tradingMinutesPerDay; ++m)
        if (minutes[m].lots > 0)
            changePrices (priceChange, bar, minutes[m]);
        else
            minutes[m] = minuteOf ({}, minutes[m - 1].last);
}

} // namespace market
