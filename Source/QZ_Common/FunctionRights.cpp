#include "QZ_Common/FunctionRights.h"

#include <dvex/account.h>
#include <dvex/yhqx.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/UserManager.h"

JUCE_IMPLEMENT_SINGLETON (Function_Mgr)

namespace
{
constexpr int indicatorType = 0;

// Tells how the user got a function of the program: with his account, as a gift, otherwise, or in several ways.
// Each way is a bit of the result. The server sends a number from 1 to 7 instead, the origin.
int getSources (int origin)
{
    constexpr int sourcesByOrigin[] { accountSource, giftSource, otherSource, accountSource | giftSource, accountSource | otherSource,
                                      giftSource | otherSource, accountSource | giftSource | otherSource };
    const bool isKnown = origin >= 1 && origin <= (int) std::size (sourcesByOrigin);
    return isKnown ? sourcesByOrigin[origin - 1] : accountSource;
}

// Reads what the server tells about a function of the program, such as an indicator for charts: whether the user may
// use it, how he got it (`sources`), and which web page or phone number offers it to those who may not.
FunctionRecord readFunction (const juce::var& entry)
{
    FunctionRecord function;
    function.code = readText (entry, "code");
    function.name = readText (entry, "name");
    function.type = readInt (entry, "ptype");
    function.sources = getSources (readInt (entry, "pfrom"));
    function.usable = ! readBool (entry, "disabled");
    const bool isOfferedByPhone = readInt (entry, "clickType") == static_cast<int> (ClickAction::phone);
    function.clickAction = isOfferedByPhone ? ClickAction::phone : ClickAction::address;
    function.addressOrPhone = readText (entry, isOfferedByPhone ? "phone" : "link");
    return function;
}
}

// Tells whether the user may use the function of the program that has this code, such as a page in the menu.
// The server has sent a list of the functions that he sees. It also says which of them he can use.
FunctionRight Function_Mgr::checkPermission (const juce::String& code) const
{
    // Menu entries that need no right have the code "0". Those with "qzp" in their code are unknown to the server.
    const bool isOpenToEverybody = code == "0" || code.contains ("qzp");
    if (isOpenToEverybody)
        return FunctionRight::usable;

    // Without such a function in the list, the record is empty.
    const auto function = getFunction (code);
    if (function.code.isEmpty())
        return FunctionRight::notListed;
    return function.usable ? FunctionRight::usable : FunctionRight::notUsable;
}

FunctionRecord Function_Mgr::getFunction (const juce::String& code) const
{
    const auto found = std::find_if (functions.begin(), functions.end(), [&] (auto& function) { return function.code == code; });
    return found != functions.end() ? *found : FunctionRecord();
}

// Collects only those functions of the program that are indicators (curves computed from prices) and that the user got
// as a gift. The charts offer them first.
std::vector<FunctionRecord> Function_Mgr::collectFunctions() const
{
    // The user may have got a function in several ways. Each of them is a bit of `sources`.
    const auto isGiftedIndicator = [] (auto& function) { return function.type == indicatorType && (function.sources & giftSource) != 0; };

    std::vector<FunctionRecord> giftedIndicators;
    std::copy_if (functions.begin(), functions.end(), std::back_inserter (giftedIndicators), isGiftedIndicator);
    return giftedIndicators;
}

void Function_Mgr::reloadRights() { functions.clear(); requestPermission(); }

// Loads the user's rights from the server, now and after each change.
void Function_Mgr::requestPermission()
{
    followChangesOfRights();
    rightsLoader.ask ([] (JsonCallback callback)
    {
        auto& users = *CUserMgr::getInstance();
        dvex::QZdata_getPermission (users.getToken().toStdString(), users.getDeviceId().toStdString(), std::move (callback));
    });
}

// Takes the user's rights from the server's answer: the functions of the program that are meant for him.
void Function_Mgr::readRights (const juce::var& answer)
{
    // Everybody has some rights, even a visitor without an account. So an empty list is a failure, too.
    const auto entries = readElements (readNested (answer, "data"));
    const bool hasFailed = readInt (answer, "code") != 200 || entries.isEmpty();
    if (hasFailed)
    {
        getLogger().warn ("the rights could not be read, the former ones stay");
        return rightsLoader.askAgainLater();
    }

    functions.clear();
    for (auto& entry : entries)
        if (auto function = readFunction (entry); function.code.isNotEmpty())
            functions.push_back (std::move (function));

    // If the server has reported a change of the rights, the account may also have another level now.
    const bool mustRenewLevel = std::exchange (isAccountLevelOutdated, false);
    if (mustRenewLevel)
        CUserMgr::getInstance()->renewTokenAndLevel();
    callbacks.call();
}

// From now on, the server tells when the current user's rights change, which say what he may use in the program.
// After another user has signed in, a new call of this function follows his rights instead.
void Function_Mgr::followChangesOfRights()
{
    const auto userId = CUserMgr::getInstance()->getUserId();
    if (userId == followedUser)
        return;
    followedUser = userId;

    // Ends the subscription for the former user.
    changes.reset();
    if (userId.isEmpty())
        return;

    const auto id = userId.toStdString();
    const auto subscribe = [id] (auto callback) { userRights::subscribe (id, callback); };
    const auto unsubscribe = [id] { userRights::unsubscribe (id); };
    changes = std::make_unique<JsonFeed> (subscribe, unsubscribe);
    changes->addCallback ([this] (auto&...) { rightsHaveChanged(); });

    // When an interrupted subscription is resumed, a change may have been missed.
    changes->resumed.add ([this] { rightsHaveChanged(); });
}

// Asks the server for the user's new rights and, when these have come, for his new level.
void Function_Mgr::rightsHaveChanged() { isAccountLevelOutdated = true; requestPermission(); }

// Once a day the rights are asked for again: some may have ended.
void Function_Mgr::onMinuteTick()
{
    constexpr int minutesPerDay = 1440;
    ++minutesSinceDailyRequest;
    if (minutesSinceDailyRequest > minutesPerDay)
    {
        minutesSinceDailyRequest = 0;
        requestPermission();
    }
}
