// Lies over a window that comes by itself, perhaps under the hands of somebody who is busy, and tells an answer from a key or click that
// was meant for something else: it counts once the window has been on the screen, and nothing was pressed, for a second.
// Counted in turns of the message loop, not by the clock: what had to wait while the program stood still would pass for late.
#pragma once

#include "platform/desktop_windows/DesktopWindows.h"

class QuietTime final : public juce::Component, private juce::Timer
{
public:
    explicit QuietTime (juce::Component& window)         // must have its size and place already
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
