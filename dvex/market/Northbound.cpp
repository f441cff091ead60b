#include "Northbound.h"

#include <algorithm>
#include <cmath>

#include "ChartRecords.h"
#include "Random.h"

namespace market
{
// What foreign investors have traded through one channel of Stock Connect after each minute of today. They follow prices, and have their own will.
std::vector<NorthboundMinute> northboundMinutes (const Exchange& exchange, uint64_t seed, Channel channel)
{
    const bool isShanghai = channel == Channel::shanghai;
    const auto* sharesOfChannel = isShanghai ? "QZ885520" : "QZ885694";          // the sectors 沪股通 and 深股通
    const auto now = exchange.now(), day = exchange.currentDay();
    const auto key = randomBits (seed, isShanghai ? 0xb1 : 0xb2, static_cast<uint64_t> (day));
    const double partOfTrade = 0.08 + 0.06 * randomFraction (key), mood = 0.05 * randomNormal (randomBits (key));
    std::vector<NorthboundMinute> list;
    NorthboundMinute sum;
    double lean = mood;                                  // above 0, they buy more than they sell
    for (const auto& minute : exchange.minutes (sharesOfChannel, day).minutes)
    {
        if (minute.time > now)
            break;
        const auto random = randomBits (key, static_cast<uint64_t> (minute.time));
        lean = 0.95 * lean + 0.05 * (mood + 6 * (minute.price / minute.previousClose - 1)) + 0.012 * randomNormal (random);
        const double amount = std::floor (partOfTrade * minute.amount * (0.8 + 0.4 * randomFraction (randomBits (random))));
        const double bought = std::floor (amount * (0.5 + std::clamp (lean, -0.6, 0.6) / 2));
        sum.time = minute.time;
        sum.bought += bought;
        sum.sold += amount - bought;
        const double orderedOnly = std::floor (sum.bought * (0.03 + 0.02 * randomFraction (key, 1)));    // not traded yet, but it counts as used
        sum.used = sum.bought - sum.sold + orderedOnly;
        list.push_back (sum);
    }
    return list;
}

//======================================================================================================================
namespace
{
int scoreOf (double value, int most) { return static_cast<int> (std::lround (std::clamp (value, -1.0, 1.0) * most)); }

// Of the last `count` closes before the place `end`.
double average (const std::vector<double>& closes, size_t end, size_t count)
{
    double sum = 0;
    for (size_t i = end - count; i < end; ++i)
        sum += closes[i];
    return sum / static_cast<double> (count);
}

constexpr size_t trendDays = 20;
constexpr int64_t timeBetweenAdvice = 300;               // seconds

// 100 if an index and its average over 5 days are above its average over 20 days, -100 if both are below it. `end`: behind the last close.
int trendOf (const std::vector<double>& closes, size_t end)
{
    if (end < trendDays)
        return 0;
    const double slow = average (closes, end, trendDays), fast = average (closes, end, 5), close = closes[end - 1];
    if (close > slow && fast > slow)
        return 100;
    return close < slow && fast < slow ? -100 : 0;
}

std::vector<double> closesOf (const std::vector<v1::HisQuote>& bars)
{
    std::vector<double> closes;
    for (const auto& bar : bars)
        closes.push_back (bar.close);
    return closes;
}

int fundamentalsOf (double pe) { return pe > 0 ? scoreOf ((20 - pe) / 12, 100) : 0; }
int balanceOf (double netOfFiveDays) { return scoreOf (5 * netOfFiveDays, 25); }         // nets are parts of the day's amount
int purchaseOf (double net) { return scoreOf (20 * net, 25); }
int volumeOf (double ratio, bool rises) { return scoreOf ((ratio - 1) * (rises ? 2 : -2), 25); }

constexpr auto index = "SH000001", otherIndex = "SZ399106";

// How a day that is over is assessed, as far as the index alone tells. `pe` is the ratio of price to earnings at its close.
PositionScores scoresOf (const std::vector<v1::HisQuote>& bars, const std::vector<double>& closes, size_t day, double pe)
{
    const auto& bar = bars[day];
    double netOfFiveDays = 0, usualVolume = 0;
    for (size_t i = day - 4; i <= day; ++i)
        netOfFiveDays += mainForceNetOf (bars[i]);
    for (size_t i = day - 5; i < day; ++i)               // the average of the days before
        usualVolume += static_cast<double> (bars[i].volume) / 5;
    const double amount = std::max (1.0, bar.amount), change = closes[day] / closes[day - 1] - 1;
    const int byVolume = volumeOf (static_cast<double> (bar.volume) / std::max (1.0, usualVolume), change >= 0);
    return { .trend = trendOf (closes, day + 1), .fundamentals = fundamentalsOf (pe), .sentiment = scoreOf (change / 0.018, 100),
             .balance = balanceOf (netOfFiveDays / amount), .purchase = purchaseOf (mainForceNetOf (bar) / amount),
             .shanghaiVolume = byVolume, .shenzhenVolume = byVolume };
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
    const auto fiveMinutes = exchange.now() / timeBetweenAdvice;
    if (latestFiveMinutes == fiveMinutes)
        return latest;

    const auto shanghai = exchange.snapshot (index), shenzhen = exchange.snapshot (otherIndex);
    const auto bars = exchange.dayBars (index, trendDays, exchange.now() + secondsPerDay);
    const auto closes = closesOf (bars);
    const double rising = shanghai.quote.rising + shenzhen.quote.rising, falling = shanghai.quote.falling + shenzhen.quote.falling;
    const double amount = std::max (1.0, shanghai.quote.amount + shenzhen.quote.amount);
    const auto net = [&] (int64_t v1::FundFlow::* figure) { return static_cast<double> (shanghai.flows.*figure + shenzhen.flows.*figure) / amount; };
    const auto volume = [] (const v1::Dyna& quote) { return volumeOf (quote.volumeRatio, quote.change >= 0); };

    if (shanghai.quote.last == 0 && bars.size() == trendDays)                // nothing is known of the new day: the day before counts
        latest = scoresOf (bars, closes, bars.size() - 1, shanghai.quote.pe);
    else
        latest = { .trend = trendOf (closes, closes.size()),
                   .fundamentals = fundamentalsOf (shanghai.quote.pe),
                   .sentiment = scoreOf ((rising - falling) / std::max (1.0, rising + falling), 100),
                   .balance = balanceOf (net (&v1::FundFlow::mainForceNet5Days)),
                   .purchase = purchaseOf (net (&v1::FundFlow::mainForceNet)),
                   .shanghaiVolume = volume (shanghai.quote),
                   .shenzhenVolume = volume (shenzhen.quote) };
    latestFiveMinutes = fiveMinutes;
    return latest;
}

// Which part of one's money was well kept in shares on each of the latest days.
std::vector<PositionWeight> PositionAdvice::weights (size_t days) const
{
    const auto today = exchange.currentDay();
    const auto bars = exchange.dayBars (index, days + trendDays, today);
    const auto closes = closesOf (bars);
    const auto quote = exchange.snapshot (index).quote;
    const double latestPrice = quote.last > 0 ? quote.last : quote.previousClose;
    std::vector<PositionWeight> list;
    for (size_t i = trendDays; i < bars.size(); ++i)
    {
        const double pe = quote.pe * closes[i] / latestPrice;            // as if the companies had earned the same then
        list.push_back ({ bars[i].time + clock_times::close, tenthsOf (scoresOf (bars, closes, i, pe)) });
    }
    if (exchange.now() >= today + clock_times::open)     // today has begun
        list.push_back ({ quote.time / timeBetweenAdvice * timeBetweenAdvice, tenthsOf (scores()) });
    if (list.size() > days)
        list.erase (list.begin(), list.end() - static_cast<std::ptrdiff_t> (days));
    return list;
}
} // namespace market
