// Which window each dialog belongs to. The window manager does the rest: it keeps a dialog above its owner, and minimises and restores
// both together.
#pragma once

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class DialogOwners
{
public:
    void willOpen (juce::ComponentPeer& peer);
    void willShowAgain (juce::ComponentPeer& peer);
    void update();                                       // after windows have changed their order, gone or come back
    void windowUsed (Window window) { used = window; }   // with mouse or keyboard
    Window getUsed() const { return used; }

    static bool isMinimisedWithOwner (Window window);
    static Window findFront (Window closing);            // once that one has closed; 0: another program's, or none

    juce::Component::SafePointer<juce::Component> uncovered;                     // what comes to lie over it becomes its owner

private:
    Window findOwner (juce::ComponentPeer& dialog) const;
    void uncover() const;

    Window used = 0;
};

}
