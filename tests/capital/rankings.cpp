// The pages that rank shares and sectors, over a live market: what is on show always belongs to the tab, days and search of now.
#include "QZ_Common/Text.h"
#include "capital/FundFlowRanking.h"
#include "capital/MarginRanking.h"
#include "tests/RankList/Lists.h"
#include "tests/support/MessageLoop.h"
#include "tests/widgets/Mouse.h"
#include "widgets/TabBars.h"

namespace
{
const juce::String tabs (R"("mainModule":true,"TabBar":{"position":1,"height":24,)"
                         R"("item":[{"id":"HS_A","text":"A"},{"id":"SZ_CY","text":"B"},{"id":"hangye","text":"C"}]})");

CFundFlowListComplex* asFlows (BaseComponent& page) { return dynamic_cast<CFundFlowListComplex*> (&page); }
}

class Rankings : public ListTest
{
protected:
    template <typename Page> std::unique_ptr<Page> makePage (const juce::String& block, int field, const juce::var& state = {})
    {
        return openPage<Page> (juce::JSON::parse ("{" + tabs + ",\"defaultBlock\":\"" + block
                                                  + "\",\"sortTitleId\":" + juce::String (field) + "}"), state);
    }
    template <typename Page> std::unique_ptr<Page> openPage (const juce::var& settings, const juce::var& state)
    {
        auto page = std::make_unique<Page> (PanelContext { .componentName = "Page", .stateToRestore = state });
        page->setVisible (true);
        page->setSize (1280, 900);
        page->applyLayoutParams (settings);
        return page;
    }

    static RankingView& list (BaseComponent& page, const char* suffix)
    {
        return getChild<RankingView> (page, [&] (auto& view) { return view.getComponentName().endsWith (suffix); });
    }
    static RankingView& sectors (BaseComponent& page) { return list (page, "_sectors"); }
    static RankingView& stocks (BaseComponent& page) { return list (page, "_stocks"); }

    static void choose (BaseComponent& page, const juce::String& tab) { page.tabBar->setCurrentIndex (page.tabBar->findTab (tab)); }
    static int numRows (RankingView& view) { return view.getModel().getNumRows(); }
    static juce::var period (const char* start, const char* end, const char* block = "")
    {
        auto* state = new juce::DynamicObject;
        state->setProperty ("start_date", start);
        state->setProperty ("end_date", end);
        state->setProperty ("block_id", block);
        return state;
    }
    static double amountAt (RankingView& view, int row)
    {
        quote_data::stUserDefineItem item;
        view.getModel().valueProvider (view.getModel().getRow (row)->code, "JieduanZiJiLiJingE", item);
        return item.texts.empty() ? 0 : item.texts[0].getDoubleValue();
    }
};

TEST_F (Rankings, APeriodRanksAllAndLeavesOtherColumnsToTheMarket)
{
    const auto page = makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240424", "20240509"));
    auto& view = stocks (*page);
    ASSERT_TRUE (waitUntil ([&] { return codeAt (view, 0).isNotEmpty(); }));
    EXPECT_GT (numRows (view), 4500);
    const auto answer = library_test::answerOf ([] (JsonCallback callback)
    {
        dvex::QZdata_getFundFlow ("20240424", "20240509", dvex::SecType::stocks, callback);
    });
    const auto amounts = library_test::rowsOf (library_test::parsed (answer.text)["data"]["share_huge_net_set"]);
    EXPECT_EQ (codeAt (view, 0), amounts.back()["seccode"].toString()) << "the largest amount of those days";
    for (const auto& share : amounts)
        EXPECT_EQ (view.createCell (share["seccode"].toString().toStdString(), "JieduanZiJiLiJingE", 0)->text, formatAmount (share["hugenet"]));
    for (int row = 1; row < 30; ++row)
        EXPECT_GE (amountAt (view, row - 1), amountAt (view, row));
    EXPECT_EQ (announced()[announced().size() - 1], codeAt (view, 0)) << "the panel beside it shows the first share";

    view.sortByColumn (view.getTable().getView().getColumnKeys().indexOf ("ZhangFu%") + 1, true);
    EXPECT_TRUE (waitUntil ([] { return countOrders() == 1; })) << "the library keeps the order from now on";
    runMessageLoop (300);
    EXPECT_LT (countQuotes(), 60) << "only what is on show is subscribed";
}

