// Pages of pools: what is shown stays the reader's while the server computes anew, and what he chose comes back.
#include <dvex/yjsd.h>

#include "tests/RankList/Lists.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "selection/BlockChooser.h"
#include "selection/conditions/ChooserData.h"
#include "selection/pools/OneKeyPage.h"
#include "selection/pools/PoolPage.h"
#include "selection/pools/TargetPage.h"
#include "web/Notices.h"
#include "widgets/Dialogs.h"

using library_test::control;

class Pools : public ListTest
{
protected:
    static std::unique_ptr<PoolPage> makePage (Pool pool, const juce::var& state = {})
    {
        auto page = std::make_unique<PoolPage> (PanelContext { .componentName = "Page", .stateToRestore = state },
                                                findPoolStyle (pool));
        page->setVisible (true);
        page->setSize (1280, 768);
        page->applyLayoutParams (juce::JSON::parse ("{}"));
        return page;
    }
    static CQuotationViewWithResult& viewOf (juce::Component& page) { return getChild<CSelectStockResult> (page).getShareList(); }
    static int countRows (juce::Component& page) { return viewOf (page).getModel().getNumRows(); }
    // With `count` shares, the marked one among them
    static void answerNext (CQuotationViewBase& view, size_t count, const char* call = "lrcl::getResult")
    {
        juce::StringArray items { "{\"marketCode\":\"" + view.getStockCode() + "\"}" };
        for (const auto& row : view.getModel().getAllRows())
            if (static_cast<size_t> (items.size()) < count && row.code != view.getStockCode().toStdString())
                items.add ("{\"marketCode\":\"" + juce::String (row.code) + "\"}");
        const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("next.json");
        file.replaceWithText (R"({"code":200,"data":[)" + items.joinIntoString (",") + "]}");
        EXPECT_EQ (control (std::string ("next ") + call + " json=" + file.getFullPathName().toStdString()).exitCode, 0);
    }
};

TEST_F (Pools, ANewerPoolTakesNobodysPlace)
{
    auto page = makePage (Pool::marginTrading);
    ASSERT_TRUE (waitUntil ([&] { return countRows (*page) > 60; }));
    auto& view = viewOf (*page);
    ASSERT_TRUE (waitUntil ([&] { return textAt (view, 0, "NetMarginTradingSellAmt").isNotEmpty(); }));
    view.getTable().getView().selectRow (45, true);
    const auto marked = view.getStockCode();
    const int top = view.getTable().getView().getVisibleRange().getStart();
    ASSERT_GT (top, 0);

    // Sorting by a figure of the pool loses no share.
    const int rows = countRows (*page);
    for (const bool descending : { true, false })
    {
        static_cast<CTableView::Listener&> (view).sortOrderChanged (view.getTable().getView().findColumn ({ "10日净买入额"_s }), descending);
        runMessageLoop (50);
        EXPECT_EQ (countRows (*page), rows);
    }
    view.selectStock (marked);

    answerNext (view, 60);
    control ("stamp LrclStockPool");
    ASSERT_TRUE (waitUntil ([&] { return countRows (*page) == 60; }));
    EXPECT_EQ (view.getStockCode(), marked);
    auto& head = getChild<CSelectStockResult> (*page).getHead();
    EXPECT_EQ (head.getCount(), 60);

    // After a failure the list stays, with a notice, until the pool is asked for again.
    control ("next lrcl::getResult fail");
    control ("stamp LrclStockPool");
    ASSERT_TRUE (waitUntil ([&] { return head.getNotice().isNotEmpty(); }));
    EXPECT_EQ (countRows (*page), 60);
    ASSERT_TRUE (waitUntil ([&] { return head.getNotice().isEmpty(); }));
    EXPECT_GT (countRows (*page), 60);

    // What was missed while nothing was pushed comes, too.
    answerNext (view, 50);
    control ("end qzxg");
    control ("stamp LrclStockPool");
    EXPECT_TRUE (waitUntil ([&] { return countRows (*page) == 50; }));
}

