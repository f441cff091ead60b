#include "web/WebPanel.h"

#include <map>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/UserManager.h"
#include "constants/Product.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "shell/framework/Analysis.h"
#include "shell/framework/MainContent.h"
#include "shell/framework/WatchLists.h"
#include "web/BrowserPool.h"
#include "web/UrlTemplates.h"
#include "web/UserData.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/TabBars.h"

namespace
{
// A ranking has the same name whatever share is on show, and whether the user chose it ("user=1") or it opened by itself.
juce::String nameOfPage (const juce::String& url, const juce::String& code) { return url.replace ("#stock#", code).replace ("&user=0", "&user=1"); }

// Whether a page was left with choices that another user has made in it.
bool hasChoicesOfOtherUser (const juce::var& visit) { return visit["WebState"] != "" && visit["WebUser"] != CUserMgr::getInstance()->getUserName(); }

// The number by which a browser knows a key that means something to any web page, such as Page Down, alone or with Shift. 0: another key.
int findX11KeySymbol (const juce::KeyPress& key)
{
    static const std::map<int, int> numbers {
        { juce::KeyPress::downKey, 0xff54 },     { juce::KeyPress::upKey, 0xff52 },
        { juce::KeyPress::leftKey, 0xff51 },     { juce::KeyPress::rightKey, 0xff53 },
        { juce::KeyPress::homeKey, 0xff50 },     { juce::KeyPress::endKey, 0xff57 },
        { juce::KeyPress::pageDownKey, 0xff56 }, { juce::KeyPress::pageUpKey, 0xff55 },
        { juce::KeyPress::spaceKey, 0x20 },      { juce::KeyPress::tabKey, 0xff09 },
        { juce::KeyPress::returnKey, 0xff0d } };
    const bool hasOtherModifier = key.getModifiers().withoutFlags (juce::ModifierKeys::shiftModifier) != juce::ModifierKeys();
    const auto found = numbers.find (key.getKeyCode());
    if (hasOtherModifier || found == numbers.end())
        return 0;
    return found->second;
}

// Adds to an address what the page needs to look as the user has left it.
juce::String addState (const juce::String& address, const juce::String& state)
{
    return state.isEmpty() ? address : address.replaceFirstOccurrenceOf ("?", "?state=" + juce::URL::addEscapeChars (state, true) + "&");
}
}

Web_Component::Web_Component (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    if (params.code.isEmpty())
        params.code = DefaultStockCode;
    addAndMakeVisible (view);
    setWantsKeyboardFocus (true);

    browser = CWebComponentMgr::getInstance()->acquireBrowser();
    browser->listener = this;
    view.setBrowser (browser);
    marketData.browser = browser;
    watchListCallback = getWatchLists().changed.subscribe ([this] (WatchListChange, const GroupName& group, const GroupName&)
    {
        if (group.text == getDefaultGroup().text)
            watchListChanged();
    });
}

Web_Component::~Web_Component()
{
    marketData.cancelRequests();
    endUsageRecord();
    view.setBrowser (nullptr);
    if (auto* pool = CWebComponentMgr::getInstance())
        pool->releaseBrowser (*browser);
}

void Web_Component::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    minimizeMode = settings["minimizeButton"] ? notMinimized : noMinimizeButton;
    urlTemplate = settings["url"].toString();
    pageTitle = settings["pageTitle"].toString();
    tabUrls.addArray (readTexts (settings["url_list"]));
    showPage();
}

void Web_Component::setUrlTemplate (const juce::String& newUrl)
{
    if (newUrl.isEmpty())
        return;
    urlTemplate = newUrl;
    showPage();
}

// Shows the web page of this panel: now, or as soon as the panel can be seen.
void Web_Component::showPage (Loading loading)
{
    mustShowPageLater = ! isShowing();
    if (mustShowPageLater || urlTemplate.isEmpty())
        return;

    // The address can contain the code of the share that the page is about.
    const auto address = expandUrl (urlTemplate, params.code);

    // A page that is open already stays as it is, unless the caller wants the page to be loaded again.
    const bool isOpenAlready = address == shownAddress;
    if (! isOpenAlready || loading == loadAlways)
        loadPage (address, loading);

    // Remember who sees the page now. Even if the page has stayed open, another user may have signed in meanwhile.
    userOfPage = CUserMgr::getInstance()->getUserName();
}

