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
constexpr int sendInterval = 5, coverInterval = 100;     // milliseconds
constexpr juce::uint32 shortestLifeOfHost = 60000;       // milliseconds
const char* const loadAddress = "qzAddress=";
const char* const showText = "qzLoadString=";
const char* const showBlankPage = "qzAddress=about:blank";

// The program's own web servers, with commas between them. Only their pages may call functions of the program.
juce::String listTrustedServers()
{
    juce::StringArray names;
    for (const auto host : { ServerHost::web, ServerHost::account, ServerHost::news, ServerHost::live,
                             ServerHost::liveapi, ServerHost::f10, ServerHost::home, ServerHost::company })
        names.addIfNotAlreadyThere (getServerHost (host));
    names.removeEmptyStrings();
    return names.joinIntoString (",");
}

// The part of the browser that lies behind a component. A transparent component covers nothing.
juce::Rectangle<int> findPartCoveredBy (juce::Component& component, const juce::Component& browser)
{
    const auto sharedArea = browser.getLocalArea (&component, component.getLocalBounds()).getIntersection (browser.getLocalBounds());
    if (sharedArea.isEmpty() || ! component.isVisible())
        return {};

    // The toolkit doesn't know whether a component is transparent. Usually, a transparent one lets clicks through.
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
}

// The program that shows the page. Its messages are read as soon as they come.
struct CCefBrowser::Host
{
    Host (std::unique_ptr<platform::HelperProcess> itsProcess, std::function<void()> onReadable)
        : process (std::move (itsProcess)), watch (process->channel.getDescriptor(), std::move (onReadable)) {}

    const std::unique_ptr<platform::HelperProcess> process;
    const platform::ReadableWatch watch;
    JUCE_DECLARE_WEAK_REFERENCEABLE (Host)
};

// Holds the window of the page. Where that window ends a pixel too early, the background shows.
struct CCefBrowser::EmbeddedPage final : juce::XEmbedComponent
{
    using XEmbedComponent::XEmbedComponent;
    void paint (juce::Graphics& g) override { g.fillAll (findColour (skin::window::background)); }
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
}

