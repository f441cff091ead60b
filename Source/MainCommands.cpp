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
    auto& hub = *CComponentMgr::getInstance();           // carries commands from panel to panel
    switch (command.getNumber())
    {
        case HubCommand::stockChosen: onStockChosen(); break;
        case HubCommand::openPage: openPageOfCommand(); break;
        case HubCommand::openWebPage: openWebPageOfCommand(); break;
        case HubCommand::runFunctionKey: actions.runFunctionKey (command.getText ("FunctionKey")); break;
        case HubCommand::userChanged: onUserChanged(); break;
        case HubCommand::userDataChanged: onUserDataChanged(); break;
        case HubCommand::unreadMessages: onMessageCount(); break;
        case HubCommand::selectSector: onSectorChosen(); break;
        case HubCommand::logIn: showLoginOfCommand(); break;
        case HubCommand::changeDay: hub.broadcast (command); break;
        case HubCommand::maximizeChart: hub.postToComponent (ComponentCommand (HubCommand::maximizeChart).to ("KChart")); break;
        case HubCommand::showPermissionPage: openPermissionPage (command.getInt ("Level", account_levels::paid16)); break;
        case HubCommand::openUserCenterPage: openUrlWithToken (command.getText ("paramter")); break;
        default: break;
    }
}

// A sector was chosen. Only the chart of 热点星空 may tell the lists beside it.
void MainContentComponent::onSectorChosen()
{
    if (lastCommand.getSender() == "StarsGraph")
        CComponentMgr::getInstance()->broadcast (lastCommand);
}

// A security was chosen, and the panels of the page follow. One that was searched for opens the stock page, unless that is on show.
void MainContentComponent::onStockChosen()
{
    const auto code = lastCommand.getText ("Code");
    const bool wasSearched = lastCommand.getSender() == "KEYBOARDSPIRIT";
    if (wasSearched && ! pages.isStockPageShown())
    {
        openStockMinute ({ .sender = "MainComponent", .params = { .code = code } });
        return;
    }

    const bool doPanelsFollow = CComponentMgr::getInstance()->broadcast (lastCommand);
    if (doPanelsFollow && code.isNotEmpty())
        pages.setShownCode (code);

    // The panels get the command on the next turn, and the tab shows the name that they know then.
    callLater (*this, [this] { pageTabs.refreshCurrentTab(); });
}

// Whether the wanted security is on show, with the wanted list to step through. An article names a share without a list: then any list will do.
static bool isSameSecurity (const ComponentParams& shown, const ComponentParams& wanted)
{
    const bool isListWanted = wanted.stockList.size() > 1;
    return shown.code == wanted.code && (! isListWanted || shown.stockList == wanted.stockList);
}

// A panel asks for a page. If the stock page shows the wanted security already, only its view changes. So Escape leads back to the former view.
void MainContentComponent::openPageOfCommand()
{
    const auto file = lastCommand.getText ("Page");
    if (! actions.mayOpen ({ .menu_name = pageTitleOf (file), .page_name = file }))
        return;

    const ComponentParams wanted { .code = lastCommand.getText ("Code"),
                                   .sourceLinkage = lastCommand.getText ("SourceLinkage"),
                                   .typeLinkage = lastCommand.getInt ("TypeLinkage"),
                                   .stockList = lastCommand.getTexts ("StockList") };
    const auto extend = lastCommand.get ("extend");

    const bool staysOnPage = isStockDetailPage (file) && pages.isShowing (file) && isSameSecurity (pages.getParamsOfShownPage(), wanted);
    if (staysOnPage)
    {
        const auto view = static_cast<StockView> (readInt (extend, "DetailType"));
        openStockDetail (view, {}, extend);
        return;
    }
    pages.openPage ({ .file = file, .params = wanted, .extend = extend, .openSource = lastCommand.getTexts ("openSource") });
}

// Opens a page with a web page in it. The fields that name a security and its list on other pages hold the address and the title here.
void MainContentComponent::openWebPageOfCommand()
{
    pages.openPage ({ .file = lastCommand.getText ("Page"),
                      .params = { .code = lastCommand.getText ("URL"), .sourceLinkage = lastCommand.getText ("PageTitle") },
                      .extend = lastCommand.get ("extend"),
                      .openSource = lastCommand.getTexts ("openSource") });
}

// There is another user, or another portrait, name or token of the same one. Web pages, the minute chart and the account's windows follow.
void MainContentComponent::tellPanelsOfUser()
{
    auto& hub = *CComponentMgr::getInstance();
    hub.postToWebBrowsers (ComponentCommand (HubCommand::userChanged).to ("WebBrowser"));
    hub.postToComponent (ComponentCommand (HubCommand::userChanged).to ("MinuteView"));
    for (auto* window : { accountWindow.get(), lessonsWindow.get() })
        if (window != nullptr)
            window->reload();
}

void MainContentComponent::onUserChanged()
{
    pages.getContent().onLoginChanged();
    tellPanelsOfUser();
}

// A web page has changed the user's portrait, name or token. What the command doesn't name stays as it is.
void MainContentComponent::onUserDataChanged()
{
    if (! lastCommand.get ("Photo").isVoid())
        mainMenu.updateUserPortrait (lastCommand.getText ("Photo"));
    if (! lastCommand.get ("NickName").isVoid())
        mainMenu.updateUserName (lastCommand.getText ("NickName"));
    if (! lastCommand.get ("token").isVoid())
        CUserMgr::getInstance()->setToken (lastCommand.getText ("token"));
    tellPanelsOfUser();
}

// The message centre tells how many messages or notices the user hasn't read yet.
void MainContentComponent::onMessageCount()
{
    auto* user = CUserMgr::getInstance()->getCurrentUser();
    if (user == nullptr)
        return;
    const bool areNotices = lastCommand.getInt ("MessageFlag") > 0;
    auto& count = areNotices ? user->unreadNotices : user->unreadMessages;
    count = lastCommand.getInt ("MessageCount");
    user->hasUnreadMessages = user->unreadNotices > 0 || user->unreadMessages > 0;
    mainMenu.setMessageState (user->hasUnreadMessages);
}

// A panel asks the user to sign in. A direct login shows what the program knows of him, and lets a visitor in without a question.
void MainContentComponent::showLoginOfCommand()
{
    const auto source = lastCommand.getText ("Source");
    LoginRequest request { .source = source.isNotEmpty() ? source : "登录对话框"_s,
                           .backToHome = lastCommand.getInt ("BackToHome", true) != 0,       // true: for a command that doesn't say
                           .directLogin = lastCommand.getInt ("DirectlyLogin") != 0 };

    if (request.directLogin)
        request.record = CUserMgr::getInstance()->getCurrentUser();
    showLoginWindow (request);
}

// The user lacks the right to something that accounts of this level have. He sees the page that offers such an account.
void MainContentComponent::openPermissionPage (int level)
{
    using namespace account_levels;
    const bool hasOwnPage = level == paid32 || level == paid64;
    const int edition = editionOfLevel (hasOwnPage ? level : paid16);
    if (const auto link = tierPageLinks.find (juce::String (edition)); link != tierPageLinks.end())
        openWebPage ({ .url = link->second, .title = "页面详情"_s, .sender = getComponentName() });
    else
        showMessageComponentDialog ({ .heading = "暂无权限使用！"_s, .icon = MessageIcon::none });
}
