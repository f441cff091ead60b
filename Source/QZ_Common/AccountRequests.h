// Requests to the account server, by their number in RequestEndpoints.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include <juce_core/juce_core.h>

using RequestFields = std::vector<std::pair<juce::String, juce::String>>;

struct AccountAnswer
{
    bool ok = false;                                     // the server did what was asked
    int code = 0;                                        // its code: 200, 4xx; 0: no answer
    juce::String message {};                             // for the user, also without an answer
    juce::var data {};
    bool isTokenRefused() const { return code == 401; }
};

// Calls onAnswer exactly once, later, on the message thread; it must hold its receiver weakly (SafePointer, WeakReference).
// Product id, and for logins device id, version and channel, go along by themselves. An unknown number, or a server that is
// not configured, is an answer without ok.
void sendAccountRequest (int id, const RequestFields& fields, std::function<void (const AccountAnswer&)> onAnswer);

// The same for a path of the account server that has no number (LoginInfoPath, TokenAndLevelPath).
void sendAccountRequest (const juce::String& path, const RequestFields& fields, std::function<void (const AccountAnswer&)> onAnswer);
