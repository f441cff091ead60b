// The trades of a minute, and how its money flows.
#include <bitset>
#include <numeric>
#include <random>

#include "Calendar.h"
#include "DayPath.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
constexpr int openingAuction = 0, minuteAfterAuction = 1, minutesBeforeNoon = 120, secondsPerSlot = 3;

// When a minute of the trading day ends.
int64_t endOfMinute (int64_t midnight, int minute)
{
    if (minute <= minutesBeforeNoon)
        return midnight + clock_times::open + 60 * minute;
    return midnight + clock_times::afternoonStart + 60 * (minute - minutesBeforeNoon);
}

// When a three-second slot of a minute ends. The slots are numbered from 1 to 20.
int64_t slotTime (int64_t midnight, int minute, int slot)
{
    if (minute == openingAuction)
        return midnight + clock_times::auctionEnd;
    return endOfMinute (midnight, minute) - secondsPerSlot * (slotsPerMinute - slot);
}

// For how many seconds of a day the exchange has been open by a time, without its lunch break.
static int secondsOpenBy (int timeOfDay)
{
    if (timeOfDay < clock_times::morningEnd)
        return std::max (0, timeOfDay - clock_times::open);
    return 60 * minutesBeforeNoon + std::max (0, timeOfDay - clock_times::afternoonStart);
}

// Which minute of a trading day is running, and how many of its three-second slots are over. The opening auction is minute 0.
Progress progressAt (int64_t midnight, int64_t time)
{
    const auto timeOfDay = static_cast<int> (std::clamp<int64_t> (time - midnight, 0, secondsPerDay));
    if (timeOfDay < clock_times::auctionEnd)
        return { .minute = openingAuction, .slots = 0 };
    if (timeOfDay >= clock_times::close)
        return wholeDay;
    const int secondsOpen = secondsOpenBy (timeOfDay);
    return { .minute = minuteAfterAuction + secondsOpen / 60, .slots = secondsOpen % 60 / secondsPerSlot };
}

constexpr uint64_t pricesOfTrades = 0x51075, sizesOfTrades = 0x10c5;     // for what random bits are drawn
static uint64_t seedOfPrices (uint64_t seed, int minute) { return randomBits (seed ^ pricesOfTrades, static_cast<uint64_t> (minute)); }

using Slots = std::bitset<slotsPerMinute>;
static Slots pickMost (uint64_t random) { return random | random >> 20 | random >> 40; }
static Slots pickFew (uint64_t random) { return random & random >> 20; }

// Picks at random the three-second slots of a minute in which something is traded: few in a quiet minute, and always the last one.
static Slots chooseSlotsWithTrade (uint32_t lots, uint64_t random)
{
    const size_t lastSlot = slotsPerMinute - 1, fewestSlots = 4, mostSlots = std::min<size_t> (slotsPerMinute, lots / lotsPerSlot);
    auto slots = mostSlots >= 16 ? pickMost (random) : pickFew (random);
    slots.set (lastSlot);
    for (size_t slot = 0; slots.count() > mostSlots; slot = (slot + 7) % lastSlot)
        slots.reset (slot);
    for (size_t slot = 0; slots.count() < fewestSlots; slot = (slot + 5) % lastSlot)
        slots.set (slot);
    return slots;
}

using QuickRandom = std::linear_congruential_engine<uint64_t, 6364136223846793005u, 1442695040888963407u, 0>;
static size_t pickBetween (size_t first, size_t last, uint64_t random) { return first + random % 64 * (last - first + 1) / 64; }
static int divideAndRoundAtRandom (int number, int divisor, uint64_t random) { return (8 * number / divisor + static_cast<int> (random >> 61)) / 8; }
// How many price levels lie between two prices. Expensive shares have fewer levels.
static int levelsBetween (int from, int to) { return std::abs (to - from) >> stretchBits (from); }
static int randomSpeed (uint64_t random) { static constexpr int speeds[] = { -1, -1, 0, 0, 1, 2, 2, 3 }; return speeds[random >> 58 & 7]; }

