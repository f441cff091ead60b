// The panel that shows a web page, as a page's own content and in its side column.
#include "Web.h"

#include "QZ_Common/UserManager.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"
#include "tests/dvex/library_support.h"
#include "web/BrowserPool.h"
#include "web/WebPanel.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
struct Browser final : BaseBrowser
{
    Browser() : BaseBrowser (0) {}
    void reload() override { ++loads; }
    bool isRunning() const override { return true; }
    int loads = 0;
};

struct PageWindow final : juce::Component
{
    PageWindow()
    {
        CWebComponentMgr::getInstance()->setParent (*this);
        setSize (600, 400);
        addToDesktop (0);
        setVisible (true);
    }
};
}

TEST (Panel, StepsThroughTheListOnlyAsThePagesOwn)
{
    juce::Component main;
    CWebComponentMgr::getInstance()->setParent (main);
    const juce::KeyPress pageDown (juce::KeyPress::pageDownKey);
    for (const bool isOwn : { false, true })
    {
        Web_Component panel ({ .componentName = "WebBrowser_news", .params = { .code = "SH600000", .stockList = { "SH600000", "SZ000001" } } });
        auto* settings = new juce::DynamicObject;
        settings->setProperty ("mainModule", isOwn);
        settings->setProperty ("url", "#F10#?code=#stock#");
        panel.applyLayoutParams (settings);
        EXPECT_EQ (panel.keyPressed (pageDown), isOwn) << "another panel's key";
        const juce::String shown = isOwn ? "SZ000001" : "SH600000";
        EXPECT_EQ (panel.getStockCode(), shown);
        panel.setUrlTemplate ("#newsAddr#/list?kind=flash");
        panel.keyPressed (pageDown);
        EXPECT_EQ (panel.getStockCode(), shown) << "a page about no share scrolls";
    }
}

TEST (Panel, ARefusedPageComesByItselfAndDailyFiguresFollowTheDay)
{
    writeWebPage ("web.tarnwick.test/open.html", "qzClient.setBrowserTitle (String (Date.now()))");
    PageWindow window;
    for (const bool isDaily : { true, false })
    {
        Web_Component panel ({ .componentName = "WebBrowser" });
        window.addAndMakeVisible (panel);
        panel.setSize (600, 400);
        library_test::control ("next dvex::QZdata_get fail");
        panel.setUrlTemplate (isDaily ? "#addr#/open#newEachDay#" : "#addr#/open");
        ASSERT_TRUE (waitUntil ([&] { return panel.hasFailed(); }));
        ASSERT_TRUE (waitUntil ([&] { return panel.getWebPageTitle().isNotEmpty(); }));
        EXPECT_FALSE (panel.hasFailed());

        const auto loaded = panel.getWebPageTitle();
        panel.reloadData();                              // the connection was lost for a moment
        runMessageLoop (500);
        EXPECT_EQ (panel.getWebPageTitle(), loaded);
        library_test::control ("clock nextday");
        panel.reloadData();
        EXPECT_EQ (waitUntil ([&] { return panel.getWebPageTitle() != loaded; }, isDaily ? 20000 : 500), isDaily) << "what is filled in stays";
    }
}

TEST (Panel, NewsOfTheWatchListComesWithItsFirstShare)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "sessionStorage.loads = Number (sessionStorage.loads || 0) + 1; "
                  "qzClient.setBrowserTitle (sessionStorage.loads + new URLSearchParams (location.search).get ('codes'))");
    juce::StringArray codes;
    const juce::ScopedValueSetter lists (getWatchLists().getGroupStocks, std::function ([&] (const GroupName&) { return codes; }));
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser" });
    window.addAndMakeVisible (panel);
    panel.setSize (600, 400);
    panel.setUrlTemplate ("#addr#/open?codes=#mystocks##staysAtSignIn#");
    for (const juce::String shown : { "1", "2SH600000", "2SH600000" })           // later on, an article may be open
    {
        EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == shown; }, 20000)) << shown;
        panel.postCommand (ComponentCommand (HubCommand::userChanged));          // he signs in again
        runMessageLoop (500);
        codes.add (codes.isEmpty() ? "SH600000" : "SH600036");
        getWatchLists().changed.call (WatchListChange::changed, getDefaultGroup(), GroupName());
        runMessageLoop (500);
    }
}

