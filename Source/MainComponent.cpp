#include "MainComponent.h"

#include <dvex/dvex.h>

#include "Login/LoginDialog.h"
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
constexpr int usageInterval = 300000, pauseBeforeRefresh = 300;                  // milliseconds

// The web windows of the account keep their browsers' numbers, which lie below those of the pages.
constexpr uint32_t accountBrowser = 700000, lessonsBrowser = 800000;

juce::String nameOfCurrentUser()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->userName : juce::String();
}

// The first page of 用户中心 says until when the account is paid for.
juce::String firstAccountPage (const UserRecord& user)
{
    const bool isTrial = user.level == account_levels::trial;
    return juce::String (UserCenterPath) + "?isfirst=1&pid=" + (isTrial ? "1" : "0") + "&duotou_endtime=" + urlEncode (user.longPositionEndTime);
}

// The address of a page of 用户中心 for the current user. An empty path means the first page.
juce::String accountPage (const juce::String& path)
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const auto page = path.isEmpty() && user != nullptr ? firstAccountPage (*user) : path;
    const auto* identity = CUserMgr::getInstance()->isVisitor() ? "islogin=0" : "islogin=1&token=#token#";       // the web window fills in #token#
    return WebPageBaseUrl.toString() + page + (page.containsChar ('?') ? "&" : "?") + identity + "&style=#style#";
}

// Reports a user's sign-ins on other devices.
std::unique_ptr<JsonFeed> makeSignInFeed (const std::string& userId, const std::string& deviceId)
{
    return std::make_unique<JsonFeed> ([=] (JsonFeed::Callback callback) { otherSignIns::subscribe (userId, deviceId, std::move (callback)); },
                                       [=] { otherSignIns::unsubscribe (userId, deviceId); });
}
}

MainContentComponent::MainContentComponent() : BaseComponent ({ .componentName = "MAINCOMPONENT" })
{
    setOpaque (true);
    UserSettings::getInstance()->load();                 // the user's settings

    // Called when the connection to the market data breaks or is back.
    AddGMonitor (toMessageThread (*this, [] (MainContentComponent& self, bool connected)
    {
        self.statusBar.setConnected (connected);
        if (connected)
            self.refreshDataSoon();
    }));
    newDayCallback = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { refreshDataSoon(); });

    mainMenu.setListener (this);
    navigation.setListener (this);
    pages.onPageChanged = [this] { mainMenu.updateBackButton(); };
    statusBar.onMinuteTick = [this] (int minute) { onMinuteTick (minute); };
    statusBar.onIndicatorChosen = [this] (const juce::String& name) { actions.showIndicator (name); };
    premarket.onFinished = [this] { premarketFinished(); };
    for (auto* child : std::initializer_list<juce::Component*> { &mainMenu, &navigation, &pageTabs, &pages, &statusBar, &premarket })
        addAndMakeVisible (child);
    premarket.setAlwaysOnTop (true);

    setWantsKeyboardFocus (true);
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);
    addKeyListener (this);

    tierQuestion.ask (marketing::getPagesOfPaidTiers);                           // where one can buy the paid editions: see readTierLinks
    CBuriedPointMgr::getInstance()->startTimer (usageInterval);                  // sends which pages were opened
    triggerAsyncUpdate();                                // opens the first page once the window is there
}

MainContentComponent::~MainContentComponent()
{
    setUnsavedSettingsCallback (nullptr);
    setUnreadableFilesCallback (nullptr);
    signInFeed = nullptr;
    loginWindow = nullptr;
    if (auto* users = CUserMgr::getInstance())
        users->onMessageCounts = nullptr;
    removeKeyListener (this);
}