// Loads the page with this address, scrolled to where the user left it last time. The state in which he left it is added to the address.
void Web_Component::loadPage (const juce::String& address, Loading loading)
{
    const auto lastVisit = findLastVisit();
    browser->setScrollPositionOfNextPage (lastVisit["WebPlace"]);
    stateKeptByPage = lastVisit["WebState"].toString();
    sendUserData (*browser);
    view.load (addState (address, stateKeptByPage), loading);
    dayOfPage = getBeijingDayNumber (dvex::marketTime());
    shownAddress = address;
}

// How the user left this page last time. Empty if the panel shows a page already, if he left another page, or if another user made choices there.
juce::var Web_Component::findLastVisit() const
{
    const bool isSamePage = stateToRestore["WebPage"] == nameOfPage (urlTemplate, params.code);
    if (isPageOpen() || ! isSamePage || hasChoicesOfOtherUser (stateToRestore))
        return {};
    return stateToRestore;
}

// Pages with figures of the day load again when another day has begun.
void Web_Component::reloadData()
{
    const auto today = getBeijingDayNumber (dvex::marketTime());
    const bool hasFiguresOfDay = urlTemplate.contains ("#newEachDay#");
    if (! hasFiguresOfDay || ! isPageOpen() || dayOfPage == today)
        return;
    dayOfPage = today;
    browser->reloadForNewDay();
}

// Addresses name the skin, but the browser changes it in the page that is open, which may be an article behind this address.
void Web_Component::lookAndFeelChanged()
{
    const auto style = "style=" + CLookAndFeelMgr::getInstance()->getStyleName();
    shownAddress = shownAddress.replace ("style=black", style).replace ("style=white", style);
}

// Reacts to what happens in the browser, or does what the web page asks for, unless the user is leaving this panel.
void Web_Component::hostMessageArrived (const HostMessage& message)
{
    if (isUserLeaving)
        return;
    view.hostMessageArrived (message);
    if (message.text == page_events::loading)
        forgetFormerPage();
    else if (message.text == page_events::visible)
    {
        newPageShown();
        letUserType();
    }
    else if (message.text == page_events::closeRequested)
        leave();
    else
        handlePageRequest (message.text);
}

void Web_Component::letUserType() { platform::DesktopWindows::sendKeysToFocusedPart (*this); }

void Web_Component::forgetFormerPage()
{
    hasPressedEscape = false;
    isLinkMarked = false;
    marketData.cancelRequests();
}

// After a click into the page, no link is marked there. The panel gets the keyboard, unless the click has opened another window.
void Web_Component::pageClicked()
{
    isLinkMarked = false;
    const bool isWindowActive = getPeer() != nullptr && getPeer()->isFocused();
    if (isWindowActive)
        grabKeyboardFocus();
}

// Tab may have marked a link in the page. Without the keyboard, the user can't open this link any more.
void Web_Component::focusLost (FocusChangeType)
{
    if (! isLinkMarked)
        return;
    isLinkMarked = false;
    browser->unmarkLink();
}

// Leads the user back to where he came from. A page beside the main one can do this only if he has pressed Escape in it.
void Web_Component::leave()
{
    const bool mayLeave = isMainModule || hasPressedEscape;
    hasPressedEscape = false;
    if (! mayLeave || findMainContentComponent (*this) == nullptr)
        return;
    isUserLeaving = true;
    callLater (*this, [this] { goBackInMainWindow(); });
}

// The user is leaving this panel (isUserLeaving). This leads him back to what the main window showed before.
void Web_Component::goBackInMainWindow()
{
    // Going back destroys this panel, and `thisPanel` becomes null.
    const SafePointer thisPanel (this);
    if (auto* main = findMainContentComponent (*this))
        main->goBack();

    // If there was nothing to go back to, the panel still exists, and the user stays here.
    if (thisPanel != nullptr)
        isUserLeaving = false;
}

void Web_Component::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::stockChosen))
        showChosenStock (command);
    else if (command.is (HubCommand::userChanged))
        userChanged();
}

