#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// Whether a reported double click is really a third click: the toolkit reports one for each quick click after the first.
inline bool isThirdClick (const juce::MouseEvent& doubleClick)
{
    static juce::Time endOfLastPair;                     // Quick clicks count in pairs: the third begins a new one, which the fourth completes.
    const auto pause = doubleClick.mouseDownTime - endOfLastPair;
    const bool isRightAfterPair = pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    const bool isThird = isRightAfterPair && doubleClick.getNumberOfClicks() >= 3;       // 2: a new pair at another place
    endOfLastPair = isThird ? juce::Time() : doubleClick.mouseDownTime;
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
