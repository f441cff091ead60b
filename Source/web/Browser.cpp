#include "web/Browser.h"

#include <dvex/http.h>

#include <juce_gui_extra/juce_gui_extra.h>

#include "QZ_Common/Log.h"
#include "QZ_Common/MessageThread.h"
#include "browser_host/Addresses.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/host_channel/HostChannel.h"
#include "platform/page_window/PageWindow.h"
#include "platform/paths/Paths.h"
#include "platform/readable_watch/ReadableWatch.h"
#include "web/BrowserPool.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int flushInterval = 5, coverInterval = 100;    // milliseconds
constexpr juce::uint32 crashPause = 60000;
const char* const addressKey = "qzAddress=";
const char* const textKey = "qzLoadString=";
const char* const blankPage = "qzAddress=about:blank";

// The program's own servers: their pages may call functions of the program.
juce::String configuredHosts()
{
    juce::StringArray names;
    for (const auto host : { ServerHost::web, ServerHost::account, ServerHost::news, ServerHost::live,
                             ServerHost::liveapi, ServerHost::f10, ServerHost::home, ServerHost::company })
        names.addIfNotAlreadyThere (getServerHost (host));
    names.removeEmptyStrings();
    return names.joinIntoString (",");
}

// The part of the browser over which another component draws something. One that lets clicks through is taken for transparent.
juce::Rectangle<int> findPartBelow (juce::Component& other, const juce::Component& browser)
{
    const auto area = browser.getLocalArea (&other, other.getLocalBounds()).getIntersection (browser.getLocalBounds());
    if (area.isEmpty() || ! other.isVisible())
        return {};
    const auto centre = other.getLocalArea (&browser, area).getCentre();
    const bool isDrawn = other.isOpaque() || other.hitTest (centre.x, centre.y);
    return isDrawn ? area : juce::Rectangle<int>();
}

// A page covers all that the toolkit draws in its place. So those parts are cut out of it over which other components lie, and those
// that a scrolled column hides.
juce::Array<juce::Rectangle<int>> findCoveredParts (const juce::Component& browser)
{
    juce::Array<juce::Rectangle<int>> parts;
    auto inSight = browser.getLocalBounds();
    const auto* child = &browser;
    for (const auto* parent = child->getParentComponent(); parent != nullptr; parent = child->getParentComponent())
    {
        for (int i = parent->getIndexOfChildComponent (child) + 1; i < parent->getNumChildComponents(); ++i)
            if (const auto part = findPartBelow (*parent->getChildComponent (i), browser); ! part.isEmpty())
                parts.add (part);
        inSight = inSight.getIntersection (browser.getLocalArea (parent, parent->getLocalBounds()));
        child = parent;
    }
    juce::RectangleList<int> outOfSight (browser.getLocalBounds());
    outOfSight.subtract (inSight);
    for (const auto& part : outOfSight)
        parts.add (part);
    return parts;
}

// Where the page's window ends a pixel too early, the ground shows.
struct PageHolder final : juce::XEmbedComponent
{
    using XEmbedComponent::XEmbedComponent;
    void paint (juce::Graphics& g) override { g.fillAll (findColour (skin::window::background)); }
};
}

struct CCefBrowser::Host
{
    Host (std::unique_ptr<platform::HostProcess> itsProcess, std::function<void()> onReadable)
        : process (std::move (itsProcess)), watch (process->channel.getDescriptor(), std::move (onReadable)) {}

    const std::unique_ptr<platform::HostProcess> process;
    const platform::ReadableWatch watch;
};

// The page's window knows nothing of the components above it: it has to be told when one moves, hides or changes its window.
struct CCefBrowser::PlaceWatcher : juce::ComponentMovementWatcher
{
    explicit PlaceWatcher (CCefBrowser& itsOwner) : ComponentMovementWatcher (&itsOwner), owner (itsOwner) {}

    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized (bool, bool) override { owner.placePage(); }
    void componentPeerChanged() override { owner.placePage(); }
    void componentVisibilityChanged() override { owner.placePage(); }

    CCefBrowser& owner;
};

CCefBrowser::CCefBrowser (uint32_t browserId) : BaseBrowser (browserId)
{
    setOpaque (true);
    placeWatcher = std::make_unique<PlaceWatcher> (*this);
    CWebComponentMgr::getInstance()->addBrowser (*this);
}

