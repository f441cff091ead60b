#include "DayPath.h"

#include <algorithm>
#include <cmath>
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

// Nothing is traded in the two minutes before the closing auction, while orders for it are collected.
constexpr bool isSilent (int minute) { return minute == lastMinute - 1 || minute == lastMinute - 2; }

// Part of the day's volume that a minute usually has: much after the opening, little at noon, more towards the end.
const MinuteValues& usualVolume()
{
    static const auto table = []
    {
        constexpr int firstOfAfternoon = 121;
        MinuteValues parts;
        for (int m = 0; m < minutesPerDay; ++m)
        {
            auto& part = parts[at (m)];
            part = 1 + 3.2 * exponential (-m / 14.0) + 0.9 * exponential (-(lastMinute - m) / 12.0);
            if (m >= firstOfAfternoon)
                part += 0.8 * exponential (-(m - firstOfAfternoon) / 8.0);
            if (isAuction (m))
                part = m == 0 ? 3.5 : 4;
            if (isSilent (m))
                part = 0;
        }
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

// The first hour of a lively day: the price goes far to one side, then far to the other, and back.
struct FirstHour
{
    const DayBar& bar;
    const bool reachesLimit;                             // the upper one
    int firstTurn, secondTurn;                           // minutes
    // How far the price goes to each side, as a part of the day's way there. Below 1, the day's highest or lowest price comes later.
    double upwards, downwards;
    bool startsUpwards;

    // Everything is drawn from the random bits of a key.
    FirstHour (const DayBar& itsBar, uint64_t key) : bar (itsBar), reachesLimit (bar.high == bar.upperLimit)
    {
        const auto upTo255 = [&] (int firstBit) { return static_cast<int> (key >> firstBit & 0xff); };
        firstTurn = 9 + upTo255 (20) % 12;
        secondTurn = firstTurn + 16 + upTo255 (30) % 12;
        upwards = 0.88 + 0.18 * upTo255 (41) / 256;
        downwards = 0.88 + 0.18 * upTo255 (49) / 256;
        startsUpwards = reachesLimit || (key >> 40 & 1) != 0;
    }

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

    // How far the price of a minute is from the day's open. `walk` is how far a random walk would have led it, `step` the last step of this walk.
    double distanceFromOpen (int minute, double walk, double step) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        if (reachesLimit)
            return walk * std::clamp ((90 - minute) / 50.0, 0.5, 1.0) + 1.4 * (bar.high - bar.low) * wave;
        // At first the walk may not lead far from the wave, but its single steps are as large as later.
        const double freedom = std::clamp ((minute - 20) / 50.0, 0.25, 0.8);
        return walk * freedom + step * (0.8 - freedom)
             + wave * (wave > 0 ? upwards * (bar.high - bar.open) : downwards * (bar.open - bar.low));
    }
};
} // namespace

// How much of a day's volume has usually been traded when the day has come so far: from nearly 0 to 1.
double usualPartOfVolume (Progress progress)
{
    static const auto partsBefore = []                   // before each minute
    {
        std::array<double, minutesPerDay + 1> table {};
        for (size_t m = 0; m < minutesPerDay; ++m)
            table[m + 1] = table[m] + usualVolume()[m];
        return table;
    }();
    if (progress >= wholeDay)
        return 1;
    const auto m = at (progress.minute);
    return std::max (1e-3, partsBefore[m] + (partsBefore[m + 1] - partsBefore[m]) * progress.slots / slotsPerMinute);
}

// Makes up the minutes of a day so that they add up to its bar.
DayPath::DayPath (const DayBar& bar, uint64_t itsKey, const IntradayShape& shape, Kind kind) : key (itsKey)
{
    if (! bar.traded)
        return;
    MinuteValues path, weights;
    draw (bar, key, shape, kind, path, &weights);
    placeVolumes (bar, path, weights, kind);
    placePrices (bar, path);
    if (kind == Kind::index)
        placeAmountsByVolume (bar);
    else
        placeAmounts (bar);
}

