// Lists on a page: rows, selection, columns and what the linked panels are told.
#include "Lists.h"

#include "QZ_Common/PopupMenu.h"
#include "RankList/Blocks.h"
#include "RankList/HistoryLists.h"
#include "RankList/LiteList.h"
#include "RankList/Rankings.h"
#include "RankList/RecentBrowse.h"
#include "RankList/ResultList.h"
#include "RankList/SectorMenu.h"
#include "RankList/StockLists.h"
#include "RankList/TopLists.h"
#include "shell/framework/PageCommands.h"
#include "tests/widgets/Mouse.h"
#include "widgets/TabBars.h"

class Views : public ListTest
{
protected:
    std::unique_ptr<StockListComponent> makeStockList (const juce::String& block = "HS_A")
    {
        auto list = makePanel<StockListComponent> (R"({"defaultBlock":")" + block + R"(","QuotationViewType":27,"sortTitleId":199,
            "TabBar":{"position":2,"height":24,"item":[{"id":"HS_A","text":"A"},{"id":"SH_B","text":"B"},{"id":"hangye","text":"Industries"}]}})");
        EXPECT_TRUE (waitUntil ([&] { return hasPrices (*list, 0); }));
        return list;
    }

    static bool hasPrices (CQuotationViewBase& list, int row) { return textAt (list, row, "ZhangFu%").containsAnyOf ("0123456789"); }
    static int columnOf (CQuotationViewBase& list, const juce::String& key)
    {
        for (const auto& column : list.getTable().getView().getColumnLayout().getAll())
            if (column.record.key == key)
                return column.id;
        return 0;
    }
    static void clickHeader (CQuotationViewBase& list, const juce::String& key)
    {
        static_cast<CTableView::Listener&> (list).sortOrderChanged (columnOf (list, key), true);
    }
    static void openTab (CQuotationViewBase& list, const char* id) { list.tabBar->setCurrentIndex (list.tabBar->findTab (id)); }
};

TEST_F (Views, MarketOfThousandsWithThirtyQuotes)
{
    auto list = makeStockList();
    EXPECT_LE (countQuotes(), 32);
    EXPECT_GE (countQuotes(), 30);
    EXPECT_GE (textAt (*list, 0, "ZhangFu%").getDoubleValue(), textAt (*list, 20, "ZhangFu%").getDoubleValue());
    EXPECT_EQ (textAt (*list, 0, "XuHao"), "1");
    EXPECT_EQ (list->getTable().getView().getSelectedRow(), 0);
    runMessageLoop (20);
    EXPECT_EQ (announced().size(), 1) << "the first row";

    // A hidden list costs nothing; shown again, it is up to date.
    list->getTable().getView().scrollToRow (1000);
    list->setVisible (false);
    runMessageLoop (20);
    EXPECT_EQ (countQuotes() + countOrders(), 0);
    list->setVisible (true);
    EXPECT_TRUE (waitUntil ([&] { return hasPrices (*list, 1000); }));
    EXPECT_LE (countQuotes(), 32);
    EXPECT_EQ (announced().size(), 1);

    list = nullptr;
    EXPECT_EQ (countQuotes() + countOrders(), 0);
}

TEST_F (Views, SelectionStaysOnTheSecurityAndTheListWhereItIs)
{
    auto list = makeStockList ("SH_B");
    auto& view = list->getTable().getView();
    const auto second = codeAt (*list, 1);
    view.selectRow (1, true);                            // as a click does
    runMessageLoop (20);
    const int commands = announced().size();
    EXPECT_EQ (announced()[commands - 1], second);

    // The share falls to the end of the list; the scroll position is the user's.
    v1::ObjInfo info;
    const auto quote = list->getModel().getQuote (second.toStdString());
    library_test::control (("trade " + second + " " + juce::String (quote->limitDown, 3)).toStdString());
    ASSERT_TRUE (waitUntil ([&] { return list->getModel().rowOfCode (second.toStdString()) > 20; }));
    EXPECT_EQ (list->getSelectedCodes().joinIntoString (","), second);
    EXPECT_EQ (view.getVisibleRange().getStart(), 0);
    EXPECT_EQ (announced().size(), commands);

    // The wheel has led the chart beside it to another share: a click on the marked row brings it back. The page's keys are for this list then.
    BaseContent part;
    part.addAndMakeVisible (*list);
    const int row = list->getModel().rowOfCode (second.toStdString());
    view.selectRow (row, false);
    static_cast<CTableView::Listener&> (*list).cellClicked (row, 1);
    ASSERT_TRUE (waitUntil ([&] { return announced().size() > commands; }));
    EXPECT_EQ (announced()[commands], second);
    EXPECT_EQ (BaseContent::getPartWithKeyboard(), &part);

    view.selectRow (-1, false);                          // as Ctrl and a click on the only marked row do
    list->refreshRowsAndSelection();
    EXPECT_TRUE (list->getSelectedCodes().isEmpty());

    BaseContent other;
    other.takeKeyboard();
    part.addToDesktop (0);
    part.setVisible (true);
    EXPECT_TRUE (waitUntil ([&]
    {
        for (const int buttons : { (int) juce::ModifierKeys::leftButtonModifier, 0 })
            part.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, { 300, 12 }, buttons, 0, 0,
                                              juce::Time::currentTimeMillis());
        return BaseContent::getPartWithKeyboard() == &part;
    })) << "a click on a title, too, says which list is in use";
}

