// Which windows are minimised, and which of them is in front, with the keyboard, once they come back with the main window.
#pragma once

#include <set>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class DialogOwners;

class MinimisedWindows
{
public:
    bool updateState (Window window);
    void closed (Window window) { windows.erase (window); }
    bool contains (Window window) const { return windows.contains (window); }
    static bool isMainWindowMinimised();                 // and with it all that belong to it

    // All windows are minimised with the main window. They come back one after the other, and after each, the former front window is raised again,
    // until the user does something.
    void rememberFrontWindow (DialogOwners& owners);
    void raiseFormerFrontWindow();
    void stopRaisingFormerFrontWindow() { formerFrontWindow = nullptr; }
    bool areComingBack() const { return formerFrontWindow != nullptr; }
    void windowOpened (juce::Component& window);         // if others are minimised, it will be in front when they are back

private:
    std::set<Window> windows;                            // as the window manager told it last
    juce::Component::SafePointer<juce::Component> formerFrontWindow;             // while the main window is minimised, and until all are back
};

}