// The last price of each minute: ten times as fast as the whole path, which has other prices in minutes without trade.
void DayPath::findPrices (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, std::array<int, minutesPerDay>& prices)
{
    MinuteValues path;
    draw (bar, key, shape, kind, path, nullptr);
    for (size_t m = 0; m < minutesPerDay; ++m)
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
    draw (bar, key, shape, kind, path, &weights);
    DayPath day;
    day.placeVolumes (bar, path, weights, kind);
    while (minute > 0 && day.minutes[at (minute)].lots == 0)
        --minute;
    return minute == 0 ? bar.open : priceOf (bar, path[at (minute)]);
}

// Draws a random walk that ends where it began, and how much is traded in each minute, if `weights` isn't null.
static void drawWalk (uint64_t key, const IntradayShape& shape, DayPath::Kind kind, MinuteValues& path, MinuteValues* weights)
{
    const auto& usual = usualVolume();
    double walk = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        // Four random numbers of 16 bits each: two for the step, one for how busy the minute is, one for the price at its end.
        const auto bits = mix (key + static_cast<uint64_t> (m) * 0x9e3779b97f4a7c15u);
        const double step = static_cast<double> (static_cast<int64_t> ((bits & 0xffff) + (bits >> 16 & 0xffff)) - 65535) / 27000;        // around 0
        const double burst = static_cast<double> (bits >> 32 & 0xffff) / 65536;
        const double besideWalk = 2.6 * (static_cast<double> (bits >> 48) / 65536 - 0.5);
        walk += m == 0 ? 0 : step * (0.5 + 1.2 * burst); // busy minutes move more
        path[at (m)] = walk + 0.8 * shape[at (m)] + besideWalk;          // the shape is what all securities have in common on this day
        if (weights != nullptr)                          // many shares together trade more evenly than one
            (*weights)[at (m)] = usual[at (m)] * (kind == DayPath::Kind::index ? 0.8 + 0.4 * burst : 0.3 + 1.6 * burst * burst);
    }
    const double start = path[0], slope = (path[lastMinute] - start) / lastMinute;
    for (int m = 0; m < minutesPerDay; ++m)              // a loop of its own, so that the compiler does several minutes at once
        path[at (m)] -= start + slope * m;
}

// Adds a hill or a valley to a path, so that it comes to `target` in the middle of it: a parabola, which begins between two minutes.
static void leadTo (int target, uint64_t random, int earliest, int latest, MinuteValues& path, Extent& extent)
{
    const int length = 24 + static_cast<int> (random % 50);
    const int begin = earliest + static_cast<int> ((random >> 16) % static_cast<uint64_t> (latest + 1 - earliest));
    const double steepness = (target - path[at (begin + length / 2)]) * 4 / (length * length);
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
    const auto reachHigh = [&] (int earliest, int latest) { leadTo (bar.high, key >> 8, earliest, latest, path, extent); };
    const auto reachLow = [&] (int earliest, int latest) { leadTo (bar.low, key >> 16, earliest, latest, path, extent); };
    const bool isHighMissing = firstHour.upwards < 1, isLowMissing = firstHour.downwards < 1;
    const bool comesHighFirst = (key >> 57 & 1) != 0;
    if (isHighMissing && comesHighFirst)
        reachHigh (62, 70);
    if (isLowMissing && comesHighFirst)
        reachLow (140, 160);
    if (isLowMissing && ! comesHighFirst)
        reachLow (62, 70);
    if (isHighMissing && ! comesHighFirst)
        reachHigh (140, 160);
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
            value = std::max<double> (bar.low, 2 * bar.high - value);
        else if (value < bar.low)
            value = std::min<double> (bar.high, 2 * bar.low - value);
    }
}

// Draws the price at the end of each minute: a random walk, led from the day's open to its close, through its highest and lowest price.
void DayPath::draw (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, MinuteValues& path, MinuteValues* weights)
{
    drawWalk (key, shape, kind, path, weights);
    Extent walkExtent { 1e-9, -1e-9 };
    for (const double value : path)
        walkExtent.include (value);
    const double scale = 0.95 * (bar.high - bar.low) / (walkExtent.highest - walkExtent.lowest);

    const FirstHour firstHour (bar, key);
    Extent extent { static_cast<double> (std::max (bar.open, bar.close)), static_cast<double> (std::min (bar.open, bar.close)) };
    double walkBefore = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const double walk = scale * path[at (m)];
        const double fromOpen = kind == Kind::lively ? firstHour.distanceFromOpen (m, walk, walk - walkBefore) : walk;
        walkBefore = walk;
        path[at (m)] = fromOpen + (bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute);
        extent.include (path[at (m)]);
    }
    if (kind == Kind::lively && ! firstHour.reachesLimit)
        reachRestOfRange (bar, key, firstHour, path, extent);
    else
        reachBothSides (bar, key, path, extent);
    fitIntoRange (bar, extent, path);
    if (kind != Kind::index && closesAtLimit (bar) && bar.high > bar.low)
        holdLimit (bar, key, path, weights);
}

