// Panels that hold another one.
#include "Probe.h"

#include <dvex/lifecycle.h>

#include "shell/framework/Analysis.h"
#include "shell/framework/Combine.h"
#include "shell/framework/PageCommands.h"
#include "tests/widgets/Mouse.h"
#include "widgets/TabBars.h"

namespace
{
const juce::String tabs = R"("MenuTabBar":{"height":24,"item":[{"id":"a","text":"甲","menu":true},{"id":"b","text":"乙"}]})"_s;
const juce::String twoPanels = R"({"CONTENTNAME":"CombineComponent_x","Archive":{"mainModule":true,"minimizeButton":true,)" + tabs
                             + R"(,"CombineContent":[{"ContentName":"Probe_a","mainModule":true},{"ContentName":"Probe_b","mainModule":true}]}})";

int getGroupCommands (const Probe& panel)
{
    return static_cast<int> (std::ranges::count_if (panel.commands, [] (const auto& command) { return command.getNumber() == 404; }));
}
}

class Combined : public PageTest
{
protected:
    static void SetUpTestSuite()
    {
        PageTest::SetUpTestSuite();
        dvx_init ("");                                   // knows the kinds of securities
    }
    static void TearDownTestSuite() { dvx_fini(); }

    CombineComponent& combination() { return dynamic_cast<CombineComponent&> (*page->findActiveComponent()); }
};

TEST_F (Combined, ChangesItsPanelWithTheTabAndKeepsTheSecurity)
{
    build (twoPanels, { .code = "SH600000", .stockList = { "SH600000", "SZ000001" } });
    runMessageLoop (20);
    EXPECT_EQ (probe ("Probe_a").lastCommand.getText ("Code"), "SH600000");
    EXPECT_FALSE (probe ("Probe_a").isMainModule);

    combination().tabBar->setCurrentIndex (1);
    EXPECT_EQ (findProbe (*page, "Probe_a"), nullptr);
    runMessageLoop (20);
    ASSERT_FALSE (probe ("Probe_b").commands.empty());
    EXPECT_EQ (probe ("Probe_b").commands[0].getText ("Code"), "SH600000");
    EXPECT_EQ (probe ("Probe_b").commands[0].getTexts ("StockList").size(), 2);
    EXPECT_EQ (getGroupCommands (probe ("Probe_b")), 1);

    EXPECT_TRUE (combination().keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)));
    EXPECT_NE (findProbe (*page, "Probe_a"), nullptr);
}

TEST_F (Combined, ListsHaveGroupNamesOfTheirOwn)
{
    auto& factory = *PanelFactory::getInstance();
    for (const auto& [kind, groupName] : { std::pair ("ReportList", "报价列表"_s), std::pair ("RelationBlock", "关联报价"_s), std::pair ("Probe", "甲页"_s) })
    {
        factory.add (kind, [] (const PanelContext& context) { return std::make_unique<Probe> (context); });
        CombineComponent combined ({ .componentName = "CombineComponent", .pageTitle = "甲页"_s });
        combined.applyLayoutParams (juce::JSON::parse (R"({"CombineContent":[{"ContentName":")" + juce::String (kind) + R"(_a"}]})"));
        EXPECT_EQ (dynamic_cast<Probe&> (*combined.getChildComponent (0)).getPageTitle(), groupName);
    }
}

TEST_F (Combined, ComesBackOnItsTabWithItsGroup)
{
    const GroupName first (getDefaultGroup()), other ("长线"_s);
    const auto layout = twoPanels.replace ("甲"_s, first.text);
    build (layout);
    combination().tabBar->setCurrentIndex (1);
    getWatchLists().changed.call (WatchListChange::changed, other, first);
    const auto state = page->getPageState();
    build (layout, { .extend = state });
    EXPECT_NE (findProbe (*page, "Probe_b"), nullptr);
    EXPECT_EQ (combination().tabBar->getCurrentIndex(), 1);
    combination().tabBar->setCurrentIndex (0);
    EXPECT_EQ (combination().tabBar->getCurrentTabText(), other.text);

    // Folded to its tabs, too, until one of them is clicked.
    auto* bar = combination().tabBar.get();
    bar->setSize (500, 24);
    findButtonAt (*bar, { 490, 12 }).onClick();
    build (layout, { .extend = page->getPageState() });
    EXPECT_EQ (combination().getMinimizeMode(), 2);
    bar = combination().tabBar.get();
    bar->buttonClicked (&findButtonAt (*bar, { 10, 12 }));
    EXPECT_EQ (combination().getMinimizeMode(), 1);
}

