#include "shell/FrameActions.h"

#include "Login/LoginDialog.h"
#include "QZ_Common/Activities.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserManager.h"
#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "constants/Pages.h"
#include "constants/Servers.h"
#include "constants/Tables.h"
#include "formula/FormulaStore.h"
#include "platform/desktop_windows/Screens.h"
#include "shell/Dialogs.h"
#include "shell/NetworkDialogs.h"
#include "shell/Upgrade.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/WatchLists.h"
#include "stock/StockDetail.h"
#include "web/WebWindows.h"
#include "widgets/Bubble.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/MenuDrawing.h"

namespace
{
const char* const mainContentName = "MAINCOMPONENT";

// Not for visitors, whatever their rights say.
constexpr ConstantText signedInOnly[] { "自选股同列", "精品讲堂", "热点聚焦", "机构调研", "特色指标选股", "一箭三雕", "观点直播", "我的账户" };
constexpr ConstantText articlePages[] { "热点聚焦", "观点直播", "精品讲堂" };
constexpr ConstantText fundIndicators[] { "资金博弈", "资金雷达", "主力资金" };

template <size_t size> bool contains (const ConstantText (&list)[size], const juce::String& text)
{
    return std::any_of (std::begin (list), std::end (list), [&] (ConstantText known) { return known == text; });
}

// The titles of a menu entry and of all menus above it, the uppermost first.
juce::StringArray titlesOf (const FrameActions::MenuPath& path)
{
    juce::StringArray menuTitles;
    for (auto entry = path.rbegin(); entry != path.rend(); ++entry)
        menuTitles.add (entry->menu_name);
    return menuTitles;
}

// For usage records: the user has chosen this menu entry.
void reportChoice (const stMenuItem& entry, const FrameActions::MenuPath& path, const juce::String& menu)
{
    const auto menuAbove = path.size() > 1 ? path[1].menu_name : juce::String();
    reportElementClick ({ .page = "PC首页"_s, .element = entry.menu_name, .firstModule = menu, .secondModule = menuAbove });
}

// 热点聚焦 and the like stand in a column of the stock page. This tells the page which web page to show there, and to open the column.
juce::var articleAddress (const stMenuItem& entry)
{
    if (! contains (articlePages, entry.menu_name))
        return {};
    return makeObject ({ { "ex_URL", entry.extend }, { "ex_button", 1 } });
}

void openAddress (const juce::String& address, const juce::String& title)
{
    openWebPage ({ .url = address, .title = title, .sender = "MainComponent" });
}

// Opens a web page in a window of its own, not in the main window.
void openWindow (const juce::String& address, const juce::String& title) { WebDialog::getInstance()->showUrl (address, BaseAddress::none, title); }

void sayNotAvailable (const juce::String& title) { showBubble (title + "：当前版本暂未提供"_s); }

// The manual has an edition for each paid level, such as help03.pdf. All others read help0.pdf.
juce::String manualOfLevel (int level)
{
    const int edition = editionOfLevel (level);
    return "#addr#/help/help0" + (edition > 0 ? juce::String (edition) : juce::String()) + ".pdf";
}

struct WebEntry { ConstantText name, address; bool ownWindow = false; };
constexpr WebEntry webEntries[]
{
    { "法律声明", LawPageTemplate },
    { "免责声明", DisclaimerPageTemplate },
    { "意见反馈", FeedbackPageTemplate, true },
    { "每日特刊", DailySpecialPageTemplate, true },
    { "开户", OpenAccountPageTemplate },
};
}

