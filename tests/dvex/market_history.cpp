// Bars of all periods, ex-rights days, the securities that examples use, histories from files and trades from outside.
#include <dvex/market/Articles.h>
#include <dvex/market/BlockDays.h>
#include <dvex/market/Calendar.h>
#include <dvex/market/Company.h>
#include <dvex/market/LimitUps.h>

#include "market_support.h"

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

using namespace market;
using namespace market_test;

namespace
{
std::vector<v1::HisQuote> barsOf (const Exchange& exchange, const std::string& code, int period, size_t count,
    Adjustment adjustment = Adjustment::none)
{
    return exchange.bars (code, period, count, newest, adjustment);
}
} // namespace

TEST (MarketCalendar, KnowsTradingDaysWithoutATimeZone)
{
    const char* zone = std::getenv ("TZ");
    const std::string before = zone == nullptr ? "" : zone;
    setenv ("TZ", "America/New_York", 1);
    tzset();
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    const auto days = exchange.tradingDays();
    const auto isDay = [&] (const char* date) { return std::binary_search (days.begin(), days.end(), parseTime (date)); };
    EXPECT_EQ (exchange.currentDay(), 1715270400);
    EXPECT_EQ (timeText (1715308200), "2024-05-10 10:30:00");
    EXPECT_TRUE (isDay ("2024-05-10") && isDay ("2024-02-08") && isDay ("2023-12-29") && isDay ("2024-12-31"));
    for (const auto* closed : { "2024-05-11", "2024-05-01", "2024-02-12", "2024-10-07", "2023-01-25", "2025-01-02" })
        EXPECT_FALSE (isDay (closed)) << closed;
    EXPECT_NEAR (static_cast<double> (days.front()), static_cast<double> (parseTime ("2014-05-10")), 5 * 86400);
    EXPECT_TRUE (exchange.isTrading (parseTime ("2024-05-10 09:15:00")) && exchange.isTrading (parseTime ("2024-05-10 14:59:59")));
    EXPECT_FALSE (exchange.isTrading (parseTime ("2024-05-10 11:30:00")) || exchange.isTrading (parseTime ("2024-05-11 10:00:00")));
    if (zone == nullptr)
        unsetenv ("TZ");
    else
        setenv ("TZ", before.c_str(), 1);
    tzset();

    for (const auto* text : { "2024-02-30", "2024-5-1", "", "2024-05-10 24:00:00", "20241301", "2024-05-10x", "2024-05-10 10:30" })
        EXPECT_EQ (parseTime (text), 0) << text;
    EXPECT_EQ (parseTime ("20240510"), parseTime ("2024-05-10 00:00:00"));
}

TEST (MarketCalendar, RestsForAWeekAtEachSpringFestival)
{
    for (int year = 2010; year <= 2040; ++year)
    {
        int64_t longest = 0;
        for (int day = tradingDayNumber (timeOfDate (year, 1, 15)); midnightOf (day) < timeOfDate (year, 3, 1); ++day)
            longest = std::max (longest, midnightOf (day + 1) - midnightOf (day));
        EXPECT_GT (longest, 7 * secondsPerDay) << year;
    }
}

TEST (MarketHistory, LongerPeriodsAreMadeOfShorterOnes)
{
    const Exchange exchange (settingsAt ("2024-05-10 13:42:10", 6));
    for (const auto* code : { "SH600000", "SH688100", "SZ200950", "SH000001", "QZ885301" })
    {
        SCOPED_TRACE (code);
        const auto one = barsOf (exchange, code, 0, 100000), days = barsOf (exchange, code, 5, 100000);
        const std::pair<int, int> groups[] = { { 1, 5 }, { 2, 15 }, { 3, 30 }, { 4, 60 } };
        for (const auto& [period, length] : groups)
        {
            std::map<int64_t, v1::HisQuote> longer;
            for (const auto& bar : barsOf (exchange, code, period, 100000))
                longer[bar.time] = bar;
            // Add up the one-minute bars of the newest days.
            std::map<int64_t, std::pair<int64_t, double>> sums;
            for (const auto& bar : one)
            {
                const auto second = bar.time - beijingMidnight (bar.time);
                const auto minute = second <= 41400 ? (second - 34200) / 60 : (second - 46800) / 60 + 120;
                const auto end = (minute + length - 1) / length * length;
                auto& sum = sums[beijingMidnight (bar.time) + (end <= 120 ? 34200 + end * 60 : 46800 + (end - 120) * 60)];
                sum.first += bar.volume;
                sum.second = bar.close;
            }
            for (const auto& [time, sum] : sums)
            {
                ASSERT_TRUE (longer.contains (time)) << timeText (time);
                EXPECT_EQ (longer[time].volume, sum.first) << timeText (time);
                EXPECT_EQ (longer[time].close, sum.second) << timeText (time);
            }
        }
        std::map<int64_t, int64_t> volumes;
        std::map<int64_t, int> counts;
        for (const auto& bar : one)
        {
            volumes[beijingMidnight (bar.time)] += bar.volume;
            ++counts[beijingMidnight (bar.time)];
        }
        for (auto day = days.end() - 10; day != days.end(); ++day)
        {
            EXPECT_NEAR (static_cast<double> (volumes[day->time]), static_cast<double> (day->volume),
                exchange.find (code)->isIndex() ? 100 : 0);
            EXPECT_EQ (counts[day->time], day->time == exchange.currentDay() ? 163 : 240);
        }
        for (const int period : { 6, 7, 8 })
        {
            const auto longer = barsOf (exchange, code, period, 100000);
            int64_t sum = 0, daySum = 0;
            for (const auto& bar : longer)
                sum += bar.volume;
            for (const auto& bar : days)
                daySum += bar.volume;
            EXPECT_EQ (sum, daySum);
            EXPECT_EQ (longer.back().time, days.back().time);
            EXPECT_EQ (longer.back().close, days.back().close);
        }
    }
}

