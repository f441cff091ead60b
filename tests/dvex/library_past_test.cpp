// What earlier picks did.
#include <dvex/bxzj.h>
#include <dvex/http.h>
#include <dvex/lrcl.h>
#include <dvex/yjsd.h>

#include "library_support.h"
#include "market_support.h"

using namespace library_test;

class PastResultsTest : public LibraryTest {};

namespace
{
juce::var ask (const std::function<void (JsonCallback)>& call) { return parsed (answerOf (call).text)["data"]; }
}

TEST_F (PastResultsTest, agreeWithTheBarsThatFollowed)
{
    const auto data = ask ([] (JsonCallback callback)
    {
        qzxg::QZdata_getLiShiZhanJi ("%E8%B6%8B%E5%8A%BF%E5%85%B1%E6%8C%AF", "2024-04-09", "2024-05-09",
                                     qzxg::TitleTech::gain10, true, std::move (callback), 1, 195);
    });
    EXPECT_GT (static_cast<int> (data["total"]), 195);
    const market::Exchange exchange (market_test::settingsAt ("2024-05-10 10:30:00"));
    const auto rows = rowsOf (data["list"]);
    ASSERT_EQ (rows.size(), 195u);
    double former = 1e9;
    for (size_t i = 0; i < rows.size(); i += 24)
    {
        const auto& row = rows[i];
        const double gain = row["zhangfu10"];
        EXPECT_LE (gain, former);
        former = gain;

        const auto day = market::parseTime (row["currentDates"].toString().substring (0, 10).toStdString());
        const auto bars = exchange.bars (row["marketCode"].toString().toStdString(), 5, 60, market::parseTime ("2024-05-10"),
                                         market::Adjustment::forward);
        const auto picked = std::find_if (bars.begin(), bars.end(), [&] (const auto& bar) { return bar.time == day; });
        ASSERT_NE (picked, bars.end());
        double high = picked->close;
        for (auto bar = picked + 1; bar < bars.end() && bar <= picked + 10; ++bar)
            high = std::max (high, bar->high);
        EXPECT_NEAR (gain, 100 * (high / picked->close - 1), 0.2) << row["marketCode"].toString();
    }
}

