// The screen that the program's windows open on.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace platform
{

void refreshScreens();                                   // again: the toolkit looks only once
void setMainWindow (juce::Component& window);            // other windows open on its screen, and are minimised with it
juce::Component* getMainWindow();                        // until setMainWindow, the first window that was made: the login; null: there is none
const juce::Displays::Display* getMainScreen();          // where the main window is; null: there is no screen at all
juce::Rectangle<int> fromPixels (juce::Rectangle<int> area);                     // as the desktop counts, to the program's own units
juce::Rectangle<int> getWorkArea();                      // of the main screen, without the panels of the desktop
void setScaleOfWindows (int smallestWidth, int smallestHeight);  // as the desktop scales texts; before the first window opens
void moveToMainScreen (juce::Component& window);         // the toolkit centres windows on the primary one

}
