// The browser host and its pages, as they run.
#include "Web.h"

#include <csignal>
#include <thread>

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/UserManager.h"
#include "platform/screen_link/ScreenLink.h"
#include "tests/dvex/library_support.h"
#include "web/BrowserPool.h"
#include "web/UserData.h"
#include "web/WebWindows.h"

namespace
{
const char* const programLink = "software://newsInfo/http://a.example/";

// A real web server on this computer, which is none of the program's. Its "/call" leads to that link, and so does a frame in
// its "/silent", a page that forbids itself all scripts.
class StrangeServer
{
public:
    explicit StrangeServer (const juce::String& script)
        : answer ("HTTP/1.0 200 OK\r\nContent-Type: text/html\r\nConnection: close\r\n\r\n<body><script>" + script + "</script>")
    {
        listener.createListener (0, "127.0.0.1");
        thread = std::thread ([this]
        {
            std::vector<std::jthread> connections;       // browsers also connect in advance, and say nothing yet
            while (std::unique_ptr<juce::StreamingSocket> client { listener.waitForNextConnection() })
                connections.emplace_back ([this, client = std::move (client)] { serve (*client); });
        });
    }
    ~StrangeServer()
    {
        listener.close();
        thread.join();
    }

    juce::String getAddress() const { return "http://127.0.0.1:" + juce::String (listener.getBoundPort()) + "/"; }
    bool wasAskedFor (const juce::String& path) const
    {
        const juce::ScopedLock lock (mutex);
        return asked.contains (path);
    }

private:
    void serve (juce::StreamingSocket& client)
    {
        char request[4096] {};
        client.waitUntilReady (true, -1);
        client.read (request, sizeof request - 1, false);
        const auto path = juce::StringArray::fromTokens (request, " ", "")[1];
        const juce::ScopedLock lock (mutex);
        asked.add (path);
        const auto text = path == "/call" ? "HTTP/1.0 302 Found\r\nLocation: " + juce::String (programLink) + "\r\nConnection: close\r\n\r\n"
                        : path == "/silent" ? "HTTP/1.0 200 OK\r\nContent-Type: text/html\r\n"
                                              "Content-Security-Policy: sandbox\r\nConnection: close\r\n\r\n"
                                              "<iframe src='" + juce::String (programLink) + "'></iframe>"
                        : answer;
        client.write (text.toRawUTF8(), static_cast<int> (text.getNumBytesAsUTF8()));
    }

    const juce::String answer;
    juce::CriticalSection mutex;
    juce::StringArray asked;
    juce::StreamingSocket listener;
    std::thread thread;
};

// Calls all functions that the program offers to pages, follows a link of the program, and tells the page's own server what the
// calls gave. It also calls those that it took from an empty frame, once one of the program's pages is in there.
const char* const askAll = "const ask = client => Object.keys (client).map (name => client[name] ('SH600000', 'key', 'text'));"
                           "const answers = ask (qzClient), frame = document.createElement ('iframe');"
                           "document.body.append (frame);"
                           "const held = frame.contentWindow.qzClient;"
                           "Object.assign (document.createElement ('a'), { href: 'http://a.example/', target: '_blank' }).click();"
                           "setTimeout (() => location.href = 'software://newsInfo/http://a.example/', 200);"
                           "setTimeout (() => { "
                           "frame.onload = () => location.href = '/' + [...new Set ([...answers, ...ask (held)])].join ('-'); "
                           "frame.src = 'tarnwick://web.tarnwick.test/quiet' }, 600)";

std::vector<int> hostsOf (uint32_t browserId)
{
    std::vector<int> processes;
    for (const auto& folder : juce::File ("/proc").findChildFiles (juce::File::findDirectories, false))
        if (const auto line = folder.getChildFile ("cmdline").loadFileAsString();
            folder.getFileName().containsOnly ("0123456789") && line.contains ("QZ_Browser"))
            if (folder.getChildFile ("cwd").getLinkedTarget() == juce::File::getCurrentWorkingDirectory())
            {
                // Arguments are divided by zero bytes, which end the text above.
                juce::MemoryBlock whole;
                folder.getChildFile ("cmdline").loadFileAsData (whole);
                if (std::string (static_cast<const char*> (whole.getData()), whole.getSize())
                        .find ("--msgWindowID=" + std::to_string (browserId / 10 * 10)) != std::string::npos)
                    processes.push_back (folder.getFileName().getIntValue());
            }
    return processes;
}

int pageProcessOf (int host)
{
    const auto folder = "/proc/" + juce::String (host) + "/task/" + juce::String (host) + "/children";
    for (const auto& child : juce::StringArray::fromTokens (juce::File (folder).loadFileAsString(), false))
        if (juce::File ("/proc/" + child + "/comm").loadFileAsString().startsWith ("WebKitWebP"))
            return child.getIntValue();
    return 0;
}
}