// The pages that explain signals and strategies count the same picks as 历史表现, and say truly how they did against the index.
TEST_F (PastResultsTest, introductionsTellOfTheSamePicks)
{
    using Call = std::function<void (JsonCallback, const std::string& first, const std::string& last, int page)>;
    const auto sort = qzxg::TitleTech::pickTime;
    const std::pair<const char*, Call> sources[] {
        { "%E8%B6%8B%E5%8A%BF%E5%85%B1%E6%8C%AF", [=] (JsonCallback c, const auto& first, const auto& last, int page)
          { qzxg::QZdata_getLiShiZhanJi ("%E8%B6%8B%E5%8A%BF%E5%85%B1%E6%8C%AF", first, last, sort, false, std::move (c), page, 500); } },
        { "%E8%9E%8D%E8%B5%84%E7%AD%96%E7%95%A5", [=] (JsonCallback c, const auto& first, const auto& last, int page)    // 融资策略
          { lrcl::getHistoryResult (first, last, sort, false, std::move (c), page, 500); } },
        { "%E5%8C%97%E5%90%91%E4%BC%98%E9%80%89", [=] (JsonCallback c, const auto& first, const auto& last, int page)    // 北向优选
          { bxzj::getHistoryResult (first, last, sort, false, std::move (c), page, 500); } },
        { "%E7%BB%BC%E5%90%88", [=] (JsonCallback c, const auto& first, const auto& last, int page)    // 目标股池: 综合
          { qzxg::QZdata_get20CeLueXuanGu (qzxg::ZiJinType::combined, "", first, last, sort, false, std::move (c), page, 500); } } };
    const market::Exchange exchange (market_test::settingsAt ("2024-05-10 10:30:00"));
    const auto barsOf = [&] (const std::string& code)
    {
        return exchange.bars (code, market::dayPeriod, 60, market::parseTime ("2024-05-10"), market::Adjustment::forward);
    };
    const auto index = barsOf ("SH000001");
    for (const auto& [name, call] : sources)
    {
        const auto record = parsed (answerOf ([name = name] (auto callback)
        {
            dvex::QZdata_get ("https://web.tarnwick.test", 443, std::string ("/figures/record?signals=") + name, callback);
        }).text);
        const auto first = record["first"].toString().toStdString(), last = record["last"].toString().toStdString();
        std::vector<double> changes;
        double ofIndex = 0, better = 0;
        for (int page = 1, total = 1; std::ssize (changes) < total; ++page)
        {
            const auto data = ask ([&] (JsonCallback callback) { call (std::move (callback), first, last, page); });
            total = data["total"];
            const auto rows = rowsOf (data["list"]);
            ASSERT_FALSE (rows.empty()) << name;
            for (const auto& row : rows)
            {
                const auto day = market::parseTime (row["currentDates"].toString().substring (0, 10).toStdString());
                const auto isPicked = [day] (const auto& bar) { return bar.time == day; };
                const auto bars = barsOf (row["marketCode"].toString().toStdString());
                const auto picked = std::ranges::find_if (bars, isPicked), of = std::ranges::find_if (index, isPicked);
                // A suspended share stays at its last close.
                const auto end = std::ranges::upper_bound (bars, of[20].time, {}, &v1::HisQuote::time) - 1;
                changes.push_back (100 * (end->close / picked->close - 1));
                const double moved = 100 * (of[20].close / of->close - 1);
                ofIndex += moved;
                better += changes.back() > moved ? 1 : 0;
            }
        }
        std::ranges::sort (changes);
        const auto told = rowsOf (record["changes"]);
        const auto count = static_cast<double> (changes.size());
        ASSERT_EQ (told.size(), changes.size()) << name;
        EXPECT_NEAR (static_cast<double> (told[told.size() / 2]), changes[changes.size() / 2], 0.3) << name;
        EXPECT_NEAR (static_cast<double> (record["index"]), ofIndex / count, 0.05) << name;
        EXPECT_NEAR (static_cast<double> (record["better"]), 100 * better / count, 1) << name;

        const auto example = record["examples"][0];
        const auto bars = rowsOf (example["share"]["bars"]);
        const auto picked = std::ranges::find_if (bars, [&] (const juce::var& bar) { return bar["date"] == example["day"]; });
        ASSERT_EQ (bars.end() - picked, 21) << name << ": the 20 days that followed are shown, too";
        EXPECT_NEAR (static_cast<double> (example["change"]),
                     100 * (static_cast<double> (bars.back()["close"]) / static_cast<double> ((*picked)["close"]) - 1), 0.2) << name;
    }
}

TEST_F (PastResultsTest, everySourceHasSome)
{
    using Call = std::function<void (JsonCallback, int page)>;
    const auto sort = qzxg::TitleTech::pickTime;
    const std::pair<const char*, Call> sources[] {
        { "contested", [=] (JsonCallback c, int page)
          { qzxg::QZdata_get20Intersection ("", "", sort, false, std::move (c), page, 20); } },
        { "executives", [=] (JsonCallback c, int page)
          { qzxg::QZdata_get20CeLueXuanGu (qzxg::ZiJinType::executives, "%E5%9F%BA%E7%A1%80", "", "",
                                           sort, false, std::move (c), page, 20); } },
        { "northbound", [=] (JsonCallback c, int page)
          { bxzj::getHistoryResult ("", "", sort, false, std::move (c), page, 20); } },
        { "margin", [=] (JsonCallback c, int page)
          { lrcl::getHistoryResult ("", "", sort, false, std::move (c), page, 20); } },
        { "combination", [=] (JsonCallback c, int page)
          { yjsd::getHistoryResult (yjsd::TypeGroup (1), "", "", sort, false, std::move (c), page, 20); } } };
    for (const auto& [name, call] : sources)
    {
        const auto first = ask ([&] (JsonCallback c) { call (std::move (c), 1); }), second = ask ([&] (JsonCallback c) { call (std::move (c), 2); });
        EXPECT_EQ (first["startTime"].toString().toStdString(), "2024-04-09 00:00:00") << name;
        EXPECT_EQ (rowsOf (first["list"]).size(), 20u) << name;
        EXPECT_LE (rowsOf (first["list"]).back()["currentDates"].toString(), rowsOf (second["list"]).front()["currentDates"].toString()) << name;
    }
    EXPECT_EQ (rowsOf (ask ([=] (JsonCallback c)
    {
        qzxg::QZdata_getLiShiZhanJi ("%E6%97%A0", "", "", sort, false, std::move (c), 1, 20);
    })["list"]).size(), 0u);
}

