#include "DayPath.h"

#include <numeric>

#include "Calendar.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
namespace
{
bool closesAtLimit (const DayBar& bar) { return bar.close == bar.upperLimit || bar.close == bar.lowerLimit; }
int priceWithin (const DayBar& bar, double price) { return std::clamp (static_cast<int> (std::floor (price + 0.5)), bar.low, bar.high); }

// How much is traded in a minute of a simulated day, compared with others: as on real exchanges, most after the opening, the break and at the close.
double usualWeight (int minute)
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

// The part of the day's volume that each minute usually has.
const MinuteValues& usualVolume()
{
    static const auto table = []
    {
        MinuteValues parts;
        for (int m = 0; m < tradingMinutesPerDay; ++m)
            parts[at (m)] = usualWeight (m);
        const double sum = std::accumulate (parts.begin(), parts.end(), 0.0);
        for (auto& part : parts)
            part /= sum;
        return parts;
    }();
    return table;
}

// Makes up a lively first hour, which shows users large moves: the price goes far to one side, then far to the other, and back. `key` is random.
struct FirstHour
{
    const DayBar& bar;
    const uint64_t key;
    const bool dayReachesLimit = bar.high == bar.upperLimit;
    const bool startsUpwards = dayReachesLimit || (key >> 40 & 1) != 0;
    const int firstTurn = 9 + upTo255 (20) % 12, secondTurn = firstTurn + 16 + upTo255 (30) % 12;        // minutes
    // How far the price goes to each side, as a part of the day's way there. Below 1, the day's highest or lowest price comes later.
    const double partOfWayUp = 0.88 + 0.18 * upTo255 (41) / 256, partOfWayDown = 0.88 + 0.18 * upTo255 (49) / 256;
    int upTo255 (int firstBit) const { return static_cast<int> (key >> firstBit & 0xff); }

    // A wave that leads the price: from 0 at the opening to 1 at the first turn, to -1 at the second turn, and back to 0 for the rest of the day.
    double waveAt (int minute) const
    {
        const int end = secondTurn + 14;
        if (minute < firstTurn)
            return static_cast<double> (minute) / firstTurn;
        if (minute < secondTurn)
            return 1 - 2.0 * (minute - firstTurn) / (secondTurn - firstTurn);
        return minute < end ? static_cast<double> (minute - end) / (end - secondTurn) : 0;
    }

    // How far a minute's price is from the straight line between open and close: a wave, and a part of a random walk, whose latest step was `step`.
    double distanceFromLine (int minute, double walk, double step) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        if (dayReachesLimit)
        {
            const double partOfWalk = std::clamp ((90 - minute) / 50.0, 0.5, 1.0);       // all of it for 40 minutes, half of it later
            const double heightOfWave = 1.4 * (bar.high - bar.low);                      // beyond the day's range, into which it is pressed later
            return walk * partOfWalk + heightOfWave * wave;
        }
        const double heightOfWave = wave > 0 ? partOfWayUp * (bar.high - bar.open) : partOfWayDown * (bar.open - bar.low);
        // At first only a quarter of the walk counts, so that the price stays near the wave, later 0.8. The latest step always counts by 0.8.
        const double partOfWalk = std::clamp ((minute - 20) / 50.0, 0.25, 0.8), restOfStep = 0.8 - partOfWalk;
        return walk * partOfWalk + step * restOfStep + wave * heightOfWave;
    }
};

struct Extremes
{
    double highest, lowest;
    void include (double price) { highest = std::max (highest, price); lowest = std::min (lowest, price); }
};

struct MinuteRange { int earliest, latest; };
uint64_t bitsForHigh (uint64_t key) { return key >> 8; }                 // random ones, for the way to the day's highest price
uint64_t bitsForLow (uint64_t key) { return key >> 16; }
} // namespace

// How a day runs, before its trades are made up.
struct DaySketch
{
    MinuteValues walk;                   // how the price strays at random from its way from open to close, in any unit
    MinuteValues prices;                 // at the end of each minute, in price steps
    MinuteValues bustle;                 // how busy each minute is, from 0 to 1
    Extremes extremes;                   // of all prices that a minute has had while the sketch was made
    int leavesLimit = 0, returnsToLimit = tradingMinutesPerDay;          // minutes; before and after, the share stands at its limit
};

