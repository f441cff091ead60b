// One security, one truth: quote, minutes, ticks, prices, order book and bars tell the same story, for any seed.
#include "market_support.h"

#include <set>

using namespace market;
using namespace market_test;

namespace
{
struct Moment_ { const char* time; uint64_t seed; };

class OneTruth : public ::testing::TestWithParam<Moment_>
{
protected:
    Exchange exchange { settingsAt (GetParam().time, GetParam().seed) };
};

// A price is a whole number of its smallest steps.
bool isMultipleOf (double price, int decimals)
{
    const double steps = price * (decimals == 3 ? 1000 : 100);
    return std::abs (steps - std::round (steps)) < 1e-6;
}
} // namespace

TEST_P (OneTruth, MinutesMakeTheQuote)
{
    for (const auto& code : sampleOfShares (exchange, 61))
    {
        SCOPED_TRACE (code);
        const auto snapshot = exchange.snapshot (code);
        const auto& q = snapshot.quote;
        const auto day = exchange.minutes (code, 0);
        if (q.last == 0)
        {
            EXPECT_TRUE (day.minutes.empty());
            continue;
        }
        ASSERT_FALSE (day.minutes.empty());
        double high = 0, low = 1e9, amount = 0;
        int64_t volume = 0, time = 0;
        for (const auto& m : day.minutes)
        {
            EXPECT_GT (m.time, time);
            time = m.time;
            EXPECT_LE (m.low, std::min (m.open, m.close));
            EXPECT_GE (m.high, std::max (m.open, m.close));
            high = std::max (high, m.high);
            low = std::min (low, m.low);
            volume += m.volume;
            amount += m.amount;
            if (hasFlows (m))
            {
                EXPECT_NEAR (flowSum (m), amount, 0.01);
            }
        }
        const auto& last = day.minutes.back();
        EXPECT_DOUBLE_EQ (day.minutes.front().open, q.open);
        EXPECT_DOUBLE_EQ (last.close, q.last);
        EXPECT_DOUBLE_EQ (high, q.high);
        EXPECT_DOUBLE_EQ (low, q.low);
        EXPECT_EQ (volume, q.volume);
        EXPECT_NEAR (amount, q.amount, 0.001);
        EXPECT_DOUBLE_EQ (day.head.previousClose, q.previousClose);
        if (hasFlows (last))
        {
            EXPECT_EQ (mainForceNet (last), static_cast<double> (snapshot.flows.mainForceNet));
        }
    }
}

TEST_P (OneTruth, TicksAndPricesMakeTheQuote)
{
    for (const auto& code : sampleOfShares (exchange, 61))
    {
        SCOPED_TRACE (code);
        const auto q = exchange.snapshot (code).quote;
        int64_t volume = 0, count = 0, time = 0;
        double high = 0, low = 1e9, last = 0;
        for (const auto& tick : exchange.ticks (code))
        {
            EXPECT_GT (tick.time, time);
            time = tick.time;
            EXPECT_GT (tick.volume, 0);
            volume += tick.volume;
            count += tick.tradeCount;
            high = std::max (high, tick.price);
            low = std::min (low, tick.price);
            last = tick.price;
        }
        EXPECT_LE (time, exchange.now());
        EXPECT_EQ (volume, q.volume);
        EXPECT_EQ (count, q.tradeCount);
        EXPECT_DOUBLE_EQ (last, q.last);

        double buy = 0, sell = 0, amount = 0, price = 0;
        for (const auto& entry : exchange.priceVolumes (code))
        {
            EXPECT_GT (entry.price, price);
            price = entry.price;
            EXPECT_EQ (entry.neutral, 0);
            buy += static_cast<double> (entry.buy);
            sell += static_cast<double> (entry.sell);
            amount += entry.price * static_cast<double> (entry.buy + entry.sell);
        }
        EXPECT_EQ (buy, q.outer);
        EXPECT_EQ (sell, q.inner);
        EXPECT_EQ (buy + sell, static_cast<double> (q.volume));
        EXPECT_NEAR (amount, q.amount, 1e-9 * q.amount + 0.01);
        if (q.last > 0)
        {
            EXPECT_DOUBLE_EQ (high, q.high);
            EXPECT_DOUBLE_EQ (low, q.low);
            EXPECT_DOUBLE_EQ (price, q.high);
            EXPECT_DOUBLE_EQ (exchange.priceVolumes (code).front().price, q.low);
        }
        // The ticks after a given time are the end of all ticks.
        const auto middle = exchange.now() - 600;
        const auto all = exchange.ticks (code), late = exchange.ticks (code, middle);
        const auto from = std::find_if (all.begin(), all.end(), [&] (const v1::Tick& t) { return t.time > middle; });
        ASSERT_EQ (late.size(), static_cast<size_t> (all.end() - from));
        EXPECT_TRUE (std::equal (late.begin(), late.end(), from, [] (const v1::Tick& a, const v1::Tick& b)
                                 { return a.time == b.time && a.price == b.price && a.volume == b.volume
                                     && a.tradeCount == b.tradeCount; }));
    }
}

