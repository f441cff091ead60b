#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// Of four quick clicks, the toolkit reports the second, third and fourth as double clicks. But the third only begins
// a new double click, so whoever handles double clicks leaves it out.
inline bool isThirdClick (const juce::MouseEvent& doubleClick)
{
    // This is kept from one call to the next, so ask only once for each double click.
    static juce::Time lastDoubleClick;
    const auto pause = doubleClick.mouseDownTime - lastDoubleClick;
    const bool isRightAfterDoubleClick = pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();

    // getNumberOfClicks() counts only clicks at the same place. Elsewhere, a new double click may follow at once.
    const bool isThird = isRightAfterDoubleClick && doubleClick.getNumberOfClicks() >= 3;

    // The fourth click completes a double click, and must not be taken for a third one. So after a third click,
    // the last double click counts as long ago: juce::Time() lies in 1970.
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
