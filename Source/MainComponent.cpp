#include "MainComponent.h"

#include <dvex/dvex.h>

#include "QZ_Common/Activities.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/Renewal.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "QZ_Common/Waiting.h"
#include "constants/Servers.h"
#include "formula/FormulaStore.h"
#include "info/Marketing.h"
#include "shell/AudioPlay.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageTitles.h"
#include "web/BrowserPool.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int menuHeight = 30, navigationHeight = 38, tabsHeight = 20, statusHeight = 46;
constexpr int pauseBetweenUsageReports = 300000, pauseBeforeRefresh = 300;       // milliseconds

// The web windows of the account keep their browsers' numbers, which lie below those of the pages.
constexpr uint32_t accountBrowser = 700000, lessonsBrowser = 800000;

// The first page of 用户中心 says until when the account is paid for.
juce::String firstAccountPage (const UserRecord& user)
{
    const bool isTrial = user.level == account_levels::trial;
    return juce::String (UserCenterPath) + "?isfirst=1&pid=" + (isTrial ? "1" : "0") + "&duotou_endtime=" + urlEncode (user.longPositionEndTime);
}

// The address of a page of 用户中心, the user's account. An empty path means the first page. The web window replaces #token# and #style#.
juce::String makeAccountAddress (const juce::String& path)
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const auto page = path.isEmpty() && user != nullptr ? firstAccountPage (*user) : path;
    const auto* separator = page.containsChar ('?') ? "&" : "?";
    const auto* identity = CUserMgr::getInstance()->isVisitor() ? "islogin=0" : "islogin=1&token=#token#";
    return WebPageBaseUrl.toString() + page + separator + identity + "&style=#style#";
}

// Shows a notice in a corner of the screen. Returns its HTML, which MessagePostDialog::takeBack needs.
juce::String showNotice (const juce::String& heading, const juce::String& text)
{
    const auto html = buildNoticeHtml (heading, text, {});
    MessagePostDialog::getInstance()->showMessage ("提示"_s, html);
    return html;
}

// Reports a user's sign-ins on other devices.
std::unique_ptr<JsonFeed> makeSignInFeed (const std::string& userId, const std::string& deviceId)
{
    return std::make_unique<JsonFeed> ([=] (JsonFeed::Callback callback) { otherSignIns::subscribe (userId, deviceId, std::move (callback)); },
                                       [=] { otherSignIns::unsubscribe (userId, deviceId); });
}
}

// Makes the content of the main window. From top to bottom, it has the menu bar, the navigation bar, the tabs of the
// open pages, the page on show, and the status bar.
MainContentComponent::MainContentComponent() : BaseComponent ({ .componentName = "MAINCOMPONENT" })
{
    setOpaque (true);
    UserSettings::getInstance()->load();

    // The data on the page is loaded anew when the connection to the server is back, and when another day begins.
    AddGMonitor (toMessageThread (*this, [] (MainContentComponent& self, bool isConnected)
    {
        self.statusBar.setConnected (isConnected);
        if (isConnected)
            self.refreshDataSoon();
    }));
    newDayCallback = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { refreshDataSoon(); });

    // The parts of the window report here what the user does in them.
    mainMenu.setListener (this);
    navigation.setListener (this);
    pages.onHistoryChanged = [this] { mainMenu.updateBackButton(); };
    statusBar.onMinuteTick = [this] (int minute) { onMinuteTick (minute); };
    statusBar.onIndicatorChosen = [this] (const juce::String& name) { actions.showIndicator (name); };

    // `premarket` covers the whole window while the list of the day's shares is being loaded.
    premarket.onFinished = [this] { premarketFinished(); };
    for (auto* child : std::initializer_list<juce::Component*> { &mainMenu, &navigation, &pageTabs, &pages, &statusBar, &premarket })
        addAndMakeVisible (child);
    premarket.setAlwaysOnTop (true);

    // Keys that no part of the window has used come here.
    setWantsKeyboardFocus (true);
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);
    addKeyListener (this);

    // Ask on which web pages the user can buy the paid editions of the program. readTierLinks() keeps the answer.
    tierQuestion.ask (marketing::getPagesOfPaidTiers);

    // From now on, reports on which pages were opened are sent at regular times.
    CBuriedPointMgr::getInstance()->startTimer (pauseBetweenUsageReports);

    // Once the window is there, this leads to handleAsyncUpdate(), which opens the first page.
    triggerAsyncUpdate();
}