TEST (Host, PagesOfTheLibraryKnowTheUserAtOnce)
{
    signInUser();
    writeWebPage ("web.tarnwick.test/user.html",
                  "RegisterFunc ('pushKData');"
                  "qzClient.setBrowserTitle ([qzClient.getToken(), qzClient.getUserId(), qzClient.isLogin(), "
                  "qzClient.inMyStock ('SH600000'), qzClient.getChannel()].join());"
                  "qzClient.toPage ('home.json', 5); "
                  "qzClient.toGraphWithStocks ('a;b', ['SZ000001', 'SH600519']); "
                  "qzClient.toHistoryIncome (1.5); "
                  "qzClient.toLHRanks (1e10);"
                  "window.pushKData = text => qzClient.setBrowserTitle (text)");
    ShownBrowser shown;
    shown.browser->launchHost();
    shown.browser->sendUserInfo (buildUserInfoText());
    shown.browser->sendClientData ("SH600000,SZ000001");
    shown.browser->loadURL ("https://web.tarnwick.test/user");
    ASSERT_TRUE (shown.waitForTitle ("secret-token,10016,true,true,497")) << shown.texts.joinIntoString ("\n");
    EXPECT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadEnd"); }));
    for (const auto* text : { "OnLoadStart", "messageId=toPage@;home.json;5;",
                              "messageId=toGraphWithStocks@;a\\;b;SZ000001@SH600519;",
                              "messageId=toHistoryIncome@;1.5000;", "messageId=toLHRanks@;10000000000;" })
        EXPECT_TRUE (shown.hasSaid (text)) << text;

    shown.browser->sendKData ("\"'\\\n</script>");
    EXPECT_TRUE (shown.waitForTitle ("\"'\\\\\n</script>"));
    shown.browser->goBack();
    EXPECT_TRUE (waitUntil ([&] { return shown.hasSaid ("juceBack"); }));
}

TEST (Host, AnOpenPageHasTheUsersRenewedTokenAndRights)
{
    signInUser();
    juce::Component main;
    CWebComponentMgr::getInstance()->setParent (main);
    writeWebPage ("web.tarnwick.test/token.html",
                  "setInterval (() => qzClient.setBrowserTitle (qzClient.getToken() "
                  "+ (JSON.parse (qzClient.getUserInfo()).permissions || []).length), 100)");
    ShownBrowser shown;
    shown.browser->launchHost();
    shown.browser->sendUserInfo (buildUserInfoText());
    shown.browser->loadURL ("https://web.tarnwick.test/token");
    ASSERT_TRUE (shown.waitForTitle ("secret-token0"));
    CUserMgr::getInstance()->setToken ("renewed-token");
    EXPECT_TRUE (shown.waitForTitle ("renewed-token0"));
    fileInRunFolder ("rights.json").replaceWithText (R"({"code":200,"data":[{"code":"10125"}]})");
    library_test::control ("next dvex::QZdata_getPermission json=rights.json");
    Function_Mgr::getInstance()->requestPermission();
    EXPECT_TRUE (shown.waitForTitle ("renewed-token1"));
}

TEST (Host, OtherPagesLearnNothingOfTheUserAndAskForNothing)
{
    signInUser();
    for (const bool framed : { false, true })
    {
        const StrangeServer server (askAll);
        writeWebPage ("web.tarnwick.test/quiet.html", {});
        writeWebPage ("web.tarnwick.test/frame.html",
                      "document.body.append (Object.assign (document.createElement ('iframe'), "
                      "{ src: '" + server.getAddress() + "' }))");
        ShownBrowser shown;
        shown.browser->launchHost();
        shown.browser->sendUserInfo (buildUserInfoText());
        shown.browser->sendClientData ("SH600000");
        shown.browser->loadURL (framed ? juce::String ("https://web.tarnwick.test/frame") : server.getAddress());
        EXPECT_TRUE (waitUntil ([&] { return server.wasAskedFor ("/-0-false"); })) << (framed ? "framed" : "");
        for (const auto& text : shown.texts)
            EXPECT_TRUE (text == "HWND" || text.startsWith ("OnLoad")) << text;
    }
}