TEST_P (OneTruth, QuotesFollowFromTheirFigures)
{
    for (const auto& code : sampleOfShares (exchange, 23))
    {
        SCOPED_TRACE (code);
        const auto* info = exchange.find (code);
        const auto snapshot = exchange.snapshot (code);
        const auto& q = snapshot.quote;
        const double step = info->decimals == 3 ? 0.001 : 0.01;
        EXPECT_GT (q.previousClose, 0);
        EXPECT_NEAR (q.limitUp, std::floor (q.previousClose / step * (1 + info->limit) + 0.5 + 1e-6) * step, 1e-6);
        EXPECT_NEAR (q.limitDown, std::max (1.0, std::floor (q.previousClose / step * (1 - info->limit) + 0.5 + 1e-6)) * step, 1e-6);
        if (q.last == 0)
            continue;
        for (const double price : { q.last, q.open, q.high, q.low, q.previousClose })
            EXPECT_TRUE (isMultipleOf (price, info->decimals)) << price;
        EXPECT_LE (q.limitDown - 1e-9, q.low);
        EXPECT_LE (q.low, std::min ({ q.open, q.last, q.averagePrice + 1e-9 }));
        EXPECT_GE (q.high, std::max ({ q.open, q.last, q.averagePrice - 1e-9 }));
        EXPECT_GE (q.limitUp + 1e-9, q.high);
        EXPECT_DOUBLE_EQ (q.change, q.last - q.previousClose);
        EXPECT_NEAR (q.changePercent, 100 * (q.last / q.previousClose - 1), 1e-9);
        EXPECT_NEAR (q.amplitude, 100 * (q.high - q.low) / q.previousClose, 1e-9);
        const auto days = exchange.bars (code, 5, 4, newest, Adjustment::forward);
        EXPECT_NEAR (q.change3Days, days.size() == 4 ? q.last / days[0].close - 1 : 0, 1e-6);
        if (const auto minutes = exchange.minutes (code, 0).minutes; minutes.size() > 6 && minutes.size() <= 241)        // no after-hours trade yet
        {
            for (const auto& [change, ago] : { std::pair { q.change1Minute, 1 }, std::pair { q.change5Minutes, 5 } })
            {
                const auto* ends = &minutes[minutes.size() - 1 - static_cast<size_t> (ago)];
                const double before = ends[-1].price, after = ends->price, then = q.last / (1 + change);
                EXPECT_GE (then, std::min (before, after) - 1e-6);
                EXPECT_LE (then, std::max (before, after) + 1e-6);
            }
        }
        EXPECT_NEAR (q.turnover, 100 * static_cast<double> (q.volume) / q.circulatingShares, 1e-9);
        EXPECT_DOUBLE_EQ (q.totalValue, q.last * q.totalShares);
        EXPECT_DOUBLE_EQ (q.circulatingValue, q.last * q.circulatingShares);
        EXPECT_LE (q.circulatingShares, q.totalShares);
        EXPECT_EQ (q.circulatingShares, exchange.circulatingSharesOn (code, exchange.now()));

        // The order book stands around the last price; at a limit one side is empty.
        const auto& o = snapshot.orders;
        const bool top = q.last >= q.limitUp - 1e-9, bottom = q.last <= q.limitDown + 1e-9;
        EXPECT_EQ (o.ask[0] == 0, top);
        EXPECT_EQ (o.bid[0] == 0, bottom);
        double bids = 0, asks = 0;
        for (int i = 0; i < 5; ++i)
        {
            bids += static_cast<double> (o.bidVolume[i]);
            asks += static_cast<double> (o.askVolume[i]);
            EXPECT_EQ (o.bid[i] > 0, o.bidVolume[i] > 0);
            if (i > 0 && o.bid[i] > 0)
            {
                EXPECT_LT (o.bid[i], o.bid[i - 1]);
            }
            if (i > 0 && o.ask[i] > 0)
            {
                EXPECT_GT (o.ask[i], o.ask[i - 1]);
            }
        }
        if (! top && ! bottom)
        {
            EXPECT_LT (o.bid[0], o.ask[0]);
            EXPECT_LE (o.bid[0], q.last);
            EXPECT_GE (o.ask[0], q.last);
        }
        EXPECT_NEAR (o.orderRatio, 100 * (bids - asks) / (bids + asks), 1e-9);
        EXPECT_EQ (o.orderDifference, bids - asks);

        const auto& f = snapshot.flows;
        EXPECT_EQ (f.mainForceIn, f.superLarge.in + f.large.in);
        EXPECT_EQ (f.mainForceNet, f.mainForceIn - f.mainForceOut);
        if (info->type == 9)
        {
            EXPECT_EQ (static_cast<double> (f.superLarge.total() + f.large.total() + f.medium.total() + f.small.total()),
                std::floor (q.amount));
        }
        else
            EXPECT_EQ (f.mainForceIn + f.mainForceOut, 0);
    }
}

