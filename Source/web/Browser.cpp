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

juce::String configuredHosts()
{
    juce::StringArray names;
    for (const auto host : { ServerHost::web, ServerHost::account, ServerHost::news, ServerHost::live,
                             ServerHost::liveapi, ServerHost::f10, ServerHost::home, ServerHost::company })
        names.addIfNotAlreadyThere (getServerHost (host));
    names.removeEmptyStrings();
    return names.joinIntoString (",");
}

// What lies over the component in its window, and what a column scrolls out of sight. A page covers all that the toolkit draws
// there, so these parts are cut out.
juce::Array<juce::Rectangle<int>> findCoveredParts (const juce::Component& component)
{
    juce::Array<juce::Rectangle<int>> parts;
    auto inSight = component.getLocalBounds();
    const auto* child = &component;
    for (const auto* parent = child->getParentComponent(); parent != nullptr; child = parent, parent = parent->getParentComponent())
    {
        for (int i = parent->getIndexOfChildComponent (child) + 1; i < parent->getNumChildComponents(); ++i)
        {
            auto* above = parent->getChildComponent (i);
            const auto area = component.getLocalArea (above, above->getLocalBounds()).getIntersection (component.getLocalBounds());
            const auto centre = above->getLocalArea (&component, area).getCentre();
            if (above->isVisible() && ! area.isEmpty() && (above->isOpaque() || above->hitTest (centre.x, centre.y)))
                parts.add (area);
        }
        inSight = inSight.getIntersection (component.getLocalArea (parent, parent->getLocalBounds()));
    }
    juce::RectangleList<int> outOfSight (component.getLocalBounds());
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
    page = nullptr;
}

//======================================================================================================================
bool CCefBrowser::launchHost()
{
    if (host != nullptr)
        return true;

    const auto program = platform::fileInRunFolder ("QZ_Browser").getFullPathName();
    auto process = platform::HostProcess::start (program.toStdString(),
                                                 { "--msgWindowID=" + std::to_string (id / 10 * 10),
                                                   "--hosts=" + configuredHosts().toStdString(),
                                                   "--style=" + CLookAndFeelMgr::getInstance()->getStyleName().toStdString(),
                                                   "--version=" + juce::String (ProgramVersion).toStdString(),
                                                   "--scale=" + std::to_string (getDesktopScaleFactor()) });
    if (process == nullptr)
    {
        getLogger().error ("The browser host doesn't start");
        return false;
    }
    host = std::make_unique<Host> (std::move (process), [this] { readHost(); });
    return true;
}

void CCefBrowser::send (const juce::String& text)
{
    if (host == nullptr)
        return;
    host->process->channel.send ({ id, window, text.toStdString() });
    if (host->process->channel.hasUnsent())
        startTimer (flushInterval);
}

void CCefBrowser::readHost()
{
    std::vector<platform::ChannelMessage> arrived;
    const auto* reading = host.get();
    const bool open = host->process->channel.receive (arrived);
    const SafePointer<Component> self (this);
    for (auto& message : arrived)
    {
        if (auto* pool = CWebComponentMgr::getInstance())
            pool->deliver ({ message.browserId,
                             juce::String::fromUTF8 (message.text.data(), static_cast<int> (message.text.size())),
                             message.window });
        if (self == nullptr)
            return;
    }
    if (! open && host.get() == reading)
        hostEnded();
}

// The clipboard loses the page's text with the host. One that hangs hasn't told whether another text has taken its place.
void CCefBrowser::keepCopied()
{
    if (const auto text = std::exchange (copied, {}); text.isNotEmpty() && ! hangs())
        juce::SystemClipboard::copyTextToClipboard (text);
}