TEST (Host, AFrameThatAPageOfOthersLeadsToOneOfOursKnowsNothingBeforeThatComes)
{
    signInUser();
    const StrangeServer server ("const frame = Object.assign (document.createElement ('iframe'), "
                                "{ src: 'tarnwick://web.tarnwick.test/' }); "
                                "document.body.append (frame);"
                                "setTimeout (() => location.href = '/knows' + frame.contentWindow.qzClient.getToken(), 300)");
    library_test::control ("next dvex::QZdata_get delay=1000");
    ShownBrowser shown;
    shown.browser->launchHost();
    shown.browser->sendUserInfo (buildUserInfoText());
    shown.browser->loadURL (server.getAddress());
    EXPECT_TRUE (waitUntil ([&] { return server.wasAskedFor ("/knows"); }));
}

TEST (Host, LinksOfTheProgramWorkOnItsPagesAndInItsTexts)
{
    const auto script = "location.href = '" + juce::String (programLink) + "'";
    writeWebPage ("web.tarnwick.test/link.html", script);
    ShownBrowser page, text;
    page.browser->loadURL ("https://web.tarnwick.test/link");
    text.browser->loadString ("<script>" + script + "</script>");
    EXPECT_TRUE (waitUntil ([&] { return page.hasSaid (programLink); }));
    EXPECT_TRUE (waitUntil ([&] { return text.hasSaid (programLink); }));
}

TEST (Host, AServerOfOthersThatAPageLeadsToAsksForNothing)
{
    const StrangeServer server ({});
    const auto address = server.getAddress();
    for (const auto& [path, script] : { std::pair ("call", "location.href = '" + address + "call'"),
                                        { "silent", "document.body.append (Object.assign (document.createElement ('iframe'), "
                                                    "{ src: '" + address + "silent' }))" } })
    {
        writeWebPage ("web.tarnwick.test/lead.html", script);
        ShownBrowser shown;
        shown.browser->loadURL ("https://web.tarnwick.test/lead");
        ASSERT_TRUE (waitUntil ([&] { return server.wasAskedFor (juce::String ("/") + path); })) << path;
        EXPECT_FALSE (waitUntil ([&] { return shown.hasSaid (programLink); }, 500)) << path;
    }
}

TEST (Host, APageHasTheSizeOfTheProgramWhateverTheDesktopsIs)
{
    writeWebPage ("web.tarnwick.test/size.html",
                  "const tell = () => qzClient.setBrowserTitle (String (innerWidth)); "
                  "addEventListener ('resize', tell); tell()");
    setenv ("GDK_SCALE", "2", 1);
    juce::Desktop::getInstance().setGlobalScaleFactor (1.5f);
    {
        ShownBrowser shown;
        shown.browser->loadURL ("https://web.tarnwick.test/size");
        EXPECT_TRUE (shown.waitForTitle ("600")) << shown.texts.joinIntoString ("\n");
    }
    juce::Desktop::getInstance().setGlobalScaleFactor (1.0f);
    unsetenv ("GDK_SCALE");
}

TEST (Host, APageComesThatIsAskedForAgainBeforeItBegins)
{
    for (const juce::String name : { "first", "second" })
        writeWebPage ("web.tarnwick.test/" + name + ".html", "qzClient.setBrowserTitle ('" + name + "')");
    ShownBrowser shown;
    shown.browser->launchHost();
    shown.browser->setHidden (true);
    shown.browser->setHidden (false);                    // as one that waited for its first page
    for (const juce::String name : { "first", "second" })
    {
        shown.browser->loadURL ("https://web.tarnwick.test/" + name);
        for (int i = 0; i < 500 && ! shown.hasTitle (name); ++i)
        {
            shown.browser->reload();
            runMessageLoop (1);
        }
        EXPECT_TRUE (shown.waitForTitle (name)) << name;
    }
}

