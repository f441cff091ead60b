// The cross-hair that lies over all panes of a chart. It takes no clicks: its owner moves it, and may set it on the bar that
// is nearest.
#pragma once

#include "K_Chart/K_Chart/CursorLabel.h"

class CQZ_Reticle_XVernier final : public juce::Component
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void onReticleMoved (juce::Point<float>& position) = 0;      // may move it
    };

    CQZ_Reticle_XVernier();

    void setPosition (juce::Point<float> position);      // in its own coordinates; tells the listener
    juce::Point<float> getPosition() const               { return position; }
    void setTimeText (const juce::String& text);         // a label on the vertical line; empty: none

    Listener* listener = nullptr;
    bool horizontalLine = true;
    std::function<juce::Colour (int colourId)> colourProvider;               // of the label

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    void repaintLines();
    void placeLabel();

    juce::Point<float> position;
    CVernier timeLabel { CVernier::Axis::time };
};
