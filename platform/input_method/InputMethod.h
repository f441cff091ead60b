// Chinese input: connects the text editors with the desktop's input method (fcitx, ibus), which the toolkit does not do.
#pragma once

#include <memory>

namespace platform
{

// Exists as long as the toolkit does. An editor for codes or numbers stays out with setKeyboardType (juce::TextInputTarget::urlKeyboard).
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
