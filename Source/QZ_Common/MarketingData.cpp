#include "QZ_Common/MarketingData.h"

#include <dvex/yxhd.h>

#include "QZ_Common/Channel.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"

namespace
{
// The answers name their members by level; others see what visitors see.
constexpr std::pair<int, const char*> levelKeys[] { { 2, "2" }, { 8, "6" }, { 16, "3" }, { 32, "4" }, { 64, "5" }, { 128, "66" } };

std::string getChannelText() { return std::to_string (readChannel().id); }
}

JsonCallback CMarketingDataBase::expectAnswer()
{
    return toMessageThread (*this, [wanted = number.next()] (CMarketingDataBase& self, const std::string& json, const std::string&, dvex::getter_indicator)
    {
        if (! self.number.isLatest (wanted))
            return;
        self.result = json;
        if (self.listener != nullptr)
            self.listener->dataArrived();
    });
}

juce::var CMarketingDataBase::getUserPart() const
{
    const int level = CUserMgr::getInstance()->getUserLevel();
    const auto* known = std::find_if (std::begin (levelKeys), std::end (levelKeys), [&] (const auto& row) { return row.first == level; });
    return parseJson (result)[known != std::end (levelKeys) ? known->second : "1"];
}

void CMarketingDataNews::request() { yxhd::QZdata_getDaoHang (getChannelText(), expectAnswer()); }

void CMarketingDataExit::request() { yxhd::QZdata_getTuiChu (getChannelText(), expectAnswer()); }

void CSellPageData::request() { yxhd::QZdata_getLunBoTu (getChannelText(), expectAnswer()); }
