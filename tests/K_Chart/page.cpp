// The chart as a panel, and the figures it shows.
#include "Market.h"

#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/page/ChartMouse.h"
#include "K_Chart/page/KChart.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/MessageThread.h"
#include "constants/Labels.h"
#include "formula/FormulaStore.h"
#include "shell/framework/PageCommands.h"
#include "tests/support/FindChild.h"
#include "tests/widgets/Mouse.h"
#include "widgets/Bubble.h"

TEST (PaneLayoutTest, keepsWhatTheUserDraggedUntilAPaneComesOrGoes)
{
    const juce::Range<int> area (60, 1060);
    PaneLayout layout;
    EXPECT_EQ (layout.getPanes (area).front(), area);

    layout.setCount (1);                                 // the panes share the height 7 to 3
    EXPECT_EQ (layout.getPanes (area)[0], juce::Range<int> (60, 760));
    EXPECT_EQ (layout.getPanes (area)[1], juce::Range<int> (762, 1060));

    ASSERT_EQ (layout.findBorder (area, 761), 1);
    layout.dragBorder (area, 1, 560);
    EXPECT_EQ (layout.getPanes ({ 60, 2060 })[0].getEnd(), 1060);                // the border stays in the middle, at any size
    layout.dragBorder (area, 1, 2000);
    EXPECT_EQ (layout.getPanes (area)[1].getEnd(), 1060);
    EXPECT_GE (layout.getPanes (area)[1].getLength(), 18);

    layout.setCount (3);
    const auto before = layout.getPanes (area);
    layout.toggleEnlarged (2);
    const auto enlarged = layout.getPanes (area);
    EXPECT_EQ (enlarged[0], before[0]);
    EXPECT_EQ (enlarged[1].getLength(), 18);
    EXPECT_GT (enlarged[2].getLength(), 500);
    EXPECT_EQ (enlarged[3].getEnd(), area.getEnd());
    for (const int place : { 300, before[0].getEnd() })
    {
        layout.dragBorder (area, 1, place);
        EXPECT_EQ (layout.getPanes (area)[0].getEnd(), place);
        EXPECT_EQ (layout.getPanes (area)[1].getLength(), 18) << "a double click still leads back";
    }
    layout.toggleEnlarged (2);
    EXPECT_EQ (layout.getPanes (area), before);
}

using BarFigures = ChartTest;

TEST_F (BarFigures, showSizesShortAndMissingValuesAsDashes)
{
    v1::HisQuote bar;
    bar.time = 1672848000;                               // Thursday, 5 January 2023
    bar.open = 10.0;
    bar.high = 11.5;
    bar.low = 9.5;
    bar.close = 11.0;
    bar.previousClose = 10.0;
    bar.volume = 123456789;
    bar.amount = 2.5e12;
    v1::ObjInfo share { .code = "SH688100", .type = 9 }, index { .code = "SH000001", .type = 0 };

    const auto textOf = [] (const std::vector<BarFigure>& figures, const juce::String& title)
    {
        const auto found = std::find_if (figures.begin(), figures.end(), [&] (const BarFigure& figure) { return figure.title == title; });
        return found != figures.end() ? found->text : juce::String ("no row");
    };
    const auto figures = describeBar (bar, share, false);
    for (const auto& [title, price] : { std::pair ("开  盘"_s, "10.00"), { "最高价"_s, "11.50" }, { "最低价"_s, "9.50" }, { "收  盘"_s, "11.00" } })
        EXPECT_EQ (textOf (figures, title), price) << title;
    EXPECT_EQ (textOf (figures, "成交量"_s), "123.5万"_s);
    EXPECT_EQ (textOf (figures, "成交额"_s), "2.50万亿"_s);
    EXPECT_EQ (textOf (figures, "涨  幅"_s), "10.00%");
    EXPECT_EQ (textOf (figures, "换  手"_s), "28.71%") << "of 430 million shares";
    EXPECT_EQ (figures.size(), 12u);
    EXPECT_EQ (describeBar (bar, index, false).size(), 9u);
    EXPECT_EQ (describeBarTime (bar.time, dayBars), "2023/01/05,四"_s);

    bar.previousClose = 0.0;
    EXPECT_EQ (textOf (describeBar (bar, share, false), "涨  幅"_s), "--");
    EXPECT_EQ (textOf (describeBar (bar, share, false), "振  幅"_s), "--");
}

