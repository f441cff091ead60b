// Windows of the programs that this one starts.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace platform
{

// Tells the window manager that a helper's window, which has no owner yet, stays above this one. False: there is no such window.
bool putHelperAbove (const juce::Component& window);

}
