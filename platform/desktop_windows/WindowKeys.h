// Which window gets the keys, and which keys count. X would give the keys of a window to a web page in it that lies under the mouse.
#pragma once

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class WindowKeys
{
public:
    void giveFocus (Window window, int revert, Time time);
    void giveFocusBack (Window callOut, Window opener);  // before the call-out closes, to the window that it was opened from
    void ensureCallOutGetsKeys (Window opener);          // if one was opened from this window
    void keyboardArrived (Window window, Window lastUsedWindow);                 // the window manager tells that this window has the keyboard
    void pageShown (Window window);                      // which may have asked for the keyboard in vain
    static void tellFormerWindow (Window newWindow);     // that it has lost the keyboard to the new one
    static void giveKeysToComponent (juce::ComponentPeer& peer);                 // when the toolkit has overlooked that its window has the keyboard
    void notePress (Time time) { lastPress = time; }     // a key or a button
    Time getLastPress() const { return lastPress; }
    void noteKey (const XKeyEvent& key);                 // it was pressed or released
    static void updateModifiers (const XKeyEvent& press);        // Ctrl, Shift and Alt, as the display counts them
    bool repeatsCommand (const XEvent& event) const;
    static void willHandle (const XKeyEvent& press);     // the toolkit will
    static void acceptNextCommand() { isCommandPending = false; }        // it is meant, and doesn't repeat the last one by mistake

private:
    void takeKeysFromPage (Window window) { giveFocus (window, RevertToParent, CurrentTime); }
    void takeKeysFromPageWithPresentTime (Window window);
    Time chooseTimeOfRequest (Window window, Time time);
    static void rejectCommandsUntilToolkitIsDone();

    Time lastFocusTime = CurrentTime;                    // the last time stamp with which the keyboard was given
    Time lastPress = CurrentTime;
    Window latestRefocusedCallOut = 0;                   // the desktop had missed that it has the keyboard
    XKeyEvent latestPress {}, latestRelease {};          // of a key
    bool isHeldDown = false;                             // the latest key
    static inline bool isCommandPending = false;         // a Return or Space has come, and the toolkit hasn't pressed the button yet
};

}
