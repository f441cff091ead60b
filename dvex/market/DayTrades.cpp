// The trades of a minute, and how its money flows.
#include <bitset>
#include <numeric>

#include "Calendar.h"
#include "DayPath.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
constexpr int minutesBeforeNoon = 120, secondsPerSlot = 3;

// When a minute of trade ends. Minute 0 is the opening auction, which ends at 9:30.
int64_t endOfMinute (int64_t midnight, int minute)
{
    if (minute <= minutesBeforeNoon)
        return midnight + clock_times::open + 60 * minute;
    return midnight + clock_times::afternoonStart + 60 * (minute - minutesBeforeNoon);
}

// When a slot ends. Each minute has 20 slots of three seconds. The trades of the opening auction happen when its orders are matched, at 9:25.
int64_t slotTime (int64_t midnight, int minute, int slot)
{
    if (minute == 0)
        return midnight + clock_times::auctionEnd;
    return endOfMinute (midnight, minute) - 60 + secondsPerSlot * slot;
}

// How many minutes of a day's trade are over at a time, and how many slots of the next minute. Minute 0 is the opening auction.
Progress progressAt (int64_t midnight, int64_t time)
{
    const auto second = static_cast<int> (std::clamp<int64_t> (time - midnight, 0, secondsPerDay));
    if (second < clock_times::auctionEnd)
        return {};
    if (second >= clock_times::close)
        return wholeDay;
    int tradedSeconds = std::max (0, second - clock_times::open);
    if (second >= clock_times::morningEnd)
        tradedSeconds = 60 * minutesBeforeNoon + std::max (0, second - clock_times::afternoonStart);
    return { .minute = 1 + tradedSeconds / 60, .slots = tradedSeconds % 60 / secondsPerSlot };
}

constexpr uint64_t pricesOfTrades = 0x51075, sizesOfTrades = 0x10c5;     // for what random bits are drawn
static uint64_t randomBitsOf (uint64_t key, int minute) { return randomBits (key ^ pricesOfTrades, static_cast<uint64_t> (minute)); }

// Makes up in which of a simulated minute's 20 slots, of three seconds each, something is traded: in the last slot, and in at least three others.
static std::bitset<slotsPerMinute> chooseSlotsWithTrade (uint32_t lots, uint64_t random)
{
    constexpr uint32_t allSlots = (1u << slotsPerMinute) - 1, lastSlot = 1u << (slotsPerMinute - 1);
    constexpr int fewestSlots = 4, otherSlots = slotsPerMinute - 1;
    const auto mostSlots = static_cast<int> (std::min<uint32_t> (slotsPerMinute, lots / lotsPerSlot));
    // In a busy minute, each slot gets its bit with a chance of seven in eight, in a quiet one with a chance of one in four.
    const bool isBusy = mostSlots >= 16;
    const auto chosen = isBusy ? random | random >> 20 | random >> 40 : random & random >> 20;
    uint32_t slots = (static_cast<uint32_t> (chosen) & allSlots) | lastSlot;
    // If these are too many or too few, some are taken away or added. As 19 is a prime number, steps of 7 or 5 reach each slot but the last.
    for (int i = 0; std::popcount (slots) > mostSlots; ++i)
        slots &= ~(1u << (i * 7 % otherSlots));
    for (int i = 0; std::popcount (slots) < fewestSlots; ++i)
        slots |= 1u << (i * 5 % otherSlots);
    return slots;
}

// Makes up the next price on a simulated way from `price` to `target`, with `tradesToGo` trades. By `luck` (0 to 7) it goes on, stays or goes back.
static int nextPrice (int price, int target, int tradesToGo, int luck, int randomEighths)
{
    const int direction = target > price ? 1 : -1;
    // A dear share is traded at some prices only, its levels: one in each stretch of 2^stretchBits price steps.
    const int levelsToGo = std::abs (target - price) >> stretchBits (price);
    const bool hasTimeToGoBack = 2 * levelsToGo < tradesToGo;
    if (luck < 2 && hasTimeToGoBack)
        return levelBeside (price, -direction);
    if (luck < 4)
        return price;
    static constexpr int speeds[] = { 1, 2, 2, 3 };      // for a luck of 4 to 7: 2 on average, as only every other trade goes on
    const int eighthsOfLevels = 8 * levelsToGo * speeds[luck - 4] / tradesToGo;
    const int levels = (eighthsOfLevels + randomEighths) / 8;            // whole ones: rounded up or down at random
    return levelBeside (price, direction * std::min (levelsToGo, levels));
}

