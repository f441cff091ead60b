#include "DayPath.h"

#include <numeric>

#include "Calendar.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
namespace
{
using Minutes = std::array<Minute, tradingMinutesPerDay>;
bool closesAtLimit (const DayBar& bar) { return bar.close == bar.upperLimit || bar.close == bar.lowerLimit; }
int roundIntoRange (const DayBar& bar, double price) { return std::clamp (static_cast<int> (std::floor (price + 0.5)), bar.low, bar.high); }
double stretchFor (int wantedHeight, double height) { return height > 0 ? std::clamp (wantedHeight / height, 0.5, 2.5) : 1; }
double parabolaAt (int minute, int length, double height) { return height * 4 / (length * length) * minute * (length - minute); }
int randomUpTo (int most, uint64_t random) { return static_cast<int> (random % static_cast<uint64_t> (most + 1)); }
void setRange (int firstPrice, Minute& m) { m.high = std::max (firstPrice, m.last); m.low = std::min (firstPrice, m.last); }
void setOnlyPrice (int price, Minute& minute) { minute.last = minute.high = minute.low = price; }
int64_t nearestPossibleAmount (int64_t amount, const Minute& m) { return std::clamp (amount, leastAmount (m), mostAmount (m)); }
int64_t roomOf (const Minute& m, int64_t missingMoney) { return (missingMoney > 0 ? mostAmount (m) : leastAmount (m)) - m.amount; }
std::span<Minute> withoutAuctions (Minutes& minutes) { return std::span (minutes).subspan (1, lastMinute - 1); }
bool isQuiet (const Minute& minute) { return minute.lots < fewLots; }
uint32_t toLots (double count) { return static_cast<uint32_t> (std::min (count, 4e9)); }

// How much is traded in a minute of a simulated day, compared with others: as on real exchanges, most after the opening, the break and at the close.
constexpr double usualWeight (int minute)
{
    if (isAuction (minute))
        return minute == 0 ? 3.5 : 4;
    if (minute >= lastMinute - 2)                        // nothing is traded while orders for the closing auction are collected
        return 0;
    const double afterOpening = 3.2 * exponential (-minute / 14.0), beforeClose = 0.9 * exponential (-(lastMinute - minute) / 12.0);
    constexpr int firstOfAfternoon = 121;
    const double afterBreak = minute >= firstOfAfternoon ? 0.8 * exponential (-(minute - firstOfAfternoon) / 8.0) : 0;
    return 1 + afterOpening + beforeClose + afterBreak;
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

// A lively first hour, which shows users large moves: the price goes far to one side, then far to the other, and back. `key` is random.
struct FirstHour
{
    const DayBar& bar;
    const uint64_t key;
    const bool dayReachesLimit = bar.high == bar.upperLimit;
    const bool startsUpwards = dayReachesLimit || (key >> 40 & 1) != 0;
    const int firstTurn = 9 + upTo255 (20) % 12, secondTurn = firstTurn + 16 + upTo255 (30) % 12, end = secondTurn + 14;         // minutes
    // How far the price goes to each side, as a part of the day's way there. Below 1, the day's highest or lowest price comes later.
    const double partOfWayUp = 0.88 + 0.18 * upTo255 (41) / 256, partOfWayDown = 0.88 + 0.18 * upTo255 (49) / 256;
    int upTo255 (int firstBit) const { return static_cast<int> (key >> firstBit & 0xff); }

    // A wave that rises to 1, falls to -1 and comes back to 0.
    double waveAt (int minute) const
    {
        if (minute < firstTurn)
            return static_cast<double> (minute) / firstTurn;
        if (minute < secondTurn)
            return 1 - 2.0 * (minute - firstTurn) / (secondTurn - firstTurn);
        return minute < end ? -static_cast<double> (end - minute) / (end - secondTurn) : 0;
    }

    // How far the wave moves the price away from a straight line through the day.
    double distanceAt (int minute) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        if (dayReachesLimit)
            return 1.4 * (bar.high - bar.low) * wave;
        return wave * (wave > 0 ? partOfWayUp * (bar.high - bar.open) : partOfWayDown * (bar.open - bar.low));
    }

    // Makes the random movements of the price smaller, so that the wave stands out.
    double calm (double movement, double latestStep, int minute) const
    {
        if (dayReachesLimit)
            return movement * std::clamp ((90 - minute) / 50.0, 0.5, 1.0);
        const double part = std::clamp ((minute - 20) / 50.0, 0.25, 0.8);
        return movement * part + latestStep * (0.8 - part);
    }

    void addWaveTo (MinuteValues& movements) const
    {
        const auto random = movements;
        for (int m = 1; m < tradingMinutesPerDay; ++m)
            movements[at (m)] = calm (random[at (m)], random[at (m)] - random[at (m - 1)], m) + distanceAt (m);
    }
};

struct PricedMinute { double averagePrice; Minute* minute; };
struct DayAverage { double price, volume; };
struct Range { int least, most; };
int pickFrom (Range range, uint64_t random) { return range.least + randomUpTo (range.most - range.least, random); }
int pickMostlySmall (Range range, double luck) { return range.least + static_cast<int> ((range.most - range.least) * luck * luck); }
int upTo65535 (uint64_t random) { return static_cast<int> (random & 0xffff); }
std::array<int, 4> fourNumbersUpTo65535 (uint64_t r) { return { upTo65535 (r), upTo65535 (r >> 16), upTo65535 (r >> 32), upTo65535 (r >> 48) }; }
} // namespace

