// Flows of one security, northbound funds and position advice.
#include "QZ_Common/BeijingTime.h"
#include "capital/FundFlowPanel.h"
#include "capital/NorthChart.h"
#include "capital/NorthHoldings.h"
#include "capital/NorthQuota.h"
#include "capital/PositionPage.h"
#include "tests/RankList/Lists.h"
#include "tests/support/MessageLoop.h"
#include "tests/widgets/Mouse.h"

namespace
{
juce::String utf8 (const char* text) { return juce::String::fromUTF8 (text); }
void push (const juce::String& family, const juce::String& json)
{
    library_test::control ("push " + family.toStdString() + " '" + json.toStdString() + "'");
}
juce::String node (const juce::String& path, const juce::String& content)
{
    return "{\"code\":1103,\"data\":{\"success\":true,\"nodePath\":\"" + path + "\",\"nodeContent\":\"" + content.replace ("\"", "\\\"") + "\"}}";
}
}

class CapitalPanels : public ListTest {};

TEST (FlowParts, ShowAmountAndShare)
{
    v1::FundFlow flow;
    flow.superLarge = { 250'000'000, 750'000'000 };
    flow.small = { 500'000'000, 500'000'000 };
    EXPECT_EQ (formatFlowPart (flow, 7), utf8 ("2.50亿 { 12.50% }"));
    EXPECT_EQ (getFlowParts (flow)[0].name, utf8 ("超大单流出"));
    EXPECT_EQ (formatFlowPart ({}, 3), "0 { 0.00% }");

    flow.mainForceNet = -500'000'000;
    EXPECT_EQ (getMainFlows (flow)[2].name, utf8 ("主力净流出"));
    EXPECT_EQ (getMainFlows (flow)[2].amount, 500'000'000);

    pieComponent pie;
    pie.setSize (200, 200);
    pie.setFlow (flow);
    int shown = pieComponent::defaultPart;
    pie.onHover = [&] (int part) { shown = part; };
    pie.mouseMove (makeMouseEvent (pie, { 130, 100 }, {}, {}));
    EXPECT_NE (shown, pieComponent::defaultPart);
    pie.mouseExit (makeMouseEvent (pie, { 130, 100 }, {}, {}));
    EXPECT_EQ (shown, pieComponent::defaultPart) << "also when the mouse leaves in one leap";
}

TEST (RisingAndFalling, SharesFillTheBar)
{
    using Parts = std::array<int, 3>;
    EXPECT_EQ (divideBar (600, { 60, 10, 30 }, { 20, 20, 20 }), (Parts { 360, 60, 180 }));
    EXPECT_EQ (divideBar (600, { 0, 0, 0 }, { 20, 20, 20 }), (Parts { 200, 200, 200 }));
    EXPECT_EQ (divideBar (600, { 998, 1, 1 }, { 20, 20, 20 }), (Parts { 560, 20, 20 })) << "small ones stay readable";
    EXPECT_EQ (divideBar (600, { 50, 0, 50 }, { 20, 20, 20 }), (Parts { 300, 0, 300 }));
}

TEST (PositionLevels, ChangeAtTheirScores)
{
    const struct { PositionAspect aspect; int score; const char* text; } cases[]
    {
        { PositionAspect::sentiment, -100, "市场情绪很悲观" }, { PositionAspect::sentiment, -80, "市场情绪很悲观" },
        { PositionAspect::sentiment, -79, "市场情绪偏悲观" }, { PositionAspect::sentiment, 50, "市场情绪一般" },
        { PositionAspect::sentiment, 80, "市场情绪偏乐观" }, { PositionAspect::sentiment, 81, "市场情绪很乐观" },
        { PositionAspect::trend, 0, "大盘走势偏震荡" }, { PositionAspect::trend, 50, "" },
        { PositionAspect::capital, -80, "空头资金表现活跃" }, { PositionAspect::capital, 80, "多头资金表现活跃" },
        { PositionAspect::fundamentals, -80, "市场整体基本面较差" }, { PositionAspect::fundamentals, 41, "市场整体基本面更好" },
        { PositionAspect::fundamentals, 80, "市场整体基本面极佳" },
        { PositionAspect::sentiment, 101, "" }, { PositionAspect::sentiment, -101, "" },
    };
    for (const auto& [aspect, score, text] : cases)
        EXPECT_EQ (getPositionLevel (aspect, score).text, utf8 (text)) << score;

    PositionScores scores;
    EXPECT_EQ (scores.getCapitalSum(), noScore);
    scores.capital = { -30, -30, -20, noScore };
    EXPECT_EQ (scores.getCapitalSum(), -80);
    EXPECT_EQ (PositionImageCom::getMarkerOffset (-100), juce::Point<int> (-84, 0));
    EXPECT_EQ (PositionImageCom::getMarkerOffset (0), juce::Point<int> (0, -84));
}

