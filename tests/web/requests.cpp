// What pages ask for reaches the program as commands.
#include "Web.h"

#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"
#include "platform/desktop_windows/Screens.h"
#include "shell/framework/Analysis.h"
#include "shell/framework/FeatureWindows.h"
#include "tests/dvex/library_support.h"
#include "web/Notices.h"
#include "web/WebPanel.h"
#include "web/WebRequests.h"
#include "web/WebWindows.h"

namespace
{
struct Requests : testing::Test
{
    juce::String resultOf (const char* request)
    {
        mainContent.commands.clear();
        page.handlePageRequest (juce::String::fromUTF8 (request));
        runMessageLoop (5);
        if (mainContent.commands.empty())
            return {};
        const auto& command = mainContent.commands.front();
        juce::StringArray words { juce::String (command.getNumber()) };
        for (const auto* key : { "Page", "URL", "PageTitle", "Code", "MessageFlag", "MessageCount", "NickName", "token", "paramter" })
            words.add (command.getText (key));
        words.add (command.getTexts ("StockList").joinIntoString (","));
        words.add (command.get ("extend")["DetailType"].toString() + command.get ("extend")["curPageType"].toString());
        words.removeEmptyStrings();
        return words.joinIntoString (" ");
    }

    Probe mainContent { { .componentName = "MAINCOMPONENT" } };
    struct Page final : Web_Base
    {
        using Web_Base::newPageShown;
        void setHasUnsentText (bool holds) override { holdsText = holds; }
        bool holdsText = false;
    } page;
};
}

TEST_F (Requests, BecomeCommands)
{
    const std::pair<const char*, const char*> cases[]
    {
        { "messageId=toPage@;home.json;SH600000;", "201 home.json SH600000" },
        { "messageId=toPage@;teacher_selector.json;3;", "201 teacher_selector.json SH600000 3" },
        { "messageId=toTimePage2@;SH600000;SZ000001@SH600519;", "201 stock_detail.json SH600000 SZ000001,SH600519 0" },
        { "messageId=toKPage@;SH600000;", "201 stock_detail.json SH600000 SH600000 1" },
        { "messageId=toF10Page@;SH600000;", "201 stock_detail.json SH600000 2" },
        { "messageId=toLHRanks@;2;", "201 lh_yztp.json SH600000" }, { "messageId=toLHRanks@;7;", "" }, { "messageId=toLHRanks@;-1;", "" },
        { "messageId=toLHRanks@;4294967295;", "" },
        { "messageId=toPageWithURL@;https://a.example/x\\;y?a b|c!;a \\\\ b;1;", "202 web_blank2.json https://a.example/x;y?a b|c! a \\ b" },
        { "messageId=unReadNotice@;3;", "223 1 3" }, { "messageId=updatePersonalInfo@;new name;;;", "222 new name" },
        { "messageId=toUserCenter@;/center/4?p=2;", "804 /center/4?p=2" }, { "messageId=onMaximized@;", "750" },
        { "software://toPage/lh.json", "201 lh.json" }, { "software://param/SH600000", "201 stock_detail.json SH600000 0" },
        { "messageId=toPage@;", "" }, { "messageId=unknown@;a;", "" }, { "toPage@;home.json;x;", "" }, { "messageId=toPage", "" }, { "", "" },
    };
    for (const auto& [request, expected] : cases)
        EXPECT_EQ (resultOf (request), juce::String::fromUTF8 (expected)) << request;
}

TEST_F (Requests, ThePageBesideAChartStaysAndShowsItsSharesThere)
{
    Probe stockPage ({ .componentName = "StockDetail" });
    AnalysisComponent column ({ .componentName = "AnalysisComponent" });
    Web_Component beside ({ .componentName = "WebBrowser" });
    column.addAndMakeVisible (beside);
    beside.handlePageRequest ("messageId=toKPage@;SZ000001;");
    runMessageLoop (5);
    ASSERT_EQ (mainContent.commands.size(), 1u);
    EXPECT_EQ (mainContent.commands[0].getNumber(), HubCommand::stockChosen);
    ASSERT_EQ (stockPage.commands.size(), 1u);
    EXPECT_EQ (stockPage.commands[0].getText ("stock"), "SZ000001");
}

TEST_F (Requests, PagesOpenTheChooserOfBlocks)
{
    const juce::ScopedValueSetter<std::function<void()>> kept (getFeatureWindows().chooseBlocks, {});
    EXPECT_TRUE (page.handlePageRequest ("messageId=toBlockSelector@;")) << "without a chooser nothing happens";
    int opened = 0;
    getFeatureWindows().chooseBlocks = [&] { ++opened; };
    EXPECT_TRUE (page.handlePageRequest ("messageId=toBlockSelector@;"));
    EXPECT_EQ (opened, 1);
}

TEST_F (Requests, WindowsFitTheScreenWhateverSizeAPageAsksFor)
{
    const auto& window = *WebDialog::getInstance();
    const std::pair<const char*, juce::Rectangle<int>> cases[] { { "30000;30000", platform::getWorkArea().withZeroOrigin() },
                                                                 { "-5;0", { 100, 100 } }, { "640;480", { 640, 480 } } };
    for (const auto& [size, expected] : cases)
    {
        page.handlePageRequest ("messageId=toPopupWindow2@;t;https://web.tarnwick.test/x;" + juce::String (size) + ";2;");
        EXPECT_EQ (window.getLocalBounds(), expected) << size;
    }
    WebDialog::getInstance()->closeWindow();
}

