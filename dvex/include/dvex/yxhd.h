// Marketing: links and pictures by user level. `channel` is the installation's channel id in decimal.
#pragma once

#include <dvex/status.h>

namespace yxhd
{
void QZdata_getDaoHang (const std::string& channel, JsonCallback callback);  // link of the menu bar
void QZdata_getLunBoTu (const std::string& channel, JsonCallback callback);  // carousel
void QZdata_getTuiChu  (const std::string& channel, JsonCallback callback);  // picture of the exit dialog
void QZdata_getFuFei   (JsonCallback callback);                              // pages of the paid tiers

inline constexpr auto getMenuBarLink      = QZdata_getDaoHang;
inline constexpr auto getCarousel         = QZdata_getLunBoTu;
inline constexpr auto getExitPicture      = QZdata_getTuiChu;
inline constexpr auto getPagesOfPaidTiers = QZdata_getFuFei;
}
namespace marketing = yxhd;
