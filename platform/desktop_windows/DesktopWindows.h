// The program's windows among those of the desktop: what the toolkit doesn't settle with the window manager.
#pragma once

#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

namespace platform
{

// Alive between the start and the end of the toolkit, on the message thread. While it lives
// - a window opens where the program has put it, and fills the screen up to the desktop's panels,
// - a window that opens by itself leaves the keyboard to another program that is in use,
// - a window can be maximised by the desktop's own means, too,
// - a dialog stays above the window that it belongs to,
// - a window that closes leaves the keyboard to the one that waits for an answer, otherwise to the one that was used before,
// - open windows move along when a screen shrinks or goes, and back when it is there again,
// - a minimised window leaves the clicks to what it has covered,
// - Component::minimisationStateChanged comes when a window is minimised and when it comes back,
// - after that, the window that was in front before is in front again, with the keyboard,
// - keys go to the component with the focus, never to a web page that lies under the mouse, nor to a window that was
//   made with windowIgnoresKeyPresses.
class DesktopWindows
{
public:
    DesktopWindows();
    ~DesktopWindows();

    void setIcon (const juce::Image& icon);              // of the windows that open from now on, in the panels of the desktop

    static void raise (juce::Component& window);         // a window that the window manager leaves alone; it gets no keys
    static void keepUncovered (juce::Component& window); // by the program's other windows, also when they are clicked
    static void pageClicked (const juce::Component& page, juce::uint32 time);    // a web page in one of the windows, whose clicks aren't heard here
    static void sendKeysToFocusedPart (const juce::Component& page);             // else X gives them to the web page under the mouse
    // While a video of the page fills the screen, its window isn't kept on top.
    static void letVideoCoverWindow (const juce::Component& page, bool fillsScreen);
    static void ignoreRestOfDoubleClick();               // after a click that has done all, or has brought something else under the mouse
    static bool isOpen (const juce::Component& component);       // its window is on the screen; isVisible() is true a moment earlier

private:
    struct Interceptor;
    std::unique_ptr<Interceptor> interceptor;
};

}
