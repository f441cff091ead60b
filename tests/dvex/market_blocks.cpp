// Indices and sector blocks are the sum of their members, and rankings agree with the quotes.
#include "market_support.h"

#include <algorithm>

using namespace market;
using namespace market_test;

class MarketBlocks : public ::testing::TestWithParam<uint64_t>
{
protected:
    Exchange exchange { settingsAt ("2024-05-10 10:30:21", GetParam()) };
};

TEST_P (MarketBlocks, AreTheSumOfTheirMembers)
{
    for (const auto* code : { "SH000300", "SZ399006", "SH000016", "QZ881101", "QZ881140", "QZ882005", "QZ885301", "QZ885320",
        "QZ885401" })
    {
        SCOPED_TRACE (code);
        const auto snapshot = exchange.snapshot (code);
        const auto& q = snapshot.quote;
        double before = 0, now = 0, amount = 0, best = -100;
        int64_t volume = 0, mainForceNet = 0, mainForceNet5 = 0;
        uint32_t rising = 0, falling = 0;
        std::string leader;
        const auto& members = exchange.findBlock (code)->members;
        for (const auto& member : members)
        {
            const auto m = exchange.snapshot (member);
            const double last = m.quote.last > 0 ? m.quote.last : m.quote.previousClose;
            before += m.quote.previousClose * m.quote.circulatingShares;
            now += last * m.quote.circulatingShares;
            volume += m.quote.volume;
            amount += m.quote.amount;
            mainForceNet += m.flows.mainForceNet;
            mainForceNet5 += m.flows.mainForceNet5Days;
            rising += m.quote.change > 0 ? 1 : 0;
            falling += m.quote.change < 0 ? 1 : 0;
            if (m.quote.last > 0 && m.quote.changePercent > best)
            {
                best = m.quote.changePercent;
                leader = member;
            }
        }
        EXPECT_NEAR (q.changePercent, 100 * (now / before - 1), 0.002);
        EXPECT_EQ (q.volume, volume);
        EXPECT_EQ (q.amount, amount);
        EXPECT_EQ (snapshot.flows.mainForceNet, mainForceNet);
        EXPECT_EQ (snapshot.flows.mainForceNet5Days, mainForceNet5);
        EXPECT_EQ (q.rising, rising);
        EXPECT_EQ (q.falling, falling);
        EXPECT_EQ (q.leadingStock, leader);

        double high = 0, low = 1e9, minuteAmount = 0;
        int64_t minuteVolume = 0;
        const auto day = exchange.minutes (code, 0);
        for (const auto& m : day.minutes)
        {
            high = std::max (high, m.high);
            low = std::min (low, m.low);
            minuteVolume += m.volume;
            minuteAmount += m.amount;
            EXPECT_LE (m.low, std::min (m.open, m.close));
            EXPECT_GE (m.high, std::max (m.open, m.close));
        }
        EXPECT_EQ (high, q.high);
        EXPECT_EQ (low, q.low);
        EXPECT_EQ (day.minutes.front().open, q.open);
        EXPECT_EQ (day.minutes.back().close, q.last);
        EXPECT_EQ (minuteVolume, q.volume);
        EXPECT_EQ (minuteAmount, q.amount);
        EXPECT_EQ (static_cast<int64_t> (::market_test::mainForceNet (day.minutes.back())), mainForceNet);

        const auto bars = exchange.bars (code, 5, 30, newest, Adjustment::none);
        EXPECT_EQ (bars.back().close, q.last);
        EXPECT_EQ (bars.back().high, q.high);
        EXPECT_EQ (bars[bars.size() - 2].close, q.previousClose);
        for (size_t i = 1; i < bars.size(); ++i)
            EXPECT_EQ (bars[i].previousClose, bars[i - 1].close);
        double usual = 0;
        for (size_t i = bars.size() - 6; i < bars.size() - 1; ++i)
            usual += static_cast<double> (bars[i].volume) / 5;
        EXPECT_NEAR (q.volumeRatio, static_cast<double> (q.volume) / 61 / (usual / 240), 1e-4) << "61 minutes are over";
    }
}

// Whenever one looks: the latest trade may be some seconds old, or of the minute before.
TEST (MarketBlocksLatestTrade, IsKnownAtAnyMoment)
{
    Exchange exchange (settingsAt ("2024-05-10 09:26:00"));
    for (const auto* time : { "09:26:00", "10:30:00", "10:30:03", "10:31:00", "12:00:00", "14:58:30", "15:00:03", "18:00:00" })
    {
        exchange.moveClock (parseTime (std::string ("2024-05-10 ") + time));
        for (const auto& block : exchange.findBlock ("qz_1_sec_1")->members)
            EXPECT_GT (exchange.snapshot (block).quote.lastVolume, 0) << block << ' ' << time;
        double sum = 0;
        for (const auto& member : exchange.findBlock ("QZ885301")->members)
            sum += static_cast<double> (exchange.snapshot (member).quote.lastVolume);
        EXPECT_EQ (static_cast<double> (exchange.snapshot ("QZ885301").quote.lastVolume), sum) << time;
    }
}