// How much of a simulated day's volume has usually been traded when the day has come so far: from nearly 0 to 1.
double usualPartOfVolume (Progress progress)
{
    static const auto partsBefore = []                   // before each minute: summed up once, as all shares ask for it again and again
    {
        std::array<double, tradingMinutesPerDay + 1> parts {};
        std::partial_sum (usualVolume().begin(), usualVolume().end(), parts.begin() + 1);
        return parts;
    }();
    if (progress >= wholeDay)
        return 1;
    const double partBefore = partsBefore[at (progress.minute)], partAfter = partsBefore[at (progress.minute + 1)];
    return std::max (1e-3, partBefore + (partAfter - partBefore) * progress.slots / slotsPerMinute);
}

// Begins to make up a simulated day by a random walk from 0 to 0 for its price. `shape` is how all shares rise and fall together on this day.
static DaySketch drawWalk (uint64_t key, const IntradayShape& shape)
{
    DaySketch sketch;
    double walk = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto bits = randomBits (key + static_cast<uint64_t> (m) * 0x9e3779b97f4a7c15u);
        const auto upTo65535 = [&] (int firstBit) { return static_cast<int> (bits >> firstBit & 0xffff); };
        const double step = (upTo65535 (0) + upTo65535 (16) - 65535) / 27000.0;          // below or above 0, and mostly small
        const double bustle = upTo65535 (32) / 65536.0;                                  // how busy the minute is
        const double onlyThisMinute = 2.6 * (upTo65535 (48) / 65536.0 - 0.5);            // a deviation that the next minute forgets
        if (m > 0)
            walk += step * (0.5 + 1.2 * bustle);         // busy minutes move more
        sketch.walk[at (m)] = walk + 0.8 * shape[at (m)] + onlyThisMinute;
        sketch.bustle[at (m)] = bustle;
    }
    const double start = sketch.walk.front(), risePerMinute = (sketch.walk.back() - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)       // tilts the walk, so that it begins and ends at 0
        sketch.walk[at (m)] -= start + risePerMinute * m;
    return sketch;
}

// Leads the made-up price of a day to `target` once, by a hill or a valley of 24 to 73 minutes. It begins in a random minute of `beginnings`.
static void leadTo (int target, uint64_t random, MinuteRange beginnings, DaySketch& sketch)
{
    const int length = 24 + static_cast<int> (random % 50);
    const auto possibleBeginnings = static_cast<uint64_t> (beginnings.latest + 1 - beginnings.earliest);
    const int begin = beginnings.earliest + static_cast<int> ((random >> 16) % possibleBeginnings);
    const double height = target - sketch.prices[at (begin + length / 2)];       // of the middle of a parabola
    const double steepness = height * 4 / (length * length);
    for (int m = 0; m <= length; ++m)
    {
        auto& price = sketch.prices[at (begin + m)];
        price += steepness * m * (length - m);
        sketch.extremes.include (price);
    }
}

// Leads the made-up price of a day to the day's highest and lowest price, unless it went nearly half of the way there at random.
static void reachBothSides (const DayBar& bar, uint64_t key, DaySketch& sketch)
{
    constexpr MinuteRange anyTime { 4, 153 };            // to begin: a later way there and back might not end before the close
    constexpr double farEnough = 0.4;                    // of the way. The rest comes when all prices are stretched to the day's range
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    if (bar.high > top && sketch.extremes.highest < top + farEnough * (bar.high - top))
        leadTo (bar.high, bitsForHigh (key), anyTime, sketch);
    if (bar.low < bottom && sketch.extremes.lowest > bottom - farEnough * (bottom - bar.low))
        leadTo (bar.low, bitsForLow (key), anyTime, sketch);
}

// Makes up when a lively day reaches its highest and lowest price, if its first hour wasn't planned to: one of them soon, the other in the afternoon.
static void reachRestOfRange (const DayBar& bar, uint64_t key, const FirstHour& firstHour, DaySketch& sketch)
{
    constexpr MinuteRange soon { 62, 70 }, inAfternoon { 140, 160 };
    const bool isHighMissing = firstHour.partOfWayUp < 1, isLowMissing = firstHour.partOfWayDown < 1;
    const bool goesUpFirst = (key >> 57 & 1) != 0;
    if (isHighMissing && goesUpFirst)
        leadTo (bar.high, bitsForHigh (key), soon, sketch);
    if (isLowMissing)
        leadTo (bar.low, bitsForLow (key), goesUpFirst ? inAfternoon : soon, sketch);
    if (isHighMissing && ! goesUpFirst)
        leadTo (bar.high, bitsForHigh (key), inAfternoon, sketch);
}

