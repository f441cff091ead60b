// The strip below the page: indices, headlines that run by, the search field for what is typed anywhere, and the market's clock.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "info/IndexQuotes.h"
#include "info/RollingNews.h"
#include "mystock/KeyboardSpirit.h"
#include "mystock/SearchEditor.h"
#include "widgets/Buttons.h"

class StatusComponent final : public juce::Component, private juce::Timer, private MyEditor::Listener, private keyboardspirit::Listener
{
public:
    StatusComponent();

    void pauseRollingNews (bool paused) { news.setPaused (paused); }             // while the window is minimised
    void setConnected (bool isConnected) { isMarketConnected = isConnected; refreshClock(); }    // else a text in place of the clock says so
    bool tryToBeginSearch (const juce::KeyPress& key);   // a letter, digit or * typed elsewhere goes into the search field
    std::function<void (int minute)> onMinuteTick;       // 0 ... 10080 (a week), then again
    std::function<void (const juce::String& name)> onIndicatorChosen;

    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    void timerCallback() override;
    void refreshClock();
    bool editorKeyPressed (const juce::KeyPress& key, const juce::String& text) override;
    void editorClicked() override;
    void placePopup() override;
    void leaveSearchField();
    void onItemChosen (const v1::ObjInfo& item, const juce::String& typedText) override;

    std::vector<std::unique_ptr<Quote_Label>> indices;
    CLinkButton riskLink;
    RollingNewsComponent news;
    keyboardspirit searchList { {} };
    MyEditor searchField;
    juce::Rectangle<int> clockArea;
    juce::String clockText;
    bool isMarketConnected = true;
    int secondsSinceStart = 0;
};
