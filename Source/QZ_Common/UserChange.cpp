#include "QZ_Common/UserChange.h"

#include "QZ_Common/Activities.h"
#include "QZ_Common/Analytics.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UserManager.h"

namespace
{
CallbackList<>& getCallbacks (UserChangeStep step)
{
    static CallbackList<> lists[3];
    return lists[(int) step];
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

    if (another)
        CustomMgr::getInstance()->load();                // after saving what the former user still had to save
    Function_Mgr::getInstance()->reloadRights();
    TradeCalendar_Mgr::getInstance()->subscribe();
    QZEvent_Mgr::getInstance()->reload();
    getCallbacks (UserChangeStep::loadNewUser).call();
    return another;
}
}

int addUserChangeCallback (UserChangeStep step, std::function<void()> callback) { return getCallbacks (step).add (std::move (callback)); }

void removeUserChangeCallback (UserChangeStep step, int id) { getCallbacks (step).remove (id); }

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
