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

    // Opens the login dialog, ready for typing. The user can go on with the program's other windows meanwhile.
    void open()
    {
        // An open menu or list would get the keys.
        closePopUps();

        // After the first login, the program has web pages in windows that are always on top. They would cover this
        // dialog if it weren't on top, too.
        setAlwaysOnTop (! isFirstLoginSinceStart());
        platform::DesktopWindows::keepUncovered (*this);

        // Normally, the login dialog isn't modal: it doesn't block the program's other windows.
        showNonModal();

        // But if a modal dialog is open already, that one blocks every window that isn't modal, and so the login
        // dialog. In this case, the login dialog becomes modal, too.
        constexpr bool takesKeyboard = true;
        const bool isBlockedByOtherDialog = getCurrentlyModalComponent() != nullptr;
        if (isBlockedByOtherDialog)
            enterModalState (takesKeyboard);
    }

    // A modal dialog blocks the program's other windows. If one is open when the login dialog opens, the login dialog
    // becomes modal, too. The toolkit then asks here whether the user may click a component outside the login dialog.
    bool canModalEventBeSentToComponent (const juce::Component* clicked) override
    {
        // Find the other modal dialog, below the login dialog. If it has closed meanwhile, nothing is blocked any more.
        constexpr int secondFromTop = 1;
        auto* dialogBelow = juce::ModalComponentManager::getInstance()->getModalComponent (secondFromTop);
        if (dialogBelow == nullptr)
            return true;

        // The user may click the dialog below, and whatever that dialog doesn't block.
        const bool isInDialogBelow = clicked == dialogBelow || dialogBelow->isParentOf (clicked);
        return isInDialogBelow || dialogBelow->canModalEventBeSentToComponent (clicked);
    }

    // Called when the keyboard goes to another component, for instance because another dialog has closed.
    void globalFocusChanged (juce::Component* focused) override
    {
        CQZCommonDialog::globalFocusChanged (focused);

        // While another dialog blocks all windows, the login dialog must do the same, or it would be blocked, too.
        // Once the other dialog has closed, the login dialog needn't block any window.
        const bool isOnlyBlockingDialog = isCurrentlyModal() && getNumCurrentlyModalComponents() == 1;
        if (isOnlyBlockingDialog)
            stopBlockingOtherWindows();
    }

    // Lets the user click the program's other windows again, while this dialog stays open. A dialog that blocks other
    // windows would also get the keyboard whenever a menu closes.
    void stopBlockingOtherWindows()
    {
        constexpr int noResult = 0;
        exitModalState (noResult);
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

    // Opens the window. At the first login since the program's start, the program first tries to sign the user in as
    // last time, and the window opens only if that fails or takes long.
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
