#include "web/Browser.h"

#include <dvex/http.h>

#include <juce_gui_extra/juce_gui_extra.h>

#include "QZ_Common/Log.h"
#include "QZ_Common/MessageThread.h"
#include "browser_host/Addresses.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/helper_process/HelperChannel.h"
#include "platform/page_window/PageWindow.h"
#include "platform/paths/Paths.h"
#include "platform/readable_watch/ReadableWatch.h"
#include "web/BrowserPool.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int flushInterval = 5, coverInterval = 100;    // milliseconds
constexpr juce::uint32 timeBetweenNewHosts = 60000;      // milliseconds, at least
const char* const addressKey = "qzAddress=";
const char* const textKey = "qzLoadString=";
const char* const blankPage = "qzAddress=about:blank";

// The names of the program's own servers, with commas between them. Only their pages may call functions of the program.
juce::String joinOwnServers()
{
    juce::StringArray names;
    for (const auto host : { ServerHost::web, ServerHost::account, ServerHost::news, ServerHost::live,
                             ServerHost::liveapi, ServerHost::f10, ServerHost::home, ServerHost::company })
        names.addIfNotAlreadyThere (getServerHost (host));
    names.removeEmptyStrings();
    return names.joinIntoString (",");
}

// The part of the browser that another component covers. Empty: none, or the component lets clicks through and so is taken for transparent.
juce::Rectangle<int> findPartCoveredBy (juce::Component& component, const juce::Component& browser)
{
    const auto sharedArea = browser.getLocalArea (&component, component.getLocalBounds()).getIntersection (browser.getLocalBounds());
    if (sharedArea.isEmpty() || ! component.isVisible())
        return {};
    const auto centre = component.getLocalArea (&browser, sharedArea).getCentre();
    const bool isTransparent = ! component.isOpaque() && ! component.hitTest (centre.x, centre.y);
    return isTransparent ? juce::Rectangle<int>() : sharedArea;
}

// The parts of the browser that are covered by other components of its window, such as an open list.
juce::Array<juce::Rectangle<int>> findCoveredParts (const juce::Component& browser)
{
    juce::Array<juce::Rectangle<int>> parts;
    const auto* inner = &browser;
    for (const auto* outer = browser.getParentComponent(); outer != nullptr; outer = outer->getParentComponent())
    {
        // What comes after a component in its parent is drawn above it.
        for (int i = outer->getIndexOfChildComponent (inner) + 1; i < outer->getNumChildComponents(); ++i)
        {
            const auto part = findPartCoveredBy (*outer->getChildComponent (i), browser);
            if (! part.isEmpty())
                parts.add (part);
        }
        inner = outer;
    }
    return parts;
}

// The parts of the browser that lie outside of the components around it, as in a column that was scrolled.
juce::RectangleList<int> findPartsScrolledAway (const juce::Component& browser)
{
    auto inSight = browser.getLocalBounds();
    for (const auto* outer = browser.getParentComponent(); outer != nullptr; outer = outer->getParentComponent())
        inSight = inSight.getIntersection (browser.getLocalArea (outer, outer->getLocalBounds()));
    juce::RectangleList<int> scrolledAway (browser.getLocalBounds());
    scrolledAway.subtract (inSight);
    return scrolledAway;
}

// The toolkit doesn't hear of clicks into a page, whose window belongs to another program.
void tellToolkitOfClick (const juce::Component& page, juce::uint32 time)
{
    juce::PopupMenu::dismissAllActiveMenus();
    platform::DesktopWindows::pageClicked (page, time);
}

// Holds the window of the page. Where that window ends a pixel too early, the background shows.
struct PageHolder final : juce::XEmbedComponent
{
    using XEmbedComponent::XEmbedComponent;
    void paint (juce::Graphics& g) override { g.fillAll (findColour (skin::window::background)); }
};
}

// The program that shows the page. Its messages are read as soon as they come.
struct CCefBrowser::Host
{
    Host (std::unique_ptr<platform::HelperProcess> itsProcess, std::function<void()> onReadable)
        : process (std::move (itsProcess)), watch (process->channel.getDescriptor(), std::move (onReadable)) {}

    const std::unique_ptr<platform::HelperProcess> process;
    const platform::ReadableWatch watch;
};

