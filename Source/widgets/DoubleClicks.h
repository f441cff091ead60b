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

// Four quick clicks are two double clicks. But the toolkit reports three: after the second, the third and the fourth
// click. This recognises the one after the third click, so that it can be ignored. Call this once for each report.
inline bool isThirdClick (const juce::MouseEvent& reportedDoubleClick)
{
    static std::optional<juce::Time> latestDoubleClick;
    if (latestDoubleClick.has_value() && isNextClick (reportedDoubleClick, *latestDoubleClick))
    {
        latestDoubleClick.reset();
        return true;
    }
    latestDoubleClick = reportedDoubleClick.mouseDownTime;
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
