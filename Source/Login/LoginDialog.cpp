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
        help.onClick = [] { getRemoteSessions().applyForAssistance(); };
        Component::addAndMakeVisible (help);
        resized();
    }

    void open()
    {
        closePopUps();
        const bool isSomebodySignedIn = CUserMgr::getInstance()->getLoginState() != LoginState::nobody;
        setAlwaysOnTop (isSomebodySignedIn);             // He may have web windows open, which are always on top, too.
        platform::DesktopWindows::keepUncovered (*this);
        showNonModal();
        const bool isAnotherDialogModal = getCurrentlyModalComponent() != nullptr;
        if (isAnotherDialogModal)
            enterModalState (true);                      // Otherwise, the other dialog would take all clicks.
    }

    // While this dialog is modal, it blocks nothing: the user can also click whatever the modal dialog below this one lets him click.
    bool canModalEventBeSentToComponent (const juce::Component* target) override
    {
        constexpr int secondFromTop = 1;
        auto* below = juce::ModalComponentManager::getInstance()->getModalComponent (secondFromTop);
        return below == nullptr || below == target || below->isParentOf (target) || below->canModalEventBeSentToComponent (target);
    }

    // Once no other dialog is modal, this dialog needn't be modal either. Otherwise, each menu that closes would give it the keyboard.
    void globalFocusChanged (juce::Component* focused) override
    {
        CQZCommonDialog::globalFocusChanged (focused);
        const bool isOnlyModalDialog = isCurrentlyModal() && getNumCurrentlyModalComponents() == 1;
        if (isOnlyModalDialog)
            exitModalState (0);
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
    LoginWindow (const LoginRequest& request, login::Listener& loginListener)
        : page (request), window (&page, offersHelp())
    {
        window.onClose = [this, &loginListener]
        {
            page.cancel();
            loginListener.loginClosed();                 // The listener may delete this window.
        };
    }

    // Opens the window. When the program begins, that waits for the server, as a user whose login was kept is signed in without the window.
    void open()
    {
        auto& users = *CUserMgr::getInstance();
        const bool isProgramInUse = users.getLoginState() != LoginState::nobody;
        if (isProgramInUse)
            return window.open();

        startTimer (longestWaitForKeptLogin);            // The answer can take long, as the desktop may ask the user for a password first.
        users.resumeLogin ([self = SafePointer (this)] (bool accepted, const UserRecord& user)
        {
            if (self == nullptr)
                return;
            if (accepted)
                self->page.resumeLogin (user);
            else if (! self->window.isVisible())
                self->openWithoutKeptLogin();
        });
    }

    // Brings the window to the front, with what the user has typed there. False: a new window has to take its place, as this window is closed, or as
    // the request is for another account and the user hasn't begun to sign in here.
    bool showAgain (const LoginRequest& request)
    {
        const bool isForAnotherAccount = request.asAnotherUser || request.record != nullptr;
        const bool mayKeepPage = page.isUserSigningIn() || ! isForAnotherAccount;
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
