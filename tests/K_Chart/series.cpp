// Bars of the simulated market: loaded, scrolled, replaced after a day change, laid over others.
#include "Market.h"

#include "K_Chart/page/MainPane.h"
#include "K_Chart/pane/Overlay.h"
#include "K_Chart/series/BarSeries.h"
#include "K_Chart/series/HistoryBars.h"
#include "constants/Labels.h"

using library_test::control;

namespace
{
bool open (CK_Data& bars, const char* code, int period = dayBars, int count = 80)
{
    bars.setCode (code);
    bars.setPeriod (period);
    return bars.subscribe (count) && waitUntil ([&] { return bars.size() > 0; });
}

int64_t firstShown (const CK_Data& bars) { return bars.getBarTime (bars.getFirstIndex()); }
}

class BarSeriesTest : public ChartTest {};

TEST_F (BarSeriesTest, scrollsToTheFirstBarOfAllThoughAnAnswerFails)
{
    CK_Data bars;
    ASSERT_TRUE (open (bars, "SH600000"));
    EXPECT_EQ (bars.size(), 500);
    EXPECT_EQ (bars.getLastIndex() - bars.getFirstIndex(), 79);

    control ("next IKStock::GetKline fail");
    int waits = 0;
    for (int64_t before = firstShown (bars); bars.hasEarlierBars() || bars.getFirstIndex() > 0; before = firstShown (bars))
    {
        EXPECT_TRUE (bars.scrollBy (-20) || ++waits < 4);
        EXPECT_LE (firstShown (bars), before);
        runMessageLoop (10);
    }
    EXPECT_GT (bars.size(), 2400);
    EXPECT_LE (countCalls ("IKStock::GetKline"), 12);
    EXPECT_EQ (bars.getLastIndex() - bars.getFirstIndex(), 79);
}

TEST_F (BarSeriesTest, keepsTheBarsOnShowWhenEarlierOnesArrive)
{
    CK_Data bars;
    ASSERT_TRUE (open (bars, "SH600000"));
    bars.scrollBy (-100);
    bars.setCrossHairSlot (10);
    const auto first = firstShown (bars);
    ASSERT_TRUE (waitUntil ([&] { return bars.size() > 500; }));
    EXPECT_EQ (firstShown (bars), first);
    EXPECT_EQ (bars.getAnchorOffset(), 10);
}

TEST_F (BarSeriesTest, zoomingOutWaitsForMissingBarsAndFinishesWithoutMore)
{
    CK_Data bars;
    ASSERT_TRUE (open (bars, "SH600000", dayBars, 340));
    std::vector<int> events;
    bars.changed.add ([&] (int event) { events.push_back (event); });
    EXPECT_TRUE (bars.zoomOut());
    ASSERT_TRUE (waitUntil ([&] { return bars.getBarCount() == 550; }));
    EXPECT_EQ (bars.getLastIndex() - bars.getFirstIndex() + 1, 550);
    EXPECT_EQ (events.back(), CGraphBasicData::barsChanged);

    EXPECT_TRUE (waitUntil ([&]
    {
        bars.zoomOut();
        runMessageLoop (20);
        return bars.getFirstIndex() == 0 && ! bars.hasEarlierBars();
    }));
    EXPECT_EQ (bars.getLastIndex(), bars.size() - 1);
}

TEST_F (BarSeriesTest, dropsLateAnswersOfTheFormerSecurity)
{
    CK_Data bars;
    ASSERT_TRUE (open (bars, "SH600000"));
    control ("next IKStock::GetKline delay=300");
    bars.scrollBy (-400);
    ASSERT_TRUE (open (bars, "SZ000001"));
    const int size = bars.size();
    runMessageLoop (500);
    EXPECT_EQ (bars.size(), size);
    for (const auto& bar : bars.getBars())
        ASSERT_EQ (std::string (bar.code), "SZ000001");
}

