#include "web/WebRequests.h"

#include "QZ_Common/Analytics.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Platform.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "browser_host/Addresses.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/FeatureWindows.h"
#include "shell/framework/MainContent.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"
#include "web/BrowserPool.h"
#include "web/UserData.h"
#include "web/WebWindows.h"
#include "widgets/Callback.h"

namespace
{
void post (ComponentCommand command) { CComponentMgr::getInstance()->postToComponent (command.from ("Web_Component")); }

void setMessageCount (const char* flag, const juce::String& count)
{
    post (toMainContent (HubCommand::unreadMessages).set ("MessageFlag", flag).set ("MessageCount", count));
}

// The user has changed his personal data on the page. Values that the page leaves empty stay as they are.
void updatePersonalInfo (const juce::String& nickName, const juce::String& photo, const juce::String& token)
{
    auto command = toMainContent (HubCommand::userDataChanged);
    for (const auto& [key, value] : { std::pair ("NickName", nickName), { "Photo", photo }, { "token", token } })
        if (value.isNotEmpty())
            command.set (key, value);
    post (command);
}

// The level that an account gets with a product of the shop. Paid levels are named by their numbers. An unknown product leaves no level, which is 0.
int levelOfProduct (const juce::String& productId)
{
    struct Product { ConstantText id; int level; };
    constexpr Product products[] { { "229", account_levels::paid8 }, { "157", account_levels::paid16 }, { "158", account_levels::paid32 },
                                   { "159", account_levels::paid64 }, { "233", account_levels::paid128 } };
    const auto* product = findRow (products, &Product::id, productId);
    return product != nullptr ? product->level : 0;
}

// The user has bought a product on the page. His account gets another level and a new token.
void updateUserLevel (const juce::String& productId, const juce::String& token)
{
    auto& users = *CUserMgr::getInstance();
    if (token.isEmpty() || users.getCurrentUser() == nullptr)
        return;
    users.setToken (token);
    users.setUserLevel (levelOfProduct (productId));
}

// An event of the page for the usage analytics, with its properties as JSON. Only texts, whole numbers and yes or no are taken.
void recordEvent (const juce::String& event, const juce::String& json)
{
    const auto record = parseJson (json);
    if (event.isEmpty() || record.getDynamicObject() == nullptr)
        return;
    Analytics::Properties properties;
    for (const auto& [name, value] : record.getDynamicObject()->getProperties())
        if (value.isString() || value.isBool() || value.isInt() || value.isInt64())
            properties.set (name, value);
    Analytics::getInstance()->track (event, properties);
}

// Opens one of the pages of 龙虎榜 (lh), which are numbered from 0.
void openDragonTigerPage (const juce::String& number)
{
    constexpr const char* pages[] { "lh_list.json", "lh_lhmm.json", "lh_yztp.json", "lh_jgzc.json" };
    const int index = number.getIntValue();
    const bool isPage = number.containsOnly ("0123456789") && juce::isPositiveAndBelow (index, std::size (pages));
    if (isPage)
        postOpenPageCommand ({ .sender = "Web_Component", .page = pages[index], .params = { .code = DefaultStockCode } });
}

// Opens a page of the program. The argument is the code of a security. Only for 策略精选 (teacher_selector), it is the number of a tab.
void openPage (const juce::String& page, const juce::String& argument)
{
    if (page == "teacher_selector.json")
        postOpenPageCommand ({ .sender = "Web_Component", .page = page, .params = { .code = DefaultStockCode },
                               .openingOptions = makeObject ({ { "curPageType", argument.getIntValue() } }) });
    else if (page.isNotEmpty())
        postOpenPageCommand ({ .sender = "Web_Component", .page = page, .params = { .code = argument } });
}

// Opens a chat with the adviser who has this number in the chat program.
void openChat (const juce::String& adviserNumber)
{
    const auto host = getServerHost (ServerHost::chat);
    const bool isNumber = adviserNumber.isNotEmpty() && adviserNumber.containsOnly ("0123456789");
    if (isNumber && host.isNotEmpty())
        openInBrowserOrDialog ("http://" + host + "/msgrd?v=3&site=qq&menu=yes&uin=" + adviserNumber);
}

// Adds securities to the user's watch list (WatchLists::addStocks), or removes them (removeStocks). A visitor has to sign in first.
void changeWatchList (const decltype (WatchLists::addStocks)& change, const juce::StringArray& codes)
{
    if (change != nullptr && change (codes, getDefaultGroup()) == WatchListResult::signInNeeded)
        requestLoginDialog ("自选股"_s);
}

// Adds the codes of the watch list to the address of a news page, which may already say in which colours the page is to appear.
juce::String toWatchListNews (const juce::String& url) { return url + (url.contains ("?color=") ? "&stock=" : "?stock=") + getWatchListCodes(); }

void addToWatchList (const juce::String& code)
{
    const auto security = findSecurity (code);
    const auto& functionThatAdds = getWatchLists().addStocks;
    if (! security.code.empty())
        changeWatchList (functionThatAdds, { juce::String (security.code) });
}

// The page gives title, address, width, height and style of the window.
void openSizedWindow (const PageRequest& request)
{
    WebDialogParam param { .width = request[2].getIntValue(), .height = request[3].getIntValue(),
                           .style = request[4].getIntValue(), .title = request[0] };
    if (param.style == WebDialogParam::withoutTitleBar)
        param.titleBarHeight = 0;
    WebDialog::getInstance()->open (request[1], param);
}

// What a page can ask for.
struct Action
{
    const char* name;
    int neededArguments;
    void (*run) (Web_Base& page, const PageRequest& request);
    bool changesUser = false;                            // what is known of the current user
};
// clang-format off
constexpr Action actions[] =
{
    { "addMyStockGroup",        1, [] (auto&, const auto& r) { changeWatchList (getWatchLists().addStocks, r.list (0)); } },
    { "deleteMyStockGroup",     1, [] (auto&, const auto& r) { changeWatchList (getWatchLists().removeStocks, r.list (0)); } },
    { "setStockLinkage",        1, [] (auto& page, const auto& r) { page.setStockLinkage (r[0]); } },
    { "updatePersonalInfo",     2, [] (auto&, const auto& r) { updatePersonalInfo (r[0], r[1], r[2]); }, true },
    { "updateUserLevel",        4, [] (auto&, const auto& r) { updateUserLevel (r[0], r[3]); }, true },
    { "toTimePage",             1, [] (auto& page, const auto& r) { page.toTimePage (r[0], { r[0] }); } },
    { "toTimePage2",            1, [] (auto& page, const auto& r) { page.toTimePage (r[0], r.list (1)); } },
    { "toKPage",                1, [] (auto& page, const auto& r) { page.toKPage (r[0], { r[0] }); } },
    { "toKPage2",               1, [] (auto& page, const auto& r) { page.toKPage (r[0], r.list (1)); } },
    { "toF10Page",              1, [] (auto&, const auto& r) { openStockF10 ({ .sender = "Web_Component", .params = { .code = r[0] } }); } },
    { "toHistoryIncome",        1, [] (auto&, const auto& r) { runCallback (getWatchLists().showHistoryRiseFallDialog, r[0]); } },
    { "toGraphWithStocks",      1, [] (auto&, const auto& r)
                                { openMultiMinutePage ({ .sender = "Web_Component", .params = { .code = r[0], .stockList = r.list (1) } }); } },
    { "toGraphWithPeriods",     1, [] (auto&, const auto& r)
                                { openStockDetailType5 ({ .sender = "Web_Component", .params = { .code = r[0], .stockList = r.list (1) } }); } },
    { "toBlockSelector",        0, [] (auto&, const auto&) { runCallback (getFeatureWindows().chooseBlocks); } },
    { "toMarketingPage",        0, [] (auto&, const auto&) { showPermissionPage (account_levels::paid16); } },
    { "toLiveRoom",             1, [] (auto&, const auto&) { openSelectorZbjPage ("Web_Component"); } },
    { "toUserCenter",           1, [] (auto& page, const auto& r) { page.toUserCenter (r[0]); } },
    { "toGrowthClass",          1, [] (auto& page, const auto& r) { page.toGrowthClass (r[0]); } },
    { "toLHRanks",              1, [] (auto&, const auto& r) { openDragonTigerPage (r[0]); } },
    { "toExpertAnalysis",       1, [] (auto& page, const auto& r) { page.toExpertAnalysis (r[0]); } },
    { "toMessageCenter",        1, [] (auto& page, const auto&) { page.toMessageCenter(); } },
    { "unReadNotice",           1, [] (auto&, const auto& r) { setMessageCount ("1", r[0]); }, true },
    { "unReadMessage",          1, [] (auto&, const auto& r) { setMessageCount ("0", r[0]); }, true },
    { "toQQHelper",             1, [] (auto&, const auto& r) { openChat (r[0]); } },
    { "toLiveWindow",           2, [] (auto&, const auto& r) { CLiveWindow::getInstance()->openRoom (r[1], r[0]); } },
    { "toPopupWindow",          2, [] (auto&, const auto& r) { WebDialog::getInstance()->showUrl (r[1], BaseAddress::none, r[0]); } },
    { "toPopupWindow2",         5, [] (auto&, const auto& r) { openSizedWindow (r); } },
    { "toBrowserWithOS",        1, [] (auto&, const auto& r) { openInBrowserOrDialog (r[0]); } },
    { "toRegister",             0, [] (auto& page, const auto&) { page.toRegister(); } },
    { "toLogin",                0, [] (auto& page, const auto&) { page.toLogin(); } },
    { "toPageWithURL",          2, [] (auto&, const auto& r)
                                { openWebPage ({ .url = r[0], .title = r[1], .sender = "Web_Component", .inSecondTab = r[2].getIntValue() > 0 }); } },
    { "toPage",                 1, [] (auto&, const auto& r) { openPage (r[0], r[1]); } },
    { "setStyleWithUserCenter", 1, [] (auto& page, const auto& r) { page.setStyleWithUserCenter (r[0].getIntValue()); } },
    { "setBrowserTitle",        1, [] (auto& page, const auto& r) { page.setBrowserTitle (r[0]); } },
    { "SSO_WeChat",             2, [] (auto& page, const auto& r) { page.SSO_WeChat (r[0] == "1", r[1]); } },
    { "onMaximized",            0, [] (auto&, const auto&) { post (toMainContent (HubCommand::minimizeChart)); } },
    { "onClose",                0, [] (auto& page, const auto&) { page.onClose(); } },
    { "forbidKeyboardSearch",   0, [] (auto& page, const auto&) { page.forbidKeyboardSearch(); } },
    { "setStateWithBack",       1, [] (auto& page, const auto& r) { page.setStateWithBack (r[0]); } },
    { "holdText",               1, [] (auto& page, const auto& r) { page.setHasUnsentText (r[0] == "1"); } },
    { "requestKData",           2, [] (auto& page, const auto& r) { page.marketData.requestKData (r[0], r[1].getIntValue()); } },
    { "registerQuotation",      1, [] (auto& page, const auto& r) { page.marketData.registerQuotation (r[0]); } },
    { "cancelQuotation",        1, [] (auto& page, const auto& r) { page.marketData.cancelQuotation (r[0]); } },
    { "sensorBuried",           2, [] (auto&, const auto& r) { recordEvent (r[0], r[1]); } },
    { "qzBuried",               1, [] (auto&, const auto& r) { UsageRecords::getInstance()->writeRecordText (r[0]); } },
    { "createBuried",           2, [] (auto& page, const auto& r) { page.createBuried (r[0], r[1]); } },
    { "endBuried",              2, [] (auto&, const auto& r) { UsageRecords::getInstance()->endPage (r[0], r[1]); } },
    { "updateBuried",           2, [] (auto&, const auto& r) { UsageRecords::getInstance()->updatePage (r[0], r[1]); } },
};
// clang-format on
}

