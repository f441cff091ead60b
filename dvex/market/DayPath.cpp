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
int priceOf (const DayBar& bar, double pathValue) { return std::clamp (static_cast<int> (std::floor (pathValue + 0.5)), bar.low, bar.high); }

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

// The highest and the lowest value that a path has had while it was made.
struct Extent
{
    double highest, lowest;

    void include (double value)
    {
        highest = std::max (highest, value);
        lowest = std::min (lowest, value);
    }
};

// The first hour of a lively day: the price goes far to one side, then far to the other, and back. All of it follows from the random bits of a key.
struct FirstHour
{
    const DayBar& bar;
    const uint64_t key;
    const bool reachesLimit = bar.high == bar.upperLimit;
    const bool startsUpwards = reachesLimit || (key >> 40 & 1) != 0;
    const int firstTurn = 9 + upTo255 (20) % 12, secondTurn = firstTurn + 16 + upTo255 (30) % 12;        // minutes
    // How far the price goes to each side, as a part of the day's way there. Below 1, the day's highest or lowest price comes later.
    const double upwards = 0.88 + 0.18 * upTo255 (41) / 256, downwards = 0.88 + 0.18 * upTo255 (49) / 256;

    int upTo255 (int firstBit) const { return static_cast<int> (key >> firstBit & 0xff); }

    // 1 at the first turn, -1 at the second, and soon 0 for the rest of the day.
    double waveAt (int minute) const
    {
        constexpr int wayBack = 14;                      // minutes
        if (minute < firstTurn)
            return static_cast<double> (minute) / firstTurn;
        if (minute < secondTurn)
            return 1 - 2.0 * (minute - firstTurn) / (secondTurn - firstTurn);
        return minute < secondTurn + wayBack ? static_cast<double> (minute - secondTurn - wayBack) / wayBack : 0;
    }

    // How far the price of a minute is from a straight line between the day's open and close. `walk` is how far a random walk would have led it,
    // `step` the last step of this walk.
    double distanceFromLine (int minute, double walk, double step) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        if (reachesLimit)
            return walk * std::clamp ((90 - minute) / 50.0, 0.5, 1.0) + 1.4 * (bar.high - bar.low) * wave;
        // At first the walk may not lead far from the wave, but its single steps are as large as later.
        const double freedom = std::clamp ((minute - 20) / 50.0, 0.25, 0.8);
        const double heightOfWave = wave > 0 ? upwards * (bar.high - bar.open) : downwards * (bar.open - bar.low);
        return walk * freedom + step * (0.8 - freedom) + wave * heightOfWave;
    }
};
} // namespace

// How much of a day's volume has usually been traded when the day has come so far: from nearly 0 to 1.
double usualPartOfVolume (Progress progress)
{
    if (progress >= wholeDay)
        return 1;
    const auto runningMinute = usualVolume().begin() + progress.minute;
    const double partBefore = std::accumulate (usualVolume().begin(), runningMinute, 0.0);
    const double partAfter = partBefore + *runningMinute;
    return std::max (1e-3, partBefore + (partAfter - partBefore) * progress.slots / slotsPerMinute);
}

// Draws a random walk that ends where it began. If `weights` isn't null, it gets how much is traded in each minute, compared with others.
static void drawWalk (uint64_t key, const IntradayShape& shape, DayPath::Kind kind, MinuteValues& path, MinuteValues* weights)
{
    const auto& usual = usualVolume();
    double walk = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        // Four random numbers of 16 bits each: two for the step, one for how busy the minute is, one for the price at its end.
        const auto bits = randomBits (key + static_cast<uint64_t> (m) * 0x9e3779b97f4a7c15u);
        const auto sumOfTwo = static_cast<int64_t> ((bits & 0xffff) + (bits >> 16 & 0xffff));
        const double step = static_cast<double> (sumOfTwo - 65535) / 27000;      // around 0
        const double bustle = static_cast<double> (bits >> 32 & 0xffff) / 65536;
        const double besideWalk = 2.6 * (static_cast<double> (bits >> 48) / 65536 - 0.5);
        if (m > 0)
            walk += step * (0.5 + 1.2 * bustle);         // busy minutes move more
        path[at (m)] = walk + 0.8 * shape[at (m)] + besideWalk;          // the shape is what all securities have in common on this day
        if (weights != nullptr)                          // an index trades more evenly than a single share
            (*weights)[at (m)] = usual[at (m)] * (kind == DayPath::Kind::index ? 0.8 + 0.4 * bustle : 0.3 + 1.6 * bustle * bustle);
    }
    // Takes the way from the first value to the last one out of the walk.
    const double start = path[0], slope = (path[lastMinute] - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
        path[at (m)] -= start + slope * m;
}