MainContentComponent::~MainContentComponent()
{
    setUnsavedSettingsCallback (nullptr);
    setUnreadableFilesCallback (nullptr);
    CUserMgr::getInstance()->onMessageCounts = nullptr;
    loginWindow = nullptr;
}

// The server has answered on which web page the user can buy each paid tier of the program: {"3": {"link": ...}, ...}.
void MainContentComponent::readTierLinks (const juce::var& answer)
{
    if (auto* tiers = answer.getDynamicObject())
        for (const auto& [tier, page] : tiers->getProperties())
            tierPageLinks.emplace (tier.toString(), readText (page, "link"));
    std::erase_if (tierPageLinks, [] (const auto& tierAndLink) { return tierAndLink.second.isEmpty(); });
    if (tierPageLinks.empty())
        tierQuestion.askAgainLater();
}

// Runs as soon as the main window has opened, and shows the first page.
void MainContentComponent::handleAsyncUpdate()
{
    CWebComponentMgr::getInstance()->setParent (*this);  // starts the browsers for web pages
    pages.openFirstPage();
    listenToServerMessages();
    listenForUserChanges();
    warnOfFileProblems();
    pushedNotices.onUnread = [this] { mainMenu.setMessageState (true); };
    pushedNotices.onNotice = playNotificationSound;
    premarket.reload();                                  // loads the day's securities, and covers the page meanwhile
}

// The day's securities are up to date, or the user didn't want to wait for them. Uncovers the page. The first time, a window with offers opens, too.
void MainContentComponent::premarketFinished()
{
    premarket.setVisible (false);
    pages.getContent().reloadData();
    const auto openOffer = [] (const juce::String& link) { openWebPage ({ .url = link, .title = "活动详情"_s, .sender = "MainComponent" }); };
    if (marketingPopup == nullptr)
        marketingPopup = showMarketingPopup (*this, openOffer);
}

// From now on menus and pages follow the user, his rights and his unread messages.
void MainContentComponent::listenForUserChanges()
{
    auto& users = *CUserMgr::getInstance();
    signInCallback = subscribeToSignIns ([this] (bool showHomePage) { signedIn (showHomePage); });
    userCallback = subscribeToUserChange (UserChangeStep::userLeaves, [this] { userLeaves(); });
    users.onMessageCounts = [this] { updateMessageButton(); };
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this] { onRightsChanged(); });
    levelCallback = users.subscribeToLevelChanges ([this] (int, int) { onLevelChanged(); });
    activityCallback = Activities::getInstance()->subscribeToChanges ([this] (const juce::String&, int) { mainMenu.updateUserState(); });
}

void MainContentComponent::updateMessageButton()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    mainMenu.setMessageState (user != nullptr && user->hasUnreadMessages);
}

// Whether a page shows charts of the securities in the user's watch list.
static bool showsChartsOfWatchList (const juce::String& file)
{
    const bool showsSeveralCharts = pageTitleOf (file).endsWith ("同列"_s);
    return showsSeveralCharts && CPageMgr::getInstance()->getPage (file).params.typeLinkage == ComponentParams::watchListGroup;
}

static bool canStayForNextUser (const juce::String& file) { return ! showsChartsOfWatchList (file); }

// Removes what belongs to the current user just before another one takes his place, and his pages just after.
void MainContentComponent::userLeaves()
{
    signInFeed = nullptr;
    pushedNotices.stop();
    marketingPopup = nullptr;
    callLater (*this, [this] { pages.closePagesUnless (canStayForNextUser); });
}