// Stretches the made-up prices of a day (by 0.5 to 2.5) to the range from its lowest to its highest price. Those still outside are mirrored back.
static void fitIntoRange (const DayBar& bar, DaySketch& sketch)
{
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const auto stretchFor = [] (int wantedReach, double reach) { return reach > 0 ? std::clamp (wantedReach / reach, 0.5, 2.5) : 1; };
    const double stretchAbove = stretchFor (bar.high - top, sketch.extremes.highest - top);      // of what lies above the open and the close
    const double stretchBelow = stretchFor (bottom - bar.low, bottom - sketch.extremes.lowest);
    for (auto& price : sketch.prices)
    {
        if (price > top)
            price = top + (price - top) * stretchAbove;
        else if (price < bottom)
            price = bottom - (bottom - price) * stretchBelow;
        if (price > bar.high)
            price = std::max<double> (bar.low, 2 * bar.high - price);
        else if (price < bar.low)
            price = std::min<double> (bar.high, 2 * bar.low - price);
    }
}

// The prices of a simulated share that stands at its price limit but for some minutes. In these it hurries through `way`, made up for a longer time.
static MinuteValues pricesAroundLimit (int limit, int leavesLimit, int minutesAway, std::span<const double> way)
{
    MinuteValues prices;
    prices.fill (limit);
    const int minutesOfWay = static_cast<int> (way.size());
    for (int m = 0; m < minutesAway; ++m)
        prices[at (leavesLimit + m)] = way[at (m * minutesOfWay / minutesAway)];
    // The price farthest from the limit must not be left out: it is the day's highest or lowest.
    const auto farthest = std::ranges::max_element (way, {}, [&] (double price) { return std::abs (price - limit); });
    const int minuteOfFarthest = static_cast<int> (farthest - way.begin()) * minutesAway / minutesOfWay;
    prices[at (leavesLimit + minuteOfFarthest)] = *farthest;
    return prices;
}

// The first minute after the opening in which a made-up price comes to the day's price limit. If none does: the number of minutes in a day.
static int firstMinuteAtLimit (int limit, const MinuteValues& prices)
{
    const auto isAtLimit = [&] (double price) { return std::abs (price - limit) < 0.5; };        // when rounded to a whole price step
    return static_cast<int> (std::find_if (prices.begin() + 1, prices.end(), isAtLimit) - prices.begin());
}

// Lets a simulated share that closes at its price limit stand there most of the day, as real ones do. It is away for 8 minutes or more.
static void holdLimit (const DayBar& bar, uint64_t key, DaySketch& sketch)
{
    constexpr uint64_t timesAtLimit = 0x11d;             // for what random bits are drawn
    const auto bits = randomBits (key, timesAtLimit);
    const double luck = randomFraction (randomBits (bits));
    const int limit = bar.close;
    const bool opensAtLimit = bar.open == limit, staysOnceThere = ! opensAtLimit && bits % 4 != 0;          // three times in four
    sketch.leavesLimit = opensAtLimit ? static_cast<int> (bits % 90) : 0;        // a minute of the first one and a half hours
    const int minutesOfWay = staysOnceThere ? firstMinuteAtLimit (limit, sketch.prices) : lastMinute;
    const auto way = std::span<const double> (sketch.prices).first (at (minutesOfWay));
    constexpr int fewestMinutes = 8;
    const int mostMinutes = sketch.leavesLimit > 0 ? 48 : std::max (fewestMinutes, minutesOfWay);        // 48: if it opened at the limit
    const int minutesAway = fewestMinutes + static_cast<int> ((mostMinutes - fewestMinutes) * luck * luck);      // mostly few
    sketch.prices = pricesAroundLimit (limit, sketch.leavesLimit, minutesAway, way);
    sketch.returnsToLimit = sketch.leavesLimit + minutesAway;
}

