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
constexpr int longestSilence = 2000;                     // milliseconds

// Whoever can't sign in may ask for help from here. The toolkit keeps a modal dialog in front of all other windows and gives clicks to
// it alone: so this one is modal, too, while another one is, but blocks nothing.
class LoginDialog final : public CQZCommonDialog
{
public:
    LoginDialog (juce::Component* page, bool offersHelp) : CQZCommonDialog (ProductDisplayName, page)
    {
        if (! offersHelp)
            return;
        help.setFont (makeYaHeiFont (14.0f));
        for (const int fill : { skin::button::fill, skin::button::fillOver, skin::button::fillOn })
            help.setColour (fill, juce::Colours::transparentBlack);
        for (const int text : { skin::button::text, skin::button::textOver })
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
        if (getCurrentlyModalComponent() != nullptr)
            enterModalState (true);
    }

    bool canModalEventBeSentToComponent (const juce::Component* target) override
    {
        auto* former = juce::ModalComponentManager::getInstance()->getModalComponent (1);        // the latest one is this dialog, number 0
        return former == nullptr || former == target || former->isParentOf (target) || former->canModalEventBeSentToComponent (target);
    }

    // Once no other dialog waits, this one stops being modal: else menus that end would give it the keyboard.
    void globalFocusChanged (juce::Component* focused) override
    {
        CQZCommonDialog::globalFocusChanged (focused);
        if (getNumCurrentlyModalComponents() == 1)
            exitModalState (0);                          // does nothing when the modal one is another dialog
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
        : page (request),
          window (&page, CUserMgr::getInstance()->getLoginState() == LoginState::nobody && getRemoteSessions().applyForAssistance)
    {
        window.onClose = [this, &loginListener]
        {
            page.cancel();
            loginListener.loginClosed();                 // may delete this window
        };
    }

    void open()
    {
        auto& users = *CUserMgr::getInstance();
        if (users.getLoginState() != LoginState::nobody)
            return window.open();

        // Nobody has to look at the window when the kept login still holds, but nobody waits without one either: the
        // desktop may first ask for the key of its secret store.
        startTimer (longestSilence);
        users.resumeLogin ([self = SafePointer (this)] (bool accepted, const UserRecord& user)
        {
            if (self != nullptr && accepted)
                self->page.enter (user);                 // unless the user is typing already
            else if (self != nullptr && ! self->window.isVisible())
                self->timerCallback();
        });
    }

    // For another account or a given one the page begins anew, unless somebody is signing in there.
    bool showAgain (const LoginRequest& request)
    {
        const bool isForAnother = request.asAnother || request.record != nullptr;
        if (! window.isVisible() || (isForAnother && ! page.isBegun()))
            return false;
        page.setBackToHome (request.backToHome);
        window.toFront (true);
        return true;
    }

private:
    void timerCallback() override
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