// Splits "home.json;SH600000;". Each argument ends with ";". A ";" or "\" that belongs to an argument has a "\" before it.
static juce::StringArray splitArguments (const juce::String& text)
{
    juce::StringArray arguments;
    juce::String argument;
    for (auto next = text.getCharPointer(); ! next.isEmpty();)
    {
        auto letter = next.getAndAdvance();
        const bool isEndOfArgument = letter == ';';
        if (isEndOfArgument)
        {
            arguments.add (argument);
            argument = {};
            continue;
        }
        if (letter == '\\' && ! next.isEmpty())
            letter = next.getAndAdvance();
        argument += letter;
    }
    return arguments;
}

// "messageId=toPage@;home.json;SH600000;" asks for the action "toPage" with two arguments. Nothing: the text is no request.
std::optional<PageRequest> PageRequest::parse (const juce::String& text)
{
    constexpr const char* start = "messageId=";
    constexpr const char* divider = "@;";
    if (! text.startsWith (start) || ! text.contains (divider))
        return {};
    const auto action = text.fromFirstOccurrenceOf (start, false, false).upToFirstOccurrenceOf (divider, false, false);
    return PageRequest { action, splitArguments (text.fromFirstOccurrenceOf (divider, false, false)) };
}

// An argument such as "SH600000@SZ000001".
juce::StringArray PageRequest::list (int index) const
{
    auto items = juce::StringArray::fromTokens (arguments[index], "@", "");
    items.removeEmptyStrings();
    return items;
}