CCefBrowser::CCefBrowser (uint32_t browserId) : BaseBrowser (browserId)
{
    setOpaque (true);
    CWebComponentMgr::getInstance()->addBrowser (*this);
}

CCefBrowser::~CCefBrowser()
{
    if (auto* pool = CWebComponentMgr::getInstanceWithoutCreating())
        pool->removeBrowser (*this);
    pageHolder = nullptr;
}

//======================================================================================================================
// Starts the browser's host, unless it runs already: the program QZ_Browser, which shows the page. False: it can't be started.
bool CCefBrowser::launchHost()
{
    if (host != nullptr)
        return true;

    const auto program = platform::fileInRunFolder ("QZ_Browser").getFullPathName();
    const auto idBeforeFirstPage = getFirstIdOfBrowser (id);                     // then each page gets an id of its own
    auto process = platform::HelperProcess::start (program.toStdString(),
                                                   { "--msgWindowID=" + std::to_string (idBeforeFirstPage),
                                                     "--hosts=" + joinOwnServers().toStdString(),
                                                     "--style=" + CLookAndFeelMgr::getInstance()->getStyleName().toStdString(),
                                                     "--version=" + juce::String (ProgramVersion).toStdString(),
                                                     "--scale=" + std::to_string (getDesktopScaleFactor()) });
    if (process == nullptr)
    {
        getLogger().error ("The browser host doesn't start");
        return false;
    }
    host = std::make_unique<Host> (std::move (process), [this] { readHostMessages(); });
    return true;
}

void CCefBrowser::sendBytes (const std::string& message)
{
    if (host == nullptr)
        return;
    host->process->channel.send ({ id, hostWindow, message });
    if (host->process->channel.hasUnsent())              // the timer sends the rest
        startTimer (flushInterval);
}

void CCefBrowser::readHostMessages()
{
    std::vector<platform::ChannelMessage> messages;
    const auto* sender = host.get();
    const bool isSenderRunning = host->process->channel.receive (messages);

    const SafePointer<Component> self (this);
    for (const auto& message : messages)
    {
        const auto text = juce::String::fromUTF8 (message.text.data(), static_cast<int> (message.text.size()));
        if (auto* pool = CWebComponentMgr::getInstance())
            pool->deliver ({ message.browserId, text, message.window });
        if (self == nullptr)                             // the message has closed the browser's window
            return;
    }

    const bool isSenderReplaced = host.get() != sender;  // a message may have led to that
    if (! isSenderRunning && ! isSenderReplaced)
        replaceHost();
}

// Text that was copied from the page stays on the clipboard when the host ends, which owned it there. A host that hangs hasn't told whether
// the user has copied something else since.
void CCefBrowser::keepCopiedText()
{
    if (copiedText.isNotEmpty() && ! isHostHanging())
        juce::SystemClipboard::copyTextToClipboard (copiedText);
    copiedText = {};
}

void CCefBrowser::endHost()
{
    keepCopiedText();
    pageHolder = nullptr;
    hostWindow = 0;
    host = nullptr;
    waitingForHostSince = 0;
    setFilmFillsScreen (false);
}

// For a host that has broken down or hangs. A page on show comes back in a new host. If the last one was replaced less than a minute ago, the
// page stays away, and the browser's listener is told.
void CCefBrowser::replaceHost()
{
    endHost();
    const bool isPageOnShow = ! hidden && pageCommand.isNotEmpty();
    if (! isPageOnShow)
        return;

    getLogger().warn ("A browser host has ended");
    const auto now = juce::Time::getMillisecondCounter();
    const bool isFirstBreakdown = latestBreakdown == 0;
    const bool breaksDownAgain = ! isFirstBreakdown && now - latestBreakdown <= timeBetweenNewHosts;
    latestBreakdown = now;
    if (! breaksDownAgain && launchHost())               // the new host is told all that the former one knew
    {
        sendUserInfo (userInfo);
        sendClientData (watchListCodes);
        setScrollPosition (scrollPosition);
        show (pageCommand);
    }
    else if (listener != nullptr)
    {
        listener->hostMessageArrived ({ .browserId = id, .text = "OnHostEnded" });
    }
}

