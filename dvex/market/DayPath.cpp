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

// How much a minute usually has of the day's volume, compared with others: much after the opening, little at noon, more towards the end.
double usualWeight (int minute)
{
    if (isAuction (minute))
        return minute == 0 ? 3.5 : 4;
    if (minute >= lastMinute - 2)                        // nothing is traded while orders for the closing auction are collected
        return 0;
    double weight = 1 + 3.2 * exponential (-minute / 14.0) + 0.9 * exponential (-(lastMinute - minute) / 12.0);
    constexpr int firstOfAfternoon = 121;
    if (minute >= firstOfAfternoon)
        weight += 0.8 * exponential (-(minute - firstOfAfternoon) / 8.0);
    return weight;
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

// The first hour of a lively day: the price goes far to one side, then far to the other, and back. All of it follows from the random bits of a key.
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
            return walk * std::clamp ((90 - minute) / 50.0, 0.5, 1.0) + 1.4 * (bar.high - bar.low) * wave;       // the walk calms down with time
        const double heightOfWave = wave > 0 ? partOfWayUp * (bar.high - bar.open) : partOfWayDown * (bar.open - bar.low);
        // At first the walk may not lead the price far from the wave, but it moves as much from minute to minute as later: by 0.8 of each step.
        const double partOfWalk = std::clamp ((minute - 20) / 50.0, 0.25, 0.8), moreOfStep = 0.8 - partOfWalk;
        return walk * partOfWalk + step * moreOfStep + wave * heightOfWave;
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
    MinuteValues prices;                 // at the end of each minute, in price steps
    MinuteValues bustle;                 // how busy each minute is, from 0 to 1
    Extremes extremes;                   // of all prices that a minute has had while the sketch was made
    int leavesLimit = 0, returnsToLimit = tradingMinutesPerDay;          // minutes; before and after, the share stands at its limit
};

// How much of a day's volume has usually been traded when the day has come so far: from nearly 0 to 1.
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

// Begins a sketch with a random walk that ends where it began, at 0. The shape is what the walks of all securities have in common on this day.
static DaySketch drawWalk (uint64_t key, const IntradayShape& shape)
{
    DaySketch sketch;
    double walk = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto bits = randomBits (key + static_cast<uint64_t> (m) * 0x9e3779b97f4a7c15u);
        const auto upTo65535 = [&] (int firstBit) { return static_cast<int> (bits >> firstBit & 0xffff); };
        const double step = (upTo65535 (0) + upTo65535 (16) - 65535) / 27000.0;  // below or above 0, and mostly small
        const double bustle = upTo65535 (32) / 65536.0, besideWalk = 2.6 * (upTo65535 (48) / 65536.0 - 0.5);
        if (m > 0)
            walk += step * (0.5 + 1.2 * bustle);         // busy minutes move more
        sketch.prices[at (m)] = walk + 0.8 * shape[at (m)] + besideWalk;
        sketch.bustle[at (m)] = bustle;
    }
    const double start = sketch.prices.front(), slope = (sketch.prices.back() - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        sketch.prices[at (m)] -= start + slope * m;
    return sketch;
}

// Leads the price to `target` once, by a hill or a valley of 24 to 73 minutes. It begins in a random minute of `beginnings`.
static void leadTo (int target, uint64_t random, MinuteRange beginnings, DaySketch& sketch)
{
    const int length = 24 + static_cast<int> (random % 50);
    const int begin = beginnings.earliest + static_cast<int> ((random >> 16) % static_cast<uint64_t> (beginnings.latest + 1 - beginnings.earliest));
    const double height = target - sketch.prices[at (begin + length / 2)];
    const double steepness = height * 4 / (length * length);
    for (int m = 0; m <= length; ++m)
    {
        auto& price = sketch.prices[at (begin + m)];
        price += steepness * m * (length - m);
        sketch.extremes.include (price);
    }
}

