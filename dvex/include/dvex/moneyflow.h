// Rankings by who moves money: the main force, margin traders, northbound investors.
#pragma once

#include <dvex/status.h>

namespace dvex
{
enum class SecType : int { sectors = 1, stocks = 2 };

void QZdata_getFundFlow (const std::string& start, const std::string& end, SecType type, JsonCallback callback);     // days as 20240510
// `sector`: a sector of the list whose shares are ranked, by its code without the first two letters; or empty. `key`: a member of the rows.
void QZdata_getMTSSRank (const std::string& listId, const std::string& sector, const std::string& key, bool descending, JsonCallback callback);
void QZdata_getGeGuJiHui (const std::string& key, bool ascending, JsonCallback callback);

inline constexpr auto getMarginTradingRanking = QZdata_getMTSSRank;
inline constexpr auto getNorthboundRanking    = QZdata_getGeGuJiHui;
}
