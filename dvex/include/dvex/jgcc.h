// Shares that institutions hold. `signal` is form-encoded; an empty one gives all shares.
#pragma once

#include <dvex/status.h>

namespace jgcc
{
enum class PositionType : int { publicFunds = 0, privateFunds = 1, qfii = 2, insurers = 3, socialSecurity = 4 };

void getResult (PositionType type, const std::string& signal, JsonCallback callback);
void subscribeUpdate (JsonCallback callback);            // qzxg::get has the time of the last update
void unsubscribeUpdate();
}
namespace institutionHoldings = jgcc;
