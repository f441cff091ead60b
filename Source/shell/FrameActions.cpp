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

// From the top of the menu down to the entry.
juce::StringArray namesOf (const FrameActions::MenuPath& path)
{
    juce::StringArray names;
    for (auto entry = path.rbegin(); entry != path.rend(); ++entry)
        names.add (entry->menu_name);
    return names;
}

void reportChoice (const stMenuItem& entry, const FrameActions::MenuPath& path, const juce::String& menu)
{
    reportElementClick ({ .page = "PC首页"_s, .element = entry.menu_name, .firstModule = menu,
                          .secondModule = path.size() > 1 ? path[1].menu_name : juce::String() });
}

// For the stock page, which opens the column beside it for the article.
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

// In a window of its own, apart from the pages.
void openWindow (const juce::String& address, const juce::String& title) { WebDialog::getInstance()->showUrl (address, BaseAddress::none, title); }

void tellMissing (const juce::String& title) { showBubble (title + "：当前版本暂未提供"_s); }

// The manual has one edition for each paid level.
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

// The stock page is open to everybody, whatever article an entry of the menu shows there.
bool isPageAllowed (const juce::String& file)
{
    const auto* page = findRow (PageFileTitles, &stPageFileTitle::page, file);
    if (page == nullptr || isStockDetailPage (file))
        return true;
    if (page->owner.isNotEmpty())
        return isPageAllowed (page->owner);
    const auto* entry = findRow (NavigationPageTable, &stNavigationPage::page, file);
    const auto& rights = *Function_Mgr::getInstance();
    const bool refused = entry != nullptr && rights.checkPermission (entry->id) != FunctionRight::usable
                         && ! rights.getFunctions().empty();                     // empty: not known yet
    return ! refused && ! (CUserMgr::getInstance()->isVisitor() && contains (signedInOnly, page->title));
}

//======================================================================================================================
// False: the user has no right to the entry. A visitor is asked to sign in.
bool FrameActions::mayOpen (const stMenuItem& entry)
{
    const bool visitor = CUserMgr::getInstance()->isVisitor();
    const bool refused = Function_Mgr::getInstance()->checkPermission (entry.funcid) == FunctionRight::notUsable;
    if (! refused && ! (visitor && contains (signedInOnly, entry.menu_name)) && isPageAllowed (entry.page_name))
        return true;
    if (visitor)
        owner.showLoginWindow ({ .source = entry.menu_name, .backToHome = false });
    return false;
}

void FrameActions::runMenuEntry (const stMenuItem& entry, const MenuPath& path)
{
    if (! path.empty())
        reportChoice (entry, path, "顶部导航"_s);
    if (! mayOpen (entry))
        return;
    if (entry.page_name.isNotEmpty())
        openEntryPage (entry, namesOf (path));
    else
        runEntryAction (entry, path);
}

static ComponentParams defaultWatchList()
{
    const GroupName group (getMyStockGroupName());
    const auto codes = getWatchLists().getGroupStocks ? getWatchLists().getGroupStocks (group) : juce::StringArray();
    return { .code = codes[0], .sourceLinkage = group.text, .typeLinkage = ComponentParams::watchListGroup, .stockList = codes };
}

// For a page that is about a share: the one on show, else the first of the sector on show or of the watch list. None: the page chooses.
static ComponentParams shareInPlaceOf (const ComponentParams& shown)
{
    const auto isShare = [] (const juce::String& code)
    {
        const auto security = findSecurity (code);
        return ! security.code.empty() && ! security.isIndex();
    };
    if (isShare (shown.code))
        return shown;
    auto list = defaultWatchList();
    if (shown.code.startsWith ("QZ"))
    {
        list = {};
        for (const auto& member : findBlock (shown.code).members)
            list.stockList.add (member);
    }
    const auto found = std::ranges::find_if (list.stockList, isShare);
    if (found == list.stockList.end())
        return {};
    list.code = *found;
    return list;
}