TEST (RangeStatistics, CountFromTheCloseBeforeTheFirstBar)
{
    // Adjusted prices, half of those that were paid. The last bar is above the day before, but below its own start.
    const std::vector<v1::HisQuote> bars {
        { .open = 11, .high = 12, .low = 10.5, .close = 11.5, .volume = 100'000, .amount = 2.2e6, .averagePrice = 11, .previousClose = 10,
          .superLargeIn = 400'000, .superLargeOut = 150'000, .largeIn = 100'000, .largeOut = 50'000 },
        { .open = 11.5, .high = 13, .low = 11, .close = 11.5, .volume = 300'000, .amount = 7.2e6, .averagePrice = 12, .previousClose = 11.5,
          .superLargeIn = 50'000, .superLargeOut = 250'000, .largeIn = 50'000, .largeOut = 50'000 },
        { .open = 12.5, .high = 12.5, .low = 11.8, .close = 12, .volume = 100'000, .amount = 2.4e6, .averagePrice = 12, .previousClose = 11.5 } };
    QZ_KStatistics dialog;
    dialog.show (bars, { .code = "SH600000" });
    juce::StringArray figures;
    for (const auto& entry : dialog.getEntries())
        figures.add (entry.title.removeCharacters (" ") + entry.text);
    EXPECT_EQ (figures.joinIntoString (" "), "起始价:11.00 终止价:12.00 最高价:13.00 最低价:10.50 均价:11.80 振幅:25.00% 涨跌值:2.00 涨跌幅:20.00% 金额:1180.00万 总手:5000 "
                                             "平线:1 阴线:1 阳线:1 阶段资金净额:10.00万 资金流入期数:1 资金流出期数:1 资金流入合计:60.00万 资金流出合计:-50.00万"_s);
}

class KChartTest : public ChartTest
{
protected:
    std::unique_ptr<QZ_KChart> open (const char* settings, const char* code = "SH600000", const juce::var& left = {})
    {
        auto chart = std::make_unique<QZ_KChart> (PanelContext { .componentName = "KChart_test", .stateToRestore = left });
        chart->setVisible (true);
        chart->setSize (1000, 700);
        chart->applyLayoutParams (juce::JSON::parse (settings));
        chart->setStockCode (code);
        EXPECT_TRUE (waitUntil ([&] { return chart->getData().size() > 0; }));
        return chart;
    }

    static std::shared_ptr<CFormula> make (const char* name, const char* source, bool onMainChart = false)
    {
        auto formula = makeFormula (0);
        formula->setName (name);
        formula->setSource (source);
        formula->setOnMainChart (onMainChart);
        EXPECT_FALSE (formula->checkSource().isError()) << name;
        return formula;
    }

    static constexpr const char* pageSettings = R"({"Period":5,"recoverRight":1})";
};

// Adjusted prices aren't those that were paid, so amount by volume would lie far outside the bars.
TEST_F (KChartTest, averageOfARangeLiesWithinItsPrices)
{
    const auto chart = open (pageSettings);
    const auto& bars = chart->getData().getBars();
    const auto range = computeRange ({ bars.begin() + 100, bars.begin() + 120 }, chart->getData().getSecurity());
    EXPECT_GT (range.average, range.lowest);
    EXPECT_LT (range.average, range.highest);
}

TEST_F (KChartTest, isTheNextDayAsItWasLeft)
{
    constexpr const char* remembering = R"({"ArchiveName":"k_test","Period":5,"recoverRight":1})";
    {
        const auto chart = open (remembering);
        chart->selectPeriod (weekBars);
        chart->setAdjustMode (notAdjusted);
        chart->selectPeriod (99);                        // no such period
        chart->getChooser().selectTab (1);               // as an indicator from a menu does
        const auto saved = CustomMgr::getInstance()->getValue ("k_test");        // before the chart goes
        EXPECT_EQ ((int) saved["Period"], weekBars);
    }
    const auto chart = open (remembering);
    EXPECT_EQ (chart->getData().getPeriod(), weekBars);
    EXPECT_EQ (chart->getData().getAdjustMode(), notAdjusted);
    EXPECT_EQ (chart->getChooser().getSelectedTab(), 1);

    chart->setCandleStyles ({ .falling = 1, .rising = 2 });
    CustomMgr::getInstance()->setValue ("k_test", {});   // another user, who has chosen nothing
    chart->onLoginChanged();
    EXPECT_EQ (chart->getPricePane().getCandleStyles().falling, 2);
    EXPECT_EQ (chart->getPricePane().getCandleStyles().rising, 1);
    EXPECT_EQ (chart->getChooser().getSelectedTab(), 1) << "where an indicator asked him to sign in";
}

TEST_F (KChartTest, keepsWhatIsLaidOverItWhileAnotherViewIsOnShow)
{
    constexpr const char* settings = R"({"Period":5,"recoverRight":1,"SubChart":["VOL"]})";
    CFormulaMgr::getInstance()->addFormula (make ("VOL", "A:VOL;"));
    const auto chart = open (settings);
    chart->getPricePane().chooseOverlaySecurity ("SZ000001");
    chart->getPricePane().setCoordinateType (3);
    const int usual = chart->getPricePane().getHeight();
    chart->getPaneLayout().dragBorder (1, 200);
    ASSERT_LT (chart->getPricePane().getHeight(), usual);
    const auto again = open (settings, "SH600000", chart->getPageState());
    EXPECT_EQ (again->getPricePane().getHeight(), chart->getPricePane().getHeight());
    EXPECT_EQ (again->getPricePane().getOverlayCodes().joinIntoString (" "), "SZ000001");
    EXPECT_EQ (again->getPricePane().getPriceAxis().getCoordinateType(), 3);

    chart->setStockCode ("SZ000001");                    // not over itself; it comes back with the next security
    const auto own = open (settings, "SZ000001", chart->getPageState());
    EXPECT_TRUE (own->getPricePane().getOverlayCodes().isEmpty());
    own->setStockCode ("SH600000");
    EXPECT_EQ (own->getPricePane().getOverlayCodes().joinIntoString (" "), "SZ000001");
}

TEST_F (KChartTest, crossHairStaysOnItsBarAndScrollsAtTheEdge)
{
    const auto chart = open (pageSettings);
    const auto& data = chart->getData();
    const auto timeUnderCrossHair = [&] { return data.getBarTime (data.getFirstIndex() + data.getAnchorOffset()); };

    chart->keyPressed (juce::KeyPress (juce::KeyPress::leftKey));
    ASSERT_TRUE (chart->getCursor().isCrossHairOn());
    EXPECT_EQ (timeUnderCrossHair(), data.lastBar().time);

    chart->keyPressed (juce::KeyPress (juce::KeyPress::leftKey, juce::ModifierKeys::ctrlModifier, 0));
    const auto time = timeUnderCrossHair();
    EXPECT_EQ (data.indexOfTime (time), data.size() - 11);
    chart->keyPressed (juce::KeyPress (juce::KeyPress::upKey));
    EXPECT_EQ (timeUnderCrossHair(), time);

    chart->keyPressed (juce::KeyPress (juce::KeyPress::homeKey));
    const int first = data.getFirstIndex();
    const auto firstTime = data.getBarTime (first);
    chart->keyPressed (juce::KeyPress (juce::KeyPress::leftKey));
    EXPECT_LT (timeUnderCrossHair(), firstTime);
    for (auto* child : chart->getChildren())
        if (auto* figures = dynamic_cast<CQZ_ReticleView*> (child))
        {
            figures->setTopLeftPosition (300, 200);      // where the user dragged it
            chart->keyPressed (juce::KeyPress (juce::KeyPress::endKey));
            EXPECT_EQ (figures->getPosition(), juce::Point (300, 200));
            figures->setTopLeftPosition (800, 200);
            chart->setSize (600, 700);
            EXPECT_TRUE (chart->getLocalBounds().contains (figures->getBounds()));
            figures->setTopLeftPosition (300, 700 - figures->getHeight());
            chart->setStockCode ("SH688001");            // has more figures
            EXPECT_TRUE (chart->getLocalBounds().contains (figures->getBounds()));
            ASSERT_TRUE (waitUntil ([&] { return data.size() > 0; }));
        }

    ASSERT_TRUE (chart->showFormula (make ("own", "A:VOL;")));                   // its pane takes a part of the height
    auto& cross = getChild<CQZ_Reticle_XVernier> (*chart);
    const auto& pane = chart->getPricePane();
    EXPECT_NEAR (chart->getLocalPoint (&cross, cross.getPosition()).y, chart->getLocalPoint (&pane, pane.pointOfIndex (data.getAnchorOffset())).y, 1);
    chart->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey));
    EXPECT_FALSE (chart->getCursor().isCrossHairOn());
    EXPECT_EQ (data.getAnchorOffset(), -1);
}

