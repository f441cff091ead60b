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
int numHolds = 0;

CallbackList<>& getCallbacks (UserChangeStep step)
{
    static CallbackList<> lists[2];
    return lists[(int) step];
}

CallbackList<bool>& getSignInCallbacks()
{
    static CallbackList<bool> list;
    return list;
}

// The user's level goes along with all later usage records. It is a single bit, 1, 2, 4 and so on, and its place in the number is
// the place of its name in the list.
void recordUserType()
{
    const auto level = static_cast<unsigned> (CUserMgr::getInstance()->getUserLevel());
    const auto index = static_cast<size_t> (std::bit_width (level) - 1);
    if (index < std::size (UserTypeNames))
        Analytics::getInstance()->registerProperties ({ { "all_user_type", juce::String (UserTypeNames[index]) } });
}

bool isForAnotherUser (const Change& change)
{
    const auto* currentUser = CUserMgr::getInstance()->getCurrentUser();
    const auto newName = change.newUser ? change.newUser->userName : juce::String();
    return currentUser == nullptr || currentUser->userName != newName;
}

// False also when nobody was there before.
bool replacesUser (const Change& change) { return CUserMgr::getInstance()->getCurrentUser() != nullptr && isForAnotherUser (change); }

void carryOut (const Change& change)
{
    auto& users = *CUserMgr::getInstance();
    const bool isAnotherUser = isForAnotherUser (change);
    if (replacesUser (change))
        getCallbacks (UserChangeStep::endSubscriptions).call();

    if (change.newUser)
        users.signIn (*change.newUser);
    else
        users.signOut();
    recordUserType();

    if (isAnotherUser)
        UserSettings::getInstance()->load();             // his settings; those of the former user are saved by now
    Function_Mgr::getInstance()->reloadRights();
    TradeCalendar_Mgr::getInstance()->subscribe();
    Activities::getInstance()->reload();
    getCallbacks (UserChangeStep::loadNewUser).call();

    if (! change.newUser)
        connectMarketForCurrentUser();                   // for others the login has done that
    if (users.isVisitor())
        Analytics::getInstance()->clearLogin (users.getDeviceId());
    else
        Analytics::getInstance()->login (change.newUser->userId);
    getSignInCallbacks().call (change.backToHome);
}

// Dialogs, menus, call-outs and lists. False: none was open.
bool closeDialogsAndMenus()
{
    auto& manager = *juce::ModalComponentManager::getInstance();
    const bool isAnyOpen = ModalCall::isAny() || manager.getNumModalComponents() > 0;
    ModalCall::cancelAll();
    closePopUps();
    manager.cancelAllModalComponents();
    return isAnyOpen;
}

void continueAfterWaiting();

// False: some are still closing, or a window holds up the change of user. Then continueAfterWaiting goes on with it.
bool closeDialogsOfFormerUser()
{
    if (! replacesUser (*pendingChange))
        return true;
    if (numHolds > 0)
        return false;

    const bool isAnyClosing = closeDialogsAndMenus();
    if (isAnyClosing)
        callAfterDelay (closingPause, &continueAfterWaiting);
    return ! isAnyClosing;
}

void carryOutPendingChange() { carryOut (*std::exchange (pendingChange, {})); }

void continueAfterWaiting()
{
    const bool isCancelled = ! pendingChange;
    if (isCancelled || ! closeDialogsOfFormerUser())
        return;

    // Somebody else may have tried to sign in meanwhile. Then the market is connected for him.
    const auto& newUser = pendingChange->newUser;
    if (newUser && replacesUser (*pendingChange) && ! isMarketUser (newUser->userId))
        return connectMarket (newUser->userId, [] (bool) { continueAfterWaiting(); });
    carryOutPendingChange();
}

void begin (Change change)
{
    if (isUserLeaving())
        return;
    pendingChange = std::move (change);
    if (closeDialogsOfFormerUser())
        carryOutPendingChange();
}
}

CallbackHandle subscribeToUserChange (UserChangeStep step, std::function<void()> callback)
{
    return getCallbacks (step).subscribe (std::move (callback));
}

CallbackHandle subscribeToSignIns (std::function<void (bool)> callback) { return getSignInCallbacks().subscribe (std::move (callback)); }

void changeUser (const UserRecord& user, bool backToHome) { begin ({ user, backToHome }); }
void changeToVisitor() { begin ({}); }

bool cancelUserChange() { return std::exchange (pendingChange, {}).has_value(); }
bool isUserLeaving() { return pendingChange && numHolds == 0 && replacesUser (*pendingChange); }

UserChangeBlocker::UserChangeBlocker() { ++numHolds; }

UserChangeBlocker::~UserChangeBlocker()
{
    --numHolds;
    if (numHolds == 0 && pendingChange)
        juce::MessageManager::callAsync (&continueAfterWaiting);
}

bool UserChangeBlocker::isActive() { return numHolds > 0; }
