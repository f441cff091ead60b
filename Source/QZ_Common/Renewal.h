// When a subscription that the library ended is made anew: after 1, 2, 4 ... 60 seconds, and after 1 again once data came
// or it held for a minute: some families are silent for days.
#pragma once

#include <algorithm>
#include <functional>

#include <juce_events/juce_events.h>

class Renewal final : private juce::Timer
{
public:
    explicit Renewal (std::function<void()> subscribeAgain) : subscribe (std::move (subscribeAgain)) {}

    void ended()
    {
        if (juce::Time::getMillisecondCounter() - subscribedAt > 60'000)
            pause = 1;
        startTimer (pause * 1000);
        pause = std::min (pause * 2, 60);
    }
    void dataArrived() { pause = 1; }
    void cancel() { stopTimer(); }
    bool isWaiting() const { return isTimerRunning(); }

private:
    void timerCallback() override
    {
        stopTimer();
        subscribedAt = juce::Time::getMillisecondCounter();
        subscribe();
    }

    std::function<void()> subscribe;
    int pause = 1;                                       // seconds
    juce::uint32 subscribedAt = juce::Time::getMillisecondCounter();
};
