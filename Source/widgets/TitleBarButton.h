// The picture buttons of a window's title bar, and their places.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class LookAndFeelBase;

class LookAndFeelBase_DocumentWindowButton : public juce::Button
{
public:
    LookAndFeelBase_DocumentWindowButton (const LookAndFeelBase& look, int buttonType);      // of juce::DocumentWindow

    void paintButton (juce::Graphics&, bool over, bool down) override;

protected:
    juce::Image normalPicture, activePicture;            // active: under the mouse or pressed
    juce::Image maximisedNormalPicture, maximisedActivePicture;  // the same while the window is maximised
};

// Changes only while it is pressed; a close button never does.
class LookAndFeel_S3_DocumentWindowButton : public LookAndFeelBase_DocumentWindowButton
{
public:
    LookAndFeel_S3_DocumentWindowButton (const LookAndFeelBase& look, int buttonType);

    void paintButton (juce::Graphics&, bool over, bool down) override;
};

struct TitleBarButtons { juce::Button *minimise, *maximise, *close; };        // any may be missing

void placeTitleBarButtons (juce::Rectangle<int> titleBar, int size, const TitleBarButtons& buttons, bool onLeft);
