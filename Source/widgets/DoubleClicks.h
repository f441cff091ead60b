#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// True if a double click is in fact the third of three quick clicks. The fourth one is a double click again.
// Ask exactly once for each double click, as the time of the last one is kept here.
inline bool isThirdClick (const juce::MouseEvent& doubleClick)
{
    static juce::Time lastDoubleClick;
    const auto pause = doubleClick.mouseDownTime - lastDoubleClick;
    const bool isQuick = pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    const bool isThird = isQuick && doubleClick.getNumberOfClicks() >= 3;
    const juce::Time longAgo;
    lastDoubleClick = isThird ? longAgo : doubleClick.mouseDownTime;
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
