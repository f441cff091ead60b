// Lies over a window that opens by itself, and keeps clicks from it that were meant for something else. Clicks reach the window, and its keys count,
// once it has been on the screen for a second in which nothing was pressed. That second is counted in ticks of a timer, not by the clock: keys and
// clicks that had to wait while the program stood still would seem to come late enough.
#pragma once

#include "platform/desktop_windows/DesktopWindows.h"

class AccidentalInputGuard final : public juce::Component, private juce::Timer
{
public:
    // The window must have its size already: the guard covers all of it.
    explicit AccidentalInputGuard (juce::Component& window)
    {
        setBounds (window.getLocalBounds());
        setAlwaysOnTop (true);
        window.addAndMakeVisible (this);
        blockForASecond();
    }

    // Covers the window for a second, and so keeps clicks from it.
    void blockForASecond()
    {
        ticksLeft = ticksPerSecond;
        setVisible (true);
        startTimer (1000 / ticksPerSecond);
    }

    bool isBlocking() const { return ticksLeft > 0; }
    void mouseDown (const juce::MouseEvent&) override { blockForASecond(); }

private:
    // Lets clicks through to the window after it has been on the screen for a second.
    void timerCallback() override
    {
        if (platform::DesktopWindows::isOpen (*this))
            --ticksLeft;
        if (ticksLeft == 0)
            letClicksThrough();
    }

    void letClicksThrough() { stopTimer(); setVisible (false); }

    static constexpr int ticksPerSecond = 20;
    int ticksLeft = ticksPerSecond;
};