TEST_F (KChartTest, theListOfIndicesLeadsBackFromOneThatItLacks)
{
    const auto chart = open (R"({"isLite":true,"mainIndexFunction":true})", "SZ399001");
    auto& list = getChild<juce::ComboBox> (*chart);
    const int row = list.getSelectedItemIndex();
    chart->setStockCode ("SZ399005");                    // as the wheel does
    EXPECT_EQ (list.getText(), "中小板指"_s);
    list.setSelectedItemIndex (row, juce::sendNotificationSync);
    EXPECT_EQ (chart->getStockCode(), "SZ399001");
}

TEST_F (KChartTest, theTimeAxisTellsTheTimeUnderTheMouseOrTheCrossHair)
{
    const auto chart = open (pageSettings);
    const auto& children = chart->getChildren();
    const auto* axis = *std::find_if (children.begin(), children.end(), [] (auto* child) { return dynamic_cast<CX_Coordinate*> (child) != nullptr; });
    const auto* label = axis->getChildComponent (0);
    const auto onAxis = axis->getBounds().getCentre();
    chart->getCursor().mouseMoved (onAxis);
    EXPECT_TRUE (label->isVisible());
    EXPECT_NEAR (label->getBounds().getCentreX(), onAxis.x, 1);
    chart->getCursor().mouseMoved (axis->getBounds().getBottomRight().translated (-1, -1));      // no bar there
    EXPECT_FALSE (label->isVisible());

    chart->keyPressed (juce::KeyPress (juce::KeyPress::leftKey));
    const auto place = label->getBounds();
    chart->getCursor().mouseMoved (onAxis);
    EXPECT_TRUE (label->isVisible());
    EXPECT_EQ (label->getBounds(), place) << "the cross-hair keeps it";
}

TEST_F (KChartTest, thePriceAxisTellsThePriceUpToItsEndsAndNotBeyond)
{
    const auto chart = open (pageSettings);
    auto& axis = chart->getPricePane().getPriceAxis();
    auto& label = getChild<CVernier> (axis);
    const auto height = static_cast<float> (axis.getHeight());
    for (const float y : { 0.0f, height - 1 })
    {
        axis.showCursorValueAt ({ 0, y });
        EXPECT_TRUE (label.isVisible());
        EXPECT_TRUE (axis.getLocalBounds().contains (label.getBounds())) << label.getBounds().toString();
    }
    axis.showCursorValueAt ({ 0, height + 50 });
    EXPECT_FALSE (label.isVisible());
}