TEST (Panel, ListsLeftOpenFollowTheExchange)
{
    library_test::control ("clock nextday");             // before the first trade, also when this test runs alone
    for (const auto* list : { "ranking ('gg_new')", "endlessArticles ({ kind: 'flash' })" })
    {
        writeWebPage ("web.tarnwick.test/open.html",
                      "const later = setTimeout; window.setTimeout = (call, time) => later (call, time / 20)</script>"
                      "<script src=\"/common.js\"></script><script>" + juce::String (list) + "; "
                      "let first; "
                      "setInterval (() => { const text = document.querySelector ('td:nth-child(3), li')?.innerText;"
                      "if (text != first) client.setBrowserTitle (first ? 'newer' : 'filled'); first = text }, 50)");
        ShownBrowser shown;
        shown.browser->loadURL ("https://web.tarnwick.test/open");
        ASSERT_TRUE (shown.waitForTitle ("filled")) << list;
        library_test::control ("clock nextday");
        EXPECT_TRUE (shown.waitForTitle ("newer")) << list;
    }
}

// Such a function takes the other one's place, also for the scripts that all pages share.
TEST (Panel, NoPageHasAFunctionNamedLikeASharedOne)
{
    const auto functionsIn = [] (const juce::File& file)
    {
        juce::StringArray names;
        for (const auto& line : juce::StringArray::fromLines (file.loadFileAsString()))
            if (line.startsWith ("function ") || line.startsWith ("async function "))
                names.add (line.fromFirstOccurrenceOf ("function ", false, false).upToFirstOccurrenceOf ("(", false, false).trim());
        return names;
    };
    const auto pages = fileInRunFolder ("market/www");
    const auto shared = functionsIn (pages.getChildFile ("shared/common.js"));
    ASSERT_TRUE (shared.contains ("html"));
    for (const auto& page : pages.findChildFiles (juce::File::findFiles, true, "*.html"))
        for (const auto& name : functionsIn (page))
            EXPECT_FALSE (shared.contains (name)) << page.getFileName() << ": " << name;
}

TEST (Panel, AShareThatIsPassedByIsNotFollowed)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "</script><script src=\"/common.js\"></script><script>"
                  "const pane = detailPane (code => new Promise (done => setTimeout (() => done ([livePrice (code)]), 100)));"
                  "show (pane); pane.tell ('SH600000', 0); "
                  "pane.tell ('SH600519', 0).then (() => client.setBrowserTitle ([...quoteFollowers]"
                  ".filter (([, followers]) => followers.size).map (([code]) => code).join()))");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/open");
    EXPECT_TRUE (shown.waitForTitle ("SH600519")) << shown.texts.joinIntoString ("\n");
}

TEST (Panel, ArrowKeysReadTheNewsAndReturnOpensWhatTheArticleIsAbout)
{
    Probe mainContent ({ .componentName = "MAINCOMPONENT" });
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser" });
    window.addAndMakeVisible (panel);
    panel.setSize (1000, 400);
    panel.applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"url":"#newsAddr#/list?kind=company"})"));
    const auto getChosen = [&] { return juce::JSON::parse (panel.getPageState()["WebState"].toString())["chosen"].toString(); };
    ASSERT_TRUE (waitUntil ([&] { return panel.keyPressed (juce::KeyPress (juce::KeyPress::downKey)) && getChosen().isNotEmpty(); }, 90'000));
    juce::String id;                                     // "261231060000101": the day, the market, the code, the kind
    ASSERT_TRUE (waitUntil ([&] { id = getChosen(); runMessageLoop (1000); return getChosen() == id; })) << "of several keys, the last one counts";
    panel.keyPressed (juce::KeyPress (juce::KeyPress::pageDownKey));
    ASSERT_TRUE (waitUntil ([&] { return getChosen() != id; })) << "Page Down moves the mark, too";
    id = getChosen();
    panel.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    ASSERT_TRUE (waitUntil ([&] { return ! mainContent.commands.empty(); }));
    EXPECT_EQ (mainContent.commands.back().getText ("Code"), (id[6] == '0' ? "SZ" : "SH") + id.substring (7, 13));
    EXPECT_GT (mainContent.commands.back().getTexts ("StockList").size(), 1) << "Page Down leads on there";

    mainContent.commands.clear();
    panel.setUrlTemplate ("#addr#/rank?kind=sd_reports");
    ASSERT_TRUE (waitUntil ([&] { return panel.getPageState()["WebState"].toString().contains ("papers"); }, 90'000));
    panel.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    ASSERT_TRUE (waitUntil ([&] { return ! mainContent.commands.empty(); }));
    EXPECT_GT (mainContent.commands.back().getTexts ("StockList").size(), 1) << "there, too";
}

TEST (Panel, ReturnAndArrowKeysAreForAPageThatMarksAShareOrADay)
{
    writeWebPage ("web.tarnwick.test/open.html", "onkeydown = key => qzClient.setBrowserTitle (key.key); qzClient.setBrowserTitle ('ready')");
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser" });         // below the tabs of 研报策略
    window.addAndMakeVisible (panel);
    panel.setSize (600, 400);
    panel.setUrlTemplate ("#addr#/open#takesReturn#");
    ASSERT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "ready"; }, 20000));
    for (const auto& [code, name] : { std::pair (juce::KeyPress::returnKey, "Enter"), { juce::KeyPress::leftKey, "ArrowLeft" },
                                      { juce::KeyPress::rightKey, "ArrowRight" } })
        EXPECT_TRUE (waitUntil ([&] { return panel.keyPressed (juce::KeyPress (code)) && panel.getWebPageTitle() == name; })) << name;
}

