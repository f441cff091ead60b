// The trades of a minute, and how its money flows.
#include <algorithm>
#include <bit>

#include "Calendar.h"
#include "DayPath.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
int64_t endOfMinute (int64_t midnight, int minute)
{
    return midnight + (minute <= 120 ? clock_times::open + 60 * minute : clock_times::afternoon + 60 * (minute - 120));
}

int64_t slotTime (int64_t midnight, int minute, int slot)
{
    if (minute == 0)
        return midnight + clock_times::auctionEnd;
    return endOfMinute (midnight, minute) - 60 + 3 * slot;
}

Progress progressAt (int64_t midnight, int64_t time)
{
    const auto second = static_cast<int> (std::clamp<int64_t> (time - midnight, 0, secondsPerDay));
    if (second < clock_times::auctionEnd)
        return {};
    if (second >= clock_times::close)
        return wholeDay;
    constexpr int morning = clock_times::noon - clock_times::open;
    const int traded = second < clock_times::noon ? std::max (0, second - clock_times::open)
                                                  : morning + std::max (0, second - clock_times::afternoon);
    return { 1 + traded / 60, traded % 60 / 3 };
}

namespace
{
uint64_t bitsOf (uint64_t key, int minute) { return mix (key ^ 0x51075, static_cast<uint64_t> (minute)); }

// Which slots of a minute see a trade: all of them in busy minutes, the last one always.
uint32_t slotsOf (uint32_t lots, uint64_t bits)
{
    const auto wanted = std::min<uint32_t> (slotsPerMinute, lots / lotsPerSlot);
    uint32_t mask = wanted >= 16 ? static_cast<uint32_t> (bits | bits >> 20 | bits >> 40) : static_cast<uint32_t> (bits & bits >> 20);
    mask = (mask & 0xfffff) | 1u << (slotsPerMinute - 1);
    constexpr int others = slotsPerMinute - 1;           // a prime number: steps of 7 or 5 come to each of them
    for (int i = 0; std::popcount (mask) > static_cast<int> (wanted); ++i)
        mask &= ~(1u << (i * 7 % others));
    for (int i = 0; std::popcount (mask) < 4; ++i)
        mask |= 1u << (i * 5 % others);
    return mask;
}

// Half of the trades happen at the price of the last one, others a level or more beside it; on average, `trades` of them reach
// the target. `luck`: 0 to 63.
int nextPrice (int price, int target, int trades, unsigned luck)
{
    constexpr int hurry[] { 0, 0, 0, 0, 1, 2, 2, 3 };    // 1 on average
    const int levels = std::abs (target - price) >> stretchBits (price);
    const int rate = hurry[luck & 7], steps = rate == 0 ? 0 : std::min (levels, (8 * levels * rate / trades + static_cast<int> (luck >> 3)) / 8);
    const bool returns = steps == 0 && (luck & 7) < 2 && 2 * levels < trades;          // buyers and sellers take turns
    return levelBeside (price, (target > price ? 1 : -1) * (steps - returns));
}
}

inline const SlotTrades* PathView::changedIn (int minute) const
{
    if (changed == nullptr)
        return nullptr;
    const auto found = changed->find (minute);
    return found != changed->end() ? &found->second : nullptr;
}

int PathView::openOf (int minute) const
{
    const auto& m = (*this)[minute];
    if (const auto* known = changedIn (minute))
        return std::ranges::find_if (*known, [] (const SlotTrade& trade) { return trade.lots > 0; })->price;
    return isAuction (minute) || m.lots < fewLots ? m.last : (*this)[minute - 1].last;
}

uint32_t PathView::slotsWithTrade (int minute) const
{
    constexpr uint32_t last = 1u << (slotsPerMinute - 1);
    if (const auto* known = changedIn (minute))
    {
        uint32_t mask = 0;
        for (size_t i = 0; i < slotsPerMinute; ++i)
            mask |= (*known)[i].lots > 0 ? 1u << i : 0;
        return mask;
    }
    const auto lots = (*this)[minute].lots;
    return isAuction (minute) || lots < fewLots ? (lots > 0 ? last : 0) : slotsOf (lots, bitsOf (key, minute));
}