TEST_F (BarSeriesTest, reloadsEarlierBarsAfterAnExRightsDay)
{
    openMarket ("2024-05-20 14:50:00");
    CK_Data bars, weeks;
    ASSERT_TRUE (open (bars, "SH603944") && open (weeks, "SH603944", weekBars));
    bars.scrollBy (-200);
    ASSERT_TRUE (waitUntil ([&] { return bars.size() > 500; }));
    const int size = bars.size(), numWeeks = weeks.size();
    const auto first = firstShown (bars);
    const auto before = bars.getBars();

    control ("clock nextday");
    control ("clock 2024-05-21 10:00:00");
    ASSERT_TRUE (waitUntil ([&] { return bars.size() > size; }));
    EXPECT_EQ (firstShown (bars), first);
    for (size_t i = 0; i < before.size() - 1; ++i)
    {
        const auto& bar = bars.getBars()[static_cast<size_t> (bars.indexOfTime (before[i].time))];
        ASSERT_NEAR (bar.close / before[i].close, 0.656, 0.002) << i;
    }
    ASSERT_TRUE (waitUntil ([&] { return weeks.lastBar().time > before.back().time; }));
    EXPECT_EQ (weeks.size(), numWeeks);
}

TEST_F (BarSeriesTest, anUnknownSecurityHasNoBars)
{
    CK_Data bars;
    ASSERT_TRUE (open (bars, "SH600000"));
    bars.setCode ("SH999999");
    EXPECT_FALSE (bars.subscribe (80));
    EXPECT_EQ (bars.size(), 0);
    EXPECT_EQ (bars.lastBar().time, 0);
    EXPECT_TRUE (bars.getMaxMin().isEmpty());
}

class HistoryBarsTest : public ChartTest
{
protected:
    CK_HistoryDataMgr& history = *CK_HistoryDataMgr::getInstance();
};

TEST_F (HistoryBarsTest, twoAskersDontTakeEachOthersBars)
{
    int calls = 0;
    const int callback = history.addCallback ([&]
    {
        ++calls;
        history.requestHistory ("SH600000", 200);            // as a page asks again at each call
        history.requestHistory ("SZ000001", 30);
    });
    EXPECT_TRUE (history.requestHistory ("SH600000", 200).empty());
    EXPECT_TRUE (history.requestHistory ("SZ000001", 30).empty());
    ASSERT_TRUE (waitUntil ([&] { return calls == 2; }));
    runMessageLoop (50);
    EXPECT_EQ (calls, 2);
    history.removeCallback (callback);
    EXPECT_EQ (history.requestHistory ("SH600000", 200).size(), 200u);

    const auto json = juce::JSON::parse (klineToVar (history.requestHistory ("SZ000001", 30)));
    EXPECT_EQ (json["stock"], "SZ000001");
    EXPECT_EQ (json["data"].size(), 30);
    EXPECT_TRUE (json["data"][0]["time"].isInt() || json["data"][0]["time"].isInt64());
    EXPECT_GT (static_cast<double> (json["data"][29]["close"]), 0);
    EXPECT_EQ (klineToVar ({}), "");
}

TEST_F (HistoryBarsTest, theNextChartIsThereAtOnce)
{
    history.preload ({ "SZ000001", "" }, dayBars);
    ASSERT_TRUE (waitUntil ([&] { return history.isPreloaded ({ "SZ000001", dayBars }); }));
    CK_Data bars;
    bars.setCode ("SZ000001");
    EXPECT_TRUE (bars.subscribe (80));
    EXPECT_EQ (bars.size(), 500);
    EXPECT_EQ (bars.getLastIndex(), 499);
}

