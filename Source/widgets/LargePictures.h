// Pictures for screens with a scale: one may know itself in twice the size, and windows then paint it from that.
#pragma once

#include <juce_graphics/juce_graphics.h>

// The picture's file has one of the same name in the folder "large" beside it, which is read when it is first needed.
void setLargePicture (juce::Image& picture, const juce::File& file);
juce::Image getLargePicture (const juce::Image& picture);                        // invalid: there is none
juce::Image cutPicture (const juce::Image& picture, juce::Rectangle<int> area);
