// Opening pages, their tabs, and the way back.
#include "Shell.h"

#include "constants/Pages.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/Pictures.h"

namespace
{
class PageHosts : public ShellTest
{
protected:
    PageHosts()
    {
        tabs.setSize (8000, 20);
        host.setVisible (true);
        host.setSize (1280, 630);
        host.openFirstPage();
    }

    ~PageHosts() override
    {
        host.closeOtherPages();
        runMessageLoop (5);                              // left pages are deleted on the next turn
    }

    bool open (const juce::String& name, const juce::String& code = "SH600000")
    {
        host.openPage ({ .file = name + ".json", .params = { .code = code } });
        return host.getCurrentFile() == name + ".json";
    }

    ButtonWithCloseComponent* findTab (const juce::String& name)
    {
        return findChild<ButtonWithCloseComponent> (tabs, [&] (auto& tab) { return tab.getPage().pageFile == name + ".json"; });
    }

    // The tab's caption is its first button, its close mark the last one.
    void click (const juce::String& name, bool closeMark)
    {
        std::vector<juce::Button*> buttons;
        for (auto* child : findTab (name)->getChildren())
            if (auto* button = dynamic_cast<juce::Button*> (child))
                buttons.push_back (button);
        (closeMark ? buttons.back() : buttons.front())->onClick();
        runMessageLoop (20);
    }

    // Whether a message refuses the page. The message is closed at once.
    template <typename Action> bool isRefused (Action action)
    {
        bool said = false;
        juce::MessageManager::callAsync ([&said] { said = juce::ModalComponentManager::getInstance()->cancelAllModalComponents(); });
        action();
        runMessageLoop (5);
        return said;
    }

    LabelPageComponent tabs;
    PageHost host { tabs };
};

// Ordinary pages with a tab of their own.
juce::StringArray someFiles (int count)
{
    juce::StringArray files, titles;
    for (const auto& row : PageFileTitles)
        if (const juce::String file = row.page; getPageType (file) == PageType::ordinary && ! isHomePage (file)
                                                && titles.addIfNotAlreadyThere (row.title) && files.size() < count)
            files.add (file.upToFirstOccurrenceOf (".", false, false));
    return files;
}
}

TEST_F (PageHosts, GoBackThroughTwentyPagesAndThenHome)
{
    const auto files = someFiles (25);
    for (const auto& file : files)
        ASSERT_TRUE (open (file)) << file;

    for (int step = 1; step <= 20; ++step)
    {
        EXPECT_TRUE (host.goBack());
        EXPECT_EQ (host.getCurrentFile(), files[24 - step] + ".json");
    }
    EXPECT_TRUE (host.goBack());
    EXPECT_EQ (host.getCurrentFile(), "home.json");
    EXPECT_FALSE (host.canGoBack());
    EXPECT_FALSE (host.goBack());
}

TEST_F (PageHosts, TheWayBackIsOfferedWhileThereIsOne)
{
    bool isOffered = true;                               // the arrow in the menu bar
    host.onHistoryChanged = [&] { isOffered = host.canGoBack(); };
    ASSERT_TRUE (open ("home"));
    ASSERT_TRUE (open ("ranklist"));
    EXPECT_TRUE (isOffered);
    host.goBack();
    EXPECT_FALSE (isOffered) << "back on the first page";

    ASSERT_TRUE (open ("ranklist"));
    ASSERT_TRUE (open ("home"));
    EXPECT_TRUE (isOffered);
    click ("ranklist", true);
    EXPECT_FALSE (isOffered) << "its tab was closed meanwhile";
}

TEST_F (PageHosts, HomeShowsTheMainIndexWhoeverOpensIt)
{
    ASSERT_TRUE (open (someFiles (1)[0]));
    ASSERT_TRUE (open ("home", {}));                     // as the menu does
    EXPECT_EQ (CPageMgr::getInstance()->getPage ("home.json").params.code, "SH000001");
}

