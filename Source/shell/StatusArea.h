// The strip below the page: the search field that takes what is typed anywhere, and the market's clock.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <dvex/lookups.h>

#include "widgets/TextEditors.h"

class StatusArea final : public juce::Component, private juce::Timer
{
public:
    StatusArea();

    bool offerKey (const juce::KeyPress& key);           // a letter or digit typed elsewhere goes into the field
    std::function<void (int minute)> onMinuteTick;       // 0 ... 10080, then again
    std::function<void (const juce::String& name)> onIndicatorChosen;

    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    void timerCallback() override;
    void choose();
    void open (const v1::ObjInfo& found) const;

    CCustomTextEditor editor;
    juce::Rectangle<int> clockArea;
    int seconds = 0;
};
