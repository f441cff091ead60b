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
    // If the user makes two double clicks with a short pause between them, the toolkit may count three clicks for the second one, too.
    const bool isThird = event.getNumberOfClicks() > 2 && isRightAfterDoubleClick;
    lastDoubleClick = isThird ? juce::Time() : event.mouseDownTime;      // none after a third click: a fourth one makes a double click with it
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