TEST_F (PageHosts, ComeBackAsTheyWereLeft)
{
    class Remembering : public Probe
    {
    public:
        using Probe::Probe;
        juce::var getPageState() const override { return juce::JSON::parse (R"({"DetailType":1,"OpenedWith":")" + context.params.code + "\"}"); }
    };
    PanelFactory::getInstance()->add ("Remembering", [] (const PanelContext& context) { return std::make_unique<Remembering> (context); });
    fileInRunFolder ("Page/stock_detail.json").replaceWithText (R"({"CONTENTNAME":"Remembering","Archive":{"mainModule":true}})");
    writePage ("ranklist");

    ASSERT_TRUE (open ("stock_detail", "SZ000001"));
    EXPECT_TRUE (dynamic_cast<Probe*> (host.getMainPanel())->context.stateToRestore.isVoid());
    host.setShownCode ("SH600036");                      // another security was chosen there
    ASSERT_TRUE (open ("ranklist"));

    const auto expectKept = [&]
    {
        runMessageLoop (5);
        auto* panel = dynamic_cast<Probe*> (host.getMainPanel());
        ASSERT_EQ (host.getCurrentFile(), "stock_detail.json");
        EXPECT_EQ (static_cast<int> (panel->context.stateToRestore["DetailType"]), 1);
        ASSERT_FALSE (panel->commands.empty());
        EXPECT_EQ (panel->commands.front().getText ("Code"), "SH600036");
    };
    host.goBack();
    expectKept();
    ASSERT_TRUE (open ("ranklist"));
    click ("stock_detail", false);
    expectKept();

    // Also when the same page was open with something else meanwhile.
    ASSERT_TRUE (open ("ranklist"));
    ASSERT_TRUE (open ("stock_detail", "SZ000002"));
    host.goBack();
    host.goBack();
    expectKept();
    EXPECT_EQ (dynamic_cast<Probe*> (host.getMainPanel())->context.stateToRestore["OpenedWith"].toString(), "SH600036");

    // Of two articles one after the other, the later one was left.
    writePage ("web_blank");
    ASSERT_TRUE (open ("web_blank", "https://example.com/1"));
    ASSERT_TRUE (open ("web_blank", "https://example.com/2"));
    ASSERT_TRUE (open ("ranklist"));
    host.goBack();
    EXPECT_EQ (dynamic_cast<Probe*> (host.getMainPanel())->context.params.code, "https://example.com/2");

    // A page that always has the same content keeps what the user did there last.
    fileInRunFolder ("Page/mystock.json").replaceWithText (R"({"CONTENTNAME":"Remembering","Archive":{"mainModule":true}})");
    for (const auto* code : { "SZ000001", "SZ000002" })
    {
        ASSERT_TRUE (open ("mystock", code));
        ASSERT_TRUE (open ("ranklist"));
    }
    for (int i = 0; i < 3; ++i)
        host.goBack();
    ASSERT_EQ (host.getCurrentFile(), "mystock.json");
    EXPECT_EQ (dynamic_cast<Probe*> (host.getMainPanel())->context.stateToRestore["OpenedWith"].toString(), "SZ000002");

    // The home page, to which the way back leads in the end, also comes back as it was left.
    writePage ("home");
    CPageMgr::getInstance()->savePageState ("home.json", juce::JSON::parse (R"({"DetailType":1})"));
    while (host.goBack()) {}
    ASSERT_EQ (host.getCurrentFile(), "home.json");
    EXPECT_EQ (static_cast<int> (dynamic_cast<Probe*> (host.getMainPanel())->context.stateToRestore["DetailType"]), 1);

    // Another user finds nothing of it. What he chooses himself is kept, also when he came while only the home page was open.
    fileInRunFolder ("Page/home.json").replaceWithText (R"({"CONTENTNAME":"Remembering","Archive":{"mainModule":true}})");
    host.closeOtherPages();
    EXPECT_EQ (host.getCurrentFile(), "home.json");
    EXPECT_FALSE (host.canGoBack());
    EXPECT_TRUE (CPageMgr::getInstance()->getPage ("stock_detail.json").params.extend.isVoid());
    EXPECT_TRUE (CPageMgr::getInstance()->getPage ("home.json").params.extend.isVoid());
    host.closeOtherPages();
    ASSERT_TRUE (open ("ranklist"));
    EXPECT_EQ (static_cast<int> (CPageMgr::getInstance()->getPage ("home.json").params.extend["DetailType"]), 1);
}