// Makes up the next price on the way to `target`. It mostly comes closer, but may also stay or go back.
static int nextPrice (int price, int target, int tradesToGo, uint64_t random)
{
    const int speed = randomSpeed (random), direction = target > price ? 1 : -1, distance = levelsBetween (price, target);
    if (speed > 0)
        return levelBeside (price, direction * std::min (distance, divideAndRoundAtRandom (distance * speed, tradesToGo, random)));
    if (speed < 0 && 2 * distance < tradesToGo)
        return levelBeside (price, -direction);
    return price;
}

// The trades of a minute, if they are stored because a user took part in them. Null otherwise.
inline const SlotTrades* PathView::findStoredTrades (int minute) const
{
    if (minutesWithManualTrade == nullptr || ! minutesWithManualTrade->contains (minute))
        return nullptr;
    return &minutesWithManualTrade->at (minute);
}

// The price of a minute's first trade. A minute with several prices begins with the last price of the minute before.
int PathView::firstPriceOf (int minute) const
{
    if (const auto* trades = findStoredTrades (minute))
        return std::ranges::find_if (*trades, &SlotTrade::hasTrade)->price;
    const int minuteWithPrice = hasOnePrice (minute, (*this)[minute]) ? minute : minute - 1;
    return (*this)[minuteWithPrice].last;
}

// In how many of a minute's three-second slots something is traded.
int PathView::countSlotsWithTrade (int minute) const
{
    if (const auto* trades = findStoredTrades (minute))
        return static_cast<int> (std::ranges::count_if (*trades, &SlotTrade::hasTrade));
    const auto& m = (*this)[minute];
    if (hasOnePrice (minute, m))
        return m.lots > 0 ? 1 : 0;
    return static_cast<int> (chooseSlotsWithTrade (m.lots, seedOfPrices (seed, minute)).count());
}

// Makes up the prices of the trades between two others, whose prices are known.
static void fillPricesBetween (size_t first, size_t last, const Minute& minute, QuickRandom& random, SlotPrices& prices)
{
    for (size_t trade = first + 1; trade < last; ++trade)
    {
        const int price = nextPrice (prices[trade - 1], prices[last], static_cast<int> (last - trade + 1), random());
        prices[trade] = std::clamp (price, minute.low, minute.high);
    }
}

// Makes up the prices of a minute's trades. A rising minute first goes down to its lowest price, and then up to its highest one.
static SlotPrices makePrices (const Minute& minute, int firstPrice, size_t count, uint64_t seed)
{
    const size_t last = count - 1, firstTurn = pickBetween (1, last - 2, seed >> 44);
    const size_t secondTurn = pickBetween (firstTurn + 1, last - 1, seed >> 52);
    const bool isRising = minute.last >= firstPrice;
    SlotPrices prices {};
    prices[0] = firstPrice;
    prices[firstTurn] = isRising ? minute.low : minute.high;
    prices[secondTurn] = isRising ? minute.high : minute.low;
    prices[last] = minute.last;
    QuickRandom random (seed);
    fillPricesBetween (0, firstTurn, minute, random, prices);
    fillPricesBetween (firstTurn, secondTurn, minute, random, prices);
    fillPricesBetween (secondTurn, last, minute, random, prices);
    return prices;
}

// Makes up in which three-second slots of a minute something is traded, and at which prices.
static void makeSlotPrices (const Minute& minute, int firstPrice, uint64_t seed, SlotPrices& out)
{
    const auto slotsWithTrade = chooseSlotsWithTrade (minute.lots, seed);
    const auto prices = makePrices (minute, firstPrice, slotsWithTrade.count(), seed);
    for (size_t slot = 0, trade = 0; slot < slotsPerMinute; ++slot)
        if (slotsWithTrade[slot])
            out[slot] = prices[trade++];
}