// Leads the price to the day's highest and lowest price, where it hasn't gone at least 0.4 of the way by itself.
static void reachBothSides (const DayBar& bar, uint64_t key, DaySketch& sketch)
{
    constexpr MinuteRange anyTime { 4, 153 };            // later ones might not end before the close
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    if (bar.high > top && sketch.extremes.highest < top + 0.4 * (bar.high - top))
        leadTo (bar.high, bitsForHigh (key), anyTime, sketch);
    if (bar.low < bottom && sketch.extremes.lowest > bottom - 0.4 * (bottom - bar.low))
        leadTo (bar.low, bitsForLow (key), anyTime, sketch);
}

// Lets a lively day reach its highest and lowest price after the first hour, if it didn't before: one of them soon, the other in the afternoon.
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

// Stretches a sketch so that it fills the day's range of prices. A price that still leaves this range is mirrored back into it.
static void fitIntoRange (const DayBar& bar, DaySketch& sketch)
{
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double stretchAbove = sketch.extremes.highest > top ? std::clamp ((bar.high - top) / (sketch.extremes.highest - top), 0.5, 2.5) : 1;
    const double stretchBelow = sketch.extremes.lowest < bottom ? std::clamp ((bottom - bar.low) / (bottom - sketch.extremes.lowest), 0.5, 2.5) : 1;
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

// Lets the first `oldLength` minutes of a day happen within `newLength` minutes, from `begin` on. Before and after, the price stands at `limit`.
static MinuteValues squeezed (const MinuteValues& prices, int oldLength, int begin, int newLength, int limit)
{
    MinuteValues result;
    result.fill (limit);
    for (int m = 0; m < newLength; ++m)
        result[at (begin + m)] = prices[at (m * oldLength / newLength)];
    // Some prices are left out, but the one farthest from the limit must be kept: it is the day's highest or lowest price.
    const auto distanceFromLimit = [&] (double price) { return std::abs (price - limit); };
    const auto farthest = std::ranges::max_element (prices.begin(), prices.begin() + oldLength, {}, distanceFromLimit);
    result[at (begin + static_cast<int> (farthest - prices.begin()) * newLength / oldLength)] = *farthest;
    return result;
}

// Lets a share that closes at its limit stand there for most of the day. What was sketched for the day happens within the few minutes away from it.
static void holdLimit (const DayBar& bar, uint64_t key, DaySketch& sketch)
{
    constexpr uint64_t timesAtLimit = 0x11d;
    const auto bits = randomBits (key, timesAtLimit);
    const double luck = randomFraction (randomBits (bits));
    const int limit = bar.close;
    const bool opensAtLimit = bar.open == limit, staysOnceThere = ! opensAtLimit && bits % 4 != 0;
    sketch.leavesLimit = opensAtLimit ? static_cast<int> (bits % 90) : 0;
    const auto isLimit = [&] (double price) { return std::abs (price - limit) < 0.5; };
    int neededMinutes = lastMinute;
    if (staysOnceThere)                                  // only the way to the limit is needed
        neededMinutes = static_cast<int> (std::find_if (sketch.prices.begin() + 1, sketch.prices.end(), isLimit) - sketch.prices.begin());
    constexpr int fewestMinutes = 8;
    const int mostMinutes = sketch.leavesLimit > 0 ? 48 : std::max (fewestMinutes, neededMinutes);
    const int minutesAway = fewestMinutes + static_cast<int> ((mostMinutes - fewestMinutes) * luck * luck);
    sketch.prices = squeezed (sketch.prices, neededMinutes, sketch.leavesLimit, minutesAway, limit); // the way goes into the minutes away
    sketch.returnsToLimit = sketch.leavesLimit + minutesAway;
}

// Makes prices of a random walk, which begins and ends at 0: they lead from the day's open to its close. Only a lively day has a `firstHour`.
static void leadToClose (const DayBar& bar, const FirstHour* firstHour, DaySketch& sketch)
{
    Extremes ofWalk { 1e-9, -1e-9 };                     // so that even a walk that stands still has a height
    for (const double distance : sketch.prices)          // only below, they become prices
        ofWalk.include (distance);
    const double scale = 0.95 * (bar.high - bar.low) / (ofWalk.highest - ofWalk.lowest);
    const double top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    Extremes extremes { .highest = top, .lowest = bottom };
    double walkBefore = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double walk = scale * sketch.prices[at (m)];
        const double line = bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;      // straight from the open to the close
        sketch.prices[at (m)] = line + (firstHour != nullptr ? firstHour->distanceFromLine (m, walk, walk - walkBefore) : walk);
        extremes.include (sketch.prices[at (m)]);
        walkBefore = walk;
    }
    sketch.extremes = extremes;
}

