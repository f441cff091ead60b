// The pages of feature indicators, funds and research papers.
#include "tests/RankList/Lists.h"

#include "QZ_Common/FunctionRights.h"
#include "selection/PastResults.h"
#include "selection/indicators/FundsRevealed.h"
#include "selection/indicators/IndicatorPage.h"
#include "selection/indicators/ReportPage.h"
#include "web/WebPanel.h"
#include "widgets/TabBars.h"

using Indicators = ListTest;

namespace
{
// The requests with this beginning since the last call of newCalls.
juce::StringArray newCalls (const juce::String& beginning)
{
    const juce::String marker = "qzxg::QZdata_getTeachers";
    juce::StringArray found;
    const auto status = library_test::control ("status").output;             // the toolkit can't read labels that are empty
    const auto calls = library_test::rowsOf (library_test::parsed ("{" + status.substr (status.find ("\"calls\"")))["calls"]);
    for (auto call = calls.rbegin(); call != calls.rend() && (*call)["call"] != marker; ++call)
        if ((*call)["call"].toString().startsWith (beginning))
        {
            juce::StringArray words { (*call)["call"].toString() };
            for (const auto& argument : library_test::rowsOf ((*call)["arguments"]))
                words.add (argument.toString());
            found.add (words.joinIntoString (" "));
        }
    qzxg::QZdata_getTeachers ({}, {});
    return found;
}
}

// Each choice asks for the three kinds and the contested shares once; 资金Top for the latter only.
TEST_F (Indicators, AChoiceOfFundsAsksOnce)
{
    newCalls ({});
    auto page = makePanel<CFundsRevealed> (R"({"ShowFundsTop":true,"siderBar":{"current":0,"FUNCLIST":[)"
                                           R"({"id":"qzp_lh","title":"a","function":"longhu"},)"
                                           R"({"id":"qzp_zl","title":"b","function":"zhuli"},)"
                                           R"({"id":"qzp_gg","title":"c","function":"gaoguan"}]}})");
    const auto asked = [] { return newCalls ("qzxg::QZdata_get").size(); };
    EXPECT_EQ (asked(), 4) << "when it opens";

    getChild<SidebarComponent> (*page).selectItem (1, true);
    EXPECT_EQ (asked(), 4);
    EXPECT_EQ (static_cast<int> (page->getPageState()["curFundsType"]), 2);

    auto& row = getChild<CAppendCondition> (*page);
    row.onChange ({ .isFirstOn = true });
    EXPECT_EQ (asked(), 4);
    row.onChange ({ .serverChoosesShares = true });
    EXPECT_EQ (asked(), 4);
    const auto own = page->getPageState()["conditions"][2];
    EXPECT_TRUE (own["complex"]);
    EXPECT_FALSE (own["firstCondition"]) << "the server's choice goes with no condition";
    getChild<SidebarComponent> (*page).selectItem (0, true);
    EXPECT_EQ (asked(), 4);
    EXPECT_FALSE (page->getPageState()["conditions"][2]["complex"]) << "and is that of one kind";

    auto& signals = getChild<CSelectStockCondition> (*page);
    signals.setSelectedConditions ("趋势共振"_s);
    auto& upper = getChild<CExtendSelectStockResult> (*page);
    getChild<CExtendSelectStockResult> (*page, [&] (auto& list) { return &list != &upper; }).onFundsTopChanged (true);
    EXPECT_EQ (asked(), 1);
    EXPECT_EQ (signals.getSelectedConditions(), "") << "it wasn't confirmed";
}

TEST_F (Indicators, APageOfOneSignalAsksForIt)
{
    newCalls ({});
    auto page = makePanel<CFormulaSelectStock> (R"({"signalFormula":"多头启动","formulaId":"0"})"_s);
    const auto calls = newCalls ("qzxg::QZdata_getszbXg");
    ASSERT_EQ (calls.size(), 1);
    EXPECT_EQ (calls[0], "qzxg::QZdata_getszbXg10 多头启动 qz_1_sec_8 6 excludeST"_s);
    EXPECT_EQ (page->getPageState()["curFormula"].toString(), "多头启动"_s);
}

// The server puts first what the main force buys most. Another order is the reader's, for this selection.
TEST_F (Indicators, PicksStandAsTheyAreSent)
{
    const juce::String settings (R"({"signalFormula":"多头启动","formulaId":"0"})"_s);
    const auto orderOf = [] (CFormulaSelectStock& page)
    {
        return getChild<CSelectStockResult> (page).getShareList().getModel().getRequest().sortField;
    };
    auto page = makePanel<CFormulaSelectStock> (settings);
    EXPECT_EQ (orderOf (*page), -1);

    getChild<CSelectStockResult> (*page).getShareList().setSortField (199);
    const auto state = page->getPageState();
    state["List"].getDynamicObject()->setProperty ("Row", 7);
    getChild<CSelectStockCondition> (*page).onConfirm();
    EXPECT_EQ (orderOf (*page), -1);

    CFormulaSelectStock again { PanelContext { .componentName = "Again", .stateToRestore = state } };
    again.applyLayoutParams (juce::JSON::parse (settings));
    EXPECT_EQ (orderOf (again), 199) << "as it was left";
    const auto placeOf = [] (CFormulaSelectStock& indicators)
    {
        return static_cast<int> (getChild<CSelectStockResult> (indicators).getShareList().getListState()["Row"]);
    };
    EXPECT_EQ (placeOf (again), 7);
    getChild<CSelectStockCondition> (again).onConfirm();
    EXPECT_EQ (placeOf (again), 0) << "another selection, before the former one was there";
}

