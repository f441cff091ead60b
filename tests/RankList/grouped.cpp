// Panels of several lists: the ends of a sector's order, and nine rankings with one marked row among them.
#include "Lists.h"

#include <dvex/lookups.h>

#include "RankList/HistoryLists.h"
#include "RankList/MultiStock.h"
#include "RankList/Rankings.h"
#include "RankList/RelationBlock.h"
#include "RankList/TopLists.h"
#include "tests/widgets/Mouse.h"
#include "widgets/TabBars.h"

class GroupedLists : public ListTest
{
protected:
    static size_t membersOf (const std::string& id)
    {
        v1::stBlock block;
        return v1::QZdata_GetBlockInfo (id, block) ? block.members.size() : 0;
    }

    static std::set<std::string> codesOf (CQuotationViewBase& list)
    {
        std::set<std::string> codes;
        for (const auto& row : list.getModel().getAllRows())
            codes.insert (row.code);
        return codes;
    }
};

TEST_F (GroupedLists, TopListShowsBothEndsAndNoSecurityTwice)
{
    auto list = makePanel<BlockTopListComponnet> (R"({"defaultBlock":"HS_A","QuotationViewType":8,"topCount":"5"})");
    ASSERT_TRUE (waitUntil ([&] { return list->getModel().getAllRows().size() == 10 && textAt (*list, 9, "ZhangFu%").isNotEmpty(); }));
    EXPECT_EQ (codesOf (*list).size(), 10u);
    ASSERT_TRUE (waitUntil ([&] { return textAt (*list, 9, "ZhangFu%").getDoubleValue() < 0; })) << "the worst fall, none is suspended";
    EXPECT_GT (textAt (*list, 0, "ZhangFu%").getDoubleValue(), textAt (*list, 9, "ZhangFu%").getDoubleValue());

    // A sector smaller than both ends together is one list.
    const std::string small = "QZ885413";
    const auto members = membersOf (small);
    ASSERT_GT (members, 10u);
    auto all = makePanel<BlockTopListComponnet> (R"({"defaultBlock":"QZ885413","QuotationViewType":8})");
    ASSERT_TRUE (waitUntil ([&] { return all->getModel().getAllRows().size() == std::min<size_t> (members, 20); }));
    EXPECT_EQ (codesOf (*all).size(), std::min<size_t> (members, 20));

    // The panel comes back with its tab and the marked row.
    all->selectStock (codeAt (*all, 12));
    const auto marked = all->getStockCode();
    const auto state = all->getPageState();
    all = makePanel<BlockTopListComponnet>();
    all->callback = [state] { return state; };
    all->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"defaultBlock":"HS_A","QuotationViewType":8,
        "TabBar":{"item":[{"id":"qz_1_sec_8","text":"A"},{"id":")" + state["List"]["Block"].toString() + R"(","text":"B"}]}})"));
    EXPECT_EQ (all->getCurrentTabText(), "B");
    EXPECT_TRUE (waitUntil ([&] { return all->getStockCode() == marked; }));
}

TEST_F (GroupedLists, SectorListsSideBySideComeBackWithTheirMark)
{
    const auto open = [] (const juce::var& state)
    {
        auto panel = std::make_unique<BlockTopDoubleComponnet> (PanelContext { .componentName = "List", .stateToRestore = state });
        panel->setVisible (true);
        panel->setSize (1280, 800);
        panel->applyLayoutParams (juce::JSON::parse (R"({"blocks":[{"defaultBlock":"hangye","QuotationViewType":4,"defaultRowSelection":false},
            {"defaultBlock":"gainian","QuotationViewType":4,"defaultRowSelection":false}]})"));
        return panel;
    };
    const auto left = open ({});
    auto& concepts = dynamic_cast<CQuotationViewBase&> (*left->getChildComponent (1));
    ASSERT_TRUE (waitUntil ([&] { return concepts.getModel().getRow (3) != nullptr; }));
    concepts.getTable().getView().selectRow (3, false);
    const auto marked = left->getStockCode();
    ASSERT_EQ (marked, concepts.getStockCode());
    runMessageLoop (20);
    const auto told = announced().size();

    const auto state = left->getPageState();
    state.getDynamicObject()->setProperty ("Panels", new juce::DynamicObject);   // as pages are kept
    const auto back = open (state);
    EXPECT_TRUE (waitUntil ([&] { return back->getStockCode() == marked; }));
    runMessageLoop (20);
    EXPECT_EQ (announced().size(), told) << "the chart beside them comes back by itself";
}

