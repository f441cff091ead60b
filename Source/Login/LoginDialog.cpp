#include "Login/LoginDialog.h"

#include "Login/LoginPage.h"
#include "constants/Product.h"
#include "widgets/Dialogs.h"

namespace
{
constexpr int longestSilence = 2000;                     // milliseconds

// The window keeps its page, and goes with its handle.
class LoginWindow final : public juce::Component, private juce::Timer
{
public:
    LoginWindow (const LoginRequest& request, login::Listener& loginListener)
        : backToHome (request.backToHome), listener (loginListener), page (request), window (ProductDisplayName, &page)
    {
        page.onSucceeded = [self = SafePointer (this)]
        {
            if (self != nullptr)
                self->listener.loginSucceeded (self->backToHome);                // deletes this window
        };
        window.onClose = [self = SafePointer (this)]
        {
            if (self != nullptr)
                self->listener.loginClosed();
        };
    }

    void open()
    {
        auto& users = *CUserMgr::getInstance();
        if (users.getLoginState() != LoginState::nobody)
            return window.showNonModal();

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

private:
    void timerCallback() override
    {
        stopTimer();
        window.showNonModal();
    }

    const bool backToHome;
    login::Listener& listener;
    LoginPage page;
    CQZCommonDialog window;
};
}

std::shared_ptr<juce::Component> showLoginDialog (const LoginRequest& request, login::Listener& listener)
{
    auto window = std::make_shared<LoginWindow> (request, listener);
    window->open();
    return window;
}

int showLoginDialogModal (const LoginRequest& request)
{
    LoginPage page (request);
    page.onSucceeded = [self = juce::Component::SafePointer<juce::Component> (&page)]
    {
        if (self != nullptr)
            endDialog (*self, dialogOk);
    };
    return runComponentInDialog (page, ProductDisplayName) == dialogOk ? 1 : 0;
}