// Where thousands are on show, several bars share a pixel.
TEST_F (KChartTest, crossHairGoesBarByBarHoweverManyAreOnShow)
{
    const auto chart = open (pageSettings);
    const auto& data = chart->getData();
    const auto press = [&] (int key) { chart->keyPressed (juce::KeyPress (key)); };
    while (data.getLastIndex() - data.getFirstIndex() < 2000)
    {
        press (juce::KeyPress::downKey);
        runMessageLoop (20);
    }

    press (juce::KeyPress::rightKey);
    for (int slot = 0; slot < 100; ++slot)
    {
        ASSERT_EQ (data.getAnchorOffset(), slot);
        press (juce::KeyPress::rightKey);
    }
    const auto time = data.getBarTime (data.getFirstIndex() + 100);
    for (const int zoom : { juce::KeyPress::upKey, juce::KeyPress::upKey, juce::KeyPress::upKey, juce::KeyPress::downKey, juce::KeyPress::downKey })
    {
        press (zoom);
        EXPECT_EQ (data.getBarTime (data.getFirstIndex() + data.getAnchorOffset()), time);
    }
}

TEST_F (KChartTest, aLostConnectionChangesNothingOnShow)
{
    const auto chart = open (pageSettings);
    const auto& data = chart->getData();
    library_test::control ("next v1::QZdata_getNews fail");
    library_test::control ("drop");
    chart->setStockCode ("SZ000001");                    // what is chosen meanwhile comes with the connection
    runMessageLoop (100);
    EXPECT_EQ (chart->getNewsMarks()->getMarks().size(), 0u);
    library_test::control ("restore");
    ASSERT_TRUE (waitUntil ([&] { return data.size() > 0; }));
    chart->reloadData();
    EXPECT_TRUE (waitUntil ([&] { return chart->getNewsMarks()->getMarks().size() > 0; }));

    chart->getPricePane().getData().scrollBy (-200);
    const auto shown = data.getBarTime (data.getFirstIndex());
    library_test::control ("drop");
    runMessageLoop (50);
    library_test::control ("restore");
    chart->reloadData();
    runMessageLoop (300);
    EXPECT_EQ (data.getBarTime (data.getFirstIndex()), shown);
    EXPECT_FALSE (chart->getPricePane().getPriceAxis().getTicks().empty());
}

TEST_F (KChartTest, goesThroughTheListThatItWasOpenedFrom)
{
    const auto chart = open (pageSettings);
    chart->postCommand (ComponentCommand (HubCommand::stockChosen)
                           .set ("Code", "SZ000002").set ("StockList", juce::Array<juce::var> { "SZ000002", "SH600009", "SH600519" }));
    ASSERT_TRUE (waitUntil ([&] { return chart->getStockCode() == "SZ000002"; }));
    chart->keyPressed (juce::KeyPress (juce::KeyPress::pageDownKey));
    EXPECT_EQ (chart->getStockCode(), "SH600009");
    chart->mouseWheelMove (makeMouseEvent (*chart, {}, {}, {}), { .deltaX = 0, .deltaY = -1 });
    EXPECT_EQ (chart->getStockCode(), "SH600519") << "down leads on, as Page Down does";
}

TEST_F (KChartTest, aClickMarksNothing)
{
    const auto chart = open (pageSettings);
    auto& pane = chart->getPricePane();
    AreaOperator range (*chart, pane);
    const auto xOf = [&] (int slot) { return pane.pointOfIndex (slot).translated ((float) pane.getX(), 0); };
    range.beginAt (xOf (3));
    EXPECT_FALSE (range.endAt (xOf (3)));
    EXPECT_FALSE (range.endAt (xOf (30)));               // the release of a press that began beside the chart
}

TEST_F (KChartTest, thePressThatClosesTheMenuOfARangeBeginsTheNextOne)
{
    const auto chart = open (pageSettings);
    auto& pane = chart->getPricePane();
    AreaOperator range (*chart, pane);
    const auto xOf = [&] (int slot) { return pane.pointOfIndex (slot).translated ((float) pane.getX(), 0); };
    range.beginAt (xOf (3));
    ASSERT_TRUE (range.endAt (xOf (8)));
    range.showMenu();
    juce::PopupMenu::dismissAllActiveMenus();
    range.beginAt (xOf (10));
    runMessageLoop (50);
    EXPECT_TRUE (range.endAt (xOf (20)));
}