// The trades of a minute in which somebody traded by hand. They are kept; those of other minutes are made up whenever they are needed.
inline const SlotTrades* PathView::slotsIfTradedManually (int minute) const
{
    if (minutesWithManualTrade == nullptr)
        return nullptr;
    const auto found = minutesWithManualTrade->find (minute);
    return found != minutesWithManualTrade->end() ? &found->second : nullptr;
}

// The price of a simulated minute's first trade: that of the minute before, unless this minute has only one price.
int PathView::firstPriceOf (int minute) const
{
    if (const auto* slots = slotsIfTradedManually (minute))
        return std::ranges::find_if (*slots, &SlotTrade::hasTrade)->price;
    const auto& m = (*this)[minute];
    return hasOnePrice (minute, m) ? m.last : (*this)[minute - 1].last;
}

// In how many of a simulated minute's 20 slots, of three seconds each, something is traded.
int PathView::countSlotsWithTrade (int minute) const
{
    if (const auto* slots = slotsIfTradedManually (minute))
        return static_cast<int> (std::ranges::count_if (*slots, &SlotTrade::hasTrade));
    const auto& m = (*this)[minute];
    if (hasOnePrice (minute, m))
        return m.lots > 0 ? 1 : 0;
    return static_cast<int> (chooseSlotsWithTrade (m.lots, randomBitsOf (key, minute)).count());
}

// Makes up the prices of some trades of a simulated minute, which lead from the first of `prices`, which is given, to `target`.
static void leadPricesTo (int target, const Minute& minute, uint64_t& randomState, std::span<int> prices)
{
    const int count = static_cast<int> (prices.size());
    for (int trade = 1; trade < count - 1; ++trade)
    {
        randomState = randomState * 6364136223846793005u + 1442695040888963407u;         // new random bits, of which the highest are the best
        const int luck = static_cast<int> (randomState >> 58 & 7), randomEighths = static_cast<int> (randomState >> 61);
        const int price = nextPrice (prices[at (trade - 1)], target, count - trade, luck, randomEighths);
        prices[at (trade)] = std::clamp (price, minute.low, minute.high);
    }
    prices.back() = target;
}

// Makes up the prices of a simulated minute's trades, at least four: from the first to the last one, with turns at the lowest and the highest.
static void makePrices (const Minute& minute, int firstPrice, uint64_t random, std::span<int> prices)
{
    const auto oneOf = [] (int count, uint64_t randomNumber) { return static_cast<int> (randomNumber % 64) * count / 64; };   // from 0 to count - 1
    const int lastTrade = static_cast<int> (prices.size()) - 1;
    const int firstTurn = 1 + oneOf (lastTrade - 2, random >> 44);       // early enough for a second turn before the last trade
    const int secondTurn = firstTurn + 1 + oneOf (lastTrade - 1 - firstTurn, random >> 52);
    const bool isRising = minute.last >= firstPrice;
    prices[0] = firstPrice;
    leadPricesTo (isRising ? minute.low : minute.high, minute, random, prices.first (at (firstTurn + 1)));
    leadPricesTo (isRising ? minute.high : minute.low, minute, random, prices.subspan (at (firstTurn), at (secondTurn - firstTurn + 1)));
    leadPricesTo (minute.last, minute, random, prices.subspan (at (secondTurn)));
}

// Makes up the last price in each of a simulated minute's 20 slots, of three seconds each. Those without trade keep the 0 that they have.
static void makeSlotPrices (const Minute& minute, int firstPrice, uint64_t random, SlotPrices& out)
{
    const auto slotsWithTrade = chooseSlotsWithTrade (minute.lots, random);
    SlotPrices tradePrices;                              // one after the other, without gaps
    makePrices (minute, firstPrice, random, std::span (tradePrices).first (slotsWithTrade.count()));
    auto nextTradePrice = tradePrices.begin();
    for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        if (slotsWithTrade[slot])
            out[slot] = *nextTradePrice++;
}