// A share that closes at its limit mostly stands there. It goes the way of its day, or the way up to the limit, within a shorter time.
void DayPath::holdLimit (const DayBar& bar, uint64_t key, MinuteValues& path, MinuteValues* weights)
{
    constexpr uint64_t timesAtLimit = 0x11d;
    const auto bits = mix (key, timesAtLimit);
    const double luck = unitOf (mix (bits));
    const auto way = path;
    const auto distanceFromLimit = [&] (double price) { return std::abs (price - bar.close); };
    const auto isLimit = [&] (double price) { return distanceFromLimit (price) < 0.5; };
    int leavesLimit = 0, wayLength = lastMinute;         // minutes
    const bool opensAtLimit = bar.open == bar.close;
    if (opensAtLimit)
        leavesLimit = static_cast<int> (bits % 90);
    else if (bits % 4 != 0)
        wayLength = static_cast<int> (std::find_if (way.begin() + 1, way.end(), isLimit) - way.begin());
    constexpr int shortest = 8;
    const int longestMore = leavesLimit > 0 ? 40 : std::max (0, wayLength - shortest);
    const int minutesAway = shortest + static_cast<int> (longestMore * luck * luck);
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const bool isAtLimit = m < leavesLimit || m >= leavesLimit + minutesAway;
        path[at (m)] = isAtLimit ? bar.close : way[at ((m - leavesLimit) * wayLength / minutesAway)];
        if (weights != nullptr && isAtLimit)
            (*weights)[at (m)] *= 0.25;
    }
    // The shorter way leaves out some prices, but not the one farthest from the limit.
    const auto farthest = static_cast<int> (std::ranges::max_element (way.begin(), way.begin() + wayLength, {}, distanceFromLimit) - way.begin());
    path[at (leavesLimit + farthest * minutesAway / wayLength)] = way[at (farthest)];
}

// Shifts weight between dear and cheap minutes until they come to the day's average price, which is given. `sum` and the result: of all weights.
static double meetAveragePrice (const DayBar& bar, const MinuteValues& path, MinuteValues& weights, double sum)
{
    constexpr int mostRounds = 24;
    const double wanted = static_cast<double> (bar.amount) / static_cast<double> (bar.lots), range = std::max (1, bar.high - bar.low);
    auto averages = path;                                // of the minutes
    for (int m = 1; m < lastMinute; ++m)
        averages[at (m)] = 0.5 * (path[at (m)] + path[at (m - 1)]);
    for (int round = 0; round < mostRounds; ++round)
    {
        double mean = 0, spread = 0;
        for (int m = 0; m < minutesPerDay; ++m)
            mean += weights[at (m)] * averages[at (m)];
        mean /= sum;
        const bool isNearEnough = std::abs (mean - wanted) < 0.05 + 0.002 * range;
        if (isNearEnough)
            break;
        for (int m = 0; m < minutesPerDay; ++m)
            spread += weights[at (m)] * (averages[at (m)] - mean) * (averages[at (m)] - mean);
        const bool haveAllOnePrice = spread < 1e-3 * sum;
        if (haveAllOnePrice)
            break;
        const double tilt = (wanted - mean) * sum / spread;
        sum = 0;
        for (int m = 0; m < minutesPerDay; ++m)
        {
            weights[at (m)] *= std::clamp (1 + tilt * (averages[at (m)] - mean), 0.4, 2.5);
            sum += weights[at (m)];
        }
    }
    return sum;
}