//======================================================================================================================
// What happens in the page, as its host tells it: "qzPlace=700" says how far the reader has scrolled.
void CCefBrowser::handleHostMessage (const HostMessage& message)
{
    const auto event = message.text.upToFirstOccurrenceOf ("=", false, false);
    const auto value = message.text.fromFirstOccurrenceOf ("=", false, false);
    const bool isAboutPresentPage = message.browserId == id;     // each page has an id of its own
    if (isAboutPresentPage)
        waitingForHostSince = 0;                         // the host has answered

    if (event == "HWND")
        hostWindowOpened (message.window);
    else if (event == "OnLoadStart")
        unavailableUrls.clear();
    else if (event == "qzFetch")
        fetch (value);
    else if (event == "qzMouseDown")
        tellToolkitOfClick (*this, static_cast<juce::uint32> (value.getLargeIntValue()));
    else if (event == "qzTyping" && pageHolder != nullptr)
        pageHolder->grabKeyboardFocus();
    else if (event == "qzClicked" && listener != nullptr)
        listener->pageClicked();
    else if (event == "qzFilm")                          // "1": a film fills the screen, "0": it is back in the page
        setFilmFillsScreen (value == "1");
    else if (event == "qzPlace")
        scrollPosition = value.getIntValue();
    else if (event == "qzCopied")
        copiedText = value;
    else if (event == "qzKey")                           // which the page has no use for
        CWebComponentMgr::getInstance()->passKeyOn (value.getIntValue(), *this);
}

void CCefBrowser::hostWindowOpened (uint64_t window)
{
    hostWindow = window;
    wasInSight = true;                                   // a new host takes this for granted
    coveredParts.clear();
    pageHolder = std::make_unique<PageHolder> (static_cast<unsigned long> (window));
    placePage();
}

void CCefBrowser::setFilmFillsScreen (bool isFilling)
{
    filmFillsScreen = isFilling;
    platform::DesktopWindows::letFilmCover (*this, isFilling);
    if (isFilling)
        send ("qzFilmInFront");
}

void CCefBrowser::returnFilmToPage()
{
    if (filmFillsScreen)
        send ("qzFilmInPage");
}

// The host asks for a page, picture or script of a server that only the market-data library can reach: "12;https://web.tarnwick.test/rank".
// The host is sent "qzFetched=12;1;" and the content, or "qzFetched=12;0;" if there is none.
void CCefBrowser::fetch (const juce::String& request)
{
    const auto number = request.upToFirstOccurrenceOf (";", false, false).toStdString();
    const auto url = request.fromFirstOccurrenceOf (";", false, false);
    const auto address = browser_host::parseAddress (url.toStdString());
    if (! browser_host::isSimulatedHost (address.host))
        return sendBytes ("qzFetched=" + number + ";0;");

    const auto pathWithoutAnchor = address.pathAndQuery.substr (0, address.pathAndQuery.find ('#'));
    const auto path = address.pathAndQuery.empty() ? "/" : pathWithoutAnchor;
    dvex::QZdata_get ("https://" + address.host, 443, path, toMessageThread (*this, [url, number, askingHost = host.get()]
        (CCefBrowser& self, const std::string& content, const std::string&, dvex::getter_indicator status)
    {
        const bool isHostGone = self.host == nullptr || self.host.get() != askingHost;
        if (isHostGone)
            return;
        const bool isFetched = status == dvex::getter_indicator::data;
        if (isFetched)
            self.unavailableUrls.erase (url);
        else
            self.unavailableUrls.insert (url);
        self.sendBytes ("qzFetched=" + number + (isFetched ? ";1;" + content : ";0;"));
    }));
}

void CCefBrowser::loadURL (const juce::String& url, bool force)
{
    const bool isOnShow = host != nullptr && pageCommand == addressKey + url;
    if (url.isNotEmpty() && (force || ! isOnShow))
        show (addressKey + url);
}

void CCefBrowser::loadString (const juce::String& html)
{
    if (html.isNotEmpty())
        show (textKey + html);
}

// The command has the host load an address, or show a text that the program has written.
void CCefBrowser::show (const juce::String& newPageCommand)
{
    pageCommand = newPageCommand;
    if (isHostHanging())
        return replaceHost();                            // the new host shows the page
    if (! launchHost())
        return;
    sendSkin();                                          // it may have changed since the host was started
    sendPageCommand (pageCommand);
}

