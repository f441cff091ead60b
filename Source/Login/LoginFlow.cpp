#include "Login/LoginFlow.h"

#include "Login/LoginDialog.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/UserChange.h"

// The account server accepts a code only once. If the market couldn't be reached afterwards, and the user tries again with the same code, the first
// answer of the server still counts. A password is sent again, as it may have been changed meanwhile.
bool LoginFlow::wasCodeAcceptedBefore (const Request& request) const
{
    const bool usesCode = std::ranges::any_of (request.fields, [] (const auto& field) { return field.first.endsWith ("code"); });
    return usesCode && acceptedUser && request.requestId == acceptedRequest.requestId && request.fields == acceptedRequest.fields;
}

LoginFlow::~LoginFlow()
{
    if (isConnecting)
        connectMarketForCurrentUser();
}

// The user has changed his mind. What the servers still answer is ignored, and he stays signed in as before.
void LoginFlow::cancel()
{
    attempt.ignoreAnswers();
    if (isUserChanging)
        cancelUserChange();
    if (isUserChanging || isConnecting)
        connectMarketForCurrentUser();
    isUserChanging = isConnecting = false;
}

// Sends what the user has typed to the account server. If the server accepts him, the market is connected for him.
void LoginFlow::signIn (const Request& request, const OnResult& onResult)
{
    if (wasCodeAcceptedBefore (request))
    {
        auto user = *acceptedUser;
        user.autoLogin = request.autoLogin;
        connectAs (user, onResult);
        return;
    }

    const int thisAttempt = attempt.startNew();
    sendAccountRequest (request.requestId, request.fields,
                        [self = juce::WeakReference (this), thisAttempt, request, onResult] (const AccountAnswer& answer)
    {
        if (self == nullptr || ! self->attempt.isLatest (thisAttempt))           // the user has cancelled the login
            return;
        if (answer.ok)
            self->userAccepted (thisAttempt, request, answer.data, onResult);
        else
            onResult ({ .code = answer.code, .message = answer.message });
    });
}

// The account server knows the user. If he comes through WeChat for the first time, a dialog asks for his phone before he goes on.
void LoginFlow::userAccepted (int thisAttempt, const Request& request, const juce::var& userData, const OnResult& onResult)
{
    auto user = readUserRecord (userData, request.type);
    user.autoLogin = request.autoLogin;
    if (! user.isComplete())
        return onResult ({ .message = "服务器返回的用户信息有误，请稍后重试！"_s });

    const juce::WeakReference self (this);
    if (request.type == LoginType::weChat && user.phone.isEmpty())
        user = showBindPhoneDialog (user);
    const bool wasCancelled = self == nullptr || ! attempt.isLatest (thisAttempt);
    if (wasCancelled)
        return;
    acceptedRequest = request;
    connectAs (user, onResult);
}

// The account server has accepted the user. Once the market is connected for him, too, he takes the place of the present user.
void LoginFlow::connectAs (const UserRecord& user, const OnResult& onResult)
{
    acceptedUser = user;
    isConnecting = true;
    const int thisAttempt = attempt.startNew();
    connectMarket (user.userId, [self = juce::WeakReference (this), thisAttempt, onResult] (bool connected)
    {
        if (self == nullptr || ! self->attempt.isLatest (thisAttempt))           // the user has cancelled the login
            return;
        self->isConnecting = false;
        if (connected)
        {
            self->changeUserSoon (thisAttempt);
            onResult ({ .ok = true });
        }
        else
        {
            connectMarketForCurrentUser();
            onResult ({ .message = "行情服务器连接异常！"_s });
        }
    });
}

// The user changes on the next turn of the message loop, also if the dialog of this object is closed by then. Until then, he can cancel the login.
void LoginFlow::changeUserSoon (int thisAttempt)
{
    isUserChanging = true;
    juce::MessageManager::callAsync ([self = juce::WeakReference (this), thisAttempt, user = *acceptedUser, home = backToHome]
    {
        const bool isDialogClosed = self == nullptr;
        if (isDialogClosed || self->attempt.isLatest (thisAttempt))
            changeUser (user, home);
    });
}
