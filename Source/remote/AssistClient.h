// The program's side of remote help: while an adviser is expected or at work, the user's screen stands open to him alone.
#pragma once

#include <functional>
#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

namespace platform { class ScreenServer; }

class CSunLoginClient
{
public:
    ~CSunLoginClient();
    JUCE_DECLARE_SINGLETON (CSunLoginClient, false)

    // Opens the screen to an adviser, in place of a former session that nobody has come to. onReady gets the address and the password.
    void start (std::function<void (const juce::String& address, const juce::String& session)> onReady);
    void endSession();                                   // without calling onSessionEnded
    bool inUse() const { return working; }

    std::function<void()> onSessionEnded;                // the adviser has left, or never came
    std::function<void()> onFailed;                      // nobody can be let in

private:
    CSunLoginClient() = default;
    void visitorCame (int number);
    void ended (int number);

    std::unique_ptr<platform::ScreenServer> server;
    int session = 0;                                     // its number: events of a former one are void
    bool working = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CSunLoginClient)
};