Web_Base::Web_Base() : userChangeCallback (subscribeToUserChange (UserChangeStep::userLeaves, [this] { userLeaves(); })) {}

// The user signs out, or another one takes his place. The web page on show is still that of the former user.
void Web_Base::userLeaves()
{
    // From now on, the program ignores requests of this page to change the user's data: they would change the data of
    // the next user.
    isPageOfFormerUser = true;

    // The user may have typed a text into the page without sending the text. Unsent text keeps a page from being
    // replaced, so the text is given up. Only a visitor, who has no account yet, keeps his text: he may be signing in
    // just to send it.
    const bool isVisitor = CUserMgr::getInstance()->isVisitor();
    if (! isVisitor)
        giveUpUnsentText();
}

// Does what the web page asks the program for, by a request ("messageId=toPage@;home.json;") or by a link
// ("software://toPage/home.json"). False: the program doesn't understand the text, or the text lacks arguments.
bool Web_Base::handlePageRequest (const juce::String& text)
{
    const auto request = PageRequest::parse (text);
    if (! request)
        return followLink (text);
    const auto* action = findRow (actions, &Action::name, request->action);
    if (action == nullptr || request->arguments.size() < action->neededArguments)
        return false;

    // After another user has signed in, the page of the former user can still be open. The program understands its
    // requests, but ignores those that would change the data of the new user.
    const bool isIgnored = action->changesUser && isPageOfFormerUser;
    if (! isIgnored)
        action->run (*this, *request);

    // The action may have closed the page and destroyed this object, so no member may be used here.
    return true;
}