// Makes up a simulated day's prices: a straight line from open to close, and a random walk around it. A lively day also has a special `firstHour`.
static void leadToClose (const DayBar& bar, const FirstHour* firstHour, DaySketch& sketch)
{
    Extremes ofWalk { 1e-9, -1e-9 };                     // so that even a walk that stands still has a height
    for (const double distance : sketch.walk)
        ofWalk.include (distance);
    const double stepsPerUnit = 0.95 * (bar.high - bar.low) / (ofWalk.highest - ofWalk.lowest);  // the walk fills nearly the day's range of prices
    const double top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    Extremes extremes { .highest = top, .lowest = bottom };
    double walkBefore = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double walk = stepsPerUnit * sketch.walk[at (m)], latestStep = walk - walkBefore;
        const double line = bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;
        const double distanceFromLine = firstHour != nullptr ? firstHour->distanceFromLine (m, walk, latestStep) : walk;
        sketch.prices[at (m)] = line + distanceFromLine;
        extremes.include (sketch.prices[at (m)]);
        walkBefore = walk;
    }
    sketch.extremes = extremes;
}

// Makes up the price of each minute of a simulated day: a random walk is led from its open to its close, through its highest and lowest price.
static DaySketch sketchDay (const DayBar& bar, uint64_t key, const IntradayShape& shape, DayPath::Kind kind)
{
    auto sketch = drawWalk (key, shape);
    const bool isLively = kind == DayPath::Kind::lively;
    const FirstHour firstHour { bar, key };
    leadToClose (bar, isLively ? &firstHour : nullptr, sketch);
    const bool knowsReachOfFirstHour = isLively && ! firstHour.dayReachesLimit;  // how near it came to the day's highest and lowest price
    if (knowsReachOfFirstHour)
        reachRestOfRange (bar, key, firstHour, sketch);
    else                                                 // looks how near the random walk came
        reachBothSides (bar, key, sketch);
    fitIntoRange (bar, sketch);                          // so far, some prices may lie beyond the day's highest or lowest
    if (kind != DayPath::Kind::index && closesAtLimit (bar) && bar.high > bar.low)       // an index has no price limits
        holdLimit (bar, key, sketch);
    return sketch;
}

// Makes up the minutes of a simulated day, so that they add up to its bar, which is given.
DayPath::DayPath (const DayBar& bar, uint64_t keyOfTrades, const IntradayShape& shape, Kind kind) : key (keyOfTrades)
{
    if (! bar.traded)
        return;
    const auto sketch = sketchDay (bar, key, shape, kind);
    placeVolumes (bar, kind, sketch);
    placePrices (bar, sketch);
    if (kind == Kind::index)
        placeAmountsByVolume (bar);
    else
        placeAmounts (bar);
}

// Makes up only the last price of each minute of a simulated day: five times as fast as the whole day, whose minutes without trade have other prices.
void DayPath::findPrices (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, std::array<int, tradingMinutesPerDay>& prices)
{
    const auto sketch = sketchDay (bar, key, shape, kind);
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        prices[m] = static_cast<int> (sketch.prices[m] + 0.5);
    prices.front() = bar.open;
    prices.back() = bar.close;
}

// The last price of one minute of a simulated day, exactly as if the whole day were made up. A minute without trade keeps the price before it.
int DayPath::findPrice (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, int minute)
{
    if (minute == lastMinute)
        return bar.close;
    const auto sketch = sketchDay (bar, key, shape, kind);
    DayPath day;
    day.placeVolumes (bar, kind, sketch);
    while (minute > 0 && day.minutes[at (minute)].lots == 0)
        --minute;
    return minute == 0 ? bar.open : priceWithin (bar, sketch.prices[at (minute)]);
}

// Raises a simulated day's average price (or lowers it) by moving volume to dearer minutes (or cheaper ones). False: all have nearly the same price.
static bool raiseAverage (double missingRise, double average, double sumOfWeights, const MinuteValues& prices, MinuteValues& weights)
{
    double sumOfSquares = 0;                             // of the distances from the average
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        sumOfSquares += weights[m] * (prices[m] - average) * (prices[m] - average);
    if (sumOfSquares < 1e-3 * sumOfWeights)
        return false;
    const double growthPerStep = missingRise * sumOfWeights / sumOfSquares;      // of a minute's volume, for each step of its price above the average
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)    // none may change too much at once
        weights[m] *= std::clamp (1 + growthPerStep * (prices[m] - average), 0.4, 2.5);
    return true;
}

