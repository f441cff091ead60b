// What the program's own pages may call: the functions of the object qzClient. On others it does nothing.
#pragma once

#include <cstring>

namespace browser_host
{
enum class Answer { program, text, number, truth };      // program: the call goes on to the main program

struct PageFunction
{
    const char* name;
    Answer answer;
};

constexpr PageFunction pageFunctions[] =
{
    // Answered at once from what the program has sent
    { "getMyStocks", Answer::text },
    { "getUserInfo", Answer::text },
    { "getLoginDetail", Answer::text },
    { "getToken", Answer::text },
    { "getUserId", Answer::text },
    { "getDeviceId", Answer::text },
    { "getDistinctId", Answer::text },
    { "getUserEvent", Answer::text },
    { "getProductName", Answer::text },
    { "getAppVersion", Answer::text },
    { "getChannel", Answer::number },
    { "isLogin", Answer::truth },
    { "inMyStock", Answer::truth },

    // Kept texts
    { "getBrowserInfoWithUser", Answer::text },
    { "saveBrowserInfoWithUser", Answer::text },
    { "getTextWithKey", Answer::text },
    { "addTextWithKey", Answer::text },

    // Securities, pages and windows of the program
    { "toTimePage", Answer::program },
    { "toTimePage2", Answer::program },
    { "toKPage", Answer::program },
    { "toKPage2", Answer::program },
    { "toF10Page", Answer::program },
    { "toHistoryIncome", Answer::program },
    { "toGraphWithStocks", Answer::program },
    { "toGraphWithPeriods", Answer::program },
    { "setStockLinkage", Answer::program },
    { "toPage", Answer::program },
    { "toLHRanks", Answer::program },
    { "toLiveRoom", Answer::program },
    { "toExpertAnalysis", Answer::program },
    { "toMarketingPage", Answer::program },
    { "toBlockSelector", Answer::program },
    { "toPageWithURL", Answer::program },
    { "toPopupWindow", Answer::program },
    { "toPopupWindow2", Answer::program },
    { "toLiveWindow", Answer::program },

    // The page's own place
    { "reload", Answer::program },
    { "onClose", Answer::program },
    { "onMaximized", Answer::program },
    { "forbidKeyboardSearch", Answer::program },
    { "closeCurrentPage", Answer::program },
    { "holdText", Answer::program },
    { "setStateWithBack", Answer::program },
    { "setBrowserTitle", Answer::program },
    { "setStyleWithUserCenter", Answer::program },

    // Bars and prices
    { "requestKData", Answer::program },
    { "registerQuotation", Answer::program },
    { "cancelQuotation", Answer::program },

    // The user, what is his, and what reaches beyond the program
    { "addMyStockGroup", Answer::program },
    { "deleteMyStockGroup", Answer::program },
    { "unReadMessage", Answer::program },
    { "unReadNotice", Answer::program },
    { "cleanUnReadNotification", Answer::program },
    { "updatePassword", Answer::program },
    { "updatePersonalInfo", Answer::program },
    { "updateUserLevel", Answer::program },
    { "toUserCenter", Answer::program },
    { "toGrowthClass", Answer::program },
    { "toMessageCenter", Answer::program },
    { "toRegister", Answer::program },
    { "toLogin", Answer::program },
    { "SSO_WeChat", Answer::program },
    { "toQQHelper", Answer::program },
    { "toBrowserWithOS", Answer::program },
    { "qzBuried", Answer::program },
    { "createBuried", Answer::program },
    { "endBuried", Answer::program },
    { "updateBuried", Answer::program },
    { "sensorBuried", Answer::program },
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
constexpr const char* dataMessage = "Render_Message";            // (name, value)
constexpr const char* typingMessage = "Typing_Message";          // answered by whether something can be typed
}
