// Tells when the computer has slept.
#pragma once

#include <functional>

#include <juce_events/juce_events.h>

namespace platform
{
// Calls both functions, one after the other, on the message thread, after the computer has slept. Linux offers no notice that works on every desktop
// before a computer falls asleep.
class SleepWatch final : private juce::Timer
{
public:
    SleepWatch (std::function<void()> suspended, std::function<void()> resumed);

private:
    void timerCallback() override;

    std::function<void()> onSuspended, onResumed;
    double secondsAsleep;
};
}
