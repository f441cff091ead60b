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
constexpr int openingAuction = 0, minutesBeforeNoon = 120, secondsPerSlot = 3;

// When a minute of the trading day ends.
int64_t endOfMinute (int64_t midnight, int minute)
{
    if (minute <= minutesBeforeNoon)
        return midnight + clock_times::open + 60 * minute;
    return midnight + clock_times::afternoonStart + 60 * (minute - minutesBeforeNoon);
}

// When a slot of three seconds ends. Each minute has 20 of them, numbered from 1.
int64_t slotTime (int64_t midnight, int minute, int slot)
{
    if (minute == openingAuction)
        return midnight + clock_times::auctionEnd;
    const auto startOfMinute = endOfMinute (midnight, minute) - 60;
    return startOfMinute + secondsPerSlot * slot;
}

// For how many seconds of a day the exchange has been open by a time, without its lunch break.
static int secondsOpenBy (int timeOfDay)
{
    if (timeOfDay < clock_times::morningEnd)
        return std::max (0, timeOfDay - clock_times::open);
    return 60 * minutesBeforeNoon + std::max (0, timeOfDay - clock_times::afternoonStart);
}

// How many minutes of a trading day are over, and how many three-second slots of the next minute. The opening auction counts as a minute.
Progress progressAt (int64_t midnight, int64_t time)
{
    const auto timeOfDay = static_cast<int> (std::clamp<int64_t> (time - midnight, 0, secondsPerDay));
    if (timeOfDay < clock_times::auctionEnd)
        return {};
    if (timeOfDay >= clock_times::close)
        return wholeDay;
    const int secondsOpen = secondsOpenBy (timeOfDay);
    return { .minute = openingAuction + 1 + secondsOpen / 60, .slots = secondsOpen % 60 / secondsPerSlot };
}

constexpr uint64_t pricesOfTrades = 0x51075, sizesOfTrades = 0x10c5;     // for what random bits are drawn
static uint64_t seedOfPrices (uint64_t key, int minute) { return randomBits (key ^ pricesOfTrades, static_cast<uint64_t> (minute)); }

// Picks at random the three-second slots of a minute in which something is traded: few in a quiet minute, and always the last one.
static std::bitset<slotsPerMinute> chooseSlotsWithTrade (uint32_t lots, uint64_t seed)
{
    using Slots = std::bitset<slotsPerMinute>;
    const size_t fewestSlots = 4, mostSlots = std::min<size_t> (slotsPerMinute, lots / lotsPerSlot);
    const Slots some (seed), others (seed >> 20), more (seed >> 40);
    const bool isBusy = mostSlots >= 16;
    Slots chosen = isBusy ? some | others | more : some & others;
    chosen.set (slotsPerMinute - 1);
    static constexpr size_t slotsToRemove[] = { 0, 7, 14, 2, 9, 16, 4, 11, 18, 6, 13, 1, 8, 15, 3, 10, 17, 5, 12 };
    for (size_t i = 0; chosen.count() > mostSlots; ++i)
        chosen.reset (slotsToRemove[i]);
    static constexpr size_t slotsToAdd[] = { 0, 5, 10, 15, 1 };
    for (size_t i = 0; chosen.count() < fewestSlots; ++i)
        chosen.set (slotsToAdd[i]);
    return chosen;
}

using QuickRandom = std::linear_congruential_engine<uint64_t, 6364136223846793005u, 1442695040888963407u, 0>;
static size_t pickBetween (size_t first, size_t last, uint64_t random) { return first + random % 64 * (last - first + 1) / 64; }
// Divides two numbers, and rounds the result up or down at random.
static int divideAtRandom (int number, int divisor, int randomEighths) { return (8 * number / divisor + randomEighths) / 8; }
// How many price levels lie between two prices. Expensive shares have fewer levels.
static int levelsBetween (int from, int to) { return std::abs (to - from) >> stretchBits (from); }

// Makes up the next price on the way to `target`. It mostly comes closer, but may also stay or go back.
static int nextPrice (int price, int target, int tradesToGo, uint64_t random)
{
    const int direction = target > price ? 1 : -1, distance = levelsBetween (price, target);
    const bool hasTimeToGoBack = 2 * distance < tradesToGo;
    static constexpr int speeds[] = { -1, -1, 0, 0, 1, 2, 2, 3 };
    const int speed = speeds[random >> 58 & 7];
    if (speed < 0 && hasTimeToGoBack)
        return levelBeside (price, -direction);
    if (speed <= 0)
        return price;
    const int levels = divideAtRandom (distance * speed, tradesToGo, static_cast<int> (random >> 61));
    return levelBeside (price, direction * std::min (distance, levels));
}

