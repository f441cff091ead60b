// Content of the main window: menu bar, navigation, page tabs, the page on show and the strip below it.
#pragma once

#include "Login/LoginDialog.h"
#include "Login/Premarket.h"
#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"
#include "info/StatusBar.h"
#include "shell/FrameActions.h"
#include "shell/NavigationMenu.h"
#include "shell/RemoteRequests.h"
#include "web/Notices.h"

class MainContentComponent final : public BaseComponent,
                                   public FrameActions::Owner,
                                   private juce::KeyListener,
                                   private juce::AsyncUpdater,
                                   private juce::Timer,
                                   private MainMenuComponent::Listener,
                                   private CNavigationMenu::Listener,
                                   private login::Listener
{
public:
    MainContentComponent();
    ~MainContentComponent() override;

    MainMenuComponent& getMenuBar() override { return mainMenu; }
    void confirmExit() override;
    void waitForConnection();                            // after the computer has slept
    bool offerKey (const juce::KeyPress& key) { return actions.keyPressed (key); }                    // while nothing has the focus
    void minimisationStateChanged (bool isNowMinimised) override;

    void goBack() override;
    void openUserCenter (const juce::String& path) override;
    void openUrlWithToken (const juce::String& path) override;
    void openUrlInStockDetail (const juce::String& path) override;
    void showLoginWindow (const LoginRequest& request) override;
    void showRegisterWindow() override;
    void refreshAfterLogin (bool closeOtherTabs) override;
    void setCurrentTabTitle (const juce::String& title) override { pageTabs.setCurrentTabCaption (title); }
    void onMinuteTick (int minute) override;

    void commandArrived (const ComponentCommand& command) override;
    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    void handleAsyncUpdate() override;                   // the first turn of the message loop
    void listenForUserChanges();
    void warnOfFileProblems();
    void refreshDataSoon();                              // once for several calls in a row
    void timerCallback() override;                       // the connection is back, or another day has begun
    void focusGained (FocusChangeType cause) override;
    bool keyStateChanged (bool isKeyDown) override;      // before anybody gets the key
    using BaseComponent::keyPressed;
    bool keyPressed (const juce::KeyPress& key, juce::Component*) override { return actions.keyPressed (key); }
    bool searchTakesKey (const juce::KeyPress& key) override { return statusBar.tryToBeginSearch (key); }

    void menuCommand (const stMenuItem& entry, const std::vector<stMenuItem>& path) override { actions.runMenuEntry (entry, path); }
    bool backButtonIdle() override { return ! pages.canGoBack(); }
    void titleButtonClicked (TitleButton button) override { actions.runTitleButton (button); }
    void entryChosen (const stMenuItem& entry, const std::vector<stMenuItem>& path) override { actions.runNavigationEntry (entry, path); }

    void loginClosed() override;
    void signedIn (bool showHomePage);                   // in one step with the change of user
    void onRightsChanged();
    void onLevelChanged();
    void userLeaves();
    void updateMessageButton();
    void restoreWindow();                                // from the taskbar
    void onSignedInElsewhere (const juce::String& userName);
    void showLoginAfterSignInElsewhere (bool withSameAccount);
    void readTierLinks (const juce::var& answer);
    void listenToServerMessages();
    void listenForOtherDevices (const UserRecord& user);
    void updateCaptionOfTabSoon() { callLater (*this, [this] { pageTabs.refreshCurrentTab(); }); }
    void premarketFinished();

    // These carry out the commands of panels.
    void passOnChosenSector (const ComponentCommand& sectorChosen);
    void showChosenStock (const ComponentCommand& stockChosen);
    void openRequestedPage (const ComponentCommand& request);
    void openRequestedWebPage (const ComponentCommand& request);
    void takeUserData (const ComponentCommand& changes);
    void takeMessageCount (const ComponentCommand& unread);
    void showRequestedLogin (const ComponentCommand& request);
    void openPermissionPage (int level);
    void tellPanelsOfUser();

    MainMenuComponent mainMenu;
    CNavigationMenu navigation;
    LabelPageComponent pageTabs;
    PageHost pages { pageTabs };
    StatusComponent statusBar;
    CPremarketComponent premarket;
    juce::TooltipWindow tooltips { this };
    FrameActions actions { *this, pages };

    WebUserCenter& getOrMakeWindow (std::unique_ptr<WebUserCenter>& window, const juce::String& sourceOfLogin, uint32_t browserId);

    void updateWebWindows (bool closesAccountWindows);   // after a login
    void closeAccountWindows();
    void inviteToRegister();                             // a visitor

    std::unique_ptr<WebUserCenter> accountWindow, lessonsWindow;
    PushedNotices pushedNotices;
    std::shared_ptr<juce::Component> loginWindow, marketingPopup;
    RemoteRequests remoteRequests;
    std::unique_ptr<JsonFeed> signInFeed;
    std::map<juce::String, juce::String> tierPageLinks;
    LibraryQuestion tierQuestion { [this] (const juce::var& answer) { readTierLinks (answer); } };
    bool isSessionOver = false;                          // since the user has signed in on another device
    bool hasClosedLoginOnce = false;                     // after the session was over; then the login window opens again
    CallbackHandle levelCallback, activityCallback, userCallback, signInCallback, rightsCallback, newDayCallback;
};