TEST (MarketHistory, IsReadInPieces)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    for (const int period : { 0, 4, 5, 6 })
    {
        const auto all = barsOf (exchange, "SZ000002", period, 1000000);
        bool earlier = false;
        const auto last = exchange.bars ("SZ000002", period, 300, newest, Adjustment::none, &earlier);
        EXPECT_TRUE (earlier);
        ASSERT_EQ (last.size(), 300u);
        const auto before = exchange.bars ("SZ000002", period, 100, last.front().time, Adjustment::none, &earlier);
        ASSERT_EQ (before.size(), 100u);
        for (size_t i = 0; i < 400; ++i)
            EXPECT_EQ (std::memcmp (&all[all.size() - 400 + i], i < 100 ? &before[i] : &last[i - 100], sizeof (v1::HisQuote)),
                0) << period << " " << i;
        exchange.bars ("SZ000002", period, all.size(), newest, Adjustment::none, &earlier);
        EXPECT_FALSE (earlier);
        EXPECT_TRUE (exchange.bars ("SZ000002", period, 10, all.front().time, Adjustment::none, &earlier).empty());
        EXPECT_FALSE (earlier);
    }
    EXPECT_GE (barsOf (exchange, "SZ000002", 5, 1000000).size(), 2350u);
    EXPECT_TRUE (exchange.minutes ("SZ000002", parseTime ("2022-05-10")).minutes.empty());
}

TEST (MarketHistory, ASectorBeginsItsDayAtTheCloseBefore)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    const auto* sector = "QZ881140";
    const auto day = parseTime ("2024-04-18"), nextDay = parseTime ("2024-04-19");
    exchange.minutes (sector, nextDay);                          // whoever goes back day by day asks for the later one first
    const double previousClose = exchange.minutes (sector, day).head.previousClose;
    EXPECT_EQ (previousClose, exchange.dayBars (sector, 1, day).back().close);
}

TEST (MarketHistory, AdjustedPricesHaveNoJump)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    const auto plain = barsOf (exchange, "SH600000", 5, 100000),
        forward = barsOf (exchange, "SH600000", 5, 100000, Adjustment::forward),
               backward = barsOf (exchange, "SH600000", 5, 100000, Adjustment::backward);
    ASSERT_EQ (plain.size(), forward.size());
    EXPECT_EQ (plain.back().close, forward.back().close);
    EXPECT_EQ (plain.front().close, backward.front().close);
    EXPECT_NE (plain.front().close, forward.front().close);

    std::vector<size_t> exDays;
    for (size_t i = 1; i < plain.size(); ++i)
    {
        if (std::abs (plain[i].previousClose - plain[i - 1].close) > 1e-9)
            exDays.push_back (plain.size() - 1 - i);
        EXPECT_NEAR (forward[i].previousClose, forward[i - 1].close, 1e-9);
        EXPECT_NEAR (backward[i].previousClose, backward[i - 1].close, 1e-9);
        EXPECT_NEAR (forward[i].close / forward[i].previousClose, plain[i].close / plain[i].previousClose, 1e-9);
    }
    ASSERT_GE (exDays.size(), 2u);
    EXPECT_EQ (exDays.back(), 60u);
    EXPECT_EQ (exDays[exDays.size() - 2], 300u);

    // Only the bonus changes the capital, by three new shares for ten.
    const auto at = [&] (size_t daysAgo) { return exchange.circulatingSharesOn ("SH600000", plain[plain.size() - 1 - daysAgo].time); };
    EXPECT_EQ (at (0), at (299));
    EXPECT_EQ (at (300), at (0));
    EXPECT_NEAR (at (300) / at (301), 1.3, 1e-6);
    EXPECT_EQ (at (301), at (320));

    const auto hours = barsOf (exchange, "SH600000", 4, 100000, Adjustment::forward),
        plainHours = barsOf (exchange, "SH600000", 4, 100000);
    EXPECT_EQ (hours.back().close, plainHours.back().close);
    EXPECT_LT (hours.front().close, plainHours.front().close);
}

class MarketStories : public ::testing::TestWithParam<uint64_t>
{
};