// A notice tells the user which of his settings can't be saved, and which files can't be read.
void MainContentComponent::warnOfFileProblems()
{
    setUnsavedSettingsCallback ([latestNotice = juce::String()] (const juce::String& unsavedSettings) mutable
    {
        if (unsavedSettings.isEmpty())
            MessagePostDialog::getInstance()->takeBack (latestNotice);
        else
            latestNotice = showNotice ("暂时无法保存"_s, unsavedSettings + "还没有保存，退出将会丢失。请检查磁盘空间和写入权限。"_s);
    });
    setUnreadableFilesCallback ([] (const juce::String& files)
    {
        showNotice ("文件已损坏"_s, files + "无法读取，其中的内容暂时不能使用。原文件保留在原处，名称后加了“.bad”。"_s);
    });
    if (! CFormulaMgr::getInstance()->hasReadAll())
        showNotice ("公式文件无法读取"_s, "部分公式暂时不能使用，相关设置仍会保留。重新安装程序可以恢复系统公式。"_s);
}

void MainContentComponent::resized()
{
    auto area = getLocalBounds();
    mainMenu.setBounds (area.removeFromTop (menuHeight));
    area.removeFromTop (1);
    navigation.setBounds (area.removeFromTop (navigationHeight));
    area.removeFromTop (1);
    pageTabs.setBounds (area.removeFromTop (tabsHeight));
    statusBar.setBounds (area.removeFromBottom (statusHeight));
    pages.setBounds (area.reduced (0, 1));
    premarket.setBounds (getLocalBounds());
}

// The main content gets the keyboard after a click beside the page, or when a window closes. The part of the page that had it last gets it back.
void MainContentComponent::focusGained (FocusChangeType)
{
    if (auto* part = BaseContent::getPartWithKeyboard())
        part->takeKeyboard();
}

// Called before any panel gets a key. If the user has just chosen another share, all panels hear of it now, so that the key concerns that share.
bool MainContentComponent::keyStateChanged (bool isKeyDown)
{
    if (isKeyDown)
        CComponentMgr::getInstance()->deliverNow();
    return false;
}

void MainContentComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::gaps)); }

void MainContentComponent::minimisationStateChanged (bool isNowMinimised) { statusBar.pauseRollingNews (isNowMinimised); }

// The computer has slept. Connects to the market data again, and then brings the page up to date.
void MainContentComponent::waitForConnection()
{
    connectMarketForCurrentUser ([self = SafePointer (this)] (bool connected)
    {
        if (self != nullptr && connected)
            self->refreshDataSoon();
    });
}

// Several parts of the program may report at the same moment that the connection is back. The pause makes one refresh of that.
void MainContentComponent::refreshDataSoon() { startTimer (pauseBeforeRefresh); }

// The connection is back, or another day has begun. Requests that had failed are sent again, and the page loads its data anew.
void MainContentComponent::timerCallback()
{
    stopTimer();
    Renewal::runAllScheduled();
    pages.getContent().reloadData();
}

// Called once a minute, with the number of the minute. The numbers begin at 0, and again after a week.
void MainContentComponent::onMinuteTick (int minute)
{
    auto& users = *CUserMgr::getInstance();
    if (users.getCurrentUser() == nullptr)
        return;
    users.onMinuteTick (minute);
    Function_Mgr::getInstance()->onMinuteTick();
    if (minute == 0)
        pushedNotices.checkAgreement();                  // once a week: whether the user has an agreement to sign
    if (minute % 5 == 0)
        users.saveLastExitTime();                        // in case the program can't do so at its end
}

// Asks the user whether to leave. If he chooses to, the dialog itself ends the program. He may also choose to sign in with another account.
void MainContentComponent::confirmExit()
{
    constexpr int switchAccount = 4;
    const SafePointer self (this);
    const int answer = showExitLoginDialog();
    if (answer == switchAccount && self != nullptr)
        showLoginWindow ({ .source = "退出"_s, .asAnotherUser = true });
}