// A page on show comes back by itself, but not twice within a minute: then its listener is told.
void CCefBrowser::hostEnded()
{
    keepCopied();
    page = nullptr;
    window = 0;
    host = nullptr;
    askedAt = 0;
    letFilmCover (false);
    if (hidden || content.isEmpty())
        return;

    getLogger().warn ("A browser host has ended");
    const auto now = juce::Time::getMillisecondCounter(), before = std::exchange (lastEnd, now);
    if ((before == 0 || now - before > crashPause) && launchHost())
    {
        sendUserInfo (userInfo);
        sendClientData (codes);
        setPlace (place);
        show (content);
    }
    else if (listener != nullptr)
    {
        listener->hostMessageArrived ({ id, "OnHostEnded", 0 });
    }
}

//======================================================================================================================
void CCefBrowser::take (const HostMessage& message)
{
    if (message.browserId == id)
        askedAt = 0;
    if (message.text == "HWND")
    {
        window = message.window;
        isAudible = true;                                // as each host begins
        coveredParts.clear();
        page = std::make_unique<PageHolder> (static_cast<unsigned long> (window), true, false);
        placePage();
    }
    else if (message.text == "OnLoadStart")
    {
        missing.clear();
    }
    else if (message.text.startsWith ("qzFetch="))
    {
        fetch (message.text.fromFirstOccurrenceOf ("=", false, false));
    }
    else if (message.text.startsWith ("qzMouseDown="))
    {
        juce::PopupMenu::dismissAllActiveMenus();        // the toolkit doesn't hear of clicks into a page
        platform::DesktopWindows::pageClicked (*this,
                                               static_cast<juce::uint32> (message.text.fromFirstOccurrenceOf ("=", false, false)
                                                                              .getLargeIntValue()));
    }
    else if (message.text == "qzTyping" && page != nullptr)
    {
        page->grabKeyboardFocus();
    }
    else if (message.text == "qzClicked" && listener != nullptr)
    {
        listener->pageClicked();
    }
    else if (message.text == "qzFilm=1")                 // a film fills the screen, in a window of the host
    {
        letFilmCover (true);
        send ("qzFilmInFront");
    }
    else if (message.text == "qzFilm=0")
    {
        letFilmCover (false);
    }
    else if (message.text.startsWith ("qzPlace="))
    {
        place = message.text.fromFirstOccurrenceOf ("=", false, false).getIntValue();
    }
    else if (message.text.startsWith ("qzCopied="))
    {
        copied = message.text.fromFirstOccurrenceOf ("=", false, false);
    }
    else if (message.text.startsWith ("qzKey="))
    {
        const int key = message.text.fromFirstOccurrenceOf ("=", false, false).getIntValue();
        if (auto* pool = CWebComponentMgr::getInstance())
            pool->passKeyOn (key, *this);
    }
}

void CCefBrowser::letFilmCover (bool isRunning)
{
    filmFillsScreen = isRunning;
    platform::DesktopWindows::letFilmCover (*this, isRunning);
}

void CCefBrowser::returnFilm()
{
    if (filmFillsScreen)
        send ("qzFilmInPage");
}

// Pages of hosts that only the market-data library answers for.
void CCefBrowser::fetch (const juce::String& request)
{
    const auto number = request.upToFirstOccurrenceOf (";", false, false), url = request.fromFirstOccurrenceOf (";", false, false);
    const auto address = host::parseAddress (url.toStdString());
    if (! host::isLibraryHost (address.host))
        return send ("qzFetched=" + number + ";0;");
    dvex::QZdata_get ("https://" + address.host, 443, address.rest.empty() ? "/" : address.rest.substr (0, address.rest.find ('#')),
                      toMessageThread (*this, [url, number = number.toStdString(), askingHost = host.get()]
                          (CCefBrowser& self, const std::string& body, const std::string&, dvex::getter_indicator status)
    {
        if (self.host == nullptr || self.host.get() != askingHost)
            return;
        const bool good = status == dvex::getter_indicator::data;
        if (good)
            self.missing.erase (url);
        else
            self.missing.insert (url);
        self.host->process->channel.send ({ self.id, self.window, "qzFetched=" + number + (good ? ";1;" + body : ";0;") });
        if (self.host->process->channel.hasUnsent())
            self.startTimer (flushInterval);
    }));
}