TEST (Panel, ADiagnosisAlsoListsSharesThatJoinTheWatchListLater)
{
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/diagnose?code=SH600000");
    const juce::String chosen = "messageId=setStockLinkage@;";
    ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid (chosen + "SH600000;"); }, 90'000));
    shown.browser->sendClientData ("SH600519");
    const auto stepUp = [&] { shown.browser->pressKey (0xff52); runMessageLoop (500); };     // the list begins with the user's own shares
    EXPECT_TRUE (waitUntil ([&] { stepUp(); return shown.hasSaid (chosen + "SH600519;"); }, 20'000));
}

TEST (Panel, ARankingThatWasEmptyAtFirstShowsAShareBesideItOnceItHasSome)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "const later = setTimeout; window.setTimeout = (call, time) => later (call, time / 20)</script>"
                  "<script src=\"/common.js\"></script>"
                  "<script>const real = figures; let answers = 0; "
                  "figures = async (name, fields) => { const data = await real (name, fields); "
                  "return name == 'rank' && ! answers++ ? { ...data, rows: [] } : data };"
                  "ranking ('jz_pool'); "
                  "const shown = new Set(); "
                  "setInterval (() => { shown.add (document.querySelector ('.detail h1') ? 'a share' "
                  ": document.querySelector ('td.empty') ? 'nothing' : '');"
                  "client.setBrowserTitle ([...shown].filter (text => text).join (', then ')) }, 20)");
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser" });
    window.addAndMakeVisible (panel);
    panel.setSize (1300, 400);
    panel.setUrlTemplate ("#addr#/open");
    EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "nothing, then a share"; }, 20'000)) << panel.getWebPageTitle();
}

TEST (Panel, AListThatIsReadOnLaterGoesOnWhereItEnded)
{
    for (const auto* kind : { "concepts", "notice" })    // some ten new articles a day, and more than are loaded at once
    {
        writeWebPage ("web.tarnwick.test/open.html",
                      "</script><script src=\"/common.js\"></script><script>let read, begun; "
                      "endlessArticles ({ kind: '" + juce::String (kind) + "' }); "
                      "setInterval (() =>"
                      "{ const lines = [...document.querySelectorAll ('li')].map (line => line.innerText); "
                      "if (lines.length && ! read) scrollTo (0, read = 1); "
                      "if (scrollY <= 1) begun = lines.length;"
                      "const times = lines.map (line => line.slice (0, 11)), "
                      "goesOn = lines.length == new Set (lines).size && times.join() == times.sort().reverse().join();"
                      "client.setBrowserTitle (lines.length == begun ? String (scrollY) "
                      ": goesOn ? 'goes on' : 'begins again') }, 50)");
        ShownBrowser shown;
        shown.browser->loadURL ("https://web.tarnwick.test/open");
        ASSERT_TRUE (shown.waitForTitle ("1"));
        library_test::control ("clock nextday");
        shown.browser->pressKey (0xff57);
        EXPECT_TRUE (shown.waitForTitle ("goes on")) << kind;
    }
}

