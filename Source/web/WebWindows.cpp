#include "web/WebWindows.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Text.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/desktop_windows/Screens.h"
#include "shell/framework/ComponentMgr.h"
#include "web/UrlTemplates.h"
#include "web/UserData.h"
#include "widgets/Pictures.h"

namespace
{
enum BrowserIds : uint32_t { liveBrowser = 400000, dialogBrowser = 500000, videoBrowser = 600000 };
constexpr int titlePicture = 72, smallestSize = 100;
}

WebWindow::WebWindow (const juce::String& name, uint32_t idOfBrowser, int buttons)
    : DocumentTopWindow (name, juce::Colours::white, buttons, true), browserId (idOfBrowser)
{
    setTitleBarTextCentred (false);
    setDropShadowEnabled (false);
    setContentNonOwned (&view, false);
}

WebWindow::~WebWindow()
{
    endUsageRecord();
    view.setBrowser (nullptr);
    clearContentComponent();
    setLookAndFeel (nullptr);
}

// Prepares this window for the web page that it is going to show. Pages need different sizes and title bars.
void WebWindow::setUpWindow (const WebDialogParam& param)
{
    // By the pin, a button in the title bar, the user keeps the window in front of all others.
    setPinVisible (param.pinButton);

    constexpr bool onlyAtCorner = false;
    setResizable (param.resizable, onlyAtCorner);
    setTitleBarHeight (param.titleBarHeight);
    setSizeWithinScreen (param.width, param.height);

    // A "look" says how the window is drawn. The toolkit forbids to destroy a look that is in use, so the window gives
    // up the former one first.
    setLookAndFeel (nullptr);
    ownLook = param.style == WebDialogParam::standAloneLook ? std::make_unique<LookAndFeel_S3>() : nullptr;
    setLookAndFeel (ownLook.get());
    setName (param.title.isNotEmpty() ? param.title : juce::String (ProductDisplayName));
}

// Gives the window of a web page the wanted size, as far as it fits on the screen, and puts it into the middle. An open
// window that has the right size already stays where the user has put it.
void WebWindow::setSizeWithinScreen (int wantedWidth, int wantedHeight)
{
    const auto screen = platform::getWorkArea();
    const int width = juce::jmax (smallestSize, juce::jmin (screen.getWidth(), wantedWidth));
    const int height = juce::jmax (smallestSize, juce::jmin (screen.getHeight(), wantedHeight));
    const bool hasRightSize = getWidth() == width && getHeight() == height;
    if (isVisible() && hasRightSize)
        return;
    centreWithSize (width, height);

    // The title bar must be within reach, so it never lies above the upper edge of the screen.
    setTopLeftPosition (getX(), juce::jmax (0, getY()));

    // If there are several screens, the window belongs on the one with the program's main window.
    platform::moveToMainScreen (*this);
}

// The browser is the part of this window that shows the web page. If the window has none, one is made. Then it is
// started, and told who the user is.
void WebWindow::makeBrowser()
{
    if (browser == nullptr)
    {
        browser = std::make_unique<CCefBrowser> (browserId);
        browser->listener = this;
        view.setBrowser (browser.get());

        // Live prices for which the page asks will reach it through the browser.
        marketData.browser = browser.get();
    }

    // Starts the program that shows the page, unless it runs already.
    if (browser->launchHost())
        sendUserData (*browser);
}

// Opens this window with a web page, in front of other windows and with the keyboard. Its address may contain #token#,
// which stands for the proof that the user has signed in.
void WebWindow::showPage (const juce::String& urlTemplate)
{
    // expandUrl() fills in the token. If the page needs one, but nobody has signed in, there is no address.
    if (expandUrl (urlTemplate).isEmpty())
        return;
    setVisible (true);
    toFront (true);
    loadPage (urlTemplate);
}

void WebWindow::loadPage (const juce::String& urlTemplate)
{
    pageUrl = urlTemplate;
    hasUnsentText = false;
    makeBrowser();
    view.load (expandUrl (urlTemplate), loadAlways);
}

void WebWindow::loadText (const juce::String& html)
{
    makeBrowser();
    setVisible (true);
    view.loadString (html);
}

// Opens this window with a web page. Its address may contain placeholders, for instance for the server (urlTemplate).
void WebWindow::openOrRaise (const juce::String& urlTemplate, const WebDialogParam& options)
{
    // If the page is open already, the window only comes to the front. Loading the page again would stop a video there.
    if (isOpenWith (urlTemplate))
        return toFront (true);
    setUpWindow (options);
    showPage (urlTemplate);
}

// The page loads again after another user has signed in, unless something typed there would be lost.
void WebWindow::reloadForCurrentUser()
{
    if (browser != nullptr && isVisible() && ! hasUnsentText)
        loadPage (pageUrl);
}