// The server names the web page that offers each paid edition of the program: {"3": {"link": ...}, ...}.
void MainContentComponent::readTierLinks (const juce::var& answer)
{
    if (auto* editions = answer.getDynamicObject())
        for (const auto& [edition, page] : editions->getProperties())
            if (const auto link = readText (page, "link"); link.isNotEmpty())
                tierPageLinks.emplace (edition.toString(), link);
    if (tierPageLinks.empty())
        tierQuestion.askAgainLater();                    // an answer without any page counts as a failure
}

// The main window has just opened. Its first page loads while the day's securities are brought up to date, which covers the page until then.
void MainContentComponent::handleAsyncUpdate()
{
    CWebComponentMgr::getInstance()->setParent (*this);  // starts the browsers for web pages
    pages.openFirstPage();
    listenToServerForUser();
    followUser();
    warnOfFileProblems();
    pushedNotices.onUnread = [this] { mainMenu.setMessageState (true); };
    pushedNotices.onNotice = playNotificationSound;
    premarket.reload();
}

// The day's securities are up to date, or the user didn't want to wait for them. The page is uncovered. The first time, a window with offers opens.
void MainContentComponent::premarketFinished()
{
    premarket.setVisible (false);
    pages.getContent().reloadData();
    if (marketingPopup == nullptr)
        marketingPopup = showMarketingPopup (*this, [] (const juce::String& link)
        {
            openWebPage ({ .url = link, .title = "活动详情"_s, .sender = "MainComponent" });
        });
}

// From now on menus and pages follow the user: who he is, what he may use, and whether he has unread messages.
void MainContentComponent::followUser()
{
    signInCallback = subscribeToSignIns ([this] (bool backToHome) { signedIn (backToHome); });
    userCallback = subscribeToUserChange (UserChangeStep::endSubscriptions, [this] { stopFollowingFormerUser(); });
    CUserMgr::getInstance()->onMessageCounts = [this]
    {
        const auto* user = CUserMgr::getInstance()->getCurrentUser();
        mainMenu.setMessageState (user != nullptr && user->hasUnreadMessages);
    };
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this] { whenNoDialogIsOpen (*this, [this] { closeForbiddenPages(); }); });
    levelCallback = CUserMgr::getInstance()->subscribeToLevelChanges ([this] (int, int)
    {
        whenNoDialogIsOpen (*this, [this] { onLevelChanged(); });
    });
    activityCallback = Activities::getInstance()->subscribeToChanges ([this] (const juce::String&, int) { mainMenu.updateUserState(); });
}

// Another user is about to take the place of the current one.
void MainContentComponent::stopFollowingFormerUser()
{
    signInFeed = nullptr;
    pushedNotices.stop();
    marketingPopup = nullptr;
    callLater (*this, [this] { closeWatchListCharts(); });                       // the page that opens instead is for the new user, who comes first
}

// Pages with several charts side by side would go on showing the shares of the former user's watch list.
void MainContentComponent::closeWatchListCharts()
{
    pages.closePagesUnless ([] (const juce::String& file)
    {
        const bool hasManyCharts = pageTitleOf (file).endsWith ("同列"_s);
        const bool showsWatchList = CPageMgr::getInstance()->getPage (file).params.typeLinkage == ComponentParams::watchListGroup;
        return ! (hasManyCharts && showsWatchList);
    });
}

// A notice tells the user which of his settings can't be saved, and which files can't be read.
void MainContentComponent::warnOfFileProblems()
{
    setUnsavedSettingsCallback ([notice = juce::String()] (const juce::String& unsavedSettings) mutable
    {
        const bool isAllSaved = unsavedSettings.isEmpty();
        if (isAllSaved)
            return MessagePostDialog::getInstance()->takeBack (notice);
        notice = buildNoticeHtml ("暂时无法保存"_s, unsavedSettings + "还没有保存，退出将会丢失。请检查磁盘空间和写入权限。"_s, {});
        MessagePostDialog::getInstance()->showMessage ("提示"_s, notice);
    });
    setUnreadableFilesCallback ([] (const juce::String& names)
    {
        MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("文件已损坏"_s, names + "无法读取，其中的内容暂时不能使用。原文件保留在原处，名称后加了“.bad”。"_s, {}));
    });
    if (! CFormulaMgr::getInstance()->hasReadAll())
        MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("公式文件无法读取"_s, "部分公式暂时不能使用，相关设置仍会保留。重新安装程序可以恢复系统公式。"_s, {}));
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

