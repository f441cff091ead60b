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

// The X symbol of a key that web pages know, alone or with Shift. 0: another key.
int symbolOf (const juce::KeyPress& key)
{
    static const std::map<int, int> symbols {
        { juce::KeyPress::downKey, 0xff54 },     { juce::KeyPress::upKey, 0xff52 },
        { juce::KeyPress::leftKey, 0xff51 },     { juce::KeyPress::rightKey, 0xff53 },
        { juce::KeyPress::homeKey, 0xff50 },     { juce::KeyPress::endKey, 0xff57 },
        { juce::KeyPress::pageDownKey, 0xff56 }, { juce::KeyPress::pageUpKey, 0xff55 },
        { juce::KeyPress::spaceKey, 0x20 },      { juce::KeyPress::tabKey, 0xff09 },
        { juce::KeyPress::returnKey, 0xff0d } };
    const auto found = symbols.find (key.getKeyCode());
    const bool isKnown = found != symbols.end() && key.getModifiers().withoutFlags (juce::ModifierKeys::shiftModifier) == juce::ModifierKeys();
    return isKnown ? found->second : 0;
}
}

// Loads a page that was asked for while the panel was out of sight, as in a minimised window. A page that is there stays: an article may
// be open.
struct Web_Component::VisibilityWatcher : juce::ComponentMovementWatcher
{
    explicit VisibilityWatcher (Web_Component& panel) : ComponentMovementWatcher (&panel), owner (panel) {}

    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized (bool, bool) override {}
    void componentPeerChanged() override {}
    void componentVisibilityChanged() override
    {
        if (owner.mustLoadInSight)
            owner.showPage();
    }

    Web_Component& owner;
};

Web_Component::Web_Component (const PanelContext& context) : BaseComponent (context), visibilityWatcher (std::make_unique<VisibilityWatcher> (*this))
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
    watchListCallback = getWatchLists().changed.keep ([this] (WatchListChange, const GroupName& group, const GroupName&)
    {
        if (group.text != getMyStockGroupName())
            return;
        browser->sendClientData (getMyStockCodes().joinIntoString (","));
        // News are loaded with the codes of the watch list, which comes later than its user: the first page has none. One that has
        // codes isn't loaded again, as an article may be open.
        const bool isNewsWithoutCodes = shownAddress.contains ("codes=&");
        if (isNewsWithoutCodes)
            showPage();
    });
}

