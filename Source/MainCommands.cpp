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
    switch (command.getFunctionNo())
    {
        case HubCommand::stockChosen: onStockChosen(); break;
        case HubCommand::openPage: openPageOfCommand(); break;
        case HubCommand::openWebPage: openWebPageOfCommand(); break;
        case HubCommand::runFunctionKey: actions.runFunctionKey (command.getText ("FunctionKey")); break;
        case HubCommand::userChanged: onUserChanged(); break;
        case HubCommand::userDataChanged: onUserDataChanged(); break;
        case HubCommand::unreadMessages: onMessageCount(); break;
        case HubCommand::selectSector:
            if (command.getSender() == "StarsGraph")
                hub.broadcast (command);
            break;
        case HubCommand::logIn: showLoginOfCommand(); break;
        case HubCommand::changeDay: hub.broadcast (command); break;
        case HubCommand::maximizeChart: hub.postToComponent (ComponentCommand (HubCommand::maximizeChart).to ("KChart")); break;
        case HubCommand::showPermissionPage: openPermissionPage (command.getInt ("Level", 16)); break;
        case HubCommand::openUserCenterPage: openUrlWithToken (command.getText ("paramter")); break;
        default: break;
    }
}

void MainContentComponent::onStockChosen()
{
    const auto code = lastCommand.getText ("Code");
    if (lastCommand.getSender() == "KEYBOARDSPIRIT" && ! pages.getStockView())
    {
        openStockMinute ({ .sender = "MainComponent", .params = { .code = code } });
        return;
    }
    if (CComponentMgr::getInstance()->broadcast (lastCommand) && code.isNotEmpty())
        pages.setShownCode (code);

    // The panels get the command on the next turn, and the tab shows the name that they know then.
    callLater (*this, [this] { pageTabs.refreshCurrentTab(); });
}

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

    // Panels of the stock page ask for another of its views like this: the page stays, so that Escape leads back to the former view.
    // An article names its share alone, which is no list to go through.
    const auto shown = pages.getShownParams();
    if (isStockDetailPage (file) && pages.isShowing (file) && shown.code == wanted.code
        && (wanted.stockList.size() < 2 || shown.stockList == wanted.stockList))
        return openStockDetail (static_cast<StockView> (readInt (extend, "DetailType")), {}, extend);

    pages.openPage ({ .file = file, .params = wanted, .extend = extend, .openSource = lastCommand.getTexts ("openSource") });
}

void MainContentComponent::openWebPageOfCommand()
{
    pages.openPage ({ .file = lastCommand.getText ("Page"),
                      .params = { .code = lastCommand.getText ("URL"), .sourceLinkage = lastCommand.getText ("PageTitle") },
                      .extend = lastCommand.get ("extend"),
                      .openSource = lastCommand.getTexts ("openSource") });
}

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

// What the command doesn't carry stays as it is.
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

void MainContentComponent::onMessageCount()
{
    auto* user = CUserMgr::getInstance()->getCurrentUser();
    if (user == nullptr)
        return;
    const bool notices = lastCommand.getInt ("MessageFlag") > 0;
    (notices ? user->unreadNotices : user->unreadMessages) = lastCommand.getInt ("MessageCount");
    user->hasUnread = user->unreadNotices > 0 || user->unreadMessages > 0;
    mainMenu.setMessageState (user->hasUnread);
}

void MainContentComponent::showLoginOfCommand()
{
    const auto source = lastCommand.getText ("Source");
    LoginRequest request { .source = source.isNotEmpty() ? source : "登录对话框"_s,
                           .backToHome = lastCommand.get ("BackToHome").isVoid() || lastCommand.getInt ("BackToHome") != 0,
                           .directLogin = lastCommand.getInt ("DirectlyLogin") != 0 };

    if (request.directLogin)
        request.record = CUserMgr::getInstance()->getCurrentUser();
    showLoginWindow (request);
}

void MainContentComponent::openPermissionPage (int level)
{
    const auto* tier = level == 32 ? "4" : level == 64 ? "5" : "3";              // numbered as by editionOfLevel
    if (const auto link = tierPageLinks.find (tier); link != tierPageLinks.end())
        openWebPage ({ .url = link->second, .title = "页面详情"_s, .sender = getComponentName() });
    else
        showMessageComponentDialog ({ .heading = "暂无权限使用！"_s, .icon = MessageIcon::none });
}