TEST_F (Pools, TwoNorthboundPoolsMayHaveTheSameMinute)
{
    auto page = makePage (Pool::northbound);
    ASSERT_TRUE (waitUntil ([&] { return countRows (*page) > 60 && viewOf (*page).getStockCode().isNotEmpty(); }));
    for (const size_t count : { 60u, 50u })
    {
        answerNext (viewOf (*page), count, "bxzj::getYouXuan");
        control ("stamp beixiang");
        EXPECT_TRUE (waitUntil ([&] { return countRows (*page) == static_cast<int> (count); })) << count;
    }
}

TEST_F (Pools, AListComesBackInItsOrderWithItsShare)
{
    auto page = makePage (Pool::northbound);
    ASSERT_TRUE (waitUntil ([&] { return countRows (*page) > 60; }));
    for (const auto* title : { "总市值", "主力净额" })
    {
        auto& view = viewOf (*page);
        auto& table = view.getTable().getView();
        static_cast<CTableView::Listener&> (view).sortOrderChanged (table.findColumn ({ juce::String::fromUTF8 (title) }), false);
        runMessageLoop (800);
        table.selectRow (50, true);
        const auto marked = view.getStockCode();

        page = makePage (Pool::northbound, page->getPageState());
        ASSERT_TRUE (waitUntil ([&] { return viewOf (*page).getStockCode() == marked; })) << title;
        runMessageLoop (800);
        auto& again = viewOf (*page);
        const int row = again.getModel().rowOfCode (marked.toStdString());
        EXPECT_NEAR (row, 50, 5) << title << ": prices move";
        EXPECT_TRUE (again.getTable().getView().getVisibleRange().contains (row)) << title;
    }
}

TEST_F (Pools, AShareThatKeepsItsPlaceGetsItsNewFigures)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("next.json");
    const auto answerNext = [&] (const juce::String& amount)
    {
        file.replaceWithText (R"({"code":200,"data":[{"marketCode":"SH600000","netMarginTradingSellAmt":)" + amount + "}]}");
        control ("next lrcl::getResult json=" + file.getFullPathName().toStdString());
    };
    control ("clock 2024-05-10 15:30:00");               // no quote brings the row up to date any more
    answerNext ("10000000");
    auto page = makePage (Pool::marginTrading);
    const auto shown = [&] { return textAt (viewOf (*page), 0, "NetMarginTradingSellAmt"); };
    ASSERT_TRUE (waitUntil ([&] { return shown() == "1000.00万"_s && textAt (viewOf (*page), 0, "XianJia").isNotEmpty(); })) << shown();
    answerNext ("20000000");
    control ("stamp LrclStockPool");
    EXPECT_TRUE (waitUntil ([&] { return shown() == "2000.00万"_s; })) << shown();
}

TEST_F (Pools, TagsSayWhyAShareWasChosen)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("next.json");
    file.replaceWithText (R"({"code":200,"data":{"list":[)"
                          R"({"marketCode":"SH600000","flag":13},{"marketCode":"SZ000001","flag":"5"},)"
                          R"({"marketCode":"SZ000002","flag":2},{"marketCode":"SH600519","flag":0}]}})");
    control ("next qzxg::QZdata_getCeLueXuanGu json=" + file.getFullPathName().toStdString());
    auto page = makePage (Pool::choice);
    ASSERT_TRUE (waitUntil ([&] { return countRows (*page) == 4; }));
    const auto tagsOf = [&] (const char* code)
    {
        juce::StringArray tags;
        quote_data::stUserDefineItem item;
        if (viewOf (*page).getModel().valueProvider (code, "LeiXing", item))
            for (const auto& text : item.texts)
                tags.add (text);
        return tags.joinIntoString (" ");
    };
    EXPECT_EQ (tagsOf ("SH600000"), "优选"_s);
    EXPECT_EQ (tagsOf ("SZ000001"), "研报 白马"_s);
    EXPECT_EQ (tagsOf ("SZ000002"), "基础"_s);
    EXPECT_EQ (tagsOf ("SH600519"), "");
}

TEST_F (Pools, PapersOfOneDayStandWithTheNewestFirst)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("next.json");
    file.replaceWithText (R"({"code":200,"data":{"list":[{"market_code":"SH600000","research_create_timestamp":1715302800000},
                              {"market_code":"SH600519","research_create_timestamp":1715320800000},)"
                          R"({"market_code":"SZ000001","research_create_timestamp":1715310000000}]}})");
    control ("next qzxg::QZdata_getCeLueXuanGu json=" + file.getFullPathName().toStdString());
    auto page = makePage (Pool::research);
    auto& view = viewOf (*page);
    ASSERT_TRUE (waitUntil ([&] { return countRows (*page) == 3 && codeAt (view, 2).isNotEmpty(); }));
    EXPECT_EQ (codeAt (view, 0) + " " + codeAt (view, 1) + " " + codeAt (view, 2), "SH600519 SZ000001 SH600000");
}

