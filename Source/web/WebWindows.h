// Windows that show a web page beside the main window. Each has a browser of its own, which ends when the window closes.
#pragma once

#include "web/PageView.h"
#include "web/WebRequests.h"
#include "widgets/Callback.h"
#include "widgets/Dialogs.h"
#include "widgets/LookAndFeels.h"

struct WebDialogParam
{
    enum Style { standAloneLook = 0, usualLook = 1, withoutTitleBar = 2 };       // as pages number them

    int width = 920, height = 620, titleBarHeight = 30, style = usualLook;
    juce::String title {};                               // empty: the product's name
    bool pinButton = false, resizable = false;
};
enum class BaseAddress { none = 0, news = 1, announcement = 2 };                 // what the address is relative to

class WebWindow : public DocumentTopWindow, public WindowBesideDialogs, public Web_Base, protected BrowserListener
{
public:
    ~WebWindow() override;

    virtual void closeWindow();
    void closeButtonPressed() override { if (mayLeavePage()) closeWindow(); }
    void focusGained (FocusChangeType cause) override;
    void activeWindowStatusChanged() override;
    bool keyPressed (const juce::KeyPress& key) override;

    void setBrowserTitle (const juce::String& title) override { setName (title); }
    void onClose() override { closeWindow(); }
    void setHasUnsentText (bool hasText) override { hasUnsentText = hasText; }
    void loadLink (const juce::String& address) override { showPage (address); }

protected:
    WebWindow (const juce::String& name, uint32_t browserId, int buttons);

    void showPage (const juce::String& urlTemplate);     // in front of other windows
    void loadText (const juce::String& html);            // a page that the program has written itself
    bool isOpenWith (const juce::String& urlTemplate) const { return isVisible() && urlTemplate == pageUrl; }
    void openOrRaise (const juce::String& urlTemplate, const WebDialogParam& options);
    void loadPage (const juce::String& urlTemplate);     // the window stays where it is
    void reloadForCurrentUser();
    bool mayLeavePage();                                 // asks the user when something typed would be lost
    void setUpWindow (const WebDialogParam& param);
    virtual void windowClosed() {}
    virtual void closeRequested() { closeButtonPressed(); }                      // by Escape here, or in the page at its first address
    virtual void requestArrived (const juce::String& text) { handlePageRequest (text); }

    bool hasUnsentText = false;                          // the user has typed something into the page

private:
    void hostMessageArrived (const HostMessage& message) override;
    void setSizeWithinScreen (int wantedWidth, int wantedHeight);
    void makeBrowser();
    void endBrowser();
    void pageCompleted();
    void resetClosedWindow();
    void returnToUsualSize() { removeFromDesktop(); addToDesktop(); }            // after setFullScreen (false), Wayland wouldn't show the window

    const uint32_t browserId;
    PageView view;
    std::unique_ptr<CCefBrowser> browser;
    std::unique_ptr<juce::LookAndFeel> ownLook;
    juce::String pageUrl;
    bool isAskingToLeave = false;
};

// The common web window.
class WebDialog final : public WebWindow
{
public:
    ~WebDialog() override;

    void showUrl (const juce::String& url, BaseAddress base = BaseAddress::none, const juce::String& title = {});
    void open (const juce::String& urlTemplate, const WebDialogParam& options);
    void buildUserInfo() { reloadForCurrentUser(); }     // which also tells the page who he is

    // Set by whoever opens the sign-in page, and gone with the window.
    std::function<void (bool success, const juce::String& data)> onWeChatLogin;
    void SSO_WeChat (bool success, const juce::String& data) override;

    // An article would cover the chart. 每日特刊 stays: its reader goes on to the next article and share.
    void toTimePage (const juce::String& code, const juce::StringArray& codes) override { Web_Base::toTimePage (code, codes), makeRoomForChart(); }
    void toKPage (const juce::String& code, const juce::StringArray& codes) override { Web_Base::toKPage (code, codes), makeRoomForChart(); }

    JUCE_DECLARE_SINGLETON (WebDialog, true)

private:
    WebDialog();
    void windowClosed() override { cancelWeChatLogin(); }
    void cancelWeChatLogin() { onWeChatLogin = nullptr; }
    void makeRoomForChart() { if (! staysBesideCharts) closeButtonPressed(); }

    bool staysBesideCharts = false;
};

class CLiveWindow final : public WebWindow
{
public:
    ~CLiveWindow() override;

    void openRoom (const juce::String& url, const juce::String& name) { openOrRaise (url, { .title = name, .pinButton = true, .resizable = true }); }
    void closeRoom() { closeWindow(); }

    JUCE_DECLARE_SINGLETON (CLiveWindow, true)

private:
    CLiveWindow();
};

// Videos on the use of indicators.
class CVideoWindow final : public WebWindow
{
public:
    ~CVideoWindow() override;

    void showVideo (const juce::String& address, const juce::String& title) { openOrRaise (address, { .width = 900, .title = title }); }

    JUCE_DECLARE_SINGLETON (CVideoWindow, true)

private:
    CVideoWindow();
    void closeRequested() override {}                    // it ends the full screen, not the video
};

// Pages of the account.
class WebUserCenter final : public WebWindow
{
public:
    explicit WebUserCenter (uint32_t browserId);
    ~WebUserCenter() override;

    void showUserCenterWindow (const juce::String& url, int height);
    void reload() { reloadForCurrentUser(); }
    void reload (const juce::String& url) { loadPage (url); }

    std::function<void()> onRegister, onLogin, onClosed;
    std::function<void (const juce::String& path)> onGrowthClass, onExpertAnalysis;
    std::function<void (const juce::String& code, const juce::StringArray& codes)> onTimePage;

    void toRegister() override { runCallback (onRegister); }
    void toLogin() override { runCallback (onLogin); }
    void toGrowthClass (const juce::String& path) override { runCallback (onGrowthClass, path); }
    void toExpertAnalysis (const juce::String& path) override { runCallback (onExpertAnalysis, path); }
    void toTimePage (const juce::String& code, const juce::StringArray& codes) override { runCallback (onTimePage, code, codes); }
    enum TitleBarStyle { pictureTitleBar = 0, darkTitleBar = 1, redTitleBar = 2 };       // as the pages number them
    void setStyleWithUserCenter (int style) override;

private:
    void windowClosed() override { runCallback (onClosed); }

    std::unique_ptr<LookAndFeel_ImageTitleBar> titleLook;
};

void showVideosAboutIndicators (const juce::StringArray& names);                 // the video window; the first name is its title