// Gives the last price in each three-second slot of a minute, or 0 if nothing was traded in it.
void PathView::fillPrices (int minute, SlotPrices& out) const
{
    out.fill (0);
    const auto& m = (*this)[minute];
    if (const auto* trades = findStoredTrades (minute))
        std::ranges::transform (*trades, out.begin(), &SlotTrade::price);
    else if (! hasOnePrice (minute, m))
        makeSlotPrices (m, firstPriceOf (minute), seedOfPrices (seed, minute), out);
    else if (m.lots > 0)
        out.back() = m.last;
}

// Makes up how large a trade is, compared with others. Most are small, and a few are very large.
static int64_t makeWeight (uint64_t random) { return static_cast<int64_t> ((32 + random % 32) << (random / 32 % 8)); }

// Makes up how large the trades of a minute are, compared with each other. Where nothing was traded, the weight is 0.
static std::array<int64_t, slotsPerMinute> weightsOfTrades (const SlotPrices& prices, uint64_t seed, int minute)
{
    std::array<int64_t, slotsPerMinute> weights {};
    for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        if (prices[slot] != 0)
            weights[slot] = makeWeight (randomBits (seed ^ sizesOfTrades, static_cast<uint64_t> (minute * slotsPerMinute) + slot));
    return weights;
}

// Divides a minute's lots among its trades: each one gets a single lot, and a part of the others by weight.
static void divideLots (int64_t lots, const std::array<int64_t, slotsPerMinute>& weights, SlotTrades& trades)
{
    const auto sumOfWeights = std::accumulate (weights.begin(), weights.end(), int64_t { 0 });
    const int64_t tradeCount = slotsPerMinute - std::ranges::count (weights, 0), otherLots = lots - tradeCount;
    int64_t weightSoFar = 0, otherLotsBefore = 0;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (weights[i] > 0)
        {
            weightSoFar += weights[i];
            const auto otherLotsSoFar = otherLots * weightSoFar / sumOfWeights;
            trades[i].lots = static_cast<uint32_t> (1 + otherLotsSoFar - otherLotsBefore);
            otherLotsBefore = otherLotsSoFar;
        }
}

// How much money is missing if all lots of a minute have the last price of their trade. Below 0: they cost too much.
static int64_t missingAtLastPrices (const Minute& minute, const SlotTrades& trades)
{
    int64_t missingMoney = minute.amount;
    for (const auto& trade : trades)
        missingMoney -= int64_t { trade.price } * trade.lots;
    return missingMoney;
}

// How many lots get a new price, whether a single one gets a price between the old and the new one, and how much money is missing then.
struct PriceChange { uint32_t lots = 0, lotsBetween = 0; int priceBetween = 0; int64_t stillMissing = 0; };

// Finds out how many lots must get a new price, so that they cost `missingMoney` more. A last one may get a price between, for the rest.
static PriceChange findPriceChange (int oldPrice, int newPrice, int64_t mostLots, int64_t missingMoney)
{
    const int64_t gainPerLot = newPrice - oldPrice;
    if (missingMoney == 0 || mostLots <= 0 || gainPerLot == 0)
        return { .stillMissing = missingMoney };
    const auto lots = static_cast<uint32_t> (std::min (mostLots, missingMoney / gainPerLot));
    const int64_t rest = missingMoney - gainPerLot * lots;
    if (rest == 0 || lots == mostLots)
        return { .lots = lots, .stillMissing = rest };
    return { .lots = lots, .lotsBetween = 1, .priceBetween = oldPrice + static_cast<int> (rest) };
}

// Gives some lots of a trade a new price, and one a price between, so that they cost `missingMoney` more. Returns how much is still missing.
static int64_t changePrice (SlotTrade& trade, int newPrice, int64_t mostLots, int64_t missingMoney)
{
    const auto change = findPriceChange (trade.price, newPrice, mostLots, missingMoney);
    trade.otherPrice = newPrice;
    trade.lotsAtOtherPrice = change.lots;
    trade.thirdPrice = change.priceBetween;
    trade.lotsAtThirdPrice = change.lotsBetween;
    return change.stillMissing;
}

