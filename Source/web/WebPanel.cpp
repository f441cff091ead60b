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

// The number by which X knows a key that web pages have a use for, alone or with Shift. 0: another key.
int findXSymbol (const juce::KeyPress& key)
{
    static const std::map<int, int> symbols {
        { juce::KeyPress::downKey, 0xff54 },     { juce::KeyPress::upKey, 0xff52 },
        { juce::KeyPress::leftKey, 0xff51 },     { juce::KeyPress::rightKey, 0xff53 },
        { juce::KeyPress::homeKey, 0xff50 },     { juce::KeyPress::endKey, 0xff57 },
        { juce::KeyPress::pageDownKey, 0xff56 }, { juce::KeyPress::pageUpKey, 0xff55 },
        { juce::KeyPress::spaceKey, 0x20 },      { juce::KeyPress::tabKey, 0xff09 },
        { juce::KeyPress::returnKey, 0xff0d } };
    const bool hasOtherModifier = key.getModifiers().withoutFlags (juce::ModifierKeys::shiftModifier) != juce::ModifierKeys();
    const auto found = symbols.find (key.getKeyCode());
    return hasOtherModifier || found == symbols.end() ? 0 : found->second;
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
    if (CWebComponentMgr::getInstance() != nullptr)      // at the end of the program the browsers may have gone before
    {
        browser->listener = nullptr;
        browser->setHidden (true);                       // free for another panel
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

// The panel's page is loaded unless it is on show already; with force, again. While the panel can't be seen, that waits.
void Web_Component::showPage (bool force)
{
    mustLoadInSight = ! isShowing();
    if (urlTemplate.isEmpty() || mustLoadInSight)
        return;
    const auto address = expandUrl (urlTemplate, params.code);
    if (force || address != shownAddress)
        loadPage (address, force);
    shownAddress = address;
    userOfPage = nameOfUser();
}

void Web_Component::loadPage (const juce::String& address, bool force)
{
    restorePlaceInPage();
    sendUserData();                                      // before the page, which may ask for them at once
    auto addressWithState = address;
    if (pageState.isNotEmpty())
        addressWithState = address.replaceFirstOccurrenceOf ("?", "?state=" + juce::URL::addEscapeChars (pageState, true) + "&");
    view.load (addressWithState, force);
    shownDay = getBeijingDayNumber (dvex::marketTime());
}

// A user who comes back to a page finds the place to which he had scrolled, and the state that the page itself has kept for him.
void Web_Component::restorePlaceInPage()
{
    const bool isFirstPage = shownAddress.isEmpty();
    const auto former = isFirstPage ? getStateToRestore() : juce::var();         // as getPageState wrote it
    const auto formerPageState = former["WebState"].toString();
    const bool isSamePage = former["WebPage"] == nameOfPage (urlTemplate, params.code);
    const bool isStateOfOther = formerPageState.isNotEmpty() && former["WebUser"] != nameOfUser();
    const bool comesBack = isSamePage && ! isStateOfOther;
    browser->setScrollPosition (comesBack ? static_cast<int> (former["WebPlace"]) : 0);
    pageState = comesBack ? formerPageState : juce::String();
}

// Pages with figures of the day load again when another day has begun.
void Web_Component::reloadData()
{
    const auto today = getBeijingDayNumber (dvex::marketTime());
    const bool hasFiguresOfDay = urlTemplate.contains ("#newEachDay#");
    if (! hasFiguresOfDay || shownAddress.isEmpty() || shownDay == today)
        return;
    shownDay = today;
    browser->followDay();
}

// Addresses name the skin, but the browser changes it in the page that is open, which may be an article behind this address.
void Web_Component::lookAndFeelChanged()
{
    const auto style = "style=" + CLookAndFeelMgr::getInstance()->getStyleName();
    shownAddress = shownAddress.replace ("style=black", style).replace ("style=white", style);
}

void Web_Component::hostMessageArrived (const HostMessage& message)
{
    if (isLeaving)
        return;
    view.hostMessageArrived (message);
    if (message.text == "OnLoadStart")
    {
        hasAskedToGoBack = false;
        hasTabMarkedLink = false;
        market.cancelRequests();
    }
    else if (message.text == "OnLoadShown")
    {
        newPageShown();
        platform::DesktopWindows::sendKeysToFocusedPart (*this);
    }
    else if (message.text == "juceBack")                 // the user has gone back beyond the page's first address
        leave();
    else
        handlePageRequest (message.text);
}

// A click gives the page the keys that move it, unless the click has opened a window.
void Web_Component::pageClicked()
{
    hasTabMarkedLink = false;                            // the page has taken the mark away
    if (const auto* peer = getPeer(); peer != nullptr && peer->isFocused())
        grabKeyboardFocus();
}

void Web_Component::focusLost (FocusChangeType)
{
    if (! hasTabMarkedLink)
        return;
    hasTabMarkedLink = false;
    browser->unmarkLink();
}

// Leads the user back to where he came from. A page in a panel beside others can't do that unless he has pressed Escape there.
void Web_Component::leave()
{
    const bool mayLeave = isMainModule || hasAskedToGoBack;
    hasAskedToGoBack = false;
    if (! mayLeave || findMainContentComponent (*this) == nullptr)
        return;

    isLeaving = true;
    callLater (*this, [self = SafePointer (this)]
    {
        if (auto* main = findMainContentComponent (*self))
            main->goBack();
        if (self != nullptr)
            self->isLeaving = false;                     // there was nowhere to go back to
    });
}

void Web_Component::sendUserData()
{
    browser->sendClientData (getMyStockCodes().joinIntoString (","));
    browser->sendUserInfo (buildUserInfoText());
}

//======================================================================================================================
void Web_Component::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::stockChosen))
        showChosenStock (command);
    else if (command.is (HubCommand::userChanged))
        showPageOfNewUser();
}

