// The small label on an axis that shows the time or the value under the cross-hair.
#pragma once

#include "K_Chart/pane/ChartView.h"

class CVernier final : public juce::Component
{
public:
    enum class Axis { time, value };                     // the time label follows x, the value label y

    explicit CVernier (Axis axis);

    ColourProvider colourProvider;

    void setText (const juce::String& text);             // without a text nothing shows
    void setPosition (juce::Point<float> position);      // in the parent's coordinates
    void hide();                                         // until the next position
    int getPreferredHeight() const;

    void paint (juce::Graphics&) override;

private:
    Axis axis;
    juce::String text;
    juce::Font font;
};