TEST_F (Rankings, AmountsOfAPeriodAndPricesAreInSightAlsoOnANarrowScreen)
{
    const auto asShipped = juce::JSON::parse (juce::File (DATA_FOLDER "/Page/funds_sta.json"))["FIRSTCOMPONENT"]["Archive"];
    const auto expectInSight = [] (const CTableView& table)
    {
        for (const int id : { table.findKeyColumn(), table.getColumnKeys().indexOf ("XianJia") + 1 })
        {
            const auto* place = table.getColumnLayout().findPlace (id);
            ASSERT_NE (place, nullptr);
            EXPECT_EQ (table.getColumnLayout().getReadablePart (*place).getLength(), place->column->width) << place->column->record.title;
        }
    };
    for (const bool comesBack : { false, true })
    {
        const auto page = openPage<CFundFlowListComplex> (asShipped, comesBack ? period ("20240424", "20240509") : juce::var());
        page->setSize (900, 660);
        auto& view = static_cast<CFundFlowView&> (stocks (*page));
        if (! comesBack)
        {
            ASSERT_TRUE (waitUntil ([&] { return codeAt (view, 0).isNotEmpty(); }));
            view.setPeriod ({ "20240424", "20240509" });
        }
        ASSERT_TRUE (waitUntil ([&] { return codeAt (view, 0).isNotEmpty() && amountAt (view, 0) != 0; }));
        expectInSight (view.getTable().getView());
        page->setSize (1280, 660);
        page->setSize (900, 660);
        expectInSight (view.getTable().getView());
        view.clearPeriod();
        EXPECT_EQ (view.getTable().getView().getSidewaysPosition(), 0);
    }
}

TEST_F (Rankings, OnlyTheLatestDaysAreShownAndDaysWithoutTradeLeaveTheMembers)
{
    const auto page = makePage<CFundFlowListComplex> ("SZ_CY", 1000);
    auto& view = static_cast<CFundFlowView&> (stocks (*page));
    ASSERT_TRUE (waitUntil ([&] { return codeAt (view, 0).isNotEmpty(); }));
    library_test::control ("next dvex::QZdata_getFundFlow delay=700");
    view.setPeriod ({ "20240301", "20240509" });
    view.setPeriod ({ "20240509", "20240509" });
    ASSERT_TRUE (waitUntil ([&] { return amountAt (view, 0) != 0; }));
    const auto first = codeAt (view, 0);
    const double amount = amountAt (view, 0);
    runMessageLoop (900);
    EXPECT_EQ (codeAt (view, 0), first);
    EXPECT_EQ (amountAt (view, 0), amount) << "the late answer is of other days";

    view.setPeriod ({ "20240504", "20240505" });
    ASSERT_TRUE (waitUntil ([&] { return amountAt (view, 0) == 0; }));
    runMessageLoop (300);
    EXPECT_EQ (codeAt (view, 0), first) << "without amounts there is no other order";
    view.sortByColumn (view.getTable().getView().getColumnKeys().indexOf ("JieduanZiJiLiJingE") + 1, false);
    EXPECT_EQ (codeAt (view, 0), first);
    v1::stBlock block;
    v1::QZdata_GetBlockInfo ("SZI00131", block);
    EXPECT_EQ (numRows (view), static_cast<int> (block.members.size()));
    EXPECT_EQ (textAt (view, 0, "JieduanZiJiLiJingE"), juce::String::fromUTF8 ("一"));
}

