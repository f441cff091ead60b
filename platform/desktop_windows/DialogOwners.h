// Which window owns each dialog: the dialog lies above it, and is minimised with it. Also which window gets the keyboard when another closes.
#pragma once

#include <vector>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class DialogOwners
{
public:
    void chooseOwnerOf (juce::ComponentPeer& newWindow);
    void putAboveWindowInUse (juce::ComponentPeer& requested);
    void updateOwners();                                 // after windows have changed their order, gone or come back
    void windowUsed (Window window);                     // with mouse or keyboard, or opened
    Window getLastUsedWindow();                          // the last one of those that are still open and take keys; 0: there is none

    static bool isMinimisedWithOwner (Window window);
    bool mayGetKeyboard (Window window);                 // the foremost of the windows for which this is true gets it
    Window findNextActiveWindow (Window closingWindow);  // gets the keyboard when the closing one has gone; 0: the window manager decides

    juce::Component::SafePointer<juce::Component> loginWindow;                   // always in front of the program's other windows

private:
    bool shouldLieAbove (juce::ComponentPeer& dialog, juce::ComponentPeer& other);
    bool isLogin (juce::ComponentPeer& window) const { return &window.getComponent() == loginWindow; }
    bool waitsForUser (juce::ComponentPeer& window) const { return isLogin (window) || window.getComponent().isCurrentlyModal (false); }
    bool isUserAnswering (juce::ComponentPeer& window);
    bool isLoginThatWouldHide (juce::ComponentPeer& window, juce::ComponentPeer& dialog) const;
    Window findOwner (juce::ComponentPeer& dialog);
    void replaceOwner (juce::ComponentPeer& dialog);
    void keepLoginInFront() const;

    std::vector<Window> windowsInOrderOfUse;             // the latest one last
};

}
