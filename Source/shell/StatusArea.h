// The strip below the page: the search field that takes what is typed anywhere, and the market's clock.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "mystock/KeyboardSpirit.h"
#include "mystock/SearchEditor.h"

class StatusArea final : public juce::Component, private juce::Timer, private MyEditor::Listener, private keyboardspirit::Listener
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
    bool editorKeyPressed (const juce::KeyPress& key, const juce::String& text) override;
    void editorClicked() override;
    void placePopup() override;
    void onItemChosen (const v1::ObjInfo& item, const juce::String& typedText) override;

    keyboardspirit searchList { {} };
    MyEditor editor { true };
    juce::Rectangle<int> clockArea;
    int seconds = 0;
};