void CCefBrowser::loadURL (const juce::String& url, bool force)
{
    if (url.isNotEmpty() && (force || addressKey + url != content || host == nullptr))
        show (addressKey + url);
}

void CCefBrowser::loadString (const juce::String& html)
{
    if (html.isNotEmpty())
        show (textKey + html);
}

void CCefBrowser::show (const juce::String& command)
{
    content = command;
    if (hangs())
        return hostEnded();                              // shows the content in another host
    if (! launchHost())
        return;
    lookAndFeelChanged();                                // the host may have waited in the pool since another skin was on
    sendPage (content);
}

// What the host still says of the former page comes with the former id.
void CCefBrowser::sendPage (const juce::String& command)
{
    id = id / 10 * 10 + (id + 1) % 10;
    if (host != nullptr && askedAt == 0)
        askedAt = juce::Time::getMillisecondCounter();
    send ("qzBrowserId=" + juce::String (id));
    send (command);
}

bool CCefBrowser::hangs() const { return askedAt != 0 && juce::Time::getMillisecondCounter() - askedAt > patience; }

void CCefBrowser::reload()
{
    if (host != nullptr && ! hangs())
        send ("qzReload");
    else if (content.isNotEmpty())
        show (content);
}

void CCefBrowser::setPlace (int pixels)
{
    place = pixels;
    if (launchHost())
        send ("qzPlace=" + juce::String (pixels));
}

void CCefBrowser::goBack() { send ("qzGoBack"); }

void CCefBrowser::setHidden (bool shouldBeHidden)
{
    hidden = shouldBeHidden;
    if (hidden)
    {
        sendPage (blankPage);
        content = {};
        place = 0;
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
    codes = newCodes;
    send ("qzClientData=" + (codes.isNotEmpty() ? codes : juce::String ("empty")));
}

void CCefBrowser::sendKData (const juce::String& json) { send ("qzKData=" + json); }
void CCefBrowser::sendQuotation (const juce::String& json) { send ("qzQuotation=" + json); }

//======================================================================================================================
void CCefBrowser::placePage()
{
    if (page == nullptr)
        return;

    const bool shown = ! hidden && isShowing() && ! getLocalBounds().isEmpty();
    if (shown != std::exchange (isAudible, shown))
        send (shown ? "qzShown=1" : "qzShown=0");        // nobody hears a page that he can't see
    if (! shown)
    {
        if (page->getParentComponent() == this)
        {
            removeChildComponent (page.get());
            if (auto* top = getTopLevelComponent())
                top->repaint (top->getLocalArea (this, getLocalBounds()));
        }
        return;
    }

    page->setBounds (getLocalBounds());
    if (page->getParentComponent() != this)
        addAndMakeVisible (*page);
    static_cast<juce::XEmbedComponent&> (*page).updateEmbeddedBounds();
    if (! isTimerRunning())
        startTimer (coverInterval);
    timerCallback();
}

void CCefBrowser::timerCallback()
{
    if (host != nullptr)
        host->process->channel.flush();
    const bool waiting = host != nullptr && host->process->channel.hasUnsent();
    const bool shown = page != nullptr && page->getParentComponent() == this;
    if (shown)
    {
        const auto covered = findCoveredParts (*this);
        if (covered != std::exchange (coveredParts, covered))
        {
            std::vector<platform::WindowPart> holes;
            for (const auto& part : covered)
            {
                const auto area = part * getDesktopScaleFactor();
                holes.push_back ({ area.getX(), area.getY(), area.getWidth(), area.getHeight() });
            }
            platform::cutOutOfPage (static_cast<unsigned long> (window), holes);
        }
    }
    if (waiting)
        startTimer (flushInterval);
    else if (shown)
        startTimer (coverInterval);
    else
        stopTimer();
}

void CCefBrowser::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

void CCefBrowser::lookAndFeelChanged() { send ("qzStyle=" + CLookAndFeelMgr::getInstance()->getStyleName()); }