// Called before anybody gets a key. The key before it may have chosen another share. The panels hear of that now, so that this key means that share.
bool MainContentComponent::keyStateChanged (bool isKeyDown)
{
    if (isKeyDown)
        CComponentMgr::getInstance()->deliverNow();
    return false;
}

void MainContentComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::gaps)); }

void MainContentComponent::minimisationStateChanged (bool isNowMinimised) { statusBar.pauseRollingNews (isNowMinimised); }

//======================================================================================================================
// Connects to the market data anew after the computer has slept.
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

// Called once a minute. The numbers begin at 0 again after a week.
void MainContentComponent::onMinuteTick (int minute)
{
    auto& users = *CUserMgr::getInstance();
    if (users.getCurrentUser() == nullptr)
        return;
    users.onMinuteTick (minute);
    Function_Mgr::getInstance()->onMinuteTick();
    if (minute == 0)
        pushedNotices.checkAgreement();
    if (minute % 5 == 0)
        users.saveLastExitTime();                        // in case the program can't do so at its end
}

//======================================================================================================================
// Asks whether to leave. The dialog itself ends the program if the user wants that. He may also go on with another account.
void MainContentComponent::confirmExit (const juce::String&)
{
    constexpr int switchAccount = 4;
    const juce::Component::SafePointer<Component> self (this);
    const int answer = showExitLoginDialog (*this);
    if (answer == switchAccount && self != nullptr)
        showLoginWindow ({ .source = "退出"_s, .asAnotherUser = true });
}

void MainContentComponent::showLoginWindow (const LoginRequest& request)
{
    if (isUserLeaving())
        return;                                          // the caller is a dialog of the former user, which is closing
    const bool isLoginOpen = showRunningLogin (loginWindow.get(), request);      // it comes to the front, with what was typed
    if (! isLoginOpen)
        loginWindow = showLoginDialog (request, *this);
}

// The user has closed the login window without signing in. If his account is in use elsewhere, the login opens again, and then he becomes a visitor.
void MainContentComponent::loginClosed()
{
    getTopLevelComponent()->setVisible (true);
    const bool mayGoOnAsBefore = loginWindowsLeft == 0;
    if (mayGoOnAsBefore)
        return;
    --loginWindowsLeft;
    callLater (*this, [this]                             // when the login window is done with the click that closes it
    {
        if (loginWindowsLeft > 0)
            showLoginWindow ({ .source = "登录对话框"_s, .backToHome = false });
        else
            changeToVisitor();
    });
}

// Somebody has signed in: another user, or the same one again. In the second case dialogs may be open: the pages below them wait until these close.
void MainContentComponent::signedIn (bool backToHome)
{
    loginWindow = nullptr;
    loginWindowsLeft = 0;
    restoreWindow();
    listenToServerForUser();
    whenNoDialogIsOpen (*this, [this, backToHome]
    {
        updateAccountWindows (backToHome);
        refreshAfterLogin (backToHome);
        closeForbiddenPages();                           // as far as the new rights are known
    });
}

// Brings the main window back from the taskbar if it is minimised.
void MainContentComponent::restoreWindow()
{
    if (auto* window = dynamic_cast<juce::ResizableWindow*> (getTopLevelComponent()); window != nullptr && window->isMinimised())
        window->setMinimised (false);
}

void MainContentComponent::closeForbiddenPages() { pages.closePagesUnless (maySeePage); }

