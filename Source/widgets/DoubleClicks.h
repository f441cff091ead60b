#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// Recognises the third of three quick clicks, which the toolkit reports as another double click.
inline bool isThirdClick (const juce::MouseEvent& doubleClick)
{
    static juce::Time lastDoubleClick;
    const auto pause = doubleClick.mouseDownTime - lastDoubleClick;
    const bool isRightAfterDoubleClick = pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    const bool isThird = isRightAfterDoubleClick && doubleClick.getNumberOfClicks() >= 3;
    lastDoubleClick = doubleClick.mouseDownTime;
    if (isThird)
        lastDoubleClick = juce::Time();                  // a fourth quick click completes a new double click
    return isThird;
}

// A button that turns into its opposite when it is clicked, or makes room for another button: a double click counts as one click.
template <typename Base> class DoubleClickCountsOnce : public Base
{
public:
    using Base::Base;

    void clicked() override
    {
        platform::DesktopWindows::ignoreRestOfDoubleClick();
        Base::clicked();
    }
};
