// The cross-hair of minute charts: two lines through a point. Moving it paints the lines only.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class CrossStar : public juce::Component, private juce::AsyncUpdater
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void crossStarMoved() = 0;                                       // one call for several moves in quick succession
    };

    CrossStar();

    void setPosition (juce::Point<float> position);
    void setX (float x) { setPosition ({ x, position.y }); }

    Listener* listener = nullptr;

    void paint (juce::Graphics&) override;

private:
    void handleAsyncUpdate() override;
    void repaintLines();

    juce::Point<float> position;
};
