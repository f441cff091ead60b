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

    // After click 2, its time is kept: click 3 then comes right after a double click, and is ignored.
    // After click 3, the time is set to 1970, which is juce::Time(): click 4 then comes long after, and isn't ignored.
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
