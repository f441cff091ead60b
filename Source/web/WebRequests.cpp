#include "web/WebRequests.h"

#include "QZ_Common/Analytics.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Platform.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "browser_host/Addresses.h"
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

// Values that the page leaves empty stay as they are.
void updatePersonalInfo (const PageRequest& request)
{
    auto command = toMainContent (HubCommand::userDataChanged);
    int index = 0;
    for (const auto* key : { "NickName", "Photo", "token" })
        if (const auto& value = request[index++]; value.isNotEmpty())
            command.set (key, value);
    post (command);
}

void updateUserLevel (const juce::String& product, const juce::String& token)
{
    constexpr std::pair<int, int> levels[] { { 229, 8 }, { 157, 16 }, { 158, 32 }, { 159, 64 }, { 233, 128 } };
    auto& users = *CUserMgr::getInstance();
    if (token.isEmpty() || users.getCurrentUser() == nullptr)
        return;
    int level = 0;
    for (const auto& [id, bit] : levels)
        if (product == juce::String (id))
            level = bit;
    users.setToken (token);
    users.setUserLevel (level);
}

void recordEvent (const juce::String& event, const juce::String& json)
{
    const auto record = parseJson (json);
    if (event.isEmpty() || record.getDynamicObject() == nullptr)
        return;
    Analytics::Properties properties;
    for (const auto& member : record.getDynamicObject()->getProperties())
        if (const auto& value = member.value; value.isString() || value.isBool() || value.isInt() || value.isInt64())
            properties.set (member.name, value);
    Analytics::getInstance()->track (event, properties);
}

void openRanking (const juce::String& number)
{
    constexpr const char* pages[] { "lh_list.json", "lh_lhmm.json", "lh_yztp.json", "lh_jgzc.json" };
    if (const int index = number.getIntValue(); number.containsOnly ("0123456789") && index < static_cast<int> (std::size (pages)))
        postOpenPageCommand ({ .sender = "Web_Component", .page = pages[index], .params = { .code = "SH600000" } });
}

void openPage (const juce::String& page, const juce::String& argument)
{
    if (page == "teacher_selector.json")
        postOpenPageCommand ({ .sender = "Web_Component", .page = page, .params = { .code = "SH600000" },
                               .extend = makeObject ({ { "curPageType", argument.getIntValue() } }) });
    else if (page.isNotEmpty())
        postOpenPageCommand ({ .sender = "Web_Component", .page = page, .params = { .code = argument } });
}

void openChat (const juce::String& number)
{
    if (const auto host = getServerHost (ServerHost::chat); number.isNotEmpty() && number.containsOnly ("0123456789") && host.isNotEmpty())
        openInBrowserOrDialog ("http://" + host + "/msgrd?v=3&site=qq&menu=yes&uin=" + number);
}

void changeWatchList (bool add, const juce::StringArray& codes)
{
    const auto& lists = getWatchLists();
    const auto& change = add ? lists.addStocks : lists.removeStocks;
    if (change && change (codes, GroupName (getMyStockGroupName())) == WatchListResult::signInNeeded)
        requestLoginDialog ("自选股"_s);
}

void openSizedWindow (const PageRequest& request)
{
    WebDialogParam param { .width = request[2].getIntValue(), .height = request[3].getIntValue(),
                           .style = request[4].getIntValue(), .title = request[0] };
    if (param.style == 2)                                // without a title bar
        param.titleBarHeight = 0;
    WebDialog::getInstance()->open (request[1], param);
}