// Sketches the price of each minute: a random walk is led from the day's open to its close, through its highest and lowest price.
static DaySketch sketchDay (const DayBar& bar, uint64_t key, const IntradayShape& shape, DayPath::Kind kind)
{
    auto sketch = drawWalk (key, shape);
    const bool isLively = kind == DayPath::Kind::lively;
    const FirstHour firstHour { bar, key };
    leadToClose (bar, isLively ? &firstHour : nullptr, sketch);
    // It is planned how near a lively first hour comes to the day's highest and lowest price, unless the day reaches its upper limit.
    if (isLively && ! firstHour.dayReachesLimit)
        reachRestOfRange (bar, key, firstHour, sketch);
    else
        reachBothSides (bar, key, sketch);
    fitIntoRange (bar, sketch);                          // so far, some prices may lie beyond the day's highest or lowest
    if (kind != DayPath::Kind::index && closesAtLimit (bar) && bar.high > bar.low)
        holdLimit (bar, key, sketch);
    return sketch;
}

// Makes up the minutes of a day so that they add up to its bar.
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

// The last price of each minute, five times as fast as by making up the whole day. But the whole day has other prices in minutes without trade.
void DayPath::findPrices (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, std::array<int, tradingMinutesPerDay>& prices)
{
    const auto sketch = sketchDay (bar, key, shape, kind);
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        prices[m] = static_cast<int> (sketch.prices[m] + 0.5);
    prices.front() = bar.open;
    prices.back() = bar.close;
}

// The last price of one minute, exactly as the whole day has it. A minute without trade has the price of the latest minute with trade.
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

// Shifts weight between dear and cheap minutes until all trades together have the day's average price.
static void meetAveragePrice (const DayBar& bar, const DaySketch& sketch, MinuteValues& weights)
{
    const double wantedAverage = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
    const double tolerance = 0.05 + 0.002 * std::max (1, bar.high - bar.low);    // in price steps
    auto prices = sketch.prices;
    for (int m = 1; m < lastMinute; ++m)                 // the average price of each minute, which begins where the one before ended
        prices[at (m)] = 0.5 * (sketch.prices[at (m)] + sketch.prices[at (m - 1)]);

    for (int roundsLeft = 24; roundsLeft > 0; --roundsLeft)
    {
        double sumOfWeights = 0, sumOfPrices = 0;
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        {
            sumOfWeights += weights[m];
            sumOfPrices += weights[m] * prices[m];
        }
        const double average = sumOfPrices / sumOfWeights;
        if (std::abs (average - wantedAverage) < tolerance)
            return;
        double sumOfSquares = 0;                         // of the distances from the average
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            sumOfSquares += weights[m] * (prices[m] - average) * (prices[m] - average);
        if (sumOfSquares < 1e-3 * sumOfWeights)          // all minutes have nearly the same price
            return;
        // Weights that grow with the price, by this part for each step, have just the wanted average. But none may change too much at once.
        const double growthPerStep = (wantedAverage - average) * sumOfWeights / sumOfSquares;
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            weights[m] *= std::clamp (1 + growthPerStep * (prices[m] - average), 0.4, 2.5);
    }
}

// How much is traded in each minute of a sketched day, compared with others.
static MinuteValues weightsOf (const DayBar& bar, const DaySketch& sketch, DayPath::Kind kind)
{
    auto weights = usualVolume();
    const bool isIndex = kind == DayPath::Kind::index;
    for (int m = 0; m < tradingMinutesPerDay; ++m)       // an index trades more evenly than a single share
        weights[at (m)] *= isIndex ? 0.8 + 0.4 * sketch.bustle[at (m)] : 0.3 + 1.6 * sketch.bustle[at (m)] * sketch.bustle[at (m)];
    if (isIndex)
        return weights;

    const double range = std::max (1, bar.high - bar.low);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        if (m < sketch.leavesLimit || m >= sketch.returnsToLimit)        // little is traded at the limit
            weights[at (m)] *= 0.25;
        if (m > 0)                                       // more is traded while the price moves
            weights[at (m)] *= 0.6 + 12 * std::abs (sketch.prices[at (m)] - sketch.prices[at (m - 1)]) / range;
    }
    meetAveragePrice (bar, sketch, weights);
    return weights;
}

