#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// True for the third of three quick clicks, which is no second double click.
inline bool isThirdClick (const juce::MouseEvent& event)
{
    static juce::Time lastDoubleClick;
    const auto timeSinceDoubleClick = event.mouseDownTime - lastDoubleClick;
    const bool isQuick = timeSinceDoubleClick.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    const bool isThird = isQuick && event.getNumberOfClicks() > 2;
    lastDoubleClick = isThird ? juce::Time() : event.mouseDownTime;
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