TEST_F (GroupedLists, RankingsFollowTheRowChosenLast)
{
    auto page = makePanel<RankList::CRankListComponent> (R"({"defaultBlock":"SZ_CY"})");
    std::vector<CQuotationViewBase*> lists;
    for (auto* child : page->getChildren())
        if (auto* list = dynamic_cast<CQuotationViewBase*> (child))
            lists.push_back (list);
    ASSERT_EQ (lists.size(), 9u);
    ASSERT_TRUE (waitUntil ([&] { return std::ranges::all_of (lists, [] (auto* list) { return list->getModel().getAllRows().size() == 10; }); }));
    ASSERT_TRUE (waitUntil ([&] { return page->getStockCode().isNotEmpty(); }));
    EXPECT_LE (countQuotes(), 90);
    EXPECT_EQ (page->getStockCode(), codeAt (*lists[0], 0)) << "the first row of the first list";

    const auto wanted = codeAt (*lists[4], 2);
    lists[4]->getTable().getView().selectRow (2, false);
    EXPECT_EQ (page->getStockCode(), wanted);
    EXPECT_EQ (page->getComponentParams().code, wanted);
    EXPECT_TRUE (lists[0]->getSelectedCodes().isEmpty()) << "only one row is marked";
    runMessageLoop (20);
    EXPECT_EQ (announced()[announced().size() - 1], wanted);

    for (auto* child : lists[3]->getChildren())
        if (auto* period = dynamic_cast<juce::ComboBox*> (child))
            period->setSelectedId (1, juce::sendNotificationSync);
    ASSERT_TRUE (waitUntil ([&] { return codeAt (*lists[3], 0).isNotEmpty(); }));
    EXPECT_EQ (page->getStockCode(), wanted) << "another period of another list doesn't move the mark";

    // The page comes back as it was left.
    RankList::CRankListComponent again (PanelContext { .componentName = "List", .stateToRestore = page->getPageState() });
    again.setVisible (true);
    again.applyLayoutParams (juce::JSON::parse (R"({"defaultBlock":"HS_A","mainModule":true})"));
    again.setSize (1280, 800);
    EXPECT_EQ (dynamic_cast<CQuotationViewBase&> (*again.getChildComponent (3)).getModel().getRequest().sortField, 230);
    EXPECT_TRUE (waitUntil ([&] { return again.getStockCode() == wanted; }));

    CTabBarComponent bar;
    page->tabChanged ({ bar, 0, "SH_A", {} });
    EXPECT_TRUE (waitUntil ([&] { return lists[4]->getSelectedCodes().size() == 1; })) << "the arrow keys are still for this list";
}

