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
#include "shell/framework/PageCommands.h"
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

juce::String nameOfUser()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->userName : juce::String();
}

// The number by which a browser knows a key that means something to any web page, such as Page Down, alone or with Shift. 0: another key.
int findNumberForBrowser (const juce::KeyPress& key)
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
    market.browser = browser;
    watchListCallback = getWatchLists().changed.subscribe ([this] (WatchListChange, const GroupName& group, const GroupName&)
    {
        if (group.text == getMyStockGroupName())
            watchListChanged();
    });
}

Web_Component::~Web_Component()
{
    market.cancelRequests();
    endUsageRecord();
    view.setBrowser (nullptr);
    if (CWebComponentMgr::getInstance() != nullptr)      // At the end of the program, all browsers may have gone before.
    {
        browser->listener = nullptr;
        browser->setHidden (true);                       // The browser is free for another panel.
    }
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

// Loads the panel's page, unless it is on show already. A panel that can't be seen waits until it can.
void Web_Component::showPage (bool reloadIfShown)
{
    isWaitingToBeSeen = ! isShowing();
    if (isWaitingToBeSeen || urlTemplate.isEmpty())
        return;
    const auto address = expandUrl (urlTemplate, params.code);
    if (reloadIfShown || address != shownAddress)
        loadPage (address, reloadIfShown);
    shownAddress = address;
    userOfPage = nameOfUser();
}

// Loads an address. If the user comes back to this page, it opens at the place to which he had scrolled, and gets the state that it had kept for him.
void Web_Component::loadPage (const juce::String& address, bool reloadIfShown)
{
    const auto lastVisit = findLastVisit();
    browser->setScrollPosition (lastVisit["WebPlace"]);
    stateKeptByPage = lastVisit["WebState"].toString();
    sendUserData (*browser);                             // The page may ask at once who the user is.

    auto addressWithState = address;
    if (stateKeptByPage.isNotEmpty())
        addressWithState = address.replaceFirstOccurrenceOf ("?", "?state=" + juce::URL::addEscapeChars (stateKeptByPage, true) + "&");
    view.load (addressWithState, reloadIfShown);
    dayOfPage = getBeijingDayNumber (dvex::marketTime());
}

// What getPageState has told of the user's last visit to this page. Void: he comes for the first time, or the page has kept a state for another user.
juce::var Web_Component::findLastVisit() const
{
    const bool isFirstPageOfPanel = shownAddress.isEmpty();
    const bool isSamePage = stateToRestore["WebPage"] == nameOfPage (urlTemplate, params.code);
    const bool isForOtherUser = stateToRestore["WebState"].toString().isNotEmpty() && stateToRestore["WebUser"] != nameOfUser();
    return isFirstPageOfPanel && isSamePage && ! isForOtherUser ? stateToRestore : juce::var();
}

// Pages with figures of the day load again when another day has begun.
void Web_Component::reloadData()
{
    const auto today = getBeijingDayNumber (dvex::marketTime());
    const bool hasFiguresOfDay = urlTemplate.contains ("#newEachDay#");
    if (! hasFiguresOfDay || shownAddress.isEmpty() || dayOfPage == today)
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

// The browser tells what has become of the page, or what the page asks of the program.
void Web_Component::hostMessageArrived (const HostMessage& message)
{
    if (isLeaving)
        return;
    view.hostMessageArrived (message);
    if (message.text == "OnLoadStart")
    {
        hasPressedEscape = false;
        isLinkMarked = false;
        market.cancelRequests();
    }
    else if (message.text == "OnLoadShown")
    {
        newPageShown();
        platform::DesktopWindows::sendKeysToFocusedPart (*this);
    }
    else if (message.text == "juceBack")                 // The user wants to go back, but this is the first page in the browser.
        leave();
    else
        handlePageRequest (message.text);
}

// The user has clicked the page. The panel takes the keyboard, and hands on the keys that scroll the page, unless the click has opened a window.
void Web_Component::pageClicked()
{
    isLinkMarked = false;                                // The page has removed the mark.
    const auto* window = getPeer();
    if (window != nullptr && window->isFocused())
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

// Leads the user back to where he came from. The main panel may always do that, any other panel only after the user has pressed Escape in it.
void Web_Component::leave()
{
    const bool mayLeave = isMainModule || hasPressedEscape;
    hasPressedEscape = false;
    if (! mayLeave || findMainContentComponent (*this) == nullptr)
        return;

    isLeaving = true;
    callLater (*this, [self = SafePointer (this)]
    {
        if (auto* main = findMainContentComponent (*self))
            main->goBack();
        if (self != nullptr)
            self->isLeaving = false;                     // The panel stays if there is nothing to go back to.
    });
}

//======================================================================================================================
void Web_Component::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::stockChosen))
        showChosenStock (command);
    else if (command.is (HubCommand::userChanged))
        showPageOfNewUser();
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

// A user has signed in, and the page loads again for him. News stay, as he may be reading an article, unless they are about another watch list.
void Web_Component::showPageOfNewUser()
{
    sendUserData (*browser);
    const bool isNews = urlTemplate.contains ("#staysAtSignIn#");
    if (isNews)
        return showPage();                               // loads only a new address, and that of news names the shares in the watch list

    // The same user may have signed in again. Then he comes back to his place in the page.
    if (shownAddress.isNotEmpty())
        stateToRestore = getPageState();
    shownAddress = {};
    constexpr bool reloadIfShown = true;
    showPage (reloadIfShown);
}

// The address of a news page holds the codes of the watch list. If the page was loaded before the watch list was there, the page loads again.
void Web_Component::watchListChanged()
{
    browser->sendClientData (getWatchListCodes());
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

// Where the user is in the page, so that he finds this place again when he comes back.
juce::var Web_Component::getPageState() const
{
    if (shownAddress.isEmpty())
        return {};
    return makeObject ({ { "WebPage", nameOfPage (urlTemplate, params.code) }, { "WebPlace", browser->getScrollPosition() },
                         { "WebState", stateKeptByPage }, { "WebUser", userOfPage } });
}

// The panel has the keyboard, and hands on the keys that mean something to the page. False: the key has no effect here.
bool Web_Component::keyPressed (const juce::KeyPress& key)
{
    const bool isPageDown = key.isKeyCode (juce::KeyPress::pageDownKey);
    const bool isPageUp = key.isKeyCode (juce::KeyPress::pageUpKey);
    if (isAboutStock() && (isPageDown || isPageUp))
    {
        if (! isMainModule)                              // The main panel steps to the next security, and this panel follows.
            return false;
        setStockCode (getNeighbourStock (params, isPageDown ? 1 : -1));
    }
    else if (key.isKeyCode (juce::KeyPress::escapeKey) && view.isLoaded() && ! isLeaving)
    {
        hasPressedEscape = true;
        browser->goBack();                               // If there is no former page, the browser answers "juceBack". Then leave() is called.
    }
    else if (isForPage (key))
    {
        if (key.isKeyCode (juce::KeyPress::tabKey))
            isLinkMarked = true;
        browser->pressKey (findNumberForBrowser (key), key.getModifiers().isShiftDown());
    }
    else if (key == juce::KeyPress ('c', juce::ModifierKeys::commandModifier, 0))
        browser->copy();
    else if (key.isKeyCode (juce::KeyPress::returnKey) && isMainModule && returnLeadsToFields)
        browser->grabKeyboardFocus();
    else
        return false;
    return true;
}

bool Web_Component::isAboutStock() const
{
    return urlTemplate.contains ("#stock#") || findParentComponentOfClass<AnalysisComponent>() != nullptr;
}

// A list, such as news or a ranking: a line of it is always marked.
bool Web_Component::isList() const { return urlTemplate.contains ("#takesReturn#") || (isMainModule && ! isAboutStock()); }

// Whether the page has a use for a key that the panel has got.
bool Web_Component::isForPage (const juce::KeyPress& key) const
{
    const bool meansNothingToPages = findNumberForBrowser (key) == 0;
    if (meansNothingToPages || ! view.isLoaded())
        return false;
    if (key.isKeyCode (juce::KeyPress::tabKey))
        return hasKeyboardFocus (false);                 // Otherwise Tab is for the list beside the page.
    if (! key.isKeyCode (juce::KeyPress::returnKey))
        return true;

    // Return opens the link to which Tab has led, or the marked line of a list. Some lists have fields to type in, and Return leads there instead.
    const bool opensLine = urlTemplate.contains ("#takesReturn#") || (isList() && ! returnLeadsToFields);
    return isLinkMarked || opensLine;
}

void Web_Component::resized()
{
    const auto area = placeTabBarAndGetRest();
    view.setBounds (minimizeMode == minimized ? area.withHeight (0) : area);
}

//======================================================================================================================
// The page tells which security it shows, and the other panels follow. A list tells which one is marked, which only matters to this panel.
void Web_Component::setStockLinkage (const juce::String& code)
{
    if (isList())
    {
        params.code = code;                              // for keys such as F10, which open the marked security
        return;
    }
    if (hasUserGoneOnTo (code))
    {
        if (! params.stockList.contains (code))
            params = {};                                 // Page Down must not go on in the former security's list.
        params.code = code;
        shownAddress = expandUrl (urlTemplate, code);    // The page is there already, so showPage() needn't load it.
    }
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

// A page about a security tells which it is. If this isn't the panel's security, the user has chosen another one in the page. But as long as a panel
// can't be seen, it doesn't load the page about its new security, and the page may still tell the former one.
bool Web_Component::hasUserGoneOnTo (const juce::String& code) const
{
    const bool isPageAboutFormerStock = isWaitingToBeSeen;
    return isMainModule && urlTemplate.contains ("#stock#") && code != params.code && ! isPageAboutFormerStock;
}

// Shows the share or sector in the chart beside the page, so that the page stays open. False: there is no chart beside the page.
bool Web_Component::showInChartBeside (StockView chart, const juce::String& code)
{
    if (code.isEmpty() || findParentComponentOfClass<AnalysisComponent>() == nullptr)
        return false;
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
        openStockMinute ({ .sender = "Web_Component", .params = { .code = code, .stockList = codes }, .openSource = { getGroupName() } });
}

// The page tells its title. The title of a page's main panel is also that of the tab in the main window.
void Web_Component::setBrowserTitle (const juce::String& title)
{
    pageTitle = title;
    auto* main = findMainContentComponent (*this);
    if (main != nullptr && isMainModule)
        main->setCurrentTabTitle (title);
}
