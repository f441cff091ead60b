// The dialogs around an account: signing in and out, registration, passwords.
#pragma once

#include <memory>

#include "shell/framework/MainContent.h"

namespace login
{
struct Listener                                          // held weakly by nobody: whoever listens outlives the dialog
{
    virtual ~Listener() = default;
    virtual void loginClosed() {}                        // without a login
    virtual void loginSucceeded (bool /*backToHome*/) {}
};
}

// Not modal; letting go of the handle closes it. Before anybody has signed in, a user with automatic login is signed in
// without the window.
std::shared_ptr<juce::Component> showLoginDialog (const LoginRequest& request, login::Listener& listener);
int showLoginDialogModal (const LoginRequest& request);  // 1 after a login

int  showRegisterDialog (bool callerHandlesLogin);       // 1 registered, 2 wants to log in; with false it runs that login itself
int  showRegisterBoot (juce::Rectangle<int> loginButton);// 1: wants to register
void showRecoverPasswordDialog();
void showBindPhoneDialog();                              // the current user may skip it
void showChangePasswordDialog (const juce::String& source);

int  showExitLoginDialog (juce::Component& owner);       // 4: switch the account
int  showSingleLoginNotice (const juce::String& text);   // 1: sign in again
void confirmLogout();                                    // asks, then postLogout (true)
void postLogout (bool endAutoLogin);                     // signs out and quits