TEST_F (KChartTest, sharesTheMouseWithItsDrawings)
{
    const auto chart = open (pageSettings, "SH600009");
    const auto formula = makeFormula (0);
    formula->setSource ("A:VOL;");
    formula->checkSource();
    ASSERT_TRUE (chart->showFormula (formula));
    ChartMenus menus (*chart);
    ChartMouse mouse (*chart, menus);
    auto& palette = *CDrawLineTools::getInstance();
    getChild<titleButton> (*chart, [] (auto& button) { return button.getText() == "画线"_s; }).onClick();
    const auto& drawings = *chart->getPricePane().getDrawings();
    const auto& lower = *chart->getIndicators().getPanes().back();
    const auto inLower = lower.getBounds().getCentre(), onLine = chart->getPricePane().getBounds().getCentre(),
               besideLine = onLine.translated (0, 60);
    constexpr int left = juce::ModifierKeys::leftButtonModifier, right = juce::ModifierKeys::rightButtonModifier;
    const auto click = [&] (juce::Point<int> place, int button, const std::function<void()>& meanwhile = [] {})
    {
        auto* target = chart->getComponentAt (place);
        const auto position = target->getLocalPoint (chart.get(), place).toFloat();
        const juce::MouseEvent event (juce::Desktop::getInstance().getMainMouseSource(), position, button,
                                      0, 0, 0, 0, 0, target, target, {}, position, {}, 1, false);
        for (auto* listener : { static_cast<juce::MouseListener*> (target), static_cast<juce::MouseListener*> (&mouse) })
            listener->mouseDown (event);
        meanwhile();
        for (auto* listener : { static_cast<juce::MouseListener*> (target), static_cast<juce::MouseListener*> (&mouse) })
            listener->mouseUp (event);
    };
    const auto countMenuEntries = []
    {
        const auto* menu = juce::Component::getCurrentlyModalComponent();
        const int count = menu != nullptr ? menu->getNumChildComponents() : 0;
        juce::PopupMenu::dismissAllActiveMenus();
        runMessageLoop (50);
        return count;
    };

    for (const int tool : { 7, (int) deleteOneLine })
    {
        chart->deactivatePanes();
        palette.pressTool (tool);
        EXPECT_TRUE (chart->getPricePane().removeSelectedDrawingOrIndicator()) << "it would take the share out of 自选股";
        click (inLower, left);
        EXPECT_FALSE (lower.isSelected());
        EXPECT_EQ (palette.getActiveToolId(), tool);
    }
    click (onLine, right);
    EXPECT_EQ (palette.getActiveToolId(), -1);
    EXPECT_EQ (countMenuEntries(), 0) << "it only put the eraser away";
    click (inLower, left);
    EXPECT_TRUE (lower.isSelected());

    palette.pressTool (7);
    click (onLine, left);
    ASSERT_TRUE (drawings.hasSelectedLine());
    click (inLower, left);
    EXPECT_FALSE (drawings.hasSelectedLine()) << "Delete would remove it";
    click (onLine, left);
    click (besideLine, right);
    EXPECT_EQ (countMenuEntries(), 2) << "the drawing's";
    EXPECT_TRUE (drawings.hasSelectedLine());
    click (besideLine, left);
    EXPECT_FALSE (drawings.hasSelectedLine());
    click (besideLine, right);
    EXPECT_GT (countMenuEntries(), 2) << "the chart's";

    palette.pressTool (deleteOneLine);
    click (onLine, right);
    EXPECT_EQ (countMenuEntries(), 0);
    EXPECT_EQ (drawings.getCurrentLines().size(), 1u);
    palette.pressTool (deleteOneLine);
    click (onLine, left);
    EXPECT_TRUE (drawings.getCurrentLines().empty());
    EXPECT_EQ (palette.getActiveToolId(), -1);

    const auto escape = [&]
    {
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, left);
        EXPECT_TRUE (chart->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)));
    };
    palette.pressTool (1);
    click (onLine, left, escape);
    EXPECT_TRUE (drawings.getCurrentLines().empty());
    palette.setVisible (false);
    click (onLine, left, [&]
    {
        chart->getRangeSelection().dragTo (onLine.translated (200, 0).toFloat());
        escape();
    });
    EXPECT_EQ (countMenuEntries(), 0) << "no range is marked";
    click (onLine, left, [&] { chart->getRangeSelection().dragTo (onLine.translated (200, 0).toFloat()); });
    juce::PopupMenu::dismissAllActiveMenus();            // by the press on the price axis that follows
    click (chart->getPricePane().getBounds().getTopRight().translated (-5, 60), left);
    EXPECT_EQ (countMenuEntries(), 0) << "that click began no range";

    auto& pane = chart->getPricePane();
    ASSERT_TRUE (pane.setFormula (make ("own", "A:CLOSE;", true)));
    auto& own = *pane.getIndicators().front();
    const std::function<void()> leave[] { [&] { click (inLower, left); },
                                          [&] { chart->keyPressed (juce::KeyPress (juce::KeyPress::tabKey)); },
                                          [&]
                                          {
                                              palette.pressTool (7);
                                              click (onLine, left);
                                          },
                                          [&] { pane.setFormula (make ("other", "A:OPEN;", true)); } };
    for (const auto& next : leave)
    {
        own.setLineSelected (true);
        next();
        EXPECT_FALSE (own.isLineSelected()) << "its menu, and Delete, would still be meant for it";
    }

    const auto turnWheel = [&] (int held)
    {
        chart->mouseWheelMove (makeMouseEvent (*chart, inLower, inLower, held), { .deltaX = 0, .deltaY = -1 });
        return chart->getStockCode();
    };
    EXPECT_EQ (turnWheel (left), "SH600009") << "something is being marked";
    palette.setVisible (true);
    palette.pressTool (5);
    click (onLine, left);
    EXPECT_EQ (turnWheel (0), "SH600009") << "the drawing lacks a point";
    palette.setVisible (false);                          // as by Escape
    EXPECT_NE (turnWheel (0), "SH600009");
}

