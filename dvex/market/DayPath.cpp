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
void setOnlyPrice (int price, Minute& minute) { minute.last = minute.high = minute.low = price; }
void setPossibleAmount (int64_t amount, Minute& minute) { minute.amount = std::clamp (amount, leastAmount (minute), mostAmount (minute)); }
int64_t roomOf (const Minute& m, int64_t missingMoney) { return missingMoney > 0 ? mostAmount (m) - m.amount : m.amount - leastAmount (m); }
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

    // How far a minute's price is from a straight line through the day: by the wave, and by a part of its random movements.
    double distanceFromLine (int minute, double walk, double latestStep) const
    {
        const double wave = startsUpwards ? waveAt (minute) : -waveAt (minute);
        if (dayReachesLimit)
            return walk * std::clamp ((90 - minute) / 50.0, 0.5, 1.0) + 1.4 * (bar.high - bar.low) * wave;
        const double height = wave > 0 ? partOfWayUp * (bar.high - bar.open) : partOfWayDown * (bar.open - bar.low);
        const double partOfWalk = std::clamp ((minute - 20) / 50.0, 0.25, 0.8), partOfStep = 0.8 - partOfWalk;
        return walk * partOfWalk + latestStep * partOfStep + wave * height;
    }

    void addWaveTo (MinuteValues& walk) const
    {
        double walkBefore = 0;
        for (int m = 0; m < tradingMinutesPerDay; ++m)
        {
            const double walkNow = walk[at (m)];
            walk[at (m)] = distanceFromLine (m, walkNow, walkNow - walkBefore);
            walkBefore = walkNow;
        }
    }
};

struct Extremes
{
    double highest, lowest;
    void include (double price) { highest = std::max (highest, price); lowest = std::min (lowest, price); }
};

struct PricedMinute { double averagePrice; Minute* minute; };
struct MinuteRange { int earliest, latest; };
constexpr double influenceOfMarket = 0.8;
int upTo65535 (uint64_t random) { return static_cast<int> (random & 0xffff); }
uint64_t bitsForHigh (uint64_t key) { return key >> 8; }                 // random ones, for the way to the day's highest price
uint64_t bitsForLow (uint64_t key) { return key >> 16; }
} // namespace

// How a day runs, before its trades are made up.
struct DayPlan
{
    MinuteValues walk;                   // how far the price strays at random from a straight line between open and close
    MinuteValues prices;                 // at the end of each minute, in price steps
    MinuteValues activity;               // how busy each minute is, from 0 to 1
    Extremes extremes;                   // of all prices that a minute has had while the plan was made
    int leavesLimit = 0, returnsToLimit = tradingMinutesPerDay;          // minutes; before and after, the share stands at its limit
    bool isAtLimit (int minute) const { return minute < leavesLimit || minute >= returnsToLimit; }
};

// The part of a day's volume that has usually been traded before each minute.
static constexpr std::array<double, tradingMinutesPerDay + 1> findVolumeBefore()
{
    std::array<double, tradingMinutesPerDay + 1> parts {};
    std::partial_sum (usualVolume.begin(), usualVolume.end(), parts.begin() + 1);
    return parts;
}

// Which part of a day's volume has usually been traded when the day has come so far.
double usualPartOfVolume (Progress progress)
{
    static constexpr auto volumeBefore = findVolumeBefore();
    if (progress >= wholeDay)
        return 1;
    const double atStartOfMinute = volumeBefore[at (progress.minute)], atEndOfMinute = volumeBefore[at (progress.minute + 1)];
    return std::max (1e-3, atStartOfMinute + (atEndOfMinute - atStartOfMinute) * progress.slots / slotsPerMinute);
}

// Tilts and stretches a series of values, so that it begins and ends at 0 and has about this height.
static void fitIntoHeight (double height, MinuteValues& values)
{
    constexpr double nearlyFlat = 1e-9;
    Extremes extremes { .highest = nearlyFlat, .lowest = -nearlyFlat };
    const double start = values.front(), risePerMinute = (values.back() - start) / lastMinute;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        values[at (m)] -= start + risePerMinute * m;
        extremes.include (values[at (m)]);
    }
    const double stretch = height / (extremes.highest - extremes.lowest);
    for (auto& value : values)
        value *= stretch;
}