TEST (Host, AnArticleThatFailedComesAgainAndLeadsBackToItsListWhichAloneFollowsTheDay)
{
    writeWebPage ("web.tarnwick.test/list.html", "qzClient.setBrowserTitle ('list'); window.pushKData = () => location.href = '/article'");
    writeWebPage ("web.tarnwick.test/article.html", "qzClient.setBrowserTitle ('article')");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/list");
    ASSERT_TRUE (shown.waitForTitle ("list"));
    ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadEnd"); }));
    library_test::control ("next dvex::QZdata_get fail");
    shown.browser->sendKData ("open");
    ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadError"); }));
    shown.browser->reload();
    ASSERT_TRUE (shown.waitForTitle ("article"));

    shown.texts.clear();
    shown.browser->reloadForNewDay();
    runMessageLoop (500);
    EXPECT_FALSE (shown.hasTitle ("article")) << "it is being read";
    const int process = pageProcessOf (hostsOf (shown.browser->getPageId()).at (0));
    ASSERT_GT (process, 0);
    kill (process, SIGKILL);
    ASSERT_TRUE (shown.waitForTitle ("article")) << "it comes again";
    ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadEnd"); }));
    shown.browser->goBack();
    ASSERT_TRUE (shown.waitForTitle ("list")) << shown.texts.joinIntoString ("\n");
    shown.texts.clear();
    shown.browser->reloadForNewDay();
    EXPECT_TRUE (shown.waitForTitle ("list"));
    shown.browser->goBack();
    EXPECT_TRUE (waitUntil ([&] { return shown.hasSaid ("juceBack"); }));
}

TEST (Host, WhatIsNoPageNeitherOpensNorRunsInsideOne)
{
    writeWebPage ("web.tarnwick.test/own.html", "qzClient.setBrowserTitle ('own')");
    fileInRunFolder ("private.html").replaceWithText ("<script>qzClient.setBrowserTitle ('read')</script>");
    ShownBrowser shown;
    for (const auto& address : { "file://" + fileInRunFolder ("private.html").getFullPathName(),
                                 juce::String ("qzLoadString=<script>qzClient.setBrowserTitle ('read')</script>"),
                                 juce::String ("javascript:qzClient.setBrowserTitle ('read')"),
                                 juce::String ("JavaScript://web.tarnwick.test/%0aqzClient.setBrowserTitle ('read')"),
                                 juce::String ("data:text/html,<script>qzClient.setBrowserTitle ('read')</script>") })
    {
        shown.browser->loadURL ("https://web.tarnwick.test/own");
        ASSERT_TRUE (shown.waitForTitle ("own"));
        shown.browser->loadURL (address);
        EXPECT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadError"); }, 5000)) << address;
        EXPECT_FALSE (shown.hasTitle ("read")) << address;
        shown.texts.clear();
    }

    shown.browser->loadURL ("https://web.tarnwick.test/no.png");
    EXPECT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadError"); })) << shown.texts.joinIntoString ("\n");
}

// The host has stood still, and the program asked once more meanwhile.
TEST (Host, NothingOfTheFormerPageIsTakenForTheNextOne)
{
    writeWebPage ("web.tarnwick.test/former.html", "qzClient.setBrowserTitle ('former'); window.pushKData = () => qzClient.setBrowserTitle ('late')");
    writeWebPage ("web.tarnwick.test/next.html", "qzClient.setBrowserTitle ('next')");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/former");
    ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadEnd"); }));
    shown.browser->sendKData ("x");
    std::this_thread::sleep_for (std::chrono::milliseconds (500));

    const int host = hostsOf (shown.browser->getPageId()).at (0);
    kill (host, SIGSTOP);
    shown.texts.clear();
    shown.browser->loadURL ("https://web.tarnwick.test/next");
    shown.browser->reload();
    kill (host, SIGCONT);
    EXPECT_TRUE (shown.waitForTitle ("next"));
    runMessageLoop (500);
    EXPECT_FALSE (shown.hasTitle ("former"));
    EXPECT_FALSE (shown.hasTitle ("late"));
}

TEST (Host, APageComesBackAfterItsHostBrokeDownAndEndsWithItsBrowser)
{
    writeWebPage ("web.tarnwick.test/alive.html", "qzClient.setBrowserTitle ('alive')");
    uint32_t id = 0;
    {
        ShownBrowser shown;
        id = shown.browser->getPageId();
        shown.browser->loadURL ("https://web.tarnwick.test/alive");
        ASSERT_TRUE (shown.waitForTitle ("alive"));
        const auto hosts = hostsOf (id);
        ASSERT_EQ (hosts.size(), 1u);

        shown.texts.clear();
        const int process = pageProcessOf (hosts[0]);
        ASSERT_GT (process, 0);
        kill (process, SIGSTOP);                         // it stays behind
        kill (hosts[0], SIGKILL);
        EXPECT_TRUE (shown.waitForTitle ("alive")) << "once by itself";
        kill (process, SIGKILL);
        kill (hostsOf (id).at (0), SIGKILL);
        EXPECT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnHostEnded"); })) << "then its owner is told";
        shown.texts.clear();
        shown.browser->loadURL ("https://web.tarnwick.test/alive");
        EXPECT_TRUE (shown.waitForTitle ("alive")) << "the next page has a new host";
    }
    EXPECT_TRUE (waitUntil ([&] { return hostsOf (id).empty(); }));
}

