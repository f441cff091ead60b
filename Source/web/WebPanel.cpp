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

// Loads what was asked for out of sight, as while the main window was minimised. A page that is there stays: an article may be open.
struct Web_Component::Sight : juce::ComponentMovementWatcher
{
    explicit Sight (Web_Component& panel) : ComponentMovementWatcher (&panel), owner (panel) {}

    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized (bool, bool) override {}
    void componentPeerChanged() override {}
    void componentVisibilityChanged() override
    {
        if (owner.isDue)
            owner.showPage();
    }

    Web_Component& owner;
};

Web_Component::Web_Component (const PanelContext& context) : BaseComponent (context), sight (std::make_unique<Sight> (*this))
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
        const bool showsNewsOfNoShare = shownAddress.contains ("codes=&");
        if (showsNewsOfNoShare)                          // the watch list comes later than its user. With shares in it, an article may be open
            showPage();
    });
}

Web_Component::~Web_Component()
{
    market.forget();
    closeBuried();
    view.setBrowser (nullptr);
    if (CWebComponentMgr::getInstance() != nullptr)
    {
        browser->listener = nullptr;
        browser->setHidden (true);
    }
}

void Web_Component::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    minimizeMode = settings["minimizeButton"] ? 1 : 0;
    url = settings["url"].toString();
    pageTitle = settings["pageTitle"].toString();
    tabUrls.addArray (readTexts (settings["url_list"]));
    showPage();
}

void Web_Component::setUrlTemplate (const juce::String& newUrl)
{
    if (newUrl.isEmpty())
        return;
    url = newUrl;
    showPage();
}

void Web_Component::showPage (bool force)
{
    isDue = ! isShowing();
    if (browser == nullptr || url.isEmpty() || isDue)
        return;
    const auto address = expandUrl (url, params.code);
    if (force || address != shownAddress)
    {
        const auto former = shownAddress.isEmpty() ? getStateToRestore() : juce::var();
        const auto state = former["WebState"].toString();
        const bool returns = former["WebPage"] == nameOfPage (url, params.code) && (state.isEmpty() || former["WebUser"] == nameOfUser());
        browser->setPlace (returns ? static_cast<int> (former["WebPlace"]) : 0);
        pageState = returns ? state : juce::String();
        sendUserData();                                  // before the page, which may ask at once
        view.load (pageState.isEmpty() ? address
                   : address.replaceFirstOccurrenceOf ("?", "?state=" + juce::URL::addEscapeChars (pageState, true) + "&"), force);
        shownDay = getBeijingDay (dvex::marketTime());
    }
    shownAddress = address;
    reader = nameOfUser();
}

void Web_Component::reloadData()
{
    const auto today = getBeijingDay (dvex::marketTime());
    if (! url.contains ("#newEachDay#") || shownAddress.isEmpty() || shownDay == today)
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
    if (leaving)
        return;
    view.hostMessageArrived (message);
    if (message.text == "OnLoadStart")
    {
        escaping = marksLink = false;
        market.forget();
    }
    else if (message.text == "OnLoadShown")
    {
        pageShown();
        platform::DesktopWindows::pageShown (*this);
    }
    else if (message.text == "juceBack")
        leave();
    else if (! message.text.startsWith ("OnLoad") && message.text != "HWND")
        handlePageRequest (message.text);
}

// A click gives the page the keys that move it, unless the click has opened a window.
void Web_Component::pageClicked()
{
    marksLink = false;                                   // the page has taken the mark away
    if (const auto* peer = getPeer(); peer != nullptr && peer->isFocused())
        grabKeyboardFocus();
}

void Web_Component::focusLost (FocusChangeType)
{
    if (std::exchange (marksLink, false))
        browser->unmarkLink();
}

void Web_Component::leave()
{
    if (auto* main = findMainContentComponent (*this); main != nullptr && (std::exchange (escaping, false) || isMainModule))
    {
        leaving = true;
        callLater (*this, [self = SafePointer (this)]
        {
            if (auto* page = findMainContentComponent (*self))
                page->goBack();
            if (self != nullptr)
                self->leaving = false;                   // there was nowhere to go back to
        });
    }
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
            url = given;
        params.code = command.getText ("Code");
        showPage();
    }
    else if (command.getFunctionNo() == HubCommand::userChanged)
    {
        sendUserData();
        if (url.contains ("#staysAtSignIn#"))
            return showPage();                           // loads it only for another watch list
        if (shownAddress.isNotEmpty())
            callback = [state = getPageState()] { return state; };               // who signs in again goes on where he was
        shownAddress = {};
        showPage (true);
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
        minimizeMode = minimizeMode == 2 ? 1 : 2;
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
    return makeObject ({ { "WebPage", nameOfPage (url, params.code) }, { "WebPlace", browser->getPlace() },
                         { "WebState", pageState }, { "WebUser", reader } });
}