void FrameActions::openEntryPage (const stMenuItem& entry, const juce::StringArray& names)
{
    const auto& page = entry.page_name;
    if (entry.page_stock.isEmpty() && isStockDetailPage (page))
        pages.openPage ({ .file = page, .params = pages.getShownParams(), .extend = articleAddress (entry), .openSource = names });
    else if (page.contains ("min4.json") || page.contains ("min9.json"))         // they begin with the share on show
        pages.openPage ({ .file = page, .params = pages.getShownParams(), .openSource = names });
    else if (page == "diagnose_stock.json")
        pages.openPage ({ .file = page, .params = shareInPlaceOf (pages.getShownParams()), .openSource = names });
    else if (page.contains ("mystock4.json") || page.contains ("mystock9.json"))
        openWatchedStocks (entry, names);
    else if (! openStockViewOf (entry, names))
    {
        ComponentParams params { .code = entry.page_stock, .sourceLinkage = entry.page_block };
        if (entry.eventLevel > 0)
            params.extend = makeObject ({ { "eventId", QZEvent_Mgr::getInstance()->getEventId (entry.eventLevel) } });
        pages.openPage ({ .file = page, .params = params, .openSource = names });
    }
}

// Entries that are views of the stock page: the page changes to the view when it is on show, else it opens with the view.
bool FrameActions::openStockViewOf (const stMenuItem& entry, const juce::StringArray& names)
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

        const auto code = view.view == StockView::minute ? entry.page_stock : juce::String();        // 上证指数 and 深证成指 name a security
        if (pages.getStockView() && code.isEmpty())
        {
            pages.getContent().changePage (names);
            openStockDetail (view.view);
        }
        else
        {
            view.open ({ .sender = mainContentName,
                         .params = code.isEmpty() ? pages.getShownParams() : ComponentParams { .code = code },
                         .openSource = names });
        }
        return true;
    }
    return false;
}

// Many securities side by side: those of the watch list on show, else of the default group.
void FrameActions::openWatchedStocks (const stMenuItem& entry, const juce::StringArray& names)
{
    auto params = pages.getShownParams();
    if (! isMyStockPage (pages.getCurrentFile()))
        params = defaultWatchList();
    if (! params.stockList.isEmpty())
        pages.openPage ({ .file = entry.page_name, .params = params, .openSource = names });
    else
        showBubble ("暂无自选股"_s);
}

//======================================================================================================================
void FrameActions::runEntryAction (const stMenuItem& entry, const MenuPath& path)
{
    const auto& title = entry.menu_name;
    const std::pair<ConstantText, std::function<void()>> actions[]
    {
        { "蓝粉买点", [&] { runNavigationEntry (entry, path); } },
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
        { "网络切换", [&] { switchNetwork (pages, true); } },
        { "退出系统", [&] { owner.confirmExit ("系统菜单"_s); } },
        { "退出登录", [] { confirmLogout(); } },
    };

    if (showFundIndicator (title, namesOf (path)))
        return;
    for (const auto& [name, run] : actions)
        if (name == title)
            return run();
    for (const auto& web : webEntries)
        if (web.name == title)
            return web.ownWindow ? openWindow (web.address, title) : openAddress (web.address, title);
    tellMissing (title);
}

bool FrameActions::showFundIndicator (const juce::String& title, const juce::StringArray& names)
{
    if (contains (fundIndicators, title))
        showIndicator (title, names);
    else if (title == "资金流入"_s)
        showMinuteIndicator ("FIFLOW", names);
    else
        return false;
    return true;
}

