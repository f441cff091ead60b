#include "Login/LoginFlow.h"

#include "Login/LoginDialog.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/UserChange.h"

// Whether the account server has accepted this code already. It does so only once.
bool LoginFlow::wasOneTimeCodeAccepted (const Request& request) const
{
    const bool usesCode = std::ranges::any_of (request.fields, [] (const auto& field) { return field.first.endsWith ("code"); });
    return usesCode && acceptedUser && request.requestId == acceptedRequest.requestId && request.fields == acceptedRequest.fields;
}

LoginFlow::~LoginFlow()
{
    if (isConnecting)
        connectMarketForCurrentUser();
}

// Stops the login of a new user. The current user stays signed in, and the market is connected for him again.
void LoginFlow::cancel()
{
    attempt.ignoreAnswers();
    if (isUserChanging)
        cancelUserChange();
    if (isConnecting || isUserChanging)                  // The login has taken the connection for the new user.
        connectMarketForCurrentUser();
    isUserChanging = isConnecting = false;
}

// Signs the user in at the account server, and connects him to the market. If his one-time code was accepted earlier, he is only connected.
void LoginFlow::signIn (const Request& request, const OnResult& onResult)
{
    if (! wasOneTimeCodeAccepted (request))
        return askAccountServerAndConnect (request, onResult);
    auto user = *acceptedUser;
    user.autoLogin = request.autoLogin;
    connectAs (user, onResult);
}

bool LoginFlow::isWaiting (const juce::WeakReference<LoginFlow>& flow, int attempt) { return flow != nullptr && flow->attempt.isLatest (attempt); }
bool LoginFlow::wasCancelled (const juce::WeakReference<LoginFlow>& flow, int attempt) { return flow != nullptr && ! isWaiting (flow, attempt); }

void LoginFlow::askAccountServerAndConnect (const Request& request, const OnResult& onResult)
{
    const int thisAttempt = attempt.startNew();
    sendAccountRequest (request.requestId, request.fields,
                        [self = juce::WeakReference (this), thisAttempt, request, onResult] (const AccountAnswer& answer)
    {
        if (! isWaiting (self, thisAttempt))
            return;
        if (answer.ok)
            self->connectAcceptedUser (thisAttempt, request, answer.data, onResult);
        else
            onResult ({ .code = answer.code, .message = answer.message });
    });
}

// Asks a user who signs in with WeChat for his phone number, if the account server doesn't know it.
static UserRecord askForMissingPhone (const UserRecord& user)
{
    const bool isPhoneMissing = user.loginType == LoginType::weChat && user.phone.isEmpty();
    return isPhoneMissing ? showBindPhoneDialog (user) : user;
}

// Goes on with the login of a user whom the account server has accepted.
void LoginFlow::connectAcceptedUser (int thisAttempt, const Request& request, const juce::var& userData, const OnResult& onResult)
{
    auto user = readUserRecord (userData, request.type);
    user.autoLogin = request.autoLogin;
    if (! user.isComplete())
        return onResult ({ .message = "服务器返回的用户信息有误，请稍后重试！"_s });
    const juce::WeakReference self (this);
    user = askForMissingPhone (user);
    const bool wasLoginCancelledMeanwhile = ! isWaiting (self, thisAttempt);
    if (wasLoginCancelledMeanwhile)
        return;
    acceptedRequest = request;
    connectAs (user, onResult);
}

// Connects the market for the user, and then signs him in.
void LoginFlow::connectAs (const UserRecord& user, const OnResult& onResult)
{
    acceptedUser = user;
    isConnecting = true;
    const int thisAttempt = attempt.startNew();
    connectMarket (user.userId, [self = juce::WeakReference (this), thisAttempt, onResult] (bool connected)
    {
        if (isWaiting (self, thisAttempt))
            self->marketAnswered (connected, onResult);
    });
}

// Signs the new user in if the market is connected for him. Otherwise, the former user gets the connection back.
void LoginFlow::marketAnswered (bool isConnected, const OnResult& onResult)
{
    isConnecting = false;
    if (isConnected)
    {
        changeUserSoon();
        return onResult ({ .ok = true });
    }
    connectMarketForCurrentUser();
    onResult ({ .message = "行情服务器连接异常！"_s });
}

// Signs the user in after the present event, unless he cancels the login before.
void LoginFlow::changeUserSoon()
{
    isUserChanging = true;
    const int thisAttempt = attempt.startNew();
    juce::MessageManager::callAsync ([self = juce::WeakReference (this), thisAttempt, user = *acceptedUser, home = showHomePage]
    {
        if (! wasCancelled (self, thisAttempt))
            changeUser (user, home);
    });
}