// The trades of a minute, if they are stored because a user took part in them. Null otherwise.
inline const SlotTrades* PathView::findStoredTrades (int minute) const
{
    if (minutesWithManualTrade == nullptr)
        return nullptr;
    const auto found = minutesWithManualTrade->find (minute);
    return found != minutesWithManualTrade->end() ? &found->second : nullptr;
}

// The price of a minute's first trade.
int PathView::firstPriceOf (int minute) const
{
    if (const auto* trades = findStoredTrades (minute))
        return std::ranges::find_if (*trades, &SlotTrade::hasTrade)->price;
    const auto& m = (*this)[minute];
    return hasOnePrice (minute, m) ? m.last : (*this)[minute - 1].last;
}

// In how many of a minute's three-second slots something is traded.
int PathView::countSlotsWithTrade (int minute) const
{
    if (const auto* trades = findStoredTrades (minute))
        return static_cast<int> (std::ranges::count_if (*trades, &SlotTrade::hasTrade));
    const auto& m = (*this)[minute];
    if (m.lots == 0)
        return 0;
    const bool isSingleTrade = hasOnePrice (minute, m);
    return isSingleTrade ? 1 : static_cast<int> (chooseSlotsWithTrade (m.lots, seedOfPrices (key, minute)).count());
}

// Makes up the prices between two trades whose prices are known.
static void fillPricesBetween (size_t first, size_t last, const Minute& minute, QuickRandom& random, SlotPrices& prices)
{
    for (size_t trade = first + 1; trade < last; ++trade)
    {
        const int price = nextPrice (prices[trade - 1], prices[last], static_cast<int> (last - trade + 1), random());
        prices[trade] = std::clamp (price, minute.low, minute.high);
    }
}

// Makes up the prices of a minute's trades. On their way from the first to the last one, they reach the minute's lowest and highest price.
static SlotPrices makePrices (const Minute& minute, int firstPrice, size_t count, uint64_t seed)
{
    const size_t lastTrade = count - 1, firstTurn = pickBetween (1, lastTrade - 2, seed >> 44);
    const size_t secondTurn = pickBetween (firstTurn + 1, lastTrade - 1, seed >> 52);
    const bool isRising = minute.last >= firstPrice;
    SlotPrices prices {};
    prices[0] = firstPrice;
    prices[firstTurn] = isRising ? minute.low : minute.high;
    prices[secondTurn] = isRising ? minute.high : minute.low;
    prices[lastTrade] = minute.last;
    QuickRandom random (seed);
    fillPricesBetween (0, firstTurn, minute, random, prices);
    fillPricesBetween (firstTurn, secondTurn, minute, random, prices);
    fillPricesBetween (secondTurn, lastTrade, minute, random, prices);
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
    const bool isSingleTrade = hasOnePrice (minute, m);
    if (const auto* trades = findStoredTrades (minute))
        std::ranges::transform (*trades, out.begin(), &SlotTrade::price);
    else if (! isSingleTrade)
        makeSlotPrices (m, firstPriceOf (minute), seedOfPrices (key, minute), out);
    else if (m.lots > 0)
        out.back() = m.last;
}

// Makes up how large the trades of a minute are, compared with each other. Most are small, and a few are very large.
static std::array<int64_t, slotsPerMinute> weightsOfTrades (const SlotPrices& prices, uint64_t key, int minute)
{
    std::array<int64_t, slotsPerMinute> weights {};
    for (size_t slot = 0; slot < slotsPerMinute; ++slot)
    {
        if (prices[slot] == 0)
            continue;
        const auto random = randomBits (key ^ sizesOfTrades, static_cast<uint64_t> (minute * slotsPerMinute) + slot);
        const auto smallWeight = 32 + random % 32, timesDoubled = random / 32 % 8;
        weights[slot] = static_cast<int64_t> (smallWeight << timesDoubled);
    }
    return weights;
}

