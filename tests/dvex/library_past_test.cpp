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
                           { qzxg::QZdata_getLiShiZhanJi ("%E8%B6%8B%E5%8A%BF%E5%85%B1%E6%8C%AF", "2024-04-09", "2024-05-09", qzxg::TitleTech::gain10, true, std::move (callback), 1, 195); });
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
        const auto bars = exchange.bars (row["marketCode"].toString().toStdString(), 5, 60, market::parseTime ("2024-05-10"), market::Adjustment::forward);
        const auto picked = std::find_if (bars.begin(), bars.end(), [&] (const auto& bar) { return bar.time == day; });
        ASSERT_NE (picked, bars.end());
        double high = picked->close;
        for (auto bar = picked + 1; bar < bars.end() && bar <= picked + 10; ++bar)
            high = std::max (high, bar->high);
        EXPECT_NEAR (gain, 100 * (high / picked->close - 1), 0.2) << row["marketCode"].toString();
    }
}

// The pages that explain a signal count the same picks, and their example is one of them.
TEST_F (PastResultsTest, introductionsTellOfTheSamePicks)
{
    const auto record = parsed (answerOf ([] (auto callback) { dvex::QZdata_get ("https://web.tarnwick.test", 443, "/figures/record?signals=%E8%B6%8B%E5%8A%BF%E5%85%B1%E6%8C%AF", callback); }).text);
    const auto data = ask ([&] (JsonCallback callback)
                           { qzxg::QZdata_getLiShiZhanJi ("%E8%B6%8B%E5%8A%BF%E5%85%B1%E6%8C%AF", record["first"].toString().toStdString(), record["last"].toString().toStdString(), qzxg::TitleTech::gain20, true, std::move (callback), 1, 1); });
    EXPECT_EQ (static_cast<int> (data["total"]), static_cast<int> (rowsOf (record["changes"]).size()));

    const auto example = record["examples"][0];
    const auto bars = rowsOf (example["share"]["bars"]);
    const auto picked = std::ranges::find_if (bars, [&] (const juce::var& bar) { return bar["date"] == example["day"]; });
    ASSERT_EQ (bars.end() - picked, 21) << "the 20 days that followed are shown, too";
    EXPECT_NEAR (static_cast<double> (example["change"]), 100 * (static_cast<double> (bars.back()["close"]) / static_cast<double> ((*picked)["close"]) - 1), 0.2);
}

TEST_F (PastResultsTest, everySourceHasSome)
{
    using Call = std::function<void (JsonCallback, int page)>;
    const auto sort = qzxg::TitleTech::pickTime;
    const std::pair<const char*, Call> sources[] {
        { "contested", [=] (JsonCallback c, int page) { qzxg::QZdata_get20Intersection ("", "", sort, false, std::move (c), page, 20); } },
        { "executives", [=] (JsonCallback c, int page) { qzxg::QZdata_get20CeLueXuanGu (qzxg::ZiJinType::executives, "%E5%9F%BA%E7%A1%80", "", "", sort, false, std::move (c), page, 20); } },
        { "northbound", [=] (JsonCallback c, int page) { bxzj::getHistoryResult ("", "", sort, false, std::move (c), page, 20); } },
        { "margin", [=] (JsonCallback c, int page) { lrcl::getHistoryResult ("", "", sort, false, std::move (c), page, 20); } },
        { "combination", [=] (JsonCallback c, int page) { yjsd::getHistoryResult (yjsd::TypeGroup (1), "", "", sort, false, std::move (c), page, 20); } } };
    for (const auto& [name, call] : sources)
    {
        const auto first = ask ([&] (JsonCallback c) { call (std::move (c), 1); }), second = ask ([&] (JsonCallback c) { call (std::move (c), 2); });
        EXPECT_EQ (first["startTime"].toString().toStdString(), "2024-04-09 00:00:00") << name;
        EXPECT_EQ (rowsOf (first["list"]).size(), 20u) << name;
        EXPECT_LE (rowsOf (first["list"]).back()["currentDates"].toString(), rowsOf (second["list"]).front()["currentDates"].toString()) << name;
    }
    EXPECT_EQ (rowsOf (ask ([=] (JsonCallback c) { qzxg::QZdata_getLiShiZhanJi ("%E6%97%A0", "", "", sort, false, std::move (c), 1, 20); })["list"]).size(), 0u);
}