CCefBrowser::~CCefBrowser()
{
    if (auto* pool = CWebComponentMgr::getInstanceWithoutCreating())
        pool->removeBrowser (*this);
    placeWatcher = nullptr;
    pageHolder = nullptr;
}

//======================================================================================================================
// Each browser has a host: the program QZ_Browser, which shows its page.
bool CCefBrowser::launchHost()
{
    if (host != nullptr)
        return true;

    const auto program = platform::fileInRunFolder ("QZ_Browser").getFullPathName();
    auto process = platform::HostProcess::start (program.toStdString(),
                                                 { "--msgWindowID=" + std::to_string (getFirstId (id)),
                                                   "--hosts=" + configuredHosts().toStdString(),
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
    const bool isHostRunning = host->process->channel.receive (messages);
    const SafePointer<Component> self (this);
    for (auto& message : messages)
    {
        if (auto* pool = CWebComponentMgr::getInstance())
            pool->deliver ({ message.browserId,
                             juce::String::fromUTF8 (message.text.data(), static_cast<int> (message.text.size())),
                             message.window });
        if (self == nullptr)
            return;
    }
    const bool isAlreadyReplaced = host.get() != sender; // by what a message has led to
    if (! isHostRunning && ! isAlreadyReplaced)
        hostEnded();
}

// What the user has copied from the page would go from the clipboard with the host, which owns it there. A host that hangs hasn't told
// whether he has copied something else since.
void CCefBrowser::keepCopiedText()
{
    const auto text = std::exchange (copiedText, {});
    if (text.isNotEmpty() && ! isHostHanging())
        juce::SystemClipboard::copyTextToClipboard (text);
}

// A page on show comes back by itself, but not twice within a minute: then its listener is told.
void CCefBrowser::hostEnded()
{
    keepCopiedText();
    pageHolder = nullptr;
    hostWindow = 0;
    host = nullptr;
    waitingForHostSince = 0;
    setFilmFillsScreen (false);
    const bool isPageOnShow = ! hidden && pageCommand.isNotEmpty();
    if (! isPageOnShow)
        return;

    getLogger().warn ("A browser host has ended");
    const auto now = juce::Time::getMillisecondCounter(), formerBreakdown = std::exchange (latestBreakdown, now);
    const bool breaksDownAgain = formerBreakdown != 0 && now - formerBreakdown <= crashPause;
    if (! breaksDownAgain && launchHost())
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
    const auto event = message.text.upToFirstOccurrenceOf ("=", false, false), value = message.text.fromFirstOccurrenceOf ("=", false, false);
    if (message.browserId == id)
        waitingForHostSince = 0;
    if (event == "HWND")
        hostWindowOpened (message.window);
    else if (event == "OnLoadStart")
        unavailableUrls.clear();
    else if (event == "qzFetch")
        fetch (value);
    else if (event == "qzMouseDown")
    {
        juce::PopupMenu::dismissAllActiveMenus();        // the toolkit doesn't hear of clicks into a page
        const auto timeOfClick = static_cast<juce::uint32> (value.getLargeIntValue());
        platform::DesktopWindows::pageClicked (*this, timeOfClick);
    }
    else if (event == "qzTyping" && pageHolder != nullptr)
        pageHolder->grabKeyboardFocus();
    else if (event == "qzClicked" && listener != nullptr)
        listener->pageClicked();
    else if (event == "qzFilm")
    {
        const bool isFilling = value == "1";             // the screen, in a window of the host
        setFilmFillsScreen (isFilling);
        if (isFilling)
            send ("qzFilmInFront");
    }
    else if (event == "qzPlace")
        scrollPosition = value.getIntValue();
    else if (event == "qzCopied")
        copiedText = value;
    else if (event == "qzKey")
    {
        if (auto* pool = CWebComponentMgr::getInstance())
            pool->passKeyOn (value.getIntValue(), *this);
    }
}

void CCefBrowser::hostWindowOpened (uint64_t window)
{
    hostWindow = window;
    isAudible = true;                                    // as each host begins
    coveredParts.clear();
    pageHolder = std::make_unique<PageHolder> (static_cast<unsigned long> (window), true, false);
    placePage();
}

void CCefBrowser::setFilmFillsScreen (bool isFilling)
{
    filmFillsScreen = isFilling;
    platform::DesktopWindows::letFilmCover (*this, isFilling);
}

void CCefBrowser::returnFilmToPage()
{
    if (filmFillsScreen)
        send ("qzFilmInPage");
}

// The host asks for a page, picture or script of a server that only the market-data library can reach: "12;https://web.tarnwick.test/rank".
// It gets "qzFetched=12;1;" and the content, or "qzFetched=12;0;".
void CCefBrowser::fetch (const juce::String& request)
{
    const auto number = request.upToFirstOccurrenceOf (";", false, false).toStdString();
    const auto url = request.fromFirstOccurrenceOf (";", false, false);
    const auto address = host::parseAddress (url.toStdString());
    if (! host::isLibraryHost (address.host))
        return sendBytes ("qzFetched=" + number + ";0;");

    const auto path = address.rest.empty() ? "/" : address.rest.substr (0, address.rest.find ('#'));
    dvex::QZdata_get ("https://" + address.host, 443, path, toMessageThread (*this, [url, number, askingHost = host.get()]
        (CCefBrowser& self, const std::string& content, const std::string&, dvex::getter_indicator status)
    {
        if (self.host == nullptr || self.host.get() != askingHost)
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
        return hostEnded();                              // shows the page in another host
    if (! launchHost())
        return;
    lookAndFeelChanged();                                // the host may have waited in the pool since another skin was on
    sendPageCommand (pageCommand);
}

// The page gets the browser's next id, so that late messages about the former page can be told from those about this one.
void CCefBrowser::sendPageCommand (const juce::String& command)
{
    id = getFirstId (id) + (id + 1) % idsPerBrowser;
    if (host != nullptr && waitingForHostSince == 0)
        waitingForHostSince = juce::Time::getMillisecondCounter();
    send ("qzBrowserId=" + juce::String (id));
    send (command);
}

bool CCefBrowser::isHostHanging() const
{
    return waitingForHostSince != 0 && juce::Time::getMillisecondCounter() - waitingForHostSince > patience;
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

void CCefBrowser::goBack() { send ("qzGoBack"); }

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

void CCefBrowser::sendKData (const juce::String& json) { send ("qzKData=" + json); }
void CCefBrowser::sendQuotation (const juce::String& json) { send ("qzQuotation=" + json); }

//======================================================================================================================
// The page has a window of its own, the host's. It has to follow this component: its place, its size, and whether it can be seen.
void CCefBrowser::placePage()
{
    if (pageHolder == nullptr)
        return;

    const bool isInSight = ! hidden && isShowing() && ! getLocalBounds().isEmpty();
    if (isAudible != isInSight)                          // nobody hears a page that he can't see
    {
        isAudible = isInSight;
        send (isInSight ? "qzShown=1" : "qzShown=0");
    }
    if (! isInSight)
        return removePageFromSight();

    pageHolder->setBounds (getLocalBounds());
    if (pageHolder->getParentComponent() != this)
        addAndMakeVisible (*pageHolder);
    static_cast<juce::XEmbedComponent&> (*pageHolder).updateEmbeddedBounds();
    if (! isTimerRunning())
        startTimer (coverInterval);
    timerCallback();
}

void CCefBrowser::removePageFromSight()
{
    if (pageHolder->getParentComponent() != this)
        return;
    removeChildComponent (pageHolder.get());
    if (auto* window = getTopLevelComponent())           // the toolkit hasn't drawn anything below the page
        window->repaint (window->getLocalArea (this, getLocalBounds()));
}

// Sends what the host had no room for, and looks whether a menu or another component has come to lie over the page.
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

void CCefBrowser::cutOutCoveredParts()
{
    const auto newParts = findCoveredParts (*this);
    if (newParts == coveredParts)
        return;

    coveredParts = newParts;
    std::vector<platform::WindowPart> holes;
    for (const auto& part : coveredParts)
    {
        const auto area = part * getDesktopScaleFactor();
        holes.push_back ({ area.getX(), area.getY(), area.getWidth(), area.getHeight() });
    }
    platform::cutOutOfPage (static_cast<unsigned long> (hostWindow), holes);
}

void CCefBrowser::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

void CCefBrowser::lookAndFeelChanged() { send ("qzStyle=" + CLookAndFeelMgr::getInstance()->getStyleName()); }