// The command names a security, and sometimes the address of a page on it.
void Web_Component::showChosenStock (const ComponentCommand& command)
{
    rememberSourceList (command);
    const auto givenUrl = command.get ("extend")["ex_URL"].toString();
    if (givenUrl.isNotEmpty())
        urlTemplate = givenUrl;
    params.code = command.getText ("Code");
    showPage();
}

// Another user has signed in: his page is loaded. News stay, as an article may be open there, unless he has another watch list.
void Web_Component::showPageOfNewUser()
{
    sendUserData();
    const bool isNews = urlTemplate.contains ("#staysAtSignIn#");
    if (isNews)
        return showPage();

    if (shownAddress.isNotEmpty())                       // if it is the same user again, restorePlaceInPage leads him back to this place
        callback = [state = getPageState()] { return state; };
    shownAddress = {};
    constexpr bool loadAgain = true;
    showPage (loadAgain);
}

// News are loaded with the codes of the watch list. If it comes later than its user, the first page has no codes, and is loaded again.
// A page that has codes stays, as an article may be open.
void Web_Component::watchListChanged()
{
    browser->sendClientData (getMyStockCodes().joinIntoString (","));
    const bool isNewsWithoutCodes = shownAddress.contains ("codes=&");
    if (isNewsWithoutCodes)
        showPage();
}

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
    {
        setUrlTemplate (tabUrls[tab.index]);
    }
}

// Where the reader was. Coming back from a security he finds that place again.
juce::var Web_Component::getPageState() const
{
    if (shownAddress.isEmpty())
        return {};
    return makeObject ({ { "WebPage", nameOfPage (urlTemplate, params.code) }, { "WebPlace", browser->getScrollPosition() },
                         { "WebState", pageState }, { "WebUser", userOfPage } });
}

// The panel has the keyboard, not the page. It hands on those keys that move the reader in the page.
bool Web_Component::keyPressed (const juce::KeyPress& key)
{
    const bool isPageDown = key.isKeyCode (juce::KeyPress::pageDownKey);
    const bool isPageUp = key.isKeyCode (juce::KeyPress::pageUpKey);
    if (isAboutStock() && (isPageDown || isPageUp))
    {
        if (! isMainModule)                              // the page's main panel steps to the next security, and this one follows
            return false;
        setStockCode (getNeighbourStock (params, isPageDown ? 1 : -1));
    }
    else if (key.isKeyCode (juce::KeyPress::escapeKey) && view.isLoaded() && ! isLeaving)
    {
        hasAskedToGoBack = true;                         // at its first address the page answers "juceBack", and the panel is left
        browser->goBack();
    }
    else if (isForPage (key))
    {
        if (key.isKeyCode (juce::KeyPress::tabKey))
            hasTabMarkedLink = true;
        browser->pressKey (findXSymbol (key), key.getModifiers().isShiftDown());
    }
    else if (key == juce::KeyPress ('c', juce::ModifierKeys::commandModifier, 0))
        browser->copy();
    else if (key.isKeyCode (juce::KeyPress::returnKey) && isMainModule && pageWantsKeyboard)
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
    if (! view.isLoaded() || findXSymbol (key) == 0)
        return false;
    if (key.isKeyCode (juce::KeyPress::tabKey))          // it may be meant for a list beside the page
        return hasKeyboardFocus (false);
    if (! key.isKeyCode (juce::KeyPress::returnKey))
        return true;
    // Return opens what is marked in the page: the link that Tab has led to, or a line of a list.
    const bool alwaysTakesReturn = urlTemplate.contains ("#takesReturn#");
    return hasTabMarkedLink || alwaysTakesReturn || (isList() && ! pageWantsKeyboard);
}

void Web_Component::resized()
{
    const auto area = placeTabBarAndGetRest();
    view.setBounds (minimizeMode == minimized ? area.withHeight (0) : area);
}

//======================================================================================================================
// The page tells which security it shows, or has marked in its list.
void Web_Component::setStockLinkage (const juce::String& code)
{
    if (isList())                                        // keys such as F5 and F10 mean the marked security, but no other panel follows it
    {
        params.code = code;
        return;
    }

    const bool isFormerPage = mustLoadInSight;           // the page about params.code loads when the panel can be seen
    const bool hasReaderGoneOn = isMainModule && ! isFormerPage && urlTemplate.contains ("#stock#") && code != params.code;
    if (hasReaderGoneOn)                                 // in the page, to another security
    {
        if (! params.stockList.contains (code))          // Page Down would go on in a list to which the security doesn't belong
            params = {};
        params.code = code;
        shownAddress = expandUrl (urlTemplate, code);
    }
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

// A page in the column beside a chart stays open, and the chart shows the share or sector that the page names.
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
        openStockMinute ({ .sender = getSender(), .params = { .code = code, .stockList = codes }, .openSource = { getGroupName() } });
}

void Web_Component::setBrowserTitle (const juce::String& title)
{
    pageTitle = title;
    auto* main = findMainContentComponent (*this);
    if (main != nullptr && isMainModule)
        main->setCurrentTabTitle (title);
}