// Opens the login window. If it is open already, it comes to the front, with what the user has typed there.
void MainContentComponent::showLoginWindow (const LoginRequest& request)
{
    if (isUserChanging())
        return;                                          // the request comes from a dialog of the former user, which is just closing
    if (! showRunningLogin (loginWindow.get(), request))
        loginWindow = showLoginDialog (request, *this);
}

// The user has closed the login window without signing in. If his session is over, the window opens once more, and then he becomes a visitor.
// Both happen later, as the window still handles the click that closes it.
void MainContentComponent::loginClosed()
{
    if (! isSessionOver)
        return;
    if (hasClosedLoginOnce)
    {
        isSessionOver = false;
        callLater (*this, [] { changeToVisitor(); });
    }
    else
    {
        hasClosedLoginOnce = true;
        callLater (*this, [this] { showLoginWindow ({ .source = "登录对话框"_s, .showHomePage = false }); });
    }
}

// Closes the login window after the user has signed in, and shows him what he may see.
void MainContentComponent::signedIn (bool showHomePage)
{
    loginWindow = nullptr;
    isSessionOver = false;
    restoreWindow();
    listenToServerMessages();
    whenNoDialogIsOpen (*this, [this, showHomePage]
    {
        updateWebWindows (showHomePage);
        refreshAfterLogin (showHomePage);
        pages.closePagesUnless (maySeePage);
    });
}

void MainContentComponent::restoreWindow()
{
    if (auto* window = dynamic_cast<juce::ResizableWindow*> (getTopLevelComponent()); window != nullptr && window->isMinimised())
        window->setMinimised (false);
}

// After a login, this closes or updates the windows with web pages that belong to the former user.
void MainContentComponent::updateWebWindows (bool closesAccountWindows)
{
    // The live room is a window with lessons, which are sent live or were recorded.
    if (auto* liveRoom = CLiveWindow::getInstanceWithoutCreating())
        liveRoom->closeRoom();

    // If the window with the user's account stays open, it changes to the first page of the new user's account.
    if (closesAccountWindows)
        closeAccountWindows();
    else if (accountWindow != nullptr && accountWindow->isVisible())
        accountWindow->reload (makeAccountAddress ({}));
}

// Closes these windows without inviting a visitor to register, as happens when he closes them himself.
void MainContentComponent::closeAccountWindows()
{
    for (auto* window : { accountWindow.get(), lessonsWindow.get() })
        if (window != nullptr)
        {
            window->onClosed = nullptr;
            window->closeWindow();
        }
}

void MainContentComponent::showRegisterWindow()
{
    constexpr int wantsLogin = 2;
    constexpr bool showHomePage = false;
    const SafePointer self (this);
    const int answer = showRegisterDialog (showHomePage);
    if (answer == wantsLogin && self != nullptr)
        showLoginWindow ({ .source = "注册"_s, .showHomePage = showHomePage });
}

// Menus and panels change to what the current user may see.
void MainContentComponent::refreshAfterLogin (bool closeOtherTabs)
{
    CUserMgr::getInstance()->saveUserList();
    mainMenu.updateUserState();
    navigation.reloadMenus();
    if (closeOtherTabs)
        pages.closeOtherPages();
    postCommand (toMainContent (HubCommand::userChanged));                       // the panels follow after the commands that they have got already
}

void MainContentComponent::onRightsChanged() { whenNoDialogIsOpen (*this, [this] { pages.closePagesUnless (maySeePage); }); }

// Opens the home page anew after the user's account has got another level, for instance since he has paid.
void MainContentComponent::onLevelChanged()
{
    whenNoDialogIsOpen (*this, [this]
    {
        constexpr bool closeOtherTabs = true;
        pushedNotices.subscribeForCurrentUser();
        refreshAfterLogin (closeOtherTabs);
    });
}

