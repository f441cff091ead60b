// Covers the main content while the day's securities and company figures are brought up to date.
#pragma once

#include "QZ_Common/MessageThread.h"
#include "widgets/Buttons.h"
#include "widgets/Placeholders.h"

class CPremarketComponent final : public juce::Component, private juce::Timer
{
public:
    CPremarketComponent();

    void reload();                                       // an answer to an earlier start is dropped
    std::function<void()> onFinished;                    // also when the user skips it

    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    void timerCallback() override { offerChoices(); }    // no answer
    void stopWaiting();
    void goOn();
    void offerChoices();
    void showChoices (bool areShown);                    // to try again or to skip it

    Loading_Component loading;
    CHvButton retryButton, skipButton;
    juce::Label message;
    RequestNumber request;
};