// Adds a hill or a valley to a path, so that it comes to `target` there: a parabola that begins in a random minute from `earliest` to `latest`.
static void leadTo (int target, uint64_t random, int earliest, int latest, MinuteValues& path, Extent& extent)
{
    const int length = 24 + static_cast<int> (random % 50);
    const int begin = earliest + static_cast<int> ((random >> 16) % static_cast<uint64_t> (latest + 1 - earliest));
    const double height = target - path[at (begin + length / 2)];
    const double steepness = height * 4 / (length * length);
    for (int m = 0; m <= length; ++m)
    {
        auto& value = path[at (begin + m)];
        value += steepness * m * (length - m);
        extent.include (value);
    }
}

// Lets a path reach the day's highest and lowest price where it has hardly gone that way.
static void reachBothSides (const DayBar& bar, uint64_t key, MinuteValues& path, Extent& extent)
{
    constexpr int earliest = 4, latest = 153;
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    if (bar.high > top && extent.highest < top + 0.4 * (bar.high - top))
        leadTo (bar.high, key >> 8, earliest, latest, path, extent);
    if (bar.low < bottom && extent.lowest > bottom - 0.4 * (bottom - bar.low))
        leadTo (bar.low, key >> 16, earliest, latest, path, extent);
}

// Lets a lively day reach its highest and lowest price later, if it didn't in the first hour: one of them soon, the other in the afternoon.
static void reachRestOfRange (const DayBar& bar, uint64_t key, const FirstHour& firstHour, MinuteValues& path, Extent& extent)
{
    struct Extreme { int price; uint64_t random; bool isMissing; };
    const Extreme high { bar.high, key >> 8, firstHour.upwards < 1 }, low { bar.low, key >> 16, firstHour.downwards < 1 };
    const bool comesHighFirst = (key >> 57 & 1) != 0;
    const auto& soon = comesHighFirst ? high : low;
    const auto& inAfternoon = comesHighFirst ? low : high;
    if (soon.isMissing)
        leadTo (soon.price, soon.random, 62, 70, path, extent);
    if (inAfternoon.isMissing)
        leadTo (inAfternoon.price, inAfternoon.random, 140, 160, path, extent);
}

// Stretches a path a little, so that it just fills the day's range, and turns it back where it would leave the range.
static void fitIntoRange (const DayBar& bar, const Extent& extent, MinuteValues& path)
{
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double stretchAbove = extent.highest > top ? std::clamp ((bar.high - top) / (extent.highest - top), 0.5, 2.5) : 1;
    const double stretchBelow = extent.lowest < bottom ? std::clamp ((bottom - bar.low) / (bottom - extent.lowest), 0.5, 2.5) : 1;
    for (auto& value : path)
    {
        if (value > top)
            value = top + (value - top) * stretchAbove;
        else if (value < bottom)
            value = bottom - (bottom - value) * stretchBelow;
        if (value > bar.high)
            value = std::max<double> (bar.low, 2 * bar.high - value);    // as far below the highest price as it was above
        else if (value < bar.low)
            value = std::min<double> (bar.high, 2 * bar.low - value);
    }
}

// Goes through the first `length` minutes of a path within so many `minutes`, from `begin` on. Before and after, the price stands at `limit`.
static MinuteValues quickened (const MinuteValues& path, int length, int begin, int minutes, int limit)
{
    MinuteValues quick;
    quick.fill (limit);
    for (int m = 0; m < minutes; ++m)
        quick[at (begin + m)] = path[at (m * length / minutes)];
    // This leaves out some prices, but not the one farthest from the limit.
    const auto distanceFromLimit = [&] (double price) { return std::abs (price - limit); };
    const auto farthest = std::ranges::max_element (path.begin(), path.begin() + length, {}, distanceFromLimit);
    quick[at (begin + static_cast<int> (farthest - path.begin()) * minutes / length)] = *farthest;
    return quick;
}

