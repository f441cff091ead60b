// Tries again what the library ended or refused, such as a subscription: after 1, 2, 4 ... 15 seconds, and after 1 again once data
// came or nothing failed for a minute. When the connection is back, everything that waits for its next try has it at once.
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

    // Calls tryAgain after a pause. The pause grows from failure to failure, and is short again when nothing has failed for a minute.
    void schedule()
    {
        if (! isScheduled())
            scheduledRenewals.push_back (this);          // When the connection is back, everything in this list is tried at once.
        if (hasWorkedForMinute())
            resetPause();
        startTimer (pauseInSeconds * 1000);
        pauseInSeconds = std::min (pauseInSeconds * 2, longestPause);
    }

    void resetPause() { pauseInSeconds = shortestPause; }
    bool isScheduled() const { return isTimerRunning(); }
    void cancel()
    {
        stopTimer();
        std::erase (scheduledRenewals, this);
    }

    // A Renewal repeats something that has failed, such as a request for prices, after a pause. This ends all pauses:
    // everything that has failed is repeated now, for example because the connection is back.
    static void runAllScheduled()
    {
        // Each repetition may cancel others, which are then left out.
        const auto allScheduled = scheduledRenewals;
        for (auto* renewal : allScheduled)
            if (isStillScheduled (renewal))
                renewal->runNow();
    }

private:
    static constexpr int shortestPause = 1, longestPause = 15;   // seconds

    static bool isStillScheduled (const Renewal* renewal) { return std::ranges::find (scheduledRenewals, renewal) != scheduledRenewals.end(); }

    bool hasWorkedForMinute() const { return juce::Time::getMillisecondCounter() - timeOfLatestTry > 60'000; }

    void runNow() { resetPause(); timerCallback(); }
    void timerCallback() override
    {
        cancel();                                        // else the timer would call this function again and again
        timeOfLatestTry = juce::Time::getMillisecondCounter();
        tryAgain();
    }

    static inline std::vector<Renewal*> scheduledRenewals;       // of the message thread

    std::function<void()> tryAgain;
    int pauseInSeconds = shortestPause;
    juce::uint32 timeOfLatestTry = juce::Time::getMillisecondCounter();
};
