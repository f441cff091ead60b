// Pictures for screens with a scale: one may know itself in twice the size, and windows then paint it from that.
#pragma once

#include <juce_graphics/juce_graphics.h>

void setLargePicture (juce::Image& picture, const juce::File& file);             // read when it is first needed
juce::Image getLargePicture (const juce::Image& picture);                        // invalid: there is none
juce::Image cutPicture (const juce::Image& picture, juce::Rectangle<int> area);
