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

void WebWindow::setUpWindow (const WebDialogParam& param)
{
    setPinVisible (param.pinButton);
    setResizable (param.resizable, false);
    setTitleBarHeight (param.titleBarHeight);
    setSizeWithinScreen (param.width, param.height);
    setLookAndFeel (nullptr);                            // The toolkit forbids to destroy a look that is in use.
    ownLook = param.style == WebDialogParam::standAloneLook ? std::make_unique<LookAndFeel_S3>() : nullptr;
    setLookAndFeel (ownLook.get());
    setName (param.title.isNotEmpty() ? param.title : juce::String (ProductDisplayName));
}

// A page may want any size, but its window must fit on the screen. An open window that has the right size stays where the user has put it.
void WebWindow::setSizeWithinScreen (int wantedWidth, int wantedHeight)
{
    const auto screen = platform::getWorkArea();
    const int width = juce::jmax (smallestSize, juce::jmin (screen.getWidth(), wantedWidth));
    const int height = juce::jmax (smallestSize, juce::jmin (screen.getHeight(), wantedHeight));
    const bool hasRightSize = getWidth() == width && getHeight() == height;
    if (isVisible() && hasRightSize)
        return;
    centreWithSize (width, height);
    setTopLeftPosition (getX(), juce::jmax (0, getY())); // The title bar must be within reach.
    platform::moveToMainScreen (*this);
}

// Makes a browser if the window has none, starts it, and tells it who the user is.
void WebWindow::makeBrowser()
{
    if (browser == nullptr)
    {
        browser = std::make_unique<CCefBrowser> (browserId);
        browser->listener = this;
        view.setBrowser (browser.get());
        marketData.browser = browser.get();
    }
    if (browser->launchHost())
        sendUserData (*browser);
}

// Opens the window with a page, in front of others. A page that is only for signed-in users has no address for others, and nothing happens.
void WebWindow::showPage (const juce::String& urlTemplate)
{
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

// Opens the window with a page. If the page is open already, it isn't loaded again, so that a video there goes on.
void WebWindow::openOrRaise (const juce::String& urlTemplate, const WebDialogParam& options)
{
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

// Whether the window may close, or show another page. If the user has typed something that would be lost, he is asked.
bool WebWindow::mayLeavePage()
{
    if (! isVisible() || ! hasUnsentText)
        return true;
    if (isAskingToLeave)
    {
        juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();       // among them the question that is open
        return false;
    }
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

// Ends the page of a closed window, and gives the window its usual size for the next time.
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
            // Otherwise, X11 sends the keys of the window to the web page under the mouse.
            if (target != nullptr && target->hasKeyboardFocus (true))
                platform::DesktopWindows::sendKeysToFocusedPart (*target);
        });
}

// When the user turns to this window, its video stops filling the screen, and he can type into the page.
void WebWindow::activeWindowStatusChanged()
{
    DocumentTopWindow::activeWindowStatusChanged();
    if (browser == nullptr || ! isActiveWindow())
        return;
    browser->returnVideoToPage();
    giveKeyboardToPage (*browser);
}

bool WebWindow::keyPressed (const juce::KeyPress& key)
{
    if (key == juce::KeyPress::escapeKey)
        closeRequested();
    return true;                                         // After false, the toolkit would let Tab move the keyboard out of the page.
}

// Reacts to what happens in the browser, or does what the web page asks for.
void WebWindow::hostMessageArrived (const HostMessage& message)
{
    view.hostMessageArrived (message);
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

// Lets the user type into the new page, if he is in this window.
void WebWindow::pageCompleted()
{
    if (! hasKeyboardFocus (true))
        return;
    browser->grabKeyboardFocus();
    platform::DesktopWindows::sendKeysToFocusedPart (*browser);                  // Otherwise, X11 sends keys to the page under the mouse.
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

// Opens an address. News and announcements open in a page of the news server that shows articles.
void WebDialog::showUrl (const juce::String& url, BaseAddress base, const juce::String& title)
{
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

// The user has signed in by WeChat on the page, or failed to. The window closes, and whoever has opened the page for that is told.
void WebDialog::SSO_WeChat (bool success, const juce::String& data)
{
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