// The user has chosen a security in another panel. The command may also hold the address of a page about this security.
void Web_Component::showChosenStock (const ComponentCommand& command)
{
    rememberSourceList (command);
    const auto givenUrl = command.get ("extend")["ex_URL"].toString();
    if (givenUrl.isNotEmpty())
        urlTemplate = givenUrl;
    params.code = command.getText ("Code");
    showPage();
}

// The user or his data have changed. The web page in this panel is told, and usually loads again.
void Web_Component::userChanged()
{
    sendUserData (*browser);

    // On a page with news, the user may be reading an article, which should stay open. So a page with news is loaded
    // again only if the new user needs another address, for instance because the address lists the stocks he follows.
    if (mayArticleBeOpen())
        return showPage (loadUnlessShown);

    // leavePage() keeps the user's place in the page, so that he finds it again after loading.
    leavePage();
    showPage (loadAlways);
}

// Leaves the page, and remembers the user's place there for when the page loads again.
void Web_Component::leavePage()
{
    if (isPageOpen())
        stateToRestore = getPageState();
    shownAddress.clear();
}

// The watch list, a list of shares that the user follows, has changed or has just been loaded. The web page gets the
// codes of these shares.
void Web_Component::watchListChanged()
{
    browser->sendClientData (getWatchListCodes());

    // The address of a news page also has these codes. If the page was loaded without them, it is loaded again.
    const bool isNewsWithoutCodes = shownAddress.contains ("codes=&");
    if (isNewsWithoutCodes)
        showPage();
}

// Shows the page about another security. If this is the main panel of its page, the other panels follow.
void Web_Component::setStockCode (const juce::String& code)
{
    if (code.isEmpty() || code == params.code)
        return;
    params.code = code;
    showPage();
    if (isMainModule)
        setStockLinkage (code);
}

juce::String Web_Component::getStockName() const { return findName (params.code); }

void Web_Component::tabChanged (const TabEvent& tab)
{
    if (tab.isMinimizeButton())
    {
        minimizeMode = minimizeMode == minimized ? notMinimized : minimized;
        if (container != nullptr)
            container->onPanelLayoutChanged();
    }
    else if (juce::isPositiveAndBelow (tab.index, tabUrls.size()))
        setUrlTemplate (tabUrls[tab.index]);
}

// Notes how the user leaves the web page, so that he finds it like this when he comes back.
juce::var Web_Component::getPageState() const
{
    if (! isPageOpen())
        return {};

    // WebPlace: how far down the page is scrolled. WebState: what the user has chosen in the page, as the page wrote
    // it. WebUser: who he is, because another user doesn't get these choices.
    return makeObject ({ { "WebPage", nameOfPage (urlTemplate, params.code) }, { "WebPlace", browser->getScrollPosition() },
                         { "WebState", stateKeptByPage }, { "WebUser", userOfPage } });
}

// Where a key leads in a list of shares: Page Down to the next share, Page Up to the previous one, other keys nowhere.
static int getStepInList (const juce::KeyPress& key)
{
    if (key.isKeyCode (juce::KeyPress::pageDownKey))
        return 1;
    return key.isKeyCode (juce::KeyPress::pageUpKey) ? -1 : 0;
}

// Does what a key means in this panel. Returns false if the key has no use here.
bool Web_Component::keyPressed (const juce::KeyPress& key)
{
    const int step = getStepInList (key);
    if (step != 0 && isAboutStock())
        return showNeighbourStock (step);

    const bool isCopyKey = key == juce::KeyPress ('c', juce::ModifierKeys::commandModifier, 0);
    if (isForPage (key))
        sendToPage (key);
    else if (key.isKeyCode (juce::KeyPress::escapeKey) && canLeavePage())
        goBackByEscape();
    else if (isCopyKey)
        browser->copy();
    else if (key.isKeyCode (juce::KeyPress::returnKey) && hasFieldsToTypeIn())
        browser->grabKeyboardFocus();
    else
        return false;
    return true;
}

// The user has pressed Escape, which leads back to the web page that this panel showed before.
void Web_Component::goBackByEscape()
{
    // If there is no earlier web page, the browser asks the panel to close. The panel may refuse this to a web page,
    // but not to the user. So the panel notes that he has pressed Escape.
    hasPressedEscape = true;
    browser->goBack();
}

// Shows the page about the next or previous share of the list. Only the main panel does this.
bool Web_Component::showNeighbourStock (int step)
{
    if (! isMainModule)
        return false;
    setStockCode (getNeighbourStock (params, step));
    return true;
}