TEST (Host, OneThatHangsIsReplacedAlsoAfterItWasOutOfSight)
{
    writeWebPage ("web.tarnwick.test/alive.html", "qzClient.setBrowserTitle ('alive')");
    for (const bool hidden : { false, true })
    {
        uint32_t id = 0;
        {
            ShownBrowser shown;
            id = shown.browser->getPageId();
            shown.browser->loadURL ("https://web.tarnwick.test/alive");
            ASSERT_TRUE (shown.waitForTitle ("alive"));
            kill (hostsOf (id).at (0), SIGSTOP);
            shown.texts.clear();
            shown.browser->setHidden (hidden);
            shown.browser->setHidden (false);
            shown.browser->loadURL ("https://web.tarnwick.test/alive", loadAlways);
            shown.browser->reload();
            EXPECT_FALSE (waitUntil ([&] { return shown.hasTitle ("alive"); }, 500)) << "it may be busy";
            shown.browser->longestSilence = 400;
            hidden ? shown.browser->loadURL ("https://web.tarnwick.test/alive", loadAlways) : shown.browser->reload();
            EXPECT_TRUE (shown.waitForTitle ("alive"));
        }
        EXPECT_TRUE (waitUntil ([&] { return hostsOf (id).empty(); }));
    }
}

TEST (Host, NoPageStaysWhenTheProgramLeavesIt)
{
    writeWebPage ("web.tarnwick.test/next.html", "qzClient.setBrowserTitle ('next')");
    constexpr const char* hangs = "setTimeout (() => { while (true); }, 100)";
    constexpr int noticed = 4000;                        // ms, after which the engine has seen that the page hangs
    const struct { const char* script; int time; bool hidden; } cases[]
    {
        { hangs, 500, true }, { hangs, noticed, true }, { hangs, 500, false },
        { "onbeforeunload = event => event.preventDefault()", 500, true }, { "for (;;) alert ('still here')", 500, true },
        { "setTimeout (() => { const end = Date.now() + 1000; while (Date.now() < end); alert ('late') }, 100)", 500, false },
    };
    for (const auto& [script, time, hidden] : cases)
    {
        writeWebPage ("web.tarnwick.test/stays.html", "qzClient.setBrowserTitle ('stays');" + juce::String (script));
        ShownBrowser shown;
        shown.browser->loadURL ("https://web.tarnwick.test/stays");
        ASSERT_TRUE (shown.waitForTitle ("stays"));
        shown.browser->pressKey (0x20);
        runMessageLoop (time);
        if (hidden)
        {
            shown.browser->setHidden (true);
            EXPECT_TRUE (waitUntil ([&] { return shown.browser->isReady(); })) << script;
            shown.browser->setHidden (false);
        }
        shown.browser->loadURL ("https://web.tarnwick.test/next");
        EXPECT_TRUE (shown.waitForTitle ("next")) << script;
    }
}

TEST (Host, APageOfOthersKeepsNeitherThePlaceOfTheNextOneNorTheWayBack)
{
    writeWebPage ("web.tarnwick.test/next.html", "qzClient.setBrowserTitle ('next')");
    writeWebPage ("web.tarnwick.test/links.html", "qzClient.setBrowserTitle ('links'); window.pushKData = address => location.href = address");
    for (const auto* script : { "let n = 0; setInterval (() => location.href = '/' + ++n, 20)", "setInterval (() => stop(), 1)" })
    {
        const StrangeServer server (script);
        ShownBrowser shown;
        for (const bool back : { true, false })
        {
            shown.texts.clear();
            shown.browser->loadURL ("https://web.tarnwick.test/links", loadAlways);
            ASSERT_TRUE (shown.waitForTitle ("links")) << script;
            ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadEnd"); }));
            shown.texts.clear();
            shown.browser->sendKData (server.getAddress());
            ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadShown"); })) << script;
            runMessageLoop (300);
            back ? shown.browser->goBack() : shown.browser->loadURL ("https://web.tarnwick.test/next");
            EXPECT_TRUE (shown.waitForTitle (back ? "links" : "next")) << script;
        }
    }
}

