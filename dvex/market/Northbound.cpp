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
// Makes up how much more foreign investors buy than they sell in a minute: 1 if they only buy, -1 if they only sell. They buy more while prices rise.
double nextSurplus (double surplusBefore, double moodOfDay, double priceChange, uint64_t random)
{
    const double expectedSurplus = moodOfDay + 6 * priceChange;
    return 0.95 * surplusBefore + 0.05 * expectedSurplus + 0.012 * randomNormal (random);        // it follows slowly, and not quite steadily
}

// Adds the money that foreign investors traded in a minute to their purchases and sales of the day. The larger their `surplus`, the more they bought.
void addTrade (double traded, double surplus, NorthboundMinute& daySoFar)
{
    const double partBought = 0.5 + std::clamp (surplus, -0.6, 0.6) / 2;         // 20% to 80%
    const double bought = std::floor (traded * partBought);
    daySoFar.bought += bought;
    daySoFar.sold += traded - bought;
}
} // namespace

// Makes up what foreign investors have bought and sold through one channel of Stock Connect today, up to the end of each minute. While prices rise,
// they buy more than they sell.
std::vector<NorthboundMinute> northboundMinutes (const Exchange& exchange, uint64_t seed, Channel channel)
{
    const bool isShanghai = channel == Channel::shanghai;
    const auto* sharesOfChannel = isShanghai ? "QZ885520" : "QZ885694";          // the sector of all shares that can be traded through it
    const uint64_t subject = isShanghai ? 0xb1 : 0xb2;                           // of random numbers
    const auto now = exchange.now(), today = exchange.currentDay();
    const auto key = randomBits (seed, subject, static_cast<uint64_t> (today));
    const double foreignPart = 0.08 + 0.06 * randomFraction (key);               // of the money traded in these shares: 8% to 14%
    const double moodOfDay = 0.05 * randomNormal (randomBits (key));             // above 0, foreigners buy more than they sell
    const double partWaiting = 0.03 + 0.02 * randomFraction (key, 1);            // orders to buy that still wait, compared with purchases: 3% to 5%
    std::vector<NorthboundMinute> list;
    NorthboundMinute daySoFar;
    double surplus = moodOfDay;                          // of purchases over sales
    for (const auto& minute : exchange.minutes (sharesOfChannel, today).minutes)
    {
        if (minute.time > now)                           // still running
            break;
        const auto random = randomBits (key, static_cast<uint64_t> (minute.time));
        const double priceChange = minute.price / minute.previousClose - 1;
        surplus = nextSurplus (surplus, moodOfDay, priceChange, random);
        const double luck = 0.8 + 0.4 * randomFraction (randomBits (random));    // some minutes are busier than others
        const double traded = std::floor (foreignPart * minute.amount * luck);
        daySoFar.time = minute.time;
        addTrade (traded, surplus, daySoFar);
        const double ordersWaiting = std::floor (daySoFar.bought * partWaiting);
        daySoFar.quotaUsed = daySoFar.bought - daySoFar.sold + ordersWaiting;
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
int scoreBalance (double netOfFiveDays) { return scoreOf (5 * netOfFiveDays, 25); }         // nets are parts of the day's amount
int scorePurchase (double net) { return scoreOf (20 * net, 25); }
int scoreVolume (double ratio, bool isRising) { return scoreOf ((ratio - 1) * (isRising ? 2 : -2), 25); }

// Scores how much spoke for holding shares at the end of a past day, the last one of `bars`. These and the price-earnings ratio `pe` are those of the
// Shanghai index, which stands for Shenzhen, too.
PositionScores assessDay (std::span<const v1::HisQuote> bars, double pe)
{
    const auto &day = bars.back(), &dayBefore = bars[bars.size() - 2];
    const auto lastFiveDays = bars.last (5), fiveDaysBefore = bars.last (6).first (5);
    double netOfFiveDays = 0, usualVolume = 0;           // net: what the main force bought less what it sold
    for (const auto& bar : lastFiveDays)
        netOfFiveDays += mainForceNetOf (bar);
    for (const auto& bar : fiveDaysBefore)
        usualVolume += static_cast<double> (bar.volume) / 5;
    const double amount = std::max (1.0, day.amount), volumeRatio = static_cast<double> (day.volume) / std::max (1.0, usualVolume);
    const double change = day.close / dayBefore.close - 1;
    constexpr double changeForBestScore = 0.018;         // 1.8%
    const int volumeScore = scoreVolume (volumeRatio, change >= 0);
    return { .trend = scoreTrend (bars), .fundamentals = scoreFundamentals (pe), .sentiment = scoreOf (change / changeForBestScore, 100),
             .balance = scoreBalance (netOfFiveDays / amount), .purchase = scorePurchase (mainForceNetOf (day) / amount),
             .shanghaiVolume = volumeScore, .shenzhenVolume = volumeScore };
}

// Scores how much speaks for holding shares at this moment. Before today's first trade, the scores are those of the day before.
PositionScores assessNow (const Exchange& exchange)
{
    const auto shanghai = exchange.snapshot (shanghaiIndex), shenzhen = exchange.snapshot (shenzhenIndex);
    const auto bars = exchange.dayBars (shanghaiIndex, trendDays, exchange.now() + secondsPerDay);
    const bool hasTradeBegun = shanghai.quote.last > 0;  // else the latest bar is that of the day before
    if (! hasTradeBegun && bars.size() == trendDays)
        return assessDay (bars, shanghai.quote.pe);
    const double rising = shanghai.quote.rising + shenzhen.quote.rising, falling = shanghai.quote.falling + shenzhen.quote.falling;
    const double amount = std::max (1.0, shanghai.quote.amount + shenzhen.quote.amount);
    const auto netOfToday = static_cast<double> (shanghai.flows.mainForceNet + shenzhen.flows.mainForceNet);
    const auto netOfFiveDays = static_cast<double> (shanghai.flows.mainForceNet5Days + shenzhen.flows.mainForceNet5Days);
    return { .trend = scoreTrend (bars),
             .fundamentals = scoreFundamentals (shanghai.quote.pe),
             .sentiment = scoreOf ((rising - falling) / std::max (1.0, rising + falling), 100),
             .balance = scoreBalance (netOfFiveDays / amount),
             .purchase = scorePurchase (netOfToday / amount),
             .shanghaiVolume = scoreVolume (shanghai.quote.volumeRatio, shanghai.quote.change >= 0),
             .shenzhenVolume = scoreVolume (shenzhen.quote.volumeRatio, shenzhen.quote.change >= 0) };
}

// The advice that follows from the scores: how many tenths of one's money to hold in shares. If nothing speaks for or against them, it is half of it.
int advisedTenths (const PositionScores& s)
{
    const int money = s.balance + s.purchase + s.shanghaiVolume + s.shenzhenVolume;      // the fourth score from -100 to 100
    const double tenths = 5 + (s.trend + s.fundamentals + s.sentiment + money) / 80.0;
    return std::clamp (static_cast<int> (std::lround (tenths)), 0, 10);
}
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

// The advice at the end of each day before today, oldest first. The first bars only show the trend that led to the first of these days.
static std::vector<PositionWeight> adviceOfPastDays (std::span<const v1::HisQuote> bars, const v1::Dyna& presentQuote)
{
    const double latestPrice = presentQuote.last > 0 ? presentQuote.last : presentQuote.previousClose;
    std::vector<PositionWeight> list;
    for (size_t i = trendDays; i < bars.size(); ++i)
    {
        const auto& day = bars[i];
        const double peOfDay = presentQuote.pe * day.close / latestPrice;        // as if the companies had earned the same then
        list.push_back ({ day.time + clock_times::close, advisedTenths (assessDay (bars.first (i + 1), peOfDay)) });
    }
    return list;
}

// The advice on each of the latest days: how many tenths of one's money to hold in shares. Once trade has begun, today's comes last.
std::vector<PositionWeight> PositionAdvice::weights (size_t days) const
{
    const auto today = exchange.currentDay();
    const auto barsBeforeToday = exchange.dayBars (shanghaiIndex, trendDays + days, today);
    const auto quote = exchange.snapshot (shanghaiIndex).quote;
    auto list = adviceOfPastDays (barsBeforeToday, quote);
    const bool hasTradeBegun = exchange.now() >= today + clock_times::open;
    const auto timeOfLatestAdvice = quote.time - quote.time % timeBetweenAdvice;
    if (hasTradeBegun)
        list.push_back ({ timeOfLatestAdvice, advisedTenths (scores()) });
    if (list.size() > days)                              // with today's advice, there is one too many: the oldest goes
        list.erase (list.begin());
    return list;
}
} // namespace market
