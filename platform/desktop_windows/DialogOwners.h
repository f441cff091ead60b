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
    Window getLastUsed();                                // the last one of those that are still open and take keys

    static bool isMinimisedWithOwner (Window window);
    bool getsKeys (Window window);                       // the foremost of the windows for which this is true gets them
    Window findNext (Window closing);                    // the window that gets the keyboard next; 0: the window manager decides

    juce::Component::SafePointer<juce::Component> uncovered;                     // a window that comes to lie over this one becomes its owner

private:
    Window findOwner (juce::ComponentPeer& dialog);
    void uncover() const;

    std::vector<Window> used;                            // the latest one last
};

}
