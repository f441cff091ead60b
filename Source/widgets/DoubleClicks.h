#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// For mouseDoubleClick, to be asked once each time: a third click would undo what the second has done, or do it to the next entry. The toolkit's
// number of clicks is 3, too, at the end of another double click soon after the first.
inline bool isThirdClick (const juce::MouseEvent& event)
{
    static juce::Time done;                              // the press that ended the latest double click
    const auto pause = event.mouseDownTime - done;
    const bool isThird = event.getNumberOfClicks() > 2 && pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();
    done = isThird ? juce::Time() : event.mouseDownTime;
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
