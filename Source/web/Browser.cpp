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

// Only web pages of the program's own servers may call its functions. This lists the servers, with commas between.
juce::String listTrustedServers()
{
    juce::StringArray names;
    for (const auto host : { ServerHost::web, ServerHost::account, ServerHost::news, ServerHost::live,
                             ServerHost::liveapi, ServerHost::f10, ServerHost::home, ServerHost::company })
        names.addIfNotAlreadyThere (getServerHost (host));

    // A server that isn't configured has an empty name.
    names.removeEmptyStrings();
    return names.joinIntoString (",");
}

// Whether the user sees this area of the browser through a component in front of it. This is so if his clicks go through the component, too.
bool isSeenThrough (juce::Component& component, const juce::Component& browser, juce::Rectangle<int> area)
{
    const auto centre = component.getLocalArea (&browser, area).getCentre();
    return ! component.isOpaque() && ! component.hitTest (centre.x, centre.y);
}

// Finds the part of a web page that lies behind another component, such as a menu. `browser` shows the page.
// The page has a window of its own, which would cover the menu. So a hole is cut into that window there.
juce::Rectangle<int> findPartCoveredBy (juce::Component& component, const juce::Component& browser)
{
    // Both areas are measured from the upper left corner of the browser.
    const auto componentArea = browser.getLocalArea (&component, component.getLocalBounds());
    const auto sharedArea = componentArea.getIntersection (browser.getLocalBounds());
    if (sharedArea.isEmpty() || ! component.isVisible() || isSeenThrough (component, browser, sharedArea))
        return {};
    return sharedArea;
}

// Finds all components that are drawn in front of this one, such as an open menu. If this one shows a web page, the
// window of the page must not cover them.
std::vector<juce::Component*> findComponentsInFrontOf (const juce::Component& component)
{
    std::vector<juce::Component*> inFront;

    // Goes from the component outwards, parent by parent. Of a parent's children, the later ones are drawn in front.
    const auto* child = &component;
    for (const auto* parent = child->getParentComponent(); parent != nullptr; parent = parent->getParentComponent())
    {
        for (int i = parent->getIndexOfChildComponent (child) + 1; i < parent->getNumChildComponents(); ++i)
            inFront.push_back (parent->getChildComponent (i));
        child = parent;
    }
    return inFront;
}

// Finds the parts of a web page that mustn't be seen, because they lie outside of the components around its browser, as
// in a column that was scrolled. The page has a window of its own, from which these parts are then cut out.
juce::RectangleList<int> findPartsScrolledAway (const juce::Component& browser)
{
    // Only what lies within all components around the browser is in sight.
    auto inSight = browser.getLocalBounds();
    for (const auto* outer = browser.getParentComponent(); outer != nullptr; outer = outer->getParentComponent())
        inSight = inSight.getIntersection (browser.getLocalArea (outer, outer->getLocalBounds()));

    juce::RectangleList<int> scrolledAway (browser.getLocalBounds());
    scrolledAway.subtract (inSight);
    return scrolledAway;
}

// Finds the parts of a web page that mustn't be seen, as they are scrolled away or behind an open menu, for example.
// The page has a window of its own, which would cover the menu. So holes are cut into that window there.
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

// Each web page is shown by a separate program, the host. This delivers messages from the host of `browser`. A message
// can ask to close the page. This destroys `browser`, so the pointer becomes null, and all later messages are dropped.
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

