// A box that points at something on the screen and closes by itself: on Escape, on a click outside, and when another
// program comes to the front.
#pragma once

#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

struct CallOut
{
    juce::Rectangle<int> target {};                      // screen area to point at
    int placement = 5;                                   // 0, 1 right; 2, 3 left; 4, 5 below with left, right edges equal; 6, 7 above likewise
    juce::Colour fill {}, outline {};
    juce::Component* parent = nullptr;                   // null: on the desktop
    int inset = 0;
};

class CFixDockCallOutBox : public juce::Component, private juce::Timer
{
public:
    // Shows the box; it deletes itself when closed.
    static juce::Component::SafePointer<CFixDockCallOutBox> launch (std::unique_ptr<juce::Component> content, const CallOut& options);

    void dismiss();                                      // on the next turn of the message loop
    void updatePosition();                               // after a change of the three below

    float arrowLength = 9;
    float targetGap = 5;
    juce::Point<float> tipOffset;

    void paint (juce::Graphics&) override;
    void paintOverChildren (juce::Graphics&) override;
    void resized() override;
    bool hitTest (int x, int y) override;
    bool keyPressed (const juce::KeyPress&) override;
    void inputAttemptWhenModal() override;
    void handleCommandMessage (int command) override;
    void childBoundsChanged (juce::Component*) override;

private:
    CFixDockCallOutBox (std::unique_ptr<juce::Component> content, const CallOut& options);
    juce::Rectangle<int> getRoom() const;
    void close();
    void timerCallback() override;

    std::unique_ptr<juce::Component> content;
    CallOut options;
    juce::Rectangle<float> frame;                        // the body without the arrow
    juce::Path outline;
    bool hadFocus = false, takesKeyboard = false, closesOnRelease = false;
    int focusChecks = 10;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CFixDockCallOutBox)
};
