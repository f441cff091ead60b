// When a subscription that the library ended is made anew: after 1, 2, 4 ... 15 seconds, as somebody may be waiting, and
// after 1 again once data came or it held for a minute: some subscriptions are silent for days. When the connection is
// back, all that wait do it at once.
#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include <juce_events/juce_events.h>

class Renewal final : private juce::Timer
{
public:
    explicit Renewal (std::function<void()> subscribeAgain) : subscribe (std::move (subscribeAgain)) {}
    ~Renewal() override { cancel(); }

    void ended()
    {
        if (juce::Time::getMillisecondCounter() - subscribedAt > 60'000)
            pause = 1;
        startTimer (pause * 1000);
        if (std::find (waiting.begin(), waiting.end(), this) == waiting.end())
            waiting.push_back (this);
        pause = std::min (pause * 2, 15);
    }
    void dataArrived() { pause = 1; }
    void cancel()
    {
        stopTimer();
        std::erase (waiting, this);
    }
    bool isWaiting() const { return isTimerRunning(); }

    static void connectionIsBack()
    {
        for (const auto all = waiting; auto* renewal : all)
            if (std::find (waiting.begin(), waiting.end(), renewal) != waiting.end())    // an earlier renewal may have ended this one
            {
                renewal->pause = 1;
                renewal->timerCallback();
            }
    }

private:
    void timerCallback() override
    {
        cancel();
        subscribedAt = juce::Time::getMillisecondCounter();
        subscribe();
    }

    static inline std::vector<Renewal*> waiting;         // of the message thread

    std::function<void()> subscribe;
    int pause = 1;                                       // seconds
    juce::uint32 subscribedAt = juce::Time::getMillisecondCounter();
};
