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

// Lets an adviser help the user: he can see the user's screen, and use the mouse and the keys there. `onReady` gets the
// address and the password with which he comes in.
void CSunLoginClient::start (std::function<void (const juce::String& address, const juce::String& password)> onReady)
{
    // If another adviser is still at work, he is shut out.
    endSession();

    // Both are made up anew for each session, so that nobody else can come in.
    const auto address = makeAddress(), password = makePassword();

    // The server waits for the adviser, and ends when he leaves, or if he doesn't come in time.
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

// In a session, an adviser helps the user on his screen. Another thread shows him the screen, and reports what happens,
// for instance that he has left. This makes a function for such a report: it calls `function` on the message thread.
std::function<void()> CSunLoginClient::duringThisSession (void (CSunLoginClient::*function)())
{
    // The report may arrive when the session is over already. Then latestSession has changed, and nothing is called.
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