// By name: how many arguments there must be, what happens, and whether it changes what is known of the user.
struct Action
{
    const char* name;
    int arguments;
    void (*run) (Web_Base& page, const PageRequest& request);
    bool aboutUser = false;
};
// clang-format off
constexpr Action actions[] =
{
    { "addMyStockGroup",        1, [] (auto&, const auto& r) { changeWatchList (true, r.list (0)); } },
    { "deleteMyStockGroup",     1, [] (auto&, const auto& r) { changeWatchList (false, r.list (0)); } },
    { "setStockLinkage",        1, [] (auto& page, const auto& r) { page.setStockLinkage (r[0]); } },
    { "updatePersonalInfo",     2, [] (auto&, const auto& r) { updatePersonalInfo (r); }, true },
    { "updateUserLevel",        4, [] (auto&, const auto& r) { updateUserLevel (r[0], r[3]); }, true },
    { "toTimePage",             1, [] (auto& page, const auto& r) { page.toTimePage (r[0], { r[0] }); } },
    { "toTimePage2",            1, [] (auto& page, const auto& r) { page.toTimePage (r[0], r.list (1)); } },
    { "toKPage",                1, [] (auto& page, const auto& r) { page.toKPage (r[0], { r[0] }); } },
    { "toKPage2",               1, [] (auto& page, const auto& r) { page.toKPage (r[0], r.list (1)); } },
    { "toF10Page",              1, [] (auto& page, const auto& r) { openStockF10 ({ .sender = page.getSender(), .params = { .code = r[0] } }); } },
    { "toHistoryIncome",        1, [] (auto&, const auto& r) { if (const auto& show = getWatchLists().showHistoryRiseFallDialog) show (r[0]); } },
    { "toGraphWithStocks",      1, [] (auto& page, const auto& r)
      {
          openMultiMinutePage ({ .sender = page.getSender(), .params = { .code = r[0], .stockList = r.list (1) } });
      } },
    { "toGraphWithPeriods",     1, [] (auto& page, const auto& r)
      {
          openStockDetailType5 ({ .sender = page.getSender(), .params = { .code = r[0], .stockList = r.list (1) } });
      } },
    { "toBlockSelector",        0, [] (auto&, const auto&) { runCallback (getFeatureWindows().chooseBlocks); } },
    { "toMarketingPage",        0, [] (auto&, const auto&) { showPermissionPage (16); } },
    { "toLiveRoom",             1, [] (auto& page, const auto&) { openSelectorZbjPage (page.getSender()); } },
    { "toUserCenter",           1, [] (auto& page, const auto& r) { page.toUserCenter (r[0]); } },
    { "toGrowthClass",          1, [] (auto& page, const auto& r) { page.toGrowthClass (r[0]); } },
    { "toLHRanks",              1, [] (auto&, const auto& r) { openRanking (r[0]); } },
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
    { "toPageWithURL",          2, [] (auto& page, const auto& r)
      {
          openWebPage ({ .url = r[0], .title = r[1], .sender = page.getSender(), .secondPage = r[2].getIntValue() > 0 });
      } },
    { "toPage",                 1, [] (auto&, const auto& r) { openPage (r[0], r[1]); } },
    { "setStyleWithUserCenter", 1, [] (auto& page, const auto& r) { page.setStyleWithUserCenter (r[0].getIntValue()); } },
    { "setBrowserTitle",        1, [] (auto& page, const auto& r) { page.setBrowserTitle (r[0]); } },
    { "SSO_WeChat",             2, [] (auto& page, const auto& r) { page.SSO_WeChat (r[0] == "1", r[1]); } },
    { "onMaximized",            0, [] (auto&, const auto&) { post (toMainContent (HubCommand::maximizeChart)); } },
    { "onClose",                0, [] (auto& page, const auto&) { page.onClose(); } },
    { "forbidKeyboardSearch",   0, [] (auto& page, const auto&) { page.forbidKeyboardSearch(); } },
    { "setStateWithBack",       1, [] (auto& page, const auto& r) { page.setStateWithBack (r[0]); } },
    { "holdText",               1, [] (auto& page, const auto& r) { page.holdText (r[0] == "1"); } },
    { "requestKData",           2, [] (auto& page, const auto& r) { page.market.requestKData (r[0], r[1].getIntValue()); } },
    { "registerQuotation",      1, [] (auto& page, const auto& r) { page.market.registerQuotation (r[0]); } },
    { "cancelQuotation",        1, [] (auto& page, const auto& r) { page.market.cancelQuotation (r[0]); } },
    { "sensorBuried",           2, [] (auto&, const auto& r) { recordEvent (r[0], r[1]); } },
    { "qzBuried",               1, [] (auto&, const auto& r) { QZBuriedMgr::getInstance()->writeRecordText (r[0]); } },
    { "createBuried",           2, [] (auto& page, const auto& r) { page.createBuried (r[0], r[1]); } },
    { "endBuried",              2, [] (auto&, const auto& r) { QZBuriedMgr::getInstance()->endPage (r[0], r[1]); } },
    { "updateBuried",           2, [] (auto&, const auto& r) { QZBuriedMgr::getInstance()->updatePage (r[0], r[1]); } },
};
// clang-format on
}

//======================================================================================================================
std::optional<PageRequest> PageRequest::parse (const juce::String& text)
{
    constexpr const char* start = "messageId=";
    constexpr const char* divider = "@;";
    if (! text.startsWith (start) || ! text.contains (divider))
        return {};

    PageRequest request { .action = text.fromFirstOccurrenceOf (start, false, false).upToFirstOccurrenceOf (divider, false, false) };
    const auto arguments = text.fromFirstOccurrenceOf (divider, false, false);
    juce::String argument;
    for (auto c = arguments.getCharPointer(); ! c.isEmpty();)
    {
        auto letter = c.getAndAdvance();
        if (letter == ';')
        {
            request.arguments.add (std::exchange (argument, {}));
            continue;
        }
        if (letter == '\\' && ! c.isEmpty())
            letter = c.getAndAdvance();
        argument += letter;
    }
    return request;
}

