// A whole day of many shares: trades, order books, minutes and bars agree from the opening to the close.
#include <dvex/market/DayPath.h>
#include <dvex/market/PeriodFlows.h>
#include <dvex/market/ShareFigures.h>

#include <algorithm>
#include <map>

#include "market_support.h"

using namespace market;
using namespace market_test;

TEST (MarketDay, TradesMakeMinutesAndMinutesTheBar)
{
    const Exchange exchange (settingsAt ("2024-05-10 15:31:00", 3));
    int64_t largest = 0;
    for (const auto& code : sampleOfShares (exchange, 5))
    {
        SCOPED_TRACE (code);
        const auto day = exchange.minutes (code, 0).minutes;
        const auto quote = exchange.snapshot (code).quote;
        if (day.empty())
            continue;
        struct Minute { int64_t volume = 0; double last = 0, high = 0, low = 1e9; };
        std::map<int64_t, Minute> minutes;
        int64_t count = 0;
        for (const auto& tick : exchange.ticks (code))
        {
            ASSERT_GE (tick.volume, 100);
            ASSERT_GE (tick.tradeCount, 1);
            ASSERT_LE (tick.tradeCount, tick.volume / 100);
            auto& minute = minutes[tick.auction ? tick.time < day[1].time - 60 ? day[0].time : tick.time : (tick.time + 59) / 60 * 60];
            minute.volume += tick.volume;
            minute.last = tick.price;
            minute.high = std::max (minute.high, tick.price);
            minute.low = std::min (minute.low, tick.price);
            count += tick.tradeCount;
            largest = std::max (largest, tick.volume);
        }
        EXPECT_EQ (count, quote.tradeCount);
        EXPECT_GT (quote.sharesPerTrade, 200) << "few trades are of a single hand";

        double amount = 0;
        for (const auto& minute : day)
        {
            amount += minute.amount;
            if (minute.volume == 0)
                continue;
            const auto& traded = minutes[minute.time];
            ASSERT_EQ (traded.volume, minute.volume) << timeText (minute.time);
            ASSERT_DOUBLE_EQ (traded.last, minute.close) << timeText (minute.time);
            ASSERT_DOUBLE_EQ (traded.high, minute.high) << timeText (minute.time);
            ASSERT_DOUBLE_EQ (traded.low, minute.low) << timeText (minute.time);
        }
        double traded = 0;
        for (const auto& entry : exchange.priceVolumes (code))
            traded += entry.price * static_cast<double> (entry.buy + entry.sell);
        const auto bar = exchange.bars (code, 5, 1, newest, Adjustment::none).back();
        EXPECT_NEAR (traded, bar.amount, 1e-9 * bar.amount + 0.01);
        EXPECT_NEAR (amount, bar.amount, 0.01);
        EXPECT_EQ (bar.close, day.back().close);
    }
    EXPECT_GT (largest, 100'000);
}

// Whoever trades takes what the order book offers: mostly at the price of the last trade, or the one beside it.
TEST (MarketDay, TradesTakeOrders)
{
    for (const auto* code : { "SH600519", "SH600000", "SZ000001", "SH688100", "SZ300800" })
    {
        Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
        int trades = 0, inBook = 0, near = 0;
        for (int i = 0; i < 600; ++i)
        {
            const auto before = exchange.snapshot (code);
            exchange.moveClock (exchange.now() + 3);
            const auto ticks = exchange.ticks (code, exchange.now() - 3);
            if (ticks.empty())
                continue;
            const auto& orders = before.orders;
            const auto at = [price = ticks.back().price] (double order) { return std::abs (order - price) < 1e-9; };
            ++trades;
            inBook += std::any_of (orders.bid, orders.bid + 5, at) || std::any_of (orders.ask, orders.ask + 5, at);
            near += at (before.quote.last) || at (orders.bid[0]) || at (orders.ask[0]) || at (orders.bid[1]) || at (orders.ask[1]);
        }
        EXPECT_GT (trades, 200) << code;
        EXPECT_GT (inBook, trades * 9 / 10) << code;
        EXPECT_GT (near, trades * 7 / 10) << code;
    }
}

// Most shares that reach a limit stay there, with a queue on one side of the book and nobody on the other.
TEST (MarketDay, LimitsHold)
{
    int reached = 0, held = 0, early = 0, late = 0;
    for (const uint64_t seed : { 1u, 2u, 3u })
    {
        Exchange exchange (settingsAt ("2024-05-10 10:00:00", seed));
        const auto& codes = exchange.findBlock ("qz_1_sec_8")->members;
        std::map<std::string, double> queues;
        for (const auto* time : { "10:00:00", "11:30:00", "14:30:00", "15:10:00" })
        {
            exchange.moveClock (parseTime ("2024-05-10 " + std::string (time)));
            const auto last = exchange.fieldValues (codes, 33), high = exchange.fieldValues (codes, 37), limit = exchange.fieldValues (codes, 216);
            for (size_t i = 0; i < codes.size(); ++i)
            {
                if (! (high[i] > limit[i] - 1e-6))
                    continue;
                ++reached;
                if (last[i] < limit[i] - 1e-6)
                    continue;
                ++held;
                ++(exchange.now() % 86400 < 4 * 3600 ? early : late);   // noon in Beijing
                const auto [quote, flows, orders, clears] = exchange.snapshot (codes[i]);
                EXPECT_EQ (orders.ask[0], 0) << codes[i];
                if (quote.low == quote.high)
                {
                    EXPECT_EQ (quote.outer, 0) << codes[i] << ": nobody sold there";
                }
                EXPECT_GT (orders.bidVolume[0], orders.bidVolume[1]) << codes[i];
            }
        }
    }
    EXPECT_GT (held, reached * 6 / 10);
    EXPECT_GT (early, late / 2);                                       // most get there in the morning
}

// Even when the day opened close to the limit.
TEST (MarketDay, MinutesOfLimitDaysMakeTheirBars)
{
    const Exchange exchange (settingsAt ("2024-05-10 15:31:00"));
    int days = 0;
    for (const auto& code : exchange.findBlock ("qz_1_sec_8")->members)
        for (const auto& bar : exchange.bars (code, 5, 60, newest, Adjustment::none))
        {
            const double limit = exchange.find (code)->limit, change = std::abs (bar.close / bar.previousClose - 1);
            if (change < limit - 0.002 || (bar.close != bar.high && bar.close != bar.low))
                continue;
            ++days;
            double amount = 0, high = 0, low = 1e9;
            for (const auto& minute : exchange.minutes (code, bar.time).minutes)
            {
                amount += minute.amount;
                high = std::max (high, minute.high);
                low = std::min (low, minute.low);
            }
            EXPECT_NEAR (amount, bar.amount, 0.01) << code << ' ' << dateText (bar.time);
            EXPECT_EQ (high, bar.high) << code << ' ' << dateText (bar.time);
            EXPECT_EQ (low, bar.low) << code << ' ' << dateText (bar.time);
        }
    EXPECT_GT (days, 1000);
}

// All days of the market count, whether a share traded on them or not, as in a chosen period.
TEST (MarketDay, FlowsOfSeveralDaysAreThoseOfThePeriod)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    const auto days = exchange.tradingDays();
    const auto today = std::ranges::find (days, exchange.currentDay());
    const std::pair<int, int64_t v1::FundFlow::*> figures[] { { 3, &v1::FundFlow::mainForceNet3Days },
                                                              { 5, &v1::FundFlow::mainForceNet5Days },
                                                              { 10, &v1::FundFlow::mainForceNet10Days } };
    for (const auto& [count, figure] : figures)
        for (const bool sectors : { false, true })
        {
            const auto first = *(today - (count - 1));
            const auto period = sectors ? exchange.periodFlows().ofSectors (first, *today) : exchange.periodFlows().ofShares (first, *today);
            ASSERT_GT (period.size(), sectors ? 300u : 4500u);
            for (const auto& [code, net] : period)
                EXPECT_EQ (exchange.snapshot (code).flows.*figure, net) << code << ' ' << count;
        }
}

