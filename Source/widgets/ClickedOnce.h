#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A button that means something else once it has been clicked, as to undo that, or to go on with the next one: the second half of a double
// click isn't a click of its own.
template <typename Base> class ClickedOnce : public Base
{
public:
    using Base::Base;

    void mouseUp (const juce::MouseEvent& event) override
    {
        if (event.getNumberOfClicks() > 1)
            this->setState (juce::Button::buttonOver);   // let go without a click
        Base::mouseUp (event);
    }
};
