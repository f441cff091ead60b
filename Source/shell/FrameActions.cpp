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
#include "shell/framework/WatchLists.h"
#include "stock/StockDetail.h"
#include "web/WebWindows.h"
#include "widgets/Bubble.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
const char* const mainContentName = "MAINCOMPONENT";

// Not for visitors, whatever their rights say.
constexpr ConstantText signedInOnly[] { "自选股同列", "精品讲堂", "热点聚焦", "机构调研", "特色指标选股", "一箭三雕", "观点直播", "我的账户" };

// Pages with the charts of several securities: of the list on show, or of a watch list.
constexpr ConstantText listChartPages[] { "min4.json", "min9.json" }, watchListChartPages[] { "mystock4.json", "mystock9.json" };

// Indicators of money flows. Their menu entries open the K-line chart even if a formula is missing.
constexpr ConstantText fundIndicators[] { "资金博弈", "资金雷达", "主力资金" };

// The titles of a menu entry and of all menus above it, the uppermost first.
juce::StringArray titlesOf (const FrameActions::MenuPath& path)
{
    juce::StringArray menuTitles;
    for (auto entry = path.rbegin(); entry != path.rend(); ++entry)
        menuTitles.add (entry->menu_name);
    return menuTitles;
}

// Records for statistics that the user has chosen this menu entry.
void recordChoice (const stMenuItem& entry, const FrameActions::MenuPath& path, const juce::String& menu)
{
    const auto menuAbove = path.size() > 1 ? path[1].menu_name : juce::String();
    reportElementClick ({ .page = "PC首页"_s, .element = entry.menu_name, .firstModule = menu, .secondModule = menuAbove });
}

void openInMainWindow (const juce::String& address, const juce::String& title)
{
    openWebPage ({ .url = address, .title = title, .sender = "MainComponent" });
}

void openInOwnWindow (const juce::String& address, const juce::String& title)
{
    WebDialog::getInstance()->showUrl (address, BaseAddress::none, title);
}

// The stock page, which is on show, keeps its security and changes to another chart with this indicator.
void changeChart (StockView chart, int period, const juce::String& indicator) { openStockDetail (chart, {}, makeKChartParams (period, indicator)); }

// The manual has an edition for each paid level, such as help03.pdf. All others read help0.pdf.
juce::String manualOfLevel (int level)
{
    const int edition = editionOfLevel (level);
    return "#addr#/help/help0" + (edition > 0 ? juce::String (edition) : juce::String()) + ".pdf";
}
}

// Tells whether the current user has the right to see a page, which depends on his account. Only the pages in the
// navigation bar, which `NavigationPageTable` lists, can need a right.
static bool hasRightToPage (const juce::String& file)
{
    const auto* entry = findRow (NavigationPageTable, &stNavigationPage::page, file);
    if (entry == nullptr)
        return true;

    // getFunctions() is empty until the server has sent the user's rights. Until then, no page is refused.
    const auto& rights = *Function_Mgr::getInstance();
    return rights.checkPermission (entry->id) == FunctionRight::usable || rights.getFunctions().empty();
}

// Whether the current user may see a page. A page inside another one is open to him if the outer page is.
bool maySeePage (const juce::String& file)
{
    const auto* page = findRow (PageFileTitles, &stPageFileTitle::page, file);
    const bool isOpenToEverybody = page == nullptr || isStockDetailPage (file);
    if (isOpenToEverybody)
        return true;
    const auto& outerPage = page->owner;
    if (outerPage.isNotEmpty())
        return maySeePage (outerPage);
    const bool mustSignIn = CUserMgr::getInstance()->isVisitor() && isOneOf (page->title, signedInOnly);
    return ! mustSignIn && hasRightToPage (file);
}