TEST_F (Views, AChoiceWithShiftGoesOnFromItsFirstRowAlsoInANewOrder)
{
    auto list = makePanel<CQuotationViewBase> (R"({"QuotationViewType":0})");
    const juce::KeyPress further (juce::KeyPress::downKey, juce::ModifierKeys::shiftModifier, 0);
    list->getModel().setStockList ({ "SH600000", "SH600004", "SH600009", "SZ000001", "SZ000002" });
    list->selectStock ("SH600004");
    list->keyPressed (further);
    list->getModel().setStockList ({ "SZ000002", "SH600000", "SH600004", "SH600009", "SZ000001" });
    list->keyPressed (further);
    EXPECT_EQ (list->getSelectedCodes().joinIntoString (","), "SH600004,SH600009,SZ000001");

    // Return opens the share that was chosen also when it has left the list.
    list->getModel().setStockList ({ "SH600000" });
    EXPECT_TRUE (list->keyPressed (juce::KeyPress (juce::KeyPress::returnKey)));
    EXPECT_TRUE (waitUntil ([&] { return ! mainContent.commands.empty() && mainContent.commands.back().getText ("Code") == "SZ000001"; }));
}

TEST_F (Views, HeaderClickStartsAtTheTop)
{
    auto list = makeStockList();
    auto& view = list->getTable().getView();
    view.scrollToRow (500);
    runMessageLoop (50);
    const int commands = announced().size();
    clickHeader (*list, "ZongE");
    EXPECT_TRUE (list->keyPressed (juce::KeyPress (juce::KeyPress::returnKey))) << "no row is marked yet, and the page would open another share";
    ASSERT_TRUE (waitUntil ([&] { return announced().size() > commands; }));
    runMessageLoop (50);
    EXPECT_EQ (announced().size(), commands + 1);
    EXPECT_EQ (announced()[commands], codeAt (*list, 0));
    EXPECT_EQ (view.getVisibleRange().getStart(), 0);
    EXPECT_EQ (view.getSelectedRow(), 0);

    // A column that the library cannot rank leaves the list alone.
    clickHeader (*list, "MeiGuShouYi");
    EXPECT_EQ (list->getModel().getRequest().sortField, 43);
}

TEST_F (Views, OneColumnShowsTheOrder)
{
    const auto marked = [] (CQuotationViewBase& list)
    {
        juce::StringArray keys;
        for (const auto& column : list.getTable().getView().getColumnLayout().getAll())
            if (column.has (TableColumns::sortedDescending) || column.has (TableColumns::sortedAscending))
                keys.add (column.record.key);
        return keys.joinIntoString (",");
    };
    auto list = makePanel<CBlockListComponent> (R"({"defaultBlock":"hangye","QuotationViewType":1,"sortTitleId":205})");
    EXPECT_EQ (marked (*list), "LiangBi") << "the leading stock has the same field, but cannot be sorted by";
    EXPECT_EQ (list->getColumnFieldId (columnOf (*list, "ZhangSu%")), 231);

    ASSERT_TRUE (waitUntil ([&] { return hasPrices (*list, 0); }));
    auto& data = list->getModel();
    EXPECT_EQ (textAt (*list, 0, "LingZhangGu"),
               juce::String (data.getSecurity (data.getQuote (codeAt (*list, 0).toStdString())->leadingStock).name));
}

TEST_F (Views, EveryListSaysWhatItCouldNotGetUntilItComes)
{
    const auto failure = "数据获取失败，请稍后重试"_s;
    const auto expectNotice = [&] (auto list)
    {
        EXPECT_TRUE (waitUntil ([&] { return noticeIn (*list) == failure; })) << typeid (*list).name();
        EXPECT_TRUE (waitUntil ([&] { return noticeIn (*list).isEmpty(); })) << typeid (*list).name();
    };
    const auto settings = R"({"defaultBlock":"HS_A","QuotationViewType":2,"sortTitleId":199})";
    library_test::control ("next IBlockSort::addCallback fail");
    expectNotice (makePanel<StockListComponent> (settings));
    library_test::control ("next IBlockSort::addCallback fail times=2");
    expectNotice (makePanel<CTopCountComponent> (settings));
    library_test::control ("next IBlockSort::addCallback fail times=9");
    expectNotice (makePanel<RankList::CRankListComponent> (settings));
}