// Listens to what the server sends to the current user.
void MainContentComponent::listenToServerMessages()
{
    signInFeed = nullptr;                                // It told of the former user's sign-ins. listenForOtherDevices makes a new one.
    remoteRequests.followUser();
    pushedNotices.subscribeForCurrentUser();
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    if (user != nullptr && ! CUserMgr::getInstance()->isVisitor())
        listenForOtherDevices (*user);
}

static bool tellsOfSignIn (const NodePush& message) { return message.kind != NodePush::deleted && message.content.isNotEmpty(); }

// From now on, the user is told when he signs in on another device.
void MainContentComponent::listenForOtherDevices (const UserRecord& user)
{
    signInFeed = makeSignInFeed (user.userId.toStdString(), CUserMgr::getInstance()->getDeviceId().toStdString());
    signInFeed->addCallback ([this] (const std::string& message, const std::string&)
    {
        // onSignedInElsewhere destroys the feed, which must not happen while the feed calls this function.
        if (tellsOfSignIn (parsePush (message)))
            callLater (*this, [this, userName = CUserMgr::getInstance()->getUserName()] { onSignedInElsewhere (userName); });
    });
}

// The user has signed in on another device, which ends his session here. This tells him so, and lets him sign in again,
// with the same account or another one.
void MainContentComponent::onSignedInElsewhere (const juce::String& userName)
{
    // By now, somebody else may be using the program.
    if (CUserMgr::getInstance()->getUserName() != userName)
        return;

    // Ends the reports of sign-ins on other devices. The next login starts them again.
    signInFeed = nullptr;

    // The notice waits for an answer. Meanwhile, the program may end, or another user may sign in. `self` is null if
    // this object is gone by then.
    const SafePointer self (this);
    const bool wantsSameAccount = showSingleLoginNotice ("您的账号已在其他设备登录，如非本人操作请及时修改密码"_s) == dialogOk;
    const bool isStillSameUser = self != nullptr && ! isUserChanging() && CUserMgr::getInstance()->getUserName() == userName;
    if (isStillSameUser)
        showLoginAfterSignInElsewhere (wantsSameAccount);
}

// Opens the login window after the user has signed in on another device. If he wants to go on with the same account,
// his name is filled in, and his pages stay open.
void MainContentComponent::showLoginAfterSignInElsewhere (bool withSameAccount)
{
    isSessionOver = true;

    // If he closes the login window without signing in, loginClosed() opens the window once more, as a second chance.
    // When he closes it again, he goes on without an account. So far, he hasn't closed it.
    hasClosedLoginOnce = false;

    // The login window is filled in from this record. The empty one, of a visitor, leaves it empty.
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const UserRecord emptyRecord { .loginType = LoginType::visitor };
    const auto* record = withSameAccount && user != nullptr ? user : &emptyRecord;

    // With another account, the program begins again with the home page. `source` is only for statistics.
    showLoginWindow ({ .source = "异地登录"_s, .showHomePage = ! withSameAccount, .user = record });
}

// Leads the user back to what he saw before. Some pages have a side bar, whose entries show different things. There, he
// gets back to the entry that he chose before. Without such an entry, the previous page opens.
void MainContentComponent::goBack()
{
    // The Escape key makes a side bar go back. keyPressed() returns false if it can't.
    auto* panel = pages.getMainPanel();
    const juce::KeyPress escape (juce::KeyPress::escapeKey);
    const bool hasSidebarGoneBack = panel != nullptr && panel->keyPressed (escape);
    if (! hasSidebarGoneBack)
        pages.goBack();
}

