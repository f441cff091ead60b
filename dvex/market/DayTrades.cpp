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

// In which of a minute's 20 slots something is traded. The last slot always is among them, and so are at least three others.
static std::bitset<slotsPerMinute> chooseSlotsWithTrade (uint32_t lots, uint64_t random)
{
    constexpr uint32_t allSlots = (1u << slotsPerMinute) - 1, lastSlot = 1u << (slotsPerMinute - 1);
    constexpr int fewest = 4, otherSlots = slotsPerMinute - 1;
    const auto most = static_cast<int> (std::min<uint32_t> (slotsPerMinute, lots / lotsPerSlot));
    // In a busy minute, each slot gets its bit with a chance of seven in eight, in a quiet one with a chance of one in four.
    const bool isBusy = most >= 16;
    const auto chosen = isBusy ? random | random >> 20 | random >> 40 : random & random >> 20;
    uint32_t slots = (static_cast<uint32_t> (chosen) & allSlots) | lastSlot;
    // If these are too many or too few, some are taken away or added. As 19 is a prime number, steps of 7 or 5 reach each slot but the last.
    for (int i = 0; std::popcount (slots) > most; ++i)
        slots &= ~(1u << (i * 7 % otherSlots));
    for (int i = 0; std::popcount (slots) < fewest; ++i)
        slots |= 1u << (i * 5 % otherSlots);
    return slots;
}