// What lessons compute from the exchange's figures: the group with its exception, and the conditions with what they leave.
TEST_F (PastResultsTest, examplesOfLessonsFollowTheirRules)
{
    const auto figures = [] (const char* name)
    {
        return parsed (answerOf ([=] (auto callback)
        {
            dvex::QZdata_get ("https://web.tarnwick.test", 443, std::string ("/figures/") + name, callback);
        }).text);
    };
    const market::Exchange exchange (market_test::settingsAt ("2024-05-10 10:30:00"));

    const auto group = figures ("group");
    const auto shares = rowsOf (group["shares"]), dates = rowsOf (group["dates"]);
    ASSERT_EQ (shares.size(), 5u);
    const auto day = std::ranges::find (dates, group["day"]) - dates.begin();
    EXPECT_EQ (dates.back().toString(), juce::String ("2024-05-09"));
    EXPECT_EQ (std::ssize (dates) - 1 - day, 5);
    double farthest = 0, odd = 0;
    for (const auto& share : shares)
    {
        const auto closes = rowsOf (share["closes"]);
        ASSERT_EQ (closes.size(), dates.size());
        double others = 0;
        for (const auto& other : shares)
            others += static_cast<double> (other["change"]) / 5;
        const double distance = std::abs (static_cast<double> (share["change"]) - others);
        farthest = std::max (farthest, distance);
        if (&share == &shares[static_cast<size_t> (static_cast<int> (group["odd"]))])
            odd = distance;
    }
    EXPECT_GT (odd, 0);
    EXPECT_DOUBLE_EQ (odd, farthest);

    const auto steps = rowsOf (figures ("screening")["steps"]);
    const auto quotes = exchange.quotesOn (exchange.findBlock ("qz_1_sec_8")->members, market::parseTime ("2024-05-09"));
    ASSERT_EQ (steps.size(), 5u);
    EXPECT_EQ (static_cast<int> (steps[1]["count"]),
               std::ranges::count_if (quotes, [] (const auto& quote) { return quote.last > 0 && quote.pe > 0 && quote.pe < 30; }));
    for (size_t i = 1; i < steps.size(); ++i)
        EXPECT_LE (static_cast<int> (steps[i]["count"]), static_cast<int> (steps[i - 1]["count"]));

    const auto record = figures ("record?signals=%E6%9D%A1%E4%BB%B6%E9%80%89%E8%82%A1");         // 条件选股
    const auto changes = rowsOf (record["changes"]);
    ASSERT_FALSE (changes.empty());
    const auto pickDay = market::parseTime (record["last"].toString().toStdString());
    const auto quotesThen = exchange.quotesOn (exchange.findBlock ("qz_1_sec_8")->members, pickDay);
    EXPECT_EQ (std::ssize (changes), std::ranges::count_if (quotesThen, [] (const auto& quote)
    {
        return quote.last > 0 && quote.pe > 0 && quote.pe < 30 && quote.pb > 0 && quote.pb < 3 && quote.totalValue > 1e10 && quote.change5Days > 0.05;
    }));
}
