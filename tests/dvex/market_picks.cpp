// Signals and buyers: what pools, lists and pages are made of.
#include <dvex/market/Averages.h>
#include <dvex/market/Buyers.h>
#include <dvex/market/ShareFigures.h>
#include <dvex/market/Signals.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>

#include "market_support.h"

namespace
{
using namespace market;
using namespace market_test;

const std::vector<std::string>& allShareCodes (const Exchange& exchange) { return exchange.findBlock ("qz_1_sec_8")->members; }

// How many shares closed at their upper limit on each of the days before, and how many only touched it.
TEST (MarketPicks, AnOrdinaryDayHasLimitUps)
{
    for (const uint64_t seed : { 1u, 7u })
    {
        const Exchange exchange (settingsAt ("2024-05-10 10:30:00", seed));
        std::vector<int> reached (30), closed (30);
        int longest = 0;
        for (const auto& code : allShareCodes (exchange))
        {
            const auto bars = exchange.bars (code, 5, 30, parseTime ("2024-05-10"), Adjustment::none);
            int run = 0;
            for (size_t i = 0; bars.size() == 30 && i < bars.size(); ++i)
            {
                const double limit = std::floor (bars[i].previousClose * (1 + exchange.find (code)->limit) * 100 + 0.5 + 1e-6) / 100;
                reached[i] += bars[i].high > limit - 0.001;
                const bool atLimit = bars[i].close > limit - 0.001;
                closed[i] += atLimit;
                longest = std::max (longest, run = atLimit ? run + 1 : 0);
            }
        }
        std::sort (reached.begin(), reached.end());
        EXPECT_GE (reached[1], 20) << seed;                        // one day may have few, and some have many more
        EXPECT_LE (reached[20], 65) << seed;
        EXPECT_GE (longest, 3);
        EXPECT_LT (closed[15], reached[15]);
    }
}

// Bars that are written down, so that each pick is known by hand: 70 quiet days at 10 yuan, then the given closes.
class GivenBars
{
public:
    explicit GivenBars (const std::vector<std::pair<double, double>>& closesAndVolumes)
    {
        std::filesystem::create_directories (folder + "/bars");
        std::ofstream file (folder + "/bars/SH600100.csv");
        file << "date,open,high,low,close,volume,amount\n";
        const Exchange calendar (settingsAt ("2024-05-10 16:00:00"));
        const auto all = calendar.tradingDays();
        const auto last = std::find (all.begin(), all.end(), parseTime ("2024-05-10"));
        const auto count = 70 + static_cast<std::ptrdiff_t> (closesAndVolumes.size());
        for (std::ptrdiff_t i = 0; i < count; ++i)
        {
            const auto [close, volume] = i < 70 ? std::pair (i % 2 == 0 ? 10.0 : 10.02, 1e6) : closesAndVolumes[static_cast<size_t> (i - 70)];
            file << dateText (*(last - count + 1 + i)) << ','
                 << close - 0.01 << ',' << close + 0.01 << ',' << close - 0.02 << ',' << close << ','
                 << volume << ',' << volume * close << '\n';
        }
    }
    ~GivenBars() { std::filesystem::remove_all (folder); }