// Whether the window may close or show another web page. If the user has typed something into the page and not sent it
// (`hasUnsentText`), he is asked whether he gives it up.
bool WebWindow::mayLeavePage()
{
    if (! isVisible() || ! hasUnsentText)
        return true;

    // The question is open already, perhaps behind other windows. This brings it to the front.
    if (isAskingToLeave)
    {
        juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
        return false;
    }

    // While the question waits for its answer, the program goes on, and may destroy this window.
    isAskingToLeave = true;
    const SafePointer self (this);
    const bool isTextGivenUp = askOkOrCancel ("提示"_s, getName() + "的内容还没有提交，确定要放弃吗？"_s) == dialogOk;
    if (self == nullptr)
        return false;
    isAskingToLeave = false;
    return isTextGivenUp;
}

// Closes the window. Its browser ends later, because the page itself may have asked for this.
void WebWindow::closeWindow()
{
    if (! isVisible())
        return;
    endUsageRecord();
    hasUnsentText = false;
    setVisible (false);
    callLater (*this, [this] { resetClosedWindow(); });
    windowClosed();
}

// Ends the web page a moment after the window has closed, and gives the window its usual size for the next time.
void WebWindow::resetClosedWindow()
{
    const bool wasOpenedAgain = isVisible();
    if (wasOpenedAgain)
        return;
    if (browser != nullptr)
        endBrowser();
    if (isFullScreen())
        returnToUsualSize();
}

void WebWindow::endBrowser()
{
    marketData.cancelRequests();
    marketData.browser = nullptr;
    view.setBrowser (nullptr);
    browser->closeBrowser();
    browser = nullptr;
}

// The toolkit calls this when the window gets the keyboard. The user can then type into its web page.
void WebWindow::focusGained (FocusChangeType)
{
    if (browser == nullptr || ! browser->isShowing())
        return;

    // When a window is minimised, the browser hides the page inside. If the window has just come back, the page is
    // still hidden. visibilityChanged() shows the page now; the toolkit would make this call too late.
    browser->visibilityChanged();

    // Only a visible page can get the keyboard.
    browser->grabKeyboardFocus();
}

// Lets the user type into the page. The window manager may take seconds to allow this, so it is tried several times.
static void giveKeyboardToPage (juce::Component& page)
{
    for (const int milliseconds : { 100, 300, 1000, 3000 })
        callAfterDelay (milliseconds, [target = juce::Component::SafePointer (&page)]
        {
            if (target != nullptr && target->hasKeyboardFocus (true))
                platform::DesktopWindows::sendKeysToFocusedPart (*target);
        });
}

// The user has turned to this window, or away from it. If he is in it now, he can type into its web page.
void WebWindow::activeWindowStatusChanged()
{
    DocumentTopWindow::activeWindowStatusChanged();
    if (browser == nullptr || ! isActiveWindow())
        return;

    // A video of the page may fill the screen. It would cover this window, so it goes back to its place in the page.
    browser->returnVideoToPage();
    giveKeyboardToPage (*browser);
}

bool WebWindow::keyPressed (const juce::KeyPress& key)
{
    if (key == juce::KeyPress::escapeKey)
        closeRequested();
    return true;                                         // After false, the toolkit would let Tab move the keyboard out of the page.
}

// The web page is shown by another program. Its messages tell what happens to the page, or what the page asks this
// program to do.
void WebWindow::hostMessageArrived (const HostMessage& message)
{
    view.hostMessageArrived (message);

    // When another page begins to load, the live prices for which the former one has asked are no longer needed.
    if (message.text == page_events::loading)
        marketData.cancelRequests();
    else if (message.text == page_events::visible)
        newPageShown();
    else if (message.text == page_events::complete)
        pageCompleted();
    else if (message.text == page_events::closeRequested)
        closeRequested();
    else
        requestArrived (message.text);
}

// The web page has been loaded. If the user is in this window, he can type into the page now.
void WebWindow::pageCompleted()
{
    constexpr bool orOneOfItsParts = true;
    if (! hasKeyboardFocus (orOneOfItsParts))
        return;
    browser->grabKeyboardFocus();

    // Otherwise, X11, the window system of the desktop, sends keys to the page under the mouse.
    platform::DesktopWindows::sendKeysToFocusedPart (*browser);
}

JUCE_IMPLEMENT_SINGLETON (WebDialog)

WebDialog::WebDialog() : WebWindow ("WebDialog", dialogBrowser, closeButton)
{
    CComponentMgr::getInstance()->sendToWebDialog = [this] (const ComponentCommand& command)
    {
        if (command.is (HubCommand::userChanged))
            buildUserInfo();                             // loads the page again for the new user
    };
}

