#include "remote/AssistClient.h"

#include <random>

#include "QZ_Common/MessageThread.h"
#include "platform/screen_link/ScreenLink.h"
#include "widgets/Callback.h"

JUCE_IMPLEMENT_SINGLETON (CSunLoginClient)

namespace
{
constexpr int patience = 5 * 60;                         // seconds until an unused door closes

std::string makeSecret()                                 // eight characters: no more count in a password
{
    constexpr std::string_view letters = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789";
    std::random_device random;                           // the system's
    std::uniform_int_distribution<size_t> any (0, letters.size() - 1);
    std::string text;
    for (int i = 0; i < 8; ++i)
        text += letters[any (random)];
    return text;
}

std::string makeAddress()
{
    const char* own = std::getenv ("XDG_RUNTIME_DIR");
    return std::string (own != nullptr && *own != 0 ? own : "/tmp") + "/tarnwick-" + makeSecret();
}
}

CSunLoginClient::~CSunLoginClient()
{
    endSession();
    clearSingletonInstance();
}

void CSunLoginClient::start (std::function<void (const juce::String&, const juce::String&)> onReady)
{
    endSession();
    const int number = ++session;
    const auto address = makeAddress(), secret = makeSecret();
    server = platform::ScreenServer::start ({
        .path = address,
        .password = secret,
        .open = [] { return platform::openDisplay ({}, true); },
        .endsWithVisitor = true,
        .patience = patience,
        .onVisitor = toMessageThread (*this, [number] (CSunLoginClient& self) { self.visitorCame (number); }),
        .onEnd = toMessageThread (*this, [number] (CSunLoginClient& self) { self.ended (number); }) });

    if (server != nullptr)
        onReady (address, secret);
    else
        runCallback (onFailed);
}

void CSunLoginClient::endSession()
{
    ++session;
    server = nullptr;
    working = false;
}

void CSunLoginClient::visitorCame (int number)
{
    if (number == session)
        working = true;
}

void CSunLoginClient::ended (int number)
{
    if (number != session)
        return;
    endSession();
    runCallback (onSessionEnded);
}