TEST_F (Views, ARankingOfAnotherPeriodIsNotShownInPlaceOfOneThatFailed)
{
    auto rankings = makePanel<RankList::CRankListComponent> (R"({"defaultBlock":"HS_A"})");
    auto& period = getChild<juce::ComboBox> (*rankings);
    auto& list = dynamic_cast<CQuotationViewBase&> (*period.getParentComponent());
    ASSERT_TRUE (waitUntil ([&] { return codeAt (list, 0).isNotEmpty(); }));
    library_test::control ("next IBlockSort::addCallback fail");
    period.setSelectedId (1, juce::sendNotificationSync);
    EXPECT_TRUE (waitUntil ([&] { return list.hasFailed(); }));
    EXPECT_EQ (list.getTable().getRowCount(), 0);
    EXPECT_TRUE (waitUntil ([&] { return codeAt (list, 0).isNotEmpty(); }));
}

TEST_F (Views, OnlyTheLastTabsRowsEverShow)
{
    auto list = makeStockList();
    library_test::control ("next IBlockSort::addCallback delay=200 times=9");
    for (int i = 0; i < 5; ++i)
        for (const auto* tab : { "SH_B", "HS_A" })
            openTab (*list, tab);
    EXPECT_EQ (codeAt (*list, 0), "") << "no row of another list";
    list->getTable().getView().selectRow (3, false);
    runMessageLoop (400);
    EXPECT_GT (list->getModel().getNumRows(), 4000);
    EXPECT_EQ (countOrders(), 1);
    EXPECT_FALSE (codeAt (*list, 0).startsWith ("SH9"));
    EXPECT_EQ (announced()[announced().size() - 1], codeAt (*list, 3)) << "the row that was chosen before its share was there";
}

TEST_F (Views, SectorTabShowsTheChosenSector)
{
    std::vector<v1::stBlock> industries;
    v1::QZdata_GetBlockInfoWithType (v1::eBlockType::industry, industries);
    auto list = makeStockList();
    const auto openMenu = [&]
    {
        openTab (*list, "hangye");
        return dynamic_cast<SectorMenu*> (juce::Component::getCurrentlyModalComponent());
    };

    auto* menu = openMenu();
    ASSERT_NE (menu, nullptr);
    menu->closeWithChoice (juce::String (industries[3].code));
    EXPECT_EQ (list->tabBar->getCurrentTabText(), juce::String (industries[3].name));
    EXPECT_TRUE (waitUntil ([&]
    {
        return list->getModel().getNumRows() == static_cast<int> (industries[3].members.size()) && hasPrices (*list, 0);
    }));

    // Nothing chosen: the tab goes back to what is listed.
    openTab (*list, "HS_A");
    EXPECT_EQ (list->tabBar->findTab ("hangye"), 2);
    openMenu()->close();
    EXPECT_EQ (list->tabBar->getCurrentTabName(), "HS_A");
    list->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey));
    EXPECT_EQ (list->tabBar->getCurrentTabText(), juce::String (industries[3].name)) << "back to the sector before, not to a menu";
    EXPECT_EQ (list->getModel().getNumRows(), static_cast<int> (industries[3].members.size()));

    menu = openMenu();
    list = nullptr;
    menu->closeWithChoice (juce::String (industries[0].code));     // the menu of a list that is gone
}

TEST (SectorMenus, PagesAndLetters)
{
    const auto makeBlocks = [] (int count)
    {
        std::vector<v1::stBlock> blocks;
        for (int i = 0; i < count; ++i)
            blocks.push_back ({ .id = {},
                                .name = std::string (1, static_cast<char> ('A' + i * 26 / count)) + std::to_string (i),
                                .code = std::to_string (i) });
        return blocks;
    };
    SectorMenu menu;
    const struct { int count, width, pages; } cases[] { { 0, 122, 0 }, { 30, 243, 1 }, { 69, 364, 1 }, { 70, 424, 2 }, { 250, 424, 4 } };
    for (const auto& [count, width, pages] : cases)
    {
        menu.setItems (makeBlocks (count));
        EXPECT_EQ (menu.getWidth(), width) << count;
        EXPECT_EQ (menu.getNumPages(), pages) << count;
    }
    menu.chooseLetter ("Z");
    EXPECT_EQ (menu.getPage(), 3);
    menu.setPage (4);
    EXPECT_EQ (menu.getPage(), 3);
    const auto isName = [] (auto* child) { return child->isVisible() && dynamic_cast<juce::Button&> (*child).getButtonText().length() > 1; };
    EXPECT_EQ (std::ranges::count_if (menu.getChildren(), isName), 250 - 3 * 69) << "none of the page before";
    menu.chooseLetter ("B");
    EXPECT_EQ (menu.getPage(), 0);

    // The steps of one turn of the wheel count once.
    const auto event = makeMouseEvent (menu, {}, {}, {});
    for (int i = 0; i < 3; ++i)
        menu.mouseWheelMove (event, { 0.0f, -0.2f, false, false, false });
    EXPECT_EQ (menu.getPage(), 1);
    runMessageLoop (200);
    menu.mouseWheelMove (makeMouseEvent (menu, {}, {}, {}), { 0.0f, -0.2f, false, false, false });
    EXPECT_EQ (menu.getPage(), 2);
}

