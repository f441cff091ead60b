#include "QZ_Common/Network.h"

#include <dvex/lifecycle.h>

#include "QZ_Common/AppConfig.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/UserManager.h"

static constexpr auto networkKey = "net_type_name";

static juce::String marketUser;                          // for whom the latest connection was asked for

static bool usesBackupNetwork() { return (int) AppConfig::getInstance()->getValue (networkKey) == 1; }

void changeNetwork()
{
    AppConfig::getInstance()->setValue (networkKey, usesBackupNetwork() ? 0 : 1);
    AppConfig::getInstance()->save();
    ClearGrpc();
}

void connectMarketForCurrentUser (std::function<void (bool)> onAnswer)
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    connectMarket (user != nullptr ? user->userId : juce::String(), std::move (onAnswer));
}

void connectMarket (const juce::String& userId, std::function<void (bool)> onAnswer)
{
    constexpr int timeoutSeconds = 20, repetitions = 1;
    marketUser = userId;
    WaitForConnected (userId.toStdString(),
                      toMessageThread (getProgramReceiver(), [onAnswer = std::move (onAnswer)] (auto&, bool connected)
                      {
                          if (onAnswer)
                              onAnswer (connected);
                      }), timeoutSeconds, repetitions, usesBackupNetwork());
}

bool isMarketUser (const juce::String& userId) { return marketUser == userId; }
