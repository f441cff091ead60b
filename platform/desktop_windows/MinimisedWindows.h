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
    bool hasChanged (Window window) const;               // it has been minimised or brought back since the last call of noteChange()
    void noteChange (Window window) { if (! windows.insert (window).second) windows.erase (window); }
    void closed (Window window) { windows.erase (window); }
    bool contains (Window window) const { return windows.contains (window); }
    static bool isMainWindowMinimised();                 // and with it all that belong to it

    void keepSameWindowInFront (DialogOwners& owners);   // when the program has come back, as before it was minimised
    void letUserChooseFrontWindow() { formerFrontWindow = nullptr; }             // ends keepSameWindowInFront()
    bool areComingBack() const { return formerFrontWindow != nullptr; }
    void keepInFrontOfReturningWindows (juce::Component& newWindow);

private:
    std::set<Window> windows;                            // as the window manager told it last
    juce::Component::SafePointer<juce::Component> formerFrontWindow;             // while the main window is minimised, and until all are back
};

}