TEST (Host, TheWayBackLeadsFromAnyPageToThePlaceInTheList)
{
    const StrangeServer asking ("alert ('still here')");
    juce::StreamingSocket silent;
    ASSERT_TRUE (silent.createListener (0, "127.0.0.1"));
    writeWebPage ("web.tarnwick.test/list.html",
                  "window.pushKData = address => location.href = address; "
                  "setTimeout (() => document.body.style.height = '5000px', 300);"
                  "onscroll = () => scrollY == 700 && qzClient.setBrowserTitle ('there')");
    writeWebPage ("web.tarnwick.test/hangs.html", "setTimeout (() => { while (true); }, 100)");
    writeWebPage ("web.tarnwick.test/loads.html",
                  "document.body.append (Object.assign (new Image, "
                  "{ src: 'http://127.0.0.1:" + juce::String (silent.getBoundPort()) + "/' }))");
    const auto screen = platform::openDisplay ("", false);
    ASSERT_NE (screen, nullptr);
    const auto onItsWay = "http://127.0.0.1:" + juce::String (silent.getBoundPort()) + "/";
    for (const auto& address : { asking.getAddress(), juce::String ("/hangs"), juce::String ("/loads"), onItsWay })
    {
        ShownBrowser shown;
        shown.browser->setScrollPositionOfNextPage (700);
        shown.browser->loadURL ("https://web.tarnwick.test/list");
        ASSERT_TRUE (shown.waitForTitle ("there"));
        shown.texts.clear();
        shown.browser->sendKData (address);
        ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid (address == onItsWay ? "OnLoadStart" : "OnLoadShown"); }));
        runMessageLoop (1000);
        shown.texts.clear();
        shown.browser->goBack();
        if (address == "/hangs")
        {
            runMessageLoop (500);
            shown.browser->goBack();
        }
        EXPECT_TRUE (shown.waitForTitle ("there")) << address;
        EXPECT_FALSE (shown.hasSaid ("juceBack")) << address;
        const auto centre = shown.browser->getScreenBounds().getCentre();
        const auto showsList = [&]
        {
            screen->refresh();
            return (screen->getPixels()[centre.y * screen->getWidth() + centre.x] & 0xffffff) == 0x1d1f23;
        };
        EXPECT_TRUE (waitUntil (showsList)) << address;
    }
}

TEST (Host, APageOpensAtItsOwnPlaceWhenTheFormerOneWasJustScrolled)
{
    writeWebPage ("web.tarnwick.test/former.html",
                  "document.body.style.height = '5000px'; "
                  "window.pushKData = () => { scrollTo (0, 900); qzClient.setBrowserTitle ('scrolled') }");
    writeWebPage ("web.tarnwick.test/next.html",
                  "document.body.style.height = '5000px'; "
                  "setTimeout (() => qzClient.setBrowserTitle ('at ' + scrollY), 500)");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/former");
    ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadEnd"); }));
    shown.browser->sendKData ("x");
    ASSERT_TRUE (shown.waitForTitle ("scrolled"));
    library_test::control ("next dvex::QZdata_get delay=500");
    shown.browser->loadURL ("https://web.tarnwick.test/next");
    EXPECT_TRUE (shown.waitForTitle ("at 0"));
    EXPECT_EQ (shown.browser->getScrollPosition(), 0);
}

TEST (Host, APageThatStillLoadsStaysWhereItIsBeingRead)
{
    juce::StreamingSocket silent;
    ASSERT_TRUE (silent.createListener (0, "127.0.0.1"));
    writeWebPage ("web.tarnwick.test/loads.html",
                  "document.body.style.height = '5000px'; "
                  "document.body.append (Object.assign (new Image, "
                  "{ src: 'http://127.0.0.1:" + juce::String (silent.getBoundPort()) + "/' }));"
                  "let last = 0; "
                  "onscroll = () => { if (scrollY < last) qzClient.setBrowserTitle ('back'); last = scrollY };"
                  "setTimeout (() => scrollTo (0, 300), 300); "
                  "setTimeout (() => { qzClient.setBrowserTitle ('reads'); setInterval (() => scrollBy (0, 10), 30) }, 900)");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/loads");
    ASSERT_TRUE (shown.waitForTitle ("reads"));
    ASSERT_FALSE (shown.hasSaid ("OnLoadEnd"));
    runMessageLoop (300);
    silent.close();
    ASSERT_TRUE (waitUntil ([&] { return shown.hasSaid ("OnLoadEnd"); }));
    runMessageLoop (500);
    EXPECT_FALSE (shown.hasTitle ("back"));
}