// The last price in each of a simulated minute's 20 slots, of three seconds each; 0 for those without trade. Most are made up.
void PathView::fillPrices (int minute, SlotPrices& out) const
{
    out.fill (0);
    const auto& m = (*this)[minute];
    if (const auto* slots = slotsIfTradedManually (minute))
        std::ranges::transform (*slots, out.begin(), &SlotTrade::price);
    else if (hasOnePrice (minute, m))
        out.back() = m.lots > 0 ? m.last : 0;
    else
        makeSlotPrices (m, firstPriceOf (minute), randomBitsOf (key, minute), out);
}

// Makes up how large a simulated trade is, compared with others of its minute: from 32 to 63, doubled up to 7 times, so that some are very large.
static int64_t weightOfTrade (uint64_t key, int minute, size_t slot)
{
    const auto luck = randomBits (key ^ sizesOfTrades, static_cast<uint64_t> (minute * slotsPerMinute) + slot) & 0xff;
    const auto smallWeight = 32 + luck % 32, timesDoubled = luck / 32;
    return static_cast<int64_t> (smallWeight << timesDoubled);
}

// Makes up how many of a simulated minute's lots are traded in each of its slots that has a price: one, and a random part of the rest.
static void shareOut (uint32_t lots, const SlotPrices& prices, uint64_t key, int minute, SlotTrades& out)
{
    int64_t weights[slotsPerMinute] {}, sumOfWeights = 0, rest = lots;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (prices[i] != 0)
        {
            weights[i] = weightOfTrade (key, minute, i);
            sumOfWeights += weights[i];
            --rest;                                      // the one lot that each slot with a price gets
        }
    int64_t weightSoFar = 0, sharedBefore = 0;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (prices[i] != 0)
        {
            weightSoFar += weights[i];
            const auto sharedSoFar = rest * weightSoFar / sumOfWeights;
            out[i].price = prices[i];
            out[i].lots = static_cast<uint32_t> (1 + sharedSoFar - sharedBefore);
            sharedBefore = sharedSoFar;
        }
}

// How much money made-up trades lack to reach their minute's turnover, if all are paid at the last price of their slot. Below 0: they cost too much.
static int64_t missingAtLastPrices (const Minute& minute, const SlotTrades& trades)
{
    int64_t missing = minute.amount;
    for (const auto& trade : trades)
        missing -= int64_t { trade.price } * trade.lots;
    return missing;
}

// How some lots of a made-up minute get another price: most the new one, and perhaps a single lot a price between the old and the new one.
struct PriceChange
{
    uint32_t lotsAtNewPrice = 0, lotsBetween = 0;
    int      priceBetween = 0;
    int64_t  stillMissing = 0;                           // money
};

// Made-up trades cost less than their minute's turnover, by `missingMoney`. Finds out how many lots must be traded at a higher price, `newPrice`, to
// correct this: at most `mostLots`. If the trades cost too much, `missingMoney` is below 0, and the new price is a lower one.
static PriceChange findPriceChange (int oldPrice, int newPrice, int64_t mostLots, int64_t missingMoney)
{
    const int64_t gainPerLot = newPrice - oldPrice;
    if (missingMoney == 0 || mostLots <= 0 || gainPerLot == 0)
        return { .stillMissing = missingMoney };
    const auto lots = static_cast<uint32_t> (std::min (mostLots, missingMoney / gainPerLot));
    const int64_t stillMissing = missingMoney - gainPerLot * lots;
    if (stillMissing == 0 || lots == mostLots)
        return { .lotsAtNewPrice = lots, .stillMissing = stillMissing };
    const int priceBetween = oldPrice + static_cast<int> (stillMissing);         // a single lot at this price brings the rest
    return { .lotsAtNewPrice = lots, .lotsBetween = 1, .priceBetween = priceBetween };
}

// Lets up to `mostLots` made-up lots of a slot go at another price, to bring `missingMoney` more (below 0: less). Returns what is still missing.
static int64_t tradeAtOtherPrice (SlotTrade& slot, int otherPrice, int64_t mostLots, int64_t missingMoney)
{
    const auto change = findPriceChange (slot.price, otherPrice, mostLots, missingMoney);
    slot.otherPrice = otherPrice;
    slot.lotsAtOtherPrice = change.lotsAtNewPrice;
    slot.thirdPrice = change.priceBetween;
    slot.lotsAtThirdPrice = change.lotsBetween;
    return change.stillMissing;
}