// Whether the current user may see a page. The stock page is open to everybody, also with articles that are not.
bool isPageAllowed (const juce::String& file)
{
    const auto* page = findRow (PageFileTitles, &stPageFileTitle::page, file);
    if (page == nullptr || isStockDetailPage (file))
        return true;
    const auto& pageWithSidebar = page->owner;           // its side bar leads to this page
    if (pageWithSidebar.isNotEmpty())
        return isPageAllowed (pageWithSidebar);
    if (CUserMgr::getInstance()->isVisitor() && contains (signedInOnly, page->title))
        return false;

    const auto* entry = findRow (NavigationPageTable, &stNavigationPage::page, file);        // says which right the page needs
    const auto& rights = *Function_Mgr::getInstance();
    if (entry == nullptr || rights.checkPermission (entry->id) == FunctionRight::usable)
        return true;
    const bool haveRightsArrived = ! rights.getFunctions().empty();
    return ! haveRightsArrived;                          // until then, no page is refused
}

//======================================================================================================================
// Whether the user may use a menu entry. A visitor who may not is asked to sign in.
bool FrameActions::mayOpen (const stMenuItem& entry)
{
    const bool isVisitor = CUserMgr::getInstance()->isVisitor();
    const bool hasRight = Function_Mgr::getInstance()->checkPermission (entry.funcid) != FunctionRight::notUsable;
    const bool mustSignIn = isVisitor && contains (signedInOnly, entry.menu_name);
    if (hasRight && ! mustSignIn && isPageAllowed (entry.page_name))
        return true;
    if (isVisitor)
        owner.showLoginWindow ({ .source = entry.menu_name, .backToHome = false });
    return false;
}

// Does what an entry of the menu bar stands for. Shortcuts call this, too: they have no path through the menus.
void FrameActions::runMenuEntry (const stMenuItem& entry, const MenuPath& path)
{
    const bool wasChosenInMenu = ! path.empty();
    if (wasChosenInMenu)
        reportChoice (entry, path, "顶部导航"_s);
    if (! mayOpen (entry))
        return;
    if (entry.page_name.isNotEmpty())
        openEntryPage (entry, titlesOf (path));
    else
        runEntryAction (entry, path);
}

// The user's first watch list, beginning with its first share.
static ComponentParams defaultWatchList()
{
    const GroupName group (getMyStockGroupName());
    const auto codes = getStocksOfGroup (group);
    return { .code = codes[0], .sourceLinkage = group.text, .typeLinkage = ComponentParams::watchListGroup, .stockList = codes };
}

static ComponentParams membersOfSector (const juce::String& sector)
{
    ComponentParams list;
    for (const auto& member : findBlock (sector).members)
        list.stockList.add (member);
    return list;
}

// For a page about a single share: the one on show, or the first share of the sector on show, or of the user's watch list. Empty: there is none.
static ComponentParams findShareToBeginWith (const ComponentParams& shown)
{
    const auto isShare = [] (const juce::String& code)
    {
        const auto security = findSecurity (code);
        return ! security.code.empty() && ! security.isIndex();
    };
    if (isShare (shown.code))
        return shown;

    const bool isSector = shown.code.startsWith ("QZ");
    auto list = isSector ? membersOfSector (shown.code) : defaultWatchList();
    const auto firstShare = std::ranges::find_if (list.stockList, isShare);
    if (firstShare == list.stockList.end())
        return {};
    list.code = *firstShare;
    return list;
}

// Opens the page of a menu entry. Some pages begin with the security on show.
void FrameActions::openEntryPage (const stMenuItem& entry, const juce::StringArray& menuTitles)
{
    const auto& page = entry.page_name;
    const bool hasChartsOfList = page.contains ("min4.json") || page.contains ("min9.json");
    const bool hasChartsOfWatchList = page.contains ("mystock4.json") || page.contains ("mystock9.json");

    if (hasChartsOfList || (entry.page_stock.isEmpty() && isStockDetailPage (page)))
        pages.openPage ({ .file = page, .params = pages.getParamsOfShownPage(), .extend = articleAddress (entry), .openSource = menuTitles });
    else if (page == "diagnose_stock.json")
        pages.openPage ({ .file = page, .params = findShareToBeginWith (pages.getParamsOfShownPage()), .openSource = menuTitles });
    else if (hasChartsOfWatchList)
        openWatchedStocks (entry, menuTitles);
    else if (! openStockViewOf (entry, menuTitles))
    {
        ComponentParams params { .code = entry.page_stock, .sourceLinkage = entry.page_block };
        const int activity = entry.eventLevel;           // number of the activity for users that the page belongs to; 0: none
        if (activity > 0)
            params.extend = makeObject ({ { "eventId", Activities::getInstance()->getEventId (activity) } });
        pages.openPage ({ .file = page, .params = params, .openSource = menuTitles });
    }
}