TEST_P (MarketStories, HoldForEverySeed)
{
    // Each seed on another day of some years.
    const auto& all = allTradingDays();
    const auto start = static_cast<size_t> (tradingDayNumber (parseTime ("2023-01-10"))) + 61 * GetParam();
    const Exchange exchange (settingsAt (dateText (all[start]) + " 10:30:00", GetParam()));
    for (const auto& code : namedShares)
    {
        SCOPED_TRACE (code);
        const auto ticks = exchange.ticks (code);
        EXPECT_GT (ticks.size(), 300u);
        EXPECT_TRUE (ticks.front().auction);
        if (code != "SH600952")   // it never left its limit
        {
            EXPECT_GT (exchange.priceVolumes (code).size(), 30u);
        }
        EXPECT_EQ (exchange.financial (code) == nullptr, code == "SZ002950");
    }
    EXPECT_GT (exchange.snapshot ("SH600519").quote.last, 1000);

    const auto suspended = exchange.snapshot ("SH600951");
    EXPECT_EQ (suspended.quote.last, 0);
    EXPECT_GT (suspended.quote.previousClose, 0);
    EXPECT_EQ (suspended.quote.volume, 0);
    EXPECT_EQ (suspended.orders.bid[0] + suspended.orders.ask[0], 0);
    EXPECT_TRUE (exchange.minutes ("SH600951", 0).head.code.empty());
    const auto days = exchange.tradingDays();
    const auto today = std::lower_bound (days.begin(), days.end(), exchange.currentDay());
    EXPECT_EQ (barsOf (exchange, "SH600951", 5, 10).back().time, *(today - 10));

    const auto locked = barsOf (exchange, "SH600952", 5, 4);
    const auto atLimit = [] (const v1::HisQuote& bar) { return std::abs (bar.close - std::floor (bar.previousClose * 110 + 0.5
        + 1e-6) / 100) < 1e-6; };
    EXPECT_TRUE (! atLimit (locked[0]) && atLimit (locked[1]) && atLimit (locked[2]) && atLimit (locked[3]));
    EXPECT_EQ (locked[3].low, locked[3].high);
    EXPECT_EQ (exchange.snapshot ("SH600952").orders.ask[0], 0);

    const auto broken = exchange.snapshot ("SH600953").quote;
    EXPECT_DOUBLE_EQ (broken.high, broken.limitUp);
    EXPECT_LT (broken.last, broken.limitUp);
    EXPECT_EQ (barsOf (exchange, "SZ002950", 5, 1000).size(), 16u);
    EXPECT_LT (exchange.snapshot ("SZ000950").quote.pe, 0);
    EXPECT_LT (exchange.financial ("SZ000950")->profitGrowth, 0);
    EXPECT_GT (exchange.snapshot ("SH600000").quote.pe, 0);
    EXPECT_TRUE (std::isnan (exchange.snapshot ("SH900950").quote.pe));

    int afterHours = 0;
    for (const auto& bar : barsOf (exchange, "SH688100", 5, 60))
        afterHours += bar.afterHoursVolume > 0 ? 1 : 0;
    EXPECT_GT (afterHours, 30);
}

INSTANTIATE_TEST_SUITE_P (Market, MarketStories, ::testing::Range<uint64_t> (1, 13));

TEST (MarketCompany, HasItsAnnualReportsAllYear)
{
    for (const auto& [time, newest] : { std::pair ("2023-12-29 15:30:00", 2022), std::pair ("2024-01-02 10:30:00", 2022),
                                        std::pair ("2024-05-10 10:30:00", 2023) })
    {
        const auto reports = market::Exchange (settingsAt (time)).annualReports ("SH600000", 3);
        ASSERT_EQ (reports.size(), 3u) << time;
        EXPECT_EQ (reports.front().year, newest) << time;
        EXPECT_EQ (reports.back().year, newest - 2) << time;
    }
}

TEST (MarketCompany, FiguresFitTogether)
{
    const Exchange exchange (settingsAt ("2024-11-20 10:30:00"));
    for (const auto& code : sampleOfShares (exchange, 97))
        if (const auto f = exchange.financial (code))
        {
            SCOPED_TRACE (code);
            ASSERT_NE (f->supplement(), nullptr);
            EXPECT_EQ (f->supplement()->period, "2024-09-30");
            EXPECT_NEAR (f->basicEps, f->supplement()->netProfit / f->totalShares, 1e-4);
            EXPECT_NEAR (f->totalAssets, f->equity + f->totalLiabilities, 1);
            EXPECT_NEAR (f->debtRatio, 100 * f->totalLiabilities / f->totalAssets, 0.01);
            EXPECT_NEAR (f->netMargin, 100 * f->supplement()->netProfit / f->MainIncome(), 0.01);
            EXPECT_LT (f->inventories + f->receivables, f->currentAssets);
            const auto q = exchange.snapshot (code).quote;
            if (! std::isnan (q.pb))
            {
                EXPECT_NEAR (q.pb, (q.last > 0 ? q.last : q.previousClose) / f->netAssetsPerShare, 0.01 * q.pb);
            }
        }

    // The company's figures include newly issued shares from the same moment as its quote: 09:00.
    for (const auto* time : { "2024-06-13 08:50:00", "2024-06-13 09:00:00" })
    {
        const Exchange morning (settingsAt (time));
        EXPECT_EQ (morning.financial ("SH601075")->totalShares, morning.snapshot ("SH601075").quote.totalShares) << time;
    }
}

// --- files

class MarketFiles : public ::testing::Test
{
protected:
    MarketFiles() { std::filesystem::create_directories (folder / "bars"); }
    ~MarketFiles() override { std::filesystem::remove_all (folder); }

    void write (const std::string& name, const std::string& text) const { std::ofstream (folder / "bars" / name) << text; }
    Settings settings (const std::string& time)
    {
        auto s = settingsAt (time);
        s.folder = folder.string();
        s.log = [this] (const std::string& line) { lines.push_back (line); };
        return s;
    }
    std::filesystem::path folder = std::filesystem::temp_directory_path() / ("market_files_" + std::to_string (getpid()));
    std::vector<std::string> lines;
};

