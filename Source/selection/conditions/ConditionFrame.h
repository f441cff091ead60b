// What the panels of the condition page share: a title strip, an outline, and a small tip for texts that are cut.
#pragma once

#include "widgets/TabBars.h"

class CBaseConditionCom : public juce::Component
{
public:
    explicit CBaseConditionCom (const juce::String& title);

    void paint (juce::Graphics& g) override;
    void resized() override;

protected:
    juce::Rectangle<int> getContentArea() const;         // below the title

private:
    CTabBarComponent titleBar;
};

class CTipBar : public juce::Component                   // a window of its own that takes neither clicks nor keys
{
public:
    explicit CTipBar (const juce::String& tip) : text (tip) {}

    void showAt (juce::Point<int> screenPosition, const juce::Component& owner);
    void paint (juce::Graphics& g) override;

private:
    juce::String text;
    juce::Colour textColour, fill, outline;
};
