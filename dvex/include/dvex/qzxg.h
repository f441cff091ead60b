// Pools of shares picked by strategies and feature indicators, and how earlier picks did. Signals, indicators, overlays
// and pools are named by form-encoded texts.
#pragma once

#include <map>

#include <dvex/status.h>

namespace qzxg
{
// When each pool was last computed, in milliseconds, by node name; a push for each newer version.
void get (JsonCallback callback);
void subscribe (JsonCallback callback);
void unsubscribe();
inline constexpr auto getUpdateTimes = get;

// The strategy pools. The first three are the kinds of funds: who bought.
enum class ZiJinType : int
{
    executives = 0, seats = 1, mainForce = 2, research = 3, whiteHorse = 4, forecast = 5,
    basic = 6, combined = 7, technical = 8, funds = 9, choice = 10,
    contested = 11                                       // has past results only; QZdata_getIntersection gives today's
};
using StrategyPool = ZiJinType;

struct ZiJinRequest
{
    std::string signal;                                                              // empty: the whole pool
    std::map<int, std::vector<int>> conditions { { 0, {} }, { 1, {} }, { 2, {} } };  // kind of funds -> conditions that are on
    std::string overlays;                                                            // joined by ","
};
using StrategyPoolRequest = ZiJinRequest;

void QZdata_getCeLueXuanGu (ZiJinType type, const ZiJinRequest& request, JsonCallback callback);
// Bought by any kind of funds; byFunds: the largest sums first.
void QZdata_getIntersection (const ZiJinRequest& request, JsonCallback callback, bool byFunds);
void QZdata_getTeachers (const std::string& token, JsonCallback callback);       // authors of the strategies
inline constexpr auto getStrategyPool    = QZdata_getCeLueXuanGu;
inline constexpr auto getContestedShares = QZdata_getIntersection;

// Feature indicators: shares of the blocks that show the signal today, or for the first time in so many days.
void QZdata_getszbXg (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, JsonCallback callback);
void QZdata_getszbXg10 (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, int days,
                        JsonCallback callback, int variant);
inline constexpr auto getSharesWithSignal    = QZdata_getszbXg;
inline constexpr auto getSharesWithNewSignal = QZdata_getszbXg10;

// Past results. Dates: "2020-08-03", or both empty for the latest month. Pages count from 1. The gain and the amplitude
// are the highest that followed within 3, 10 or 20 days.
enum class TitleTech : int
{
    gain3 = 0, gain10 = 1, gain20 = 2, amplitude3 = 3, amplitude10 = 4, amplitude20 = 5, pickTime = 6
};
using PastResultOrder = TitleTech;

void QZdata_getLiShiZhanJi (const std::string& name, const std::string& start, const std::string& end,
                            TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize);
void QZdata_get20CeLueXuanGu (ZiJinType type, const std::string& pool, const std::string& start, const std::string& end,
                              TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize);
void QZdata_get20Intersection (const std::string& start, const std::string& end,
                               TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize);
inline constexpr auto getPastResultsOfIndicator       = QZdata_getLiShiZhanJi;
inline constexpr auto getPastResultsOfStrategy        = QZdata_get20CeLueXuanGu;
inline constexpr auto getPastResultsOfContestedShares = QZdata_get20Intersection;
}
namespace sharePools = qzxg;