// Lets a share that closes at its limit stand there most of the day: it leaves the limit for some minutes only, or comes to it early.
static void holdLimit (const DayBar& bar, uint64_t key, MinuteValues& path, MinuteValues* weights)
{
    constexpr uint64_t timesAtLimit = 0x11d;
    const auto bits = randomBits (key, timesAtLimit);
    const bool opensAtLimit = bar.open == bar.close;
    const int leavesLimit = opensAtLimit ? static_cast<int> (bits % 90) : 0;     // minute
    int wayLength = lastMinute;                          // how much of its path the share goes through
    const bool staysOnceThere = ! opensAtLimit && bits % 4 != 0;
    const auto isLimit = [&] (double price) { return std::abs (price - bar.close) < 0.5; };
    if (staysOnceThere)
        wayLength = static_cast<int> (std::find_if (path.begin() + 1, path.end(), isLimit) - path.begin());

    constexpr int shortest = 8;
    const int longestMore = leavesLimit > 0 ? 40 : std::max (0, wayLength - shortest);
    const double luck = randomFraction (randomBits (bits));
    const int minutesAway = shortest + static_cast<int> (longestMore * luck * luck);
    path = quickened (path, wayLength, leavesLimit, minutesAway, bar.close);
    for (int m = 0; m < tradingMinutesPerDay && weights != nullptr; ++m)
        if (m < leavesLimit || m >= leavesLimit + minutesAway)
            (*weights)[at (m)] *= 0.25;                  // little is traded at the limit
}

// Draws the price at the end of each minute: a random walk, led from the day's open to its close, through its highest and lowest price.
// If `weights` isn't null, it gets how much is traded in each minute, compared with others.
static void drawPath (const DayBar& bar, uint64_t key, const IntradayShape& shape, DayPath::Kind kind, MinuteValues& path, MinuteValues* weights)
{
    const bool isLively = kind == DayPath::Kind::lively;
    drawWalk (key, shape, kind, path, weights);
    Extent extentOfWalk { 1e-9, -1e-9 };                 // even a walk that stood still would have a height
    for (const double value : path)
        extentOfWalk.include (value);
    const double scale = 0.95 * (bar.high - bar.low) / (extentOfWalk.highest - extentOfWalk.lowest);

    const FirstHour firstHour { bar, key };
    Extent extent { static_cast<double> (std::max (bar.open, bar.close)), static_cast<double> (std::min (bar.open, bar.close)) };
    double walkBefore = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double walk = scale * path[at (m)];
        const double line = bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;
        path[at (m)] = line + (isLively ? firstHour.distanceFromLine (m, walk, walk - walkBefore) : walk);
        walkBefore = walk;
        extent.include (path[at (m)]);
    }
    if (isLively && ! firstHour.reachesLimit)
        reachRestOfRange (bar, key, firstHour, path, extent);
    else
        reachBothSides (bar, key, path, extent);
    fitIntoRange (bar, extent, path);
    if (kind != DayPath::Kind::index && closesAtLimit (bar) && bar.high > bar.low)
        holdLimit (bar, key, path, weights);
}

// Makes up the minutes of a day so that they add up to its bar.
DayPath::DayPath (const DayBar& bar, uint64_t itsKey, const IntradayShape& shape, Kind kind) : key (itsKey)
{
    if (! bar.traded)
        return;
    MinuteValues path, weights;
    drawPath (bar, key, shape, kind, path, &weights);
    placeVolumes (bar, path, weights, kind);
    placePrices (bar, path);
    if (kind == Kind::index)
        placeAmountsByVolume (bar);
    else
        placeAmounts (bar);
}

// The last price of each minute, ten times as fast as the whole day is made. In minutes without trade, the whole day may have another price.
void DayPath::findPrices (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, std::array<int, tradingMinutesPerDay>& prices)
{
    MinuteValues path;
    drawPath (bar, key, shape, kind, path, nullptr);
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        prices[m] = static_cast<int> (path[m] + 0.5);
    prices.front() = bar.open;
    prices.back() = bar.close;
}

// The last price of one minute, exactly as the whole path has it. A minute without trade has the price of the latest one with trade.
int DayPath::findPrice (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, int minute)
{
    if (minute == lastMinute)
        return bar.close;
    MinuteValues path, weights;
    drawPath (bar, key, shape, kind, path, &weights);
    DayPath day;
    day.placeVolumes (bar, path, weights, kind);
    while (minute > 0 && day.minutes[at (minute)].lots == 0)
        --minute;
    return minute == 0 ? bar.open : priceOf (bar, path[at (minute)]);
}

// Shifts weight between dear and cheap minutes until all trades together have the day's average price, which is given.
static void meetAveragePrice (const DayBar& bar, const MinuteValues& path, MinuteValues& weights)
{
    const double wanted = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
    const double tolerance = 0.05 + 0.002 * std::max (1, bar.high - bar.low);
    auto prices = path;                                  // on average over each minute
    for (int m = 1; m < lastMinute; ++m)
        prices[at (m)] = 0.5 * (path[at (m)] + path[at (m - 1)]);

    for (int roundsLeft = 24; roundsLeft > 0; --roundsLeft)
    {
        double sumOfWeights = 0, mean = 0;
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        {
            sumOfWeights += weights[m];
            mean += weights[m] * prices[m];
        }
        mean /= sumOfWeights;
        if (std::abs (mean - wanted) < tolerance)
            return;

        double spread = 0;                               // how far the prices of all minutes are from each other
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            spread += weights[m] * (prices[m] - mean) * (prices[m] - mean);
        if (spread < 1e-3 * sumOfWeights)
            return;
        const double tilt = (wanted - mean) * sumOfWeights / spread;
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            weights[m] *= std::clamp (1 + tilt * (prices[m] - mean), 0.4, 2.5);
    }
}

