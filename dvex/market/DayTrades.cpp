// The trades of a minute, and how its money flows.
#include <bitset>
#include <numeric>
#include <random>

#include "Calendar.h"
#include "DayPath.h"
#include "MinuteRules.h"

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
        return { .minute = openingAuction, .threeSecondSlots = 0 };
    if (timeOfDay >= clock_times::close)
        return wholeDay;
    const int secondsOpen = secondsOpenBy (timeOfDay);
    return { .minute = minuteAfterAuction + secondsOpen / 60, .threeSecondSlots = secondsOpen % 60 / secondsPerSlot };
}

template <typename List> static auto sumOf (const List& list) { return std::accumulate (list.begin(), list.end(), typename List::value_type {}); }
constexpr uint64_t pricesOfTrades = 0x51075, sizesOfTrades = 0x10c5;     // for what random bits are drawn
static uint64_t seedOfMinute (uint64_t seed, int minute) { return randomBits (seed ^ pricesOfTrades, static_cast<uint64_t> (minute)); }
static uint64_t randomBitsForSize (uint64_t seed, size_t slotOfDay) { return randomBits (seed ^ sizesOfTrades, slotOfDay); }

using Slots = std::bitset<slotsPerMinute>;
constexpr size_t lastSlot = slotsPerMinute - 1;
static Slots pickMost (uint64_t random) { return random | random >> 20 | random >> 40; }
static Slots pickFew (uint64_t random) { return random & random >> 20; }
static bool isQuiet (uint32_t lots) { return lots < 16 * lotsPerSlot; }
static void leaveAtMost (size_t most, Slots& slots) { for (size_t i = 0; slots.count() > most; i = (i + 7) % lastSlot) slots.reset (i); }
static void fillUpToAtLeast (size_t fewest, Slots& slots) { for (size_t i = 0; slots.count() < fewest; i = (i + 5) % lastSlot) slots.set (i); }

// Picks at random the three-second slots of a minute in which something is traded: few in a quiet minute, and always the last one.
static Slots chooseSlotsWithTrade (uint32_t lots, uint64_t random)
{
    auto slots = isQuiet (lots) ? pickFew (random) : pickMost (random);
    slots.set (lastSlot);
    // Chance may have picked too many slots for the number of lots, or too few. The last slot always stays.
    const size_t fewestSlots = 4, mostSlots = std::clamp<size_t> (lots / lotsPerSlot, fewestSlots, slotsPerMinute);
    leaveAtMost (mostSlots, slots);
    fillUpToAtLeast (fewestSlots, slots);
    return slots;
}

using QuickRandom = std::linear_congruential_engine<uint64_t, 6364136223846793005u, 1442695040888963407u, 0>;
static size_t pickBetween (size_t first, size_t last, uint64_t random) { return first + random % 64 * (last - first + 1) / 64; }
static size_t pickFirstTurn (size_t last, uint64_t random) { return pickBetween (1, last - 2, random >> 44); }
static size_t pickSecondTurn (size_t firstTurn, size_t last, uint64_t random) { return pickBetween (firstTurn + 1, last - 1, random >> 52); }
static int levelsToMove (int gap, int speed, int trades, uint64_t r) { return std::min (gap, (8 * gap * speed / trades + int (r >> 61)) / 8); }
static int levelsBetween (int from, int to) { return std::abs (to - from) >> rangeBits (from); }       // expensive shares have fewer levels
static int firstPriceIn (const SlotTrades& trades) { return std::ranges::find_if (trades, &SlotTrade::hasTrade)->lastPrice; }
static void setPriceOfOneLot (int price, SlotTrade& trade) { trade.thirdPrice = price; trade.lotsAtThirdPrice = 1; }
static bool canReturnInTime (int distance, int tradesToGo) { return 2 * distance < tradesToGo; }
static int randomSpeed (uint64_t random) { static constexpr int speeds[] = { -1, -1, 0, 0, 1, 2, 2, 3 }; return speeds[random >> 58 & 7]; }

// Makes up the next price on the way to `target`. It mostly comes closer, but may also stay or go back.
static int nextPrice (int price, int target, int tradesToGo, uint64_t random)
{
    const int speed = randomSpeed (random), distance = levelsBetween (price, target), direction = target > price ? 1 : -1;
    if (speed > 0)
        return levelBeside (price, direction * levelsToMove (distance, speed, tradesToGo, random));
    const bool goesBack = speed < 0 && canReturnInTime (distance, tradesToGo);
    return goesBack ? levelBeside (price, -direction) : price;
}