TEST_F (MarketFiles, ReplaceAllDays)
{
    write ("SH600000.csv", "date,open,high,low,close,volume,amount\n2024-05-08,10.00,10.50,9.80,10.20,1234567,12500000\n"
                           "2024-05-09,10.20,10.40,10.10,10.30,1000000,10250000.5\n2024-05-10,10.30,11.00,10.25,10.90,2000000,21000000\n");
    write ("SH000300.csv", "\xef\xbb\xbf" "2024-05-09,3600.1,3620.2,3590.3,3610.44,100000000,5e10\r\n"
                           "2024-05-10,3610.44,3650,3600,3640.123,120000000,6e10\r\n");      // as spreadsheets write
    write ("SZ399005.csv", "2024-05-09,6000,6010,5990,6005,0,0\n2024-05-10,6005,6030,6000,6020,0,0\n");          // an index without volume
    write ("SZ000002.csv", "2024-04-29,10,10,10,10,9000000,9e7\n2024-04-30,10,10,10,10,500000,5e6\n2024-05-06,10,10,10,10,1000000,1e7\n"
                           "2024-05-07,10,10,10,10,1000000,1e7\n2024-05-08,10,10,10,10,1000000,1e7\n2024-05-09,10,10,10,10,1500000,1.5e7\n"
                           "2024-05-10,10,10,10,10,1500000,1.5e7\n");
    write ("SH600519.csv", "2024-05-09,2345.1234,2400,2300,2350.9876,3000000,7e9\n2024-05-10,2350,2420,2345,2410,3000000,7.1e9\n");
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    const auto bars = barsOf (exchange, "SH600000", 5, 500);
    ASSERT_EQ (bars.size(), 3u);
    EXPECT_EQ (bars[0].close, 10.20);
    EXPECT_EQ (bars[0].volume, 1234567);
    EXPECT_EQ (bars[1].amount, 10250000.5);
    EXPECT_EQ (bars[2].high, 11.00);
    const auto q = exchange.snapshot ("SH600000").quote;
    EXPECT_EQ (q.previousClose, 10.30);
    EXPECT_EQ (q.last, 10.90);
    EXPECT_EQ (q.volume, 2000000);
    EXPECT_GT (q.sharesPerTrade, 200);
    EXPECT_EQ (Exchange (settings ("2024-05-13 10:30:00")).snapshot ("SH600000").quote.outer, q.outer);
    const auto week = barsOf (exchange, "SH600000", 6, 500);
    ASSERT_EQ (week.size(), 1u);
    EXPECT_EQ (week[0].volume, 4234567);

    const auto day = exchange.minutes ("SH600000", parseTime ("2024-05-09")).minutes;
    double amount = 0, high = 0, low = 100;
    for (const auto& m : day)
    {
        amount += m.amount;
        high = std::max (high, m.high);
        low = std::min (low, m.low);
    }
    EXPECT_EQ (day.size(), 241u);
    EXPECT_NEAR (amount, 10250000.5, 0.01);
    EXPECT_EQ (high, 10.40);
    EXPECT_EQ (low, 10.10);

    EXPECT_NEAR (exchange.snapshot ("SH600519").quote.limitUp, 2586.0864, 1e-4);
    EXPECT_NEAR (exchange.snapshot ("SZ000002").quote.volumeRatio, 1.5, 1e-9) << "compared with five days";

    const auto ofIndex = barsOf (exchange, "SH000300", 5, 500);
    ASSERT_EQ (ofIndex.size(), 2u);
    EXPECT_EQ (ofIndex[1].close, 3640.123);
    EXPECT_NEAR (exchange.snapshot ("SH000300").quote.last, 3640.12, 1e-9);
    EXPECT_NEAR (exchange.snapshot ("SH000300").quote.volumeRatio, 1.2, 1e-9);
    EXPECT_EQ (exchange.snapshot ("SZ399005").quote.lastVolume, 0);
    const auto withoutVolume = exchange.minutes ("SZ399005", 0).minutes;
    EXPECT_LT (std::ranges::count (withoutVolume, 6005, &v1::HisQuote::price), 100) << "its points move all day";
    EXPECT_EQ (withoutVolume[100].volume, 0);
    EXPECT_TRUE (lines.empty()) << lines[0];
}

TEST_F (MarketFiles, CountTheirLimitUpsOnceWhenLaterDaysBegin)
{
    write ("SH600000.csv", "2024-05-08,10,10,10,10,1000000,10000000\n"
                           "2024-05-09,10.5,11,10.4,11,1000000,10800000\n"
                           "2024-05-10,11.5,12.1,11.4,12.1,1000000,11800000\n");
    const Exchange exchange (settings ("2024-05-13 10:30:00"));
    const auto events = LimitUps (exchange).today()->events;
    const auto event = std::ranges::find (events, "SH600000", &LimitEvent::code);
    ASSERT_NE (event, events.end());
    EXPECT_EQ (event->daysInRow, 2);
}

// Adjusted prices have more decimals than the limits.
TEST_F (MarketFiles, KnowLimitUpsByAdjustedPrices)
{
    write ("SH600000.csv", "2024-05-07,9.5,10.0449,9.4,10.0449,1000000,9800000\n"
                           "2024-05-08,10.1,11.0494,10.1,11.0494,1000000,10600000\n"
                           "2024-05-09,11.1,12.15,11.1,12.15,1000000,11600000\n"
                           "2024-05-10,12.2,13.37,12.1,13.37,1000000,12800000\n");
    write ("SZ000001.csv", "2024-05-08,66,67,65.4,67,1000000,66000000\n"
                           "2024-05-09,67.2,73.8,67,73.8,1000000,71000000\n"
                           "2024-05-10,74,81.2,73.6,81.2,1000000,78000000\n");      // of 3.35, 3.69 and 4.06 yuan
    write ("SH600105.csv", "2024-05-09,10,10,10,10,1000000,10000000\n2024-05-10,11,11,11,11,1000000,11000000\n");
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    const auto day = LimitUps (exchange).today();
    const auto& events = day->events;
    for (const auto& [code, limit, days] : { std::tuple ("SH600000", 13.37, 3), std::tuple ("SZ000001", 81.2, 2) })
    {
        EXPECT_NEAR (exchange.snapshot (code).quote.limitUp, limit, 1e-6);
        const auto event = std::ranges::find (events, code, &LimitEvent::code);
        ASSERT_NE (event, events.end()) << code;
        EXPECT_EQ (event->daysInRow, days) << code;
    }
    const auto& banks = day->sectors.at (exchange.industryOf ("SH600000")->code);
    EXPECT_EQ (banks.stillAtLimit, 3);
    EXPECT_EQ (banks.reachedAfterOpening, 2) << "SH600105 opened there";
}