// Gives a key to the web page. Tab marks the next link there, and Shift with Tab the previous one.
void Web_Component::sendToPage (const juce::KeyPress& key)
{
    if (key.isKeyCode (juce::KeyPress::tabKey))
        isLinkMarked = true;
    browser->pressKey (findX11KeySymbol (key), key.getModifiers().isShiftDown());
}

bool Web_Component::isAboutStock() const { return urlTemplate.contains ("#stock#") || findParentComponentOfClass<AnalysisComponent>() != nullptr; }

// A list, such as news or a ranking: a line of it is always marked.
bool Web_Component::isList() const { return urlTemplate.contains ("#takesReturn#") || (isMainModule && ! isAboutStock()); }

// Whether a key has an effect in the web page.
bool Web_Component::isForPage (const juce::KeyPress& key) const
{
    const bool isKeyOfWebPages = findX11KeySymbol (key) != 0;
    if (! isKeyOfWebPages || ! view.isLoaded())
        return false;
    if (key.isKeyCode (juce::KeyPress::tabKey))
        return canMarkLink();
    if (key.isKeyCode (juce::KeyPress::returnKey))
        return canOpenLink();
    return true;
}

// Whether the page is a list with a marked line, which the Return key opens.
bool Web_Component::isListLineMarked() const { return urlTemplate.contains ("#takesReturn#") || (isList() && ! returnLeadsToFields); }

void Web_Component::resized()
{
    const auto area = placeTabBarAndGetRest();
    view.setBounds (minimizeMode == minimized ? area.withHeight (0) : area);
}

// The user has chosen a share in the web page. The panels beside the page, such as charts, then show the share, too,
// unless the page is a list.
void Web_Component::setStockLinkage (const juce::String& code)
{
    // In a list, such as a ranking, the user has only marked the share. The other panels stay as they are.
    if (isList())
    {
        params.code = code;
        return;
    }

    // A page about a single share has switched to the chosen one by itself, and needn't be loaded again for this share.
    if (hasPageSwitchedTo (code))
        rememberPageSwitchTo (code);
    showInOtherPanels (code);
}

void Web_Component::showInOtherPanels (const juce::String& code)
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .nameOfList = params.sourceLinkage, .kindOfList = params.typeLinkage });
}

// Remembers that the web page already shows another share, so that the page isn't loaded again for this share.
void Web_Component::rememberPageSwitchTo (const juce::String& code)
{
    if (! params.stockList.contains (code))
        params = {};                                     // Page Down can't go on in a list without this share.
    params.code = code;
    shownAddress = expandUrl (urlTemplate, code);
}

// Whether the user has chosen another share in the page. While the panel is hidden, its page may still be about the former share.
bool Web_Component::hasPageSwitchedTo (const juce::String& code) const
{
    return isMainModule && urlTemplate.contains ("#stock#") && code != params.code && ! mustShowPageLater;
}

// Shows the share or sector in the chart beside the page, so that the page stays open. False: there is no chart beside the page.
bool Web_Component::showInChartBeside (StockView chart, const juce::String& code)
{
    const bool isBesideChart = findParentComponentOfClass<AnalysisComponent>() != nullptr;
    if (code.isEmpty() || ! isBesideChart)
        return false;
    setStockLinkage (code);                              // tells the other panels which share was chosen
    openStockDetail (chart, code);                       // switches the chart, and leaves this page open
    return true;
}

void Web_Component::toKPage (const juce::String& code, const juce::StringArray& codes)
{
    if (! showInChartBeside (StockView::kLine, code))
        Web_Base::toKPage (code, codes);
}

void Web_Component::toTimePage (const juce::String& code, const juce::StringArray& codes)
{
    if (! showInChartBeside (StockView::minute, code) && code.isNotEmpty())
        openStockMinute ({ .sender = "Web_Component", .params = { .code = code, .stockList = codes }, .openedFrom = { getPageTitle() } });
}

// The page tells its title. The title of a page's main panel is also that of the tab in the main window.
void Web_Component::setBrowserTitle (const juce::String& title)
{
    pageTitle = title;
    auto* main = findMainContentComponent (*this);
    if (main != nullptr && isMainModule)
        main->setCurrentTabTitle (title);
}
