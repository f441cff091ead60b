// The page 自选股: its tabs and its list always speak of the same group.
#include "WatchListTest.h"

#include "RankList/Panels.h"
#include "mystock/GroupTabs.h"
#include "mystock/MyStockList.h"
#include "mystock/Panels.h"
#include "shell/framework/Combine.h"
#include "tests/support/FindChild.h"
#include "tests/widgets/Mouse.h"

class Page : public WatchListTest
{
protected:
    void SetUp() override
    {
        WatchListTest::SetUp();
        static const bool registered = []
        {
            registerRankListPanels (*PanelFactory::getInstance());
            registerMyStockPanels (*PanelFactory::getInstance());
            return true;
        }();
        ASSERT_TRUE (registered);
        signIn ("demo4", "10004");
        manager().createGroup (GroupName ("甲"_s));
        manager().addStocks ({ "SH600000", "SZ000001", "SZ000002", "SH600519" }, GroupName ("甲"_s));
        manager().addStock ("SH600000", own);
    }

    void open (const juce::String& group = {}, const juce::String& code = {}, const juce::var& left = {})
    {
        const auto file = juce::JSON::parse (juce::File (DATA_FOLDER).getChildFile ("Page/mystock.json"));
        auto settings = file["FIRSTCOMPONENT"]["Archive"].clone();
        settings.getDynamicObject()->setProperty ("typeLinkage", 1);
        settings["CombineContent"][1].getDynamicObject()->setProperty ("SourceLinkage", group);
        page = std::make_unique<CombineComponentEx> (PanelContext { .componentName = "CombineComponent", .pageTitle = "自选股"_s,
                                                                   .stateToRestore = left, .params = { .code = code } });
        page->setVisible (true);
        page->applyLayoutParams (settings);
        page->setSize (870, 600);
    }
    void TearDown() override
    {
        page = nullptr;
        WatchListTest::TearDown();
    }

    CMyStockTabBarComponent& tabs() { return dynamic_cast<CMyStockTabBarComponent&> (*page->tabBar); }
    MyStockComponent* list() { return dynamic_cast<MyStockComponent*> (page->getContent()); }
    juce::String shown()                                 // tab:group:codes
    {
        runMessageLoop (20);
        juce::StringArray codes;
        if (list() != nullptr)
            for (const auto& row : list()->getModel().getAllRows())
                codes.add (row.code);
        return tabs().getCurrentTabText() + ":" + (list() != nullptr ? list()->getMyStockGroup().text : "-") + ":" + codes.joinIntoString (",");
    }

    std::unique_ptr<CombineComponentEx> page;
};

TEST_F (Page, OpensOnTheGroupAskedFor)
{
    open();
    EXPECT_EQ (shown(), "自选股:自选股:SH600000"_s);
    open ("甲"_s);
    EXPECT_EQ (shown(), "甲:甲:SH600000,SZ000001,SZ000002,SH600519"_s);
    page->reloadData();                                  // reconnected
    page->onLoginChanged();
    EXPECT_EQ (shown(), "甲:甲:SH600000,SZ000001,SZ000002,SH600519"_s);
}

TEST_F (Page, ComesBackAsItWasLeft)
{
    const auto marked = [this] { return list()->getSelectedCodes().joinIntoString (","); };
    open ("甲"_s, "SZ000002");                           // out of a narrow list
    EXPECT_TRUE (waitUntil ([&] { return marked() == "SZ000002"; })) << marked();

    const auto unsorted = shown();
    list()->sortByColumn (list()->getTable().getView().findColumn ({ "总市值"_s }), true);       // which no trade changes much
    ASSERT_TRUE (waitUntil ([&] { return shown() != unsorted; }));
    list()->selectStock ("SZ000001");
    const auto before = shown();

    auto* panels = new juce::DynamicObject;
    panels->setProperty ("CombineComponent", {});
    const auto state = page->getPageState();
    state.getDynamicObject()->setProperty ("Panels", panels);                    // as the page keeps it
    open ({}, "SZ000002", state);
    EXPECT_TRUE (waitUntil ([&] { return shown() == before && marked() == "SZ000001"; })) << shown() << marked() << before;

    const juce::Component::SafePointer list (this->list());
    page->addToDesktop (0);
    clickOnScreen (getChild<juce::Button> (tabs(), [] (auto& tab) { return tab.getButtonText() == "甲"_s; }),
                   juce::ModifierKeys::rightButtonModifier, 500);
    EXPECT_EQ (this->list(), list.getComponent()) << "the menu of the group on show leaves its list alone";
    int menus = -1;
    juce::MessageManager::callAsync ([&] { menus = juce::PopupMenu::dismissAllActiveMenus() ? 1 : 0; });
    EXPECT_TRUE (waitUntil ([&] { return menus >= 0; }));
    EXPECT_EQ (menus, 1) << "also when the button was held for a moment";
    page->removeFromDesktop();
}