TEST_F (MarketFiles, HaveNoLimitsInTheFirstDaysOfAShare)
{
    write ("SH600065.csv", "2024-05-08,10,14.4,9.8,14.4,30000000,400000000\n"
                           "2024-05-09,15.84,20.5,15,19.9,30000000,540000000\n"
                           "2024-05-10,19.9,27,19.1,26.4,20000000,480000000\n");
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    const auto snapshot = exchange.snapshot ("SH600065");
    EXPECT_EQ (snapshot.quote.limitUp, 0);
    EXPECT_EQ (snapshot.quote.limitDown, 0);
    EXPECT_GE (snapshot.orders.ask[0], 26.4);
    EXPECT_NEAR (snapshot.orders.bid[0], 26.4, 0.02);
    EXPECT_EQ (std::ranges::count (LimitUps (exchange).today()->events, "SH600065", &LimitEvent::code), 0);
}

TEST_F (MarketFiles, MayNameTheDaysOfASuspension)
{
    write ("SH600000.csv", "2024-05-07,10,10.5,9.8,10.2,1000000,10200000\n"
                           "2024-05-08,10.2,10.2,10.2,10.2,0,0\n"
                           "2024-05-09,10.3,10.9,10.3,10.8,1000000,10600000\n"
                           "2024-05-10,10.8,10.8,10.8,10.8,0,0\n");
    write ("SZ000001.csv", "2023-05-08,9.5,9.5,9.5,9.5,0,0\n"
                           "2023-05-09,9.5,9.5,9.5,9.5,0,0\n"
                           "2023-05-10,9.5,9.5,9.5,9.5,0,0\n"
                           "2023-05-11,9.5,9.5,9.5,9.5,0,0\n"
                           "2023-05-12,9.5,9.5,9.5,9.5,0,0\n"
                           "2023-05-15,9.5,9.8,9.4,9.7,1000000,9600000\n");
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    EXPECT_EQ (barsOf (exchange, "SH600000", 5, 500).size(), 2u);
    const auto quote = exchange.snapshot ("SH600000").quote;
    EXPECT_EQ (quote.last, 0);
    EXPECT_EQ (quote.previousClose, 10.8);
    EXPECT_EQ (exchange.snapshot ("SZ000001").quote.last, 9.7) << "in a file that ended long ago";
}

TEST_F (MarketFiles, AreNoNewsOfLaterDays)
{
    const Exchange before (settings ("2024-05-10 14:30:00"));
    const auto code = Articles (before, 1).latest (Subject::news, 0, 1).articles[0].code;
    for (const auto& ended : { code, std::string ("SH000001") })
        write (ended + ".csv", "2024-04-29,10,10.5,9.9,10.2,100000000,1000000000\n2024-04-30,10.2,11,10.1,10.9,100000000,1050000000\n");
    const Exchange exchange (settings ("2024-05-10 14:30:00"));
    const Articles articles (exchange, 1);
    for (const auto& news : articles.latest (Subject::news, 0, 20, { code }).articles)
    {
        EXPECT_EQ (news.title.find ("盘中"), std::string::npos) << news.title;
        const bool isLater = news.time > parseTime ("2024-05-01");
        for (const auto& passage : isLater ? articles.passages (news) : std::vector<Passage>())
            EXPECT_EQ (passage.text.find ("4月30日"), std::string::npos) << passage.text;
    }
    EXPECT_LT (articles.latest (Subject::markets, 0, 1, { "SH000001" }).articles[0].time, parseTime ("2024-05-01"));
}

TEST_F (MarketFiles, GiveTheMinutesOfADay)
{
    write ("SZ000001-20240509.csv",
        "time,price,volume,amount\n09:31,17.50,10000,175000\n09:32,17.62,5000,87900\n14:10,17.40,2000,34810\n");
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    const auto bars = barsOf (exchange, "SZ000001", 5, 2);
    EXPECT_EQ (bars[0].volume, 17000);
    EXPECT_EQ (bars[0].close, 17.40);
    EXPECT_EQ (bars[1].previousClose, 17.40);
    EXPECT_NEAR (bars[0].amount, 297710, 0.01);
    const auto day = exchange.minutes ("SZ000001", parseTime ("2024-05-09")).minutes;
    EXPECT_EQ (day[1].volume, 10000);
    EXPECT_EQ (day[2].close, 17.62);
    EXPECT_TRUE (lines.empty());
}

TEST_F (MarketFiles, HaveNoMinuteDearerThanItsHighestPrice)
{
    std::string days;
    for (const auto* date : { "2024-04-29", "2024-04-30", "2024-05-06", "2024-05-07", "2024-05-08", "2024-05-09" })
        days += date + std::string (",10.00,10.01,10.00,10.00,3,30.03\n");      // three shares only
    write ("SZ000002.csv", days);
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    for (const auto& day : barsOf (exchange, "SZ000002", 5, 500))
        for (const auto& minute : exchange.minutes ("SZ000002", day.time).minutes)
            EXPECT_LE (minute.amount, minute.high * minute.volume + 0.001) << dateText (day.time);
}