TEST_F (Requests, AnArticleMakesRoomForTheShareThatItLeadsToAndTheDailySpecialStays)
{
    auto& window = *WebDialog::getInstance();
    for (const auto& address : { juce::String ("https://web.tarnwick.test/x"), juce::String (DailySpecialPageTemplate) })
        for (const auto* request : { "messageId=toTimePage@;SZ000001;", "messageId=toKPage@;SZ000001;" })
        {
            window.showUrl (address);
            window.handlePageRequest (request);
            EXPECT_EQ (window.isVisible(), address == DailySpecialPageTemplate) << address << request;
            EXPECT_TRUE (waitUntil ([this] { return mainContent.commands.size() == 1; }));
            mainContent.commands.clear();
        }
    window.closeWindow();
}

TEST (Windows, EscapeClosesAllButTheFilm)
{
    WebDialog::getInstance()->showUrl ("https://web.tarnwick.test/x");
    showVideosAboutIndicators ({ "MACD" });
    const std::pair<WebWindow*, bool> cases[] { { WebDialog::getInstance(), false }, { CVideoWindow::getInstance(), true } };
    for (const auto& [window, stays] : cases)
    {
        window->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey));
        EXPECT_EQ (window->isVisible(), stays) << window->getName();
        window->closeWindow();
    }
}

TEST_F (Requests, TheLevelChangesOnlyWithAToken)
{
    signInUser();
    auto& users = *CUserMgr::getInstance();
    page.handlePageRequest ("messageId=updateUserLevel@;158;a;b;;");
    EXPECT_EQ (users.getUserLevel(), 16);
    page.handlePageRequest ("messageId=updateUserLevel@;158;a;b;new-token;");
    EXPECT_EQ (users.getUserLevel(), 32);
    EXPECT_EQ (users.getToken(), "new-token");

    // What the former user's page says late is not about the next one, nor does he see what was typed there.
    page.handlePageRequest ("messageId=holdText@;1;");
    EXPECT_TRUE (page.holdsText);
    changeUser ({ .userName = "next", .token = "own-token", .loginType = LoginType::password, .level = 16 });
    EXPECT_FALSE (page.holdsText);
    page.handlePageRequest ("messageId=updateUserLevel@;158;a;b;new-token;");
    EXPECT_EQ (resultOf ("messageId=unReadNotice@;3;"), "");
    EXPECT_EQ (users.getToken(), "own-token");
    page.newPageShown();
    EXPECT_EQ (resultOf ("messageId=unReadNotice@;3;"), "223 1 3");
}

TEST (Notices, ShowExactlyTheCharactersThatWereSent)
{
    const auto html = buildNoticeHtml ("A'b\"", "<b>c</b>&", "qzClient.toMessageCenter('2',\"x\")");
    EXPECT_TRUE (html.contains ("A&#39;b&quot;"));
    EXPECT_TRUE (html.contains ("&lt;b&gt;c&lt;/b&gt;&amp;"));
    EXPECT_FALSE (html.contains ("<b>"));
    EXPECT_TRUE (html.contains ("onclick=\"qzClient.toMessageCenter(&#39;2&#39;,&quot;x&quot;)"));
    const std::pair<int, int> types[] { { 1, 0 }, { 2, 1 }, { 4, 2 }, { 8, 6 }, { 16, 3 }, { 32, 4 }, { 64, 5 }, { 128, 66 }, { 48, 1 } };
    for (const auto& [level, type] : types)
        EXPECT_EQ (messageCentreType (level), type) << level;
}

TEST (Notices, AreForTheUserTheyCameFor)
{
    fileInRunFolder ("agreement.json").replaceWithText (R"({"code":200,"message":{"is_sign":true}})");
    const auto signIn = [] (const juce::String& name)
    {
        changeUser ({ .userName = name, .phone = "19900000016", .token = name, .loginType = LoginType::password, .level = 16 });
    };
    PushedNotices notices;
    int unread = 0;
    notices.onUnread = [&] { ++unread; };
    const auto userEnds = subscribeToUserChange (UserChangeStep::userLeaves, [&] { notices.stop(); });
    const auto check = [&]
    {
        ASSERT_EQ (library_test::control ("next dvex::QZdata_hasAgreement delay=100 json=agreement.json").exitCode, 0);
        notices.checkAgreement();
    };

    signIn ("first");
    check();
    signIn ("second");
    runMessageLoop (300);
    EXPECT_EQ (unread, 0) << "the answer was for the former user";
    EXPECT_FALSE (CUserMgr::getInstance()->getCurrentUser()->hasUnreadMessages);

    check();
    EXPECT_TRUE (waitUntil ([&] { return unread == 1; }));
    EXPECT_TRUE (MessagePostDialog::getInstance()->isVisible());
    signIn ("first");
    EXPECT_FALSE (MessagePostDialog::getInstance()->isVisible());

    MessagePostDialog::getInstance()->showMessage ("title", "<p>of the program</p>");
    signIn ("second");
    EXPECT_TRUE (MessagePostDialog::getInstance()->isVisible());

    MessagePostDialog::getInstance()->takeBack ("<p>an earlier one</p>");
    runMessageLoop (1200);                               // as long as it takes to leave
    EXPECT_TRUE (MessagePostDialog::getInstance()->isVisible());
    MessagePostDialog::getInstance()->takeBack ("<p>of the program</p>");
    EXPECT_TRUE (waitUntil ([] { return ! MessagePostDialog::getInstance()->isVisible(); }));
}
