#include "remote/AssistClient.h"

#include <random>

#include "QZ_Common/MessageThread.h"
#include "platform/screen_link/ScreenLink.h"
#include "widgets/Callback.h"

JUCE_IMPLEMENT_SINGLETON (CSunLoginClient)

namespace
{
constexpr int longestWaitForAdviser = 5 * 60;            // seconds
constexpr size_t passwordLength = 8;                     // the server reads no more of a password

std::string makePassword()
{
    constexpr std::string_view letters = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789";
    std::random_device random;                           // the system's
    std::uniform_int_distribution<size_t> anyLetter (0, letters.size() - 1);
    std::string password;
    while (password.size() < passwordLength)
        password += letters[anyLetter (random)];
    return password;
}

// The file of the socket at which the adviser comes in.
std::string makeAddress()
{
    const char* userFolder = std::getenv ("XDG_RUNTIME_DIR");
    return std::string (userFolder != nullptr && *userFolder != 0 ? userFolder : "/tmp") + "/tarnwick-" + makePassword();
}
}

CSunLoginClient::~CSunLoginClient()
{
    endSession();
    clearSingletonInstance();
}

// Opens the user's screen, with mouse and keys, to the adviser who knows the address and the password. Both are passed to onReady.
void CSunLoginClient::start (std::function<void (const juce::String&, const juce::String&)> onReady)
{
    endSession();
    const auto address = makeAddress();
    const auto password = makePassword();
    const std::string ownDisplay;                        // An empty name means the display on which the program runs.
    constexpr bool withMouseAndKeys = true;
    server = platform::ScreenServer::start ({
        .socketPath = address,
        .password = password,
        .screen = platform::openDisplay (ownDisplay, withMouseAndKeys),
        .endsWithViewer = true,
        .longestWaitForViewer = longestWaitForAdviser,
        .onViewerCame = toMessageThread (*this, [number = latestSession] (CSunLoginClient& self) { self.adviserCame (number); }),
        .onEnd = toMessageThread (*this, [number = latestSession] (CSunLoginClient& self) { self.serverEnded (number); }) });

    if (server != nullptr)
        onReady (address, password);
    else
        runCallback (onFailed);
}

void CSunLoginClient::endSession()
{
    ++latestSession;                                     // What is still reported of this session is ignored.
    server = nullptr;
    adviserIsAtWork = false;
}

void CSunLoginClient::adviserCame (int session)
{
    if (session == latestSession)
        adviserIsAtWork = true;
}

// The adviser has left, or he never came.
void CSunLoginClient::serverEnded (int session)
{
    if (session != latestSession)
        return;
    endSession();
    runCallback (onSessionEnded);
}