// For usage records: the page on show stays, but what it shows from now on was chosen by this menu entry.
void FrameActions::recordVisit (const juce::StringArray& menuTitles) { pages.getContent().changePage (menuTitles); }

// Some menu entries are views of the stock page, such as the minute chart. If the stock page is on show, it changes to the view. Otherwise it opens.
bool FrameActions::openStockViewOf (const stMenuItem& entry, const juce::StringArray& menuTitles)
{
    using Opener = void (*) (const StockPageRequest&);
    struct View { const char* page; StockView view; Opener open; };
    static constexpr View views[]
    {
        { "min.json", StockView::minute, [] (const StockPageRequest& request) { openStockMinute (request); } },
        { "kline.json", StockView::kLine, [] (const StockPageRequest& request) { openStockKLine (request); } },
        { "timedetail.json", StockView::ticks, openStockTickDetail },
        { "pricedetail.json", StockView::priceVolume, openStockPriceDetail },
        { "mult_period.json", StockView::multiPeriod, openStockDetailType5 },
    };

    for (const auto& view : views)
    {
        if (! entry.page_name.contains (view.page))
            continue;

        const auto namedCode = view.view == StockView::minute ? entry.page_stock : juce::String();   // of 上证指数 and 深证成指; empty: the one on show
        if (namedCode.isNotEmpty())
            view.open ({ .sender = mainContentName, .params = { .code = namedCode }, .openSource = menuTitles });
        else if (! pages.isStockPageShown())
            view.open ({ .sender = mainContentName, .params = pages.getParamsOfShownPage(), .openSource = menuTitles });
        else
        {
            recordVisit (menuTitles);
            openStockDetail (view.view);
        }
        return true;
    }
    return false;
}

// Shows the charts of many shares side by side: those of the watch list on show, otherwise those of the user's first one.
void FrameActions::openWatchedStocks (const stMenuItem& entry, const juce::StringArray& menuTitles)
{
    const auto params = isMyStockPage (pages.getCurrentFile()) ? pages.getParamsOfShownPage() : defaultWatchList();
    if (! params.stockList.isEmpty())
        pages.openPage ({ .file = entry.page_name, .params = params, .openSource = menuTitles });
    else
        showBubble ("暂无自选股"_s);
}

//======================================================================================================================
// For menu entries that open no page: a dialog, an indicator on the chart, a web page or the end of the program.
void FrameActions::runEntryAction (const stMenuItem& entry, const MenuPath& path)
{
    const auto& title = entry.menu_name;
    const std::pair<ConstantText, std::function<void()>> actions[]
    {
        { "蓝粉买点", [&] { runNavigationEntry (entry, path); } },               // an indicator, which stands in the navigation, too
        { "投资者教育", [&] { openAddress (CompanySiteUrl, title); } },
        { "修改密码", [] { showChangePasswordDialog ("系统菜单"_s); } },
        { "文字版", [] { openWindow (manualOfLevel (CUserMgr::getInstance()->getUserLevel()), "文字版说明书"_s); } },
        { "视频版", [] { openWindow ("#addr#/helpvideo?pid=#level#", "视频版说明书"_s); } },
        { "系统设置", showSystemSettings },
        { "关于塔恩维克", [] { showAboutDialog(); } },
        { "客服", [this] { serviceWindow = showServiceDialog(); } },
        { "客服服务", [this] { serviceWindow = showServiceDialog(); } },
        { "检查更新", [] { CUpgrade::getInstance()->checkForUpdate (true); } },
        { "网络检测", [] { showNetCheck(); } },
        { "公式管理器", [this] { formulas.openFormulaManager(); } },
        { "历史涨跌统计", [this] { showRiseFallHistory(); } },
        { "网络切换", switchNetwork },
        { "退出系统", [&] { owner.confirmExit ("系统菜单"_s); } },
        { "退出登录", [] { confirmLogout(); } },
    };

    if (showFundIndicator (title, titlesOf (path)))
        return;
    for (const auto& [name, run] : actions)
        if (name == title)
            return run();
    for (const auto& web : webEntries)
        if (web.name == title)
            return web.ownWindow ? openWindow (web.address, title) : openAddress (web.address, title);
    sayNotAvailable (title);
}

