#include "QZ_Common/UserChange.h"

#include <bit>
#include <optional>

#include <juce_gui_basics/juce_gui_basics.h>

#include "QZ_Common/Activities.h"
#include "QZ_Common/Analytics.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UserManager.h"
#include "QZ_Common/Waiting.h"
#include "constants/FunctionKeys.h"

namespace
{
struct Change
{
    std::optional<UserRecord> newUser;                   // none: the visitor 游客
    bool showHomePage = true;

    juce::String getUserName() const { return newUser ? newUser->userName : juce::String(); }    // the visitor has none
};

std::optional<Change> pendingChange;
int numBlockers = 0;
CallbackList<bool> signInCallbacks;

CallbackList<>& getCallbacks (UserChangeStep step) { static CallbackList<> lists[2]; return lists[(int) step]; }

// The program reports to a server what its users do. From now on, each report also names the type of the current user,
// which follows from the level of his account.
void recordUserType()
{
    // The levels 1, 2, 4, 8 and so on belong to the 1st, 2nd, 3rd, 4th type. `bit_width` finds this place in the list.
    const auto level = static_cast<unsigned> (CUserMgr::getInstance()->getUserLevel());
    const auto placeInList = static_cast<size_t> (std::bit_width (level));

    // Level 0 has no type.
    if (placeInList > 0 && placeInList <= std::size (UserTypeNames))
        Analytics::getInstance()->registerProperties ({ { "all_user_type", juce::String (UserTypeNames[placeInList - 1]) } });
}

// Whether the user stays the same, for example because he has signed in once more.
bool isSameUserAgain (const Change& change)
{
    const auto* currentUser = CUserMgr::getInstance()->getCurrentUser();
    return currentUser != nullptr && currentUser->userName == change.getUserName();
}

// Whether the current user has to leave for another one.
bool replacesCurrentUser (const Change& change) { return CUserMgr::getInstance()->getCurrentUser() != nullptr && ! isSameUserAgain (change); }

// Lets all parts of the program load what belongs to the current user.
void loadUserData()
{
    Function_Mgr::getInstance()->reloadRights();
    TradeCalendar_Mgr::getInstance()->subscribe();
    Activities::getInstance()->reload();
    getCallbacks (UserChangeStep::loadNewUser).call();
}

void tellStatisticsWhoUsesProgram()
{
    const auto& users = *CUserMgr::getInstance();
    if (users.isVisitor())
        Analytics::getInstance()->clearLogin (users.getDeviceId());
    else
        Analytics::getInstance()->login (users.getUserId());
}

// Signs in the new user, or signs out the current one.
void updateCurrentUser (const Change& change)
{
    if (change.newUser)
        CUserMgr::getInstance()->signIn (*change.newUser);
    else
        CUserMgr::getInstance()->signOut();
    recordUserType();
}

// Signs in another user than before, and loads his settings.
void switchUser (const Change& change)
{
    const bool isAnybodySignedIn = CUserMgr::getInstance()->getCurrentUser() != nullptr;
    if (isAnybodySignedIn)
        getCallbacks (UserChangeStep::userLeaves).call();
    updateCurrentUser (change);
    UserSettings::getInstance()->load();
}

// Signs in another user, or the same one again, or signs the user out, which leaves a visitor without an account. Then
// the whole program is updated for whoever uses it now.
void carryOutPendingChange()
{
    const auto change = *pendingChange;
    pendingChange.reset();
    if (isSameUserAgain (change))
        updateCurrentUser (change);
    else
        switchUser (change);
    loadUserData();

    // The market data come by a connection in the user's name. For a user with an account, signing in has opened this
    // connection already. For a visitor, it is opened here.
    const bool isVisitor = ! change.newUser;
    if (isVisitor)
        connectMarketForCurrentUser();
    tellStatisticsWhoUsesProgram();
    signInCallbacks.call (change.showHomePage);
}

bool isDialogOrMenuOpen() { return ModalCall::isAnyOpen() || juce::ModalComponentManager::getInstance()->getNumModalComponents() > 0; }

void closeDialogsAndMenus()
{
    ModalCall::cancelAll();
    closePopUps();
    juce::ModalComponentManager::getInstance()->cancelAllModalComponents();
}

// Whether another user wants to take over, but windows of the current user are still open.
bool mustWaitForWindows() { return replacesCurrentUser (*pendingChange) && (UserChangeBlocker::isActive() || isDialogOrMenuOpen()); }

void continueUserChange();

// Closes the current user's dialogs and menus, and then changes the user. Nothing happens while he has unsaved work.
void closeWindowsAndContinue()
{
    constexpr int millisecondsUntilClosed = 10;
    if (UserChangeBlocker::isActive())
        return;
    closeDialogsAndMenus();
    callAfterDelay (millisecondsUntilClosed, &continueUserChange);
}

// Connects the program to the market for the new user, and goes on with the change of user, also if there is no connection.
void connectMarketAndContinue() { connectMarket (pendingChange->newUser->userId, [] (bool) { continueUserChange(); }); }
bool mustConnectMarket() { return pendingChange->newUser && ! isMarketUser (pendingChange->newUser->userId); }

// Goes on with a change of user that had to wait.
void continueUserChange()
{
    if (! pendingChange)
        return;
    if (mustWaitForWindows())
        closeWindowsAndContinue();
    else if (mustConnectMarket())
        connectMarketAndContinue();
    else
        carryOutPendingChange();
}

// Changes the user at once, or when the dialogs of the current user have closed. Until then, further changes are ignored.
void startUserChange (Change change)
{
    if (isUserChanging())
        return;
    pendingChange = std::move (change);
    if (mustWaitForWindows())
        closeWindowsAndContinue();
    else
        carryOutPendingChange();
}
}

CallbackHandle subscribeToUserChange (UserChangeStep step, std::function<void()> callback)
{
    return getCallbacks (step).subscribe (std::move (callback));
}

CallbackHandle subscribeToSignIns (std::function<void (bool)> callback) { return signInCallbacks.subscribe (std::move (callback)); }

void changeUser (const UserRecord& user, bool showHomePage) { startUserChange ({ user, showHomePage }); }
void changeToVisitor() { startUserChange ({}); }

bool cancelUserChange() { return std::exchange (pendingChange, {}).has_value(); }
bool isUserChanging() { return pendingChange && numBlockers == 0 && replacesCurrentUser (*pendingChange); }

UserChangeBlocker::UserChangeBlocker() { ++numBlockers; }

UserChangeBlocker::~UserChangeBlocker()
{
    --numBlockers;
    if (numBlockers == 0 && pendingChange)
        juce::MessageManager::callAsync (&continueUserChange);
}

bool UserChangeBlocker::isActive() { return numBlockers > 0; }
