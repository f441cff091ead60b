// The rights or the level of a user changed: ask for them again.
#pragma once

#include <dvex/status.h>

namespace yhqx
{
void subscribe (const std::string& userid, JsonCallback callback);
void unsubscribe (const std::string& userid);
}
namespace userRights = yhqx;
