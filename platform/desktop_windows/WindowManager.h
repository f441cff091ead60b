// What the window manager is told about the program's windows, and what it tells.
#pragma once

#include <vector>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

::Display* getDisplay();
juce::ComponentPeer* findPeer (Window window);           // `window` may also be the child window that receives the keys. Null: another program's
Window getWindow (const juce::ComponentPeer& peer);
bool isManagedByDesktop (const juce::ComponentPeer& peer);       // menus, tips and the like are left alone
bool takesKeys (const juce::ComponentPeer& peer);        // it wasn't made with windowIgnoresKeyPresses
std::vector<unsigned long> getWindowProperty (Window window, const char* property, Atom type);  // windows and atoms are numbers, too
void setWindowProperty (Window window, const char* property, Atom type, const std::vector<unsigned long>& numbers);
std::vector<Window> getWindowOrder();                    // of all programs, the foremost one first

// A dialog lies above its owner, and is minimised with it.
Window getOwner (Window window);                         // 0: it stands alone
void setOwner (Window window, Window owner);             // before it opens, too
bool belongsTo (Window window, Window owner);            // itself, or by way of others

int getMapState (Window window);                         // IsUnviewable: the window manager is about to open it
bool isMinimised (Window window);
bool staysOnTop (Window window);                         // a panel, or a clock that its user wants to see
void keepOnTop (Window window, bool onTop);
bool isMaximised (Window window);
bool canMaximise();
void maximise (Window window, bool maximised);
void activate (Window window);                           // it comes forward with the keyboard, also when it was minimised
void setLastUse (Window window, Time time);              // of this program: who uses another program while the window opens keeps the keyboard there
void forgetLastUse (Window window);                      // once it is open: its user decides who has the keyboard
void bringForward (Window window);                       // some window managers give it the keyboard, too
void putAbove (Window window, Window other);             // which leaves the keyboard where it is

}