// Lets more of a simulated day's volume fall on its dear minutes, or on its cheap ones, until all trades together have the day's average price.
static void meetAveragePrice (const DayBar& bar, const DaySketch& sketch, MinuteValues& weights)
{
    const double wantedAverage = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
    const double tolerance = 0.05 + 0.002 * std::max (1, bar.high - bar.low);    // in price steps
    auto prices = sketch.prices;
    for (int m = 1; m < lastMinute; ++m)                 // the average price of each minute, which begins where the one before ended
        prices[at (m)] = 0.5 * (sketch.prices[at (m)] + sketch.prices[at (m - 1)]);
    for (int roundsLeft = 24; roundsLeft > 0; --roundsLeft)              // each comes nearer
    {
        double sumOfWeights = 0, sumOfPrices = 0;
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        {
            sumOfWeights += weights[m];
            sumOfPrices += weights[m] * prices[m];
        }
        const double average = sumOfPrices / sumOfWeights;
        const bool isMet = std::abs (average - wantedAverage) < tolerance;
        if (isMet || ! raiseAverage (wantedAverage - average, average, sumOfWeights, prices, weights))
            return;
    }
}

// Makes up how much of an index's volume falls on each minute of a simulated day, compared with others: as usual, but more on busy minutes.
static MinuteValues weightsOfIndex (const DaySketch& sketch)
{
    auto weights = usualVolume();
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        weights[m] *= 0.8 + 0.4 * sketch.bustle[m];      // from 0 to 1: how busy the minute is
    return weights;
}

// Makes up how much of a share's volume falls on each minute of a simulated day, compared with others: more if it is busy or the price moves.
static MinuteValues weightsOfShare (const DayBar& bar, const DaySketch& sketch)
{
    auto weights = usualVolume();
    const double range = std::max (1, bar.high - bar.low);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double bustle = sketch.bustle[at (m)];     // from 0 to 1: how busy the minute is
        weights[at (m)] *= 0.3 + 1.6 * bustle * bustle;
        if (m < sketch.leavesLimit || m >= sketch.returnsToLimit)        // little is traded while the share is at its price limit
            weights[at (m)] *= 0.25;
        if (m > 0)
            weights[at (m)] *= 0.6 + 12 * std::abs (sketch.prices[at (m)] - sketch.prices[at (m - 1)]) / range;
    }
    meetAveragePrice (bar, sketch, weights);
    return weights;
}

// Makes up how a simulated day's volume divides among its minutes. Both auctions get at least one lot, so that the day has an open and a close.
void DayPath::placeVolumes (const DayBar& bar, Kind kind, const DaySketch& sketch)
{
    const auto weights = kind == Kind::index ? weightsOfIndex (sketch) : weightsOfShare (bar, sketch);
    const double sumOfWeights = std::accumulate (weights.begin(), weights.end(), 0.0);
    const auto fewestSoFar = std::min<int64_t> (1, bar.lots);            // the lot of the opening auction
    const auto mostSoFar = std::max (fewestSoFar, bar.lots - 1);         // leaves one for the closing auction
    double weightSoFar = 0;
    int64_t lotsBefore = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        weightSoFar += weights[at (m)];
        const auto fairLots = static_cast<int64_t> (static_cast<double> (bar.lots) * (weightSoFar / sumOfWeights));
        const auto lotsSoFar = m == lastMinute ? bar.lots : std::clamp (fairLots, fewestSoFar, mostSoFar);
        minutes[at (m)].lots = static_cast<uint32_t> (lotsSoFar - lotsBefore);
        lotsBefore = lotsSoFar;
    }
}

// Makes up the highest and lowest price of a simulated minute. If much is traded, they lie beyond its first and last price, unless it's at the limit.
static void placeRange (const DayBar& bar, int firstPrice, uint64_t random, Minute& minute)
{
    const bool staysAtLimit = closesAtLimit (bar) && firstPrice == bar.close && minute.last == bar.close;
    const auto mostSteps = static_cast<unsigned> (minute.lots >= 40 && ! staysAtLimit ? 1 + (bar.high - bar.low) / 60 : 0);
    const int stepsAbove = static_cast<int> (random % (mostSteps + 1)), stepsBelow = static_cast<int> ((random >> 20) % (mostSteps + 1));
    minute.high = std::min (bar.high, std::max (firstPrice, minute.last) + stepsAbove);
    minute.low = std::max (bar.low, std::min (firstPrice, minute.last) - stepsBelow);
}

