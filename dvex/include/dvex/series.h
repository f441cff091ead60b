// What is known of one security besides its bars. Lists have the newest entry first.
#pragma once

#include <dvex/status.h>

namespace dvex
{
void QZdata_getPE (const std::string& code, int count, JsonCallback callback);
void QZdata_getMedianPE (const std::string& blockShortCode, int count, JsonCallback callback);       // shortCode of an industry
void QZdata_getHodingVol (const std::string& code, JsonCallback callback);
void QZdata_getMTSSWithStock (const std::string& code, JsonCallback callback);
void QZdata_getForecastData (const std::string& code, JsonCallback callback);

inline constexpr auto getNorthboundHoldings = QZdata_getHodingVol;
inline constexpr auto getMarginTrading      = QZdata_getMTSSWithStock;
}