TEST_F (MarketFiles, HaveNoExRightsDays)
{
    write ("SZ000114.csv", "2024-05-10,10,10,10,10,1000,10000\n");              // the simulated share gets 2 new shares for 10 in June
    Exchange exchange (settings ("2024-05-10 10:30:00"));
    const auto shares = exchange.snapshot ("SZ000114").quote.totalShares;
    exchange.moveClock (parseTime ("2024-07-31 10:30:00"));
    EXPECT_EQ (exchange.snapshot ("SZ000114").quote.totalShares, shares);
    EXPECT_TRUE (exchange.dividends ("SZ000114", 1).empty());
}

// Whatever days a share's file has, its sector moves no further than the share that moves most.
TEST_F (MarketFiles, LeaveSectorsWithoutJumps)
{
    for (const auto* days : { "2023-05-09,2345,2400,2300,2350,3000000,7e9\n",
                              "2024-05-08,2345,2400,2300,2350,3000000,7e9\n",
                              "2024-05-14,2345,2400,2300,2350,3000000,7e9\n" })
    {
        write ("SH600519.csv", days);
        const Exchange exchange (settings ("2024-05-10 10:30:00"));
        struct Reach { double low = 1, high = 1; };          // by the close before
        std::map<int64_t, Reach> reaches;
        for (const auto& member : exchange.findBlock ("QZ885436")->members)
            for (const auto& bar : barsOf (exchange, member, 5, 400))
            {
                auto& [low, high] = reaches[bar.time];
                low = std::min (low, bar.low / bar.previousClose);
                high = std::max (high, bar.high / bar.previousClose);
            }
        for (const size_t count : { 3u, 400u })
        {
            const auto bars = barsOf (exchange, "QZ885436", 5, count);
            for (size_t i = 1; i < bars.size(); ++i)
            {
                EXPECT_GT (bars[i].low / bars[i - 1].close, reaches[bars[i].time].low - 0.001) << days << dateText (bars[i].time);
                EXPECT_LT (bars[i].high / bars[i - 1].close, reaches[bars[i].time].high + 0.001) << days << dateText (bars[i].time);
            }
        }
    }
}

TEST_F (MarketFiles, LeaveWholeLotsInTheOrderBook)
{
    write ("SZ000114.csv", "2024-05-10,10,10,10,10,1000,10000\n");              // quiet, and nothing is known of days before
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    const auto orders = exchange.snapshot ("SZ000114").orders;
    EXPECT_GE (*std::ranges::min_element (orders.bidVolume), 100);
    EXPECT_GE (*std::ranges::min_element (orders.askVolume), 100);
}

TEST_F (MarketFiles, SkipWhatCannotBeRead)
{
    write ("SZ000002.csv", "2024-05-08,10,11,9,10,1000,10000\n"
                           "nonsense\n"
                           "2024-05-09,10,9,11,10,1000,10000\n"
                           "2024-05-09,10,11,9,10.5,1000,10250\n"
                           "2024-05-08,1,1,1,1,1,1\n");
    write ("SZ000002-xx.csv", "09:31,1,1,1\n");
    write ("SZ000950.csv", "");
    write ("000002.csv", "2024-05-08,10,11,9,10,1000,10000\n");
    const Exchange exchange (settings ("2024-05-10 10:30:00"));
    EXPECT_EQ (barsOf (exchange, "SZ000002", 5, 500).size(), 2u);
    ASSERT_EQ (lines.size(), 4u);
    EXPECT_NE (lines[1].find ("2, 3, 5"), std::string::npos) << lines[1];
    EXPECT_NE (lines[2].find ("SZ000950"), std::string::npos) << lines[2];
    EXPECT_EQ (lines[3], "000002: no such security, file skipped");
}

// --- trades and the clock

TEST (MarketTrade, MovesEverythingThatFollows)
{
    Exchange exchange (settingsAt ("2024-05-10 10:30:20"));
    const std::string code = "SZ000002";
    const auto before = exchange.snapshot (code).quote;
    const auto blockBefore = exchange.snapshot ("QZ881178").quote;
    const auto count = exchange.changeCount (code);
    const double price = std::round (before.previousClose * 108) / 100;
    EXPECT_FALSE (exchange.trade (code, before.limitUp + 0.01, 1000));
    EXPECT_FALSE (exchange.trade ("SH600951", 15, 1000));
    EXPECT_FALSE (exchange.trade ("nobody", 15, 1000));
    ASSERT_TRUE (exchange.trade (code, price, 1000000));

    const auto after = exchange.snapshot (code).quote;
    EXPECT_GT (exchange.changeCount (code), count);
    EXPECT_DOUBLE_EQ (after.last, price);
    EXPECT_DOUBLE_EQ (after.high, std::max (before.high, price));
    EXPECT_EQ (after.volume, before.volume + 1000000);
    EXPECT_DOUBLE_EQ (exchange.ticks (code).back().price, price);
    EXPECT_DOUBLE_EQ (barsOf (exchange, code, 5, 1).back().close, price);
    EXPECT_DOUBLE_EQ (barsOf (exchange, code, 0, 1).back().close, price);
    EXPECT_DOUBLE_EQ (exchange.fieldValues (std::vector<std::string> { code }, 33)[0], price);
    EXPECT_EQ (exchange.snapshot ("QZ881178").quote.volume, blockBefore.volume + 1000000);

    exchange.moveClock (exchange.now() + 900);   // later prices go on from there
    EXPECT_NEAR (exchange.snapshot (code).quote.last / price, 1, 0.03);
    exchange.moveClockToNextDay();
    EXPECT_TRUE (exchange.snapshot (code).isBeforeAuction);
    const auto bars = barsOf (exchange, code, 5, 1);
    EXPECT_DOUBLE_EQ (exchange.snapshot (code).quote.previousClose, bars.back().close);
    int64_t volume = 0;
    for (const auto& m : exchange.minutes (code, bars.back().time).minutes)
        volume += m.volume;
    EXPECT_EQ (volume, bars.back().volume);
}