// Shows the indicator of money flows that has this title. False: there is none.
bool FrameActions::showFundIndicator (const juce::String& title, const juce::StringArray& menuTitles)
{
    if (contains (fundIndicators, title))
        showIndicator (title, menuTitles);
    else if (title == "资金流入"_s)
        showMinuteIndicator ("FIFLOW", menuTitles);
    else
        return false;
    return true;
}

// Shows an indicator, or a group of several, on the K-line chart. If the chart isn't on show, the stock page opens it or changes to it.
void FrameActions::showIndicator (const juce::String& name, const juce::StringArray& menuTitles)
{
    const int period = name == "小时策略"_s ? hourBars : dayBars;
    const auto parameters = makeKChartParams (period, name);
    if (! pages.isStockPageShown())
    {
        openStockKLine ({ .sender = mainContentName, .params = pages.getParamsOfShownPage(), .openSource = menuTitles }, parameters);
        return;
    }

    recordVisit (menuTitles);
    if (pages.getStockView() != StockView::kLine)
        openStockDetail (StockView::kLine, {}, parameters);
    else if (CFormulaMgr::getInstance()->hasGroup (name.toStdString()))
        CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::formulasChanged).to ("KChart").set ("GroupName", name));
    else
        postShowFormulaCommand (name);
}

// Shows an indicator on the minute chart. If the chart isn't on show, the stock page opens it or changes to it.
void FrameActions::showMinuteIndicator (const juce::String& formula, const juce::StringArray& menuTitles)
{
    if (! pages.isStockPageShown())
    {
        openStockMinute ({ .sender = mainContentName, .params = pages.getParamsOfShownPage(), .openSource = menuTitles }, formula);
        return;
    }

    recordVisit (menuTitles);
    auto* stockPage = dynamic_cast<Stock_Detail*> (pages.getMainPanel());
    if (stockPage != nullptr && pages.getStockView() == StockView::minute)
        stockPage->showMinuteFormula (formula);
    else
        openStockDetail (StockView::minute, {}, makeKChartParams (minuteBars, formula));
}

// Does what an entry of the navigation bar, below the menu bar, stands for: it opens a page, or shows an indicator on a chart.
void FrameActions::runNavigationEntry (const stMenuItem& entry, const MenuPath& path)
{
    const auto& title = entry.menu_name;
    const auto menuTitles = titlesOf (path);
    reportChoice (entry, path, "快捷功能"_s);

    if (! mayOpen (entry))
        return;
    if (showFundIndicator (title, menuTitles))
        return;

    if (entry.page_name.isNotEmpty())
    {
        // The stock page opens anew for each article; any other page that is on show stays.
        if (isStockDetailPage (entry.page_name) || ! pages.isShowing (entry.page_name))
            openEntryPage (entry, menuTitles);
        return;
    }

    const auto& store = *CFormulaMgr::getInstance();
    if (title == "成长"_s)
        owner.openUserCenter ({});                       // its first page
    else if (title == "每日特刊"_s)
        openWindow (DailySpecialPageTemplate, title);
    else if (title == "分时冲关"_s)
        showMinuteIndicator ("STZF", menuTitles);
    else if (store.isListedFormula (title.toStdString()) || store.hasGroup (title.toStdString()))
        showIndicator (title, menuTitles);
    else
        sayNotAvailable (title);
}

