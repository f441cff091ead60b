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

// Returns the adverts for the group of the current user: visitors, registered users, or those who have paid for one of the editions.
juce::var CMarketingDataBase::getAdvertsForUser() const
{
    constexpr int visitors = 1, registeredUsers = 2, noPaidEdition = 0;
    const int level = CUserMgr::getInstance()->getUserLevel(), paidEdition = editionOfLevel (level);
    int group = visitors;
    if (paidEdition != noPaidEdition)
        group = paidEdition;                             // The group has the same number as the edition.
    else if (level == account_levels::registered)
        group = registeredUsers;
    return result[juce::Identifier (juce::String (group))];
}

CMarketingDataNews::CMarketingDataNews() : CMarketingDataBase (marketing::getMenuBarLink) {}
CMarketingDataExit::CMarketingDataExit() : CMarketingDataBase (marketing::getExitPicture) {}
CSellPageData::CSellPageData()           : CMarketingDataBase (marketing::getCarousel) {}