TEST_F (KChartTest, statisticsReachBackBeyondTheBarsHeld)
{
    const auto chart = open (pageSettings);
    auto& pane = chart->getPricePane();
    library_test::control ("next IKStock::GetKline delay=300");
    pane.getData().scrollBy (-400);                      // the first bars held
    const auto& data = chart->getData();
    AreaOperator range (*chart, pane);
    const auto xOf = [&] (int slot) { return pane.pointOfIndex (slot).translated ((float) pane.getX(), 0); };
    range.beginAt (xOf (0));
    ASSERT_TRUE (range.endAt (xOf (5)));
    const int listener = pane.getData().changed.add ([&] (int) { range.barsChanged(); });

    const int held = data.size();
    const auto before = data.getBarTime (0);
    callAfterDelay (50, [&]
    {
        auto* dialog = juce::ModalComponentManager::getInstance()->getModalComponent (0);
        ASSERT_NE (dialog, nullptr);
        getChild<juce::Button> (*dialog, [] (auto& button) { return button.getName() == "startLeft"; }).onClick();
        EXPECT_TRUE (waitUntil ([&] { return data.getBarTime (data.getFirstIndex()) < before; }));
        juce::ModalComponentManager::getInstance()->cancelAllModalComponents();
    });
    range.showRangeStatistics();
    EXPECT_GT (data.size(), held);
    EXPECT_LT (data.getBarTime (data.getFirstIndex()), before);
    pane.getData().changed.remove (listener);
}

TEST_F (KChartTest, arrowsOfStatisticsLeaveOneBarAndNeedARange)
{
    const auto chart = open (pageSettings);
    auto& pane = chart->getPricePane();
    library_test::control ("next IKStock::GetKline delay=300");
    pane.getData().scrollBy (-400);                      // the first bars held; earlier ones are on their way
    const auto& data = chart->getData();
    AreaOperator range (*chart, pane);
    const auto xOf = [&] (int slot) { return pane.pointOfIndex (slot).translated ((float) pane.getX(), 0); };
    range.beginAt (xOf (0));
    ASSERT_TRUE (range.endAt (xOf (1)));
    const int listener = pane.getData().changed.add ([&] (int) { range.barsChanged(); });

    const int held = data.size();
    const auto getFirstTime = [&] { return data.getBarTime (data.getFirstIndex()); };
    const auto before = getFirstTime();
    callAfterDelay (50, [&]
    {
        auto* dialog = juce::ModalComponentManager::getInstance()->getModalComponent (0);
        ASSERT_NE (dialog, nullptr);
        const auto click = [&] (const char* arrow)
        {
            getChild<juce::Button> (*dialog, [&] (auto& button) { return button.getName() == arrow; }).onClick();
        };
        click ("endLeft");
        click ("endLeft");
        click ("startLeft");
        click ("startRight");                            // takes the click before back, whose bar is still being loaded
        EXPECT_TRUE (waitUntil ([&] { return data.size() > held; }));
        EXPECT_EQ (getFirstTime(), before) << "the start must not move in place of the end";
        range.cancel();                                  // as when the chart shows another security
        click ("endRight");
        EXPECT_EQ (getFirstTime(), before);
        juce::ModalComponentManager::getInstance()->cancelAllModalComponents();
    });
    range.showRangeStatistics();
    pane.getData().changed.remove (listener);
}

TEST_F (KChartTest, flamesStandOverDaysOnShowOnly)
{
    const auto chart = open (pageSettings);
    const auto* marks = chart->getNewsMarks();
    ASSERT_TRUE (waitUntil ([&] { return marks->getMarks().size() > 0; }));
    const auto check = [&]
    {
        for (const auto& mark : marks->getMarks())
        {
            const int index = chart->getData().indexOfTime (mark.time);
            EXPECT_GE (index, chart->getData().getFirstIndex());
            EXPECT_LE (index, chart->getData().getLastIndex());
        }
    };
    check();
    const auto newest = marks->getMarks();
    chart->getPricePane().getData().scrollBy (-100);
    ASSERT_TRUE (waitUntil ([&] { return marks->getMarks().size() > 0; }));
    EXPECT_FALSE (std::ranges::equal (marks->getMarks(), newest, {}, &InfoLandMine::Mark::time, &InfoLandMine::Mark::time));
    check();

    chart->selectPeriod (weekBars);
    EXPECT_TRUE (waitUntil ([&] { return chart->getData().size() > 0; }));
    EXPECT_EQ (marks->getMarks().size(), 0u);
    chart->selectPeriod (dayBars);
    EXPECT_TRUE (waitUntil ([&] { return marks->getMarks().size() > 0; }));
    chart->setStockCode ("SH000001");
    runMessageLoop (100);
    EXPECT_EQ (marks->getMarks().size(), 0u);
}

