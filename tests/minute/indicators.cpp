// The minute chart's calculators, by figures worked out by hand.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "minute/MinuteIndicators.h"
#include "minute/SeriesOperations.h"

using namespace minute_series;
using testing::ElementsAre;

namespace
{
constexpr double none = missingValue;
constexpr int64_t midnight = 1735574400;                 // 2024-12-31 in Beijing

std::vector<v1::HisQuote> makeMinutes (const std::vector<double>& prices)
{
    std::vector<v1::HisQuote> bars;
    for (const double price : prices)
    {
        v1::HisQuote bar;
        const auto minute = (int64_t) bars.size();
        bar.time = midnight + (minute <= 120 ? 570 + minute : 660 + minute) * 60;
        bar.price = price;
        bars.push_back (bar);
    }
    return bars;
}

std::vector<double> lastValues (const std::string& name, const std::vector<double>& prices)
{
    const auto indicator = createMinuteIndicator (name);
    indicator->bars = makeMinutes (prices);
    std::vector<double> values;
    for (const auto& output : indicator->compute())
        values.push_back (output.line->values.back());
    return values;
}

auto near (double value) { return testing::DoubleNear (value, 0.00005); }
}

TEST (MinuteSeries, windows)
{
    const Series five { 1, 2, 3, 4, 5 };
    EXPECT_THAT (seriesMA (five, 3), ElementsAre (none, none, 2, 3, 4));
    EXPECT_THAT (seriesMA (five, 0), ElementsAre (1, 1.5, 2, 2.5, 3));
    const auto still = seriesFill (12, 10.07);
    EXPECT_EQ (seriesSub (seriesMA (still, 5), seriesMA (still, 10)).back(), 0.0);
    EXPECT_EQ (seriesSub (still, seriesMA (still, 10)).back(), 0.0);
    EXPECT_THAT (seriesRef (Series { 7 }, 1), ElementsAre (none));
    EXPECT_THAT (seriesRef (five, 0), five);
    EXPECT_THAT (seriesEMA (Series { none, none }, 3), ElementsAre (none, none));
    EXPECT_THAT (seriesCount (Series { none, 1, 0, 1, 1 }, 2), ElementsAre (none, none, 1, 1, 2));
    EXPECT_THAT (seriesBarsSince (Series { 0, 1, 0, 0, 1, 0 }), ElementsAre (none, 1, 2, 3, 1, 2));
    EXPECT_THAT (seriesRunLength (Series { 1, 1, 0, 1 }), ElementsAre (1, 2, 0, 1));
    EXPECT_THAT (seriesHHV (Series { 4, 9, 2 }, seriesFill (3, 5)), ElementsAre (4, 9, 9));
    EXPECT_THAT (seriesHHVBars (Series { 3, 5, 5, 4 }, seriesFill (4, 3)), ElementsAre (0, 0, 1, 2));     // of equal values, the earlier one counts
    EXPECT_THAT (seriesHHVBars (Series { 3, 5, 5, 4 }, seriesFill (4, 0)), ElementsAre (0, 0, 0, 1));     // without a window, the later one
    EXPECT_THAT (seriesHighSoFar (Series { -3, -1, -2 }), ElementsAre (-3, -1, -1));
    EXPECT_THAT (seriesStd (Series { 1, 2, 3 }, Series { 1, 2, 3 }), ElementsAre (none, near (0.70711), near (1.0)));
}

TEST (MinuteSeries, missingValuesStayMissing)
{
    EXPECT_THAT (seriesDiv (Series { 1, 2 }, 0.0), ElementsAre (none, none));
    EXPECT_THAT (seriesMul (seriesDiv (Series { 4, 4 }, Series { 0, 2 }), 100), ElementsAre (none, 200));
    EXPECT_THAT (seriesAnd (Series { none, 1 }, Series { 0, 1 }), ElementsAre (none, 1));
    EXPECT_THAT (seriesEqual (Series { 1.0000005, 1.000002 }, 1.0), ElementsAre (1, 0));
}

