// Signing in, from the request to a connected market: the same for every way to sign in.
#pragma once

#include <optional>

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserManager.h"

class LoginFlow
{
public:
    struct Result { bool ok = false; int code = 0; juce::String message {}; };

    explicit LoginFlow (bool leadsBackToHome) : backToHome (leadsBackToHome) {}
    ~LoginFlow();

    // The answer comes later, once. Nobody new is signed in until the market is connected; if that fails, another try with the
    // same code only connects again. After a success the user changes as soon as he may, also when the flow is gone.
    void signIn (int request, const RequestFields& fields, LoginType type, bool autoLogin, std::function<void (const Result&)> onResult);
    void enter (const UserRecord& user, std::function<void (const Result&)> onResult);           // whom the account server knows
    void cancel();                                       // no answer comes any more, and the user stays

    bool backToHome;                                     // once the user is signed in

private:
    void connect (std::function<void (const Result&)> onResult);

    RequestNumber attempt;
    std::optional<UserRecord> accepted;                  // by the account server; the market may not know him yet
    std::pair<int, RequestFields> acceptedRequest;       // for which he was accepted
    bool isConnecting = false, isUserChanging = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (LoginFlow)
};
