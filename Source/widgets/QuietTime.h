// Tells an answer from a key or click that was meant for something else: it counts once nothing was pressed for a second.
// Counted in turns of the message loop, not by the clock: what had to wait while the program stood still would pass for late.
#pragma once

#include <juce_events/juce_events.h>

class QuietTime final : private juce::Timer
{
public:
    void begin()
    {
        turns = 0;
        startTimer (50);                                 // milliseconds
    }

    bool hasBegun() const { return isTimerRunning() || isOver(); }
    bool isOver() const { return turns >= enough; }

private:
    void timerCallback() override
    {
        if (++turns >= enough)
            stopTimer();
    }

    static constexpr int enough = 20;
    int turns = 0;
};
