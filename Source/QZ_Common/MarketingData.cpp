#include "QZ_Common/MarketingData.h"

#include <dvex/yxhd.h>

#include "QZ_Common/Channel.h"
#include "QZ_Common/UserManager.h"

namespace
{
// The answers name their members by level; levels that aren't in this table see what visitors see.
constexpr std::pair<int, const char*> levelKeys[] { { 2, "2" }, { 8, "6" }, { 16, "3" }, { 32, "4" }, { 64, "5" }, { 128, "66" } };
}

void CMarketingDataBase::request()
{
    question.ask ([ask = call, channel = std::to_string (readChannel().id)] (JsonCallback callback) { ask (channel, std::move (callback)); });
}

void CMarketingDataBase::arrived (const juce::var& answer)
{
    result = answer;
    if (listener != nullptr)
        listener->dataArrived();
}

juce::var CMarketingDataBase::getUserPart() const
{
    const int level = CUserMgr::getInstance()->getUserLevel();
    const auto* known = std::find_if (std::begin (levelKeys), std::end (levelKeys), [&] (const auto& row) { return row.first == level; });
    return result[known != std::end (levelKeys) ? known->second : "1"];
}

CMarketingDataNews::CMarketingDataNews() : CMarketingDataBase (yxhd::QZdata_getDaoHang) {}
CMarketingDataExit::CMarketingDataExit() : CMarketingDataBase (yxhd::QZdata_getTuiChu) {}
CSellPageData::CSellPageData()           : CMarketingDataBase (yxhd::QZdata_getLunBoTu) {}