// Whether the user may open what a menu entry stands for. If a visitor may not, he is asked to sign in.
bool FrameActions::mayOpen (const stMenuItem& entry)
{
    const bool isVisitor = CUserMgr::getInstance()->isVisitor();
    const bool hasRight = Function_Mgr::getInstance()->checkPermission (entry.funcid) != FunctionRight::notUsable;
    const bool mustSignIn = isVisitor && isOneOf (entry.menu_name, signedInOnly);
    if (hasRight && ! mustSignIn && maySeePage (entry.page_name))
        return true;
    if (isVisitor)
        owner.showLoginWindow ({ .source = entry.menu_name, .showHomePage = false });
    return false;
}

// Does what an entry of the menu bar stands for. The path is empty if the user has typed the entry's shortcut instead of opening the menu.
void FrameActions::runMenuEntry (const stMenuItem& entry, const MenuPath& path)
{
    if (! path.empty())
        recordChoice (entry, path, "顶部导航"_s);
    if (! mayOpen (entry))
        return;
    if (entry.page_name.isNotEmpty())
        openEntryPage (entry, titlesOf (path));
    else
        runEntryAction (entry, path);
}

// The user's first watch list, beginning with its first security.
static ComponentParams firstWatchList()
{
    const auto group = getDefaultGroup();
    const auto codes = getStocksOfGroup (group);
    if (codes.isEmpty())
        return {};
    return { .code = codes[0], .sourceLinkage = group.text, .typeLinkage = ComponentParams::watchListGroup, .stockList = codes };
}

static ComponentParams membersOfSector (const juce::String& sector)
{
    ComponentParams list;
    for (const auto& member : findBlock (sector).members)
        list.stockList.add (member);
    return list;
}

static bool isShare (const juce::String& code)
{
    const auto security = findSecurity (code);
    return ! security.code.empty() && ! security.isIndex();
}

// A page about a single share begins with the share on show, or else with the first share of the sector on show or of the user's watch list.
static ComponentParams findShareToBeginWith (const ComponentParams& shown)
{
    if (isShare (shown.code))
        return shown;
    const bool isSector = shown.code.startsWith ("QZ");
    auto params = isSector ? membersOfSector (shown.code) : firstWatchList();
    const auto firstShare = std::ranges::find_if (params.stockList, isShare);
    if (firstShare == params.stockList.end())
        return {};
    params.code = *firstShare;
    return params;
}

// The view of the stock page that a menu entry names as its page. None: the entry has a real page.
static std::optional<StockView> findStockView (const juce::String& page)
{
    static constexpr std::pair<ConstantText, StockView> views[]
    {
        { "min.json", StockView::minute }, { "kline.json", StockView::kLine }, { "timedetail.json", StockView::ticks },
        { "pricedetail.json", StockView::priceVolume }, { "mult_period.json", StockView::multiPeriod },
    };
    for (const auto& [name, view] : views)
        if (name == page)
            return view;
    return {};
}

// Makes the stock page show the article at this address, if there is one.
static juce::var withArticle (const juce::String& address)
{
    return address.isNotEmpty() ? makeObject ({ { "ex_URL", address } }) : juce::var();
}

// Opens what a menu entry names: a view of the stock page, the charts of the watch list, or another page. `extend` may be an article's address.
void FrameActions::openEntryPage (const stMenuItem& entry, const juce::StringArray& menuTitles)
{
    const auto& page = entry.page_name;
    if (const auto stockView = findStockView (page))
        showStockView (*stockView, entry.page_stock, menuTitles);
    else if (isOneOf (page, watchListChartPages))
        openWatchListCharts (page, menuTitles);
    else
        pages.openPage ({ .file = page, .params = chooseParams (entry), .openingOptions = withArticle (entry.extend), .openedFrom = menuTitles });
}

// Reads what a menu entry wants its page to show: a security, such as a share (`page_stock`), or a list (`page_block`).
static ComponentParams readParams (const stMenuItem& entry)
{
    ComponentParams params { .code = entry.page_stock, .sourceLinkage = entry.page_block };

    // Some pages belong to a promotion, called an activity or event. `eventLevel` is its number in the menu file, for
    // which the server has an id.
    if (entry.eventLevel > 0)
        params.extend = makeObject ({ { "eventId", Activities::getInstance()->getEventId (entry.eventLevel) } });
    return params;
}

