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

// The user has cancelled a login. Whoever used the program before stays signed in.
void LoginFlow::cancel()
{
    // What the servers still answer is ignored.
    attempt.ignoreAnswers();

    // The login may have succeeded already, with the program just about to change to the new user.
    if (isUserChanging)
        cancelUserChange();

    // The connection to the market, from which prices come, was made in the name of the new user.
    if (isConnecting || isUserChanging)
        connectMarketForCurrentUser();
    isUserChanging = isConnecting = false;
}

// Signs a user in, in two steps: the account server checks who he is, and then the program connects in his name to the
// market, from which it gets all prices. `onResult` is told whether both have succeeded.
void LoginFlow::signIn (const Request& request, const OnResult& onResult)
{
    // The user may sign in with a code from his phone, which the account server accepts only once. If the second step
    // has failed after that, he can try again with the same code, and only this step is repeated.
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

// The account server has accepted a user who signs in. Now the program connects in his name to the market, from which
// it gets all prices.
void LoginFlow::connectAcceptedUser (int thisAttempt, const Request& request, const juce::var& userData, const OnResult& onResult)
{
    auto user = readUserRecord (userData, request.type);
    user.autoLogin = request.autoLogin;
    if (! user.isComplete())
        return onResult ({ .message = "服务器返回的用户信息有误，请稍后重试！"_s });

    // This may open a dialog. Until it closes, the login may be cancelled, and even this object may be destroyed.
    const juce::WeakReference self (this);
    user = askForMissingPhone (user);
    const bool wasLoginCancelledMeanwhile = ! isWaiting (self, thisAttempt);
    if (wasLoginCancelledMeanwhile)
        return;

    // If the connection fails and the user tries again, signIn() sees by this that he was accepted already.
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

// A new user wants to sign in, and the account server has accepted him. The program has then tried to connect to the
// stock market in his name: `isConnected` says whether that has worked. Only then is he signed in.
void LoginFlow::marketAnswered (bool isConnected, const OnResult& onResult)
{
    isConnecting = false;
    if (isConnected)
    {
        changeUserSoon();
        return onResult ({ .ok = true });
    }

    // There is only one connection at a time. The former user, who stays signed in, gets it back.
    connectMarketForCurrentUser();
    onResult ({ .message = "行情服务器连接异常！"_s });
}

// A new user is accepted, and takes the place of the former one. That closes the login window, whose code is still
// running. So it only happens when the program has dealt with the present event.
void LoginFlow::changeUserSoon()
{
    isUserChanging = true;

    // If the user cancels the login, this number is no longer the latest one.
    const int thisAttempt = attempt.startNew();
    juce::MessageManager::callAsync ([self = juce::WeakReference (this), thisAttempt, newUser = *acceptedUser, opensHomePage = showHomePage]
    {
        // If only the login window is gone by then (`self` is null), that doesn't count as cancelled.
        if (! wasCancelled (self, thisAttempt))
            changeUser (newUser, opensHomePage);
    });
}