TEST_F (PageHosts, ClosedTabsAreSkipped)
{
    for (const auto* name : { "ranklist", "mystock", "blocklist" })
        ASSERT_TRUE (open (name));
    click ("mystock", true);
    EXPECT_EQ (host.getCurrentFile(), "blocklist.json") << "closing another tab changes nothing on show";
    click ("blocklist", true);
    EXPECT_EQ (host.getCurrentFile(), "ranklist.json");
    click ("ranklist", true);
    EXPECT_EQ (host.getCurrentFile(), "home.json");
    EXPECT_EQ (tabs.getCurrentPage(), "home.json");
}

TEST_F (PageHosts, ForbiddenPagesCloseAndTheOthersStay)
{
    const auto files = someFiles (4);
    for (const auto& file : files)
        ASSERT_TRUE (open (file));
    host.closePagesUnless ([&] (const juce::String& file) { return file != files[1] + ".json" && file != files[3] + ".json"; });
    EXPECT_EQ (host.getCurrentFile(), files[2] + ".json");
    EXPECT_EQ (findTab (files[1]), nullptr);
    EXPECT_EQ (findTab (files[3]), nullptr);
    EXPECT_TRUE (host.goBack());
    EXPECT_EQ (host.getCurrentFile(), files[0] + ".json");
}

TEST_F (PageHosts, PagesOfOneTitleShareATab)
{
    ASSERT_TRUE (open ("min4"));
    ASSERT_TRUE (open ("min9"));
    EXPECT_EQ (findTab ("min4"), nullptr);
    ASSERT_TRUE (open ("ranklist"));
    click ("min9", false);
    EXPECT_EQ (host.getCurrentFile(), "min9.json") << "the one that was left";
}

TEST_F (PageHosts, TabsNameWhatTheirPageShows)
{
    host.openPage ({ .file = "web_blank.json", .params = { .code = "https://example.com", .sourceLinkage = "法律声明"_s } });
    writePage ("stock_detail");
    const auto caption = [&] (const char* name) { return dynamic_cast<juce::Button*> (findTab (name)->getChildComponent (0))->getButtonText(); };
    EXPECT_EQ (caption ("web_blank"), "法律声明"_s);
    EXPECT_EQ (host.getParamsOfShownPage().code, "SH600000") << "an address is no security";

    ASSERT_TRUE (open ("stock_detail", "SH000001"));
    EXPECT_EQ (caption ("stock_detail"), "上证指数"_s) << "before the panels know it";
}

TEST_F (PageHosts, TheIconOfTheHomePageFollowsTheSkin)
{
    constexpr int homePicture = 38;
    const juce::Point<int> placeOfIcon (5, 2), wall (4, 12);                     // the wall of the house that the icon shows
    for (const auto skin : { Skin::white, Skin::black })
    {
        CLookAndFeelMgr::getInstance()->setStyle (skin);
        tabs.sendLookAndFeelChange();
        const auto picture = tabs.createComponentSnapshot ({ 100, 20 }, true, 1.0f);
        const auto shown = placeOfIcon + wall;
        EXPECT_EQ (picture.getPixelAt (shown.x, shown.y).toString(), findPicture (homePicture).getPixelAt (wall.x, wall.y).toString());
    }
}