// Chooses what a page shows when it opens from a menu: the same share or list as the page on show now, or what the menu
// entry names.
ComponentParams FrameActions::chooseParams (const stMenuItem& entry) const
{
    // The diagnosis page examines a single share. If the page on show is about something else, a share has to be found.
    const auto& page = entry.page_name;
    const bool isDiagnosisPage = page == "diagnose_stock.json";
    if (isDiagnosisPage)
        return findShareToBeginWith (pages.getParamsOfShownPage());

    // The stock page, and pages with the charts of several shares, go on with the share or list that is on show now.
    // Any other page shows what the menu entry names.
    const bool keepsWhatIsShown = isStockDetailPage (page) || isOneOf (page, listChartPages);
    return keepsWhatIsShown ? pages.getParamsOfShownPage() : readParams (entry);
}

// The page on show changes to something else. Statistics count this as a new visit of the page, to which these menus have led the user.
void FrameActions::recordNewVisit (const juce::StringArray& menuTitles) { pages.getContent().changePage (menuTitles); }

// Shows a view of the stock page, such as a chart. This page is about a single security: a share or a stock index. If
// `code` is empty, it is the same security as on the present page.
void FrameActions::showStockView (StockView view, const juce::String& code, const juce::StringArray& menuTitles)
{
    // If the stock page is on show and keeps its security, only the view changes. Statistics count this as a new visit.
    const bool keepsSecurity = code.isEmpty();
    if (keepsSecurity && pages.isStockPageShown())
    {
        recordNewVisit (menuTitles);
        return openStockDetail (view);
    }

    // Otherwise, the stock page opens anew. "DetailType" tells the page the number of the view.
    const auto params = keepsSecurity ? pages.getParamsOfShownPage() : ComponentParams { .code = code };
    const auto viewToOpen = makeObject ({ { "DetailType", static_cast<int> (view) } });
    openStockDetailPage ({ .sender = mainContentName, .params = params, .openedFrom = menuTitles }, viewToOpen);
}

// Shows the charts of several shares side by side: those of the watch list on show, or of the user's first watch list.
void FrameActions::openWatchListCharts (const juce::String& page, const juce::StringArray& menuTitles)
{
    const bool isWatchListShown = isMyStockPage (pages.getCurrentFile());
    const auto params = isWatchListShown ? pages.getParamsOfShownPage() : firstWatchList();
    if (params.stockList.isEmpty())
        showBubble ("暂无自选股"_s);
    else
        pages.openPage ({ .file = page, .params = params, .openedFrom = menuTitles });
}

// The manual as a video. The window that shows this address replaces #addr# by our server, and #level# by the number of
// the user's edition.
static constexpr auto videoManual = "#addr#/helpvideo?pid=#level#";