// On the K-line chart: the stock page on show changes to it, else the page opens with it.
void FrameActions::showIndicator (const juce::String& name, const juce::StringArray& names)
{
    const auto parameters = makeKChartParams (name == "小时策略"_s ? hourBars : dayBars, name);
    const auto shown = pages.getStockView();
    if (! shown)
    {
        openStockKLine ({ .sender = mainContentName, .params = pages.getShownParams(), .openSource = names }, parameters);
        return;
    }

    pages.getContent().changePage (names);
    if (shown != StockView::kLine)
        openStockDetail (StockView::kLine, {}, parameters);
    else if (CFormulaMgr::getInstance()->hasGroup (name.toStdString()))
        CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::formulasChanged).to ("KChart").set ("GroupName", name));
    else
        postShowFormulaCommand (name);
}

void FrameActions::showMinuteIndicator (const juce::String& formula, const juce::StringArray& names)
{
    if (const auto shown = pages.getStockView())
    {
        pages.getContent().changePage (names);
        if (auto* page = dynamic_cast<Stock_Detail*> (pages.getMainPanel()); page != nullptr && shown == StockView::minute)
            page->showMinuteFormula (formula);
        else
            openStockDetail (StockView::minute, {}, makeKChartParams (minuteBars, formula));
    }
    else
    {
        openStockMinute ({ .sender = mainContentName, .params = pages.getShownParams(), .openSource = names }, formula);
    }
}

void FrameActions::runNavigationEntry (const stMenuItem& entry, const MenuPath& path)
{
    const auto& title = entry.menu_name;
    const auto names = namesOf (path);
    reportChoice (entry, path, "快捷功能"_s);

    if (! mayOpen (entry))
        return;
    if (showFundIndicator (title, names))
        return;

    if (entry.page_name.isNotEmpty())
    {
        // The stock page opens anew for each article; any other page that is on show stays.
        if (isStockDetailPage (entry.page_name) || ! pages.isShowing (entry.page_name))
            openEntryPage (entry, names);
        return;
    }

    const auto& store = *CFormulaMgr::getInstance();
    if (title == "成长"_s)
        owner.openUserCenter ({});
    else if (title == "每日特刊"_s)
        openWindow (DailySpecialPageTemplate, title);
    else if (title == "分时冲关"_s)
        showMinuteIndicator ("STZF", names);
    else if (store.isListedFormula (title.toStdString()) || store.hasGroup (title.toStdString()))
        showIndicator (title, names);
    else
        tellMissing (title);
}

//======================================================================================================================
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
        case TitleButton::userName: owner.openUrlWithToken ({}); break;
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

void FrameActions::toggleMaximised()
{
    auto* window = pages.findParentComponentOfClass<juce::ResizableWindow>();
    auto* limits = window != nullptr ? window->getConstrainer() : nullptr;
    const auto* screen = platform::getMainScreen();
    if (limits == nullptr || screen == nullptr)
        return;
    if (! window->isFullScreen())
        window->setFullScreen (true);
    else if (screen->userArea.getWidth() >= limits->getMinimumWidth())
        window->setBounds (screen->userArea.withSizeKeepingCentre (limits->getMinimumWidth(), limits->getMinimumHeight()));      // in one step
    owner.getMenuBar().updateMaximiseButton();
}

void FrameActions::showSkinMenu()
{
    auto& manager = *CLookAndFeelMgr::getInstance();
    juce::PopupMenu menu;
    menu.addItem (1, "黑色风格"_s, true, manager.getStyle() == Skin::black);
    menu.addItem (2, "白色风格"_s, true, manager.getStyle() == Skin::white);

    const auto button = owner.getMenuBar().getSkinButtonScreenBounds();
    menu.showMenuAsync (juce::PopupMenu::Options().withTargetScreenArea ({ button.getX(), button.getBottom(), 1, 1 }), [] (int choice)
    {
        if (choice > 0)
            CLookAndFeelMgr::getInstance()->setStyle (choice == 1 ? Skin::black : Skin::white);
    });
}

// Of the security on show, once the menu is closed.
void FrameActions::showRiseFallHistory()
{
    if (const auto show = getWatchLists().showHistoryRiseFallDialog)
        juce::MessageManager::callAsync ([show, code = pages.getShownParams().code] { show (code); });
}
