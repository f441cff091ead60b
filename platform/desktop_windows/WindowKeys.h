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
    void giveBack (Window callOut, Window opener);       // before it closes, to the window that it was opened from
    void giveToOverlookedCallOut (Window opener);        // when the desktop has overlooked the call-out that was opened from this window
    void keyboardArrived (Window window, Window lastUsed);       // the window manager tells that this window has the keyboard
    void pageShown (Window window);                      // which may have asked for the keyboard in vain
    static void tellFormerWindow (Window window);        // that it has lost the keyboard to this one
    static void passToComponent (juce::ComponentPeer& peer);                     // when the toolkit has overlooked that its window has the keyboard
    void pressed (Time time) { lastPress = time; }       // a key or a button
    static void readModifiers (const XKeyEvent& press);  // Ctrl, Shift and Alt, as the display counts them
    Time getLastPress() const { return lastPress; }
    bool isPressedAlready (const XEvent& event);         // true: this press has already done its work
    static void takenByInputMethod() { isButtonPressed = false; }                // the key that came last presses nothing unless it comes back

private:
    bool moveToPartForKeys (Window window);

    Time lastGiven = CurrentTime;                        // the last time stamp with which the keyboard was given
    Time lastPress = CurrentTime;
    Window helpedCallOut = 0;                            // the one that giveToOverlookedCallOut has helped: only once, or it might never end
    XKeyEvent latestPress {}, latestRelease {};
    static inline bool isButtonPressed = false;          // by Return or Space: the toolkit does that only once all keys that have come are handled
};

}