    std::vector<std::string> signals (int daysAgo = 0) const
    {
        auto settings = settingsAt ("2024-05-10 16:00:00");
        settings.folder = folder;
        const Exchange exchange (settings);
        const auto given = exchange.signals().signalsByDay ("SH600100", exchange.now(), daysAgo + 1);
        return Signals::namesOf (given.front());
    }

private:
    const std::string folder = "given bars " + std::to_string (::getpid());
};

bool has (const std::vector<std::string>& names, const char* name) { return std::find (names.begin(), names.end(), name) != names.end(); }

TEST (MarketPicks, SignalsAreRulesOnBars)
{
    const struct { const char* name; std::vector<std::pair<double, double>> given; bool expected; } cases[] {
        { "放量上攻", { { 10.4, 2e6 } }, true },   { "放量上攻", { { 10.4, 1.7e6 } }, false }, { "放量上攻", { { 10.2, 2e6 } }, false },
        { "震荡突破", { { 10.1, 1e6 } }, true },   { "震荡突破", { { 10.01, 1e6 } }, false },
        { "趋势共振", { { 10.1, 1e6 }, { 10.2, 1e6 }, { 10.3, 1e6 }, { 10.4, 1e6 }, { 10.5, 1e6 }, { 10.6, 1e6 } }, true },
        { "探底回升", { { 9.8, 1e6 } }, true },    { "放量金柱", { { 10.1, 2.2e6 } }, true },   { "放量金柱", { { 9.9, 2.1e6 } }, false },
        { "站上中轨", { { 9.9, 1e6 }, { 10.2, 1e6 } }, true },
        { "空中加油", { { 10.6, 1e6 }, { 10.65, 1e6 }, { 10.6, 1e6 }, { 10.62, 1e6 }, { 10.7, 1e6 } }, true } };
    for (const auto& test : cases)
        EXPECT_EQ (has (GivenBars (test.given).signals(), test.name), test.expected) << test.name << ' ' << test.given.back().first;
}

TEST (MarketPicks, AveragesStandWhereThePriceStands)
{
    std::vector<v1::HisQuote> bars (20);
    for (int price = 1; price < 5000; ++price)
    {
        for (auto& bar : bars)
            bar.close = price * 0.01 * 0.9873;                   // a price adjusted for a later dividend
        EXPECT_EQ (averageClose (bars, 5), averageClose (bars, 20)) << price;
        EXPECT_EQ (averageClose (bars, 1), averageClose (bars, 20)) << price;
    }
}

TEST (MarketPicks, TextsNameSignalsByTheirEnd)
{
    EXPECT_EQ (Signals::named ("orva蓝变粉"), Signals::named ("蓝变粉"));
    EXPECT_NE (Signals::named ("中期彩带蓝变粉"), Signals::named ("蓝变粉"));
    EXPECT_EQ (Signals::named ("没有这个"), 0u);

    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    const auto& all = allShareCodes (exchange);
    EXPECT_TRUE (exchange.signals().codesWithSignal (all, "没有这个", exchange.now()).empty());
    EXPECT_EQ (exchange.signals().codesWithSignal (all, "", exchange.now()), all);
}

// The picks of a past day are those that were found on the day itself, and no share is named twice within ten days.
TEST (MarketPicks, PastPicksAreThoseOfTheirDays)
{
    const Exchange exchange (settingsAt ("2024-05-10 10:30:00"));
    const auto& all = allShareCodes (exchange);
    const auto picks = exchange.signals().findNewPicks (all, { "趋势共振" }, parseTime ("2024-04-08"), parseTime ("2024-05-09"));
    EXPECT_GT (picks.size(), 195u);
    for (const char* date : { "2024-04-08", "2024-05-09" })
    {
        std::vector<std::string> thatDay;
        for (const auto& pick : picks)
            if (pick.day == parseTime (date))
                thatDay.push_back (pick.code);
        EXPECT_EQ (thatDay, exchange.signals().codesWithNewSignal (all, "趋势共振", parseTime (date) + 16 * 3600)) << date;
    }
    for (size_t i = 1; i < picks.size(); ++i)
        EXPECT_TRUE (picks[i].code != picks[i - 1].code || picks[i].day > picks[i - 1].day + 10 * secondsPerDay);
}

// Pools, the marks on the chart and the published lists know the same buyers.
TEST (MarketPicks, BuyersAreToldTheSameEverywhere)
{
    for (const uint64_t seed : { 1u, 2u })
    {
        const Exchange exchange (settingsAt ("2024-05-10 10:30:00", seed));
        const auto& buyers = exchange.buyers();
        const std::pair<Buyer, int> kinds[] { { Buyer::executives, 256 }, { Buyer::brokers, 64 }, { Buyer::largeInvestors, 128 } };
        for (const auto& [kind, flag] : kinds)
        {
            const auto pool = buyers.latestPurchases (kind, exchange.now());
            EXPECT_TRUE (std::any_of (pool.begin(), pool.end(), [] (const auto& p) { return p.code == "SH600953"; }));
            for (size_t i = 0; i < pool.size(); i += 7)
            {
                const auto days = exchange.figures().buyersByDay (pool[i].code);
                const auto today = exchange.figures().buyersOfToday (pool[i].code);
                const auto marked = std::find_if (days.begin(), days.end(), [&] (const auto& day) { return day.day == pool[i].day; });
                EXPECT_TRUE (((today.day == pool[i].day ? today.flags : marked == days.end() ? 0 : marked->flags) & flag) != 0) << pool[i].code;
                EXPECT_GT (pool[i].money, 0);
            }
        }

        // The seats of a day are published after its close.
        EXPECT_EQ (buyers.newestDayWithSeats (exchange.now()), parseTime ("2024-05-09"));
        EXPECT_EQ (buyers.newestDayWithSeats (parseTime ("2024-05-10 15:00:00")), parseTime ("2024-05-10"));

        // Shares of the main boards are measured against their index, the others by themselves.
        const auto day = parseTime ("2024-05-09");
        const auto changeOf = [&] (const char* index)
        {
            const auto bar = exchange.bars (index, 5, 1, day + secondsPerDay, Adjustment::none).back();
            return 100 * (bar.close / bar.previousClose - 1);
        };
        const double shanghai = changeOf ("SH000001"), shenzhen = changeOf ("SZ399106");
        const auto bought = buyers.purchases (Buyer::brokers, day, day, exchange.now());
        EXPECT_EQ (bought.size(), buyers.sharesWithSeats (day).size()) << "whoever was published has buyers";
        std::set<std::string> reasons;
        for (const auto& share : buyers.sharesWithSeats (day))
        {
            const bool isGrowth = exchange.find (share.code)->limit > 0.15;
            const double deviation = share.change - (isGrowth ? 0 : share.code.starts_with ("SH") ? shanghai : shenzhen),
                         threshold = isGrowth ? 15 : 7;
            const std::string reason = share.reason;
            reasons.insert (reason);
            EXPECT_EQ (deviation > threshold - 0.01, reason.starts_with ("日涨幅")) << share.code << ' ' << reason << ' ' << deviation;
            EXPECT_EQ (deviation < 0.01 - threshold, reason.starts_with ("日跌幅")) << share.code << ' ' << reason << ' ' << deviation;
            EXPECT_FALSE (isGrowth && reason.find ("偏离") != std::string::npos) << share.code << ' ' << reason;
        }
        EXPECT_GE (reasons.size(), 2u);

        std::map<std::string, std::string> employers;
        for (const auto& trade : buyers.executiveTrades (parseTime ("2023-06-01"), exchange.now()))
            EXPECT_EQ (employers.emplace (trade.name, trade.code).first->second, trade.code) << trade.name;
        EXPECT_GT (employers.size(), 500u);
    }
}

TEST (MarketPicks, InstitutionsSellAsOftenAsTheyBuy)
{
    Exchange exchange (settingsAt ("2024-05-10 16:00:00"));
    const auto days = exchange.tradingDays();
    const auto end = std::ranges::upper_bound (days, exchange.now());
    int bought = 0;
    for (auto day = end - 60; day != end; ++day)
    {
        double net = 0;
        for (const auto& share : exchange.buyers().sharesWithSeats (*day))
            for (const auto& seat : share.seats)
                net += seat.name == institutionSeat ? seat.money : 0;
        bought += net > 0 ? 1 : 0;
    }
    EXPECT_NEAR (bought, 30, 15);
}

// What buyers did on a day fits the trade of that day, and isn't told before it has happened.
TEST (MarketPicks, BuyersTakePartInTheTrade)
{
    Exchange exchange (settingsAt ("2024-05-10 09:20:00"));
    const auto trades = exchange.buyers().executiveTrades (parseTime ("2024-05-08"), exchange.now());
    ASSERT_FALSE (trades.empty());
    EXPECT_EQ (trades.front().day, parseTime ("2024-05-09"));

    for (const auto* now : { "2024-05-10 09:20:00", "2024-06-28 09:20:00" })     // in June, many get bonus shares; nobody buys those
    {
        exchange.moveClock (parseTime (now));
        for (const auto& code : allShareCodes (exchange))
        {
            const auto bar = exchange.bars (code, 5, 1, exchange.currentDay(), Adjustment::none);
            if (bar.empty())
                continue;
            const bool traded = bar[0].time == exchange.currentDay() - secondsPerDay;        // else it is suspended
            if (const auto holding = exchange.figures().newestHolding (code))
            {
                EXPECT_LE (std::abs (holding->bought), traded ? 0.4 * static_cast<double> (bar[0].volume) : 0) << code;
            }
            if (const auto margin = exchange.figures().newestMargin (code))
            {
                EXPECT_LE (std::abs (margin->net()), traded ? 0.4 * bar[0].amount : 0) << code;
            }
        }
    }
}
}