juce::StringArray PageRequest::list (int index) const
{
    auto items = juce::StringArray::fromTokens (arguments[index], "@", "");
    items.removeEmptyStrings();
    return items;
}

Web_Base::Web_Base() : userEnds (keepUserChangeCallback (UserChangeStep::endSubscriptions, [this]
{
    isOfFormerUser = true;
    if (CUserMgr::getInstance()->isSignedIn())           // what he has typed ends with him; a visitor goes on with it
        holdText (false);
})) {}

bool Web_Base::handlePageRequest (const juce::String& text)
{
    const auto request = PageRequest::parse (text);
    if (! request)
        return followLink (text);
    for (const auto& action : actions)
        if (request->action == action.name)
        {
            if (request->arguments.size() < action.arguments)
                return false;
            if (action.aboutUser && isOfFormerUser)
                return true;
            action.run (*this, *request);                // may close the page's window
            return true;
        }
    return false;
}

// Links stand for calls.
bool Web_Base::followLink (const juce::String& link)
{
    const auto rest = [&] (const char* start) { return link.fromFirstOccurrenceOf (start, false, false); };
    if (! link.startsWith ("software://"))
        return false;

    if (link.startsWith ("software://mystockInfo/"))
    {
        const auto address = rest ("mystockInfo/");
        loadLink (address + (address.contains ("?color=") ? "&stock=" : "?stock=") + getMyStockCodes().joinIntoString (","));
    }
    else if (link.startsWith ("software://newsInfo/"))
        loadLink (rest ("newsInfo/"));
    else if (link.startsWith ("software://noticeInfo/"))
        loadLink (rest ("noticeInfo/"));
    else if (link.startsWith ("software://toPage/"))
        openPage (rest ("toPage/"), {});
    else if (link.startsWith ("software://addMyStockGroup/"))
    {
        if (const auto security = findSecurity (rest ("addMyStockGroup/")); ! security.code.empty())
            changeWatchList (true, { juce::String (security.code) });
    }
    else if (link.startsWith ("software://param/"))
        toTimePage (rest ("param/"), {});
    else
        WebDialog::getInstance()->showUrl (rest (link.startsWith ("software://toPopupWindow/") ? "toPopupWindow/" : "software://"));
    return true;
}

//======================================================================================================================
MainContent* findMainContent()
{
    auto* pool = CWebComponentMgr::getInstance();
    return pool != nullptr ? pool->getMainContent() : nullptr;
}

void Web_Base::toTimePage (const juce::String& code, const juce::StringArray& codes)
{
    if (code.isNotEmpty())
        openStockMinute ({ .sender = getSender(), .params = { .code = code, .stockList = codes } });
}

void Web_Base::toKPage (const juce::String& code, const juce::StringArray& codes)
{
    if (code.isNotEmpty())
        openStockKLine ({ .sender = getSender(), .params = { .code = code, .stockList = codes } });
}

void Web_Base::toUserCenter (const juce::String& path) { post (toMainContent (HubCommand::openUserCenterPage).set ("paramter", path)); }

void Web_Base::toGrowthClass (const juce::String& path)
{
    if (auto* main = findMainContent())
        main->openUserCenter (path);
}

void Web_Base::toExpertAnalysis (const juce::String& path)
{
    if (auto* main = findMainContent(); main != nullptr && path.startsWithChar ('/'))
        main->openUrlInStockDetail (path);
}

void Web_Base::toRegister()
{
    if (auto* main = findMainContent())
        main->showRegisterWindow();
}

void Web_Base::toLogin() { requestLoginDialog ("网页"_s); }

void Web_Base::createBuried (const juce::String& page, const juce::String& record)
{
    closeBuried();
    recordedPage = page;
    QZBuriedMgr::getInstance()->enterPage (page);
    QZBuriedMgr::getInstance()->updatePage (page, record);
}

void Web_Base::closeBuried()
{
    if (auto* records = QZBuriedMgr::getInstance(); records != nullptr && recordedPage.isNotEmpty())
        records->closePage (std::exchange (recordedPage, {}));
}

void openInBrowserOrDialog (const juce::String& address)
{
    if (host::isLibraryHost (host::parseAddress (address.toStdString()).host))
        WebDialog::getInstance()->showUrl (address);
    else
        openInBrowser (address);
}