TEST_F (Pools, OnlyTheLatestChoiceCounts)
{
    auto page = makePage (Pool::marginTrading);
    ASSERT_TRUE (waitUntil ([&] { return countRows (*page) > 0; }));
    auto& conditions = getChild<CSelectStockCondition> (*page);
    const auto choose = [&] (const juce::String& signal)
    {
        conditions.setSelectedConditions (signal);
        conditions.onConfirm();
    };
    const auto isAnswered = [&] { return ! getChild<Loading_Component> (getChild<CSelectStockResult> (*page)).isVisible(); };
    choose ("震荡突破"_s);
    ASSERT_TRUE (waitUntil (isAnswered));
    const int wanted = countRows (*page);
    control ("next lrcl::getResult delay=600");
    choose ("趋势共振"_s);
    choose ("震荡突破"_s);
    ASSERT_TRUE (waitUntil (isAnswered));
    runMessageLoop (900);
    EXPECT_TRUE (waitUntil ([&] { return countRows (*page) == wanted; })) << "the first answer came too late";
}

TEST_F (Pools, EachTargetPoolComesBackAsItWasLeft)
{
    const auto make = [] (const juce::var& state)
    {
        auto page = std::make_unique<TeacherTarget> (PanelContext { .componentName = "Target", .stateToRestore = state });
        page->setVisible (true);
        page->setSize (1280, 768);
        page->applyLayoutParams (juce::JSON::parse ("{}"));
        return page;
    };
    auto page = make (juce::JSON::parse (juce::String::fromUTF8 (R"({"curType":3,"selFormula":[)"
                                                                 R"({"type":3,"formula":"趋势共振",)"
                                                                 R"("overlay":["资金增持"],"reportDate":"2024-05-08"},)"
                                                                 R"({"type":4,"formula":"放量上攻","overlay":[]}]})")));
    ASSERT_TRUE (waitUntil ([&] { return ! getChild<Loading_Component> (getChild<CSelectStockResult> (*page)).isVisible(); }));
    const auto state = page->getPageState();
    EXPECT_EQ (juce::JSON::toString (make (state)->getPageState()), juce::JSON::toString (state));
    EXPECT_EQ ((int) state["curType"], 3);
    EXPECT_EQ (state["selFormula"][0]["reportDate"].toString(), "2024-05-08");
    EXPECT_EQ (state["selFormula"][0]["overlay"][0].toString(), "资金增持"_s);
    EXPECT_EQ (state["selFormula"][1]["formula"].toString(), "放量上攻"_s);
    page->setSize (1920, 768);
    EXPECT_EQ (juce::JSON::toString (getChild<CSelectStockResult> (*page).getShareList().getListState()["Widths"], true), "{}")
        << "the titles of papers take the room that is left, whatever it is";
    page->setSize (1280, 768);

    auto& conditions = getChild<CSelectStockCondition> (*page);
    auto& foldButton = getChild<juce::Button> (conditions, [] (auto& button) { return button.getWidth() == 60; });
    const int fullHeight = conditions.getHeight();
    foldButton.onClick();
    EXPECT_LT (getChild<CSelectStockCondition> (*make (state)).getHeight(), fullHeight) << "folded as before";
    foldButton.onClick();

    // Open while the skin changes, its buttons look like those of a page that opens then.
    ASSERT_TRUE (juce::File (DATA_FOLDER).getChildFile ("res").copyDirectoryTo (juce::File::getCurrentWorkingDirectory().getChildFile ("res")));
    const auto groundOfButton = [] (juce::Component& shown)
    {
        return shown.createComponentSnapshot ({ 120, 8, 100, 34 }).getPixelAt (5, 5).toString();
    };
    for (const auto skin : { Skin::white, Skin::black })
    {
        CLookAndFeelMgr::getInstance()->setStyle (skin);
        page->sendLookAndFeelChange();
        EXPECT_EQ (groundOfButton (*page), groundOfButton (*make (state)));
    }
}

