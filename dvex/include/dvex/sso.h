// Tells when the user has signed in on another device, which makes this device's token void.
#pragma once

#include <dvex/status.h>

namespace sso
{
void subscribe (const std::string& userid, const std::string& deviceId, JsonCallback callback);
void unsubscribe (const std::string& userid, const std::string& deviceId);
}
namespace otherSignIns = sso;
