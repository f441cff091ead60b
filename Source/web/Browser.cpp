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
constexpr int timeUntilSendingAgain = 5, timeUntilNextSearchForMenus = 100;     // milliseconds
constexpr auto addressCommand = "qzAddress=", textCommand = "qzLoadString=", showBlankPage = "qzAddress=about:blank";
constexpr auto noSuchFile = ";0;", fileFollows = ";1;";       // answers to a page that needs a file

// What happens in a web page, as the program that shows it calls these events.
constexpr auto windowOpened = "HWND", loadingStarted = "OnLoadStart", fileNeeded = "qzFetch", mousePressed = "qzMouseDown",
               textFieldClicked = "qzTyping", otherPlaceClicked = "qzClicked", videoFilledOrLeftScreen = "qzFilm", pageScrolled = "qzPlace",
               textCopied = "qzCopied", unusedKeyPressed = "qzKey";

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

// Whether the user sees this area of the browser through a component in front of it. This is so if his clicks go through the component, too.
bool isSeenThrough (juce::Component& component, const juce::Component& browser, juce::Rectangle<int> area)
{
    const auto centre = component.getLocalArea (&browser, area).getCentre();
    return ! component.isOpaque() && ! component.hitTest (centre.x, centre.y);
}

// The part of the browser that can't be seen because of a component in front of it.
juce::Rectangle<int> findPartCoveredBy (juce::Component& component, const juce::Component& browser)
{
    const auto componentArea = browser.getLocalArea (&component, component.getLocalBounds());
    const auto sharedArea = componentArea.getIntersection (browser.getLocalBounds());
    if (sharedArea.isEmpty() || ! component.isVisible() || isSeenThrough (component, browser, sharedArea))
        return {};
    return sharedArea;
}

