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
constexpr int barHeight = 30, titlePicture = 72, smallestSize = 100;
}

WebWindow::WebWindow (const juce::String& name, uint32_t itsBrowser, int buttons)
    : DocumentTopWindow (name, juce::Colours::white, buttons, true), browserId (itsBrowser)
{
    setTitleBarTextCentred (false);
    setTitleBarHeight (barHeight);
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

// Gives the window its size, look and title. A page may ask for any size: the screen limits it.
void WebWindow::apply (const WebDialogParam& param)
{
    setPinVisible (param.pinButton);
    setResizable (param.resizable, false);
    setTitleBarHeight (param.titleBarHeight);
    const auto screen = platform::getWorkArea();
    const int width = juce::jmax (smallestSize, juce::jmin (screen.getWidth(), param.width));
    const int height = juce::jmax (smallestSize, juce::jmin (screen.getHeight(), param.height));
    const bool hasThisSize = getWidth() == width && getHeight() == height;
    const bool staysInPlace = isVisible() && hasThisSize;        // the user may have moved the window
    if (! staysInPlace)
    {
        centreWithSize (width, height);
        setTopLeftPosition (getX(), juce::jmax (0, getY()));     // the title bar can be reached
        platform::moveToMainScreen (*this);
    }

    setLookAndFeel (nullptr);                            // the former look is about to go
    ownLook = param.style == WebDialogParam::standAloneLook ? std::make_unique<LookAndFeel_S3>() : nullptr;
    setLookAndFeel (ownLook.get());
    setName (param.title.isNotEmpty() ? param.title : juce::String (ProductDisplayName));
}

// The window gets a browser when it first needs one. A program of its own shows the browser's page, and starts again here if it has ended.
void WebWindow::makeBrowser()
{
    if (browser == nullptr)
    {
        browser = std::make_unique<CCefBrowser> (browserId);
        browser->listener = this;
        view.setBrowser (browser.get());
        market.browser = browser.get();
    }
    if (browser->launchHost())
    {
        browser->sendClientData (getMyStockCodes().joinIntoString (","));
        browser->sendUserInfo (buildUserInfoText());
    }
}

void WebWindow::loadPage (const juce::String& urlTemplate)
{
    if (expandUrl (urlTemplate).isEmpty())               // the page is only for users who have signed in
        return;
    setVisible (true);
    toFront (true);
    loadWithoutRaising (urlTemplate);
}

// The window stays where it is, also behind others.
void WebWindow::loadWithoutRaising (const juce::String& urlTemplate)
{
    pageUrl = urlTemplate;
    hasUnsentText = false;
    makeBrowser();
    constexpr bool loadAgain = true;                     // a link may have led away from the same address
    view.load (expandUrl (urlTemplate), loadAgain);
}

void WebWindow::loadText (const juce::String& html)
{
    makeBrowser();
    setVisible (true);
    view.loadString (html);
}

// If the page is open already, its window comes to the front, and a film in the page goes on. False: the page isn't open.
bool WebWindow::raiseIfOpen (const juce::String& urlTemplate)
{
    const bool isOpen = isVisible() && urlTemplate == pageUrl;
    if (! isOpen)
        return false;
    toFront (true);                                      // also when it was minimised
    return true;
}

// The page loads again after another user has signed in, unless something typed there would be lost.
void WebWindow::reloadForCurrentUser()
{
    if (browser != nullptr && isVisible() && ! hasUnsentText)
        loadWithoutRaising (pageUrl);
}

// Whether the window may close, or show the next page. If the user has typed something that would be lost, he is asked.
bool WebWindow::mayLeavePage (const juce::String& nextPage)
{
    if (! isVisible() || ! hasUnsentText)
        return true;
    const bool isNextPageOpen = raiseIfOpen (nextPage);
    if (isNextPageOpen)
        return false;
    if (isAskingToLeave)                                 // the question is open: the window can be used beside it
    {
        juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
        return false;
    }

    isAskingToLeave = true;
    const SafePointer self (this);
    const bool isGivenUp = askOkOrCancel ("提示"_s, getName() + "的内容还没有提交，确定要放弃吗？"_s) == dialogOk;
    if (self == nullptr)
        return false;
    isAskingToLeave = false;
    return isGivenUp;
}

void WebWindow::closeButtonPressed()
{
    if (mayLeavePage())
        closeWindow();
}

void WebWindow::closeWindow()
{
    if (! isVisible())
        return;
    endUsageRecord();
    hasUnsentText = false;
    setVisible (false);
    callLater (*this, [this] { releaseClosedWindow(); });        // not now: the page itself may have asked for this, in a call of its browser
    closed();
}

void WebWindow::releaseClosedWindow()
{
    if (isVisible())                                     // opened again meanwhile
        return;
    if (browser != nullptr)
    {
        market.cancelRequests();
        market.browser = nullptr;
        view.setBrowser (nullptr);
        browser->closeBrowser();
        browser = nullptr;
    }
    if (isFullScreen())
    {
        // As a new window of the desktop, it opens in its own size next time. If it had left the full screen just before it closed, it would
        // stay out of sight in GNOME on Wayland.
        removeFromDesktop();
        addToDesktop();
    }
}

// The page gets the keyboard: nothing else in this window has a use for keys.
void WebWindow::focusGained (FocusChangeType)
{
    if (browser == nullptr || ! browser->isShowing())
        return;
    browser->visibilityChanged();                        // which the toolkit tells later, when the window was minimised
    browser->grabKeyboardFocus();
}

void WebWindow::activeWindowStatusChanged()
{
    DocumentTopWindow::activeWindowStatusChanged();
    if (browser == nullptr || ! isActiveWindow())
        return;
    browser->returnFilmToPage();                         // the user has come back from a film that fills the screen

    // The page can get the keys only when the window manager has activated the window. It may be busy, so this is tried several times.
    for (const int milliseconds : { 100, 300, 1000, 3000 })
        callAfterDelay (milliseconds, [page = SafePointer (browser.get())]
        {
            if (page != nullptr && page->hasKeyboardFocus (true))
                platform::DesktopWindows::sendKeysToFocusedPart (*page);
        });
}

bool WebWindow::keyPressed (const juce::KeyPress& key)
{
    if (key == juce::KeyPress::escapeKey)
        escapePressed();
    return true;
}

void WebWindow::hostMessageArrived (const HostMessage& message)
{
    view.hostMessageArrived (message);
    if (message.text == "OnLoadStart")
        market.cancelRequests();
    else if (message.text == "OnLoadShown")
        newPageShown();
    else if (message.text == "OnLoadEnd" && hasKeyboardFocus (true))
    {
        browser->grabKeyboardFocus();
        platform::DesktopWindows::sendKeysToFocusedPart (*browser);
    }
    else if (message.text == "juceBack")                 // Escape at the page's first address
        escapePressed();
    else
        requestArrived (message.text);
}

//======================================================================================================================
JUCE_IMPLEMENT_SINGLETON (WebDialog)
JUCE_IMPLEMENT_SINGLETON (CLiveWindow)
JUCE_IMPLEMENT_SINGLETON (CVideoWindow)

WebDialog::WebDialog() : WebWindow ("WebDialog", dialogBrowser, closeButton) {}

WebDialog::~WebDialog()
{
    if (auto* hub = CComponentMgr::getInstance())
        hub->sendToWebDialog = nullptr;
    clearSingletonInstance();
}

void WebDialog::showUrl (const juce::String& url, BaseAddress base, const juce::String& title)
{
    juce::String start;
    if (base == BaseAddress::news)
        start = NewsArticlePageUrl;
    else if (base == BaseAddress::announcement)
        start = AnnouncementPageUrl;
    open (start + url, { .title = title });
}

// Shows the page in place of the one that is open, unless the user has typed something there and wants to keep it.
void WebDialog::open (const juce::String& url, const WebDialogParam& options)
{
    if (url.isEmpty() || ! mayLeavePage (url))
        return;
    onWeChatLogin = nullptr;                             // it belonged to the page before
    CComponentMgr::getInstance()->sendToWebDialog = [this] (const ComponentCommand& command)
    {
        if (command.is (HubCommand::userChanged))
            buildUserInfo();
    };
    staysBesideCharts = url == DailySpecialPageTemplate;
    apply (options);
    loadPage (url);
}

void WebDialog::makeRoomForChart()
{
    if (! staysBesideCharts)
        closeButtonPressed();
}

// The user has signed in by WeChat on the page, or failed to. Whoever has opened the page is told.
void WebDialog::SSO_WeChat (bool success, const juce::String& data)
{
    const auto tellOpener = onWeChatLogin;
    onWeChatLogin = nullptr;
    if (tellOpener == nullptr)
        return;
    closeWindow();
    tellOpener (success, data);
}

void WebDialog::closed()
{
    onWeChatLogin = nullptr;
    if (auto* hub = CComponentMgr::getInstance())
        hub->sendToWebDialog = nullptr;
}

//======================================================================================================================
CLiveWindow::CLiveWindow() : WebWindow ("LiveWindow", liveBrowser, allButtons) {}
CLiveWindow::~CLiveWindow() { clearSingletonInstance(); }

void CLiveWindow::openRoom (const juce::String& url, const juce::String& title)
{
    if (raiseIfOpen (url))
        return;
    apply ({ .title = title, .pinButton = true, .resizable = true });
    loadPage (url);
}

CVideoWindow::CVideoWindow() : WebWindow ("VideoWindow", videoBrowser, minimiseButton | closeButton) { setAlwaysOnTop (false); }
CVideoWindow::~CVideoWindow() { clearSingletonInstance(); }

void CVideoWindow::showVideo (const juce::String& address, const juce::String& title)
{
    if (raiseIfOpen (address))
        return;
    apply ({ .width = 900, .title = title });
    loadPage (address);
}

void showIndicatorUsage (const juce::StringArray& names)
{
    if (names.isEmpty())
        return;
    const auto page = WebPageBaseUrl.toString() + juce::String (VideoPagePath);
    CVideoWindow::getInstance()->showVideo (page + urlEncode (names.joinIntoString (",")) + "&style=#style#", "指标用法-"_s + names[0]);
}

//======================================================================================================================
WebUserCenter::WebUserCenter (uint32_t itsBrowser) : WebWindow ("WebUserCenter", itsBrowser, minimiseButton | closeButton) { setAlwaysOnTop (false); }
WebUserCenter::~WebUserCenter() { setLookAndFeel (nullptr); }

void WebUserCenter::showUserCenterWindow (const juce::String& url, int height)
{
    constexpr int width = 1000;
    apply ({ .width = width, .height = height });
    setName ({});                                        // its page names it
    setStyleWithUserCenter (darkTitleBar);               // until the page asks for another one
    loadPage (url);
}

void WebUserCenter::setStyleWithUserCenter (int style)
{
    auto look = std::make_unique<LookAndFeel_ImageTitleBar>();
    if (style == darkTitleBar)
        look->setTitleColour (juce::Colour (0xff3a4052));
    else if (style == redTitleBar)
        look->setTitleColour (juce::Colour (0xffcc0000));
    else if (style == pictureTitleBar)
        look->setTitlePicture (findPicture (titlePicture));
    setLookAndFeel (look.get());
    titleLook = std::move (look);
}
