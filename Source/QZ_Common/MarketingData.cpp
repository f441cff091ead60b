#include "QZ_Common/MarketingData.h"

#include <dvex/yxhd.h>

#include "QZ_Common/Channel.h"
#include "QZ_Common/UserManager.h"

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

// The answers name their members by edition. 1 is for visitors, and for levels without a part of their own.
juce::var CMarketingDataBase::getUserPart() const
{
    const int level = CUserMgr::getInstance()->getUserLevel(), edition = editionOfLevel (level);
    return result[juce::Identifier (juce::String (edition > 0 ? edition : level == 2 ? 2 : 1))];
}

CMarketingDataNews::CMarketingDataNews() : CMarketingDataBase (marketing::getMenuBarLink) {}
CMarketingDataExit::CMarketingDataExit() : CMarketingDataBase (marketing::getExitPicture) {}
CSellPageData::CSellPageData()           : CMarketingDataBase (marketing::getCarousel) {}