// Divides a minute's lots among its trades by weight. Each trade gets at least one lot.
static void divideLots (int64_t lots, const std::array<int64_t, slotsPerMinute>& weights, SlotTrades& trades)
{
    const auto sumOfWeights = std::accumulate (weights.begin(), weights.end(), int64_t { 0 });
    const int64_t tradeCount = slotsPerMinute - std::ranges::count (weights, 0), lotsToDivide = lots - tradeCount;
    int64_t weightSoFar = 0, startOfShare = 0;
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        if (weights[i] == 0)
            continue;
        weightSoFar += weights[i];
        const auto endOfShare = lotsToDivide * weightSoFar / sumOfWeights;
        trades[i].lots = static_cast<uint32_t> (1 + endOfShare - startOfShare);
        startOfShare = endOfShare;
    }
}

// How much more a minute's trades must cost to reach its turnover, if each lot has the last price of its trade. Negative: how much less.
static int64_t missingAtLastPrices (const Minute& minute, const SlotTrades& trades)
{
    int64_t cost = 0;
    for (const auto& trade : trades)
        cost += int64_t { trade.price } * trade.lots;
    return minute.amount - cost;
}

// How many lots get a new price, and whether a single one gets a price between the old and the new one.
struct PriceChange
{
    uint32_t lotsAtNewPrice = 0, lotsBetween = 0;
    int      priceBetween = 0;
    int64_t  stillMissing = 0;                           // money
};

// Finds out how many lots must change from the old to the new price so that they cost `missingMoney` more.
static PriceChange findPriceChange (int oldPrice, int newPrice, int64_t mostLots, int64_t missingMoney)
{
    const int64_t gainPerLot = newPrice - oldPrice;
    if (missingMoney == 0 || mostLots <= 0 || gainPerLot == 0)
        return { .stillMissing = missingMoney };
    const auto lots = static_cast<uint32_t> (std::min (mostLots, missingMoney / gainPerLot));
    const int64_t rest = missingMoney - gainPerLot * lots;
    if (rest == 0 || lots == mostLots)
        return { .lotsAtNewPrice = lots, .stillMissing = rest };
    return { .lotsAtNewPrice = lots, .lotsBetween = 1, .priceBetween = oldPrice + static_cast<int> (rest) };
}

// Gives some lots of a trade another price, so that it costs `missingMoney` more. Returns how much is still missing.
static int64_t changePrice (SlotTrade& trade, int newPrice, int64_t mostLots, int64_t missingMoney)
{
    const auto change = findPriceChange (trade.price, newPrice, mostLots, missingMoney);
    trade.otherPrice = newPrice;
    trade.lotsAtOtherPrice = change.lotsAtNewPrice;
    trade.thirdPrice = change.priceBetween;
    trade.lotsAtThirdPrice = change.lotsBetween;
    return change.stillMissing;
}

// How many lots a trade can give to another one.
static int64_t movableLots (const SlotTrade& trade) { return trade.lotsAtOtherPrice > 0 ? trade.lotsAtOtherPrice : int64_t { trade.lots } - 1; }

// Moves lots to a trade with another price, so that they cost `missingMoney` more. Returns how much is still missing.
static int64_t moveLots (SlotTrade& from, SlotTrade& to, int64_t mostLots, int64_t missingMoney)
{
    const bool hasOtherPrice = from.lotsAtOtherPrice > 0;
    const auto change = findPriceChange (hasOtherPrice ? from.otherPrice : from.price, to.price, mostLots, missingMoney);
    const auto movedLots = change.lotsAtNewPrice + change.lotsBetween;
    from.lots -= movedLots;
    if (hasOtherPrice)
        from.lotsAtOtherPrice -= movedLots;
    to.lots += movedLots;
    to.lotsAtThirdPrice = change.lotsBetween;
    to.thirdPrice = change.priceBetween;
    return change.stillMissing;
}

// Moves lots to the first trade at `price`, so that they cost `missingMoney` more. Returns how much is still missing.
static int64_t moveLotsToPrice (int price, SlotTrades& trades, int64_t missingMoney)
{
    const auto target = std::ranges::find (trades, price, &SlotTrade::price);
    if (target == trades.end())
        return missingMoney;
    constexpr int aThird = 3, all = 1;
    for (const int part : { aThird, all })
        for (auto trade = trades.begin(); trade != target && missingMoney != 0; ++trade)
            missingMoney = moveLots (*trade, *target, movableLots (*trade) / part, missingMoney);
    return missingMoney;
}