// The user has chosen a menu entry that names no page file. Does what the entry says: opens a dialog or a web page, or
// shows an indicator in a chart, for instance.
void FrameActions::runEntryAction (const stMenuItem& entry, const MenuPath& path)
{
    // The navigation bar has this entry, too. Statistics also count it as chosen there.
    const auto& title = entry.menu_name;
    if (title == "蓝粉买点"_s)
        return runNavigationEntry (entry, path);

    const std::pair<ConstantText, std::function<void()>> actions[]
    {
        { "投资者教育", [&] { openInMainWindow (CompanySiteUrl, title); } },
        { "法律声明", [&] { openInMainWindow (LawPageTemplate, title); } },
        { "免责声明", [&] { openInMainWindow (DisclaimerPageTemplate, title); } },
        { "开户", [&] { openInMainWindow (OpenAccountPageTemplate, title); } },
        { "意见反馈", [&] { openInOwnWindow (FeedbackPageTemplate, title); } },
        { "每日特刊", [&] { openInOwnWindow (DailySpecialPageTemplate, title); } },
        { "修改密码", [] { showChangePasswordDialog ("系统菜单"_s); } },
        { "文字版", [] { openInOwnWindow (manualOfLevel (CUserMgr::getInstance()->getUserLevel()), "文字版说明书"_s); } },
        { "视频版", [] { openInOwnWindow (videoManual, "视频版说明书"_s); } },
        { "系统设置", showSystemSettings },
        { "关于塔恩维克", [] { showAboutDialog(); } },
        { "客服", [this] { serviceWindow = showServiceDialog(); } },
        { "客服服务", [this] { serviceWindow = showServiceDialog(); } },
        { "检查更新", [] { CUpgrade::getInstance()->checkForUpdate (true); } },
        { "网络检测", [] { showNetCheck(); } },
        { "公式管理器", [this] { formulas.openFormulaManager(); } },
        { "历史涨跌统计", [this] { showRiseFallHistory(); } },
        { "网络切换", switchNetwork },
        { "退出系统", [&] { owner.confirmExit(); } },
        { "退出登录", [] { confirmLogout(); } },
    };

    for (const auto& [name, action] : actions)
        if (name == title)
            return action();

    // Any other title names an indicator, such as a curve in a chart.
    showIndicatorOf (title, titlesOf (path));
}

// Shows the indicator, or the group of indicators, that a menu entry names: curves or marks in a chart that are
// calculated from the prices, for instance. If the program has none of this name, a short message says so. The usage
// records note `menuTitles`: the menus that have led the user here.
void FrameActions::showIndicatorOf (const juce::String& title, const juce::StringArray& menuTitles)
{
    // Two indicators belong to the minute chart, which knows them by short names.
    if (title == "资金流入"_s)
        return showMinuteIndicator ("FIFLOW", menuTitles);
    if (title == "分时冲关"_s)
        return showMinuteIndicator ("STZF", menuTitles);

    // All other indicators belong to the K-line chart, which has a bar for each day, for instance. The formulas in
    // `store` calculate them. The chart opens for those in `fundIndicators` even if their formulas are missing.
    const auto& store = *CFormulaMgr::getInstance();
    const auto name = title.toStdString();
    if (isOneOf (title, fundIndicators) || store.isListedFormula (name) || store.hasGroup (name))
        showIndicator (title, menuTitles);
    else
        showBubble (title + "：当前版本暂未提供"_s);
}

// Shows an indicator, or a group of them, on the K-line chart. This chart has a bar with the prices of each day, for
// instance, and an indicator adds curves or marks that are calculated from them.
void FrameActions::showIndicator (const juce::String& name, const juce::StringArray& menuTitles)
{
    // The name 小时策略 means "hourly strategy": this indicator is made for bars of an hour.
    const int barPeriod = name == "小时策略"_s ? hourBars : dayBars;

    // The chart is a view of the stock page. If this page isn't on show, it opens with the present security.
    if (! pages.isStockPageShown())
        return openStockKLine ({ .sender = mainContentName, .params = pages.getParamsOfShownPage(), .openedFrom = menuTitles },
                               makeKChartParams (barPeriod, name));

    // The stock page stays open. The usage records still count the choice of an indicator as a new visit of the page.
    recordNewVisit (menuTitles);

    // If the K-line chart is on show already, it gets the indicator, but keeps the length of its bars.
    if (pages.getStockView() == StockView::kLine)
        postShowFormulaCommand (name);
    else
        changeChart (StockView::kLine, barPeriod, name);
}

