#include "Login/LoginDialog.h"

#include "Login/LoginPage.h"
#include "QZ_Common/Waiting.h"
#include "constants/Product.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "shell/framework/RemoteSessions.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int longestWaitForKeptLogin = 2000;            // milliseconds

bool isFirstLoginSinceStart() { return CUserMgr::getInstance()->getLoginState() == LoginState::nobody; }

// The user can go on with other windows while this dialog is open. Whoever can't sign in may ask for help from here.
class LoginDialog final : public CQZCommonDialog
{
public:
    // The button for help stands in the title bar, and not in the content of the window.
    LoginDialog (juce::Component* page, bool offersHelp) : CQZCommonDialog (ProductDisplayName, page)
    {
        if (! offersHelp)
            return;
        help.setFont (makeYaHeiFont (14.0f));
        for (const int fill : { skin::button::fill, skin::button::fillHover, skin::button::fillOn })
            help.setColour (fill, juce::Colours::transparentBlack);
        for (const int text : { skin::button::text, skin::button::textHover })
            help.setColour (text, findColour (skin::window::titleText));
        help.setMouseCursor (juce::MouseCursor::PointingHandCursor);
        help.setWantsKeyboardFocus (false);
        help.onClick = [] { getRemoteSessions().startAssistanceByPhone(); };
        Component::addAndMakeVisible (help);
        resized();
    }

    // Opens the dialog, ready for typing. After the first login, the program has web windows that are always on top, so this dialog is, too.
    void open()
    {
        closePopUps();
        setAlwaysOnTop (! isFirstLoginSinceStart());
        platform::DesktopWindows::keepUncovered (*this);
        showNonModal();
        if (getCurrentlyModalComponent() != nullptr)     // Another modal dialog would block this one, unless this one is modal, too.
            enterModalState (true);
    }

    // Lets the user click wherever the dialog below this one allows it. Without such a dialog, he can click anywhere.
    bool canModalEventBeSentToComponent (const juce::Component* clicked) override
    {
        constexpr int secondFromTop = 1;
        auto* dialogBelow = juce::ModalComponentManager::getInstance()->getModalComponent (secondFromTop);
        if (dialogBelow == nullptr)
            return true;
        const bool isInDialogBelow = clicked == dialogBelow || dialogBelow->isParentOf (clicked);
        return isInDialogBelow || dialogBelow->canModalEventBeSentToComponent (clicked);
    }

    // This dialog is modal only while another modal dialog is open, which would block it otherwise. The focus changes when the other one closes.
    void globalFocusChanged (juce::Component* focused) override
    {
        CQZCommonDialog::globalFocusChanged (focused);
        const bool isOnlyModalDialog = isCurrentlyModal() && getNumCurrentlyModalComponents() == 1;
        if (isOnlyModalDialog)
            exitModalState (0);                          // leaves the dialog open; a modal one would get the keyboard whenever a menu closes
    }

    void resized() override
    {
        CQZCommonDialog::resized();
        const auto bar = getTitleBarArea();
        const int widthOfCloseButton = bar.getHeight();
        help.setBounds (bar.withTrimmedRight (widthOfCloseButton + 6).removeFromRight (80).reduced (0, 4));
    }

private:
    CHvButton help { "远程协助"_s };
};

// The window keeps its page, and goes with its handle.
class LoginWindow final : public juce::Component, private juce::Timer
{
public:
    LoginWindow (const LoginRequest& request, login::Listener& loginListener) : page (request), window (&page, offersHelp())
    {
        window.onClose = [this, &loginListener]
        {
            page.cancel();
            loginListener.loginClosed();                 // The listener may delete this window.
        };
    }

    // Opens the window. At the first login since the program's start, it opens only if the user can't be signed in as last time.
    void open()
    {
        if (isFirstLoginSinceStart())
            resumeLogin();
        else
            window.open();
    }

    // Brings the window to the front. False: the request needs a new window.
    bool showAgain (const LoginRequest& request)
    {
        if (! window.isVisible() || ! isPageFor (request))
            return false;
        page.setShowHomePage (request.showHomePage);
        window.toFront (true);
        return true;
    }

private:
    // Only to somebody who can't sign in: whoever has signed in since the program began doesn't need it here.
    static bool offersHelp()
    {
        return isFirstLoginSinceStart() && getRemoteSessions().startAssistanceByPhone != nullptr;
    }

    // Whether the user can go on with the page that is open.
    bool isPageFor (const LoginRequest& request) const
    {
        const bool isForAnotherAccount = request.asAnotherUser || request.user != nullptr;
        return page.isUserSigningIn() || ! isForAnotherAccount;
    }

    // Signs the user in as last time. If that fails or takes long, the window opens.
    void resumeLogin()
    {
        startTimer (longestWaitForKeptLogin);
        CUserMgr::getInstance()->resumeLogin ([self = SafePointer (this)] (bool accepted, const UserRecord& user)
        {
            if (self != nullptr && accepted)
                self->page.resumeLogin (user);
            else if (self != nullptr)
                self->openIfHidden();
        });
    }

    void timerCallback() override { openIfHidden(); }

    void openIfHidden()
    {
        stopTimer();
        if (! window.isVisible())
            window.open();
    }

    LoginPage page;
    LoginDialog window;
};
}

std::shared_ptr<juce::Component> showLoginDialog (const LoginRequest& request, login::Listener& listener)
{
    auto window = std::make_shared<LoginWindow> (request, listener);
    window->open();
    return window;
}

bool showRunningLogin (juce::Component* loginWindow, const LoginRequest& request)
{
    auto* window = dynamic_cast<LoginWindow*> (loginWindow);
    return window != nullptr && window->showAgain (request);
}