void PathView::prices (int minute, SlotPrices& out) const
{
    out.fill (0);
    if (const auto* known = changedIn (minute))
    {
        for (size_t i = 0; i < slotsPerMinute; ++i)
            out[i] = (*known)[i].lots > 0 ? (*known)[i].price : 0;
        return;
    }
    const auto& m = (*this)[minute];
    if (m.lots == 0)
        return;
    if (isAuction (minute) || m.lots < fewLots)
    {
        out[slotsPerMinute - 1] = m.last;
        return;
    }

    const auto bits = bitsOf (key, minute);
    const auto mask = slotsOf (m.lots, bits);
    int slots[slotsPerMinute], count = 0;
    for (int i = 0; i < slotsPerMinute; ++i)
        if (mask >> i & 1)
            slots[count++] = i;

    // Open, the two extremes in the order that fits the direction, close.
    const int open = openOf (minute), close = m.last;
    const int firstTurn = 1 + static_cast<int> ((bits >> 44) % 64) * (count - 3) / 64;
    const int secondTurn = firstTurn + 1 + static_cast<int> ((bits >> 52) % 64) * (count - 2 - firstTurn) / 64;
    const int points[4] = { 0, firstTurn, secondTurn, count - 1 };
    const bool rising = close >= open;
    const int values[4] = { open, rising ? m.low : m.high, rising ? m.high : m.low, close };
    auto luck = bits;
    for (int leg = 0; leg < 3; ++leg)
    {
        int price = values[leg];
        out[static_cast<size_t> (slots[points[leg]])] = price;
        for (int i = points[leg] + 1; i < points[leg + 1]; ++i)
        {
            luck = luck * 6364136223846793005u + 1442695040888963407u;
            price = std::clamp (nextPrice (price, values[leg + 1], points[leg + 1] - i + 1, static_cast<unsigned> (luck >> 58)), m.low, m.high);
            out[static_cast<size_t> (slots[i])] = price;
        }
    }
    out[static_cast<size_t> (slots[count - 1])] = close;
}

namespace
{
// One lot for each slot with trade, and the rest by weight.
void shareOut (uint32_t lots, const SlotPrices& path, uint64_t key, int minute, SlotTrades& out)
{
    int64_t weights[slotsPerMinute] {}, sum = 0, shared = lots;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (path[i] != 0)
        {
            // Many small trades, and now and then one that is a hundred times as large.
            const auto burst = mix (key ^ 0x10c5, static_cast<uint64_t> (minute * slotsPerMinute) + i) & 0xff;
            weights[i] = static_cast<int64_t> ((32 + burst % 32) << (burst / 32));
            sum += weights[i];
            --shared;
        }
    int64_t weight = 0, placed = 0;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (path[i] != 0)
        {
            weight += weights[i];
            const auto next = shared * weight / sum;
            out[i].price = path[i];
            out[i].lots = static_cast<uint32_t> (1 + next - placed);
            placed = next;
        }
}

// Up to `free` lots of a slot go at `price` instead of its own, and one at a price between. Returns what the amount still lacks.
int64_t tradeBeside (SlotTrade& trade, int price, int64_t free, int64_t missing)
{
    trade.otherLots = trade.oddLots = 0;
    const int64_t gain = price - trade.price;
    if (missing == 0 || free <= 0 || gain == 0)
        return missing;
    trade.otherPrice = price;
    trade.otherLots = static_cast<uint32_t> (std::min<int64_t> (free, missing / gain));
    missing -= gain * trade.otherLots;
    if (missing == 0 || trade.otherLots == free)
        return missing;
    trade.oddLots = 1;
    trade.oddPrice = trade.price + static_cast<int> (missing);
    return 0;
}

// Lots wait for the first slot at `price`, if there is one. Returns what the amount still lacks.
int64_t postpone (SlotTrades& trades, int price, int64_t missing)
{
    const auto later = std::ranges::find (trades, price, &SlotTrade::price);
    if (later == trades.end())
        return missing;
    for (const int parts : { 3, 1 })                     // at first only a third of each slot's lots
        for (auto trade = trades.begin(); trade != later && missing != 0; ++trade)
        {
            const bool others = trade->otherLots > 0;
            const int before = others ? trade->otherPrice : trade->price;
            const int64_t gain = price - before, free = (others ? int64_t { trade->otherLots } : int64_t { trade->lots } - 1) / parts;
            if (free <= 0 || gain == 0)
                continue;
            auto moved = static_cast<uint32_t> (std::min<int64_t> (free, missing / gain));
            missing -= gain * moved;
            if (missing != 0 && moved < free)
            {
                later->oddLots = 1;
                later->oddPrice = before + static_cast<int> (missing);
                missing = 0;
                ++moved;
            }
            trade->lots -= moved;
            trade->otherLots -= others ? moved : 0;
            later->lots += moved;
        }
    return missing;
}
}

