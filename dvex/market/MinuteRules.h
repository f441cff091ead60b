// What the minutes of a day and their trades agree on.
#pragma once

#include <bit>

#include "DayPath.h"
#include "Random.h"

namespace market
{
constexpr int lastMinute = tradingMinutesPerDay - 1;     // the closing auction; the two minutes before it see no trade
constexpr bool isAuction (int minute) { return minute == 0 || minute == lastMinute; }

inline size_t at (int minute) { return static_cast<size_t> (minute); }

// A minute with fewer lots has one trade at most. The others have several: at most one for every six lots.
constexpr uint32_t fewLots = 24, lotsPerSlot = 6;
constexpr bool hasSeveralTrades (int number, const Minute& minute) { return ! isAuction (number) && minute.lots >= fewLots; }

// The amounts that a minute's lots can make, each price of its slots being kept by one lot.
inline int64_t keptAmount (const Minute& m) { return (int64_t { m.high - m.low } * m.lots + lotsPerSlot - 1) / lotsPerSlot; }
inline int64_t leastAmount (const Minute& m) { return int64_t { m.low } * m.lots + keptAmount (m); }
inline int64_t mostAmount (const Minute& m) { return int64_t { m.high } * m.lots - keptAmount (m); }

// Dear shares are ordered and traded at some prices only, their levels: one in each stretch of 2^stretchBits steps. Extremes may lie between.
inline int stretchBits (int price) { return static_cast<int> (std::bit_width (static_cast<unsigned> (std::max (0, price / 2000)) | 1u)) - 1; }

// The price of a level. Those of dear shares lie at random places, one in each stretch of 2^`bits` prices.
inline int priceOfLevel (int level, int bits)
{
    if (bits == 0)
        return level;
    const auto randomPart = randomBits (static_cast<uint64_t> (level)) & ((1u << bits) - 1);
    return (level << bits) + static_cast<int> (randomPart);
}

// The price that is `count` levels above another one, or below it if `count` is negative.
inline int levelBeside (int price, int count)
{
    const int bits = stretchBits (price), level = price >> bits;
    return count == 0 ? price : priceOfLevel (level + count, bits);
}

} // namespace market
