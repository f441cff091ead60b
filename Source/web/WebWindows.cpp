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

void WebWindow::apply (const WebDialogParam& param)
{
    setPinVisible (param.pinButton);
    setResizable (param.resizable, false);
    setTitleBarHeight (param.titleBarHeight);
    const auto area = platform::getWorkArea();           // pages may ask for any size
    const int width = juce::jmax (smallestSize, juce::jmin (area.getWidth(), param.width)),
              height = juce::jmax (smallestSize, juce::jmin (area.getHeight(), param.height));
    const bool staysInPlace = isVisible() && getWidth() == width && getHeight() == height;       // the user may have moved it
    if (! staysInPlace)
    {
        centreWithSize (width, height);
        setTopLeftPosition (getX(), juce::jmax (0, getY()));
        platform::moveToMainScreen (*this);
    }

    setLookAndFeel (nullptr);
    ownLook = param.style == WebDialogParam::standAloneLook ? std::make_unique<LookAndFeel_S3>() : nullptr;
    setLookAndFeel (ownLook.get());
    setName (param.title.isNotEmpty() ? param.title : juce::String (ProductDisplayName));
}

// The browser of this window, and the program beside it that shows the page. One that has broken down is started again.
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
    fillPage (urlTemplate);
}

// The window stays where it is, also behind others.
void WebWindow::fillPage (const juce::String& urlTemplate)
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

// A page that is open already goes on, with the film that it plays. False: it isn't open.
bool WebWindow::returnTo (const juce::String& urlTemplate)
{
    const bool isOpen = isVisible() && urlTemplate == pageUrl;
    if (! isOpen)
        return false;
    toFront (true);                                      // also when it was minimised
    return true;
}

// Loads the page again after a change of user. What he has typed there isn't lost for that.
void WebWindow::refreshUser()
{
    if (browser != nullptr && isVisible() && ! hasUnsentText)
        fillPage (pageUrl);
}

// The user is asked when he has typed something into the page that would be lost.
bool WebWindow::mayLeavePage (const juce::String& nextPage)
{
    if (! isVisible() || ! hasUnsentText)
        return true;
    const bool staysOnPage = returnTo (nextPage);
    if (staysOnPage)
        return false;
    if (isAskingToLeave)                                 // the window can be used beside the question, which comes to the front again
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
        // It opens in its own size again. Made smaller just before it closes, it would stay out of sight in GNOME on Wayland.
        removeFromDesktop();
        addToDesktop();
    }
}

// The page gets the keyboard: nothing else in this window has a use for keys.
void WebWindow::focusGained (FocusChangeType)
{
    if (browser == nullptr || ! browser->isShowing())
        return;
    browser->visibilityChanged();                        // a window that was minimised has the keyboard before the toolkit tells its page
    browser->grabKeyboardFocus();
}

void WebWindow::activeWindowStatusChanged()
{
    DocumentTopWindow::activeWindowStatusChanged();
    if (browser == nullptr || ! isActiveWindow())
        return;
    browser->returnFilmToPage();                         // a film that fills the screen is missing in the window, to which the user has come back
    // The page can get the keyboard only when the window manager has activated the window. It may be busy, so this is tried several times.
    for (const int milliseconds : { 100, 300, 1000, 3000 })
        callAfterDelay (milliseconds, [page = SafePointer (browser.get())]
        {
            if (page != nullptr && page->hasKeyboardFocus (true))
                platform::DesktopWindows::pageShown (*page);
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
        pageShown();
    else if (message.text == "OnLoadEnd")
    {
        if (hasKeyboardFocus (true))
        {
            browser->grabKeyboardFocus();
            platform::DesktopWindows::pageShown (*browser);
        }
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
        hub->webDialog = nullptr;
    clearSingletonInstance();
}

void WebDialog::showUrl (const juce::String& url, BaseAddress base, const juce::String& title)
{
    const auto start = base == BaseAddress::news         ? NewsArticlePageUrl.toString()
                     : base == BaseAddress::announcement ? AnnouncementPageUrl.toString()
                                                         : juce::String();
    open (start + url, { .title = title });
}

// Shows the page in place of the one that is open, unless the user has typed something there and wants to keep it.
void WebDialog::open (const juce::String& url, const WebDialogParam& options)
{
    if (url.isEmpty() || ! mayLeavePage (url))
        return;
    onWeChatLogin = nullptr;                             // it belonged to the page before
    CComponentMgr::getInstance()->webDialog = [this] (const ComponentCommand& command)
    {
        if (command.getFunctionNo() == HubCommand::userChanged)
            buildUserInfo();                             // the page loads again for him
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

// The user has signed in by WeChat on the page, or failed to.
void WebDialog::SSO_WeChat (bool success, const juce::String& data)
{
    if (const auto answer = std::exchange (onWeChatLogin, nullptr))
    {
        closeWindow();
        answer (success, data);
    }
}

void WebDialog::closed()
{
    onWeChatLogin = nullptr;
    if (auto* hub = CComponentMgr::getInstance())
        hub->webDialog = nullptr;
}

//======================================================================================================================
CLiveWindow::CLiveWindow() : WebWindow ("LiveWindow", liveBrowser, allButtons) {}
CLiveWindow::~CLiveWindow() { clearSingletonInstance(); }

void CLiveWindow::openRoom (const juce::String& url, const juce::String& title)
{
    if (returnTo (url))
        return;
    apply ({ .title = title, .pinButton = true, .resizable = true });
    loadPage (url);
}

CVideoWindow::CVideoWindow() : WebWindow ("VideoWindow", videoBrowser, minimiseButton | closeButton) { setAlwaysOnTop (false); }
CVideoWindow::~CVideoWindow() { clearSingletonInstance(); }

void CVideoWindow::showVideo (const juce::String& address, const juce::String& title)
{
    if (returnTo (address))
        return;
    apply ({ .width = 900, .title = title });
    loadPage (address);
}

void showIndicatorUsage (const juce::StringArray& names)
{
    if (! names.isEmpty())
        CVideoWindow::getInstance()->showVideo (WebPageBaseUrl.toString() + juce::String (VideoPagePath)
                                                    + urlEncode (names.joinIntoString (",")) + "&style=#style#",
                                                "指标用法-"_s + names[0]);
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
