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

// The program gives a web page those keys that mean something to any page, such as Page Down, alone or with Shift. This
// finds the number of such a key in the window system X11, by which the browser knows it. 0 stands for any other key.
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

    // The address can contain the code of the share that the page is about. A page that is open already isn't loaded
    // again, unless the caller wants that.
    const auto address = expandUrl (urlTemplate, params.code);
    if (loading == loadAlways || address != shownAddress)
        loadPage (address, loading);

    // When the page is left, the user's choices in it are stored with his name, so that no other user gets them.
    userOfPage = CUserMgr::getInstance()->getUserName();
}

// Loads the web page with this address, scrolled to where the user left it last time.
// The page may have left a text about its state, such as what he had chosen there. It gets this text in its address.
void Web_Component::loadPage (const juce::String& address, Loading loading)
{
    const auto lastVisit = findLastVisit();
    browser->setScrollPositionOfNextPage (lastVisit["WebPlace"]);
    stateKeptByPage = lastVisit["WebState"].toString();

    // The page may need to know who uses it as soon as it loads.
    sendUserData (*browser);
    view.load (addState (address, stateKeptByPage), loading);

    // These tell later whether the page has to be loaded again.
    dayOfPage = getBeijingDayNumber (dvex::marketTime());
    shownAddress = address;
}

// The panel shows a web page. A user who comes back to this page finds it as he left it, for instance scrolled as far.
// This returns what is known of his last visit. If the result is empty, the page begins anew.
juce::var Web_Component::findLastVisit() const
{
    // `stateToRestore` describes only the web page that the user saw last in this panel.
    const bool isSamePage = stateToRestore["WebPage"] == nameOfPage (urlTemplate, params.code);

    // While a page is open, the user doesn't come back to one, but goes on from there.
    if (isPageOpen() || ! isSamePage || hasChoicesOfOtherUser (stateToRestore))
        return {};
    return stateToRestore;
}

// A web page with figures of the day, such as prices, loads again when another day has begun at the exchange.
void Web_Component::reloadData()
{
    const auto today = getBeijingDayNumber (dvex::marketTime());

    // The addresses of such pages have this mark.
    const bool hasFiguresOfDay = urlTemplate.contains ("#newEachDay#");
    if (! hasFiguresOfDay || ! isPageOpen() || dayOfPage == today)
        return;
    dayOfPage = today;

    // If the user has gone on to an article from there, the article stays.
    browser->reloadForNewDay();
}

// Addresses name the skin, but the browser changes it in the page that is open, which may be an article behind this address.
void Web_Component::lookAndFeelChanged()
{
    const auto style = "style=" + CLookAndFeelMgr::getInstance()->getStyleName();
    shownAddress = shownAddress.replace ("style=black", style).replace ("style=white", style);
}