// Some web pages ask the program for something by a link, such as "software://toPage/home.json". The result is false if
// the text is no such link.
bool Web_Base::followLink (const juce::String& link)
{
    const juce::String scheme = "software://";
    if (! link.startsWith (scheme))
        return false;

    const auto request = link.substring (scheme.length());
    const auto action = request.substring (0, request.indexOfChar ('/'));
    const auto argument = request.fromFirstOccurrenceOf ("/", false, false);

    // The action decides what the argument is: a web address, the code of a share, or a page of the program.
    const auto &webAddress = argument, &shareCode = argument, &pageName = argument;
    if (action == "mystockInfo")
        loadLink (toWatchListNews (webAddress));
    else if (action == "newsInfo" || action == "noticeInfo")
        loadLink (webAddress);
    else if (action == "toPage")
        openPage (pageName, {});
    else if (action == "addMyStockGroup")
        addToWatchList (shareCode);
    else if (action == "param")
    {
        // Opens the chart with the prices of the share during the day.
        toTimePage (shareCode, {});
    }
    else if (action == "toPopupWindow")
        WebDialog::getInstance()->showUrl (webAddress);
    else
    {
        // The link has no action, only an address: "software://https://web.tarnwick.test/rank".
        WebDialog::getInstance()->showUrl (request);
    }
    return true;
}

MainContent* findMainContent()
{
    auto* pool = CWebComponentMgr::getInstance();
    return pool != nullptr ? pool->getMainContent() : nullptr;
}

void Web_Base::toTimePage (const juce::String& code, const juce::StringArray& codes)
{
    if (code.isNotEmpty())
        openStockMinute ({ .sender = "Web_Component", .params = { .code = code, .stockList = codes } });
}

void Web_Base::toKPage (const juce::String& code, const juce::StringArray& codes)
{
    if (code.isNotEmpty())
        openStockKLine ({ .sender = "Web_Component", .params = { .code = code, .stockList = codes } });
}

void Web_Base::toUserCenter (const juce::String& path) { post (toMainContent (HubCommand::openUserCenterPage).set ("paramter", path)); }

void Web_Base::toGrowthClass (const juce::String& path)
{
    if (auto* main = findMainContent())
        main->openUserCenter (path);
}

// Opens a page of the program's web server, such as an analysis by an expert, beside the chart of a share.
void Web_Base::toExpertAnalysis (const juce::String& path)
{
    // The path is put right behind the server's name. Without a "/" between them, it could lead to another server.
    auto* main = findMainContent();
    if (main != nullptr && path.startsWithChar ('/'))
        main->openUrlInStockDetail (path);
}

void Web_Base::toRegister()
{
    if (auto* main = findMainContent())
        main->showRegisterWindow();
}

void Web_Base::toLogin() { requestLoginDialog ("网页"_s); }

// Begins a usage record, which web pages call "buried". It measures how long the page is read.
void Web_Base::createBuried (const juce::String& page, const juce::String& details)
{
    endUsageRecord();
    recordedPage = page;
    UsageRecords::getInstance()->enterPage (page);
    UsageRecords::getInstance()->updatePage (page, details);
}

void Web_Base::endUsageRecord()
{
    auto* records = UsageRecords::getInstance();         // null at the end of the program
    if (records != nullptr && recordedPage.isNotEmpty())
        records->closePage (recordedPage);
    recordedPage = {};
}

// Opens an address in the user's own browser. Only the program can reach simulated servers, so their pages open in a window of the program.
void openInBrowserOrDialog (const juce::String& address)
{
    const auto server = browser_host::parseAddress (address.toStdString()).host;
    if (browser_host::isSimulatedHost (server))
        WebDialog::getInstance()->showUrl (address);
    else
        openInBrowser (address);
}
