// What the minutes of a day and their trades agree on.
#pragma once

#include <bit>

#include "DayPath.h"
#include "Random.h"

namespace market
{
constexpr int lastMinute = tradingMinutesPerDay - 1;     // the closing auction; the two minutes before it see no trade
constexpr bool isAuction (int minute) { return minute == 0 || minute == lastMinute; }

// A minute with fewer lots has one trade at most. The others have several: at most one for every six lots.
constexpr uint32_t fewLots = 24, lotsPerSlot = 6;
constexpr bool hasSeveralTrades (int number, const Minute& minute) { return ! isAuction (number) && minute.lots >= fewLots; }

// The amounts that a minute's lots can make, each price of its slots being kept by one lot.
inline int64_t keptAmount (const Minute& m) { return (int64_t { m.high - m.low } * m.lots + lotsPerSlot - 1) / lotsPerSlot; }
inline int64_t leastAmount (const Minute& m) { return int64_t { m.low } * m.lots + keptAmount (m); }
inline int64_t mostAmount (const Minute& m) { return int64_t { m.high } * m.lots - keptAmount (m); }

// Expensive shares are ordered and traded at few prices only: one in each range of 2^rangeBits prices. Extremes may lie between.
inline int rangeBits (int price) { return static_cast<int> (std::bit_width (static_cast<unsigned> (std::max (0, price / 2000)) | 1u)) - 1; }

// Picks a price from a range of 2^`bits` prices. It looks random, but is always the same for this range.
inline int pickPriceInRange (int rangeNumber, int bits)
{
    const int firstPrice = rangeNumber << bits, priceCount = 1 << bits;
    if (priceCount == 1)
        return firstPrice;
    return firstPrice + static_cast<int> (randomBits (static_cast<uint64_t> (rangeNumber)) % static_cast<uint64_t> (priceCount));
}

// The traded price that is `count` steps above another price, or below it if `count` is negative.
inline int levelBeside (int price, int count)
{
    const int bits = rangeBits (price), range = price >> bits;
    return count == 0 ? price : pickPriceInRange (range + count, bits);
}

} // namespace market
