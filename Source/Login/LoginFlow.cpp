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
    if (isConnecting)                                    // for somebody who won't be signed in
        connectMarketForCurrentUser();
}

// The user has changed his mind. What the servers still answer counts no more, and he stays who he is.
void LoginFlow::cancel()
{
    attempt.ignoreAnswers();
    if (isUserChanging)
        cancelUserChange();
    if (isUserChanging || isConnecting)
        connectMarketForCurrentUser();
    isUserChanging = isConnecting = false;
}

// Sends what the user has typed to the account server. If it knows him, he is connected to the market.
void LoginFlow::signIn (int request, const RequestFields& fields, LoginType type, bool autoLogin, std::function<void (const Result&)> onResult)
{
    const std::pair sentRequest (request, fields);
    const bool wasAcceptedBefore = accepted && sentRequest == acceptedRequest && usesCode (fields);
    if (wasAcceptedBefore)                               // only the market could not be reached
    {
        accepted->autoLogin = autoLogin;
        return connect (std::move (onResult));
    }

    const int latest = attempt.startNew();
    sendAccountRequest (request, fields, [self = juce::WeakReference (this), latest, type, autoLogin, sentRequest, onResult]
                                         (const AccountAnswer& answer)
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

        const bool wasCancelledMeanwhile = self == nullptr || ! self->attempt.isLatest (latest);     // while the dialog was open
        if (wasCancelledMeanwhile)
            return;
        self->acceptedRequest = sentRequest;
        self->enter (user, onResult);
    });
}

void LoginFlow::enter (const UserRecord& user, std::function<void (const Result&)> onResult)
{
    accepted = user;
    connect (std::move (onResult));
}

// The account server has accepted the user. Once the market is connected for him, too, he takes the place of the present one.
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

        self->isUserChanging = true;
        // Later, as the change may delete this flow. If the window was closed by then, the user is signed in all the same.
        juce::MessageManager::callAsync ([self, latest, user = *self->accepted, home = self->backToHome]
        {
            const bool wasCancelled = self != nullptr && ! self->attempt.isLatest (latest);
            if (! wasCancelled)
                changeUser (user, home);
        });
        onResult ({ .ok = true });
    });
}
