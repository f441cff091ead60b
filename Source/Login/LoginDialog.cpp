#include "Login/LoginDialog.h"

#include "Login/LoginPage.h"
#include "constants/Product.h"
#include "widgets/Dialogs.h"

namespace
{
// The window keeps its page, and goes with its handle.
class LoginWindow final : public juce::Component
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

        users.resumeLogin ([self = SafePointer (this)] (bool accepted, const UserRecord& user)
        {
            if (self == nullptr)
                return;
            if (accepted)
                self->page.enter (user);                 // without the window, unless the market cannot be reached
            self->startWatching (accepted);
        });
    }

private:
    void startWatching (bool isEntering)
    {
        if (! isEntering)
            return window.showNonModal();
        juce::Timer::callAfterDelay (3000, [self = SafePointer (this)]
        {
            if (self != nullptr)
                self->window.showNonModal();
        });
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