TEST_F (Views, MemberListsFollowSectorsAndIndices)
{
    auto members = makePanel<CStarStockComponent> (R"({"QuotationViewType":7})");
    const auto choose = [&] (const char* code)
    {
        members->postCommand (ComponentCommand (200).from ("BlockList").set ("Code", code));
        runMessageLoop (20);
    };
    choose ("SH000016");
    EXPECT_EQ (members->getModel().getNumRows(), 50);
    choose ("SH600000");
    EXPECT_EQ (members->getModel().getNumRows(), 50);
    choose ("");
    EXPECT_EQ (members->getModel().getNumRows(), 0);

    // The security a page opens with does not replace the page's own list.
    auto list = makeStockList();
    list->postCommand (ComponentCommand (200).set ("Code", "SH000016"));
    runMessageLoop (20);
    EXPECT_GT (list->getModel().getNumRows(), 4000);

    // A page that comes back tells the same index again: the reader stays where he was.
    for (const int row : { 200, 0 })
    {
        list->postCommand (ComponentCommand (200).from ("HuShenIndexList").set ("Code", "SH000300"));
        runMessageLoop (20);
        EXPECT_EQ (list->getModel().getNumRows(), 300);
        EXPECT_EQ (list->getTable().getView().getVisibleRange().getStart(), 200 - row);
        list->getTable().getView().scrollToRow (row);
    }

    auto indices = makePanel<HuShenIndexComponent> (R"({"defaultBlock":"ZS_ZH","QuotationViewType":2})");
    indices->postCommand (ComponentCommand (200).from ("Other").set ("Code", "SH000001").set ("SourceLinkage", "ZS_SH"));
    EXPECT_TRUE (waitUntil ([&] { return indices->getSelectedCodes().joinIntoString (",") == "SH000001"; }));
    EXPECT_EQ (indices->getModel().getRequest().blockId, "qz_1_sec_6");

    // What the page was opened with doesn't lead away from the list that it was left on.
    const auto state = indices->getPageState();
    indices = makePanel<HuShenIndexComponent>();
    indices->callback = [state] { return state; };
    indices->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"defaultBlock":"ZS_ZH","QuotationViewType":2})"));
    indices->postCommand (ComponentCommand (200).set ("Code", "SH000001").set ("SourceLinkage", "ZS_ZH"));
    runMessageLoop (20);
    EXPECT_EQ (indices->getModel().getRequest().blockId, "qz_1_sec_6");
}

TEST_F (Views, ResultsStandInTheMarketsOrder)
{
    auto result = makePanel<CQuotationViewComponent> (R"({"sortTitleId":261})");
    result->setResultStocks ({ "SH999999", "SH000001", "SZ002950", "SH600519" });
    ASSERT_TRUE (waitUntil ([&] { return ! result->getSelectedCodes().isEmpty(); }));
    EXPECT_EQ (result->getSelectedCodes()[0], "SH600519") << "the largest, chosen once the order is known";
    EXPECT_EQ (codeAt (*result, 1), "SZ002950");
    EXPECT_EQ (codeAt (*result, 2), "SH000001") << "an index is no share of the market";
    EXPECT_EQ (textAt (*result, 3, "DaiMa"), "999999");
    EXPECT_EQ (textAt (*result, 3, "ZuiXin"), juce::String::fromUTF8 ("一"));

    result->getModel().removeRow ("SZ002950");
    runMessageLoop (20);
    EXPECT_EQ (result->getTable().getRowCount(), 3);
    EXPECT_EQ (codeAt (*result, 1), "SH000001");

    result->setResultStocks ({});
    EXPECT_EQ (result->getTable().getRowCount(), 0);
}

TEST_F (Views, TheRiskNoticeMovesAListOnlyWhenItWasScrolled)
{
    v1::stBlock block;
    v1::QZdata_GetBlockInfo ("SH000300", block);
    auto result = makePanel<CQuotationViewComponent> (R"({"sortTitleId":0,"WarmPrompt":true})");
    const auto range = [&] { runMessageLoop (50); return result->getTable().getView().getVisibleRange(); };
    result->setResultStocks ({ block.members.begin(), block.members.begin() + 30 });
    EXPECT_EQ (range().getStart(), 0) << "the first row is the marked one";
    EXPECT_LT (range().getEnd(), 30) << "the notice has its room";

    result->setResultStocks ({ block.members.begin(), block.members.begin() + 60 });
    EXPECT_EQ (range().getStart(), 0);
    result->getTable().getView().scrollToRow (59);
    EXPECT_EQ (range().getEnd(), 60) << "above the notice";
    EXPECT_LT (range().getLength(), 30);
}