bool Web_Component::keyPressed (const juce::KeyPress& key)
{
    const bool isPageDown = key.isKeyCode (juce::KeyPress::pageDownKey), isPageUp = key.isKeyCode (juce::KeyPress::pageUpKey);
    if (isAboutStock() && (isPageDown || isPageUp))
    {
        if (! isMainModule)                              // the main panel steps, and this one follows
            return false;
        setStockCode (getNeighbourStock (params, isPageDown ? 1 : -1));
        return true;
    }
    if (key.isKeyCode (juce::KeyPress::escapeKey) && view.isLoaded() && ! leaving)
    {
        escaping = true;                                 // at its first address the browser answers "juceBack": see leave()
        browser->goBack();
        return true;
    }
    if (const int symbol = symbolOf (key); symbol != 0 && isForPage (key))
    {
        marksLink |= key.isKeyCode (juce::KeyPress::tabKey);
        browser->pressKey (symbol, key.getModifiers().isShiftDown());
        return true;
    }
    if (key == juce::KeyPress ('c', juce::ModifierKeys::commandModifier, 0))
    {
        browser->copy();
        return true;
    }
    if (key.isKeyCode (juce::KeyPress::returnKey) && isMainModule && keepsKeys)
    {
        browser->grabKeyboardFocus();
        return true;
    }
    return false;
}

bool Web_Component::isAboutStock() const
{
    return url.contains ("#stock#") || findParentComponentOfClass<AnalysisComponent>() != nullptr;
}

bool Web_Component::isForPage (const juce::KeyPress& key) const
{
    if (! view.isLoaded())
        return false;
    if (key.isKeyCode (juce::KeyPress::tabKey))          // it may be meant for a list beside the page
        return hasKeyboardFocus (false);
    if (! key.isKeyCode (juce::KeyPress::returnKey))
        return true;
    // Return opens what is marked: the link that Tab has led to, or a line. News and rankings always mark one.
    const bool marksLine = url.contains ("#takesReturn#") || (isMainModule && ! isAboutStock() && ! keepsKeys);
    return marksLink || marksLine;
}

void Web_Component::resized() { view.setBounds (minimizeMode == 2 ? placeTabBar().withHeight (0) : placeTabBar()); }

//======================================================================================================================
void Web_Component::setStockLinkage (const juce::String& code)
{
    if (url.contains ("#takesReturn#") || (isMainModule && ! isAboutStock()))      // marked in a list: F5 and F10 mean it
    {
        params.code = code;
        return;
    }
    // Only the page itself names another security than params.code here, and shows it already: setStockCode has changed params before.
    if (isMainModule && ! isDue && url.contains ("#stock#") && code != params.code)
    {
        if (! params.stockList.contains (code))          // Page Down would stay in a list without it
            params = {};
        params.code = code;
        shownAddress = expandUrl (url, code);
    }
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

// A page in the column beside a chart stays open, and the chart shows the share or sector that the page names.
bool Web_Component::showBeside (StockView chart, const juce::String& code)
{
    if (code.isEmpty() || findParentComponentOfClass<AnalysisComponent>() == nullptr)
        return false;
    setStockLinkage (code);
    openStockDetail (chart, code);
    return true;
}

void Web_Component::toKPage (const juce::String& code, const juce::StringArray& codes)
{
    if (! showBeside (StockView::kLine, code))
        Web_Base::toKPage (code, codes);
}

void Web_Component::toTimePage (const juce::String& code, const juce::StringArray& codes)
{
    if (! showBeside (StockView::minute, code) && code.isNotEmpty())
        openStockMinute ({ .sender = getSender(), .params = { .code = code, .stockList = codes }, .openSource = { getGroupName() } });
}

void Web_Component::setBrowserTitle (const juce::String& title)
{
    pageTitle = title;
    if (auto* main = findMainContentComponent (*this); main != nullptr && isMainModule)
        main->setCurrentTabTitle (title);
}