TEST (Host, TheWayBackGoesThroughThePlacesOfAPageThatStillLoads)
{
    juce::StreamingSocket silent;
    ASSERT_TRUE (silent.createListener (0, "127.0.0.1"));
    // As with a user's click: of links that a page follows by itself while it loads, the browser keeps the last place only.
    const juce::String script ("window.pushKData = address => { "
                               "if (! address.includes ('#')) return location.href = address; "
                               "history.pushState (null, '', address); onhashchange() };"
                               "(onhashchange = () => qzClient.setBrowserTitle (location.pathname + location.hash))();");
    writeWebPage ("web.tarnwick.test/list.html", script);
    writeWebPage ("web.tarnwick.test/loads.html",
                  script + "document.body.append (Object.assign (new Image, "
                           "{ src: 'http://127.0.0.1:" + juce::String (silent.getBoundPort()) + "/' }))");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/list");
    ASSERT_TRUE (shown.waitForTitle ("/list"));
    for (const auto* address : { "/loads", "/loads#a", "/loads#b" })
    {
        shown.browser->sendKData (address);
        ASSERT_TRUE (shown.waitForTitle (address));
    }
    for (const auto* address : { "/loads#a", "/loads", "/list" })
    {
        shown.texts.clear();
        shown.browser->goBack();
        ASSERT_TRUE (shown.waitForTitle (address)) << address;
    }
}

// The host paints when it gets to it. Until then nothing of the former page may stay on the screen.
TEST (Host, APageThatOpensHasItsGroundAtOnce)
{
    writeWebPage ("web.tarnwick.test/ground.html", "qzClient.setBrowserTitle ('there')");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/ground");
    ASSERT_TRUE (shown.waitForTitle ("there"));
    const auto screen = platform::openDisplay ("", false);
    ASSERT_NE (screen, nullptr);
    const auto place = shown.browser->getScreenBounds().getCentre();
    const auto shows = [&] (uint32_t colour)
    {
        return waitUntil ([&] { screen->refresh(); return (screen->getPixels()[place.y * screen->getWidth() + place.x] & 0xffffff) == colour; });
    };

    shown.browser->setVisible (false);
    ASSERT_TRUE (shows (0)) << "the empty window";
    const int host = hostsOf (shown.browser->getPageId()).at (0);
    kill (host, SIGSTOP);
    shown.browser->setVisible (true);
    EXPECT_TRUE (shows (0x1d1f23));
    kill (host, SIGCONT);
}

// The engine throws away its picture of a page whose window hasn't the keyboard. What a menu or dialog uncovers there could then stay black.
TEST (Host, PagesKeepTheirPictureAsIfTheyHadTheKeyboard)
{
    writeWebPage ("web.tarnwick.test/kept.html",
                  "document.body.innerHTML = '<style>::selection { color: lime } "
                  "::selection:window-inactive { color: red }</style>';"
                  "qzClient.setBrowserTitle (getComputedStyle (document.body, '::selection').color)");
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/kept");
    EXPECT_TRUE (shown.waitForTitle ("rgb(0, 255, 0)"));
}

// A pipe and the host have something to read in one round of the event loop, and what reads the pipe ends the browser.
TEST (Host, MayGoWhileItsLastWordsWait)
{
    int ends[2];
    ASSERT_EQ (pipe (ends), 0);
    ShownBrowser shown;
    juce::LinuxEventLoop::registerFdCallback (ends[0], [&] (int end)
    {
        juce::LinuxEventLoop::unregisterFdCallback (end);
        shown.browser = nullptr;
    });
    writeWebPage ("web.tarnwick.test/last.html", "qzClient.setBrowserTitle ('last')");
    shown.browser->loadURL ("https://web.tarnwick.test/last");
    ASSERT_TRUE (shown.waitForTitle ("last"));
    kill (hostsOf (shown.browser->getPageId()).at (0), SIGKILL);
    std::this_thread::sleep_for (std::chrono::milliseconds (300));
    ASSERT_EQ (write (ends[1], "x", 1), 1);
    runMessageLoop (300);
    EXPECT_EQ (shown.browser, nullptr);
    EXPECT_FALSE (shown.hasSaid ("OnHostEnded"));
    close (ends[0]);
    close (ends[1]);
}

TEST (Host, APageHearsThatItsWindowCloses)
{
    writeWebPage ("web.tarnwick.test/closes.html",
                  "viewportOnClose = () => qzClient.addTextWithKey ('user', 'state', 'closed'); "
                  "qzClient.setBrowserTitle ('open')");
    auto& window = *WebDialog::getInstance();
    window.showUrl ("https://web.tarnwick.test/closes");
    ASSERT_TRUE (waitUntil ([&] { return window.getName() == "open"; }));
    window.closeWindow();
    EXPECT_TRUE (waitUntil ([] { return fileInRunFolder ("wb_storage.bin").loadFileAsString().contains ("closed"); }));
    EXPECT_TRUE (waitUntil ([] { return hostsOf (500000).empty(); }));
}

