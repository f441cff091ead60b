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

// Returns the adverts for the current user. The server numbers them by groups of users.
juce::var CMarketingDataBase::getAdvertsForUser() const
{
    constexpr int visitors = 1, registeredUsers = 2;
    const int level = CUserMgr::getInstance()->getUserLevel(), groupOfPayingUsers = editionOfLevel (level);
    const bool isPayingUser = groupOfPayingUsers != 0;
    int group = visitors;
    if (isPayingUser)
        group = groupOfPayingUsers;
    else if (level == account_levels::registered)
        group = registeredUsers;
    return result[juce::Identifier (juce::String (group))];
}

CMarketingDataNews::CMarketingDataNews() : CMarketingDataBase (marketing::getMenuBarLink) {}
CMarketingDataExit::CMarketingDataExit() : CMarketingDataBase (marketing::getExitPicture) {}
CSellPageData::CSellPageData()           : CMarketingDataBase (marketing::getCarousel) {}