TEST_F (Pools, CombinationsChangeOnTheServerFirst)
{
    changeUser ({ .userName = "somebody", .userId = "4711" });
    const auto groups = SelectStockGroupMgr::getShared();
    ASSERT_TRUE (waitUntil ([&] { return groups->isLoaded(); }));
    const auto own = [&]
    {
        juce::StringArray names;
        for (const auto& group : groups->getGroups())
            if (! group.isBuiltIn())
                names.add (group.name);
        return names.joinIntoString (",");
    };
    for (const auto& group : groups->getGroups())                                // of an earlier run
        groups->remove (group.key);
    ASSERT_TRUE (waitUntil ([&] { return own().isEmpty(); }));

    EXPECT_EQ (groups->checkName ({}), GroupNameFault::empty);
    EXPECT_EQ (groups->checkName ("a-b"), GroupNameFault::badFormat);
    EXPECT_EQ (groups->checkName ("abcdefghijklm"), GroupNameFault::badFormat);
    EXPECT_EQ (groups->checkName ("主升浪"_s), GroupNameFault::taken);
    EXPECT_EQ (groups->checkName ("我的_组合1"_s), GroupNameFault::none);

    const SelectStockChoices conditions { .ranges = { "SHind365", "SZI00131" }, .signals = { "orva蓝变粉"_s, "量能黄金放量金柱"_s } };
    juce::String refusal, entry;
    const auto onSaved = [&] (const juce::String& id) { entry = id; };
    const auto onRefused = [&] (const juce::String& reason) { refusal = reason; };
    const auto noReason = juce::File::getCurrentWorkingDirectory().getChildFile ("next.json");
    noReason.replaceWithText (R"({"code":500})");
    for (const auto& answer : { std::string ("fail"), "json=" + noReason.getFullPathName().toStdString() })
    {
        refusal = {};
        control ("next yjsd::add " + answer);
        groups->add ("A", conditions, onSaved, onRefused);
        EXPECT_TRUE (waitUntil ([&] { return refusal.isNotEmpty(); })) << answer;
        EXPECT_EQ (own(), "");
    }

    groups->add ("A", conditions, onSaved, onRefused);
    ASSERT_TRUE (waitUntil ([&] { return entry.isNotEmpty(); }));
    EXPECT_EQ (own(), "A");
    const auto kept = groups->find (entry);
    ASSERT_TRUE (kept.has_value());
    EXPECT_TRUE (kept->hasConditions ({ .ranges = { "SZI00131", "SHind365" }, .signals = { "量能黄金放量金柱"_s, "orva蓝变粉"_s } })) << "in any order";
    groups->rename (kept->key, "B", onRefused);
    ASSERT_TRUE (waitUntil ([&] { return own() == "B"; }));

    refusal = {};
    control ("next yjsd::add fail delay=300");
    groups->add ("C", conditions, onSaved, onRefused);
    changeUser ({ .userName = "another", .userId = "4712" });
    EXPECT_EQ (own(), "") << "they are somebody else's";
    runMessageLoop (600);
    EXPECT_EQ (refusal, "") << "the one who asked has left";
}