//======================================================================================================================
// A button of the menu bar was clicked.
void FrameActions::runTitleButton (TitleButton button)
{
    auto& menu = owner.getMenuBar();
    switch (button)
    {
        case TitleButton::webSite: openInBrowserOrDialog (HomeSiteUrl); break;
        case TitleButton::back: keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)); break;
        case TitleButton::marketingLink:
            openAddress (urlDecode (menu.getMarketingLinkUrl()), "活动详情"_s);
            trackAdClick ({ .sourcePage = "顶部导航"_s, .title = menu.getMarketingLinkText(), .position = "顶部导航"_s, .type = "广告位"_s });
            break;
        case TitleButton::messages: openAddress (MessagePageTemplate, "消息中心"_s); break;
        case TitleButton::portrait:
        case TitleButton::userName: owner.openUrlWithToken ({}); break;          // the first page of 用户中心
        case TitleButton::login: owner.showLoginWindow ({ .source = "主菜单"_s, .backToHome = false }); break;
        case TitleButton::registerUser: owner.showRegisterWindow(); break;
        case TitleButton::skin: showSkinMenu(); break;
        case TitleButton::minimise:
            if (auto* peer = pages.getPeer())
                peer->setMinimised (! peer->isMinimised());
            break;
        case TitleButton::maximise: toggleMaximised(); break;
        case TitleButton::close: owner.confirmExit ("关闭按钮"_s); break;
    }
}

// Makes the window fill the screen. If it does so already, it shrinks to its smallest size, unless the screen is too narrow even for that.
void FrameActions::toggleMaximised()
{
    auto* window = pages.findParentComponentOfClass<juce::ResizableWindow>();
    auto* limits = window != nullptr ? window->getConstrainer() : nullptr;
    const auto* screen = platform::getMainScreen();
    if (limits == nullptr || screen == nullptr)
        return;

    const int smallestWidth = limits->getMinimumWidth(), smallestHeight = limits->getMinimumHeight();
    if (! window->isFullScreen())
        window->setFullScreen (true);
    else if (screen->userArea.getWidth() >= smallestWidth)
        window->setBounds (screen->userArea.withSizeKeepingCentre (smallestWidth, smallestHeight));          // this ends the full screen, too
    owner.getMenuBar().updateMaximiseButton();
}

void FrameActions::showSkinMenu()
{
    enum Choice { blackSkin = 1, whiteSkin = 2 };
    auto& manager = *CLookAndFeelMgr::getInstance();
    juce::PopupMenu menu;
    menu.addItem (blackSkin, "黑色风格"_s, true, manager.getStyle() == Skin::black);
    menu.addItem (whiteSkin, "白色风格"_s, true, manager.getStyle() == Skin::white);

    const auto button = owner.getMenuBar().getSkinButtonScreenBounds();
    menu.showMenuAsync (juce::PopupMenu::Options().withTargetScreenArea ({ button.getX(), button.getBottom(), 1, 1 }), [] (int choice)
    {
        if (choice != 0)                                 // 0: the menu was closed without a choice
            CLookAndFeelMgr::getInstance()->setStyle (choice == blackSkin ? Skin::black : Skin::white);
    });
}

// Shows how the security on show rose and fell in the past. The dialog opens once the menu with this entry has closed.
void FrameActions::showRiseFallHistory()
{
    if (const auto show = getWatchLists().showHistoryRiseFallDialog)
        juce::MessageManager::callAsync ([show, code = pages.getParamsOfShownPage().code] { show (code); });
}
