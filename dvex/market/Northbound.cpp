#include "Northbound.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>

#include "ChartRecords.h"
#include "Random.h"

namespace market
{
namespace
{
// Makes up how optimistic foreign investors are after another minute. Above 0, they buy more than they sell.
double nextOptimism (double optimism, double usualOptimism, const v1::HisQuote& minute, uint64_t seedOfDay)
{
    const double priceChange = minute.price / minute.previousClose - 1;
    const double expectedOptimism = usualOptimism + 6 * priceChange;
    const double luck = randomNormal (seedOfDay, static_cast<uint64_t> (minute.time));
    return 0.95 * optimism + 0.05 * expectedOptimism + 0.012 * luck;
}

// Makes up how much money foreign investors trade in a minute: about a tenth of what everybody trades.
double drawTrade (const v1::HisQuote& minute, uint64_t seedOfDay)
{
    const double usualPart = 0.08 + 0.06 * randomFraction (seedOfDay);
    const double luck = 0.8 + 0.4 * randomFraction (randomBits (randomBits (seedOfDay, static_cast<uint64_t> (minute.time))));
    return std::floor (usualPart * minute.amount * luck);
}

// The part of their trade for which foreign investors buy shares, from 20% to 80%. For the rest, they sell.
double partBought (double optimism) { return 0.5 + std::clamp (optimism, -0.6, 0.6) / 2; }

// Makes up what foreign investors have bought and sold on a day, up to the end of each minute.
std::vector<NorthboundMinute> drawForeignTrade (std::span<const v1::HisQuote> minutes, uint64_t seedOfDay)
{
    const double usualOptimism = 0.05 * randomNormal (randomBits (seedOfDay)), openOrdersPerPurchase = 0.03 + 0.02 * randomFraction (seedOfDay, 1);
    double optimism = usualOptimism, boughtToday = 0, soldToday = 0;
    std::vector<NorthboundMinute> list;
    for (const auto& minute : minutes)
    {
        optimism = nextOptimism (optimism, usualOptimism, minute, seedOfDay);
        const double traded = drawTrade (minute, seedOfDay), bought = std::floor (traded * partBought (optimism));
        boughtToday += bought;
        soldToday += traded - bought;
        const double net = boughtToday - soldToday, openOrders = std::floor (boughtToday * openOrdersPerPurchase);
        list.push_back ({ .time = minute.time, .bought = boughtToday, .sold = soldToday, .netWithOpenOrders = net + openOrders });
    }
    return list;
}

constexpr auto shanghaiIndex = "SH000001", shenzhenIndex = "SZ399106";
constexpr size_t trendDays = 20;
constexpr int64_t timeBetweenAdvice = 300;               // seconds

// A score from `-most` to `most`, for a value from -1 to 1.
int scoreOf (double value, int most) { return static_cast<int> (std::lround (std::clamp (value, -1.0, 1.0) * most)); }

template <typename Figure> double sumOf (std::span<const v1::HisQuote> days, const Figure& figure)
{
    double sum = 0;
    for (const auto& day : days)
        sum += std::invoke (figure, day);
    return sum;
}

double averageClose (std::span<const v1::HisQuote> days) { return sumOf (days, &v1::HisQuote::close) / static_cast<double> (days.size()); }

// The score for an index's trend: 100 if its latest close and its average over 5 days are above its average over 20 days, -100 if both are below.
int scoreTrend (std::span<const v1::HisQuote> bars)
{
    if (bars.size() < trendDays)
        return 0;
    const double longAverage = averageClose (bars.last (trendDays)), shortAverage = averageClose (bars.last (5)), close = bars.back().close;
    const bool isRising = close > longAverage && shortAverage > longAverage, isFalling = close < longAverage && shortAverage < longAverage;
    return isRising ? 100 : isFalling ? -100 : 0;
}

int scoreFundamentals (double pe) { return pe > 0 ? scoreOf ((20 - pe) / 12, 100) : 0; }    // shares are cheap at 8 times their earnings, dear at 32
int scoreNetOfFiveDays (double net) { return scoreOf (5 * net, 25); }                       // nets are parts of the day's amount
int scoreNetOfDay (double net) { return scoreOf (20 * net, 25); }
int scoreVolume (double ratio, bool isRising) { return scoreOf ((ratio - 1) * (isRising ? 2 : -2), 25); }
int scoreChange (double change) { return scoreOf (change / 0.018, 100); }                   // the best score from 1.8% on

// The volume of the latest day, compared with the average of the five days before.
double volumeRatioOf (std::span<const v1::HisQuote> days)
{
    const auto fiveDaysBefore = days.last (6).first (5);
    const double averageVolume = sumOf (fiveDaysBefore, [] (const auto& day) { return static_cast<double> (day.volume) / 5; });
    return static_cast<double> (days.back().volume) / std::max (1.0, averageVolume);
}

// Scores how much spoke for holding shares on a past day, the last one of `days`. These are the days of Shanghai, which stand for Shenzhen, too.
PositionScores assessDay (std::span<const v1::HisQuote> days, double priceEarnings)
{
    const auto &day = days.back(), &dayBefore = days[days.size() - 2];
    const double change = day.close / dayBefore.close - 1, amount = std::max (1.0, day.amount);
    const double netOfFiveDays = sumOf (days.last (5), [] (const auto& each) { return mainForceNetOf (each); });
    const int volumeScore = scoreVolume (volumeRatioOf (days), change >= 0);
    return { .trend = scoreTrend (days), .fundamentals = scoreFundamentals (priceEarnings), .sentiment = scoreChange (change),
             .netOfFiveDays = scoreNetOfFiveDays (netOfFiveDays / amount), .netOfDay = scoreNetOfDay (mainForceNetOf (day) / amount),
             .shanghaiVolume = volumeScore, .shenzhenVolume = volumeScore };
}

// Scores how much speaks for holding shares now, or, before today's first trade, how much did on the day before.
PositionScores assessNow (const Exchange& exchange)
{
    const auto shanghai = exchange.snapshot (shanghaiIndex), shenzhen = exchange.snapshot (shenzhenIndex);
    const auto tomorrow = exchange.now() + secondsPerDay;
    const auto latestDays = exchange.dayBars (shanghaiIndex, trendDays, tomorrow);
    const bool hasTradeBegun = shanghai.quote.last > 0;
    if (! hasTradeBegun && latestDays.size() == trendDays)
        return assessDay (latestDays, shanghai.quote.pe);
    const double rising = shanghai.quote.rising + shenzhen.quote.rising, falling = shanghai.quote.falling + shenzhen.quote.falling;
    const double amount = std::max (1.0, shanghai.quote.amount + shenzhen.quote.amount);
    const auto netOfToday = static_cast<double> (shanghai.flows.mainForceNet + shenzhen.flows.mainForceNet);
    const auto netOfFiveDays = static_cast<double> (shanghai.flows.mainForceNet5Days + shenzhen.flows.mainForceNet5Days);
    const double riseRatio = (rising - falling) / std::max (1.0, rising + falling);
    return { .trend = scoreTrend (latestDays), .fundamentals = scoreFundamentals (shanghai.quote.pe), .sentiment = scoreOf (riseRatio, 100),
             .netOfFiveDays = scoreNetOfFiveDays (netOfFiveDays / amount), .netOfDay = scoreNetOfDay (netOfToday / amount),
             .shanghaiVolume = scoreVolume (shanghai.quote.volumeRatio, shanghai.quote.change >= 0),
             .shenzhenVolume = scoreVolume (shenzhen.quote.volumeRatio, shenzhen.quote.change >= 0) };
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
    return drawForeignTrade (minutes, randomBits (seed, seedOfChannel, static_cast<uint64_t> (today)));
}

// What speaks for holding shares now, and what against it. The scores are found anew every five minutes.
PositionScores PositionAdvice::scores() const
{
    std::lock_guard lock (mutex);
    const auto period = exchange.now() / timeBetweenAdvice;
    if (latestPeriod != period)
    {
        latestScores = assessNow (exchange);
        latestPeriod = period;
    }
    return latestScores;
}

// How many tenths of one's money to hold in shares, on each of the latest days before today. For the trend, each needs the 20 days before it.
static std::vector<PositionWeight> adviceOfPastDays (const Exchange& exchange, size_t count, const v1::Dyna& quote)
{
    const auto days = exchange.dayBars (shanghaiIndex, trendDays + count, exchange.currentDay());
    const double latestPrice = quote.last > 0 ? quote.last : quote.previousClose;
    std::vector<PositionWeight> list;
    for (size_t i = trendDays; i < days.size(); ++i)
    {
        const auto daysUntilThen = std::span (days).first (i + 1);
        const double priceEarningsThen = quote.pe * days[i].close / latestPrice;
        list.push_back ({ days[i].time + clock_times::close, advisedTenths (assessDay (daysUntilThen, priceEarningsThen)) });
    }
    return list;
}

// How many tenths of one's money to hold in shares, on each of the latest days.
std::vector<PositionWeight> PositionAdvice::weights (size_t days) const
{
    const auto quote = exchange.snapshot (shanghaiIndex).quote;
    const bool hasTradeBegun = exchange.now() >= exchange.currentDay() + clock_times::open;
    if (! hasTradeBegun)
        return adviceOfPastDays (exchange, days, quote);
    auto list = adviceOfPastDays (exchange, days - 1, quote);
    const auto secondsSinceAdvice = quote.time % timeBetweenAdvice;
    list.push_back ({ quote.time - secondsSinceAdvice, advisedTenths (scores()) });
    return list;
}
} // namespace market
