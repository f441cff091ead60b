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
constexpr int timeToClose = 10;                          // milliseconds

struct Change
{
    std::optional<UserRecord> newUser;                   // none: the visitor 游客
    bool backToHome = true;
};

std::optional<Change> pendingChange;
int numBlockers = 0;
CallbackList<bool> signInCallbacks;

CallbackList<>& getCallbacks (UserChangeStep step)
{
    static CallbackList<> lists[2];
    return lists[(int) step];
}

// All later usage records name the type of the user. The levels 1, 2, 4, 8 and so on belong to the types in the list, in this order.
void recordUserType()
{
    const auto level = static_cast<unsigned> (CUserMgr::getInstance()->getUserLevel());
    const auto index = static_cast<size_t> (std::bit_width (level) - 1);
    if (index < std::size (UserTypeNames))
        Analytics::getInstance()->registerProperties ({ { "all_user_type", juce::String (UserTypeNames[index]) } });
}

// Whether the current user signs in once more.
bool isForSameUser (const Change& change)
{
    const juce::String nameOfVisitor;
    const auto newName = change.newUser ? change.newUser->userName : nameOfVisitor;
    const auto* currentUser = CUserMgr::getInstance()->getCurrentUser();
    return currentUser != nullptr && currentUser->userName == newName;
}

// Whether the current user has to leave for another one.
bool replacesSomebody (const Change& change) { return CUserMgr::getInstance()->getCurrentUser() != nullptr && ! isForSameUser (change); }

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

// Puts the new user in the place of the current one, with his own settings.
void switchUser (const Change& change)
{
    const bool isSameUser = isForSameUser (change);
    if (replacesSomebody (change))
        getCallbacks (UserChangeStep::endSubscriptions).call();
    if (change.newUser)
        CUserMgr::getInstance()->signIn (*change.newUser);
    else
        CUserMgr::getInstance()->signOut();
    recordUserType();
    if (! isSameUser)
        UserSettings::getInstance()->load();
}

// Changes the user, and updates the whole program for the new one.
void carryOutPendingChange()
{
    const auto change = *pendingChange;
    pendingChange.reset();
    switchUser (change);
    loadUserData();
    const bool hasLoginConnectedMarket = change.newUser.has_value();
    if (! hasLoginConnectedMarket)
        connectMarketForCurrentUser();
    tellStatisticsWhoUsesProgram();
    signInCallbacks.call (change.backToHome);
}

bool isDialogOrMenuOpen() { return ModalCall::isAnyOpen() || juce::ModalComponentManager::getInstance()->getNumModalComponents() > 0; }

void closeDialogsAndMenus()
{
    ModalCall::cancelAll();
    closePopUps();
    juce::ModalComponentManager::getInstance()->cancelAllModalComponents();
}

// Whether another user wants to take over, but windows of the current user are still open.
bool mustWaitForWindows() { return replacesSomebody (*pendingChange) && (UserChangeBlocker::isActive() || isDialogOrMenuOpen()); }

void continueUserChange();

// Closes the current user's dialogs and menus, and goes on with the change of user. A window with unsaved work goes on itself when it closes.
void closeWindowsAndContinue()
{
    const bool isWorkUnsaved = UserChangeBlocker::isActive();
    if (isWorkUnsaved)
        return;
    closeDialogsAndMenus();
    callAfterDelay (timeToClose, &continueUserChange);
}

// Goes on with a change of user that had to wait. It asks once for a connection to the market, and does without if there is none.
void continueUserChange()
{
    if (! pendingChange)
        return;
    if (mustWaitForWindows())
        return closeWindowsAndContinue();
    const auto& newUser = pendingChange->newUser;
    const bool hasAskedForConnection = ! newUser || isMarketUser (newUser->userId);
    if (hasAskedForConnection)
        carryOutPendingChange();
    else
        connectMarket (newUser->userId, [] (bool) { continueUserChange(); });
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

void changeUser (const UserRecord& user, bool backToHome) { startUserChange ({ user, backToHome }); }
void changeToVisitor() { startUserChange ({}); }

bool cancelUserChange() { return std::exchange (pendingChange, {}).has_value(); }
bool isUserChanging() { return pendingChange && numBlockers == 0 && replacesSomebody (*pendingChange); }

UserChangeBlocker::UserChangeBlocker() { ++numBlockers; }

UserChangeBlocker::~UserChangeBlocker()
{
    --numBlockers;
    if (numBlockers == 0 && pendingChange)
        juce::MessageManager::callAsync (&continueUserChange);
}

bool UserChangeBlocker::isActive() { return numBlockers > 0; }
