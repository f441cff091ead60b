// The panels of one security over a live market, alone and together on the stock page.
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/WatchLists.h"
#include "stock/DayPanels.h"
#include "stock/Panels.h"
#include "stock/SingleStockInfo.h"
#include "stock/StockDetail.h"
#include "tests/dvex/library_support.h"
#include "tests/shell/framework/Probe.h"
#include "tests/widgets/Mouse.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/TabBars.h"

namespace
{
// A chart as the page knows it: shows what it is told, and speaks for its page.
class Chart final : public Probe
{
public:
    using Probe::Probe;

    void commandArrived (const ComponentCommand& command) override
    {
        Probe::commandArrived (command);
        if (! command.is (HubCommand::stockChosen))
            return;
        params.code = command.getText ("Code");
        params.stockList = command.getTexts ("StockList");
        if (isMainModule)
            postOpenStockCommand ({ .sender = getComponentName(), .code = params.code });
    }
    juce::String getStockCode() const override { return params.code; }
    juce::var getPageState() const override { return state; }

    juce::var state;
};

// Passes on what was chosen, as the main content does.
class Frame final : public Probe
{
public:
    using Probe::Probe;

    void commandArrived (const ComponentCommand& command) override
    {
        Probe::commandArrived (command);
        if (command.is (HubCommand::stockChosen))
            CComponentMgr::getInstance()->broadcast (command);
    }
    const ComponentCommand* last (int number) const
    {
        const auto found = std::find_if (commands.rbegin(), commands.rend(), [&] (const auto& command) { return command.getNumber() == number; });
        return found != commands.rend() ? &*found : nullptr;
    }
};
}

class StockPanels : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        const auto folder = juce::File::getCurrentWorkingDirectory();
        for (const auto* name : { "Page", "CommodityProperty", "system" })
            juce::File (DATA_FOLDER).getChildFile (name).copyDirectoryTo (folder.getChildFile (name));
        library_test::startMarket();
        CLookAndFeelMgr::getInstance();
        CustomMgr::getInstance()->load();

        auto& factory = *PanelFactory::getInstance();
        registerShellPanels (factory);
        registerStockPanels (factory);
        for (const auto* chart : { "MinuteView", "KChart", "WebBrowser", "MultiStockChart", "LiteQuotationComponent" })
            factory.add (chart, [] (const PanelContext& context) { return std::make_unique<Chart> (context); });
    }
    static void TearDownTestSuite() { dvx_fini(); }

    Stock_Detail& openPage (const juce::String& code, const juce::var& extend = {}, const juce::StringArray& list = {})
    {
        area = nullptr;
        area = std::make_unique<PageArea>();
        area->setVisible (true);
        area->setSize (1280, 630);
        EXPECT_TRUE (area->showPage ({ .fileName = "stock_detail.json", .params = { .code = code, .stockList = list }, .openingOptions = extend }));
        runMessageLoop (30);
        return dynamic_cast<Stock_Detail&> (*area->getContent().findActiveComponent());
    }
    void switchTo (StockView view, const juce::String& code = {})
    {
        openStockDetail (view, code);
        runMessageLoop (30);
        // The first of a kind takes longer
        waitUntil ([this] { return area->getContent().findActiveComponent()->getStockCode().isNotEmpty(); });
    }

    Frame frame { PanelContext { .componentName = "MAINCOMPONENT" } };
    std::unique_ptr<PageArea> area;
};