TEST (MarketClock, ShowsTheDayChange)
{
    Exchange exchange (settingsAt ("2024-05-10 14:59:00"));
    exchange.moveClock (parseTime ("2024-05-10 10:00:00"));   // only forward
    EXPECT_EQ (exchange.now(), parseTime ("2024-05-10 14:59:00"));
    exchange.moveClock (parseTime ("2024-05-10 15:31:00"));
    const auto friday = exchange.snapshot ("SH000001").quote, share = exchange.snapshot ("SH600519").quote;
    const auto count = exchange.changeCount ("SH600519");

    // What was shown of a day stays, also in an exchange that is started later.
    struct Shown { const char* code; std::vector<v1::HisQuote> minutes, quarters, days; };
    std::vector<Shown> shown;
    for (const auto* code : { "SH000001", "SZ399001", "QZ885301", "SH600519" })
        shown.push_back ({ code, exchange.minutes (code, 0).minutes, barsOf (exchange, code, 2, 16), barsOf (exchange, code, 5, 3) });
    exchange.moveClock (parseTime ("2024-05-12 20:00:00"));
    EXPECT_EQ (exchange.changeCount ("SH600519"), count);
    exchange.moveClockToNextDay();
    EXPECT_EQ (dateText (exchange.currentDay()), "2024-05-13");
    const auto cleared = exchange.snapshot ("SH600519");
    EXPECT_TRUE (cleared.isBeforeAuction);
    EXPECT_EQ (cleared.quote.last, 0);
    EXPECT_EQ (cleared.quote.previousClose, share.last);
    EXPECT_EQ (dateText (cleared.quote.time), "2024-05-13");
    EXPECT_TRUE (exchange.minutes ("SH600519", 0).minutes.empty());
    EXPECT_NEAR (exchange.snapshot ("SH000001").quote.previousClose, friday.last, 0.001 * friday.last);
    const auto areSame = [] (const std::vector<v1::HisQuote>& before, const std::vector<v1::HisQuote>& after)
    {
        return ! before.empty() && before.size() == after.size()
            && std::memcmp (before.data(), after.data(), before.size() * sizeof (v1::HisQuote)) == 0;
    };
    for (const auto& [code, minutes, quarters, days] : shown)
    {
        EXPECT_TRUE (areSame (minutes, exchange.minutes (code, parseTime ("2024-05-10")).minutes)) << code;
        EXPECT_TRUE (areSame (quarters, barsOf (exchange, code, 2, 16))) << code;
        EXPECT_TRUE (areSame (days, barsOf (exchange, code, 5, 3))) << code;

        const Exchange later (settingsAt (timeText (exchange.now())));
        EXPECT_TRUE (areSame (minutes, later.minutes (code, parseTime ("2024-05-10")).minutes)) << code;
        EXPECT_TRUE (areSame ({ days.back() }, barsOf (later, code, 5, 1))) << code;
    }
}

TEST (MarketClock, PastDaysDontTellWhetherSomebodyWatchedThem)
{
    Exchange watching (settingsAt ("2024-05-08 15:31:00"));
    const std::string codes[] = { "QZ885301", "QZ882001", "SZ399001" };
    std::map<std::string, v1::HisQuote> first;
    for (int day = 0; day < 8; ++day, watching.moveClockToNextDay())
    {
        const Exchange fresh (settingsAt (timeText (watching.now())));
        for (const auto& code : codes)
        {
            SCOPED_TRACE (code + " after " + std::to_string (day) + " days");
            const auto seen = barsOf (watching, code, 5, 12), later = barsOf (fresh, code, 5, 12);
            ASSERT_EQ (seen.size(), later.size());
            EXPECT_EQ (std::memcmp (seen.data(), later.data(), seen.size() * sizeof (seen[0])), 0);

            // The bar of the first day stays. After a week, its high and low may differ by less than anybody sees.
            if (day == 0)
                first[code] = seen.back();
            const auto same = std::ranges::find (later, first[code].time, &v1::HisQuote::time);
            ASSERT_NE (same, later.end());
            const double tolerance = day <= 5 ? 0 : 0.0005 * first[code].high;
            EXPECT_NEAR (same->high, first[code].high, tolerance);
            EXPECT_NEAR (same->low, first[code].low, tolerance);
        }
    }
}