// How a day runs, before its trades are made up.
struct DayPlan
{
    MinuteValues walk;                   // how far the price strays at random from a straight line between open and close
    MinuteValues prices;                 // at the end of each minute, in price steps
    MinuteValues activity;               // how busy each minute is, from 0 to 1
    double highest, lowest;              // of all prices that a minute has had while the plan was made
    void include (double price) { highest = std::max (highest, price); lowest = std::min (lowest, price); }
    int leavesLimit = 0, returnsToLimit = tradingMinutesPerDay;          // minutes; before and after, the share stands at its limit
    bool isAtLimit (int minute) const { return minute < leavesLimit || minute >= returnsToLimit; }
};

static constexpr std::array<double, tradingMinutesPerDay + 1> findVolumeBeforeEachMinute()
{
    std::array<double, tradingMinutesPerDay + 1> parts {};
    std::partial_sum (usualVolume.begin(), usualVolume.end(), parts.begin() + 1);
    return parts;
}

// Which part of a day's volume has usually been traded when the day has come so far.
double usualPartOfVolume (Progress progress)
{
    static constexpr auto volumeBefore = findVolumeBeforeEachMinute();
    if (progress >= wholeDay)
        return 1;
    const double atStartOfMinute = volumeBefore[at (progress.minute)], atEndOfMinute = volumeBefore[at (progress.minute + 1)];
    return std::max (1e-3, atStartOfMinute + (atEndOfMinute - atStartOfMinute) * progress.slots / slotsPerMinute);
}

// Tilts and stretches a curve, so that it begins and ends at 0 and has this height.
static void fitIntoHeight (double height, MinuteValues& curve)
{
    const double start = curve.front(), risePerMinute = (curve.back() - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        curve[at (m)] -= start + risePerMinute * m;
    const double tiny = 1e-9, highest = std::max (tiny, std::ranges::max (curve)), lowest = std::min (-tiny, std::ranges::min (curve));
    const double stretch = height / (highest - lowest);
    for (auto& value : curve)
        value *= stretch;
}

// Makes up the random movements of a share's price on a day. It partly follows the market.
static DayPlan drawWalk (uint64_t key, const IntradayShape& market)
{
    DayPlan plan;
    double walk = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto [first, second, third, fourth] = fourNumbersUpTo65535 (randomBits (key + m * 0x9e3779b97f4a7c15u));
        const double step = (first + second - 65535) / 27000.0, shortDeviation = 2.6 * (fourth / 65536.0 - 0.5);
        plan.activity[m] = third / 65536.0;
        if (m > 0)
            walk += step * (0.5 + 1.2 * plan.activity[m]);
        plan.walk[m] = walk + 0.8 * market[m] + shortDeviation;
    }
    return plan;
}

// Leads the price of a simulated day to `target` and back, in about an hour.
static void leadTo (int target, uint64_t random, Range firstMinutes, DayPlan& plan)
{
    const int length = pickFrom ({ 24, 73 }, random), firstMinute = pickFrom (firstMinutes, random >> 16);
    const double distance = target - plan.prices[at (firstMinute + length / 2)];
    for (int m = 0; m <= length; ++m)
    {
        auto& price = plan.prices[at (firstMinute + m)];
        price += parabolaAt (m, length, distance);
        plan.include (price);
    }
}
static void leadToHigh (const DayBar& bar, uint64_t key, Range firstMinutes, DayPlan& plan) { leadTo (bar.high, key >> 8, firstMinutes, plan); }
static void leadToLow (const DayBar& bar, uint64_t key, Range firstMinutes, DayPlan& plan) { leadTo (bar.low, key >> 16, firstMinutes, plan); }

