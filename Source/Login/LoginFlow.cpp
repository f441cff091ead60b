#include "Login/LoginFlow.h"

#include "Login/LoginDialog.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/UserChange.h"

// The server accepts a code only once: when the user tries again, its first answer still counts. A password is sent again, as
// it may have been changed meanwhile.
static bool usesCode (const RequestFields& fields)
{
    return std::ranges::any_of (fields, [] (const auto& field) { return field.first.endsWith ("code"); });
}

LoginFlow::~LoginFlow()
{
    if (isConnecting)
        connectMarketForCurrentUser();                   // connects for the current user again
}

void LoginFlow::cancel()
{
    attempt.ignoreAnswers();
    const bool wasDone = std::exchange (isDone, false);
    if (wasDone)
        cancelUserChange();
    if (std::exchange (isConnecting, false) || wasDone)
        connectMarketForCurrentUser();
}

void LoginFlow::signIn (int request, const RequestFields& fields, LoginType type, bool autoLogin, std::function<void (const Result&)> onResult)
{
    const std::pair wanted (request, fields);
    if (accepted && wanted == enteredAs && usesCode (fields))
    {
        accepted->autoLogin = autoLogin;
        return connect (std::move (onResult));
    }

    const int latest = attempt.startNew();
    sendAccountRequest (request, fields, [self = juce::WeakReference (this), latest, type, autoLogin, wanted, onResult] (const AccountAnswer& answer)
    {
        if (self == nullptr || ! self->attempt.isLatest (latest))
            return;
        if (! answer.ok)
            return onResult ({ .code = answer.code, .message = answer.message });

        auto user = readUserRecord (answer.data, type);
        user.autoLogin = autoLogin;
        if (! user.isSomebody())
            return onResult ({ .message = "服务器返回的用户信息有误，请稍后重试！"_s });
        if (type == LoginType::weChat && user.phone.isEmpty())
            user = showBindPhoneDialog (user);
        if (self == nullptr || ! self->attempt.isLatest (latest))
            return;
        self->enteredAs = wanted;
        self->enter (user, onResult);
    });
}

void LoginFlow::enter (const UserRecord& user, std::function<void (const Result&)> onResult)
{
    accepted = user;
    connect (std::move (onResult));
}

void LoginFlow::connect (std::function<void (const Result&)> onResult)
{
    isConnecting = true;
    connectMarket (accepted->userId, [self = juce::WeakReference (this), latest = attempt.startNew(), onResult] (bool connected)
    {
        if (self == nullptr || ! self->attempt.isLatest (latest))
            return;
        self->isConnecting = false;
        if (! connected)
        {
            connectMarketForCurrentUser();
            return onResult ({ .message = "行情服务器连接异常！"_s });
        }
        self->isDone = true;
        // Not at once: the change may delete this flow.
        juce::MessageManager::callAsync ([self, latest, user = *self->accepted, home = self->backToHome]
        {
            if (self == nullptr || self->attempt.isLatest (latest))
                changeUser (user, home);
        });
        onResult ({ .ok = true });
    });
}
