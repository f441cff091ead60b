#include "Northbound.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "ChartRecords.h"
#include "Random.h"

namespace market
{
// Makes up what foreign investors have bought and sold through one channel of Stock Connect today, up to the end of each minute.
std::vector<NorthboundMinute> northboundMinutes (const Exchange& exchange, uint64_t seed, Channel channel)
{
    const bool isShanghai = channel == Channel::shanghai;
    const auto* sharesOfChannel = isShanghai ? "QZ885520" : "QZ885694";          // a sector
    const uint64_t subject = isShanghai ? 0xb1 : 0xb2;
    const auto now = exchange.now(), today = exchange.currentDay();
    const auto key = randomBits (seed, subject, static_cast<uint64_t> (today));
    const double foreignPart = 0.08 + 0.06 * randomFraction (key);               // of all that is traded
    const double moodOfDay = 0.05 * randomNormal (randomBits (key));
    const double ordersWaiting = 0.03 + 0.02 * randomFraction (key, 1);          // orders to buy, as part of purchases: they use the quota, too
    std::vector<NorthboundMinute> list;
    NorthboundMinute daySoFar;
    double surplus = moodOfDay;                          // purchases less sales, as part of both: 1 if all buy, -1 if all sell
    for (const auto& minute : exchange.minutes (sharesOfChannel, today).minutes)
    {
        if (minute.time > now)                           // still running
            break;
        const auto random = randomBits (key, static_cast<uint64_t> (minute.time));
        const double priceChange = minute.price / minute.previousClose - 1;
        const double usualSurplus = moodOfDay + 6 * priceChange;
        surplus = 0.95 * surplus + 0.05 * usualSurplus + 0.012 * randomNormal (random);
        const double amount = std::floor (foreignPart * minute.amount * (0.8 + 0.4 * randomFraction (randomBits (random))));
        const double bought = std::floor (amount * (0.5 + std::clamp (surplus, -0.6, 0.6) / 2));
        daySoFar.time = minute.time;
        daySoFar.bought += bought;
        daySoFar.sold += amount - bought;
        daySoFar.quotaUsed = daySoFar.bought - daySoFar.sold + std::floor (daySoFar.bought * ordersWaiting);
        list.push_back (daySoFar);
    }
    return list;
}

//======================================================================================================================
namespace
{
constexpr auto shanghaiIndex = "SH000001", shenzhenIndex = "SZ399106";
constexpr size_t trendDays = 20;
constexpr int64_t timeBetweenAdvice = 300;               // seconds

// A score from `-most` to `most`, for a value from -1 to 1.
int scoreOf (double value, int most) { return static_cast<int> (std::lround (std::clamp (value, -1.0, 1.0) * most)); }

double averageClose (std::span<const v1::HisQuote> bars)
{
    double sum = 0;
    for (const auto& bar : bars)
        sum += bar.close;
    return sum / static_cast<double> (bars.size());
}

// 100 if the latest close of an index and its average over 5 days are above its average over 20 days, -100 if both are below it.
int trendOf (std::span<const v1::HisQuote> bars)
{
    if (bars.size() < trendDays)
        return 0;
    const double longAverage = averageClose (bars.last (trendDays)), shortAverage = averageClose (bars.last (5)), close = bars.back().close;
    if (close > longAverage && shortAverage > longAverage)
        return 100;
    return close < longAverage && shortAverage < longAverage ? -100 : 0;
}

int fundamentalsOf (double pe) { return pe > 0 ? scoreOf ((20 - pe) / 12, 100) : 0; }
int balanceOf (double netOfFiveDays) { return scoreOf (5 * netOfFiveDays, 25); }         // nets are parts of the day's amount
int purchaseOf (double net) { return scoreOf (20 * net, 25); }
int volumeScoreOf (double ratio, bool isRising) { return scoreOf ((ratio - 1) * (isRising ? 2 : -2), 25); }

// How the market is assessed on a day that is over, the last one of `bars`. These and `pe` are of the Shanghai index, which stands for Shenzhen, too.
PositionScores assessDay (std::span<const v1::HisQuote> bars, double pe)
{
    const auto &day = bars.back(), &dayBefore = bars[bars.size() - 2];
    const auto lastFiveDays = bars.last (5), fiveDaysBefore = bars.last (6).first (5);
    constexpr double changeOfBestDay = 0.018;            // a larger one isn't worth more
    double netOfFiveDays = 0, usualVolume = 0;
    for (const auto& bar : lastFiveDays)
        netOfFiveDays += mainForceNetOf (bar);
    for (const auto& bar : fiveDaysBefore)
        usualVolume += static_cast<double> (bar.volume) / 5;
    const double amount = std::max (1.0, day.amount), volumeRatio = static_cast<double> (day.volume) / std::max (1.0, usualVolume);
    const double change = day.close / dayBefore.close - 1;
    const int volumeScore = volumeScoreOf (volumeRatio, change >= 0);
    return { .trend = trendOf (bars), .fundamentals = fundamentalsOf (pe), .sentiment = scoreOf (change / changeOfBestDay, 100),
             .balance = balanceOf (netOfFiveDays / amount), .purchase = purchaseOf (mainForceNetOf (day) / amount),
             .shanghaiVolume = volumeScore, .shenzhenVolume = volumeScore };
}

// How the market is assessed at this moment. Before today's first trade, the latest bar is that of the day before, which is assessed instead.
PositionScores assessNow (const Exchange& exchange)
{
    const auto shanghai = exchange.snapshot (shanghaiIndex), shenzhen = exchange.snapshot (shenzhenIndex);
    const auto bars = exchange.dayBars (shanghaiIndex, trendDays, exchange.now() + secondsPerDay);
    const bool hasTradeBegun = shanghai.quote.last > 0;
    if (! hasTradeBegun && bars.size() == trendDays)
        return assessDay (bars, shanghai.quote.pe);
    const double rising = shanghai.quote.rising + shenzhen.quote.rising, falling = shanghai.quote.falling + shenzhen.quote.falling;
    const double amount = std::max (1.0, shanghai.quote.amount + shenzhen.quote.amount);
    const auto netOfToday = static_cast<double> (shanghai.flows.mainForceNet + shenzhen.flows.mainForceNet);
    const auto netOfFiveDays = static_cast<double> (shanghai.flows.mainForceNet5Days + shenzhen.flows.mainForceNet5Days);
    return { .trend = trendOf (bars),
             .fundamentals = fundamentalsOf (shanghai.quote.pe),
             .sentiment = scoreOf ((rising - falling) / std::max (1.0, rising + falling), 100),
             .balance = balanceOf (netOfFiveDays / amount),
             .purchase = purchaseOf (netOfToday / amount),
             .shanghaiVolume = volumeScoreOf (shanghai.quote.volumeRatio, shanghai.quote.change >= 0),
             .shenzhenVolume = volumeScoreOf (shenzhen.quote.volumeRatio, shenzhen.quote.change >= 0) };
}

// Which part of one's money is well kept in shares, in tenths: what the four assessments say on average.
int tenthsOf (const PositionScores& s)
{
    const int money = s.balance + s.purchase + s.shanghaiVolume + s.shenzhenVolume;
    return std::clamp (static_cast<int> (std::lround (5 + (s.trend + s.fundamentals + s.sentiment + money) / 80.0)), 0, 10);
}
}

// How the market is assessed now. An assessment holds for five minutes.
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

// Which part of one's money was well kept in shares on each of the latest days. Once trade has begun, today takes the place of the earliest one.
std::vector<PositionWeight> PositionAdvice::weights (size_t days) const
{
    const auto today = exchange.currentDay();
    const auto bars = exchange.dayBars (shanghaiIndex, days + trendDays, today);         // today's isn't among them
    const auto quote = exchange.snapshot (shanghaiIndex).quote;
    const double latestPrice = quote.last > 0 ? quote.last : quote.previousClose;
    std::vector<PositionWeight> list;
    for (size_t i = trendDays; i < bars.size(); ++i)
    {
        const double pe = quote.pe * bars[i].close / latestPrice;        // as if the companies had earned the same then
        const auto scoresOfDay = assessDay (std::span (bars).first (i + 1), pe);
        list.push_back ({ bars[i].time + clock_times::close, tenthsOf (scoresOfDay) });
    }
    const bool hasTradeBegun = exchange.now() >= today + clock_times::open;
    if (hasTradeBegun)
        list.push_back ({ quote.time - quote.time % timeBetweenAdvice, tenthsOf (scores()) });
    if (list.size() > days)
        list.erase (list.begin());
    return list;
}
} // namespace market