static int64_t movableLots (const SlotTrade& trade) { return trade.lotsAtOtherPrice > 0 ? trade.lotsAtOtherPrice : int64_t { trade.lots } - 1; }
static int priceOfMovableLots (const SlotTrade& trade) { return trade.lotsAtOtherPrice > 0 ? trade.otherPrice : trade.price; }
static void takeLots (uint32_t lots, SlotTrade& t) { t.lots -= lots; t.lotsAtOtherPrice -= std::min (lots, t.lotsAtOtherPrice); }

// Moves lots to a trade with another price, so that they cost `missingMoney` more. Returns how much is still missing.
static int64_t moveLots (SlotTrade& from, SlotTrade& to, int64_t mostLots, int64_t missingMoney)
{
    const auto change = findPriceChange (priceOfMovableLots (from), to.price, mostLots, missingMoney);
    const auto movedLots = change.lots + change.lotsBetween;
    takeLots (movedLots, from);
    to.lots += movedLots;
    to.thirdPrice = change.priceBetween;
    to.lotsAtThirdPrice = change.lotsBetween;
    return change.stillMissing;
}

// Moves lots to the first trade at `price`, so that they cost `missingMoney` more: a third of each earlier trade, or all if this isn't enough.
static int64_t moveLotsToPrice (int price, SlotTrades& trades, int64_t missingMoney)
{
    const auto target = std::ranges::find (trades, price, &SlotTrade::price);
    if (target == trades.end())
        return missingMoney;
    for (const int divisor : { 3, 1 })
        for (auto trade = trades.begin(); trade != target && missingMoney != 0; ++trade)
            missingMoney = moveLots (*trade, *target, movableLots (*trade) / divisor, missingMoney);
    return missingMoney;
}

// The highest price that a minute has had until each of its trades, or the lowest.
static SlotPrices extremesSoFar (bool areHighest, int firstPrice, const SlotTrades& trades)
{
    SlotPrices extremes;
    int extreme = firstPrice;
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        if (trades[i].hasTrade())
            extreme = areHighest ? std::max (extreme, trades[i].price) : std::min (extreme, trades[i].price);
        extremes[i] = extreme;
    }
    return extremes;
}

// Gives lots a price that their minute has had before, so that they cost `missingMoney` more. Returns how much is still missing.
static int64_t useEarlierPrices (int firstPrice, SlotTrades& trades, int64_t missingMoney)
{
    const auto bestPrices = extremesSoFar (missingMoney > 0, firstPrice, trades);
    for (size_t i = slotsPerMinute; i-- > 0;)
        missingMoney = changePrice (trades[i], bestPrices[i], int64_t { trades[i].lots } - 1, missingMoney);
    return missingMoney;
}

// Gives lots the highest or lowest price of their minute until all trades together cost as much as its turnover.
static void useHighestOrLowestPrice (const Minute& minute, SlotTrades& trades)
{
    auto missingMoney = missingAtLastPrices (minute, trades);
    const int newPrice = missingMoney > 0 ? minute.high : minute.low;
    for (auto trade = trades.rbegin(); trade != trades.rend(); ++trade)
        missingMoney = changePrice (*trade, newPrice, trade->lots, missingMoney);
}

// Changes the prices of some lots until the trades of a minute together cost as much as its turnover.
static void meetTurnover (const Minute& minute, int firstPrice, SlotTrades& trades)
{
    auto missingMoney = missingAtLastPrices (minute, trades);
    if (missingMoney != 0)
        missingMoney = useEarlierPrices (firstPrice, trades, missingMoney);
    if (missingMoney != 0)
        missingMoney = moveLotsToPrice (missingMoney > 0 ? minute.high : minute.low, trades, missingMoney);
    if (missingMoney != 0)
        useHighestOrLowestPrice (minute, trades);
}