// Divides the day's lots among its minutes by their weights. Both auctions get some, so that the day has an open and a close.
void DayPath::placeVolumes (const DayBar& bar, const MinuteValues& path, MinuteValues& weights, Kind kind)
{
    const double range = std::max (1, bar.high - bar.low);
    double sumOfWeights = weights[0];
    for (int m = 1; m < minutesPerDay; ++m)
    {
        if (kind != Kind::index)                         // more is traded of a share while its price moves
            weights[at (m)] *= 0.6 + 12 * std::abs (path[at (m)] - path[at (m - 1)]) / range;
        sumOfWeights += weights[at (m)];
    }
    if (kind != Kind::index)
        sumOfWeights = meetAveragePrice (bar, path, weights, sumOfWeights);

    double weightSoFar = 0;
    int64_t lotsBefore = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        weightSoFar += weights[at (m)];
        const auto fairLots = static_cast<int64_t> (static_cast<double> (bar.lots) * (weightSoFar / sumOfWeights));
        int64_t lotsSoFar = m == lastMinute ? bar.lots : std::min (bar.lots, fairLots);
        if (m == 0)
            lotsSoFar = std::max (lotsSoFar, std::min<int64_t> (1, bar.lots));
        else if (m < lastMinute)
            lotsSoFar = std::max (lotsBefore, std::min (lotsSoFar, bar.lots - 1));
        minutes[at (m)].lots = static_cast<uint32_t> (lotsSoFar - lotsBefore);
        lotsBefore = lotsSoFar;
    }
}

// Gives each minute its last, highest and lowest price along the path.
void DayPath::placePrices (const DayBar& bar, const MinuteValues& path)
{
    int last = bar.open;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        const int before = last;
        if (m == lastMinute)
            last = bar.close;
        else if (m > 0 && minute.lots > 0)
            last = priceOf (bar, path[at (m)]);
        minute.last = minute.high = minute.low = last;
        if (hasOnePrice (m, minute))
            continue;
        const auto bits = mix (key, static_cast<uint64_t> (m));
        const bool staysAtLimit = closesAtLimit (bar) && before == bar.close && last == bar.close;
        const bool goesFurther = minute.lots >= 40 && ! staysAtLimit;
        const auto possibleSteps = static_cast<unsigned> (goesFurther ? 1 + (bar.high - bar.low) / 60 : 0);      // beyond the first and last price
        minute.high = std::min (bar.high, std::max (before, last) + static_cast<int> (bits % (possibleSteps + 1)));
        minute.low = std::max (bar.low, std::min (before, last) - static_cast<int> ((bits >> 20) % (possibleSteps + 1)));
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
    constexpr int mostAttempts = 20;
    for (int attempt = 0;; ++attempt)
    {
        int64_t missing = bar.amount, room = 0;          // missing: below 0, there is too much
        for (int m = 0; m < minutesPerDay; ++m)
        {
            auto& minute = minutes[at (m)];
            const auto atAveragePrice = (int64_t { firstPriceOf (m) } + minute.last + minute.high + minute.low) * minute.lots / 4;
            minute.amount = std::clamp (atAveragePrice, leastAmount (minute), mostAmount (minute));
            missing -= minute.amount;
        }
        for (const auto& minute : minutes)
            room += roomOf (minute, missing);
        if (std::abs (missing) <= room || attempt == mostAttempts)
            return addAmounts (missing, room);
        shiftLots (missing > 0 ? missing - room / 2 : missing + room / 2);
    }
}

// Adds missing money to the minutes, each in proportion to the room that its prices leave; `room` is that of all. Below 0, it is taken from them.
void DayPath::addAmounts (int64_t missing, int64_t room)
{
    const int64_t sign = missing > 0 ? 1 : -1;
    int64_t left = missing * sign;
    const auto addUpTo = [&] (int64_t most, Minute& minute)
    {
        const auto added = std::min ({ left, most, roomOf (minute, missing) });
        minute.amount += sign * added;
        left -= added;
    };
    const double part = room > 0 ? std::min (1.0, static_cast<double> (left) / static_cast<double> (room)) : 0;
    for (auto& minute : minutes)
        addUpTo (static_cast<int64_t> (static_cast<double> (roomOf (minute, missing)) * part), minute);
    for (auto& minute : minutes)                         // what rounding left over goes wherever there is room
        addUpTo (left, minute);
    amountWithoutMinute = sign * left;
}