// Gives each minute of a simulated day its last, highest and lowest price. `sketch` has the made-up prices, which needn't be whole ones.
void DayPath::placePrices (const DayBar& bar, const DaySketch& sketch)
{
    const auto setOnlyPrice = [] (int price, Minute& minute) { minute.last = minute.high = minute.low = price; };
    setOnlyPrice (bar.open, minutes.front());            // the opening auction
    setOnlyPrice (bar.close, minutes.back());            // the closing auction
    for (int m = 1; m < lastMinute; ++m)
    {
        auto& minute = minutes[at (m)];
        const int firstPrice = minutes[at (m - 1)].last; // the minute begins where the one before ended
        setOnlyPrice (minute.lots > 0 ? priceWithin (bar, sketch.prices[at (m)]) : firstPrice, minute);
        if (minute.lots >= fewLots)                      // with fewer, it has only one price
            placeRange (bar, firstPrice, randomBits (key, static_cast<uint64_t> (m)), minute);
    }
    reachExtremes (bar);
}

// Lets the made-up minutes that come nearest reach the day's highest and lowest price. If all minutes have a single price, the busiest reaches both.
void DayPath::reachExtremes (const DayBar& bar)
{
    Minute *highest = nullptr, *lowest = nullptr;
    for (auto& minute : std::span (minutes).subspan (1, lastMinute - 1))         // without the auctions
    {
        if (minute.lots < fewLots)                       // such a minute has only one price
            continue;
        if (highest == nullptr || minute.high > highest->high)
            highest = &minute;
        if (lowest == nullptr || minute.low < lowest->low)
            lowest = &minute;
    }
    if (highest == nullptr)
        highest = lowest = &*std::ranges::max_element (minutes.begin() + 1, minutes.end() - 1, {}, &Minute::lots);
    if (bar.high > std::max (bar.open, bar.close))
        highest->high = bar.high;
    if (bar.low < std::min (bar.open, bar.close))
        lowest->low = bar.low;
}

// Makes up how an index's turnover of a day divides among its minutes: like its volume, as its points have nothing to do with money.
void DayPath::placeAmountsByVolume (const DayBar& bar)
{
    int64_t lotsSoFar = 0, amountBefore = 0;
    for (auto& minute : minutes)
    {
        lotsSoFar += minute.lots;
        const bool isAll = lotsSoFar == bar.lots;        // from the beginning, if the index has no volume
        const double partOfDay = isAll ? 1 : static_cast<double> (lotsSoFar) / static_cast<double> (bar.lots);
        const auto amountSoFar = static_cast<int64_t> (static_cast<double> (bar.amount) * partOfDay);
        minute.amount = amountSoFar - amountBefore;
        amountBefore = amountSoFar;
    }
}

// How much more a minute's lots can cost at its prices, or how much less, if money must be taken away (`missingMoney` is below 0).
static int64_t roomOf (const Minute& minute, int64_t missingMoney)
{
    return missingMoney > 0 ? mostAmount (minute) - minute.amount : minute.amount - leastAmount (minute);
}

// Lets all lots of a share's simulated day cost the average price of their minute, as a first guess. Returns what they cost together.
int64_t DayPath::payAveragePrices()
{
    int64_t amountOfDay = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        const auto costAtAveragePrice = (int64_t { firstPriceOf (m) } + minute.last + minute.high + minute.low) * minute.lots / 4;
        minute.amount = std::clamp (costAtAveragePrice, leastAmount (minute), mostAmount (minute));
        amountOfDay += minute.amount;
    }
    return amountOfDay;
}

// Makes up how much money was paid in each minute of a share's simulated day. If it can't add up to the day's turnover, lots move to other minutes.
void DayPath::placeAmounts (const DayBar& bar)
{
    for (int attemptsLeft = 20;; --attemptsLeft)
    {
        const auto missingMoney = bar.amount - payAveragePrices();       // below 0: the minutes have too much
        int64_t room = 0;                                // how much more (or less, if there is too much money) the same lots can cost
        for (const auto& minute : minutes)
            room += roomOf (minute, missingMoney);
        if (std::abs (missingMoney) <= room || attemptsLeft == 0)
            return addAmounts (missingMoney, room);
        const auto broughtByPrices = missingMoney > 0 ? room / 2 : -room / 2;            // in the next attempt: half of what they can
        moveLots (missingMoney - broughtByPrices);
    }
}

