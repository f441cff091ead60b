// The screen that the program's windows open on.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace platform
{

const juce::Displays::Display* getMainScreen();          // where the main window is; null: there is no screen at all
juce::Rectangle<int> getWorkArea();                      // of that screen: without the panels of the desktop
void followTextSize();                                   // of the desktop, as web pages do; before the first window
void fillScreen (juce::Component& window);               // the one that it is on
void moveToMainScreen (juce::Component& window);         // the toolkit centres windows on the primary one

}
