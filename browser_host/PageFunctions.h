// What the program's own pages may call: the functions of the object qzClient. On others it does nothing.
#pragma once

#include <cstring>

namespace browser_host
{
enum class Answer { text, truth, channelNumber, isForwarded };    // isForwarded: whether the call was sent to the main program, which carries it out

struct PageFunction
{
    const char* name;
    Answer answer = Answer::isForwarded;
};

constexpr PageFunction pageFunctions[] =
{
    // Answered at once, from what the program has sent or pages have kept
    { "getMyStocks", Answer::text }, { "getUserInfo", Answer::text }, { "getLoginDetail", Answer::text }, { "getToken", Answer::text },
    { "getUserId", Answer::text }, { "getDeviceId", Answer::text }, { "getDistinctId", Answer::text }, { "getUserEvent", Answer::text },
    { "getProductName", Answer::text }, { "getAppVersion", Answer::text }, { "getChannel", Answer::channelNumber }, { "isLogin", Answer::truth },
    { "inMyStock", Answer::truth }, { "getBrowserInfoWithUser", Answer::text }, { "saveBrowserInfoWithUser", Answer::text },
    { "getTextWithKey", Answer::text }, { "addTextWithKey", Answer::text },
    // Securities, pages and windows of the program
    { "toTimePage" }, { "toTimePage2" }, { "toKPage" }, { "toKPage2" }, { "toF10Page" }, { "toHistoryIncome" }, { "toGraphWithStocks" },
    { "toGraphWithPeriods" }, { "setStockLinkage" }, { "toPage" }, { "toLHRanks" }, { "toLiveRoom" }, { "toExpertAnalysis" }, { "toMarketingPage" },
    { "toBlockSelector" }, { "toPageWithURL" }, { "toPopupWindow" }, { "toPopupWindow2" }, { "toLiveWindow" },
    // The page's own place
    { "reload" }, { "onClose" }, { "onMaximized" }, { "forbidKeyboardSearch" }, { "closeCurrentPage" }, { "holdText" }, { "setStateWithBack" },
    { "setBrowserTitle" }, { "setStyleWithUserCenter" },
    // Bars and prices
    { "requestKData" }, { "registerQuotation" }, { "cancelQuotation" },
    // The user, what is his, and what reaches beyond the program
    { "addMyStockGroup" }, { "deleteMyStockGroup" }, { "unReadMessage" }, { "unReadNotice" }, { "cleanUnReadNotification" }, { "updatePassword" },
    { "updatePersonalInfo" }, { "updateUserLevel" }, { "toUserCenter" }, { "toGrowthClass" }, { "toMessageCenter" }, { "toRegister" },
    { "toLogin" }, { "SSO_WeChat" }, { "toQQHelper" }, { "toBrowserWithOS" }, { "qzBuried" }, { "createBuried" }, { "endBuried" },
    { "updateBuried" }, { "sensorBuried" },
};

// Whether a page's calls of this function are forwarded to the main program.
inline bool isForMainProgram (const char* name)
{
    for (const auto& function : pageFunctions)
        if (std::strcmp (function.name, name) == 0)
            return function.answer == Answer::isForwarded;
    return false;
}

// Names of the messages between this process and the one that runs the page.
constexpr const char* callMessage = "Browser_Message";           // (name, arguments)
constexpr const char* dataMessage = "Render_Message";            // (name, value)
constexpr const char* typingMessage = "Typing_Message";          // whether the user can type in the page; a script that asks would stop videos
}