// Makes up the random movements of a share's price on a day. It partly follows the market.
static DayPlan drawWalk (uint64_t key, const IntradayShape& market)
{
    DayPlan plan;
    double walk = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto random = randomBits (key + static_cast<uint64_t> (m) * 0x9e3779b97f4a7c15u);
        const double activity = upTo65535 (random >> 32) / 65536.0;
        const double step = (upTo65535 (random) + upTo65535 (random >> 16) - 65535) / 27000.0;
        const double shortDeviation = 2.6 * (upTo65535 (random >> 48) / 65536.0 - 0.5);
        if (m > 0)
            walk += step * (0.5 + 1.2 * activity);
        plan.walk[at (m)] = walk + influenceOfMarket * market[at (m)] + shortDeviation;
        plan.activity[at (m)] = activity;
    }
    return plan;
}

// Leads the price of a simulated day to `target` and back, in about an hour.
static void leadTo (int target, uint64_t random, MinuteRange beginnings, DayPlan& plan)
{
    const int length = 24 + randomUpTo (49, random);
    const int begin = beginnings.earliest + randomUpTo (beginnings.latest - beginnings.earliest, random >> 16);
    const double height = target - plan.prices[at (begin + length / 2)];
    for (int m = 0; m <= length; ++m)
    {
        auto& price = plan.prices[at (begin + m)];
        price += parabolaAt (m, length, height);
        plan.extremes.include (price);
    }
}

// Leads the price of a simulated day to its highest and lowest price, unless it has already come near them.
static void reachBothSides (const DayBar& bar, uint64_t key, DayPlan& plan)
{
    constexpr MinuteRange anyTime { 4, 153 };
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double nearHigh = top + 0.4 * (bar.high - top), nearLow = bottom - 0.4 * (bottom - bar.low);
    if (bar.high > top && plan.extremes.highest < nearHigh)
        leadTo (bar.high, bitsForHigh (key), anyTime, plan);
    if (bar.low < bottom && plan.extremes.lowest > nearLow)
        leadTo (bar.low, bitsForLow (key), anyTime, plan);
}

// Leads the price of a lively day to its highest and lowest price, if the first hour didn't reach them.
static void reachRestOfRange (const DayBar& bar, uint64_t key, const FirstHour& firstHour, DayPlan& plan)
{
    constexpr MinuteRange inMorning { 62, 70 }, inAfternoon { 140, 160 };
    const bool isHighMissing = firstHour.partOfWayUp < 1, isLowMissing = firstHour.partOfWayDown < 1;
    const bool goesUpFirst = (key >> 57 & 1) != 0;
    if (isHighMissing && goesUpFirst)
        leadTo (bar.high, bitsForHigh (key), inMorning, plan);
    if (isLowMissing)
        leadTo (bar.low, bitsForLow (key), goesUpFirst ? inAfternoon : inMorning, plan);
    if (isHighMissing && ! goesUpFirst)
        leadTo (bar.high, bitsForHigh (key), inAfternoon, plan);
}

// Stretches the prices of a simulated day to the range between its lowest and highest price.
static void fitIntoRange (const DayBar& bar, DayPlan& plan)
{
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double stretchAbove = stretchFor (bar.high - top, plan.extremes.highest - top);
    const double stretchBelow = stretchFor (bottom - bar.low, bottom - plan.extremes.lowest);
    for (auto& price : plan.prices)
    {
        if (price > top)
            price = top + (price - top) * stretchAbove;
        else if (price < bottom)
            price = bottom - (bottom - price) * stretchBelow;
        if (price > bar.high)
            price = 2 * bar.high - price;
        else if (price < bar.low)
            price = 2 * bar.low - price;
        price = std::clamp<double> (price, bar.low, bar.high);
    }
}

// Squeezes a series of prices into fewer minutes. The price farthest from `limit` is always kept.
static void squeeze (std::span<const double> prices, int limit, std::span<double> fewerMinutes)
{
    const size_t length = prices.size(), newLength = fewerMinutes.size();
    for (size_t m = 0; m < newLength; ++m)
        fewerMinutes[m] = prices[m * length / newLength];
    const auto farthest = std::ranges::max_element (prices, {}, [&] (double price) { return std::abs (price - limit); });
    fewerMinutes[at (static_cast<int> (farthest - prices.begin())) * newLength / length] = *farthest;
}

