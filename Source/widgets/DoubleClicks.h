#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// Four quick clicks are two double clicks, which end with the second and the fourth click. But the toolkit also reports
// the third click as a double click. This recognises the third one, so that it can be ignored.
inline bool isThirdClick (const juce::MouseEvent& doubleClick)
{
    // This time is kept from one call to the next, so call this function only once for each reported double click.
    static juce::Time lastDoubleClick;
    const auto pause = doubleClick.mouseDownTime - lastDoubleClick;
    const bool isRightAfterDoubleClick = pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();

    // getNumberOfClicks() counts only clicks at the same place. Elsewhere, a new double click may follow at once.
    const bool isThird = isRightAfterDoubleClick && doubleClick.getNumberOfClicks() >= 3;

    // Click 2 is remembered, so that click 3 is recognised as coming right after a double click. Click 3 isn't
    // remembered, or click 4 would be ignored as well: juce::Time() stands for 1970, which is long ago.
    lastDoubleClick = isThird ? juce::Time() : doubleClick.mouseDownTime;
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
