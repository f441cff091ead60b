// A legend text that shows a small cross while the mouse is over it, to take away what it names.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class QZLabel final : public juce::Label
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void iconClicked (QZLabel& label) = 0;
    };

    QZLabel();

    Listener* listener = nullptr;

    void mouseEnter (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void mouseMove (const juce::MouseEvent&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void paintOverChildren (juce::Graphics&) override;
    void lookAndFeelChanged() override;

private:
    enum class Hover { none, label, cross };

    void setHover (Hover newHover);
    bool isOnCross (juce::Point<int> position) const;

    Hover hover = Hover::none;
    juce::Image cross;
};