TEST_F (CapitalPanels, FlowsBelongToTheSecurityOnShow)
{
    FundFlowComponent panel ({ .componentName = "Flows" });
    panel.setVisible (true);
    panel.setSize (380, 600);
    const auto picture = [&] { return panel.createComponentSnapshot (panel.getLocalBounds()); };
    const auto isBlank = [&]
    {
        const auto image = picture();
        return image.getPixelAt (290, 170) == image.getPixelAt (375, 170);       // no pie
    };
    panel.setStockCode ("SH600000");
    ASSERT_TRUE (waitUntil ([&] { return ! isBlank(); }));
    EXPECT_NE (picture().getPixelAt (10, 400), picture().getPixelAt (15, 400)) << "the table has lines";
    panel.setStockCode ("SZ999999");                     // nobody knows it
    EXPECT_TRUE (isBlank());
    panel.setStockCode ("SH600000");
    ASSERT_TRUE (waitUntil ([&] { return ! isBlank(); }));
    panel.setVisible (false);
    runMessageLoop (50);
    EXPECT_EQ (countQuotes(), 0);
}

TEST_F (CapitalPanels, NorthboundPointsStandInTheirMinutes)
{
    NorthChartData data (shanghaiChannel);
    ASSERT_TRUE (waitUntil ([&] { return data.getPoints().size() >= 61; }));
    const auto latest = data.getPoints().rbegin()->first;
    EXPECT_EQ (getBeijingTimeOfDay (data.getPoints().begin()->first), 930);

    // An older minute is mended, a later one follows, nonsense is left out.
    const auto point = [] (int64_t time, double value)
    {
        return node ("/bxzj/line", "{\"unix_trade_time\":" + juce::String (time)
                                       + ",\"net_buy\":" + juce::String (value) + ",\"net_in\":1}");
    };
    const auto count = data.getPoints().size();
    push ("bxzj::line SH", point (latest - 600 + 17, 5));
    ASSERT_TRUE (waitUntil ([&] { return data.getPoints().at (latest - 600).netBuy == 5; }));
    push ("bxzj::line", point (0, 7));
    push ("bxzj::line", "{\"data\":5}");
    push ("bxzj::line", point (latest + 600, 6));
    ASSERT_TRUE (waitUntil ([&] { return data.getPoints().rbegin()->first == latest + 600; }));
    EXPECT_EQ (data.getPoints().size(), count + 1);
    EXPECT_TRUE (waitUntil ([&] { return data.getPoints().at (latest - 600).netBuy != 5; })) << "minutes are missing: it asks for all";

    data.startDayIfNew (latest + 86'400);
    EXPECT_TRUE (data.getPoints().empty());
    push ("bxzj::line", point (latest, 8));
    runMessageLoop (200);
    EXPECT_TRUE (data.getPoints().empty()) << "yesterday's are void";
}

TEST_F (CapitalPanels, NorthboundAxisHasRoundSteps)
{
    NorthChartData data (shenzhenChannel);
    ASSERT_TRUE (waitUntil ([&] { return ! data.getPoints().empty(); }));
    NorthChart chart (data, NorthAmountKind::netBuy);
    chart.setSize (600, 300);
    const auto atLatest = makeMouseEvent (chart, { 188, 100 }, {}, juce::ModifierKeys::leftButtonModifier);
    chart.mouseMove (atLatest);
    chart.mouseDoubleClick (atLatest);                   // the cross-hair stays there
    const auto time = data.getPoints().rbegin()->first + 86'400;
    const auto show = [&] (int64_t at, double value)
    {
        push ("bxzj::line", node ("/bxzj/line", "{\"unix_trade_time\":" + juce::String (at)
                                                    + ",\"net_buy\":" + juce::String (value) + ",\"net_in\":5000000}"));
    };
    show (time, 0);
    show (time + 60, 3.2e9);
    ASSERT_TRUE (waitUntil ([&] { return data.getPoints().size() == 2; }));
    chart.refresh();
    const auto legend = chart.createComponentSnapshot ({ 64, 12, 60, 24 });
    bool isWritten = false;
    for (int x = 0; x < legend.getWidth(); ++x)
        isWritten |= legend.getPixelAt (x, 14) != legend.getPixelAt (59, 0);
    EXPECT_TRUE (isWritten) << "the amount of that minute of the new day";
    EXPECT_TRUE (chart.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey))) << "takes the cross-hair away";
    EXPECT_FALSE (chart.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey))) << "leaves the page";

    NorthYCoordinate buying (data, NorthAmountKind::netBuy), inflow (data, NorthAmountKind::netIn);
    for (auto* axis : { &buying, &inflow })
    {
        axis->setSize (54, 300);
        axis->computeRange();
    }
    ASSERT_EQ (buying.getMarks().size(), 11u);
    EXPECT_EQ (buying.getMarks()[0].text, "32.00");
    EXPECT_EQ (buying.getMarks()[1].text, "28.80");
    EXPECT_EQ (buying.getMarks()[10].text, "0.00");
    EXPECT_EQ (inflow.getRange(), (ValueRange { 1.5e7, 5e6 }));
}

