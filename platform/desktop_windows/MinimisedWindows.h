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
    bool stateChanged (Window window);                   // whether this one has been minimised or come back
    void closed (Window window) { windows.erase (window); }
    bool contains (Window window) const { return windows.contains (window); }
    static bool isMainWindowMinimised();                 // and with it all that belong to it

    void bringBackFrontWindow (DialogOwners& owners);    // to be called after each window that goes or comes back
    bool areComingBack() const { return frontWindow != nullptr; }
    void windowOpened (juce::Component& window);         // if others are minimised, it will be in front when they are back
    void forgetFrontWindow() { frontWindow = nullptr; }  // all are back, and their user has chosen another one; or none is to come forward

private:
    std::set<Window> windows;                            // as the window manager told it last
    juce::Component::SafePointer<juce::Component> frontWindow;                   // while the main window is minimised, and until all are back
};

}
