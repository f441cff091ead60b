// Controls that the windows of the drawing tools share.
#pragma once

#include <functional>

#include <juce_gui_extra/juce_gui_extra.h>

#include "widgets/Buttons.h"
#include "widgets/CallOutBox.h"

void addDialogButtons (juce::Component& dialog, CHvButton& ok, CHvButton& cancel, float fontHeight = 16);      // each ends the dialog

// A swatch that opens a colour selector. The selector closes when the swatch is deleted.
class ColorButton final : public juce::Button, private juce::ChangeListener
{
public:
    ColorButton() : juce::Button ("ColorButton") {}
    ~ColorButton() override;

    juce::Colour getColour() const { return colour; }
    void setColour (juce::Colour newColour);
    std::function<void (juce::Colour colour)> onColour;  // the user chose another colour

    void paintButton (juce::Graphics& g, bool over, bool down) override;
    void clicked() override;

private:
    void changeListenerCallback (juce::ChangeBroadcaster* source) override;

    juce::Colour colour;
    SafePointer<juce::ColourSelector> selector;
    SafePointer<CFixDockCallOutBox> box;
};