TEST (MarketDay, QuietSharesTradeMoreOnSomeDaysThanOnOthers)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    int alike = 0;
    for (const auto* shares : { "SHind366", "SZI00132" })              // B shares
        for (const auto& code : exchange.findBlock (shares)->members)
        {
            const auto days = exchange.bars (code, 5, 20, newest, Adjustment::none);
            for (size_t i = 1; i < days.size(); ++i)
                alike += days[i].volume == days[i - 1].volume;
        }
    EXPECT_LT (alike, 10);
}

// The securities that examples use move much in the first hour, but seldom see the whole range of the day in it.
TEST (MarketDay, ADaysRangeIsSeldomKnownInTheFirstHour)
{
    const Exchange exchange (settingsAt ("2024-05-10 15:30:00"));
    for (const std::string code : { "SH600519", "SZ000002", "SH600000", "SZ000001" })
    {
        int highs = 0, lows = 0, both = 0;
        const auto days = exchange.bars (code, 5, 120, newest, Adjustment::none);
        for (const auto& bar : days)
        {
            double high = 0, low = 1e9;
            for (const auto& minute : exchange.minutes (code, bar.time).minutes)
                if (minute.time <= bar.time + 10 * 3600 + 1800)
                {
                    high = std::max (high, minute.high);
                    low = std::min (low, minute.low);
                }
            highs += high == bar.high;
            lows += low == bar.low;
            both += high == bar.high && low == bar.low;
        }
        EXPECT_LT (highs, 72) << code;
        EXPECT_LT (lows, 72) << code;
        EXPECT_LT (both, 36) << code;
    }
}

