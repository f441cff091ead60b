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

    void start (std::function<void (const juce::String& address, const juce::String& session)> onReady);
    void endSession();                                   // without calling onSessionEnded
    bool isAdviserAtWork() const { return adviserIsAtWork; }

    std::function<void()> onSessionEnded;                // the adviser has left, or never came
    std::function<void()> onFailed;                      // nobody can be let in

private:
    CSunLoginClient() = default;
    std::function<void()> duringThisSession (void (CSunLoginClient::*function)());
    void adviserCame();
    void serverEnded();

    std::unique_ptr<platform::ScreenServer> server;
    int latestSession = 0;                               // its number; what is reported of former sessions is ignored
    bool adviserIsAtWork = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CSunLoginClient)
};