// Returns the window for web pages about the user's account, or the one for web pages with lessons. If there is no such
// window yet, this makes one. When a web page asks the user to sign in, the usage records note `sourceOfLogin`.
WebUserCenter& MainContentComponent::getOrMakeWindow (std::unique_ptr<WebUserCenter>& window, const juce::String& sourceOfLogin, uint32_t browserId)
{
    if (window != nullptr)
        return *window;
    window = std::make_unique<WebUserCenter> (browserId);

    // The web pages in the window can call these functions of the program.
    window->onRegister = [this] { showRegisterWindow(); };
    window->onLogin = [this, sourceOfLogin] { showLoginWindow ({ .source = sourceOfLogin, .showHomePage = false }); };
    window->onGrowthClass = [this] (const juce::String& path) { openUserCenter (path); };
    window->onExpertAnalysis = [this] (const juce::String& path) { openUrlInStockDetail (path); };
    window->onTimePage = [] (const juce::String& code, const juce::StringArray& codes)
    {
        openStockMinute ({ .sender = "MainComponent", .params = { .code = code, .stockList = codes } });
    };
    return *window;
}

// The path follows our web server's name, so ".other.host/" or "@other.host/" would send the user's token elsewhere. An empty one is the first page.
static bool staysOnWebServer (const juce::String& path) { return path.isEmpty() || (path.startsWithChar ('/') && ! path.startsWith ("//")); }

// Despite its name, this opens a page with lessons, in a window of its own. They are web pages, and called 成长课堂,
// "growth class". An empty path stands for the first page.
void MainContentComponent::openUserCenter (const juce::String& path)
{
    // The path may come from a web page. It must not lead to another server, which would get the user's token.
    if (! staysOnWebServer (path))
        return;

    // `pid` tells the page whether the account is on trial.
    const bool isTrial = CUserMgr::getInstance()->getUserLevel() == account_levels::trial;
    const auto firstPage = juce::String (GrowthPagePath) + "&pid=" + (isTrial ? "1" : "0");
    const auto page = path.isNotEmpty() ? path : firstPage;

    // The window replaces #token# with the user's token, by which the server knows him. A visitor has none.
    const bool needsUser = page.contains ("#token#");
    if (needsUser && CUserMgr::getInstance()->isVisitor())
        return showLoginWindow ({ .source = "成长课堂"_s, .showHomePage = false });

    constexpr int height = 630;
    getOrMakeWindow (lessonsWindow, "成长课堂"_s, lessonsBrowser).showUserCenterWindow (WebPageBaseUrl.toString() + page, height);
}

// Opens a page of 用户中心, the user's account. An empty path means the first page.
void MainContentComponent::openUrlWithToken (const juce::String& path)
{
    if (CUserMgr::getInstance()->getCurrentUser() == nullptr || ! staysOnWebServer (path))               // A visitor is a current user, too.
        return;
    constexpr int height = 654;
    auto& window = getOrMakeWindow (accountWindow, "用户中心"_s, accountBrowser);
    window.onClosed = [this]
    {
        if (CUserMgr::getInstance()->isVisitor())
            callLater (*this, [this] { inviteToRegister(); });
    };
    window.showUserCenterWindow (makeAccountAddress (path), height);
}

void MainContentComponent::inviteToRegister()
{
    restoreWindow();
    const SafePointer self (this);
    const bool wantsToRegister = showRegisterBoot (mainMenu.getLoginButtonScreenBounds()) == dialogOk; // a dialog below the login button
    if (wantsToRegister && self != nullptr)
        showRegisterWindow();
}

// Opens the stock page with an article of our web server (#addr#) beside the chart. The path "/home" stands for no article.
void MainContentComponent::openUrlInStockDetail (const juce::String& path)
{
    const bool isArticle = path != "/home";
    juce::NamedValueSet options;
    if (isArticle)
        options.set ("ex_URL", "#addr#" + path);
    const auto currentView = pages.getStockView().value_or (StockView::minute);
    options.set ("DetailType", static_cast<int> (currentView));
    pages.openPage ({ .file = "stock_detail.json", .params = pages.getParamsOfShownPage(), .openingOptions = makeObject (options) });
}