TEST_F (Rankings, AChosenSectorShowsItsSharesAlsoAfterASearch)
{
    const auto page = makePage<CFundFlowListComplex> ("hangye", 1000);
    ASSERT_NE (asFlows (*page), nullptr);
    auto& above = sectors (*page);
    auto& below = stocks (*page);
    const auto showsItsMembers = [&]
    {
        v1::stBlock block;
        return v1::QZdata_GetBlockInfo (codeAt (above, 0).toStdString(), block)
            && below.getModel().getRequest().blockId == block.id
            && numRows (below) == static_cast<int> (block.members.size());
    };
    ASSERT_TRUE (waitUntil (showsItsMembers));
    EXPECT_GT (numRows (above), 50);
    for (const auto& code : announced())
        EXPECT_FALSE (code.startsWith ("QZ")) << "sectors are told to nobody";

    auto& search = *dynamic_cast<CSearchBar*> (page->getChildComponent (0));
    v1::ObjInfo share;
    v1::QZdata_GetGoodsinfo (share, "SH600000", 0);
    search.onStockChosen (share);
    ASSERT_TRUE (waitUntil ([&] { return codeAt (below, 0) == "SH600000" && numRows (above) == 1; }));
    EXPECT_EQ (numRows (below), 1);
    search.onCleared();
    EXPECT_TRUE (waitUntil ([&] { return numRows (above) > 50 && showsItsMembers(); }));
}

TEST_F (Rankings, ASearchThatChangesTheTabKeepsThePeriod)
{
    const auto page = makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240424", "20240509"));
    v1::stBlock list;
    ASSERT_TRUE (v1::QZdata_GetBlockInfo (toBlockId ("hangye").toStdString(), list));
    v1::ObjInfo sector;
    v1::QZdata_GetGoodsinfo (sector, list.members.at (0), 0);
    dynamic_cast<CSearchBar*> (page->getChildComponent (0))->onStockChosen (sector);
    EXPECT_EQ (page->tabBar->getCurrentTabName(), "hangye");
    EXPECT_TRUE (waitUntil ([&] { return numRows (sectors (*page)) == 1 && amountAt (sectors (*page), 0) != 0; }));
    EXPECT_EQ (&page->findPanelForKeyboard(), &stocks (*page)) << "there is but one sector to go through";

    page->addToDesktop (0);
    ASSERT_TRUE (waitUntil ([&] { sectors (*page).grabKeyboardFocus(); return sectors (*page).hasKeyboardFocus (true); }));
    clickOnScreen (getChild<juce::HyperlinkButton> (*page));
    EXPECT_TRUE (sectors (*page).hasKeyboardFocus (true)) << "Return is for the list in use, and doesn't press the button again";

    ASSERT_TRUE (waitUntil ([&] { stocks (*page).grabKeyboardFocus(); return stocks (*page).hasKeyboardFocus (true); }));
    EXPECT_NE (&page->findPanelForKeyboard(), &sectors (*page)) << "the keyboard comes back to the list that was in use";
    choose (*page, "HS_A");
    choose (*page, "hangye");
    EXPECT_TRUE (sectors (*page).hasKeyboardFocus (true)) << "the next keys are for the list that the tab has brought";
    EXPECT_EQ (&page->findPanelForKeyboard(), &sectors (*page));
    ASSERT_TRUE (waitUntil ([&] { return numRows (sectors (*page)) > 1 && sectors (*page).getStockCode().isNotEmpty(); }));
    const auto former = sectors (*page).getStockCode();
    page->keyPressed (juce::KeyPress (juce::KeyPress::downKey));
    EXPECT_NE (sectors (*page).getStockCode(), former) << "also a key that the search field leaves to the page";

    dynamic_cast<CSearchBar*> (page->getChildComponent (0))->onStockChosen (sector);
    juce::Component::unfocusAllComponents();             // as the search field does
    clickOnScreen (getChild<juce::HyperlinkButton> (*page));
    EXPECT_TRUE (sectors (*page).hasKeyboardFocus (true)) << "the search was an interruption only";
    page->removeFromDesktop();                           // pages leave the screen before they are deleted
}

TEST_F (Rankings, MarginFiguresBelongToTheTabAndFailuresShowNoOthers)
{
    const auto page = makePage<CMarginFinancingComponent> ("HS_A", 514);
    auto& view = stocks (*page);
    ASSERT_TRUE (waitUntil ([&] { return codeAt (view, 0).isNotEmpty(); }));
    const int all = numRows (view);
    EXPECT_GT (all, 1000);

    library_test::control ("next dvex::QZdata_getMTSSRank fail");
    choose (*page, "SZ_CY");
    EXPECT_TRUE (waitUntil ([&] { return noticeIn (view).isNotEmpty(); }));
    EXPECT_EQ (numRows (view), 0) << "no rows of the former tab";
    page->reloadData();
    ASSERT_TRUE (waitUntil ([&] { return numRows (view) > 0; }));
    EXPECT_LT (numRows (view), all);
    EXPECT_TRUE (codeAt (view, 0).startsWith ("SZ30"));
}