TEST_F (GroupedLists, RelatedSectorsComeBackWithTheirMarks)
{
    const auto make = [] (const juce::var& state)
    {
        auto panel = std::make_unique<CRelationBlockComponent> (PanelContext { .componentName = "List", .stateToRestore = state });
        panel->setVisible (true);
        panel->setSize (1280, 800);
        panel->applyLayoutParams ({});
        for (int told = 0; told < 2; ++told)             // by the page, and by the list above
            panel->postCommand (ComponentCommand (200).set ("Code", "SH600000"));
        return panel;
    };
    const auto listIn = [] (const auto& panel, int number) -> CQuotationViewBase&
    {
        return dynamic_cast<CQuotationViewBase&> (*panel->getChildComponent (number));
    };
    const auto panel = make ({});
    for (const int list : { 0, 1 })
    {
        ASSERT_TRUE (waitUntil ([&] { return listIn (panel, list).getModel().getRow (1) != nullptr; }));
        listIn (panel, list).getTable().getView().selectRow (1, false);
    }
    listIn (panel, 1).getModel().setSort (33, false);
    const auto again = make (panel->getPageState());
    for (const int list : { 0, 1 })
        EXPECT_TRUE (waitUntil ([&] { return listIn (again, list).getStockCode() == listIn (panel, list).getStockCode(); })) << list;
    EXPECT_EQ (listIn (again, 1).getModel().getRequest().sortField, 33);

    const auto former = panel->getPageState().clone();
    former["List"].getDynamicObject()->setProperty ("Sector", "QZ000000");
    const auto later = make (former);
    EXPECT_TRUE (waitUntil ([&] { return listIn (later, 1).getModel().getRow (0) != nullptr; }))
        << "the share has left that sector: the first one is shown";
    EXPECT_EQ (listIn (later, 0).getTable().getView().getSelectedRow(), 0);
}

TEST_F (GroupedLists, SmallChartsGoThroughTheirListAndComeBack)
{
    PanelFactory::getInstance()->add ("MinuteView", [] (const PanelContext& context) { return std::make_unique<Probe> (context); });
    const juce::StringArray codes { "SH600000", "SH600004", "SH600009", "SH600036", "SZ000001", "SZ000002", "SZ000004", "SZ000006" };
    const auto open = [&] (const juce::var& state, int kindOfList = 0)
    {
        auto page = std::make_unique<MultiStockComponent> (PanelContext { .componentName = "Charts", .stateToRestore = state });
        page->setSize (1280, 800);
        page->applyLayoutParams (juce::JSON::parse (R"({"componentCount":4,"componentName":"MinuteView"})"));
        page->handleMessage (CallsMessage (ComponentCommand (200).set ("Code", codes[0]).set ("StockList", codes)
                                               .set ("TypeLinkage", kindOfList).toJson()));
        return page;
    };
    const auto turnWheel = [] (MultiStockComponent& page, float up, int held = 0)
    {
        page.mouseWheelMove (makeMouseEvent (page, {}, {}, held), { .deltaX = 0, .deltaY = up });
    };
    const auto page = open ({});
    page->keyPressed (juce::KeyPress (juce::KeyPress::rightKey));
    turnWheel (*page, -1, juce::ModifierKeys::leftButtonModifier);
    EXPECT_EQ (page->getStockCode(), codes[1]);
    turnWheel (*page, -1);
    EXPECT_EQ (page->getStockCode(), codes[5]);
    const auto back = open (page->getPageState());
    EXPECT_EQ (back->getStockCode(), codes[5]);
    turnWheel (*back, 1);
    EXPECT_EQ (back->getStockCode(), codes[1]);
    CTabBarComponent bar;
    back->tabChanged ({ bar, 0, "9_graph", {} });
    EXPECT_EQ (back->getStockCode(), codes[1]) << "the marked share, among more charts";

    back->applyLayoutParams (juce::JSON::parse (R"({"typeMultiStock":1})"));
    back->handleMessage (CallsMessage (ComponentCommand (200).set ("Code", codes[1]).toJson()));
    back->keyPressed (juce::KeyPress (juce::KeyPress::pageDownKey));
    EXPECT_EQ (back->getStockCode(), codes[2]) << "in several periods";

    const auto used = open ({});
    used->keyPressed (juce::KeyPress (juce::KeyPress::insertKey));
    EXPECT_EQ (dynamic_cast<Probe&> (*findAt (*used, { 320, 200 })).keys.size(), 1u) << "before any chart was clicked";
    used->addToDesktop (0);
    auto &clicked = *findAt (*used, { 320, 200 }), &marked = *findAt (*used, { 960, 200 });
    for (auto* chart : { &clicked, &marked })
        chart->setWantsKeyboardFocus (true);
    ASSERT_TRUE (waitUntil ([&] { clicked.grabKeyboardFocus(); return clicked.hasKeyboardFocus (false); }));
    used->keyPressed (juce::KeyPress (juce::KeyPress::rightKey));
    EXPECT_TRUE (marked.hasKeyboardFocus (false)) << "Insert adds the share that is marked";

    getWatchLists().getGroupStocks = [&] (const GroupName&) { return juce::StringArray { "SH600519", "SH600030", codes[1] }; };
    const auto left = open ({});
    EXPECT_EQ (open (left->getPageState(), ComponentParams::watchListGroup)->getStockCode(), "SH600519") << "the watch list was changed meanwhile";
    left->keyPressed (juce::KeyPress (juce::KeyPress::rightKey));
    EXPECT_EQ (open (left->getPageState(), ComponentParams::watchListGroup)->getStockCode(), codes[1]) << "marked, also in another place";
    const auto market = open ({});
    market->handleMessage (CallsMessage (ComponentCommand (200).set ("Code", codes[0]).set ("StockList", juce::StringArray())
                                             .set ("TypeLinkage", ComponentParams::watchListGroup).toJson()));
    EXPECT_GT (market->getComponentParams().stockList.size(), 100) << "opened while the watch list was empty";
    getWatchLists() = {};
}