// Also where shares show another story after each start.
TEST (MarketClock, WhatIsSaidOfTheMarketDoesntDependOnTheStart)
{
    const auto day = parseTime ("2026-12-30");
    const Exchange first (settingsAt ("2026-12-30 18:00:00"));
    const Articles written (first, 1);
    for (const auto* start : { "2026-12-31 09:10:00", "2027-06-21 10:30:00" })
    {
        SCOPED_TRACE (start);
        const Exchange later (settingsAt (start));
        for (const auto& info : first.securities())
            if (info.isIndex())
            {
                const auto read = [&] (const Exchange& exchange)
                {
                    return exchange.bars (info.code, 5, 70, day + secondsPerDay, Adjustment::none, nullptr, 0);
                };
                const auto before = read (first), after = read (later);
                ASSERT_EQ (before.size(), after.size());
                for (size_t i = 0; i < before.size(); ++i)
                    EXPECT_TRUE (before[i].close == after[i].close && before[i].amount == after[i].amount
                                 && mainForceNet (before[i]) == mainForceNet (after[i])) << info.code << " " << dateText (before[i].time);
            }
        const Articles rewritten (later, 1);
        for (const auto subject : { Subject::markets, Subject::sectors })
            for (const auto& article : written.between (subject, day, day + secondsPerDay))
            {
                const auto same = rewritten.find (article.id);
                ASSERT_TRUE (same) << article.title;
                EXPECT_EQ (same->title, article.title);
                EXPECT_TRUE (rewritten.passages (*same) == written.passages (article)) << article.title;
            }
    }
}

TEST (MarketClock, TheSameSeedAndTimeGiveTheSameMarket)
{
    // Whatever was asked before, and on whichever day the exchange was started.
    const Exchange early (settingsAt ("2024-05-10 10:30:00", 9)), late (settingsAt ("2024-05-10 10:30:00", 9)),
        other (settingsAt ("2024-05-10 10:30:00", 10));
    const auto& codes = early.findBlock ("qz_1_sec_8")->members;
    late.fieldValues (codes, 1003);
    late.snapshot ("SH000001");
    for (const auto* code : { "SH600000", "SZ300800", "SH000001", "QZ885301" })
    {
        const auto a = barsOf (early, code, 5, 500), b = barsOf (late, code, 5, 500);
        ASSERT_EQ (a.size(), b.size());
        EXPECT_EQ (std::memcmp (a.data(), b.data(), a.size() * sizeof (a[0])), 0) << code;
    }
    const auto a = early.fieldValues (codes, 199), b = late.fieldValues (codes, 199), c = other.fieldValues (codes, 199);
    EXPECT_EQ (std::memcmp (a.data(), b.data(), a.size() * sizeof (double)), 0);
    EXPECT_NE (std::memcmp (a.data(), c.data(), a.size() * sizeof (double)), 0);

    const Exchange nextWeek (settingsAt ("2024-05-17 10:30:00", 9));
    const auto before = early.bars ("SZ002500", 5, 300, parseTime ("2024-05-10"), Adjustment::none),
        after = nextWeek.bars ("SZ002500", 5, 300, parseTime ("2024-05-10"), Adjustment::none);
    ASSERT_EQ (before.size(), 300u);
    ASSERT_EQ (after.size(), 300u);
    for (size_t i = 0; i < before.size(); ++i)
        EXPECT_EQ (before[i].close, after[i].close);
}

TEST (MarketClock, AnIndexTradesEvenlyAlsoOnOlderDays)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    for (const auto* day : { "2024-05-09", "2024-04-19" })
    {
        const auto minutes = exchange.minutes ("SH000001", parseTime (day)).minutes;
        ASSERT_EQ (minutes.size(), 241u);
        for (size_t i = 2; i <= 120; ++i)
            EXPECT_LT (minutes[i].volume, 2 * minutes[i - 1].volume) << day << ", minute " << i;
    }
}

TEST (MarketThreads, AskAtOnce)
{
    auto settings = settingsAt ("2024-05-10 10:29:00");
    settings.speed = 600;
    Exchange exchange (settings);
    const auto& members = exchange.findBlock ("SH000300")->members;
    std::atomic<int> wrong { 0 };
    std::vector<std::thread> threads;
    for (size_t t = 0; t < 4; ++t)
        threads.emplace_back ([&, t]
                              {
                                  for (size_t i = 0; i < 400; ++i)
                                  {
                                      const auto& code = members[(i * 7 + t * 31) % 60];
                                      const auto q = exchange.snapshot (code).quote;
                                      if (q.last > 0 && (q.low > q.last || q.high < q.last))
                                          ++wrong;
                                      if (i % 10 == 0)
                                          exchange.minutes (code, 0);
                                      if (i % 40 == t)
                                          exchange.snapshot ("SH000016");
                                      if (i % 50 == t)
                                          exchange.trade (code, q.last, 100);
                                      if (i % 100 == 0)
                                          exchange.fieldValues (members, 1000);
                                      if (i == 200 && t == 0)
                                          exchange.moveClockToNextDay();
                                  }
                              });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ (wrong, 0);
}

TEST (MarketThreads, MeetAtTheChangeOfADay)
{
    const int day = tradingDayNumber (parseTime ("2024-05-10"));
    const Directory directory;
    const FixedHistory none ("no such folder", [] (const std::string&) {});
    DailyModel model (none, 1, day);
    const Company company { model };
    const ShareDays shares { directory, model, company };
    const int index = directory.findBlock ("SH000016");
    for (int round = 0; round < 4; ++round)
    {
        const BlockDays blocks { directory, model, shares };
        std::atomic<bool> done { false };
        std::thread chart ([&] { EXPECT_EQ (blocks.days (index, day - 450, day, { day - 450, day }).size(), 450u); done = true; });
        for (int later = 0; ! done; later = 1 - later)
            EXPECT_EQ (blocks.days (index, day - 5, day + later, {}).back().bar.day, day + later - 1);
        chart.join();
    }
}
