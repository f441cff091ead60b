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
constexpr const char* permissionCodes[] { "20001", "20002", "20003", "20004", "20005", "20006", "20007", "20008", "20074", "20075", "20076", "20077",
                                          "10125", "10126", "10127", "10129", "10162", "10164" };

// The user's rights to those functions of the program that web pages offer.
juce::var listPermissions()
{
    juce::Array<juce::var> permissions;
    for (const auto* code : permissionCodes)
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

// JSON, which tells the program's own pages who uses them. Empty: nobody is signed in.
juce::String buildUserInfoText()
{
    auto& users = *CUserMgr::getInstance();
    const auto* user = users.getCurrentUser();
    if (user == nullptr)
        return {};

    const auto product = makeObject ({ { "productName", juce::String (ProductDisplayName) }, { "version", juce::String (ProgramVersion) },
                                       { "channel", readChannel().id }, { "macAddr", users.getDeviceId() } });
    const bool isVisitor = users.isVisitor();
    const auto userDetails = makeObject ({ { "userName", user->userName }, { "unionid", user->unionId }, { "userId", user->userId },
                                           { "nickName", user->nickName }, { "portrait", user->portrait }, { "token", users.getToken() },
                                           { "isVisitor", isVisitor },
                                           { "distinctId", isVisitor ? users.getDeviceId() : user->userId } });
    const auto info = makeObject ({ { "product", product }, { "user", userDetails } });
    const auto permissions = listPermissions();
    if (permissions.size() > 0)
        info.getDynamicObject()->setProperty ("permissions", permissions);
    info.getDynamicObject()->setProperty ("login_detail", makeObject ({ { "detail", user->loginDetail } }));
    return juce::JSON::toString (info);
}

juce::StringArray getMyStockCodes()
{
    return getStocksOfGroup (GroupName (getMyStockGroupName()));
}
