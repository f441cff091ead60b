// Activities for users.
#pragma once

#include <dvex/status.h>

namespace tkhd
{
void get (const std::string& userid, JsonCallback callback);
void subscribe (JsonCallback callback);
void unsubscribe();
}
namespace userActivities = tkhd;