TEST_F (Pools, WhatIsDoneElsewhereLeavesTheUserWhereHeIs)
{
    const auto change = [] (auto call) { ASSERT_EQ (library_test::answerOf (call).status, dvex::getter_indicator::data); };
    const auto add = [&] (const char* name, const char* signal)
    {
        juce::String key;
        change ([&] (JsonCallback callback)
        {
            yjsd::add ("4713", name, "qz_1_sec_8", signal, false, [callback, &key] (const std::string& text, const std::string& second, auto status)
            {
                key = library_test::parsed (text)["data"]["key"].toString();
                callback (text, second, status);
            });
        });
        return key;
    };
    const auto former = library_test::parsed (library_test::answerOf ([] (JsonCallback callback) { yjsd::get ("4713", callback); }).text);
    ASSERT_NE (former.getDynamicObject(), nullptr);
    for (const auto& entry : former.getDynamicObject()->getProperties())         // of an earlier run
        change ([&] (JsonCallback callback) { yjsd::remove ("4713", entry.name.toString().toStdString(), callback); });

    const auto first = add ("First", "x%E8%93%9D%E5%8F%98%E7%B2%89"), second = add ("Second", "x%E7%AB%99%E4%B8%8A%E4%B8%AD%E8%BD%A8");
    changeUser ({ .userName = "third", .userId = "4713" });
    CYIJianSanDiao page (PanelContext { .componentName = "OneKey" });
    page.setVisible (true);
    page.setSize (1280, 768);
    page.applyLayoutParams (juce::JSON::parse ("{}"));
    auto& sidebar = getChild<SidebarComponent> (page);
    const auto has = [&] (const juce::String& key) { return sidebar.findItem ("qzp_" + key) >= 0; };
    ASSERT_TRUE (waitUntil ([&] { return has (second) && countRows (page) > 0; }));
    sidebar.selectItemByTitle ("First");
    sidebar.selectItemByTitle ("蓝变粉"_s);
    EXPECT_EQ (sidebar.getSelectedTitle(), "First") << "the other one is listed, but the user has no right to it";

    auto& conditions = getChild<CSelectStockCondition> (page);
    conditions.setChoices ({ .ranges = { "SHind365" }, .signals = { "orva蓝变粉"_s } });
    const auto typed = conditions.getChoices();
    const auto third = add ("Third", "y");
    ASSERT_TRUE (waitUntil ([&] { return has (third); }));
    EXPECT_EQ (sidebar.getSelectedTitle(), "First");
    EXPECT_EQ (conditions.getChoices(), typed);

    change ([&] (JsonCallback callback) { yjsd::remove ("4713", first.toStdString(), callback); });
    ASSERT_TRUE (waitUntil ([&] { return ! has (first); }));
    EXPECT_TRUE (sidebar.getSelectedTitle().isNotEmpty()) << "the one on show is gone, another follows";

    // Left and opened again
    const auto state = page.getPageState();
    CYIJianSanDiao again (PanelContext { .componentName = "Again", .stateToRestore = state });
    again.applyLayoutParams (juce::JSON::parse ("{}"));
    EXPECT_EQ (juce::JSON::toString (again.getPageState()), juce::JSON::toString (state));
}

TEST_F (Pools, TheNewestPaperCountsAndAListKeepsItsTime)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("next.json");
    const auto answer = [&] (const char* papers)
    {
        file.replaceWithText (juce::String::fromUTF8 (papers));
        control ("next qzxg::QZdata_getCeLueXuanGu json=" + file.getFullPathName().toStdString());
    };
    answer (R"({"code":200,"data":{"list":[{"market_code":"SH600000","research_title":"old","research_create_timestamp":1},{"market_code":"SZ000001"},
               {"market_code":"SH600000","research_title":"new","research_create_timestamp":2}]}})");
    PoolData data (Pool::research);
    data.request ({});
    ASSERT_TRUE (waitUntil ([&] { return ! data.getCodes().empty() && data.getUpdateTime().isNotEmpty(); }));
    EXPECT_EQ (data.getItem ("SH600000")["research_title"].toString(), "new");
    EXPECT_EQ (data.getCodes(), (std::vector<std::string> { "SH600000", "SZ000001" }));
    EXPECT_EQ (data.getItems().front()["research_title"].toString(), "new");

    int failures = 0;
    const auto callback = data.failed.subscribe ([&] { ++failures; });
    const auto time = data.getUpdateTime();
    for (const int wanted : { 1, 2 })                    // the second notice comes when the first renewal has failed already
    {
        control ("next qzxg::QZdata_getCeLueXuanGu fail times=5");
        control ("clock 2024-05-10 1" + std::to_string (wanted) + ":45:00");
        control ("stamp MuBiao_YB");
        ASSERT_TRUE (waitUntil ([&] { return failures >= wanted; }));
        EXPECT_EQ (data.getUpdateTime(), time);
    }
    control ("next qzxg::QZdata_getCeLueXuanGu delay=0");
}

// Answers the dialog that is open next.
static void answerDialog (const juce::String& text)
{
    juce::MessageManager::callAsync ([text]
    {
        auto* dialog = dynamic_cast<juce::DocumentWindow*> (juce::ModalComponentManager::getInstance()->getModalComponent (0));
        ASSERT_NE (dialog, nullptr);
        dynamic_cast<CInputComponent&> (*dialog->getContentComponent()).setText (text);
        dialog->exitModalState (dialogOk);
    });
}

