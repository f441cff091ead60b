#include "QZ_Common/UserChange.h"

#include <bit>

#include "QZ_Common/Activities.h"
#include "QZ_Common/Analytics.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UserManager.h"
#include "constants/FunctionKeys.h"

namespace
{
CallbackList<>& getCallbacks (UserChangeStep step)
{
    static CallbackList<> lists[3];
    return lists[(int) step];
}

// Goes along with all later usage records.
void recordUserType()
{
    const auto index = static_cast<size_t> (std::bit_width (static_cast<unsigned> (CUserMgr::getInstance()->getUserLevel())) - 1);
    if (index < std::size (UserTypeNames))
        Analytics::getInstance()->registerProperties ({ { "all_user_type", juce::String (UserTypeNames[index]) } });
}

bool change (const UserRecord& user, const std::function<void()>& makeCurrent)
{
    const auto* former = CUserMgr::getInstance()->getCurrentUser();
    const bool another = former == nullptr || former->userName != user.userName;

    if (former != nullptr && another)
    {
        getCallbacks (UserChangeStep::saveFormerUser).call();
        getCallbacks (UserChangeStep::endSubscriptions).call();
    }

    makeCurrent();
    recordUserType();

    if (another)
        CustomMgr::getInstance()->load();                // after saving what the former user still had to save
    Function_Mgr::getInstance()->reloadRights();
    TradeCalendar_Mgr::getInstance()->subscribe();
    QZEvent_Mgr::getInstance()->reload();
    getCallbacks (UserChangeStep::loadNewUser).call();
    return another;
}
}

CallbackHandle keepUserChangeCallback (UserChangeStep step, std::function<void()> callback) { return getCallbacks (step).keep (std::move (callback)); }

bool changeUser (const UserRecord& user)
{
    const auto record = user;                            // it may belong to the list that signing in changes
    const bool another = change (record, [&] { CUserMgr::getInstance()->signIn (record); });

    if (record.loginType != LoginType::visitor)
        Analytics::getInstance()->login (record.userId);
    return another;
}

void changeToVisitor()
{
    change ({}, [] { CUserMgr::getInstance()->signOut(); });
    Analytics::getInstance()->clearLogin (CUserMgr::getInstance()->getDeviceId());
}
