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

// Returns what the program advertises to the current user. There are different adverts for visitors, who have no
// account, for registered users, and for those who have paid for one of the program's editions.
juce::var CMarketingDataBase::getAdvertsForUser() const
{
    constexpr int visitors = 1, registeredUsers = 2, noPaidEdition = 0;
    const int level = CUserMgr::getInstance()->getUserLevel(), paidEdition = editionOfLevel (level);

    // Paid editions have numbers from 3 on. The users of edition 3 are group 3, and so on.
    int group = visitors;
    if (paidEdition != noPaidEdition)
        group = paidEdition;
    else if (level == account_levels::registered)
        group = registeredUsers;

    // `result` is the server's answer, which has the adverts of each group under its number.
    return result[juce::Identifier (juce::String (group))];
}

CMarketingDataNews::CMarketingDataNews() : CMarketingDataBase (marketing::getMenuBarLink) {}
CMarketingDataExit::CMarketingDataExit() : CMarketingDataBase (marketing::getExitPicture) {}
CSellPageData::CSellPageData()           : CMarketingDataBase (marketing::getCarousel) {}