// The trades of a minute, if they are stored because a user took part in them. Null otherwise.
inline const SlotTrades* PathView::findStoredTrades (int minute) const
{
    if (minutesWithManualTrade == nullptr || ! minutesWithManualTrade->contains (minute))
        return nullptr;
    return &minutesWithManualTrade->at (minute);
}

// The price of a minute's first trade. If a minute has several made-up trades, the first one has the last price of the minute before.
int PathView::firstPriceOf (int minute) const
{
    if (const auto* trades = findStoredTrades (minute))
        return firstPriceIn (*trades);
    if (hasSeveralTrades (minute, (*this)[minute]))      // never true for minute 0, the opening auction
        return (*this)[minute - 1].last;
    return (*this)[minute].last;                         // the minute has one trade at most
}

// In how many of a minute's three-second slots something is traded. Chance picks these slots, unless the minute's trades are stored.
int PathView::countSlotsWithTrade (int minute) const
{
    if (const auto* trades = findStoredTrades (minute))
        return static_cast<int> (std::ranges::count_if (*trades, &SlotTrade::hasTrade));
    const auto& m = (*this)[minute];
    if (hasSeveralTrades (minute, m))
        return static_cast<int> (chooseSlotsWithTrade (m.lots, seedOfMinute (seedOfTrades, minute)).count());
    return m.lots > 0 ? 1 : 0;                           // the minute has one trade at most
}

// Makes up the prices of the trades between two others, whose prices are known.
static void fillPricesBetween (size_t first, size_t last, const Minute& minute, QuickRandom& random, SlotPrices& prices)
{
    for (size_t trade = first; trade + 1 < last; ++trade)
    {
        const auto tradesToGo = static_cast<int> (last - trade);
        const int price = nextPrice (prices[trade], prices[last], tradesToGo, random());
        prices[trade + 1] = std::clamp (price, minute.low, minute.high);
    }
}

