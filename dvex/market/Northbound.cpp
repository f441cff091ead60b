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
// Makes up how much more foreign investors buy than they sell in a minute: 1 if they only buy, -1 if they only sell.
double nextSurplus (double surplusBefore, double usualSurplus, const v1::HisQuote& minute, uint64_t keyOfDay)
{
    const double priceChange = minute.price / minute.previousClose - 1;
    const double expectedSurplus = usualSurplus + 6 * priceChange;
    const double luck = randomNormal (keyOfDay, static_cast<uint64_t> (minute.time));
    return 0.95 * surplusBefore + 0.05 * expectedSurplus + 0.012 * luck;
}

// Makes up how much money foreign investors trade in a minute: about a tenth of what everybody trades.
double drawTrade (const v1::HisQuote& minute, uint64_t keyOfDay)
{
    const double usualPart = 0.08 + 0.06 * randomFraction (keyOfDay);
    const double luck = 0.8 + 0.4 * randomFraction (randomBits (randomBits (keyOfDay, static_cast<uint64_t> (minute.time))));
    return std::floor (usualPart * minute.amount * luck);
}

// Adds what foreign investors buy and sell in a minute to their trade of the day.
void addMinute (const v1::HisQuote& minute, double surplus, uint64_t keyOfDay, NorthboundMinute& total)
{
    const double traded = drawTrade (minute, keyOfDay);
    const double partBought = 0.5 + std::clamp (surplus, -0.6, 0.6) / 2;
    const double bought = std::floor (traded * partBought);
    total.time = minute.time;
    total.bought += bought;
    total.sold += traded - bought;
    const double partWaiting = 0.03 + 0.02 * randomFraction (keyOfDay, 1);
    const double ordersWaiting = std::floor (total.bought * partWaiting);
    total.netWithOpenOrders = total.bought - total.sold + ordersWaiting;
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
        sum += figure (day);
    return sum;
}

double averageClose (std::span<const v1::HisQuote> days)
{
    return sumOf (days, [] (const auto& day) { return day.close; }) / static_cast<double> (days.size());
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
int scoreChange (double change) { return scoreOf (change / 0.018, 100); }                   // the best score from 1.8% on

// Scores how much spoke for holding shares at the end of a past day, the last one of `bars`.
PositionScores assessDay (std::span<const v1::HisQuote> bars, double pe)
{
    const auto &day = bars.back(), &dayBefore = bars[bars.size() - 2];
    const double change = day.close / dayBefore.close - 1, amount = std::max (1.0, day.amount);
    const double usualVolume = sumOf (bars.last (6).first (5), [] (const auto& bar) { return static_cast<double> (bar.volume) / 5; });
    const double netOfFiveDays = sumOf (bars.last (5), [] (const auto& bar) { return mainForceNetOf (bar); });
    const double volumeRatio = static_cast<double> (day.volume) / std::max (1.0, usualVolume);
    const int volumeScore = scoreVolume (volumeRatio, change >= 0);
    return { .trend = scoreTrend (bars), .fundamentals = scoreFundamentals (pe), .sentiment = scoreChange (change),
             .balance = scoreBalance (netOfFiveDays / amount), .purchase = scorePurchase (mainForceNetOf (day) / amount),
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
             .balance = scoreBalance (netOfFiveDays / amount), .purchase = scorePurchase (netOfToday / amount),
             .shanghaiVolume = scoreVolume (shanghai.quote.volumeRatio, shanghai.quote.change >= 0),
             .shenzhenVolume = scoreVolume (shenzhen.quote.volumeRatio, shenzhen.quote.change >= 0) };
}

// How many tenths of one's money to hold in shares: 5 if as much speaks for them as against them.
int advisedTenths (const PositionScores& s)
{
    constexpr double pointsPerTenth = 80;
    const int points = s.trend + s.fundamentals + s.sentiment + s.balance + s.purchase + s.shanghaiVolume + s.shenzhenVolume;
    const double tenths = 5 + points / pointsPerTenth;
    return std::clamp (static_cast<int> (std::lround (tenths)), 0, 10);
}
} // namespace

// Makes up what foreign investors have bought and sold in Shanghai or Shenzhen today, minute by minute.
std::vector<NorthboundMinute> northboundMinutes (const Exchange& exchange, uint64_t seed, Channel channel)
{
    const bool isShanghai = channel == Channel::shanghai;
    const auto* sharesOpenToForeigners = isShanghai ? "QZ885520" : "QZ885694";
    const auto now = exchange.now(), today = exchange.currentDay();
    const auto keyOfDay = randomBits (seed, isShanghai ? 0xb1 : 0xb2, static_cast<uint64_t> (today));
    const auto trade = exchange.minutes (sharesOpenToForeigners, today);
    std::vector<NorthboundMinute> list;
    NorthboundMinute total;
    const double usualSurplus = 0.05 * randomNormal (randomBits (keyOfDay));
    double surplus = usualSurplus;
    for (const auto& minute : trade.minutes)
    {
        if (minute.time > now)
            break;
        surplus = nextSurplus (surplus, usualSurplus, minute, keyOfDay);
        addMinute (minute, surplus, keyOfDay, total);
        list.push_back (total);
    }
    return list;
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

// The advice at the end of each day, oldest first. The first days only serve to find the trend.
static std::vector<PositionWeight> adviceOfPastDays (std::span<const v1::HisQuote> days, const v1::Dyna& quote)
{
    const double latestPrice = quote.last > 0 ? quote.last : quote.previousClose;
    std::vector<PositionWeight> list;
    for (size_t i = trendDays; i < days.size(); ++i)
    {
        const double priceEarningsRatio = quote.pe * days[i].close / latestPrice;
        const auto scores = assessDay (days.first (i + 1), priceEarningsRatio);
        list.push_back ({ days[i].time + clock_times::close, advisedTenths (scores) });
    }
    return list;
}

// How many tenths of one's money to hold in shares, on each of the latest days.
std::vector<PositionWeight> PositionAdvice::weights (size_t days) const
{
    const auto today = exchange.currentDay();
    const auto pastDays = exchange.dayBars (shanghaiIndex, trendDays + days, today);
    const auto quote = exchange.snapshot (shanghaiIndex).quote;
    auto list = adviceOfPastDays (pastDays, quote);
    const bool hasTradeBegun = exchange.now() >= today + clock_times::open;
    const auto timeOfLatestAdvice = quote.time - quote.time % timeBetweenAdvice;
    if (hasTradeBegun)
        list.push_back ({ timeOfLatestAdvice, advisedTenths (scores()) });
    if (list.size() > days)
        list.erase (list.begin());
    return list;
}
} // namespace market