// Shows an indicator on the minute chart, which has the price of each minute. An indicator adds curves or marks that
// are calculated from the trades.
void FrameActions::showMinuteIndicator (const juce::String& formula, const juce::StringArray& menuTitles)
{
    // The chart is a view of the stock page. If this page isn't on show, it opens with the present security.
    if (! pages.isStockPageShown())
        return openStockMinute ({ .sender = mainContentName, .params = pages.getParamsOfShownPage(), .openedFrom = menuTitles }, formula);

    // The stock page stays open. The usage records still count the choice of an indicator as a new visit of the page.
    recordNewVisit (menuTitles);

    // If the minute chart is on show already, it only gets the indicator. Otherwise, it replaces another view.
    auto* stockPage = dynamic_cast<Stock_Detail*> (pages.getMainPanel());
    if (stockPage != nullptr && pages.getStockView() == StockView::minute)
        stockPage->showMinuteFormula (formula);
    else
        changeChart (StockView::minute, minuteBars, formula);
}

// Whether a page is open in front, so that it needn't open again. The stock page must, as it may have to show another article.
static bool isShownAlready (const PageHost& pages, const juce::String& page)
{
    return page.isNotEmpty() && pages.isShowing (page) && ! isStockDetailPage (page);
}

// Does what an entry of the navigation bar stands for: it opens a page or a window, or shows an indicator.
void FrameActions::runNavigationEntry (const stMenuItem& entry, const MenuPath& path)
{
    recordChoice (entry, path, "快捷功能"_s);
    if (! mayOpen (entry) || isShownAlready (pages, entry.page_name))
        return;
    const auto& title = entry.menu_name;
    if (entry.page_name.isNotEmpty())
        openEntryPage (entry, titlesOf (path));
    else if (title == "成长"_s)
        owner.openUserCenter ({});
    else if (title == "每日特刊"_s)
        openInOwnWindow (DailySpecialPageTemplate, title);
    else
        showIndicatorOf (title, titlesOf (path));
}

void FrameActions::runTitleButton (TitleButton button)
{
    auto& menu = owner.getMenuBar();
    switch (button)
    {
        case TitleButton::webSite: openInBrowserOrDialog (HomeSiteUrl); break;
        case TitleButton::back: keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)); break;
        case TitleButton::marketingLink:
            openInMainWindow (urlDecode (menu.getMarketingLinkUrl()), "活动详情"_s);
            trackAdClick ({ .sourcePage = "顶部导航"_s, .title = menu.getMarketingLinkText(), .position = "顶部导航"_s, .type = "广告位"_s });
            break;
        case TitleButton::messages: openInMainWindow (MessagePageTemplate, "消息中心"_s); break;
        case TitleButton::userName: owner.openUrlWithToken ({}); break;          // the first page of 用户中心
        case TitleButton::login: owner.showLoginWindow ({ .source = "主菜单"_s, .showHomePage = false }); break;
        case TitleButton::skin: showSkinMenu(); break;
        case TitleButton::minimise:
            if (auto* window = pages.getPeer())
                window->setMinimised (true);
            break;
        case TitleButton::maximise: toggleMaximised(); break;
        case TitleButton::close: owner.confirmExit(); break;
    }
}

// Makes the main window fill the screen. If it does so already, it shrinks to its smallest size.
void FrameActions::toggleMaximised()
{
    // `limits` say how small the window may get.
    auto* window = pages.findParentComponentOfClass<juce::ResizableWindow>();
    auto* limits = window != nullptr ? window->getConstrainer() : nullptr;
    const auto* screen = platform::getMainScreen();
    if (limits == nullptr || screen == nullptr)
        return;

    // The window only shrinks if its smallest size isn't wider than the screen. Its height isn't checked.
    const int smallestWidth = limits->getMinimumWidth(), smallestHeight = limits->getMinimumHeight();
    const bool canShrink = smallestWidth <= screen->userArea.getWidth();
    if (! window->isFullScreen())
        window->setFullScreen (true);
    else if (canShrink)
        window->setBounds (screen->userArea.withSizeKeepingCentre (smallestWidth, smallestHeight));

    // The button for this has a picture of what the next click will do.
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
    const juce::Rectangle<int> belowButton { button.getX(), button.getBottom(), 1, 1 };
    menu.showMenuAsync (juce::PopupMenu::Options().withTargetScreenArea (belowButton), [] (int choice)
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
