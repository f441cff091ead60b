#include "QZ_Common/Network.h"

#include <dvex/lifecycle.h>

#include "QZ_Common/AppConfig.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/UserManager.h"

static constexpr auto networkKey = "net_type_name";
static constexpr int defaultNetwork = 0, backupNetwork = 1;

static juce::String marketUser;                          // for whom the latest connection was asked for

static bool usesBackupNetwork() { return (int) AppConfig::getInstance()->getValue (networkKey) == backupNetwork; }

// Changes between the default and the backup network. The program drops its connections, and makes the next connection in the new network.
void changeNetwork()
{
    AppConfig::getInstance()->setValue (networkKey, usesBackupNetwork() ? defaultNetwork : backupNetwork);
    AppConfig::getInstance()->save();
    ClearGrpc();
}

void connectMarketForCurrentUser (std::function<void (bool)> onAnswer) { connectMarket (CUserMgr::getInstance()->getUserId(), std::move (onAnswer)); }

// Connects the program to the market data in the name of this user, and returns at once. Later, onAnswer gets to know whether that succeeded.
void connectMarket (const juce::String& userId, std::function<void (bool)> onAnswer)
{
    constexpr int timeoutSeconds = 20, repetitions = 1;
    marketUser = userId;
    const auto callback = toMessageThread ([onAnswer = std::move (onAnswer)] (bool isConnected)
    {
        if (onAnswer)
            onAnswer (isConnected);
    });
    WaitForConnected (userId.toStdString(), callback, timeoutSeconds, repetitions, usesBackupNetwork());
}

bool isMarketUser (const juce::String& userId) { return marketUser == userId; }