TEST_F (Views, RefreshedResultsKeepWhatTheReaderMarked)
{
    auto result = makePanel<CQuotationViewComponent> (R"({"sortTitleId":261})");
    result->setResultStocks ({ "SH600000", "SZ002950", "SH600519" });
    ASSERT_TRUE (waitUntil ([&] { return codeAt (*result, 0) == "SH600519"; }));
    result->selectStock ("SZ002950");
    runMessageLoop (20);
    const auto told = announced().size();

    result->refreshListedStocks ({ "SZ000001", "SZ002950", "SH600519" });
    EXPECT_EQ (codeAt (*result, 0), "SH600519") << "in the known order at once";
    EXPECT_EQ (codeAt (*result, 2), "SZ002950");
    EXPECT_EQ (result->getSelectedCodes().joinIntoString (","), "SZ002950");
    runMessageLoop (50);
    EXPECT_EQ (announced().size(), told);

    for (const auto* next : { "SZ000001", "SH600519", "" })                      // the row behind a removed one gets the mark
    {
        result->getModel().removeRow (result->getSelectedCodes()[0].toStdString());
        EXPECT_EQ (result->getSelectedCodes().joinIntoString (","), next);
    }
    EXPECT_EQ (result->getTable().getRowCount(), 0);

    result->refreshListedStocks ({ "SH600519" });
    result->refreshListedStocks ({});
    EXPECT_EQ (result->getTable().getRowCount(), 0);
    EXPECT_EQ (countOrders(), 0) << "nothing to put in order";
    result->refreshListedStocks ({ "SH600519", "SZ002950" });
    EXPECT_TRUE (waitUntil ([&] { return result->getSelectedCodes().joinIntoString (",") == "SH600519"; })) << "a list that was empty begins anew";
}

TEST_F (Views, ProvidedValuesSortWithTheMissingOnesLast)
{
    auto result = makePanel<CQuotationViewComponent> (R"({"sortTitleId":0,"QuotationViewType":25})");
    std::map<std::string, juce::String> values { { "SH600000", "-5000" }, { "SZ000001", "123456" }, { "SZ002950", "" }, { "SH600519", "20" } };
    result->getModel().valueProvider = [&] (const std::string& code, const std::string& key, quote_data::stUserDefineItem& item)
    {
        if (key == "net_buy_vol" && values.contains (code))
            item.texts = { values[code] };
        return ! item.texts.empty();
    };
    result->setResultStocks ({ "SZ300750", "SZ002950", "SH600000", "SZ000001", "SH600519" });

    const auto& columns = result->getTable().getView().getColumnLayout().getAll();
    const auto column = std::ranges::find_if (columns, [] (const auto& candidate) { return candidate.record.key == "net_buy_vol"; });
    ASSERT_NE (column, columns.end());
    const auto order = [&]
    {
        juce::StringArray codes;
        for (int row = 0; row < 5; ++row)
            codes.add (codeAt (*result, row));
        return codes.joinIntoString (" ");
    };
    result->sortByColumn (column->id, true);
    EXPECT_EQ (order(), "SZ000001 SH600519 SH600000 SZ002950 SZ300750");
    result->sortByColumn (column->id, false);
    EXPECT_EQ (order(), "SH600000 SH600519 SZ000001 SZ002950 SZ300750");
    EXPECT_EQ (textAt (*result, 2, "net_buy_vol"), juce::String::fromUTF8 ("12.35万"));

    values["SZ300750"] = "-9000";
    result->refreshProvidedValues();
    EXPECT_EQ (order(), "SZ300750 SH600000 SH600519 SZ000001 SZ002950");

    // All cells name the same day; the order goes by the hour.
    const std::map<std::string, double> hours { { "SH600000", 9 }, { "SH600519", 16 }, { "SZ000001", 11 }, { "SZ002950", 15 }, { "SZ300750", 10 } };
    result->getModel().valueProvider = [&] (const std::string& code, const std::string&, quote_data::stUserDefineItem& item)
    {
        item = { .texts = { "2024-05-10" }, .sortValue = hours.at (code) };
        return true;
    };
    result->sortByColumn (column->id, true);
    EXPECT_EQ (order(), "SH600519 SZ002950 SZ000001 SZ300750 SH600000");
}

