#include "QZ_Common/MarketingData.h"

#include <dvex/yxhd.h>

#include "QZ_Common/Channel.h"
#include "QZ_Common/UserManager.h"
#include "constants/AccountLevels.h"

void CMarketingDataBase::request()
{
    question.ask ([this] (JsonCallback callback) { libraryFunction (std::to_string (readChannel().id), std::move (callback)); });
}

void CMarketingDataBase::arrived (const juce::var& answer)
{
    result = answer;
    if (listener != nullptr)
        listener->dataArrived();
}

// The answer has a part for each edition that users pay for, a part for registered users, and a part for everybody else.
juce::var CMarketingDataBase::getPartForUserLevel() const
{
    constexpr int partForEverybody = 1, partForRegisteredUsers = 2;
    const int level = CUserMgr::getInstance()->getUserLevel();
    int part = partForEverybody;
    if (level == account_levels::registered)
        part = partForRegisteredUsers;
    else if (const int paidEdition = editionOfLevel (level); paidEdition != 0)
        part = paidEdition;
    return result[juce::Identifier (juce::String (part))];
}

CMarketingDataNews::CMarketingDataNews() : CMarketingDataBase (marketing::getMenuBarLink) {}
CMarketingDataExit::CMarketingDataExit() : CMarketingDataBase (marketing::getExitPicture) {}
CSellPageData::CSellPageData()           : CMarketingDataBase (marketing::getCarousel) {}