TEST_F (Rankings, AMarginSearchFindsTheShareAndItsSectorOrSaysSo)
{
    const auto page = makePage<CMarginFinancingComponent> ("hangye", 514);
    auto& search = *dynamic_cast<CSearchBar*> (page->getChildComponent (0));
    const auto find = [&] (const char* code)
    {
        v1::ObjInfo share;
        v1::QZdata_GetGoodsinfo (share, code, 0);
        search.onStockChosen (share);
    };
    find ("SH600000");                                   // before any answer is there
    ASSERT_TRUE (waitUntil ([&] { return codeAt (stocks (*page), 0) == "SH600000" && numRows (sectors (*page)) == 1; }));
    find ("SZ000950");                                   // nobody trades it on margin
    EXPECT_TRUE (waitUntil ([&] { return ! stocks (*page).isVisible() && ! sectors (*page).isVisible(); }));
    EXPECT_TRUE (waitUntil ([&] { return announced()[announced().size() - 1].isEmpty(); })) << "neither do the panels beside it keep a share";
    EXPECT_EQ (page->getStockCode(), juce::String()) << "nor is there one for the keys";
    page->addToDesktop (0);
    clickOnScreen (getChild<juce::Button> (search));
    EXPECT_FALSE (search.hasKeyboardFocus (true));
    EXPECT_TRUE (waitUntil ([&] { return sectors (*page).isVisible() && numRows (sectors (*page)) > 50 && numRows (stocks (*page)) > 1; }));
    const auto marked = page->getStockCode();
    EXPECT_TRUE (page->keyPressed (juce::KeyPress (juce::KeyPress::downKey)));
    EXPECT_NE (page->getStockCode(), marked) << "the next keys are for the list";
}

TEST_F (Rankings, ASearchEndsWithItsTextOrByItsTab)
{
    const auto page = makePage<CMarginFinancingComponent> ("HS_A", 514);
    auto& view = stocks (*page);
    ASSERT_TRUE (waitUntil ([&] { return numRows (view) > 1000; }));
    auto& search = *dynamic_cast<CSearchBar*> (page->getChildComponent (0));
    auto& editor = getChild<MyEditor> (search);
    for (const bool byTab : { false, true })
    {
        editor.setText ("600000");
        editor.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
        ASSERT_TRUE (waitUntil ([&] { return numRows (view) == 1; }));
        if (byTab)
            choose (*page, page->tabBar->getCurrentTabName());
        else
            editor.setText ({});
        EXPECT_TRUE (waitUntil ([&] { return numRows (view) > 1000; }));
        EXPECT_EQ (search.getText(), juce::String());
    }
    page->addToDesktop (0);
    editor.grabKeyboardFocus();
    EXPECT_FALSE (editor.keyPressed (juce::KeyPress (juce::KeyPress::downKey)));
    EXPECT_TRUE (stocks (*page).hasKeyboardFocus (true)) << "the arrow keys are for the list";
    page->removeFromDesktop();
}

TEST_F (Rankings, AFruitlessSearchIsToldBesideItsText)
{
    const auto page = makePage<CFundFlowListComplex> ("HS_A", 1000);
    auto& search = *page->getChildComponent (0);
    auto& editor = getChild<MyEditor> (search);
    editor.setText ("qqqq");
    editor.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));

    const juce::Component* notice = nullptr;
    for (int i = 0; i < juce::Desktop::getInstance().getNumComponents(); ++i)
        if (auto* window = juce::Desktop::getInstance().getComponent (i); window->isVisible())
            notice = window;
    ASSERT_NE (notice, nullptr);
    EXPECT_FALSE (notice->getScreenBounds().intersects (search.getScreenBounds()));
}