TEST_F (Views, EveryRecentListHearsOfChanges)
{
    auto& recent = *CRecentBrowseDataMgr::getInstance();
    const auto look = [&] (const std::string& code)
    {
        v1::ObjInfo info;
        v1::QZdata_GetGoodsinfo (info, code, 0);
        info.code = code;
        recent.addRecentBrowse (info);
    };
    auto first = makePanel<CRecentBrowseComponent>();
    {
        auto second = makePanel<CRecentBrowseComponent>();
        look ("SH600000");
        EXPECT_EQ (second->getTable().getRowCount(), 1);
    }
    look ("SZ000001");
    EXPECT_EQ (first->getTable().getRowCount(), 2);
    EXPECT_EQ (codeAt (*first, 0), "SZ000001");
    look ("SH600000");
    EXPECT_EQ (codeAt (*first, 0), "SZ000001") << "among the first twenty: stays";
    look ("SH999999");                                   // not known yet: kept, but not shown
    EXPECT_EQ (first->getTable().getRowCount(), 2);
    EXPECT_EQ (recent.getRecentBrowse().size(), 3u);
    EXPECT_EQ (makePanel<CRecentBrowseComponent>()->getTable().getRowCount(), 2) << "one that is opened later";
    first->selectStock ("SH600000");
    auto back = makePanel<CRecentBrowseComponent>();
    back->callback = [state = first->getPageState()] { return state; };
    back->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true})"));
    EXPECT_EQ (back->getStockCode(), "SH600000") << "the marked row, on the way back";
    CLiteQuotationComponent narrow (PanelContext { .componentName = "Lite", .params = { .typeLinkage = 2 } });
    EXPECT_TRUE (narrow.keyPressed (juce::KeyPress (juce::KeyPress::upKey)));
    EXPECT_EQ (narrow.getStockCode(), "SZ000001") << "nor is it in the narrow list";

    std::vector<v1::ObjInfo> stored;
    v1::QZdata_getRecentBrowse (stored, 100);
    EXPECT_EQ (stored.size(), 3u) << "stored at once";

    v1::stBlock block;
    v1::QZdata_GetBlockInfo ("SH000300", block);
    for (size_t i = 0; i < 101; ++i)
        recent.addRecentBrowse ({ .code = block.members[i] });
    EXPECT_EQ (recent.getRecentBrowse().size(), 100u);
}

TEST_F (Views, WatchListGroupsForTheSelectedRows)
{
    auto list = makePanel<CQuotationViewBase> (R"({"QuotationViewType":0})");
    const auto countOffered = [&] (GroupChange change) { return getOfferedGroups (list->getSelectedCodes(), change).size(); };
    list->showRows ({ { "SH600000", {} }, { "SZ000001", {} } });
    EXPECT_EQ (countOffered (GroupChange::add), 0u) << "no watch lists in this program";
    EXPECT_FALSE (list->keyPressed (juce::KeyPress (juce::KeyPress::insertKey)));

    std::set<juce::String> members { "one SH600000", "two SH600000" };
    getWatchLists().getGroups = [] { return std::vector { GroupName ("one"), GroupName ("two") }; };
    getWatchLists().isInGroup = [&] (const juce::String& code, const GroupName& group) { return members.contains (group.text + " " + code); };
    list->selectStock ("SH600000");
    EXPECT_EQ (countOffered (GroupChange::add), 0u);
    EXPECT_EQ (countOffered (GroupChange::remove), 2u);

    juce::SparseSet<int> both;
    both.addRange ({ 0, 2 });
    list->getTable().getView().restoreSelection (both, 0);
    EXPECT_EQ (countOffered (GroupChange::add), 2u);
    EXPECT_EQ (countOffered (GroupChange::remove), 2u);

    juce::StringArray changes;
    getWatchLists().addStocks = [&] (const juce::StringArray& codes, auto&&)
    {
        changes.add ("+" + codes.joinIntoString (","));
        return WatchListResult::done;
    };
    getWatchLists().removeStocks = [&] (const juce::StringArray& codes, auto&&)
    {
        changes.add ("-" + codes.joinIntoString (","));
        return WatchListResult::done;
    };
    for (const int key : { juce::KeyPress::insertKey, juce::KeyPress::deleteKey })
        EXPECT_TRUE (list->keyPressed (juce::KeyPress (key)));
    EXPECT_EQ (changes.joinIntoString (" "), "+SH600000,SZ000001 -SH600000,SZ000001");
    getWatchLists() = {};
}