// Leads the price of a simulated day to its highest and lowest price, unless it has already come near them.
static void reachBothSides (const DayBar& bar, uint64_t key, DayPlan& plan)
{
    constexpr Range anyTime { 4, 153 };
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double nearHigh = top + 0.4 * (bar.high - top), nearLow = bottom - 0.4 * (bottom - bar.low);
    if (plan.highest < nearHigh)
        leadToHigh (bar, key, anyTime, plan);
    if (plan.lowest > nearLow)
        leadToLow (bar, key, anyTime, plan);
}

// Leads the price of a lively day to its highest and lowest price, if the first hour didn't reach them.
static void reachRestOfRange (const DayBar& bar, uint64_t key, const FirstHour& firstHour, DayPlan& plan)
{
    constexpr Range inMorning { 62, 70 }, inAfternoon { 140, 160 };
    const bool isHighMissing = firstHour.partOfWayUp < 1, isLowMissing = firstHour.partOfWayDown < 1, isHighFirst = (key >> 57 & 1) != 0;
    if (isHighMissing && isHighFirst)
        leadToHigh (bar, key, inMorning, plan);
    if (isLowMissing)
        leadToLow (bar, key, isHighFirst ? inAfternoon : inMorning, plan);
    if (isHighMissing && ! isHighFirst)
        leadToHigh (bar, key, inAfternoon, plan);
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
        const double nearestInRange = std::clamp<double> (price, bar.low, bar.high), mirrored = 2 * nearestInRange - price;
        price = std::clamp<double> (mirrored, bar.low, bar.high);
    }
}

// Leaves out some of the prices, so that they fit into fewer minutes, but never the one farthest from `limit`.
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

// Keeps a simulated share at its price limit, but for some minutes, in which its price moves as planned for a longer time.
static void stayAtLimit (int limit, int plannedMinutes, int minutesAway, DayPlan& plan)
{
    const auto plannedPrices = plan.prices;
    plan.prices.fill (limit);
    plan.returnsToLimit = plan.leavesLimit + minutesAway;
    squeeze (std::span (plannedPrices).first (at (plannedMinutes)), limit, std::span (plan.prices).subspan (at (plan.leavesLimit), at (minutesAway)));
}

// Lets a simulated share that closes at its price limit stand there for most of the day.
static void holdLimit (const DayBar& bar, uint64_t key, DayPlan& plan)
{
    constexpr int timesAtLimit = 0x11d, fewestMinutes = 8, mostIfItOpensThere = 48;
    const auto random = randomBits (key, timesAtLimit);
    const bool opensAtLimit = bar.open == bar.close, staysOnceThere = ! opensAtLimit && random % 4 != 0;
    const int plannedMinutes = staysOnceThere ? firstMinuteAtLimit (bar.close, plan.prices) : lastMinute;
    plan.leavesLimit = opensAtLimit ? randomUpTo (89, random) : 0;
    const int mostMinutes = plan.leavesLimit > 0 ? mostIfItOpensThere : std::max (fewestMinutes, plannedMinutes);
    const int minutesAway = pickMostlySmall ({ fewestMinutes, mostMinutes }, randomFraction (randomBits (random)));
    stayAtLimit (bar.close, plannedMinutes, minutesAway, plan);
}

// Makes up the prices of a simulated day: a straight line from open to close, with random movements around it.
static void drawPrices (const DayBar& bar, DayPlan& plan)
{
    plan.highest = std::max (bar.open, bar.close);
    plan.lowest = std::min (bar.open, bar.close);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double line = bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;
        plan.prices[at (m)] = line + plan.walk[at (m)];
        plan.include (plan.prices[at (m)]);
    }
}

