// Lies over a window that opens by itself, perhaps while the user is busy elsewhere, and keeps clicks from it that were meant for
// something else. Clicks reach the window, and its keys count, once it has been on the screen for a second in which nothing was pressed.
// That second is counted in turns of the message loop, not by the clock: keys and clicks that had to wait while the program stood
// still would seem to come late enough.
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

    // Covers the window, so that it gets no clicks until nothing has been pressed for a second.
    void restartWait()
    {
        turnsWithoutInput = 0;
        setVisible (true);
        startTimer (turnInterval);
    }

    // Whether what is pressed now is meant for the window.
    bool isInputMeantForWindow() const { return turnsWithoutInput >= turnsToWait; }

    void mouseDown (const juce::MouseEvent&) override { restartWait(); } // the second click of a double click is no answer either

private:
    // Counts the time without a key or click, and uncovers the window when that is long enough.
    void timerCallback() override
    {
        if (! platform::DesktopWindows::isOpen (*this))  // the window isn't on the screen yet
            return;
        ++turnsWithoutInput;
        if (! isInputMeantForWindow())
            return;
        stopTimer();
        setVisible (false);                              // from now on clicks reach the window
    }

    static constexpr int turnInterval = 50, turnsToWait = 20;    // milliseconds; together a second
    int turnsWithoutInput = 0;
};
