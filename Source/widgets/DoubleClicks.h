#pragma once

#include <optional>

#include <juce_gui_basics/juce_gui_basics.h>

#include "platform/desktop_windows/DesktopWindows.h"

// Whether a click follows a double click at once, and at the same place. Elsewhere, the toolkit counts from 1 again.
inline bool isNextClick (const juce::MouseEvent& click, juce::Time doubleClick)
{
    const auto pause = click.mouseDownTime - doubleClick;
    return pause.inMilliseconds() < juce::MouseEvent::getDoubleClickTimeout() && click.getNumberOfClicks() >= 3;
}

// Four quick clicks are two double clicks. But the toolkit reports three: at the second, the third and the fourth
// click. This returns true for the report at the third click, which must be ignored. Call this once for each report.
inline bool isThirdClick (const juce::MouseEvent& reportedDoubleClick)
{
    // The time of the second click, until the third one has come.
    static std::optional<juce::Time> secondClick;
    if (secondClick.has_value() && isNextClick (reportedDoubleClick, *secondClick))
    {
        // This is the third click. Forget the second one, or else the fourth click would count as a third one, too.
        secondClick.reset();
        return true;
    }

    // This is the second click, or the fourth one, which is the second click of another double click.
    secondClick = reportedDoubleClick.mouseDownTime;
    return false;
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