// Adds missing money to a day's made-up minutes (below 0: takes it away), in proportion to their room: how much more, or less, their lots can cost.
void DayPath::addAmounts (int64_t missingMoney, int64_t roomOfDay)
{
    int64_t left = std::abs (missingMoney);              // still to be added, or taken away
    const auto withSign = [&] (int64_t money) { return missingMoney > 0 ? money : -money; };
    const auto changeByUpTo = [&] (int64_t most, Minute& minute)
    {
        const auto change = std::min ({ left, most, roomOf (minute, missingMoney) });
        minute.amount += withSign (change);
        left -= change;
    };
    const double partOfRoom = roomOfDay > 0 ? std::min (1.0, static_cast<double> (left) / static_cast<double> (roomOfDay)) : 0;
    for (auto& minute : minutes)
        changeByUpTo (static_cast<int64_t> (static_cast<double> (roomOf (minute, missingMoney)) * partOfRoom), minute);
    for (auto& minute : minutes)                         // what rounding left over goes wherever there is room
        changeByUpTo (left, minute);
    amountWithoutMinute = withSign (left);               // no minute can have it, but the day's bar does
}

// Widens a minute's range of prices to the average price that was paid, by a fifth at most. A file gives only the last price of each minute.
static void reachAveragePrice (Minute& minute)
{
    const auto average = static_cast<int> (std::clamp<int64_t> (minute.amount / minute.lots, minute.last * 4 / 5, minute.last * 6 / 5));
    const bool isRoundedDown = minute.amount % minute.lots != 0;
    minute.high = std::max (minute.high, isRoundedDown ? average + 1 : average);
    minute.low = std::min (minute.low, average);
}

// Adds a row of a file, which tells what was traded at a time and what it cost, to the minute of the day in which this was.
static void addRow (const FixedBar& row, const Scale& scale, Minute& minute)
{
    minute.last = scale.inSteps (row.close);
    minute.lots += static_cast<uint32_t> (std::min (row.volume + 0.5, 4e9));           // 4e9: as many as the type holds
    minute.amount += static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5);
}

// A day whose minutes aren't made up, but come from a file. It gives one price for each minute. `bar` becomes what they add up to.
DayPath DayPath::fromFile (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t key)
{
    DayPath path;
    path.key = key;
    bar.scale.sharesPerLot = 1;                          // a file counts single shares
    bar.traded = true;
    const auto midnight = midnightOf (bar.day);
    auto row = rows.begin();
    int latestPrice = bar.scale.inSteps (rows.front().close);            // which a minute without trade keeps
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = path.minutes[at (m)];
        minute.last = latestPrice;
        for (; row != rows.end() && row->time <= endOfMinute (midnight, m); ++row)
            addRow (*row, bar.scale, minute);
        latestPrice = minute.last;
        minute.high = std::max (latestPrice, path.firstPriceOf (m));
        minute.low = std::min (latestPrice, path.firstPriceOf (m));
        if (minute.lots > 0)
            reachAveragePrice (minute);
    }
    path.sumUp (bar);
    return path;
}

// Makes the bar of a simulated day what its minutes add up to.
void DayPath::sumUp (DayBar& bar) const
{
    bar.lots = bar.amount = bar.high = bar.low = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[at (m)];
        if (minute.lots == 0)
            continue;
        if (bar.lots == 0)                               // these are the day's first trades
            bar.open = bar.low = firstPriceOf (m);
        bar.high = std::max (bar.high, minute.high);
        bar.low = std::min (bar.low, minute.low);
        bar.close = minute.last;
        bar.lots += minute.lots;
        bar.amount += minute.amount;
    }
    bar.amount += amountWithoutMinute;                   // the minutes have only what their lots can have cost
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