// The minutes of a file, and what they add up to in `bar`. A file gives one price for each minute, and counts single shares.
DayPath DayPath::fromFile (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t key)
{
    DayPath path;
    path.key = key;
    bar.scale.lot = 1;
    bar.traded = true;
    const auto day = midnightOf (bar.day);
    const auto inSteps = [&] (double price) { return static_cast<int> (std::floor (price * bar.scale.steps + 0.5)); };
    auto row = rows.begin();
    int last = inSteps (rows.front().close);
    for (int m = 0; m < minutesPerDay; ++m)
    {
        auto& minute = path.minutes[at (m)];
        for (; row != rows.end() && row->time <= endOfMinute (day, m); ++row)
        {
            last = inSteps (row->close);
            minute.lots += static_cast<uint32_t> (std::min (row->volume + 0.5, 4e9));
            minute.amount += static_cast<int64_t> (row->amount * bar.scale.steps + 0.5);
        }
        minute.last = last;
        minute.high = std::max (last, path.firstPriceOf (m));
        minute.low = std::min (last, path.firstPriceOf (m));
        if (minute.lots == 0)
            continue;
        // Some lots may have been dearer or cheaper than the prices that are given, but not by more than a fifth.
        const auto average = static_cast<int> (std::clamp<int64_t> (minute.amount / minute.lots, last * 4 / 5, last * 6 / 5));
        const bool isRoundedDown = minute.amount % minute.lots != 0;
        minute.high = std::max (minute.high, isRoundedDown ? average + 1 : average);
        minute.low = std::min (minute.low, average);
    }
    path.sumUp (bar);
    return path;
}

// Makes the bar of a day what its minutes add up to.
void DayPath::sumUp (DayBar& bar) const
{
    bar.lots = bar.amount = 0;
    bar.high = bar.low = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const auto& minute = minutes[at (m)];
        if (minute.lots == 0)
            continue;
        const bool isFirst = bar.lots == 0;
        if (isFirst)
            bar.open = firstPriceOf (m);
        bar.high = std::max (bar.high, minute.high);
        bar.low = isFirst ? minute.low : std::min (bar.low, minute.low);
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

// The same day with a trade from outside at some moment: the rest of the day goes on from the new price. `bar` becomes what the new day adds up to.
DayPath DayPath::withTrade (Progress when, int price, int64_t lots, DayBar& bar) const
{
    auto path = *this;
    const int m = when.minute, now = std::max (0, when.slots - 1);
    SlotTrades slots;
    trades (m, slots);
    std::fill (slots.begin() + now + 1, slots.end(), SlotTrade());
    auto& slot = slots[at (now)];
    if (slot.lots > 0)                                   // what was traded in this slot before counts at one price
    {
        slot.lotsAtOtherPrice = slot.lots;
        slot.otherPrice = slot.price;
        slot.lotsAtThirdPrice = 0;
    }
    slot.price = price;
    slot.lots += static_cast<uint32_t> (lots);
    path.minutes[at (m)] = minuteOf (slots, price);
    path.minutesWithOutsideTrade[m] = slots;

    const int shift = price - minutes[at (m)].last;
    const auto shifted = [&] (int oldPrice) { return std::clamp (oldPrice + shift, bar.lowerLimit, bar.upperLimit); };
    for (int next = m + 1; next < minutesPerDay; ++next)
    {
        auto& minute = path.minutes[at (next)];
        minute.amount += int64_t { shift } * minute.lots;
        for (auto* itsPrice : { &minute.last, &minute.high, &minute.low })
            *itsPrice = minute.lots > 0 ? shifted (*itsPrice) : path.minutes[at (next - 1)].last;
        minute.amount = std::clamp (minute.amount, leastAmount (minute), mostAmount (minute));
        path.minutesWithOutsideTrade.erase (next);
    }
    path.sumUp (bar);
    return path;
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
        // A minute with `fewLots` or more has several prices, one with fewer has one. No minute may change that now.
        const auto canGive = giver.lots < fewLots ? giver.lots - 1 : std::min (giver.lots - fewLots, giver.lots / 2);
        const auto canTake = taker.lots < fewLots ? fewLots - 1 - taker.lots : taker.lots;
        const auto lots = std::min ({ canGive, canTake, static_cast<uint32_t> (std::min (left / gain + 1, 4e9)) });
        giver.lots -= lots;
        taker.lots += lots;
        left -= gain * lots;
    }
}

} // namespace market
