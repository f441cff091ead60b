// Margin pool: shares that investors buy on credit. The signal is form-encoded; an empty one gives the whole pool.
#pragma once

#include <dvex/qzxg.h>
#include <dvex/status.h>

namespace lrcl
{
void getResult (const std::string& signal, JsonCallback callback);
void getUpdateTime (JsonCallback callback);
void subscribeUpdate (JsonCallback callback);
void unsubscribeUpdate();

void getHistoryResult (const std::string& start, const std::string& end,
                       qzxg::TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize);
}
namespace marginTradingPool = lrcl;
