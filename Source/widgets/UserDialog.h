// Dialogs that show what belongs to the current user.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// As runComponentInDialog; it is cancelled when somebody else signs in.
int runUserDialog (juce::Component& content, const juce::String& title, juce::Point<int> windowSize = {});
