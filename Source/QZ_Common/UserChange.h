// How the user changes, in one order for everybody who signs somebody in.
//
//  1 What waits for an answer of the former user is cancelled: dialogs, menus, call-outs. Code behind them still runs for him.
//  2 userLeaves         what was subscribed under his keys ends
//  3                    the new record becomes current, with token and level
//  4 loadNewUser        rights are emptied and asked for; settings, watch lists, calendar load for the new user
//  5 subscribeToSignIns menus and pages follow
//
// Steps 2 to 5 happen in one go. Steps 1 and 2 are left out when the same user signs in again.
#pragma once

#include "QZ_Common/CallbackList.h"

struct UserRecord;

enum class UserChangeStep { userLeaves, loadNewUser };

[[nodiscard]] CallbackHandle subscribeToUserChange (UserChangeStep step, std::function<void()> callback);     // ends with its handle
[[nodiscard]] CallbackHandle subscribeToSignIns (std::function<void (bool showHomePage)> callback);           // also of the same user

// Changes the user at once, or when what waits has ended. Ignored while another user is about to replace the current one: the
// call then comes from code whose dialog was cancelled for that.
void changeUser (const UserRecord& user, bool showHomePage = true);
void changeToVisitor();                                  // signs out, which leaves the visitor 游客

bool cancelUserChange();                                 // false: none was on its way
bool isUserChanging();                                   // true: no dialog or menu opens now, it counts as cancelled

// While a UserChangeBlocker lives, a change of user waits and closes nothing: for windows that ask before they give up the user's work.
class UserChangeBlocker
{
public:
    UserChangeBlocker();
    ~UserChangeBlocker();
    static bool isActive();
};