TEST_F (Combined, AClickOnATabGivesTheKeyboardToItsPanelButChartsLeaveItToTheirList)
{
    PanelFactory::getInstance()->add ("List", [] (const PanelContext& context)
    {
        auto list = std::make_unique<Probe> (context);
        list->setWantsKeyboardFocus (true);
        return list;
    });
    const auto panels = twoPanels.replace ("Probe_", "List_");
    const auto clickTab = [&] (const juce::String& text)
    {
        clickOnScreen (getChild<juce::Button> (*getChild<CombineComponent> (*page).tabBar,
                                               [&] (auto& button) { return button.getButtonText() == text; }));
    };

    build (panels).addToDesktop (0);
    ASSERT_TRUE (waitUntil ([&] { probe ("List_a").grabKeyboardFocus(); return probe ("List_a").hasKeyboardFocus (false); }));
    clickTab ("乙"_s);
    EXPECT_TRUE (probe ("List_b").hasKeyboardFocus (false));
    juce::Component::unfocusAllComponents();             // a chart beside it was used
    EXPECT_TRUE (combination().keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)));
    EXPECT_TRUE (probe ("List_a").hasKeyboardFocus (false));

    const juce::String list = R"({"CONTENTNAME":"List","FOCUSKEYBOARD":true,"Archive":{"mainModule":true}})";
    const auto charts = panels.replaceFirstOccurrenceOf ("{", R"({"LINKAGE":[{"funcno":200,"byComponentName":["List"]}],)")
                            .replaceFirstOccurrenceOf (R"("mainModule":true,)", "");
    build (R"({"RESIZEBAR":1,"HIGHTPERCENT":0.5,"FIRSTCOMPONENT":)" + list + R"(,"SECONDCOMPONENT":)" + charts + "}").addToDesktop (0);
    ASSERT_TRUE (waitUntil ([&] { probe ("List").takeKeyboard(); return probe ("List").hasKeyboardFocus (false); }));
    for (const auto& tab : { "乙"_s, "乙"_s, "甲"_s })
    {
        clickTab (tab);
        EXPECT_TRUE (probe ("List").hasKeyboardFocus (false));
    }
}

TEST_F (Combined, HandsOnTheKeysOfItsPanel)
{
    build (twoPanels);
    auto& inner = probe ("Probe_a");
    inner.takesKeys = true;
    using Key = juce::KeyPress;
    const juce::ModifierKeys control (juce::ModifierKeys::ctrlModifier);
    EXPECT_TRUE (combination().keyPressed (Key (Key::leftKey, control, 0)));
    EXPECT_TRUE (combination().keyPressed (Key (Key::upKey)));
    EXPECT_FALSE (combination().keyPressed (Key (Key::upKey, control, 0)));
    EXPECT_FALSE (combination().keyPressed (Key ('a')));
    EXPECT_EQ (inner.keys.size(), 2u);

    auto& bar = *combination().tabBar;
    bar.setSize (500, 24);
    findButtonAt (bar, { 490, 12 }).onClick();
    EXPECT_FALSE (combination().keyPressed (Key (Key::leftKey))) << "folded, it is out of sight";
    EXPECT_FALSE (inner.isVisible()) << "and has the keyboard no longer";
}

TEST_F (Combined, OpensOnTheListThatThePageAsksFor)
{
    auto& factory = *PanelFactory::getInstance();
    for (const auto* kind : { "MyStockList", "RecentBrowseList" })
        factory.add (kind, [] (const PanelContext& context) { return std::make_unique<Probe> (context); });
    const auto layout = R"({"CONTENTNAME":"CombineComponent","Archive":{"mainModule":true,)" + tabs
                      + R"(,"CombineContent":[{"ContentName":"RecentBrowseList"},{"ContentName":"MyStockList"}]}})";

    build (layout, { .sourceLinkage = "组一"_s, .typeLinkage = 1 });
    EXPECT_EQ (probe ("MyStockList").params.sourceLinkage, "组一"_s);
    EXPECT_EQ (combination().tabBar->getCurrentIndex(), 1);
    build (layout, { .typeLinkage = 2 });
    EXPECT_NE (findProbe (*page, "RecentBrowseList"), nullptr);
    EXPECT_EQ (combination().tabBar->getCurrentIndex(), 0);

    combination().tabClicked ({ *combination().tabBar, 2, {}, "组二"_s }, TabClickKind::watchListGroup);
    EXPECT_TRUE (probe ("MyStockList").context.waitsForCommand);
    ASSERT_TRUE (waitUntil ([&] { return ! probe ("MyStockList").commands.empty(); }));
    EXPECT_EQ (probe ("MyStockList").lastCommand.getText ("GroupName"), "组二"_s);
}