TEST_F (StockPanels, ViewsOfTheStockPage)
{
    auto& page = openPage ("SZ000001", juce::JSON::parse (R"({"DetailType":3})"), { "SH600000", "SZ000001", "SZ000002" });
    EXPECT_EQ (page.getDetailType(), StockView::ticks);
    EXPECT_EQ (page.getStockCode(), "SZ000001");
    EXPECT_FALSE (page.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey))) << "no view lies behind the first one";

    // A step on a full page reaches the frame, and the next view goes on with it.
    EXPECT_TRUE (page.keyPressed (juce::KeyPress (juce::KeyPress::pageDownKey)));
    runMessageLoop (30);
    EXPECT_EQ (page.getStockCode(), "SZ000002");
    ASSERT_NE (frame.last (200), nullptr);
    EXPECT_EQ (frame.last (200)->getText ("Code"), "SZ000002");
    switchTo (StockView::minute);
    EXPECT_EQ (page.getStockCode(), "SZ000002");
    EXPECT_EQ (page.getComponentParams().stockList.size(), 3);

    // The code in a command counts for the view that it opens, not for later ones.
    switchTo (StockView::kLine, "SH600000");
    EXPECT_EQ (page.getStockCode(), "SH600000");
    getChild<Chart> (page).state = juce::JSON::parse (R"({"Overlays":["SZ000001"]})");
    CComponentMgr::getInstance()->postToComponent (ComponentCommand (200).to ("StockDetail").set ("Code", "SH600519"));
    runMessageLoop (30);
    switchTo (StockView::priceVolume);
    EXPECT_EQ (page.getStockCode(), "SH600519");

    EXPECT_TRUE (page.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)));
    EXPECT_EQ (page.getDetailType(), StockView::kLine);
    EXPECT_EQ (static_cast<int> (page.getPageState()["DetailType"]), 1);
    EXPECT_EQ (getChild<Chart> (page).context.stateToRestore["Overlays"][0].toString(), "SZ000001") << "laid over the K-lines before";
    for (const int number : { HubCommand::switchStockPage, HubCommand::showFormula })
        page.handleMessage (CallsMessage (ComponentCommand (number).set ("DetailType", 1).set ("extend", juce::Array<juce::var> { 5 }).toJson()));
    EXPECT_TRUE (getChild<Chart> (page).commands.back().get ("extend").isArray()) << "only objects have options for the analysis panel";

    // A view that was chosen just before another page opened is made no more: its panels would take the names of those on show.
    openStockDetail (StockView::minute);
    area->showPage ({ .fileName = "min.json" });
    runMessageLoop (30);
    EXPECT_TRUE (CComponentMgr::getInstance()->postToComponent (ComponentCommand (1).to ("MinuteView")));
}

TEST_F (StockPanels, TheWheelOverTheNewestTradesScrollsTheColumn)
{
    auto& trades = getChild<CFenBi> (openPage ("SH600000"));
    const auto* column = trades.findParentComponentOfClass<juce::Viewport>();
    ASSERT_NE (column, nullptr);
    trades.mouseWheelMove (makeMouseEvent (trades, {}, {}, {}), { 0.0f, -0.2f, false, false, false });
    EXPECT_GT (column->getViewPositionY(), 0);
}

TEST_F (StockPanels, AVisitorDoesNotSeeManyPeriods)
{
    CUserMgr::getInstance()->signOut();
    ASSERT_TRUE (CUserMgr::getInstance()->isVisitor());
    auto& page = openPage ("SH600000", juce::JSON::parse (R"({"DetailType":5})"));
    EXPECT_EQ (page.getDetailType(), StockView::minute);
    EXPECT_EQ (page.getStockCode(), "SH600000");
    EXPECT_NE (frame.last (408), nullptr);

    switchTo (StockView::kLine);
    frame.commands.clear();
    switchTo (StockView::multiPeriod);
    EXPECT_EQ (page.getDetailType(), StockView::kLine);
    EXPECT_NE (frame.last (408), nullptr);
}