TEST_F (Views, AMenuMeansTheRowsThatItWasOpenedFor)
{
    struct Panel : CQuotationViewBase
    {
        using CQuotationViewBase::CQuotationViewBase;
        using CQuotationViewBase::addMenuItems;
    };
    juce::StringArray removed;
    getWatchLists().getGroups = [] { return std::vector { GroupName ("one") }; };
    getWatchLists().isInGroup = [] (auto&&...) { return true; };
    getWatchLists().removeStocks = [&] (const juce::StringArray& codes, auto&&) { removed = codes; return WatchListResult::done; };
    auto list = makePanel<Panel> (R"({"QuotationViewType":0})");
    list->showRows ({ { "SH600000", {} }, { "SZ000001", {} } });
    list->selectStock ("SH600000");
    PopupMenu menu;
    list->addMenuItems (menu, "SH600000");
    list->selectStock ("SZ000001");                      // the marked one was taken out elsewhere
    EXPECT_TRUE (list->handleMenuCommand (200, "SH600000"));
    EXPECT_EQ (removed.joinIntoString (","), "SH600000");
    list->handleMenuCommand (3, "SH600000");             // 个股资料
    const auto opened = [this] { return ! mainContent.commands.empty() && mainContent.commands.back().getNumber() == 201; };
    ASSERT_TRUE (waitUntil (opened));
    EXPECT_EQ (mainContent.commands.back().getText ("Code"), "SH600000");
    getWatchLists() = {};
}

TEST_F (Views, ValuesOfMaskedListsStayHidden)
{
    auto list = makePanel<CQuotationViewBase> (R"({"QuotationViewType":2})");
    list->masked = true;
    list->showRows ({ { "SZ000001", {} } });
    ASSERT_TRUE (waitUntil ([&] { return textAt (*list, 0, "ZhangFu%").isNotEmpty(); }));
    EXPECT_EQ (textAt (*list, 0, "MingCheng"), "****");
    EXPECT_EQ (list->getStockCode(), "SH600000");
    static_cast<CTableView::Listener&> (*list).cellDoubleClicked (0, 1);
    runMessageLoop (20);
    EXPECT_TRUE (std::ranges::none_of (mainContent.commands, [] (const auto& command) { return command.getNumber() == 201; }));
}

TEST_F (Views, ComesBackAsItWasLeft)
{
    std::vector<v1::stBlock> industries;
    v1::QZdata_GetBlockInfoWithType (v1::eBlockType::industry, industries);
    const auto& industry = industries.at (3);

    auto left = makeStockList();
    static_cast<CTableView::Listener&> (*left).sortOrderChanged (columnOf (*left, "ZuiXin"), false);
    left->setBlock (juce::String (industry.code));
    ASSERT_TRUE (waitUntil ([&] { return hasPrices (*left, 2); }));
    left->selectStock (left->getCellCode (2, -1));
    left->getTable().getView().setColumnWidth (columnOf (*left, "ZongE"), 130);
    left->getTable().getView().scrollSideways (200);
    const auto code = left->getStockCode();
    const auto state = left->getPageState();
    left = nullptr;
    runMessageLoop (20);
    const auto before = announced().size();

    auto back = makePanel<StockListComponent>();
    back->callback = [state] { return state; };
    back->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"defaultBlock":"HS_A","QuotationViewType":27,
        "TabBar":{"item":[{"id":"HS_A","text":"A"},{"id":"hangye","text":"Industries"}]}})"));
    EXPECT_TRUE (waitUntil ([&] { return back->getStockCode() == code; }));
    EXPECT_EQ (back->getModel().getNumRows(), static_cast<int> (industry.members.size()));
    EXPECT_EQ (back->getModel().getRequest().sortField, 33);
    EXPECT_FALSE (back->getModel().getRequest().descending);
    EXPECT_EQ (back->getTable().getView().getSidewaysPosition(), 200);
    EXPECT_EQ (back->getTable().getView().getColumnLayout().find (columnOf (*back, "ZongE"))->width, 130);
    EXPECT_EQ (back->getCurrentTabText(), juce::String (industry.name));
    runMessageLoop (20);
    EXPECT_EQ (announced().size(), before + 1) << "the linked panels follow";
}

