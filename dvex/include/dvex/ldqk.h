// Rotation: who bought a security.
#pragma once

#include <dvex/status.h>

namespace ldqk
{
void getHistoryResult (const std::string& code, JsonCallback callback);
void getNewestResult (const std::string& code, JsonCallback callback);
void subscribeUpdate (JsonCallback callback);            // pushes /ldqk/zijin_bs when there are newer results
void unsubscribeUpdate();
}
namespace fundRotation = ldqk;