// The page gets the browser's next id, so that late messages about the former page can be told from those about this one.
void CCefBrowser::sendPageCommand (const juce::String& command)
{
    id = getNextIdOfBrowser (id);
    if (host != nullptr && waitingForHostSince == 0)
        waitingForHostSince = juce::Time::getMillisecondCounter();
    send ("qzBrowserId=" + juce::String (id));
    send (command);
}

bool CCefBrowser::isHostHanging() const
{
    return waitingForHostSince != 0 && juce::Time::getMillisecondCounter() - waitingForHostSince > longestSilence;
}

void CCefBrowser::reload()
{
    if (host != nullptr && ! isHostHanging())
        send ("qzReload");
    else if (pageCommand.isNotEmpty())
        show (pageCommand);
}

void CCefBrowser::setScrollPosition (int pixels)
{
    scrollPosition = pixels;
    if (launchHost())
        send ("qzPlace=" + juce::String (pixels));
}

// A hidden browser forgets its page and waits in the pool for the next panel.
void CCefBrowser::setHidden (bool shouldBeHidden)
{
    hidden = shouldBeHidden;
    if (hidden)
    {
        sendPageCommand (blankPage);
        pageCommand = {};
        scrollPosition = 0;
    }
    placePage();
}

void CCefBrowser::sendUserInfo (const juce::String& json)
{
    userInfo = json;
    if (json.isNotEmpty())
        send ("qzUserInfo=" + json);
}

void CCefBrowser::sendClientData (const juce::String& newCodes)
{
    watchListCodes = newCodes;
    send ("qzClientData=" + (newCodes.isNotEmpty() ? newCodes : juce::String ("empty")));
}

//======================================================================================================================
// The page has a window of its own, which belongs to the host. It follows this component in place and size, and in whether it can be seen.
void CCefBrowser::placePage()
{
    if (pageHolder == nullptr)
        return;

    const bool isInSight = ! hidden && isShowing() && ! getLocalBounds().isEmpty();
    if (isInSight != wasInSight)
    {
        wasInSight = isInSight;
        send (isInSight ? "qzShown=1" : "qzShown=0");    // the host silences a page out of sight
    }
    if (! isInSight)
        return removePageFromSight();

    pageHolder->setBounds (getLocalBounds());
    if (pageHolder->getParentComponent() != this)
        addAndMakeVisible (*pageHolder);
    static_cast<juce::XEmbedComponent&> (*pageHolder).updateEmbeddedBounds();

    cutOutCoveredParts();
    if (! isTimerRunning())                              // the timer notices what comes to lie over the page later, such as a menu
        startTimer (coverInterval);
}

void CCefBrowser::removePageFromSight()
{
    if (pageHolder->getParentComponent() != this)
        return;
    removeChildComponent (pageHolder.get());
    if (auto* window = getTopLevelComponent())           // the toolkit has left out what lay below the page
        window->repaint (window->getLocalArea (this, getLocalBounds()));
}

// Sends what the host had no room for, and cuts out of the page what a menu or another component has come to cover.
void CCefBrowser::timerCallback()
{
    if (host != nullptr)
        host->process->channel.flush();
    const bool hasUnsent = host != nullptr && host->process->channel.hasUnsent();
    const bool isPageInSight = pageHolder != nullptr && pageHolder->getParentComponent() == this;
    if (isPageInSight)
        cutOutCoveredParts();

    if (hasUnsent)
        startTimer (flushInterval);
    else if (isPageInSight)
        startTimer (coverInterval);
    else
        stopTimer();
}

// A page covers all that the toolkit draws in its place. So holes are cut into the page where other components are to be seen.
void CCefBrowser::cutOutCoveredParts()
{
    auto newParts = findCoveredParts (*this);
    for (const auto& part : findPartsScrolledAway (*this))
        newParts.add (part);
    if (newParts == coveredParts)
        return;

    coveredParts = newParts;
    std::vector<platform::WindowPart> holes;
    for (const auto& part : coveredParts)
    {
        const auto pixels = part * getDesktopScaleFactor();
        holes.push_back ({ pixels.getX(), pixels.getY(), pixels.getWidth(), pixels.getHeight() });
    }
    platform::cutOutOfPage (static_cast<unsigned long> (hostWindow), holes);
}

void CCefBrowser::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

void CCefBrowser::sendSkin() { send ("qzStyle=" + CLookAndFeelMgr::getInstance()->getStyleName()); }
