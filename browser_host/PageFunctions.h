// What a page may call: the functions of the object qzClient.
#pragma once

#include <cstring>

namespace host
{
enum class Caller { anyPage, trustedPage };              // trusted: a page of one of the program's own servers
enum class Answer { program, text, number, truth };      // program: the call goes on to the main program

struct PageFunction
{
    const char* name;
    Answer answer;
    Caller caller;
};

constexpr PageFunction pageFunctions[] =
{
    // Answered at once from what the program has sent
    { "getMyStocks", Answer::text, Caller::trustedPage },
    { "getUserInfo", Answer::text, Caller::trustedPage },
    { "getLoginDetail", Answer::text, Caller::trustedPage },
    { "getToken", Answer::text, Caller::trustedPage },
    { "getUserId", Answer::text, Caller::trustedPage },
    { "getDeviceId", Answer::text, Caller::trustedPage },
    { "getDistinctId", Answer::text, Caller::trustedPage },
    { "getUserEvent", Answer::text, Caller::trustedPage },
    { "getProductName", Answer::text, Caller::trustedPage },
    { "getAppVersion", Answer::text, Caller::trustedPage },
    { "getChannel", Answer::number, Caller::trustedPage },
    { "isLogin", Answer::truth, Caller::trustedPage },
    { "inMyStock", Answer::truth, Caller::trustedPage },

    // Kept texts
    { "getBrowserInfoWithUser", Answer::text, Caller::trustedPage },
    { "saveBrowserInfoWithUser", Answer::text, Caller::trustedPage },
    { "getTextWithKey", Answer::text, Caller::trustedPage },
    { "addTextWithKey", Answer::text, Caller::trustedPage },

    // Securities, pages and windows of the program
    { "toTimePage", Answer::program, Caller::anyPage },
    { "toTimePage2", Answer::program, Caller::anyPage },
    { "toKPage", Answer::program, Caller::anyPage },
    { "toKPage2", Answer::program, Caller::anyPage },
    { "toF10Page", Answer::program, Caller::anyPage },
    { "toHistoryIncome", Answer::program, Caller::anyPage },
    { "toGraphWithStocks", Answer::program, Caller::anyPage },
    { "toGraphWithPeriods", Answer::program, Caller::anyPage },
    { "setStockLinkage", Answer::program, Caller::anyPage },
    { "toPage", Answer::program, Caller::anyPage },
    { "toLHRanks", Answer::program, Caller::anyPage },
    { "toLiveRoom", Answer::program, Caller::anyPage },
    { "toExpertAnalysis", Answer::program, Caller::anyPage },
    { "toMarketingPage", Answer::program, Caller::anyPage },
    { "toBlockSelector", Answer::program, Caller::anyPage },
    { "toPageWithURL", Answer::program, Caller::anyPage },
    { "toPopupWindow", Answer::program, Caller::anyPage },
    { "toPopupWindow2", Answer::program, Caller::anyPage },
    { "toLiveWindow", Answer::program, Caller::anyPage },

    // The page's own place
    { "reload", Answer::program, Caller::anyPage },
    { "onClose", Answer::program, Caller::anyPage },
    { "onMaximized", Answer::program, Caller::anyPage },
    { "forbidKeyboardSearch", Answer::program, Caller::anyPage },
    { "closeCurrentPage", Answer::program, Caller::anyPage },
    { "holdText", Answer::program, Caller::trustedPage },
    { "setStateWithBack", Answer::program, Caller::anyPage },
    { "setBrowserTitle", Answer::program, Caller::anyPage },
    { "setStyleWithUserCenter", Answer::program, Caller::anyPage },

    // Bars and prices
    { "requestKData", Answer::program, Caller::anyPage },
    { "registerQuotation", Answer::program, Caller::anyPage },
    { "cancelQuotation", Answer::program, Caller::anyPage },

    // The user, what is his, and what reaches beyond the program
    { "addMyStockGroup", Answer::program, Caller::trustedPage },
    { "deleteMyStockGroup", Answer::program, Caller::trustedPage },
    { "unReadMessage", Answer::program, Caller::trustedPage },
    { "unReadNotice", Answer::program, Caller::trustedPage },
    { "cleanUnReadNotification", Answer::program, Caller::trustedPage },
    { "updatePassword", Answer::program, Caller::trustedPage },
    { "updatePersonalInfo", Answer::program, Caller::trustedPage },
    { "updateUserLevel", Answer::program, Caller::trustedPage },
    { "toUserCenter", Answer::program, Caller::trustedPage },
    { "toGrowthClass", Answer::program, Caller::trustedPage },
    { "toMessageCenter", Answer::program, Caller::trustedPage },
    { "toRegister", Answer::program, Caller::trustedPage },
    { "toLogin", Answer::program, Caller::trustedPage },
    { "SSO_WeChat", Answer::program, Caller::trustedPage },
    { "toQQHelper", Answer::program, Caller::trustedPage },
    { "toBrowserWithOS", Answer::program, Caller::trustedPage },
    { "qzBuried", Answer::program, Caller::trustedPage },
    { "createBuried", Answer::program, Caller::trustedPage },
    { "endBuried", Answer::program, Caller::trustedPage },
    { "updateBuried", Answer::program, Caller::trustedPage },
    { "sensorBuried", Answer::program, Caller::trustedPage },
};

inline const PageFunction* findPageFunction (const char* name)
{
    for (const auto& function : pageFunctions)
        if (std::strcmp (function.name, name) == 0)
            return &function;
    return nullptr;
}

// Names of the messages between the page's process and the host.
constexpr const char* callMessage = "Browser_Message";           // (name, arguments)
constexpr const char* dataMessage = "Render_Message";            // (text)
constexpr const char* strangerMessage = "Stranger_Message";      // a frame of somebody else's has appeared in the page
}