TEST (MinuteIndicators, figures)
{
    const std::vector<double> eight { 10, 10.1, 10.05, 10.2, 10.15, 10.3, 10.25, 10.4 };
    EXPECT_THAT (lastValues ("MACD", eight), ElementsAre (near (0.0731), near (0.0355), near (0.0752)));
    EXPECT_NEAR (lastValues ("RSI", eight)[0], 85.33, 0.005);
    EXPECT_NEAR (lastValues ("BIAS", { 10, 10, 10, 10, 10, 11 })[0], 8.1967, 0.00005);
    EXPECT_THAT (lastValues ("BOLL", std::vector<double> (30, 10.0)), ElementsAre (10, 10, 10));
    EXPECT_THAT (lastValues ("RSI", { 10 }), ElementsAre (none, none, none));
    EXPECT_THAT (lastValues ("MA", eight), ElementsAre (near (10.26), none, none, none, none, none));
}

TEST (MinuteIndicators, byName)
{
    for (const auto* name : { "ma", "Boll", " MA", "" })
        EXPECT_EQ (createMinuteIndicator (name), nullptr) << name;
    EXPECT_THAT (createMinuteIndicator ("MA")->params, ElementsAre (5, 10, 20, 60, 120, 250));
    EXPECT_THAT (createMinuteIndicator ("CJE")->params, ElementsAre());
    EXPECT_THAT (createMinuteIndicator ("CJE")->getInfo(), ElementsAre (5, 10, 20));
}

TEST (MinuteIndicators, volumeInHandsAndFlowsWithoutData)
{
    const auto volume = createMinuteIndicator ("VOL"), flow = createMinuteIndicator ("FIFLOW");
    volume->bars = makeMinutes ({ 10, 11 });
    volume->bars[0].volume = 199;
    volume->bars[1].volume = 99;
    flow->bars = volume->bars;
    flow->bars[1].superLargeIn = 7, flow->bars[1].superLargeOut = 1, flow->bars[1].largeIn = 5, flow->bars[1].largeOut = 2;

    EXPECT_THAT (volume->compute()[0].line->values, ElementsAre (1, 0));
    EXPECT_THAT (volume->results[0].line->values2, ElementsAre (10, 11));
    EXPECT_THAT (flow->compute()[0].line->values, ElementsAre (none, 9));
    EXPECT_THAT (flow->results[1].line->values, ElementsAre (none, none));
}

// A quiet day with a leap at 10:30 and another at 11:10.
TEST (MinuteIndicators, breakthrough)
{
    std::vector<double> prices;
    for (int i = 0; i < 241; ++i)
        prices.push_back (i < 60 ? 10.0 + 0.01 * (i % 2) : i == 60 ? 10.2 : i < 100 ? 10.15 + 0.01 * (i % 2) : i == 100 ? 10.22 : 10.18);

    const auto indicator = createMinuteIndicator ("STZF");
    indicator->bars = makeMinutes (prices);
    for (size_t i = 0; i < indicator->bars.size(); ++i)
    {
        auto& bar = indicator->bars[i];
        bar.volume = i == 60 ? 500000 : i == 100 ? 600000 : 100000;
        bar.amount = (double) bar.volume * bar.price;
    }

    const auto marks = [&indicator]
    {
        std::vector<std::string> found;
        for (const auto& output : indicator->compute())
            for (size_t i = 0; i < output.draw->values.size(); ++i)
                if (output.draw->values[i] > 0.00001)
                    found.push_back (output.draw->label + " " + std::to_string (i));
        return found;
    };
    EXPECT_THAT (marks(), ElementsAre());                // no marks without the security's figures

    double previousClose = 10;
    indicator->valueGetter = [&] (const std::string& key) { return key == "PreClose" ? previousClose : key == "CirculateEquityA" ? 1e8 : 0.0; };
    EXPECT_THAT (marks(), ElementsAre ("★一冲 60", "★双冲 100"));
    previousClose = 9.63;
    EXPECT_THAT (marks(), ElementsAre ("★一冲 60")) << "the second leap leads more than 6 % up";

    indicator->bars.resize (2);
    EXPECT_TRUE (indicator->compute().empty());
    EXPECT_THAT (indicator->times, ElementsAre (0, 0));
}