TEST (Panel, LinksAndTilesAreReachedByTabAndOpenedByReturn)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "</script><script src=\"/common.js\"></script><script>let opened; "
                  "show (html`<a onclick=${() => location.reload()}>link</a>"
                  "<div onclick=${() => opened = 'opened'}>tile</div>`); "
                  "onKeys ({ ArrowDown: () => {} }); "
                  "setInterval (() => client.setBrowserTitle (opened "
                  "|| document.querySelector (':focus')?.innerText || 'none'), 50)");
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser" });
    window.addAndMakeVisible (panel);
    panel.setSize (600, 400);
    panel.setUrlTemplate ("#addr#/open");
    ASSERT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "none"; }, 90'000));
    const juce::KeyPress tab (juce::KeyPress::tabKey), back (juce::KeyPress::tabKey, juce::ModifierKeys::shiftModifier, 0),
                         enter (juce::KeyPress::returnKey);
    EXPECT_FALSE (panel.keyPressed (tab)) << "meant for a list beside the page";
    panel.grabKeyboardFocus();
    EXPECT_FALSE (panel.keyPressed (enter)) << "opens no link yet";
    for (const auto& [key, title] : { std::pair (tab, "link"), { tab, "tile" }, { tab, "none" },
                                      { tab, "link" }, { back, "none" }, { back, "tile" } })
    {
        EXPECT_TRUE (panel.keyPressed (key));
        ASSERT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == title; })) << title;
    }
    panel.giveAwayKeyboardFocus();
    EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "none"; })) << "the next key is for another panel";
    panel.grabKeyboardFocus();
    panel.keyPressed (back);
    EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "link"; }));
    findChild<CCefBrowser> (panel, [] (auto&) { return true; })->handleHostMessage ({ .text = "qzClicked" });
    EXPECT_FALSE (panel.keyPressed (enter)) << "a click has taken the mark away";
    panel.keyPressed (tab);
    panel.keyPressed (enter);
    EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "opened"; }));
    panel.keyPressed (back);
    EXPECT_TRUE (panel.keyPressed (enter));
    EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "none"; }));
    EXPECT_FALSE (panel.keyPressed (enter)) << "the page that a link has led to has none marked";
    panel.keyPressed (tab);
    EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "link"; }));
    panel.keyPressed (juce::KeyPress (juce::KeyPress::downKey));
    EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "none"; })) << "the next Return is for what the arrow keys mark";
}

TEST (Panel, WhatHardlyMovedNeitherRoseNorFell)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "</script><script src=\"/common.js\"></script><script>"
                  "client.setBrowserTitle ([0.003, -0.003, 0.01].map (moved).join() + ' '"
                  "+ distribution (Array (11).fill (7), { first: -9, width: 2 }).settings.read (5).innerText)");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/open");
    EXPECT_TRUE (shown.waitForTitle ("持平,持平,上涨0.01% 涨跌1%以内：7只"_s)) << shown.texts.joinIntoString ("\n");
}

TEST (Panel, KeysMoveTheMarkOfARankingAsInOtherLists)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "</script><script src=\"/common.js\"></script><script>"
                  "for (let i = 0; i < 200; ++i) remember ({}); "        // as by a held key
                  "ranking ('jz_pool'); "
                  "setInterval (() => client.setBrowserTitle (String ([...document.querySelectorAll ('tbody tr.open')]"
                  ".findIndex (row => row.matches ('.chosen')))), 50);"
                  "onkeyup = ({ key }) => { if (key != 's') return; "
                  "scrollTo (0, 2000); document.querySelector ('th').click();"
                  "client.setBrowserTitle ('sorted, ' + (document.querySelector ('tbody tr').getBoundingClientRect().top >= 0)) }");
    ShownBrowser shown;
    shown.browser->setSize (1200, 400);
    shown.browser->loadURL ("https://web.tarnwick.test/open");
    ASSERT_TRUE (shown.waitForTitle ("0"));
    // Page Down, End, Page Up, Home
    for (const auto& [symbol, place] : { std::pair (0xff56, "13"), { 0xff57, "99" }, { 0xff55, "86" }, { 0xff50, "0" } })
    {
        shown.browser->pressKey (symbol);
        EXPECT_TRUE (shown.waitForTitle (place)) << place;
    }
    shown.browser->pressKey ('s');
    EXPECT_TRUE (shown.waitForTitle ("sorted, true")) << "the first rows are out of sight";
}

