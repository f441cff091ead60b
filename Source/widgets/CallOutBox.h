// A box that points at something on the screen and closes by itself: on Escape, on a click outside, and when another
// program comes to the front.
#pragma once

#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

struct CallOut
{
    // At the right and left, most of the box lies lower or higher than the target. Below and above, it begins at the left or right edge.
    enum Placement { rightLower, rightHigher, leftLower, leftHigher, belowFromLeft, belowFromRight, aboveFromLeft, aboveFromRight };

    juce::Rectangle<int> target {};                      // screen area to point at
    Placement placement = belowFromRight;
    juce::Colour fill {}, outline {};
    juce::Component* parent = nullptr;                   // null: on the desktop
    int inset = 0;                                       // of the content within the box
};

class CFixDockCallOutBox : public juce::Component, private juce::Timer
{
public:
    static juce::Component::SafePointer<CFixDockCallOutBox> launch (std::unique_ptr<juce::Component> content, const CallOut& options);

    void dismiss();                                      // on the next turn of the message loop
    void updatePosition();                               // after a change of the three below

    float arrowLength = 9;
    float targetGap = 5;
    juce::Point<float> offset;                           // of the box, from its usual place beside the target

    void paint (juce::Graphics&) override;
    void paintOverChildren (juce::Graphics&) override;
    bool hitTest (int x, int y) override;
    bool keyPressed (const juce::KeyPress&) override;
    void inputAttemptWhenModal() override;
    void handleCommandMessage (int command) override;
    void childBoundsChanged (juce::Component*) override;

private:
    CFixDockCallOutBox (std::unique_ptr<juce::Component> content, const CallOut& options);
    juce::Rectangle<int> getRoom() const;
    bool hasArrow() const { return ! isOpaque(); }
    void moveTo (juce::Rectangle<int> box, CallOut::Placement placement, int shownArrowLength, juce::Rectangle<int> target);
    void open();
    bool isOpen() const { constexpr bool onlyIfForemost = false; return isCurrentlyModal (onlyIfForemost); }
    void close();
    void closeWhenClickEnds();
    void timerCallback() override;
    void keepKeyboardAfterOpening();

    std::unique_ptr<juce::Component> content;
    CallOut options;
    juce::Path outline;
    bool hasHadKeyboard = false, closesOnMouseRelease = false;
    int keyboardTicksLeft = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CFixDockCallOutBox)
};
