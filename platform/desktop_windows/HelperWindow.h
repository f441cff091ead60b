// Windows of the programs that this one starts.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace platform
{

// Tells the window manager that a helper's window, which belongs to no other yet, stays above this one. False: there is none.
bool putHelperAbove (const juce::Component& window);

}
