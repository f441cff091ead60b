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

// The toolkit keeps a modal dialog in front of all other windows and gives clicks to it alone. While there is one, the login dialog is modal,
// too, but blocks nothing: the user can go on with both. Whoever can't sign in may ask for help from here.
class LoginDialog final : public CQZCommonDialog
{
public:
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
        help.onClick = [] { getRemoteSessions().applyForAssistance(); };
        Component::addAndMakeVisible (help);
        resized();
    }

    void open()
    {
        closePopUps();                                   // they would lie over this window
        setAlwaysOnTop (CUserMgr::getInstance()->getLoginState() != LoginState::nobody);      // else always-on-top web windows would cover it
        platform::DesktopWindows::keepUncovered (*this);
        showNonModal();
        const bool isAnotherDialogModal = getCurrentlyModalComponent() != nullptr;
        if (isAnotherDialogModal)                        // it would block this one
            enterModalState (true);
    }

    // While this dialog is the modal one, the user can still click whatever the dialog before it lets him click.
    bool canModalEventBeSentToComponent (const juce::Component* target) override
    {
        constexpr int latest = 0;                        // this dialog
        auto* former = juce::ModalComponentManager::getInstance()->getModalComponent (latest + 1);
        return former == nullptr || former == target || former->isParentOf (target) || former->canModalEventBeSentToComponent (target);
    }

    // This dialog stops being modal as soon as the others are closed. Otherwise, each menu that closes would give it the keyboard.
    void globalFocusChanged (juce::Component* focused) override
    {
        CQZCommonDialog::globalFocusChanged (focused);
        const bool isOnlyOneLeft = getNumCurrentlyModalComponents() == 1;
        if (isOnlyOneLeft)
            exitModalState (0);                          // does nothing if that is another dialog
    }

    void resized() override
    {
        CQZCommonDialog::resized();
        const auto bar = getTitleBarArea();
        help.setBounds (bar.withTrimmedRight (bar.getHeight() + 6).removeFromRight (80).reduced (0, 4));
    }

private:
    CHvButton help { "远程协助"_s };
};

// The window keeps its page, and goes with its handle.
class LoginWindow final : public juce::Component, private juce::Timer
{
public:
    LoginWindow (const LoginRequest& request, login::Listener& loginListener)
        : page (request), window (&page, offersHelp())
    {
        window.onClose = [this, &loginListener]
        {
            page.cancel();
            loginListener.loginClosed();                 // may delete this window
        };
    }

    // Opens the window. When the program begins, that waits until the server says whether the user's login was kept from last time, as he is then
    // signed in without the window.
    void open()
    {
        auto& users = *CUserMgr::getInstance();
        const bool isProgramInUse = users.getLoginState() != LoginState::nobody;
        if (isProgramInUse)
            return window.open();

        startTimer (longestWaitForKeptLogin);            // then the window opens without an answer: the desktop may be asking for a password
        users.resumeLogin ([self = SafePointer (this)] (bool accepted, const UserRecord& user)
        {
            if (self == nullptr)
                return;
            if (accepted)
                self->page.enter (user);
            else if (! self->window.isVisible())
                self->openWithoutKeptLogin();
        });
    }

    // Comes to the front if the user is signing in here already. False: a new window has to take its place, as this one is closed, or as the
    // request is for another account.
    bool showAgain (const LoginRequest& request)
    {
        const bool isForAnother = request.asAnotherUser || request.record != nullptr;
        const bool mayKeepPage = page.isUserSigningIn() || ! isForAnother;
        if (! window.isVisible() || ! mayKeepPage)
            return false;
        page.setBackToHome (request.backToHome);
        window.toFront (true);
        return true;
    }

private:
    // Only to somebody who can't sign in: whoever has signed in since the program began doesn't need it here.
    static bool offersHelp()
    {
        return CUserMgr::getInstance()->getLoginState() == LoginState::nobody && isOffered (getRemoteSessions().applyForAssistance);
    }

    void timerCallback() override { openWithoutKeptLogin(); }

    void openWithoutKeptLogin()
    {
        stopTimer();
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
