// The cross-hair that lies over all panes of a chart. It takes no clicks: its owner moves it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class CQZ_Reticle_XVernier final : public juce::Component
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void onReticleMoved (juce::Point<float>& position) = 0;          // the listener may change the position
    };

    CQZ_Reticle_XVernier();

    void setPosition (juce::Point<float> position);      // in its own coordinates; tells the listener
    juce::Point<float> getPosition() const               { return position; }

    Listener* listener = nullptr;

    void paint (juce::Graphics&) override;

private:
    void repaintLines();

    juce::Point<float> position;
};
