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
constexpr int endingPause = 10;                          // milliseconds

struct Change
{
    std::optional<UserRecord> user;                      // none: the visitor 游客
    bool backToHome = true;
};

std::optional<Change> expected;
int staying = 0;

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

// Goes along with all later usage records.
void recordUserType()
{
    const auto index = static_cast<size_t> (std::bit_width (static_cast<unsigned> (CUserMgr::getInstance()->getUserLevel())) - 1);
    if (index < std::size (UserTypeNames))
        Analytics::getInstance()->registerProperties ({ { "all_user_type", juce::String (UserTypeNames[index]) } });
}

bool isForAnotherUser (const Change& change)
{
    const auto* former = CUserMgr::getInstance()->getCurrentUser();
    return former == nullptr || former->userName != (change.user ? change.user->userName : juce::String());
}

bool replacesUser (const Change& change) { return CUserMgr::getInstance()->getCurrentUser() != nullptr && isForAnotherUser (change); }

void carryOut (const Change& change)
{
    auto& users = *CUserMgr::getInstance();
    const bool another = isForAnotherUser (change);
    if (replacesUser (change))
        getCallbacks (UserChangeStep::endSubscriptions).call();

    if (change.user)
        users.signIn (*change.user);
    else
        users.signOut();
    recordUserType();

    if (another)
        CustomMgr::getInstance()->load();                // after saving what the former user still had to save
    Function_Mgr::getInstance()->reloadRights();
    TradeCalendar_Mgr::getInstance()->subscribe();
    QZEvent_Mgr::getInstance()->reload();
    getCallbacks (UserChangeStep::loadNewUser).call();

    if (! change.user)
        waitForMarketConnection ({});                    // who signs in has told the market already
    if (users.isVisitor())
        Analytics::getInstance()->clearLogin (users.getDeviceId());
    else
        Analytics::getInstance()->login (change.user->userId);
    getSignInCallbacks().call (change.backToHome);
}

// Dialogs, menus, call-outs and lists. True when there was something.
bool endWhatWaits()
{
    auto& manager = *juce::ModalComponentManager::getInstance();
    const bool isAnyOpen = WaitingCode::isAny() || manager.getNumModalComponents() > 0;
    WaitingCode::cancelAll();
    closePopUps();
    manager.cancelAllModalComponents();
    return isAnyOpen;
}

void goOn (bool hasWaited)
{
    if (! expected)
        return;
    if (replacesUser (*expected))
    {
        if (staying > 0)
            return;
        if (endWhatWaits())
            return callAfterDelay (endingPause, [] { goOn (true); });
        if (hasWaited && expected->user && ! isMarketToldOf (expected->user->userId))     // another login came in between
            return connectMarket (expected->user->userId, [] (bool) { goOn (true); });
    }
    carryOut (*std::exchange (expected, {}));
}

void begin (Change change)
{
    if (isUserLeaving())
        return;
    expected = std::move (change);
    goOn (false);
}
}

CallbackHandle keepUserChangeCallback (UserChangeStep step, std::function<void()> callback)
{
    return getCallbacks (step).keep (std::move (callback));
}

CallbackHandle keepSignInCallback (std::function<void (bool)> callback) { return getSignInCallbacks().keep (std::move (callback)); }

void changeUser (const UserRecord& user, bool backToHome) { begin ({ user, backToHome }); }
void changeToVisitor() { begin ({}); }

bool cancelUserChange() { return std::exchange (expected, {}).has_value(); }
bool isUserLeaving() { return expected && staying == 0 && replacesUser (*expected); }

UserStays::UserStays() { ++staying; }

UserStays::~UserStays()
{
    if (--staying == 0 && expected)
        juce::MessageManager::callAsync ([] { goOn (true); });
}

bool UserStays::isAny() { return staying > 0; }
