// The trades of a minute, and how its money flows.
#include "Calendar.h"
#include "DayPath.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
constexpr int minutesBeforeNoon = 120, secondsPerSlot = 3;

int64_t endOfMinute (int64_t midnight, int minute)       // minute 0 is the opening auction, which ends at 9:30
{
    if (minute <= minutesBeforeNoon)
        return midnight + clock_times::open + 60 * minute;
    return midnight + clock_times::afternoonStart + 60 * (minute - minutesBeforeNoon);
}

int64_t slotTime (int64_t midnight, int minute, int slot)                // a minute has 20 slots of three seconds
{
    if (minute == 0)
        return midnight + clock_times::auctionEnd;
    return endOfMinute (midnight, minute) - 60 + secondsPerSlot * slot;
}

// How far the trade of a day has come at a time.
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
    return { 1 + tradedSeconds / 60, tradedSeconds % 60 / secondsPerSlot };      // minute 0 is the opening auction
}

namespace
{
uint64_t randomBitsOf (uint64_t key, int minute) { return randomBits (key ^ 0x51075, static_cast<uint64_t> (minute)); }

// Which of a minute's 20 slots, of three seconds each, see a trade: one bit for each. The last one always does, and at least three others do.
uint32_t slotsFor (uint32_t lots, uint64_t random)
{
    constexpr uint32_t allSlots = (1u << slotsPerMinute) - 1, lastSlot = 1u << (slotsPerMinute - 1);
    // This is at least 4, as minutes with less than 24 lots aren't divided into slots.
    const auto most = static_cast<int> (std::min<uint32_t> (slotsPerMinute, lots / lotsPerSlot));
    const bool isBusy = most >= 16;
    // At first a random choice: each slot gets its bit with a chance of seven in eight, or, in a quiet minute, of one in four.
    const auto chosen = isBusy ? random | random >> 20 | random >> 40 : random & random >> 20;
    uint32_t slots = (static_cast<uint32_t> (chosen) & allSlots) | lastSlot;
    constexpr int otherSlots = slotsPerMinute - 1;       // a prime number: steps of 7 or 5 come to each of them
    for (int i = 0; std::popcount (slots) > most; ++i)
        slots &= ~(1u << (i * 7 % otherSlots));
    for (int i = 0; std::popcount (slots) < 4; ++i)
        slots |= 1u << (i * 5 % otherSlots);
    return slots;
}

// The price of the next trade. About `trades` trades lead to `target`, and half of them keep the price. `luck` is a random number from 0 to 63.
int nextPrice (int price, int target, int trades, unsigned luck)
{
    constexpr int speeds[] { 0, 0, 0, 0, 1, 2, 2, 3 };   // 1 on average
    const int speed = speeds[luck % 8];
    const int direction = target > price ? 1 : -1;
    // A dear share is traded at some prices only, its levels: one in each stretch of 2^stretchBits price steps.
    const int levelsToGo = std::abs (target - price) >> stretchBits (price);
    if (speed == 0)
    {
        const bool goesBack = luck % 8 < 2 && 2 * levelsToGo < trades;   // buyers and sellers take turns
        return goesBack ? levelBeside (price, -direction) : price;
    }
    const int eighthsOfLevels = 8 * levelsToGo * speed / trades, roundingLuck = static_cast<int> (luck / 8);
    const int levels = (eighthsOfLevels + roundingLuck) / 8;             // rounded up or down at random
    return levelBeside (price, direction * std::min (levelsToGo, levels));
}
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
        return std::ranges::find_if (*slots, [] (const SlotTrade& trade) { return trade.lots > 0; })->price;
    const auto& m = (*this)[minute];
    return hasOnePrice (minute, m) ? m.last : (*this)[minute - 1].last;
}

int PathView::countSlotsWithTrade (int minute) const
{
    if (const auto* slots = slotsIfTradedManually (minute))
        return static_cast<int> (std::ranges::count_if (*slots, [] (const SlotTrade& trade) { return trade.lots > 0; }));
    const auto& m = (*this)[minute];
    if (hasOnePrice (minute, m))
        return m.lots > 0 ? 1 : 0;
    return std::popcount (slotsFor (m.lots, randomBitsOf (key, minute)));
}

// Draws the prices of a minute's trades, at least four: they lead from its first price to its last one, by way of its lowest and highest.
static void drawPrices (const Minute& minute, int firstPrice, uint64_t random, std::span<int> prices)
{
    int trade = 0;
    prices[0] = firstPrice;
    auto luck = random;
    const auto goTo = [&] (int target, int tradeAtTarget)
    {
        for (++trade; trade < tradeAtTarget; ++trade)
        {
            luck = luck * 6364136223846793005u + 1442695040888963407u;           // the next random number
            const int tradesLeft = tradeAtTarget - trade + 1;
            const int price = nextPrice (prices[at (trade - 1)], target, tradesLeft, static_cast<unsigned> (luck >> 58));
            prices[at (trade)] = std::clamp (price, minute.low, minute.high);
        }
        prices[at (trade)] = target;
    };
    const int lastTrade = static_cast<int> (prices.size()) - 1;
    const int firstTurn = 1 + static_cast<int> ((random >> 44) % 64) * (lastTrade - 2) / 64;             // leaves room for the second turn
    const int secondTurn = firstTurn + 1 + static_cast<int> ((random >> 52) % 64) * (lastTrade - 1 - firstTurn) / 64;
    const bool isRising = minute.last >= firstPrice;
    goTo (isRising ? minute.low : minute.high, firstTurn);
    goTo (isRising ? minute.high : minute.low, secondTurn);
    goTo (minute.last, lastTrade);
}

