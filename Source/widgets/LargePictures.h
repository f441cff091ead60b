// Pictures for screens with a scale: one may have a copy in twice the size, from which windows then paint it.
#pragma once

#include <juce_graphics/juce_graphics.h>

// The copy is the file of the same name in the folder "large" beside the picture's, and is read when it is first needed.
void setLargePicture (juce::Image& picture, const juce::File& file);
juce::Image getLargePicture (const juce::Image& picture);                        // invalid: there is none
juce::Image cutPicture (const juce::Image& picture, juce::Rectangle<int> area);
