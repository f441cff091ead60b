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
constexpr int usageInterval = 300000, reconnectPause = 300;                      // milliseconds
constexpr int trialLevel = 4;

juce::String nameOfCurrentUser()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->userName : juce::String();
}

// No path: the first page.
juce::String accountPage (const juce::String& path)
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool visitor = CUserMgr::getInstance()->isVisitor();
    const auto page = path.isNotEmpty() || user == nullptr ? path
                    : juce::String (UserCenterPath) + "?isfirst=1&pid=" + (user->level == trialLevel ? "1" : "0")
                      + "&duotou_endtime=" + urlEncode (user->longPositionEndTime);
    return WebPageBaseUrl.toString() + page + (page.containsChar ('?') ? "&" : "?") + "islogin=" + (visitor ? "0" : "1")
           + (visitor ? "" : "&token=#token#") + "&style=#style#";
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
    CustomMgr::getInstance()->load();

    AddGMonitor (toMessageThread (*this, [] (MainContentComponent& self, bool connected)
    {
        self.statusBar.setConnected (connected);
        if (connected)
            self.startTimer (reconnectPause);            // several reports in a row refresh the page once
    }));

    // Some data is published overnight.
    newDayCallback = TradeCalendar_Mgr::getInstance()->dayBegan.keep ([this] { startTimer (reconnectPause); });

    mainMenu.setListener (this);
    navigation.setListener (this);
    pages.onPageChanged = [this] { mainMenu.updateBackButton(); };
    statusBar.onMinuteTick = [this] (int minute) { onMinuteTick (minute); };
    statusBar.onIndicatorChosen = [this] (const juce::String& name) { actions.showIndicator (name); };
    premarket.onFinished = [this]
    {
        premarket.setVisible (false);
        pages.getContent().reloadData();
        if (marketingPopup == nullptr)
            marketingPopup = showMarketingPopup (*this, [] (const juce::String& link)
            {
                openWebPage ({ .url = link, .title = "活动详情"_s, .sender = "MainComponent" });
            });
    };
    for (auto* child : std::initializer_list<juce::Component*> { &mainMenu, &navigation, &pageTabs, &pages, &statusBar, &premarket })
        addAndMakeVisible (child);
    premarket.setAlwaysOnTop (true);

    setWantsKeyboardFocus (true);
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);
    addKeyListener (this);

    tierQuestion.ask (marketing::getPagesOfPaidTiers);

    CBuriedPointMgr::getInstance()->startTimer (usageInterval);
    triggerAsyncUpdate();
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

void MainContentComponent::readTierLinks (const juce::var& answer)
{
    if (auto* tiers = answer.getDynamicObject())
        for (const auto& [name, tier] : tiers->getProperties())
            if (const auto link = readText (tier, "link"); link.isNotEmpty())
                tierPageLinks.emplace (name.toString(), link);
    if (tierPageLinks.empty())
        tierQuestion.askAgainLater();
}

void MainContentComponent::handleAsyncUpdate()
{
    CWebComponentMgr::getInstance()->setParent (*this);
    pages.openFirstPage();
    followSignIns();

    signInCallback = keepSignInCallback ([this] (bool backToHome) { signedIn (backToHome); });
    userCallback = keepUserChangeCallback (UserChangeStep::endSubscriptions, [this]
    {
        signInFeed = nullptr;
        pushedNotices.stop();
        marketingPopup = nullptr;
        callLater (*this, [this]                         // so that the page shown instead opens for the new user
        {
            pages.closePagesUnless ([] (const juce::String& file)                // a grid of the former user's watch list would keep its shares
            {
                const bool isGrid = pageTitleOf (file).endsWith ("同列"_s);
                return ! isGrid || CPageMgr::getInstance()->getPage (file).params.typeLinkage != ComponentParams::watchListGroup;
            });
        });
    });
    CUserMgr::getInstance()->onMessageCounts = [this]
    {
        const auto* user = CUserMgr::getInstance()->getCurrentUser();
        mainMenu.setMessageState (user != nullptr && user->hasUnread);
    };
    rightsCallback = Function_Mgr::getInstance()->keepCallback ([this] { whenNoDialogIsOpen (*this, [this] { closeForbiddenPages(); }); });
    levelCallback = CUserMgr::getInstance()->keepCallback ([this] (int, int) { whenNoDialogIsOpen (*this, [this] { onLevelChanged(); }); });
    activityCallback = QZEvent_Mgr::getInstance()->keepCallback ([this] (const juce::String&, int)
    {
        mainMenu.updateUserState();
    });
    setUnsavedSettingsCallback ([notice = juce::String()] (const juce::String& names) mutable
    {
        if (names.isEmpty())
            return MessagePostDialog::getInstance()->takeBack (notice);
        notice = buildNoticeHtml ("暂时无法保存"_s, names + "还没有保存，退出将会丢失。请检查磁盘空间和写入权限。"_s, {});
        MessagePostDialog::getInstance()->showMessage ("提示"_s, notice);
    });
    setUnreadableFilesCallback ([] (const juce::String& names)
    {
        MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("文件已损坏"_s, names + "无法读取，其中的内容暂时不能使用。原文件保留在原处，名称后加了“.bad”。"_s, {}));
    });
    if (! CFormulaMgr::getInstance()->hasReadAll())
        MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("公式文件无法读取"_s, "部分公式暂时不能使用，相关设置仍会保留。重新安装程序可以恢复系统公式。"_s, {}));
    pushedNotices.onUnread = [this] { mainMenu.setMessageState (true); };
    pushedNotices.onNotice = playNotificationSound;
    premarket.reload();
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

