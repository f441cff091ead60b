// Controls that the windows of the drawing tools share.
#pragma once

#include <functional>

#include "widgets/Buttons.h"

void styleDialogButtons (CHvButton& ok, CHvButton& cancel);

// A swatch that opens a colour selector.
class ColorButton final : public juce::Button, private juce::ChangeListener
{
public:
    ColorButton() : juce::Button ("ColorButton") {}

    juce::Colour getColour() const { return colour; }
    void setColour (juce::Colour newColour);
    std::function<void (juce::Colour colour)> onColour;  // by the user

    void paintButton (juce::Graphics& g, bool over, bool down) override;
    void clicked() override;

private:
    void changeListenerCallback (juce::ChangeBroadcaster* source) override;

    juce::Colour colour;
};
