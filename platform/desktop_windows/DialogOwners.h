// Which window each dialog belongs to. The window manager does the rest: it keeps a dialog above its owner, and minimises and restores
// both together. Also which window gets the keyboard when another closes.
#pragma once

#include <vector>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class DialogOwners
{
public:
    void willOpen (juce::ComponentPeer& peer);
    void willShowAgain (juce::ComponentPeer& peer);
    void update();                                       // after windows have changed their order, gone or come back
    void windowUsed (Window window);                     // with mouse or keyboard, or opened
    Window getLastUsed();                                // the last one of those that are still open and take keys; 0: there is none

    static bool isMinimisedWithOwner (Window window);
    bool mayGetKeyboard (Window window);                 // the foremost of the windows for which this is true gets it
    Window findKeyboardHeir (Window closing);            // the window that gets the keyboard next; 0: the window manager decides

    juce::Component::SafePointer<juce::Component> uncoveredWindow;               // a window that comes to lie over this one becomes its owner

private:
    bool canOwn (juce::ComponentPeer& owner, juce::ComponentPeer& dialog);
    Window findOwner (juce::ComponentPeer& dialog);
    void giveOtherOwner (juce::ComponentPeer& dialog);
    void liftUncoveredWindow() const;

    std::vector<Window> usedWindows;                     // the latest one last
};

}
