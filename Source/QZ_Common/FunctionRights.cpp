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
// The server numbers the ways to get a function ("pfrom" 1 to 7). The program has a bit for each of the first three; the others are sums.
constexpr int sourcesByOrigin[] = { 1, 4, 2, 5, 3, 6, 7 };

FunctionRecord readFunction (const juce::var& entry)
{
    FunctionRecord function;
    function.code = readText (entry, "code");
    function.name = readText (entry, "name");
    function.type = readInt (entry, "ptype");
    const int origin = readInt (entry, "pfrom");
    function.source = origin >= 1 && origin <= 7 ? sourcesByOrigin[origin - 1] : 1;
    function.usable = ! readBool (entry, "disabled");
    function.clickAction = readInt (entry, "clickType") == 2 ? ClickAction::phone : ClickAction::address;
    function.clickText = readText (entry, function.clickAction == ClickAction::phone ? "phone" : "link");
    return function;
}
}

Function_Mgr::~Function_Mgr() { clearSingletonInstance(); }

FunctionRight Function_Mgr::checkPermission (const juce::String& code) const
{
    if (code == "0" || code.contains ("qzp"))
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

std::vector<FunctionRecord> Function_Mgr::collectFunctions() const
{
    std::vector<FunctionRecord> result;
    std::copy_if (functions.begin(), functions.end(), std::back_inserter (result),
                  [] (auto& function) { return function.type == 0 && (function.source & 4) != 0; });
    return result;
}

void Function_Mgr::reloadRights()
{
    functions.clear();
    requestPermission();
}

void Function_Mgr::requestPermission()
{
    followChanges();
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
        return question.reject();
    }

    functions.clear();
    for (auto& entry : entries)
        if (auto function = readFunction (entry); function.code.isNotEmpty())
            functions.push_back (std::move (function));
    if (std::exchange (isLevelDue, false))
        CUserMgr::getInstance()->requestPower();
    callbacks.call();
}

// The server tells when rights or level of the present user change.
void Function_Mgr::followChanges()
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
    const auto askForBoth = [this]
    {
        isLevelDue = true;                               // without a connection, each attempt would bring another token
        requestPermission();
    };
    changes->addCallback ([askForBoth] (auto&...) { askForBoth(); });
    changes->renewed.add (askForBoth);
}

bool Function_Mgr::countMinute()
{
    if (++minutes <= 1440)
        return false;
    minutes = 0;
    return true;
}

int Function_Mgr::addCallback (std::function<void()> onRightsRead) { return callbacks.add (std::move (onRightsRead)); }

void Function_Mgr::removeCallback (int id) { callbacks.remove (id); }

CallbackHandle Function_Mgr::keepCallback (std::function<void()> onRightsRead) { return callbacks.keep (std::move (onRightsRead)); }