// Divides the day's lots among its minutes by their weights. Each auction gets at least one, so that the day has an open and a close.
void DayPath::placeVolumes (const DayBar& bar, const MinuteValues& path, MinuteValues& weights, Kind kind)
{
    if (kind != Kind::index)
    {
        const double range = std::max (1, bar.high - bar.low);
        for (int m = 1; m < tradingMinutesPerDay; ++m)   // more is traded of a share while its price moves
            weights[at (m)] *= 0.6 + 12 * std::abs (path[at (m)] - path[at (m - 1)]) / range;
        meetAveragePrice (bar, path, weights);
    }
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

// Gives a minute its highest and lowest price. A busy one goes beyond its first and last price, unless the share stands at its limit.
static void placeRange (const DayBar& bar, int firstPrice, uint64_t random, Minute& minute)
{
    const bool staysAtLimit = closesAtLimit (bar) && firstPrice == bar.close && minute.last == bar.close;
    const bool goesFurther = minute.lots >= 40 && ! staysAtLimit;
    const auto possibleSteps = static_cast<unsigned> (goesFurther ? 1 + (bar.high - bar.low) / 60 : 0);
    minute.high = std::min (bar.high, std::max (firstPrice, minute.last) + static_cast<int> (random % (possibleSteps + 1)));
    minute.low = std::max (bar.low, std::min (firstPrice, minute.last) - static_cast<int> ((random >> 20) % (possibleSteps + 1)));
}

// Gives each minute its last, highest and lowest price along the path.
void DayPath::placePrices (const DayBar& bar, const MinuteValues& path)
{
    int last = bar.open;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        const int firstPrice = last;                     // the minute begins where the one before ended
        if (m == lastMinute)
            last = bar.close;
        else if (m > 0 && minute.lots > 0)
            last = priceOf (bar, path[at (m)]);
        minute.last = minute.high = minute.low = last;
        if (! hasOnePrice (m, minute))
            placeRange (bar, firstPrice, randomBits (key, static_cast<uint64_t> (m)), minute);
    }
    reachExtremes (bar);
}

