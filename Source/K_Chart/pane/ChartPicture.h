// The picture that a pane keeps of itself, for what moves over it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

void keepPicture (juce::Component& pane);                // in place of setBufferedToImage
