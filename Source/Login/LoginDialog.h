// The dialogs around an account: signing in and out, registration, passwords.
#pragma once

#include <memory>

#include "QZ_Common/UserManager.h"
#include "shell/framework/MainContent.h"

namespace login
{
struct Listener                                          // has to outlive the dialog
{
    virtual ~Listener() = default;
    virtual void loginClosed() = 0;                      // without a login
};
}

// Letting go of the handle closes the window. When the program begins, a user with automatic login is signed in without it.
std::shared_ptr<juce::Component> showLoginDialog (const LoginRequest& request, login::Listener& listener);
bool showRunningLogin (juce::Component* loginWindow, const LoginRequest& request);       // to the front; false: a new login has to begin

int  showRegisterDialog (bool showHomePage);             // 1 registered, which signs him in; 2 wants to log in
int  showRegisterBoot (juce::Rectangle<int> loginButton);// 1: wants to register
void showRecoverPasswordDialog();
UserRecord showBindPhoneDialog (const UserRecord& user); // who is signing in; he may skip it. The phone can belong to another account
void showChangePasswordDialog (const juce::String& source);

int  showExitLoginDialog();                              // 4: switch the account
int  showSingleLoginNotice (const juce::String& text);   // 1: sign in again
void confirmLogout();                                    // asks, then postLogout (true)
void postLogout (bool endAutoLogin);                     // signs out and quits