//======================================================================================================================
// Starts the browser's host, the program QZ_Browser, which shows the page. Nothing happens if the host runs already. False: it can't be started.
bool CCefBrowser::launchHost()
{
    if (host != nullptr)
        return true;

    const auto program = platform::fileInRunFolder ("QZ_Browser").getFullPathName();
    auto process = platform::HelperProcess::start (program.toStdString(),
                                                   { "--msgWindowID=" + std::to_string (toBrowserId (pageId)),
                                                     "--hosts=" + listTrustedServers().toStdString(),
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

// Sends a message to the host. If the host can't take all of it now, the timer sends the rest.
void CCefBrowser::sendBytes (const std::string& message)
{
    if (host == nullptr)
        return;
    host->process->channel.send ({ .browserId = pageId, .text = message });
    if (host->process->channel.hasUnsent())
        startTimer (sendInterval);
}

// Carries out what the host has sent. If the host has ended, another one takes its place.
void CCefBrowser::readHostMessages()
{
    const auto* sender = host.get();
    std::vector<platform::ChannelMessage> messages;
    const bool isSenderRunning = host->process->channel.receive (messages);

    const SafePointer<Component> self (this);
    for (const auto& message : messages)
    {
        const auto text = juce::String::fromUTF8 (message.text.data(), static_cast<int> (message.text.size()));
        if (auto* pool = CWebComponentMgr::getInstance())
            pool->deliver ({ message.browserId, text, message.window });
        if (self == nullptr)                             // The message has closed the browser.
            return;
    }

    const bool hasMessageReplacedHost = host.get() != sender;
    if (! isSenderRunning && ! hasMessageReplacedHost)
        replaceHost();
}

// What the user has copied from the page would leave the clipboard together with the host, so the program puts the text there itself. If the host
// hangs, this isn't done: the user may have copied something else since.
void CCefBrowser::keepCopiedText()
{
    if (copiedText.isNotEmpty() && ! isHostHanging())
        juce::SystemClipboard::copyTextToClipboard (copiedText);
    copiedText = {};
}

// Ends the program that shows the page.
void CCefBrowser::endHost()
{
    keepCopiedText();
    embeddedPage = nullptr;
    pageWindow = 0;
    host = nullptr;
    waitingForHostSince = {};
    setVideoFillsScreen (false);
}

// Ends a host that hangs or has broken down. If its page was on show, a new host loads the page again. But if the former host broke down less than a
// minute ago, too, the page stays away, and the panel or window around the browser is told.
void CCefBrowser::replaceHost()
{
    endHost();
    const bool isPageOnShow = ! hidden && pageCommand.isNotEmpty();
    if (! isPageOnShow)
        return;

    getLogger().warn ("A browser host has ended");
    const auto now = juce::Time::getMillisecondCounter();
    const bool breaksDownAgain = latestBreakdown && now - *latestBreakdown <= shortestLifeOfHost;
    latestBreakdown = now;
    if (! breaksDownAgain && launchHost())
    {
        sendUserInfo (userInfo);
        sendClientData (watchListCodes);
        setScrollPosition (scrollPosition);
        show (pageCommand);
    }
    else if (listener != nullptr)
    {
        listener->hostMessageArrived ({ .pageId = pageId, .text = "OnHostEnded" });
    }
}

//======================================================================================================================
// The host tells what happens in the page. For instance, "qzPlace=700" means that the user has scrolled down by 700 pixels. Until a new page
// comes, the user can still click and scroll the former one.
void CCefBrowser::handleHostMessage (const HostMessage& message)
{
    const auto event = message.text.upToFirstOccurrenceOf ("=", false, false);
    const auto value = message.text.fromFirstOccurrenceOf ("=", false, false);
    const bool hasHostBegunNewPage = message.pageId == pageId;
    if (hasHostBegunNewPage)
        waitingForHostSince = {};                                // The host doesn't hang.

    if (event == "HWND")
        pageWindowOpened (message.window);
    else if (event == "OnLoadStart")
        missingFiles.clear();
    else if (event == "qzFetch")
        fetchForPage (value);
    else if (event == "qzMouseDown")
        tellToolkitOfClick (*this, static_cast<juce::uint32> (value.getLargeIntValue()));
    else if (event == "qzTyping" && embeddedPage != nullptr)     // The user has clicked a field where he can type.
        embeddedPage->grabKeyboardFocus();
    else if (event == "qzClicked" && listener != nullptr)        // The user has clicked elsewhere in the page.
        listener->pageClicked();
    else if (event == "qzFilm")
        setVideoFillsScreen (value == "1");
    else if (event == "qzPlace")
        scrollPosition = value.getIntValue();
    else if (event == "qzCopied")
        copiedText = value;
    else if (event == "qzKey")                                   // The user has pressed a key that means nothing to the page.
        CWebComponentMgr::getInstance()->giveKeyToMainWindow (value.getIntValue(), *this);
}

// The program that runs the web pages of this component has opened a window for them, which becomes a part of the component. In a new window, pages
// have sound, and no holes are cut out yet for menus that cover the page.
void CCefBrowser::pageWindowOpened (uint64_t window)
{
    pageWindow = window;
    isPageMuted = false;
    holesInPageWindow.clear();
    embeddedPage = std::make_unique<EmbeddedPage> (static_cast<unsigned long> (window));
    placePage();
}

// A video of the page begins or ends to fill the screen. The page's own window must not cover the video, also if this window otherwise stays on top.
void CCefBrowser::setVideoFillsScreen (bool fillsScreen)
{
    videoFillsScreen = fillsScreen;
    platform::DesktopWindows::letVideoCoverWindow (*this, fillsScreen);
    if (fillsScreen)
        send ("qzFilmInFront");
}

void CCefBrowser::returnVideoToPage()
{
    if (videoFillsScreen)
        send ("qzFilmInPage");
}

// The page needs a file from a simulated server, which only the market-data library can reach. The request "12;https://web.tarnwick.test/rank" is
// answered by "qzFetched=12;1;" and the file's content, or by "qzFetched=12;0;" if the file can't be had. Then the page counts as incomplete.
void CCefBrowser::fetchForPage (const juce::String& request)
{
    const auto number = request.upToFirstOccurrenceOf (";", false, false).toStdString();
    const auto url = request.fromFirstOccurrenceOf (";", false, false);
    const auto [scheme, server, pathAndQuery] = browser_host::parseAddress (url.toStdString());
    if (host == nullptr || ! browser_host::isSimulatedHost (server))
        return sendBytes ("qzFetched=" + number + ";0;");

    auto path = pathAndQuery.substr (0, pathAndQuery.find ('#'));
    if (path.empty())
        path = "/";
    dvex::QZdata_get ("https://" + server, 443, path, toMessageThread (*host, [this, url, number]
        (Host&, const std::string& content, const std::string&, dvex::getter_indicator status)
    {
        const bool isFetched = status == dvex::getter_indicator::data;
        if (isFetched)
            missingFiles.erase (url);
        else
            missingFiles.insert (url);
        sendBytes ("qzFetched=" + number + (isFetched ? ";1;" + content : ";0;"));
    }));
}

// Loads an address. If it is the one that was loaded last, it is loaded again only if reloadIfShown is true.
void CCefBrowser::loadURL (const juce::String& url, bool reloadIfShown)
{
    const bool isOnShow = host != nullptr && pageCommand == loadAddress + url;
    if (url.isNotEmpty() && (reloadIfShown || ! isOnShow))
        show (loadAddress + url);
}

void CCefBrowser::loadString (const juce::String& html)
{
    if (html.isNotEmpty())
        show (showText + html);
}

// Has the host show a page. The command holds the page's address, or a text that the program has written.
void CCefBrowser::show (const juce::String& newPageCommand)
{
    pageCommand = newPageCommand;
    if (isHostHanging())
        return replaceHost();                            // The new host carries out pageCommand.
    if (! launchHost())
        return;
    sendSkin();                                          // The skin may have changed since the host was started.
    sendPageCommand (pageCommand);
}

// Has the host show another page. The page gets a new id, by which late messages about the former page can be told from messages about this one.
void CCefBrowser::sendPageCommand (const juce::String& command)
{
    pageId = getNextPageId (pageId);
    if (host != nullptr && ! waitingForHostSince)
        waitingForHostSince = juce::Time::getMillisecondCounter();
    send ("qzBrowserId=" + juce::String (pageId));
    send (command);
}

bool CCefBrowser::isHostHanging() const
{
    return waitingForHostSince && juce::Time::getMillisecondCounter() - *waitingForHostSince > longestSilence;
}

void CCefBrowser::reload()
{
    if (host != nullptr && ! isHostHanging())
        send ("qzReload");
    else if (pageCommand.isNotEmpty())
        show (pageCommand);
}

// The next page opens scrolled down by this many pixels. The host has to know that before it loads the page, so it is started here.
void CCefBrowser::setScrollPosition (int pixels)
{
    scrollPosition = pixels;
    if (launchHost())
        send ("qzPlace=" + juce::String (pixels));
}

// A browser whose panel has closed is hidden: it forgets its page and waits for the next panel, which makes it visible again.
void CCefBrowser::setHidden (bool shouldBeHidden)
{
    hidden = shouldBeHidden;
    if (hidden)
    {
        sendPageCommand (showBlankPage);
        pageCommand = {};
        scrollPosition = 0;
    }
    placePage();
}

// Tells the page who uses it. The text is empty if nobody is signed in.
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
// The host shows the page in a window. This window must follow the component, and disappear while the component is out of sight.
void CCefBrowser::placePage()
{
    if (embeddedPage == nullptr)
        return;

    const bool isInSight = ! hidden && isShowing() && ! getLocalBounds().isEmpty();
    const bool mustBeMuted = ! isInSight;
    if (mustBeMuted != isPageMuted)
    {
        isPageMuted = mustBeMuted;
        send (mustBeMuted ? "qzShown=0" : "qzShown=1");
    }
    if (! isInSight)
        return removePageFromSight();

    embeddedPage->setBounds (getLocalBounds());
    if (embeddedPage->getParentComponent() != this)
        addAndMakeVisible (*embeddedPage);
    embeddedPage->updateEmbeddedBounds();

    cutOutCoveredParts();
    if (! isTimerRunning())
        startTimer (coverInterval);                      // A menu may open over the page later.
}

void CCefBrowser::removePageFromSight()
{
    if (embeddedPage->getParentComponent() != this)
        return;
    removeChildComponent (embeddedPage.get());
    auto& window = *getTopLevelComponent();
    window.repaint (window.getLocalArea (this, getLocalBounds()));               // The toolkit hasn't painted what lay behind the page.
}

// Sends the host what it had no room for before, and cuts out of the page what a menu or another component has come to cover.
void CCefBrowser::timerCallback()
{
    if (host != nullptr)
        host->process->channel.flush();
    const bool isPageInSight = embeddedPage != nullptr && embeddedPage->getParentComponent() == this;
    if (isPageInSight)
        cutOutCoveredParts();

    const bool hasUnsentMessages = host != nullptr && host->process->channel.hasUnsent();
    if (hasUnsentMessages)
        startTimer (sendInterval);
    else if (isPageInSight)
        startTimer (coverInterval);
    else
        stopTimer();
}

// The page's window covers all that the toolkit draws there. So holes are cut into the window where other components are to be seen.
void CCefBrowser::cutOutCoveredParts()
{
    auto newHoles = findCoveredParts (*this);
    for (const auto& part : findPartsScrolledAway (*this))
        newHoles.add (part);
    if (newHoles == holesInPageWindow)
        return;

    holesInPageWindow = newHoles;
    std::vector<platform::WindowPart> holesInPixels;
    for (const auto& hole : holesInPageWindow)
    {
        const auto pixels = hole * getDesktopScaleFactor();
        holesInPixels.push_back ({ pixels.getX(), pixels.getY(), pixels.getWidth(), pixels.getHeight() });
    }
    platform::cutOutOfPage (static_cast<unsigned long> (pageWindow), holesInPixels);
}

void CCefBrowser::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

void CCefBrowser::sendSkin() { send ("qzStyle=" + CLookAndFeelMgr::getInstance()->getStyleName()); }