TEST_F (Views, AFirstRowThatNobodyChoseIsNotFollowed)
{
    const auto expectPlace = [&] (const CQuotationViewBase& left, CQuotationViewBase& back, const juce::var& list)
    {
        EXPECT_EQ (left.getSelectedCodes().size(), 1) << "the list has marked it";
        EXPECT_EQ (list["Code"].toString(), juce::String());
        EXPECT_TRUE (waitUntil ([&]
        {
            return back.getTable().getView().getVisibleRange().getStart() == 40
                && back.getTable().getView().getSelectedRow() == 0;
        }));
    };
    {
        auto left = makeStockList();
        left->getTable().getView().scrollToRow (40);
        const auto state = left->getPageState();
        auto back = makePanel<StockListComponent>();
        back->callback = [state] { return state; };
        back->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"defaultBlock":"HS_A","QuotationViewType":27})"));
        expectPlace (*left, *back, state["List"]);

        left->keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
        EXPECT_EQ (left->getListState()["Code"].toString(), left->getStockCode()) << "one that he opened is his choice";
        left->getTable().getView().selectRow (1, false); // nor one that the reader had scrolled away from
        back = makePanel<StockListComponent>();
        back->callback = [state = left->getPageState()] { return state; };
        back->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"defaultBlock":"HS_A","QuotationViewType":27})"));
        EXPECT_TRUE (waitUntil ([&] { return back->getStockCode() == left->getStockCode(); }));
        EXPECT_EQ (back->getTable().getView().getVisibleRange().getStart(), 40);
    }
    {
        const auto sectors = makeStockList();
        StockListComponent members ({ .componentName = "Members" });
        members.postCommand (ComponentCommand (HubCommand::stockChosen).from ("List"));
        runMessageLoop (20);
        members.openStock ("SH600000");
        EXPECT_EQ (sectors->getListState()["Code"].toString(), sectors->getStockCode()) << "so is one whose member he opened";
    }
    v1::stBlock block;
    v1::QZdata_GetBlockInfo ("SH000300", block);
    const auto makeResult = [&] (const juce::var& state)
    {
        auto result = makePanel<CQuotationViewComponent> (R"({"sortTitleId":199})");
        result->restoreListState (state);
        result->setResultStocks (block.members);
        EXPECT_TRUE (waitUntil ([&] { return ! result->getSelectedCodes().isEmpty(); }));
        return result;
    };
    auto left = makeResult ({});
    left->getTable().getView().scrollToRow (40);
    const auto state = left->getListState();
    expectPlace (*left, *makeResult (state), state);
}

TEST_F (Views, MembersOfAPastDayAreAskedForAgainWhenTheirSectorIsChosenAgain)
{
    v1::stBlock concepts;
    ASSERT_TRUE (v1::QZdata_GetBlockInfo (toBlockId ("gainian").toStdString(), concepts));
    auto members = makePanel<CStarStockComponent> (R"({"QuotationViewType":7})");
    const auto choose = [&]
    {
        members->postCommand (ComponentCommand (200).from ("BlockList").set ("Code", juce::String (concepts.members.at (0)))
                                 .set ("Time", juce::Time (2024, 4, 8, 0, 0).toMilliseconds() / 1000));
        runMessageLoop (20);
    };
    library_test::control ("next hisdyna::getStockDynaWithBlockId fail");
    choose();
    ASSERT_TRUE (waitUntil ([&] { return members->hasFailed(); }));
    runMessageLoop (20);
    EXPECT_EQ (announced()[announced().size() - 1], "") << "the panels below keep no share of another sector";

    choose();
    ASSERT_TRUE (waitUntil ([&] { return members->getModel().getNumRows() > 3; }));
    members->getTable().getView().selectRow (3, false);
    const auto marked = members->getStockCode();
    choose();
    runMessageLoop (200);
    EXPECT_EQ (members->getStockCode(), marked) << "nothing to ask for";

    // The page comes back: on that day, and the share or sector that was told last changes nothing.
    const auto state = members->getPageState();
    members = makePanel<CStarStockComponent>();
    members->callback = [state] { return state; };
    members->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"QuotationViewType":7})"));
    for (const auto& code : { std::string ("SH600519"), concepts.members.at (0) })
        members->postCommand (ComponentCommand (200).set ("Code", juce::String (code)));
    runMessageLoop (20);
    choose();
    EXPECT_TRUE (waitUntil ([&] { return members->getStockCode() == marked; }));
    EXPECT_EQ (textAt (*members, 0, "ZhangSu%"), "一"_s) << "no past day has it";
}

TEST_F (Views, SectorsOfAPastDayAreAskedForAgainByTheMarkedTab)
{
    auto list = makePanel<CBlockListComponent> (R"({"defaultBlock":"hangye","QuotationViewType":6,)"
                                                R"("TabBar":{"item":[{"id":"hangye","text":"A"},{"id":"diyu","text":"B"}]}})");
    ASSERT_TRUE (waitUntil ([&] { return list->getStockCode().isNotEmpty(); }));
    library_test::control ("next hisdyna::getDynaWithBlockId fail");
    const auto chosen = list->getStockCode();
    runMessageLoop (20);
    mainContent.commands.clear();
    list->postCommand (ComponentCommand (412).from ("StarsGraph").set ("Time", juce::Time (2024, 4, 8, 0, 0).toMilliseconds() / 1000));
    ASSERT_TRUE (waitUntil ([&] { return list->hasFailed(); }));
    runMessageLoop (20);
    EXPECT_EQ (announced().joinIntoString (","), chosen + ",") << "the linked panels go to that day at once, and are emptied after the failure";

    const auto click = [&] { list->tabBar->setCurrentIndex (0); };
    click();
    ASSERT_TRUE (waitUntil ([&] { return list->getModel().getNumRows() > 3; }));
    list->getTable().getView().selectRow (3, false);
    const auto marked = list->getStockCode();
    click();
    runMessageLoop (200);
    EXPECT_EQ (list->getStockCode(), marked) << "nothing to ask for";
}