// Makes up the prices of a minute's trades. A rising minute first goes down to its lowest price, and then up to its highest one.
static SlotPrices makePrices (const Minute& minute, int firstPrice, size_t tradeCount, uint64_t seed)
{
    const size_t last = tradeCount - 1, firstTurn = pickFirstTurn (last, seed), secondTurn = pickSecondTurn (firstTurn, last, seed);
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

// Gives the last price in each three-second slot of a minute, or 0 if nothing was traded in it. Unless the trades are stored, it is made up.
void PathView::fillPrices (int minute, SlotPrices& out) const
{
    out.fill (0);
    const auto& m = (*this)[minute];
    if (const auto* trades = findStoredTrades (minute))
        std::ranges::transform (*trades, out.begin(), &SlotTrade::lastPrice);
    else if (hasSeveralTrades (minute, m))
        makeSlotPrices (m, firstPriceOf (minute), seedOfMinute (seedOfTrades, minute), out);
    else if (m.lots > 0)                                 // a single trade, which takes the last slot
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
            weights[slot] = makeWeight (randomBitsForSize (seed, size_t (minute * slotsPerMinute) + slot));
    return weights;
}

// Divides lots among the trades of a minute by weight, and adds them to those that they already have. If all weights are 0, nothing is added.
static void addLots (int64_t lots, const std::array<int64_t, slotsPerMinute>& weights, SlotTrades& trades)
{
    const auto sumOfWeights = sumOf (weights);
    int64_t weightSoFar = 0, lotsAdded = 0;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (weights[i] > 0)
        {
            weightSoFar += weights[i];
            const auto lotsDue = lots * weightSoFar / sumOfWeights;
            trades[i].lots += static_cast<uint32_t> (lotsDue - lotsAdded);
            lotsAdded = lotsDue;
        }
}

// How much of a minute's turnover is missing if all lots of each trade cost its last price.
static int64_t missingTurnover (const Minute& minute, const SlotTrades& trades)
{
    int64_t missing = minute.amount;
    for (const auto& trade : trades)
        missing -= int64_t { trade.lastPrice } * trade.lots;
    return missing;
}

// Adds `missing`, which may be negative, to a trade's turnover: up to `mostLots` lots get `otherPrice`. Returns what is still missing.
static int64_t changePrice (SlotTrade& trade, int otherPrice, int64_t mostLots, int64_t missing)
{
    const int64_t changePerLot = otherPrice - trade.lastPrice;           // negative if `missing` is negative
    if (changePerLot == 0 || mostLots <= 0)
        return missing;
    trade.otherPrice = otherPrice;
    trade.lotsAtOtherPrice = static_cast<uint32_t> (std::min (mostLots, missing / changePerLot));
    const int64_t stillMissing = missing - changePerLot * trade.lotsAtOtherPrice;
    if (stillMissing == 0 || trade.lotsAtOtherPrice == mostLots)
        return stillMissing;
    setPriceOfOneLot (trade.lastPrice + static_cast<int> (stillMissing), trade);         // less than `changePerLot`: one lot gets a price in between
    return 0;
}

static int64_t allButLastLot (const SlotTrade& trade) { return int64_t { trade.lots } - 1; }
static int64_t movableLots (const SlotTrade& trade) { return trade.lotsAtOtherPrice > 0 ? trade.lotsAtOtherPrice : allButLastLot (trade); }
static void giveAllLotsTheLastPrice (SlotTrades& trades) { for (auto& trade : trades) trade = { .lastPrice = trade.lastPrice, .lots = trade.lots }; }
static int priceOfMovableLots (const SlotTrade& trade) { return trade.lotsAtOtherPrice > 0 ? trade.otherPrice : trade.lastPrice; }
static void takeLots (uint32_t lots, SlotTrade& t) { t.lots -= lots; t.lotsAtOtherPrice -= std::min (lots, t.lotsAtOtherPrice); }

// Moves lots from one trade to another with a different price, to add `missing` to their turnover. Returns how much is still missing.
static int64_t moveLots (SlotTrade& from, SlotTrade& to, int64_t mostLots, int64_t missing)
{
    // `changePrice` finds out how many lots must get the price of `to`. If a little is still missing then, one more lot gets a third price.
    SlotTrade movedLots { .lastPrice = priceOfMovableLots (from) };
    const auto stillMissing = changePrice (movedLots, to.lastPrice, mostLots, missing);
    const auto lotCount = movedLots.lotsAtOtherPrice + movedLots.lotsAtThirdPrice;
    takeLots (lotCount, from);
    to.lots += lotCount;
    if (movedLots.lotsAtThirdPrice > 0)
        setPriceOfOneLot (movedLots.thirdPrice, to);
    return stillMissing;
}

// Lets lots be traded later in a minute, at `price`, to add `missing` to its turnover (or subtract, if below 0). Returns what is still missing.
static int64_t moveLotsToPrice (int price, SlotTrades& trades, int64_t missing)
{
    const auto firstAtPrice = std::ranges::find (trades, price, &SlotTrade::lastPrice);
    if (firstAtPrice == trades.end())
        return missing;
    for (const int divisor : { 3, 1 })                   // first a third of each trade's lots, and then all if that isn't enough
        for (auto trade = trades.begin(); trade != firstAtPrice && missing != 0; ++trade)
            missing = moveLots (*trade, *firstAtPrice, movableLots (*trade) / divisor, missing);
    return missing;
}

// The highest price that a minute has had by the end of each three-second slot, or the lowest one if `isHighestWanted` is false.
static SlotPrices highestOrLowestSoFar (int firstPrice, const SlotTrades& trades, bool isHighestWanted)
{
    SlotPrices pricesSoFar;
    int price = firstPrice;
    for (size_t slot = 0; slot < slotsPerMinute; ++slot)
    {
        if (trades[slot].hasTrade())
            price = isHighestWanted ? std::max (price, trades[slot].lastPrice) : std::min (price, trades[slot].lastPrice);
        pricesSoFar[slot] = price;
    }
    return pricesSoFar;
}

// Gives lots the highest price so far in their minute if turnover is missing, or the lowest if `missing` is below 0. Returns what is still missing.
static int64_t useHighestOrLowestSoFar (int firstPrice, SlotTrades& trades, int64_t missing)
{
    const auto newPrices = highestOrLowestSoFar (firstPrice, trades, missing > 0);
    for (size_t i = slotsPerMinute; i-- > 0 && missing != 0;)            // the latest trade first
        missing = changePrice (trades[i], newPrices[i], allButLastLot (trades[i]), missing);       // the last lot of each trade keeps its price
    return missing;
}

// Undoes earlier price changes within the trades. Then some lots get the minute's highest or lowest price, so that its turnover is right.
static void useHighestOrLowestOfMinute (const Minute& minute, SlotTrades& trades)
{
    giveAllLotsTheLastPrice (trades);
    auto missing = missingTurnover (minute, trades);
    const int newPrice = missing > 0 ? minute.high : minute.low;         // below 0, the trades cost too much
    for (size_t i = slotsPerMinute; i-- > 0 && missing != 0;)
        missing = changePrice (trades[i], newPrice, trades[i].lots, missing);            // may change all lots; returns what is still missing
}

// Changes the prices of some lots until the trades of a minute together cost as much as its turnover.
static void changePricesToMeetTurnover (const Minute& minute, int firstPrice, SlotTrades& trades)
{
    auto missing = missingTurnover (minute, trades);
    if (missing == 0)
        return;
    missing = useHighestOrLowestSoFar (firstPrice, trades, missing);
    missing = moveLotsToPrice (missing > 0 ? minute.high : minute.low, trades, missing);       // moves lots to a trade with this price
    if (missing != 0)                                    // if that isn't enough, lots of any trade may get the minute's highest or lowest price
        useHighestOrLowestOfMinute (minute, trades);
}

// Makes up the trades of a minute, at most one in each slot of three seconds.
static void makeTrades (const PathView& day, int minuteNumber, SlotTrades& trades)
{
    const auto& minute = day[minuteNumber];
    SlotPrices prices;
    day.fillPrices (minuteNumber, prices);
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (prices[i] != 0)
            trades[i] = { .lastPrice = prices[i], .lots = 1 };
    const auto otherLots = minute.lots - std::ranges::count_if (trades, &SlotTrade::hasTrade);
    addLots (otherLots, weightsOfTrades (prices, day.seedOfTrades, minuteNumber), trades);
    changePricesToMeetTurnover (minute, day.firstPriceOf (minuteNumber), trades);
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

static double randomFactor (uint64_t random, size_t kind) { return static_cast<double> (128 + (random >> (8 * kind) & 0xff)); }
static bool isPurchase (size_t kind) { return kind % 2 == 0; }
static double partBought (const Flows& flows) { return double (purchasesIn (flows)) / double (std::max<int64_t> (1, sumOf (flows))); }

// Makes up by which weights a minute's money is divided among the kinds of orders. While the price rises, purchases weigh more.
static std::array<double, 8> makeWeights (const Flows& moneyLeftToday, int priceRise, uint64_t random)
{
    const double weightOfPurchases = 1 + 0.25 * std::clamp (priceRise, -1, 1), weightOfSales = 2 - weightOfPurchases;
    std::array<double, 8> weights;
    for (size_t kind = 0; kind < weights.size(); ++kind)
    {
        const double weight = isPurchase (kind) ? weightOfPurchases : weightOfSales;
        weights[kind] = static_cast<double> (moneyLeftToday[kind]) * weight * randomFactor (random, kind);
    }
    return weights;
}

// Gives the undivided money of a minute to the kinds of orders. Each kind has a fixed sum for the day, and takes at most what is left of it.
static void addRest (int64_t undividedMoney, const Flows& moneyLeftBeforeMinute, Flows& flowsOfMinute)
{
    for (size_t kind = flowsOfMinute.size(); kind-- > 0;)
    {
        const auto moneyLeftNow = moneyLeftBeforeMinute[kind] - flowsOfMinute[kind], added = std::min (undividedMoney, moneyLeftNow);
        flowsOfMinute[kind] += added;
        undividedMoney -= added;
    }
}

// Divides a minute's money among the kinds of orders by weight. None gets more than it has left today.
static Flows divideMoney (int64_t money, const std::array<double, 8>& weights, const Flows& moneyLeftToday)
{
    const double moneyPerWeight = static_cast<double> (money) / sumOf (weights);
    Flows flows;
    for (size_t kind = 0; kind < flows.size(); ++kind)
    {
        const auto wanted = static_cast<int64_t> (weights[kind] * moneyPerWeight);
        flows[kind] = std::min ({ wanted, moneyLeftToday[kind], money });
        money -= flows[kind];
    }
    addRest (money, moneyLeftToday, flows);
    return flows;
}

// How many lots of the latest minute were bought from waiting sellers. At the upper price limit only buyers wait, and at the lower one only sellers.
int64_t FlowsByMinute::countBoughtLots (const Minute& latestMinute) const
{
    const bool isAtUpperLimit = latestMinute.low == upperLimit, isAtLowerLimit = latestMinute.high == lowerLimit;
    if (isAtUpperLimit)
        return 0;
    if (isAtLowerLimit)
        return latestMinute.lots;
    return roundToInteger (latestMinute.lots * partBought (latestFlows));
}

// Makes up how much of the next minute's money belongs to each kind of order, such as large purchases, and how many lots are bought.
// Only the sum of each kind for the whole day is known. `moneyLeftByKind` is the part of it that no minute has got yet.
void FlowsByMinute::addMinute (const Minute& minute, int firstPriceOfMinute, uint64_t random)
{
    ++minutes;
    const int priceRise = minute.last - firstPriceOfMinute;
    const auto money = std::min (minute.amount, sumOf (moneyLeftByKind));
    latestFlows = money > 0 ? divideMoney (money, makeWeights (moneyLeftByKind, priceRise, random), moneyLeftByKind) : Flows {};
    moneyLeftByKind -= latestFlows;
    flowsSoFar += latestFlows;
    latestBoughtLots = countBoughtLots (minute);
    boughtLots += latestBoughtLots;
}

} // namespace market