// Makes up the trades of a minute: when they happen, at which prices, and how large they are.
static void makeTrades (const PathView& day, int number, SlotTrades& trades)
{
    const auto& minute = day[number];
    SlotPrices prices;
    day.fillPrices (number, prices);
    for (size_t i = 0; i < slotsPerMinute; ++i)
        trades[i].price = prices[i];
    divideLots (minute.lots, weightsOfTrades (prices, day.seed, number), trades);
    meetTurnover (minute, day.firstPriceOf (number), trades);
}

// Gives the trades of a minute, at most one in three seconds.
void PathView::fillTrades (int minute, SlotTrades& out) const
{
    out.fill ({});
    if (const auto* trades = findStoredTrades (minute))
        out = *trades;
    else if ((*this)[minute].lots > 0)
        makeTrades (*this, minute, out);
}

static double randomFactor (uint64_t random, size_t group) { return static_cast<double> (128 + (random >> (8 * group) & 0xff)); }
static bool isPurchase (size_t group) { return group % 2 == 0; }

// Makes up how a minute's money is shared among the purchases and sales that are left for the day. More is bought while the price rises.
static std::array<double, 8> makeWeights (const Flows& moneyLeft, int priceRise, uint64_t random)
{
    const double purchases = 1 + 0.25 * std::clamp (priceRise, -1, 1), sales = 2 - purchases;
    std::array<double, 8> weights;
    for (size_t group = 0; group < weights.size(); ++group)
        weights[group] = static_cast<double> (moneyLeft[group]) * (isPurchase (group) ? purchases : sales) * randomFactor (random, group);
    return weights;
}

// Adds money to the last groups of purchases and sales that still have some left for the day.
static void addRest (int64_t rest, const Flows& moneyLeft, Flows& flows)
{
    for (size_t group = flows.size(); group-- > 0;)
    {
        const auto added = std::min (rest, moneyLeft[group] - flows[group]);
        flows[group] += added;
        rest -= added;
    }
}

// Divides a minute's money among groups of purchases and sales by weight. No group gets more than it has left for the day.
static Flows divideMoney (int64_t amount, const std::array<double, 8>& weights, const Flows& moneyLeft)
{
    const double moneyPerWeight = static_cast<double> (amount) / std::accumulate (weights.begin(), weights.end(), 0.0);
    Flows flows;
    int64_t rest = amount;
    for (size_t group = 0; group < flows.size(); ++group)
    {
        const auto wanted = static_cast<int64_t> (weights[group] * moneyPerWeight);
        flows[group] = std::min ({ wanted, moneyLeft[group], rest });
        rest -= flows[group];
    }
    addRest (rest, moneyLeft, flows);
    return flows;
}

// How many of a minute's lots were bought from a waiting seller. At the upper price limit nobody waits to sell, and at the lower one nobody to buy.
int64_t FlowsByMinute::countBoughtLots (const Minute& minute, double partBought) const
{
    const bool noSellerWaits = minute.low == upperLimit, noBuyerWaits = minute.high == lowerLimit;
    if (noSellerWaits)
        return 0;
    if (noBuyerWaits)
        return minute.lots;
    return std::min<int64_t> (minute.lots, static_cast<int64_t> (minute.lots * partBought + 0.5));
}

// Divides the money of the day's next minute into purchases and sales.
void FlowsByMinute::addMinute (const Minute& minute, int firstPrice, uint64_t random)
{
    ++minutes;
    latestFlows.fill (0);
    double partBought = 0;
    const auto amount = std::min (minute.amount, std::accumulate (moneyLeft.begin(), moneyLeft.end(), int64_t { 0 }));
    if (amount > 0)
    {
        latestFlows = divideMoney (amount, makeWeights (moneyLeft, minute.last - firstPrice, random), moneyLeft);
        partBought = static_cast<double> (purchasesIn (latestFlows)) / static_cast<double> (amount);
        moneyLeft -= latestFlows;
        flowsSoFar += latestFlows;
    }
    latestBoughtLots = countBoughtLots (minute, partBought);
    boughtLots += latestBoughtLots;
}

} // namespace market