// After a login, the live room closes. So do the other web windows if the program returns to the home page. Otherwise they stay for the new user.
void MainContentComponent::updateAccountWindows (bool backToHome)
{
    if (auto* live = CLiveWindow::getInstanceWithoutCreating())
        live->closeRoom();
    for (auto* window : { accountWindow.get(), lessonsWindow.get() })
        if (window != nullptr && backToHome)
        {
            window->onClosed = nullptr;                  // it would invite a visitor to register, as if he had closed the window himself
            window->closeWindow();
        }
    if (accountWindow != nullptr && accountWindow->isVisible())
        accountWindow->reload (accountPage ({}));        // the address says who the user is
}

// Lets a visitor register, or sign in if he has an account already.
void MainContentComponent::showRegisterWindow()
{
    constexpr int wantsLogin = 2;
    constexpr bool backToHome = false;                   // the page on show stays
    const SafePointer self (this);
    const int answer = showRegisterDialog (backToHome);
    if (answer == wantsLogin && self != nullptr)
        showLoginWindow ({ .source = "注册"_s, .backToHome = backToHome });
}

// Menus and panels change to what the current user may see.
void MainContentComponent::refreshAfterLogin (bool closeOtherTabs)
{
    getTopLevelComponent()->setVisible (true);
    CUserMgr::getInstance()->saveUserList();
    mainMenu.updateUserState();
    navigation.reloadMenus();
    if (closeOtherTabs)
        pages.closeOtherPages();
    CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::userChanged)
                                                       .to (getComponentName()).from ("MainComponent"));         // onUserChanged tells the panels
}

// The user's account has got another level, for instance since he has paid: he may use other functions now.
void MainContentComponent::onLevelChanged()
{
    constexpr bool closeOtherTabs = true;
    pushedNotices.follow();                              // each level has its own notices
    refreshAfterLogin (closeOtherTabs);
}

// Listens to what the server sends to the current user: requests of customer service, notices, and that he has signed in on another device.
void MainContentComponent::listenToServerForUser()
{
    signInFeed = nullptr;
    remoteRequests.followUser();
    pushedNotices.follow();
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    if (user == nullptr || CUserMgr::getInstance()->isVisitor())
        return;

    signInFeed = makeSignInFeed (user->userId.toStdString(), CUserMgr::getInstance()->getDeviceId().toStdString());
    signInFeed->addCallback ([this] (const std::string& json, const std::string&)
    {
        const auto push = parsePush (json);
        const bool isSignInElsewhere = (push.kind == NodePush::changed || push.kind == NodePush::set) && push.content.isNotEmpty();
        if (isSignInElsewhere)
            callLater (*this, [this, name = nameOfCurrentUser()] { onSignedInElsewhere (name); });           // not now: it deletes this feed
    });
}

// The user has signed in on another device, which ends his session here. He may sign in again, choose another account, or go on as a visitor.
void MainContentComponent::onSignedInElsewhere (const juce::String& userName)
{
    if (nameOfCurrentUser() != userName)
        return;
    signInFeed = nullptr;                                // he is told once; the feed begins anew when somebody signs in
    const SafePointer self (this);
    const bool wantsToSignInAgain = showSingleLoginNotice ("您的账号已在其他设备登录，如非本人操作请及时修改密码"_s) == dialogOk;
    const bool hasUserChanged = self == nullptr || isUserLeaving() || nameOfCurrentUser() != userName;           // while he read the notice
    if (hasUserChanged)
        return;

    const auto* current = CUserMgr::getInstance()->getCurrentUser();
    const auto user = wantsToSignInAgain && current != nullptr ? *current : UserRecord { .loginType = LoginType::visitor };
    loginWindowsLeft = 2;                                // this one, and another if he closes it
    showLoginWindow ({ .source = "异地登录"_s, .backToHome = ! wantsToSignInAgain, .record = &user });
}

//======================================================================================================================
// A web page asks to go back. Beside a side bar, Escape leads to the entry that was open there before. If there was none, the former page comes back.
void MainContentComponent::goBack()
{
    auto* page = pages.getMainPanel();
    const bool hasSidebarGoneBack = page != nullptr && page->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey));
    if (! hasSidebarGoneBack)
        pages.goBack();
}

