#include "remote/AssistClient.h"

#include <random>

#include "QZ_Common/MessageThread.h"
#include "platform/screen_link/ScreenLink.h"
#include "widgets/Callback.h"

JUCE_IMPLEMENT_SINGLETON (CSunLoginClient)

namespace
{
constexpr int longestWaitForAdviser = 5 * 60;            // seconds
constexpr const char* displayOfProgram = "";
constexpr bool withMouseAndKeys = true;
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

// Lets an adviser see and control the user's screen. onReady gets the address and the password that the adviser needs.
void CSunLoginClient::start (std::function<void (const juce::String& address, const juce::String& password)> onReady)
{
    endSession();
    const auto address = makeAddress(), password = makePassword();
    server = platform::ScreenServer::start ({ .socketPath = address,
                                              .password = password,
                                              .screen = platform::openDisplay (displayOfProgram, withMouseAndKeys),
                                              .endsWithViewer = true,
                                              .longestWaitForViewer = longestWaitForAdviser,
                                              .onViewerCame = duringThisSession (&CSunLoginClient::adviserCame),
                                              .onEnd = duringThisSession (&CSunLoginClient::serverEnded) });
    if (server != nullptr)
        onReady (address, password);
    else
        runCallback (onFailed);
}

// Returns a function that calls another one on the message thread, unless the present session has ended by then.
std::function<void()> CSunLoginClient::duringThisSession (void (CSunLoginClient::*function)())
{
    return toMessageThread (*this, [function, session = latestSession] (CSunLoginClient& self)
    {
        if (session == self.latestSession)
            (self.*function)();
    });
}

void CSunLoginClient::endSession()
{
    ++latestSession;                                     // What is still reported of this session is ignored.
    server = nullptr;
    adviserIsAtWork = false;
}

void CSunLoginClient::adviserCame() { adviserIsAtWork = true; }

// The adviser has left, or he never came.
void CSunLoginClient::serverEnded()
{
    endSession();
    runCallback (onSessionEnded);
}
