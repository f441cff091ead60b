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

// How the user got a function, as bits of FunctionSource. The server numbers the ways to get one, and their combinations, from 1 to 7.
int getSources (int origin)
{
    constexpr int sources[] { accountSource, giftSource, otherSource, accountSource | giftSource, accountSource | otherSource,
                              giftSource | otherSource, accountSource | giftSource | otherSource };
    const bool isKnown = origin >= 1 && origin <= (int) std::size (sources);
    return isKnown ? sources[origin - 1] : accountSource;
}

// Reads a function of the program: how the user got it (its sources), whether he may use it, and the web page or phone number that offers it.
FunctionRecord readFunction (const juce::var& entry)
{
    FunctionRecord function;
    function.code = readText (entry, "code");
    function.name = readText (entry, "name");
    function.type = readInt (entry, "ptype");
    function.sources = getSources (readInt (entry, "pfrom"));
    function.usable = ! readBool (entry, "disabled");
    const bool leadsToPhone = readInt (entry, "clickType") == static_cast<int> (ClickAction::phone);
    function.clickAction = leadsToPhone ? ClickAction::phone : ClickAction::address;
    function.addressOrPhone = readText (entry, leadsToPhone ? "phone" : "link");
    return function;
}
}

FunctionRight Function_Mgr::checkPermission (const juce::String& code) const
{
    // In menus, entries that need no right have the code "0", and entries that only the program knows have a code with "qzp".
    const bool isOpenToEverybody = code == "0" || code.contains ("qzp");
    if (isOpenToEverybody)
        return FunctionRight::usable;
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

// Collects only those functions that are indicators and were given to the user as a gift. The charts list them first.
std::vector<FunctionRecord> Function_Mgr::collectFunctions() const
{
    std::vector<FunctionRecord> result;
    std::copy_if (functions.begin(), functions.end(), std::back_inserter (result),
                  [] (auto& function) { return function.type == indicatorType && (function.sources & giftSource) != 0; });
    return result;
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

// Takes the user's rights from the server's answer: a list of functions, which says of each whether he may use it.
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

// Subscribes to changes of the current user's rights.
void Function_Mgr::followChangesOfRights()
{
    const auto userId = CUserMgr::getInstance()->getUserId();
    if (userId == followedUser)
        return;
    followedUser = userId;
    changes.reset();
    if (userId.isEmpty())
        return;
    const auto id = userId.toStdString();
    changes = std::make_unique<JsonFeed> ([id] (auto callback) { userRights::subscribe (id, callback); }, [id] { userRights::unsubscribe (id); });
    changes->addCallback ([this] (auto&...) { rightsHaveChanged(); });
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