// Gives lots a price that their minute has had before, so that they cost `missingMoney` more. Returns how much is still missing.
static int64_t useEarlierPrices (int firstPrice, SlotTrades& trades, int64_t missingMoney)
{
    const bool needsHighPrices = missingMoney > 0;
    SlotPrices bestPrices;
    int bestPrice = firstPrice;
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        if (trades[i].hasTrade())
            bestPrice = needsHighPrices ? std::max (bestPrice, trades[i].price) : std::min (bestPrice, trades[i].price);
        bestPrices[i] = bestPrice;
    }
    for (size_t i = slotsPerMinute; i-- > 0;)
        missingMoney = changePrice (trades[i], bestPrices[i], int64_t { trades[i].lots } - 1, missingMoney);
    return missingMoney;
}

// Gives lots the highest or lowest price of their minute until all trades together cost as much as its turnover.
static void useHighestOrLowestPrice (const Minute& minute, SlotTrades& trades)
{
    auto missingMoney = missingAtLastPrices (minute, trades);
    const int price = missingMoney > 0 ? minute.high : minute.low;
    for (size_t i = slotsPerMinute; i-- > 0;)
        missingMoney = changePrice (trades[i], price, trades[i].lots, missingMoney);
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

void PathView::fillTrades (int minute, SlotTrades& out) const
{
    if (const auto* trades = findStoredTrades (minute))
    {
        out = *trades;
        return;
    }
    out.fill ({});
    const auto& m = (*this)[minute];
    if (m.lots == 0)
        return;
    SlotPrices prices;
    fillPrices (minute, prices);
    for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        out[slot].price = prices[slot];
    divideLots (m.lots, weightsOfTrades (prices, key, minute), out);
    meetTurnover (m, firstPriceOf (minute), out);
}

// Makes up how a minute's money is shared among eight groups of orders: purchases and sales of four sizes. More is bought while the price rises.
static std::array<double, 8> makeWeights (const Flows& moneyLeft, int priceRise, uint64_t random)
{
    const double surplusOfPurchases = priceRise > 0 ? 0.25 : priceRise < 0 ? -0.25 : 0;
    std::array<double, 8> weights;
    for (size_t i = 0; i < 8; ++i)
    {
        const bool isPurchase = i % 2 == 0;
        const double factor = isPurchase ? 1 + surplusOfPurchases : 1 - surplusOfPurchases;
        const auto randomByte = random >> (8 * i) & 0xff;
        weights[i] = static_cast<double> (moneyLeft[i]) * factor * static_cast<double> (128 + randomByte);
    }
    return weights;
}

// Divides an amount of money by weight. No part becomes larger than the same part of `most`.
static Flows divideMoney (int64_t amount, const std::array<double, 8>& weights, const Flows& most)
{
    const double moneyPerWeight = static_cast<double> (amount) / std::accumulate (weights.begin(), weights.end(), 0.0);
    Flows parts;
    int64_t rest = amount;
    for (size_t i = 0; i < 8; ++i)
    {
        parts[i] = std::min ({ most[i], rest, static_cast<int64_t> (weights[i] * moneyPerWeight) });
        rest -= parts[i];
    }
    for (size_t i = 8; i-- > 0;)
    {
        const auto added = std::min (rest, most[i] - parts[i]);
        parts[i] += added;
        rest -= added;
    }
    return parts;
}

// How many of a minute's lots were sold to a buyer who accepted the price of a waiting seller.
int64_t FlowsByMinute::countBoughtLots (const Minute& minute, int64_t amount) const
{
    const bool onlyBuyersWait = minute.low == upperLimit, onlySellersWait = minute.high == lowerLimit;
    if (onlyBuyersWait)
        return 0;
    if (onlySellersWait)
        return minute.lots;
    if (amount <= 0)
        return 0;
    const auto partBought = static_cast<double> (purchasesIn (latestFlows)) / static_cast<double> (amount);
    return std::min<int64_t> (minute.lots, static_cast<int64_t> (minute.lots * partBought + 0.5));
}

// Divides the money of the day's next minute into purchases and sales.
void FlowsByMinute::addMinute (const Minute& minute, int firstPrice, uint64_t random)
{
    ++minutes;
    latestFlows.fill (0);
    const auto amount = std::min (minute.amount, std::accumulate (moneyLeft.begin(), moneyLeft.end(), int64_t { 0 }));
    if (amount > 0)
    {
        latestFlows = divideMoney (amount, makeWeights (moneyLeft, minute.last - firstPrice, random), moneyLeft);
        moneyLeft -= latestFlows;
        flowsSoFar += latestFlows;
    }
    latestBoughtLots = countBoughtLots (minute, amount);
    boughtLots += latestBoughtLots;
}

} // namespace market
