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

// Makes up for how much money foreign investors trade in a minute: about a tenth of what everybody trades.
double makeUpTrade (const v1::HisQuote& minute, uint64_t seedOfDay)
{
    // On each day, foreign investors have another part in all trade: from 8 to 14 percent.
    const double partOnThisDay = 0.08 + 0.06 * randomFraction (seedOfDay);

    // In each minute, luck adds or takes away up to 20 percent. Its random bits are mixed twice, so that they have
    // nothing in common with those that nextOptimism() uses for the same minute.
    const auto seedOfLuck = randomBits (randomBits (seedOfDay, static_cast<uint64_t> (minute.time)));
    const double luck = 0.8 + 0.4 * randomFraction (seedOfLuck);
    return std::floor (partOnThisDay * minute.amount * luck);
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

        // A quota limits by how much the purchases of a day may exceed the sales. Orders that still wait for a seller
        // use up a part of the quota, too: 3 to 5 percent of the purchases.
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

double changeOnLastDay (std::span<const v1::HisQuote> days) { return days.back().close / days[days.size() - 2].close - 1; }

// What large investors have bought on some days, less what they have sold.
double netPurchasesOn (std::span<const v1::HisQuote> days) { return sumOf (days, [] (auto& day) { return mainForceNetOf (day); }); }

// Scores how much spoke for holding shares on the last of some days. Scores below 0 speak against shares. The Shanghai
// index stands for all shares. `priceEarnings` is their price, divided by the companies' yearly profit.
PositionScores assessLastDay (std::span<const v1::HisQuote> shanghaiDays, double priceEarnings)
{
    const double change = changeOnLastDay (shanghaiDays), moneyTradedOnLastDay = shanghaiDays.back().amount;
    PositionScores scores;
    scores.trend = scoreTrend (shanghaiDays);
    scores.fundamentals = scoreFundamentals (priceEarnings);
    scores.sentiment = scoreChange (change);

    // Purchases of large investors are compared with the money that everybody traded on the last day.
    scores.netOfFiveDays = scoreNetOfFiveDays (netPurchasesOn (shanghaiDays.last (5)), moneyTradedOnLastDay);
    scores.netOfDay = scoreNetOfDay (netPurchasesOn (shanghaiDays.last (1)), moneyTradedOnLastDay);

    // Trade at the other stock exchange, in Shenzhen, is taken to have been as busy as in Shanghai.
    scores.shanghaiVolume = scores.shenzhenVolume = scoreVolume (volumeRatioOf (shanghaiDays), change >= 0);
    return scores;
}

// Scores how much speaks for holding shares today. A score above 0 speaks for it, one below 0 against it.
// `shanghai` and `shenzhen` hold the present figures of the two stock exchanges.
PositionScores assessToday (const Snapshot& shanghai, const Snapshot& shenzhen, std::span<const v1::HisQuote> latestDays)
{
    PositionScores scores { .trend = scoreTrend (latestDays) };

    // `pe` tells how dear shares are: their price, divided by the companies' yearly profit.
    scores.fundamentals = scoreFundamentals (shanghai.quote.pe);

    // People's sentiment shows in how many shares have risen today, and how many have fallen.
    scores.sentiment = scoreSentiment (shanghai.quote.rising + shenzhen.quote.rising, shanghai.quote.falling + shenzhen.quote.falling);

    // The purchases of large investors (the "main force"), less their sales, are compared with the money that everybody
    // has traded today.
    const double tradedToday = shanghai.quote.amount + shenzhen.quote.amount;
    const auto netPurchasesOfFiveDays = static_cast<double> (shanghai.flows.mainForceNet5Days + shenzhen.flows.mainForceNet5Days);
    const auto netPurchasesToday = static_cast<double> (shanghai.flows.mainForceNet + shenzhen.flows.mainForceNet);
    scores.netOfFiveDays = scoreNetOfFiveDays (netPurchasesOfFiveDays, tradedToday);
    scores.netOfDay = scoreNetOfDay (netPurchasesToday, tradedToday);

    // `volumeRatio` is 2 if twice as much is traded as usual. Much trade is a good sign if prices rise, and a bad one
    // if they fall.
    scores.shanghaiVolume = scoreVolume (shanghai.quote.volumeRatio, shanghai.quote.change >= 0);
    scores.shenzhenVolume = scoreVolume (shenzhen.quote.volumeRatio, shenzhen.quote.change >= 0);
    return scores;
}

// Scores how much speaks for holding shares now. The program uses these scores to advise users which part of their
// money to hold in shares.
PositionScores assessNow (const Exchange& exchange)
{
    const auto shanghai = exchange.snapshot (shanghaiIndex), shenzhen = exchange.snapshot (shenzhenIndex);
    const auto daysUntilNow = exchange.dayBars (shanghaiIndex, trendDays, exchange.now());
    const bool hasTradeBegun = shanghai.quote.last > 0;
    if (hasTradeBegun)
        return assessToday (shanghai, shenzhen, daysUntilNow);

    // Before the first trade of today, the latest earlier day is scored instead. Without enough earlier days to do so,
    // today is scored all the same, although most of its figures are still 0.
    const bool areEnoughDaysKnown = daysUntilNow.size() >= trendDays;
    return areEnoughDaysKnown ? assessLastDay (daysUntilNow, shanghai.quote.pe) : assessToday (shanghai, shenzhen, daysUntilNow);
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

// Advises how many tenths of one's money to hold in shares, for each of the latest `count` days before today.
// `indexToday` is the present quote of the Shanghai index, which stands for all shares.
static std::vector<PositionWeight> adviceOfPastDays (const Exchange& exchange, size_t count, const v1::Dyna& indexToday)
{
    // Each day is judged together with those before it. So `trendDays` more are read, which get no advice themselves.
    const auto days = exchange.dayBars (shanghaiIndex, trendDays + count, exchange.currentDay());

    // Until the first trade of a day, the price is 0, and the last one of the day before counts.
    const double priceToday = indexToday.last > 0 ? indexToday.last : indexToday.previousClose;
    std::vector<PositionWeight> advice;
    for (size_t i = trendDays; i < days.size(); ++i)
    {
        const auto& day = days[i];
        const auto daysUntilThen = std::span (days).first (i + 1);

        // The price-earnings ratio (`pe`) is the price of shares, divided by the companies' yearly profit. Only today's
        // is known. On past days, it is estimated as if the profit had been the same.
        const double estimatedPriceEarnings = indexToday.pe * day.close / priceToday;
        const auto scores = assessLastDay (daysUntilThen, estimatedPriceEarnings);
        advice.push_back ({ .time = day.time + clock_times::close, .tenths = advisedTenths (scores) });
    }
    return advice;
}

// Advises how many tenths of one's money to hold in shares, for each of the latest `count` days on which the exchange
// was open. The oldest comes first.
std::vector<PositionWeight> PositionAdvice::weights (size_t count) const
{
    const auto quoteNow = exchange.snapshot (shanghaiIndex).quote;

    // Today is one of these days once trade has begun.
    const bool hasTradeBegun = exchange.now() >= exchange.currentDay() + clock_times::open;
    const size_t pastDays = hasTradeBegun ? count - 1 : count;

    // Some figures of past days aren't known. They are estimated from the present quote of the Shanghai index.
    auto advice = adviceOfPastDays (exchange, pastDays, quoteNow);

    // Today's advice follows from scores(), which change every five minutes. So its time is rounded down to these.
    if (hasTradeBegun)
        advice.push_back ({ .time = startOfFiveMinutes (quoteNow.time), .tenths = advisedTenths (scores()) });
    return advice;
}
} // namespace market
