#include "QZ_Common/UserChange.h"

#include <bit>
#include <optional>

#include <juce_gui_basics/juce_gui_basics.h>

#include "QZ_Common/Activities.h"
#include "QZ_Common/Analytics.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UserManager.h"
#include "QZ_Common/Waiting.h"
#include "constants/FunctionKeys.h"

namespace
{
constexpr int closingPause = 10;                         // milliseconds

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

// Whether the current user signs in once more. Without a new user, the change leads to the visitor, who has no name.
bool isForSameUser (const Change& change)
{
    const auto* currentUser = CUserMgr::getInstance()->getCurrentUser();
    const auto newName = change.newUser ? change.newUser->userName : juce::String();
    return currentUser != nullptr && currentUser->userName == newName;
}

// Whether somebody has to leave for the new user. When the program starts, nobody is there yet.
bool replacesSomebody (const Change& change) { return CUserMgr::getInstance()->getCurrentUser() != nullptr && ! isForSameUser (change); }

// Signs the new user in, or the current user out, and lets all parts of the program load what belongs to the user.
void carryOutPendingChange()
{
    const auto change = *pendingChange;
    pendingChange.reset();
    auto& users = *CUserMgr::getInstance();
    const bool isSameUser = isForSameUser (change);
    if (replacesSomebody (change))
        getCallbacks (UserChangeStep::endSubscriptions).call();

    const bool isSigningIn = change.newUser.has_value();
    if (isSigningIn)
        users.signIn (*change.newUser);
    else
        users.signOut();
    recordUserType();

    if (! isSameUser)
        UserSettings::getInstance()->load();
    Function_Mgr::getInstance()->reloadRights();
    TradeCalendar_Mgr::getInstance()->subscribe();
    Activities::getInstance()->reload();
    getCallbacks (UserChangeStep::loadNewUser).call();

    if (! isSigningIn)                                   // a login has connected the market already
        connectMarketForCurrentUser();
    if (users.isVisitor())                               // as after each sign-out
        Analytics::getInstance()->clearLogin (users.getDeviceId());
    else
        Analytics::getInstance()->login (change.newUser->userId);
    signInCallbacks.call (change.backToHome);
}

// Closes dialogs, menus, call-outs and lists. False: none was open.
bool closeDialogsAndMenus()
{
    auto& manager = *juce::ModalComponentManager::getInstance();
    const bool isAnyOpen = ModalCall::isAnyOpen() || manager.getNumModalComponents() > 0;
    ModalCall::cancelAll();
    closePopUps();
    manager.cancelAllModalComponents();
    return isAnyOpen;
}

void continueUserChange();

// Closes all dialogs if another user takes over. False: some are still open, so the change of user has to wait.
bool closeDialogsOfReplacedUser()
{
    if (! replacesSomebody (*pendingChange))
        return true;
    if (UserChangeBlocker::isActive())                   // a window with the user's work is open; when it closes, it continues the change
        return false;

    const bool isAnyClosing = closeDialogsAndMenus();
    if (isAnyClosing)
        callAfterDelay (closingPause, &continueUserChange);
    return ! isAnyClosing;
}

// While a change of user is waiting, somebody else may try to sign in, which asks for a connection to the market in his name.
bool wasMarketAskedForOther()
{
    const auto& newUser = pendingChange->newUser;
    return newUser && replacesSomebody (*pendingChange) && ! isMarketUser (newUser->userId);
}

// Goes on with a change of user that had to wait for open dialogs. If others have opened meanwhile, it waits again.
void continueUserChange()
{
    const bool isCancelled = ! pendingChange;
    if (isCancelled || ! closeDialogsOfReplacedUser())
        return;

    // It is enough to ask once in the new user's name: the change then goes on, even if there is no connection.
    if (wasMarketAskedForOther())
        connectMarket (pendingChange->newUser->userId, [] (bool) { continueUserChange(); });
    else
        carryOutPendingChange();
}

// Changes the user at once, or when the dialogs of the current user have closed. Until then, further changes are ignored.
void startUserChange (Change change)
{
    if (isUserChanging())
        return;
    pendingChange = std::move (change);
    if (closeDialogsOfReplacedUser())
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