// The first minute after the opening in which a made-up price comes to the day's price limit. If none does: the number of minutes in a day.
static int firstMinuteAtLimit (int limit, const MinuteValues& prices)
{
    const auto isAtLimit = [&] (double price) { return std::abs (price - limit) < 0.5; };        // when rounded to a whole price step
    return static_cast<int> (std::find_if (prices.begin() + 1, prices.end(), isAtLimit) - prices.begin());
}

// Lets a simulated share that closes at its price limit stand there for most of the day.
static void holdLimit (const DayBar& bar, uint64_t key, DayPlan& plan)
{
    constexpr uint64_t timesAtLimit = 0x11d;
    const auto random = randomBits (key, timesAtLimit);
    const int limit = bar.close;
    const bool opensAtLimit = bar.open == limit, staysOnceThere = ! opensAtLimit && random % 4 != 0;
    const int plannedMinutes = staysOnceThere ? firstMinuteAtLimit (limit, plan.prices) : lastMinute;
    plan.leavesLimit = opensAtLimit ? randomUpTo (89, random) : 0;
    const int fewestMinutes = 8, mostMinutes = plan.leavesLimit > 0 ? 48 : std::max (fewestMinutes, plannedMinutes);
    const double luck = randomFraction (randomBits (random));
    const int minutesAway = fewestMinutes + static_cast<int> ((mostMinutes - fewestMinutes) * luck * luck);
    plan.returnsToLimit = plan.leavesLimit + minutesAway;
    const auto plannedPrices = plan.prices;
    plan.prices.fill (limit);
    squeeze (std::span (plannedPrices).first (at (plannedMinutes)), limit, std::span (plan.prices).subspan (at (plan.leavesLimit), at (minutesAway)));
}

// Makes up the prices of a simulated day: a straight line from open to close, with random movements around it.
static void drawPrices (const DayBar& bar, DayPlan& plan)
{
    const double top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    Extremes extremes { .highest = top, .lowest = bottom };
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double line = bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;
        plan.prices[at (m)] = line + plan.walk[at (m)];
        extremes.include (plan.prices[at (m)]);
    }
    plan.extremes = extremes;
}

// Makes up the price of each minute of a simulated day, from its open to its close.
static DayPlan planDay (const DayBar& bar, uint64_t key, const IntradayShape& market, DayPath::Kind kind)
{
    auto plan = drawWalk (key, market);
    fitIntoHeight (0.95 * (bar.high - bar.low), plan.walk);
    const bool isLively = kind == DayPath::Kind::lively;
    const FirstHour firstHour { bar, key };
    if (isLively)
        firstHour.addWaveTo (plan.walk);
    drawPrices (bar, plan);
    if (isLively && ! firstHour.dayReachesLimit)
        reachRestOfRange (bar, key, firstHour, plan);
    else
        reachBothSides (bar, key, plan);
    fitIntoRange (bar, plan);
    if (kind != DayPath::Kind::index && closesAtLimit (bar) && bar.high > bar.low)
        holdLimit (bar, key, plan);
    return plan;
}

// Moves volume to dear minutes, so that the average price of a day's trades rises, or to cheap ones, if `missingRise` is below 0.
static void raiseAverage (double missingRise, double average, double volumeOfDay, const MinuteValues& prices, MinuteValues& volumes)
{
    double variation = 0;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        variation += volumes[m] * (prices[m] - average) * (prices[m] - average);
    if (variation < 1e-3 * volumeOfDay)
        return;
    const double growthPerStep = missingRise * volumeOfDay / variation;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        volumes[m] *= std::clamp (1 + growthPerStep * (prices[m] - average), 0.4, 2.5);
}

