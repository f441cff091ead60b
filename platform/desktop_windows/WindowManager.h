// What the window manager is told about the program's windows, and what it tells.
#pragma once

#include <optional>
#include <vector>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

::Display* getDisplay();
juce::ComponentPeer* findPeer (Window window);           // `window` may also be the child window that receives the keys. Null: another program's
Window getWindow (const juce::ComponentPeer& peer);
bool isPopUp (const juce::ComponentPeer& peer);          // a menu, a tip, a call-out: the window manager leaves these alone
juce::ComponentPeer* findOrdinaryWindow (Window window); // as findPeer(), but null for a pop-up, too
bool takesKeys (const juce::ComponentPeer& peer);        // it wasn't made with windowIgnoresKeyPresses
bool isOfThisProgram (Window window);                    // or the desktop's file dialog for a window of this program
bool isOpenWindow (juce::ComponentPeer& peer);           // visible or minimised, and no pop-up
int readDesktopSetting (const char* name);
std::vector<unsigned long> getWindowProperty (Window window, const char* property, Atom type);  // windows and atoms are numbers, too
void setWindowProperty (Window window, const char* property, Atom type, const std::vector<unsigned long>& numbers);
std::optional<Window> getActiveWindow();                 // the one with the keyboard; 0: there is none; nothing: the window manager doesn't tell
std::vector<Window> getWindowsFrontToBack();             // of all programs

// A dialog lies above its owner, and is minimised with it.
Window getOwner (Window window);                         // 0: it stands alone
void setOwner (Window window, Window owner);             // before it opens, too
bool belongsTo (Window window, Window owner);            // itself, or by way of others

int getMapState (Window window);                         // IsUnviewable: the window manager is about to open it
bool isMinimised (Window window);
bool staysOnTop (Window window);                         // a panel, or a clock that its user wants to see
void setStaysOnTop (Window window, bool onTop);
bool isMaximised (Window window);
bool canMaximise();
void requestMaximised (Window window, bool maximised);   // or back to its former size
void activate (Window window);                           // it comes forward with the keyboard, also when it was minimised
void preventFocusStealing (Window openingWindow, Time lastPress);                // `lastPress` lacks presses in web pages, so it isn't always told
void letUserActivate (Window window);                    // ends preventFocusStealing(), once the window is open
void bringForward (Window window);                       // some window managers give it the keyboard, too
void putDirectlyAbove (Window window, Window other);     // which leaves the keyboard where it is

}
