#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// The toolkit reports a double click for each quick click after the first. This is wrong for the third one, which begins a new double click.
inline bool isThirdClick (const juce::MouseEvent& doubleClick)
{
    static juce::Time lastDoubleClick;
    const auto pause = doubleClick.mouseDownTime - lastDoubleClick;
    const bool isRightAfterDoubleClick = pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    const bool isThird = isRightAfterDoubleClick && doubleClick.getNumberOfClicks() >= 3;    // Only clicks at the same place are counted.
    lastDoubleClick = isThird ? juce::Time() : doubleClick.mouseDownTime;        // After a third click, the fourth completes a double click.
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
