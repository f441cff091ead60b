// Chinese input: connects the text editors with the desktop's input method (fcitx, ibus), which the toolkit does not do.
#pragma once

#include <memory>

namespace platform
{

// Alive between the start and the end of the toolkit, on the message thread. Where no input method runs, typing works
// as usual. An editor for codes or numbers stays out with setKeyboardType (juce::TextInputTarget::urlKeyboard).
// It also sees to it that window events are handled while the mouse rests.
class InputMethod
{
public:
    InputMethod();
    ~InputMethod();

    bool isConnected() const;                            // an input method answers

    // For a key that opens a field: it comes once more, and the input method sees it, too. Call this when the field has the focus.
    // False: no input method is there, or the field hasn't got the focus.
    static bool repeatKey();

private:
    struct Bridge;
    std::unique_ptr<Bridge> bridge;
};

}
