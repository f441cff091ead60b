// Tells when the computer has slept.
#pragma once

#include <functional>

#include <juce_events/juce_events.h>

namespace platform
{
// Linux offers no notice that works on every desktop before a computer falls asleep; afterwards one clock has gone on and
// another has not. So both functions are called one after the other on waking up, on the message thread.
class SleepWatch final : private juce::Timer
{
public:
    SleepWatch (std::function<void()> onSuspended, std::function<void()> onResumed);

private:
    void timerCallback() override;

    std::function<void()> suspended, resumed;
    double secondsAsleep;
};
}
