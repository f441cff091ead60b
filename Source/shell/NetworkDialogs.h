// What a user can do when the connection is bad.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

void showNetCheck();                                     // asks, then checks name look-up, servers and market data in a window

// Asks, then changes between default and backup network. With restart the program ends afterwards.
void switchNetwork (juce::Component& owner, bool restart);

// How the program ends after a switch. The application sets it to sign the user out first.
void setQuitFunction (std::function<void()> quit);
