#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// Of four quick clicks, the toolkit reports the second, third and fourth as double clicks. But the third only begins a new double click.
inline bool isThirdClick (const juce::MouseEvent& doubleClick)
{
    static juce::Time lastDoubleClick;
    const auto pause = doubleClick.mouseDownTime - lastDoubleClick;
    const bool isRightAfterDoubleClick = pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    const bool isThird = isRightAfterDoubleClick && doubleClick.getNumberOfClicks() >= 3;    // Only clicks at the same place are counted.
    lastDoubleClick = isThird ? juce::Time() : doubleClick.mouseDownTime;        // Time() is long ago: the fourth click won't be taken for a third.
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
