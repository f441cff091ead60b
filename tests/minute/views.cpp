// The minute chart as a panel: what it follows, what it tells the page, keys and indicators.
#include "Chart.h"

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/CustomArchive.h"
#include "minute/MinuteView.h"
#include "shell/framework/WatchLists.h"
#include "tests/shell/framework/Probe.h"
#include "tests/widgets/Mouse.h"

namespace
{
class MinuteViews : public ChartTest
{
protected:
    std::unique_ptr<MinuteView> makeChart (const juce::String& settings = R"({"mainModule":true,"SubChart":["VOL"]})", const juce::var& left = {})
    {
        auto chart = std::make_unique<MinuteView> (PanelContext { .componentName = "MinuteView", .stateToRestore = left });
        chart->setSize (1000, 700);
        chart->applyLayoutParams (juce::JSON::parse (settings));
        return chart;
    }
    static bool showsLine (MinuteView& chart) { return waitUntil ([&] { return ! chart.getPricePane().buildLegend (-1).empty(); }); }
    static void press (MinuteView& chart, int key, bool alt = false)
    {
        chart.keyPressed (juce::KeyPress (key, alt ? juce::ModifierKeys::altModifier : 0, 0));
    }

    Probe mainContent { PanelContext { .componentName = "MAINCOMPONENT" } };
};
}

TEST_F (MinuteViews, FollowsAListAndLeavesNothingBehind)
{
    auto chart = makeChart (R"({"isLite":true})");
    control ("next IMinStock::addCallback delay=100 times=20");
    for (const auto* code : { "SH600000", "SZ000001", "SZ300480", "SH603785", "SH000001", "SH600000" })
        chart->postCommand (ComponentCommand (HubCommand::stockChosen).set ("Code", code));
    ASSERT_TRUE (showsLine (*chart));
    EXPECT_EQ (chart->getStockCode(), "SH600000");
    EXPECT_EQ (chart->getSubIndicator(), "VOL") << "the index's amount has gone again";
    mainContent.params.stockList = { "SH600000", "SZ000001" };
    chart->postCommand (ComponentCommand (HubCommand::stockChosen).from ("MAINCOMPONENT").set ("Code", "SH600000"));
    EXPECT_TRUE (waitUntil ([&] { return chart->getComponentParams().stockList.size() == 2; })) << "of the panel that chose the share";
    EXPECT_EQ (countSubscriptions(), 1);
    EXPECT_FALSE (chart->keyPressed (juce::KeyPress (juce::KeyPress::pageDownKey)));
    press (*chart, '2', true);
    runMessageLoop (200);
    EXPECT_EQ (chart->getNumShownDays(), 1) << "there is no room for more";

    chart->postCommand (ComponentCommand (HubCommand::showHistoryMinutes).set ("Code", "SZ000001").set ("HistoryDate", 20240509));
    ASSERT_TRUE (waitUntil ([&] { return chart->getStockCode() == "SZ000001"; }) && showsLine (*chart));
    press (*chart, juce::KeyPress::rightKey);
    EXPECT_EQ (getBeijingDate (chart->getCrossHairTime()), 20240509) << "the day whose K-line was opened";
    auto& volumes = getChild<MinuteIndicatorBaseView> (getChild<SecondBlock> (*chart));
    EXPECT_TRUE (waitUntil ([&]
    {
        return volumes.createComponentSnapshot (volumes.getLocalBounds())
                   .getPixelAt (volumes.getWidth() - 1, volumes.getHeight() - 2).getSaturation() > 0.5f;
    })) << "the bar of 15:00";

    PanelFactory::getInstance()->add ("Probe", [] (const PanelContext& context) { return std::make_unique<Probe> (context); });
    BaseContent part;
    part.buildFromLayout (juce::JSON::parse (R"({"CONTENTNAME":"Probe","FOCUSKEYBOARD":true})"), {}, {});
    auto& list = *findProbe (part, "Probe");
    list.takesKeys = true;
    press (*chart, juce::KeyPress::returnKey);
    EXPECT_EQ (list.keys.size(), 1) << "the list opens its share, also while the cross-hair has the keyboard";
    chart = nullptr;
    EXPECT_EQ (countSubscriptions(), 0);
}