TEST_F (Rankings, AFruitlessSearchComesBackWithoutAShareAndEndsWithTheFormerOne)
{
    const auto find = [] (BaseComponent& page)
    {
        v1::ObjInfo share;
        v1::QZdata_GetGoodsinfo (share, "SH600000", 0);
        dynamic_cast<CSearchBar*> (page.getChildComponent (0))->onStockChosen (share);
    };
    const auto left = makePage<CFundFlowListComplex> ("SZ_CY", 1000, period ("20240424", "20240509"));
    auto& list = stocks (*left);
    ASSERT_TRUE (waitUntil ([&] { return codeAt (list, 5).isNotEmpty() && amountAt (list, 0) != 0; }));
    list.getTable().getView().selectRow (5, false);
    const auto chosen = list.getStockCode();
    find (*left);
    ASSERT_TRUE (waitUntil ([&] { return announced()[announced().size() - 1].isEmpty(); }));

    const auto back = makePage<CFundFlowListComplex> ("SZ_CY", 1000, left->getPageState());
    runMessageLoop (500);
    EXPECT_FALSE (stocks (*back).isVisible());
    EXPECT_EQ (announced()[announced().size() - 1], juce::String()) << "also once the amounts are there";
    dynamic_cast<CSearchBar*> (back->getChildComponent (0))->onSearchEnded();
    EXPECT_TRUE (waitUntil ([&] { return back->getStockCode() == chosen && announced()[announced().size() - 1] == chosen; }));
}

TEST_F (Rankings, APageComesBackAsItWasLeft)
{
    const auto page = makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240424", "20240509", "SZI00131"));
    const auto state = page->getPageState();
    EXPECT_EQ (state["block_id"].toString(), "SZI00131");
    EXPECT_EQ (state["start_date"].toString(), "20240424");
    EXPECT_EQ (page->tabBar->getCurrentTabName(), "SZ_CY");

    const auto backwards = makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240509", "20240424"));
    EXPECT_EQ (backwards->getPageState()["start_date"].toString(), juce::String()) << "no such days";
}

TEST_F (Rankings, APeriodStartsBeforeItEnds)
{
    const auto page = makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240506", "20240509"));
    auto& start = getChild<CDateBar> (*page);
    click (start, { 5, 5 });
    auto& calendar = getChild<CCalendar> (*juce::Component::getCurrentlyModalComponent());
    click (calendar, { 140, 107 });                      // the 9th
    EXPECT_EQ (toText (start.getDay()), "2024-05-06");
    click (calendar, { 100, 107 });
    EXPECT_EQ (toText (start.getDay()), "2024-05-08");
}

TEST_F (Rankings, ListsComeBackWhereTheyWereLeft)
{
    const auto check = [&] (const auto& makeAgain)
    {
        const auto left = makeAgain ({});
        auto& list = stocks (*left);
        ASSERT_TRUE (waitUntil ([&] { return codeAt (list, 0).isNotEmpty() && numRows (list) > 1000; }));
        const int column = list.getTable().getView().getColumnKeys().indexOf ("MingCheng") + 1;
        list.sortByColumn (column, false);
        list.getTable().getView().scrollToRow (60);
        ASSERT_TRUE (waitUntil ([&] { return codeAt (list, 62).isNotEmpty(); }));
        list.getTable().getView().selectRow (62, false);
        const auto chosen = codeAt (list, 62);

        const auto back = makeAgain (left->getPageState());
        auto& again = stocks (*back);
        EXPECT_TRUE (waitUntil ([&] { return again.getSelectedCodes().joinIntoString (",") == chosen; }));
        EXPECT_EQ (again.getTable().getView().getVisibleRange().getStart(), 60);
        choose (*back, "SZ_CY");
        EXPECT_TRUE (waitUntil ([&] { return codeAt (again, 0).startsWith ("SZ30") && again.getTable().getView().getSelectedRow() == 0; }))
            << "another list begins at its top";

        choose (*back, "hangye");
        ASSERT_TRUE (waitUntil ([&] { return sectors (*back).getStockCode().startsWith ("QZ") && codeAt (again, 1).isNotEmpty(); }));
        EXPECT_EQ (back->getPageState()["Sectors"]["Code"].toString(), juce::String());
        again.getTable().getView().selectRow (1, false);
        EXPECT_EQ (back->getPageState()["Sectors"]["Code"].toString(), sectors (*back).getStockCode()) << "the sector of the share that he looked at";
        const auto state = back->getPageState();
        EXPECT_EQ (makeAgain (state)->getPageState()["Sectors"]["Code"].toString(), state["Sectors"]["Code"].toString())
            << "left again before the lists were there";
    };
    check ([&] (const juce::var& state) { return makePage<CFundFlowListComplex> ("HS_A", 1000, state); });
    check ([&] (const juce::var& state) { return makePage<CMarginFinancingComponent> ("HS_A", 514, state); });
}

