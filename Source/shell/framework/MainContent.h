// What panels may ask of the main content, which this folder doesn't know.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct UserRecord;

struct LoginRequest
{
    juce::String source {};                              // who asks, for usage records
    bool showHomePage = true;                            // afterwards close other tabs and show the first page
    bool directLogin = false;                            // sign in at once as this user
    bool asAnotherUser = false;                          // the login page begins empty
    const UserRecord* user = nullptr;                    // fills the login page
};

class MainContent
{
public:
    virtual ~MainContent() = default;

    virtual void goBack() = 0;                                                   // previous page
    virtual void openUserCenter (const juce::String& path) = 0;                  // empty: its first page
    virtual void openUrlWithToken (const juce::String& path) = 0;                // user-centre page with the user's token
    virtual void openUrlInStockDetail (const juce::String& path) = 0;            // in the stock page's analysis panel; "/home": its own start page
    virtual void showLoginWindow (const LoginRequest& request) = 0;
    virtual void showRegisterWindow() = 0;
    virtual void refreshAfterLogin (bool closeOtherTabs) = 0;                    // menus, rights, panels for the new user
    virtual void setCurrentTabTitle (const juce::String& title) = 0;             // empty: it stays
    virtual void onMinuteTick (int minute) = 0;                                  // from the status bar's clock, 0 ... 10080
};

MainContent* findMainContentComponent (const juce::Component& component);        // the one above the component, or null