// All components that are drawn in front of this one.
std::vector<juce::Component*> findComponentsInFrontOf (const juce::Component& component)
{
    std::vector<juce::Component*> inFront;
    const auto* child = &component;
    for (const auto* parent = child->getParentComponent(); parent != nullptr; parent = parent->getParentComponent())
    {
        for (int i = parent->getIndexOfChildComponent (child) + 1; i < parent->getNumChildComponents(); ++i)
            inFront.push_back (parent->getChildComponent (i));
        child = parent;
    }
    return inFront;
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

// The parts of the browser that can't be seen, because they are scrolled away or behind an open menu, for example.
juce::Array<juce::Rectangle<int>> findHiddenParts (const juce::Component& browser)
{
    juce::Array<juce::Rectangle<int>> parts;
    for (auto* component : findComponentsInFrontOf (browser))
    {
        const auto part = findPartCoveredBy (*component, browser);
        if (! part.isEmpty())
            parts.add (part);
    }
    for (const auto& part : findPartsScrolledAway (browser))
        parts.add (part);
    return parts;
}

// Closes open menus and activates the window. The toolkit doesn't notice clicks into a web page.
void handleClickInPage (const juce::Component& page, juce::uint32 time)
{
    juce::PopupMenu::dismissAllActiveMenus();
    platform::DesktopWindows::pageClicked (page, time);
}

// Each web page is shown by a separate program, the host. This delivers messages from the host of `browser`. While one of
// them is handled, `browser` may be destroyed. The pointer then becomes null, and all later messages are dropped.
void deliverMessages (const std::vector<platform::ChannelMessage>& messages, const juce::Component::SafePointer<juce::Component>& browser)
{
    // The pool knows all browsers, and finds the receiver by its browserId. While the program ends, the pool is null.
    for (const auto& message : messages)
        if (browser != nullptr)
            if (auto* pool = CWebComponentMgr::getInstance())
                pool->deliver ({ message.browserId, juce::String::fromUTF8 (message.text.data(), (int) message.text.size()), message.window });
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

CCefBrowser::CCefBrowser (uint32_t browserId) : BaseBrowser (browserId) { setOpaque (true); CWebComponentMgr::getInstance()->addBrowser (*this); }

CCefBrowser::~CCefBrowser()
{
    if (auto* pool = CWebComponentMgr::getInstanceWithoutCreating())
        pool->removeBrowser (*this);
}

// Starts the program that shows the page, unless it runs already. The result is false if it can't be started.
bool CCefBrowser::launchHost()
{
    if (host != nullptr)
        return true;
    const auto program = platform::fileInRunFolder ("QZ_Browser").getFullPathName();
    auto process = platform::HelperProcess::start (program.toStdString(),
                                                   { "--msgWindowID=" + std::to_string (getBrowserId()),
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

// Sends a message to the program that shows the page. What it can't take yet is sent later.
void CCefBrowser::sendBytes (const std::string& message)
{
    if (host == nullptr)
        return;
    host->process->channel.send ({ .browserId = pageId, .text = message });
    if (hasUnsentMessages())
        startTimer (timeUntilSendingAgain);
}

// The page of this browser is shown by a separate program, the host. This handles what the host has sent. If the host
// has ended, another one is started for a page that is still needed.
void CCefBrowser::readHostMessages()
{
    // While a message is handled, the `host` object may be destroyed, and perhaps the whole browser with it. The weak
    // reference then becomes null.
    const juce::WeakReference<Host> weakHost (host.get());
    std::vector<platform::ChannelMessage> messages;
    const bool hasHostEnded = ! weakHost->process->channel.receive (messages);
    deliverMessages (messages, this);

    // If the browser was destroyed, none of its members may be used any more.
    const bool isPageClosed = weakHost == nullptr;
    if (hasHostEnded && ! isPageClosed)
        replaceHost();
}

// When the separate program that shows the web page ends, the clipboard loses any text that the user has copied from the
// page. So this program copies the same text once more, in its own name.
void CCefBrowser::keepCopiedText()
{
    if (isClipboardTextFromPage())
        juce::SystemClipboard::copyTextToClipboard (copiedText);
    copiedText = {};
}

// Ends the program that shows the page.
void CCefBrowser::endHost()
{
    keepCopiedText();
    embeddedPage = nullptr;
    pageWindow = 0;
    host = nullptr;                                      // ends the program
    stopWaitingForPage();
    setVideoFillsScreen (false);
}

// Restarts the program that shows the page, unless the page has made it crash twice within a minute.
void CCefBrowser::replaceHost()
{
    endHost();
    const bool hasPage = ! hidden && pageCommand.isNotEmpty();
    if (! hasPage)
        return;
    getLogger().warn ("A browser host has ended");
    const bool isSecondCrashWithinMinute = hasCrashedWithinMinute();
    latestCrash = juce::Time::getMillisecondCounter();
    if (! isSecondCrashWithinMinute && launchHost())
        restorePage();
    else if (listener != nullptr)
        listener->hostMessageArrived ({ .pageId = pageId, .text = "OnHostEnded" });
}

void CCefBrowser::restorePage()
{
    sendUserInfo (userInfo);
    sendClientData (watchListCodes);
    setScrollPositionOfNextPage (scrollPosition);
    show (pageCommand);
}

// Reacts to what has happened in the web page.
void CCefBrowser::handleHostMessage (const HostMessage& message)
{
    stopWaitingFor (message.pageId);                     // Any message shows that the program which shows the page doesn't hang.
    const auto event = message.text.upToFirstOccurrenceOf ("=", false, false);
    const auto value = message.text.fromFirstOccurrenceOf ("=", false, false);
    if (event == windowOpened)
        embedPageWindow (message.window);
    else if (event == loadingStarted)
        missingFiles.clear();                            // The former page had asked for them.
    else if (event == fileNeeded)
        fetchFile (value);
    else
        handleUserAction (event, value);
}

// Reacts to what the user has done in the web page. What `value` means depends on the action.
void CCefBrowser::handleUserAction (const juce::String& action, const juce::String& value)
{
    if (action == mousePressed)
    {
        const auto timeOfClick = static_cast<juce::uint32> (value.getLargeIntValue());
        handleClickInPage (*this, timeOfClick);
    }
    else if (action == textFieldClicked && embeddedPage != nullptr)
        embeddedPage->grabKeyboardFocus();
    else if (action == otherPlaceClicked && listener != nullptr)
        listener->pageClicked();
    else if (action == videoFilledOrLeftScreen)
        setVideoFillsScreen (value == "1");
    else if (action == pageScrolled)
        scrollPosition = value.getIntValue();
    else if (action == textCopied)
    {
        // The clipboard loses this text when the program that shows the page ends. Then it is copied again from here.
        copiedText = value;
    }
    else if (action == unusedKeyPressed)
    {
        // The page has no use for this key, which is given by its number.
        CWebComponentMgr::getInstance()->giveKeyToMainWindow (value.getIntValue(), *this);
    }
}

// Makes the window of the web page a part of this component.
void CCefBrowser::embedPageWindow (uint64_t window)
{
    pageWindow = window;
    isPageMuted = false;
    partsCutOut.clear();
    embeddedPage = std::make_unique<EmbeddedPage> (static_cast<unsigned long> (window));
    placePage();
}

// A video in the web page begins or ends to fill the screen. The window with the page mustn't cover the video, even if
// this window otherwise stays on top of all others.
void CCefBrowser::setVideoFillsScreen (bool fillsScreen)
{
    videoFillsScreen = fillsScreen;
    platform::DesktopWindows::letVideoCoverWindow (*this, fillsScreen);

    // Another program, QZ_Browser, shows the web page. This message has QZ_Browser bring the video to the front.
    if (fillsScreen)
        send ("qzFilmInFront");
}

// The path that a server gets. What follows a # in an address is for the page only.
static std::string getPathForServer (const std::string& pathInAddress)
{
    const auto path = pathInAddress.substr (0, pathInAddress.find ('#'));
    return path.empty() ? "/" : path;
}

// Fetches a file that the web page needs. The request contains a number, which the answer repeats, and the file's
// address: "12;https://web.test/rank".
void CCefBrowser::fetchFile (const juce::String& request)
{
    // The host is the separate program that shows the page. Without a host, nobody waits for the file.
    if (host == nullptr)
        return;
    const auto number = request.upToFirstOccurrenceOf (";", false, false).toStdString();
    const auto url = request.fromFirstOccurrenceOf (";", false, false);
    const auto [scheme, server, path] = browser_host::parseAddress (url.toStdString());

    // Only the servers that this program simulates have files. From any other server, the file counts as missing.
    if (browser_host::isSimulatedHost (server))
        askSimulatedServer (server, path, url, number);
    else
        sendBytes ("qzFetched=" + number + noSuchFile);
}

// Asks a server for a file, and sends the answer to the web page, if the page is still open then.
void CCefBrowser::askSimulatedServer (const std::string& server, const std::string& path, const juce::String& url, const std::string& number)
{
    const auto sendAnswer = [this, url, number] (auto&, const std::string& content, const std::string&, auto status)
    {
        const bool exists = status == dvex::getter_indicator::data;
        sendFile (url, number, content, exists);
    };
    constexpr int httpsPort = 443;
    dvex::QZdata_get ("https://" + server, httpsPort, getPathForServer (path), toMessageThread (*host, sendAnswer));
}

// Sends the web page a file that it has asked for, or tells it that there is no such file.
void CCefBrowser::sendFile (const juce::String& url, const std::string& number, const std::string& content, bool exists)
{
    if (exists)
        missingFiles.erase (url);
    else
        missingFiles.insert (url);
    sendBytes ("qzFetched=" + number + (exists ? fileFollows + content : noSuchFile));
}

// Shows the web page with this address. If it is on show already, it is loaded again only with `loadAlways`.
void CCefBrowser::loadURL (const juce::String& url, Loading loading)
{
    // A separate program shows the page. `pageCommand` is the command that it got for the present page.
    const auto command = addressCommand + url;
    const bool isOnShow = isRunning() && pageCommand == command;
    if (url.isNotEmpty() && (loading == loadAlways || ! isOnShow))
        show (command);
}

void CCefBrowser::loadString (const juce::String& html) { if (html.isNotEmpty()) show (textCommand + html); }

// Has the host, a separate program, show a web page. The command holds the page's address, or its whole text if the
// main program has written the page itself.
void CCefBrowser::show (const juce::String& newPageCommand)
{
    pageCommand = newPageCommand;

    // A host that hangs is replaced by a new one, which also gets `pageCommand`.
    if (isHostHanging())
        return replaceHost();

    // This starts a host if none is running. Without one, no page can be shown.
    if (! launchHost())
        return;

    // The user may have chosen another skin, which means other colours, since the host was started.
    sendSkin();
    sendPageCommand (pageCommand);
}

// Asks the program that shows web pages for another page. Each page has a number, so that its messages can be told from those of the former page.
void CCefBrowser::sendPageCommand (const juce::String& command)
{
    startWaitingForPage();
    pageId = getNextPageId (pageId);
    send ("qzBrowserId=" + juce::String (pageId));
    send (command);
}

bool CCefBrowser::isHostHanging() const { return waitingForPageSince && juce::Time::getMillisecondCounter() - *waitingForPageSince > longestSilence; }

// Loads the page again. If the program that shows it has ended or hangs, another one is started for the page.
void CCefBrowser::reload()
{
    if (host != nullptr && ! isHostHanging())
        send ("qzReload");
    else if (pageCommand.isNotEmpty())
        show (pageCommand);
}

// Sets how far down the next page is scrolled when it opens.
void CCefBrowser::setScrollPositionOfNextPage (int pixels)
{
    scrollPosition = pixels;
    launchHost();                                        // The program that shows the page has to know the position before it loads the page.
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

// Tells the page who uses it: a signed-in user or a visitor. As long as the program doesn't know this, the text is empty, and isn't sent.
void CCefBrowser::sendUserInfo (const juce::String& json)
{
    userInfo = json;                                     // kept in case that the page crashes and is opened again
    if (json.isNotEmpty())
        send ("qzUserInfo=" + json);
}

void CCefBrowser::sendClientData (const juce::String& newCodes)
{
    watchListCodes = newCodes;
    send ("qzClientData=" + (newCodes.isNotEmpty() ? newCodes : juce::String ("empty")));
}

// Puts the web page where this component is on the screen, or hides it together with the component. The page has a
// window of its own, which doesn't follow the component by itself.
void CCefBrowser::placePage()
{
    if (embeddedPage == nullptr)
        return;
    const bool isVisibleToUser = ! hidden && isShowing() && ! getLocalBounds().isEmpty();

    // A page that can't be seen mustn't be heard. In spite of its name, this message only switches the sound.
    const bool mustBeMuted = ! isVisibleToUser;
    if (mustBeMuted != isPageMuted)
        send (mustBeMuted ? "qzShown=0" : "qzShown=1");
    isPageMuted = mustBeMuted;

    if (isVisibleToUser)
        showEmbeddedPage();
    else
        removePageFromSight();
}

// Lets the web page fill this component, but not cover the menus in front of it.
void CCefBrowser::showEmbeddedPage()
{
    embeddedPage->setBounds (getLocalBounds());
    if (! isPageInSight())
        addAndMakeVisible (*embeddedPage);
    embeddedPage->updateEmbeddedBounds();
    keepMenusUncovered();
}

void CCefBrowser::keepMenusUncovered() { uncoverMenus(); if (! isTimerRunning()) startTimer (timeUntilNextSearchForMenus); }

// Hides the web page, and paints what lay behind it, which the toolkit doesn't do by itself.
void CCefBrowser::removePageFromSight()
{
    if (! isPageInSight())
        return;
    removeChildComponent (embeddedPage.get());
    auto& window = *getTopLevelComponent();
    window.repaint (window.getLocalArea (this, getLocalBounds()));
}

bool CCefBrowser::isPageInSight() const { return embeddedPage != nullptr && embeddedPage->getParentComponent() == this; }
bool CCefBrowser::hasUnsentMessages() const { return host != nullptr && host->process->channel.hasUnsent(); }

// Sends messages that had to wait, and lets menus appear that have opened in front of the web page.
void CCefBrowser::timerCallback()
{
    if (hasUnsentMessages())
        host->process->channel.flush();
    if (isPageInSight())
        uncoverMenus();
    if (hasUnsentMessages())
        startTimer (timeUntilSendingAgain);
    else if (isPageInSight())
        startTimer (timeUntilNextSearchForMenus);
    else
        stopTimer();
}

// Cuts holes into the window of the web page, so that menus and other components in front of it can be seen.
void CCefBrowser::uncoverMenus()
{
    const auto hiddenParts = findHiddenParts (*this);
    if (hiddenParts == partsCutOut)
        return;
    partsCutOut = hiddenParts;
    std::vector<platform::WindowPart> holes;
    for (const auto& part : hiddenParts)
    {
        const auto pixels = part * getDesktopScaleFactor();
        holes.push_back ({ pixels.getX(), pixels.getY(), pixels.getWidth(), pixels.getHeight() });
    }
    platform::cutOutOfPage (static_cast<unsigned long> (pageWindow), holes);
}

void CCefBrowser::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

void CCefBrowser::sendSkin() { send ("qzStyle=" + CLookAndFeelMgr::getInstance()->getStyleName()); }