// The last price of each slot in a minute; 0 for those without trade.
void PathView::prices (int minute, SlotPrices& out) const
{
    out.fill (0);
    const auto& m = (*this)[minute];
    if (const auto* slots = slotsIfTradedManually (minute))
        std::ranges::transform (*slots, out.begin(), [] (const SlotTrade& trade) { return trade.lots > 0 ? trade.price : 0; });
    else if (hasOnePrice (minute, m))
        out.back() = m.lots > 0 ? m.last : 0;
    else
    {
        const auto random = randomBitsOf (key, minute);
        const auto slotsWithTrade = slotsFor (m.lots, random);
        int tradePrices[slotsPerMinute], trade = 0;
        drawPrices (m, firstPriceOf (minute), random, std::span (tradePrices).first (at (std::popcount (slotsWithTrade))));
        for (int slot = 0; slot < slotsPerMinute; ++slot)
            if (slotsWithTrade >> slot & 1)
            {
                out[at (slot)] = tradePrices[trade];
                ++trade;
            }
    }
}

namespace
{
// Divides the lots of a minute among its slots with trade, which are those with a price. Each gets one lot, and the rest goes by random weights.
void shareOut (uint32_t lots, const SlotPrices& prices, uint64_t key, int minute, SlotTrades& out)
{
    int64_t weights[slotsPerMinute] {}, sumOfWeights = 0, rest = lots;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (prices[i] != 0)
        {
            // Many small trades, and now and then one that is a hundred times as large.
            const auto burst = randomBits (key ^ 0x10c5, static_cast<uint64_t> (minute * slotsPerMinute) + i) & 0xff;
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

// The money that a minute's trades lack when each slot has only its last price. Below 0, they cost too much.
int64_t missingAmount (const Minute& minute, const SlotTrades& trades)
{
    int64_t missing = minute.amount;
    for (const auto& trade : trades)
        missing -= int64_t { trade.price } * trade.lots;
    return missing;
}

// Lets up to `most` lots of a slot change hands at another price, so that missing money comes in. If there is too much money, `missing` is below 0,
// and the other price must be cheaper than the slot's last one. Returns what is still missing.
int64_t tradeAtOtherPrice (SlotTrade& slot, int otherPrice, int64_t most, int64_t missing)
{
    slot.lotsAtOtherPrice = slot.lotsAtThirdPrice = 0;
    const int64_t gain = otherPrice - slot.price;        // for each lot
    if (missing == 0 || most <= 0 || gain == 0)
        return missing;
    slot.otherPrice = otherPrice;
    slot.lotsAtOtherPrice = static_cast<uint32_t> (std::min<int64_t> (most, missing / gain));
    missing -= gain * slot.lotsAtOtherPrice;
    if (missing == 0 || slot.lotsAtOtherPrice == most)
        return missing;
    slot.lotsAtThirdPrice = 1;                           // a single lot at a price between brings the rest
    slot.thirdPrice = slot.price + static_cast<int> (missing);
    return 0;
}

// Lets lots of a slot wait for a later slot, whose price brings in missing money (below 0: too much). Of those that may wait, at most one in
// `divisor` does. Returns what is still missing.
int64_t postponeLots (SlotTrade& slot, SlotTrade& later, int divisor, int64_t missing)
{
    // The lots at another price than the slot's last one may wait. If there are none, all may but one, which keeps the last price.
    const bool hasOtherPrice = slot.lotsAtOtherPrice > 0;
    const int priceBefore = hasOtherPrice ? slot.otherPrice : slot.price;
    const int64_t mayWait = hasOtherPrice ? int64_t { slot.lotsAtOtherPrice } : int64_t { slot.lots } - 1;
    const int64_t most = mayWait / divisor, gain = later.price - priceBefore;    // gain: for each lot
    if (most <= 0 || gain == 0)
        return missing;
    auto moved = static_cast<uint32_t> (std::min<int64_t> (most, missing / gain));
    missing -= gain * moved;
    if (missing != 0 && moved < most)                    // a single lot at a price between brings the rest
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

// Lets lots wait for the first slot that ends at `price`, which brings in missing money (below 0: too much). Returns what is still missing.
int64_t postponeUntil (int price, SlotTrades& trades, int64_t missing)
{
    const auto later = std::ranges::find (trades, price, &SlotTrade::price);
    if (later == trades.end())
        return missing;
    for (const int divisor : { 3, 1 })                   // at first only a third of each slot's lots
        for (auto slot = trades.begin(); slot != later && missing != 0; ++slot)
            missing = postponeLots (*slot, *later, divisor, missing);
    return missing;
}

// Lets lots of each slot, at most all but one, change hands at the highest price that the minute has seen so far, so that missing money comes in. If
// there is too much money (below 0), they go at the lowest. Returns what is still missing.
int64_t tradeAtEarlierPrices (int firstPrice, SlotTrades& trades, int64_t missing)
{
    const bool isMoneyMissing = missing > 0;
    int extremes[slotsPerMinute], extreme = firstPrice;  // up to each slot
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        if (trades[i].lots > 0)
            extreme = isMoneyMissing ? std::max (extreme, trades[i].price) : std::min (extreme, trades[i].price);
        extremes[i] = extreme;
    }
    for (size_t i = slotsPerMinute; i-- > 0;)
        missing = tradeAtOtherPrice (trades[i], extremes[i], int64_t { trades[i].lots } - 1, missing);
    return missing;
}
}

// The trades of a minute. Some lots go at other prices than the last one of their slot, or in a later slot, so that all cost what the minute tells.
void PathView::trades (int minute, SlotTrades& out) const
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
    prices (minute, lastPrices);
    shareOut (m.lots, lastPrices, key, minute, out);
    auto missing = tradeAtEarlierPrices (firstPriceOf (minute), out, missingAmount (m, out));
    if (missing != 0)
        missing = postponeUntil (missing > 0 ? m.high : m.low, out, missing);
    if (missing == 0)
        return;

    // In the last resort, no lot needs to keep the last price of its slot. Some lots have changed their slot, so other prices are found for all anew.
    missing = missingAmount (m, out);
    for (size_t i = slotsPerMinute; i-- > 0;)
        missing = tradeAtOtherPrice (out[i], missing > 0 ? m.high : m.low, out[i].lots, missing);
}

FlowCursor::FlowCursor (const Flows& day, int itsUpperLimit, int itsLowerLimit)
    : flowsToCome (day), upperLimit (itsUpperLimit), lowerLimit (itsLowerLimit)
{
    for (const auto part : day)
        amountToCome += part;
}

// Takes the money of one minute out of the flows that the day still has to see, in proportion, with some luck. `lean` above 0: more purchases.
void FlowCursor::takeFlows (int64_t amount, double lean, uint64_t random)
{
    double weights[8], sumOfWeights = 0;
    for (size_t i = 0; i < 8; ++i)
    {
        const bool isPurchase = i % 2 == 0;
        const double luck = 128 + static_cast<double> (random >> 8 * i & 0xff);
        weights[i] = static_cast<double> (flowsToCome[i]) * (1 + (isPurchase ? lean : -lean)) * luck;
        sumOfWeights += weights[i];
    }
    const double moneyPerWeight = static_cast<double> (amount) / sumOfWeights;
    int64_t left = amount;
    for (size_t i = 0; i < 8; ++i)
    {
        latestFlows[i] = std::min ({ flowsToCome[i], left, static_cast<int64_t> (weights[i] * moneyPerWeight) });
        left -= latestFlows[i];
    }
    for (size_t i = 8; i-- > 0;)
    {
        const auto lostByRounding = std::min (left, flowsToCome[i] - latestFlows[i]);
        latestFlows[i] += lostByRounding;
        left -= lostByRounding;
        flowsToCome[i] -= latestFlows[i];
    }
    flowsSoFar += latestFlows;
    amountToCome -= amount;
}

// Divides the next minute of a day into purchases, in which a buyer took what was offered, and sales, in which a seller did.
void FlowCursor::addMinute (const Minute& minute, int firstPrice, uint64_t random)
{
    ++minutes;
    latestFlows.fill (0);
    latestBoughtLots = 0;
    const auto amount = std::min (minute.amount, amountToCome);
    if (amount > 0)
    {
        double lean = 0;
        if (minute.last != firstPrice)                   // more is bought while the price rises
            lean = minute.last > firstPrice ? 0.25 : -0.25;
        takeFlows (amount, lean, random);
        const auto purchases = latestFlows[0] + latestFlows[2] + latestFlows[4] + latestFlows[6];
        const double partBought = static_cast<double> (purchases) / static_cast<double> (amount);
        latestBoughtLots = std::min<int64_t> (minute.lots, static_cast<int64_t> (minute.lots * partBought + 0.5));
    }
    // At the upper limit buyers wait in a queue: each trade is a sale to one of them. At the lower limit, sellers wait.
    if (minute.low == upperLimit)
        latestBoughtLots = 0;
    else if (minute.high == lowerLimit)
        latestBoughtLots = minute.lots;
    bought += latestBoughtLots;
}

} // namespace market