TEST_F (StockPanels, ThePanelAtTheLeftIsMadeWhenItIsOpened)
{
    auto& page = openPage ("SH600000");
    EXPECT_EQ (findChild<AnalysisComponent> (page), nullptr);

    auto& article = openPage ("SH600000", juce::JSON::parse (R"({"ex_URL":"#addr#/live_lesson"})"));
    auto* panel = findChild<AnalysisComponent> (article);
    ASSERT_NE (panel, nullptr);
    EXPECT_TRUE (panel->isVisible());
    EXPECT_EQ (findProbe (*panel, "WebBrowser")->settings["url"].toString(), "#addr#/live_lesson");
    for (const auto& command : findProbe (article, "MinuteView")->commands)
        EXPECT_TRUE (command.get ("extend")["ex_URL"].isVoid()) << "the view's pages don't show it too";

    // On the way back it is as it was left, also with a watch list in front of the article.
    dynamic_cast<Chart&> (*findProbe (*panel, "WebBrowser")).state = "second article";
    panel->tabBar->setCurrentIndex (0);
    auto& again = openPage ("SH600000", article.getPageState());
    panel = findChild<AnalysisComponent> (again);
    ASSERT_NE (panel, nullptr);
    EXPECT_NE (findProbe (*panel, "LiteQuotationComponent-mystock"), nullptr);
    panel->tabBar->setCurrentIndex (2);
    EXPECT_EQ (findProbe (*panel, "WebBrowser")->settings["url"].toString(), "#addr#/live_lesson");
    EXPECT_EQ (findProbe (*panel, "WebBrowser")->context.stateToRestore.toString(), "second article");
    panel->showPanel ("WebBrowser");
    EXPECT_TRUE (findProbe (*panel, "WebBrowser")->context.stateToRestore.isVoid()) << "a click on its own tab leads back to the list";

    auto& next = openPage ("SH600000");
    EXPECT_EQ (findChild<AnalysisComponent> (next), nullptr) << "that wasn't the user's choice";

    const auto clickOnEdge = [] (juce::Component& open) { getChild<juce::ImageButton> (open).onClick(); };
    clickOnEdge (next);
    auto& later = openPage ("SZ000001", juce::JSON::parse (R"({"DetailType":1})"));
    EXPECT_NE (findChild<AnalysisComponent> (later), nullptr) << "this was";
    clickOnEdge (later);
    EXPECT_FALSE (getChild<AnalysisComponent> (later).isVisible());
    CustomMgr::getInstance()->setValue ("stock_detail", makeObject ({ { "isExtended", true } }));
    later.onLoginChanged();
    EXPECT_TRUE (getChild<AnalysisComponent> (later).isVisible()) << "another user signed in, who has it open";
    clickOnEdge (later);                                 // closed for the other tests
}

TEST_F (StockPanels, TheColumnBesideTheChart)
{
    auto& page = openPage ("SH600000", {}, { "SZ000001", "SH600000" });
    auto& column = getChild<SingleVarietyInformation> (page);
    auto& book = getChild<CStockInfoFive> (column);
    EXPECT_TRUE (book.isVisible());
    EXPECT_EQ (column.tabBar->getNumTabs(), 5);
    auto& scrolled = getChild<juce::Viewport> (column);
    ASSERT_TRUE (scrolled.canScrollVertically());
    EXPECT_EQ (column.getContent()->getBottom(), scrolled.getViewArea().getBottom()) << "the newest trades are in sight";
    scrolled.setViewPositionProportionately (0, 1);
    EXPECT_GE (column.getContent()->getHeight(), 200);

    // The chart speaks of its security only; the list came with the page.
    ASSERT_TRUE (waitUntil ([&] { return column.lastCommand.getSender() == "MinuteView"; }));
    for (const int tab : { 0, 1 })
    {
        column.tabBar->setCurrentIndex (tab);
        frame.commands.clear();
        column.getContent()->keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
        ASSERT_TRUE (waitUntil ([&] { return frame.last (201) != nullptr; }));
        EXPECT_EQ (frame.last (201)->getTexts ("StockList").size(), 2) << "the page of all trades or prices has the same neighbours";
    }

    auto& chart = getChild<Chart> (page);
    chart.setWantsKeyboardFocus (true);
    area->addToDesktop (0);
    ASSERT_TRUE (waitUntil ([&] { chart.grabKeyboardFocus(); return chart.hasKeyboardFocus (false); }));
    juce::Component::unfocusAllComponents();
    clickOnScreen (*scrolled.getViewedComponent());
    EXPECT_TRUE (chart.hasKeyboardFocus (false)) << "the keys are the chart's, not those of the trades in the column";
    column.tabBar->setCurrentIndex (0);
    chart.keys.clear();
    chart.takesKeys = true;
    clickOnScreen (*column.tabBar);
    EXPECT_NE (column.tabBar->getCurrentIndex(), 0);
    for (const int key : { juce::KeyPress::downKey, juce::KeyPress::escapeKey })
        area->getPeer()->handleKeyPress (juce::KeyPress (key));
    EXPECT_EQ (chart.keys, std::vector { juce::KeyPress (juce::KeyPress::downKey) });
    EXPECT_EQ (column.tabBar->getCurrentIndex(), 0) << "Escape leads back to the former tab";
    column.getContent()->grabKeyboardFocus();
    EXPECT_FALSE (chart.hasKeyboardFocus (false));
    page.grabKeyboardFocus();
    EXPECT_TRUE (chart.hasKeyboardFocus (false)) << "a click on the side bar of the page is no longer about the trades";

    column.tabBar->setCurrentIndex (3);
    EXPECT_EQ (PanelFactory::kindOf (column.getContent()->getComponentName()), "FinancialView");
    EXPECT_EQ (column.getContent()->getStockCode(), "SH600000");
    scrolled.setViewPosition (0, 0);
    EXPECT_EQ (column.getContent()->getBottom(), scrolled.getViewArea().getBottom()) << "the list leads to its last figure";

    // An index has no company: the tab and its panel go together.
    column.setStockCode ("SH000001");
    EXPECT_FALSE (book.isVisible());
    EXPECT_EQ (column.tabBar->getNumTabs(), 3);
    EXPECT_EQ (column.tabBar->getCurrentIndex(), 0);
    EXPECT_EQ (PanelFactory::kindOf (column.getContent()->getComponentName()), "TimeDetailLite");

    // A hidden column costs nothing; shown again, it has the security chosen meanwhile.
    column.setVisible (false);
    runMessageLoop (20);
    EXPECT_EQ (library_test::countRegistrations ("ITick") + library_test::countRegistrations ("IFullQuoteStock"), 0);
    column.setStockCode ("SH600519");
    EXPECT_EQ (library_test::countRegistrations ("ITick"), 0);
    column.setVisible (true);
    EXPECT_EQ (column.getContent()->getStockCode(), "SH600519");
    EXPECT_EQ (column.tabBar->getNumTabs(), 5);
    EXPECT_EQ (column.tabBar->getCurrentTabName(), "finance") << "the one chosen before the index";
    column.tabBar->setCurrentIndex (0);
    EXPECT_EQ (library_test::countRegistrations ("ITick"), 1);

    column.tabBar->setCurrentIndex (1);
    switchTo (StockView::kLine);
    auto& besideBars = getChild<SingleVarietyInformation> (page);
    EXPECT_EQ (PanelFactory::kindOf (besideBars.getContent()->getComponentName()), "PriceDetailLite") << "as beside the minutes";
    besideBars.tabBar->setCurrentIndex (0);              // for the other tests
}

TEST_F (StockPanels, TradesGoOnAfterALostConnection)
{
    struct Count final : DayData::Listener { void onTickDataChanged() override { ++number; } int number = 0; } count;
    CTick_Data data;
    data.listener = &count;
    data.setCode ("SH600000");
    ASSERT_TRUE (waitUntil ([&] { return data.getTrades().size() > 300 && data.getTrades().front().auction; }));

    library_test::control ("drop 1");
    const auto before = data.getTrades().size();
    runMessageLoop (500);
    EXPECT_GE (data.getTrades().size(), before) << "nothing goes blank";
    library_test::control ("restore");
    count.number = 0;
    ASSERT_TRUE (waitUntil ([&] { return count.number > 1 && data.getTrades().size() >= before; }));
    runMessageLoop (200);
    EXPECT_TRUE (std::ranges::is_sorted (data.getTrades(), std::less_equal<> {}, &v1::Tick::time)) << "none twice";

    int64_t volume = 0;
    for (const auto& tick : data.getTrades())
        volume += tick.volume;
    const auto shown = library_test::parsed (library_test::control ("show SH600000").output);
    EXPECT_GT (volume, 0);
    EXPECT_NEAR (static_cast<double> (volume), static_cast<double> (shown["quote"]["volume"]), static_cast<double> (volume) * 0.001)
        << "none missing";
}

TEST_F (StockPanels, ShareCapitalIsTheSecuritysOwn)
{
    struct Arrival final : CStockInfoData::Listener { void quoteChanged() override { hasArrived = true; } bool hasArrived = false; } arrival;
    CStockInfoData data;
    data.listener = &arrival;
    const auto load = [&] (const char* code)
    {
        arrival.hasArrived = false;
        data.setCode (code);
        EXPECT_TRUE (waitUntil ([&] { return arrival.hasArrived; }));
        return data.getLatestQuote();
    };
    EXPECT_EQ (load ("SH600000").tradeCount, -1);
    const auto unpublished = load ("SZ002950");          // no company figures: the quote's own
    EXPECT_GT (unpublished.totalShares, 1e7);
    EXPECT_LT (unpublished.totalShares, 1e9);
    EXPECT_GT (unpublished.tradeCount, 0);
    EXPECT_TRUE (data.hasFiguresOfToday());

    data.setCode ("XX999999");
    runMessageLoop (50);
    EXPECT_EQ (data.getLatestQuote().last, 0);
    EXPECT_EQ (data.getLatestQuote().totalShares, 0);
    EXPECT_FALSE (data.hasFiguresOfToday()) << "a 市盈率 of 0.00 is none";
}