// Divides the day's lots among its minutes. Each auction gets at least one lot, so that the day has an open and a close.
void DayPath::placeVolumes (const DayBar& bar, Kind kind, const DaySketch& sketch)
{
    const auto weights = weightsOf (bar, sketch, kind);
    const double sumOfWeights = std::accumulate (weights.begin(), weights.end(), 0.0);
    const auto fewestSoFar = std::min<int64_t> (1, bar.lots), mostSoFar = std::max (fewestSoFar, bar.lots - 1);  // before the closing auction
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

// Gives a minute its highest and lowest price. While much is traded, the price goes beyond the first and last one, unless the share is at its limit.
static void placeRange (const DayBar& bar, int firstPrice, uint64_t random, Minute& minute)
{
    const bool staysAtLimit = closesAtLimit (bar) && firstPrice == bar.close && minute.last == bar.close;
    const auto mostSteps = static_cast<unsigned> (minute.lots >= 40 && ! staysAtLimit ? 1 + (bar.high - bar.low) / 60 : 0);
    const int stepsAbove = static_cast<int> (random % (mostSteps + 1)), stepsBelow = static_cast<int> ((random >> 20) % (mostSteps + 1));
    minute.high = std::min (bar.high, std::max (firstPrice, minute.last) + stepsAbove);
    minute.low = std::max (bar.low, std::min (firstPrice, minute.last) - stepsBelow);
}

// Gives each minute its last, highest and lowest price, as they were sketched.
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

// Lets the minutes that come nearest reach the day's highest and lowest price. If each minute has one price only, the busiest minute reaches both.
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

// Divides the turnover of an index among its minutes by their volume. Its points have nothing to do with money.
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

// How much more a minute's lots can cost at its prices, or how much less, if money must be taken away (`missing` is below 0).
static int64_t roomOf (const Minute& minute, int64_t missing)
{
    return missing > 0 ? mostAmount (minute) - minute.amount : minute.amount - leastAmount (minute);
}

// Gives each minute of a share the money that its lots cost, up to the day's amount. If prices don't allow that, some lots go to other minutes.
void DayPath::placeAmounts (const DayBar& bar)
{
    for (int attemptsLeft = 20;; --attemptsLeft)
    {
        int64_t missing = bar.amount;                    // below 0: the minutes have too much
        for (int m = 0; m < tradingMinutesPerDay; ++m)
        {
            auto& minute = minutes[at (m)];
            const auto atAveragePrice = (int64_t { firstPriceOf (m) } + minute.last + minute.high + minute.low) * minute.lots / 4;
            minute.amount = std::clamp (atAveragePrice, leastAmount (minute), mostAmount (minute));
            missing -= minute.amount;
        }
        int64_t room = 0;                                // how much more, or less, the same lots can cost
        for (const auto& minute : minutes)
            room += roomOf (minute, missing);
        if (std::abs (missing) <= room || attemptsLeft == 0)
            return addAmounts (missing, room);
        // The prices can bring in half of the room. The rest comes from lots that move to dearer minutes, or to cheaper ones, if there is too much.
        const auto fromPrices = missing > 0 ? room / 2 : -room / 2;
        moveLots (missing - fromPrices);
    }
}

// Adds missing money to the minutes (below 0: takes it away), in proportion to their room, which is how much more or less their lots can cost.
void DayPath::addAmounts (int64_t missing, int64_t roomOfDay)
{
    int64_t left = std::abs (missing);                   // still to be added, or taken away
    const auto withSign = [&] (int64_t money) { return missing > 0 ? money : -money; };
    const auto changeByUpTo = [&] (int64_t most, Minute& minute)
    {
        const auto change = std::min ({ left, most, roomOf (minute, missing) });
        minute.amount += withSign (change);
        left -= change;
    };
    const double partOfRoom = roomOfDay > 0 ? std::min (1.0, static_cast<double> (left) / static_cast<double> (roomOfDay)) : 0;
    for (auto& minute : minutes)
        changeByUpTo (static_cast<int64_t> (static_cast<double> (roomOf (minute, missing)) * partOfRoom), minute);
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

// The minutes of a file, and what they add up to in `bar`. A file gives one price for each minute, and counts single shares.
DayPath DayPath::fromFile (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t key)
{
    DayPath path;
    path.key = key;
    bar.scale.sharesPerLot = 1;
    bar.traded = true;
    const auto midnight = midnightOf (bar.day);
    auto row = rows.begin();
    int last = bar.scale.inSteps (rows.front().close);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = path.minutes[at (m)];
        for (; row != rows.end() && row->time <= endOfMinute (midnight, m); ++row)
        {
            last = bar.scale.inSteps (row->close);
            minute.lots += static_cast<uint32_t> (std::min (row->volume + 0.5, 4e9));
            minute.amount += static_cast<int64_t> (row->amount * bar.scale.stepsPerYuan + 0.5);
        }
        minute.last = last;
        minute.high = std::max (last, path.firstPriceOf (m));
        minute.low = std::min (last, path.firstPriceOf (m));
        if (minute.lots > 0)
            reachAveragePrice (minute);
    }
    path.sumUp (bar);
    return path;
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

// The same day with a trade that somebody makes by hand, now. The day goes on from the new price. `bar` becomes what the new day adds up to.
DayPath DayPath::withTrade (Progress now, int price, int64_t lots, DayBar& bar) const
{
    SlotTrades slots;                                    // of three seconds each
    fillTrades (now.minute, slots);
    const auto latestSlot = slots.begin() + std::max (0, now.slots - 1);         // `now.slots` of them are over
    const auto before = *latestSlot;
    *latestSlot = { .price = price, .lots = before.lots + static_cast<uint32_t> (lots), .lotsAtOtherPrice = before.lots, .otherPrice = before.price };
    std::fill (latestSlot + 1, slots.end(), SlotTrade());

    auto path = *this;
    path.minutes[at (now.minute)] = minuteOf (slots, price);
    path.minutesWithManualTrade[now.minute] = slots;
    path.shiftPricesAfter (now.minute, price - minutes[at (now.minute)].last, bar);
    path.sumUp (bar);
    return path;
}

// Shifts the prices of all minutes after `now` by `shift` price steps, as far as the day's limits allow, and forgets trades made there by hand.
void DayPath::shiftPricesAfter (int now, int shift, const DayBar& bar)
{
    minutesWithManualTrade.erase (minutesWithManualTrade.upper_bound (now), minutesWithManualTrade.end());
    for (int m = now + 1; m < tradingMinutesPerDay; ++m)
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

// Moves lots from cheap minutes to dear ones, so that the day's amount grows by about `missing`. If that is below 0, they move the other way.
void DayPath::moveLots (int64_t missing)
{
    const int direction = missing > 0 ? 1 : -1;
    std::vector<std::pair<double, int>> byPrice;         // the minutes that give lots come first
    for (int m = 1; m < lastMinute; ++m)
        if (const auto& minute = minutes[at (m)]; minute.lots > 0)
            byPrice.emplace_back (direction * static_cast<double> (minute.amount) / minute.lots, m);
    std::sort (byPrice.begin(), byPrice.end());

    double left = std::abs (static_cast<double> (missing));
    for (size_t from = 0, to = byPrice.size(); from + 1 < to && left > 0; ++from)
    {
        --to;
        auto& giver = minutes[at (byPrice[from].second)];
        auto& taker = minutes[at (byPrice[to].second)];
        const double gainPerLot = byPrice[to].first - byPrice[from].first;
        if (gainPerLot <= 0)
            break;
        const auto lots = std::min (movableLots (giver, taker), static_cast<uint32_t> (std::min (left / gainPerLot + 1, 4e9)));
        giver.lots -= lots;
        taker.lots += lots;
        left -= gainPerLot * lots;
    }
}

} // namespace market
