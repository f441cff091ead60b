// The small label on an axis that shows the time or the value under the cross-hair.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

class CVernier final : public juce::Component
{
public:
    enum class Axis { time, value };                     // the time label follows x, the value label y

    explicit CVernier (Axis axis);

    // Colours by their id, for charts that don't wear the skin's. Not set: the skin.
    std::function<juce::Colour (int colourId)> colourProvider;

    void setText (const juce::String& text);             // without a text nothing shows
    void setPosition (juce::Point<float> position);      // in the parent's coordinates
    void hide();                                         // until the next position
    int getPreferredHeight() const;

    void paint (juce::Graphics&) override;
    void lookAndFeelChanged() override;

private:
    juce::Colour getColour (int colourId) const { return colourProvider != nullptr ? colourProvider (colourId) : findColour (colourId); }

    Axis axis;
    juce::String text;
    juce::Font font;
};