void PathView::trades (int minute, SlotTrades& out) const
{
    if (const auto* known = changedIn (minute))
    {
        out = *known;
        return;
    }
    out.fill ({});
    const auto& m = (*this)[minute];
    if (m.lots == 0)
        return;
    SlotPrices path;
    prices (minute, path);
    shareOut (m.lots, path, key, minute, out);
    const auto lacking = [&]                             // when all lots go at the last price of their slot
    {
        int64_t rest = m.amount;
        for (const auto& trade : out)
            rest -= int64_t { trade.price } * trade.lots;
        return rest;
    };
    auto missing = lacking();
    if (missing == 0)
        return;

    // So that the amount comes out, some lots went at another price than the last one of their slot: at a price that the minute
    // had seen by then. If that isn't enough, lots wait for the slot that is the dearest, or the cheapest. In the last resort the
    // slot's own price is given up.
    int highest[slotsPerMinute], lowest[slotsPerMinute];         // up to each slot
    int high = openOf (minute), low = high;
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        highest[i] = high = std::max (high, path[i]);
        lowest[i] = low = path[i] == 0 ? low : std::min (low, path[i]);
    }
    for (size_t i = slotsPerMinute; i-- > 0;)            // one lot stays, so that the slot still ends at its price
        missing = tradeBeside (out[i], missing > 0 ? highest[i] : lowest[i], int64_t { out[i].lots } - 1, missing);
    if (missing != 0)
        missing = postpone (out, missing > 0 ? m.high : m.low, missing);
    if (missing == 0)
        return;
    missing = lacking();                                 // postponed lots have changed their slot
    for (size_t i = slotsPerMinute; i-- > 0;)
        missing = tradeBeside (out[i], missing > 0 ? m.high : m.low, out[i].lots, missing);
}

FlowCursor::FlowCursor (const Flows& day, int upperLimit, int lowerLimit) : rest (day), up (upperLimit), down (lowerLimit)
{
    for (const auto part : day)
        restSum += part;
}

void FlowCursor::add (const Minute& minute, int firstPrice, uint64_t random)
{
    last.fill (0);
    lastBought = 0;
    const auto amount = std::min (minute.amount, restSum);
    if (amount > 0)
    {
        // The flows that the day still has to see decide, and the direction of the price.
        const double lean = minute.last > firstPrice ? 0.25 : minute.last < firstPrice ? -0.25 : 0;
        double weights[8], sum = 0;
        for (size_t i = 0; i < 8; ++i)
            sum += weights[i] = static_cast<double> (rest[i]) * (1 + (i % 2 == 0 ? lean : -lean))
                * (128 + static_cast<double> (random >> 8 * i & 0xff));
        int64_t left = amount;
        const double part = static_cast<double> (amount) / sum;
        for (size_t i = 0; i < 8; ++i)
        {
            last[i] = std::min ({ rest[i], left, static_cast<int64_t> (weights[i] * part) });
            left -= last[i];
        }
        for (size_t i = 8; i-- > 0 && left > 0;)
        {
            const auto more = std::min (left, rest[i] - last[i]);
            last[i] += more;
            left -= more;
        }
        int64_t in = 0;
        for (size_t i = 0; i < 8; ++i)
        {
            rest[i] -= last[i];
            done[i] += last[i];
            in += i % 2 == 0 ? last[i] : 0;
        }
        restSum -= amount;
        lastBought = std::min<int64_t> (minute.lots, static_cast<int64_t> (minute.lots
            * (static_cast<double> (in) / static_cast<double> (amount)) + 0.5));
    }
    // Nobody sells at the upper limit, nobody buys at the lower one: each trade takes an order of the queue.
    if (minute.low == up)
        lastBought = 0;
    else if (minute.high == down)
        lastBought = minute.lots;
    bought += lastBought;
}

} // namespace market
