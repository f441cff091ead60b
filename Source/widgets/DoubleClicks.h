#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// For mouseDoubleClick, which has to ask once each time. The toolkit also calls it for the third of three quick clicks: that would undo what the
// double click has done, or do it to the next entry. The toolkit's number of clicks alone doesn't tell, as it counts on when a second double
// click follows soon after the first.
inline bool isThirdClick (const juce::MouseEvent& event)
{
    static juce::Time endOfDoubleClick;                  // when its second click was made
    const auto pause = event.mouseDownTime - endOfDoubleClick;
    const bool isThird = event.getNumberOfClicks() > 2 && pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout();

    const juce::Time longAgo;
    endOfDoubleClick = isThird ? longAgo : event.mouseDownTime;          // a fourth click is the second one of another double click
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
