#include "QZ_Common/MarketingData.h"

#include <dvex/yxhd.h>

#include "QZ_Common/Channel.h"
#include "QZ_Common/UserManager.h"
#include "constants/AccountLevels.h"

void CMarketingDataBase::request()
{
    question.ask ([askLibrary = libraryFunction, channel = std::to_string (readChannel().id)] (JsonCallback callback)
    {
        askLibrary (channel, std::move (callback));
    });
}

void CMarketingDataBase::arrived (const juce::var& answer)
{
    result = answer;
    if (listener != nullptr)
        listener->dataArrived();
}

// The answer has a part for each edition of the paid levels, one for registered users, and one for everybody else.
juce::var CMarketingDataBase::getPartForUserLevel() const
{
    constexpr int registeredPart = 2, generalPart = 1;
    const int level = CUserMgr::getInstance()->getUserLevel();
    int part = editionOfLevel (level);
    if (part == 0)
        part = level == account_levels::registered ? registeredPart : generalPart;
    return result[juce::Identifier (juce::String (part))];
}

CMarketingDataNews::CMarketingDataNews() : CMarketingDataBase (marketing::getMenuBarLink) {}
CMarketingDataExit::CMarketingDataExit() : CMarketingDataBase (marketing::getExitPicture) {}
CSellPageData::CSellPageData()           : CMarketingDataBase (marketing::getCarousel) {}