// ---------------------------------------------------------------------------------------------------------------------
class PricePaneTest : public ChartTest
{
protected:
    void openPane (const char* code, int period = dayBars)
    {
        pane = std::make_unique<CK_MainBlock>();
        pane->createChildren();
        pane->setVisibleBarCount (80);
        pane->setSize (800, 400);
        pane->getData().changed.add ([this] (int event) { pane->relayout (event); });
        pane->setStockPeriod (code, period);
        ASSERT_TRUE (waitUntil ([this] { return pane->getData().size() > 0; }));
    }
    void TearDown() override
    {
        pane.reset();
        ChartTest::TearDown();
    }

    std::unique_ptr<CK_MainBlock> pane;
};

TEST_F (PricePaneTest, laysOtherSecuritiesOverTheCandles)
{
    openPane ("SH600000");
    pane->chooseOverlaySecurity ("SZ000001");
    pane->chooseOverlaySecurity ("SZ000001");
    pane->chooseOverlaySecurity ("SH600000");
    pane->chooseOverlaySecurity ("SH600519");
    EXPECT_EQ (pane->getOverlayCodes().joinIntoString (" "), "SZ000001 SH600519");
    EXPECT_EQ (pane->getPriceAxis().getCoordinateType(), percentScale);

    pane->setStockPeriod ("SZ000001", dayBars);              // no security lies over itself
    EXPECT_EQ (pane->getOverlayCodes().joinIntoString (" "), "SH600519");
    pane->setStockPeriod ("SH600000", weekBars);
    EXPECT_EQ (pane->getOverlayCodes().joinIntoString (" "), "SH600519 SZ000001");
    EXPECT_EQ (pane->getOverlayLegend().size(), 2u);
    EXPECT_NE (pane->getOverlayLegend()[0].colourId, pane->getOverlayLegend()[1].colourId);

    pane->removeOverlaySecurity (1);
    EXPECT_EQ (pane->getOverlayCodes().joinIntoString (" "), "SZ000001");
    pane->setStockPeriod ("SZ000001", weekBars);
    EXPECT_EQ (pane->getPriceAxis().getCoordinateType(), valueScale) << "nothing left to compare with";
    pane->setStockPeriod ("SH600000", weekBars);
    EXPECT_EQ (pane->getPriceAxis().getCoordinateType(), percentScale);
    pane->removeOverlaySecurity (0);
    EXPECT_EQ (pane->getPriceAxis().getCoordinateType(), valueScale);
}

TEST_F (PricePaneTest, matchesWeeksThatEndOnOtherDays)
{
    openPane ("SH000001", weekBars);
    pane->chooseOverlaySecurity ("SH600951");                // suspended since a Thursday in April
    CK_Data weeks;
    ASSERT_TRUE (open (weeks, "SH600951", weekBars));
    const int week = pane->getData().indexCovering (weeks.lastBar().time) - pane->getData().getFirstIndex();
    const auto shows = [&] (int slot)
    {
        auto& overlay = pane->getOverlay (0);
        const auto bar = overlay.getBar (slot);
        return bar && bar->time != 0;
    };
    ASSERT_TRUE (waitUntil ([&] { return shows (week); }));
    EXPECT_TRUE (shows (week - 1));
    EXPECT_FALSE (shows (week + 1));
}

TEST_F (PricePaneTest, findsPlacesAgainAfterScrolling)
{
    openPane ("SH600000");
    KeyPoint point { .x = 300, .y = 200 };
    pane->getPoints().screenToKeyPoint (point, false);
    ASSERT_GT (point.time, 0);
    const int slot = pane->getCandleView().indexAtX (point.x);
    pane->getData().scrollBy (-10);
    pane->getPoints().keyPointToScreen (point);
    EXPECT_EQ (pane->getCandleView().indexAtX (point.x), slot + 10);
    EXPECT_NEAR (point.y, 200, 60);

    KeyPoint beyond { .x = 799 - 60, .y = 200 };
    pane->getData().scrollBy (10);
    pane->getPoints().screenToKeyPoint (beyond, false);
    EXPECT_GT (beyond.barsAhead, 0);
    EXPECT_EQ (beyond.time, pane->getData().lastBar().time);
}