TEST_F (Rankings, NewsOfTheMarginPoolLeaveTheReaderWhereHeIs)
{
    const auto page = makePage<CMarginFinancingComponent> ("HS_A", 514);
    auto& view = stocks (*page);
    ASSERT_TRUE (waitUntil ([&] { return codeAt (view, 0).isNotEmpty(); }));
    view.getTable().getView().scrollToRow (200);
    runMessageLoop (100);
    view.getTable().getView().selectRow (205, false);
    const auto first = view.getTable().getView().getVisibleRange().getStart();
    const auto selected = view.getStockCode();

    const auto getStatus = [] { return library_test::parsed (library_test::control ("status").output); };
    const auto begin = library_test::rowsOf (getStatus()["calls"]).back()["time"].toString();
    const auto countCalls = [&]
    {
        int count = 0;
        for (const auto& call : library_test::rowsOf (getStatus()["calls"]))
            count += call["call"].toString() == "dvex::QZdata_getMTSSRank" && call["time"].toString() > begin ? 1 : 0;
        return count;
    };
    runMessageLoop (1100);                               // calls are noted by the second
    const auto push = [] (const char* path)
    {
        library_test::control (std::string ("push qzxg '{\"code\":1103,\"data\":{\"success\":true,\"nodePath\":\"") + path
                               + "\",\"nodeContent\":\"1\"}}'");
    };
    push ("/celue/AnotherPool");
    push ("/celue/LrclStockPool");
    ASSERT_TRUE (waitUntil ([&] { return countCalls() > 0; }));
    runMessageLoop (300);
    EXPECT_EQ (countCalls(), 1) << "that pool only, and only the list on show";
    EXPECT_EQ (view.getTable().getView().getVisibleRange().getStart(), first);
    EXPECT_EQ (view.getStockCode(), selected);
}

TEST_F (Rankings, MarginFiguresCanBeSortedAfterARefreshThatFailed)
{
    const auto page = makePage<CMarginFinancingComponent> ("HS_A", 514);
    auto& view = stocks (*page);
    ASSERT_TRUE (waitUntil ([&] { return codeAt (view, 0).isNotEmpty(); }));
    const auto first = codeAt (view, 0);
    library_test::control ("next dvex::QZdata_getMTSSRank fail");
    library_test::control (R"(push qzxg '{"code":1103,"data":{"success":true,"nodePath":"/celue/LrclStockPool","nodeContent":"1"}}')");
    runMessageLoop (500);
    ASSERT_EQ (codeAt (view, 0), first) << "the former figures stay";

    const int column = view.getTable().getView().getColumnKeys().indexOf ("MarginTradingBalance") + 1;
    EXPECT_TRUE (view.getTable().getView().getColumnLayout().find (column)->has (TableColumns::sortable)) << "by a click on its title";
    view.sortByColumn (column, false);
    EXPECT_TRUE (waitUntil ([&] { return codeAt (view, 0) != first; }, 1000));
}