// Makes up the price of each minute of a simulated day, from its open to its close.
static DayPlan planDay (const DayBar& bar, uint64_t key, const IntradayShape& market, DayPath::Kind kind)
{
    const bool isLively = kind == DayPath::Kind::lively, hasPriceLimits = kind != DayPath::Kind::index;
    const FirstHour firstHour { bar, key };
    auto plan = drawWalk (key, market);
    fitIntoHeight (0.95 * (bar.high - bar.low), plan.walk);
    if (isLively)
        firstHour.addWaveTo (plan.walk);
    drawPrices (bar, plan);
    if (isLively && ! firstHour.dayReachesLimit)
        reachRestOfRange (bar, key, firstHour, plan);
    else
        reachBothSides (bar, key, plan);
    fitIntoRange (bar, plan);
    if (hasPriceLimits && closesAtLimit (bar) && bar.high > bar.low)
        holdLimit (bar, key, plan);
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
    auto prices = plan.prices;
    for (size_t m = 1; m < lastMinute; ++m)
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

// Changes the volumes of a share's minutes: more is traded in busy ones, and when the price moves, but little at the price limit.
static void followPrices (const DayBar& bar, const DayPlan& plan, MinuteValues& volumes)
{
    const double priceRange = std::max (1, bar.high - bar.low);
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        volumes[m] *= 0.3 + 1.6 * plan.activity[m] * plan.activity[m];
        if (plan.isAtLimit (static_cast<int> (m)))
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

// How many lots are traded until a part of the day's volume is over: at least one, and not yet the last one.
static int64_t lotsUntil (double partOfVolume, int64_t lotsOfDay)
{
    if (lotsOfDay < 2)
        return lotsOfDay;
    return std::clamp<int64_t> (static_cast<int64_t> (static_cast<double> (lotsOfDay) * partOfVolume), 1, lotsOfDay - 1);
}

// Divides the volume of a simulated day among its minutes.
static Minutes divideVolume (const DayBar& bar, DayPath::Kind kind, const DayPlan& plan)
{
    const auto volumes = makeVolumes (bar, kind, plan);
    const double volumeOfDay = std::accumulate (volumes.begin(), volumes.end(), 0.0);
    Minutes minutes;
    double volumeSoFar = 0;
    int64_t lotsBefore = 0;
    for (size_t m = 0; m < lastMinute; ++m)
    {
        volumeSoFar += volumes[m];
        const auto lotsSoFar = lotsUntil (volumeSoFar / volumeOfDay, bar.lots);
        minutes[m].lots = static_cast<uint32_t> (lotsSoFar - lotsBefore);
        lotsBefore = lotsSoFar;
    }
    minutes.back().lots = static_cast<uint32_t> (bar.lots - lotsBefore);
    return minutes;
}

// Makes up the last price of each minute of a simulated day.
void DayPath::findPrices (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, std::array<int, tradingMinutesPerDay>& prices)
{
    const auto plan = planDay (bar, key, shape, kind);
    prices.front() = bar.open;
    for (size_t m = 1; m < lastMinute; ++m)
        prices[m] = static_cast<int> (plan.prices[m] + 0.5);
    prices.back() = bar.close;
}

// The last price of a minute of a simulated day. A minute without trade keeps the price before it.
int DayPath::findPrice (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, int minute)
{
    if (minute == lastMinute)
        return bar.close;
    const auto plan = planDay (bar, key, shape, kind);
    const auto minutes = divideVolume (bar, kind, plan);
    while (minute > 0 && minutes[at (minute)].lots == 0)
        --minute;
    return minute == 0 ? bar.open : roundIntoRange (bar, plan.prices[at (minute)]);
}

// Makes up the highest and lowest price of a minute. In busy minutes, they lie beyond its first and last one, unless it stands at a price limit.
static void placeRange (const DayBar& bar, int firstPrice, uint64_t random, Minute& minute)
{
    setRange (firstPrice, minute);
    const bool isBusy = minute.lots >= 40, staysAtLimit = closesAtLimit (bar) && minute.high == bar.close && minute.low == bar.close;
    if (! isBusy || staysAtLimit)
        return;
    const int mostSteps = 1 + (bar.high - bar.low) / 60;
    minute.high = std::min (bar.high, minute.high + randomUpTo (mostSteps, random));
    minute.low = std::max (bar.low, minute.low - randomUpTo (mostSteps, random >> 20));
}

// Lets one minute of a simulated day reach its highest price, and one its lowest, unless the day opens or closes there.
static void reachExtremes (const DayBar& bar, Minutes& minutes)
{
    const auto candidates = withoutAuctions (minutes);
    auto& busiest = *std::ranges::max_element (candidates, {}, &Minute::lots);
    const auto highIfBusy = [] (const Minute& minute) { return isQuiet (minute) ? 0 : minute.high; };
    const auto lowIfBusy = [] (const Minute& minute) { return isQuiet (minute) ? DayBar::noLimit : minute.low; };
    auto& highest = isQuiet (busiest) ? busiest : *std::ranges::max_element (candidates, {}, highIfBusy);
    auto& lowest = isQuiet (busiest) ? busiest : *std::ranges::min_element (candidates, {}, lowIfBusy);
    if (bar.high > std::max (bar.open, bar.close))
        highest.high = bar.high;
    if (bar.low < std::min (bar.open, bar.close))
        lowest.low = bar.low;
}

// Gives each minute of a simulated day its last, highest and lowest price.
static void placePrices (const DayBar& bar, const DayPlan& plan, uint64_t key, Minutes& minutes)
{
    setOnlyPrice (bar.open, minutes.front());
    setOnlyPrice (bar.close, minutes.back());
    for (size_t m = 1; m < lastMinute; ++m)
    {
        const int priceBefore = minutes[m - 1].last;
        setOnlyPrice (minutes[m].lots > 0 ? roundIntoRange (bar, plan.prices[m]) : priceBefore, minutes[m]);
        if (! isQuiet (minutes[m]))
            placeRange (bar, priceBefore, randomBits (key, m), minutes[m]);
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

// Lets the trades of each minute cost about its average price. Returns what they cost on the whole day.
static int64_t payAveragePrices (Minutes& minutes)
{
    int64_t amountOfDay = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        const int64_t sumOfFourPrices = int64_t { PathView { minutes.data() }.firstPriceOf (m) } + minute.last + minute.high + minute.low;
        minute.amount = nearestPossibleAmount (sumOfFourPrices * minute.lots / 4, minute);
        amountOfDay += minute.amount;
    }
    return amountOfDay;
}

// How many lots a minute can give away or take, so that a quiet minute stays quiet, and a busy one busy.
static uint32_t lotsToGive (const Minute& m) { return isQuiet (m) ? m.lots - 1 : std::min (m.lots - fewLots, m.lots / 2); }
static uint32_t lotsToTake (const Minute& m) { return isQuiet (m) ? fewLots - 1 - m.lots : m.lots; }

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

// Moves lots to a minute with another price, so that they bring up to `missingMoney`. Returns how much they bring.
static double moveLotsBetween (const PricedMinute& giver, const PricedMinute& taker, double missingMoney)
{
    const double gainPerLot = std::abs (taker.averagePrice - giver.averagePrice);
    if (gainPerLot <= 0)
        return 0;
    const auto lots = std::min ({ lotsToGive (*giver.minute), lotsToTake (*taker.minute), toLots (missingMoney / gainPerLot + 1) });
    giver.minute->lots -= lots;
    taker.minute->lots += lots;
    return gainPerLot * lots;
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
        const auto most = static_cast<int64_t> (part * static_cast<double> (roomOf (minute, missingMoney)));
        const auto change = missingMoney > 0 ? std::min (most, missingMoney) : std::max (most, missingMoney);
        minute.amount += change;
        missingMoney -= change;
    }
    return missingMoney;
}

// How much the turnover of all minutes can change towards the missing money, without other prices.
static int64_t roomOfDay (const Minutes& minutes, int64_t missingMoney)
{
    int64_t room = 0;
    for (const auto& minute : minutes)
        room += roomOf (minute, missingMoney);
    return room;
}

static bool isEnough (int64_t room, int64_t missingMoney) { return missingMoney > 0 ? room >= missingMoney : room <= missingMoney; }

// Makes up how much money was paid in each minute of a simulated day. If it can't add up to the day's turnover, trades move to other minutes.
static int64_t placeAmounts (const DayBar& bar, Minutes& minutes)
{
    auto missingMoney = bar.amount - payAveragePrices (minutes), room = roomOfDay (minutes, missingMoney);
    for (int attempt = 0; attempt < 20 && ! isEnough (room, missingMoney); ++attempt)
    {
        moveLots (missingMoney - room / 2, minutes);
        missingMoney = bar.amount - payAveragePrices (minutes);
        room = roomOfDay (minutes, missingMoney);
    }
    const double partOfRoom = room != 0 ? std::clamp (static_cast<double> (missingMoney) / static_cast<double> (room), 0.0, 1.0) : 0;
    const auto rest = addMoney (missingMoney, partOfRoom, minutes);
    return addMoney (rest, 1, minutes);
}

// Makes up the minutes of a simulated day, so that they add up to its bar, which is given.
DayPath::DayPath (const DayBar& bar, uint64_t keyOfTrades, const IntradayShape& shape, Kind kind) : key (keyOfTrades)
{
    if (! bar.traded)
        return;
    const auto plan = planDay (bar, key, shape, kind);
    minutes = divideVolume (bar, kind, plan);
    placePrices (bar, plan, key, minutes);
    if (kind == Kind::index)
        placeAmountsByVolume (bar, minutes);
    else
        amountWithoutMinute = placeAmounts (bar, minutes);
}

// Estimates the highest and lowest price of a minute, so that its first, last and average price lie between them.
static void estimateRange (int firstPrice, Minute& minute)
{
    setRange (firstPrice, minute);
    if (minute.lots == 0)
        return;
    const auto average = static_cast<int> (std::clamp<int64_t> (minute.amount / minute.lots, minute.last * 4 / 5, minute.last * 6 / 5));
    const bool isRoundedDown = minute.amount % minute.lots != 0;
    minute.high = std::max (minute.high, isRoundedDown ? average + 1 : average);
    minute.low = std::min (minute.low, average);
}

static void addRow (const FixedBar& row, const Scale& scale, Minute& minute)
{
    minute.last = scale.inSteps (row.close);
    minute.lots += toLots (row.volume + 0.5);
    minute.amount += static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5);
}

// Reads the minutes of a day from a price file, which counts single shares instead of lots. `bar` becomes what they add up to.
DayPath DayPath::fromFile (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t key)
{
    DayPath path;
    path.key = key;
    const auto midnight = midnightOf (bar.day);
    auto nextRow = rows.begin();
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = path.minutes[at (m)];
        minute.last = m > 0 ? path.minutes[at (m - 1)].last : bar.scale.inSteps (rows.front().close);
        for (; nextRow != rows.end() && nextRow->time <= endOfMinute (midnight, m); ++nextRow)
            addRow (*nextRow, bar.scale, minute);
        estimateRange (path.firstPriceOf (m), minute);
    }
    bar.traded = true;
    bar.scale.sharesPerLot = 1;
    path.sumUp (bar);
    return path;
}