TEST (Host, WhatWasCopiedOutlivesItsPage)
{
    writeWebPage ("web.tarnwick.test/article.html",
                  "document.body.innerText = '“浦发银行”\\n\\n5% = \"x;y\"'; "
                  "getSelection().selectAllChildren (document.body);"
                  "window.pushKData = text => { getSelection().empty(); qzClient.setBrowserTitle (text) }; "
                  "qzClient.setBrowserTitle ('there')"_s);
    const auto text = "“浦发银行”\n\n5% = \"x;y\""_s;
    for (const auto& last : { text, juce::String ("copied in the program after that") })
    {
        ShownBrowser shown;
        const auto id = shown.browser->getPageId();
        juce::SystemClipboard::copyTextToClipboard ("copied before");
        shown.browser->loadURL ("https://web.tarnwick.test/article");
        ASSERT_TRUE (shown.waitForTitle ("there"));
        shown.browser->copy();
        ASSERT_TRUE (waitUntil ([&] { return juce::SystemClipboard::getTextFromClipboard() == text; }));
        if (last != text)
            juce::SystemClipboard::copyTextToClipboard (last);
        ASSERT_EQ (juce::SystemClipboard::getTextFromClipboard(), last);
        shown.browser->sendKData ("heard");
        ASSERT_TRUE (shown.waitForTitle ("heard")) << "and so the host has heard of the copy";
        shown.browser->copy();                           // nothing is marked any more
        shown.browser->sendKData ("again");
        ASSERT_TRUE (shown.waitForTitle ("again"));
        EXPECT_EQ (juce::SystemClipboard::getTextFromClipboard(), last);
        shown.browser->closeBrowser();
        shown.browser = nullptr;
        ASSERT_TRUE (waitUntil ([&] { return hostsOf (id).empty(); }));
        EXPECT_EQ (juce::SystemClipboard::getTextFromClipboard(), last);
    }
}

TEST (Host, APageIsMovedByKeysAndComesBackToItsPlace)
{
    writeWebPage ("web.tarnwick.test/long.html",
                  "let keys = 0; onkeydown = () => ++keys; onkeyup = event => qzClient.setBrowserTitle (event.key + keys);"
                  "setTimeout (() => document.body.style.height = '5000px', 300); "
                  "onscroll = () => scrollY == 700 && qzClient.setBrowserTitle ('there')");
    ShownBrowser shown;
    shown.browser->setScrollPositionOfNextPage (700);
    shown.browser->loadURL ("https://web.tarnwick.test/long");
    ASSERT_TRUE (shown.waitForTitle ("there")) << "once the page has grown";
    shown.texts.clear();
    kill (hostsOf (shown.browser->getPageId()).at (0), SIGKILL);
    ASSERT_TRUE (shown.waitForTitle ("there")) << "in its next host";
    shown.browser->pressKey (0xff54);
    EXPECT_TRUE (shown.waitForTitle ("ArrowDown1"));
    EXPECT_TRUE (waitUntil ([&] { return shown.browser->getScrollPosition() > 700; }));
    for (const auto& [symbol, title] : { std::pair (0xff50, "Home2"), { 0xff50, "Home3" }, { 0xff54, "ArrowDown4" } })
    {
        shown.browser->pressKey (symbol);
        EXPECT_TRUE (shown.waitForTitle (title)) << "a key without use comes only once";
    }
}

TEST (Pool, WaitingBrowsersAreUsedAgainUnderNewIds)
{
    juce::Component main;
    main.setSize (100, 100);
    auto& pool = *CWebComponentMgr::getInstance();
    pool.setParent (main);
    EXPECT_EQ (hostsOf (1000000).size() + hostsOf (1000010).size(), 2u);

    auto* first = pool.acquireBrowser();
    const auto id = first->getPageId();
    EXPECT_EQ (id / 10 * 10, 1000000u);
    EXPECT_EQ (pool.findBrowser (1000005), first);
    first->setHidden (true);
    pool.acquireBrowser()->setHidden (true);
    for (int i = 0; i < 9; ++i)
    {
        auto* again = pool.acquireBrowser();
        EXPECT_LE (again->getPageId(), 1000019u) << "no further one while two are free";
        again->setHidden (true);
    }
}