// The same simulated day after a user has traded, now. The made-up rest goes on from his price. `bar` becomes what the new day adds up to.
DayPath DayPath::withTrade (Progress now, int price, int64_t lots, DayBar& bar) const
{
    SlotTrades slots;                                    // what is traded in each three seconds of the present minute
    fillTrades (now.minute, slots);
    const auto latestSlot = slots.begin() + std::max (0, now.slots - 1);         // `now.slots` of them are over
    const auto madeUp = *latestSlot;                     // his trade is added to what was made up for these seconds, which keeps its price
    *latestSlot = { .price = price, .lots = madeUp.lots + static_cast<uint32_t> (lots), .lotsAtOtherPrice = madeUp.lots, .otherPrice = madeUp.price };
    std::fill (latestSlot + 1, slots.end(), SlotTrade());                        // the minute's later trades are dropped

    auto path = *this;
    path.minutes[at (now.minute)] = minuteOf (slots, price);
    path.minutesWithManualTrade[now.minute] = slots;
    const int madeUpPrice = minutes[at (now.minute)].last;
    path.shiftPricesAfter (now.minute, price - madeUpPrice, bar);
    path.sumUp (bar);
    return path;
}

// Shifts the made-up prices of a day's later minutes after a user has traded: by `shift` price steps, as far as the day's price limits allow.
void DayPath::shiftPricesAfter (int minuteOfTrade, int shift, const DayBar& bar)
{
    minutesWithManualTrade.erase (minutesWithManualTrade.upper_bound (minuteOfTrade), minutesWithManualTrade.end());
    for (int m = minuteOfTrade + 1; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        const int priceBefore = minutes[at (m - 1)].last;                // which a minute without trade keeps
        for (auto* price : { &minute.last, &minute.high, &minute.low })
            *price = minute.lots > 0 ? std::clamp (*price + shift, bar.lowerLimit, bar.upperLimit) : priceBefore;
        minute.amount = std::clamp (minute.amount + int64_t { shift } * minute.lots, leastAmount (minute), mostAmount (minute));
    }
}

// How many lots may go from one minute to another. Minutes with fewer than `fewLots` lots have one price, others have several, and this must stay so.
static uint32_t movableLots (const Minute& giver, const Minute& taker)
{
    const auto canGive = giver.lots < fewLots ? giver.lots - 1 : std::min (giver.lots - fewLots, giver.lots / 2);
    const auto canTake = taker.lots < fewLots ? fewLots - 1 - taker.lots : taker.lots;
    return std::min (canGive, canTake);
}

// Moves made-up lots to another minute. Each brings a day's turnover nearer to what it must be, by `gainPerLot`. Returns what all of them bring.
static double moveLotsBetween (Minute& giver, Minute& taker, double gainPerLot, double missingMoney)
{
    const auto neededLots = static_cast<uint32_t> (std::min (missingMoney / gainPerLot + 1, 4e9));       // 4e9: as many as the type holds
    const auto lots = std::min (movableLots (giver, taker), neededLots);
    giver.lots -= lots;
    taker.lots += lots;
    return gainPerLot * lots;
}

// Moves made-up trades from a day's cheap minutes to dear ones, so that its turnover grows by `missingMoney`, or the other way, if that is below 0.
void DayPath::moveLots (int64_t missingMoney)
{
    const int sign = missingMoney > 0 ? 1 : -1;
    std::vector<std::pair<double, int>> byPrice;         // average prices, and their minutes. With the sign -1, the dearest comes first
    for (int m = 1; m < lastMinute; ++m)
        if (const auto& minute = minutes[at (m)]; minute.lots > 0)
            byPrice.emplace_back (sign * static_cast<double> (minute.amount) / minute.lots, m);
    std::sort (byPrice.begin(), byPrice.end());
    double stillMissing = std::abs (static_cast<double> (missingMoney));
    const int last = static_cast<int> (byPrice.size()) - 1;
    for (int i = 0; i < last - i && stillMissing > 0; ++i)               // the first gives to the last, the second to the last but one, and so on
    {
        const auto [priceOfGiver, minuteOfGiver] = byPrice[at (i)];
        const auto [priceOfTaker, minuteOfTaker] = byPrice[at (last - i)];
        const double gainPerLot = priceOfTaker - priceOfGiver;
        if (gainPerLot <= 0)
            break;
        stillMissing -= moveLotsBetween (minutes[at (minuteOfGiver)], minutes[at (minuteOfTaker)], gainPerLot, stillMissing);
    }
}

} // namespace market