TEST_F (CapitalPanels, HoldingsAreSortedAndDated)
{
    const auto panel = makePanel<CNWardFund_TableView> (R"({"defaultBlock":"BX_GGJH","QuotationViewType":25,"sortTitleId":1010})");
    ASSERT_TRUE (waitUntil ([&] { return codeAt (*panel, 0).isNotEmpty(); }));
    v1::stBlock block;
    v1::QZdata_GetBlockInfo ("qz_1_sec_10", block);
    EXPECT_EQ (panel->getModel().getNumRows(), static_cast<int> (block.members.size()));
    const auto value = [&] (int row)
    {
        quote_data::stUserDefineItem item;
        panel->getModel().valueProvider (panel->getModel().getRow (row)->code, "net_buy_vol", item);
        return item.texts.at (0).getDoubleValue();
    };
    for (int row = 1; row < 100; ++row)
        EXPECT_GE (value (row - 1), value (row));
}

TEST_F (CapitalPanels, AdviceStandsUnderItsDay)
{
    PositionData data;
    ASSERT_TRUE (waitUntil ([&] { return data.getHistory().size() == 250 && data.getScores().trend != noScore; }));
    Position_K chart (data);
    chart.setSize (1000, 400);
    ASSERT_TRUE (waitUntil ([&] { return chart.getChart().getData().getLastIndex() - chart.getChart().getData().getFirstIndex() == 65; }));
    const auto today = data.getHistory().rbegin()->second;
    EXPECT_EQ (chart.describeCandle (65), "2024-05-10 " + describePosition (today.weightScore));
    EXPECT_TRUE (chart.describeCandle (64).startsWith ("2024-05-09 "));
    EXPECT_EQ (chart.describeCandle (-1), juce::String());

    // A push changes only the score that it names, a new weight replaces the day's, and time 0 is no advice.
    const auto before = data.getScores();
    EXPECT_TRUE (waitUntil ([&]                          // the library has news of its own soon after the start
    {
        push ("cwkz", node ("/cwkz/zijinmian", R"({"balanceScores":-17})"));
        runMessageLoop (50);
        return data.getScores().capital[0] == -17 && data.getScores().capital[1] == before.capital[1];
    }));
    push ("cwkz", node ("/cwkz/weightScores", R"({"modifyTime":0,"weightScore":0})"));
    push ("cwkz", node ("/cwkz/weightScores", "{\"modifyTime\":" + juce::String (today.modifyTime + 60) + ",\"weightScore\":10}"));
    ASSERT_TRUE (waitUntil ([&] { return data.findRecord (today.modifyTime)->weightScore == 10; }));
    EXPECT_EQ (data.getHistory().size(), 250u);
    EXPECT_EQ (chart.describeCandle (65), utf8 ("2024-05-10 满仓"));
    EXPECT_EQ (data.findRecord (today.modifyTime + 2 * 86'400), nullptr) << "a day without advice";

    juce::var left;
    for (const int place : { 0, 120 })
    {
        PositionControl page ({ .componentName = "Page", .stateToRestore = left });
        page.setSize (1280, 500);
        EXPECT_GT (getChild<Position_K> (page).getHeight(), 300) << "a low page scrolls";
        auto& viewport = getChild<juce::Viewport> (page);
        EXPECT_EQ (viewport.getViewPositionY(), place) << "where the user was";
        viewport.setViewPosition (0, 120);
        left = page.getPageState();
    }
}

TEST_F (CapitalPanels, EarlierAdviceIsMissedUntilItComes)
{
    library_test::control ("next cwkz::getHistory fail");
    library_test::control ("next IKStock::addCallback fail");
    PositionData data;
    Position_K chart (data);
    const auto& candles = chart.getChart().getData();
    EXPECT_TRUE (waitUntil ([&] { return data.lacksHistory() && candles.hasFailed(); }));
    EXPECT_TRUE (waitUntil ([&] { return ! data.lacksHistory() && data.getHistory().size() == 250 && ! candles.hasFailed() && candles.size() > 0; }));
}
