// What a live lesson is about, written over its cover, with a button that tells its state and leads into it.
#pragma once

#include "info/LiveData.h"

class LiveStateButton final : public juce::Button
{
public:
    enum class State { none, live, notBegun, uploading, recorded };

    LiveStateButton() : juce::Button ({}) {}

    void setState (State newState);
    State getState() const { return state; }

    void paintButton (juce::Graphics& g, bool over, bool down) override;

private:
    State state = State::none;
};

class MengcengComponent final : public juce::Component
{
public:
    MengcengComponent() { addAndMakeVisible (stateButton); }

    void setLiveInfo (const LiveInfo& newInfo);
    LiveStateButton stateButton;

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    LiveInfo info;
    juce::Rectangle<int> titleArea, nicknameArea, timeArea;
};
