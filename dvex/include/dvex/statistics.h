// How a signal did on the history of a security.
#pragma once

#include <dvex/status.h>

namespace dvex
{
void QZdata_getLiShiShouYiTongJi (const std::string& code, JsonCallback callback);
inline constexpr auto getPastSignalResults = QZdata_getLiShiShouYiTongJi;
}