// Moves volume between the minutes of a simulated day until the average price of its trades is right.
static void meetAveragePrice (const DayBar& bar, const DayPlan& plan, MinuteValues& volumes)
{
    const double wantedAverage = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
    const double tolerance = 0.05 + 0.002 * std::max (1, bar.high - bar.low);
    auto prices = plan.prices;
    for (int m = 1; m < lastMinute; ++m)
        prices[at (m)] = 0.5 * (plan.prices[at (m)] + plan.prices[at (m - 1)]);
    for (int attemptsLeft = 24; attemptsLeft > 0; --attemptsLeft)
    {
        double volumeOfDay = 0, turnover = 0;
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        {
            volumeOfDay += volumes[m];
            turnover += volumes[m] * prices[m];
        }
        const double average = turnover / volumeOfDay;
        if (std::abs (average - wantedAverage) < tolerance)
            return;
        raiseAverage (wantedAverage - average, average, volumeOfDay, prices, volumes);
    }
}

// Makes up how an index's volume is spread over a simulated day. Only the proportions count.
static MinuteValues volumesOfIndex (const DayPlan& plan)
{
    auto volumes = usualVolume;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        volumes[m] *= 0.8 + 0.4 * plan.activity[m];
    return volumes;
}

// Makes up how a share's volume is spread over a simulated day. Only the proportions count.
static MinuteValues volumesOfShare (const DayBar& bar, const DayPlan& plan)
{
    constexpr double partAtLimit = 0.25;
    auto volumes = usualVolume;
    const double priceRange = std::max (1, bar.high - bar.low);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& volume = volumes[at (m)];
        const double activity = plan.activity[at (m)];
        volume *= 0.3 + 1.6 * activity * activity;
        if (plan.isAtLimit (m))
            volume *= partAtLimit;
        if (m > 0)
            volume *= 0.6 + 12 * std::abs (plan.prices[at (m)] - plan.prices[at (m - 1)]) / priceRange;
    }
    meetAveragePrice (bar, plan, volumes);
    return volumes;
}

// Divides the volume of a simulated day among its minutes. The opening and the closing auction get at least one lot each.
static void placeVolumes (const DayBar& bar, DayPath::Kind kind, const DayPlan& plan, Minutes& minutes)
{
    const auto volumes = kind == DayPath::Kind::index ? volumesOfIndex (plan) : volumesOfShare (bar, plan);
    const double volumeOfDay = std::accumulate (volumes.begin(), volumes.end(), 0.0);
    const auto lotsOfOpening = std::min<int64_t> (1, bar.lots), lotsBeforeClosing = std::max (lotsOfOpening, bar.lots - 1);
    double volumeSoFar = 0;
    int64_t lotsBefore = 0;
    for (int m = 0; m < lastMinute; ++m)
    {
        volumeSoFar += volumes[at (m)];
        const auto fairLots = static_cast<int64_t> (static_cast<double> (bar.lots) * (volumeSoFar / volumeOfDay));
        const auto lotsSoFar = std::clamp (fairLots, lotsOfOpening, lotsBeforeClosing);
        minutes[at (m)].lots = static_cast<uint32_t> (lotsSoFar - lotsBefore);
        lotsBefore = lotsSoFar;
    }
    minutes.back().lots = static_cast<uint32_t> (bar.lots - lotsBefore);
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
    Minutes minutes;
    placeVolumes (bar, kind, plan, minutes);
    int minuteOfTrade = minute;
    while (minuteOfTrade > 0 && minutes[at (minuteOfTrade)].lots == 0)
        --minuteOfTrade;
    return minuteOfTrade == 0 ? bar.open : roundIntoRange (bar, plan.prices[at (minuteOfTrade)]);
}

// Makes up the highest and lowest price of a simulated minute. In busy minutes, they lie beyond its first and last price.
static void placeRange (const DayBar& bar, int firstPrice, uint64_t random, Minute& minute)
{
    const bool isBusy = minute.lots >= 40, staysAtLimit = closesAtLimit (bar) && firstPrice == bar.close && minute.last == bar.close;
    const int mostSteps = isBusy && ! staysAtLimit ? 1 + (bar.high - bar.low) / 60 : 0;
    minute.high = std::min (bar.high, std::max (firstPrice, minute.last) + randomUpTo (mostSteps, random));
    minute.low = std::max (bar.low, std::min (firstPrice, minute.last) - randomUpTo (mostSteps, random >> 20));
}

// Lets one minute of a simulated day reach its highest price, and one its lowest, unless the day opens or closes there.
static void reachExtremes (const DayBar& bar, Minutes& minutes)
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