TEST_F (Rankings, MarginFiguresOfAFormerDayGoAndTheListSaysSoUntilTheNewOnesCome)
{
    const auto page = makePage<CMarginFinancingComponent> ("HS_A", 514);
    auto& view = stocks (*page);
    const auto hasFigure = [&] { return textAt (view, 0, "MarginTradingBalance").containsAnyOf ("0123456789"); };
    const auto saysFailure = [&]
    {
        return std::ranges::any_of (view.getChildren(), [] (const auto* child)
        {
            return child->isVisible() && dynamic_cast<const CTextLabel*> (child) != nullptr;
        });
    };
    ASSERT_TRUE (waitUntil (hasFigure));
    for (const bool isNewDay : { false, true })
    {
        if (isNewDay)
        {
            library_test::control ("clock nextday");
            ASSERT_TRUE (waitUntil ([&] { return ! hasFigure(); }));
        }
        library_test::control ("next dvex::QZdata_getMTSSRank fail times=2");
        page->reloadData();
        ASSERT_TRUE (waitUntil (saysFailure));
        EXPECT_EQ (hasFigure(), ! isNewDay);
        EXPECT_TRUE (waitUntil ([&] { return hasFigure() && ! saysFailure(); }));
    }
}

TEST_F (Rankings, AnotherClickOnTheMarkedTabAsksAgainAfterAFailure)
{
    const auto check = [] (BaseComponent& page)
    {
        ASSERT_TRUE (waitUntil ([&] { return stocks (page).hasFailed(); }));
        EXPECT_EQ (numRows (stocks (page)), 0);
        choose (page, page.tabBar->getCurrentTabName());
        EXPECT_TRUE (waitUntil ([&] { return numRows (stocks (page)) > 0; }));
    };
    library_test::control ("next dvex::QZdata_getFundFlow fail");
    check (*makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240424", "20240509")));
    library_test::control ("next dvex::QZdata_getMTSSRank fail");
    check (*makePage<CMarginFinancingComponent> ("HS_A", 514));

    // A click on another tab asks again, too.
    library_test::control ("next dvex::QZdata_getFundFlow fail");
    const auto page = makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240424", "20240509"));
    ASSERT_TRUE (waitUntil ([&] { return stocks (*page).hasFailed(); }));
    choose (*page, "SZ_CY");
    EXPECT_TRUE (waitUntil ([&] { return numRows (stocks (*page)) > 0; }));
}

TEST_F (Rankings, AfterAFailureAColumnOrASearchAsksAgain)
{
    const auto click = [] (RankingView& view, const char* column)
    {
        view.sortByColumn (view.getTable().getView().getColumnKeys().indexOf (column) + 1, true);
    };
    const auto find = [] (BaseComponent& page)
    {
        v1::ObjInfo share;
        v1::QZdata_GetGoodsinfo (share, "SH600000", 0);
        dynamic_cast<CSearchBar*> (page.getChildComponent (0))->onStockChosen (share);
    };
    const auto makeFailed = [&]
    {
        library_test::control ("next dvex::QZdata_getFundFlow fail");
        auto page = makePage<CFundFlowListComplex> ("HS_A", 1000, period ("20240424", "20240509"));
        EXPECT_TRUE (waitUntil ([&] { return stocks (*page).hasFailed(); }));
        return page;
    };
    {
        const auto page = makeFailed();
        click (stocks (*page), "JieduanZiJiLiJingE");
        ASSERT_TRUE (waitUntil ([&] { return numRows (stocks (*page)) > 0; }));
        EXPECT_GE (amountAt (stocks (*page), 0), amountAt (stocks (*page), 1));
    }
    {
        const auto page = makeFailed();
        library_test::control ("next dvex::QZdata_getFundFlow fail");
        find (*page);
        ASSERT_TRUE (waitUntil ([&] { return stocks (*page).hasFailed() && numRows (stocks (*page)) == 1; }));
        choose (*page, page->tabBar->getCurrentTabName());
        EXPECT_TRUE (waitUntil ([&] { return numRows (stocks (*page)) == 1 && amountAt (stocks (*page), 0) != 0; })) << "the search stays";
    }
    library_test::control ("next dvex::QZdata_getMTSSRank fail");
    const auto page = makePage<CMarginFinancingComponent> ("HS_A", 514);
    ASSERT_TRUE (waitUntil ([&] { return stocks (*page).hasFailed(); }));
    click (stocks (*page), "MarginTradingBalance");
    EXPECT_TRUE (waitUntil ([&] { return numRows (stocks (*page)) > 0; }));
}
