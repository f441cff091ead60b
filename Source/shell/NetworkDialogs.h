// What a user can do when the connection is bad.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

void showNetCheck();                                     // asks, then checks name look-up, servers and market data in a window

void switchNetwork();                                    // between default and backup network

// How switchNetwork ends the program. The application sets this to sign the user out first.
void setQuitFunction (std::function<void()> quit);