// Lets the minutes that come nearest reach the day's highest and lowest price. If each minute has one price only, the busiest one does.
void DayPath::reachExtremes (const DayBar& bar)
{
    Minute *highest = nullptr, *lowest = nullptr;
    for (int m = 1; m < lastMinute; ++m)
    {
        auto& minute = minutes[at (m)];
        if (hasOnePrice (m, minute))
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

// Divides the turnover of an index among its minutes by their volume: it has nothing to do with the points.
void DayPath::placeAmountsByVolume (const DayBar& bar)
{
    int64_t lots = 0, amountBefore = 0;
    for (auto& minute : minutes)
    {
        lots += minute.lots;
        const double partOfDay = static_cast<double> (lots) / static_cast<double> (bar.lots);
        const auto amountSoFar = lots == bar.lots ? bar.amount : static_cast<int64_t> (static_cast<double> (bar.amount) * partOfDay);
        minute.amount = amountSoFar - amountBefore;
        amountBefore = amountSoFar;
    }
}

// How much more money a minute's lots can have cost at its prices, or how much less, if too much has been placed (`missing` is below 0).
static int64_t roomOf (const Minute& minute, int64_t missing)
{
    return missing > 0 ? mostAmount (minute) - minute.amount : minute.amount - leastAmount (minute);
}

// Gives each minute of a share the money that its lots cost, together the day's amount. If the prices don't allow that, lots change minutes.
void DayPath::placeAmounts (const DayBar& bar)
{
    for (int attemptsLeft = 20;; --attemptsLeft)
    {
        int64_t missing = bar.amount;                    // below 0: there is too much
        for (int m = 0; m < tradingMinutesPerDay; ++m)
        {
            auto& minute = minutes[at (m)];
            const auto atAveragePrice = (int64_t { firstPriceOf (m) } + minute.last + minute.high + minute.low) * minute.lots / 4;
            minute.amount = std::clamp (atAveragePrice, leastAmount (minute), mostAmount (minute));
            missing -= minute.amount;
        }
        int64_t room = 0;                                // what other prices of the same lots can bring
        for (const auto& minute : minutes)
            room += roomOf (minute, missing);
        if (std::abs (missing) <= room || attemptsLeft == 0)
            return addAmounts (missing, room);
        const auto halfOfRoom = missing > 0 ? room / 2 : -room / 2;
        shiftLots (missing - halfOfRoom);                // what is missing then should fit into the room
    }
}

// Adds missing money to the minutes (below 0: takes it from them), in proportion to the room that their prices leave. `room` is that of all minutes.
void DayPath::addAmounts (int64_t missing, int64_t room)
{
    const int64_t sign = missing > 0 ? 1 : -1;
    int64_t left = std::abs (missing);
    const auto addUpTo = [&] (int64_t most, Minute& minute)
    {
        const auto added = std::min ({ left, most, roomOf (minute, missing) });
        minute.amount += sign * added;
        left -= added;
    };
    const double partOfRoom = room > 0 ? std::min (1.0, static_cast<double> (left) / static_cast<double> (room)) : 0;
    for (auto& minute : minutes)
        addUpTo (static_cast<int64_t> (static_cast<double> (roomOf (minute, missing)) * partOfRoom), minute);
    for (auto& minute : minutes)                         // what rounding left over goes wherever there is room
        addUpTo (left, minute);
    amountWithoutMinute = sign * left;
}

// Lets a minute reach its average price. Some lots may have been dearer or cheaper than the prices that a file gives, but not by more than a fifth.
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
    bar.lots = bar.amount = 0;
    bar.high = bar.low = 0;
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
    bar.amount += amountWithoutMinute;
}

// What the trades of a minute add up to. Without trade, it keeps `firstPrice`.
Minute minuteOf (std::span<const SlotTrade> trades, int firstPrice)
{
    Minute minute { firstPrice, firstPrice, firstPrice };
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

// The same day with a manual trade at some moment: the rest of the day goes on from the new price. `bar` becomes what the new day adds up to.
DayPath DayPath::withTrade (Progress when, int price, int64_t lots, DayBar& bar) const
{
    SlotTrades slots;                                    // of three seconds each
    trades (when.minute, slots);
    auto now = slots.begin() + std::max (0, when.slots - 1);
    // What was traded in this slot before counts at one price.
    *now = { .price = price, .lots = now->lots + static_cast<uint32_t> (lots), .lotsAtOtherPrice = now->lots, .otherPrice = now->price };
    std::fill (now + 1, slots.end(), SlotTrade());

    auto path = *this;
    path.minutes[at (when.minute)] = minuteOf (slots, price);
    path.minutesWithManualTrade[when.minute] = slots;
    path.shiftPrices (when.minute + 1, price - minutes[at (when.minute)].last, bar);
    path.sumUp (bar);
    return path;
}

// Shifts the prices of all minutes from `first` on, as far as the day's limits allow, and makes up their trades anew. Minutes without trade keep the
// price before.
void DayPath::shiftPrices (int first, int shift, const DayBar& bar)
{
    minutesWithManualTrade.erase (minutesWithManualTrade.lower_bound (first), minutesWithManualTrade.end());
    for (int m = first; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        for (auto* price : { &minute.last, &minute.high, &minute.low })
            *price = minute.lots > 0 ? std::clamp (*price + shift, bar.lowerLimit, bar.upperLimit) : minutes[at (m - 1)].last;
        minute.amount = std::clamp (minute.amount + int64_t { shift } * minute.lots, leastAmount (minute), mostAmount (minute));
    }
}

// How many lots may go from one minute to another. Only minutes with `fewLots` or more have several prices, and for neither this may change.
static uint32_t movableLots (const Minute& giver, const Minute& taker)
{
    const auto canGive = giver.lots < fewLots ? giver.lots - 1 : std::min (giver.lots - fewLots, giver.lots / 2);
    const auto canTake = taker.lots < fewLots ? fewLots - 1 - taker.lots : taker.lots;
    return std::min (canGive, canTake);
}

// Moves lots from cheap minutes to dear ones, so that the day's amount grows by about `missing`. Below 0, it goes the other way.
void DayPath::shiftLots (int64_t missing)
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
        const double gain = byPrice[to].first - byPrice[from].first;             // for each lot
        if (gain <= 0)
            break;
        const auto lots = std::min (movableLots (giver, taker), static_cast<uint32_t> (std::min (left / gain + 1, 4e9)));
        giver.lots -= lots;
        taker.lots += lots;
        left -= gain * lots;
    }
}

} // namespace market
