// Northbound funds: what flows in through Stock Connect, and the shares chosen by it.
#pragma once

#include <dvex/qzxg.h>
#include <dvex/status.h>

namespace bxzj
{
// The northbound choice. The signal is form-encoded; an empty one gives the whole pool.
void getYouXuan (const std::string& signal, JsonCallback callback);
inline constexpr auto getPool = getYouXuan;
void getUpdate (JsonCallback callback);
void subscribeUpdate (JsonCallback callback);
void unsubscribeUpdate();

void getHistoryResult (const std::string& start, const std::string& end,
                       qzxg::TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize);

// The day's amounts and minutes of a channel: Shanghai or Shenzhen.
void getText (bool shanghai, MarketCallback callback);
void subscribeText (bool shanghai, MarketCallback callback);
void unsubscribeText (bool shanghai);

void getLine (bool shanghai, MarketCallback callback);
void subscribeLine (bool shanghai, MarketCallback callback);
void unsubscribeLine (bool shanghai);
}
namespace northboundFunds = bxzj;
