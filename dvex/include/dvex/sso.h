// The user signed in on another device: the token of this one is void.
#pragma once

#include <dvex/status.h>

namespace sso
{
void subscribe (const std::string& userid, const std::string& deviceId, JsonCallback callback);
void unsubscribe (const std::string& userid, const std::string& deviceId);
}
