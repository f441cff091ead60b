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
        restartWait();
    }

    // No click reaches the window before a second has passed without any press.
    void restartWait()
    {
        ticksWithoutInput = 0;
        setVisible (true);                               // the guard lies over the window and takes its clicks
        startTimer (tickInterval);
    }

    // Whether what is pressed now is meant for the window.
    bool isInputMeantForWindow() const { return ticksWithoutInput >= ticksToWait; }

    void mouseDown (const juce::MouseEvent&) override { restartWait(); } // the second click of a double click is no answer either

private:
    // Counts the timer's ticks since the last press. After a second, the guard disappears, and clicks reach the window.
    void timerCallback() override
    {
        const bool isWindowOnScreen = platform::DesktopWindows::isOpen (*this);
        if (! isWindowOnScreen)
            return;

        ++ticksWithoutInput;
        if (isInputMeantForWindow())
        {
            stopTimer();
            setVisible (false);
        }
    }

    static constexpr int tickInterval = 50, ticksToWait = 20;    // milliseconds; together a second
    int ticksWithoutInput = 0;
};