TEST_F (PageHosts, BrokenPagesSayWhichAndAreReadAgain)
{
    const auto file = fileInRunFolder ("Page/lh.json");
    for (const auto& text : { juce::String ("{ broken"), juce::String::repeatedString ("[", 100000) })
    {
        file.replaceWithText (text);
        EXPECT_TRUE (open ("lh"));
        EXPECT_EQ (host.getMainPanel(), nullptr);
        EXPECT_FALSE (host.isShowing ("lh.json")) << "so that the next click reads the file again";
    }
    writePage ("lh");
    EXPECT_TRUE (open ("lh"));
    EXPECT_NE (host.getMainPanel(), nullptr);
    EXPECT_TRUE (host.isShowing ("lh.json"));

    for (const auto* name : { "../system/system_menu.json", "..\\system_menu.json", ".hidden.json", "html/a.json", "" })
    {
        host.openPage ({ .file = name });
        EXPECT_EQ (host.getCurrentFile(), "lh.json") << name;
    }
}

TEST_F (PageHosts, APageMayLeaveInItsOwnCode)
{
    writePage ("ranklist");
    ASSERT_TRUE (open ("ranklist"));
    const juce::Component::SafePointer<BaseComponent> panel (host.getMainPanel());
    EXPECT_TRUE (open ("mystock"));
    EXPECT_NE (panel, nullptr);
    EXPECT_FALSE (panel->isShowing());
    runMessageLoop (5);
    EXPECT_EQ (panel, nullptr);
}

TEST_F (PageHosts, AFullTabBarRefusesNewPagesOnly)
{
    const auto files = someFiles (4);
    ASSERT_TRUE (open (files[0]));
    ASSERT_TRUE (open (files[1]));

    // Exactly 80 pixels free.
    int used = 0;
    for (auto* child : tabs.getChildren())
        if (child->isVisible() && dynamic_cast<ButtonWithCloseComponent*> (child) != nullptr)
            used = juce::jmax (used, child->getRight());
    tabs.setSize (used + 80, 20);
    EXPECT_TRUE (isRefused ([&] { EXPECT_FALSE (open (files[2])); }));
    EXPECT_FALSE (isRefused ([&] { EXPECT_TRUE (open (files[0])); }));
    tabs.setSize (used + 81, 20);
    EXPECT_FALSE (isRefused ([&] { EXPECT_TRUE (open (files[2])); }));

    // A page whose tab is out of sight brings it along.
    tabs.setSize (250, 20);
    for (const auto& file : { files[0], files[2], files[1] })
    {
        EXPECT_TRUE (open (file));
        EXPECT_TRUE (findTab (file)->isVisible()) << file;
        EXPECT_LE (findTab (file)->getRight(), 250) << file;
        EXPECT_EQ (tabs.getCurrentPage(), file + ".json");
        tabs.setSize (8000, 20);
        tabs.setSize (250, 20);
        EXPECT_TRUE (findTab (file)->isVisible()) << "in a window that was made smaller";
    }

    // Closing one of the newest leaves the others of them in view, though the page on show has its tab among the first.
    tabs.setSize (8000, 20);
    host.closeOtherPages();
    for (int i : { 0, 1, 2, 3, 0 })
        EXPECT_TRUE (open (files[i]));
    tabs.setSize (400, 20);
    findChild<juce::ImageButton> (tabs, [&] (auto& button) { return button.getParentComponent() == &tabs; })->onClick();
    EXPECT_FALSE (findTab (files[0])->isVisible());
    click (files[3], true);
    EXPECT_FALSE (findTab (files[0])->isVisible());
}

TEST (BackQueue, KeepsNoPageTwiceInARow)
{
    struct Reopening : CBackQueue::Listener
    {
        bool openVisitedPage (const PageRecord& page) override { opened.add (page.pageFile); return page.pageFile != "closed"; }
        juce::StringArray opened;
    };
    Reopening listener;
    CBackQueue queue;
    queue.setListener (&listener);
    for (const auto* file : { "a", "b", "b", "closed", "b", "" })
        queue.push (file, {});
    EXPECT_EQ (queue.goBack(), "a") << "b is on show already";
    EXPECT_EQ (listener.opened, (juce::StringArray { "closed", "a" }));
    EXPECT_EQ (queue.goBack(), juce::String());
    EXPECT_EQ (queue.getCurrentPage().pageFile, "home.json");
}
