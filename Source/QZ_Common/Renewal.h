// Tries again what the library ended or refused, such as a subscription: after 1, 2, 4 ... 15 seconds, as somebody may be waiting,
// and after 1 again once data came or the try held for a minute: some subscriptions are silent for days. When the connection is
// back, everything that waits for its next try has it at once.
#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include <juce_events/juce_events.h>

class Renewal final : private juce::Timer
{
public:
    explicit Renewal (std::function<void()> functionToRepeat) : tryAgain (std::move (functionToRepeat)) {}
    ~Renewal() override { cancel(); }

    // Plans the next try. Each pause is twice as long as the former pause, unless the latest try was successful for more than a minute.
    void schedule()
    {
        constexpr juce::uint32 minute = 60'000;
        const bool hasHeldForLong = juce::Time::getMillisecondCounter() - timeOfLatestTry > minute;
        if (hasHeldForLong)
            resetPause();
        startTimer (pauseInSeconds * 1000);
        pauseInSeconds = std::min (pauseInSeconds * 2, longestPause);
        if (! isScheduled (this))
            scheduled.push_back (this);
    }

    void resetPause() { pauseInSeconds = shortestPause; }
    bool isScheduled() const { return isTimerRunning(); }
    void cancel()
    {
        stopTimer();
        std::erase (scheduled, this);
    }

    // The connection is back: everything that waits for its next try has it now. A try may cancel or destroy other renewals.
    static void runAllScheduled()
    {
        const auto formerlyScheduled = scheduled;
        for (auto* renewal : formerlyScheduled)
            if (isScheduled (renewal))
            {
                renewal->resetPause();
                renewal->timerCallback();
            }
    }

private:
    static constexpr int shortestPause = 1, longestPause = 15;   // seconds

    static bool isScheduled (const Renewal* renewal) { return std::find (scheduled.begin(), scheduled.end(), renewal) != scheduled.end(); }

    void timerCallback() override
    {
        cancel();
        timeOfLatestTry = juce::Time::getMillisecondCounter();
        tryAgain();
    }

    static inline std::vector<Renewal*> scheduled;       // of the message thread

    std::function<void()> tryAgain;
    int pauseInSeconds = shortestPause;
    juce::uint32 timeOfLatestTry = juce::Time::getMillisecondCounter();
};
