// Lies over a window that comes by itself, perhaps while the user is busy, and tells an answer from a key or click that was meant for
// something else: an answer counts once the window has been on the screen, and nothing was pressed, for a second.
// That second is counted in turns of the message loop, not by the clock: keys and clicks that had to wait while the program stood
// still would seem to come late enough.
#pragma once

#include "platform/desktop_windows/DesktopWindows.h"

class QuietTime final : public juce::Component, private juce::Timer
{
public:
    explicit QuietTime (juce::Component& window)         // must have its size already
    {
        setBounds (window.getLocalBounds());
        setAlwaysOnTop (true);
        window.addAndMakeVisible (this);
        begin();
    }

    void begin()
    {
        turns = 0;
        setVisible (true);
        startTimer (50);                                 // milliseconds
    }

    bool isOver() const { return turns >= enough; }

    void mouseDown (const juce::MouseEvent&) override { begin(); }               // the rest of a double click is no answer either

private:
    void timerCallback() override
    {
        if (! platform::DesktopWindows::isOpen (*this) || ++turns < enough)
            return;
        stopTimer();
        setVisible (false);                              // from now on clicks reach the window
    }

    static constexpr int enough = 20;
    int turns = 0;
};