// A web window is made when it is needed for the first time. These are the actions that its pages can ask the program for.
WebUserCenter& MainContentComponent::getOrMakeWindow (std::unique_ptr<WebUserCenter>& window, const juce::String& title, uint32_t browserId)
{
    if (window == nullptr)
    {
        window = std::make_unique<WebUserCenter> (browserId);
        window->onRegister = [this] { showRegisterWindow(); };
        window->onLogin = [this, title] { showLoginWindow ({ .source = title, .backToHome = false }); };
        window->onGrowthClass = [this] (const juce::String& path) { openUserCenter (path); };
        window->onExpertAnalysis = [this] (const juce::String& path) { openUrlInStockDetail (path); };
        window->onTimePage = [] (const juce::String& code, const juce::StringArray& codes)
        {
            openStockMinute ({ .sender = "MainComponent", .params = { .code = code, .stockList = codes } });
        };
    }
    return *window;
}

// The path follows our web server's name, so ".other.host/" or "@other.host/" would send the user's token elsewhere. An empty one is the first page.
static bool staysOnWebServer (const juce::String& path) { return path.isEmpty() || (path.startsWithChar ('/') && ! path.startsWith ("//")); }

// Opens a page of 成长课堂, the lessons. An empty path means the first page. Visitors sign in first if the page needs to know the user.
void MainContentComponent::openUserCenter (const juce::String& path)
{
    constexpr int height = 630;
    if (! staysOnWebServer (path))
        return;
    const bool isTrial = CUserMgr::getInstance()->getUserLevel() == account_levels::trial;
    const auto page = path.isNotEmpty() ? path : juce::String (GrowthPagePath) + "&pid=" + (isTrial ? "1" : "0");
    const bool needsUser = page.contains ("#token#");
    if (CUserMgr::getInstance()->isVisitor() && needsUser)
        return showLoginWindow ({ .source = "成长课堂"_s, .backToHome = false });
    getOrMakeWindow (lessonsWindow, "成长课堂"_s, lessonsBrowser).showUserCenterWindow (WebPageBaseUrl.toString() + page, height);
}

// Opens a page of 用户中心, the user's account. An empty path means the first page.
void MainContentComponent::openUrlWithToken (const juce::String& path)
{
    constexpr int height = 654;
    if (CUserMgr::getInstance()->getCurrentUser() == nullptr || ! staysOnWebServer (path))
        return;
    auto& window = getOrMakeWindow (accountWindow, "用户中心"_s, accountBrowser);
    window.onClosed = [this] { accountWindowClosed(); };
    window.showUserCenterWindow (accountPage (path), height);
}

// The window of 用户中心 has closed. A visitor, who has no account yet, is invited to register.
void MainContentComponent::accountWindowClosed()
{
    if (! CUserMgr::getInstance()->isVisitor())
        return;
    callLater (*this, [self = SafePointer (this)]
    {
        self->restoreWindow();
        const bool wantsToRegister = showRegisterBoot (self->mainMenu.getLoginButtonScreenBounds()) == dialogOk;
        if (wantsToRegister && self != nullptr)
            self->showRegisterWindow();
    });
}

// Opens the stock page with this web page in the column for articles. The column's own first page has the path "/home" and needs no address.
void MainContentComponent::openUrlInStockDetail (const juce::String& path)
{
    juce::NamedValueSet extend;
    if (path != "/home")
        extend.set ("ex_URL", "#addr#" + path);
    const auto view = pages.getStockView().value_or (StockView::minute);         // the stock page, if it is on show, keeps its view
    extend.set ("DetailType", static_cast<int> (view));
    pages.openPage ({ .file = "stock_detail.json", .params = pages.getParamsOfShownPage(), .extend = makeObject (extend) });
}