// Lets some made-up lots of a slot wait for a later one with another price, to bring `missingMoney` more (below 0: less). Returns the rest.
static int64_t postponeLots (SlotTrade& slot, SlotTrade& later, bool onlyThird, int64_t missingMoney)
{
    // The lots at another price than the slot's last one may move. If there are none, all may but one, which keeps the last price.
    const bool hasOtherPrice = slot.lotsAtOtherPrice > 0;
    const int priceBefore = hasOtherPrice ? slot.otherPrice : slot.price;
    const auto movableLots = hasOtherPrice ? int64_t { slot.lotsAtOtherPrice } : int64_t { slot.lots } - 1;
    const auto change = findPriceChange (priceBefore, later.price, onlyThird ? movableLots / 3 : movableLots, missingMoney);
    const auto movedLots = change.lotsAtNewPrice + change.lotsBetween;
    slot.lots -= movedLots;
    slot.lotsAtOtherPrice -= hasOtherPrice ? movedLots : 0;
    later.lots += movedLots;
    if (change.lotsBetween > 0)
    {
        later.lotsAtThirdPrice = change.lotsBetween;
        later.thirdPrice = change.priceBetween;
    }
    return change.stillMissing;
}

// Lets made-up lots wait until their minute is at `price`, its highest or lowest, to bring `missingMoney` more (below 0: less). Returns the rest.
static int64_t postponeUntil (int price, SlotTrades& trades, int64_t missingMoney)
{
    const auto later = std::ranges::find (trades, price, &SlotTrade::price);
    if (later == trades.end())
        return missingMoney;
    for (const bool onlyThird : { true, false })         // at first a third of each slot's lots may move, then all
        for (auto slot = trades.begin(); slot != later && missingMoney != 0; ++slot)
            missingMoney = postponeLots (*slot, *later, onlyThird, missingMoney);
    return missingMoney;
}

// Lets made-up lots go at their minute's highest price so far, to bring `missingMoney` more, or, if it is below 0, at its lowest. Returns the rest.
static int64_t tradeAtEarlierPrices (int firstPrice, SlotTrades& trades, int64_t missingMoney)
{
    SlotPrices extremes;                                 // the highest (or lowest) price up to each slot
    int extreme = firstPrice;
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        if (trades[i].hasTrade())
            extreme = missingMoney > 0 ? std::max (extreme, trades[i].price) : std::min (extreme, trades[i].price);
        extremes[i] = extreme;
    }
    for (size_t i = slotsPerMinute; i-- > 0;)            // the late slots first, as most prices came before them
        missingMoney = tradeAtOtherPrice (trades[i], extremes[i], int64_t { trades[i].lots } - 1, missingMoney);         // one keeps the last price
    return missingMoney;
}

// Makes up at which prices a simulated minute's lots go if its turnover can't be reached otherwise: any may go at its highest or lowest price.
static void tradeAtHighestOrLowest (const Minute& minute, SlotTrades& trades)
{
    auto missingMoney = missingAtLastPrices (minute, trades);            // begins anew: all lots are back at the last price of their slot
    for (size_t i = slotsPerMinute; i-- > 0;)
        missingMoney = tradeAtOtherPrice (trades[i], missingMoney > 0 ? minute.high : minute.low, trades[i].lots, missingMoney);
}

// Gives some lots of a simulated minute other prices, so that its made-up trades cost `missingMoney` more (below 0: less), as its turnover says.
static void meetTurnover (const Minute& minute, int firstPrice, int64_t missingMoney, SlotTrades& trades)
{
    missingMoney = tradeAtEarlierPrices (firstPrice, trades, missingMoney);
    if (missingMoney != 0)
        missingMoney = postponeUntil (missingMoney > 0 ? minute.high : minute.low, trades, missingMoney);
    if (missingMoney != 0)
        tradeAtHighestOrLowest (minute, trades);
}

