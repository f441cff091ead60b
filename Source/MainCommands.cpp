// What the main content does with the commands that reach it through the hub.
#include "MainComponent.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageTitles.h"
#include "widgets/Dialogs.h"

static void passOnToPanels (const ComponentCommand& command) { CComponentMgr::getInstance()->broadcast (command); }
static void minimizeChart() { CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::minimizeChart).to ("KChart")); }

// Carries out what a panel asks of the main window.
void MainContentComponent::commandArrived (const ComponentCommand& command)
{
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
        case HubCommand::changeDay: passOnToPanels (command); break;
        case HubCommand::minimizeChart: minimizeChart(); break;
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

// The user has chosen a security, such as a share, in a list or with the search field. This shows it.
void MainContentComponent::showChosenStock (const ComponentCommand& stockChosen)
{
    // A security from the search field always appears on the stock page. If this page isn't on show, it opens.
    const auto code = stockChosen.getText ("Code");
    if (comesFromSearchField (stockChosen) && ! pages.isStockPageShown())
        return openStockMinute ({ .sender = "MainComponent", .params = { .code = code } });

    // Otherwise, the panels that follow the sender of the command show the security. If there are any, the page also
    // shows it when the user comes back to the page later.
    const bool hasReachedAnyPanel = CComponentMgr::getInstance()->broadcast (stockChosen);
    if (hasReachedAnyPanel && code.isNotEmpty())
        pages.setShownCode (code);

    // The tab of the page may show the name of the security.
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

// Reads which security a page is to show, and the list in which the user has chosen it.
static ComponentParams readWantedSecurity (const ComponentCommand& request)
{
    const auto code = request.getText ("Code"), nameOfList = request.getText ("SourceLinkage");
    const int kindOfList = request.getInt ("TypeLinkage");
    return { .code = code, .sourceLinkage = nameOfList, .typeLinkage = kindOfList, .stockList = request.getTexts ("StockList") };
}

// Opens the page for which another part of the program asks by a command.
void MainContentComponent::openRequestedPage (const ComponentCommand& request)
{
    // If a visitor may not see the page, mayOpen() asks him to sign in.
    const auto file = request.getText ("Page");
    if (! actions.mayOpen ({ .menu_name = pageTitleOf (file), .page_name = file }))
        return;
    const auto security = readWantedSecurity (request);
    const auto options = request.get ("extend");

    // The stock page shows one security, such as a share, in several views. If the page already shows the wanted
    // security, only the view changes.
    const bool changesOnlyView = isStockDetailPage (file) && isOnShow (pages, file, security);
    if (changesOnlyView)
    {
        // "DetailType" is the number of the view. With an empty code, the page keeps its security.
        const auto view = static_cast<StockView> (readInt (options, "DetailType"));
        openStockDetail (view, /*code*/ {}, options);
    }
    else
        pages.openPage ({ .file = file, .params = security, .openingOptions = options, .openedFrom = request.getTexts ("openSource") });
}

// A web page has no security and no list. Its address and title take their place.
static ComponentParams makeWebPageParams (const juce::String& url, const juce::String& title) { return { .code = url, .sourceLinkage = title }; }

// Opens the web page that a panel asks for.
void MainContentComponent::openRequestedWebPage (const ComponentCommand& request)
{
    pages.openPage ({ .file = request.getText ("Page"), .params = makeWebPageParams (request.getText ("URL"), request.getText ("PageTitle")),
                      .openingOptions = request.get ("extend"), .openedFrom = request.getTexts ("openSource") });
}

// Called when another user has signed in, or when the present user has a new name, a new portrait, or a new token, by
// which the server knows him. Tells this to the parts of the program that show or use these data.
void MainContentComponent::tellPanelsOfUser()
{
    // Tell the web pages and the minute chart, which shows the price of a share through the day.
    auto& hub = *CComponentMgr::getInstance();
    hub.postToWebBrowsers (ComponentCommand (HubCommand::userChanged).to ("WebBrowser"));
    hub.postToComponent (ComponentCommand (HubCommand::userChanged).to ("MinuteView"));

    // The windows with the user's account and his lessons load their pages again. Null: the user hasn't opened one yet.
    for (auto* window : { accountWindow.get(), lessonsWindow.get() })
        if (window != nullptr)
            window->reload();
}

// Takes over the user's portrait, name and token from a web page, as far as they have changed.
void MainContentComponent::takeUserData (const ComponentCommand& changes)
{
    if (! changes.get ("Photo").isVoid())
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

// Opens the login window for which another part of the program asks by a command.
void MainContentComponent::showRequestedLogin (const ComponentCommand& request)
{
    // The usage records note who has asked for the window.
    const auto source = request.getText ("Source");
    const bool showsFirstPageAfterwards = request.getInt ("BackToHome", 1) != 0;

    // The window can sign a visitor in again at once, without waiting for a click. For any other user, it is filled in.
    const bool signsInAtOnce = request.getInt ("DirectlyLogin") != 0;
    const auto* userToSignIn = signsInAtOnce ? CUserMgr::getInstance()->getCurrentUser() : nullptr;
    showLoginWindow ({ .source = source.isNotEmpty() ? source : "登录对话框"_s, .showHomePage = showsFirstPageAfterwards,
                       .directLogin = signsInAtOnce, .user = userToSignIn });
}

// The number of the edition that is offered to a user who lacks the rights of this level. If the level isn't on sale, it is the smallest edition.
static juce::String getEditionToBuy (int level)
{
    using namespace account_levels;
    constexpr int smallestOnSale = paid16;
    const bool isOnSale = level == smallestOnSale || level == paid32 || level == paid64;
    return juce::String (editionOfLevel (isOnSale ? level : smallestOnSale));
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
