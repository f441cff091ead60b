#include "Login/LoginFlow.h"

#include "Login/LoginDialog.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/UserChange.h"

// The server accepts a code only once. If the market could not be reached then, and the user tries again, the server's first answer still counts.
// A password is sent again, as it may have been changed meanwhile.
bool LoginFlow::wasCodeAcceptedBefore (const Request& request) const
{
    const bool usesCode = std::ranges::any_of (request.fields, [] (const auto& field) { return field.first.endsWith ("code"); });
    return usesCode && accepted && request.number == acceptedRequest.number && request.fields == acceptedRequest.fields;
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
void LoginFlow::signIn (const Request& request, const OnResult& onResult)
{
    if (wasCodeAcceptedBefore (request))
    {
        accepted->autoLogin = request.autoLogin;
        connect (onResult);
        return;
    }

    sendAccountRequest (request.number, request.fields,
                        [self = juce::WeakReference (this), latest = attempt.startNew(), request, onResult] (const AccountAnswer& answer)
    {
        if (self == nullptr || ! self->attempt.isLatest (latest))                // the user has cancelled the login
            return;
        if (answer.ok)
            self->userAccepted (request, answer.data, onResult);
        else
            onResult ({ .code = answer.code, .message = answer.message });
    });
}

// The account server knows the user. If he comes through WeChat for the first time, a dialog asks for his phone before he goes on.
void LoginFlow::userAccepted (const Request& request, const juce::var& userData, const OnResult& onResult)
{
    auto user = readUserRecord (userData, request.type);
    user.autoLogin = request.autoLogin;
    if (! user.isComplete())
        return onResult ({ .message = "服务器返回的用户信息有误，请稍后重试！"_s });

    const juce::WeakReference self (this);
    const int latest = attempt.startNew();
    if (request.type == LoginType::weChat && user.phone.isEmpty())
        user = showBindPhoneDialog (user);
    const bool wasCancelledMeanwhile = self == nullptr || ! attempt.isLatest (latest);
    if (wasCancelledMeanwhile)
        return;
    acceptedRequest = request;
    enter (user, onResult);
}

void LoginFlow::enter (const UserRecord& user, const OnResult& onResult)
{
    accepted = user;
    connect (onResult);
}

// The account server has accepted the user. Once the market is connected for him, too, he takes the place of the present one.
void LoginFlow::connect (const OnResult& onResult)
{
    isConnecting = true;
    connectMarket (accepted->userId, [self = juce::WeakReference (this), latest = attempt.startNew(), onResult] (bool connected)
    {
        if (self == nullptr || ! self->attempt.isLatest (latest))                // the user has cancelled the login
            return;
        self->isConnecting = false;
        if (connected)
        {
            self->changeUserSoon();
            onResult ({ .ok = true });
        }
        else
        {
            connectMarketForCurrentUser();
            onResult ({ .message = "行情服务器连接异常！"_s });
        }
    });
}

// The change waits for the next turn of the message loop, as it may delete this flow. If the login window is closed before, the user is signed in
// all the same. Only cancel stops it.
void LoginFlow::changeUserSoon()
{
    isUserChanging = true;
    juce::MessageManager::callAsync ([self = juce::WeakReference (this), latest = attempt.startNew(), user = *accepted, home = backToHome]
    {
        const bool wasCancelled = self != nullptr && ! self->attempt.isLatest (latest);
        if (! wasCancelled)
            changeUser (user, home);
    });
}