TEST_F (Pools, ASavedCombinationIsMarkedOnlyWhileItsSharesAreOnShow)
{
    changeUser ({ .userName = "fourth", .userId = "4714" });
    const auto groups = SelectStockGroupMgr::getShared();
    ASSERT_TRUE (waitUntil ([&] { return groups->isLoaded(); }));
    for (const auto& group : groups->getGroups())
        if (! group.isBuiltIn())                         // of an earlier run
            groups->remove (group.key);
    groups->add ("First", { .ranges = { "SHind365" }, .signals = { "x" } }, {}, {});
    ASSERT_TRUE (waitUntil ([&] { return groups->checkName ("First") == GroupNameFault::taken; }));

    CYIJianSanDiao page (PanelContext { .componentName = "OneKey" });
    page.setVisible (true);
    page.setSize (1280, 768);
    page.applyLayoutParams (juce::JSON::parse ("{}"));
    auto& sidebar = getChild<SidebarComponent> (page);
    auto& conditions = getChild<CSelectStockCondition> (page);
    const auto save = [&] (const char* name, const char* range, bool goesOn)
    {
        conditions.setChoices ({ .ranges = { range }, .signals = { "y" } });
        conditions.onConfirm();
        control ("next yjsd::add delay=300");
        answerDialog (name);
        conditions.onSaveCombination();
        if (goesOn)
        {
            sidebar.selectItemByTitle ("First");
            conditions.onRestoreDefault();
        }
        EXPECT_TRUE (waitUntil ([&] { return groups->checkName (name) == GroupNameFault::taken; }));
        runMessageLoop (50);
        return sidebar.getSelectedTitle();
    };
    sidebar.selectItemByTitle ("First");
    EXPECT_EQ (save ("Second", "SZI00131", true), "First");
    EXPECT_EQ (conditions.getChoices().ranges[0], "SHind365");
    EXPECT_EQ (save ("Third", "SZI00051", false), "Third");

    auto left = std::make_unique<CYIJianSanDiao> (PanelContext { .componentName = "Left" });
    left->setVisible (true);
    left->setSize (1280, 768);
    left->applyLayoutParams (juce::JSON::parse ("{}"));
    getChild<CSelectStockCondition> (*left).setChoices ({ .ranges = { "SHind365" }, .signals = { "z" } });
    control ("next yjsd::add fail delay=300");
    answerDialog ("Lost");
    getChild<CSelectStockCondition> (*left).onSaveCombination();
    left = nullptr;
    EXPECT_TRUE (waitUntil ([] { return MessagePostDialog::getInstance()->isVisible(); })) << "he must hear that it isn't saved";
    MessagePostDialog::deleteInstance();

    // What is ticked is saved, also before 确定, and its shares come.
    const SelectStockChoices one { .ranges = { "SZI00051" }, .signals = { "量能黄金放量金柱"_s } }, none;
    for (const auto& [name, ticked] : { std::pair { "Fourth", one }, { "Fifth", none } })
    {
        conditions.setChoices (ticked);
        answerDialog (name);
        conditions.onSaveCombination();
        ASSERT_TRUE (waitUntil ([&] { return sidebar.getSelectedTitle() == name; }));
        EXPECT_EQ (groups->find (sidebar.getSelectedId())->conditions, ticked);
        EXPECT_EQ (conditions.getCommittedChoices(), ticked);
    }
}

TEST_F (Pools, WhatShowsAUsersThingsClosesWhenAnotherSignsIn)
{
    changeUser ({ .userName = "fifth", .userId = "4715" });
    const auto block = getPresentRange ("SHind365", "A");
    juce::MessageManager::callAsync ([] { changeUser ({ .userName = "sixth", .userId = "4716" }); });
    EXPECT_EQ (runBlockChooser ({ block }).size(), 1u);
    juce::MessageManager::callAsync ([] { changeUser ({ .userName = "fifth", .userId = "4715" }); });
    showPastResults ({ .kind = ListKind::northbound });
    EXPECT_EQ (juce::ModalComponentManager::getInstance()->getNumModalComponents(), 0);
}