TEST (Panel, TheChosenOrderOfARankingComesBackToItsUserOnly)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "</script><script src=\"/common.js\"></script><script>ranking (query.get ('kind')); let said; "
                  "setInterval (() =>"
                  "{ const codes = [...document.querySelectorAll ('td:first-child')].map (cell => cell.innerText); "
                  "if (! codes.length || said) return;"
                  "if (query.get ('user') == 0 && client.getUserId() == '10016' && ! sessionStorage.chosen) "
                  "sessionStorage.chosen = ! document.querySelector ('th').click();"
                  "else client.setBrowserTitle (said = codes.join() == codes.sort().join() ? 'by code' : 'its own') }, 50)");
    PageWindow window;
    juce::var state;
    const auto open = [&] (const char* address)
    {
        auto panel = std::make_unique<Web_Component> (PanelContext { .componentName = "WebBrowser", .stateToRestore = state });
        window.addAndMakeVisible (*panel);
        panel->setSize (600, 400);
        panel->setUrlTemplate (address);
        EXPECT_TRUE (waitUntil ([&] { return panel->getWebPageTitle().isNotEmpty(); }, 90'000));
        return panel;
    };
    const auto signInAnother = []
    {
        CUserMgr::getInstance()->signIn ({ .userName = "another", .userId = "10017", .token = "token",
                                           .loginType = LoginType::password, .level = 16 });
    };

    signInUser();
    auto panel = open ("#addr#/open?kind=sd_reports&user=0");
    ASSERT_EQ (panel->getWebPageTitle(), "by code");
    panel->setBrowserTitle ({});
    panel->commandArrived (ComponentCommand (HubCommand::userChanged));          // he signs in again
    EXPECT_TRUE (waitUntil ([&] { return panel->getWebPageTitle().isNotEmpty(); }));
    EXPECT_EQ (panel->getWebPageTitle(), "by code");
    state = panel->getPageState();
    signInAnother();
    panel->commandArrived (ComponentCommand (HubCommand::userChanged));
    EXPECT_TRUE (waitUntil ([&] { return panel->getWebPageTitle() == "its own"; }));
    EXPECT_EQ (open ("#addr#/open?kind=sd_reports&user=1")->getWebPageTitle(), "its own");
    signInUser();
    EXPECT_EQ (open ("#addr#/open?kind=sd_reports&user=1")->getWebPageTitle(), "by code");
}

TEST (Panel, TheCalendarComesBackToADayOfAnotherMonthWithRoomForAllNumbers)
{
    writeWebPage ("web.tarnwick.test/reader.html", R"(
        const frame = Object.assign (document.createElement ('iframe'), { src: '/invest?kind=calendar&state=')"
        R"( + encodeURIComponent ('{"calendar":{"date":"2024-04-30"}}'), width: 1366, height: 628 })
        document.body.append (frame)
        const find = name => [...frame.contentDocument.querySelectorAll (name)]
        const isCut = event => event.scrollWidth > event.clientWidth || event.firstChild.offsetHeight > event.clientHeight
        setInterval (() => qzClient.setBrowserTitle (find ('h1').map (title => { title.normalize(); return title.firstChild.data }))"
        R"(.concat (find ('.event').filter (isCut).length).join()), 100))");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/reader");
    EXPECT_TRUE (shown.waitForTitle ("2024年4月,4月30日,0"_s));
}

TEST (Panel, TheListOfPapersComesBackWhereItWasScrolledTo)
{
    writeWebPage ("web.tarnwick.test/reader.html", R"(
        const frame = Object.assign (document.createElement ('iframe'), { src: '/invest?kind=home&state=' + encodeURIComponent ('{"scrolled":60}') })
        document.body.append (frame)
        const find = name => frame.contentDocument.querySelector (name)
        setInterval (() => qzClient.setBrowserTitle ('at ' + find ('.papers')?.scrollTop), 100)
        onkeyup = () =>
        {
            find ('.papers th').click()
            qzClient.setBrowserTitle ('sorted, at ' + find ('.papers').scrollTop)
        })");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/reader");
    ASSERT_TRUE (shown.waitForTitle ("at 60"));
    shown.browser->pressKey ('s');
    EXPECT_TRUE (shown.waitForTitle ("sorted, at 0")) << "the first rows are out of sight";
}

TEST (Panel, AnArticleComesBackWithItsListBehindIt)
{
    writeWebPage ("web.tarnwick.test/open.html",
                  "</script><script src=\"/common.js\"></script><script>addEventListener ('pageshow', event =>"
                  "event.persisted || performance.navigation.type ? client.setBrowserTitle ('list') "
                  ": query.get ('user') == 0 && setTimeout (() => go ('/article')))");
    writeWebPage ("web.tarnwick.test/article.html", "</script><script src=\"/common.js\"></script><script>client.setBrowserTitle ('article')");
    PageWindow window;
    juce::var state;
    for (const bool isReturn : { false, true })
    {
        Web_Component panel ({ .componentName = "WebBrowser", .stateToRestore = state });
        window.addAndMakeVisible (panel);
        panel.setSize (600, 400);
        panel.setUrlTemplate (isReturn ? "#addr#/open?kind=news&user=1" : "#addr#/open?kind=news&user=0");
        EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "article"; }, 30'000)) << isReturn;
        state = panel.getPageState();
        if (! isReturn)
            continue;                                    // a security opens
        EXPECT_TRUE (waitUntil ([&] { return panel.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)); }));
        EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == "list"; }));
    }
}