// Clicks beside the page and windows that close leave the keyboard here: it belongs to the part of the page that had it last.
void MainContentComponent::focusGained (FocusChangeType)
{
    if (auto* part = BaseContent::getKeyboardContainer())
        part->takeKeyboard();
}

// On a busy machine several keys wait at once: each acts on what the one before has brought, not on the former security.
bool MainContentComponent::keyStateChanged (bool isKeyDown)
{
    if (isKeyDown)
        CComponentMgr::getInstance()->deliverNow();
    return false;
}

void MainContentComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::gaps)); }

void MainContentComponent::minimisationStateChanged (bool isNowMinimised) 
{
    statusBar.pauseRollingNews (isNowMinimised);
}

//======================================================================================================================
void MainContentComponent::waitForConnection()
{
    connectMarketForCurrentUser ([self = SafePointer (this)] (bool connected)
    {
        if (self != nullptr && connected)
            self->startTimer (reconnectPause);
    });
}

void MainContentComponent::timerCallback()
{
    stopTimer();
    Renewal::runAllScheduled();
    pages.getContent().reloadData();
}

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
        users.saveLastExitTime();
}

//======================================================================================================================
void MainContentComponent::confirmExit (const juce::String&)
{
    constexpr int switchAccount = 4;
    const juce::Component::SafePointer<Component> self (this);
    if (showExitLoginDialog (*this) == switchAccount && self != nullptr)
        showLoginWindow ({ .source = "退出"_s, .asAnother = true });
}

void MainContentComponent::showLoginWindow (const LoginRequest& request)
{
    if (isUserLeaving())
        return;                                          // asked by code that still runs for the former user
    if (showRunningLogin (loginWindow.get(), request))
        return;                                          // the open login goes on, with what was typed
    loginWindow = showLoginDialog (request, *this);
}

void MainContentComponent::loginClosed()
{
    getTopLevelComponent()->setVisible (true);
    if (loginsBeforeVisitor > 0)
        callLater (*this, [this]                         // not from inside the login window
        {
            if (--loginsBeforeVisitor > 0)
                showLoginWindow ({ .source = "登录对话框"_s, .backToHome = false });
            else
                changeToVisitor();                       // the account's token is void: he goes on as a visitor
        });
}

void MainContentComponent::signedIn (bool backToHome)
{
    loginWindow = nullptr;
    loginsBeforeVisitor = 0;
    restoreWindow();
    followSignIns();
    whenNoDialogIsOpen (*this, [this, backToHome]        // dialogs stay open when the same user signs in again
    {
        updateAccountWindows (backToHome);
        refreshAfterLogin (backToHome);
        closeForbiddenPages();                           // as far as the new rights are known
    });
}

void MainContentComponent::restoreWindow()
{
    if (auto* window = dynamic_cast<juce::ResizableWindow*> (getTopLevelComponent()); window != nullptr && window->isMinimised())
        window->setMinimised (false);
}

void MainContentComponent::closeForbiddenPages() { pages.closePagesUnless (isPageAllowed); }

// The former user's live room closes. His other windows close with a return to the home page, else they go on for the new user.
void MainContentComponent::updateAccountWindows (bool backToHome)
{
    if (auto* live = CLiveWindow::getInstanceWithoutCreating())
        live->closeRoom();
    for (auto* window : { accountWindow.get(), lessonsWindow.get() })
        if (window != nullptr && backToHome)
        {
            window->onClosed = nullptr;                  // only a visitor who closes it himself is invited to register
            window->closeWindow();
        }
    if (accountWindow != nullptr && accountWindow->isVisible())
        accountWindow->reload (accountPage ({}));        // a visitor's has other parameters
}