Web_Component::~Web_Component()
{
    market.cancelRequests();
    endUsageRecord();
    view.setBrowser (nullptr);
    if (CWebComponentMgr::getInstance() != nullptr)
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

// Loads the panel's address, unless it is on show already. With force it is loaded again.
void Web_Component::showPage (bool force)
{
    mustLoadInSight = ! isShowing();
    if (browser == nullptr || urlTemplate.isEmpty() || mustLoadInSight)
        return;
    const auto address = expandUrl (urlTemplate, params.code);
    if (force || address != shownAddress)
    {
        restorePlaceInPage();
        sendUserData();                                  // before the page, which may ask at once
        const auto stateArgument = pageState.isEmpty() ? juce::String() : "state=" + juce::URL::addEscapeChars (pageState, true) + "&";
        view.load (address.replaceFirstOccurrenceOf ("?", "?" + stateArgument), force);
        shownDay = getBeijingDay (dvex::marketTime());
    }
    shownAddress = address;
    userOfPage = nameOfUser();
}

// A user who comes back to a page finds the place to which he had scrolled, and what the page itself has kept for him.
void Web_Component::restorePlaceInPage()
{
    const auto former = shownAddress.isEmpty() ? getStateToRestore() : juce::var();      // as getPageState wrote it
    const auto formerPageState = former["WebState"].toString();
    const bool isSamePage = former["WebPage"] == nameOfPage (urlTemplate, params.code);
    const bool isHisState = formerPageState.isEmpty() || former["WebUser"] == nameOfUser();
    const bool comesBack = isSamePage && isHisState;
    browser->setScrollPosition (comesBack ? static_cast<int> (former["WebPlace"]) : 0);
    pageState = comesBack ? formerPageState : juce::String();
}

// Pages with figures of the day load again when another day has begun.
void Web_Component::reloadData()
{
    const auto today = getBeijingDay (dvex::marketTime());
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
        pageShown();
        platform::DesktopWindows::pageShown (*this);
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

// Back to where the user came from. A panel beside others can't do that by itself: he must have pressed Escape in it.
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
    if (command.getFunctionNo() == HubCommand::stockChosen)
    {
        rememberSourceList (command);
        if (const auto given = command.get ("extend")["ex_URL"].toString(); given.isNotEmpty())
            urlTemplate = given;
        params.code = command.getText ("Code");
        showPage();
    }
    else if (command.getFunctionNo() == HubCommand::userChanged)
    {
        sendUserData();
        const bool isNews = urlTemplate.contains ("#staysAtSignIn#");
        if (isNews)                                      // it is loaded again only if the address, which has the watch list, is another now
            return showPage();
        if (shownAddress.isNotEmpty())
            callback = [state = getPageState()] { return state; };               // for getStateToRestore: who signs in again goes on where he was
        shownAddress = {};
        constexpr bool loadAgain = true;
        showPage (loadAgain);
    }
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

bool Web_Component::keyPressed (const juce::KeyPress& key)
{
    const bool isPageDown = key.isKeyCode (juce::KeyPress::pageDownKey), isPageUp = key.isKeyCode (juce::KeyPress::pageUpKey);
    if (isAboutStock() && (isPageDown || isPageUp))
    {
        if (! isMainModule)                              // the page's main panel steps to the next security, and this one follows
            return false;
        setStockCode (getNeighbourStock (params, isPageDown ? 1 : -1));
        return true;
    }
    if (key.isKeyCode (juce::KeyPress::escapeKey) && view.isLoaded() && ! isLeaving)
    {
        hasAskedToGoBack = true;                         // at its first address the browser answers "juceBack", which calls leave()
        browser->goBack();
        return true;
    }
    if (const int symbol = symbolOf (key); symbol != 0 && isForPage (key))
    {
        if (key.isKeyCode (juce::KeyPress::tabKey))
            hasTabMarkedLink = true;
        browser->pressKey (symbol, key.getModifiers().isShiftDown());
        return true;
    }
    if (key == juce::KeyPress ('c', juce::ModifierKeys::commandModifier, 0))
    {
        browser->copy();
        return true;
    }
    if (key.isKeyCode (juce::KeyPress::returnKey) && isMainModule && pageWantsKeyboard)
    {
        browser->grabKeyboardFocus();
        return true;
    }
    return false;
}

bool Web_Component::isAboutStock() const
{
    return urlTemplate.contains ("#stock#") || findParentComponentOfClass<AnalysisComponent>() != nullptr;
}

// The keyboard is the panel's, not the page's: this says which of its keys the page gets all the same.
bool Web_Component::isForPage (const juce::KeyPress& key) const
{
    if (! view.isLoaded())
        return false;
    if (key.isKeyCode (juce::KeyPress::tabKey))          // it may be meant for a list beside the page
        return hasKeyboardFocus (false);
    if (! key.isKeyCode (juce::KeyPress::returnKey))
        return true;
    // Return opens what is marked in the page: the link that Tab has led to, or a line of a list. News and rankings always mark one.
    const bool isList = urlTemplate.contains ("#takesReturn#") || (isMainModule && ! isAboutStock() && ! pageWantsKeyboard);
    return hasTabMarkedLink || isList;
}

void Web_Component::resized() { view.setBounds (minimizeMode == minimized ? placeTabBar().withHeight (0) : placeTabBar()); }

//======================================================================================================================
// The page tells which security it shows, or has marked in its list.
void Web_Component::setStockLinkage (const juce::String& code)
{
    const bool isList = urlTemplate.contains ("#takesReturn#") || (isMainModule && ! isAboutStock());
    if (isList)                                          // only keys such as F5 and F10 mean the marked security: nothing else follows it
    {
        params.code = code;
        return;
    }
    // A security that the program chose is in params already. Another one comes from the page, whose reader has gone on to it there.
    const bool hasReaderGoneOn = isMainModule && ! mustLoadInSight && urlTemplate.contains ("#stock#") && code != params.code;
    if (hasReaderGoneOn)
    {
        if (! params.stockList.contains (code))          // Page Down would go on in a list to which it doesn't belong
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
    if (auto* main = findMainContentComponent (*this); main != nullptr && isMainModule)
        main->setCurrentTabTitle (title);
}