// Gives each minute of a simulated day its last, highest and lowest price.
static void placePrices (const DayBar& bar, const DayPlan& plan, uint64_t key, Minutes& minutes)
{
    setOnlyPrice (bar.open, minutes.front());
    setOnlyPrice (bar.close, minutes.back());
    for (int m = 1; m < lastMinute; ++m)
    {
        auto& minute = minutes[at (m)];
        const int priceBefore = minutes[at (m - 1)].last;
        setOnlyPrice (minute.lots > 0 ? roundIntoRange (bar, plan.prices[at (m)]) : priceBefore, minute);
        if (! hasOnePrice (m, minute))
            placeRange (bar, priceBefore, randomBits (key, static_cast<uint64_t> (m)), minute);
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
        const auto sumOfFourPrices = int64_t { PathView { minutes.data() }.firstPriceOf (m) } + minute.last + minute.high + minute.low;
        setPossibleAmount (sumOfFourPrices * minute.lots / 4, minute);
        amountOfDay += minute.amount;
    }
    return amountOfDay;
}

// How many lots one minute can give to another, so that quiet minutes stay quiet, and busy ones busy.
static uint32_t movableLots (const Minute& giver, const Minute& taker)
{
    const bool isGiverQuiet = giver.lots < fewLots, isTakerQuiet = taker.lots < fewLots;
    const auto canGive = isGiverQuiet ? giver.lots - 1 : std::min (giver.lots - fewLots, giver.lots / 2);
    const auto canTake = isTakerQuiet ? fewLots - 1 - taker.lots : taker.lots;
    return std::min (canGive, canTake);
}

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

// Moves trades from cheap minutes to dear ones, so that the day's turnover grows by `missingMoney`. If it is below 0, they move the other way.
static void moveLots (int64_t missingMoney, Minutes& minutes)
{
    const auto sorted = sortByPrice (std::span (minutes).subspan (1, lastMinute - 1), missingMoney > 0);
    double stillMissing = std::abs (static_cast<double> (missingMoney));
    for (int first = 0, last = static_cast<int> (sorted.size()) - 1; first < last && stillMissing > 0; ++first, --last)
    {
        const auto &giver = sorted[at (first)], &taker = sorted[at (last)];
        const double gainPerLot = std::abs (taker.averagePrice - giver.averagePrice);
        if (gainPerLot <= 0)
            return;
        const auto lots = std::min (movableLots (*giver.minute, *taker.minute), toLots (stillMissing / gainPerLot + 1));
        giver.minute->lots -= lots;
        taker.minute->lots += lots;
        stillMissing -= gainPerLot * lots;
    }
}

// Adds up to `most` to the money paid in a minute, or takes it away if `missingMoney` is below 0. Returns how much it was.
static int64_t changeAmount (int64_t most, int64_t missingMoney, Minute& minute)
{
    const auto change = std::min (most, roomOf (minute, missingMoney));
    minute.amount += missingMoney > 0 ? change : -change;
    return change;
}

// Divides missing money among the minutes of a simulated day, or takes it away if it is below 0. Returns what is left over.
static int64_t addAmounts (int64_t missingMoney, int64_t roomOfDay, Minutes& minutes)
{
    int64_t left = std::abs (missingMoney);
    const double partOfRoom = roomOfDay > 0 ? std::min (1.0, static_cast<double> (left) / static_cast<double> (roomOfDay)) : 0;
    for (auto& minute : minutes)
    {
        const auto fairPart = static_cast<int64_t> (static_cast<double> (roomOf (minute, missingMoney)) * partOfRoom);
        left -= changeAmount (std::min (left, fairPart), missingMoney, minute);
    }
    for (auto& minute : minutes)
        left -= changeAmount (left, missingMoney, minute);
    return missingMoney > 0 ? left : -left;
}

// Makes up how much money was paid in each minute of a simulated day, so that it adds up to the day's turnover. Returns what is left over.
static int64_t placeAmounts (const DayBar& bar, Minutes& minutes)
{
    for (int attemptsLeft = 20;; --attemptsLeft)
    {
        const auto missingMoney = bar.amount - payAveragePrices (minutes);
        int64_t room = 0;
        for (const auto& minute : minutes)
            room += roomOf (minute, missingMoney);
        if (std::abs (missingMoney) <= room || attemptsLeft == 0)
            return addAmounts (missingMoney, room, minutes);
        const auto addedLater = missingMoney > 0 ? room / 2 : -room / 2;
        moveLots (missingMoney - addedLater, minutes);
    }
}

