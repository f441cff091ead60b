#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// True for the third of three quick clicks. The toolkit calls mouseDoubleClick for the second click, and once more for the third, which would undo
// what the double click has done. Each mouseDoubleClick has to ask exactly once, as the time of the last double click is kept here.
inline bool isThirdClick (const juce::MouseEvent& event)
{
    static juce::Time lastDoubleClick;
    const auto timeSinceDoubleClick = event.mouseDownTime - lastDoubleClick;
    const bool isRightAfterDoubleClick = timeSinceDoubleClick.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    // The toolkit also counts more than two clicks when another double click follows a little later. Only the time tells the two cases apart.
    const bool isThird = event.getNumberOfClicks() > 2 && isRightAfterDoubleClick;
    lastDoubleClick = isThird ? juce::Time() : event.mouseDownTime;      // forgotten after a third click: a fourth completes another double click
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
