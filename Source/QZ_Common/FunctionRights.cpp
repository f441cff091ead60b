#include "QZ_Common/FunctionRights.h"

#include <dvex/account.h>
#include <dvex/yhqx.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/UserManager.h"

JUCE_IMPLEMENT_SINGLETON (Function_Mgr)

namespace
{
constexpr int indicatorType = 0;

// The server numbers the ways to get a function, and their combinations, from 1 to 7.
int sourcesOfOrigin (int origin)
{
    constexpr int sources[] { accountSource, giftSource, otherSource, accountSource | giftSource, accountSource | otherSource,
                              giftSource | otherSource, accountSource | giftSource | otherSource };
    const bool isKnown = origin >= 1 && origin <= (int) std::size (sources);
    return isKnown ? sources[origin - 1] : accountSource;
}

FunctionRecord readFunction (const juce::var& entry)
{
    FunctionRecord function;
    function.code = readText (entry, "code");
    function.name = readText (entry, "name");
    function.type = readInt (entry, "ptype");
    function.sources = sourcesOfOrigin (readInt (entry, "pfrom"));
    function.usable = ! readBool (entry, "disabled");
    const bool leadsToPhone = readInt (entry, "clickType") == static_cast<int> (ClickAction::phone);
    function.clickAction = leadsToPhone ? ClickAction::phone : ClickAction::address;
    function.addressOrPhone = readText (entry, leadsToPhone ? "phone" : "link");
    return function;
}
}

Function_Mgr::~Function_Mgr() { clearSingletonInstance(); }

FunctionRight Function_Mgr::checkPermission (const juce::String& code) const
{
    // Menus give the code "0" to what needs no right, and one with "qzp" to what the user has put together himself and the like.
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

// The indicators that the user was given as a gift: the charts list them first.
std::vector<FunctionRecord> Function_Mgr::collectFunctions() const
{
    std::vector<FunctionRecord> result;
    std::copy_if (functions.begin(), functions.end(), std::back_inserter (result),
                  [] (auto& function) { return function.type == indicatorType && (function.sources & giftSource) != 0; });
    return result;
}

void Function_Mgr::reloadRights()
{
    functions.clear();
    requestPermission();
}

void Function_Mgr::requestPermission()
{
    followChangesOfRights();
    question.ask ([] (JsonCallback callback)
    {
        auto& users = *CUserMgr::getInstance();          // looked up at each repetition: the token may be another
        dvex::QZdata_getPermission (users.getToken().toStdString(), users.getDeviceId().toStdString(), std::move (callback));
    });
}

void Function_Mgr::readRights (const juce::var& answer)
{
    const auto entries = readElements (readNested (answer, "data"));
    if (readInt (answer, "code") != 200 || entries.isEmpty())                    // everybody has some rights, visitors too
    {
        getLogger().warn ("the rights could not be read, the former ones stay");
        return question.askAgainLater();
    }

    functions.clear();
    for (auto& entry : entries)
        if (auto function = readFunction (entry); function.code.isNotEmpty())
            functions.push_back (std::move (function));
    if (mustRenewLevel)
    {
        mustRenewLevel = false;
        CUserMgr::getInstance()->renewTokenAndLevel();
    }
    callbacks.call();
}

// The server tells when rights or level of the present user change.
void Function_Mgr::followChangesOfRights()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const auto userId = user != nullptr ? user->userId : juce::String();
    if (userId == followedUser)
        return;

    followedUser = userId;
    changes.reset();
    if (userId.isEmpty())
        return;

    changes = std::make_unique<JsonFeed> ([id = userId.toStdString()] (auto callback) { userRights::subscribe (id, callback); },
                                          [id = userId.toStdString()] { userRights::unsubscribe (id); });
    // The level comes with a new token each time. So it is asked for only once, when the answer with the rights is here.
    const auto askForRightsAndLevel = [this]
    {
        mustRenewLevel = true;
        requestPermission();
    };
    changes->addCallback ([askForRightsAndLevel] (auto&...) { askForRightsAndLevel(); });
    changes->resumed.add (askForRightsAndLevel);
}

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

int Function_Mgr::addCallback (std::function<void()> onRightsRead) { return callbacks.add (std::move (onRightsRead)); }

void Function_Mgr::removeCallback (int id) { callbacks.remove (id); }

CallbackHandle Function_Mgr::subscribeToNewRights (std::function<void()> onRightsRead) { return callbacks.subscribe (std::move (onRightsRead)); }