TEST_F (Combined, FollowsTheKindOfSecurity)
{
    build (
        R"({"RESIZEBAR":0,"WIDTHPERCENT":0.5,"FIRSTCOMPONENT":{"CONTENTNAME":"Probe_main"},)"
        R"("SECONDCOMPONENT":{"CONTENTNAME":"CombineComponent","Archive":{
        "mainModule":true,"AssociateWithStock":[{"typeStock":0,"ContentName":"Probe_index","Archive":{}},{"typeStock":0,"ContentName":"Probe_no"},
        {"typeStock":1,"ContentName":"CombineComponent","Archive":{"CombineContent":[{"ContentName":"Probe_stock"}]}},)"
        R"({"typeStock":2,"ContentName":""}]}}})");
    const auto show = [&] (const juce::String& code)
    {
        combination().handleMessage (CallsMessage (ComponentCommand (200).set ("Code", code).toJson()));
        runMessageLoop (20);
    };

    show ("SH000001");
    EXPECT_EQ (probe ("Probe_index").lastCommand.getText ("Code"), "SH000001");
    show ("SH600000");
    EXPECT_EQ (findProbe (*page, "Probe_index"), nullptr);
    auto* forStocks = &probe ("Probe_stock");
    show ("SZ000001");
    EXPECT_EQ (&probe ("Probe_stock"), forStocks) << "built again for the same kind";
    EXPECT_EQ (forStocks->lastCommand.getText ("Code"), "SZ000001");

    // The nested combination has not taken the outer one's name away.
    EXPECT_TRUE (CComponentMgr::getInstance()->postToComponent (ComponentCommand (200).to ("CombineComponent").set ("Code", "QZ885301")));
    EXPECT_TRUE (waitUntil ([&] { return placeOf ("Probe_main").getWidth() == 1000; }));
    show ("SH600000");
    EXPECT_EQ (placeOf ("Probe_main").getWidth(), 500);
}

TEST_F (Combined, AnalysisPanelShowsItsThreeParts)
{
    auto& factory = *PanelFactory::getInstance();
    for (const auto* kind : { "LiteQuotationComponent", "WebBrowser" })
        factory.add (kind, [] (const PanelContext& context) { return std::make_unique<Probe> (context); });
    build (
        R"({"RESIZEBAR":0,"RESIZEDCOMPONENT":2,"FIRSTCOMPONENT":{},"SECONDCOMPONENT":{"CONTENTNAME":"AnalysisComponent","Archive":{
        "mainModule":true,"url":"#addr#/home","MenuTabBar":{"current":"c","item":[)"
        R"({"id":"a","text":"自选股"},{"id":"b","text":"最近浏览"},{"id":"c","text":"专家分析"}]}}}})"_s,
        {}, juce::JSON::parse (R"({"ex_URL":"#addr#/other"})"));
    EXPECT_EQ (probe ("WebBrowser").settings["url"].toString(), "#addr#/other");
    EXPECT_EQ (placeOf ("WebBrowser").getWidth(), 269);
    for (const bool visible : { false, true })
        page->findActiveComponent()->setVisible (visible);
    EXPECT_TRUE (probe ("WebBrowser").appearedInSight) << "where it loads the page of the share that was chosen meanwhile";

    page->findActiveComponent()->tabBar->setCurrentIndex (0);
    auto& list = probe ("LiteQuotationComponent-mystock");
    EXPECT_EQ (list.context.params.typeLinkage, 1);
    EXPECT_EQ (list.getPageTitle(), "自选股"_s);
    ASSERT_TRUE (waitUntil ([&] { return getGroupCommands (list) == 1; }));
    EXPECT_EQ (list.lastCommand.getText ("GroupName"), getDefaultGroup().text);
    page->onLoginChanged();
    EXPECT_TRUE (waitUntil ([&] { return getGroupCommands (list) == 2; })) << "another user's group has other shares";

    // A single group is no choice.
    auto& bar = *page->findActiveComponent()->tabBar;
    for (const size_t groups : { 1u, 2u })
    {
        getWatchLists().getGroups = [groups] { return std::vector (groups, getDefaultGroup()); };
        page->findActiveComponent()->tabClicked ({ bar, 0, "a", bar.getCurrentTabText() }, TabClickKind::popupArrow);
        EXPECT_EQ (juce::PopupMenu::dismissAllActiveMenus(), groups > 1);
    }
    getWatchLists().getGroups = {};

    // The tab has the group's name, whatever becomes of it.
    const GroupName first (getDefaultGroup()), renamed ("长线"_s);
    getWatchLists().changed.call (WatchListChange::changed, renamed, first);
    EXPECT_EQ (bar.getCurrentTabText(), renamed.text);
    getWatchLists().changed.call (WatchListChange::deleted, renamed, renamed);
    EXPECT_EQ (bar.getCurrentTabText(), first.text);
}