TEST_P (MarketBlocks, RankingsAgreeWithQuotes)
{
    std::vector<std::string> codes = sampleOfShares (exchange, 151);
    codes.insert (codes.end(), { "SH600951", "SH000001", "SH000016", "QZ885301", "QZ881103", "QZ882003" });
    std::vector<Snapshot> snapshots;
    for (const auto& code : codes)
        snapshots.push_back (exchange.snapshot (code));

    const std::pair<int, std::function<double (const Snapshot&)>> fields[] = {
        { 33, [] (const Snapshot& m) { return m.quote.last; } },
        { 36, [] (const Snapshot& m) { return m.quote.open; } },
        { 37, [] (const Snapshot& m) { return m.quote.high; } },
        { 42, [] (const Snapshot& m) { return static_cast<double> (m.quote.volume); } },
        { 43, [] (const Snapshot& m) { return m.quote.amount; } },
        { 195, [] (const Snapshot& m) { return static_cast<double> (m.quote.lastVolume); } },
        { 196, [] (const Snapshot& m) { return m.quote.inner; } },
        { 199, [] (const Snapshot& m) { return m.quote.changePercent; } },
        { 200, [] (const Snapshot& m) { return m.quote.speed; } },
        { 201, [] (const Snapshot& m) { return m.quote.amplitude; } },
        { 203, [] (const Snapshot& m) { return m.quote.orderRatio; } },
        { 205, [] (const Snapshot& m) { return m.quote.volumeRatio; } },
        { 220, [] (const Snapshot& m) { return m.quote.change3Days; } },
        { 256, [] (const Snapshot& m) { return m.quote.turnover; } },
        { 258, [] (const Snapshot& m) { return m.quote.pe; } },
        { 261, [] (const Snapshot& m) { return m.quote.totalValue; } },
        { 289, [] (const Snapshot& m) { return static_cast<double> (m.flows.mainForceNet); } },
        { 1003, [] (const Snapshot& m) { return static_cast<double> (m.flows.mainForceNet10Days); } },
        { 4711, [] (const Snapshot&) { return 0.0; } },
    };
    for (const auto& [field, expected] : fields)
    {
        const auto values = exchange.fieldValues (codes, field);
        ASSERT_EQ (values.size(), codes.size());
        const bool needsNoTrade = field == 258 || field == 261 || field == 1003;         // computed from the last close, or over several days
        for (size_t i = 0; i < codes.size(); ++i)
            if ((snapshots[i].quote.last == 0 && ! needsNoTrade) || std::isnan (expected (snapshots[i])))
            {
                EXPECT_TRUE (std::isnan (values[i])) << codes[i];
            }
            else
            {
                EXPECT_EQ (values[i], expected (snapshots[i])) << codes[i] << " field " << field;
            }
    }
}

TEST_P (MarketBlocks, TheMarketLooksLikeOne)
{
    const auto& codes = exchange.findBlock ("qz_1_sec_8")->members;
    const double index = exchange.snapshot ("SZ399106").quote.changePercent;
    auto changes = exchange.fieldValues (codes, 199);
    const auto suspended = std::erase_if (changes, [] (double v) { return std::isnan (v); });
    EXPECT_GT (suspended, 0u);
    EXPECT_LT (suspended, 150u);
    std::sort (changes.begin(), changes.end());
    EXPECT_NEAR (changes[changes.size() / 2], index, 1.5);            // most shares lean with the index
    EXPECT_GT (changes.back(), 9.9);                                  // some reach their limit
    EXPECT_LT (changes[changes.size() * 9 / 10] - changes[changes.size() / 10], 9);

    // Days of large moves have more volume.
    const auto& members = exchange.findBlock ("SH000300")->members;
    double quiet = 0, lively = 0;
    int quietDays = 0, livelyDays = 0;
    for (size_t i = 0; i < members.size(); i += 10)
    {
        const auto bars = exchange.bars (members[i], 5, 200, newest, Adjustment::none);
        double usual = 0;
        for (const auto& bar : bars)
            usual += static_cast<double> (bar.volume) / static_cast<double> (bars.size());
        for (const auto& bar : bars)
        {
            const double change = std::abs (bar.close / bar.previousClose - 1), volume = static_cast<double> (bar.volume) / usual;
            (change < 0.005 ? quiet : lively) += change < 0.005 || change > 0.03 ? volume : 0;
            quietDays += change < 0.005 ? 1 : 0;
            livelyDays += change > 0.03 ? 1 : 0;
        }
    }
    EXPECT_GT (lively / livelyDays, 1.3 * quiet / quietDays);
}

INSTANTIATE_TEST_SUITE_P (Market, MarketBlocks, ::testing::Values (1, 8, 4242));
