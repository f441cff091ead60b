// Pictures for screens with a scale: each may have a copy of twice the size, which windows paint there in its place.
#pragma once

#include <juce_graphics/juce_graphics.h>

// The copy is the file of the same name in the folder "large" beside the picture's, and is read when it is first needed.
void linkDoubleSizeCopy (juce::Image& picture, const juce::File& file);
juce::Image getDoubleSizeCopy (const juce::Image& picture);              // invalid: there is none
juce::Image cutPicture (const juce::Image& picture, juce::Rectangle<int> area);