TEST_F (MinuteViews, KeysStepDaysSecuritiesAndMinutes)
{
    auto chart = makeChart();
    chart->postCommand (ComponentCommand (HubCommand::stockChosen)
                           .set ("Code", "SH600000").set ("StockList", juce::Array<juce::var> { "SZ000001", "SH600000" }));
    ASSERT_TRUE (showsLine (*chart));
    press (*chart, juce::KeyPress::downKey);
    press (*chart, juce::KeyPress::downKey);             // before the first day has come
    EXPECT_TRUE (waitUntil ([&] { return chart->getNumShownDays() == 3; }));
    chart->mouseWheelMove (makeMouseEvent (*chart, {}, {}, juce::ModifierKeys::leftButtonModifier), { .deltaX = 0, .deltaY = -1 });
    EXPECT_EQ (chart->getStockCode(), "SH600000") << "a finger slipped onto the wheel";
    press (*chart, juce::KeyPress::pageDownKey);
    EXPECT_EQ (chart->getStockCode(), "SZ000001") << "from the last one of the list to the first";
    EXPECT_TRUE (waitUntil ([&] { return chart->getNumShownDays() == 3; }));
    press (*chart, '1', true);
    EXPECT_EQ (chart->getNumShownDays(), 1);

    press (*chart, juce::KeyPress::leftKey);
    EXPECT_TRUE (chart->isCrossHairOn());
    press (*chart, juce::KeyPress::escapeKey);
    EXPECT_FALSE (chart->isCrossHairOn());
    EXPECT_FALSE (getChild<AxisLabel> (getChild<XCoordinate> (*chart)).isVisible()) << "the values at the axes go with it";

    const auto& last = mainContent.commands.back();      // linked panels hear of each step
    EXPECT_EQ (last.getNumber(), HubCommand::stockChosen);
    EXPECT_EQ (last.getText ("Code"), "SZ000001");
}

TEST_F (MinuteViews, AYoungShareStepsFromTheDaysThatItHas)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("market/bars/SZ000001.csv");
    file.create();
    file.replaceWithText ("time,open,high,low,close,volume,amount\n2024-05-09,10,10,10,10,100,1000\n2024-05-10,10,10,10,10,100,1000\n");
    dvx_fini();
    startMarket();
    file.deleteFile();

    auto chart = makeChart();
    chart->setStockCode ("SZ000001");
    press (*chart, '5', true);
    EXPECT_TRUE (waitUntil ([&] { return chart->getNumShownDays() == 2; }));
    press (*chart, juce::KeyPress::upKey);
    EXPECT_EQ (chart->getNumShownDays(), 1);
    chart = nullptr;
    dvx_fini();
    startMarket();
}

// Five days in a narrow window: two minutes and more share a pixel.
TEST_F (MinuteViews, CrossHairMeetsEveryMinute)
{
    auto chart = makeChart();
    chart->setSize (700, 500);
    chart->setStockCode ("SH600519");
    press (*chart, '5', true);
    ASSERT_TRUE (waitUntil ([&] { return chart->getNumShownDays() == 5; }));
    press (*chart, juce::KeyPress::rightKey);            // begins at the first minute
    EXPECT_EQ (getChild<AxisLabel> (getChild<MainNumberY> (*chart)).getText(), chart->getPricePane().buildLegend (chart->getCrossHairTime())[1].text);
    int steps = 0;
    for (int64_t before = -1; chart->getCrossHairTime() > before; ++steps)
    {
        before = chart->getCrossHairTime();
        press (*chart, juce::KeyPress::rightKey);
    }
    EXPECT_GE (steps, 4 * 241 + 60);

    const auto last = chart->getCrossHairTime();
    press (*chart, juce::KeyPress::leftKey);
    chart->setSize (900, 500);
    EXPECT_EQ (chart->getCrossHairTime(), last - 60) << "in a window of another size";
}