WebDialog::~WebDialog()
{
    if (auto* hub = CComponentMgr::getInstance())
        hub->sendToWebDialog = nullptr;
    clearSingletonInstance();
}

// Opens a web page in this window. A piece of news, or an announcement of a company, is shown within a page that is
// made for such articles.
void WebDialog::showUrl (const juce::String& url, BaseAddress base, const juce::String& title)
{
    // The address of that page ends with "?url=", so the address of the article can follow it.
    juce::String articlePage;
    if (base == BaseAddress::news)
        articlePage = NewsArticlePageUrl;
    else if (base == BaseAddress::announcement)
        articlePage = AnnouncementPageUrl;
    open (articlePage + url, { .title = title });
}

// Opens a web page in this window. `urlTemplate` is its address, with placeholders such as "#addr#" that are filled in
// later. If the user has typed something into the former page and not sent it, he is asked whether he gives it up.
void WebDialog::open (const juce::String& urlTemplate, const WebDialogParam& options)
{
    if (urlTemplate.isEmpty())
        return;

    // To load the same page again would only lose the text.
    const bool isSamePageWithUnsentText = hasUnsentText && isOpenWith (urlTemplate);
    if (isSamePageWithUnsentText)
        return toFront (true);
    if (! mayLeavePage())
        return;

    // The former page may have been there to sign in through WeChat. Nobody waits for that any more.
    cancelWeChatLogin();

    // When the user opens a chart from a page, this window usually closes, so that it doesn't cover the chart. It stays
    // open for one page, whose readers open the charts of several shares in turn.
    staysBesideCharts = urlTemplate == DailySpecialPageTemplate;
    setUpWindow (options);
    showPage (urlTemplate);
}

// The user has signed in by WeChat on the web page in this window, or has failed to. The window closes, and whoever
// opened it for that is told. After a success, `data` is a code that proves to the account server who he is.
void WebDialog::SSO_WeChat (bool success, const juce::String& data)
{
    // This must be a copy, because closing the window clears onWeChatLogin.
    const auto tellOpener = onWeChatLogin;
    if (tellOpener == nullptr)
        return;
    closeWindow();
    tellOpener (success, data);
}

JUCE_IMPLEMENT_SINGLETON (CLiveWindow)
CLiveWindow::CLiveWindow() : WebWindow ("LiveWindow", liveBrowser, allButtons) {}
CLiveWindow::~CLiveWindow() { clearSingletonInstance(); }

JUCE_IMPLEMENT_SINGLETON (CVideoWindow)
CVideoWindow::CVideoWindow() : WebWindow ("VideoWindow", videoBrowser, minimiseButton | closeButton) { setAlwaysOnTop (false); }
CVideoWindow::~CVideoWindow() { clearSingletonInstance(); }

// Opens a page with videos that explain these indicators.
void showVideosAboutIndicators (const juce::StringArray& names)
{
    if (names.isEmpty())
        return;
    const auto address = WebPageBaseUrl.toString() + juce::String (VideoPagePath) + urlEncode (names.joinIntoString (","));
    CVideoWindow::getInstance()->showVideo (address, "指标用法-"_s + names[0]);
}

WebUserCenter::WebUserCenter (uint32_t itsBrowser) : WebWindow ("WebUserCenter", itsBrowser, minimiseButton | closeButton) { setAlwaysOnTop (false); }
WebUserCenter::~WebUserCenter() { setLookAndFeel (nullptr); }

// Opens a web page for the user, such as the one about his account.
void WebUserCenter::showUserCenterWindow (const juce::String& url, int height)
{
    setUpWindow ({ .width = 1000, .height = height });

    // The title bar is dark and has no text until the page chooses a style and a title.
    setName ({});
    setStyleWithUserCenter (darkTitleBar);
    showPage (url);
}

// The web page in this window chooses how the title bar looks: dark, red, or with a picture.
void WebUserCenter::setStyleWithUserCenter (int titleBarStyle)
{
    auto look = std::make_unique<LookAndFeel_ImageTitleBar>();
    if (titleBarStyle == darkTitleBar)
        look->setTitleColour (juce::Colour (0xff3a4052));
    else if (titleBarStyle == redTitleBar)
        look->setTitleColour (juce::Colour (0xffcc0000));
    else if (titleBarStyle == pictureTitleBar)
        look->setTitlePicture (findPicture (titlePicture));

    // The toolkit forbids destroying a look that is in use. So the window changes to the new one first, and then the
    // old one, which `titleLook` has kept, is destroyed.
    setLookAndFeel (look.get());
    titleLook = std::move (look);
}
