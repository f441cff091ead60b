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
constexpr int barHeight = 30, titlePicture = 72, smallest = 100;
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
    closeBuried();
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
    const int width = juce::jmax (smallest, juce::jmin (area.getWidth(), param.width)),
              height = juce::jmax (smallest, juce::jmin (area.getHeight(), param.height));
    if (! isVisible() || getWidth() != width || getHeight() != height)           // else it stays where the user has moved it
    {
        centreWithSize (width, height);
        setTopLeftPosition (getX(), juce::jmax (0, getY()));
        platform::moveToMainScreen (*this);
    }

    setLookAndFeel (nullptr);
    ownLook = param.style == 0 ? std::make_unique<LookAndFeel_S3>() : nullptr;
    setLookAndFeel (ownLook.get());
    setName (param.title.isNotEmpty() ? param.title : juce::String (ProductDisplayName));
}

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
    if (expandUrl (urlTemplate).isEmpty())
        return;
    setVisible (true);
    toFront (true);
    fillPage (urlTemplate);
}

void WebWindow::fillPage (const juce::String& urlTemplate)
{
    pageUrl = urlTemplate;
    holdsText = false;
    makeBrowser();
    view.load (expandUrl (urlTemplate), true);           // true: loads it again, also when a link has led away from it
}

void WebWindow::loadText (const juce::String& html)
{
    makeBrowser();
    setVisible (true);
    view.loadString (html);
}

bool WebWindow::returnTo (const juce::String& urlTemplate)
{
    if (! isVisible() || urlTemplate != pageUrl)
        return false;
    toFront (true);                                      // also when it was minimised
    return true;
}

void WebWindow::refreshUser()
{
    if (browser != nullptr && isVisible() && ! holdsText)
        fillPage (pageUrl);
}

bool WebWindow::mayLeavePage (const juce::String& next)
{
    if (! isVisible() || ! holdsText)
        return true;
    if (returnTo (next))                                 // the user comes back to what he has typed
        return false;
    if (std::exchange (asking, true))                    // the window can be used beside the question, which gets the keyboard back now
    {
        juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
        return false;
    }
    const SafePointer self (this);
    const bool agreed = askOkOrCancel ("提示"_s, getName() + "的内容还没有提交，确定要放弃吗？"_s) == dialogOk;
    if (self == nullptr)
        return false;
    asking = false;
    return agreed;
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
    closeBuried();
    holdsText = false;
    setVisible (false);
    // A page may have asked for this: its browser still runs.
    callLater (*this, [this]
    {
        if (isVisible())
            return;
        if (browser != nullptr)
        {
            market.forget();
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
    });
    closed();
}

// Nothing else in this window has a use for keys.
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
    browser->returnFilm();                               // who comes back while it fills the screen behind the window would find that empty
    for (const int wait : { 100, 300, 1000, 3000 })      // milliseconds, until the window manager has done its part; it may be busy
        callAfterDelay (wait, [page = SafePointer (browser.get())]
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
    if (message.text == "OnLoadEnd" && hasKeyboardFocus (true))
    {
        browser->grabKeyboardFocus();
        platform::DesktopWindows::pageShown (*browser);
    }
    if (message.text == "OnLoadStart")
        market.forget();
    else if (message.text == "OnLoadShown")
        pageShown();
    else if (message.text == "juceBack")
        escapePressed();
    else if (! message.text.startsWith ("OnLoad") && message.text != "HWND")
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

void WebDialog::open (const juce::String& url, const WebDialogParam& options)
{
    if (url.isEmpty() || ! mayLeavePage (url))
        return;
    onWeChatLogin = nullptr;                             // it belonged to the page before
    CComponentMgr::getInstance()->webDialog = [this] (const ComponentCommand& command)
    {
        if (command.getFunctionNo() == HubCommand::userChanged)
            buildUserInfo();
    };
    staysBesideCharts = url == DailySpecialPageTemplate;
    apply (options);
    loadPage (url);
}

void WebDialog::makeRoom()
{
    if (! staysBesideCharts)
        closeButtonPressed();
}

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
    setStyleWithUserCenter (1);                          // until the page asks for another colour
    loadPage (url);
}

void WebUserCenter::setStyleWithUserCenter (int style)
{
    auto look = std::make_unique<LookAndFeel_ImageTitleBar>();
    if (style == 1)
        look->setTitleColour (juce::Colour (0xff3a4052));
    else if (style == 2)
        look->setTitleColour (juce::Colour (0xffcc0000));
    else if (style == 0)
        look->setTitlePicture (findPicture (titlePicture));
    setLookAndFeel (look.get());
    titleLook = std::move (look);
}