TEST_F (Page, ANameBeingTypedHasNoMenuButThatOfItsField)
{
    open();
    page->addToDesktop (0);
    getChild<juce::Button> (tabs(), [] (auto& button) { return button.isVisible() && button.getButtonText().isEmpty(); }).onClick();             // +
    clickOnScreen (getChild<juce::TextEditor> (tabs(), [] (auto& name) { return name.isVisible(); }), juce::ModifierKeys::rightButtonModifier);
    int menus = 0;
    juce::MessageManager::callAsync ([&]
    {
        menus = juce::ModalComponentManager::getInstance()->getNumModalComponents();
        juce::PopupMenu::dismissAllActiveMenus();
    });
    EXPECT_TRUE (waitUntil ([&] { return menus > 0; }));
    EXPECT_EQ (menus, 1);
    page->removeFromDesktop();
}

TEST_F (Page, TabsAndListChangeTogether)
{
    open();
    tabs().setCurrentIndex (0);
    EXPECT_EQ (shown(), "最近浏览:-:"_s);
    tabs().setCurrentIndex (2);
    EXPECT_EQ (shown().upToLastOccurrenceOf (":", false, false), "甲:甲"_s);
    manager().renameGroup (GroupName ("甲"_s), GroupName ("乙"_s));
    EXPECT_EQ (shown().upToLastOccurrenceOf (":", false, false), "乙:乙"_s);
    open ("甲"_s);
    EXPECT_EQ (shown().upToLastOccurrenceOf (":", false, false), "乙:乙"_s) << "the page was left before";

    library_test::control ("elsewhere group 丙 SZ000004");
    EXPECT_TRUE (waitUntil ([&] { return tabs().getNumTabs() == 4; }));
    EXPECT_EQ (shown().upToLastOccurrenceOf (":", false, false), "乙:乙"_s) << "made elsewhere";
    tabs().setCurrentIndex (0);
    manager().createGroup (GroupName ("丁"_s));
    EXPECT_EQ (shown(), "丁:丁:"_s) << "made here";
    manager().deleteGroup (GroupName ("丁"_s));
    EXPECT_EQ (shown(), "自选股:自选股:SH600000"_s);
}

TEST_F (Page, RowsAreDraggedInTheGroupsOwnOrder)
{
    open ("甲"_s);
    shown();
    static_cast<CTableView::Listener&> (*list()).rowMoved (0, 2);
    EXPECT_EQ (shown(), "甲:甲:SZ000001,SZ000002,SH600000,SH600519"_s);
    list()->sortByColumn (list()->getTable().getView().findColumn ({ "涨幅%", "涨幅"_s, "现价"_s }), true);
    static_cast<CTableView::Listener&> (*list()).rowMoved (0, 2);
    EXPECT_EQ (manager().getGroupCodes (GroupName ("甲"_s)), "SZ000001,SZ000002,SH600000,SH600519");
}

TEST_F (Page, TheRowBehindADeletedOneIsMarked)
{
    open ("甲"_s);
    juce::String told;
    list()->rowSelectedHook = [&] (const juce::String& code, const juce::String&) { told = code; };
    shown();
    list()->selectStock ("SZ000001");
    for (const auto* next : { "SZ000002", "SH600519", "SH600000", "" })          // the last row has none behind it
    {
        list()->keyPressed (juce::KeyPress (juce::KeyPress::deleteKey));
        runMessageLoop (20);
        EXPECT_EQ (list()->getSelectedCodes().joinIntoString (","), next);
        EXPECT_EQ (told, next) << "the charts beside it";
    }
    EXPECT_EQ (shown(), "甲:甲:"_s);

    const auto isInvitation = [] (auto* child) { return child->isVisible() && dynamic_cast<CAddMyStockComponent*> (child) != nullptr; };
    EXPECT_TRUE (std::ranges::any_of (list()->getChildren(), isInvitation));
    manager().addStock ("SH600000", GroupName ("甲"_s));
    EXPECT_TRUE (std::ranges::none_of (list()->getChildren(), isInvitation));
}

TEST_F (Page, EveryTabOfTenGroupsCanBeReached)
{
    while (manager().createGroup())
    {
    }
    open();
    ASSERT_EQ (tabs().getNumTabs(), 11);
    for (int i = 0; i < tabs().getNumTabs(); ++i)
    {
        tabs().setCurrentIndex (i);
        const auto place = tabs().getLocalArea (nullptr, tabs().getTabScreenBounds (i));
        EXPECT_TRUE (tabs().getLocalBounds().withTrimmedRight (140).getHorizontalRange().contains (place.getHorizontalRange())) << i;
    }
}