// Starts the host, unless it runs already. This is a program of its own that shows the web page. So a page that crashes
// does no harm to the main program. False: the host can't be started.
bool CCefBrowser::launchHost()
{
    if (host != nullptr)
        return true;

    // The host puts the first argument into its messages, so that they reach this browser.
    // Only pages from the servers in the second argument may call functions of the main program.
    const auto program = platform::fileInRunFolder ("QZ_Browser").getFullPathName();
    const std::vector<std::string> arguments { "--msgWindowID=" + std::to_string (getBrowserId()),
                                               "--hosts=" + listTrustedServers().toStdString(),
                                               "--style=" + CLookAndFeelMgr::getInstance()->getStyleName().toStdString(),
                                               "--version=" + juce::String (ProgramVersion).toStdString(),
                                               "--scale=" + std::to_string (getDesktopScaleFactor()) };
    auto process = platform::HelperProcess::start (program.toStdString(), arguments);
    if (process == nullptr)
    {
        getLogger().error ("The browser host doesn't start");
        return false;
    }

    // readHostMessages() is called whenever the host has sent something.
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
// has ended, another one is started.
void CCefBrowser::readHostMessages()
{
    // A message can ask to close the page. This destroys the `host` object, and perhaps the whole browser. The weak
    // reference then becomes null.
    const juce::WeakReference<Host> weakHost (host.get());
    std::vector<platform::ChannelMessage> messages;
    const bool hasHostEnded = ! weakHost->process->channel.receive (messages);
    deliverMessages (messages, this);

    // After the page was closed, no member of this browser may be used any more.
    const bool isPageClosed = weakHost == nullptr;
    if (hasHostEnded && ! isPageClosed)
        replaceHost();
}

// Called just before the host ends, the separate program that shows the web page. The clipboard then loses any text
// that the user has copied from the page. So this program copies the same text once more, in its own name.
void CCefBrowser::keepCopiedText()
{
    if (isClipboardTextFromPage())
        juce::SystemClipboard::copyTextToClipboard (copiedText);
    copiedText = {};
}

// Ends the host, the program of its own that shows the web page.
void CCefBrowser::endHost()
{
    // When a program ends, the clipboard loses the text that was copied in it. So this program copies it again.
    keepCopiedText();

    // The host ends when the pointer to it becomes null. The component that holds its window goes first.
    embeddedPage = nullptr;
    pageWindow = 0;
    host = nullptr;

    stopWaitingForPage();
    setVideoFillsScreen (false);
}

// The host, the program of its own that shows the web page, has ended or hangs. Another one takes its place and shows
// the same page, unless this page has made it crash twice within a minute.
void CCefBrowser::replaceHost()
{
    endHost();

    // Without a page to show, no host is needed. The next page starts one.
    const bool hasPage = ! hidden && pageCommand.isNotEmpty();
    if (! hasPage)
        return;
    getLogger().warn ("A browser host has ended");

    // If the page can't be shown again, the panel or window around the browser gets a message, and tells the user.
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

// Reacts to what has happened in the web page. The host, a separate program that shows the page, reports it as the name
// of an event, often with a value: "qzPlace=700".
void CCefBrowser::handleHostMessage (const HostMessage& message)
{
    // Any message about the present page shows that the host doesn't hang.
    stopWaitingFor (message.pageId);

    const auto event = message.text.upToFirstOccurrenceOf ("=", false, false);
    const auto value = message.text.fromFirstOccurrenceOf ("=", false, false);
    if (event == windowOpened)
        embedPageWindow (message.window);
    else if (event == loadingStarted)
    {
        // These are files that the former page has asked for in vain.
        missingFiles.clear();
    }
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

// A video of the web page begins or ends to fill the screen.
void CCefBrowser::setVideoFillsScreen (bool fillsScreen)
{
    videoFillsScreen = fillsScreen;

    // The window around the page may be one that stays in front of all others. It mustn't cover the video.
    platform::DesktopWindows::letVideoCoverWindow (*this, fillsScreen);

    // The page is shown by a separate program, which now brings the video to the front.
    if (fillsScreen)
        send ("qzFilmInFront");
}

// The path that a server gets. What follows a # in an address is for the page only.
static std::string getPathForServer (const std::string& pathInAddress)
{
    const auto path = pathInAddress.substr (0, pathInAddress.find ('#'));
    return path.empty() ? "/" : path;
}

// Fetches a file for the web page. The request has a number, which the answer repeats, and the address of the file:
// "12;https://web.test/rank".
void CCefBrowser::fetchFile (const juce::String& request)
{
    // The host is the separate program that shows the page. Without a host, nobody waits for the file.
    if (host == nullptr)
        return;

    // Take the request apart.
    const auto number = request.upToFirstOccurrenceOf (";", false, false).toStdString();
    const auto url = request.fromFirstOccurrenceOf (";", false, false);
    const auto [scheme, server, path] = browser_host::parseAddress (url.toStdString());

    // This program simulates some servers, and only they have files. From any other server, the file counts as missing.
    if (! browser_host::isSimulatedHost (server))
        return sendBytes ("qzFetched=" + number + noSuchFile);

    // Passes the server's answer on to the page.
    const auto sendAnswer = [this, url, number] (auto&, const std::string& content, const std::string&, auto status)
    {
        const bool exists = status == dvex::getter_indicator::data;
        sendFile (url, number, content, exists);
    };

    // Ask the simulated server for the file. If the host ends before the answer comes, sendAnswer isn't called.
    constexpr int httpsPort = 443;
    dvex::QZdata_get ("https://" + server, httpsPort, getPathForServer (path), toMessageThread (*host, sendAnswer));
}

// Sends the web page a file that it has asked for, or tells it that there is no such file.
// `number` is that of the page's request, by which it recognises the answer.
void CCefBrowser::sendFile (const juce::String& url, const std::string& number, const std::string& content, bool exists)
{
    // As long as a file is missing, the page counts as incomplete.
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

// Asks the program that shows the web page for another page. Each page has a number, so that its messages can be told
// from those of the former page.
void CCefBrowser::sendPageCommand (const juce::String& command)
{
    // If that program stays silent for too long from now on, it counts as hanging.
    startWaitingForPage();
    pageId = getNextPageId (pageId);
    send ("qzBrowserId=" + juce::String (pageId));
    send (command);
}

bool CCefBrowser::isHostHanging() const { return waitingForPageSince && juce::Time::getMillisecondCounter() - *waitingForPageSince > longestSilence; }

// Loads the web page again. It is shown by another program, the host. If the host has ended or hangs, show() starts a
// new one and sends it pageCommand, the command that has opened the page.
void CCefBrowser::reload()
{
    if (host != nullptr && ! isHostHanging())
        send ("qzReload");
    else if (pageCommand.isNotEmpty())
        show (pageCommand);
}

// Sets how far down the next web page is scrolled when it opens, so that the user finds his place there again.
void CCefBrowser::setScrollPositionOfNextPage (int pixels)
{
    scrollPosition = pixels;

    // The host, the program that shows the page, has to know the position before it loads the page. So it must run now.
    launchHost();
    send ("qzPlace=" + juce::String (pixels));
}

// A browser whose panel has closed is hidden: it forgets its page and waits for the next panel, which makes it visible
// again. So this panel needn't wait until a new browser has started.
void CCefBrowser::setHidden (bool shouldBeHidden)
{
    hidden = shouldBeHidden;
    if (hidden)
    {
        sendPageCommand (showBlankPage);
        pageCommand = {};
        scrollPosition = 0;
    }

    // The page has a window of its own, which has to appear or disappear with the browser.
    placePage();
}

// Tells the web page who uses it: a signed-in user, or a visitor without an account. As long as the program doesn't
// know this itself, `json` is empty.
void CCefBrowser::sendUserInfo (const juce::String& json)
{
    // If the page crashes, it is opened again, and gets the same text.
    userInfo = json;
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

// The web page has a window of its own, which belongs to another program. This lets it fill this component, but not
// cover the menus in front of it.
void CCefBrowser::showEmbeddedPage()
{
    embeddedPage->setBounds (getLocalBounds());
    if (! isPageInSight())
        addAndMakeVisible (*embeddedPage);

    // So far, only the toolkit's component has changed. Now the window of the page follows it.
    embeddedPage->updateEmbeddedBounds();
    keepMenusUncovered();
}

void CCefBrowser::keepMenusUncovered() { uncoverMenus(); if (! isTimerRunning()) startTimer (timeUntilNextSearchForMenus); }

// Hides the web page, because this component, which contains it, can't be seen any more.
void CCefBrowser::removePageFromSight()
{
    if (! isPageInSight())
        return;
    removeChildComponent (embeddedPage.get());

    // Paints what lay behind the page. The toolkit doesn't do this by itself.
    auto& window = *getTopLevelComponent();
    const auto uncoveredArea = window.getLocalArea (this, getLocalBounds());
    window.repaint (uncoveredArea);
}

bool CCefBrowser::isPageInSight() const { return embeddedPage != nullptr && embeddedPage->getParentComponent() == this; }
bool CCefBrowser::hasUnsentMessages() const { return host != nullptr && host->process->channel.hasUnsent(); }

// The web page is shown by another program, in a window of its own. This is called again and again while there are
// messages to send to that program, or while the page is in sight.
void CCefBrowser::timerCallback()
{
    // Sends what the other program couldn't take before.
    if (hasUnsentMessages())
        host->process->channel.flush();

    // The window of the page would cover a menu that has opened in front of it.
    if (isPageInSight())
        uncoverMenus();

    // Messages are urgent, so the next call comes sooner if some are left.
    if (hasUnsentMessages())
        startTimer (timeUntilSendingAgain);
    else if (isPageInSight())
        startTimer (timeUntilNextSearchForMenus);
    else
        stopTimer();
}

// The web page has a window of its own, which covers everything that the program draws there.
// Cuts holes into this window, so that menus and other components in front of the page can be seen.
void CCefBrowser::uncoverMenus()
{
    const auto hiddenParts = findHiddenParts (*this);
    if (hiddenParts == partsCutOut)
        return;
    partsCutOut = hiddenParts;

    // The toolkit's units can be larger than the pixels in which windows are measured.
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
