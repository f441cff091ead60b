// What flows through the two channels of Stock Connect during the day, and how much of one's money is well kept in shares.
#pragma once

#include <mutex>

#include "Exchange.h"

namespace market
{
constexpr double northboundQuota = 5.2e10;               // yuan a day and channel

enum class Channel { shanghai, shenzhen };
struct NorthboundMinute { int64_t time = 0; double bought = 0, sold = 0, quotaUsed = 0; };   // yuan, the day so far
std::vector<NorthboundMinute> northboundMinutes (const Exchange& exchange, uint64_t seed, Channel channel);  // today's minutes that are over

// -100 to 100; the last four, up to 25 each, add up to the score of the money.
struct PositionScores { int trend = 0, fundamentals = 0, sentiment = 0, netOfFiveDays = 0, netOfDay = 0, shanghaiVolume = 0, shenzhenVolume = 0; };
struct PositionWeight { int64_t time = 0; int tenths = 0; };             // time 0: none

class PositionAdvice
{
public:
    explicit PositionAdvice (const Exchange& itsExchange) : exchange (itsExchange) {}

    PositionScores scores() const;                                       // anew every five minutes
    std::vector<PositionWeight> weights (size_t days) const;             // one each trading day, oldest first; today's goes with the scores

private:
    const Exchange& exchange;
    mutable std::mutex mutex;
    mutable int64_t latestTime = -1;                     // from which `latestScores` hold for five minutes
    mutable PositionScores latestScores;
};
} // namespace market
