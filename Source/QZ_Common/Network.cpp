#include "QZ_Common/Network.h"

#include <dvex/lifecycle.h>

#include "QZ_Common/AppConfig.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/UserManager.h"
#include "platform/quit/Quit.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"

namespace
{
constexpr auto networkKey = "net_type_name";

bool usesBackupNetwork() { return (int) AppConfig::getInstance()->getValue (networkKey) == 1; }

std::function<void()>& getQuitFunction()
{
    static std::function<void()> quit = platform::quitProgram;
    return quit;
}
}

void waitForMarketConnection (std::function<void (bool)> onAnswer)
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    WaitForConnected (user != nullptr ? user->userId.toStdString() : std::string(),
                      toMessageThread (getProgramReceiver(), [onAnswer = std::move (onAnswer)] (auto&, bool connected)
                      {
                          if (onAnswer)
                              onAnswer (connected);
                      }), 20, 1, usesBackupNetwork());
}

void setQuitFunction (std::function<void()> quit) { getQuitFunction() = std::move (quit); }

void switchNetwork (juce::Component& owner, bool restart)
{
    const juce::Component::SafePointer<juce::Component> over (&owner);
    if (showMessageComponentDialog ({ .title = "网络切换"_s, .message = "切换网络需要关闭程序，确定现在切换吗？"_s, .cancelText = "取消"_s }) != dialogOk)
        return;

    AppConfig::getInstance()->setValue (networkKey, usesBackupNetwork() ? 0 : 1);
    AppConfig::getInstance()->save();
    ClearGrpc();
    if (restart)
        return getQuitFunction()();

    if (over != nullptr)
        showBubbleOver (*over, "切换网络成功！"_s, BubbleIcon::success);
    waitForMarketConnection ({});
}