// Makes up the trades of a simulated minute: the last price of each slot of three seconds, then its lots, then other prices for some of them.
void PathView::fillTrades (int minute, SlotTrades& out) const
{
    if (const auto* slots = slotsIfTradedManually (minute))
    {
        out = *slots;
        return;
    }
    out.fill ({});
    const auto& m = (*this)[minute];
    if (m.lots == 0)
        return;
    SlotPrices lastPrices;
    fillPrices (minute, lastPrices);
    shareOut (m.lots, lastPrices, key, minute, out);
    const auto missingMoney = missingAtLastPrices (m, out);
    if (missingMoney != 0)
        meetTurnover (m, firstPriceOf (minute), missingMoney, out);
}

// Makes up how much of a simulated minute's money falls on purchases and on sales by orders of four sizes, compared with each other.
static std::array<double, 8> weightsOfFlows (const Flows& flowsToCome, double lean, uint64_t random)
{
    std::array<double, 8> weights;
    for (size_t i = 0; i < 8; ++i)
    {
        const bool isPurchase = i % 2 == 0;              // each size has its purchases, then its sales
        const double partForDirection = 1 + (isPurchase ? lean : -lean);
        const double luck = 128 + static_cast<double> ((random >> (8 * i)) & 0xff);      // 128 to 383: one may get three times as much as another
        weights[i] = static_cast<double> (flowsToCome[i]) * partForDirection * luck;
    }
    return weights;
}

// Adds the money that rounding left over to a simulated minute's purchases and sales, wherever the day still has some to come.
static void addRest (int64_t rest, const Flows& flowsToCome, Flows& flowsOfMinute)
{
    for (size_t i = 8; i-- > 0;)
    {
        const auto added = std::min (rest, flowsToCome[i] - flowsOfMinute[i]);
        flowsOfMinute[i] += added;
        rest -= added;
    }
}

// Makes up a simulated minute's purchases and sales, from those of the day that no earlier minute had. A lean of 0.25: a quarter more is bought.
Flows FlowsByMinute::takeFlows (int64_t amount, double lean, uint64_t random)
{
    const auto weights = weightsOfFlows (flowsToCome, lean, random);
    const double moneyPerWeight = static_cast<double> (amount) / std::accumulate (weights.begin(), weights.end(), 0.0);
    Flows taken;
    int64_t rest = amount;
    for (size_t i = 0; i < 8; ++i)
    {
        taken[i] = std::min ({ flowsToCome[i], rest, static_cast<int64_t> (weights[i] * moneyPerWeight) });
        rest -= taken[i];
    }
    addRest (rest, flowsToCome, taken);
    std::ranges::transform (flowsToCome, taken, flowsToCome.begin(), std::minus());
    return taken;
}

// How many of a simulated minute's lots were bought by somebody who took what was offered. The others were sold to somebody who had waited.
static int64_t countBoughtLots (const Minute& minute, int64_t purchases, int64_t amount, int upperLimit, int lowerLimit)
{
    if (minute.low == upperLimit)                        // at the upper price limit only buyers wait
        return 0;
    if (minute.high == lowerLimit)                       // at the lower one only sellers wait
        return minute.lots;
    if (amount <= 0)
        return 0;
    const auto partBought = static_cast<double> (purchases) / static_cast<double> (amount);
    return std::min<int64_t> (minute.lots, static_cast<int64_t> (minute.lots * partBought + 0.5));
}

// Makes up how a simulated day's next minute divides into purchases, in which a buyer took what was offered, and sales, in which a seller did.
void FlowsByMinute::addMinute (const Minute& minute, int firstPrice, uint64_t random)
{
    ++minutes;
    latestFlows.fill (0);
    const auto restOfDay = std::accumulate (flowsToCome.begin(), flowsToCome.end(), int64_t { 0 });      // money that earlier minutes left
    const auto amount = std::min (minute.amount, restOfDay);
    if (amount > 0)
    {
        const int rise = minute.last - firstPrice;
        const double lean = rise > 0 ? 0.25 : rise < 0 ? -0.25 : 0;      // more is bought while the price rises
        latestFlows = takeFlows (amount, lean, random);
        flowsSoFar += latestFlows;
    }
    latestBoughtLots = countBoughtLots (minute, purchasesIn (latestFlows), amount, upperLimit, lowerLimit);
    boughtLots += latestBoughtLots;
}

} // namespace market
