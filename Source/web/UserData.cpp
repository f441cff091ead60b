#include "web/UserData.h"

#include "QZ_Common/Channel.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "constants/Product.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"

namespace
{
constexpr const char* functionsOfPages[] { "20001", "20002", "20003", "20004", "20005", "20006", "20007", "20008", "20074", "20075", "20076", "20077",
                                           "10125", "10126", "10127", "10129", "10162", "10164" };

// Lists the functions that appear in web pages, each with whether the user may use it. An unknown function is left out.
juce::var listPermissions()
{
    juce::Array<juce::var> permissions;
    for (const auto* code : functionsOfPages)
    {
        const auto function = Function_Mgr::getInstance()->getFunction (code);
        if (function.code.isNotEmpty())
            permissions.add (makeObject ({ { "id", code }, { "name", function.name }, { "type", function.type },
                                           { "from", function.sources }, { "enable", function.usable },
                                           { "isService", function.clickAction == ClickAction::phone },
                                           { "urlorphone", function.addressOrPhone } }));
    }
    return permissions;
}
}

// Tells the program's own pages, as JSON, who uses them and what he may do. Empty: nobody is signed in.
juce::String buildUserInfoText()
{
    auto& users = *CUserMgr::getInstance();
    const auto* user = users.getCurrentUser();
    if (user == nullptr)
        return {};

    const auto product = makeObject ({ { "productName", juce::String (ProductDisplayName) }, { "version", juce::String (ProgramVersion) },
                                       { "channel", readChannel().id }, { "macAddr", users.getDeviceId() } });
    const auto idForAnalytics = users.isVisitor() ? users.getDeviceId() : user->userId;
    const auto userDetails = makeObject ({ { "userName", user->userName }, { "unionid", user->unionId }, { "userId", user->userId },
                                           { "nickName", user->nickName }, { "portrait", user->portrait }, { "token", users.getToken() },
                                           { "isVisitor", users.isVisitor() }, { "distinctId", idForAnalytics } });
    const auto info = makeObject ({ { "product", product }, { "user", userDetails } });
    const auto permissions = listPermissions();
    if (permissions.size() > 0)
        info.getDynamicObject()->setProperty ("permissions", permissions);
    info.getDynamicObject()->setProperty ("login_detail", makeObject ({ { "detail", user->loginDetail } }));
    return juce::JSON::toString (info);
}

juce::String getWatchListCodes() { return getStocksOfGroup (getDefaultGroup()).joinIntoString (","); }

void sendUserData (BaseBrowser& browser)
{
    browser.sendClientData (getWatchListCodes());
    browser.sendUserInfo (buildUserInfoText());
}