TEST_F (GroupedLists, APastDayIsAskedForOnceAndAloneIsShown)
{
    const auto calls = [] { return library_test::callsOf ("hisdyna::getDynaWithBlockId").size(); };
    const auto tell = [] (BaseComponent& list, const char* time)
    {
        list.handleMessage (CallsMessage (ComponentCommand (412).set ("Time", time).toJson()));
    };

    auto list = makePanel<CBlockListComponent> (R"({"defaultBlock":"hangye","QuotationViewType":6,"sortTitleId":199})");
    ASSERT_TRUE (waitUntil ([&] { return textAt (*list, 0, "ZhangFu%").isNotEmpty(); }));

    // 7 May arrives late, and is followed by the 8th: only that one is ever shown.
    library_test::control ("next hisdyna::getDynaWithBlockId delay=400");
    tell (*list, "1715011200");
    tell (*list, "1715097600");
    ASSERT_TRUE (waitUntil ([&] { return textAt (*list, 0, "ZhangFu%").isNotEmpty(); }));
    EXPECT_EQ (countQuotes(), 0) << "nothing live on a past day";
    const auto first = codeAt (*list, 0), value = textAt (*list, 0, "ZhangFu%");
    runMessageLoop (600);
    EXPECT_EQ (codeAt (*list, 0), first);
    EXPECT_EQ (textAt (*list, 0, "ZhangFu%"), value);
    EXPECT_EQ (calls(), 2u);
    list->sortByColumn (2, true);
    runMessageLoop (50);
    EXPECT_EQ (calls(), 2u) << "sorting needs no request";

    // What is clicked while a day is on its way counts for that day: a title here, a sector in the chart above.
    library_test::control ("next hisdyna::getDynaWithBlockId delay=200");
    tell (*list, "1715011200");
    list->sortByColumn (2, false);
    EXPECT_EQ (list->getModel().getNumRows(), 0) << "today's rows don't belong there";
    list->handleMessage (CallsMessage (ComponentCommand (402).set ("BlockPath", first).toJson()));
    EXPECT_TRUE (waitUntil ([&] { return list->getStockCode() == first; }));
    runMessageLoop (20);

    // A day without trading has no rows; the members are emptied with the sectors.
    tell (*list, "1715443200");
    EXPECT_TRUE (waitUntil ([&] { return announced()[announced().size() - 1].isEmpty(); }));
    EXPECT_EQ (list->getModel().getNumRows(), 0);

    tell (*list, "0");
    EXPECT_TRUE (waitUntil ([&] { return countQuotes() > 0; }));
}
