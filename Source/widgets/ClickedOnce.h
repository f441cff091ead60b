#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// False for the second half of a double click whose first half was a click already, here or on what stood in this place. Ask once a click:
// quick clicks that go on count again after the time of a double click, though the toolkit takes them all for one series.
inline bool isOwnClick (const juce::MouseEvent& event)
{
    static juce::Time last;
    if (event.getNumberOfClicks() > 1 && event.mouseDownTime - last < juce::RelativeTime::milliseconds (juce::MouseEvent::getDoubleClickTimeout()))
        return false;
    last = event.mouseDownTime;
    return true;
}

// A button that means something else once it has been clicked, as to undo that, or whose place another one takes: a double click is one click.
template <typename Base> class ClickedOnce : public Base
{
public:
    using Base::Base;

    void mouseUp (const juce::MouseEvent& event) override
    {
        if (this->isDown() && ! isOwnClick (event))
            this->setState (juce::Button::buttonOver);   // let go without a click
        Base::mouseUp (event);
    }
};