TEST (IndicatorMemory, keepsWhatTheUserMayNotSeeAtPresent)
{
    const auto isHidden = [] (const juce::String& name) { return name == "资金雷达"_s; };
    const juce::StringArray mine { "VOL", "资金雷达"_s, "MACD" };
    EXPECT_EQ (addHiddenIndicators (mine, { "VOL", "KDJ" }, isHidden), (juce::StringArray { "VOL", "资金雷达"_s, "KDJ" }));
    EXPECT_EQ (addHiddenIndicators (mine, {}, isHidden), juce::StringArray ("资金雷达"_s));
    EXPECT_EQ (addHiddenIndicators (mine, { "VOL", "资金雷达"_s }, [] (const juce::String&) { return false; }), (juce::StringArray { "VOL", "资金雷达"_s }));
}

// What the formula editor tries out is on show for a while, and never what the user keeps.
TEST_F (KChartTest, givesBackWhatAPreviewReplaced)
{
    auto& store = *CFormulaMgr::getInstance();
    for (const char* name : { "VOL", "MACD" })
        store.addFormula (make (name, "A:VOL;"));
    store.addFormula (make ("MA", "A:MA(CLOSE,5);", true));

    const auto chart = open (R"({"ArchiveName":"k_preview","Period":5,"MainChart":["MA"],"SubChart":["VOL","MACD"]})");
    const juce::StringArray before { "MA", "VOL", "MACD" };
    ASSERT_EQ (chart->getShownFormulaNames(), before);
    chart->keyPressed (juce::KeyPress (juce::KeyPress::tabKey));
    EXPECT_FALSE (chart->getPricePane().getIndicators()[0]->isVisible());
    EXPECT_FALSE (getChild<BtnContent> (*chart).getToggledTexts().contains ("MA")) << "a click there shows it again";
    chart->getIndicators().showIn (ChartIndicators::candles, "MA");
    EXPECT_TRUE (chart->getPricePane().getIndicators()[0]->isVisible()) << "what is chosen is drawn";
    const auto keptBelow = [] { return CustomMgr::getInstance()->getValue ("k_preview")["SubChart"]; };

    const auto draft = make ("draft", "A:CLOSE;");
    EXPECT_TRUE (chart->showFormula (draft));            // no pane is marked: the last one
    EXPECT_EQ (chart->getShownFormulaNames(), (juce::StringArray { "MA", "VOL", "draft" }));
    chart->saveArchive();
    EXPECT_EQ (keptBelow()[1].toString(), "MACD");

    draft->setSource ("A:");                             // the next error in the editor
    draft->checkSource();
    EXPECT_FALSE (chart->getIndicators().getPanes().back()->getFormula()->instructions.empty());

    draft->setSource ("A:OPEN;");
    draft->setOnMainChart (true);
    draft->checkSource();
    EXPECT_TRUE (chart->showFormula (draft));
    EXPECT_EQ (chart->getShownFormulaNames(), (juce::StringArray { "draft", "VOL", "MACD" }));
    chart->showFormula (nullptr);
    EXPECT_EQ (chart->getShownFormulaNames(), before);

    // A formula is renamed and saved while its preview is on show.
    chart->getIndicators().selectPane (chart->getIndicators().getPanes().back().get());
    chart->showFormula (make ("MACD2", "A:CLOSE;"));
    ASSERT_TRUE (store.renameFormula ("MACD", "MACD2"));
    store.addFormula (make ("MACD2", "A:CLOSE;"));
    chart->getIndicators().updateFormulas();
    EXPECT_EQ (chart->getShownFormulaNames(), (juce::StringArray { "MA", "VOL", "MACD2" }));
    EXPECT_EQ (keptBelow()[1].toString(), "MACD2");

    // A pane is closed while it shows a preview; a stored formula stays.
    chart->setPaneCount (0);
    chart->showFormula (draft);
    chart->deactivatePanes();
    chart->showFormula (store.getFormula ("VOL"));
    EXPECT_EQ (chart->getShownFormulaNames(), (juce::StringArray { "MA", "VOL" }));
    EXPECT_EQ (keptBelow()[0].toString(), "VOL");

    // Another indicator is chosen in the menu of a pane that was added for the preview.
    chart->setPaneCount (0);
    chart->showFormula (make ("below", "A:CLOSE;"));
    EXPECT_TRUE (chart->getIndicators().showIn (0, "VOL"));
    EXPECT_EQ (chart->getShownFormulaNames(), (juce::StringArray { "MA", "VOL" }));

    // One that went down to 0 is mended and renamed: the candles get their height back.
    const auto range = chart->getData().getMaxMin();
    const auto edit = [&store, &chart] (const char* name, const char* source)
    {
        ASSERT_TRUE (store.renameFormula (chart->getShownFormulaNames()[0].toStdString(), name));
        store.addFormula (make (name, source, true));
        chart->getIndicators().updateFormulas();
    };
    edit ("MA", "A:0;");
    EXPECT_EQ (chart->getData().getMaxMin().getStart(), 0);
    edit ("MA3", "A:CLOSE;");
    EXPECT_EQ (chart->getData().getMaxMin(), range);
    edit ("MA", "A:CLOSE;");

    // The user gives the indicator over the candles a pane of its own.
    store.getFormula ("MA")->setOnMainChart (false);
    chart->getIndicators().updateFormulas();
    EXPECT_EQ (chart->getShownFormulaNames(), (juce::StringArray { "VOL", "MA" }));
    for (const char* name : { "VOL", "MACD2", "MA" })
        store.removeFormula (name);
}