// The web page in this panel runs in a program of its own. That program sends messages: they tell how far the page has
// loaded (page_events), or pass on what the page asks for, such as to open a chart.
void Web_Component::hostMessageArrived (const HostMessage& message)
{
    // The panel is about to close, so nothing of this matters any more.
    if (isUserLeaving)
        return;

    // `view` shows the page as soon as there is something to see, or else a notice that it has failed.
    view.hostMessageArrived (message);

    // closeRequested comes, for instance, when the user presses Escape and there is no earlier web page to go back to.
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

// The user has clicked into the web page, at a place where he can't type. This panel, which contains the page, gets the
// keyboard, and passes the arrow keys, for example, on to the page.
void Web_Component::pageClicked()
{
    // The user can mark a link in the page by the Tab key. The click has ended that.
    isLinkMarked = false;

    // If the click has opened another window, that window keeps the keyboard.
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

// The user wants to leave the web page in this panel, or the web page itself asks to be closed. The main window then
// goes back to what it showed before.
void Web_Component::leave()
{
    // This closes all panels that the main window shows now. A web page may cause that by itself only in the main one
    // of them (isMainModule). In any other panel, the user must have pressed Escape.
    const bool mayLeave = isMainModule || hasPressedEscape;
    hasPressedEscape = false;
    if (! mayLeave || findMainContentComponent (*this) == nullptr)
        return;

    // Going back destroys this panel, so it must wait until the panel's own code has ended. Meanwhile, isUserLeaving
    // makes the panel ignore its web page.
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

// The user has chosen a security, such as a share, in another panel. This panel shows a web page about it.
void Web_Component::showChosenStock (const ComponentCommand& command)
{
    // With the list from which he has chosen it, Page Down can lead to the next security.
    rememberSourceList (command);

    // The command may name another web page than the panel has shown so far.
    const auto givenUrl = command.get ("extend")["ex_URL"].toString();
    if (givenUrl.isNotEmpty())
        urlTemplate = givenUrl;
    params.code = command.getText ("Code");
    showPage();
}

// Another user has signed in, or the user's data have changed, such as his name. The web page in this panel is told,
// and usually loads again.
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

// Shows the web page about another share. If this is the main panel on the screen, those beside it show the share, too.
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

// The web page gets the keys that scroll it or choose a link in it. Other keys are handled here. The result is false if
// the key has no use in this panel.
bool Web_Component::keyPressed (const juce::KeyPress& key)
{
    // If the page is about a share, Page Down and Page Up lead to the next and the previous share.
    const bool isPageDown = key.isKeyCode (juce::KeyPress::pageDownKey), isPageUp = key.isKeyCode (juce::KeyPress::pageUpKey);
    if (isAboutStock() && (isPageDown || isPageUp))
        return showNeighbourStock (isPageDown ? 1 : -1);

    if (isForPage (key))
        sendToPage (key);
    else if (key.isKeyCode (juce::KeyPress::escapeKey) && canLeavePage())
        goBackByEscape();
    else if (key == juce::KeyPress ('c', juce::ModifierKeys::commandModifier, 0))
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

// Gives a key to the web page. The Tab key marks the next link there, and with Shift the previous one.
void Web_Component::sendToPage (const juce::KeyPress& key)
{
    // While a link is marked, the Return key is for the page, too: it opens the link.
    if (key.isKeyCode (juce::KeyPress::tabKey))
        isLinkMarked = true;

    // The program that shows the page knows each key by its number in X11, the window system of the desktop.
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

// Called when the user marks or chooses a share in the web page. If the page is a list, such as a ranking, this panel
// only notes which share is marked. For any other page, the panels beside it, such as charts, show the share, too.
void Web_Component::setStockLinkage (const juce::String& code)
{
    if (isList())
    {
        params.code = code;
        return;
    }

    // A page about one share can switch to another share by itself. The panel notes that, as it would otherwise load
    // the page again for the new share.
    if (hasPageSwitchedTo (code))
        rememberPageSwitchTo (code);
    showInOtherPanels (code);
}

void Web_Component::showInOtherPanels (const juce::String& code)
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .nameOfList = params.sourceLinkage, .kindOfList = params.typeLinkage });
}

// The web page of this panel has switched to another share by itself. The panel notes which one it shows now.
void Web_Component::rememberPageSwitchTo (const juce::String& code)
{
    // Page Down leads through a list of shares. Without the new share in it, the list is of no more use.
    if (! params.stockList.contains (code))
        params = {};
    params.code = code;

    // By this address, showPage() knows that it needn't load the page again.
    shownAddress = expandUrl (urlTemplate, code);
}

// Whether the user has chosen another share in the page. While the panel is hidden, its page may still be about the former share.
bool Web_Component::hasPageSwitchedTo (const juce::String& code) const
{
    return isMainModule && urlTemplate.contains ("#stock#") && code != params.code && ! mustShowPageLater;
}

// A web page can stand beside a chart. If this one does, the chart shows the share or sector with this code, and the
// page stays open. The result is false if there is no chart beside the page.
bool Web_Component::showInChartBeside (StockView chart, const juce::String& code)
{
    const bool isBesideChart = findParentComponentOfClass<AnalysisComponent>() != nullptr;
    if (code.isEmpty() || ! isBesideChart)
        return false;

    // Tell the other panels which share was chosen, and then switch to the wanted kind of chart.
    setStockLinkage (code);
    openStockDetail (chart, code);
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

// The web page in this panel has told its title. A page of the main window may consist of several panels: the title of
// the main one (isMainModule) also appears on the tab of the page.
void Web_Component::setBrowserTitle (const juce::String& title)
{
    pageTitle = title;
    auto* mainContent = findMainContentComponent (*this);
    if (mainContent != nullptr && isMainModule)
        mainContent->setCurrentTabTitle (title);
}
