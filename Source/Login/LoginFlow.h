// Signing in, from the request to a connected market: the same for every way to sign in.
#pragma once

#include <optional>

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserManager.h"

class LoginFlow
{
public:
    struct Request { int requestId = 0; RequestFields fields {}; LoginType type {}; bool autoLogin = false; };
    struct Result { bool ok = false; int code = 0; juce::String message {}; };
    using OnResult = std::function<void (const Result&)>;

    explicit LoginFlow (bool leadsBackToHome) : showHomePage (leadsBackToHome) {}
    ~LoginFlow();

    // The answer comes later, once. After a success the user changes as soon as he may, also when the flow is gone.
    void signIn (const Request& request, const OnResult& onResult);
    void connectAs (const UserRecord& user, const OnResult& onResult);           // whom the account server has accepted
    void cancel();                                       // no answer comes any more, and the user stays

    bool showHomePage;                                   // once the user is signed in

private:
    bool wasOneTimeCodeAccepted (const Request& request) const;
    static bool isWaiting (const juce::WeakReference<LoginFlow>& flow, int attempt);
    static bool wasCancelled (const juce::WeakReference<LoginFlow>& flow, int attempt);
    void askAccountServerAndConnect (const Request& request, const OnResult& onResult);
    void marketAnswered (bool isConnected, const OnResult& onResult);
    void connectAcceptedUser (int thisAttempt, const Request& request, const juce::var& userData, const OnResult& onResult);
    void changeUserSoon();

    RequestNumber attempt;
    std::optional<UserRecord> acceptedUser;              // by the account server; the market may not know him yet
    Request acceptedRequest;                             // for which he was accepted
    bool isConnecting = false, isUserChanging = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (LoginFlow)
};
