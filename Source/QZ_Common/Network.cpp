#include "QZ_Common/Network.h"

#include <dvex/lifecycle.h>

#include "QZ_Common/AppConfig.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/UserManager.h"

static constexpr auto networkKey = "net_type_name";
static constexpr int defaultNetwork = 0, backupNetwork = 1;

static juce::String marketUser;                          // for whom the latest connection was asked for

static bool usesBackupNetwork() { return (int) AppConfig::getInstance()->getValue (networkKey) == backupNetwork; }

// The program gets its market data through the default network or through a backup network. This changes the setting to
// the other network. The program is then closed, and uses that network when the user starts it again.
void changeNetwork()
{
    AppConfig::getInstance()->setValue (networkKey, usesBackupNetwork() ? defaultNetwork : backupNetwork);

    // Usually, settings are written a second later. By then, the program may have ended.
    AppConfig::getInstance()->save();

    // Drops the connections in the former network.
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
