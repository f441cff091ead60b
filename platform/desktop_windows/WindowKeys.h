// Which window gets the keys, and which keys count. X passes the keys of a window on to the part of it that lies under the mouse, which
// may be a web page. So in a window with pages, a part that the toolkit has for keys alone gets the focus.
#pragma once

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class WindowKeys
{
public:
    void give (Window window, int revert, Time time);
    void giveBack (Window callOut, Window window);       // before it closes, to the one that it was opened from
    void giveToOverlookedCallOut (Window opener);        // when the desktop has overlooked the call-out that was opened from this window
    void arrived (Window window, Window lastUsed);       // the window manager tells that this window has the keyboard
    void pageShown (Window window);                      // which may have asked for the keyboard in vain
    static void tellFormer (Window window);              // the window that had the keyboard until this one got it
    static void passToComponent (juce::ComponentPeer& peer);                     // when the toolkit has overlooked that its window has the keyboard
    void pressed (Time time) { lastPress = time; }       // a key or a button
    static void readModifiers (const XKeyEvent& press);  // Ctrl, Shift and Alt, as the display counts them
    Time getLastPress() const { return lastPress; }
    bool isPressedAlready (const XEvent& event);         // true: this press has already done its work
    static void taken() { isPressing = false; }          // by the input method: that key presses nothing unless it comes back

private:
    bool keepFromPages (Window window);

    Time lastGiven = CurrentTime;                        // the last time stamp with which the keyboard was given
    Time lastPress = CurrentTime;
    Window givenAnew = 0;                                // the call-out that got the keyboard anew: only once, or it might never end
    XKeyEvent latestPress {}, latestRelease {};
    static inline bool isPressing = false;
};

}
