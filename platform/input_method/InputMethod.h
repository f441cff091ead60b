// Chinese input: connects the text editors with the desktop's input method (fcitx, ibus), which the toolkit does not do.
#pragma once

#include <memory>

namespace platform
{

// Alive between the start and the end of the toolkit, on the message thread. An editor for codes or numbers stays out with
// setKeyboardType (juce::TextInputTarget::urlKeyboard). This also sees to it that window events are handled while the mouse rests.
class InputMethod
{
public:
    InputMethod();
    ~InputMethod();

    bool isConnected() const;                            // an input method answers

    // Shows the input method a key that has opened a text field. False: no input method is there, or the field hasn't got the focus.
    static bool offerLatestKey();

private:
    struct Bridge;
    std::unique_ptr<Bridge> bridge;
};

}
