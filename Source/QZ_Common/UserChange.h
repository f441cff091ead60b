// What happens when the user changes, in one order for everybody who signs somebody in.
//
//  1 saveFormerUser     the former user's data go to his folder: settings here, navigation and drawings by callback
//  2 endSubscriptions   what was subscribed under his keys ends
//  3                    the new record becomes current, with token and level
//  4 loadNewUser        rights are emptied and asked for; settings, watch lists, calendar load for the new user
//
// Afterwards the caller tells the main content once, which refreshes menus and panels. Steps 1 and 2 are left out when the
// same user signs in again.
#pragma once

#include "QZ_Common/CallbackList.h"

struct UserRecord;

enum class UserChangeStep { saveFormerUser, endSubscriptions, loadNewUser };

[[nodiscard]] CallbackHandle keepUserChangeCallback (UserChangeStep step, std::function<void()> callback);    // ends with its handle

bool changeUser (const UserRecord& user);                // true when it is another one than before
void changeToVisitor();                                  // signs out: a visitor without a name
