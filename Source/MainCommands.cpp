// What the main content does with the commands that reach it through the hub.
#include "MainComponent.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageTitles.h"
#include "widgets/Dialogs.h"

void MainContentComponent::commandArrived (const ComponentCommand& command)
{
    auto& hub = *CComponentMgr::getInstance();
    switch (command.getNumber())
    {
        case HubCommand::stockChosen: showChosenStock (command); break;
        case HubCommand::openPage: openRequestedPage (command); break;
        case HubCommand::openWebPage: openRequestedWebPage (command); break;
        case HubCommand::runFunctionKey: actions.runTypedShortcut (command.getText ("FunctionKey")); break;
        case HubCommand::userChanged: pages.getContent().onLoginChanged(); tellPanelsOfUser(); break;
        case HubCommand::userDataChanged: takeUserData (command); break;
        case HubCommand::unreadMessages: takeMessageCount (command); break;
        case HubCommand::selectSector: passOnChosenSector (command); break;
        case HubCommand::logIn: showRequestedLogin (command); break;
        case HubCommand::changeDay: hub.broadcast (command); break;
        case HubCommand::maximizeChart: hub.postToComponent (ComponentCommand (HubCommand::maximizeChart).to ("KChart")); break;
        case HubCommand::showPermissionPage: openPermissionPage (command.getInt ("Level", account_levels::paid16)); break;
        case HubCommand::openUserCenterPage: openUrlWithToken (command.getText ("paramter")); break;
        default: break;
    }
}

// A sector was chosen. Only the chart of 热点星空 may tell the lists beside it.
void MainContentComponent::passOnChosenSector (const ComponentCommand& sectorChosen)
{
    if (sectorChosen.getSender() == "StarsGraph")
        CComponentMgr::getInstance()->broadcast (sectorChosen);
}

static bool comesFromSearchField (const ComponentCommand& command) { return command.getSender() == "KEYBOARDSPIRIT"; }

// Shows the stock that the user has chosen. If he has found it with the search field, the stock page opens for it.
void MainContentComponent::showChosenStock (const ComponentCommand& stockChosen)
{
    const auto code = stockChosen.getText ("Code");
    if (comesFromSearchField (stockChosen) && ! pages.isStockPageShown())
        return openStockMinute ({ .sender = "MainComponent", .params = { .code = code } });
    const bool isShownByAnyPanel = CComponentMgr::getInstance()->broadcast (stockChosen);
    if (isShownByAnyPanel && code.isNotEmpty())
        pages.setShownCode (code);
    updateCaptionOfTabSoon();
}

// Whether the window shows this page already, with the wanted security and list.
static bool isOnShow (const PageHost& pages, const juce::String& file, const ComponentParams& wanted)
{
    if (! pages.isShowing (file))
        return false;
    const auto shown = pages.getParamsOfShownPage();
    const bool isListWanted = wanted.stockList.size() > 1;
    return shown.code == wanted.code && (! isListWanted || shown.stockList == wanted.stockList);
}

static ComponentParams readWantedSecurity (const ComponentCommand& request)
{
    return { .code = request.getText ("Code"),
             .sourceLinkage = request.getText ("SourceLinkage"),
             .typeLinkage = request.getInt ("TypeLinkage"),
             .stockList = request.getTexts ("StockList") };
}

void MainContentComponent::openRequestedPage (const ComponentCommand& request)
{
    const auto file = request.getText ("Page");
    if (! actions.mayOpen ({ .menu_name = pageTitleOf (file), .page_name = file }))
        return;
    const auto security = readWantedSecurity (request);
    const auto options = request.get ("extend");
    if (isStockDetailPage (file) && isOnShow (pages, file, security))
        openStockDetail (static_cast<StockView> (readInt (options, "DetailType")), {}, options);
    else
        pages.openPage ({ .file = file, .params = security, .openingOptions = options, .openSource = request.getTexts ("openSource") });
}

// A web page has no security and no list. Its address and title take their place.
static ComponentParams makeWebPageParams (const juce::String& url, const juce::String& title) { return { .code = url, .sourceLinkage = title }; }

// Opens the web page that a panel asks for.
void MainContentComponent::openRequestedWebPage (const ComponentCommand& request)
{
    pages.openPage ({ .file = request.getText ("Page"),
                      .params = makeWebPageParams (request.getText ("URL"), request.getText ("PageTitle")),
                      .openingOptions = request.get ("extend"),
                      .openSource = request.getTexts ("openSource") });
}

// Tells web pages, the minute chart and the account's windows that there is another user, or that his portrait, name or token has changed.
void MainContentComponent::tellPanelsOfUser()
{
    auto& hub = *CComponentMgr::getInstance();
    hub.postToWebBrowsers (ComponentCommand (HubCommand::userChanged).to ("WebBrowser"));
    hub.postToComponent (ComponentCommand (HubCommand::userChanged).to ("MinuteView"));
    for (auto* window : { accountWindow.get(), lessonsWindow.get() })
        if (window != nullptr)
            window->reload();
}

// The user has changed his portrait or name on a web page, or the page has a new token for him. The command holds only what has changed.
void MainContentComponent::takeUserData (const ComponentCommand& changes)
{
    mainMenu.updateUserPortrait (changes.getText ("Photo"));
    if (! changes.get ("NickName").isVoid())
        mainMenu.updateUserName (changes.getText ("NickName"));
    if (! changes.get ("token").isVoid())
        CUserMgr::getInstance()->setToken (changes.getText ("token"));
    tellPanelsOfUser();
}

// The message centre, which is a web page, tells how many messages or notices the user hasn't read yet.
void MainContentComponent::takeMessageCount (const ComponentCommand& unread)
{
    auto* user = CUserMgr::getInstance()->getCurrentUser();
    if (user == nullptr)
        return;
    const bool areNotices = unread.getInt ("MessageFlag") > 0;
    auto& count = areNotices ? user->unreadNotices : user->unreadMessages;
    count = unread.getInt ("MessageCount");
    user->hasUnreadMessages = user->unreadNotices > 0 || user->unreadMessages > 0;
    mainMenu.setMessageState (user->hasUnreadMessages);
}

// Opens the login window that a panel asks for.
void MainContentComponent::showRequestedLogin (const ComponentCommand& request)
{
    const auto source = request.getText ("Source");
    const bool isDirectLogin = request.getInt ("DirectlyLogin") != 0;
    constexpr int yes = 1;
    showLoginWindow ({ .source = source.isNotEmpty() ? source : "登录对话框"_s,
                       .backToHome = request.getInt ("BackToHome", yes) != 0,
                       .directLogin = isDirectLogin,
                       .record = isDirectLogin ? CUserMgr::getInstance()->getCurrentUser() : nullptr });
}

// The number of the edition that a user buys to get the rights of this level.
static juce::String getEditionToBuy (int level)
{
    using namespace account_levels;
    const bool hasOwnEdition = level == paid32 || level == paid64;
    return juce::String (editionOfLevel (hasOwnEdition ? level : paid16));
}

// Opens the web page on which the user can buy an account of this level.
void MainContentComponent::openPermissionPage (int level)
{
    const auto link = tierPageLinks.find (getEditionToBuy (level));
    if (link != tierPageLinks.end())
        openWebPage ({ .url = link->second, .title = "页面详情"_s, .sender = getComponentName() });
    else
        showMessageComponentDialog ({ .heading = "暂无权限使用！"_s, .icon = MessageIcon::none });
}
