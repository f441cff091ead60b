// The toolkit's renderer for windows and their parts, with shortcuts for what covers most of a window: plain rectangles, kept
// pictures and thin lines go straight to their pixels, which takes a fraction of the time. Everything else is the toolkit's.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

std::unique_ptr<juce::LowLevelGraphicsContext> makeRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip);

// The component keeps a picture of itself for what moves over it. In place of setBufferedToImage, whose pictures are soft on
// screens with a scale such as 1.25.
void keepPicture (juce::Component& component);

void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke);       // in the colour that is set