// Makes the bar of a day what its minutes add up to.
void DayPath::sumUp (DayBar& bar) const
{
    bar.lots = bar.high = bar.low = 0;
    bar.amount = amountWithoutMinute;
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

// The trades of the running minute after a user has traded. Those that would have come later are dropped.
static SlotTrades addManualTrade (const DayPath& path, Progress now, int price, int64_t lots)
{
    SlotTrades trades;
    path.fillTrades (now.minute, trades);
    const auto latest = trades.begin() + std::max (0, now.slots - 1);
    const auto before = *latest;
    *latest = { .price = price, .lots = before.lots + static_cast<uint32_t> (lots), .lotsAtOtherPrice = before.lots, .otherPrice = before.price };
    std::fill (latest + 1, trades.end(), SlotTrade());
    return trades;
}

// The same simulated day after a user has traded. Later prices go on from his. `bar` becomes what the new day adds up to.
DayPath DayPath::withTrade (Progress now, int price, int64_t lots, DayBar& bar) const
{
    const auto trades = addManualTrade (*this, now, price, lots);
    const int priceChange = price - minutes[at (now.minute)].last;
    auto path = *this;
    path.minutes[at (now.minute)] = minuteOf (trades, price);
    path.minutesWithManualTrade[now.minute] = trades;
    path.shiftPricesAfter (now.minute, priceChange, bar);
    path.sumUp (bar);
    return path;
}

// Shifts the prices of a minute, as far as the price limits allow, and its turnover with them.
static void shiftPrices (int shift, const DayBar& bar, Minute& minute)
{
    for (auto* price : { &minute.last, &minute.high, &minute.low })
        *price = std::clamp (*price + shift, bar.lowerLimit, bar.upperLimit);
    minute.amount = nearestPossibleAmount (minute.amount + int64_t { shift } * minute.lots, minute);
}

// Shifts the prices of a day's later minutes after a user has traded. A minute without trade keeps the price before it.
void DayPath::shiftPricesAfter (int minuteOfTrade, int shift, const DayBar& bar)
{
    std::erase_if (minutesWithManualTrade, [&] (const auto& entry) { return entry.first > minuteOfTrade; });
    for (size_t m = at (minuteOfTrade) + 1; m < tradingMinutesPerDay; ++m)
        if (minutes[m].lots > 0)
            shiftPrices (shift, bar, minutes[m]);
        else
            minutes[m] = minuteOf ({}, minutes[m - 1].last);
}

} // namespace market