void MainContentComponent::showRegisterWindow()
{
    constexpr int wantsLogin = 2;
    const SafePointer self (this);
    if (showRegisterDialog (false) == wantsLogin && self != nullptr)
        showLoginWindow ({ .source = "注册"_s, .backToHome = false });
}

void MainContentComponent::refreshAfterLogin (bool closeOtherTabs)
{
    getTopLevelComponent()->setVisible (true);
    CUserMgr::getInstance()->saveUserList();
    mainMenu.updateUserState();
    navigation.reloadMenus();
    if (closeOtherTabs)
        pages.closeOtherPages();
    CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::userChanged)
                                                       .to (getComponentName()).from ("MainComponent"));         // the panels follow
}

void MainContentComponent::onLevelChanged()
{
    pushedNotices.follow();                              // each level has its own notices
    refreshAfterLogin (true);
}

void MainContentComponent::followSignIns()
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
        const auto push = parseNode (json);
        if ((push.kind == NodePush::changed || push.kind == NodePush::set) && push.content.isNotEmpty())
            callLater (*this, [this, name = nameOfCurrentUser()]                 // not from inside the feed, which a login replaces
            {
                onSignedInElsewhere (name);
            });
    });
}

void MainContentComponent::onSignedInElsewhere (const juce::String& userName)
{
    if (nameOfCurrentUser() != userName)
        return;
    signInFeed = nullptr;                                // said once; the next sign-in subscribes anew
    const SafePointer self (this);
    const bool again = showSingleLoginNotice ("您的账号已在其他设备登录，如非本人操作请及时修改密码"_s) == dialogOk;
    if (self == nullptr || isUserLeaving() || nameOfCurrentUser() != userName)
        return;

    const auto* current = CUserMgr::getInstance()->getCurrentUser();
    const auto user = again && current != nullptr ? *current : UserRecord { .loginType = LoginType::visitor };
    loginsBeforeVisitor = 2;
    showLoginWindow ({ .source = "异地登录"_s, .backToHome = ! again, .record = &user });
}

//======================================================================================================================
void MainContentComponent::goBack()
{
    // Pages with a side bar first go back entry by entry: the web page that asks may be one of those.
    if (auto* page = pages.getMainPanel(); page != nullptr && page->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)))
        return;
    pages.goBack();
}

WebUserCenter& MainContentComponent::openAccountWindow (std::unique_ptr<WebUserCenter>& window, const juce::String& title, uint32_t browserId)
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

// "@other.host/" or ".other.host/" after the host's name would lead the token elsewhere.
static bool isPagePath (const juce::String& path) { return path.startsWithChar ('/') && ! path.startsWith ("//"); }

void MainContentComponent::openUserCenter (const juce::String& path)
{
    constexpr uint32_t browserId = 800000;
    constexpr int height = 630;
    if (path.isNotEmpty() && ! isPagePath (path))
        return;
    const bool trial = CUserMgr::getInstance()->getUserLevel() == trialLevel;
    const auto page = path.isNotEmpty() ? path : juce::String (GrowthPagePath) + "&pid=" + (trial ? "1" : "0");
    if (CUserMgr::getInstance()->isVisitor() && page.contains ("#token#"))
        return showLoginWindow ({ .source = "成长课堂"_s, .backToHome = false });
    openAccountWindow (lessonsWindow, "成长课堂"_s, browserId).showUserCenterWindow (WebPageBaseUrl.toString() + page, height);
}

void MainContentComponent::openUrlWithToken (const juce::String& path)
{
    constexpr uint32_t browserId = 700000;
    constexpr int height = 654;
    if (CUserMgr::getInstance()->getCurrentUser() == nullptr || (path.isNotEmpty() && ! isPagePath (path)))
        return;
    auto& window = openAccountWindow (accountWindow, "用户中心"_s, browserId);
    window.onClosed = [this] { accountWindowClosed(); };
    window.showUserCenterWindow (accountPage (path), height);
}

void MainContentComponent::accountWindowClosed()
{
    if (! CUserMgr::getInstance()->isVisitor())
        return;
    callLater (*this, [self = SafePointer (this)]
    {
        self->restoreWindow();
        if (showRegisterBoot (self->mainMenu.getLoginButtonScreenBounds()) == dialogOk && self != nullptr)
            self->showRegisterWindow();
    });
}

void MainContentComponent::openUrlInStockDetail (const juce::String& path)
{
    juce::NamedValueSet extend;
    if (path != "/home")
        extend.set ("ex_URL", "#addr#" + path);
    extend.set ("DetailType", static_cast<int> (pages.getStockView().value_or (StockView::minute)));
    pages.openPage ({ .file = "stock_detail.json", .params = pages.getShownParams(), .extend = makeObject (extend) });
}
