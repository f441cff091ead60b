#include "Login/LoginDialog.h"

#include "Login/LoginPage.h"
#include "QZ_Common/Waiting.h"
#include "constants/Product.h"
#include "shell/framework/RemoteSessions.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int longestSilence = 2000;                     // milliseconds

// Whoever can't sign in may ask for help from here. What was open before doesn't keep anybody from signing in.
class LoginDialog final : public CQZCommonDialog, public WindowBesideDialogs, private juce::Timer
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
        auto& waiting = *juce::ModalComponentManager::getInstance();
        for (int i = waiting.getNumModalComponents(); --i >= 0;)
            openBefore.emplace_back (waiting.getModalComponent (i));
        showNonModal();
        if (openBefore.empty())
            return;
        enterModalState (true);                          // the toolkit keeps other windows below a dialog, and gives it their clicks
        startTimer (100);
    }

    bool isUsableBeside (const juce::Component& dialog) const override { return wasOpenBefore (&dialog); }

    bool canModalEventBeSentToComponent (const juce::Component* target) override
    {
        return (target != nullptr && wasOpenBefore (target->getTopLevelComponent())) || CQZCommonDialog::canModalEventBeSentToComponent (target);
    }

    void resized() override
    {
        CQZCommonDialog::resized();
        const auto bar = getTitleBarArea();
        help.setBounds (bar.withTrimmedRight (bar.getHeight() + 6).removeFromRight (80).reduced (0, 4));
    }

private:
    bool wasOpenBefore (const juce::Component* dialog) const { return std::ranges::find (openBefore, dialog, &SafePointer<juce::Component>::getComponent) != openBefore.end(); }

    // The window manager may first give the keyboard back to what was open before. Once that is answered, the main window can be
    // used again.
    void timerCallback() override
    {
        std::erase_if (openBefore, [] (const auto& dialog) { return dialog == nullptr || ! dialog->isCurrentlyModal (false); });
        if (openBefore.empty() || ! isVisible())         // closed: to the front would be back on the screen
        {
            exitModalState (0);
            stopTimer();
            return;
        }
        if (keyboardChecks > 0 && --keyboardChecks > 0)
        {
            if (hasKeyboardFocus (true))
                keyboardChecks = 0;
            else
                toFront (true);
        }
    }

    CHvButton help { "远程协助"_s };
    int keyboardChecks = 10;
    std::vector<SafePointer<juce::Component>> openBefore;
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
            if (self == nullptr || self->window.isVisible())
                return;                                  // he is typing already
            if (accepted)
                self->page.enter (user);
            else
                self->timerCallback();
        });
    }

    bool showIfBusy()
    {
        if (! page.isBusy() || ! window.isVisible())
            return false;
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

bool showRunningLogin (juce::Component* loginWindow)
{
    auto* window = dynamic_cast<LoginWindow*> (loginWindow);
    return window != nullptr && window->showIfBusy();
}