// Without rights nothing is asked for; when they come, the page is as it was left.
TEST_F (Indicators, APageWaitsForItsRights)
{
    newCalls ({});
    auto page = std::make_unique<CFormulaSelectStock> (PanelContext { .componentName = "FormulaSelectStock" });
    page->callback = [] { return juce::JSON::parse (R"({"curFormula":"探底回升","range":["SHind365"],"isIncludeSt":true})"_s); };
    page->applyLayoutParams (juce::var (new juce::DynamicObject));
    EXPECT_EQ (newCalls ("qzxg::QZdata_getszbXg").size(), 0);
    EXPECT_EQ (page->getPageState()["curFormula"].toString(), "探底回升"_s) << "left again, it is kept";

    // 研报策略 leaves out tabs that the user, here a visitor, doesn't have, and opens none that he may not use.
    const auto papers = makePanel<ReportComponent> (R"({"TabBar":{"item":[{"id":"10116","text":"A"},{"id":"nobody's","text":"B"}]}})");
    Function_Mgr::getInstance()->requestPermission();
    ASSERT_TRUE (waitUntil ([&] { return papers->tabBar->getNumTabs() == 1; }));
    EXPECT_EQ (findChild<Web_Component> (*papers), nullptr) << "10116 is listed, but can't be used";
}

// Pages that are gone before their answers come. A sanitiser sees more of it than the test does.
TEST_F (Indicators, PagesMayCloseWhileTheyWait)
{
    library_test::control ("next '*' delay=200 times=40");
    makePanel<CFundsRevealed> (R"({"ShowFundsTop":true})");
    makePanel<CFormulaSelectStock> (R"({"signalFormula":"多头启动","formulaId":"0"})"_s);
    std::make_unique<CFormulaHistoryRecord> (PastResultsSource { .kind = ListKind::northbound });
    EXPECT_FALSE (waitUntil ([] { return false; }, 400));
    library_test::control ("next '*' delay=0 times=1");
}

TEST_F (Indicators, RenewedFundsKeepTheReadersOrderAndShare)
{
    const juce::String settings (R"({"ShowFundsTop":true,"siderBar":{"current":0,"FUNCLIST":[{"id":"qzp_lh","title":"a","function":"longhu"}]}})");
    auto page = makePanel<CFundsRevealed> (settings);
    const auto viewOf = [] (CFundsRevealed& funds) -> CQuotationViewWithResult& { return getChild<CExtendSelectStockResult> (funds).getShareList(); };
    auto& view = viewOf (*page);
    ASSERT_TRUE (waitUntil ([&] { return view.getModel().getNumRows() > 5; }));
    static_cast<CTableView::Listener&> (view).sortOrderChanged (view.getTable().getView().findColumn ({ "量比"_s }), false);
    const int field = view.getModel().getRequest().sortField;
    view.getTable().getView().selectRow (3, false);
    const auto marked = view.getStockCode();

    newCalls ({});
    library_test::control ("stamp ZiJinQiangChouUpdateFlag");
    ASSERT_TRUE (waitUntil ([] { return newCalls ("qzxg::QZdata_get").size() > 0; }));
    runMessageLoop (300);
    EXPECT_EQ (view.getModel().getRequest().sortField, field);
    EXPECT_EQ (view.getStockCode(), marked);

    const auto state = page->getPageState();
    state.getDynamicObject()->setProperty ("Chosen", 1);
    auto again = std::make_unique<CFundsRevealed> (PanelContext { .componentName = "Again", .stateToRestore = state });
    again->setVisible (true);
    again->setSize (1280, 768);
    again->applyLayoutParams (juce::JSON::parse (settings));
    EXPECT_TRUE (waitUntil ([&] { return viewOf (*again).getStockCode() == marked; }));
    EXPECT_EQ (viewOf (*again).getModel().getRequest().sortField, field);
    EXPECT_NE (&again->findPanelForKeyboard(), &viewOf (*again)) << "the keys are for the lower list, which was in use";

    getChild<CAppendCondition> (*again).onChange ({ .isFirstOn = true });
    EXPECT_EQ (viewOf (*again).getModel().getRequest().sortField, 500) << "another selection begins with the largest amounts";
    EXPECT_EQ (viewOf (*again).getModel().getNumRows(), 0) << "Return opens no share of the former one meanwhile";
    EXPECT_EQ (&again->findPanelForKeyboard(), &getChild<CExtendSelectStockResult> (*again)) << "the keys are for the shares that were chosen";
}