// Charts carry the newest ratio on by the change of the day, and then show what the quote says.
TEST (MarketDay, TheNewestRatioLeadsToThatOfTheQuote)
{
    for (const auto* time : { "2024-04-30 10:30:00", "2024-06-20 10:30:00" })    // days of reports and of dividends
    {
        const Exchange exchange (settingsAt (time));
        for (const auto& code : sampleOfShares (exchange, 11))
            if (const auto ratios = exchange.figures().priceEarnings (code, 1); ! ratios.empty())
            {
                const auto quote = exchange.snapshot (code).quote;
                EXPECT_NEAR (ratios[0].value * (1 + quote.changePercent / 100), quote.pe, 0.007) << code;
            }

        for (const auto& industry : exchange.sectorsOfType (v1::eBlockType::industry))
        {
            std::vector<double> ofMembers;                   // 估值方位 shows them beside that of their industry
            for (const auto& code : industry->members)
                if (const auto pe = exchange.figures().priceEarnings (code, 1); ! pe.empty() && pe[0].value > 0 && ! exchange.showsRareEvent (code))
                    ofMembers.push_back (pe[0].value);
            std::ranges::sort (ofMembers);
            const double median = (ofMembers.at ((ofMembers.size() - 1) / 2) + ofMembers.at (ofMembers.size() / 2)) / 2;
            EXPECT_EQ (exchange.figures().medianPriceEarnings (industry->code, 1).at (0).value, median) << time << industry->name;
        }
    }
}

// 昨收 on an ex-rights day can be worked out by hand from what F10 says that was paid.
TEST (MarketDay, PaymentsExplainThePriceOnExRightsDays)
{
    const Exchange exchange (settingsAt ("2026-12-24 10:30:00"));
    int checked = 0;
    for (const auto& code : sampleOfShares (exchange, 50))
    {
        const auto bars = exchange.bars (code, 5, 1000, newest, Adjustment::none);
        for (const auto& payment : exchange.dividends (code, 3))
        {
            const auto bar = std::ranges::find (bars, payment.day, &v1::HisQuote::time);
            if (bar == bars.begin() || bar == bars.end())
                continue;
            const double exact = (std::prev (bar)->close - payment.cash) / (1 + payment.newSharesPerTen / 10.0);
            EXPECT_NEAR (bar->previousClose, exact, 0.005001) << code << " " << dateText (payment.day);
            ++checked;
        }
    }
    EXPECT_GT (checked, 100);
}

// Nothing happens to a suspended share, but the days before stay known.
TEST (MarketDay, SuspensionsKeepWhatWasBefore)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    const std::string code = "SH600951";
    EXPECT_GT (exchange.snapshot (code).quote.previousClose, 0);

    // Investors from abroad hold as much on each day without trade as on the one before it.
    const auto held = exchange.figures().northbound (code);
    ASSERT_GT (held.size(), 20u);
    for (size_t i = held.size() - 9; i < held.size(); ++i)
        EXPECT_EQ (held[i].shares, held[held.size() - 10].shares) << dateText (held[i].day);
    EXPECT_NE (held[held.size() - 11].shares, held[held.size() - 10].shares);
    EXPECT_EQ (exchange.figures().newestHolding (code)->bought, 0);

    for (const auto& payment : exchange.dividends ("SH600767", 8))               // in 2022, the day before had no trade
        EXPECT_GT (payment.cash, 0) << dateText (payment.day);
}

// 投资日历 tells of the same days as the charts.
TEST (MarketDay, EventsStandWhereTheBarsHaveThem)
{
    const Exchange exchange (settingsAt ("2024-06-07 10:30:00"));
    std::array<int, 5> checked {};
    for (const auto& event : exchange.events (parseTime ("2024-05-06"), parseTime ("2024-06-07")))
    {
        using Kind = CompanyEvent::Kind;
        if (checked[static_cast<size_t> (event.kind)]++ > 20 || event.kind == Kind::report)
            continue;
        const auto bars = exchange.bars (event.code, 5, 2, event.day + secondsPerDay, Adjustment::none);
        const bool traded = ! bars.empty() && bars.back().time == event.day;
        EXPECT_TRUE (event.kind == Kind::exRights || traded == (event.kind != Kind::suspension)) << event.code << " " << dateText (event.day);
        if (event.kind == Kind::resumption)
        {
            EXPECT_EQ (tradingDayNumber (event.day) - tradingDayNumber (bars.front().time) - 1, event.daysSuspended) << event.code;
        }
        else if (event.kind == Kind::exRights)
        {
            EXPECT_EQ (exchange.dividends (event.code, 1).at (0).day, event.day) << event.code;
        }
    }
    EXPECT_GT (checked[0], 20);
    EXPECT_GT (checked[2], 5);
    EXPECT_GT (checked[3], 5);
}

// A file may say that a day's trades cost less than they can have cost at its prices.
TEST (MarketDay, NoLotCostsLessThanTheLowestPriceOfItsMinute)
{
    const DayBar bar { .traded = true, .open = 1000, .high = 1001, .low = 1000, .close = 1000, .lots = 3, .amount = 2990 };
    for (uint64_t seed = 0; seed < 50; ++seed)
    {
        const DayPath day (bar, seed, {}, DayPath::Kind::share);
        for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
            EXPECT_GE (day[minute].amount, int64_t { day[minute].low } * day[minute].lots) << seed;
    }
}