// Makes up the minutes of a simulated day, so that they add up to its bar, which is given.
DayPath::DayPath (const DayBar& bar, uint64_t keyOfTrades, const IntradayShape& shape, Kind kind) : key (keyOfTrades)
{
    if (! bar.traded)
        return;
    const auto plan = planDay (bar, key, shape, kind);
    placeVolumes (bar, kind, plan, minutes);
    placePrices (bar, plan, key, minutes);
    if (kind == Kind::index)
        placeAmountsByVolume (bar, minutes);
    else
        amountWithoutMinute = placeAmounts (bar, minutes);
}

// Estimates the highest and lowest price of a minute from its first, last and average price.
static void estimateRange (int firstPrice, Minute& minute)
{
    minute.high = std::max (minute.last, firstPrice);
    minute.low = std::min (minute.last, firstPrice);
    if (minute.lots == 0)
        return;
    const auto average = static_cast<int> (std::clamp<int64_t> (minute.amount / minute.lots, minute.last * 4 / 5, minute.last * 6 / 5));
    const bool hasFraction = minute.amount % minute.lots != 0;
    minute.high = std::max (minute.high, hasFraction ? average + 1 : average);
    minute.low = std::min (minute.low, average);
}

// Adds a row of a price file to the minute in which it was traded.
static void addRow (const FixedBar& row, const Scale& scale, Minute& minute)
{
    minute.last = scale.inSteps (row.close);
    minute.lots += toLots (row.volume + 0.5);
    minute.amount += static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5);
}

// Reads the minutes of a day from the rows of a price file. `bar` becomes what they add up to.
DayPath DayPath::fromFile (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t key)
{
    DayPath path;
    path.key = key;
    const auto midnight = midnightOf (bar.day);
    auto row = rows.begin();
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = path.minutes[at (m)];
        minute.last = m > 0 ? path.minutes[at (m - 1)].last : bar.scale.inSteps (row->close);
        for (; row != rows.end() && row->time <= endOfMinute (midnight, m); ++row)
            addRow (*row, bar.scale, minute);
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
        const bool isFirstTrade = bar.lots == 0;
        if (isFirstTrade)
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

// The same simulated day after a user has traded. Later prices go on from his. `bar` becomes what the new day adds up to.
DayPath DayPath::withTrade (Progress now, int price, int64_t lots, DayBar& bar) const
{
    SlotTrades trades;
    fillTrades (now.minute, trades);
    const auto latest = trades.begin() + std::max (0, now.slots - 1);
    const auto before = *latest;
    *latest = { .price = price, .lots = before.lots + static_cast<uint32_t> (lots), .lotsAtOtherPrice = before.lots, .otherPrice = before.price };
    std::fill (latest + 1, trades.end(), SlotTrade());
    auto path = *this;
    path.minutes[at (now.minute)] = minuteOf (trades, price);
    path.minutesWithManualTrade[now.minute] = trades;
    const int priceWithoutTrade = minutes[at (now.minute)].last;
    path.shiftPricesAfter (now.minute, price - priceWithoutTrade, bar);
    path.sumUp (bar);
    return path;
}

// Shifts the prices of a day's later minutes after a user has traded, as far as the price limits allow.
void DayPath::shiftPricesAfter (int minuteOfTrade, int shift, const DayBar& bar)
{
    std::erase_if (minutesWithManualTrade, [&] (const auto& entry) { return entry.first > minuteOfTrade; });
    for (int m = minuteOfTrade + 1; m < tradingMinutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        if (minute.lots == 0)
            setOnlyPrice (minutes[at (m - 1)].last, minute);
        else
            for (auto* price : { &minute.last, &minute.high, &minute.low })
                *price = std::clamp (*price + shift, bar.lowerLimit, bar.upperLimit);
        setPossibleAmount (minute.amount + int64_t { shift } * minute.lots, minute);
    }
}

} // namespace market
