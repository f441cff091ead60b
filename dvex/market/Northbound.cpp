#include "Northbound.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "ChartRecords.h"
#include "Random.h"

namespace market
{
namespace
{
// Makes up how optimistic foreign investors are a minute later: a little more so after prices have risen.
double nextOptimism (double optimism, double usualOptimism, const v1::HisQuote& minute, uint64_t seedOfDay)
{
    const double priceChange = minute.price / minute.previousClose - 1;
    const double optimismAtThesePrices = usualOptimism + 6 * priceChange;
    const double slowlyAdjusted = 0.95 * optimism + 0.05 * optimismAtThesePrices;
    const double randomChange = 0.012 * randomNormal (seedOfDay, static_cast<uint64_t> (minute.time));
    return slowlyAdjusted + randomChange;
}

// Makes up how much money foreign investors trade in a minute: about a tenth of what everybody trades.
double makeUpTrade (const v1::HisQuote& minute, uint64_t seedOfDay)
{
    const double usualPart = 0.08 + 0.06 * randomFraction (seedOfDay);
    const auto seedOfMinute = randomBits (seedOfDay, static_cast<uint64_t> (minute.time));
    const double luck = 0.8 + 0.4 * randomFraction (randomBits (seedOfMinute));  // a new number: `seedOfMinute` itself already changes the optimism
    return std::floor (usualPart * minute.amount * luck);
}

// For how much of the money that they trade foreign investors buy shares: 20% to 80%. For the rest, they sell.
double amountBought (double traded, double optimism) { return std::floor (traded * (0.5 + std::clamp (optimism, -0.6, 0.6) / 2)); }
double makeUpOpenOrders (double boughtToday, uint64_t seedOfDay) { return std::floor (boughtToday * (0.03 + 0.02 * randomFraction (seedOfDay, 1))); }

// Simulates the trade of foreign investors on a day. Lists its totals at the end of each minute, in yuan.
std::vector<NorthboundMinute> makeUpForeignTrade (std::span<const v1::HisQuote> minutes, uint64_t seedOfDay)
{
    const double usualOptimism = 0.05 * randomNormal (randomBits (seedOfDay));
    double optimism = usualOptimism, totalBought = 0, totalSold = 0;
    std::vector<NorthboundMinute> totals;
    for (const auto& minute : minutes)
    {
        optimism = nextOptimism (optimism, usualOptimism, minute, seedOfDay);
        const double traded = makeUpTrade (minute, seedOfDay), bought = amountBought (traded, optimism);
        totalBought += bought;
        totalSold += traded - bought;
        const double quotaUsed = totalBought - totalSold + makeUpOpenOrders (totalBought, seedOfDay);
        totals.push_back ({ .time = minute.time, .bought = totalBought, .sold = totalSold, .quotaUsed = quotaUsed });
    }
    return totals;
}

constexpr auto shanghaiIndex = "SH000001", shenzhenIndex = "SZ399106";
constexpr size_t trendDays = 20;
int64_t startOfFiveMinutes (int64_t time) { return time - time % 300; }

// A score from `-most` to `most`, for a value from -1 to 1.
int scoreOf (double value, int most) { return static_cast<int> (std::lround (std::clamp (value, -1.0, 1.0) * most)); }

template <typename Figure> double sumOf (std::span<const v1::HisQuote> days, const Figure& figure)
{
    double sum = 0;
    for (const auto& day : days)
        sum += figure (day);
    return sum;
}

double averageClose (std::span<const v1::HisQuote> days) { return sumOf (days, [] (auto& day) { return day.close; }) / double (days.size()); }

// The score for an index's trend: 100 if its latest close and its average over 5 days are above its average over 20 days, -100 if both are below.
int scoreTrend (std::span<const v1::HisQuote> bars)
{
    if (bars.size() < trendDays)
        return 0;
    const double longAverage = averageClose (bars.last (trendDays)), shortAverage = averageClose (bars.last (5)), close = bars.back().close;
    const bool isRising = close > longAverage && shortAverage > longAverage, isFalling = close < longAverage && shortAverage < longAverage;
    return isRising ? 100 : isFalling ? -100 : 0;
}

int scoreSentiment (double rising, double falling) { return scoreOf ((rising - falling) / std::max (1.0, rising + falling), 100); }
int scoreFundamentals (double pe) { return pe > 0 ? scoreOf ((20 - pe) / 12, 100) : 0; }    // shares are cheap at 8 times their earnings, dear at 32
int scoreNetOfFiveDays (double net, double amountOfDay) { return scoreOf (5 * (net / std::max (1.0, amountOfDay)), 25); }
int scoreNetOfDay (double net, double amountOfDay) { return scoreOf (20 * (net / std::max (1.0, amountOfDay)), 25); }
int scoreVolume (double ratio, bool isRising) { return scoreOf ((ratio - 1) * (isRising ? 2 : -2), 25); }
int scoreChange (double change) { return scoreOf (change / 0.018, 100); }                   // the best score from 1.8% on

// The volume of the latest day, compared with the average of the five days before.
double volumeRatioOf (std::span<const v1::HisQuote> days)
{
    const auto fiveDaysBefore = days.last (6).first (5);
    const double averageVolume = sumOf (fiveDaysBefore, [] (const auto& day) { return static_cast<double> (day.volume) / 5; });
    return static_cast<double> (days.back().volume) / std::max (1.0, averageVolume);
}

// Scores whether the latest of `shanghaiDays` was a good day to hold shares. Shenzhen's volume gets the same score as Shanghai's.
PositionScores assessLastDay (std::span<const v1::HisQuote> shanghaiDays, double priceEarnings)
{
    const auto &lastDay = shanghaiDays.back(), &dayBefore = shanghaiDays[shanghaiDays.size() - 2];
    const double change = lastDay.close / dayBefore.close - 1;
    const double netPurchasesOfFiveDays = sumOf (shanghaiDays.last (5), [] (auto& day) { return mainForceNetOf (day); });  // by large investors
    const int volumeScore = scoreVolume (volumeRatioOf (shanghaiDays), change >= 0);
    return { .trend = scoreTrend (shanghaiDays), .fundamentals = scoreFundamentals (priceEarnings), .sentiment = scoreChange (change),
             .netOfFiveDays = scoreNetOfFiveDays (netPurchasesOfFiveDays, lastDay.amount),       // as a multiple of one day's trade
             .netOfDay = scoreNetOfDay (mainForceNetOf (lastDay), lastDay.amount), .shanghaiVolume = volumeScore, .shenzhenVolume = volumeScore };
}

// Scores how much speaks for holding shares today.
PositionScores assessToday (const Snapshot& shanghai, const Snapshot& shenzhen, std::span<const v1::HisQuote> latestDays)
{
    const double tradedToday = shanghai.quote.amount + shenzhen.quote.amount;
    const auto netPurchasesOfFiveDays = static_cast<double> (shanghai.flows.mainForceNet5Days + shenzhen.flows.mainForceNet5Days);
    const auto netPurchasesToday = static_cast<double> (shanghai.flows.mainForceNet + shenzhen.flows.mainForceNet);
    return { .trend = scoreTrend (latestDays), .fundamentals = scoreFundamentals (shanghai.quote.pe),
             .sentiment = scoreSentiment (shanghai.quote.rising + shenzhen.quote.rising, shanghai.quote.falling + shenzhen.quote.falling),
             .netOfFiveDays = scoreNetOfFiveDays (netPurchasesOfFiveDays, tradedToday), .netOfDay = scoreNetOfDay (netPurchasesToday, tradedToday),
             .shanghaiVolume = scoreVolume (shanghai.quote.volumeRatio, shanghai.quote.change >= 0),
             .shenzhenVolume = scoreVolume (shenzhen.quote.volumeRatio, shenzhen.quote.change >= 0) };
}

// Scores how much speaks for holding shares now. Before the first trade of a day, the day before is judged if enough earlier days are known.
PositionScores assessNow (const Exchange& exchange)
{
    const auto shanghai = exchange.snapshot (shanghaiIndex), shenzhen = exchange.snapshot (shenzhenIndex);
    const auto daysUntilNow = exchange.dayBars (shanghaiIndex, trendDays, exchange.now());
    const bool hasTradeBegun = shanghai.quote.last > 0, areEnoughDaysKnown = daysUntilNow.size() >= trendDays;
    if (! hasTradeBegun && areEnoughDaysKnown)
        return assessLastDay (daysUntilNow, shanghai.quote.pe);
    return assessToday (shanghai, shenzhen, daysUntilNow);
}

// How many tenths of one's money to hold in shares: 5 if as much speaks for them as against them.
int advisedTenths (const PositionScores& s)
{
    constexpr double pointsPerTenth = 80;
    const int points = s.trend + s.fundamentals + s.sentiment + s.netOfFiveDays + s.netOfDay + s.shanghaiVolume + s.shenzhenVolume;
    const double tenths = 5 + points / pointsPerTenth;
    return std::clamp (static_cast<int> (std::lround (tenths)), 0, 10);
}
} // namespace

// Makes up what foreign investors have bought and sold in Shanghai or Shenzhen today, minute by minute.
std::vector<NorthboundMinute> northboundMinutes (const Exchange& exchange, uint64_t seed, Channel channel)
{
    const auto now = exchange.now(), today = exchange.currentDay();
    const bool isShanghai = channel == Channel::shanghai;
    const auto* sharesOpenToForeigners = isShanghai ? "QZ885520" : "QZ885694";
    const uint64_t seedOfChannel = isShanghai ? 0xb1 : 0xb2;
    auto minutes = exchange.minutes (sharesOpenToForeigners, today).minutes;
    std::erase_if (minutes, [&] (const auto& minute) { return minute.time > now; });
    return makeUpForeignTrade (minutes, randomBits (seed, seedOfChannel, static_cast<uint64_t> (today)));
}

// What speaks for holding shares now, and what against it. The scores are found anew every five minutes.
PositionScores PositionAdvice::scores() const
{
    std::lock_guard lock (mutex);
    const auto timeOfScores = startOfFiveMinutes (exchange.now());
    if (latestTime != timeOfScores)
    {
        latestScores = assessNow (exchange);
        latestTime = timeOfScores;
    }
    return latestScores;
}

// How many tenths of one's money to hold in shares, on each of the latest days before today.
static std::vector<PositionWeight> adviceOfPastDays (const Exchange& exchange, size_t count, const v1::Dyna& today)
{
    const auto days = exchange.dayBars (shanghaiIndex, trendDays + count, exchange.currentDay());
    const double priceToday = today.last > 0 ? today.last : today.previousClose;
    std::vector<PositionWeight> advice;
    for (size_t i = trendDays; i < days.size(); ++i)     // the days before these only show the trend
    {
        const auto& day = days[i];
        const auto daysUntilThen = std::span (days).first (i + 1);
        const double estimatedPriceEarnings = today.pe * day.close / priceToday;
        const auto scores = assessLastDay (daysUntilThen, estimatedPriceEarnings);
        advice.push_back ({ .time = day.time + clock_times::close, .tenths = advisedTenths (scores) });
    }
    return advice;
}

// How many tenths of one's money to hold in shares, on each of the latest days. Today is one of them once trade has begun.
std::vector<PositionWeight> PositionAdvice::weights (size_t count) const
{
    const auto quoteNow = exchange.snapshot (shanghaiIndex).quote;
    const bool hasTradeBegun = exchange.now() >= exchange.currentDay() + clock_times::open;
    auto advice = adviceOfPastDays (exchange, hasTradeBegun ? count - 1 : count, quoteNow);  // estimates past price-earnings ratios from today's
    if (hasTradeBegun)
        advice.push_back ({ .time = startOfFiveMinutes (quoteNow.time), .tenths = advisedTenths (scores()) });   // scores() changes every 5 minutes
    return advice;
}
} // namespace market