TEST (Panel, ShowsTheShareThatWasChosenWhileItWasHiddenAndCopiesWhatIsMarked)
{
    writeWebPage ("web.tarnwick.test/share.html", "const code = new URLSearchParams (location.search).get ('code'); document.body.append (code);"
                                                  "getSelection().selectAllChildren (document.body); qzClient.setBrowserTitle (code)");
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser" });
    window.addAndMakeVisible (panel);
    panel.setSize (600, 400);
    panel.setUrlTemplate ("#addr#/share?code=#stock#");
    for (const auto& [code, skin] : { std::pair ("SH600000", Skin::white), { "SZ000001", Skin::black } })
    {
        panel.commandArrived (ComponentCommand (HubCommand::stockChosen).set ("Code", code));
        CLookAndFeelMgr::getInstance()->setStyle (skin);
        panel.setVisible (true);
        EXPECT_TRUE (waitUntil ([&] { return panel.getWebPageTitle() == code; })) << code;
        EXPECT_TRUE (panel.keyPressed ({ 'c', juce::ModifierKeys::ctrlModifier, 0 }));
        EXPECT_TRUE (waitUntil ([&] { return juce::SystemClipboard::getTextFromClipboard() == code; })) << code;
        panel.setVisible (false);
    }
}

TEST (Panel, PageDownGoesOnFromAShareThatWasChosenOnThePageItself)
{
    writeWebPage ("web.tarnwick.test/choice.html", "qzClient.setStockLinkage ('SZ000002')");
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser", .params = { .code = "SH600000", .stockList = { "SH600000", "SH600519" } } });
    window.addAndMakeVisible (panel);
    panel.setSize (600, 400);
    panel.applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"url":"#addr#/choice?code=#stock#"})"));
    EXPECT_TRUE (waitUntil ([&] { return panel.getStockCode() == "SZ000002"; }));
    panel.keyPressed (juce::KeyPress (juce::KeyPress::pageDownKey));
    EXPECT_NE (panel.getStockCode(), "SZ000002") << "stays in a list that doesn't have the share";
}

// F5 and F10 mean it.
TEST (Panel, KnowsTheShareThatARankingMarks)
{
    writeWebPage ("web.tarnwick.test/ranking.html", "qzClient.setStockLinkage ('SZ000002')");
    PageWindow window;
    Web_Component panel ({ .componentName = "WebBrowser", .params = { .code = "SH600000" } });
    window.addAndMakeVisible (panel);
    panel.setSize (600, 400);
    panel.applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"url":"#addr#/ranking"})"));
    EXPECT_TRUE (waitUntil ([&] { return panel.getStockCode() == "SZ000002"; }));
}

TEST (Panel, WhatWasThereBeforeGoesWhenThePageTakesItsTime)
{
    Browser browser;
    PageView view;
    view.setBrowser (&browser);
    for (const auto* address : { "https://web.tarnwick.test/former", "https://web.tarnwick.test/next" })
    {
        view.load (address);
        EXPECT_TRUE (waitUntil ([&] { return ! browser.isVisible() && ! view.hasFailed(); }));
        view.hostMessageArrived ({ .text = "OnLoadShown" });
        EXPECT_TRUE (browser.isVisible());
    }
    view.load ("https://web.tarnwick.test/next", loadAlways);
    EXPECT_FALSE (waitUntil ([&] { return ! browser.isVisible(); }, 1000)) << "the same one again";
}

TEST (Panel, APageThatComesLateIsNotLoadedOnceMore)
{
    Browser browser;
    PageView view;
    view.setBrowser (&browser);
    view.load ("https://web.tarnwick.test/late");
    view.hostMessageArrived ({ .text = "OnLoadError" });
    EXPECT_TRUE (waitUntil ([&] { return browser.loads == 1; })) << "by itself";
    view.hostMessageArrived ({ .text = "OnLoadError" });
    view.hostMessageArrived ({ .text = "OnLoadShown" });
    EXPECT_FALSE (waitUntil ([&] { return browser.loads > 1; }, 2500)) << "it is being read";
}
