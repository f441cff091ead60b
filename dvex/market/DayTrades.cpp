// The trades of a minute, and how its money flows.
#include <bitset>
#include <numeric>
#include <optional>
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
// 19 slots come before the last one. This is a prime number, so steps of 7 or 5 come to each of them.
static void leaveAtMost (size_t most, Slots& slots) { for (size_t i = 0; slots.count() > most; i = (i + 7) % lastSlot) slots.reset (i); }
static void fillUpToAtLeast (size_t fewest, Slots& slots) { for (size_t i = 0; slots.count() < fewest; i = (i + 5) % lastSlot) slots.set (i); }

// Picks at random in which of a minute's 20 slots of three seconds a share is traded.
// `lots` (bundles of shares) are those traded in the whole minute: if they are few, few slots are picked.
static Slots chooseSlotsWithTrade (uint32_t lots, uint64_t random)
{
    // The last slot always has a trade. The functions below never take it away.
    auto slots = isQuiet (lots) ? pickFew (random) : pickMost (random);
    slots.set (lastSlot);

    // Four trades are needed for the minute's first, highest, lowest and last price. A minute may have more than four
    // trades if it has enough lots for them.
    const size_t fewestSlots = 4;
    const size_t mostSlots = std::clamp<size_t> (lots / lotsPerSlot, fewestSlots, slotsPerMinute);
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

// Makes up the next price of a simulated share, which is to reach `target` within `tradesToGo` trades.
// Prices move by levels: an expensive share is only traded at some of all possible prices.
static int nextPrice (int price, int target, int tradesToGo, uint64_t random)
{
    const int speed = randomSpeed (random);
    const int distance = levelsBetween (price, target);
    const int directionToTarget = target > price ? 1 : -1;

    // The price comes closer, and the faster the higher `speed` is.
    if (speed > 0)
        return levelBeside (price, directionToTarget * levelsToMove (distance, speed, tradesToGo, random));

    // Below 0, it goes back by one level if enough trades are left to make up for that. Otherwise it stays.
    const bool goesBack = speed < 0 && canReturnInTime (distance, tradesToGo);
    return goesBack ? levelBeside (price, -directionToTarget) : price;
}

// The trades of a minute, if they are stored because a user took part in them. Null otherwise.
inline const SlotTrades* PathView::findStoredTrades (int minute) const
{
    if (minutesWithManualTrade == nullptr || ! minutesWithManualTrade->contains (minute))
        return nullptr;
    return &minutesWithManualTrade->at (minute);
}

// The price of the first trade in a minute of a share's simulated day.
int PathView::firstPriceOf (int minute) const
{
    // Trades are only stored for minutes in which a user took part.
    if (const auto* storedTrades = findStoredTrades (minute))
        return firstPriceIn (*storedTrades);

    // All other trades are simulated. If a minute has several, the first one has the last price of the minute before,
    // so that the price doesn't jump. Minute 0, the opening auction, never has several trades.
    if (hasSeveralTrades (minute, (*this)[minute]))
        return (*this)[minute - 1].last;

    // With one trade at most, the first price is also the last.
    return (*this)[minute].last;
}

// In how many of a minute's 20 slots of three seconds a share is traded.
int PathView::countSlotsWithTrade (int minute) const
{
    // Trades are only stored for minutes in which a user took part.
    if (const auto* storedTrades = findStoredTrades (minute))
        return static_cast<int> (std::ranges::count_if (*storedTrades, &SlotTrade::hasTrade));

    const auto& summary = (*this)[minute];
    if (summary.lots == 0)
        return 0;
    if (! hasSeveralTrades (minute, summary))
        return 1;
    return static_cast<int> (chooseSlotsWithTrade (summary.lots, seedOfMinute (seedOfTrades, minute)).count());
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

// Makes up in which of a minute's 20 slots of three seconds a share is traded, and at which prices.
// Slots without trade are left as they are in `pricesBySlot`.
static void makeSlotPrices (const Minute& minute, int firstPrice, uint64_t seed, SlotPrices& pricesBySlot)
{
    const auto slotsWithTrade = chooseSlotsWithTrade (minute.lots, seed);
    const auto tradeCount = slotsWithTrade.count();
    const auto pricesByTrade = makePrices (minute, firstPrice, tradeCount, seed);

    // The first price goes to the first slot with a trade, the second price to the next one, and so on.
    for (size_t slot = 0, trade = 0; slot < slotsPerMinute; ++slot)
        if (slotsWithTrade[slot])
            pricesBySlot[slot] = pricesByTrade[trade++];
}

// Gives the last price in each of a minute's 20 slots of three seconds, or 0 if nothing was traded in it.
// Trades are only stored for minutes in which a user took part. The prices of all others are made up here.
void PathView::fillPrices (int minute, SlotPrices& out) const
{
    out.fill (0);
    const auto& summary = (*this)[minute];
    if (const auto* storedTrades = findStoredTrades (minute))
        std::ranges::transform (*storedTrades, out.begin(), &SlotTrade::lastPrice);
    else if (hasSeveralTrades (minute, summary))
        makeSlotPrices (summary, firstPriceOf (minute), seedOfMinute (seedOfTrades, minute), out);
    else if (summary.lots > 0)
    {
        // A single trade takes the last slot.
        out.back() = summary.last;
    }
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

// Divides lots among the trades of a minute by weight, and adds them to those that they already have. If all weights are 0,
// nothing is added: this happens if a file gives a price that is rounded to 0.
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

// What the trades of a minute cost if all lots (bundles of shares) of a trade have its last price.
static int64_t costAtLastPrices (const SlotTrades& trades)
{
    int64_t cost = 0;
    for (const auto& trade : trades)
        cost += int64_t { trade.lastPrice } * trade.lots;
    return cost;
}

// How many lots (bundles of shares) get a new price, so that they cost more or less. One more lot may get a price
// between the old and the new one. `changeLeft` is the part of the wanted change that isn't reached.
struct PriceChange { uint32_t lots = 0; std::optional<int> priceInBetween {}; int64_t changeLeft = 0; };

// Finds how many lots (bundles of shares) must cost `newPrice` instead of `oldPrice`, so that their cost changes by
// `wantedChange`. At most `mostLots` can get the new price.
static PriceChange findPriceChange (int64_t wantedChange, int oldPrice, int newPrice, int64_t mostLots)
{
    const int64_t changePerLot = newPrice - oldPrice;
    if (changePerLot == 0 || mostLots <= 0)
        return { .changeLeft = wantedChange };

    const auto lots = static_cast<uint32_t> (std::min (mostLots, wantedChange / changePerLot));
    const int64_t changeLeft = wantedChange - changePerLot * lots;
    const bool areAllLotsUsed = lots == mostLots;
    if (changeLeft == 0 || areAllLotsUsed)
        return { .lots = lots, .changeLeft = changeLeft };

    // If the cost must rise by 25, and each lot costs 10 more, two lots get the new price. A third one costs 5 more.
    return { .lots = lots, .priceInBetween = oldPrice + static_cast<int> (changeLeft) };
}

// Changes what a simulated trade costs by `wantedChange`, or as far as possible. For this, up to `mostLots` of its lots
// (bundles of shares) get `newPrice`. Returns the rest of the change.
static int64_t changePricesOfLots (int64_t wantedChange, int newPrice, int64_t mostLots, SlotTrade& trade)
{
    const auto change = findPriceChange (wantedChange, trade.lastPrice, newPrice, mostLots);
    trade.otherPrice = newPrice;
    trade.lotsAtOtherPrice = change.lots;
    if (change.priceInBetween)
        setPriceOfOneLot (*change.priceInBetween, trade);
    return change.changeLeft;
}

static int64_t allButLastLot (const SlotTrade& trade) { return int64_t { trade.lots } - 1; }
static int64_t movableLots (const SlotTrade& trade) { return trade.lotsAtOtherPrice > 0 ? trade.lotsAtOtherPrice : allButLastLot (trade); }
static void giveAllLotsTheLastPrice (SlotTrades& trades) { for (auto& trade : trades) trade = { .lastPrice = trade.lastPrice, .lots = trade.lots }; }
static int priceOfMovableLots (const SlotTrade& trade) { return trade.lotsAtOtherPrice > 0 ? trade.otherPrice : trade.lastPrice; }
static void takeLots (uint32_t lots, SlotTrade& t) { t.lots -= lots; t.lotsAtOtherPrice -= std::min (lots, t.lotsAtOtherPrice); }

// Changes what two simulated trades cost together by `wantedChange`, or as far as possible. For this, up to `mostLots`
// lots (bundles of shares) move from one trade to the other, and get its price. Returns the rest of the change.
static int64_t moveLots (SlotTrade& from, SlotTrade& to, int64_t mostLots, int64_t wantedChange)
{
    const auto change = findPriceChange (wantedChange, priceOfMovableLots (from), to.lastPrice, mostLots);

    // If the cost must rise by 25, and each moved lot costs 10 more, two lots move to the new price. A third one moves,
    // too, but only costs 5 more: its price lies between the old and the new one.
    const uint32_t movedLots = change.priceInBetween ? change.lots + 1 : change.lots;
    takeLots (movedLots, from);
    to.lots += movedLots;
    if (change.priceInBetween)
        setPriceOfOneLot (*change.priceInBetween, to);
    return change.changeLeft;
}

// Moves lots (bundles of shares) from some trades to another one, until the cost of all has changed by `wantedChange`.
// Each trade gives up to its movable lots, divided by `divisor`. Returns the rest of the change.
static int64_t moveLotsFromEach (std::span<SlotTrade> givers, SlotTrade& taker, int divisor, int64_t wantedChange)
{
    int64_t changeLeft = wantedChange;
    for (auto& giver : givers)
        if (changeLeft != 0)
            changeLeft = moveLots (giver, taker, movableLots (giver) / divisor, changeLeft);
    return changeLeft;
}

// Changes what the trades of a simulated minute cost by `wantedChange`, or as far as possible. For this, lots (bundles
// of shares) move from earlier trades to the first trade at `newPrice`: a lot that moves from a price of 8 to 10 costs
// 2 more. `newPrice` is the highest price of the minute if the cost must rise, or else the lowest. Returns the rest of
// the change.
static int64_t moveLotsToPrice (int newPrice, SlotTrades& trades, int64_t wantedChange)
{
    const auto target = std::ranges::find (trades, newPrice, &SlotTrade::lastPrice);
    if (target == trades.end())
        return wantedChange;

    const std::span earlierTrades (trades.begin(), target);

    // First, each earlier trade gives up to a third of its movable lots: their number is divided by 3.
    const int64_t changeLeft = moveLotsFromEach (earlierTrades, *target, 3, wantedChange);

    // If that isn't enough, each earlier trade may give all its movable lots: their number is divided by 1.
    return moveLotsFromEach (earlierTrades, *target, 1, changeLeft);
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

// Changes what the trades of a simulated minute cost by `wantedChange`, or as far as possible. For this, lots (bundles
// of shares) get the highest price that the minute has had until their trade, or the lowest one if they must cost less.
// Returns the rest of the change.
static int64_t useHighestOrLowestSoFar (int firstPrice, SlotTrades& trades, int64_t wantedChange)
{
    const bool mustCostMore = wantedChange > 0;
    const auto newPrices = highestOrLowestSoFar (firstPrice, trades, mustCostMore);

    // The latest trade comes first. In each trade, as many lots as necessary get the new price, but one lot always
    // keeps the old one, so that the last price of the trade stays the same. What is still missing is left to the next
    // trade.
    int64_t changeLeft = wantedChange;
    for (size_t i = trades.size(); i-- > 0 && changeLeft != 0;)
        changeLeft = changePricesOfLots (changeLeft, newPrices[i], allButLastLot (trades[i]), trades[i]);
    return changeLeft;
}

// The price for lots whose cost must change: the highest one of the minute if they must cost more, or else the lowest.
static int extremePriceFor (int64_t wantedChange, const Minute& minute) { return wantedChange > 0 ? minute.high : minute.low; }

// Makes the trades of a simulated minute cost as much as was paid in the minute. For this, any of their lots (bundles
// of shares) may get the highest or the lowest price of the minute.
static void useHighestOrLowestOfMinute (const Minute& minute, SlotTrades& trades)
{
    // Earlier attempts may have given some lots other prices, which didn't suffice.
    giveAllLotsTheLastPrice (trades);
    int64_t changeLeft = minute.amount - costAtLastPrices (trades);
    const int newPrice = extremePriceFor (changeLeft, minute);

    // The latest trade comes first. In each trade, as many lots as necessary get the new price, if need be all of them.
    // What is still missing is left to the next trade.
    for (size_t i = trades.size(); i-- > 0 && changeLeft != 0;)
        changeLeft = changePricesOfLots (changeLeft, newPrice, trades[i].lots, trades[i]);
}

// Makes the trades of a simulated minute cost as much as was paid in the minute. For this, some of their lots (bundles
// of shares) get other prices.
static void changePricesToMeetTurnover (const Minute& minute, int firstPrice, SlotTrades& trades)
{
    int64_t changeLeft = minute.amount - costAtLastPrices (trades);
    if (changeLeft == 0)
        return;

    // First, lots get the highest price that the minute has had until their own trade, or the lowest one if they must
    // cost less.
    changeLeft = useHighestOrLowestSoFar (firstPrice, trades, changeLeft);

    // If that isn't enough, lots move to a later trade, which has the highest or the lowest price of the whole minute.
    changeLeft = moveLotsToPrice (extremePriceFor (changeLeft, minute), trades, changeLeft);

    // As a last resort, lots stay in their trade, but get the highest or the lowest price of the whole minute, even if
    // the minute only reaches that price later.
    if (changeLeft != 0)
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

// The trades of a minute until now, at most one in three seconds. The later ones are simulated already, but left out.
SlotTrades tradesSoFar (const DayPath& day, int minute, Progress now)
{
    SlotTrades trades;
    day.fillTrades (minute, trades);
    if (minute == now.minute)
        std::fill (trades.begin() + now.threeSecondSlots, trades.end(), SlotTrade());
    return trades;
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

// Most of a minute's money has been divided among the kinds of orders: purchases and sales, each of four sizes.
// This adds the rest. Each kind has a fixed sum for the whole day, and takes at most what is left of this sum.
static void addRest (int64_t rest, const Flows& moneyLeftBeforeMinute, Flows& flowsOfMinute)
{
    // The kinds are sorted from the largest orders to the smallest. The smallest take the rest first.
    for (size_t kind = flowsOfMinute.size(); kind-- > 0;)
    {
        const auto moneyLeftNow = moneyLeftBeforeMinute[kind] - flowsOfMinute[kind];
        const auto added = std::min (rest, moneyLeftNow);
        flowsOfMinute[kind] += added;
        rest -= added;
    }
}

// Divides a minute's money by `weights` among the kinds of orders: purchases and sales, each of four sizes.
// Each kind has a fixed sum for the whole day, and gets at most what is left of it.
static Flows divideMoney (int64_t money, const std::array<double, 8>& weights, const Flows& moneyLeftToday)
{
    const double moneyPerWeight = static_cast<double> (money) / sumOf (weights);
    auto undividedMoney = money;
    Flows flows;
    for (size_t kind = 0; kind < flows.size(); ++kind)
    {
        const auto wanted = static_cast<int64_t> (weights[kind] * moneyPerWeight);
        flows[kind] = std::min ({ wanted, moneyLeftToday[kind], undividedMoney });
        undividedMoney -= flows[kind];
    }

    // Some money is left because of rounding, and because kinds may have had less left than they wanted.
    addRest (undividedMoney, moneyLeftToday, flows);
    return flows;
}

// How many lots (bundles of shares) of the latest minute count as bought: a buyer took them from a waiting seller.
// All others count as sold: a seller gave them to a waiting buyer.
int64_t FlowsByMinute::countBoughtLots (const Minute& latestMinute) const
{
    // The exchange limits a day's rise of the price. At this limit, only buyers wait: all lots were sold to them.
    const bool stayedAtUpperLimit = latestMinute.low == upperLimit;
    if (stayedAtUpperLimit)
        return 0;

    // At the lower limit, only sellers wait: all lots were bought from them.
    const bool stayedAtLowerLimit = latestMinute.high == lowerLimit;
    if (stayedAtLowerLimit)
        return latestMinute.lots;

    // Otherwise, `latestFlows` tells how much of the minute's money was paid in purchases. If this is 60 percent, 60
    // percent of the lots count as bought.
    return roundToInteger (latestMinute.lots * partBought (latestFlows));
}

// For a whole day, it is known how much money belongs to each kind of order, such as large purchases or small sales.
// Each call divides the money of the day's next minute among the kinds, and takes it from what is left of their sums.
void FlowsByMinute::addMinute (const Minute& minute, int firstPriceOfMinute, uint64_t random)
{
    ++minutes;

    // The kinds can't take more money than is left of their sums.
    const auto money = std::min (minute.amount, sumOf (moneyLeftByKind));
    latestFlows = Flows {};
    if (money > 0)
    {
        // A kind with twice the weight gets twice the money. While the price rises, purchases weigh more than sales.
        const int priceRise = minute.last - firstPriceOfMinute;
        const auto weights = makeWeights (moneyLeftByKind, priceRise, random);
        latestFlows = divideMoney (money, weights, moneyLeftByKind);
    }
    moneyLeftByKind -= latestFlows;
    flowsSoFar += latestFlows;

    // This needs the new `latestFlows`.
    latestBoughtLots = countBoughtLots (minute);
    boughtLots += latestBoughtLots;
}

} // namespace market