TEST_F (MinuteViews, OverlaysShareDaysAndRange)
{
    auto chart = makeChart();
    chart->setStockCode ("SH600000");
    for (const auto* code : { "SZ000001", "SZ300480", "SH603785" })
        EXPECT_TRUE (chart->addOverlay (code));
    EXPECT_FALSE (chart->addOverlay ("SZ000002")) << "three at most";
    EXPECT_TRUE (waitUntil ([&] { return countSubscriptions() == 4; }));
    press (*chart, '2', true);
    EXPECT_TRUE (waitUntil ([&] { return chart->getNumShownDays() == 2; }));
    press (*chart, juce::KeyPress::pageDownKey);
    EXPECT_EQ (chart->getPricePane().getNumOverlays(), 3);

    const auto again = makeChart (R"({"mainModule":true})", chart->getPageState());
    again->setStockCode ("SH600000");
    EXPECT_TRUE (waitUntil ([&] { return again->getNumShownDays() == 2; })) << "after a look at the K-lines";
    EXPECT_EQ (again->getPricePane().getOverlayNames(), chart->getPricePane().getOverlayNames());

    chart->setStockCode ("SZ300480");                    // not over itself; the overlay comes back with the next security
    EXPECT_EQ (chart->getPricePane().getNumOverlays(), 2);
    EXPECT_FALSE (chart->getPricePane().hasOverlay ("SZ300480"));
    const auto own = makeChart (R"({"mainModule":true})", chart->getPageState());
    own->setStockCode ("SZ300480");
    own->setStockCode ("SH600000");
    EXPECT_TRUE (own->getPricePane().hasOverlay ("SZ300480")) << "after a look at the K-lines";
    chart->setStockCode ("SH603785");                    // another overlay: the two change places
    EXPECT_TRUE (chart->getPricePane().hasOverlay ("SZ300480"));
    EXPECT_FALSE (chart->getPricePane().hasOverlay ("SH603785"));
    chart->setStockCode ("SH600000");
    EXPECT_TRUE (chart->getPricePane().hasOverlay ("SZ300480"));
    EXPECT_TRUE (chart->getPricePane().hasOverlay ("SH603785"));
    getChild<MainBlock> (*chart).removeAllOverlays();
    EXPECT_EQ (chart->getPricePane().getNumOverlays(), 0);
}

TEST_F (MinuteViews, ASuspendedOverlayLeavesTheScaleAlone)
{
    auto chart = makeChart();
    chart->setStockCode ("SH600000");
    ASSERT_TRUE (showsLine (*chart));
    for (const int days : { 1, 2 })                      // with two, it has the minutes of an earlier day, which isn't on show
    {
        MinAddBlock overlay ("SH600951", days, 0, [] {});
        overlay.setActive (true);
        ASSERT_TRUE (waitUntil ([&] { return overlay.getPreviousClose() > 0 && (days == 1 || overlay.legendEntries (-1)[1].text != "  0.00"); }));
        EXPECT_FALSE (overlay.getRange (getChild<XCoordinate> (*chart)).isSet()) << days;
    }
}

TEST_F (MinuteViews, IndicatorIsThereTheNextDay)
{
    CustomMgr::getInstance()->load();
    const auto* settings = R"({"ArchiveName":"minute_test","SubChart":["VOL"]})";
    auto chart = makeChart (settings);
    chart->setStockCode ("SH600000");
    EXPECT_EQ (chart->getSubIndicator(), "VOL");
    EXPECT_TRUE (chart->showIndicator ("MACD"));
    EXPECT_EQ (getChild<BtnContent> (*chart).getToggledTexts(), juce::StringArray ("MACD"));
    EXPECT_FALSE (chart->showIndicator ("KDJ"));
    chart = nullptr;
    chart = makeChart (settings);
    EXPECT_EQ (chart->getSubIndicator(), "MACD");
    CustomMgr::getInstance()->setValue ("minute_test", {});                      // another user, who has chosen none
    chart->onLoginChanged();
    EXPECT_EQ (chart->getSubIndicator(), "VOL");

    chart = makeChart (R"({"isLite":true,"SubChart":["VOL","MACD"]})");
    EXPECT_EQ (chart->getSubIndicator(), "MACD");
    chart->setStockCode ("SH600000");
    EXPECT_EQ (chart->getPricePane().getHeight(), (700 - 45) / 5 * 3) << "two panes below";
}