// The price of the next trade, if about `trades` trades lead to `target`. By `luck`, from 0 to 7, half go on, and half stay or go back.
static int nextPrice (int price, int target, int trades, int luck, int luckOfRounding)
{
    const int direction = target > price ? 1 : -1;
    // A dear share is traded at some prices only, its levels: one in each stretch of 2^stretchBits price steps.
    const int levelsToGo = std::abs (target - price) >> stretchBits (price);
    const bool hasTimeToGoBack = 2 * levelsToGo < trades;
    if (luck < 2 && hasTimeToGoBack)
        return levelBeside (price, -direction);
    if (luck < 4)
        return price;
    const int speed = luck == 4 ? 1 : luck == 7 ? 3 : 2; // 2 on average, as only half of all trades go on
    const int eighthsOfLevels = 8 * levelsToGo * speed / trades;
    const int levels = (eighthsOfLevels + luckOfRounding) / 8;           // rounded up or down at random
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

// The price of a minute's first trade: that of the minute before, unless this minute has only one price.
int PathView::firstPriceOf (int minute) const
{
    if (const auto* slots = slotsIfTradedManually (minute))
        return std::ranges::find_if (*slots, &SlotTrade::hasTrade)->price;
    const auto& m = (*this)[minute];
    return hasOnePrice (minute, m) ? m.last : (*this)[minute - 1].last;
}

// In how many of a minute's 20 slots something is traded.
int PathView::countSlotsWithTrade (int minute) const
{
    if (const auto* slots = slotsIfTradedManually (minute))
        return static_cast<int> (std::ranges::count_if (*slots, &SlotTrade::hasTrade));
    const auto& m = (*this)[minute];
    if (hasOnePrice (minute, m))
        return m.lots > 0 ? 1 : 0;
    return static_cast<int> (chooseSlotsWithTrade (m.lots, randomBitsOf (key, minute)).count());
}

// Makes up the prices of a minute's trades, at least four. They lead from the first price to the last one, by way of the lowest and the highest.
static void makePrices (const Minute& minute, int firstPrice, uint64_t random, std::span<int> prices)
{
    auto bits = random;
    const auto leadTo = [&] (int target, int fromTrade, int toTrade)
    {
        for (int trade = fromTrade + 1; trade < toTrade; ++trade)
        {
            bits = bits * 6364136223846793005u + 1442695040888963407u;           // new random ones, of which the highest are the best
            const int luck = static_cast<int> (bits >> 58 & 7), luckOfRounding = static_cast<int> (bits >> 61);
            const int price = nextPrice (prices[at (trade - 1)], target, toTrade - trade + 1, luck, luckOfRounding);
            prices[at (trade)] = std::clamp (price, minute.low, minute.high);
        }
        prices[at (toTrade)] = target;
    };
    const auto randomBelow = [] (int count, uint64_t randomNumber) { return static_cast<int> (randomNumber % 64) * count / 64; };
    const int lastTrade = static_cast<int> (prices.size()) - 1;
    const int firstTurn = 1 + randomBelow (lastTrade - 2, random >> 44); // leaves room for the second turn
    const int secondTurn = firstTurn + 1 + randomBelow (lastTrade - 1 - firstTurn, random >> 52);
    const bool isRising = minute.last >= firstPrice;
    prices[0] = firstPrice;
    leadTo (isRising ? minute.low : minute.high, 0, firstTurn);
    leadTo (isRising ? minute.high : minute.low, firstTurn, secondTurn);
    leadTo (minute.last, secondTurn, lastTrade);
}

// The last price of each slot in a minute; 0 for those without trade.
void PathView::fillPrices (int minute, SlotPrices& out) const
{
    out.fill (0);
    const auto& m = (*this)[minute];
    if (const auto* slots = slotsIfTradedManually (minute))
        std::ranges::transform (*slots, out.begin(), &SlotTrade::price);
    else if (hasOnePrice (minute, m))
        out.back() = m.lots > 0 ? m.last : 0;
    else
    {
        const auto random = randomBitsOf (key, minute);
        const auto slotsWithTrade = chooseSlotsWithTrade (m.lots, random);
        SlotPrices tradePrices;                          // one after the other, without gaps
        makePrices (m, firstPriceOf (minute), random, std::span (tradePrices).first (slotsWithTrade.count()));
        auto nextTradePrice = tradePrices.begin();
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
            if (slotsWithTrade[slot])
                out[slot] = *nextTradePrice++;
    }
}

// Divides the lots of a minute among its slots with trade, which are those with a price. Each gets one lot, and the rest by random weights.
static void shareOut (uint32_t lots, const SlotPrices& prices, uint64_t key, int minute, SlotTrades& out)
{
    int64_t weights[slotsPerMinute] {}, sumOfWeights = 0, rest = lots;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (prices[i] != 0)
        {
            // Many small trades, and now and then one that is a hundred times as large.
            const auto burst = randomBits (key ^ sizesOfTrades, static_cast<uint64_t> (minute * slotsPerMinute) + i) & 0xff;
            weights[i] = static_cast<int64_t> ((32 + burst % 32) << (burst / 32));
            sumOfWeights += weights[i];
            --rest;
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

// How much more money was paid in a minute than its trades cost at the last price of each slot. Below 0, they cost too much.
static int64_t missingMoney (const Minute& minute, const SlotTrades& trades)
{
    int64_t missing = minute.amount;
    for (const auto& trade : trades)
        missing -= int64_t { trade.price } * trade.lots;
    return missing;
}

// The lots of a slot must cost `missing` more, or less if it is below 0. So some go at a higher or lower price. Returns the rest.
static int64_t tradeAtOtherPrice (SlotTrade& slot, int otherPrice, int64_t mostLots, int64_t missing)
{
    slot.lotsAtOtherPrice = slot.lotsAtThirdPrice = 0;
    const int64_t gainPerLot = otherPrice - slot.price;  // below 0, if `missing` is
    if (missing == 0 || mostLots <= 0 || gainPerLot == 0)
        return missing;
    slot.otherPrice = otherPrice;
    slot.lotsAtOtherPrice = static_cast<uint32_t> (std::min<int64_t> (mostLots, missing / gainPerLot));
    missing -= gainPerLot * slot.lotsAtOtherPrice;
    if (missing == 0 || slot.lotsAtOtherPrice == mostLots)
        return missing;
    slot.lotsAtThirdPrice = 1;                           // one lot at a price between brings the rest
    slot.thirdPrice = slot.price + static_cast<int> (missing);
    return 0;
}

// The lots of a minute must cost `missing` more, or less if it is below 0. So some move to a later slot, a dearer or cheaper one. Returns the rest.
static int64_t postponeLots (SlotTrade& slot, SlotTrade& later, int divisor, int64_t missing)
{
    // The lots at another price than the slot's last one may move. If there are none, all may but one, which keeps the last price.
    const bool hasOtherPrice = slot.lotsAtOtherPrice > 0;
    const int priceBefore = hasOtherPrice ? slot.otherPrice : slot.price;
    const auto movableLots = hasOtherPrice ? int64_t { slot.lotsAtOtherPrice } : int64_t { slot.lots } - 1;
    const int64_t mostLots = movableLots / divisor, gainPerLot = later.price - priceBefore;      // with 3 as divisor, a third of them
    if (mostLots <= 0 || gainPerLot == 0)
        return missing;
    auto moved = static_cast<uint32_t> (std::min<int64_t> (mostLots, missing / gainPerLot));
    missing -= gainPerLot * moved;
    if (missing != 0 && moved < mostLots)                // a single lot at a price between brings the rest
    {
        later.lotsAtThirdPrice = 1;
        later.thirdPrice = priceBefore + static_cast<int> (missing);
        missing = 0;
        ++moved;
    }
    slot.lots -= moved;
    slot.lotsAtOtherPrice -= hasOtherPrice ? moved : 0;
    later.lots += moved;
    return missing;
}

// The lots of a minute must cost `missing` more, or less if it is below 0. So some move to the slot that ends at its highest or lowest `price`.
static int64_t postponeUntil (int price, SlotTrades& trades, int64_t missing)
{
    const auto later = std::ranges::find (trades, price, &SlotTrade::price);
    if (later == trades.end())
        return missing;
    for (const int divisor : { 3, 1 })                   // at first only a third of each slot's lots
        for (auto slot = trades.begin(); slot != later && missing != 0; ++slot)
            missing = postponeLots (*slot, *later, divisor, missing);
    return missing;
}

// The lots of a minute must cost `missing` more, or less if it is below 0. So some go at the highest or lowest price so far. Returns the rest.
static int64_t tradeAtEarlierPrices (int firstPrice, SlotTrades& trades, int64_t missing)
{
    SlotPrices extremes;                                 // the highest or lowest price up to each slot
    int extreme = firstPrice;
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        if (trades[i].hasTrade())
            extreme = missing > 0 ? std::max (extreme, trades[i].price) : std::min (extreme, trades[i].price);
        extremes[i] = extreme;
    }
    for (size_t i = slotsPerMinute; i-- > 0;)            // late slots have seen the most prices. One lot keeps the last price of its slot.
        missing = tradeAtOtherPrice (trades[i], extremes[i], int64_t { trades[i].lots } - 1, missing);
    return missing;
}

// The trades of a minute. At the last price of each slot, they would cost more or less than the minute's amount. So some lots go at other prices.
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
    auto missing = missingMoney (m, out);
    if (missing != 0)
        missing = tradeAtEarlierPrices (firstPriceOf (minute), out, missing);
    if (missing != 0)
        missing = postponeUntil (missing > 0 ? m.high : m.low, out, missing);
    if (missing == 0)
        return;

    // If even that wasn't enough, any lot may go at the minute's highest or lowest price. This replaces the other prices that were found so far.
    missing = missingMoney (m, out);                     // at the last prices of the slots alone
    for (size_t i = slotsPerMinute; i-- > 0;)
        missing = tradeAtOtherPrice (out[i], missing > 0 ? m.high : m.low, out[i].lots, missing);
}

// Divides a minute's money into purchases and sales, which are taken out of those still to come on this day. If `lean` is above 0, more is bought.
Flows FlowsByMinute::takeFlows (int64_t amount, double lean, uint64_t random)
{
    Flows taken;
    double weights[8], sumOfWeights = 0;
    for (size_t i = 0; i < 8; ++i)
    {
        const bool isPurchase = i % 2 == 0;              // by orders of four sizes, each with its purchases and its sales
        const double luck = 128 + static_cast<double> ((random >> (8 * i)) & 0xff);
        weights[i] = static_cast<double> (flowsToCome[i]) * (1 + (isPurchase ? lean : -lean)) * luck;
        sumOfWeights += weights[i];
    }
    const double moneyPerWeight = static_cast<double> (amount) / sumOfWeights;
    int64_t left = amount;
    for (size_t i = 0; i < 8; ++i)
    {
        taken[i] = std::min ({ flowsToCome[i], left, static_cast<int64_t> (weights[i] * moneyPerWeight) });
        left -= taken[i];
    }
    for (size_t i = 8; i-- > 0;)                         // what rounding left over goes wherever something is still to come
    {
        const auto added = std::min (left, flowsToCome[i] - taken[i]);
        taken[i] += added;
        left -= added;
        flowsToCome[i] -= taken[i];
    }
    return taken;
}

// Divides the next minute of a day into purchases, in which a buyer took what was offered, and sales, in which a seller did.
void FlowsByMinute::addMinute (const Minute& minute, int firstPrice, uint64_t random)
{
    ++minutes;
    latestFlows.fill (0);
    latestBoughtLots = 0;
    const auto amountToCome = std::accumulate (flowsToCome.begin(), flowsToCome.end(), int64_t { 0 });   // the rest of the day's
    const auto amount = std::min (minute.amount, amountToCome);
    if (amount > 0)
    {
        double lean = 0;
        if (minute.last != firstPrice)                   // more is bought while the price rises
            lean = minute.last > firstPrice ? 0.25 : -0.25;
        latestFlows = takeFlows (amount, lean, random);
        flowsSoFar += latestFlows;
        const auto partBought = static_cast<double> (purchasesIn (latestFlows)) / static_cast<double> (amount);
        latestBoughtLots = std::min<int64_t> (minute.lots, static_cast<int64_t> (minute.lots * partBought + 0.5));
    }
    // At the upper limit buyers wait in a queue: each trade is a sale to one of them. At the lower limit, sellers wait.
    if (minute.low == upperLimit)
        latestBoughtLots = 0;
    else if (minute.high == lowerLimit)
        latestBoughtLots = minute.lots;
    boughtLots += latestBoughtLots;
}

} // namespace market