TEST_F (KChartTest, saysOnlyOfIndicatorsThatStayThatTheyDontSuit)
{
    const auto chart = open (pageSettings);
    chart->addToDesktop (0);
    auto& pane = chart->getPricePane();
    const int windows = juce::Desktop::getInstance().getNumComponents();
    EXPECT_TRUE (pane.setFormula (make ("技术策略", "A:CLOSE;", true)));    // for days only

    chart->selectPeriod (hourBars);
    EXPECT_TRUE (pane.setFormula (make ("小时策略", "A:CLOSE;", true)));
    runMessageLoop (20);
    EXPECT_EQ (juce::Desktop::getInstance().getNumComponents(), windows);

    chart->selectPeriod (weekBars);
    runMessageLoop (20);
    EXPECT_EQ (juce::Desktop::getInstance().getNumComponents(), windows + 1);
    hideBubble();
}

TEST_F (KChartTest, ownIndicatorsFollowTheRightsToWhatTheyRead)
{
    auto& store = *CFormulaMgr::getInstance();
    store.addFormula (make ("HOUSE", "B:7;"));
    store.addFormula (make ("mine", "A:\"HOUSE.B\";OWN:1;"));
    const auto chart = open (pageSettings);
    chart->showFormulaByName ("mine");
    store.addFormula (make ("over", "A:CLOSE;OWN:\"HOUSE.B\"*100000;", true));
    chart->showFormulaByName ("over");
    auto& pricePane = chart->getPricePane();
    const auto countValues = [&] { return chart->getIndicators().getPanes().back()->getData().getLegend().size(); };
    EXPECT_EQ (countValues(), 2u);

    for (const bool isOpen : { false, true })
    {
        store.setFormulaIdRecords (isOpen ? std::vector<FormulaIdRecord>() : std::vector<FormulaIdRecord> { { "10115", "HOUSE", false, 224, 0 } });
        chart->getIndicators().showSavedIndicators();
        EXPECT_EQ (countValues(), isOpen ? 2u : 1u) << "what is his own stays";
        EXPECT_EQ (pricePane.getPriceAxis().getRange().getEnd() > 10000, isOpen);
    }
}

TEST_F (KChartTest, followsCommands)
{
    const auto chart = open (R"({"isLite":true,"maximizeForWeb":true})");
    const auto send = [&] (const ComponentCommand& command)
    {
        chart->postCommand (command);
        runMessageLoop (20);
    };
    send (ComponentCommand (HubCommand::stockChosen).set ("Code", "SZ000001").set ("extend", makeKChartParams (hourBars, {})));
    EXPECT_EQ (chart->getStockCode(), "SZ000001");
    EXPECT_EQ (chart->getData().getPeriod(), hourBars);

    send (ComponentCommand (HubCommand::changePeriod).set ("shortcut", "97"));
    EXPECT_EQ (chart->getData().getPeriod(), weekBars);
    send (ComponentCommand (HubCommand::changePeriod).set ("shortcut", "100"));
    EXPECT_EQ (chart->getData().getPeriod(), weekBars);
    chart->selectPeriod (quarterBars);
    chart->keyPressed (juce::KeyPress (juce::KeyPress::F8Key));
    EXPECT_EQ (chart->getData().getPeriod(), minuteBars) << "after the last period comes the first";

    CFormulaMgr::getInstance()->addFormula (make ("over", "A:CLOSE;", true));
    CFormulaMgr::getInstance()->addFormula (make ("below", "A:CLOSE;"));
    auto& indicators = chart->getIndicators();
    chart->showFormulaByName ("below");
    indicators.selectPane (indicators.getPanes().back().get());
    send (ComponentCommand (HubCommand::stockChosen).set ("extend", makeKChartParams (-1, "over")));
    EXPECT_TRUE (indicators.getNamesOverCandles().contains ("over")) << "whatever pane is marked";

    send (ComponentCommand (HubCommand::minimizeChart));                         // the web page beside it gets the room
    EXPECT_EQ (chart->getMinimizeMode(), 2);
    send (ComponentCommand (HubCommand::minimizeChart));
    EXPECT_EQ (chart->getMinimizeMode(), 1);
}

TEST_F (KChartTest, showsNothingOfAnotherSecurityForAnUnknownCode)
{
    const auto chart = open (pageSettings);
    chart->keyPressed (juce::KeyPress (juce::KeyPress::leftKey));
    chart->setStockCode ("SH999998");
    runMessageLoop (50);
    EXPECT_EQ (chart->getData().size(), 0);
    EXPECT_EQ (chart->getNewsMarks()->getMarks().size(), 0u);
    chart->keyPressed (juce::KeyPress (juce::KeyPress::leftKey));
    chart->keyPressed (juce::KeyPress (juce::KeyPress::spaceKey));
    chart->onLoginChanged();
    EXPECT_EQ (chart->getData().getPeriod(), dayBars);
}