TEST_P (OneTruth, PastDaysAddUp)
{
    auto codes = sampleOfShares (exchange, 211);
    codes.insert (codes.end(), { "SH000001", "SZ399006", "QZ885301", "QZ882001", "SH000003" });
    for (const auto& code : codes)
    {
        const auto* info = exchange.find (code);
        const auto bars = exchange.bars (code, 5, 120, newest, Adjustment::none);
        const auto days = exchange.minuteDays (code);
        const std::set<int64_t> known (days.begin(), days.end());
        for (size_t i = 0; i < bars.size(); i += i + 9 < bars.size() ? size_t { 9 } : size_t { 1 })   // every ninth day, and the newest ones
        {
            const auto& bar = bars[i];
            SCOPED_TRACE (code + " " + dateText (bar.time));
            EXPECT_TRUE (known.contains (bar.time));
            EXPECT_LE (bar.low, std::min ({ bar.open, bar.close, bar.averagePrice }));
            EXPECT_GE (bar.high, std::max ({ bar.open, bar.close, bar.averagePrice }));
            const auto day = exchange.minutes (code, bar.time);
            ASSERT_FALSE (day.minutes.empty());
            if (bar.time < exchange.currentDay())
            {
                EXPECT_EQ (day.minutes.size(), info->isSciTechInno() ? 267u : 241u);
            }
            EXPECT_EQ (day.minutes.front().time, bar.time + 34200);
            double high = 0, low = 1e9, amount = 0, afterHours = 0;
            int64_t volume = 0;
            const v1::HisQuote* lastTraded = nullptr;
            for (const auto& m : day.minutes)
            {
                high = std::max (high, m.high);
                low = std::min (low, m.low);
                amount += m.amount;
                volume += m.volume;
                afterHours += m.afterHoursAmount;
                if (m.time <= bar.time + 54000)
                    lastTraded = &m;
            }
            EXPECT_DOUBLE_EQ (day.minutes.front().open, bar.open);
            EXPECT_DOUBLE_EQ (day.minutes.back().close, bar.close);
            EXPECT_DOUBLE_EQ (high, bar.high);
            EXPECT_DOUBLE_EQ (low, bar.low);
            EXPECT_NEAR (amount, bar.amount, 0.01);
            EXPECT_NEAR (afterHours, bar.afterHoursAmount, 0.01);
            EXPECT_NEAR (static_cast<double> (volume), static_cast<double> (bar.volume), info->isIndex() ? 100 : 0);
            EXPECT_DOUBLE_EQ (day.head.previousClose, bar.previousClose);
            const bool areShownFlows = info->type != 10 && code != "SH000003";   // neither of B shares nor of their index
            EXPECT_EQ (hasFlows (bar), areShownFlows);
            EXPECT_EQ (hasFlows (*lastTraded), areShownFlows);
            if (hasFlows (bar) && info->type == 9)
            {
                EXPECT_EQ (flowSum (bar), std::floor (bar.amount));
                EXPECT_EQ (mainForceNet (*lastTraded), mainForceNet (bar));
            }
        }
    }
}

// Most orders are still there three seconds later.
TEST (MarketOrders, CarryOver)
{
    Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    for (const auto* code : { "SH600000", "SH600519", "SZ300800" })
    {
        auto before = exchange.snapshot (code).orders;
        int kept = 0, levels = 0;
        for (int i = 1; i <= 20; ++i)
        {
            exchange.moveClock (exchange.now() + 3);
            const auto orders = exchange.snapshot (code).orders;
            for (size_t level = 0; level < 5; ++level)
                for (size_t old = 0; old < 5; ++old)
                    if (orders.bid[level] == before.bid[old])
                    {
                        ++levels;
                        kept += orders.bidVolume[level] == before.bidVolume[old];
                    }
            EXPECT_LT (std::abs (orders.orderRatio - before.orderRatio), 45) << code;
            before = orders;
        }
        EXPECT_GT (levels, 60) << code;
        EXPECT_GT (kept, levels / 2) << code;
    }
}

INSTANTIATE_TEST_SUITE_P (Market, OneTruth,
                          ::testing::Values (Moment_ { "2024-05-10 10:30:00", 1 }, Moment_ { "2024-05-10 10:47:32", 2 },
                              Moment_ { "2025-07-22 09:27:00", 3 },
                                             Moment_ { "2023-11-01 14:58:10", 4 }, Moment_ { "2026-12-24 15:12:00", 99 },
                                                 Moment_ { "2024-02-19 08:00:00", 5 }),
                          [] (const auto& place) { return "Seed" + std::to_string (place.param.seed); });
