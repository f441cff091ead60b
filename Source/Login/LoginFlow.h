// Signing in, from the request to a connected market: the same for every way to sign in.
#pragma once

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserManager.h"

class LoginFlow
{
public:
    struct Result { bool ok = false; int code = 0; juce::String message {}; };

    // The answer comes later, once. Signed in without a market connection counts as a failure; signing in again then only
    // waits for the connection.
    void signIn (int request, const RequestFields& fields, LoginType type, bool autoLogin, std::function<void (const Result&)> onResult);
    void enter (const UserRecord& user, std::function<void (const Result&)> onResult);           // signed in already
    void cancel() { number.next(); }                     // no answer comes any more

private:
    void waitForConnection (std::function<void (const Result&)> onResult);

    RequestNumber number;
    bool isWaitingForMarket = false;
    juce::String enteredAs;                              // the request that signed the user in

    JUCE_DECLARE_WEAK_REFERENCEABLE (LoginFlow)
};
